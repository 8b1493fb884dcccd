/*
 * Mixes one buffer of sound through a network of nodes. BeginMix finishes the last mix, applies
 * commands and puts the nodes in an order where each stands behind everything it hears; then it
 * runs them on the calling thread or as jobs chained by fences. A node's inputs are mixed from the
 * outputs of the nodes before it, then its kernel fills its own outputs. The root has no kernel:
 * its input lands in m_Output, from where ReadMix copies it. Connections, order and consumer
 * counts must not change while nodes run, which is why changes wait for FinishMix.
 */
#include "Modules/DSPGraph/DSPExecuteContext.h"
#include "Modules/DSPGraph/DSPGraph.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Allocator/BatchAllocator.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Jobs/JobBatchDispatcher.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Logging/LogStringOnce.h"

#include <algorithm>

void DSPGraph::BeginMix(uint32_t frameCount, uint32_t mode)
{
    if (!PrepareMix(frameCount, mode))
        return;
    if (mode & kJobified)
        ScheduleMixJobs();
    else
        for (DSPNode* node : m_MixOrder)
            Execute(*node);
}

void DSPGraph::ReadMix(float* samples, uint32_t frameCount)
{
    // With leaves, the root's job also waits for the nodes without outputs, so that its fence is
    // enough here.
    if (!m_HasLeaves)
        WaitForNodes();
    SyncFence(m_Root.fence, true);
    if (m_Output.empty())
        return LogError("DSPGraph is not initialised, aborting ReadMix");
    // The length is fixed when the mix begins. A request for another length is refused, and
    // samples stays untouched.
    if (frameCount != m_MixFrameCount)
        return LogStringOnce(
            core::Format("Frame count mismatch in DSPGraph.ReadMix, re-init the DSPGraph with matching speaker and "
                         "buffer size configurations\n\nExpected frame count of %d but got %d.",
                         m_MixFrameCount, frameCount),
            kScriptError);
    std::copy_n(m_Output.data(), size_t(GetChannelCount()) * frameCount, samples);
    m_DeferredJobs.Flush();
}

bool DSPGraph::PrepareMix(uint32_t frameCount, uint32_t mode)
{
    // This must come first, since nodes of the last mix may still be using the connections and
    // contexts that the commands change.
    FinishMix();
    ApplyCommands();
    if (GetChannelCount() == 0)
    {
        LogError("DSPGraph initialized with 0 output channels, aborting mix");
        return false;
    }
    // The order is kept from mix to mix and built only when it is empty, so the leaves' part of
    // the mode counts only then.
    if (m_MixOrder.empty())
        BuildMixOrder(mode);
    // With a buffer length of 512, a request for 0 frames gives 512, 256 gives 256 and 1024 gives
    // 512.
    m_MixFrameCount = frameCount == 0 ? m_Settings.bufferLength : std::min(frameCount, m_Settings.bufferLength);
    m_MixClock = GetDSPClock();
    return true;
}

/// Awaited one after another, nodes that no worker has begun yet run on the calling thread. So it is never late because
/// the workers sleep, nor because it helps with somebody else's long job.
void DSPGraph::WaitForNodes()
{
    for (DSPNode* node : m_MixOrder)
        SyncFence(node->fence, true);
}

/// Waits for the mix. From here on the network may be changed, since even nodes that nobody hears are done.
void DSPGraph::FinishMix()
{
    WaitForNodes();
    // Running nodes only mark themselves. Their provider arrays are changed here, when no node of
    // the mix runs any more.
    for (DSPNode* node : m_MixOrder)
        if (node->hasDroppedProviders)
            RemoveDroppedProviders(*node);
}

// --- Order ---

