/*
 * Records what scripts ask of a graph and delivers what the mixing side reports back. Commands
 * gather in a block that the main thread alone can see, until CompleteCommandBlock queues it for
 * the mixing side; a cancelled block has its commands discarded instead. Released nodes, events
 * and finished updates return as messages, which Update hands to HandleMessage one by one. Handles
 * guard each step, since scripts may have disposed of a block, a request or the whole graph in the
 * meantime.
 */
#include "Modules/DSPGraph/DSPGraph.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/ScriptingInvocation.h"

#include <algorithm>

// What the main thread does with a graph.

DSPGraph::DSPGraph(DSPHandleAllocator& handles, const DSPHandle& handle, const Settings& settings)
    : m_Handles(handles), m_Handle(handle), m_Settings(settings), m_Root(*this, handles.Allocate(0))
{
    // The root has one input and one output of the same format. Its handle was allocated with
    // index 0, which is its place in m_Nodes.
    m_Root.inputs.push_back(settings.output);
    m_Root.outputs.push_back({settings.output});
    m_Nodes.push_back(&m_Root);
    // Room for the longest mix: 2 channels and 1024 frames make 2048 numbers.
    m_Output.resize(size_t(settings.output.channelCount) * settings.bufferLength);
}

DSPGraph::~DSPGraph()
{
    // The root is a member and not allocated like other nodes, so DisposeNode never gets it and
    // its handle is released here.
    m_Handles.Release(m_Root.handle);
    while (AtomicNode* block = m_FreeBlocks.Pop())
        DeleteWithLabel(static_cast<DSPCommandBlock*>(block), kMemAudio);
}

void DSPGraph::Dispose()
{
    // With the handlers gone first, events that are still queued reach nobody when HandleMessage
    // frees them below.
    for (NodeEventHandler& handler : m_EventHandlers)
        handler.object.Release();
    m_EventHandlers.clear();
    for (size_t i = 0; i < m_CommandBlocks.size(); ++i)
        if (m_CommandBlocks[i])
            CancelCommandBlock(m_CommandBlocks[i]->handle);
    FinishMix();
    ClearMessages();

    // What was asked for before still counts, above all the release of nodes.
    const DSPHandle block = CreateCommandBlock();
    // This block is queued behind all completed ones, so it finds the nodes that they create.
    // ApplyCommands then runs on this thread, which is allowed because nobody mixes any more.
    Record(block, DSPCommands::DestroyLeftoverNodes());
    CompleteCommandBlock(block);
    ApplyCommands();
    // Requests go before the last messages are handled. A finished update then finds no request,
    // so its data is freed and no callback runs.
    for (size_t i = 0; i < m_UpdateRequests.size(); ++i)
        DisposeUpdateRequest(m_UpdateRequests[i].handle);
    for (Message message; m_Messages.Dequeue(message);)
        HandleMessage(message);
}

// --- Command blocks ---

DSPHandle DSPGraph::CreateCommandBlock()
{
    auto* block = static_cast<DSPCommandBlock*>(m_FreeBlocks.Pop());
    if (!block)
        block = NewWithLabel<DSPCommandBlock>(kMemAudio);
    DSPCommandBlock** slot = std::find(m_CommandBlocks.begin(), m_CommandBlocks.end(), nullptr);
    if (slot == m_CommandBlocks.end())
        slot = &m_CommandBlocks.emplace_back();
    *slot = block;
    // The handle carries the index of the slot, which lets FindCommandBlock get to the block
    // without a search.
    return block->handle = m_Handles.Allocate(uint32_t(slot - m_CommandBlocks.begin()));
}

DSPCommandBlock* DSPGraph::FindCommandBlock(const DSPHandle& handle) const
{
    // An index in range isn't enough. Blocks, nodes and requests share one allocator, and slots
    // are used again, so the block's own handle must match, too.
    const uint32_t index = handle.IsValid() ? handle.GetIndex() : DSPHandleRecord::kNoIndex;
    DSPCommandBlock* block = index < m_CommandBlocks.size() ? m_CommandBlocks[index] : nullptr;
    return block && block->handle == handle ? block : nullptr;
}

/// Takes a command block out of the main thread's list.
DSPCommandBlock* DSPGraph::TakeCommandBlock(const DSPHandle& handle)
{
    // The index is used unchecked: the handle must name a block that is still being recorded.
    DSPCommandBlock* block = std::exchange(m_CommandBlocks[handle.GetIndex()], nullptr);
    m_Handles.Release(block->handle);
    return block;
}

void DSPGraph::Record(const DSPHandle& block, DSPCommand&& command)
{
    if (DSPCommandBlock* found = FindCommandBlock(block))
        found->commands.push_back(std::move(command));
    else
        Discard(command);
}

void DSPGraph::CompleteCommandBlock(const DSPHandle& block)
{
    // From here on the block belongs to the mixing side. Its handle is dead already, so nothing
    // more can be recorded into it.
    m_Completed.Enqueue(TakeCommandBlock(block));
}

