/*
 * Wraps the runtime's GC handles. A strong one also stores the object's address, so resolving it
 * needs no runtime call, while a weak one is looked up through the runtime each time.
 */
#include "Runtime/Mono/ScriptingGCHandle.h"

#include "Runtime/Mono/TrenoxFunctions.h"

void ScriptingGCHandle::AcquireStrong(ScriptingObjectPtr object)
{
    m_Handle = object ? trenox_gchandle_new(object, true) : 0;
    std::atomic_ref(m_KeptAlive).store(object, std::memory_order_release);
}

void ScriptingGCHandle::AcquireWeak(ScriptingObjectPtr object)
{
    m_Handle = object ? trenox_gchandle_new_weakref(object, false) : 0;
    m_KeptAlive = nullptr;
}

// Leaves both fields as they were; ReleaseAndClear is for handles that are used afterwards.
void ScriptingGCHandle::Release()
{
    if (m_Handle != 0)
        trenox_gchandle_free(uint32_t(m_Handle));
}

void ScriptingGCHandle::ReleaseAndClear()
{
    Release();
    m_Handle = 0;
    m_KeptAlive = nullptr;
}

bool ScriptingGCHandle::HasTarget() const
{
    return m_Handle != 0 && trenox_gchandle_get_target(uint32_t(m_Handle));
}

ScriptingObjectPtr ScriptingGCHandle::ResolveWeak() const
{
    return m_Handle != 0 ? trenox_gchandle_get_target(uint32_t(m_Handle)) : nullptr;
}
