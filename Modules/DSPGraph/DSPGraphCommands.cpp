/*
 * Carries out recorded command blocks on the nodes, connections, keyed values and sample providers
 * of a graph. ApplyCommands drains the queue of completed blocks and hands each command to its
 * overload of Apply. Handles are resolved only here, so a target may have vanished since the
 * recording; the command then changes nothing. Nodes sit in a table with null gaps. Connections
 * sit in an array, linked by index into one list per source and one per destination, with unused
 * entries in a free list. Changes to the network clear m_MixOrder, which was made for the old one.
 */
#include "Modules/DSPGraph/DSPExecuteContext.h"
#include "Modules/DSPGraph/DSPGraph.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

// What the mixing side does between two mixes.

void DSPGraph::ApplyCommands()
{
    // Ends when the queue is empty. Blocks are applied in the order in which they leave it, and
    // commands in the order of recording, so that a node exists before the commands that use it.
    for (DSPCommandBlock* block; m_Completed.Dequeue(block);)
    {
        for (DSPCommand& command : block->commands)
            std::visit([this](auto& command) { Apply(command); }, command);
        // Must come before the push, after which the block may be taken for new commands. It also
        // destroys what the commands still hold, such as references to providers.
        block->commands.clear();
        m_FreeBlocks.Push(block);
    }
}

// --- Nodes ---

DSPNode* DSPGraph::FindNode(const DSPHandle& handle) const
{
    // A handle that is not valid gets kNoIndex, which lies outside the table, so the lookup ends
    // in null.
    const uint32_t index = handle.IsValid() ? handle.GetIndex() : DSPHandleRecord::kNoIndex;
    DSPNode* node = index < m_Nodes.size() ? m_Nodes[index] : nullptr;
    // The slot may have gone to another node since, so the index alone proves nothing and the
    // whole handle must match.
    return node && node->handle == handle ? node : nullptr;
}

void DSPGraph::Apply(const DSPCommands::CreateNode& command)
{
    constexpr size_t kGrowth = 64;
    // Fills the first gap before the table grows. With a root, a gap and one more node, the new
    // node gets index 1.
    DSPNode** slot = std::find(m_Nodes.begin(), m_Nodes.end(), nullptr);
    if (slot == m_Nodes.end())
    {
        // Makes room for 64 nodes at once, so that not every new node moves the table.
        if (m_Nodes.size() == m_Nodes.capacity())
            m_Nodes.reserve(m_Nodes.size() + kGrowth, false);
        // The old slot pointed to the end of the table and may dangle after the reserve, so it is
        // taken anew.
        slot = &m_Nodes.emplace_back();
    }
    *slot = command.node;
    // From here on FindNode can find the node. The relaxed order publishes only the number: a
    // thread that reads it may conclude nothing about the contents of the node.
    command.node->handle.record->index.store(uint32_t(slot - m_Nodes.begin()), std::memory_order_relaxed);
}

void DSPGraph::Apply(const DSPCommands::ReleaseNode& command)
{
    DSPNode* node = FindNode(command.node);
    if (!node)
        return LogError("Invalid DSP node handle when trying to destroy it");
    RemoveNode(*node);
    // Comes after RemoveNode, because whoever receives the message may delete the node. Nothing
    // here may touch it afterwards.
    m_Messages.Enqueue({node, nullptr, 0, kNodeReleased});
}

void DSPGraph::Apply(const DSPCommands::DestroyLeftoverNodes&)
{
    int32_t count = 0;
    // Starts at 1 to spare the root.
    for (size_t i = 1; i < m_Nodes.size(); ++i)
    {
        DSPNode* node = m_Nodes[i];
        if (!node)
            continue;
        RemoveNode(*node);
        // Deleted on the spot, with no kNodeReleased message as in ReleaseNode.
        DeleteWithLabel(node, kMemAudio);
        ++count;
    }
    if (count > 0)
        LogWarning("Destroyed %d DSPNodes that were not cleaned up. Memory leak may result.", count);
}

