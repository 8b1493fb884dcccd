#pragma once

#include "Modules/UI/CanvasBatchData.h"
#include "Runtime/Math/Float4.h"

/// A part of a mesh that a canvas draws with one material, or the place of a nested canvas.
struct SplitInstruction
{
    bool IsNestedCanvas() const { return flags & CanvasRenderInstruction::kNestedCanvas; }
    /// Whether the part is drawn. Otherwise it only keeps its place in the hierarchy, until it is seen.
    bool IsDrawn() const { return vertexCount > 0 || IsNestedCanvas(); }
    /// Whether the part is drawn after all before it, and before all behind it. Other parts change places with those
    /// that they don't touch.
    bool KeepsPlace() const
    {
        constexpr uint8_t kKinds = CanvasRenderInstruction::kNestedCanvas | CanvasRenderInstruction::kInCanvasPlane;
        return IsDrawn() && (flags & kKinds) != CanvasRenderInstruction::kInCanvasPlane;
    }

    /// Whether the part has the same place among the same others as another one.
    bool SortsLike(const SplitInstruction& other) const
    {
        return GetSetLanes(box == other.box) == 0xF && clipRect == other.clipRect && material == other.material &&
               mainTexture == other.mainTexture && flags == other.flags && IsDrawn() == other.IsDrawn();
    }

    Float4 box = {}; ///< in the canvas: left, bottom, and with the other sign right and top
    Rectf clipRect = Rectf(0, 0, 0, 0);
    const CanvasRenderInstruction* source = nullptr; ///< the list stays as it is until the batches are there
    // The vertices and indices in the device's form, which a CanvasBlock owns. Indices count from the part's first
    // vertex.
    const uint8_t* vertices = nullptr;
    const uint16_t* indices = nullptr;
    uint32_t vertexCount = 0;
    uint32_t indexCount = 0;
    int32_t material = 0; ///< instance ID
    TextureID mainTexture = kNoTextureID;
    uint8_t flags = 0; ///< CanvasRenderInstruction::Flags
    uint8_t draw = 0;  ///< which part of the mesh
};

/// Whether the two can't be parts of one draw.
bool NeedsOtherDraw(const SplitInstruction& a, const SplitInstruction& b);
