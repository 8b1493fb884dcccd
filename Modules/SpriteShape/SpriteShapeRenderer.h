#pragma once

#include "Modules/SpriteShape/ScriptedShape.h"
#include "Modules/SpriteShape/SpriteShapeRenderData.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Sprites/SpriteMaskInteraction.h"
#include "Runtime/Sprites/SpriteRenderer.h"

class SpriteShapeBuilder;
struct RenderNodeQueuePrepareContext;

/// Draws a shape that a line describes: its inside with the first material, the sprites along the line with the second.
/// Scripts must describe the shape again after each load. Either the engine makes the triangles, in a job,
///
///     renderer.SetTextures(fillTexture, sprites);
///     renderer.SetGeometry(builder);
///
/// or scripts fill arrays with them:
///
///     renderer.GetScriptedShape().SetMeshSize(vertexCount, indexCount, channels);
///     ...                                     // their jobs write
///     renderer.Prepare(fence, fillTexture, sprites);
///
/// The renderer waits for the jobs when a camera sees it.
///
/// Main thread only, but for what jobs read: see BaseRenderer.
class SpriteShapeRenderer : public Renderer
{
    DECLARE_NATIVE_CLASS(SpriteShapeRenderer, Renderer, 1971053207)
    DECLARE_OBJECT_TRANSFER()

public:
    SpriteShapeRenderer(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void ResetFromComponents() override;
    int32_t AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args) override;

    const ColorRGBAf& GetColor() const { return m_Color; }
    void SetColor(const ColorRGBAf& color);
    SpriteMaskInteraction GetMaskInteraction() const { return m_MaskInteraction; }
    void SetMaskInteraction(SpriteMaskInteraction interaction);

    /// Sets the textures of the inside, and of all that lies along the line.
    void SetTextures(PPtr<Texture2D> shapeTexture, const dynamic_array<PPtr<Sprite>>& sprites);
    /// Has a job run the builder, which the call takes over. If the builder is empty, the old shape stays.
    void SetGeometry(SpriteShapeBuilder&& builder);

    /// The arrays for scripts. Waits for the jobs that fill them.
    ScriptedShape& GetScriptedShape();
    /// The bounds of the shape, for scripts to write. Waits for the jobs that do so.
    AABB& GetLocalAABBForWriting();
    /// Draws the shape that scripts write, as soon as their job is done.
    void Prepare(const JobFence& fence, PPtr<Texture2D> shapeTexture, const dynamic_array<PPtr<Sprite>>& sprites);

    static void InitializeClass();

private:
    static constexpr int32_t kMaterialCount = 2;

    enum NewGeometry : uint8_t
    {
        kNothingNew,
        kFromBuilder,
        kFromScripts
    };

    ~SpriteShapeRenderer() override = default;

    void UpdateMaskInteractionProperty();
    void UpdateLocalBounds();

    // What is drawn (SpriteShapeRenderNodes.cpp)
    bool HasLostTextures() const;
    void RebuildRenderData();
    void UpdateDrawEntries(SpriteShapeRenderData& data) const;
    template <bool kOnJob>
    static void BuildNodes(RenderNodeQueuePrepareContext& context);
    void FinishNode(RenderNode& node, RenderNodeMemory& memory) const;

    ColorRGBAf m_Color = ColorRGBAf(1, 1, 1, 1);
    SpriteMaskInteraction m_MaskInteraction = kSpriteIgnoresMasks;
    PPtr<Texture2D> m_ShapeTexture;
    dynamic_array<PPtr<Sprite>> m_Sprites{kMemSprites};
    AABB m_LocalAABB; // as large as can be, until there is a shape
    SpriteSortPoint m_SpriteSortPoint = kSpriteSortsByCenter;

    ScriptedShape m_ScriptedShape;
    SharedObjectRef<SpriteShapeRenderData> m_RenderData; // null before the first shape
    JobFence m_GeometryFence;                            // of the job that writes either of them
    NewGeometry m_NewGeometry = kNothingNew;
};
