#pragma once

#include <cstdint>

// Every scene counts its lightmaps from 0. Scenes that are loaded together have one list of them, so that the numbers
// of their renderers change when a scene comes or goes.

/// A scene's part of a list that all scenes share.
struct SceneDataRange
{
    int32_t sceneHandle;
    int32_t first;
    int32_t count;
};

/// Moves the lightmap numbers of renderers: all from `first` on. They move down when the lightmaps right before `first`
/// go with their scene: renderers that outlive it have none from then on.
struct LightmapIndexShift
{
    static constexpr uint32_t kNone = 0xFFFFFFFF;
    static constexpr uint16_t kFirstSpecial = 0xFFFE; ///< from here on, numbers say that there is no lightmap
    static constexpr uint16_t kNoLightmap = 0xFFFF;

    void Apply(uint16_t& index) const
    {
        if (index >= kFirstSpecial)
            return;
        if (index >= first)
            index = uint16_t(index + delta);
        else if (delta < 0 && index >= first + delta)
            index = kNoLightmap;
    }

    uint32_t first = kNone;
    int32_t delta = 0;
};
