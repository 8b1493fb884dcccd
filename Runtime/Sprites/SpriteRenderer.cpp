#include "Runtime/Sprites/SpriteRenderer.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Serialize/ObjectTransfer.h"

// Provisional: draws nothing.

template <class TransferFunction>
void SpriteRenderer::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Sprite, "m_Sprite");
}
IMPLEMENT_OBJECT_TRANSFER(SpriteRenderer)
REGISTER_NATIVE_CLASS(SpriteRenderer, "Core")

SpriteRenderer::SpriteRenderer(MemLabelId label, ObjectCreationMode mode) : Renderer(label, mode, kRendererSprite) {}

void SpriteRenderer::MainThreadCleanup()
{
    LeaveSprite();
    Super::MainThreadCleanup();
}

void SpriteRenderer::SetSprite(PPtr<Sprite> sprite)
{
    m_Sprite = sprite;
}

void SpriteRenderer::SetDrawMode(SpriteDrawMode mode)
{
    m_DrawMode = mode;
}

void SpriteRenderer::SetSize(const Vector2f& size)
{
    m_Size = size;
}

void SpriteRenderer::GetTilingProperty(SpriteTilingProperty& property) const
{
    property.drawMode = m_DrawMode;
    if (const Sprite* sprite = m_Sprite)
    {
        property.border = sprite->GetBorder() / sprite->GetPixelsToUnits();
        property.pivot = sprite->GetPivot();
        property.oldSize = sprite->GetSizeInUnits();
        property.newSize = m_Size;
        property.adaptiveTiling = m_SpriteTileMode == kSpriteTileAdaptive;
        property.adaptiveTilingThreshold = m_AdaptiveModeThreshold;
    }
}

AABB SpriteRenderer::ComputeLocalBounds(SpriteDrawMode mode) const
{
    const Sprite* sprite = m_Sprite;
    return sprite ? sprite->GetBounds(m_FlipX, m_FlipY) : AABB::kZero;
}

void SpriteRenderer::OnSpriteDestroyed() {}
void SpriteRenderer::OnSpriteChanged() {}
