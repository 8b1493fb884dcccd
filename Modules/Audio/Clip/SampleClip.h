#pragma once

#include "Runtime/BaseClasses/NamedObject.h"

/// The base of all clips of samples, for references to any of them.
class SampleClip : public NamedObject
{
    DECLARE_NATIVE_CLASS(SampleClip, NamedObject, 271)

public:
    using NamedObject::NamedObject;

    // The order of the virtual operations is part of the engine's interface.
    virtual uint32_t GetLoadState() const { return 0; } ///< a SoundHandle::LoadState
    virtual void ScriptReleaseHook() {}                 ///< scripts are about to go
};
