/*
 * Keeps one sorted list of script methods for the whole process and calls those of a load type
 * when its moment comes. InitializeClass hooks the groups to the engine's callbacks, which end up
 * in ExecuteInitializeOnLoad; that picks the matching entries and invokes them by name.
 * RegisterMethods has to fill the list before a callback fires, as a method added later misses the
 * groups that have run. A restart of the first scene goes through the earlier groups again.
 */
#include "Runtime/Player/RuntimeInitializeOnLoadManager.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Player/LoadSceneMode.h"
#include "Runtime/Serialize/AwakeFromLoadQueue.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>
#include <tuple>

REGISTER_NATIVE_CLASS(RuntimeInitializeOnLoadManager, "Core",
                      {.initialize = &RuntimeInitializeOnLoadManager::InitializeClass,
                       .cleanup = &RuntimeInitializeOnLoadManager::CleanupClass})

namespace
{
dynamic_array<RuntimeInitializeOnLoadCall> s_Calls(kMemRuntimeInitializeOnLoadManager); // in the order of calling
InitializeCleanupRecord s_ForgetCalls(nullptr, [](void*) { s_Calls.clear_dealloc(); });

bool ComesBefore(const RuntimeInitializeOnLoadCall& a, const RuntimeInitializeOnLoadCall& b)
{
    // The flag is negated because false sorts before true, which puts the engine's classes first;
    // then assembly, class and method names decide. The string_refs only point into the two calls,
    // so comparing copies no text.
    const auto key = [](const RuntimeInitializeOnLoadCall& call)
    {
        return std::tuple(!call.isQuarnClass, core::string_ref(call.assemblyName), core::string_ref(call.className),
                          core::string_ref(call.methodName));
    };
    return key(a) < key(b);
}

void CallMethod(const RuntimeInitializeOnLoadCall& call)
{
    const ScriptingClassPtr scriptClass =
        scripting_class_from_name(call.assemblyName, call.nameSpace.c_str(), call.className.c_str());
    // A method that is not found is skipped without a message.
    if (const ScriptingMethodPtr method = FindScriptingMethodByName(scriptClass, call.methodName.c_str(),
                                                                    kSearchStaticMethods | kSearchWithoutParameters))
        ScriptingInvocation(method).Invoke();
}

// Gives each load type a parameterless function of its own, whose address can be registered as a
// callback and later unregistered.
template <InitializeOnLoadType loadType>
void Execute()
{
    RuntimeInitializeOnLoadManager::ExecuteInitializeOnLoad(loadType);
}

void OnSceneAwakeBegin(int32_t, AwakeFromLoadQueue& loadedObjects, LoadSceneMode mode, uint8_t)
{
    // Scenes loaded in other modes, later in the game, do not start the methods again.
    if (mode != kLoadSceneFirst && mode != kLoadSceneRestart)
        return;
    // Methods of this group run before the scene's objects are awake, so the hierarchies are
    // prepared for them first. Without such a method the step is skipped.
    if (std::ranges::any_of(s_Calls, [](const auto& call) { return call.loadTypes == kInitializeBeforeAwake; }))
        loadedObjects.PrepareTransformHierarchies();
    // A restart repeats the groups that came before this moment at the start, in the same order.
    // By their numbers that is 4, 2, 3 and then 1, so the order cannot be taken from the enum.
    if (mode == kLoadSceneRestart)
    {
        Execute<kInitializeSubsystems>();
        Execute<kInitializeAfterSubsystems>();
        Execute<kInitializeBeforeFirstScene>();
    }
    Execute<kInitializeBeforeAwake>();
}
} // namespace

template <class TransferFunction>
void RuntimeInitializeOnLoadManager::Transfer(TransferFunction& transfer)
{
    // Adds no fields of its own: the list comes in through RegisterMethods.
    Super::Transfer(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(RuntimeInitializeOnLoadManager)

void RuntimeInitializeOnLoadManager::InitializeClass()
{
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    callbacks.sceneAwake.Register(&OnSceneAwakeBegin);
    // Both groups hang on the same callback, so the order of registration is what puts the second
    // after the first.
    callbacks.engineGraphicsInitialized.Register(&Execute<kInitializeSubsystems>);
    callbacks.engineGraphicsInitialized.Register(&Execute<kInitializeAfterSubsystems>);
    callbacks.firstSceneStarting.Register(&Execute<kInitializeBeforeFirstScene>);
}

void RuntimeInitializeOnLoadManager::CleanupClass()
{
    // Mirrors InitializeClass: whatever is registered there needs its counterpart here, with the
    // same function.
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    callbacks.sceneAwake.Unregister(&OnSceneAwakeBegin);
    callbacks.engineGraphicsInitialized.Unregister(&Execute<kInitializeSubsystems>);
    callbacks.engineGraphicsInitialized.Unregister(&Execute<kInitializeAfterSubsystems>);
    callbacks.firstSceneStarting.Unregister(&Execute<kInitializeBeforeFirstScene>);
}

void RuntimeInitializeOnLoadManager::RegisterMethods(const dynamic_array<RuntimeInitializeOnLoadCall>& calls)
{
    // Adds to what is there without looking for duplicates: a method registered twice is called
    // twice.
    s_Calls.insert(s_Calls.end(), calls.begin(), calls.end());
    // The sort is stable, so calls with equal keys, such as same-named classes in two namespaces,
    // keep their order of registration.
    std::stable_sort(s_Calls.begin(), s_Calls.end(), &ComesBefore);
}

void RuntimeInitializeOnLoadManager::ExecuteInitializeOnLoad(InitializeOnLoadType loadType)
{
    // RegisterMethods may move and reorder s_Calls while a method runs, which would break a loop
    // over it. Calls that are added meanwhile are not part of this run. The load type is compared
    // as a number, not as bits: 3 is kInitializeBeforeFirstScene, not 1 and 2 together.
    dynamic_array<RuntimeInitializeOnLoadCall> calls(kMemRuntimeInitializeOnLoadManager); // scripts may bring in more
    for (const RuntimeInitializeOnLoadCall& call : s_Calls)
        if (call.loadTypes == loadType)
            calls.push_back(call);
    for (const RuntimeInitializeOnLoadCall& call : calls)
        CallMethod(call);
}
