/*
 * Keeps constant buffers of matrices, rendering layers and shared light, so that draws of
 * unchanging instances can bind them instead of filling them again. LookupOrAdd marks the entries
 * that a layout needs, adds new ones and returns those that have a buffer. BuildMissing drops
 * entries left unmarked since its last run, clears the marks and starts a fill job for entries
 * wanted twice in a row. Both lock m_Lock, as they share m_Entries. Keys leave out the instances,
 * the group and the rendering layer mask, so one cache must serve one group with one mask.
 */
#include "Modules/Terrain/Details/DetailInstanceCBCache.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <xxhash.h>

bool DetailInstanceCBCache::IsSupported()
{
    // Batches are bound at offsets inside one buffer, and LookupOrAdd rounds their size up to this
    // alignment, so it can't be zero.
    return GetGraphicsCaps().m_HasSetConstantBuffer && GetGraphicsCaps().m_MinConstantBufferOffsetAlignment != 0;
}

static bool IsLight(uint32_t property)
{
    // Relies on the light properties forming one unbroken range of values.
    return property >= kInstancedSHAr && property <= kInstancedSHC;
}

/// Whether a buffer can be kept: nothing in it comes from the material, or from anything else that may change.
static bool CanBeKept(const InstancedAttributeLayout& attributes, bool hasLight)
{
    // A single other property rules out the whole buffer. Light is ruled out too when there is no
    // shared probe to fill it from.
    return std::ranges::all_of(attributes.GetEntries(),
                               [hasLight](const InstancedAttributeLayout::Entry& entry)
                               {
                                   const uint32_t property = entry.builtinIndex;
                                   return property == kInstancedRenderingLayer || (hasLight && IsLight(property)) ||
                                          property == kInstancedObjectToWorld || property == kInstancedWorldToObject;
                               });
}

dynamic_array<DetailInstanceCBCache::Buffer> DetailInstanceCBCache::LookupOrAdd(const InstancingLayout& layout,
                                                                                const InstanceLightProbe* light)
{
    dynamic_array<Buffer> found(kMemTempAlloc);
    const uint32_t alignment = GetGraphicsCaps().m_MinConstantBufferOffsetAlignment;
    const Mutex::AutoLock lock(m_Lock);
    for (uint32_t i = 0; i < layout.GetBufferCount(); ++i)
    {
        InstancedAttributeLayout attributes;
        attributes.ExtractStream(layout.GetAttributes(), uint8_t(i));
        if (attributes.GetEntries().empty() || !CanBeKept(attributes, light != nullptr))
            continue;
        attributes.MarkContiguousGroups();
        const bool isLit =
            std::ranges::any_of(attributes.GetEntries(), [](const auto& entry) { return IsLight(entry.builtinIndex); });
        const uint32_t count = layout.GetMaxInstanceCount();
        // The count is part of the key because it decides how the instances are split into
        // batches.
        uint32_t key = attributes.Hash() ^ count;
        // A lit buffer contains the probe, so another probe needs another entry. The pointer isn't
        // null here: CanBeKept turns down light properties without one.
        if (isLit)
            key = XXH32(light, sizeof(*light), key);

        Entry* entry = std::ranges::find(m_Entries, key, &Entry::key);
        if (entry == m_Entries.end())
        {
            const InstancingLayout::Buffer size = layout.GetBuffer(i, count);
            const uint32_t batchSize = std::max(size.boundSize, size.dataSize);
            entry = &m_Entries.emplace_back();
            entry->key = key;
            entry->attributes = attributes;
            entry->light = isLit ? *light : InstanceLightProbe();
            entry->instancesPerBatch = count;
            // Each batch has to start at an offset that can be bound: with an alignment of 256,
            // 8000 bytes become 8192.
            entry->batchSize = RoundUp(batchSize, alignment);
        }
        // Set even while there is no buffer yet; otherwise BuildMissing would drop the entry and
        // its frames would be counted from zero again.
        entry->isWanted = true;
        if (entry->buffer)
            found.push_back({i, entry->buffer->GetBufferID(), entry->batchSize});
    }
    return found;
}

void DetailInstanceCBCache::BuildMissing(const DetailInstanceData& data, uint32_t group, uint32_t renderingLayerMask)
{
    const Mutex::AutoLock lock(m_Lock);
    // Has to come before the marks are cleared below, or every entry would go.
    erase_if(m_Entries, [](const Entry& entry) { return !entry.isWanted; });
    for (Entry& entry : m_Entries)
    {
        entry.isWanted = false;
        // A new entry gets to 1 in the first call and is left alone; if it is marked again, the
        // next call gets to 2 and builds it.
        if (!entry.buffer && ++entry.frameCount > 1)
            Build(entry, data, group, renderingLayerMask);
    }
}

struct DetailInstanceCBCache::FillJob
{
    void Run() const
    {
        const DetailInstances::Group& instances = data->instances.groups[group];
        const ShaderPropertySheet noMaterial(kMemTempAlloc);
        // With 1200 instances and 500 per batch, this fills batches of 500, 500 and 200, which
        // start at 0, 1 and 2 times batchSize.
        for (uint32_t first = 0; first < instances.count; first += instancesPerBatch)
        {
            const uint32_t count = std::min(instancesPerBatch, instances.count - first);
            const InstanceMatrixRun run = {data->instances.matrices.data() + instances.firstMatrix + first, count};
            uint8_t* const block = memory + size_t(first / instancesPerBatch) * batchSize;
            FillInstancePropertiesFromRuns(
                attributes, &block, count, noMaterial,
                {.matrixRuns = {&run, 1}, .lightProbes = {&light, 1}, .renderingLayer = renderingLayerMask});
        }
    }

    InstancedAttributeLayout attributes;
    InstanceLightProbe light;
    SharedObjectRef<const DetailInstanceData> data;
    uint32_t group;
    uint32_t renderingLayerMask;
    uint32_t instancesPerBatch;
    uint32_t batchSize;
    uint8_t* memory;
};

void DetailInstanceCBCache::Build(Entry& entry, const DetailInstanceData& data, uint32_t group,
                                  uint32_t renderingLayerMask)
{
    // Rounds up, so that a last batch that is only partly filled has room as well.
    const uint32_t batchCount =
        (data.instances.groups[group].count + entry.instancesPerBatch - 1) / entry.instancesPerBatch;
    const size_t size = size_t(batchCount) * entry.batchSize;
    entry.buffer = Adopt(NewWithLabel<GraphicsBuffer>(kMemTerrain, size / sizeof(Vector4f), sizeof(Vector4f),
                                                      kGfxBufferConstant, kGfxBufferModeImmutable, kMemTerrain));
    auto* const memory = static_cast<uint8_t*>(AllocateWithLabel(size, alignof(Matrix4x4f), kMemTempJobAlloc));
    // The job doesn't write the padding between batches or the unused end of the last one.
    std::fill_n(memory, size, uint8_t(0));
    // The job gets copies and a reference of its own, because the entry may move or be dropped
    // before it runs.
    auto* const job = NewWithLabel<FillJob>(
        kMemTempJobAlloc, FillJob{entry.attributes, entry.light, SharedObjectRef<const DetailInstanceData>(&data),
                                  group, renderingLayerMask, entry.instancesPerBatch, entry.batchSize, memory});
    JobFence fence = ScheduleJob(
        [](void* userData)
        {
            static_cast<FillJob*>(userData)->Run();
            DeleteWithLabel(static_cast<FillJob*>(userData), kMemTempJobAlloc);
        },
        job);
    GetGfxDevice()->UpdateBufferWithFence(fence, memory, entry.buffer->GetBufferID(), size, 0);
}
