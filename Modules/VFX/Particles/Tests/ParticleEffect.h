#pragma once

#include "GameData/StoredEffect.h"
#include "Modules/VFX/Data/VisualEffectInfo.h"
#include "Runtime/BaseClasses/Object.h"

using GameData::StoredEffect;

/// Its shaders may be objects that aren't stored. Those for lanterns lie beside this file.
struct ParticleEffect : GameData::ParticleEffect
{
    using GameData::ParticleEffect::ParticleEffect;

    using GameData::ParticleEffect::AddDeviceTask;
    GameData::Field& AddDeviceTask(uint32_t type, const Object& processor)
    {
        return AddDeviceTask(type, Refer(processor));
    }
    static GameData::ObjectRef Refer(const Object& object) { return {object.GetInstanceID(), 0}; }
};
