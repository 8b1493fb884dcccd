#include "Platform/macOS/ChosenRenderer.h"

#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/Player/Settings/BuildSettings.h"

#include <algorithm>

static GfxDeviceType s_ChosenRenderer = kGfxDeviceNull;

static GfxDeviceType FindRenderer()
{
    const BuildSettings* settings = GetBuildSettingsPtr();
    if (!settings || g_ForcedGfxDeviceType == kGfxDeviceNull)
        return kGfxDeviceNull;

    const dynamic_array<int32_t>& inBuild = settings->m_GraphicsAPIs;
    if (std::find(inBuild.begin(), inBuild.end(), int32_t(g_ForcedGfxDeviceType)) != inBuild.end())
        return g_ForcedGfxDeviceType;

    // The machines that the player runs on have no Metal.
    const bool hasOpenGLCore = std::find(inBuild.begin(), inBuild.end(), kGfxDeviceOpenGLCore) != inBuild.end();
    return hasOpenGLCore ? kGfxDeviceOpenGLCore : kGfxDeviceNull;
}

void ChooseRenderer()
{
    s_ChosenRenderer = FindRenderer();
}

GfxDeviceType GetChosenRenderer()
{
    return s_ChosenRenderer;
}
