#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

class AudioCustomFilter;
class AudioFilterDSP;
class MonoBehaviour;
class Object;

/// What the rest of the engine wants of the sound.
class AudioModuleInterface
{
public:
    virtual void SetPaused(bool paused) = 0;
    virtual void PlayerQuits() = 0;
    virtual void ScenesAreReplaced() = 0; ///< the objects of the old ones are about to go
    virtual bool HasDevice() = 0;

    // Scripts with an OnAudioFilterRead change the sound of a source or a listener next to them.
    virtual AudioCustomFilter* CreateCustomFilter(MonoBehaviour& script) = 0;
    virtual void DestroyCustomFilter(AudioCustomFilter* filter) = 0; ///< nothing happens for null
    /// The filter as a part of what that source or listener plays; null when it serves another one.
    virtual AudioFilterDSP* GetCustomFilterDSP(AudioCustomFilter& filter, Object& sourceOrListener) = 0;
    virtual void SetCustomFilterBypass(MonoBehaviour& script, bool isBypassed) = 0;

protected:
    ~AudioModuleInterface() = default;
};
