#pragma once

#include "Runtime/Core/DynamicArray.h"

class PPtrRemapTransfer;
class ShaderPropertySheet;

// Textures that shaders get from a sheet. Nobody else may know of them, and they must stay as long as somebody draws
// with it.

/// Adds their instance IDs.
void AppendTextures(const ShaderPropertySheet& sheet, dynamic_array<int32_t>& instanceIDs);

/// Visits them when unused assets are looked for. The sheet may be null.
void TransferUsedTextures(const ShaderPropertySheet* sheet, PPtrRemapTransfer& transfer);
