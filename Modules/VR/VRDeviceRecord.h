#pragma once

#include <cstddef>
#include <cstdint>

struct GUID;
struct VRDeviceSDKTable;

/// What a plug-in for a head-mounted display registers: a name, what it can do, and plain C functions, any of which may
/// be null. A record of zeros is a display that does nothing. Fields like `own128` are the plug-in's own.
struct VRDeviceRecord
{
    char name[64]; ///< by which games ask for it
    char displayName[64];
    uint8_t own128[324];
    uint32_t subsystemKinds; ///< of its plug-in for XR: see LegacySubsystems.h
    uint8_t own456[328];
    uint8_t own784;
    bool capability1;
    bool capability2;
    bool usesSeparateEyeCameras; ///< each eye is drawn into a target of its own, which the plug-in provides
    bool capability4;
    bool capability5;
    bool capability6;
    bool capability7;
    bool keepsSplashInPlace;                     ///< else the splash screen's picture follows the head
    bool refusesCapture;                         ///< of the eyes' pictures
    bool (*Initialize)(VRDeviceSDKTable* table); ///< fills the table. False: no display
    void (*Shutdown)();
    bool (*IsPresent)();                                                  ///< the display is connected
    uint64_t (*GetGraphicsAdapter)(uint32_t renderer, uint32_t reserved); ///< 0: it can't tell
    const GUID* (*GetAudioOutput)();                                      ///< the display's own; null: none
    const GUID* (*GetAudioInput)();
    uint64_t (*Call1)(uint64_t first, uint64_t second);
    uint64_t (*Call2)(uint64_t first, uint64_t second);
};
static_assert(offsetof(VRDeviceRecord, subsystemKinds) == 452);
static_assert(offsetof(VRDeviceRecord, capability1) == 785);
static_assert(offsetof(VRDeviceRecord, refusesCapture) == 793);
static_assert(offsetof(VRDeviceRecord, Initialize) == 800);
static_assert(sizeof(VRDeviceRecord) == 864);