/// Removes the node from the network. The node itself stays until its kernel has been disposed of.
void DSPGraph::RemoveNode(DSPNode& node)
{
    // Disconnect takes the connection out of the list, so node.outgoing moves on to the next one
    // until none is left.
    while (node.outgoing != DSPConnection::kNone)
        Disconnect(node.outgoing);
    while (node.incoming != DSPConnection::kNone)
        Disconnect(node.incoming);
    for (DSPNode::Parameter& parameter : node.parameters)
        m_Keys.DropUpTo(parameter);
    // Uses are counted per item, so a provider that stands in two places is removed twice, just as
    // it was added twice.
    for (SampleProviderArray& providers : node.providers)
        for (const SampleProviderRef& provider : providers)
            m_ProviderUses.Remove(provider);
    // The index is read through the handle, so the slot must be emptied before the handle is
    // released.
    m_Nodes[node.handle.GetIndex()] = nullptr;
    m_Handles.Release(node.handle);
    m_MixOrder.clear();
}

void DSPGraph::Apply(const DSPCommands::AddPort& command)
{
    DSPNode* node = FindNode(command.node);
    if (!node)
        LogError("Invalid DSP node handle trying to add ports");
    else if (command.isInput)
        node->inputs.push_back(command.port);
    else
        node->outputs.push_back({command.port});
}

// --- Parameters and kernels ---

DSPKeyedValue* DSPGraph::FindParameter(const DSPCommands::ParameterName& name)
{
    // An index means something only for the kernel type it was recorded for, so the type is
    // compared before the index is checked.
    DSPNode* node = FindNode(name.node);
    if (!node)
        LogError("Invalid DSP node handle when updating DSPNode parameter keys");
    else if (node->kernel.reflectionData != name.kernelType)
        LogError("Using incorrect DSPNode for given IAudioJob implementation.");
    else if (name.index >= node->parameters.size())
        LogError("Trying to update parameter %u of a DSPNode with %u", name.index, uint32_t(node->parameters.size()));
    else
        return &node->parameters[name.index];
    // The reason has been logged by now, so callers just skip the command.
    return nullptr;
}

void DSPGraph::Apply(const DSPCommands::SetParameter& command)
{
    // Keyed values hold a Float4, because attenuations use them too. A parameter therefore carries
    // its one value in all four lanes.
    if (DSPKeyedValue* parameter = FindParameter(command.parameter))
        m_Keys.Set(*parameter, Splat(command.value), GetDSPClock(), command.frameCount);
}

void DSPGraph::Apply(const DSPCommands::AddParameterKey& command)
{
    const Float4 value = Splat(command.value);
    // A null value tells AddKey to sustain.
    if (DSPKeyedValue* parameter = FindParameter(command.parameter))
        m_Keys.AddKey(*parameter, command.clock, command.isSustained ? nullptr : &value, GetDSPClock());
}

// Runs the update job and then the kernel it works on, in the memory of that kernel, with the
// address of the node as argument. Returns false if the node is gone or has another kernel type.
// The caller must settle the fence and the data in both cases.
bool DSPGraph::RunUpdate(const DSPCommands::UpdateKernel& command)
{
    DSPNode* node = FindNode(command.node);
    if (!node)
        LogError("Invalid DSP node handle when updating DSPNode job");
    else if (node->kernel.reflectionData != command.kernelType)
        LogError("DSPNode passed to UpdateAudioJob does not match generic signature of method");
    else
        RunAudioJobs(&node->kernel.memory,
                     {{command.data, command.update}, {node->kernel.data, node->kernel.reflectionData}}, 0,
                     reinterpret_cast<uint64_t>(node), AudioKernel::kExecute);
    // Repeats the conditions of the branches above, so it is true exactly when the jobs ran.
    return node && node->kernel.reflectionData == command.kernelType;
}

