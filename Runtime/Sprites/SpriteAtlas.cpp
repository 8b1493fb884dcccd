#include "Runtime/Sprites/SpriteAtlas.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Serialize/ObjectTransfer.h"

template <class TransferFunction>
void SpriteAtlas::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_PackedSprites, "m_PackedSprites");
    transfer.Transfer(m_PackedSpriteNames, "m_PackedSpriteNamesToIndex");
    transfer.Transfer(m_RenderDataMap, "m_RenderDataMap");
    transfer.Transfer(m_Tag, "m_Tag");
    transfer.Transfer(m_IsVariant, "m_IsVariant");
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(SpriteAtlas)
REGISTER_NATIVE_CLASS(SpriteAtlas, "Core")

const SpriteAtlasData* SpriteAtlas::GetRenderData(const Sprite& sprite) const
{
    const auto found = m_RenderDataMap.find(sprite.GetRenderDataKey());
    return found != m_RenderDataMap.end() ? &found->second : nullptr;
}
