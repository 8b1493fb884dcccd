#include "Runtime/Director/PlayableCallbacks.h"

#include "Runtime/Director/DirectorManager.h"
#include "Runtime/Modules/AnimationModuleInterface.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"

#include <algorithm>

static constexpr const char* kMethodNames[kPlayableCallbackCount] = {
    "PrepareData",      "PrepareFrame",    "ProcessFrame",     "OnPlayableDestroy", "OnPlayableCreate",
    "OnBehaviourDelay", "OnBehaviourPlay", "OnBehaviourPause", "OnGraphStart",      "OnGraphStop"};

// --- The cache ---

/// PlayableBehaviour, whose own methods do nothing; for a class that isn't derived from it, the topmost one.
static ScriptingClassPtr FindBaseClass(ScriptingClassPtr scriptClass)
{
    while (scriptClass != GetCoreScriptingClasses().PlayableBehaviour)
    {
        const ScriptingClassPtr parent = scripting_class_get_parent(scriptClass);
        if (!parent)
            break;
        scriptClass = parent;
    }
    return scriptClass;
}

int16_t PlayableCallbackCache::GetPlayableCallbackTableIndex(ScriptingClassPtr scriptClass)
{
    if (const auto known = m_Indices.find(scriptClass); known != m_Indices.end())
        return known->second;

    const ScriptingClassPtr base = FindBaseClass(scriptClass);
    while (scriptClass != base && scripting_class_is_generic(scriptClass))
        scriptClass = scripting_class_get_parent(scriptClass);
    const auto [entry, isNew] = m_Indices.try_emplace(scriptClass, int16_t(-1));
    if (!isNew)
        return entry->second;

    ScriptCallbackTable table;
    for (int32_t i = 0; i < kPlayableCallbackCount; ++i)
        table.methods[i] = FindScriptingMethodUpTo(kMethodNames[i], scriptClass, base);
    if (std::any_of(table.methods, std::end(table.methods), [](ScriptingMethodPtr method) { return method; }))
    {
        m_Tables.push_back(table);
        entry->second = int16_t(m_Tables.size() * kGenerations + m_Generation);
    }
    return entry->second;
}

ScriptingMethodPtr PlayableCallbackCache::GetMethod(int16_t index, PlayableCallback callback) const
{
    const int32_t table = index / kGenerations;
    return index > 0 && index % kGenerations == m_Generation && uint32_t(table - 1) < m_Tables.size()
               ? m_Tables[table - 1].methods[callback]
               : nullptr;
}

void PlayableCallbackCache::Flush()
{
    m_Indices.clear();
    m_Tables.clear_dealloc();
    m_Generation = (m_Generation + 1) % kGenerations;
}

// --- Playables ---

ScriptFrameInfo Playable::ConvertFrameInfo(const PlayableFrameInfo& frame, double deltaTime) const
{
    ScriptFrameInfo info = {};
    info.frameID = frame.frameID;
    info.deltaTime = deltaTime;
    info.weight = frame.weight;
    info.effectiveWeight = frame.effectiveWeight;
    info.effectiveParentDelay = frame.effectiveParentDelay;
    info.effectiveParentSpeed = frame.effectiveParentSpeed;
    info.effectiveSpeed = frame.effectiveSpeed;
    const auto setFlag = [&](bool value, ScriptFrameInfo::Flags flag) { info.flags |= value ? flag : 0U; };
    setFlag(frame.evaluationType == kEvaluationEvaluate, ScriptFrameInfo::kEvaluate);
    setFlag(!HasFlag(kHasMovedOn), ScriptFrameInfo::kSeekOccurred);
    setFlag(HasFlag(kHasLooped), ScriptFrameInfo::kLooped);
    setFlag(HasFlag(kIsHeld), ScriptFrameInfo::kHeld);
    setFlag(frame.effectivePlayState == kPlayStateDelayed, ScriptFrameInfo::kDelayed);
    setFlag(frame.effectivePlayState == kPlayStatePlaying, ScriptFrameInfo::kPlaying);
    if (frame.output)
        info.output = frame.output->GetHandle();
    return info;
}

