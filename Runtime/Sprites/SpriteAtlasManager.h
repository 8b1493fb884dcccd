#pragma once

#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/String.h"
#include "Runtime/Sprites/SpriteAtlas.h"

/// Brings together sprites and the atlases that come later than they do. A sprite knows its atlases by tags. When none
/// is there yet, scripts are asked for it in the next frame: they load one, from a bundle say, and register it, which
/// gives all sprites that wait for its tag their picture.
///
///     SpriteAtlas* atlas = GetSpriteAtlasManager().FindAtlasForSprite(sprite);   // null: it has been asked for
///
/// Main thread only.
class SpriteAtlasManager
{
public:
    SpriteAtlasManager();
    SpriteAtlasManager(const SpriteAtlasManager&) = delete;
    ~SpriteAtlasManager();

    /// If several atlases have the sprite, this is the one with the lowest instance ID.
    SpriteAtlas* FindAtlasForSprite(Sprite& sprite);

    /// Sprites that found another atlas of the same tag before get this one, too.
    void Register(PPtr<SpriteAtlas> atlas);

    /// Called in each frame.
    void Update();

    /// While it lives, sprites that find no atlas don't ask for one: somebody is about to give them theirs.
    class NoRequestsScope
    {
    public:
        NoRequestsScope();
        NoRequestsScope(const NoRequestsScope&) = delete;
        ~NoRequestsScope();
    };

private:
    using InstanceIDs = dynamic_array<int32_t>; // ascending, each once

    void QueueAtlasRequest(const Sprite& sprite);
    void PurgeDeadAtlases();
    void SendAtlasRequests();

    core::hash_map<core::string, InstanceIDs> m_AtlasesByTag;
    core::hash_map<core::string, InstanceIDs> m_PendingSpritesByTag; // also after they have got one
    dynamic_array<core::string> m_RequestedTags{kMemSpriteAtlas};
    bool m_HasPendingRequests = false;
    bool m_NeedsCleanup = false; // some atlas is gone
    bool m_RequestsEnabled = true;
};

SpriteAtlasManager& GetSpriteAtlasManager();
