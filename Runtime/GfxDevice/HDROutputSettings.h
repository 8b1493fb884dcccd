#pragma once

#include <cstdint>

/// What the display can show beyond white, and whether the game makes use of it. The screen manager keeps it. Main
/// thread only.
struct HDROutputSettings
{
    static constexpr int32_t kUnknownLuminance = -1;

    /// What the platform can do at all: bits of GraphicsCaps::m_HDRDisplaySupportFlags.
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
    // In nits.
    int32_t m_MaxFullFrameToneMapLuminance = kUnknownLuminance;
    int32_t m_MaxToneMapLuminance = kUnknownLuminance;
    int32_t m_MinToneMapLuminance = kUnknownLuminance;
    bool m_HDRModeChangeRequested = false;
    bool m_RequestedHDRMode = true;

    /// The display can, and the project wants to.
    bool IsAvailable() const;

    /// From one of the next frames on. Nothing while an earlier request waits.
    void RequestHDRModeChange(bool enable);

    /// After a display has told its luminances: what makes no sense becomes unknown, with a warning if it matters.
    void ValidateLuminance();
};
