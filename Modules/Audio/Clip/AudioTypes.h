#pragma once

#include "Host/Sound/SoundKit.h"
#include "Runtime/Core/StringRef.h"

// What the name of a sound file tells.

SoundKit::SoundType AudioTypeFromExtension(core::string_ref extension);
/// MPEG files may be films.
bool IsKnownNonMPEGType(core::string_ref path);
