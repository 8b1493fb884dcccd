#include "Modules/UI/CanvasBatchData.h"

#include "Modules/UI/Batching/CanvasBatchCache.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"

// --- Instructions ---

void CanvasBatchData::AddInstruction(CanvasRendererHandle& handle)
{
    handle = {this, int32_t(instructions.size()), int32_t(handles.size())};
    instructions.emplace_back();
    handles.push_back(&handle);
    Mark(kRebatchAndRebuild);
}

CanvasRenderInstruction& CanvasBatchData::ChangeInstruction(const CanvasRendererHandle& handle)
{
    AssertSynced(output.batchingFence);
    const size_t block = size_t(handle.instruction) / CanvasBlock::kInstructionCount;
    if (cache && block < cache->blocks.size())
        cache->blocks[block] = {};
    return instructions[handle.instruction];
}

void CanvasBatchData::RemoveInstruction(CanvasRendererHandle& handle)
{
    if (!handle.IsAttached())
        return;
    CanvasBatchData& data = *handle.batchData;
    SyncFence(data.output.batchingFence); // its jobs read the mesh
    data.ChangeInstruction(handle).mesh = {};
    data.handles[handle.slot] = nullptr;
    data.Mark(kRebatchAndRebuild);
    handle = {};
}

void CanvasBatchData::Clear()
{
    SyncFence(output.batchingFence);
    for (CanvasRendererHandle* handle : handles)
        if (handle && handle->batchData == this) // else another canvas has taken it over
            *handle = {};
    handles.clear();
    instructions.clear();
    if (cache)
        cache->blocks.clear();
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
    instructions.clear_dealloc();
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
