#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Float4.h"

struct BlendShapeData;
struct SkinMeshInfo;

/// A frame of some blend shape, and how much of it shows.
struct BlendShapeFrameWeight
{
    int32_t shapeIndex; ///< in BlendShapeData::shapes
    float weight;
};

/// Adds the frames that the weights of the shapes lead to, two at most for each. Beyond its last frame a shape goes on
/// as far as `maxWeight` allows.
void CollectActiveBlendShapeFrames(dynamic_array<BlendShapeFrameWeight>& out, const BlendShapeData& data,
                                   uint32_t shapeCount, const float* weights, float minWeight, float maxWeight);

/// Writes the source's vertices, moved by the blend shapes.
void ApplyBlendShapes(const SkinMeshInfo& info, uint8_t* out);

/// Moves just these four vertices. They come as rows: four x, four y, four z.
void ApplyBlendShapesToFourVertices(const SkinMeshInfo& info, const uint32_t (&vertices)[4], Float4 (&positions)[3],
                                    Float4 (&normals)[3]);
