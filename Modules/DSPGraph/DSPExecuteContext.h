#pragma once

#include "Modules/DSPGraph/DSPNode.h"

/// A port with the samples of one mix. The samples of its channels take turns.
struct DSPPortSamples
{
    uint32_t channelCount;
    uint32_t format;
    float* samples; ///< null for an output that nobody listens to
    bool hasData;
};

struct DSPParameterValue
{
    float value;       ///< the value now. The kernel replaces it by the last one
    uint32_t firstKey; ///< the first of the keys that are still to come
    float minimum;
    float maximum;
};

/// The argument of a kernel that makes its share of a mix. Scripts know the layout. Nodes keep it, in one block with
/// all that it points to, from mix to mix.
struct DSPExecuteContext
{
    uint64_t clock; ///< the clock at the first frame
    uint32_t bufferLength;
    uint32_t sampleRate;
    uint32_t frameCount;
    uint32_t inputCount;
    DSPPortSamples* inputs;
    uint32_t outputCount;
    DSPPortSamples* outputs;
    uint32_t parameterCount;
    DSPParameterValue* parameters;
    const DSPKey* keys; ///< the keys of the whole graph
    uint32_t providerArrayCount;
    int32_t* providerArrayStarts; ///< places in the list below, or -1 for an empty array
    uint32_t providerCount;
    AudioSampleProvider** providers; ///< a kernel that needs one no longer puts null there

    // The kernel keeps these from mix to mix.
    DSPNode* node; ///< comes first, as events need it
    uint64_t word;

    uint32_t sampleCount;
    float* samples; ///< behind the samples of the ports. There is a number for each frame of each parameter with keys.

    uint32_t sampleCapacity; ///< not for scripts
};
static_assert(offsetof(DSPExecuteContext, keys) == 64 && offsetof(DSPExecuteContext, samples) == 128);
