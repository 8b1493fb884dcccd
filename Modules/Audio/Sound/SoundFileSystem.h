#pragma once

#include "Host/Sound/System.h"

/// Lets the sound kit read through the engine's file system, and thus from archives, too.
extern const SoundKit::FileFunctions kSoundFileFunctions;
