/*
 * Offers three small effects to the engine by one exported function. They share one set of
 * callbacks for their only parameter, a gain, and differ in how they process a block. Each
 * instance keeps its gain in memory of its own from Create to Release, and the process functions
 * read it anew for every block, so a change is heard from the next block on.
 */
#include "Modules/Audio/Effects/AudioPluginEffect.h"

#include <algorithm>

// A native plug-in with effects, as games bring them along.

namespace
{
AudioEffectParameterDefinition s_Parameters[] = {{"Gain", "", "How loud it is", 0, 10, 1, 1, 1}};

int32_t Create(AudioEffectState* state)
{
    // The instance owns this float until Release deletes it. It starts at 1, which leaves the
    // level as it is.
    state->effectData = new float(1);
    return 0;
}
int32_t Release(AudioEffectState* state)
{
    delete static_cast<float*>(state->effectData);
    return 0;
}
// The index is ignored, since the gain is the only parameter.
int32_t SetFloat(AudioEffectState* state, int32_t, float value)
{
    *static_cast<float*>(state->effectData) = value;
    return 0;
}
int32_t GetFloat(AudioEffectState* state, int32_t, float* value, char*)
{
    *value = *static_cast<float*>(state->effectData);
    return 0;
}

/// Everything from the side where the source is, as loud as the source's x in the listener's space tells.
int32_t Spatialize(AudioEffectState* state, float* input, float* output, uint32_t length, int32_t, int32_t channels)
{
    const AudioSpatializerData& place = *state->spatializerData;
    // Elements 12 are the x translations. A source at -2 and a listener at -4, whose matrix has
    // +4, give 2. The sum holds for a listener that isn't turned.
    const float x = place.sourceMatrix[12] + place.listenerMatrix[12];
    // A source straight ahead, at 0, goes to the right.
    const int32_t side = x < 0 ? 0 : 1;
    const float gain = *static_cast<float*>(state->effectData) * place.spatialBlend;
    // The loop writes one side only, so the rest must be cleared first. It needs two channels at
    // least.
    std::fill_n(output, length * uint32_t(channels), 0.0F);
    for (uint32_t frame = 0; frame < length; ++frame)
        output[frame * uint32_t(channels) + uint32_t(side)] =
            gain * (input[frame * uint32_t(channels)] + input[frame * uint32_t(channels) + 1]);
    return 0;
}

/// The first channel is all that there is.
int32_t Decode(AudioEffectState* state, float* input, float* output, uint32_t length, int32_t, int32_t channels)
{
    const float gain = *static_cast<float*>(state->effectData);
    for (uint32_t frame = 0; frame < length; ++frame)
        for (int32_t channel = 0; channel < channels; ++channel)
            output[frame * uint32_t(channels) + uint32_t(channel)] = gain * input[frame * uint32_t(channels)];
    return 0;
}

/// Adds what others send. In a muted group it shows that it knows.
int32_t Gather(AudioEffectState* state, float* input, float* output, uint32_t length, int32_t, int32_t channels)
{
    // When this flag is set, input and side chain are ignored for a constant that tests can
    // recognise.
    constexpr uint32_t kIsMuted = 4;
    const float gain = *static_cast<float*>(state->effectData);
    for (uint32_t i = 0; i < length * uint32_t(channels); ++i)
        output[i] = state->flags & kIsMuted ? 0.25F : gain * (input[i] + state->sideChainBuffer[i]);
    return 0;
}

AudioEffectDefinition MakeEffect(const char* name, uint32_t flags, decltype(AudioEffectDefinition::process) process)
{
    // The fields not named here are zeroed, so the name stays terminated although only its letters
    // are copied.
    AudioEffectDefinition effect{.parameterCount = 1, .flags = flags};
    std::copy_n(name, std::char_traits<char>::length(name), effect.name);
    effect.create = &Create;
    effect.release = &Release;
    effect.process = process;
    effect.parameters = s_Parameters;
    effect.setFloatParameter = &SetFloat;
    effect.getFloatParameter = &GetFloat;
    return effect;
}
} // namespace

extern "C" int32_t QuarnGetAudioEffectDefinitions(void*** definitions)
{
    // Static, because the caller gets pointers to them that must outlive this call.
    static AudioEffectDefinition s_Effects[] = {MakeEffect("Sides", kEffectIsSpatializer, &Spatialize),
                                                MakeEffect("First", kEffectIsAmbisonicDecoder, &Decode),
                                                MakeEffect("Gather", kEffectIsSideChainTarget, &Gather)};
    static void* s_Definitions[] = {&s_Effects[0], &s_Effects[1], &s_Effects[2]};
    *definitions = s_Definitions;
    // Must match the number of entries above.
    return 3;
}
