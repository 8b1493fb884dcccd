#include "Runtime/Director/PlayableAsset.h"

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"

#include <limits>

static MonoBehaviour* FindPlayableAsset(int32_t instanceID)
{
    MonoBehaviour* asset = PPtr<MonoBehaviour>(instanceID);
    const ScriptingClassPtr scriptClass = asset ? asset->GetScriptClass() : nullptr;
    const ScriptingClassPtr playableAsset = GetCoreScriptingClasses().PlayableAsset;
    return scriptClass && playableAsset && scripting_class_is_subclass_of(scriptClass, playableAsset) ? asset : nullptr;
}

bool IsPlayableAsset(int32_t instanceID)
{
    return FindPlayableAsset(instanceID) != nullptr;
}

bool GetPlayableAssetDuration(int32_t instanceID, double& duration)
{
    MonoBehaviour* asset = FindPlayableAsset(instanceID);
    if (!asset)
        return false;
    ScriptingInvocation invocation(GetCoreScriptingClasses().PlayableAsset_Internal_GetPlayableAssetDuration);
    if (!invocation.method)
    {
        LogError("Could not find GetPlayableAssetDuration method");
        return false;
    }
    double result = std::numeric_limits<double>::infinity();
    invocation.AddObject(GetOrCreateScriptingWrapper(asset));
    invocation.AddInt64(reinterpret_cast<intptr_t>(&result));
    invocation.Invoke();
    duration = result;
    return true;
}

PlayableHandle CreatePlayableFromAsset(int32_t instanceID, PlayableGraphHandle graph, Object* owner)
{
    MonoBehaviour* asset = graph.IsValid() ? FindPlayableAsset(instanceID) : nullptr;
    if (!asset)
        return {};
    ScriptingInvocation invocation(GetCoreScriptingClasses().PlayableAsset_Internal_CreatePlayable);
    if (!invocation.method)
    {
        LogError("Could not find Create Playable method");
        return {};
    }
    const ScriptingObjectPtr wrapper = GetOrCreateScriptingWrapper(asset);
    if (!wrapper)
        return {};
    PlayableHandle result;
    invocation.AddObject(wrapper);
    invocation.AddStruct(&graph);
    invocation.AddObject(GetOrCreateScriptingWrapper(owner));
    invocation.AddInt64(reinterpret_cast<intptr_t>(&result));
    invocation.Invoke();
    return result.IsValid() ? result : PlayableHandle();
}