void DSPGraph::CancelCommandBlock(const DSPHandle& handle)
{
    DSPCommandBlock* block = TakeCommandBlock(handle);
    for (const DSPCommand& command : block->commands)
        Discard(command);
    // The commands must be gone before the block is used again, or the next user would send them
    // along.
    block->commands.clear();
    m_FreeBlocks.Push(block);
}

void DSPGraph::Discard(const DSPCommand& command)
{
    // Overloads exist for the commands that create a node, a connection or an update. The others
    // end in the empty template in the header.
    std::visit([this](const auto& command) { Discard(command); }, command);
}

void DSPGraph::Discard(const DSPCommands::CreateNode& command)
{
    // CreateNode has already run the kernel's initialisation, so the node needs its full disposal
    // although it never joined the network.
    m_Handles.Release(command.node->handle);
    DisposeNode(command.node);
}

void DSPGraph::Discard(const DSPCommands::Connect& command)
{
    // The handle was allocated before the connection existed, and no connection will come to
    // release it.
    m_Handles.Release(command.connection);
}

void DSPGraph::Discard(const DSPCommands::UpdateKernel& command)
{
    // Whoever waits for the fence must be let go, although the update never runs. The label
    // depends on whether the command names a request, not on whether that request still lives, so
    // it is still right after the disposal.
    JobFence fence = command.fence;
    CompleteManualJobFence(fence);
    DisposeUpdateRequest(command.request);
    FreeWithLabel(command.data, command.GetDataLabel());
}

// --- Nodes ---

DSPHandle DSPGraph::CreateNode(const DSPHandle& block, JobReflectionData* kernelType, void* kernelData,
                               std::span<const DSPParameterDescription> parameters,
                               std::span<const DSPSampleProviderDescription> providers)
{
    const DSPHandle handle = m_Handles.Allocate();
    DSPNode* node = NewWithLabel<DSPNode>(kMemAudio, *this, handle, parameters, providers);
    node->kernel.data = kernelData;
    node->kernel.reflectionData = kernelType;
    // The initialisation runs here, on the calling thread, before the mixing side can see the
    // node.
    node->kernel.Run(reinterpret_cast<uint64_t>(&node->kernel.memory), AudioKernel::kInitialize);
    // If the block doesn't exist, Record disposes of the node at once, and the handle returned
    // below is dead.
    Record(block, DSPCommands::CreateNode{node});
    return handle;
}

void DSPGraph::DisposeNode(DSPNode* node)
{
    AudioKernel& kernel = node->kernel;
    // The kernel's own disposal comes before FreeAll, so that only what it left behind is counted.
    kernel.Run(reinterpret_cast<uint64_t>(&kernel.memory), AudioKernel::kDispose);
    if (const uint32_t leaked = kernel.memory.FreeAll())
        LogWarning("%u leaked DSP node allocations", leaked);
    DeleteWithLabel(node, kMemAudio);
}

// --- Messages ---

struct alignas(16) DSPGraph::NodeEvent
{
    uint64_t type; // the data lies behind it
};

void DSPGraph::PostNodeEvent(const DSPNode& node, uint64_t eventType, const void* data, uint32_t size)
{
    // Head and data share one allocation. The head takes 16 bytes, so 20 bytes of data make 36,
    // and the data begins at offset 16, aligned to 16.
    auto* event =
        static_cast<NodeEvent*>(AllocateWithLabel(sizeof(NodeEvent) + size, alignof(NodeEvent), kMemTempJobAlloc));
    event->type = eventType;
    std::copy_n(static_cast<const char*>(data), size, reinterpret_cast<char*>(event + 1));
    node.graph.m_Messages.Enqueue({event, node.handle.record, node.handle.version, kNodeEvent});
}

void DSPGraph::Update()
{
    const DSPHandle handle = m_Handle; // scripts may dispose of the graph meanwhile
    // The handle is checked before the queue is touched. After a handler has disposed of the
    // graph, no member may be read.
    for (Message message; handle.IsLive() && m_Messages.Dequeue(message);)
        HandleMessage(message);
}

void DSPGraph::HandleMessage(const Message& message)
{
    // Each message owns its data. A node is disposed of, an event is freed after its handlers have
    // run, and an update's struct passes to its request.
    switch (message.type)
    {
    case kNodeReleased:
        DisposeNode(static_cast<DSPNode*>(message.data));
        break;
    case kNodeEvent:
        DispatchNodeEvent(message.GetHandle(), *static_cast<const NodeEvent*>(message.data));
        FreeWithLabel(message.data, kMemTempJobAlloc);
        break;
    case kUpdateDone:
        CompleteUpdateRequest(message.GetHandle(), message.data, message.hasError);
        break;
    }
}

/// Throws the messages away, since nobody hears of them any more.
void DSPGraph::ClearMessages()
{
    int32_t ignored = 0;
    for (Message message; m_Messages.Dequeue(message);)
    {
        ignored += message.type != kNodeReleased;
        // Without its request, the update's data is freed by HandleMessage, and no callback is
        // called.
        if (message.type == kUpdateDone)
            DisposeUpdateRequest(message.GetHandle());
        HandleMessage(message);
    }
    if (ignored > 0)
        LogWarning("DSPGraph ignored %d node events while clearing.", ignored);
}

