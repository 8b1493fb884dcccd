/*
 * Copies what a task names into shader properties: its values from the effect's store, its buffers
 * from the effect's batch, and the batch's bake texture. PrepareTaskMaterial aims this at the
 * shared properties of a material, while FillTaskProperties takes any sheet. Both end in SetValue,
 * which picks the kind of property by the type of the value. A value is reached in two steps,
 * through the expression in the asset and then through the store of the effect.
 */
#include "Modules/VFX/Renderer/VFXTaskProperties.h"

#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/Gpu/VFXShaderValues.h"
#include "Modules/VFX/Manager/VFXManager.h"
#include "Modules/VFX/VisualEffect.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <algorithm>
#include <bit>

/// Returns null for the engine's default textures: the shader has its own.
static const Texture* SkipDefaultTexture(const Texture* texture)
{
    // A null texture ends the test before its dimension is asked. Each dimension has its own
    // default, so a texture is compared only with that of its own.
    return texture && texture != GetDefaultTextureForDimension(texture->GetDimension()) ? texture : nullptr;
}

/// The bits of whole numbers are stored in float properties unchanged, since shaders read them as bits.
static void SetValue(ShaderPropertySheet& properties, FastPropertyName name, const VFXValueContainer& values,
                     uint32_t index, uint32_t type)
{
    switch (type)
    {
    // An int32 of 1 thus arrives as the float with the bits 0x00000001, not as 1.0.
    case kVFXValueFloat:
    case kVFXValueInt32:
    case kVFXValueUint32:
        return properties.SetFloat(name, values.Get<float>(index));
    // Widened to 32 bits first, since bit_cast needs both sides to have the same size; true
    // becomes the bits 0x00000001, like a whole number.
    case kVFXValueBoolean:
        return properties.SetFloat(name, std::bit_cast<float>(uint32_t(values.Get<bool>(index))));
    case kVFXValueFloat2:
    case kVFXValueFloat3:
    case kVFXValueFloat4:
    {
        // Components that the type lacks stay zero: a Float2 of (3, 4) is set as (3, 4, 0, 0).
        Vector4f vector = Vector4f::kZero;
        std::copy_n(values.GetWords(index), GetVFXValueTypeSize(type), reinterpret_cast<uint32_t*>(vector.GetPtr()));
        return properties.SetVector(name, vector);
    }
    case kVFXValueMatrix4x4:
        return properties.SetMatrix(name, values.Get<Matrix4x4f>(index));
    // Has a case of its own so that a mesh gives its property a plain 0 and doesn't end in the
    // error below.
    case kVFXValueMesh:
        return properties.SetFloat(name, 0);
    case kVFXValueGraphicsBuffer:
        return properties.SetBuffer(name, GetGraphicsBufferValueID(values, index));
    // An object that is no texture becomes null in the cast, and so is treated like a default
    // texture.
    case kVFXValueCameraBuffer:
        return properties.SetTexture(
            name, SkipDefaultTexture(dynamic_object_cast<Texture>(values.GetObjectEntry(index).object)));
    // Texture types have no cases of their own. The type also tells the dimension to look up; what
    // is no texture either is logged and leaves the property unset.
    default:
        if (IsTextureValueType(type))
            return properties.SetTexture(name, SkipDefaultTexture(GetTextureValue(
                                                   values, index, TextureDimension(GetVFXTextureDimension(type)))));
        LogError("Invalid value type: %d", type);
    }
}

static void BindTemporaryBuffers(VFXBatch& batch, ShaderPropertySheet& properties, const VFXTaskDesc& task,
                                 bool perCamera)
{
    const VFXManager& manager = *GetVFXManager();
    // The address of the camera serves only as a key to tell buffers apart. Key 0 stands for
    // buffers that belong to no camera, so a buffer gets a camera's key only if both the caller
    // and its own description ask for it.
    const uint64_t camera = perCamera ? reinterpret_cast<uintptr_t>(manager.GetCurrentCamera()) : 0;
    const uint32_t viewCount = perCamera ? manager.GetCameraXRSettings().viewTotal : 1;
    for (const VFXMappingTemporary& buffer : task.temporaryBuffers)
        properties.SetBuffer(buffer.mapping.name,
                             batch
                                 .GetOrCreateTemporaryBuffer(buffer.mapping.index, buffer.perCameraBuffer ? camera : 0,
                                                             buffer.pastFrameIndex, viewCount)
                                 .GetBuffer());
}

void SetTaskValue(VisualEffect& effect, ShaderPropertySheet& properties, const VFXMapping& value)
{
    const Expression& expression = effect.GetAssetData()->GetExpressions().expressions[value.index];
    SetValue(properties, value.name, effect.GetValueStore(), uint32_t(expression.valueIndex),
             GetExpressionValueType(expression));
}

void FillTaskProperties(VisualEffect& effect, ShaderPropertySheet& properties, const VFXTaskDesc& task, bool perCamera)
{
    // Static, so that the name is looked up once and not for each task.
    static const FastPropertyName s_BakedTexture("bakedTexture");
    for (const VFXMapping& value : task.values)
        SetTaskValue(effect, properties, value);
    VFXBatch& batch = *effect.GetInstance().batch;
    // A mapping without an index, or whose buffer holds nothing, is passed over and leaves its
    // property as it was.
    for (const VFXMapping& buffer : task.buffers)
        if (const GraphicsBuffer* held =
                buffer.index != kVFXNoIndex ? batch.GetGPUBuffer(buffer.index).GetBuffer() : nullptr)
            properties.SetBuffer(buffer.name, held);
    BindTemporaryBuffers(batch, properties, task, perCamera);
    properties.SetTexture(s_BakedTexture, SkipDefaultTexture(batch.GetBakeTexture()));
}

void PrepareTaskMaterial(VisualEffect& effect, Material& material, const VFXTaskDesc& task, bool perCamera,
                         std::span<const VFXMapping> ownValues)
{
    // Must come before data.properties is dereferenced below.
    material.GetProperties(); // has the properties built
    SharedMaterialData& data = material.GetWritableSharedData();
    FillTaskProperties(effect, *data.properties, task, perCamera);
    // Otherwise, effects without a texture would show this effect's.
    const dynamic_array<Expression>& expressions = effect.GetAssetData()->GetExpressions().expressions;
    // Has to follow FillTaskProperties, which may have set these same names. Only textures are
    // cleared; numbers keep the values of this effect.
    for (const VFXMapping& value : ownValues)
        if (IsTextureValueType(GetExpressionValueType(expressions[value.index])))
            data.properties->SetTexture(value.name, nullptr);
    data.needsUpdate = true;
}
