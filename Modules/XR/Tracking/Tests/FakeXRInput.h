/*
 * Stands in for an XR plug-in: it registers itself as a subsystem, and tests connect devices to it
 * and write their states directly. StartFrame then makes the input manager take notice, as it
 * would in a running game. Events sent to the subsystem are written down as text for tests to
 * compare. The fake owns its devices, so a reference from Connect is good until Disconnect or the
 * end of the fake.
 */
#pragma once

#include "Modules/XR/Input/XRInputManager.h"

#include <memory>
#include <string>
#include <vector>

/// Brings input devices without a plug-in.
///
///     FakeXRInput input;
///     XRInputDevice& device = input.Connect("Glove", kXRTrackedDevice, {{"DeviceRotation", kXRInputRotation}});
///     device.state.Set(0, rotation);
struct FakeXRInput : XRInputSubsystemInterface
{
    struct Feature
    {
        const char* usage;
        uint32_t type;
    };

    FakeXRInput() : slot(XRInputManager::Get().RegisterSubsystem(this)) {}
    ~FakeXRInput()
    {
        // Disconnect removes the front device from the list, which ends the loop. The devices go
        // before the slot that their IDs contain.
        while (!devices.empty())
            Disconnect(*devices.front());
        XRInputManager::Get().UnregisterSubsystem(slot);
    }

    XRInputDevice& Connect(const char* name, uint32_t characteristics, const std::vector<Feature>& features)
    {
        XRInputDeviceDefinition definition;
        definition.SetName(name);
        definition.SetSerialNumber("1a");
        definition.SetCharacteristics(characteristics);
        definition.SetCanQueryForDeviceStateAtTime(true);
        // Local IDs start at 1 and aren't used again after a disconnect. The second device has
        // slot << 32 | 2.
        definition.deviceId = MakeDeviceId(slot, ++lastId);
        // Features get their index from their place in the list, and state.Set takes that index. A
        // custom one has a fixed size of 3 bytes and gets its usage in a second step.
        for (const Feature& feature : features)
            if (feature.type == kXRInputCustom)
                definition.AddUsageHint(definition.AddCustomFeature("f", 3), feature.usage);
            else
                definition.AddFeatureWithUsageHint("f", feature.type, feature.usage);
        // Each device has its own allocation, so references to it stay good when the vector grows.
        devices.push_back(std::make_unique<XRInputDevice>(definition));
        XRInputManager::Get().OnDeviceConnected(*devices.back());
        return *devices.back();
    }
    void Disconnect(XRInputDevice& device)
    {
        // The manager must hear of it while the device still exists: the next line destroys it,
        // and the caller's reference with it.
        XRInputManager::Get().OnDeviceDisconnected(device);
        std::erase_if(devices, [&](const auto& each) { return each.get() == &device; });
    }

    static void StartFrame() { XRInputManager::Get().UpdateAll(kXRInputUpdateFrame); }

    void Update(uint32_t) override {}
    bool IsActive() override { return true; }
    void SetSuspended(bool) override {}
    XRResult HandleEvent(uint32_t code, uint32_t id, void* buffer, uint32_t size) override
    {
        // Writes the code as four characters, highest byte first: 0x58524330 becomes "XRC0". Then
        // come the device ID and the buffer's size, as in "XRC0 4294967295 0".
        for (int shift = 24; shift >= 0; shift -= 8)
            events += char(code >> shift);
        events += " " + std::to_string(id) + " " + std::to_string(size) + "\n";
        // An event without a buffer leaves the last one in place.
        if (buffer)
            lastBuffer.assign(static_cast<char*>(buffer), size);
        return eventResult;
    }
    XRInputDevice* GetDevice(uint64_t deviceId) override { return FindDevice(LocalIdOf(deviceId)); }
    dynamic_array<uint64_t> GetDeviceIds() override
    {
        dynamic_array<uint64_t> ids;
        for (const auto& device : devices)
            ids.push_back(device->definition.deviceId);
        return ids;
    }
    XRInputDevice* FindDevice(uint32_t localDeviceId) override
    {
        for (const auto& device : devices)
            if (LocalIdOf(device->definition.deviceId) == localDeviceId)
                return device.get();
        return nullptr;
    }
    const char* GetId() override { return nullptr; }
    /// Returns the present state, since it was the same at any time.
    XRResult QueryDeviceStateAtTime(uint64_t deviceId, int64_t time) override
    {
        // The ID must be that of a connected device.
        XRInputDevice& device = *GetDevice(deviceId);
        device.stateAtTime = device.state;
        // The time is set after the copy, which would overwrite it.
        return device.stateAtTime.SetTime(time);
    }

    uint32_t slot;
    uint32_t lastId = 0;
    std::vector<std::unique_ptr<XRInputDevice>> devices;
    std::string events;
    std::string lastBuffer;
    // What HandleEvent answers. Tests change it to see how a refusal is passed on.
    XRResult eventResult = kXRSuccess;
};
