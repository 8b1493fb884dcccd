/*
 * Gives scripts a view of one section of the remote configuration, found in the store by its key.
 * Attach registers listeners and looks the section up, and each update looks it up again, since
 * the view keeps only a pointer into the store. Listeners don't call scripts about updates
 * themselves but schedule tasks for the main thread. The getters go through ReadSection, which
 * holds the store's lock while it reads. Detach ends all this and makes the getters return their
 * defaults.
 */
#include "Modules/Analytics/RemoteSettings/RemoteConfigSettings.h"

#include "Modules/Analytics/AnalyticsScriptingClasses.h"
#include "Modules/Analytics/RemoteSettings/RemoteConfigRead.h"
#include "Runtime/Mono/Scripting.h"

RemoteConfigSettings::RemoteConfigSettings(core::string_ref key, ScriptingObjectPtr owner) : m_Key(key)
{
    // A weak handle: the view doesn't keep its script object alive, and NotifyUpdated has to check
    // whether it is still there.
    if (owner)
        m_Owner.AcquireWeak(owner);
}

RemoteConfigSettings::~RemoteConfigSettings()
{
    // The order matters. Without listeners no new task is scheduled, Drop then waits for one that
    // runs on another thread, and only after that may the owner's handle go, which a task could
    // still resolve.
    Detach();
    m_Tasks.Drop();
    m_Owner.Release();
}

void RemoteConfigSettings::Attach(RemoteConfigStore& store)
{
    // A view that has a store keeps it. To change to another, call Detach first.
    if (m_Store)
        return;
    // This reference keeps the store alive for as long as m_Store points to it. Detach gives it
    // back.
    store.Retain();
    Mutex::AutoLock lock(store.GetLock());
    m_Store = &store;
    store.AddSectionListener(m_Key, &OnSectionUpdated, this);
    if (IsGlobal())
    {
        store.AddBeforeFetchListener(&OnBeforeFetch, this);
        store.AddUpdateCompletedListener(&OnUpdateCompleted, this);
    }
    // The section may have arrived before this view, so scripts hear of it now and not only at the
    // next update.
    FindSection();
}

void RemoteConfigSettings::Detach()
{
    if (!m_Store)
        return;
    // Kept apart from the member, which is cleared below while the store is still needed.
    RemoteConfigStore& store = *m_Store;
    {
        // The lock ends with this block, before Release: the store may go with its last reference,
        // and its mutex must not be held then.
        Mutex::AutoLock lock(store.GetLock());
        store.RemoveSectionListener(m_Key, &OnSectionUpdated, this);
        store.RemoveBeforeFetchListener(&OnBeforeFetch, this);
        store.RemoveUpdateCompletedListener(&OnUpdateCompleted, this);
        m_SectionMap = nullptr;
        m_Store = nullptr;
    }
    store.Release();
}

void RemoteConfigSettings::OnSectionUpdated(void* self, const core::string&, JSONRead&, bool, bool)
{
    // The arguments aren't needed, as the section is looked up afresh in the store's top map.
    static_cast<RemoteConfigSettings*>(self)->FindSection();
}

// Runs under the store's lock when Attach calls it, as ReadSection relies on that lock for
// m_SectionMap. If the section is missing the pointer becomes null, so reads give defaults, and
// scripts aren't told.
void RemoteConfigSettings::FindSection()
{
    m_SectionMap = m_Store->GetTopMap().GetSafeMap(m_Key);
    m_WasLastUpdatedFromServer = m_Store->WasLastUpdatedFromServer();
    if (m_SectionMap)
        m_Tasks.Schedule<&RemoteConfigSettings::NotifyUpdated>();
}

void RemoteConfigSettings::OnBeforeFetch(void*)
{
    // Called at once and not as a task, so scripts are done before the listener returns.
    CallAnalyticsScript(&AnalyticsScriptingClasses::RemoteSettings_RemoteSettingsBeforeFetchFromServer,
                        [](ScriptingInvocation&) {});
}

void RemoteConfigSettings::OnUpdateCompleted(void* userData, bool fromServer, bool hasChanged, int32_t responseCode)
{
    auto* const self = static_cast<RemoteConfigSettings*>(userData);
    // Only the latest result is kept. If two updates complete before the first task runs, both
    // tasks report the second.
    self->m_LastCompletion = {fromServer, hasChanged, responseCode};
    self->m_Tasks.Schedule<&RemoteConfigSettings::NotifyUpdateCompleted>();
}

/// Scripts may destroy the view meanwhile.
void RemoteConfigSettings::NotifyUpdated()
{
    // Copied so that nothing of this object is needed once the script runs.
    const bool fromServer = m_WasLastUpdatedFromServer;
    if (IsGlobal())
        return CallAnalyticsScript(&AnalyticsScriptingClasses::RemoteSettings_RemoteSettingsUpdated,
                                   [&](ScriptingInvocation& call) { call.AddBoolean(fromServer); });
    // If the script object has been collected, nobody is left to tell.
    if (const ScriptingObjectPtr owner = m_Owner.Resolve())
        CallAnalyticsScript(&AnalyticsScriptingClasses::RemoteConfigSettings_RemoteConfigSettingsUpdated,
                            [&](ScriptingInvocation& call)
                            {
                                call.AddObject(owner);
                                call.AddBoolean(fromServer);
                            });
}

