/*
 * Turns the weights of blend shapes into weighted frames, and adds the frames' deltas to vertices.
 * CollectActiveBlendShapeFrames does the first step for both ways of applying them:
 * ApplyBlendShapes copies and moves a whole vertex buffer, while ApplyBlendShapesToFourVertices
 * looks up just four vertices and adds to what the caller passes in.
 */
#include "Runtime/Graphics/Mesh/Skinning/BlendShapes.h"

#include "Runtime/Graphics/Mesh/BlendShapeData.h"
#include "Runtime/Graphics/Mesh/Skinning/SkinMeshInfo.h"

#include <algorithm>
#include <cstring>

namespace
{
constexpr float kLeastWeight = 1e-6F;

/// How far the weight is on its way. Frames that are no way apart are reached at once.
float GetProgress(float weight, float from, float to)
{
    // Gives 0.5 for the weight 75 between 50 and 100, and more than 1 beyond the end. The test for
    // equality avoids a division by zero.
    return to == from ? float(weight >= to) : (weight - from) / (to - from);
}

dynamic_array<BlendShapeFrameWeight> CollectFrames(const SkinMeshInfo& info)
{
    dynamic_array<BlendShapeFrameWeight> frames(kMemTempAlloc);
    CollectActiveBlendShapeFrames(frames, *info.blendShapeData, info.blendShapeWeightCount, info.blendShapeWeights,
                                  info.minBlendShapeWeight, info.maxBlendShapeWeight);
    return frames;
}

/// Positions, normals and tangents follow each other. All are three floats here: the tangent's side stays.
template <int kVectorCount>
void AddFrame(const MeshBlendShape& frame, const BlendShapeVertex* moved, float weight, const SkinMeshInfo& info,
              uint8_t* out)
{
    for (uint32_t i = 0; i < frame.vertexCount; ++i)
    {
        const BlendShapeVertex& delta = moved[i];
        // Keeps the write within the vertices that were copied to `out`.
        if (delta.index >= uint32_t(info.vertexCount))
            continue;
        auto* vertex = reinterpret_cast<Vector3f*>(out + size_t(delta.index) * uint32_t(info.stride));
        vertex[0] += delta.vertex * weight;
        if constexpr (kVectorCount > 1)
            vertex[1] += delta.normal * weight;
        if constexpr (kVectorCount > 2)
            vertex[2] += delta.tangent * weight;
    }
}

// Each column is one vertex, and the rows are its x, y and z.
void AddToColumn(Float4 (&rows)[3], int column, const Vector3f& value)
{
    rows[0][column] += value.x;
    rows[1][column] += value.y;
    rows[2][column] += value.z;
}
} // namespace

// `weights` and the channels in `data` need at least `shapeCount` entries.
void CollectActiveBlendShapeFrames(dynamic_array<BlendShapeFrameWeight>& out, const BlendShapeData& data,
                                   uint32_t shapeCount, const float* weights, float minWeight, float maxWeight)
{
    constexpr float kWhole = 1 - kLeastWeight;
    for (uint32_t i = 0; i < shapeCount; ++i)
    {
        const MeshBlendShapeChannel& shape = data.channels[i];
        const float* fullWeights = data.fullWeights.data() + shape.frameIndex;
        const float weight = std::max(minWeight, weights[i]);
        // Up to its first frame a shape grows from nothing: with a full weight of 50, the weight
        // 25 shows half of that frame. A single frame is handled here at any weight.
        if (shape.frameCount == 1 || weight < fullWeights[0])
        {
            const float share = std::clamp(GetProgress(weight, 0, fullWeights[0]), minWeight, maxWeight);
            // Compares the absolute value, because a share can be negative if `minWeight` allows
            // it.
            if (std::abs(share) > kLeastWeight)
                out.push_back({shape.frameIndex, share});
            continue;
        }
        int32_t next = 1;
        // Stops at the last frame, so that larger weights extend the final pair. With full weights
        // 30, 60 and 100, the weight 80 lies halfway between the second and the third, and each
        // gets 0.5.
        while (next < shape.frameCount - 1 && weight > fullWeights[next])
            ++next;
        const float share = GetProgress(weight, fullWeights[next - 1], fullWeights[next]);
        // Past the last frame the share exceeds 1, and the frame before it must not be added with
        // a negative weight.
        if (share < kWhole)
            out.push_back({shape.frameIndex + next - 1, 1 - share});
        if (share > kLeastWeight)
            out.push_back({shape.frameIndex + next, std::min(share, maxWeight)});
    }
}

void ApplyBlendShapes(const SkinMeshInfo& info, uint8_t* out)
{
    // Frames only add to vertices, and many may not be in any frame, so everything is copied
    // first. The two buffers must not overlap.
    memcpy(out, info.sourceVertices, size_t(info.vertexCount) * uint32_t(info.stride));
    const BlendShapeData& data = *info.blendShapeData;
    for (const BlendShapeFrameWeight& active : CollectFrames(info))
    {
        const MeshBlendShape& frame = data.shapes[active.shapeIndex];
        const bool hasNormals = info.hasNormals && frame.hasNormals;
        // AddFrame finds tangents right after normals, so it can only add them where there are
        // normals as well.
        const bool hasTangents = hasNormals && info.hasTangents && frame.hasTangents;
        // Chosen once for each frame, which spares the loop over its vertices these tests.
        const auto add = hasTangents ? &AddFrame<3> : hasNormals ? &AddFrame<2> : &AddFrame<1>;
        add(frame, data.vertices.data() + frame.firstVertex, active.weight, info, out);
    }
}

void ApplyBlendShapesToFourVertices(const SkinMeshInfo& info, const uint32_t (&vertices)[4], Float4 (&positions)[3],
                                    Float4 (&normals)[3])
{
    const BlendShapeData& data = *info.blendShapeData;
    for (const BlendShapeFrameWeight& active : CollectFrames(info))
    {
        const MeshBlendShape& frame = data.shapes[active.shapeIndex];
        const BlendShapeVertex* first = data.vertices.data() + frame.firstVertex;
        const BlendShapeVertex* end = first + frame.vertexCount;
        for (int column = 0; column < 4; ++column)
        {
            // The binary search needs the deltas of a frame sorted by rising index.
            const BlendShapeVertex* delta =
                std::lower_bound(first, end, vertices[column],
                                 [](const BlendShapeVertex& moved, uint32_t vertex) { return moved.index < vertex; });
            // The frame doesn't move this vertex.
            if (delta == end || delta->index != vertices[column])
                continue;
            AddToColumn(positions, column, delta->vertex * active.weight);
            if (info.hasNormals && frame.hasNormals)
                AddToColumn(normals, column, delta->normal * active.weight);
        }
    }
}
