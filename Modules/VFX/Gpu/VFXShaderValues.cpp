#include "Modules/VFX/Gpu/VFXShaderValues.h"

#include "Modules/VFX/Expressions/VFXMeshSampling.h"
#include "Modules/VFX/Manager/VFXManager.h"
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Math/Rounding.h"

GfxBufferID GetGraphicsBufferValueID(const VFXValueContainer& values, uint32_t valueIndex)
{
    const GfxBufferID buffer = GetVFXBufferSourceHandle(values, valueIndex);
    return buffer != kNoGfxBufferID ? buffer : GetVFXManager()->GetFallbackBufferID();
}

Texture* GetTextureValue(const VFXValueContainer& values, uint32_t valueIndex, TextureDimension dimension)
{
    Texture* texture = dynamic_object_cast<Texture>(values.GetObjectEntry(valueIndex).object);
    return texture && texture->GetDimension() == dimension ? texture : GetDefaultTextureForDimension(dimension);
}

void SetComputeTextureValue(const VFXComputeTarget& target, const Texture* texture)
{
    const RenderTargetIdentifier identifier = RenderTargetIdentifier::Of(Object::PointerToID(texture));
    target.commands.AddSetComputeTextureParam(target.shader, target.kernel, target.name, identifier, 0,
                                              kRenderTextureDefault);
}

void AppendConstantWords(dynamic_array<uint32_t>& buffer, const uint32_t* words, uint32_t count)
{
    if (buffer.size() % 4 != 0 && buffer.size() % 4 + count > 4)
        PadConstantWords(buffer);
    buffer.insert(buffer.end(), words, words + count);
}

void PadConstantWords(dynamic_array<uint32_t>& buffer)
{
    buffer.resize(RoundUp(buffer.size(), 4));
}
