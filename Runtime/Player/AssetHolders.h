#pragma once

#include "Runtime/Core/HashSet.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Player/UnusedAssets.h"
#include "Runtime/Threads/Mutex.h"

/// Things that are no objects of the engine, and that name assets: nobody else may know these, so they stay in memory
/// as long as their holders do.
///
///     static AssetHolders<GUIStyle> s_Styles([](const GUIStyle& style, dynamic_array<int32_t>& instanceIDs)
///                                            { instanceIDs.push_back(style.m_Font.instanceID); });
///     ... return s_Styles.Add(new GUIStyle);
///     ... s_Styles.Remove(style); delete style;
///
/// Any thread may add and remove: the scripts' collector has its own, and so do those who carry commands out.
template <class T>
class AssetHolders
{
public:
    using AppendAssets = void (*)(const T& holder, dynamic_array<int32_t>& instanceIDs);
    explicit AssetHolders(AppendAssets appendAssets) : m_AppendAssets(appendAssets), m_Record(&Begin, &End, 0, this) {}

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
    /// The function may neither add nor remove any.
    template <class Function>
    void ForEach(const Function& function)
    {
        Mutex::AutoLock lock(m_Mutex); // none of them ends meanwhile
        for (T* const holder : m_Holders)
            function(*holder);
    }

private:
    static void Begin(void* self) { GetGCRootCallbacks().Register(&AppendAll, self); }
    static void End(void* self)
    {
        GetGCRootCallbacks().Unregister(&AppendAll, self);
        auto& holders = *static_cast<AssetHolders*>(self);
        Mutex::AutoLock lock(holders.m_Mutex);
        holders.m_Holders.clear_dealloc(); // some outlive the engine
    }
    static void AppendAll(void* self, dynamic_array<int32_t>& instanceIDs)
    {
        auto& holders = *static_cast<AssetHolders*>(self);
        holders.ForEach([&](const T& holder) { holders.m_AppendAssets(holder, instanceIDs); });
    }

    const AppendAssets m_AppendAssets;
    Mutex m_Mutex; // guards m_Holders
    core::hash_set<T*> m_Holders{kMemUtility};
    InitializeCleanupRecord m_Record;
};