static uint32_t s_LastEventHandler = 0;

uint32_t DSPGraph::AddNodeEventHandler(uint64_t eventType, ScriptingObjectPtr object)
{
    // Numbers only grow, across all graphs, and new handlers go to the end. So the list stays
    // sorted by number, which DispatchNodeEvent relies on.
    NodeEventHandler& handler = m_EventHandlers.emplace_back(NodeEventHandler{++s_LastEventHandler, eventType});
    handler.object.AcquireStrong(object);
    return handler.id;
}

bool DSPGraph::RemoveNodeEventHandler(uint32_t id)
{
    NodeEventHandler* handler = std::find_if(m_EventHandlers.begin(), m_EventHandlers.end(),
                                             [id](const NodeEventHandler& handler) { return handler.id == id; });
    if (handler == m_EventHandlers.end())
        return false;
    handler->object.Release();
    m_EventHandlers.erase(handler);
    return true;
}

void DSPGraph::DispatchNodeEvent(const DSPHandle& node, const NodeEvent& event)
{
    struct
    {
        DSPHandle node, graph;
    } sender = {node, m_Handle};

    // Handlers may add and remove others. Their numbers tell who was there, and whose turn it is.
    const uint32_t end = s_LastEventHandler;
    // The search starts afresh after each call, as the list may have changed. If handlers 1, 2 and
    // 3 are there and 1 removes 2 and adds 4, then 3 is next, and 4 is left out because it is
    // beyond `end`.
    for (uint32_t last = 0; sender.graph.IsLive() && node.IsValid();)
    {
        const NodeEventHandler* handler =
            std::find_if(m_EventHandlers.begin(), m_EventHandlers.end(),
                         [&](const NodeEventHandler& handler)
                         { return handler.id > last && handler.id <= end && handler.eventType == event.type; });
        if (handler == m_EventHandlers.end())
            return;
        last = handler->id;
        ScriptingInvocation invocation(handler->object.Resolve(), "Invoke");
        invocation.AddStruct(&sender);
        // The script gets the address of the data itself, which HandleMessage frees once all
        // handlers are done.
        invocation.AddInt64(reinterpret_cast<int64_t>(&event + 1));
        invocation.Invoke();
    }
}

// --- Update requests ---

DSPHandle DSPGraph::CreateUpdateRequest(const DSPHandle& block, DSPCommands::UpdateKernel&& command,
                                        ScriptingObjectPtr callback)
{
    // A slot is free when its handle is dead. Slots never move up, because the handles hold their
    // indexes.
    UpdateRequest* request = std::find_if(m_UpdateRequests.begin(), m_UpdateRequests.end(),
                                          [](const UpdateRequest& request) { return !request.handle.IsLive(); });
    if (request == m_UpdateRequests.end())
        request = &m_UpdateRequests.emplace_back();
    request->handle = m_Handles.Allocate(uint32_t(request - m_UpdateRequests.begin()));
    request->node = command.node;
    request->fence = CreateManualJobFence();
    if (callback)
        request->callback.AcquireStrong(callback);
    command.request = request->handle;
    command.fence = request->fence;
    Record(block, std::move(command));
    // The handle is read from the slot only now. If the block didn't exist, Discard has emptied
    // the slot, and the caller gets a handle that names nothing.
    return request->handle;
}

DSPGraph::UpdateRequest* DSPGraph::FindUpdateRequest(const DSPHandle& handle)
{
    const uint32_t index = handle.IsValid() ? handle.GetIndex() : DSPHandleRecord::kNoIndex;
    return index < m_UpdateRequests.size() && m_UpdateRequests[index].handle == handle ? &m_UpdateRequests[index]
                                                                                       : nullptr;
}

void DSPGraph::CompleteUpdateRequest(const DSPHandle& handle, void* data, bool hasError)
{
    UpdateRequest* const request = FindUpdateRequest(handle);
    // The script has disposed of the request before the update was done, so nobody else will free
    // the data.
    if (!request)
        return FreeWithLabel(data, kMemNativeArray);
    request->data = data;
    request->hasError = hasError;
    // Without a callback, the result just waits in the request until somebody looks there.
    if (!request->callback.HasHandle())
        return;
    DSPHandle argument = handle;
    // The call comes last, since the callback may dispose of this request or create others, and
    // `request` may then point to nothing useful.
    ScriptingInvocation invocation(request->callback.Resolve(), "Invoke");
    invocation.AddStruct(&argument);
    invocation.Invoke();
}

void DSPGraph::DisposeUpdateRequest(const DSPHandle& handle)
{
    UpdateRequest* const request = FindUpdateRequest(handle);
    if (!request)
        return;
    // The handle passed in may be the slot's own, as in Dispose, so it isn't read after the slot
    // is reset.
    m_Handles.Release(request->handle);
    request->callback.Release();
    FreeWithLabel(request->data, kMemNativeArray);
    *request = UpdateRequest();
}
