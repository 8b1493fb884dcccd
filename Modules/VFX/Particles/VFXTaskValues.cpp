#include "Modules/VFX/Particles/VFXTaskValues.h"

#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/Manager/VFXManager.h"
#include "Modules/VFX/VisualEffect.h"
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Compute/ComputeShader.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <bit>
#include <xxhash.h>

VFXValueReference::VFXValueReference(VisualEffect& effect, uint32_t expressionIndex) : values(effect.GetValueStore())
{
    const Expression& expression = effect.GetAssetData()->GetExpressions().expressions[expressionIndex];
    index = uint32_t(expression.valueIndex);
    type = GetExpressionValueType(expression);
}

uint32_t FindTypedValue(const VisualEffectAsset& asset, uint32_t expressionIndex, VFXValueType type)
{
    const dynamic_array<Expression>& expressions = asset.GetExpressions().expressions;
    if (expressionIndex >= expressions.size() || GetExpressionValueType(expressions[expressionIndex]) != type)
        return kVFXNoIndex;
    return uint32_t(expressions[expressionIndex].valueIndex);
}

static Texture* GetTexture(const VFXValueReference& value)
{
    if (value.type == kVFXValueCameraBuffer)
        return dynamic_object_cast<Texture>(value.values.GetObjectEntry(value.index).object);
    return GetTextureValue(value.values, value.index, TextureDimension(GetVFXTextureDimension(value.type)));
}

static uint32_t GetBooleanWord(const VFXValueReference& value)
{
    return value.values.Get<bool>(value.index);
}

static void LogInvalidType(const VFXValueReference& value)
{
    LogError("Invalid value type: %d", value.type);
}

void SetPropertyValue(ShaderPropertySheet& sheet, FastPropertyName name, const VFXValueReference& value)
{
    const uint32_t* const words = value.values.GetWords(value.index);
    switch (value.type)
    {
    case kVFXValueFloat:
    case kVFXValueInt32:
    case kVFXValueUint32:
        sheet.SetFloat(name, std::bit_cast<float>(*words));
        break;
    case kVFXValueBoolean:
        sheet.SetFloat(name, std::bit_cast<float>(GetBooleanWord(value)));
        break;
    case kVFXValueFloat2:
    case kVFXValueFloat3:
    case kVFXValueFloat4:
    {
        Vector4f vector(0, 0, 0, 0);
        std::memcpy(&vector, words, GetVFXValueTypeSize(value.type) * sizeof(uint32_t));
        sheet.SetVector(name, vector);
        break;
    }
    case kVFXValueMatrix4x4:
        sheet.SetMatrix(name, value.values.Get<Matrix4x4f>(value.index));
        break;
    case kVFXValueMesh:
        sheet.SetFloat(name, 0);
        break;
    case kVFXValueGraphicsBuffer:
        sheet.SetBuffer(name, GetGraphicsBufferValueID(value.values, value.index));
        break;
    default:
    {
        if (!IsTextureValueType(value.type))
            return LogInvalidType(value);
        // Shaders have defaults of their own.
        const Texture* const texture = GetTexture(value);
        const bool isDefault = texture && texture == GetDefaultTextureForDimension(texture->GetDimension());
        sheet.SetTexture(name, isDefault ? nullptr : texture);
    }
    }
}

void SetComputeValue(const VFXComputeTarget& target, const VFXValueReference& value)
{
    const uint32_t* const words = value.values.GetWords(value.index);
    const auto set = [&](ComputeValue::Type type, const void* data, size_t wordCount)
    { target.commands.AddSetComputeParam(target.shader, target.name, type, data, wordCount * sizeof(uint32_t)); };
    switch (value.type)
    {
    case kVFXValueFloat:
        return set(ComputeValue::kFloat, words, 1);
    case kVFXValueInt32:
    case kVFXValueUint32:
        return set(ComputeValue::kInt, words, 1);
    case kVFXValueBoolean:
    {
        const uint32_t word = GetBooleanWord(value);
        return set(ComputeValue::kInt, &word, 1);
    }
    case kVFXValueFloat2:
    case kVFXValueFloat3:
    case kVFXValueFloat4:
        return set(ComputeValue::kVector, words, GetVFXValueTypeSize(value.type));
    case kVFXValueMatrix4x4:
        return set(ComputeValue::kMatrix, words, GetVFXValueTypeSize(value.type));
    case kVFXValueMesh:
        return;
    case kVFXValueGraphicsBuffer:
        return target.commands.AddSetComputeBufferParam(target.shader, target.kernel, target.name,
                                                        GetGraphicsBufferValueID(value.values, value.index));
    default:
        if (IsTextureValueType(value.type))
            SetComputeTextureValue(target, GetTexture(value));
        else
            LogInvalidType(value);
    }
}

void AppendConstantValue(dynamic_array<uint32_t>& buffer, const VFXValueReference& value)
{
    if (value.type == kVFXValueBoolean)
    {
        const uint32_t word = GetBooleanWord(value);
        AppendConstantWords(buffer, &word, 1);
    }
    else if (IsPlainValueType(value.type))
        AppendConstantWords(buffer, value.values.GetWords(value.index), GetVFXValueTypeSize(value.type));
    else if (!IsTextureValueType(value.type) && value.type != kVFXValueMesh && value.type != kVFXValueGraphicsBuffer)
        LogInvalidType(value);
}

