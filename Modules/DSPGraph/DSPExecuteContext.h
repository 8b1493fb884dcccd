#pragma once

#include "Modules/DSPGraph/DSPNode.h"

/// A port, with the samples of one mix: those of all channels in turns.
struct DSPPortSamples
{
    uint32_t channelCount;
    uint32_t format;
    float* samples; ///< none for an output that nobody listens to
    bool hasData;
};

struct DSPParameterValue
{
    float value;       ///< now; the kernel leaves there what it has become
    uint32_t firstKey; ///< where the kernel finds the keys that are still to come
    float minimum;
    float maximum;
};

/// The argument of a kernel that makes its share of a mix. Scripts know the layout. Nodes keep it, in one block with
/// all that it points to, from mix to mix.
struct DSPExecuteContext
{
    uint64_t clock; ///< at the first frame
    uint32_t bufferLength;
    uint32_t sampleRate;
    uint32_t frameCount;
    uint32_t inputCount;
    DSPPortSamples* inputs;
    uint32_t outputCount;
    DSPPortSamples* outputs;
    uint32_t parameterCount;
    DSPParameterValue* parameters;
    const DSPKey* keys; ///< of the whole graph
    uint32_t providerArrayCount;
    int32_t* providerArrayStarts; ///< in the list below; -1 for an array that is empty
    uint32_t providerCount;
    AudioSampleProvider** providers; ///< a kernel that is through with one puts null there

    // The kernel's own, from mix to mix.
    DSPNode* node; ///< at first: for events
    uint64_t word;

    uint32_t sampleCount;
    float* samples; ///< behind those of the ports, a number for each frame and parameter with keys

    uint32_t sampleCapacity; ///< not the scripts' affair
};
static_assert(offsetof(DSPExecuteContext, keys) == 64 && offsetof(DSPExecuteContext, samples) == 128);
