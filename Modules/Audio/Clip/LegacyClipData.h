#pragma once

#include "Host/Sound/System.h"

#include <cstdint>

class IWWWStream;

/// The data of a clip that does not come from a file: its samples are made by scripts, recorded, or read from a
/// download.
struct LegacyClipData
{
    // Only for clips that scripts have made
    bool isUserSound = false;
    bool isStream = false;
    uint32_t frames = 0;

    // Only for downloaded clips
    bool isWebClip = false;
    bool streamsInRealtime = false; ///< plays while it still arrives
    bool isCompressed = false;
    SoundKit::SoundType audioType = SoundKit::kUnknownType;
    IWWWStream* stream = nullptr; ///< one reference, as long as the data is needed
    bool hasSound = false;
};
