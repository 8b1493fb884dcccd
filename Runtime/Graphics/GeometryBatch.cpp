/*
 * Splits items into parts, one for each job, and sums their vertices and indices, so that the
 * device can be asked for memory of the right size before the jobs write into it. CountItem begins
 * a part when the last one is full, which closes that one; Schedule closes the final part and
 * gives the memory block to the jobs. Draw then waits for the fence and draws the ranges gathered
 * on the way.
 */
#include "Runtime/Graphics/GeometryBatch.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Math/Rounding.h"

#include <utility>

// The device's own buffers, as they are at each call
static constexpr GeometryBufferReference kVertices = {nullptr, false, kGfxBufferVertex};
static constexpr GeometryBufferReference kIndices = {nullptr, false, kGfxBufferIndex};

GeometryBatchBase::GeometryBatchBase(GfxPrimitiveType topology, uint32_t vertexStride, uint32_t itemsPerJob)
    : m_Topology(topology), m_VertexStride(vertexStride), m_ItemsPerJob(itemsPerJob)
{
}

GeometryBatchBase::~GeometryBatchBase()
{
    // Holds the block only if Schedule has not run; after that the jobs own it, and Finish frees
    // it.
    FreeWithLabel(m_Memory, kMemTempJobAlloc);
}

void* GeometryBatchBase::Allocate(uint64_t memorySize, uint64_t itemSize, uint32_t capacity, uint64_t dataSize)
{
    constexpr uint64_t kAlignment = 16;
    const auto align = [](uint64_t size) { return AlignUp(size, kAlignment); };
    const uint64_t items = align(memorySize);
    // Jobs can't outnumber items, as a part begins only for an item that is being counted, so
    // `capacity` entries are enough for shares and parts too. Each area starts at a multiple of
    // 16: 3 items of 20 bytes take 64.
    const uint64_t shares = items + align(capacity * itemSize);
    const uint64_t parts = shares + align(capacity * sizeof(GeometryJobShare));
    const uint64_t data = parts + align(capacity * sizeof(GeometryBatchPart));
    auto* block = static_cast<uint8_t*>(AllocateWithLabel(data + dataSize, kAlignment, kMemTempJobAlloc));
    m_Memory = reinterpret_cast<Memory*>(block);
    m_Memory->shares = reinterpret_cast<GeometryJobShare*>(block + shares);
    m_Memory->parts = reinterpret_cast<GeometryBatchPart*>(block + parts);
    m_Memory->data = block + data;
    return block + items;
}

void GeometryBatchBase::BeginPart(bool hasIndices)
{
    EndPart();
    const bool isApart = m_Topology == kPrimitiveTriangleStrip && hasIndices;
    m_Share = {nullptr, nullptr, 0, 0, m_VertexStride, sizeof(uint16_t)};
    // If the previous part ended at vertex 100, this one adds 100 to its indices in a shared
    // range, but 0 in a range of its own, whose baseVertex is already 100. EndPart fills in
    // endItem.
    m_Memory->parts[m_JobCount++] = {nullptr, nullptr, m_ItemCount, m_ItemCount, isApart ? 0 : m_VertexCount};
    m_EndOfPart = m_ItemCount + m_ItemsPerJob;
    if (m_Ranges.empty() || isApart)
    {
        DrawBuffersRange& range = m_Ranges.emplace_back();
        range.topology = m_Topology;
        range.firstIndexByte = m_IndexCount * uint32_t(sizeof(uint16_t));
        range.baseVertex = m_VertexCount;
    }
}

void GeometryBatchBase::EndPart()
{
    // The first BeginPart has no part to close.
    if (m_JobCount == 0)
        return;
    m_Memory->shares[m_JobCount - 1] = m_Share;
    m_Memory->parts[m_JobCount - 1].endItem = m_ItemCount;
    m_Ranges.back().vertexCount += m_Share.vertexCount;
    m_Ranges.back().indexCount += m_Share.indexCount;
    m_VertexCount += m_Share.vertexCount;
    m_IndexCount += m_Share.indexCount;
}

void GeometryBatchBase::Schedule(GfxDevice& device, JobForEachFunction write, JobFunction finish)
{
    EndPart();
    device.AllocateTransientGeometry(kGfxBufferVertex, m_VertexCount, m_VertexStride);
    if (m_IndexCount > 0)
        device.AllocateTransientGeometry(kGfxBufferIndex, m_IndexCount, sizeof(uint16_t));
    m_Fence = CreateGeometryJobFence();
    // Read before the call: its arguments are evaluated in order, and m_Memory is null after the
    // exchange.
    GeometryJobShare* const shares = m_Memory->shares;
    device.ScheduleGeometryJobsWithFence({m_Fence, write, finish, std::exchange(m_Memory, nullptr), shares, m_JobCount},
                                         kVertices, m_IndexCount > 0 ? kIndices : GeometryBufferReference());
}

void GeometryBatchBase::Draw(GfxDevice& device, VertexDeclaration* declaration, bool usesDefaultStream)
{
    device.PutGeometryJobFence(m_Fence);
    device.DrawVertexStreams(m_IndexCount > 0 ? kIndices : GeometryBufferReference(), sizeof(uint16_t), kVertices,
                             m_VertexStride, m_Ranges.data(), m_Ranges.size(), declaration, usesDefaultStream ? 0 : -1);
}
