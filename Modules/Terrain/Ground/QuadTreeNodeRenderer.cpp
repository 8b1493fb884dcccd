/*
 * Draws a single terrain patch from its own vertex and index buffers. Adding the node lets the
 * terrain prepare these buffers, then notes them in draw data that lies in the cull's memory,
 * together with a reference to the terrain that owns them. The node's callback reads only the node
 * and this data, so it doesn't need the renderer any more. The renderers themselves come from a
 * shared pool.
 */
#include "Modules/Terrain/Ground/QuadTreeNodeRenderer.h"

#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Core/MemoryPool.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbeAnchorManager.h"

namespace
{
struct RendererPool : MemoryPool
{
    explicit RendererPool(MemLabelId label)
        : MemoryPool(label, sizeof(QuadTreeNodeRenderer), 50 * sizeof(QuadTreeNodeRenderer), 16)
    {
    }
};
LazyStaticObject<RendererPool> s_Pool(kMemTerrain, "Terrain", "QuadTreeNodeRenderer");

struct DrawData
{
    DrawMeshData mesh; // without geometry: only its buffers count
    uint32_t indexCount;
    TerrainRenderer* terrain; // a reference keeps the buffers
};
} // namespace

// The pool's pieces have exactly the size of this class. It is final, so no larger object can ask
// for one.
void* QuadTreeNodeRenderer::operator new(size_t size)
{
    return s_Pool->Allocate(size);
}

void QuadTreeNodeRenderer::operator delete(void* memory)
{
    s_Pool->Deallocate(memory);
}

// The patch has world bounds, and the local ones come from taking off the terrain's position: a
// centre at x = 120 on a terrain at 100 becomes 20. The patch is kept by reference and must still
// exist when the node is added.
QuadTreeNodeRenderer::QuadTreeNodeRenderer(TerrainRenderer& terrain, QuadTreeNode& patch, const RenderParams& params)
    : IntermediateRenderer(params, terrain.GetLocalToWorld(),
                           {patch.bounds.GetCenter() - terrain.GetPosition(), patch.bounds.GetExtent()}, patch.bounds)
    , m_Terrain(&terrain)
    , m_Patch(patch)
    , m_ProbeAnchor(params.probeAnchor)
{
    for (int kind = 0; kind < kLightmapKindCount; ++kind)
    {
        m_Data.lightmapIndex[kind] = terrain.lightmapIndex[kind];
        m_Data.lightmapScaleOffset[kind] = terrain.lightmapScaleOffset[kind];
    }
    m_Data.flags.isStaticShadowCaster = terrain.isStaticShadowCaster;
    SetSharedProperties(terrain.properties.Get());
    // Paired with the removal in the destructor, which uses the same stored value.
    ReflectionProbeAnchorManager::AddAnchor(m_ProbeAnchor);
}

QuadTreeNodeRenderer::~QuadTreeNodeRenderer()
{
    ReflectionProbeAnchorManager::RemoveAnchor(m_ProbeAnchor);
}

int32_t QuadTreeNodeRenderer::AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args)
{
    if (m_Patch.edges == QuadTreeNode::kNoEdges)
        return kNoNode;
    // Has to come before the buffers are read, as it may make or change them.
    m_Terrain->PreparePatchBuffers(m_Patch);
    // A patch without a vertex buffer and a failed allocation both end in null, and then no node
    // is added.
    auto* data = m_Patch.vertexBuffer ? static_cast<DrawData*>(args.memory.Allocate(sizeof(DrawData))) : nullptr;
    if (!data)
        return kNoNode;
    *data = {};
    data->mesh.indexBuffer = m_Patch.indexBuffer;
    data->mesh.streams[0] = m_Patch.vertexBuffer;
    data->mesh.streamCount = 1;
    data->mesh.format = &m_Terrain->GetVertexFormat();
    data->indexCount = uint32_t(m_Patch.indexBuffer->GetDesc().size / sizeof(uint16_t));
    data->terrain = m_Terrain.Get();
    // The data has only plain pointers, so this reference must last until the node is drawn.
    args.memory.Hold(*data->terrain);

    const int32_t index = IntermediateRenderer::AddAsRenderNode(queue, args);
    RenderNode& node = queue.GetNode(uint32_t(index));
    node.drawData = data;
    node.draw = [](const RenderNodeQueue& drawnQueue, const RenderItem& item, uint32_t channels)
    {
        GfxDevice& device = *GetGfxDevice();
        const RenderNode& drawn = drawnQueue.GetNode(item.node);
        const auto& draw = *static_cast<const DrawData*>(drawn.drawData);
        ApplyRenderNodeProperties(device, drawn, item.subMesh);
        DrawBuffersRange range;
        range.indexCount = draw.indexCount;
        range.vertexCount = PatchTree::kSamples * PatchTree::kSamples;
        DrawVertexBuffers(device, draw.mesh, channels).Draw(&range, 1);
    };
    return index;
}
