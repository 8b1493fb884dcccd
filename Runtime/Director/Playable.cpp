#include "Runtime/Director/Playable.h"

#include "Runtime/Director/DirectorManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/Scripting.h"

#include <algorithm>
#include <cmath>

Playable::Playable(PlayableKind kind) : m_Connections(GetDirectorManager().GetConnectionsPool().Take()), m_Kind(kind)
{
    m_Connections->outputs.resize(1);
}

Playable::~Playable()
{
    DirectorManager& director = GetDirectorManager();
    director.GetConnectionsPool().Release(m_Connections);
    director.ReleaseHandleNode(m_HandleNode);
}

PlayableHandle Playable::GetHandle()
{
    return GetDirectorManager().MakeHandle<PlayableHandle>(*this, m_HandleNode);
}

ScriptingClassPtr Playable::GetScriptingType() const
{
    const ScriptingObjectPtr instance = GetScriptInstance();
    return instance ? scripting_object_get_class(instance) : GetCoreScriptingClasses().Playable;
}

void Playable::SetJob(JobReflectionData* reflection, void* data)
{
    m_JobReflectionData = reflection;
    m_JobData = data;
}

void Playable::SetJobSafe(bool isJobSafe)
{
    const bool wasJobSafe = IsJobSafe();
    SetFlag(kIsJobSafe, isJobSafe);
    if (isJobSafe != wasJobSafe && m_Graph)
        m_Graph->RecheckJobSafety();
}

// --- Connections ---

void Playable::MarkTopologyChanged()
{
    m_Flags |= kHasTopologyChanged;
    if (!m_Graph)
        return;
    m_Graph->SetTopologyDirty();
    if (m_Graph->m_FrameID == m_LastFrameID && (m_Graph->m_Flags & PlayableGraph::kIsBeingPrepared))
        m_Graph->m_Flags |= PlayableGraph::kHasTopologyChanged;
}

bool Playable::Connect(Playable* source, Playable* destination, int32_t sourcePort, int32_t destinationPort)
{
    if (!destination)
        return true;
    if (source && !source->ConnectOutput(destination, sourcePort))
        return false;
    if (destination->ConnectInput(source, destinationPort, sourcePort))
        return true;
    if (source)
        source->m_Connections->outputs[std::max(sourcePort, 0)] = nullptr;
    return false;
}

bool Playable::ConnectOutput(Playable* destination, int32_t port)
{
    if (port == -1)
        port = 0;
    if (uint32_t(port) >= uint32_t(GetOutputCount()))
    {
        LogError("attempting to explicitly set an output connection to a non-existing port");
        return false;
    }
    Playable*& output = m_Connections->outputs[port];
    if (output)
    {
        LogError(
            "Cannot connect output %d, it is already connected, the tree topology will be invalid. Disconnect it first",
            port);
        return false;
    }
    output = destination;
    MarkTopologyChanged();
    return true;
}

bool Playable::ConnectInput(Playable* source, int32_t port, int32_t sourcePort)
{
    sourcePort = std::max(sourcePort, 0);
    if (port == -1)
    {
        if (m_Connections->inputs.size() + 1 >= m_Connections->inputs.capacity())
            m_Connections = GetDirectorManager().GetConnectionsPool().Grow(m_Connections);
        m_Connections->inputs.push_back({source, 1, sourcePort});
        m_Flags |= kHasInputs;
    }
    else
    {
        if (uint32_t(port) >= uint32_t(GetInputCount()))
            return false;
        PlayableInput& input = m_Connections->inputs[port];
        DropInput(input);
        input.source = source;
        input.sourcePort = sourcePort;
    }
    MarkTopologyChanged();
    return true;
}

/// The source's port becomes free.
void Playable::DropInput(PlayableInput& input)
{
    Playable* source = std::exchange(input.source, nullptr);
    const int32_t port = std::exchange(input.sourcePort, -1);
    if (source && port != -1)
        source->DisconnectOutput(port);
}

void Playable::DisconnectInput(int32_t port)
{
    if (uint32_t(port) >= uint32_t(GetInputCount()))
    {
        LogError("Attempt to disconnect invalid input (%d)", port);
        return;
    }
    PlayableInput& input = m_Connections->inputs[port];
    input.weight = 1;
    MarkTopologyChanged();
    DropInput(input);
}

void Playable::DisconnectOutput(int32_t port)
{
    if (uint32_t(port) >= uint32_t(GetOutputCount()))
    {
        LogError("Attempt to disconnect invalid output (%d)", port);
        return;
    }
    m_Connections->outputs[port] = nullptr;
    MarkTopologyChanged();
}

void Playable::DisconnectAllInputs()
{
    for (int32_t i = 0; i < GetInputCount(); ++i)
        if (GetInputs()[i].source)
            DisconnectInput(i);
}

