#pragma once

#include "Modules/UI/CanvasBatchData.h"

/// What the geometry job writes of a part of a mesh.
struct CanvasGeometryInstruction
{
    using bitwise_movable = CanvasGeometryInstruction;

    SharedObjectRef<const SharedMeshData> mesh;
    uint32_t subMesh;
    Matrix4x4f toCanvas;
    ColorRGBAf color; ///< as shaders take it

    // Where it goes, which the batches tell
    uint32_t vertexPlace = 0; ///< among all vertices
    uint32_t indexPlace = 0;  ///< among all indices
    uint32_t firstIndex = 0;  ///< of its vertices in their draw
};

/// A part of a mesh that a canvas draws with one material, or the place of a nested canvas.
struct SplitInstruction
{
    bool IsNestedCanvas() const { return flags & CanvasRenderInstruction::kNestedCanvas; }
    /// Whether it may be drawn before or after others that it doesn't touch. All else keeps its place.
    bool IsSortable() const
    {
        constexpr uint8_t kKinds = CanvasRenderInstruction::kNestedCanvas | CanvasRenderInstruction::kInCanvasPlane;
        return (flags & kKinds) == CanvasRenderInstruction::kInCanvasPlane;
    }

    const CanvasRenderInstruction* source; ///< the list stays as it is until the batches are there
    uint8_t flags;                         ///< CanvasRenderInstruction::Flags
    // Of a mesh
    int32_t material = 0; ///< instance ID
    TextureID mainTexture = kNoTextureID;
    uint32_t vertexCount = 0;
    uint32_t indexCount = 0;
    CanvasGeometryInstruction* geometry = nullptr;
};

/// Puts what can be drawn together next to each other, and leaves things that overlap in their order.
void SortSplitInstructions(dynamic_array<SplitInstruction>& instructions, const MinMaxAABB& bounds);

/// Whether the two can't be parts of one draw.
bool NeedsOtherDraw(const SplitInstruction& a, const SplitInstruction& b);

/// Divides the sorted instructions into draws, with the properties of each, and tells their geometry where it goes.
void PrepareCanvasBatches(CanvasBatchOutput& output, const dynamic_array<SplitInstruction>& instructions,
                          bool isAlwaysGamma);
