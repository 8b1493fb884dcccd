/*
 * Reads the values of an effect's expressions and passes them to compute shader parameters, into
 * the words of a constant buffer, or into a hash. A VFXValueReference ties an expression to its
 * slot in the effect's value store, and its type decides how the slot is read. The kernel
 * functions walk the mappings of a task and build such references on the way. The rest finds the
 * object that a task runs with, which is cached in the task, and makes materials from it.
 */
#include "Modules/VFX/Particles/VFXTaskValues.h"

#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/Manager/VFXManager.h"
#include "Modules/VFX/VisualEffect.h"
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Compute/ComputeShader.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"

#include <xxhash.h>

static const FastPropertyName s_BakedTexture("bakedTexture");

// The expression index isn't checked here, so it must be in range. The reference holds no copy of
// the value, so the effect's store must outlive it.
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

// The type of a camera buffer isn't used to find a dimension: its object is just cast to a
// texture. Other types are looked up with the dimension that belongs to them.
static Texture* GetTexture(const VFXValueReference& value)
{
    if (value.type == kVFXValueCameraBuffer)
        return dynamic_object_cast<Texture>(value.values.GetObjectEntry(value.index).object);
    return GetTextureValue(value.values, value.index, TextureDimension(GetVFXTextureDimension(value.type)));
}

// Widens the stored boolean to a whole word, 0 or 1, since it is passed on as 32 bits.
static uint32_t GetBooleanWord(const VFXValueReference& value)
{
    return value.values.Get<bool>(value.index);
}

static void LogInvalidType(const VFXValueReference& value)
{
    LogError("Invalid value type: %d", value.type);
}

