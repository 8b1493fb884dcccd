#include "Modules/Analytics/RemoteSettings/RemoteConfigStore.h"

#include "Runtime/Serialize/JSONDocument.h"

void RemoteConfigStore::Release()
{
    if (--m_ReferenceCount == 0)
        delete this;
}

void RemoteConfigStore::AddSectionListener(core::string_ref key, SectionListener listener, void* userData)
{
    Mutex::AutoLock lock(m_Lock);
    auto found = m_SectionListeners.find(key);
    if (found == m_SectionListeners.end())
        found = m_SectionListeners.emplace(core::string(key), std::make_unique<SectionListeners>()).first;
    found->second->Register(listener, userData);
}

void RemoteConfigStore::RemoveSectionListener(core::string_ref key, SectionListener listener, void* userData)
{
    Mutex::AutoLock lock(m_Lock);
    const auto found = m_SectionListeners.find(key);
    if (found != m_SectionListeners.end())
        found->second->Unregister(listener, userData);
}

void RemoteConfigStore::AddBeforeFetchListener(BeforeFetchListener listener, void* userData)
{
    Mutex::AutoLock lock(m_Lock);
    m_BeforeFetch.Register(listener, userData);
}

void RemoteConfigStore::RemoveBeforeFetchListener(BeforeFetchListener listener, void* userData)
{
    Mutex::AutoLock lock(m_Lock);
    m_BeforeFetch.Unregister(listener, userData);
}

void RemoteConfigStore::AddUpdateCompletedListener(UpdateCompletedListener listener, void* userData)
{
    Mutex::AutoLock lock(m_Lock);
    m_UpdateCompleted.Register(listener, userData);
}

void RemoteConfigStore::RemoveUpdateCompletedListener(UpdateCompletedListener listener, void* userData)
{
    Mutex::AutoLock lock(m_Lock);
    m_UpdateCompleted.Unregister(listener, userData);
}

void RemoteConfigStore::NotifyBeforeFetch()
{
    Mutex::AutoLock lock(m_Lock);
    m_BeforeFetch.Invoke();
}

void RemoteConfigStore::ApplyResponse(const core::string& text, bool fromServer, bool isTextAvailable,
                                      int32_t responseCode)
{
    Hash128 hash;
    if (isTextAvailable)
        hash.Append(text.data(), text.size());

    Mutex::AutoLock lock(m_Lock);
    const bool hasChanged = isTextAvailable && hash != m_LastResponse;
    if (hasChanged)
    {
        m_LastResponse = hash;
        Rebuild(text, fromServer);
    }
    m_UpdateCompleted.Invoke(fromServer, hasChanged, responseCode);
}

void RemoteConfigStore::ForgetLastResponse()
{
    Mutex::AutoLock lock(m_Lock);
    m_LastResponse.Reset();
}

void RemoteConfigStore::Rebuild(const core::string& text, bool fromServer)
{
    JSONRead document(text);
    m_WasLastUpdatedFromServer = fromServer;
    m_TopMap.clear();
    if (document.GetValue().IsObject())
        m_TopMap.FillFromJSON(document.GetValue());
    for (const auto& [key, listeners] : m_SectionListeners) // one that is added meanwhile may be told, too
        listeners->Invoke(key, document, fromServer, m_TopMap.Find(key) != nullptr);
}
