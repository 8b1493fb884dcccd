#pragma once

#include "Runtime/Core/HashSet.h"
#include "Runtime/Threads/Mutex.h"

/// Things of the engine that scripts hold, and that name assets: nobody else may know these, so they stay in memory as
/// long as their holders do.
///
///     static AssetHolders<GUIStyle> s_Styles;
///     ... return s_Styles.Add(new GUIStyle);                   // when a script makes one
///     ... s_Styles.Remove(style); delete style;                // any thread: the scripts' collector has its own
///     ... s_Styles.ForEach([&](const GUIStyle& style) { ... }) // among GetGCRootCallbacks()
template <class T>
class AssetHolders
{
public:
    T* Add(T* holder)
    {
        Mutex::AutoLock lock(m_Mutex);
        m_Holders.insert(holder);
        return holder;
    }
    void Remove(T* holder)
    {
        Mutex::AutoLock lock(m_Mutex);
        m_Holders.erase(holder);
    }
    /// At the end of the engine. Some holders outlive it.
    void ForgetAll()
    {
        Mutex::AutoLock lock(m_Mutex);
        m_Holders.clear_dealloc();
    }
    /// None of them ends meanwhile.
    template <class Function>
    void ForEach(Function function)
    {
        Mutex::AutoLock lock(m_Mutex);
        for (const T* holder : m_Holders)
            function(*holder);
    }

private:
    Mutex m_Mutex; // guards m_Holders
    core::hash_set<T*> m_Holders{kMemUtility};
};