void VFXSetComputeValue(const VFXComputeTarget& target, const VFXValueReference& value)
{
    // The size of a type is counted in words and sent in bytes: three words give 12. For a boolean
    // it must be one word, as no more lies behind the pointer.
    const auto set = [&](ComputeValue::Type type, const uint32_t* words)
    {
        target.commands.AddSetComputeParam(target.shader, target.name, type, words,
                                           GetVFXValueTypeSize(value.type) * sizeof(uint32_t));
    };
    const auto setValue = [&](ComputeValue::Type type) { set(type, value.values.GetWords(value.index)); };
    switch (value.type)
    {
    case kVFXValueFloat:
        return setValue(ComputeValue::kFloat);
    case kVFXValueInt32:
    case kVFXValueUint32:
        return setValue(ComputeValue::kInt);
    case kVFXValueBoolean:
    {
        const uint32_t word = GetBooleanWord(value);
        return set(ComputeValue::kInt, &word);
    }
    case kVFXValueFloat2:
    case kVFXValueFloat3:
    case kVFXValueFloat4:
        return setValue(ComputeValue::kVector);
    case kVFXValueMatrix4x4:
        return setValue(ComputeValue::kMatrix);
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

// Textures, meshes and graphics buffers add no words, and that is no error. Other types that
// aren't plain are logged.
void VFXPackConstantValue(dynamic_array<uint32_t>& buffer, const VFXValueReference& value)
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

// The old hash is the seed of the next, so the order in which values are added matters. An unknown
// type is logged and leaves the hash as it was.
uint32_t VFXHashValue(uint32_t hash, const VFXValueReference& value)
{
    const auto add = [&](const auto& data) { return XXH32(&data, sizeof(data), hash); };
    if (value.type == kVFXValueBoolean)
        return add(value.values.Get<bool>(value.index));
    if (IsPlainValueType(value.type))
        return XXH32(value.values.GetWords(value.index), GetVFXValueTypeSize(value.type) * sizeof(uint32_t), hash);
    // Textures count by identity: the pointer is hashed, so one whose pixels change keeps its
    // hash.
    if (IsTextureValueType(value.type))
        return add(reinterpret_cast<uintptr_t>(GetTexture(value)));
    if (value.type == kVFXValueMesh)
        return add(uint64_t(0));
    if (value.type == kVFXValueGraphicsBuffer)
    {
        const uint32_t* const words = value.values.GetWords(value.index);
        // The third word tells whether the slot holds a buffer itself, which counts by its ID.
        // Otherwise two words are joined: 5 and 1 give 0x500000001.
        if (words[2] == VFXValueContainer::kHeldBuffer)
            return add(value.values.GetGraphicsBuffer(value.index).GetBufferID());
        return add(uint64_t(words[0]) << 32 | words[2]); // a mesh, and which of its buffers
    }
    LogInvalidType(value);
    return hash;
}

// --- All of a task ---

void SetKernelValues(RenderingCommandBuffer& commands, const VFXTaskDesc& task, VisualEffect& effect, bool isPerCamera)
{
    const int32_t shader = task.processor.GetInstanceID();
    VFXBatch& batch = *effect.GetInstance().batch;
    const auto setBuffer = [&](FastPropertyName name, const GraphicsBuffer* buffer)
    {
        if (buffer)
            commands.AddSetComputeBufferParam(shader, 0, name, buffer->GetBufferID());
    };
    SetKernelValues(commands, task, effect, task.values);
    for (const VFXMapping& buffer : task.buffers)
        if (buffer.index != kVFXNoIndex)
            setBuffer(buffer.name, batch.GetGPUBuffer(buffer.index).GetBuffer());

    const VFXManager& manager = *GetVFXManager();
    // The camera's address is a key that keeps the temporary buffers of cameras apart. Buffers
    // that aren't per camera use 0, even when the task runs per camera.
    const uint64_t camera = isPerCamera ? reinterpret_cast<uintptr_t>(manager.GetCurrentCamera()) : 0;
    const uint32_t viewCount = isPerCamera ? manager.GetCameraXRSettings().viewTotal : 1;
    for (const VFXMappingTemporary& buffer : task.temporaryBuffers)
        setBuffer(buffer.mapping.name,
                  batch
                      .GetOrCreateTemporaryBuffer(buffer.mapping.index, buffer.perCameraBuffer ? camera : 0,
                                                  buffer.pastFrameIndex, viewCount)
                      .GetBuffer());
    if (const Texture* baked = batch.GetBakeTexture())
        SetComputeTextureValue({s_BakedTexture, commands, shader, 0}, baked);
}

void SetKernelValues(RenderingCommandBuffer& commands, const VFXTaskDesc& task, VisualEffect& effect,
                     const dynamic_array<VFXMapping>& values)
{
    for (const VFXMapping& value : values)
        VFXSetComputeValue({value.name, commands, task.processor.GetInstanceID(), 0}, {effect, value.index});
}

template <class T>
T* GetTaskProcessor(const VFXTaskDesc& task)
{
    // The processor is looked up once and kept in the task, whatever T is; the cast comes
    // afterwards, so one cached object serves every T. While it is null, the next call looks
    // again.
    if (!task.cachedProcessor)
        task.cachedProcessor = static_cast<NamedObject*>(task.processor);
    return dynamic_object_cast<T>(task.cachedProcessor);
}
// The template's body is in this source file, so other files can link only to the types listed
// here. A new T needs its own line.
template Object* GetTaskProcessor(const VFXTaskDesc&);
template Material* GetTaskProcessor(const VFXTaskDesc&);
template Shader* GetTaskProcessor(const VFXTaskDesc&);
template ComputeShader* GetTaskProcessor(const VFXTaskDesc&);

Material* CreateTaskMaterial(const VFXTaskDesc& task)
{
    // A material wins: a shader is asked for only when the processor is no material.
    if (const Material* material = GetTaskProcessor<Material>(task))
        return Material::CreateMaterialCopy(*material, kHiddenAndNeverSaved);
    Shader* const shader = GetTaskProcessor<Shader>(task);
    return shader ? Material::CreateMaterial(*shader, kHiddenAndNeverSaved) : nullptr;
}
