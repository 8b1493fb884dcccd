#pragma once

#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/Graphics/Instancing/InstanceBuffers.h"

class InstanceProbeRecord;
struct DrawMeshData;

// Draws of many instances, with as few calls as their layout allows. The pass is set. `channels` are the ShaderChannel
// bits that it reads.

/// The mesh of a node whose draw data is a DrawMeshData.
const DrawMeshData& GetNodeMesh(const RenderNode& node);
/// Sets what a batch has in common: all instances are mirrored, or none. Without matrices of their own all stand at one
/// place.
void ApplyPlaceOfInstances(GfxDevice& device, const InstancingLayout& layout, const RenderNode& first);
/// Draws renderers that share a pass. Those that follow each other with the same mesh are one draw.
void DrawInstancedRenderNodes(GfxDevice& device, const RenderNodeQueue& queue, const RenderBatch& batch,
                              uint32_t channels, const DrawMeshData& (*getMesh)(const RenderNode&) = &GetNodeMesh);

/// Draws a mesh once for each matrix in the "quarn_ObjectToWorldArray" of the instances' sheet.
void DrawMeshInstancedFromPropertyArrays(GfxDevice& device, const InstancingLayout& layout,
                                         const InstanceProbeRecord& instances, const DrawMeshData& mesh,
                                         uint32_t subMesh, uint32_t channels);

/// Call it before draws whose instances are the shader's own affair.
void PrepareProceduralInstances(GfxDevice& device);

/// Prepares draws that only make the device ready: there is room for so many instances, which have nothing of their
/// own.
void PrepareSinglePassInstanceBuffers(InstanceBuffers& buffers, const InstancingLayout& layout, uint32_t instanceCount);

/// For instances of another kind:
///
///     DrawInstancedChunks(device, layout, total,
///                         [&](uint32_t first, uint32_t count, uint8_t* const* blocks) { ...; return JobFence(); },
///                         [&](uint32_t first, uint32_t count) { ... });
///
/// `fill` writes the properties of a chunk, or returns the fence of a job that does. `draw` draws it. See
/// InstanceBuffers for the excluded buffers.
template <class Fill, class Draw>
void DrawInstancedChunks(GfxDevice& device, const InstancingLayout& layout, uint32_t instanceCount, const Fill& fill,
                         const Draw& draw, uint32_t excludedBuffers = 0)
{
    InstanceBuffers buffers(device, layout, excludedBuffers);
    for (uint32_t first = 0; first < instanceCount; first += buffers.GetInstanceCount())
    {
        buffers.BeginChunk(instanceCount - first);
        buffers.EndChunk(fill(first, buffers.GetInstanceCount(), buffers.GetBlocks()));
        draw(first, buffers.GetInstanceCount());
    }
}