uint32_t HashValue(uint32_t hash, const VFXValueReference& value)
{
    const auto add = [&](const auto& data) { return XXH32(&data, sizeof(data), hash); };
    if (value.type == kVFXValueBoolean)
        return add(value.values.Get<bool>(value.index));
    if (IsPlainValueType(value.type))
        return XXH32(value.values.GetWords(value.index), GetVFXValueTypeSize(value.type) * sizeof(uint32_t), hash);
    if (IsTextureValueType(value.type))
        return add(reinterpret_cast<uintptr_t>(GetTexture(value)));
    if (value.type == kVFXValueMesh)
        return add(uint64_t(0));
    if (value.type == kVFXValueGraphicsBuffer)
        return add(value.values.GetGraphicsBuffer(value.index).GetBufferID());
    LogInvalidType(value);
    return hash;
}

// --- All of a task ---

template <class SetBuffer>
static void ForEachBuffer(const VFXTaskDesc& task, VisualEffect& effect, bool isPerCamera, SetBuffer set)
{
    VFXBatch& batch = *effect.GetInstance().batch;
    for (const VFXMapping& buffer : task.buffers)
        if (buffer.index != kVFXNoIndex)
            if (const GfxBufferID id = batch.GetGPUBuffer(buffer.index).GetBufferID(); id != kNoGfxBufferID)
                set(buffer.name, id);

    const VFXManager& manager = *GetVFXManager();
    const Camera* const camera = isPerCamera ? manager.GetCurrentCamera() : nullptr;
    const uint32_t viewCount = camera ? manager.GetCameraXRSettings().viewTotal : 1;
    for (const VFXMappingTemporary& buffer : task.temporaryBuffers)
    {
        const uint64_t key = buffer.perCameraBuffer ? reinterpret_cast<uintptr_t>(camera) : 0;
        VFXTemporaryGPUBuffer& temporary =
            batch.GetOrCreateTemporaryBuffer(buffer.mapping.index, key, buffer.pastFrameIndex, viewCount);
        if (const GraphicsBuffer* selected = temporary.GetBuffer())
            set(buffer.mapping.name, selected->GetBufferID());
    }
}

void SetMaterialValues(Material& material, const VFXTaskDesc& task, VisualEffect& effect, bool isPerCamera)
{
    static const FastPropertyName s_BakedTexture("bakedTexture");
    material.GetProperties(); // builds them
    SharedMaterialData& data = material.GetWritableSharedData();
    ShaderPropertySheet& sheet = *data.properties;
    for (const VFXMapping& value : task.values)
        SetPropertyValue(sheet, value.name, {effect, value.index});
    ForEachBuffer(task, effect, isPerCamera,
                  [&](FastPropertyName name, GfxBufferID buffer) { sheet.SetBuffer(name, buffer); });
    sheet.SetTexture(s_BakedTexture, effect.GetInstance().batch->GetBakeTexture());
    data.needsUpdate = true;
}

void SetKernelValues(RenderingCommandBuffer& commands, const VFXTaskDesc& task, VisualEffect& effect, bool isPerCamera)
{
    static const FastPropertyName s_BakedTexture("bakedTexture");
    const int32_t shader = task.processor.GetInstanceID();
    SetKernelValues(commands, task, effect, task.values);
    ForEachBuffer(task, effect, isPerCamera,
                  [&](FastPropertyName name, GfxBufferID buffer)
                  { commands.AddSetComputeBufferParam(shader, 0, name, buffer); });
    if (const Texture* baked = effect.GetInstance().batch->GetBakeTexture())
        SetComputeTextureValue({s_BakedTexture, commands, shader, 0}, baked);
}

void SetKernelValues(RenderingCommandBuffer& commands, const VFXTaskDesc& task, VisualEffect& effect,
                     const dynamic_array<VFXMapping>& values)
{
    for (const VFXMapping& value : values)
        SetComputeValue({value.name, commands, task.processor.GetInstanceID(), 0}, {effect, value.index});
}

template <class T>
T* GetTaskProcessor(const VFXTaskDesc& task)
{
    if (!task.cachedProcessor)
        task.cachedProcessor = static_cast<NamedObject*>(task.processor);
    return dynamic_object_cast<T>(task.cachedProcessor);
}
template Object* GetTaskProcessor(const VFXTaskDesc&);
template Material* GetTaskProcessor(const VFXTaskDesc&);
template Shader* GetTaskProcessor(const VFXTaskDesc&);
template ComputeShader* GetTaskProcessor(const VFXTaskDesc&);

Material* CreateTaskMaterial(const VFXTaskDesc& task)
{
    if (const Material* material = GetTaskProcessor<Material>(task))
        return Material::CreateMaterialCopy(*material, kHiddenAndNeverSaved);
    Shader* const shader = GetTaskProcessor<Shader>(task);
    return shader ? Material::CreateMaterial(*shader, kHiddenAndNeverSaved) : nullptr;
}
