#include "Modules/UI/CanvasBatchData.h"

#include "Modules/UI/Batching/CanvasBatchCache.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"

#include <utility>

// --- Instructions ---

void CanvasBatchData::SetHandles(dynamic_array<CanvasRendererHandle*> newHandles)
{
    SyncFence(output.batchingFence);
    if (!cache)
        cache = NewWithLabel<CanvasBatchCache>(kMemRenderer);
    cache->SetRuns(handles, newHandles);
    const dynamic_array<CanvasRendererHandle*> oldHandles = std::exchange(handles, std::move(newHandles));
    for (size_t run = 0; run < cache->runs.size(); ++run)
        for (uint32_t slot = cache->runs[run].begin; slot < cache->runs[run].end; ++slot)
        {
            CanvasRendererHandle& handle = *handles[slot];
            handle.batchData = this;
            handle.slot = int32_t(slot);
            handle.run = int32_t(run);
            handle.isHidden = false;
        }
    const auto isThere = [&](const CanvasRendererHandle& handle)
    { return size_t(handle.slot) < handles.size() && handles[size_t(handle.slot)] == &handle; };
    for (CanvasRendererHandle* old : oldHandles)
        if (old && !isThere(*old))
            *old = {};
}

CanvasRenderInstruction& CanvasBatchData::ChangeInstruction(CanvasRendererHandle& handle)
{
    AssertSynced(output.batchingFence);
    cache->runs[size_t(handle.run)].block = {};
    return handle.instruction;
}

void CanvasBatchData::HideInstruction(CanvasRendererHandle& handle)
{
    if (!handle.IsAttached())
        return;
    CanvasBatchData& data = *handle.batchData;
    SyncFence(data.output.batchingFence); // its jobs read the mesh
    data.ChangeInstruction(handle).mesh = {};
    handle.isHidden = true;
    data.Mark(kRebatch);
    data.Mark(kRenumber);
}

void CanvasBatchData::RemoveInstruction(CanvasRendererHandle& handle)
{
    if (!handle.IsAttached())
        return;
    HideInstruction(handle);
    handle.batchData->handles[size_t(handle.slot)] = nullptr;
    handle = {};
}

void CanvasBatchData::Clear()
{
    SyncFence(output.batchingFence);
    for (CanvasRendererHandle* handle : handles)
        if (handle)
            *handle = {};
    handles.clear();
    if (cache)
        cache->runs.clear();
    vertexTotal = 0;
    indexTotal = 0;
    flags = 0;
}

void CanvasBatchData::ClearAndFree()
{
    const uint16_t changes = flags;
    Clear();
    flags = changes;
    DeleteWithLabel(std::exchange(cache, nullptr), kMemRenderer);
    handles.clear_dealloc();
}

// --- What batching makes of them ---

CanvasGeometryBuffers::~CanvasGeometryBuffers()
{
    for (GfxBuffer* buffer : {vertices, indices})
        if (buffer)
            GetGfxDevice()->DeleteBuffer(buffer);
}

void CanvasBatchOutput::Sync()
{
    SyncFence(batchingFence);
    if (geometryFence.record)
        GetGfxDevice()->PutGeometryJobFence(geometryFence);
}

void CanvasBatchOutput::Release()
{
    Sync();
    for (const CanvasSubBatch& subBatch : subBatches)
        if (subBatch.properties)
            subBatch.properties->Release();
    subBatches.clear_dealloc();
    batches.clear_dealloc();
    usedSubBatchCount = 0;
    buffers = {};
}
