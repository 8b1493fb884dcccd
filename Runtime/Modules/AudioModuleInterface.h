#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

/// What the player wants of the sound.
class AudioModuleInterface
{
public:
    virtual void SetPaused(bool paused) = 0;
    virtual void PlayerQuits() = 0;
    virtual void ScenesAreReplaced() = 0; ///< the objects of the old ones are about to go
    virtual bool HasDevice() = 0;

protected:
    ~AudioModuleInterface() = default;
};
