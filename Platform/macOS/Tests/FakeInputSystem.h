/*
 * Stands in for the input system in tests and records what devices send to it. It installs itself
 * as the interface when it is made and removes itself when it is destroyed, so it has to live as
 * long as devices report. Tests reach a device's callbacks through the map and read the fields of
 * recorded events with Get.
 */
#pragma once

#include "Runtime/Input/InputSystemInterface.h"

#include <cstring>
#include <map>
#include <string>
#include <vector>

/// Keeps what devices report.
struct FakeInputSystem : InputSystemInterface
{
    FakeInputSystem() { SetInputSystemInterface(this); }
    ~FakeInputSystem() override { SetInputSystemInterface(nullptr); }

    void Initialize() override {}
    void Shutdown() override {}
    uint16_t RegisterDevice(const InputDeviceDescription& description, InputDeviceCallbacks* callbacks) override
    {
        // The key is the device's type, or its interface when the type is empty. The ID is the
        // number of keys, so the first device gets 1.
        devices[description.type.empty() ? description.interface.c_str() : description.type.c_str()] = callbacks;
        capabilities = description.capabilities.c_str();
        return uint16_t(devices.size());
    }
    uint16_t RegisterDeviceJSON(const core::string&, InputDeviceCallbacks*) override { return 0; }
    void ReportDeviceRemoved(uint32_t deviceID, double) override { removedDevice = deviceID; }
    void ReportDeviceConfigurationChanged(uint32_t deviceID, double) override { changedDevice = deviceID; }
    bool QueueEvent(NativeInputEvent& event) override
    {
        // Copies the full size that the event states, so data behind the common header is kept,
        // too.
        events.emplace_back(reinterpret_cast<const char*>(&event), event.size);
        return true;
    }
    void QueueTextEvent(uint32_t, uint32_t character, double) override { text += char(character); }
    void QueueCompositionEvent(uint32_t, const char16_t*, uint32_t length, double) override
    {
        // Only the length is noted: a composition of three units adds "<3>" between the typed
        // characters.
        text += "<" + std::to_string(length) + ">";
    }

    template <class T>
    T Get(size_t event, size_t offset) const
    {
        T value;
        // Copied because the bytes in a string need not be aligned for T. The offset plus the size
        // of T must lie within the event.
        memcpy(&value, events.at(event).data() + offset, sizeof(value));
        return value;
    }

    std::map<std::string, InputDeviceCallbacks*> devices;
    std::vector<std::string> events;
    std::string text;
    std::string capabilities;
    uint32_t changedDevice = 0;
    uint32_t removedDevice = 0;
};
