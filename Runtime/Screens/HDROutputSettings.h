#pragma once

#include "Runtime/Math/Vector2f.h"

#include <cstdint>

/// The colours that a display mixes all others of, as x and y of the CIE's diagram.
struct DisplayChromacities
{
    Vector2f red = {0.64F, 0.33F};
    Vector2f green = {0.3F, 0.6F};
    Vector2f blue = {0.15F, 0.06F};
    Vector2f white = {0.3127F, 0.329F};
};

/// The display's abilities beyond white, and whether the game makes use of them. The screen manager keeps them. Main
/// thread only.
struct HDROutputSettings
{
    static constexpr int32_t kUnknownLuminance = -1;

    /// The abilities of the platform: bits of GraphicsCaps::m_HDRDisplaySupportFlags.
    enum Support : uint32_t
    {
        kSupported = 1,
        kSwitchableAtRuntime = 2,
        kAutomaticTonemapping = 4,
    };

    bool m_Active = false;
    bool m_DisplayHDRCapable = false;
    bool m_AutomaticHDRTonemapping = true;
    uint32_t m_DisplayColorGamut = 0;
    uint32_t m_GraphicsFormat = 0;
    float m_PaperWhiteNits = 160;
    // These are in nits.
    int32_t m_MaxFullFrameToneMapLuminance = kUnknownLuminance;
    int32_t m_MaxToneMapLuminance = kUnknownLuminance;
    int32_t m_MinToneMapLuminance = kUnknownLuminance;
    DisplayChromacities m_DisplayChromacities;
    bool m_HDRModeChangeRequested = false;
    bool m_RequestedHDRMode = true;

    /// The display can, and the project wants to.
    bool IsAvailable() const;

    /// Takes effect in one of the next frames. Does nothing while an earlier request waits.
    void RequestHDRModeChange(bool enable);

    /// Call it after a display has told its luminances: values that make no sense become unknown, with a warning if it
    /// matters.
    void ValidateLuminance();
};
