#pragma once

#include "Modules/DSPGraph/DSPNode.h"

#include <variant>

/// What scripts ask of a graph's mixing side. Nodes, connections and requests are named by handles, which may be dead
/// when a command arrives.
namespace DSPCommands
{
struct CreateNode
{
    DSPNode* node;
};
struct ReleaseNode
{
    DSPHandle node;
};
struct AddPort
{
    DSPHandle node;
    DSPPort port;
    bool isInput;
};

/// Names a parameter of a node. The node's kernel must be of the given type.
struct ParameterName
{
    DSPHandle node;
    const JobReflectionData* kernelType;
    uint32_t index;
};
struct SetParameter
{
    ParameterName parameter;
    float value;
    uint32_t frameCount;
};
struct AddParameterKey
{
    ParameterName parameter;
    uint64_t clock;
    float value;
    bool isSustained; ///< the last value stays until then, and `value` doesn't count
};

/// Runs another job on the struct of a node's kernel. The kernel must be of the given type.
struct UpdateKernel
{
    DSPHandle node;
    DSPHandle request; ///< names nothing if nobody wants to hear of it
    JobFence fence;    ///< that of the request
    void* data;        ///< the struct of the job
    JobReflectionData* update;
    const JobReflectionData* kernelType;

    /// Returns where the data are allocated. Scripts keep the data that they get back.
    MemLabelId GetDataLabel() const { return request == DSPHandle() ? kMemTempJobAlloc : kMemNativeArray; }
};

struct Connect
{
    DSPHandle connection;
    DSPHandle source;
    uint32_t sourcePort;
    DSPHandle destination;
    uint32_t destinationPort;
};
struct Disconnect
{
    DSPHandle source;
    uint32_t sourcePort;
    DSPHandle destination;
    uint32_t destinationPort;
};
struct DisconnectByHandle
{
    DSPHandle connection;
};
struct SetAttenuation
{
    DSPHandle connection;
    Float4 value;
    uint32_t frameCount;
};
struct AddAttenuationKey
{
    DSPHandle connection;
    uint64_t clock;
    Float4 value;
    bool isSustained;
};

struct SetSampleProvider
{
    DSPHandle node;
    SampleProviderRef provider;
    uint32_t array;
    int32_t item;    ///< if it is inserted, a negative number means behind all others
    bool isInserted; ///< false: it takes the place of the one there
    bool isOwned;    ///< the graph owns the provider
};
struct RemoveSampleProvider
{
    DSPHandle node;
    uint32_t array;
    int32_t item; ///< a negative number means all
};

/// Ends a graph.
struct DestroyLeftoverNodes
{
};
} // namespace DSPCommands

using DSPCommand =
    std::variant<DSPCommands::CreateNode, DSPCommands::ReleaseNode, DSPCommands::AddPort, DSPCommands::SetParameter,
                 DSPCommands::AddParameterKey, DSPCommands::UpdateKernel, DSPCommands::Connect, DSPCommands::Disconnect,
                 DSPCommands::DisconnectByHandle, DSPCommands::SetAttenuation, DSPCommands::AddAttenuationKey,
                 DSPCommands::SetSampleProvider, DSPCommands::RemoveSampleProvider, DSPCommands::DestroyLeftoverNodes>;

/// Commands that take effect together, between two mixes. Blocks are used again, and keep their memory.
struct DSPCommandBlock : AtomicNode
{
    DSPHandle handle; ///< set while the block is being recorded
    dynamic_array<DSPCommand> commands{kMemAudio};
};
