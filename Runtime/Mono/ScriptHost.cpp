/*
 * Ties an owner object to a script and to the managed object that runs it. The functions that set
 * a script settle which script and class to use and, if something is to change, go on to Rebuild.
 * This takes the owner out of its managers, lets CreateInstance swap the class's cache and the
 * managed object, and puts the owner back. m_ScriptID names the script and m_Cache describes its
 * class; either can be there without a usable script object, so they are checked separately.
 */
#include "Runtime/Mono/ScriptHost.h"

#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Threads/CurrentThread.h"

// --- Names ---

core::string ScriptHost::GetScriptFullClassName() const
{
    // The class below is the fallback, for a host that was set from a class alone or whose script
    // isn't found.
    if (const MonoScript* script = dynamic_object_cast<MonoScript>(Object::IDToPointerThreadSafe(m_ScriptID)))
        return script->GetScriptFullClassName();
    const ScriptingClassPtr scriptClass = GetClass();
    if (!scriptClass)
        return {};
    const core::string nameSpace = scripting_class_get_namespace(scriptClass);
    // "Game" and "Player" give "Game.Player"; without a namespace there is no leading dot.
    return (nameSpace.empty() ? "" : nameSpace + ".") + scripting_class_get_name(scriptClass);
}

core::string ScriptHost::GetScriptClassName() const
{
    if (const MonoScript* script = dynamic_object_cast<MonoScript>(Object::IDToPointerThreadSafe(m_ScriptID)))
        return script->GetScriptClassName();
    return GetClass() ? scripting_class_get_name(GetClass()) : "";
}

// --- Which script ---

static ScriptClassKind GetKindOf(const MonoScript* script)
{
    // A null script and one without a cache both count as not initialized, which CanUseScript
    // doesn't refuse.
    return script && script->GetCache() ? script->GetCache()->kind : kScriptClassNotInitialized;
}

static bool IsScriptableObjectKind(ScriptClassKind kind)
{
    return kind == kScriptableObject || kind == kEngineScriptableObject;
}

/// Script components stay components, and scriptable objects stay what they are.
bool ScriptHost::CanUseScript(const MonoScript* script) const
{
    if (!script)
        return true;
    const ScriptClassKind kind = GetKindOf(script);
    // Without a game object, an owner that has no script yet, or whose class is missing, takes any
    // kind. A scriptable object then refuses only script components. All other owners refuse the
    // scriptable object kinds.
    if (!m_Owner.GetGameObjectPtr())
    {
        if (m_ScriptID == 0 || GetKind() == kScriptClassMissing)
            return true;
        if (IsScriptableObject())
            return kind != kScriptComponent;
    }
    return !IsScriptableObjectKind(kind);
}

void ScriptHost::SetScript(MonoScript* script, ScriptingObjectPtr existing)
{
    const int32_t scriptID = Object::PointerToID(script);
    // The same script causes no rebuild: the current instance stays and the passed one isn't
    // attached.
    if (scriptID == m_ScriptID)
    {
        OnScriptUnchanged();
        return;
    }
    // A refused script counts as none: the owner loses its former script as well, and the ID
    // becomes 0.
    if (!CanUseScript(script))
        script = nullptr;
    m_ScriptID = script ? scriptID : 0;
    Rebuild(script, script ? script->GetClass() : nullptr, existing);
}

void ScriptHost::SetScriptByInstanceID(int32_t scriptID, ScriptingObjectPtr existing)
{
    if (scriptID == m_ScriptID)
    {
        OnScriptUnchanged();
        return;
    }
    // A script that was just read for this object stays in the queue of those that are loaded.
    Object* object = Object::IDToPointerThreadSafe(scriptID);
    // Other threads make do with what the thread-safe lookup finds; only the main thread goes on
    // to the full one.
    if (!object && CurrentThread::IsMainThread())
        object = Object::IDToPointer(scriptID);
    const MonoScript* script = dynamic_object_cast<MonoScript>(object);
    const bool canUse = CanUseScript(script);
    // A script that isn't found is null, which CanUseScript accepts. So its ID is kept and the
    // reference isn't lost; only an unfit script resets it to 0.
    m_ScriptID = canUse ? scriptID : 0;
    const ScriptingClassPtr scriptClass = canUse && script ? script->GetClass() : nullptr;
    // The passed object is used only if its class is exactly the script's. Otherwise it is left
    // out and a new one is made.
    const bool fits = existing && scripting_object_get_class(existing) == scriptClass;
    Rebuild(canUse ? script : nullptr, scriptClass, fits ? existing : nullptr);
}

MonoScript* FindUsableScriptForClass(ScriptingClassPtr scriptClass)
{
    if (!scriptClass)
    {
        LogError("Instance couldn't be created because type was null.");
        return nullptr;
    }
    MonoScript* script = GetMonoScriptManager().FindMonoScriptForClass(scriptClass);
    // No message here: SetScriptFromClass can go on with the class alone.
    if (!script)
        return nullptr;
    const char* className = scripting_class_get_name(scriptClass);
    const ScriptClassKind kind = GetKindOf(script);
    // Tested before the range of kinds, so that an abstract class gets its own message.
    if (kind == kScriptClassAbstract)
        LogError("Can not create instance of abstract class '%s'.", className);
    else if (kind < kScriptComponent || kind > kEngineScriptableObject)
        LogError("Instance of %s couldn't be created. The the script class needs to derive from ScriptableObject.",
                 className);
    else
        return script;
    return nullptr;
}