/// The method gets the playable, then the frame if there is one.
void Playable::InvokeCallback(PlayableCallback callback, const PlayableFrameInfo* frame, double deltaTime)
{
    if (!m_ScriptInstance.HasHandle())
        return;
    const ScriptingObjectPtr instance = GetScriptInstance();
    PlayableCallbackCache& cache = GetDirectorManager().GetCallbackCache();
    if (m_CallbackTable == 0)
        m_CallbackTable = cache.GetPlayableCallbackTableIndex(scripting_object_get_class(instance));
    const ScriptingMethodPtr method = cache.GetMethod(m_CallbackTable, callback);
    if (!method)
        return;

    PlayableGraphWalk walk;
    PlayableHandle handle = GetHandle();
    ScriptingInvocation invocation(instance, method);
    invocation.AddStruct(&handle);
    ScriptFrameInfo info;
    if (frame)
    {
        info = ConvertFrameInfo(*frame, deltaTime);
        invocation.AddStruct(&info);
    }
    if (callback == kProcessFrame)
        invocation.AddObject(frame->playerData);
    invocation.Invoke();
}

void Playable::InvokeCallback(PlayableCallback callback, const TraversalContext& context)
{
    InvokeCallback(callback, &context.frame, context.deltaTime);
}

void Playable::SetScriptInstance(ScriptingObjectPtr instance)
{
    const ScriptingObjectPtr previous = GetScriptInstance();
    if (previous && (!instance || scripting_object_get_class(instance) != scripting_object_get_class(previous)))
        SetAnimatedProperties(nullptr); // they lie elsewhere in objects of another class
    m_ScriptInstance.ReleaseAndClear();
    m_CallbackTable = 0;
    if (!instance)
        return;
    m_ScriptInstance.AcquireStrong(instance);
    m_CallbackTable =
        GetDirectorManager().GetCallbackCache().GetPlayableCallbackTableIndex(scripting_object_get_class(instance));
    if (m_CallbackTable <= 0)
        return;
    PlayableGraphWalk walk;
    InvokeCallback(kOnPlayableCreate);
    if (m_Graph)
        m_Graph->RequireMainThread();
}

void Playable::SetAnimatedProperties(Object* clip)
{
    const AnimationModuleInterface* animation = GetAnimationModuleInterface();
    if (!animation)
        return;
    animation->DestroyClipPropertyCurveSet(m_AnimatedProperties);
    const ScriptingObjectPtr instance = GetScriptInstance();
    if (clip && instance)
        m_AnimatedProperties = animation->CreateClipPropertyCurveSet(*clip, instance);
}

void Playable::PrepareFrame(const TraversalContext& context)
{
    if (!m_ScriptInstance.HasHandle())
        return;
    if (m_AnimatedProperties)
        m_AnimatedProperties->Evaluate(GetScriptInstance(), float(m_Time));
    InvokeCallback(kPrepareFrame, context);
}

void Playable::ProcessFrame(int32_t port, const PlayableFrameInfo& frame)
{
    InvokeCallback(kProcessFrame, &frame, frame.deltaTime);
}

void Playable::NotifyPlayState(const TraversalContext& context)
{
    const PlayableFrameInfo& frame = context.frame;
    const EvaluationType type = frame.evaluationType;
    if ((type == kEvaluationPlay || type == kEvaluationEvaluate) && !HasFlag(kHasStarted))
    {
        InvokeCallback(kOnGraphStart);
        m_Flags = (m_Flags | kHasStarted) & ~(kHasStopped | kIsDone);
    }

    const PlayState state = frame.effectivePlayState;
    const bool isEnding = type == kEvaluationStop || type == kEvaluationDestroy;
    const PlayState announced = isEnding ? kPlayStatePaused : state;
    if (m_LastPlayState != state || m_AnnouncedPlayState != announced)
    {
        m_LastPlayState = uint8_t(state);
        m_AnnouncedPlayState = uint8_t(announced);
        OnPlayStateChanged(announced);
        static constexpr PlayableCallback kCallbacks[] = {kOnBehaviourPause, kOnBehaviourPlay, kOnBehaviourDelay};
        InvokeCallback(kCallbacks[announced], context);
    }
    if (type == kEvaluationStop)
        NotifyGraphStopped();
}

void Playable::NotifyGraphStopped()
{
    if (HasFlag(kHasStarted) && !HasFlag(kHasStopped))
        InvokeCallback(kOnGraphStop);
    m_Flags = (m_Flags | kHasStopped) & ~kHasStarted;
}

void Playable::OnDestroy()
{
    NotifyGraphStopped();
    InvokeCallback(kOnPlayableDestroy);
    if (m_AnimatedProperties)
        GetAnimationModuleInterface()->DestroyClipPropertyCurveSet(m_AnimatedProperties);
    m_ScriptInstance.ReleaseAndClear();
    m_CallbackTable = 0;
    DirectorManager::InvalidateHandles(m_HandleNode);
}
