#pragma once

#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Sprites/Sprite.h"
#include "Runtime/Sprites/SpriteMaskInteraction.h"
#include "Runtime/Sprites/SpriteTilingProperty.h"

struct RenderNodeQueuePrepareContext;
struct RenderQueueExtractionContext;
struct SpriteDraw;

/// The point of a sprite by which it is sorted.
enum SpriteSortPoint : int32_t
{
    kSpriteSortsByCenter,
    kSpriteSortsByPivot
};

/// Draws a sprite where its game object is: as it is, or with its borders sliced or tiled to a size.
///
///     renderer.SetSprite(sprite);
///     renderer.SetColor(ColorRGBAf(1, 0.5F, 0.5F, 1));
///     renderer.SetDrawMode(kSpriteDrawSliced);
///     renderer.SetSize(Vector2f(4, 1));
///
/// Sliced and tiled sprites have triangles of their own, which a job makes once a camera sees the renderer.
///
/// Main thread only, except for what jobs read: see BaseRenderer.
class SpriteRenderer : public Renderer, private SpriteListener
{
    DECLARE_NATIVE_CLASS(SpriteRenderer, Renderer, 212)
    DECLARE_OBJECT_TRANSFER()

public:
    SpriteRenderer(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    void ResetFromComponents() override;
    void ResetLocalBounds() override;
    int32_t AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args) override;

    PPtr<Sprite> GetSprite() const { return m_Sprite; }
    /// The first sprite gives the renderer its size.
    void SetSprite(PPtr<Sprite> sprite);

    const ColorRGBAf& GetColor() const { return m_Color; }
    void SetColor(const ColorRGBAf& color);
    bool GetFlipX() const { return m_FlipX; }
    void SetFlipX(bool flip) { SetFlip(m_FlipX, flip); }
    bool GetFlipY() const { return m_FlipY; }
    void SetFlipY(bool flip) { SetFlip(m_FlipY, flip); }
    SpriteMaskInteraction GetMaskInteraction() const { return m_MaskInteraction; }
    void SetMaskInteraction(SpriteMaskInteraction interaction);
    SpriteSortPoint GetSpriteSortPoint() const { return m_SpriteSortPoint; }
    void SetSpriteSortPoint(SpriteSortPoint point);
    /// The sprite's further textures, or null.
    const ShaderPropertySheet* GetSecondaryTextureProperties() const { return m_SecondaryTextures; }

    // --- Its size. The simple mode takes no notice. ---

    SpriteDrawMode GetDrawMode() const { return m_DrawMode; }
    /// The area that the sprite covers in the world stays as it is.
    void SetDrawMode(SpriteDrawMode mode);
    const Vector2f& GetSize() const { return m_Size; } ///< in units
    void SetSize(const Vector2f& size);
    SpriteTileMode GetTileMode() const { return m_SpriteTileMode; }
    void SetTileMode(SpriteTileMode mode);
    float GetAdaptiveModeThreshold() const { return m_AdaptiveModeThreshold; }
    void SetAdaptiveModeThreshold(float threshold);
    bool ShouldSupportTiling() const { return !m_CachedSprite || !m_CachedSprite->GetRenderData().HasTightMesh(); }

    /// Colliders that follow the shape ask for it. Without a sprite, only the draw mode is set.
    void GetTilingProperty(SpriteTilingProperty& property) const;
    /// The bounds as they would be in a draw mode.
    AABB ComputeLocalBounds(SpriteDrawMode mode) const;

    // --- Its triangles ---

    /// The mesh is complete, and comes with a reference that the caller drops. Null without a sprite.
    SharedMeshData* AcquireCurrentMeshData();

    /// Takes positions from outside, such as a skeleton's, in place of the first stream of the sprite's vertices. They
    /// must stay until they are replaced, and are read whenever the sprite is drawn. Refused when that stream has other
    /// things.
    void SetDeformableBuffer(const void* vertices);
    /// Also refuses data whose size is not just the same.
    void SetDeformableBufferChecked(const void* vertices, size_t size);
    const void* GetDeformableBuffer() const { return m_DeformableBuffer; }
    void DeactivateDeformableBuffer();

    static void InitializeClass();
    /// Call it when some textures were destroyed. Sprites that are seen load theirs again.
    static void ForgetTextures();

private:
    ~SpriteRenderer() override;

    void OnSpriteDestroyed() override;
    void OnSpriteChanged() override;
    void NotifyScripts();
    void ResolveSprite();
    void SetFlip(bool& flip, bool value);

    void UpdateLocalBounds();
    bool HasOwnProperties() const;
    void UpdateShaderProperties();
    static void WriteShaderProperties(const Renderer& renderer, ShaderPropertySheet& properties);
    static void WriteMaskProperty(const Renderer& renderer, ShaderPropertySheet& properties);
    void SetTilingDirty(bool isDirty);
    void RefreshTiling();
    void SendTilingPropertyChange();

    // Geometry
    void BuildTiledGeometry();
    SpriteRenderData* GetTiledRenderData() const; // null when the sprite's own is drawn
    const SpriteRenderData& GetDrawnRenderData() const;
    bool IsGeometryReady() const;
    const SpriteRenderData& PrepareGeometry();

    // Nodes
    static void* BeginExtraction(RenderQueueExtractionContext& extraction);
    template <bool kOnJob>
    static void BuildNodes(RenderNodeQueuePrepareContext& context);
    SpriteDraw* MakeDraw(const SpriteRenderData& data, const SpriteDraw* last, RenderNodeMemory& memory) const;
    void FinishNode(RenderNode& node, SpriteDraw& draw) const;

    PPtr<Sprite> m_Sprite;
    Sprite* m_CachedSprite = nullptr; // the one that we listen to
    ColorRGBAf m_Color = ColorRGBAf(1, 1, 1, 1);
    bool m_FlipX = false;
    bool m_FlipY = false;
    SpriteMaskInteraction m_MaskInteraction = kSpriteIgnoresMasks;
    SpriteSortPoint m_SpriteSortPoint = kSpriteSortsByCenter;
    SharedObjectRef<const ShaderPropertySheet> m_SpriteProperties; // the sprite's, when they were last looked at
    ShaderPropertySheet* m_SecondaryTextures = nullptr;
    const void* m_DeformableBuffer = nullptr;
    size_t m_DeformableSize = 0; // the size that the sprite's vertices had when the buffer was set

    Vector2f m_Size = Vector2f::kOne;
    SpriteDrawMode m_DrawMode = kSpriteDrawSimple;
    float m_AdaptiveModeThreshold = 0.5F;
    SpriteTileMode m_SpriteTileMode = kSpriteTileContinuous;
    bool m_WasSpriteAssigned = false;
    bool m_IsTilingDirty = false;
    bool m_HasLostTextures = false;
    static inline int32_t s_DirtyTilingCount = 0; // how many sprite renderers have m_IsTilingDirty set
    SpriteRenderData* m_TiledData = nullptr;      // made when first needed
    JobFence m_TilingFence;                       // the job that writes the triangles of m_TiledData
};
