/*
 * Keeps the settings of a sprite shape renderer and takes in its geometry, which comes either from
 * a builder or from scripts. SetGeometry schedules a job that fills a new render data object,
 * while Prepare stores the fence of jobs that others have scheduled. Both note the source in
 * m_NewGeometry, and RebuildRenderData finishes the work before nodes are made. Since jobs write
 * behind m_GeometryFence, code here waits for it before it replaces the fence, hands out the
 * geometry or drops it.
 */
#include "Modules/SpriteShape/SpriteShapeRenderer.h"

#include "Modules/SpriteShape/SpriteShapeBuilder.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Camera/RenderPipeline.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"
#include "Runtime/Shaders/Material.h"

#include <utility>

REGISTER_NATIVE_CLASS(SpriteShapeRenderer, "SpriteShape", {.initialize = &SpriteShapeRenderer::InitializeClass})

template <class TransferFunction>
void SpriteShapeRenderer::Transfer(TransferFunction& transfer)
{
    constexpr uint32_t kHiddenNotAnimatable = kMetaHidden | kMetaNotAnimatable;
    Super::Transfer(transfer);
    transfer.Transfer(m_Color, "m_Color");
    TransferEnum(transfer, m_MaskInteraction, "m_MaskInteraction");
    transfer.Transfer(m_ShapeTexture, "m_ShapeTexture", kHiddenNotAnimatable);
    transfer.Transfer(m_Sprites, "m_Sprites", kHiddenNotAnimatable);
    transfer.Align();
    transfer.Transfer(m_LocalAABB, "m_LocalAABB", kHiddenNotAnimatable);
    TransferEnum(transfer, m_SpriteSortPoint, "m_SpriteSortPoint", kMetaNotAnimatable);
}
IMPLEMENT_OBJECT_TRANSFER(SpriteShapeRenderer)

// --- Life ---

SpriteShapeRenderer::SpriteShapeRenderer(MemLabelId label, ObjectCreationMode mode)
    : Renderer(label, mode, kRendererSpriteShape)
{
    // Until real bounds arrive, the box reaches 1048576 units from the origin in each direction,
    // so that the shape isn't culled by mistake.
    constexpr float kAsLargeAsCanBe = 1 << 20;
    m_LocalAABB = AABB(Vector3f::kZero, Vector3f::kOne * kAsLargeAsCanBe);
}

void SpriteShapeRenderer::MainThreadCleanup()
{
    Super::MainThreadCleanup();
    SyncFence(m_GeometryFence); // the job may still write our geometry
    // Gives up only this renderer's reference. Nodes that hold the data can still draw it.
    m_RenderData = {};
}

void SpriteShapeRenderer::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (mode & (kAwakeFromFile | kAwakeInstantiated | kAwakeActivated))
        UpdateLocalBounds();
    // The shader property is derived from m_MaskInteraction and isn't transferred itself, so it is
    // set again after each load.
    UpdateMaskInteractionProperty();
}

void SpriteShapeRenderer::CheckConsistency()
{
    Super::CheckConsistency();
    if (GetMaterialCount() == kMaterialCount)
        return;
    // Read before the count changes. A single material A ends up in slots 0 and 1, so the edges
    // are drawn with the material of the inside. With no material, the ID is 0.
    const int32_t first = GetMaterialCount() > 0 ? GetMaterial(0) : 0;
    SetMaterialCount(kMaterialCount);
    SetMaterial(first, 1);
}

void SpriteShapeRenderer::ResetFromComponents()
{
    Super::ResetFromComponents();
    SetMaterialCount(kMaterialCount);
    for (int32_t i = 0; i < kMaterialCount; ++i)
        SetMaterial(GetDefaultSpriteMaterial().GetInstanceID(), i);
    m_Color = ColorRGBAf(1, 1, 1, 1);
    m_MaskInteraction = kSpriteIgnoresMasks;
    m_SpriteSortPoint = kSpriteSortsByCenter;
}

