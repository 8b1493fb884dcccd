// How sprite renderers become render nodes.

#include "Runtime/Camera/RenderNodes/RenderNodeExtraction.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueuePrepareContext.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Renderers/UpdateRendererTransforms.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Sprites/PixelSnapSpacing.h"
#include "Runtime/Sprites/Rendering/SpriteAnimationBinding.h"
#include "Runtime/Sprites/Rendering/SpriteDraw.h"
#include "Runtime/Sprites/SpriteRenderer.h"

#include <cstring>

static ProfilerMarker s_PrepareNode("SpriteRenderer.PrepareNode", kProfilerRender);

// --- The class ---

void SpriteRenderer::InitializeClass()
{
    constexpr uint8_t kMirrored = kTransformTypeNegativeScale; // sprites are seen from both sides
    // BuildNodes is registered in two forms: the one for jobs defers what isn't ready, the one for
    // the main thread may prepare it.
    RegisterRendererType(kRendererSprite, {.update = &UpdateRendererTransforms<SpriteRenderer, kMirrored>,
                                           .findAssets = &FindAssets<SpriteRenderer, &SpriteRenderer::ResolveSprite>,
                                           .writeProperties = &WriteShaderProperties,
                                           .buildOnMainThread = &BuildNodes<false>,
                                           .buildOnJob = &BuildNodes<true>,
                                           .beginExtraction = &BeginExtraction});
    RegisterSpriteAnimationBinding();
}

// --- Nodes ---

/// Jobs make the triangles of the tiled ones meanwhile.
void* SpriteRenderer::BeginExtraction(RenderQueueExtractionContext& extraction)
{
    const RenderQueueSource& source = extraction.source;
    for (size_t list = 0; list < source.visibleLists.size(); ++list)
    {
        if (list == kTerrainNodes)
            continue;
        const IndexSlice& visible = source.visibleLists[list];
        // The count is asked again for each node, so that the walk can end as soon as no tiling is
        // dirty.
        for (uint32_t i = 0; i < visible.size && s_DirtyTilingCount > 0; ++i)
        {
            const SceneNode& node = source.nodeLists[list].nodes[visible.indices[i]];
            if (node.type == kRendererSprite && !node.isRemovalPending)
                static_cast<SpriteRenderer*>(node.renderer)->BuildTiledGeometry();
        }
    }
    return nullptr;
}

/// Returns null when there is nothing to draw.
SpriteDraw* SpriteRenderer::MakeDraw(const SpriteRenderData& data, const SpriteDraw* last,
                                     RenderNodeMemory& memory) const
{
    const SharedMeshData& mesh = data.GetMeshData();
    data.TellWhetherIncomplete();
    SpriteDraw* const draw = SpriteDraw::Create(data, m_SecondaryTextures, last, memory);
    if (!draw)
        return nullptr;
    // These belong to this draw alone, even where it shares the references of `last`.
    draw->color = m_Color;
    draw->maskInteraction = m_MaskInteraction;
    draw->flipX = m_FlipX;
    draw->flipY = m_FlipY;
    // A copy, since scripts may free theirs before the draw. Another sprite may have more vertices than they gave.
    const size_t deformedSize = size_t(mesh.vertices.GetVertexCount()) * mesh.vertices.GetStream(0).stride;
    // A buffer for 4 vertices of 12 bytes has 48 bytes. A sprite with 6 such vertices needs 72, so
    // the buffer is ignored and the sprite keeps its own shape, as it does when the allocation
    // fails.
    if (m_DeformableBuffer && deformedSize <= m_DeformableSize)
        if (void* const copy = memory.Allocate(uint32_t(deformedSize)))
            draw->deformedVertices = memcpy(copy, m_DeformableBuffer, deformedSize);
    return draw;
}

