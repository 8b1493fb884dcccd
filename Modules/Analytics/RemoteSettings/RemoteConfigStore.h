#pragma once

#include "Modules/Analytics/RemoteSettings/RemoteConfigValue.h"
#include "Runtime/Core/CallbackArray.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/Threads/Mutex.h"

#include <atomic>
#include <map>
#include <memory>

/// The configuration that the server sent last: a JSON object, whose members are sections.
///
/// Parts of the engine listen for their own section, and read it from the document:
///
///     store->AddSectionListener("connect", &OnConnectSection, this);
///     static void OnConnectSection(void* self, const core::string& key, JSONRead& document, bool fromServer, bool
///     isThere)
///
/// Scripts see the same as a tree of values, through RemoteConfigSettings. Hold the lock for as long as you look into
/// it: the next configuration replaces it whole, from any thread.
///
///     Mutex::AutoLock lock(store->GetLock());
///     const RemoteConfigValueMap* prefs = store->GetTopMap().GetSafeMap("prefs");
///
/// The service has the first reference, and every view one of its own.
class RemoteConfigStore
{
public:
    using SectionListener = void (*)(void* userData, const core::string& key, JSONRead& document, bool fromServer,
                                     bool isThere);
    using BeforeFetchListener = void (*)(void* userData);
    using UpdateCompletedListener = void (*)(void* userData, bool fromServer, bool hasChanged, int32_t responseCode);

    /// The store begins with one reference.
    RemoteConfigStore() = default;
    RemoteConfigStore(const RemoteConfigStore&) = delete;

    void Retain() { ++m_ReferenceCount; }
    void Release();

    // All listeners are told under the lock, which any thread may hold: nobody is told any more once it has been
    // removed.

    /// The listener is called whenever the text is a new one, in the order of the keys.
    void AddSectionListener(core::string_ref key, SectionListener listener, void* userData);
    void RemoveSectionListener(core::string_ref key, SectionListener listener, void* userData);
    /// The listener is called right before the server is asked.
    void AddBeforeFetchListener(BeforeFetchListener listener, void* userData);
    void RemoveBeforeFetchListener(BeforeFetchListener listener, void* userData);
    /// The listener is called after every answer, also when it brought nothing new.
    void AddUpdateCompletedListener(UpdateCompletedListener listener, void* userData);
    void RemoveUpdateCompletedListener(UpdateCompletedListener listener, void* userData);

    void NotifyBeforeFetch();

    /// Any thread. The same text again changes nothing. Without one, the listeners are told, and that is all.
    void ApplyResponse(const core::string& text, bool fromServer, bool isTextAvailable, int32_t responseCode);
    /// Makes the next text count as new, whatever it is.
    void ForgetLastResponse();

    /// Recursive.
    Mutex& GetLock() { return m_Lock; }
    const RemoteConfigValueMap& GetTopMap() const { return m_TopMap; }
    /// Whether the present settings came from the server in this run. Returns false for those that were kept from an
    /// earlier one.
    bool WasLastUpdatedFromServer() const { return m_WasLastUpdatedFromServer; }

private:
    using SectionListeners = CallbackArray<const core::string&, JSONRead&, bool, bool>;

    ~RemoteConfigStore() = default;
    void Rebuild(const core::string& text, bool fromServer);

    std::map<core::string, std::unique_ptr<SectionListeners>, std::less<>> m_SectionListeners;
    CallbackArray<> m_BeforeFetch = {};
    CallbackArray<bool, bool, int32_t> m_UpdateCompleted = {};
    Hash128 m_LastResponse;
    RemoteConfigValueMap m_TopMap;
    std::atomic<int32_t> m_ReferenceCount{1};
    Mutex m_Lock; // guards everything but the reference count
    std::atomic<bool> m_WasLastUpdatedFromServer{false};
};