void DSPGraph::BuildMixOrder(uint32_t mode)
{
    // A new number makes every node count as not yet visited, without a pass to reset them.
    ++m_Walk;
    m_HasLeaves = mode & kWithLeaves;
    for (DSPNode* node : m_Nodes)
        if (node)
            for (DSPNode::Output& output : node->outputs)
                output.consumerCount = 0;
    // No walk from the root reaches a node that nobody hears, so each of these starts its own.
    // Nodes without any connection stay out of the mix.
    if (m_HasLeaves)
        for (DSPNode* node : m_Nodes)
            if (node && node != &m_Root && node->outgoing == DSPConnection::kNone &&
                node->incoming != DSPConnection::kNone)
                AddToMixOrder(*node);
    AddToMixOrder(m_Root);

    for (DSPNode* node : m_MixOrder)
    {
        // With leaves, the root has more to wait for than its sources, so it cannot be the tail of
        // a source's job.
        DSPNode* partner = m_HasLeaves && node == &m_Root ? nullptr : FindPartner(*node);
        // The partner stands earlier in the order, so its own link was cleared before it is set
        // here and is not cleared again.
        node->nextInJob = nullptr;
        node->beginsJob = !partner;
        if (partner)
            partner->nextInJob = node;
    }
}

/// Returns the only node that this one hears, if nobody else hears that: two jobs would win nothing.
DSPNode* DSPGraph::FindPartner(const DSPNode& node) const
{
    DSPNode* source = nullptr;
    uint32_t connections = 0;
    // The exchange yields null for the first source, which lets the loop go on, and non-null once
    // a second, different source turns up. Several connections from the same source are fine.
    for (uint32_t i = node.incoming; i != DSPConnection::kNone; i = m_Connections[i].nextIncoming, ++connections)
        if (source != m_Connections[i].source && std::exchange(source, m_Connections[i].source))
            return nullptr;
    // Zero is left only if all counted consumers of the source are this node's connections. Two
    // connections and a count of 2 give 0, so the source is the partner. If another node hears it
    // too, 2 - 3 wraps round to a large number, and there is none.
    if (source)
        for (const DSPNode::Output& output : source->outputs)
            connections -= output.consumerCount;
    return connections == 0 ? source : nullptr;
}

/// Adds a node to the order of the mix, behind everything that it hears. Networks may be deep, so that there is no
/// recursion.
void DSPGraph::AddToMixOrder(DSPNode& last)
{
    if (!last.outputs.empty())
        ++last.outputs[0].consumerCount; // a leaf's kernel finds room for its sound
    last.lastWalk = m_Walk;
    m_Path.clear();
    m_Path.push_back({&last, last.incoming});
    // A node is appended once its incoming connections are used up. If the root hears A, then B,
    // and both hear C, the path grows to root, A, C, and the order becomes C, A, B, root.
    while (!m_Path.empty())
    {
        Step& step = m_Path.back();
        if (step.nextConnection == DSPConnection::kNone)
        {
            m_MixOrder.push_back(step.node);
            m_Path.pop_back();
            continue;
        }
        const DSPConnection& connection = m_Connections[step.nextConnection];
        // Move on before the push below: it may reallocate m_Path, and step would then dangle.
        step.nextConnection = connection.nextIncoming;
        // Counted for each connection, even if the source was visited before, since FindPartner
        // and AssignSamples need the full count.
        ++connection.source->outputs[connection.sourcePort].consumerCount;
        if (std::exchange(connection.source->lastWalk, m_Walk) != m_Walk)
            m_Path.push_back({connection.source, connection.source->incoming});
    }
}

void DSPGraph::ScheduleMixJobs()
{
    JobBatchDispatcher dispatcher;
    for (DSPNode* node : m_MixOrder)
    {
        if (!node->beginsJob)
        {
            // This node runs at the end of its source's job, so it shares that fence. The source
            // comes earlier in the order, and its fence is set by now. All incoming connections
            // lead to the same source, so the first will do.
            node->fence = m_Connections[node->incoming].source->fence;
            continue;
        }
        m_Dependencies.clear();
        for (uint32_t i = node->incoming; i != DSPConnection::kNone; i = m_Connections[i].nextIncoming)
            m_Dependencies.push_back(m_Connections[i].source->fence);
        // Nodes without outputs are nobody's source, so no connection would make the root wait for
        // them.
        if (node == &m_Root && m_HasLeaves)
            for (const DSPNode* other : m_MixOrder)
                if (other->outputs.empty())
                    m_Dependencies.push_back(other->fence);
        dispatcher.ScheduleJobMultipleDependencies(
            node->fence,
            [](void* userData)
            {
                for (auto* node = static_cast<DSPNode*>(userData); node; node = node->nextInJob)
                    node->graph.Execute(*node);
            },
            node, m_Dependencies.data(), m_Dependencies.size());
    }
}

// --- One node ---

