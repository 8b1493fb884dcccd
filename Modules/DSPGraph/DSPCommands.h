#pragma once

#include "Modules/DSPGraph/DSPNode.h"

#include <variant>

/// What scripts ask of a graph's mixing side. Nodes, connections and requests are named by handles, which may be dead
/// by the time when it gets there.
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

/// A parameter of a node whose kernel must be of the given type.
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
    bool isSustained; ///< the last value stays until then, whatever stands here
};

/// Runs another job on the struct of a node's kernel, which must be of the given type.
struct UpdateKernel
{
    DSPHandle node;
    DSPHandle request; ///< names nothing when nobody wants to hear of it
    JobFence fence;    ///< the request's
    void* data;        ///< the job's struct
    JobReflectionData* update;
    const JobReflectionData* kernelType;

    /// Scripts keep what they get back.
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
    int32_t item;    ///< when it is inserted, below 0 means: behind all others
    bool isInserted; ///< else it takes the place of the one there
    bool isOwned;    ///< by the graph
};
struct RemoveSampleProvider
{
    DSPHandle node;
    uint32_t array;
    int32_t item; ///< below 0: all
};

/// The end of a graph.
struct DestroyLeftoverNodes
{
};
} // namespace DSPCommands

using DSPCommand =
    std::variant<DSPCommands::CreateNode, DSPCommands::ReleaseNode, DSPCommands::AddPort, DSPCommands::SetParameter,
                 DSPCommands::AddParameterKey, DSPCommands::UpdateKernel, DSPCommands::Connect, DSPCommands::Disconnect,
                 DSPCommands::DisconnectByHandle, DSPCommands::SetAttenuation, DSPCommands::AddAttenuationKey,
                 DSPCommands::SetSampleProvider, DSPCommands::RemoveSampleProvider, DSPCommands::DestroyLeftoverNodes>;

/// Commands that take effect together, between two mixes. Blocks are used again, with the memory that they have.
struct DSPCommandBlock : AtomicNode
{
    DSPHandle handle; ///< while it is being recorded
    dynamic_array<DSPCommand> commands{kMemAudio};
};
