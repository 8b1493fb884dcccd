#pragma once

#include "GameData/SerializedFile.h"

// Films as the game's data have them, and players for them. Film.h makes the films themselves.

namespace GameData
{

/// Tells where a film lies in a resource file.
struct VideoClipData
{
    std::string source;
    uint64_t size;
    uint64_t offset = 0;
    int width = 64;
    int height = 48;
    double frameRate = 25;
    uint64_t frameCount = 25;
    std::vector<uint16_t> channelCounts = {}; ///< for each track of sound
};
StoredObject VideoClip(std::string name, const VideoClipData& data);

/// The places where a player shows its film. Behind each stands the field that says on which.
enum VideoTarget
{
    kVideoBehindScene, ///< "m_TargetCamera"
    kVideoBeforeScene, ///< the same
    kVideoOnTexture,   ///< "m_TargetTexture"
    kVideoOnRenderer,  ///< "m_TargetMaterialRenderer", else the one beside the player
    kVideoForScripts,  ///< nowhere: they take the player's texture
    kVideoNowhere
};

/// A behaviour: see SceneComponents.h.
StoredObject VideoPlayer(ObjectRef clip = {}, VideoTarget target = kVideoNowhere);

} // namespace GameData
