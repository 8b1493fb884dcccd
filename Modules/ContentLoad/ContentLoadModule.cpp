/*
 * Binds the script calls for content files and content scenes to the one ContentLoadFrontend and
 * drives that frontend from the player loop. The module system is given three functions: one binds
 * the calls, one hooks up the update in each frame and the final finish on quitting, and one takes
 * both hooks away again. A bound call turns its arguments into spans and numbers, forwards them,
 * and turns what comes back into script objects, arrays or handles. No loading state is kept here;
 * the frontend is fetched anew in each call.
 */
#include "Modules/ContentLoad/ContentLoadFrontend.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/RuntimeScene.h"

namespace
{
/// A number by which scripts know a file.
using Handle = uint64_t;

// A negative count counts as empty. Without the clamp, -1 would turn into the largest size_t and
// the span would run far past the array.
std::span<const Handle> AsSpan(const Handle* handles, int32_t count)
{
    return {handles, size_t(std::max(count, 0))};
}

// The array gets one element for each instance ID and is then filled in place, so its order is
// that of the objects in the file.
ScriptingArrayPtr GetContentFileObjects(const Handle& file)
{
    const dynamic_array<int32_t> instanceIDs = GetContentLoadFrontend().GetObjects(file);
    const ScriptingArrayPtr array = scripting_array_new(GetCoreScriptingClasses().Object, instanceIDs.size());
    InstanceIDsToExistingScriptingArray(array, instanceIDs);
    return array;
}

// Content files and scenes are both plain numbers here but different structs in scripts, so the
// caller names the struct. The numbers are handed over as the elements of an array of that struct,
// which therefore has to match a single 64-bit value. If the class is not found, scripts get null
// and not an empty array.
ScriptingArrayPtr HandlesToScripting(const dynamic_array<Handle>& handles, const char* className)
{
    const ScriptingClassPtr handleClass =
        FindScriptingClassOrError("QuarnEngine.ContentLoadModule.dll", "Quarn.Loading", className);
    return handleClass ? StructArrayToScripting(handles.data(), handles.size(), handleClass) : nullptr;
}

// The new number goes out through the file parameter, not as a return value. It is 0 when the
// frontend has raised an exception.
void LoadContentFileAsync(const Handle& contentNamespace, const core::string& path, const Handle* dependencies,
                          int32_t count, const JobFence& dependency, Handle& file, ScriptingExceptionPtr* exception)
{
    file = GetContentLoadFrontend().LoadContentFileAsync(contentNamespace, path, AsSpan(dependencies, count),
                                                         dependency, exception);
}

// The strings and the parameter lists are the contract with the script side, so neither can change
// here alone. Handles come by reference, and where a call has an exception slot, it is the last
// parameter.
void BindContentFileCalls()
{
    BindInternalCall<&LoadContentFileAsync>("Quarn.Loading.ContentLoadInterface::LoadContentFileAsync_Injected");
    BindInternalCall("Quarn.Loading.ContentLoadInterface::ContentFile_UnloadAsync_Injected",
                     [](const Handle& file, ScriptingExceptionPtr* exception)
                     { return GetContentLoadFrontend().UnloadContentFile(file, exception); });
    // Scripts pass the path ID unsigned while the frontend looks it up signed. The cast keeps the
    // bits, so 0xFFFFFFFFFFFFFFFF finds the object with path ID -1. The frontend answers with an
    // instance ID, which is then turned into the object.
    BindInternalCall("Quarn.Loading.ContentLoadInterface::ContentFile_GetObject_Injected",
                     [](const Handle& file, uint64_t pathID)
                     { return Object::IDToPointer(GetContentLoadFrontend().GetObject(file, int64_t(pathID))); });
    BindInternalCall<&GetContentFileObjects>("Quarn.Loading.ContentLoadInterface::ContentFile_GetObjects_Injected");
    BindInternalCall("Quarn.Loading.ContentLoadInterface::ContentFile_GetLoadingStatus_Injected",
                     [](const Handle& file) { return GetContentLoadFrontend().GetLoadingStatus(file); });
    BindInternalCall("Quarn.Loading.ContentLoadInterface::ContentFile_IsHandleValid_Injected",
                     [](const Handle& file) { return GetContentLoadFrontend().IsHandleValid(file); });
    BindInternalCall(
        "Quarn.Loading.ContentLoadInterface::GetContentFiles_Injected", [](const Handle& contentNamespace)
        { return HandlesToScripting(GetContentLoadFrontend().GetContentFiles(contentNamespace), "ContentFile"); });
    BindInternalCall("Quarn.Loading.ContentLoadInterface::WaitForLoadCompletion_Injected",
                     [](const Handle& file, int32_t timeout)
                     { return GetContentLoadFrontend().WaitForLoadCompletion(file, timeout); });
    BindInternalCall("Quarn.Loading.ContentLoadInterface::WaitForJobCompletion_Injected",
                     [](const JobFence& job, int32_t timeout)
                     { return GetContentLoadFrontend().WaitForJobCompletion(job, timeout); });
    // These two belong to a script property, hence the get_ and set_ names; they pass plain
    // integers.
    BindInternalCall("Quarn.Loading.ContentLoadInterface::get_LoadingPriority",
                     [] { return GetContentLoadFrontend().GetLoadingPriority(); });
    BindInternalCall("Quarn.Loading.ContentLoadInterface::set_LoadingPriority",
                     [](int32_t priority) { GetContentLoadFrontend().SetLoadingPriority(priority); });
}

void LoadSceneAsync(const Handle& contentNamespace, const core::string& path, const core::string& sceneName,
                    const ContentLoadFrontend::SceneParameters& parameters, const Handle* dependencies, int32_t count,
                    const JobFence& dependency, Handle& file, ScriptingExceptionPtr* exception)
{
    file = GetContentLoadFrontend().LoadSceneAsync(contentNamespace, path, sceneName, parameters,
                                                   AsSpan(dependencies, count), dependency, exception);
}

// Writes 0 when there is no scene, which covers both a number that is unknown and one that belongs
// to a content file without a scene.
void ContentSceneFileGetScene(const Handle& file, int32_t& sceneHandle)
{
    const RuntimeScene* scene = GetContentLoadFrontend().GetScene(file);
    sceneHandle = scene ? scene->GetHandle() : 0;
}

void BindContentSceneCalls()
{
    BindInternalCall<&LoadSceneAsync>("Quarn.Loading.ContentLoadInterface::LoadSceneAsync_Injected");
    BindInternalCall<&ContentSceneFileGetScene>(
        "Quarn.Loading.ContentLoadInterface::ContentSceneFile_GetScene_Injected");
    BindInternalCall("Quarn.Loading.ContentLoadInterface::ContentSceneFile_GetStatus_Injected",
                     [](const Handle& file) { return GetContentLoadFrontend().GetSceneStatus(file); });
    BindInternalCall("Quarn.Loading.ContentLoadInterface::ContentSceneFile_IntegrateAtEndOfFrame_Injected",
                     [](const Handle& file, ScriptingExceptionPtr* exception)
                     { GetContentLoadFrontend().IntegrateSceneAtEndOfFrame(file, exception); });
    BindInternalCall("Quarn.Loading.ContentLoadInterface::ContentSceneFile_UnloadAtEndOfFrame_Injected",
                     [](const Handle& file) { return GetContentLoadFrontend().UnloadSceneAtEndOfFrame(file); });
    BindInternalCall("Quarn.Loading.ContentLoadInterface::ContentSceneFile_IsHandleValid_Injected",
                     [](const Handle& file) { return GetContentLoadFrontend().IsSceneHandleValid(file); });
    // Scenes and content files draw their numbers from the same counter, so one wait function
    // serves both kinds.
    BindInternalCall("Quarn.Loading.ContentLoadInterface::ContentSceneFile_WaitForCompletion_Injected",
                     [](const Handle& file, int32_t timeout)
                     { return GetContentLoadFrontend().WaitForLoadCompletion(file, timeout); });
    BindInternalCall(
        "Quarn.Loading.ContentLoadInterface::GetSceneFiles_Injected", [](const Handle& contentNamespace)
        { return HandlesToScripting(GetContentLoadFrontend().GetSceneFiles(contentNamespace), "ContentSceneFile"); });
}

// This is a named function because the quit callback is unregistered by the same pointer with
// which it was registered. A lambda written out at both places would give two different pointers.
void FinishLoading()
{
    GetContentLoadFrontend().FinishAll();
}
} // namespace

static void BindCalls()
{
    BindContentFileCalls();
    BindContentSceneCalls();
}

// Sets up two hooks: the update that moves loading forward in each frame, and the finish once
// quitting is confirmed. Whatever is added here needs its counterpart in Cleanup.
static void Initialize()
{
    SetPlayerLoopStep(PlayerLoopSystem::EarlyUpdate_UpdateContentLoading, [] { GetContentLoadFrontend().Update(); });
    GlobalCallbacks::Get().quitConfirmed.Register(&FinishLoading);
}

// Empties the player loop step and removes the quit callback. If either stayed, the frontend would
// still be called after the module had been cleaned up.
static void Cleanup()
{
    SetPlayerLoopStep(PlayerLoopSystem::EarlyUpdate_UpdateContentLoading, nullptr);
    GlobalCallbacks::Get().quitConfirmed.Unregister(&FinishLoading);
}

// The description is static so that it outlives this call, since it is passed on by reference.
void RegisterModule_ContentLoad()
{
    static Module module{.registerInternalCalls = &BindCalls, .initialize = &Initialize, .cleanup = &Cleanup};
    ModuleCallbacks::Get().AddModule(module);
}
