#pragma once

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/Prefetch.h"
#include "Runtime/GfxDevice/GeometryJobTasks.h"

#include <new>

class GfxDevice;
class VertexDeclaration;

/// The part of a batch that one job writes.
struct GeometryBatchPart
{
    void* vertices;
    uint16_t* indices; ///< null when the batch has none
    uint32_t firstItem;
    uint32_t endItem;
    uint32_t firstVertex; ///< its number in the draw, to which the indices are added
};

/// The part of GeometryBatch that is the same for all kinds of items.
class GeometryBatchBase
{
public:
    GeometryBatchBase(const GeometryBatchBase&) = delete;

    /// Call it after Schedule. Waits for the jobs, and draws with the state that is set.
    void Draw(GfxDevice& device, VertexDeclaration* declaration, bool usesDefaultStream);

    uint32_t GetItemCount() const { return m_ItemCount; }
    /// Whether the next item is the first one of a job.
    bool IsPartFull() const
    {
        constexpr uint32_t kVerticesPerJob = 4000; // with fewer the scheduling costs more than it saves
        return m_ItemCount == m_EndOfPart || m_Share.vertexCount >= kVerticesPerJob;
    }

protected:
    /// The memory that the jobs read, and free.
    struct Memory
    {
        GeometryJobShare* shares; // by job
        GeometryBatchPart* parts;
        uint8_t* data;
    };

    GeometryBatchBase(GfxPrimitiveType topology, uint32_t vertexStride, uint32_t itemsPerJob);
    ~GeometryBatchBase();

    /// Allocates one block for the Memory struct, the items, and the data that they point to. Returns where the items
    /// begin.
    void* Allocate(uint64_t memorySize, uint64_t itemSize, uint32_t capacity, uint64_t dataSize);
    void CountItem(uint32_t vertexCount, uint32_t indexCount)
    {
        if (IsPartFull())
            BeginPart(indexCount > 0);
        ++m_ItemCount;
        m_Share.vertexCount += vertexCount;
        m_Share.indexCount += indexCount;
    }
    void Schedule(GfxDevice& device, JobForEachFunction write, JobFunction finish);

    Memory* m_Memory = nullptr; // null once the jobs have it

private:
    void BeginPart(bool hasIndices);
    void EndPart();

    const GfxPrimitiveType m_Topology;
    const uint32_t m_VertexStride;
    const uint32_t m_ItemsPerJob;
    uint32_t m_ItemCount = 0;
    uint32_t m_JobCount = 0;
    uint32_t m_EndOfPart = 0;      // the part is full at this item
    GeometryJobShare m_Share = {}; // of the part that grows
    // In the parts before that one
    uint32_t m_VertexCount = 0;
    uint32_t m_IndexCount = 0;
    GeometryJobFence m_Fence;
    dynamic_array<DrawBuffersRange> m_Ranges{kMemTempAlloc};
};

/// Many small things that are drawn as one. Jobs write their vertices and 16-bit indices; the caller only says what
/// there is, and how large:
///
///     GeometryBatch<Halo, HaloView> batch(kPrimitiveTriangleStrip, sizeof(Vertex), halos.size(), {cameraPosition});
///     for (const Halo& halo : halos)
///         batch.Add(halo, kVerticesPerHalo, 0);
///     batch.Schedule(device, &WriteHalos);
///     ... set the pass, while the jobs write ...
///     batch.Draw(device, declaration, usesDefaultStream);
///
/// Between Schedule and Draw nothing else may draw from the device's own buffers. Items are copied byte by byte, and
/// never destroyed; Common is, after the jobs. Strips with indices are drawn job by job, each from its own first vertex
/// on: a job can't join its strip to one that another writes.
///
/// For the thread that draws. Geometry that waits for its draw longer than that, such as that of lines and particles,
/// is made in RendererTypeRecord::willRender.
template <class Item, class Common>
class GeometryBatch : public GeometryBatchBase
{
public:
    /// Runs on job threads, and writes the items from `part.firstItem` on.
    using Writer = void (*)(const Common& common, const Item* items, const GeometryBatchPart& part);

    /// Makes room for `capacity` items, and for `dataSize` bytes that they point to.
    GeometryBatch(GfxPrimitiveType topology, uint32_t vertexStride, uint32_t capacity, const Common& common,
                  uint32_t itemsPerJob = 64, uint64_t dataSize = 0)
        : GeometryBatchBase(topology, vertexStride, itemsPerJob)
    {
        m_Items = static_cast<Item*>(Allocate(sizeof(TypedMemory), sizeof(Item), capacity, dataSize));
        auto* memory = static_cast<TypedMemory*>(m_Memory);
        new (&memory->common) Common(common);
        memory->items = m_Items;
    }
    ~GeometryBatch()
    {
        if (m_Memory)
            static_cast<TypedMemory*>(m_Memory)->common.~Common();
    }

    // Call these before Schedule.
    uint8_t* GetData() { return m_Memory->data; }
    void Add(const Item& item, uint32_t vertexCount, uint32_t indexCount)
    {
        constexpr uint32_t kPrefetchDistance = 20; // jobs have read what lay there in the last frame
        PrefetchForWriting<sizeof(Item)>(m_Items + GetItemCount() + kPrefetchDistance);
        new (&m_Items[GetItemCount()]) Item(item);
        CountItem(vertexCount, indexCount);
    }

    void Schedule(GfxDevice& device, Writer writer)
    {
        static_cast<TypedMemory*>(m_Memory)->writer = writer;
        GeometryBatchBase::Schedule(device, &Write, &Finish);
    }

private:
    struct TypedMemory : Memory
    {
        Common common;
        Item* items;
        Writer writer;
    };
    static_assert(alignof(TypedMemory) <= 16 && alignof(Item) <= 16);

    static void Write(void* userData, uint32_t job)
    {
        const auto& memory = *static_cast<const TypedMemory*>(static_cast<Memory*>(userData));
        const GeometryJobShare& share = memory.shares[job];
        GeometryBatchPart part = memory.parts[job];
        part.vertices = share.vertices;
        part.indices = static_cast<uint16_t*>(share.indices);
        if (part.vertices && (part.indices || share.indexCount == 0))
            memory.writer(memory.common, memory.items, part);
    }
    static void Finish(void* userData)
    {
        auto* memory = static_cast<TypedMemory*>(static_cast<Memory*>(userData));
        memory->common.~Common();
        FreeWithLabel(memory, kMemTempJobAlloc);
    }

    Item* m_Items;
};