void DSPGraph::Execute(DSPNode& node)
{
    // The steps build on each other: the first makes sure of the context, the second places the
    // ports in it, and the third fills the inputs that the kernel reads.
    PrepareExecuteContext(node);
    AssignSamples(node);
    MixInputs(node);
    if (&node == &m_Root)
        m_DSPClock.store(m_MixClock + m_MixFrameCount, std::memory_order_relaxed);
    else
        RunKernel(node);
}

/// Returns the context of the last mix, or a larger one if the node needs more by now.
DSPExecuteContext& DSPGraph::GetContextWithRoom(DSPNode& node) const
{
    const bool isRoot = &node == &m_Root; // its samples are the graph's output
    const uint32_t inputCount = uint32_t(node.inputs.size());
    const uint32_t outputCount = isRoot ? 0 : uint32_t(node.outputs.size());
    uint32_t providerCount = 0;
    for (const SampleProviderArray& providers : node.providers)
        providerCount += uint32_t(providers.size());

    // Outputs that nobody hears get no room, while each parameter with keys gets one float per
    // frame. A stereo input, a heard stereo output and one such parameter make 5 floats per frame,
    // or 2560 for 512 frames.
    uint64_t samplesPerFrame = 0;
    if (!isRoot)
    {
        for (const DSPPort& input : node.inputs)
            samplesPerFrame += input.channelCount;
        for (const DSPNode::Output& output : node.outputs)
            samplesPerFrame += output.consumerCount > 0 ? output.channelCount : 0;
        for (const DSPNode::Parameter& parameter : node.parameters)
            samplesPerFrame += parameter.HasKeys();
    }
    const uint64_t sampleCount = samplesPerFrame * m_MixFrameCount;

    DSPExecuteContext* context = node.context;
    if (!context || context->inputCount != inputCount || context->outputCount != outputCount ||
        context->parameterCount != node.parameters.size() || context->providerArrayCount != node.providers.size() ||
        context->providerCount != providerCount || context->sampleCapacity < sampleCount)
    {
        // Nothing is carried over from the old context, because each mix fills in the values,
        // providers and ports again.
        FreeWithLabel(std::exchange(node.context, nullptr), kMemAudio);
        BatchAllocator batch;
        // The arrays lie in the same block as the context, so that freeing the context frees them
        // too.
        const int32_t block = batch.Add(&context, 1);
        using Context = DSPExecuteContext;
        batch.AddInside<DSPPortSamples>(block, offsetof(Context, inputs), inputCount);
        batch.AddInside<DSPPortSamples>(block, offsetof(Context, outputs), outputCount);
        batch.AddInside<DSPParameterValue>(block, offsetof(Context, parameters), node.parameters.size());
        batch.AddInside<int32_t>(block, offsetof(Context, providerArrayStarts), node.providers.size());
        batch.AddInside<AudioSampleProvider*>(block, offsetof(Context, providers), providerCount);
        batch.AlignNextToCacheLine();
        batch.AddInside<float>(block, offsetof(Context, samples), sampleCount);
        batch.Commit(kMemAudio);
        node.context = context;
        context->node = &node;
        context->inputCount = inputCount;
        context->outputCount = outputCount;
        context->parameterCount = uint32_t(node.parameters.size());
        context->providerArrayCount = uint32_t(node.providers.size());
        context->providerCount = providerCount;
        context->sampleCapacity = uint32_t(sampleCount);
    }
    context->sampleCount = uint32_t(sampleCount);
    return *context;
}

/// Prepares all but the samples.
void DSPGraph::PrepareExecuteContext(DSPNode& node)
{
    DSPExecuteContext& context = GetContextWithRoom(node);
    context.clock = m_MixClock;
    context.bufferLength = m_Settings.bufferLength;
    context.sampleRate = m_Settings.sampleRate;
    context.frameCount = m_MixFrameCount;
    context.keys = m_Keys.GetKeys();
    for (uint32_t i = 0; i < context.parameterCount; ++i)
    {
        const DSPNode::Parameter& parameter = node.parameters[i];
        context.parameters[i] = {parameter.value[0], parameter.firstKey, parameter.minimum, parameter.maximum};
    }
    int32_t provider = 0;
    for (uint32_t i = 0; i < context.providerArrayCount; ++i)
    {
        // Arrays with 2, 0 and 1 providers start at 0, -1 and 2.
        context.providerArrayStarts[i] = node.providers[i].empty() ? -1 : provider;
        // An unregistered provider keeps its slot as null, so that later ones stay at their places
        // and RunKernel can compare slot by slot.
        for (const SampleProviderRef& reference : node.providers[i])
            context.providers[provider++] = reference.IsRegistered() ? reference.Get() : nullptr;
    }
}