void RemoteConfigSettings::NotifyUpdateCompleted()
{
    // The three values are copied under the lock so that they belong to the same update. It is
    // released before the call, so the script doesn't run with the store locked.
    UseSafeLock();
    const Completion completion = m_LastCompletion;
    ReleaseSafeLock();
    CallAnalyticsScript(&AnalyticsScriptingClasses::RemoteSettings_RemoteSettingsUpdateCompleted,
                        [&](ScriptingInvocation& call)
                        {
                            call.AddBoolean(completion.fromServer);
                            call.AddBoolean(completion.hasChanged);
                            call.AddInt(completion.responseCode);
                        });
}

// The common path of the getters. Without a store or a section it returns the default. Otherwise
// it calls read under the lock, and the result has to be a copy, as the section may change or go
// once the lock is released.
template <class Result, class Read>
Result RemoteConfigSettings::ReadSection(const Result& defaultValue, Read read) const
{
    if (!m_Store)
        return defaultValue;
    Mutex::AutoLock lock(m_Store->GetLock());
    // Read only after locking, because an update can replace the pointer.
    const RemoteConfigValueMap* const section = m_SectionMap;
    return section ? read(*section) : defaultValue;
}

int64_t RemoteConfigSettings::GetNumber(const core::string& key, int64_t defaultValue) const
{
    return ReadSection(defaultValue,
                       [&](const RemoteConfigValueMap& section) { return section.GetSafeNumber(key, defaultValue); });
}

double RemoteConfigSettings::GetFloat(const core::string& key, double defaultValue) const
{
    return ReadSection(defaultValue,
                       [&](const RemoteConfigValueMap& section) { return section.GetSafeFloat(key, defaultValue); });
}

core::string RemoteConfigSettings::GetString(const core::string& key, const core::string& defaultValue) const
{
    return ReadSection(defaultValue, [&](const RemoteConfigValueMap& section)
                       { return section.GetSafeStringValue(key, defaultValue); });
}

bool RemoteConfigSettings::HasKey(const core::string& key) const
{
    // True for a value of any kind, also one that GetNumber or GetString can't use.
    return ReadSection(false, [&](const RemoteConfigValueMap& section) { return section.Find(key) != nullptr; });
}

int32_t RemoteConfigSettings::GetCount() const
{
    return ReadSection(0, [](const RemoteConfigValueMap& section) { return int32_t(section.size()); });
}

dynamic_array<core::string> RemoteConfigSettings::GetKeys() const
{
    return ReadSection(dynamic_array<core::string>(),
                       [](const RemoteConfigValueMap& section) { return section.GetKeys(); });
}

// Fills the given object, or a new one of the class, from the section or from the map under the
// key. It all happens inside ReadSection, so the map stays unchanged while RemoteConfigRead walks
// it.
ScriptingObjectPtr RemoteConfigSettings::GetAsScriptingObject(ScriptingClassPtr scriptClass, ScriptingObjectPtr object,
                                                              const core::string& key) const
{
    const auto read = [&](const RemoteConfigValueMap& section) -> ScriptingObjectPtr
    {
        const RemoteConfigValueMap* const map = key.empty() ? &section : section.GetSafeMap(key);
        // Without a map, or for an array class, the caller gets back what it passed in, untouched.
        if (!map || (scriptClass && scripting_class_get_rank(scriptClass) != 0))
            return object;
        // An object that was passed in is filled in place, and the class alone leads to a new one.
        // With neither there is nothing to fill.
        const ScriptingObjectPtr target =
            object || !scriptClass ? object : CreateScriptingObjectConstructed(scriptClass);
        if (!target)
            return nullptr;
        // An object of another class has other fields.
        const ScriptingClassPtr ownClass = scripting_object_get_class(target);
        const bool isOfClass = scriptClass && scripting_class_is_subclass_of(ownClass, scriptClass);
        // If the object's class derives from the requested one, the requested class decides which
        // fields are read. Otherwise the object's own class does.
        RemoteConfigRead(*map).ReadObject(target, isOfClass ? scriptClass : ownClass);
        return target;
    };
    return ReadSection(object, read);
}

// Lets a caller hold the store's lock over several reads, so that they all see the same
// configuration. Calls may nest on one thread: two of them raise the count to 2 and need two
// releases.
void RemoteConfigSettings::UseSafeLock() const
{
    if (!m_Store)
        return;
    m_Store->GetLock().Lock();
    // Holder and count are written only while the lock is held.
    m_SafeLockHolder = CurrentThread::GetID();
    ++m_SafeLockCount;
}

void RemoteConfigSettings::ReleaseSafeLock() const
{
    // A release from a thread that doesn't hold the lock does nothing.
    if (!m_Store || m_SafeLockHolder != CurrentThread::GetID())
        return;
    // The last release also forgets the holder, so that a surplus one is ignored. Both fields
    // change before Unlock, since another thread may take the lock right after it.
    if (--m_SafeLockCount == 0)
        m_SafeLockHolder = CurrentThread::ThreadID();
    m_Store->GetLock().Unlock();
}
