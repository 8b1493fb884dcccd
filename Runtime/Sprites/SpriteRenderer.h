#pragma once

#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Sprites/Sprite.h"
#include "Runtime/Sprites/SpriteTilingProperty.h"

/// Whether sprite masks hide it.
enum SpriteMaskInteraction : int32_t
{
    kSpriteIgnoresMasks,
    kSpriteVisibleInsideMask,
    kSpriteVisibleOutsideMask
};

/// By which point of it a sprite is sorted.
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
/// Main thread only, but for what jobs read: see BaseRenderer.
class SpriteRenderer : public Renderer, private SpriteListener
{
    DECLARE_NATIVE_CLASS(SpriteRenderer, Renderer, 212)
    DECLARE_OBJECT_TRANSFER()

public:
    SpriteRenderer(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;

    PPtr<Sprite> GetSprite() const { return m_Sprite; }
    void SetSprite(PPtr<Sprite> sprite);

    const ColorRGBAf& GetColor() const { return m_Color; }
    void SetColor(const ColorRGBAf& color) { m_Color = color; }

    SpriteDrawMode GetDrawMode() const { return m_DrawMode; }
    /// What it covers in the world stays as it is.
    void SetDrawMode(SpriteDrawMode mode);
    const Vector2f& GetSize() const { return m_Size; } ///< in units; the simple mode takes no notice
    void SetSize(const Vector2f& size);

    /// For colliders that follow the shape.
    void GetTilingProperty(SpriteTilingProperty& property) const;
    /// As they are in a draw mode.
    AABB ComputeLocalBounds(SpriteDrawMode mode) const;

private:
    void OnSpriteDestroyed() override;
    void OnSpriteChanged() override;

    PPtr<Sprite> m_Sprite;
    ColorRGBAf m_Color = ColorRGBAf(1, 1, 1, 1);
    bool m_FlipX = false;
    bool m_FlipY = false;
    SpriteMaskInteraction m_MaskInteraction = kSpriteIgnoresMasks;
    SpriteSortPoint m_SpriteSortPoint = kSpriteSortsByCenter;
    Vector2f m_Size = Vector2f::kOne;
    SpriteDrawMode m_DrawMode = kSpriteDrawSimple;
    float m_AdaptiveModeThreshold = 0.5F;
    SpriteTileMode m_SpriteTileMode = kSpriteTileContinuous;
    bool m_WasSpriteAssigned = false;
};
