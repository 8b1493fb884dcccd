#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Mono/MonoScriptCache.h"
#include "Runtime/Mono/Serialization/ManagedReferenceRegistry.h"

class MonoBehaviour;
class MonoScript;

/// Ties a script component or a scriptable object to its script. It knows the script asset, what all users of the class
/// share, and the script object, which is the owner's wrapper:
///
///     host.SetScript(script);
///     if (ScriptingMethodPtr update = host.GetMethod(kScriptUpdate))
///         host.Invoke(update);
///
/// Setting another script makes a new script object; setting the same one again does nothing. While the owner is being
/// loaded, this belongs to the loading thread, and then to the main thread.
class ScriptHost
{
public:
    explicit ScriptHost(MonoBehaviour& owner) : m_Owner(owner) {}
    ScriptHost(const ScriptHost&) = delete;

    /// An object that exists already may become the script object.
    void SetScript(MonoScript* script, ScriptingObjectPtr existing = nullptr);
    void SetScriptByInstanceID(int32_t scriptID, ScriptingObjectPtr existing = nullptr);
    void SetScriptFromClass(ScriptingClassPtr scriptClass, ScriptingObjectPtr existing = nullptr);
    void CopyScriptFrom(const ScriptHost& other);
    /// Lets go of the script object and the class. The script stays named.
    void ReleaseInstance();

    int32_t GetScriptID() const { return m_ScriptID; } ///< 0: none
    const MonoScriptCachePtr& GetCache() const { return m_Cache; }
    ScriptingClassPtr GetClass() const { return m_Cache ? m_Cache->scriptClass : nullptr; }
    ScriptClassKind GetKind() const { return m_Cache ? m_Cache->kind : kScriptClassNotInitialized; }
    int32_t GetExecutionOrder() const { return m_Cache ? m_Cache->executionOrder.load() : 0; }
    bool IsScriptableObject() const { return GetKind() == kScriptableObject || GetKind() == kEngineScriptableObject; }
    core::string GetScriptClassName() const;
    core::string GetScriptFullClassName() const; ///< with the namespace

    ScriptingObjectPtr GetInstance() const; ///< null when the script cannot be used
    bool HasInstance() const { return GetInstance() != nullptr; }

    /// Returns null when the script has no such method.
    ScriptingMethodPtr GetMethod(uint32_t message) const { return m_Cache ? m_Cache->GetMethod(message) : nullptr; }
    /// Calls a method, with the owner as context. Returns false when the script threw an exception, which is logged.
    bool Invoke(ScriptingMethodPtr method) const;

    std::unique_ptr<ManagedReferenceRegistry>& GetReferences() { return m_References; }

private:
    bool CanUseScript(const MonoScript* script) const;
    void Rebuild(const MonoScript* script, ScriptingClassPtr scriptClass, ScriptingObjectPtr existing);
    void CreateInstance(const MonoScript* script, ScriptingClassPtr scriptClass, ScriptingObjectPtr existing);
    void BindNewInstance();
    void OnScriptUnchanged() const;

    MonoBehaviour& m_Owner;
    int32_t m_ScriptID = 0;
    MonoScriptCachePtr m_Cache;
    std::unique_ptr<ManagedReferenceRegistry> m_References; // ids of what [SerializeReference] fields hold
};

/// The script to use for a class. Null, with a line in the log, when it has none that works.
MonoScript* FindUsableScriptForClass(ScriptingClassPtr scriptClass);
