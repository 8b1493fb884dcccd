/*
 * Feeds haptic samples to a device's channels in portions that it has room for. A device has to be
 * registered first, which creates its channels; sending samples then replaces what waits in a
 * channel, and Update passes it on. Impulses go straight to a device that knows them and leave the
 * channel alone. The device table is kept by reference and has to outlive this object.
 */
#include "Modules/VR/Tracking/VRHaptics.h"

#include "Modules/VR/VRDeviceSDKTable.h"

#include <algorithm>

// Registering a device again empties its channels, so samples that still wait are lost. If the
// device refuses, an earlier registration stays.
bool VRHaptics::RegisterHapticDevice(uint32_t deviceID)
{
    XRHapticCapabilities capabilities = {};
    if (!m_SDK.GetHapticCapabilities || !m_SDK.GetHapticCapabilities(deviceID, &capabilities) ||
        (!capabilities.supportsImpulse && !capabilities.supportsBuffer))
        return false;
    Device& device = m_Devices[deviceID];
    device.capabilities = capabilities;
    device.channels.clear();
    device.channels.resize(capabilities.channelCount);
    return true;
}

VRHaptics::Channel* VRHaptics::FindChannel(uint32_t deviceID, uint32_t channel)
{
    const auto device = m_Devices.find(deviceID);
    return device != m_Devices.end() && channel < device->second.channels.size() ? &device->second.channels[channel]
                                                                                 : nullptr;
}

bool VRHaptics::SendHapticImpulse(uint32_t deviceID, uint32_t channel, float amplitude, float seconds)
{
    constexpr float kMostSamples = 1 << 20; // an hour, at a usual frequency
    Channel* const place = FindChannel(deviceID, channel);
    // The condition is negated so that NaN is refused too: any comparison of this kind with NaN is
    // false.
    if (!(amplitude >= 0 && seconds >= 0) || !place)
        return false;
    if (m_SDK.SendHapticImpulse)
        return m_SDK.SendHapticImpulse(deviceID, channel, amplitude, seconds);
    XRHapticCapabilities capabilities = {};
    if (!m_SDK.SendHapticSamples || !m_SDK.GetHapticCapabilities ||
        !m_SDK.GetHapticCapabilities(deviceID, &capabilities))
        return false;
    // At a frequency of 320, half a second makes 160 samples, and an amplitude of 0.5 makes each
    // of them 127. The limit applies while the count is still a float, since a huge duration might
    // not fit an integer. A duration of 0 leaves the channel empty.
    const auto count = size_t(std::min(float(capabilities.bufferFrequency) * seconds, kMostSamples));
    place->samples.clear();
    place->samples.resize(count, uint8_t(std::min(amplitude, 1.0F) * 255));
    place->position = 0;
    return true;
}

bool VRHaptics::SendHapticBuffer(uint32_t deviceID, uint32_t channel, const uint8_t* samples, uint32_t count)
{
    Channel* const place = FindChannel(deviceID, channel);
    if (!samples || count == 0 || !place)
        return false;
    place->samples.assign(samples, samples + count);
    place->position = 0;
    return true;
}

bool VRHaptics::GetHapticCapabilities(uint32_t deviceID, XRHapticCapabilities& capabilities) const
{
    const auto device = m_Devices.find(deviceID);
    if (device == m_Devices.end())
        return false;
    capabilities = device->second.capabilities;
    return true;
}

// Drops what waits here. Samples that were already handed to the device are not taken back.
void VRHaptics::StopHaptics(uint32_t deviceID)
{
    const auto device = m_Devices.find(deviceID);
    if (device == m_Devices.end())
        return;
    for (Channel& channel : device->second.channels)
    {
        channel.samples.clear();
        channel.position = 0;
    }
}

void VRHaptics::Update()
{
    if (!m_SDK.SendHapticSamples)
        return;
    for (auto& [deviceID, device] : m_Devices)
        for (uint32_t i = 0; i < device.channels.size(); ++i)
        {
            Channel& channel = device.channels[i];
            const auto left = uint32_t(channel.samples.size()) - channel.position;
            if (left == 0)
                continue;
            VRHapticState state = {};
            if (m_SDK.GetHapticState)
                m_SDK.GetHapticState(deviceID, i, &state);
            const uint32_t optimal = device.capabilities.bufferOptimalSize;
            // With an optimal size of 200, 150 samples queued and 100 available, at most 50 go out
            // now. The min before the subtraction keeps the unsigned result from wrapping when
            // more than the optimum is queued.
            const uint32_t room = optimal - std::min(state.samplesQueued, optimal);
            const uint32_t count = std::min({left, room, state.samplesAvailable});
            if (count == 0)
                continue;
            m_SDK.SendHapticSamples(deviceID, i, &channel.samples[channel.position], count);
            channel.position += count;
        }
}
