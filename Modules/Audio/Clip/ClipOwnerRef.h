#pragma once

#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Mono/ScriptingGCHandle.h"
#include "Runtime/Threads/Mutex.h"

#include <atomic>

class AudioClip;

/// The part of a clip that its sounds know. They may outlive the clip, and functions of theirs may run on any thread
/// while it goes: therefore these never use the clip itself.
class ClipOwnerRef final : public SharedObject
{
public:
    ClipOwnerRef(MemLabelId label, AudioClip* owner) : SharedObject(label), clip(owner) {}

    /// The clip's script object. Null when there is none, or it is gone.
    ScriptingObjectPtr GetScriptObject()
    {
        Mutex::AutoLock lock(m_Lock);
        return m_ScriptObject.Resolve();
    }
    /// Sets the clip's script object. Clips need this if their samples come from scripts.
    void SetScriptObject(ScriptingObjectPtr object)
    {
        Mutex::AutoLock lock(m_Lock);
        m_ScriptObject.ReleaseAndClear();
        if (object)
            m_ScriptObject.AcquireWeak(object);
    }

    std::atomic<AudioClip*> clip; ///< for the main thread; others may only look whether it is null

private:
    ~ClipOwnerRef() override { m_ScriptObject.ReleaseAndClear(); }

    Mutex m_Lock;
    ScriptingGCHandle m_ScriptObject;
};
