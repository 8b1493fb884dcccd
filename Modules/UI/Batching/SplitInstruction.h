#pragma once

#include "Modules/UI/CanvasBatchData.h"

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
    const SubMesh& GetSubMesh() const { return source->mesh->subMeshes[draw]; }

    const CanvasRenderInstruction* source; ///< the list stays as it is until the batches are there
    uint32_t draw;                         ///< of the source
    int32_t material;                      ///< instance ID
    TextureID mainTexture;
    uint8_t flags; ///< CanvasRenderInstruction::Flags
};

/// Puts what can be drawn together next to each other, and leaves things that overlap in their order.
void SortSplitInstructions(dynamic_array<SplitInstruction>& instructions, const MinMaxAABB& bounds);

/// Whether the two can't be parts of one draw.
bool NeedsOtherDraw(const SplitInstruction& a, const SplitInstruction& b);

/// What the geometry job writes of an instruction.
struct CanvasGeometryInstruction
{
    using bitwise_movable = CanvasGeometryInstruction;

    SharedObjectRef<const SharedMeshData> mesh;
    uint32_t subMesh;
    uint32_t firstVertex; ///< in its draw
    Matrix4x4f toCanvas;
    ColorRGBAf color; ///< as shaders take it
};

/// Divides the sorted instructions into draws, with the properties of each.
void PrepareCanvasBatches(CanvasBatchOutput& output, const dynamic_array<SplitInstruction>& instructions,
                          bool isAlwaysGamma, dynamic_array<CanvasGeometryInstruction>& geometry);
