/*
 * Connects the script methods of playable graphs, playables, outputs and the resolver of exposed
 * references with the native code behind them. A name is bound straight to a member function where
 * the signatures fit, and to a lambda or a small helper where arguments, results or refusals need
 * work in between. Graphs, playables and outputs go back to scripts as handles. What cannot be
 * done shows as an empty handle, a null, a false result, a log entry or a filled exception
 * pointer, depending on the call. s_Calls at the end hands over all the bindings as one lambda.
 */
#include "Runtime/Director/DirectorManager.h"
#include "Runtime/Director/ExposedReferenceTable.h"
#include "Runtime/Director/PlayableArguments.h"
#include "Runtime/Jobs/ScriptJobs/JobReflectionData.h"
#include "Runtime/Logging/LogEntry.h"

namespace
{
// These work only in front of a string literal, because the compiler joins neighbouring literals:
// GRAPH "Play_Injected" becomes "QuarnEngine.Playables.PlayableGraph::Play_Injected". The joined
// name has to match the script side to the letter.
#define GRAPH "QuarnEngine.Playables.PlayableGraph::"
#define PLAYABLE "QuarnEngine.Playables.PlayableHandle::"
#define OUTPUT "QuarnEngine.Playables.PlayableOutputHandle::"

// --- Graphs ---

bool GiveOutput(PlayableOutput* output, PlayableOutputHandle* handle)
{
    // Without an output the handle keeps what the caller had in it, so the caller must look at the
    // result before it reads the handle.
    if (output)
        *handle = output->GetHandle();
    return output;
}

/// The log is told when it may not.
bool CanChangeInputs(const Playable& playable)
{
    // A refusal is logged and not thrown: Connect then returns false, and Disconnect leaves the
    // input as it is.
    if (!playable.CanChangeInputs())
        LogError("Cannot change inputs on playables where canChangeInputs is false.");
    return playable.CanChangeInputs();
}

/// A source that is gone counts as none.
bool Connect(PlayableGraph& graph, const PlayableHandle* sourceHandle, int32_t sourcePort,
             const PlayableHandle* destinationHandle, int32_t destinationPort, ScriptingExceptionPtr* exception)
{
    Playable* source = sourceHandle->Get();
    // A source from another graph is turned down before the destination is looked at, so this case
    // returns false without an exception.
    if (source && source->GetGraph() != &graph)
        return false;
    *exception = destinationHandle->CheckForScript();
    // Has to come before the destination is used: Get() below is dereferenced without a test for
    // null.
    if (*exception)
        return false;
    Playable* destination = destinationHandle->Get();
    // The order matters, as CanChangeInputs writes to the log. A destination in another graph
    // fails silently, and the connection is tried only when both tests have passed.
    return destination->GetGraph() == &graph && CanChangeInputs(*destination) &&
           Playable::Connect(source, destination, sourcePort, destinationPort);
}

// Playables of another graph are left alone.

void Disconnect(PlayableGraph& graph, Playable& playable, int32_t port)
{
    // The graph is compared first, so a playable of another graph causes no log entry either.
    if (playable.GetGraph() == &graph && CanChangeInputs(playable))
        playable.DisconnectInput(port);
}

// Takes out this playable alone. Its sources stay in the graph, without the connection to it.
void DestroyPlayable(PlayableGraph& graph, Playable& playable)
{
    if (playable.GetGraph() == &graph)
        graph.DestroyPlayable(playable);
}

// Takes the playable and all that feeds it, directly or through others. A source goes even if it
// also feeds a playable outside the subgraph.
void DestroySubgraph(PlayableGraph& graph, Playable& playable)
{
    if (playable.GetGraph() == &graph)
        graph.DestroySubgraph(playable);
}

void BindGraphCalls()
{
    BindInternalCall(GRAPH "Create_Injected", [](ScriptingStringPtr name) { return PlayableGraph::Create(); });
    BindInternalCall<&PlayableGraph::Destroy>(GRAPH "Destroy_Injected");
    // Looks at the handle itself and not at a resolved graph, since the question must have an
    // answer for a graph that is gone.
    BindInternalCall(GRAPH "IsValid_Injected", [](const PlayableGraphHandle* graph) { return graph->IsValid(); });

    BindInternalCall<&PlayableGraph::IsPlaying>(GRAPH "IsPlaying_Injected");
    BindInternalCall<&PlayableGraph::IsDone>(GRAPH "IsDone_Injected");
    BindInternalCall<&PlayableGraph::Play>(GRAPH "Play_Injected");
    BindInternalCall<&PlayableGraph::Stop>(GRAPH "Stop_Injected");
    // Goes through the director manager, which runs the evaluation. The graph has no part in the
    // call except as an argument.
    BindInternalCall(GRAPH "Evaluate_Injected",
                     [](PlayableGraph& graph, float deltaTime) { GetDirectorManager().EvaluateNow(graph, deltaTime); });
    BindInternalCall<&PlayableGraph::GetTimeUpdateMode>(GRAPH "GetTimeUpdateMode_Injected");
    BindInternalCall<&PlayableGraph::SetTimeUpdateMode>(GRAPH "SetTimeUpdateMode_Injected");
    BindInternalCall<&PlayableGraph::IsMatchFrameRateEnabled>(GRAPH "IsMatchFrameRateEnabled_Injected");
    // The lambda is there for the signature: the rate arrives by reference, and the graph takes it
    // by value.
    BindInternalCall(GRAPH "EnableMatchFrameRate_Injected",
                     [](PlayableGraph& graph, const FrameRate& rate) { graph.EnableMatchFrameRate(rate); });
    BindInternalCall<&PlayableGraph::DisableMatchFrameRate>(GRAPH "DisableMatchFrameRate_Injected");
    BindInternalCall<&PlayableGraph::GetFrameRate>(GRAPH "GetFrameRate_Injected");
    // The first graph takes over the clock and the frame rate of the second, which stays as it is.
    BindInternalCall(GRAPH "SynchronizeEvaluation_Injected",
                     [](PlayableGraph& graph, PlayableGraph& other) { graph.SynchronizeEvaluation(other); });
    BindInternalCall<&PlayableGraph::GetResolver>(GRAPH "GetResolver_Injected");
    BindInternalCall<&PlayableGraph::SetResolver>(GRAPH "SetResolver_Injected");

    BindInternalCall<&PlayableGraph::GetPlayableCount>(GRAPH "GetPlayableCount_Injected");
    BindInternalCall<&PlayableGraph::GetRootPlayableCount>(GRAPH "GetRootPlayableCount_Injected");
    // May rebuild the list of roots first. An index outside of it gives an empty handle.
    BindInternalCall<&PlayableGraph::GetRootPlayable>(GRAPH "GetRootPlayableInternal_Injected");
    // Creates a plain Playable of the script kind. It has no behaviour from this call;
    // SetScriptInstance_Injected is the way to give it one.
    BindInternalCall(GRAPH "CreatePlayableHandle_Injected",
                     [](PlayableGraph& graph) { return graph.CreatePlayable<Playable>(kPlayableScript).GetHandle(); });
    BindInternalCall<&Connect>(GRAPH "ConnectInternal_Injected");
    BindInternalCall<&Disconnect>(GRAPH "DisconnectInternal_Injected");
    BindInternalCall<&DestroyPlayable>(GRAPH "DestroyPlayableInternal_Injected");
    BindInternalCall<&DestroySubgraph>(GRAPH "DestroySubgraphInternal_Injected");

    BindInternalCall<&PlayableGraph::GetOutputCount>(GRAPH "GetOutputCount_Injected");
    // Past the last output the result is false, and the script's handle is not written.
    BindInternalCall(GRAPH "GetOutputInternal_Injected",
                     [](PlayableGraph& graph, int32_t index, PlayableOutputHandle* output)
                     { return GiveOutput(graph.GetOutput(index), output); });
    // The script passes a System.Type object, while outputs are compared by class, hence the
    // conversion. Only the exact class counts, not one derived from it.
    BindInternalCall(GRAPH "GetOutputCountByTypeInternal_Injected", [](PlayableGraph& graph, ScriptingObjectPtr type)
                     { return graph.GetOutputCountByType(scripting_class_from_system_type(type)); });
    // The index counts outputs of the type alone: with outputs of types A, B and A, index 1 for A
    // means the third one.
    BindInternalCall(
        GRAPH "GetOutputByTypeInternal_Injected",
        [](PlayableGraph& graph, ScriptingObjectPtr type, int32_t index, PlayableOutputHandle* output)
        { return GiveOutput(graph.GetOutputByType(scripting_class_from_system_type(type), index), output); });
    // CreateOutput returns a reference, so its address is not null, and GiveOutput fills in the
    // handle and returns true.
    BindInternalCall(GRAPH "CreateScriptOutputInternal_Injected",
                     [](PlayableGraph& graph, ScriptingStringPtr name, PlayableOutputHandle* output)
                     { return GiveOutput(&graph.CreateOutput<ScriptPlayableOutput>(), output); });
    // The output knows its graph and is destroyed there. The graph's handle is not resolved, so
    // the call does not depend on it.
    BindInternalCall(GRAPH "DestroyOutputInternal_Injected",
                     [](const PlayableGraphHandle* graph, PlayableOutput& output)
                     { output.GetGraph().DestroyOutput(output); });
}

// --- Playables ---

PlayableHandle GetHandle(Playable* playable)
{
    // Inputs, outputs and sources may be empty, and scripts get an empty handle for those.
    return playable ? playable->GetHandle() : PlayableHandle();
}

// Shared by inputs and outputs. The setter is a template argument, so that each use names the
// member function it wants and the check is written once.
template <void (Playable::*kSet)(int32_t)>
void SetCount(Playable& playable, int32_t count, const char* name, ScriptingExceptionPtr* exception)
{
    // Zero is allowed. With -1 for the inputs, the script gets "Playable input count cannot be
    // negative." and the setter is not called, so the count stays as it was.
    if (count < 0)
        *exception = CreateArgumentException("Playable %s count cannot be negative.", name);
    else
        (playable.*kSet)(count);
}

// Returns the type of the user's job, and null for a playable that has no job reflection data.
ScriptingObjectPtr GetJobType(Playable& playable)
{
    const JobReflectionData* job = playable.GetJobReflectionData();
    return job ? scripting_class_get_object(job->GetUserJobClass()) : nullptr;
}

void SetInputWeightFromIndex(Playable& playable, int32_t index, float weight)
{
    // Asked before anything is written, so a refused call leaves the weight unchanged and only
    // adds a log entry.
    if (playable.CanSetWeights())
        playable.SetInputWeight(index, weight);
    else
        LogError("Cannot change weights on playables where canSetWeights is false.");
}

void BindPlayableCalls()
{
    // This and the next one take the handle itself, because they must also answer for handles
    // without a playable behind them.
    BindInternalCall(PLAYABLE "IsNull_Injected", [](const PlayableHandle* playable) { return playable->IsNull(); });
    BindInternalCall(PLAYABLE "IsValid_Injected", [](const PlayableHandle* playable) { return playable->IsValid(); });
    // Scripts want a System.Type object, so the native class is converted on the way out.
    BindInternalCall(PLAYABLE "GetPlayableType_Injected",
                     [](Playable& playable) { return scripting_class_get_object(playable.GetScriptingType()); });
    BindInternalCall<&GetJobType>(PLAYABLE "GetJobType_Injected");
    BindInternalCall<&Playable::GetJobData>(PLAYABLE "GetJobData_Injected");
    BindInternalCall<&Playable::GetScriptInstance>(PLAYABLE "GetScriptInstance_Injected");
    BindInternalCall<&Playable::SetScriptInstance>(PLAYABLE "SetScriptInstance_Injected");
    BindInternalCall<&Playable::CanChangeInputs>(PLAYABLE "CanChangeInputs_Injected");
    BindInternalCall<&Playable::CanSetWeights>(PLAYABLE "CanSetWeights_Injected");
    BindInternalCall<&Playable::CanDestroy>(PLAYABLE "CanDestroy_Injected");
    // Relies on the playable being attached, as the graph pointer is used without a test. While
    // the graph destroys everything, its GetHandle gives an empty handle, and that is what a
    // script's destroy callback sees here.
    BindInternalCall(PLAYABLE "GetGraph_Injected", [](Playable& playable) { return playable.GetGraph()->GetHandle(); });

    BindInternalCall<&Playable::GetPlayState>(PLAYABLE "GetPlayState_Injected");
    BindInternalCall<&Playable::Play>(PLAYABLE "Play_Injected");
    BindInternalCall<&Playable::Pause>(PLAYABLE "Pause_Injected");
    BindInternalCall<&Playable::GetSpeed>(PLAYABLE "GetSpeed_Injected");
    BindInternalCall<&Playable::SetSpeed>(PLAYABLE "SetSpeed_Injected");
    BindInternalCall<&Playable::GetTime>(PLAYABLE "GetTime_Injected");
    BindInternalCall<&Playable::SetTime>(PLAYABLE "SetTime_Injected");
    BindInternalCall<&Playable::GetPreviousTime>(PLAYABLE "GetPreviousTime_Injected");
    BindInternalCall<&Playable::IsDone>(PLAYABLE "IsDone_Injected");
    BindInternalCall<&Playable::SetDone>(PLAYABLE "SetDone_Injected");
    BindInternalCall<&Playable::GetDuration>(PLAYABLE "GetDuration_Injected");
    BindInternalCall<&Playable::SetDuration>(PLAYABLE "SetDuration_Injected");
    BindInternalCall<&Playable::GetPropagateSetTime>(PLAYABLE "GetPropagateSetTime_Injected");
    BindInternalCall<&Playable::SetPropagateSetTime>(PLAYABLE "SetPropagateSetTime_Injected");
    BindInternalCall<&Playable::GetTimeWrapMode>(PLAYABLE "GetTimeWrapMode_Injected");
    BindInternalCall<&Playable::SetTimeWrapMode>(PLAYABLE "SetTimeWrapMode_Injected");
    BindInternalCall<&Playable::GetDelay>(PLAYABLE "GetDelay_Injected");
    BindInternalCall<&Playable::SetDelay>(PLAYABLE "SetDelay_Injected");
    // Derived from the delay that is left, so there is no separate state to keep in step: 0.5 is
    // delayed, 0 is not.
    BindInternalCall(PLAYABLE "IsDelayed_Injected", [](Playable& playable) { return playable.GetDelay() > 0; });
    BindInternalCall<&Playable::GetLeadTime>(PLAYABLE "GetLeadTime_Injected");
    BindInternalCall<&Playable::SetLeadTime>(PLAYABLE "SetLeadTime_Injected");
    // The mode is a flag on the native side: passthrough reads as 1, anything else as 0.
    BindInternalCall(PLAYABLE "GetTraversalMode_Injected",
                     [](Playable& playable) { return int32_t(playable.IsPassthrough()); });
    // Only the lowest bit is looked at, so 0 turns passthrough off and 1 turns it on, in line with
    // what the getter returns.
    BindInternalCall(PLAYABLE "SetTraversalMode_Injected",
                     [](Playable& playable, int32_t mode) { playable.SetPassthrough(mode & 1); });

    BindInternalCall<&Playable::GetInputCount>(PLAYABLE "GetInputCount_Injected");
    // The lambda adds the word that goes into the exception's text, which the script does not
    // pass.
    BindInternalCall(PLAYABLE "SetInputCount_Injected",
                     [](Playable& playable, int32_t count, ScriptingExceptionPtr* exception)
                     { SetCount<&Playable::SetInputCount>(playable, count, "input", exception); });
    BindInternalCall<&Playable::GetOutputCount>(PLAYABLE "GetOutputCount_Injected");
    BindInternalCall(PLAYABLE "SetOutputCount_Injected",
                     [](Playable& playable, int32_t count, ScriptingExceptionPtr* exception)
                     { SetCount<&Playable::SetOutputCount>(playable, count, "output", exception); });
    // A port that nothing is connected to gives an empty handle and no error.
    BindInternalCall(PLAYABLE "GetInputHandle_Injected",
                     [](Playable& playable, int32_t index) { return GetHandle(playable.GetInput(index)); });
    BindInternalCall(PLAYABLE "GetOutputHandle_Injected",
                     [](Playable& playable, int32_t port) { return GetHandle(playable.GetOutput(port)); });
    // The script names the source instead of the port, so the port is looked up first.
    BindInternalCall(PLAYABLE "SetInputWeight_Injected", [](Playable& playable, Playable& input, float weight)
                     { playable.SetInputWeight(playable.FindInputIndex(&input), weight); });
    BindInternalCall<&SetInputWeightFromIndex>(PLAYABLE "SetInputWeightFromIndex_Injected");
    BindInternalCall<&Playable::GetInputWeight>(PLAYABLE "GetInputWeightFromIndex_Injected");
}

// --- Outputs ---

void BindOutputCalls()
{
    // As with playables, the two questions about the handle are answered without resolving it.
    BindInternalCall(OUTPUT "IsNull_Injected", [](const PlayableOutputHandle* output) { return output->IsNull(); });
    BindInternalCall(OUTPUT "IsValid_Injected", [](const PlayableOutputHandle* output) { return output->IsValid(); });
    BindInternalCall(OUTPUT "GetPlayableOutputType_Injected",
                     [](PlayableOutput& output) { return scripting_class_get_object(output.GetScriptingType()); });
    BindInternalCall<&PlayableOutput::GetReferenceObject>(OUTPUT "GetReferenceObject_Injected");
    BindInternalCall<&PlayableOutput::SetReferenceObject>(OUTPUT "SetReferenceObject_Injected");
    BindInternalCall<&PlayableOutput::GetUserData>(OUTPUT "GetUserData_Injected");
    BindInternalCall<&PlayableOutput::SetUserData>(OUTPUT "SetUserData_Injected");
    // An output without a source gives an empty handle.
    BindInternalCall(OUTPUT "GetSourcePlayable_Injected",
                     [](PlayableOutput& output) { return GetHandle(output.GetSourcePlayable()); });
    // The source is a pointer and not a reference, since an output can be without one.
    BindInternalCall(OUTPUT "SetSourcePlayable_Injected", [](PlayableOutput& output, Playable* source, int32_t port)
                     { output.SetSourcePlayable(source, port); });
    BindInternalCall<&PlayableOutput::GetSourceOutputPort>(OUTPUT "GetSourceOutputPort_Injected");
    BindInternalCall<&PlayableOutput::GetWeight>(OUTPUT "GetWeight_Injected");
    BindInternalCall<&PlayableOutput::SetWeight>(OUTPUT "SetWeight_Injected");
    // The origin is handed on as a handle and is not resolved here.
    BindInternalCall(OUTPUT "PushNotification_Injected",
                     [](PlayableOutput& output, const PlayableHandle* origin, ScriptingObjectPtr notification,
                        ScriptingObjectPtr context) { output.PushNotification(*origin, notification, context); });
    BindInternalCall<&PlayableOutput::GetNotificationReceivers>(OUTPUT "GetNotificationReceivers_Injected");
    BindInternalCall<&PlayableOutput::AddNotificationReceiver>(OUTPUT "AddNotificationReceiver_Injected");
    BindInternalCall<&PlayableOutput::RemoveNotificationReceiver>(OUTPUT "RemoveNotificationReceiver_Injected");
}

// The flag tells two kinds of null apart: a name that the table knows but that has no object, and
// a name that it does not know.
Object* ResolveReferenceBindings(const ExposedReferenceTable* table, const PropertyName& name, bool* isKnown)
{
    *isKnown = false;
    // Without a table there is nothing to look up, so the result is null and the name counts as
    // unknown.
    return table ? table->Get(name, *isKnown) : nullptr;
}

// Nothing refers to this object by name; its constructor takes the lambda while the static objects
// are set up. A new group of calls has to be added to the lambda, or scripts will not find it.
const CoreInternalCalls s_Calls(
    []
    {
        BindGraphCalls();
        BindPlayableCalls();
        BindOutputCalls();
        // The name is written out, as this class has one call and no prefix above.
        BindInternalCall<&ResolveReferenceBindings>(
            "QuarnEngine.ExposedPropertyResolver::ResolveReferenceBindingsInternal_Injected");
    });
} // namespace
