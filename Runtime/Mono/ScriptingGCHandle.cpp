#include "Runtime/Mono/ScriptingGCHandle.h"

// Provisional: there is no scripting runtime yet, so no handle ever holds an object.

void ScriptingGCHandle::Acquire(ScriptingObjectPtr object, Weakness weakness)
{
    m_Handle = 0;
    m_Weakness = weakness;
}

void ScriptingGCHandle::Release() {}

void ScriptingGCHandle::ReleaseAndClear()
{
    m_Weakness = kNone;
    m_Handle = 0;
}

bool ScriptingGCHandle::HasTarget() const
{
    return false;
}

ScriptingObjectPtr ScriptingGCHandle::ResolveWeak() const
{
    return nullptr;
}
