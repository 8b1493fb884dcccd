#pragma once

#include "Modules/Analytics/MainThreadTasks.h"
#include "Modules/Analytics/RemoteSettings/RemoteConfigStore.h"
#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Threads/CurrentThread.h"

/// One section of the configuration, as scripts read it. Their class RemoteSettings shows the service's own view, of
/// the section "prefs"; every object of RemoteConfigSettings has a view of its own, and owns it.
///
///     RemoteConfigSettings prefs("prefs");
///     prefs.Attach(store);
///     int32_t boxes = prefs.GetNumber("boxes", 5);
///
/// Without a store, or as long as the section is missing or no object, all reads give their defaults. Any thread may
/// read. Scripts hear of changes on the main thread.
class RemoteConfigSettings
{
public:
    /// The object is watched, not kept. Without one, this is the view of the class RemoteSettings.
    explicit RemoteConfigSettings(core::string_ref key, ScriptingObjectPtr owner = nullptr);
    RemoteConfigSettings(const RemoteConfigSettings&) = delete;
    ~RemoteConfigSettings();

    /// Does nothing while there is a store.
    void Attach(RemoteConfigStore& store);
    void Detach();

    bool WasLastUpdatedFromServer() const { return m_WasLastUpdatedFromServer; }

    int64_t GetNumber(const core::string& key, int64_t defaultValue) const;
    double GetFloat(const core::string& key, double defaultValue) const;
    core::string GetString(const core::string& key, const core::string& defaultValue) const;
    bool HasKey(const core::string& key) const;
    int32_t GetCount() const;
    dynamic_array<core::string> GetKeys() const;

    /// Fills an object's fields from a map inside the section, or without a key from all of it. A null object becomes a
    /// new one of the class. Where there is no such map, the object is given back as it is.
    ScriptingObjectPtr GetAsScriptingObject(ScriptingClassPtr scriptClass, ScriptingObjectPtr object,
                                            const core::string& key) const;

    // For scripts that walk through the section themselves: what the map holds is there as long as the lock is held.
    // Releasing it does nothing on a thread that hasn't taken it.
    void UseSafeLock() const;
    void ReleaseSafeLock() const;
    const RemoteConfigValueMap* GetSafeTopMap() const { return m_SectionMap; }

private:
    struct Completion
    {
        bool fromServer;
        bool hasChanged;
        int32_t responseCode;
    };

    static void OnSectionUpdated(void* self, const core::string& key, JSONRead& document, bool fromServer,
                                 bool isThere);
    static void OnBeforeFetch(void* self);
    static void OnUpdateCompleted(void* self, bool fromServer, bool hasChanged, int32_t responseCode);

    void FindSection();
    void NotifyUpdated();
    void NotifyUpdateCompleted();
    bool IsGlobal() const { return !m_Owner.HasHandle(); }

    /// Calls the function with the section's map, under the lock.
    template <class Result, class Read>
    Result ReadSection(const Result& defaultValue, Read read) const;

    core::string m_Key;
    ScriptingGCHandle m_Owner;
    RemoteConfigStore* m_Store = nullptr;

    mutable std::atomic<CurrentThread::ThreadID> m_SafeLockHolder{};
    mutable uint32_t m_SafeLockCount = 0; // of the thread that holds the lock

    // Guarded by the store's lock, for changes
    std::atomic<const RemoteConfigValueMap*> m_SectionMap{nullptr};
    std::atomic<bool> m_WasLastUpdatedFromServer{false};
    Completion m_LastCompletion = {};

    MainThreadTasks<RemoteConfigSettings> m_Tasks{*this};
};