void Playable::DisconnectAllOutputs()
{
    DisconnectOutputsFrom(0);
}

/// Where a playable feeds another one through several ports, each port has an input of its own.
void Playable::DisconnectOutputsFrom(int32_t firstPort)
{
    for (int32_t port = firstPort; port < GetOutputCount(); ++port)
    {
        Playable* destination = m_Connections->outputs[port];
        if (!destination)
            continue;
        const PlayableInput* inputs = destination->GetInputs();
        int32_t index = 0;
        while (index < destination->GetInputCount() &&
               (inputs[index].source != this || inputs[index].sourcePort != port))
            ++index;
        if (index < destination->GetInputCount())
            destination->DisconnectInput(index);
        else
            DisconnectOutput(port);
    }
}

void Playable::SetInputCount(int32_t count)
{
    if (count < 0)
        return;
    for (int32_t i = count; i < GetInputCount(); ++i)
        if (GetInputs()[i].source)
            DisconnectInput(i);
    m_Connections->inputs.resize(count);
    SetFlag(kHasInputs, count > 0);
}

void Playable::SetOutputCount(int32_t count)
{
    if (count < 0)
        return;
    DisconnectOutputsFrom(count);
    m_Connections->outputs.resize(count);
}

Playable* Playable::GetInput(int32_t index) const
{
    return uint32_t(index) < uint32_t(GetInputCount()) ? GetInputs()[index].source : nullptr;
}

Playable* Playable::GetOutput(int32_t port) const
{
    return uint32_t(port) < uint32_t(GetOutputCount()) ? m_Connections->outputs[port] : nullptr;
}

float Playable::GetInputWeight(int32_t index) const
{
    return uint32_t(index) < uint32_t(GetInputCount()) ? GetInputs()[index].weight : -1;
}

void Playable::SetInputWeight(int32_t index, float weight)
{
    // Scripts that fade an input out often go a little below 0.
    if (uint32_t(index) < uint32_t(GetInputCount()))
        m_Connections->inputs[index].weight = std::max(weight, 0.0F);
}

int32_t Playable::FindInputIndex(const Playable* source) const
{
    for (int32_t i = 0; i < GetInputCount(); ++i)
        if (GetInputs()[i].source == source)
            return i;
    return -1;
}

// --- Time ---

bool Playable::HasReachedDuration() const
{
    constexpr double kSameTime = 1e-30;
    return std::abs(m_Time - m_Duration) <= kSameTime;
}

bool Playable::IsDone() const
{
    return HasFlag(kIsDone) || (m_WasProcessed && HasReachedDuration());
}

void Playable::SetLeadTime(float time)
{
    if (time < 0)
        LogWarning("Can't set a negative lead time (%.2f), value clamped to 0.0f.", time);
    m_LeadTime = time > 0 ? time : 0;
}

void Playable::SetTime(double time)
{
    if (!HasFlag(kHasSetTime))
        m_PreviousTime = m_Time;
    m_Time = std::isnan(time) ? 0 : time;
    m_Flags |= kHasSetTime;
    m_WasProcessed = false;
    if (!HasFlag(kPropagatesSetTime) || HasFlag(kIsPropagatingTime))
        return;
    SetFlag(kIsPropagatingTime, true); // its inputs may lead back to it
    for (int32_t i = 0; i < GetInputCount(); ++i)
        if (Playable* source = GetInputs()[i].source)
            source->SetTime(time);
    SetFlag(kIsPropagatingTime, false);
}

void Playable::AdvanceTime(double delta)
{
    m_Flags &= ~(kHasLooped | kIsHeld);
    const bool wasSet = HasFlag(kHasSetTime);
    if (!wasSet)
    {
        m_PreviousTime = m_Time;
        m_WasProcessed = false;
        const double time = m_Time + delta;
        if (m_TimeWrapMode == kTimeWrapNone)
        {
            if (HasReachedDuration())
                m_Flags |= kIsDone;
            m_Time = time < m_Duration ? time : m_Duration;
        }
        else if (m_TimeWrapMode == kTimeWrapHold)
        {
            m_Time = std::min(m_Duration, time);
            SetFlag(kIsHeld, m_Time == m_Duration);
        }
        else if (m_TimeWrapMode == kTimeWrapLoop && time >= m_Duration)
        {
            m_Time = std::abs(m_Duration) <= 1e-6 || std::isinf(time) ? 0 : std::fmod(time, m_Duration);
            m_Flags |= kHasLooped;
        }
        else
        {
            m_Time = time;
        }
    }
    SetFlag(kHasMovedOn, !wasSet);
    m_Flags &= ~kHasSetTime;
}
