#pragma once

#include "Host/Sound/Reverb.h"

/// Finds the properties of a kind of room. The IDs are those that scripts and files know; 0 is silence. Returns null
/// for others: then the user's own values count.
const SoundKit::ReverbProperties* FindReverbPreset(int32_t id);

constexpr int32_t kUserReverbPreset = 27;