void ScriptHost::SetScriptFromClass(ScriptingClassPtr scriptClass, ScriptingObjectPtr existing)
{
    // A null class changes nothing and at most warns. A class without a usable script is still
    // handed to Rebuild, whose CreateInstance decides by its kind.
    if (!scriptClass)
        OnScriptUnchanged();
    else if (MonoScript* script = FindUsableScriptForClass(scriptClass))
        SetScript(script, existing);
    else
        Rebuild(nullptr, scriptClass, existing);
}

void ScriptHost::CopyScriptFrom(const ScriptHost& other)
{
    // The ID is preferred, as it keeps the link to the script. Without one, or with a missing
    // class, only the class can be copied.
    if (other.m_ScriptID != 0 && other.GetKind() != kScriptClassMissing)
        SetScriptByInstanceID(other.m_ScriptID);
    else
        SetScriptFromClass(other.GetClass());
}

void ScriptHost::OnScriptUnchanged() const
{
    // A missing class is worth a warning only while playing.
    if (!IsPlaying() || GetClass())
        return;
    const GameObject* gameObject = m_Owner.GetGameObjectPtr();
    LogWarningObject(m_Owner.GetInstanceID(), "The referenced script on this Behaviour (Game Object '%s') is missing!",
                     gameObject ? gameObject->GetName() : "<null>");
}

// --- The script object ---

ScriptingObjectPtr ScriptHost::GetInstance() const
{
    return m_Owner.GetScriptingHandle().Resolve();
}

void ScriptHost::ReleaseInstance()
{
    if (HasInstance())
        m_Owner.SetCachedScriptingObject(nullptr);
    // Kind and class are gone from here on; CreateInstance sets the cache again right after this
    // call.
    m_Cache = nullptr;
}

/// The behaviour leaves its managers while its methods change.
void ScriptHost::Rebuild(const MonoScript* script, ScriptingClassPtr scriptClass, ScriptingObjectPtr existing)
{
    // Remembered before the removal changes it, so that an owner that wasn't in its managers isn't
    // added at the end.
    const bool isAdded = m_Owner.IsAddedToManager();
    if (isAdded)
        m_Owner.RemoveFromManager();
    // Decided once for both reports, so that "destroyed" and "created" come as a pair even if the
    // dispatcher is switched while the instance is made.
    const bool isFollowed = s_ObjectDispatcherActive && CurrentThread::IsMainThread();
    if (isFollowed)
        ObjectDispatcher::ObjectDestroyed(&m_Owner); // for those who follow objects of the former class
    CreateInstance(script, scriptClass, existing);
    if (isFollowed)
        ObjectDispatcher::ObjectCreated(&m_Owner);
    if (isAdded)
        m_Owner.AddToManager();
}

void ScriptHost::CreateInstance(const MonoScript* script, ScriptingClassPtr scriptClass, ScriptingObjectPtr existing)
{
    ReleaseInstance();
    // The next line reads the cache unchecked, so this has to yield one even when the class is
    // null.
    m_Cache = script && script->GetCache() ? script->GetCache() : GetOrCreateMonoScriptCache(scriptClass, &m_Owner, 0);
    // Kinds outside this range get no object. The cache stays, so the owner can still tell what is
    // wrong with its class.
    if (m_Cache->kind < kScriptComponent || m_Cache->kind > kEngineScriptableObject)
    {
        if (IsPlaying())
            LogWarningObject(m_Owner.GetInstanceID(), "%s",
                             GetScriptClassKindError(m_Cache->kind, GetScriptFullClassName().c_str()).c_str());
        return;
    }
    if (existing)
        AttachManagedWrapper(existing, &m_Owner);
    else
        BindNewInstance();
    if (CurrentThread::IsMainThread())
        ReportObjectChanged(&m_Owner);
}

void ScriptHost::BindNewInstance()
{
    // Only allocates; the constructor runs in the separate step below, which leaves room to attach
    // the owner in between.
    const ScriptingObjectPtr instance = scripting_object_new(GetClass());
    if (!instance)
    {
        if (IsPlaying())
            LogWarningObject(m_Owner.GetInstanceID(), "The script '%s' could not be instantiated!",
                             GetScriptFullClassName().c_str());
        return;
    }
    AttachManagedWrapper(instance, &m_Owner); // first, so that the constructor may ask for the owner
    ScriptingExceptionPtr exception = nullptr;
    trenox_runtime_object_init_exception(instance, &exception);
    // An exception in the constructor is logged, but the object stays attached.
    if (exception)
        LogScriptingException(exception, m_Owner.GetInstanceID());
}

// False means that the method threw; the exception itself isn't handed to the caller.
bool ScriptHost::Invoke(ScriptingMethodPtr method) const
{
    ScriptingInvocation invocation(GetInstance(), method);
    invocation.contextInstanceID = m_Owner.GetInstanceID();
    ScriptingExceptionPtr exception = nullptr;
    invocation.Invoke(&exception);
    return !exception;
}
