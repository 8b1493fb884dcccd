#pragma once

#include "Runtime/Mono/ScriptingGCHandle.h"

/// A native object that scripts hold through a wrapper object. From the moment when scripts get the wrapper, it stays
/// alive until the native object no longer needs it.
class ScriptingGCHandleOwner
{
public:
    ScriptingGCHandleOwner() = default;
    ScriptingGCHandleOwner(const ScriptingGCHandleOwner&) = delete;
    ScriptingGCHandleOwner& operator=(const ScriptingGCHandleOwner&) = delete;

    void SetScriptingObject(ScriptingObjectPtr wrapper) { m_Wrapper.AcquireStrong(wrapper); }
    void ReleaseScriptingObject()
    {
        if (m_Wrapper.HasHandle())
            m_Wrapper.ReleaseAndClear();
    }
    /// Returns null when scripts have none.
    ScriptingObjectPtr GetScriptingObject() const { return m_Wrapper.HasHandle() ? m_Wrapper.Resolve() : nullptr; }

protected:
    ~ScriptingGCHandleOwner() { ReleaseScriptingObject(); }

private:
    ScriptingGCHandle m_Wrapper;
};
