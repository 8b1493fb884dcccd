#include "Modules/Animation/Clips/AssetChangeListener.h"

#include <utility>

void AssetChangeListener::Connect(AssetChangeListenerList& list, Callback callback, void* userData)
{
    Disconnect();
    m_List = &list;
    m_Callback = callback;
    m_UserData = userData;
    list.m_Listeners.push_back(this);
}

void AssetChangeListener::Disconnect()
{
    if (AssetChangeListenerList* list = std::exchange(m_List, nullptr))
        erase(list->m_Listeners, this);
}

void AssetChangeListenerList::Notify(AssetChange change)
{
    const dynamic_array<AssetChangeListener*> listeners = m_Listeners;
    for (AssetChangeListener* listener : listeners)
        if (contains(m_Listeners, listener))
            listener->m_Callback(listener->m_UserData, change);
}

void AssetChangeListenerList::Release()
{
    while (!m_Listeners.empty())
    {
        AssetChangeListener* listener = m_Listeners.front();
        listener->Disconnect();
        listener->m_Callback(listener->m_UserData, kAssetCleanedUp);
    }
}
