#pragma once

#include "Host/Sound/System.h"

/// Lets the sound kit read through the engine's file system: also what lies in archives.
extern const SoundKit::FileFunctions kSoundFileFunctions;
