// Whether what an asset says fits together. Systems test what would cost them alone: see VFXSystem.h.

#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

namespace
{
// No effect comes near them.
constexpr uint64_t kMaxBufferWords = 1 << 24;
// Both limits are inclusive: a frame count of 1024 and a layer of 0x7FFF still pass.
constexpr uint32_t kMaxFrameCount = 1024;
constexpr uint32_t kMaxLayer = 0x7FFF;

// An empty list passes, and the search ends at the first element that fails. Elements are tested
// in order, which AreExpressions needs because its test remembers what came before.
template <class T, class Test>
bool All(const dynamic_array<T>& list, Test test)
{
    return std::all_of(list.begin(), list.end(), test);
}

// kVFXNoIndex stands for something that is absent, so it passes whatever the count is, even 0.
bool IsOptionalIndex(uint32_t index, size_t count)
{
    return index < count || index == kVFXNoIndex;
}

bool IsValueType(int32_t type)
{
    return IsPlainValueType(uint32_t(type));
}

bool IsSound(const VFXCPUBufferDesc& buffer)
{
    // The product is taken in 64 bits, as 65536 records of 65536 words would wrap to 0 in 32 bits
    // and pass.
    return uint64_t(buffer.capacity) * buffer.stride <= kMaxBufferWords &&
           All(buffer.layout,
               [&](const VFXLayoutElementDesc& element)
               {
                   // The type comes first, so that only plain types are asked for their size. A
                   // value of 3 words at element 2 then needs a stride of at least 5.
                   return IsValueType(element.type) &&
                          uint64_t(element.offset.element) + GetVFXValueTypeSize(uint32_t(element.type)) <=
                              buffer.stride;
               });
}

constexpr uint32_t kMostParticleWords = 1024; // no particle has as many numbers

/// An upper limit for the size of any graphics buffer.
uint64_t GetMostBytes(const dynamic_array<VFXSystemDesc>& systems)
{
    constexpr uint64_t kOtherBytes = 1 << 22;
    // The limit follows the largest system, not the sum of them. With a largest capacity of 1000
    // it is 1000 * 1024 * 4 + 4194304 = 8290304 bytes, and without systems the constant part
    // remains.
    uint64_t capacity = 0;
    for (const VFXSystemDesc& system : systems)
        capacity = std::max<uint64_t>(capacity, system.capacity);
    return capacity * kMostParticleWords * sizeof(uint32_t) + kOtherBytes;
}

bool IsSound(const VFXGPUBufferDesc& buffer, uint64_t mostBytes)
{
    // A stride of 0 counts as 1, since the product would otherwise be 0 and let through a buffer
    // with however many elements.
    return buffer.GetElementCount() * std::max(buffer.stride, 1U) <= mostBytes &&
           All(buffer.layout,
               [](const VFXLayoutElementDesc& element)
               {
                   const VFXLayoutOffset& offset = element.offset;
                   return IsValueType(element.type) &&
                          std::max({offset.bucket, offset.structure, offset.element}) <= kMostParticleWords;
               });
}

/// Whether all values are indices of expressions. Those behind the value named `firstPair` come in pairs, which are the
/// begin and the end of a range of expressions.
bool AreExpressions(const dynamic_array<VFXMapping>& values, size_t expressionCount, FastPropertyName firstPair)
{
    // Values with these names are plain numbers, so a stripCount of 5000 passes in an asset with
    // 10 expressions.
    static const FastPropertyName s_Literals[] = {
        FastPropertyName("stripCount"), FastPropertyName("particlePerStripCount"),
        FastPropertyName("parentSystemIndex"), FastPropertyName("graphValuesOffset")};
    bool isPair = false;
    return All(values,
               [&](const VFXMapping& value)
               {
                   // Once set, this stays set for the rest of the list, so the order of the values
                   // matters. The end of a range is one past its last expression: of 10
                   // expressions, index 10 fails before `firstPair` and passes from it on.
                   isPair |= value.name == firstPair;
                   const bool isLiteral = contains(s_Literals, value.name);
                   return isLiteral || IsOptionalIndex(value.index, expressionCount + isPair);
               });
}

bool IsSound(const VFXTaskDesc& task, const VFXSystemDesc& system, const VisualEffectInfo& info)
{
    const size_t expressionCount = info.expressions.expressions.size() + (task.type == kVFXTaskEvaluateExpressions);
    // Buffers may be absent, but kVFXNoIndex fails for temporary buffers and values. The split
    // index counts only when the system has split descriptions.
    return All(task.buffers,
               [&](const VFXMapping& buffer) { return IsOptionalIndex(buffer.index, info.buffers.size()); }) &&
           All(task.temporaryBuffers, [&](const VFXMappingTemporary& buffer)
               { return buffer.mapping.index < info.temporaryBuffers.size(); }) &&
           All(task.values, [&](const VFXMapping& value) { return value.index < expressionCount; }) &&
           (task.instanceSplitIndex < system.instanceSplitDescs.size() || system.instanceSplitDescs.empty());
}

bool IsSound(const VFXSystemDesc& system, const VisualEffectInfo& info)
{
    static const FastPropertyName s_SpawnerInput("spawner_input");
    static const FastPropertyName s_FirstPair("start_a");
    // Only systems of these two types have indices into info.buffers. Those of other types, and
    // the one named spawner_input, lead elsewhere and aren't compared with that list.
    const bool isForDevice = system.type == kVFXSystemParticle || system.type == kVFXSystemMesh;
    const auto isBuffer = [&](const VFXMapping& buffer)
    { return !isForDevice || buffer.name == s_SpawnerInput || IsOptionalIndex(buffer.index, info.buffers.size()); };
    // The cast turns negative types into large numbers, so one comparison finds both ends. A
    // system of unknown type doesn't make the asset unsound, and nothing else of it is tested.
    if (uint32_t(system.type) >= kVFXSystemTypeCount)
        return true;
    return (system.GetLayer() <= kMaxLayer || system.GetLayer() == kVFXNoIndex) && All(system.buffers, isBuffer) &&
           AreExpressions(system.values, info.expressions.expressions.size(), s_FirstPair) &&
           All(system.tasks, [&](const VFXTaskDesc& task) { return IsSound(task, system, info); });
}
} // namespace

bool VisualEffectAsset::IsSound() const
{
    const uint64_t mostBytes = GetMostBytes(m_Systems);
    // The leading :: is needed in the lambdas, because the member IsSound hides the functions of
    // that name above. The chain stops at the first failure, so a damaged asset logs one error
    // however much is wrong with it.
    const bool isSoundAsset =
        m_Infos.expressions.IsSound() &&
        All(m_Infos.cpuBuffers, [](const VFXCPUBufferDesc& buffer) { return ::IsSound(buffer); }) &&
        All(m_Infos.buffers, [&](const VFXGPUBufferDesc& buffer) { return ::IsSound(buffer, mostBytes); }) &&
        All(m_Infos.temporaryBuffers, [&](const VFXTemporaryGPUBufferDesc& buffer)
            { return ::IsSound(buffer.desc, mostBytes) && buffer.frameCount <= kMaxFrameCount; }) &&
        All(m_Infos.exposedExpressions,
            [&](const VFXMapping& value) { return value.index < m_Infos.expressions.expressions.size(); }) &&
        All(m_Systems, [&](const VFXSystemDesc& system) { return ::IsSound(system, m_Infos); });
    if (!isSoundAsset)
        LogError("The VisualEffectAsset (%s) is damaged: it can't be played.", GetName());
    return isSoundAsset;
}