/// Gives each port its place. An input that hears one output alone, at full volume, takes that output's samples.
void DSPGraph::AssignSamples(DSPNode& node)
{
    DSPExecuteContext& context = *node.context;
    // This also resets what the last mix left in the port: the checks below rely on samples being
    // null until a place is found.
    for (uint32_t i = 0; i < context.inputCount; ++i)
        context.inputs[i] = {node.inputs[i].channelCount, node.inputs[i].format};
    if (&node != &m_Root)
        for (uint32_t i = node.incoming; i != DSPConnection::kNone; i = m_Connections[i].nextIncoming)
        {
            const DSPConnection& connection = m_Connections[i];
            DSPPortSamples& input = context.inputs[connection.destinationPort];
            // The source has already run, and nobody else hears this output, so its samples may be
            // overwritten. Taking them leaves null behind, which tells MixInputs to skip the
            // connection. Further connections to this input are added on top. The root takes no
            // part, as its sound must end up in m_Output.
            if (!input.samples && connection.source->outputs[connection.sourcePort].consumerCount == 1 &&
                connection.attenuation.StaysAt(Splat(1)))
            {
                input.samples =
                    std::exchange(connection.source->context->outputs[connection.sourcePort].samples, nullptr);
                input.hasData = true;
            }
        }

    float* next = &node == &m_Root ? m_Output.data() : context.samples;
    const auto assign = [&](DSPPortSamples& port)
    { port.samples = std::exchange(next, next + size_t(port.channelCount) * m_MixFrameCount); };
    for (uint32_t i = 0; i < context.inputCount; ++i)
        if (!context.inputs[i].samples)
            assign(context.inputs[i]);
    // Outputs follow the inputs without a gap, so one fill silences them all, even if the kernel
    // writes nothing. Inputs are not cleared here, since MixInputs overwrites or clears them. What
    // is left behind the outputs is the room for parameters with keys.
    const float* firstOutput = next;
    for (uint32_t i = 0; i < context.outputCount; ++i)
    {
        const DSPNode::Output& output = node.outputs[i];
        context.outputs[i] = {output.channelCount, output.format};
        if (output.consumerCount == 0)
            continue;
        assign(context.outputs[i]);
        context.outputs[i].hasData = true;
    }
    std::fill(const_cast<float*>(firstOutput), next, 0.0F);
}

void DSPGraph::MixInputs(DSPNode& node)
{
    DSPExecuteContext& context = *node.context;
    for (uint32_t i = node.incoming; i != DSPConnection::kNone; i = m_Connections[i].nextIncoming)
    {
        DSPConnection& connection = m_Connections[i];
        const DSPPortSamples& source = connection.source->context->outputs[connection.sourcePort];
        if (source.samples) // else they are there already
            MixInput(connection, source, context.inputs[connection.destinationPort]);
    }
    // An input that no connection has filled still holds old samples, so it is silenced before the
    // kernel sees it.
    for (uint32_t i = 0; i < context.inputCount; ++i)
        if (DSPPortSamples& input = context.inputs[i]; !std::exchange(input.hasData, true))
            std::fill_n(input.samples, size_t(input.channelCount) * m_MixFrameCount, 0.0F);
}

/// Whether each channel has a lane of its own. Otherwise, all of them go by the first lane: a single channel does so,
/// and so do more than four.
static bool HasLaneForEachChannel(uint32_t channelCount)
{
    return channelCount >= 2 && channelCount <= 4;
}

template <bool kAdds>
static void MixSample(float source, float gain, float& destination)
{
    destination = kAdds ? destination + source * gain : source * gain;
}

