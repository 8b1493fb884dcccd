#pragma once

#include "Runtime/Logging/LogEntry.h"

#include <atomic>
#include <cstdint>

constexpr uint32_t kMaxCallback = 128;

/// A list of functions that its owner calls at one defined moment:
///
///     CallbackArray<> frameEnded;
///     frameEnded.Register(&FlushUploads);
///     frameEnded.Register(&Texture::FrameEnded, texture);
///     frameEnded.Invoke();
///
/// Callbacks run in the order of their registration. Inside one, the list may be changed: what is added runs in the
/// same pass, what is removed does not run any more. It may also be invoked again. Several threads may invoke the list
/// at once as long as none changes it.
///
/// All zero is the empty list, so that it works before its own constructor would have run.
template <class... Arguments>
class CallbackArray
{
public:
    using Callback = void (*)(Arguments...);
    using UserDataCallback = void (*)(void* userData, Arguments...);

    void Register(Callback callback, void* userData = nullptr)
    {
        Add(reinterpret_cast<void*>(callback), userData, false);
    }
    void Register(UserDataCallback callback, void* userData) { Add(reinterpret_cast<void*>(callback), userData, true); }

    /// Removes the first entry with this callback and user data.
    void Unregister(Callback callback, void* userData = nullptr)
    {
        Remove(reinterpret_cast<void*>(callback), userData);
    }
    void Unregister(UserDataCallback callback, void* userData) { Remove(reinterpret_cast<void*>(callback), userData); }

    bool IsRegistered(Callback callback, void* userData = nullptr) const
    {
        return Find(reinterpret_cast<void*>(callback), userData) < m_Count;
    }

    void Invoke(Arguments... arguments)
    {
        std::atomic_ref depth(m_InvocationDepth);
        ++depth;
        for (uint32_t i = 0; i < m_Count; ++i)
        {
            const Entry entry = m_Entries[i];
            if (!entry.callback)
                continue;
            if (entry.takesUserData)
                reinterpret_cast<UserDataCallback>(entry.callback)(entry.userData, arguments...);
            else
                reinterpret_cast<Callback>(entry.callback)(arguments...);
        }
        if (--depth == 0 && m_NeedsCompaction)
            Compact();
    }

    uint32_t GetCount() const { return m_Count; }

private:
    struct Entry
    {
        void* callback; // null: removed during the present invocation
        void* userData;
        bool takesUserData;
    };

    void Add(void* callback, void* userData, bool takesUserData)
    {
        if (m_Count == kMaxCallback)
            LogError("Callback registration failed. Increase kMaxCallback.");
        else
            m_Entries[m_Count++] = {callback, userData, takesUserData};
    }

    uint32_t Find(void* callback, void* userData) const
    {
        uint32_t index = 0;
        while (index < m_Count && (m_Entries[index].callback != callback || m_Entries[index].userData != userData))
            ++index;
        return index;
    }

    void Remove(void* callback, void* userData)
    {
        const uint32_t index = Find(callback, userData);
        if (index == m_Count)
            return;
        m_Entries[index] = {};
        if (m_InvocationDepth > 0)
            m_NeedsCompaction = true;
        else
            Compact();
    }

    void Compact()
    {
        uint32_t kept = 0;
        for (uint32_t i = 0; i < m_Count; ++i)
            if (m_Entries[i].callback)
                m_Entries[kept++] = m_Entries[i];
        m_Count = kept;
        m_NeedsCompaction = false;
    }

    Entry m_Entries[kMaxCallback];
    uint32_t m_Count;
    uint32_t m_InvocationDepth;
    bool m_NeedsCompaction;
};
