#pragma once

#include "Host/Sound/SoundKit.h"

#include <memory>
#include <string>
#include <vector>

namespace SoundKit
{
class GroupHead;
class GroupMixer;

/// Channels and other groups that share their volume, their pitch and their effects.
///
///     system.CreateChannelGroup("Music", &music);
///     channel->SetChannelGroup(music);
///     music->AddDSP(*lowPass);
///     music->SetVolume(0.5F);
///
/// The group's sound goes through the units in the order in which they were added, and at last through the head.
class ChannelGroup
{
public:
    /// Ends the group. Everything in it moves to the master group.
    void Release();

    const char* GetName() const { return m_Name.c_str(); }
    void* GetUserData() const { return m_UserData; }
    void SetUserData(void* userData) { m_UserData = userData; }

    /// Adds a group, which leaves the one that it was in. Fails when that would make a ring.
    Result AddGroup(ChannelGroup& group);
    ChannelGroup* GetParentGroup() const { return m_Parent; }
    int32_t GetNumGroups() const { return int32_t(m_Groups.size()); }
    ChannelGroup* GetGroup(int32_t index) const { return m_Groups[index]; }
    int32_t GetNumChannels() const { return int32_t(m_Channels.size()); }
    Channel* GetChannel(int32_t index) const { return m_Channels[index]; }

    Result AddDSP(DSP& unit, DSPConnection** connection = nullptr);
    DSP* GetDSPHead() const;

    void SetVolume(float volume);
    void SetMute(bool isMuted);
    void SetPitch(float pitch);
    /// The share of the group's sound that can be heard at the end, by the volumes of groups, and by what units say.
    float GetAbsoluteAudibility() const;

    // Reads the last samples of one channel that left the group. The first call begins to collect them: it has no more
    // than the last block.
    Result GetWaveData(float* samples, int32_t count, int32_t channel);
    /// Measures how loud `count` frequencies are, which divide half of the sample rate evenly. The count is a power of
    /// 2, up to 8192.
    Result GetSpectrum(float* levels, int32_t count, int32_t channel, int32_t window);

private:
    friend class Channel;
    friend class Mixer;
    friend class System;

    ChannelGroup(System& system, const char* name);
    ~ChannelGroup();
    void SetParent(ChannelGroup* parent);
    float GetPitch() const;
    void BeginWithGain();

    System& m_System;
    const std::string m_Name;
    void* m_UserData = nullptr;
    ChannelGroup* m_Parent = nullptr;
    std::vector<ChannelGroup*> m_Groups;
    std::vector<Channel*> m_Channels;
    GroupHead* m_Head;
    GroupMixer* m_Mixer;
    float m_Pitch = 1;
};
} // namespace SoundKit
