#pragma once

#include "Modules/UI/Batching/CanvasBlock.h"

/// Copies the vertices and indices of a canvas to the device, in the order of drawing. Deletes itself afterwards.
struct CanvasGeometryJob : GeometryJobOutput
{
    struct Part
    {
        const uint8_t* vertices;
        const uint16_t* indices;
        uint32_t vertexCount;
        uint32_t indexCount;
        uint32_t vertexPlace; ///< among all vertices
        uint32_t indexPlace;  ///< among all indices
        uint32_t firstIndex;  ///< of its vertices in their draw
    };

    static void Run(void* userData);

    uint32_t vertexStride;
    dynamic_array<Part> parts{kMemTempJobAlloc};
    dynamic_array<SharedObjectRef<CanvasBlock>> blocks{kMemTempJobAlloc}; ///< which have what the parts point to
};
