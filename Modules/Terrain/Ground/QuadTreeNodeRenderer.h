#pragma once

#include "Modules/Terrain/Patches/TerrainRenderer.h"
#include "Runtime/Graphics/IntermediateRenderer.h"

/// Draws one patch of a terrain with one material, for one cull.
class QuadTreeNodeRenderer final : public IntermediateRenderer
{
public:
    /// Makes a renderer for a patch. The parameters tell everything but its place.
    QuadTreeNodeRenderer(TerrainRenderer& terrain, QuadTreeNode& patch, const RenderParams& params);
    ~QuadTreeNodeRenderer() override;

    static void* operator new(size_t size);
    static void operator delete(void* memory);

    int32_t AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args) override;

private:
    const SharedObjectRef<TerrainRenderer> m_Terrain;
    QuadTreeNode& m_Patch;
    const int32_t m_ProbeAnchor;
};
