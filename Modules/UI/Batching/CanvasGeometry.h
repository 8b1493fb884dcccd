#pragma once

#include "Modules/UI/Batching/SplitInstruction.h"
#include "Runtime/Jobs/JobBlocks.h"

/// Whether the part's triangles can be drawn at all: scripts may say of it what they like.
bool CanWriteSubMesh(const SharedMeshData& mesh, uint32_t subMesh);

/// Writes the vertices and indices of a canvas, in its own space. Deletes itself afterwards.
struct CanvasGeometryJob : GeometryJobOutput
{
    struct Block
    {
        dynamic_array<CanvasGeometryInstruction> instructions{kMemTempJobAlloc};
    };

    static void Run(void* userData);

    VertexChannelLayout layout;
    uint32_t stride;
    bool convertsColors;             ///< to linear ones
    Block blocks[kMaximumJobBlocks]; ///< each is written by one thread
    size_t blockCount;
};