// Expects a node that has its matrix and bounds, and a sprite in m_CachedSprite: both callers test
// for one before they make the draw.
void SpriteRenderer::FinishNode(RenderNode& node, SpriteDraw& draw) const
{
    if (m_SpriteSortPoint == kSpriteSortsByPivot)
        CenterOnPivot(node);
    // Snaps the position only; rotation and scale stay.
    node.worldMatrix.SetPosition(SnapToPixelSpacing(node.worldMatrix.GetPosition()));
    draw.AttachTo(node);
    // Instances are drawn from the device's buffers, which sprites don't have before their texture comes.
    const SpriteRenderData& data = m_CachedSprite->GetRenderData();
    // Has to follow AttachTo, which overwrites the capabilities. Deformed vertices rule instancing
    // out, because they lie in the queue's memory and not in the device's buffers.
    if (data.IsDrawnWith(*draw.mesh) && data.IsUpToDate() && !draw.deformedVertices)
    {
        node.capabilities |= RenderNode::kCanBeInstanced;
        node.meshID = m_CachedSprite->GetSpriteID();
    }
}

int32_t SpriteRenderer::AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args)
{
    const ProfilerMarker::AutoSample sample(s_PrepareNode);
    // Only more than one is refused; a renderer without materials goes on.
    if (GetMaterialCount() > 1)
    {
        LogWarning("%s has more than 1 material attached to its SpriteRenderer. Use Debug Inspector to reset the "
                   "SpriteRenderer's material list.",
                   GetGameObject().GetName());
        return kNoNode;
    }
    ResolveSprite();
    // Made before the node, so that a sprite with nothing to draw leaves no empty node in the
    // queue. There is no draw before it to share with, so it takes its own references.
    SpriteDraw* const draw = m_CachedSprite ? MakeDraw(PrepareGeometry(), nullptr, args.memory) : nullptr;
    if (!draw)
        return kNoNode;
    const int32_t index = Super::AddAsRenderNode(queue, args);
    FinishNode(queue.GetNode(uint32_t(index)), *draw);
    return index;
}

template <bool kOnJob>
void SpriteRenderer::BuildNodes(RenderNodeQueuePrepareContext& context)
{
    const ProfilerMarker::AutoSample sample(s_PrepareNode);
    // This and lastNode move together, and only once a node is finished. A renderer that is
    // skipped or deferred leaves them at the last one that got a node, so drawData of lastNode is
    // a SpriteDraw whenever there is a lastNode.
    const SpriteRenderer* last = nullptr; // neighbours often look the same: then their nodes share data
    const RenderNode* lastNode = nullptr;
    context.ForEachInRun<SpriteRenderer>(
        [&](SpriteRenderer& renderer, const SceneNode& sceneNode)
        {
            if (!renderer.m_CachedSprite)
                return;
            const bool hasLastMaterials = last && renderer.GetMaterialArray() == last->GetMaterialArray();
            // On a job nothing may be prepared, so a renderer with unready geometry or materials
            // is deferred and gets no node here. Equal materials spare the check: the last
            // renderer has passed it, or matched one that had.
            if (kOnJob && (!renderer.IsGeometryReady() || !(hasLastMaterials || CheckAllMaterials(renderer))))
                return context.Defer();
            // The main thread prepares the geometry here, while a job takes what IsGeometryReady
            // has found to be there.
            SpriteDraw* const draw =
                renderer.MakeDraw(kOnJob ? renderer.GetDrawnRenderData() : renderer.PrepareGeometry(),
                                  lastNode ? static_cast<SpriteDraw*>(lastNode->drawData) : nullptr, context.memory);
            if (!draw)
                return;
            // Added only once there is a draw, so every node from here gets its data and
            // functions.
            RenderNode& node = context.AddNode();
            // Goes before FinishNode, which moves the matrix and bounds filled in here. With equal
            // materials it also gets the node before, to share that one's data.
            renderer.FillRenderNode(node, context.GetLODFade(sceneNode), sceneNode.lodMask, context.memory,
                                    context.GetLightProbes(), kOnJob, hasLastMaterials ? lastNode : nullptr);
            renderer.FinishNode(node, *draw);
            last = &renderer;
            lastNode = &node;
        });
}
