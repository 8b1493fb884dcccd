#pragma once

#include "Modules/DSPGraph/AudioKernel.h"
#include "Modules/DSPGraph/DSPHandle.h"
#include "Modules/DSPGraph/DSPKeyPool.h"
#include "Modules/DSPGraph/DSPSampleProviders.h"
#include "Runtime/Jobs/JobFence.h"

#include <span>

class DSPGraph;
struct DSPExecuteContext;

// Scripts describe the fields of a kernel by these two.

struct DSPParameterDescription
{
    float minimum;
    float maximum;
    float defaultValue;
};

struct DSPSampleProviderDescription
{
    bool isArray; ///< false: it is one stream, whatever the size
    uint32_t size;
};

/// A place where sound comes in or goes out. Only equal ports fit together; what the formats are is the scripts'
/// affair.
struct DSPPort
{
    bool operator==(const DSPPort&) const = default;

    uint32_t channelCount;
    uint32_t format;
};

/// One kernel in a graph. Made by the thread that records its creation, and deleted by the main thread: between the
/// two it belongs to the mixing side. It stays where it is, since kernels know its address.
struct DSPNode
{
    struct Output : DSPPort
    {
        uint32_t consumerCount = 0; ///< connections from here that belong to the present mix order
    };
    struct Parameter : DSPKeyedValue
    {
        float minimum;
        float maximum;
    };

    DSPNode(DSPGraph& ownerGraph, const DSPHandle& ownHandle,
            std::span<const DSPParameterDescription> parameterDescriptions = {},
            std::span<const DSPSampleProviderDescription> providerDescriptions = {});
    DSPNode(const DSPNode&) = delete;
    ~DSPNode();

    DSPGraph& graph;
    const DSPHandle handle;
    AudioKernel kernel;

    dynamic_array<DSPPort> inputs{kMemAudio};
    dynamic_array<Output> outputs{kMemAudio};
    dynamic_array<Parameter> parameters{kMemAudio};
    dynamic_array<SampleProviderArray> providers{kMemAudio};
    // These are the first connections on either side. Each connection knows the next one. The newest comes first.
    uint32_t incoming = DSPHandleRecord::kNoIndex;
    uint32_t outgoing = DSPHandleRecord::kNoIndex;

    // These belong to the present mix order. A node runs in the same job as its source if that is its only one.
    DSPNode* nextInJob = nullptr;
    bool beginsJob = true;

    // These belong to the last mix.
    DSPExecuteContext* context = nullptr;
    bool hasDroppedProviders = false; ///< some of its providers are gone, or the kernel needs them no longer
    JobFence fence;
    uint32_t lastWalk = 0; ///< the last walk through the graph that came by here
};

struct DSPConnection
{
    static constexpr uint32_t kNone = DSPHandleRecord::kNoIndex;

    DSPHandle handle; ///< names nothing while the slot is free
    DSPKeyedValue attenuation{Splat(1)};
    DSPNode* source = nullptr;
    DSPNode* destination = nullptr;
    uint32_t sourcePort = 0;
    uint32_t destinationPort = 0;
    uint32_t nextOutgoing = kNone; ///< of the same source. A free slot names the next free one here.
    uint32_t nextIncoming = kNone; ///< of the same destination
};
