#pragma once

#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Threads/Mutex.h"

#include <atomic>

/// The script classes and methods that one module of the engine needs. They are looked up when somebody first asks, and
/// again whenever scripts are set up again:
///
///     struct AudioScriptingClasses
///     {
///         void Find() { playable = FindScriptingClassOrError("QuarnEngine.AudioModule.dll", ...); }
///         ScriptingClassPtr playable;
///     };
///     ScriptingClassTable<AudioScriptingClasses>::Get().playable
///
/// Any thread may ask, and sees the table only when it is complete.
template <class Classes>
class ScriptingClassTable
{
public:
    static const Classes& Get()
    {
        if (!s_IsFilled.load(std::memory_order_acquire)) [[unlikely]]
        {
            Fill();
            RegisterScriptingClassCacheCallbacks(&Fill, &Clear);
        }
        return s_Classes;
    }

private:
    static void Fill()
    {
        Mutex::AutoLock lock(s_Lock);
        if (s_IsFilled || s_IsFilling) // what is missing is logged, and the log asks scripts where it happened
            return;
        s_IsFilling = true;
        s_Classes.Find();
        s_IsFilling = false;
        s_IsFilled = true;
    }
    static void Clear()
    {
        s_IsFilled = false;
        s_Classes = {};
    }

    static inline Classes s_Classes = {};
    static inline std::atomic<bool> s_IsFilled{false};
    static inline Mutex s_Lock;
    static inline bool s_IsFilling = false; // by the thread that has the lock
};
