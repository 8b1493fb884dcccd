#pragma once

#include "Runtime/Modules/ModuleInterfaces.h"

/// What the player wants of the sound.
class AudioModuleInterface
{
public:
    virtual void SetPaused(bool paused) = 0;
    virtual void PlayerQuits() = 0;
    virtual bool HasDevice() = 0;

protected:
    ~AudioModuleInterface() = default;
};
