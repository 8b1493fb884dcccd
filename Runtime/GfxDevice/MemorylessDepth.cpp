/*
 * Answers whether the window's depth is memoryless, from the player settings and one switch for
 * the whole process. The switch counts only in automatic mode.
 */
#include "Runtime/GfxDevice/MemorylessDepth.h"

#include "Runtime/Player/Settings/PlayerSettings.h"

static bool s_IsAllowed = true;

enum MemorylessDepthMode : int32_t
{
    kMemorylessDepthUnused,
    kMemorylessDepthForced,
    kMemorylessDepthAutomatic
};

static int32_t GetMode()
{
    const PlayerSettings* settings = GetPlayerSettingsPtr();
    // Without settings the mode is unused, so both questions get a no.
    return settings ? settings->framebufferDepthMemorylessMode : int32_t(kMemorylessDepthUnused);
}

bool IsMemorylessDepthForced()
{
    return GetMode() == kMemorylessDepthForced;
}

bool IsMemorylessDepthInUse()
{
    return IsMemorylessDepthForced() || (GetMode() == kMemorylessDepthAutomatic && s_IsAllowed);
}

void SetMemorylessDepthSwitch(bool isAllowed)
{
    s_IsAllowed = isAllowed;
}
