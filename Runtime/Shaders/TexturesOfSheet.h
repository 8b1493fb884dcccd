#pragma once

#include "Runtime/Core/DynamicArray.h"

class ShaderPropertySheet;

/// Adds the instance IDs of all textures that shaders get from the sheet: nobody else may know of them, and they must
/// stay as long as somebody draws with it.
void AppendTextures(const ShaderPropertySheet& sheet, dynamic_array<int32_t>& instanceIDs);