/// The gains repeat after four samples.
template <bool kAdds>
static void MixSamples(const float* source, size_t count, Float4 gains, float* destination)
{
    size_t i = 0;
    // The vector loop stops at a multiple of four, so the rest stays in step with the gains: of
    // six samples, the last two take lanes 0 and 1.
    for (; i + 4 <= count; i += 4)
    {
        const Float4 samples = LoadFloat4(source + i) * gains;
        StoreFloat4(destination + i, kAdds ? LoadFloat4(destination + i) + samples : samples);
    }
    for (; i < count; ++i)
        MixSample<kAdds>(source[i], gains[i % 4], destination[i]);
}

/// The gains are those of one frame.
template <bool kAdds>
static void MixFrame(const float* source, uint32_t channelCount, Float4 gains, float* destination)
{
    for (uint32_t channel = 0; channel < channelCount; ++channel)
        MixSample<kAdds>(source[channel], gains[HasLaneForEachChannel(channelCount) ? channel : 0],
                         destination[channel]);
}

// Mixes one connection into an input. The destination is stepped by the source's channel count, so
// both must have the same. With keys, the gain moves on once per frame, and the ramp works on the
// connection's own attenuation. Only the node that hears a connection mixes it, so no two jobs
// share an attenuation.
template <bool kAdds>
static void MixPort(DSPKeyPool& keys, DSPKeyedValue& attenuation, uint64_t clock, uint32_t frameCount,
                    const DSPPortSamples& source, float* destination)
{
    const uint32_t channelCount = source.channelCount;
    const float* const end = source.samples + size_t(channelCount) * frameCount;
    const Float4 gains = attenuation.value;
    if (attenuation.HasKeys())
    {
        DSPKeyPool::Ramp ramp(keys, attenuation, clock);
        for (const float* frame = source.samples; frame < end; frame += channelCount, destination += channelCount)
            MixFrame<kAdds>(frame, channelCount, ramp.Advance(), destination);
        // Only the first lane was heard. The others follow it, so that the comparison with
        // Splat(1) in AssignSamples is made with the gain in use.
        if (!HasLaneForEachChannel(channelCount))
            attenuation.value = Splat(attenuation.value[0]);
    }
    else if (channelCount == 3)
    {
        // Three channels do not fit a pattern of four lanes, so they go frame by frame.
        for (const float* frame = source.samples; frame < end; frame += 3, destination += 3)
            MixFrame<kAdds>(frame, 3, gains, destination);
    }
    else
    {
        const Float4 pattern = channelCount == 4   ? gains
                               : channelCount == 2 ? Swizzle<0, 1, 0, 1>(gains)
                                                   : Swizzle<0, 0, 0, 0>(gains);
        MixSamples<kAdds>(source.samples, size_t(end - source.samples), pattern, destination);
    }
}

void DSPGraph::MixInput(DSPConnection& connection, const DSPPortSamples& source, DSPPortSamples& destination)
{
    // The first connection overwrites the old samples, and later ones add to it. That saves
    // clearing the input first.
    const auto mix = destination.hasData ? &MixPort<true> : &MixPort<false>;
    mix(m_Keys, connection.attenuation, m_MixClock, m_MixFrameCount, source, destination.samples);
    destination.hasData = true;
}

void DSPGraph::RunKernel(DSPNode& node)
{
    DSPExecuteContext& context = *node.context;
    // The scope is in force only while the kernel runs, and the previous one is put back
    // afterwards. ReadMix flushes m_DeferredJobs once the samples are copied.
    DeferredJobScope* previous = DeferredJobScope::Push(&m_DeferredJobs);
    node.kernel.Run(reinterpret_cast<uint64_t>(&context), AudioKernel::kExecute);
    DeferredJobScope::Pop(previous);

    // The kernel works on the context's copy of the values, so they are taken back for the next
    // mix to start from. Keys are dropped up to the start of this mix, not its end.
    for (uint32_t i = 0; i < context.parameterCount; ++i)
    {
        node.parameters[i].value = Splat(context.parameters[i].value);
        m_Keys.DropUpTo(node.parameters[i], m_MixClock);
    }
    // Walks the slots in the order in which PrepareExecuteContext filled them. A slot that differs
    // from the node's own reference only marks the node, and FinishMix does the removal.
    AudioSampleProvider* const* kept = context.providers;
    for (const SampleProviderArray& providers : node.providers)
        for (const SampleProviderRef& provider : providers)
            node.hasDroppedProviders |= *kept++ != provider.Get();
}
