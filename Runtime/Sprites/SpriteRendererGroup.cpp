/*
 * Keeps a list of sprites without game objects and turns them into render nodes. AddRenderers
 * makes one intermediate renderer for each info, with its texture and constants in a property
 * sheet that is filled once. GetNodes hands out the list's scene nodes, and BuildNodes, registered
 * for this renderer type, later makes a draw and a node for each sprite in a run. It exists in two
 * variants: the one for jobs defers what it can't prepare, and the one for the main thread
 * refreshes sprites and sets up materials itself.
 */
#include "Runtime/Sprites/SpriteRendererGroup.h"

#include "Runtime/Camera/RenderNodes/IntermediateRenderers.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueuePrepareContext.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/IntermediateRenderer.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Graphics/Renderers/RendererTypeRecord.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Sprites/Rendering/SpriteDraw.h"
#include "Runtime/Sprites/Sprite.h"

namespace
{
class SpriteRendererGroupRenderer final : public IntermediateRenderer
{
public:
    explicit SpriteRendererGroupRenderer(const SpriteIntermediateRendererInfo& info)
        : IntermediateRenderer(MakeParams(info), info.worldMatrix, info.localBounds,
                               TransformAABB(info.localBounds, info.worldMatrix))
        , m_Sprite(info.sprite)
        , m_Color(info.color)
    {
        // Has to be the type under which BuildNodes is registered below, as that is what links
        // these renderers to it.
        m_Data.flags.type = kRendererSpriteGroup;
        m_Data.sortingKey = Renderer::MakeSortingKey(int16_t(info.sortingLayer), info.sortingOrder);
        // The texture is looked up once, here, whereas the sprite is looked up anew whenever nodes
        // are built.
        SetTexture(PPtr<Texture2D>(info.texture));
    }

    template <bool kOnJob>
    static void BuildNodes(RenderNodeQueuePrepareContext& context);

private:
    static RenderParams MakeParams(const SpriteIntermediateRendererInfo& info)
    {
        RenderParams params;
        params.material = info.material;
        params.layer = info.layer;
        params.shadowCastingMode = kShadowCastingOff;
        params.receivesShadows = false;
        return params;
    }
    void SetTexture(const Texture2D* texture);

    const PPtr<Sprite> m_Sprite; // nobody else may refer to it: it can be gone at any time
    const ColorRGBAf m_Color;
};

void SpriteRendererGroupRenderer::SetTexture(const Texture2D* texture)
{
    static const FastPropertyName s_MaskInteractionEnabled("_MaskInteractionEnabled");
    static const FastPropertyName s_RendererColor("_RendererColor_SG");
    static const FastPropertyName s_Flip("_Flip_SG");
    auto* const properties = NewWithLabel<ShaderPropertySheet>(kMemRenderer, kMemRenderer);
    SetSpriteTexture(*properties, texture);
    properties->SetFloat(s_MaskInteractionEnabled, 0);
    properties->SetVector(s_RendererColor, Vector4f(1, 1, 1, 1)); // colours are in the vertices
    properties->SetVector(s_Flip, Vector4f(1, 1, 0, 0));
    // Comes after the last property is set, so that the hashes cover all of them.
    properties->ComputeHashes();
    SetSharedProperties(properties);
    // Gives up the reference from creation; the renderer's own keeps the sheet alive.
    properties->Release();
}

template <bool kOnJob>
void SpriteRendererGroupRenderer::BuildNodes(RenderNodeQueuePrepareContext& context)
{
    // The latest draw that was made in this run, handed to Create for the next one; null for the
    // first sprite.
    const SpriteDraw* last = nullptr;
    context.ForEachInRun<SpriteRendererGroupRenderer>(
        [&](SpriteRendererGroupRenderer& renderer, const SceneNode& sceneNode)
        {
            // Finds the sprite only if it is loaded. One that was destroyed since AddRenderers
            // gives null, and its renderer is passed over.
            auto* const sprite = dynamic_object_cast<Sprite>(Object::FindLoaded(renderer.m_Sprite.GetInstanceID()));
            if (!sprite)
                return;
            // Stale UVs need RefreshRenderData, which only the main-thread variant calls, so a job
            // leaves such a sprite alone. The same goes for materials that fail the check.
            if (kOnJob && (sprite->GetRenderData().AreUVsDirty() || !CheckAllMaterials(renderer)))
                return context.Defer();
            // Must precede Create, which reads the render data.
            if (!kOnJob)
                sprite->RefreshRenderData();
            SpriteDraw* const draw = SpriteDraw::Create(sprite->GetRenderData(), nullptr, last, context.memory);
            // Checked before AddNode, so that a sprite without a draw leaves no half-filled node
            // in the queue.
            if (!draw)
                return;
            draw->color = renderer.m_Color;
            RenderNode& node = context.AddNode();
            node.InitFromRenderer(renderer, 0);
            node.SetCustomProperties(renderer.GetCustomProperties(), context.memory);
            node.ClearLightingData();
            if (kOnJob)
                node.FillMaterialList(renderer, context.memory);
            else
                node.SetupMaterials(renderer, context.memory);
            draw->AttachTo(node);
            last = draw;
        });
}

LazyStaticObject<IntermediateRenderers> s_Renderers(kMemRenderer, "Rendering", "SpriteRendererGroup");

const InitializeCleanupRecord s_Record(
    [](void*)
    {
        RegisterRendererType(kRendererSpriteGroup,
                             {.buildOnMainThread = &SpriteRendererGroupRenderer::BuildNodes<false>,
                              .buildOnJob = &SpriteRendererGroupRenderer::BuildNodes<true>});
    },
    nullptr);
} // namespace

void SpriteRendererGroup::AddRenderers(const SpriteIntermediateRendererInfo* infos, size_t count)
{
    // The old renderers go first, so a count of 0 leaves the group empty and infos unread.
    Clear();
    for (size_t i = 0; i < count; ++i)
        s_Renderers->Add(new SpriteRendererGroupRenderer(infos[i]));
}

void SpriteRendererGroup::Clear()
{
    s_Renderers->Resize(0);
}

SceneNodeList SpriteRendererGroup::GetNodes()
{
    return s_Renderers->GetNodes();
}