void DSPGraph::Apply(const DSPCommands::UpdateKernel& command)
{
    const bool hasRun = RunUpdate(command);
    // The command is const and completing changes the fence, so this works on a copy.
    JobFence fence = command.fence;
    CompleteManualJobFence(fence); // even if it hasn't run: somebody may wait
    // Decides who owns the data from here on. With a live request it travels in the message, along
    // with whether the update failed to run; otherwise it is freed here.
    if (command.request.IsLive())
        m_Messages.Enqueue({command.data, command.request.record, command.request.version, kUpdateDone, !hasRun});
    else
        FreeWithLabel(command.data, command.GetDataLabel());
}

// --- Connections ---

DSPConnection* DSPGraph::FindConnection(const DSPHandle& handle)
{
    // Works like FindNode, but the connections lie in the array by value. The returned pointer
    // holds only until m_Connections grows.
    const uint32_t index = handle.IsValid() ? handle.GetIndex() : DSPHandleRecord::kNoIndex;
    return index < m_Connections.size() && m_Connections[index].handle == handle ? &m_Connections[index] : nullptr;
}

uint32_t DSPGraph::FindConnection(const DSPNode& source, uint32_t sourcePort, const DSPNode& destination,
                                  uint32_t destinationPort) const
{
    // Looks through the connections that leave the source, and yields kNone if none of them has
    // the same ports and destination.
    uint32_t index = source.outgoing;
    while (index != DSPConnection::kNone)
    {
        const DSPConnection& connection = m_Connections[index];
        if (connection.destination == &destination && connection.sourcePort == sourcePort &&
            connection.destinationPort == destinationPort)
            break;
        index = connection.nextOutgoing;
    }
    return index;
}

/// Whether connections lead from one node to the other. There may be very many ways, so that it looks at each node
/// once.
bool DSPGraph::PathExists(DSPNode& from, const DSPNode& to)
{
    // Each walk has its own number, so the marks of earlier walks need no clearing.
    ++m_Walk;
    m_Path.clear();
    m_Path.push_back({&from});
    while (!m_Path.empty())
    {
        DSPNode& node = *m_Path.back().node;
        m_Path.pop_back();
        // Stands before the test for visited nodes and also holds for the start itself, so that
        // connecting a node to itself counts as a cycle.
        if (&node == &to)
            return true;
        // Marks the node and tells whether this walk has been here before. If A leads to B and C,
        // and both lead to D, then D is pushed twice but followed only once.
        if (std::exchange(node.lastWalk, m_Walk) == m_Walk)
            continue;
        for (uint32_t i = node.outgoing; i != DSPConnection::kNone; i = m_Connections[i].nextOutgoing)
            m_Path.push_back({m_Connections[i].destination});
    }
    return false;
}

static void LogIncompatiblePorts(const DSPPort& input, const DSPPort& output)
{
    const auto plural = [](const DSPPort& port) { return port.channelCount == 1 ? "" : "s"; };
    LogError("Trying to connect incompatible DSP ports together, aborting!\n\nInput: %d channel%s, "
             "format=%d.\nOutput: %d channel%s, format=%d.\n",
             input.channelCount, plural(input), input.format, output.channelCount, plural(output), output.format);
}

