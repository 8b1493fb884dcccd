#include "Runtime/Mono/ScriptingGCHandle.h"

#include "Runtime/Mono/TrenoxFunctions.h"

void ScriptingGCHandle::Acquire(ScriptingObjectPtr object, Weakness weakness)
{
    m_Weakness = weakness;
    if (!object)
    {
        m_Handle = 0;
        return;
    }
    m_Handle = weakness == kWeak ? trenox_gchandle_new_weakref(object, false) : trenox_gchandle_new(object, true);
    m_CachedObject = weakness == kWeak ? nullptr : object;
}

void ScriptingGCHandle::Release()
{
    if (m_Handle != 0)
        trenox_gchandle_free(uint32_t(m_Handle));
}

void ScriptingGCHandle::ReleaseAndClear()
{
    Release();
    m_Weakness = kNone;
    m_Handle = 0;
}

bool ScriptingGCHandle::HasTarget() const
{
    return m_Handle != 0 && trenox_gchandle_get_target(uint32_t(m_Handle));
}

ScriptingObjectPtr ScriptingGCHandle::ResolveWeak() const
{
    return m_Handle != 0 ? trenox_gchandle_get_target(uint32_t(m_Handle)) : nullptr;
}
