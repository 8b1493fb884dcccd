#pragma once

#include "Host/Sound/SoundKit.h"
#include "Runtime/Core/StringRef.h"

// These tell the type of a sound file by its name.

SoundKit::SoundType AudioTypeFromExtension(core::string_ref extension);
/// Whether the name is that of a known type other than MPEG, whose files may be films.
bool IsKnownNonMPEGType(core::string_ref path);