void DSPGraph::Apply(const DSPCommands::Connect& command)
{
    DSPNode* source = FindNode(command.source);
    DSPNode* destination = FindNode(command.destination);
    // Gives up without a log entry if either end is gone, for example because it was released
    // earlier. All checks come before the first change, so a refused connection leaves the network
    // as it was.
    if (!source || !destination)
        return;
    if (command.sourcePort >= source->outputs.size())
        return LogError("Invalid output port %u on node %u", command.sourcePort, command.source.GetIndex());
    if (command.destinationPort >= destination->inputs.size())
        return LogError("Invalid input port %u on node %u", command.destinationPort, command.destination.GetIndex());
    const DSPPort& output = source->outputs[command.sourcePort];
    const DSPPort& input = destination->inputs[command.destinationPort];
    if (!(output == input))
        return LogIncompatiblePorts(input, output);
    if (FindConnection(*source, command.sourcePort, *destination, command.destinationPort) != DSPConnection::kNone)
        return LogError("Trying to make DSPNode connection that already exists, aborting!");
    // The new connection closes a cycle exactly if the destination already leads to the source.
    // With A to B and B to C in place, connecting C to A is refused, because the walk from A
    // arrives at C.
    if (PathExists(*destination, *source))
        return LogError("Trying to connect two nodes that would result in a DSP cycle, aborting!");

    if (m_FreeConnection == DSPConnection::kNone)
    {
        constexpr uint32_t kGrowth = 128;
        const uint32_t count = uint32_t(m_Connections.size());
        // May move all entries, which is why the lists link them by index and not by pointer.
        m_Connections.resize(count + kGrowth);
        // Runs backwards so that the lowest new index ends up first in the free list. Growing from
        // 0, it links 127 first and 0 last, and the next connection gets 0. Testing before the
        // decrement keeps i from wrapping when count is 0.
        for (uint32_t i = count + kGrowth; i-- > count;)
            m_Connections[i].nextOutgoing = std::exchange(m_FreeConnection, i);
    }
    const uint32_t index = m_FreeConnection;
    DSPConnection& connection = m_Connections[index];
    // In an unused entry, nextOutgoing links the free list. It must be read before the assignment
    // below overwrites it.
    m_FreeConnection = connection.nextOutgoing;
    // Puts the connection at the head of both lists, with the former heads behind it. Members not
    // named here, such as the attenuation, start from their defaults.
    connection = {.handle = command.connection,
                  .source = source,
                  .destination = destination,
                  .sourcePort = command.sourcePort,
                  .destinationPort = command.destinationPort,
                  .nextOutgoing = std::exchange(source->outgoing, index),
                  .nextIncoming = std::exchange(destination->incoming, index)};
    command.connection.record->index.store(index, std::memory_order_relaxed);
    m_MixOrder.clear();
}

// The index must belong to a connection in use, because the search in unlink stops only when it
// meets it.
void DSPGraph::Disconnect(uint32_t index)
{
    DSPConnection& connection = m_Connections[index];
    const auto unlink = [&](uint32_t& first, uint32_t DSPConnection::*next)
    {
        // Points to the link rather than to the entry, so the head needs no special case. In the
        // list 5, 2, 7, removing 2 writes 7 into entry 5, and removing 5 writes 2 into first.
        uint32_t* link = &first;
        while (*link != index)
            link = &(m_Connections[*link].*next);
        *link = connection.*next;
    };
    unlink(connection.source->outgoing, &DSPConnection::nextOutgoing);
    unlink(connection.destination->incoming, &DSPConnection::nextIncoming);
    // The keys and the handle must be given back before the assignment below wipes them from the
    // entry.
    m_Keys.DropUpTo(connection.attenuation);
    m_Handles.Release(connection.handle);
    // Resets the entry and puts it at the head of the free list. Its handle is now empty, so old
    // handles no longer match it.
    connection = {.nextOutgoing = std::exchange(m_FreeConnection, index)};
    m_MixOrder.clear();
}

void DSPGraph::Apply(const DSPCommands::Disconnect& command)
{
    const DSPNode* source = FindNode(command.source);
    const DSPNode* destination = FindNode(command.destination);
    const uint32_t index = source && destination
                               ? FindConnection(*source, command.sourcePort, *destination, command.destinationPort)
                               : DSPConnection::kNone;
    // Covers a missing node as well as a missing connection.
    if (index == DSPConnection::kNone)
        return LogError("DisconnectNodes failed to do disconnection");
    Disconnect(index);
}

void DSPGraph::Apply(const DSPCommands::DisconnectByHandle& command)
{
    // A connection that is already gone is no error here, since releasing a node takes its
    // connections along.
    if (FindConnection(command.connection))
        Disconnect(command.connection.GetIndex());
}

