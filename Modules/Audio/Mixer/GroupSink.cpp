/*
 * Copies what groups play into buffers that callers lend for one frame. AddGroupSink notes the
 * buffer, UpdateGroupSinks puts a DSP on the group before rendering, the DSP's callback fills the
 * buffer, and ClearGroupSinks takes it away again. A sink that is asked for again before the next
 * update keeps its DSP.
 */
#include "Modules/Audio/Mixer/GroupSink.h"

#include "Host/Sound/ChannelGroup.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Mixer/AudioMixerGroup.h"
#include "Modules/Audio/SoundErrors.h"

#include <algorithm>

static constexpr char kSource[] = "./Modules/Audio/Public/AudioMixer";

bool AudioMixer::AddGroupSink(const AudioMixerGroup& group, float* buffer, uint32_t length, bool isExcluded)
{
    const auto isFor = [&](const std::unique_ptr<GroupSink>& sink)
    { return sink->group.GetInstanceID() == group.GetInstanceID(); };
    // There is one sink for each group: asking again replaces the buffer and starts from its
    // beginning.
    auto* found = std::ranges::find_if(m_GroupSinks, isFor);
    if (found == m_GroupSinks.end())
        found = &m_GroupSinks.emplace_back(new GroupSink{.group = &group});
    GroupSink& sink = **found;
    sink.buffer = buffer;
    sink.length = length;
    sink.position = 0;
    sink.isExcluded = isExcluded;
    return true;
}

/// The audio manager renders on this thread: nothing is mixed meanwhile.
void AudioMixer::UpdateGroupSinks()
{
    if (m_GroupSinks.empty() || !IsReady())
        return;
    const auto process = [](AudioEffectState* state, float* input, float* output, uint32_t length, int32_t channels,
                            int32_t) -> int32_t
    {
        auto& sink = *static_cast<GroupSink*>(state->effectData);
        const uint32_t count = length * uint32_t(channels);
        if (sink.buffer)
        {
            // Counts are in samples of all channels. With 100 left in the buffer and a block of
            // 256 frames in stereo, 100 of the 512 samples are taken and the rest is dropped.
            const uint32_t taken = std::min(count, sink.length - sink.position);
            std::copy_n(input, taken, sink.buffer + sink.position);
            sink.position += taken;
        }
        // An excluded group is still captured above, but passes on silence.
        if (sink.isExcluded)
            std::fill_n(output, count, 0.0F);
        else
            std::copy_n(input, count, output);
        return 0;
    };
    const auto release = [](const std::unique_ptr<GroupSink>& sink)
    {
        // No buffer means that nobody has asked since the last ClearGroupSinks. The DSP has to go
        // before the sink, as its effectData points to it.
        if (!sink->buffer && sink->dsp)
            sink->dsp->Release();
        return !sink->buffer;
    };
    erase_if(m_GroupSinks, release);
    for (const std::unique_ptr<GroupSink>& sink : m_GroupSinks)
    {
        const AudioMixerGroup* group = sink->group;
        // A sink without a channel group stays in the list and is tried again at the next update.
        SoundKit::ChannelGroup* output = group && !sink->dsp ? GetGroupChannelGroup(*group) : nullptr;
        if (!output)
            continue;
        sink->dsp = AudioPluginEffectEntry(AudioEffectDefinition{.name = "Mixer", .process = process})
                        .CreateDSP(*GetAudioManager().GetFMODSystem(), {.effectData = sink.get()});
        CheckSoundCall(output->AddDSP(*sink->dsp), kSource, "outputGroup->addDSP(sink->m_DSP, NULL)");
    }
}

void AudioMixer::ClearGroupSinks()
{
    for (const std::unique_ptr<GroupSink>& sink : m_GroupSinks)
        sink->buffer = nullptr;
}

void AudioMixer::ReleaseGroupSinks()
{
    for (const std::unique_ptr<GroupSink>& sink : m_GroupSinks)
        if (sink->dsp)
            sink->dsp->Release();
    m_GroupSinks.clear();
}
