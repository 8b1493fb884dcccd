#pragma once

#include "Modules/UIToolkit/Shapes/UIRVertex.h"
#include "Runtime/Core/DynamicArray.h"

/// A mesh as scripts get it. They copy it out before they ask for the next one from the same buffer.
struct MeshWriteData
{
    const UIRVertex* vertices;
    const uint16_t* indices;
    uint32_t vertexCount;
    uint32_t indexCount;
};
static_assert(sizeof(MeshWriteData) == 24, "scripts have the same struct");

/// Where the UI toolkit's shapes are written: a list of triangles, whose indices count from the first vertex.
///
///     buffer.Clear();
///     buffer.WriteVertex(vertex); ...
///     buffer.WriteTriangle(0, 1, 2);
///     return buffer.GetResult();
///
/// It keeps its memory from shape to shape.
struct MeshBuildBuffer
{
    static constexpr size_t kMaxVertexCount = 65536; ///< as many as indices can reach

    void Clear()
    {
        vertices.clear();
        indices.clear();
    }
    UIRVertex& WriteVertex(const UIRVertex& vertex) { return vertices.emplace_back(vertex); }
    void WriteIndex(uint16_t index) { indices.push_back(index); }
    /// Returns new indices. The caller has to set all of them.
    uint16_t* AddIndices(size_t count)
    {
        indices.resize_uninitialized(indices.size() + count);
        return indices.end() - count;
    }
    void WriteTriangle(size_t a, size_t b, size_t c)
    {
        uint16_t* const triangle = AddIndices(3);
        triangle[0] = uint16_t(a);
        triangle[1] = uint16_t(b);
        triangle[2] = uint16_t(c);
    }
    MeshWriteData GetResult() const
    {
        return {vertices.data(), indices.data(), uint32_t(vertices.size()), uint32_t(indices.size())};
    }

    dynamic_array<UIRVertex> vertices;
    dynamic_array<uint16_t> indices;
};
