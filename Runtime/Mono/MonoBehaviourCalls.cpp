/*
 * Connects managed methods of the scripting API to native code: behaviours and coroutines, text
 * assets, scriptable objects and a few runtime helpers. The static s_Calls hands one lambda to
 * CoreInternalCalls, and all the binding is done from there. A scriptable object is natively a
 * MonoBehaviour, and it is made from an existing wrapper, a type object or a script name. Each way
 * produces the native object first, then gives its script host a class or script, and runs the
 * reset and awake last, since these need the script.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/GameCode/ScriptMessages.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Mono/MonoScriptManager.h"

namespace
{
// --- Scriptable objects ---

MonoBehaviour& MakeScriptableObject()
{
    // The object has no script yet. Each caller must give its host a class or script before it
    // asks for the instance or resets the behaviour.
    const NativeTypeRecord& type = MonoBehaviour::GetClassType();
    return static_cast<MonoBehaviour&>(*Object::Produce(type, type, 0, kMemBaseObject, kCreateObjectDefault));
}

/// Does what a component does when it is added.
void ResetAndApplyDefaultInstances(Object& object)
{
    // The managed call takes any Object, so the cast needs this test. Objects of other classes are
    // left as they are.
    if (object.Is<MonoBehaviour>())
        static_cast<MonoBehaviour&>(object).ResetAndAwake(true);
}

/// A script made it with `new`: the object works, but its constructor ran too early.
void CreateScriptableObject(ScriptingObjectPtr self)
{
    // A wrapper with a cached native pointer already has its object; going on would pair it with a
    // second one.
    if (!self || GetCachedPtrFromScriptingWrapper(self))
        return;
    const ScriptingClassPtr scriptClass = scripting_object_get_class(self);
    const char* nameSpace = scripting_class_get_namespace(scriptClass);
    const char* name = scripting_class_get_name(scriptClass);
    // The dot is printed only after a non-empty namespace: "Game" and "Item" give "Game.Item",
    // while a class without a namespace gives just "Item".
    LogWarning("%s%s%s must be instantiated using the ScriptableObject.CreateInstance method instead of new %s.",
               nameSpace, *nameSpace ? "." : "", name, name);

    MonoBehaviour& behaviour = MakeScriptableObject();
    // The wrapper exists already, so it is handed to the host along with the class.
    // CreateInstanceFromType leaves it out and asks the host for the instance afterwards.
    behaviour.GetScriptHost().SetScriptFromClass(scriptClass, self);
    ResetAndApplyDefaultInstances(behaviour);
}

// Returns null without a message when the type object yields no class. With applyDefaults false
// the instance comes back before its reset and awake; ResetAndApplyDefaultInstances is also bound
// as a call of its own, so that the managed side can run them later.
ScriptingObjectPtr CreateInstanceFromType(ScriptingObjectPtr typeObject, bool applyDefaults)
{
    const ScriptingClassPtr scriptClass = scripting_class_from_system_type(typeObject);
    if (!scriptClass)
        return nullptr;
    MonoBehaviour& behaviour = MakeScriptableObject();
    behaviour.GetScriptHost().SetScriptFromClass(scriptClass);
    // Fetched before the reset, so that nothing reads the behaviour again once ResetAndAwake has
    // run.
    const ScriptingObjectPtr instance = behaviour.GetScriptHost().GetInstance();
    if (applyDefaults)
        ResetAndApplyDefaultInstances(behaviour);
    return instance;
}

ScriptingObjectPtr CreateInstanceFromName(const core::string& name)
{
    MonoScript* script = GetMonoScriptManager().FindMonoScriptByName(name);
    const char* error = nullptr;
    // Each test relies on the one before it: the script must exist before its cache is read, and
    // the cache before its kind. The first failure picks the message, and the name fills its %s.
    if (!script)
        error = "Instance of %s couldn't be created because there is no script with that name.";
    else if (!script->GetCache() || !script->GetClass())
        error = "Instance of %s couldn't be created. All script needs to successfully compile first!";
    else if (script->GetCache()->kind != kScriptableObject)
        error = "Instance of %s couldn't be created. The the script class needs to derive from ScriptableObject.";
    if (error)
    {
        LogError(error, name.c_str());
        return nullptr;
    }
    MonoBehaviour& behaviour = MakeScriptableObject();
    behaviour.GetScriptHost().SetScript(script);
    const ScriptingObjectPtr instance = behaviour.GetScriptHost().GetInstance();
    ResetAndApplyDefaultInstances(behaviour);
    return instance;
}

// --- Script components ---

Coroutine* GetCoroutine(ScriptingObjectPtr wrapper)
{
    // The wrapper's data is read as one native pointer. A null wrapper gives a null record, which
    // is passed on to StopCoroutineRecord.
    return wrapper ? GetScriptingObjectData<Coroutine*>(wrapper) : nullptr;
}

/// The script has filled the array behind the list.
void ResizeListInPlace(ScriptingObjectPtr list, int32_t size)
{
    if (!list)
        return;
    // This must be a reference: setting the size through it changes the managed list itself.
    ScriptingListData& data = GetScriptingObjectData<ScriptingListData>(list);
    // The cast covers negative sizes too: -1 becomes 4294967295 and fails like a size that is too
    // large. With an array of 8, sizes 0 to 8 are taken and others leave the list unchanged. The
    // array is never replaced here.
    if (uint32_t(size) <= GetScriptingArrayLength(data.items))
        data.size = size;
}

// Joins two sources by the same index: the type from the list that SetScriptingAssemblies stored,
// the name from the manager. The manager gives an empty name for an assembly that it couldn't
// open, so the test for empty names drops what is listed but not loaded.
dynamic_array<core::string> GetAllUserAssemblies()
{
    // Compared as a whole value, unlike the bit mask by which MonoManager::FindClass picks the
    // assemblies to search.
    constexpr int32_t kUserAssembly = 16;
    dynamic_array<core::string> names;
    for (int32_t i = 0; i < GetAssemblyCount(); ++i)
        if (core::string name = GetMonoManager()->GetAssemblyName(i);
            GetAssemblyType(i) == kUserAssembly && !name.empty())
            names.push_back(std::move(name));
    return names;
}

// The string names the managed method and must stay as the managed side declares it, even when the
// native function is renamed. The two differ in places: StartCoroutineManaged2 leads to
// StartCoroutineFromEnumerator.
void BindBehaviour()
{
    BindInternalCall<&InvokeDelayed>("QuarnEngine.MonoBehaviour::InvokeDelayed");
    BindInternalCall<&CancelInvoke>("QuarnEngine.MonoBehaviour::CancelInvoke");
    BindInternalCall<&CancelInvokeAll>("QuarnEngine.MonoBehaviour::Internal_CancelInvokeAll");
    BindInternalCall<&IsInvoking>("QuarnEngine.MonoBehaviour::IsInvoking");
    BindInternalCall<&IsInvokingAll>("QuarnEngine.MonoBehaviour::Internal_IsInvokingAll");

    BindInternalCall<&StartCoroutineManaged>("QuarnEngine.MonoBehaviour::StartCoroutineManaged");
    BindInternalCall<&StartCoroutineFromEnumerator>("QuarnEngine.MonoBehaviour::StartCoroutineManaged2");
    BindInternalCall<&StopCoroutineByName>("QuarnEngine.MonoBehaviour::StopCoroutine");
    // The managed side passes its Coroutine wrapper, but StopCoroutineRecord takes the native
    // record, so the lambda unwraps it first.
    BindInternalCall("QuarnEngine.MonoBehaviour::StopCoroutineManaged",
                     [](MonoBehaviour& self, ScriptingObjectPtr routine)
                     { StopCoroutineRecord(self, GetCoroutine(routine)); });
    BindInternalCall<&StopCoroutineFromEnumerator>("QuarnEngine.MonoBehaviour::StopCoroutineFromEnumeratorManaged");
    BindInternalCall<&MonoBehaviour::StopAllCoroutines>("QuarnEngine.MonoBehaviour::StopAllCoroutines");
    BindInternalCall<&Coroutine::ReleaseFromManaged>("QuarnEngine.Coroutine::ReleaseCoroutine");

    BindInternalCall<&MonoBehaviour::GetUseGUILayout>("QuarnEngine.MonoBehaviour::get_useGUILayout");
    BindInternalCall<&MonoBehaviour::SetUseGUILayout>("QuarnEngine.MonoBehaviour::set_useGUILayout");
    // Takes a plain Object, so that the answer can also be false.
    BindInternalCall("QuarnEngine.MonoBehaviour::IsObjectMonoBehaviour",
                     [](const Object& object) { return object.Is<MonoBehaviour>(); });
    BindInternalCall<&MonoBehaviour::GetScriptClassName>("QuarnEngine.MonoBehaviour::GetScriptClassName");
    BindInternalCall<&MonoBehaviour::OnCancellationTokenCreated>(
        "QuarnEngine.MonoBehaviour::OnCancellationTokenCreated");
}

void BindTextAsset()
{
    BindInternalCall<&TextAsset::GetBytes>("QuarnEngine.TextAsset::get_bytes");
    // The cast turns -1 into the largest size_t, a limit that no text reaches.
    BindInternalCall("QuarnEngine.TextAsset::GetPreviewBytes", // a negative count means all of them
                     [](TextAsset& self, int32_t maximum) { return self.GetPreviewBytes(size_t(maximum)); });
    BindInternalCall("QuarnEngine.TextAsset::Internal_CreateInstance",
                     [](ScriptingObjectPtr self, const core::string& text) { CreateTextAssetFromScript(self, text); });
    // The pointer says nothing about the length. GetDataSize takes that from the same text, so the
    // two belong together.
    BindInternalCall("QuarnEngine.TextAsset::GetDataPtr",
                     [](const TextAsset& self) { return static_cast<const void*>(self.GetScriptText().data()); });
    BindInternalCall("QuarnEngine.TextAsset::GetDataSize",
                     [](const TextAsset& self) { return int64_t(self.GetScriptText().size()); });
}

// A call of this group is bound only if this lambda reaches it, directly or through the two Bind
// functions.
const CoreInternalCalls s_Calls(
    []
    {
        BindBehaviour();
        BindTextAsset();

        // The call is accepted and has no effect; the binding gives the managed method something
        // to call.
        BindInternalCall("QuarnEngine.ScriptableObject::SetDirty", [](ScriptingObjectPtr self) {});
        BindInternalCall<&CreateScriptableObject>("QuarnEngine.ScriptableObject::CreateScriptableObject");
        BindInternalCall<&CreateInstanceFromName>(
            "QuarnEngine.ScriptableObject::CreateScriptableObjectInstanceFromName");
        BindInternalCall<&CreateInstanceFromType>(
            "QuarnEngine.ScriptableObject::CreateScriptableObjectInstanceFromType");
        BindInternalCall<&ResetAndApplyDefaultInstances>("QuarnEngine.ScriptableObject::ResetAndApplyDefaultInstances");

        BindInternalCall("QuarnEngine.ScriptingRuntime::GetAllUserAssemblies",
                         [] { return StringArrayToScripting(GetAllUserAssemblies()); });
        // Returns the array behind the list, whose length is the capacity and not the element
        // count: a list of 3 may give an array of 8. A script can fill it and then set the count
        // with Internal_ResizeList.
        BindInternalCall("QuarnEngine.NoAllocHelpers::ExtractArrayFromList", [](ScriptingObjectPtr list)
                         { return list ? GetScriptingObjectData<ScriptingListData>(list).items : nullptr; });
        BindInternalCall<&ResizeListInPlace>("QuarnEngine.NoAllocHelpers::Internal_ResizeList");
    });
} // namespace
