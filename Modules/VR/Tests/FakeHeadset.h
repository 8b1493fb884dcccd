/*
 * Plays the part of a display plug-in: the callbacks it registers find the one living fake through
 * a static pointer, copy its table to the engine on initialization, and add what they hear to a
 * text trace that tests take and compare.
 */
#pragma once

#include "Modules/VR/VRDeviceRegistry.h"
#include "Modules/VR/VRDeviceSDKTable.h"

#include <cstring>
#include <string>
#include <utility>

/// A plug-in whose display does what the test wants, and tells what it hears:
///
///     FakeHeadset headset;
///     headset.Register("Headset");
///     StartPlayer();
///     EXPECT_EQ(headset.TakeTrace(), "10 2 11 ...");
struct FakeHeadset
{
    FakeHeadset() { s_Headset = this; }
    ~FakeHeadset() { s_Headset = nullptr; }

    /// Registers a device whose table begins as `table`.
    void Register(const char* name)
    {
        VRDeviceRecord record = {};
        std::strcpy(record.name, name);
        record.Initialize = [](VRDeviceSDKTable* given)
        {
            *given = s_Headset->table;
            s_Headset->used = given;
            // Set after the copy above, which would overwrite it. Data of zero is left out: event
            // 0 with data 1 adds "0:1 ", and event 2 with data 0 adds "2 ".
            given->OnEvent = [](int32_t event, uint32_t data)
            {
                if (s_Headset)
                    s_Headset->trace += std::to_string(event) + (data ? ":" + std::to_string(data) : "") + " ";
            };
            return s_Headset->accepts;
        };
        record.Shutdown = [] { s_Headset->trace += "shutdown "; };
        record.IsPresent = [] { return s_Headset->isPresent; };
        GetVRDeviceRegistration().RegisterVRDevice(record);
    }

    std::string TakeTrace() { return std::exchange(trace, ""); }

    VRDeviceSDKTable table = {
        .eyeTextures = {.supportedLayouts = kVRLayoutSeparate, .width = 32, .height = 16, .setCount = 2}};
    // Null until Initialize has run. Later changes to `table` don't reach it, so tests write
    // through this pointer instead.
    VRDeviceSDKTable* used = nullptr; ///< the engine's
    bool accepts = true;
    bool isPresent = true;
    std::string trace;

private:
    static inline FakeHeadset* s_Headset = nullptr;
};