void SpriteShapeRenderer::UpdateLocalBounds()
{
    // The box exists twice, so this has to follow a change of m_LocalAABB, or the renderer would
    // go on with the old one.
    m_Data.localBounds = m_LocalAABB;
    MarkDirty();
}

// --- Settings ---

void SpriteShapeRenderer::SetColor(const ColorRGBAf& color)
{
    m_Color = color;
    ReportChange();
}

void SpriteShapeRenderer::SetMaskInteraction(SpriteMaskInteraction interaction)
{
    m_MaskInteraction = interaction;
    UpdateMaskInteractionProperty();
    ReportChange();
}

void SpriteShapeRenderer::UpdateMaskInteractionProperty()
{
    static const FastPropertyName s_IsEnabled("_MaskInteractionEnabled");
    ShaderPropertySheet& properties = GetWritableCustomProperties();
    properties.SetFloat(s_IsEnabled, m_MaskInteraction != kSpriteIgnoresMasks);
    properties.ComputeHashes();
}

void SpriteShapeRenderer::SetTextures(PPtr<Texture2D> shapeTexture, const dynamic_array<PPtr<Sprite>>& sprites)
{
    // Only stored here: the draw entries pick them up when RebuildRenderData next makes them.
    m_ShapeTexture = shapeTexture;
    m_Sprites = sprites;
    ReportChange();
}

// --- Geometry ---

void SpriteShapeRenderer::SetGeometry(SpriteShapeBuilder&& builder)
{
    // The job owns the builder and a reference of its own to the data, so neither depends on what
    // the renderer does meanwhile.
    struct Job
    {
        SpriteShapeBuilder builder;
        SharedObjectRef<SpriteShapeRenderData> data;
    };
    SyncFence(m_GeometryFence);
    m_NewGeometry = kFromBuilder;
    if (builder.IsEmpty())
        return;
    // From here until the fence has passed, m_RenderData is being written. The value of
    // m_NewGeometry set above makes the node jobs defer this renderer.
    m_RenderData = Adopt(NewWithLabel<SpriteShapeRenderData>(kMemSprites));
    ScheduleJob(
        m_GeometryFence,
        [](void* userData)
        {
            auto* const job = static_cast<Job*>(userData);
            job->builder.Build();
            SpriteShapeRenderData& written = *job->data;
            const dynamic_array<int32_t> parts = job->builder.WriteMesh(written.triangles.UnshareMeshData());
            // Buckets without triangles are left out, so sprites are listed by part: parts 0 and 2
            // give a null sprite and that of bucket 2.
            for (const int32_t part : parts)
                written.sprites.push_back(job->builder.GetSprite(part));
            written.hasFill = !parts.empty() && parts[0] == SpriteShapeBuilder::kFill;
            // Kept with the data, not written to the renderer from the job. RebuildRenderData
            // copies it over on its side of the fence.
            written.bounds = job->builder.GetBounds();
            DeleteWithLabel(job, kMemSprites);
        },
        NewWithLabel<Job>(kMemSprites, std::move(builder), m_RenderData));
}

ScriptedShape& SpriteShapeRenderer::GetScriptedShape()
{
    SyncFence(m_GeometryFence);
    return m_ScriptedShape;
}

AABB& SpriteShapeRenderer::GetLocalAABBForWriting()
{
    SyncFence(m_GeometryFence);
    return m_LocalAABB;
}

void SpriteShapeRenderer::Prepare(const JobFence& fence, PPtr<Texture2D> shapeTexture,
                                  const dynamic_array<PPtr<Sprite>>& sprites)
{
    SyncFence(m_GeometryFence); // nobody else would wait for the job of an earlier call
    m_GeometryFence = fence;
    // Tells RebuildRenderData to wait for the fence and pack the scripted shape. Asking for the
    // shape or its box after this call blocks until those jobs are done.
    m_NewGeometry = kFromScripts;
    SetTextures(shapeTexture, sprites);
}
