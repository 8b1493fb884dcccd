#pragma once

#include "Modules/VFX/Data/VFXValueContainer.h"
#include "Runtime/GfxDevice/FastPropertyName.h"
#include "Runtime/GfxDevice/TextureDimension.h"

class RenderingCommandBuffer;
class Texture;

// These hand the values of effects to shaders.

/// The ID of a value that is a graphics buffer. Without one, it is that of a buffer with a single 0.
GfxBufferID GetGraphicsBufferValueID(const VFXValueContainer& values, uint32_t valueIndex);
/// The value's texture, or the engine's default one for the dimension if it is of another.
Texture* GetTextureValue(const VFXValueContainer& values, uint32_t valueIndex, TextureDimension dimension);

/// A kernel that is about to get values under the name.
struct VFXComputeTarget
{
    FastPropertyName name;
    RenderingCommandBuffer& commands;
    int32_t shader; ///< instance ID
    int32_t kernel;
};
/// Sets the texture of a kernel. Null sets none.
void SetComputeTextureValue(const VFXComputeTarget& target, const Texture* texture);

/// Appends words in the form in which shaders read them from a constant buffer: no value of up to four words lies
/// across two rows of four, and longer ones begin a row.
void AppendConstantWords(dynamic_array<uint32_t>& buffer, const uint32_t* words, uint32_t count);
/// Fills the last row with zeros.
void PadConstantWords(dynamic_array<uint32_t>& buffer);
