#include "Runtime/Sprites/SpriteAtlas.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Sprites/SpriteAtlasManager.h"

#include <algorithm>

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

// --- Clones of its sprites ---

dynamic_array<PPtr<Sprite>> SpriteAtlas::FindPackedSpritesByName(core::string_ref name) const
{
    dynamic_array<PPtr<Sprite>> found(kMemTempAlloc);
    for (size_t i = 0; i < std::min(m_PackedSpriteNames.size(), m_PackedSprites.size()); ++i)
        if (m_PackedSpriteNames[i] == name)
            found.push_back(m_PackedSprites[i]);
    return found;
}

/// Returns null when it can't be loaded.
Sprite* SpriteAtlas::CloneSprite(PPtr<Sprite> packed)
{
    const SpriteAtlasManager::NoRequestsScope noRequests;
    Sprite* const source = packed;
    auto* const clone = source ? CloneObject(*source) : nullptr;
    if (clone)
        clone->SetAtlas(this);
    return clone;
}

Sprite* SpriteAtlas::GetSprite(core::string_ref name)
{
    const dynamic_array<PPtr<Sprite>> found = FindPackedSpritesByName(name);
    return found.empty() ? nullptr : CloneSprite(found[0]);
}

dynamic_array<Sprite*> SpriteAtlas::CloneSprites(const dynamic_array<PPtr<Sprite>>& packed, size_t mostCount)
{
    dynamic_array<Sprite*> clones;
    for (size_t i = 0; i < std::min(packed.size(), mostCount); ++i)
    {
        clones.push_back(CloneSprite(packed[i]));
        if (!clones.back())
            LogError("Unable to load Sprite.  Please ensure SpriteAtlas has access to included Sprites.  This is "
                     "usually accomplished via local files or a loaded Asset Bundle.");
    }
    return clones;
}

dynamic_array<Sprite*> SpriteAtlas::GetSprites(size_t mostCount)
{
    return CloneSprites(m_PackedSprites, mostCount);
}

dynamic_array<Sprite*> SpriteAtlas::GetSpritesWithName(core::string_ref name, size_t mostCount)
{
    return CloneSprites(FindPackedSpritesByName(name), mostCount);
}
