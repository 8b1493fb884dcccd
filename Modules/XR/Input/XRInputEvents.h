#pragma once

#include <cstdint>

// The requests to devices that XRInputManager::HandleEvent hands on. They are part of the interface for plug-ins.

enum XREventCode : uint32_t
{
    kXREventRecenter = 0x58524330,           ///< "XRC0", without a buffer; of the subsystem, not of one device
    kXREventHapticImpulse = 0x58484930,      ///< "XHI0", with an XRHapticImpulse
    kXREventHapticBuffer = 0x58485530,       ///< "XHU0", with an XRHapticBuffer
    kXREventHapticCapabilities = 0x58484330, ///< "XHC0", fills an XRHapticCapabilities
    kXREventStopHaptics = 0x58485354         ///< "XHST", without a buffer
};

/// Stands for the subsystem itself, where an event is not for one of its devices.
constexpr uint32_t kNoXRDevice = 0xFFFFFFFF;

struct XRHapticImpulse
{
    uint32_t channel;
    float amplitude; ///< 0 to 1
    float duration;  ///< in seconds
};
static_assert(sizeof(XRHapticImpulse) == 12);

/// The samples of a vibration.
struct XRHapticBuffer
{
    static constexpr uint32_t kMaxSize = 4096;

    uint32_t channel;
    uint32_t size;
    uint8_t bytes[kMaxSize];
};
static_assert(sizeof(XRHapticBuffer) == 4104);

struct XRHapticCapabilities
{
    uint32_t channelCount;
    bool supportsImpulse;
    bool supportsBuffer;
    uint32_t bufferFrequency; ///< in Hz
    uint32_t bufferMaxSize;
    uint32_t bufferOptimalSize;
};
static_assert(sizeof(XRHapticCapabilities) == 20);
