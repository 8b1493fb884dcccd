/*
 * Picks the renderer once in ChooseRenderer and keeps it for GetChosenRenderer, which returns
 * kGfxDeviceNull until then.
 */
#include "Runtime/GfxDevice/ChosenRenderer.h"

#include "Platform/Metal/MetalDeviceSelection.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/Player/Settings/BuildSettings.h"

#include <algorithm>

static GfxDeviceType s_ChosenRenderer = kGfxDeviceNull;

static bool IsAvailable(int32_t renderer)
{
    return renderer == kGfxDeviceOpenGLCore || (renderer == kGfxDeviceMetal && IsMetalSupported());
}

static GfxDeviceType FindRenderer()
{
    const BuildSettings* settings = GetBuildSettingsPtr();
    // A forced null device wins over whatever the build lists.
    if (!settings || g_ForcedGfxDeviceType == kGfxDeviceNull)
        return kGfxDeviceNull;

    const dynamic_array<int32_t>& inBuild = settings->m_GraphicsAPIs;
    const bool isForcedInBuild = contains(inBuild, int32_t(g_ForcedGfxDeviceType));
    // A forced renderer counts only if the build contains it and the machine can run it. Otherwise
    // the first available entry is taken, so the order of the list is the preference.
    if (isForcedInBuild && IsAvailable(g_ForcedGfxDeviceType))
        return g_ForcedGfxDeviceType;
    const auto* first = std::find_if(inBuild.begin(), inBuild.end(), &IsAvailable);
    return first != inBuild.end() ? GfxDeviceType(*first) : kGfxDeviceNull;
}

void ChooseRenderer()
{
    s_ChosenRenderer = FindRenderer();
}

GfxDeviceType GetChosenRenderer()
{
    return s_ChosenRenderer;
}