void DSPGraph::Apply(const DSPCommands::SetAttenuation& command)
{
    if (DSPConnection* connection = FindConnection(command.connection))
        m_Keys.Set(connection->attenuation, command.value, GetDSPClock(), command.frameCount);
    else
        LogError("Invalid DSP connection handle when updating attenuation");
}

void DSPGraph::Apply(const DSPCommands::AddAttenuationKey& command)
{
    if (DSPConnection* connection = FindConnection(command.connection))
        m_Keys.AddKey(connection->attenuation, command.clock, command.isSustained ? nullptr : &command.value,
                      GetDSPClock());
    else
        LogError("Invalid DSP connection handle when updating attenuation keys");
}

// --- Sample providers ---

SampleProviderArray* DSPGraph::FindProviders(DSPNode& node, uint32_t array)
{
    if (array < node.providers.size())
        return &node.providers[array];
    LogError("Trying to change provider array %u of a DSPNode with %u", array, uint32_t(node.providers.size()));
    return nullptr;
}

void DSPGraph::Apply(DSPCommands::SetSampleProvider& command)
{
    // The command is not const, unlike in the other overloads, because its provider is moved out
    // or swapped below.
    DSPNode* node = FindNode(command.node);
    if (!node)
        return LogError("Invalid DSP node handle when adding sample provider");
    SampleProviderArray* providers = FindProviders(*node, command.array);
    if (!providers)
        return;
    const size_t size = providers->size();
    const bool isAppended = command.isInserted && command.item < 0;
    // The cast turns a negative index into a huge one, so a replacement at -1 is refused. With 3
    // items, an insertion takes 0 to 2, or a negative index to append.
    if (!isAppended && uint32_t(command.item) >= size)
        return LogError(command.isInserted ? "Trying to insert provider at index %d in array of size %d"
                                           : "Trying to set provider at index %d in array of size %d",
                        command.item, int32_t(size));

    // Must come before the provider is moved out of the command.
    m_ProviderUses.Add(command.provider, command.isOwned);
    if (command.isInserted)
    {
        providers->insert(isAppended ? providers->end() : providers->begin() + command.item,
                          std::move(command.provider));
        return;
    }
    // Afterwards the command holds the old provider, which Replace takes off the uses. The
    // reference itself goes when the block is cleared.
    std::swap((*providers)[command.item], command.provider);
    m_ProviderUses.Replace(command.provider);
}

void DSPGraph::Apply(const DSPCommands::RemoveSampleProvider& command)
{
    DSPNode* node = FindNode(command.node);
    if (!node)
        return LogError("Invalid DSP sample provider handle when trying to destroy it");
    SampleProviderArray* providers = FindProviders(*node, command.array);
    if (!providers)
        return;
    // Compares signed numbers, so that a negative item passes and then stands for the whole array.
    if (command.item >= int32_t(providers->size()))
        return LogError("Trying to remove provider at index %d in array of size %d", command.item,
                        int32_t(providers->size()));
    const SampleProviderRef* first = command.item < 0 ? providers->begin() : providers->begin() + command.item;
    const SampleProviderRef* end = command.item < 0 ? providers->end() : first + 1;
    // Has to run before the erase, which destroys the references.
    std::for_each(first, end, [this](const SampleProviderRef& provider) { m_ProviderUses.Remove(provider); });
    providers->erase(first, end);
}

/// Removes the providers that the last mix has dropped from its context.
void DSPGraph::RemoveDroppedProviders(DSPNode& node)
{
    node.hasDroppedProviders = false;
    // The context lists the providers of all arrays in one row, so the pointer moves on with each
    // item, kept or not. With arrays of 2 and 3 items, the second item of the second array is
    // entry 3. The arrays must therefore still have the shape they had in the mix.
    AudioSampleProvider* const* kept = node.context->providers;
    for (SampleProviderArray& providers : node.providers)
        for (SampleProviderRef& provider : providers)
            if (!*kept++)
            {
                // The item is emptied but stays in place, so that the indices of the others do not
                // shift.
                m_ProviderUses.Remove(provider);
                provider = SampleProviderRef();
            }
}
