#pragma once

#include "Runtime/GfxDevice/GfxDeviceType.h"

/// Settles on what the player draws with: what the command line forces, if the build and this machine have it, else the
/// first in the build's list that this machine has. Without any it is the null device. Call it once the build settings
/// are loaded, before windows and graphics. The platform, which has the devices, has the functions.
void ChooseRenderer();

GfxDeviceType GetChosenRenderer();
