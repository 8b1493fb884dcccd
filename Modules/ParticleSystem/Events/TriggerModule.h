#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GameCode/Component.h"
#include "Runtime/Modules/PhysicsQueryInterface.h"

/// Does something to particles that are in colliders, enter or leave them.
class TriggerModule final : public ParticleSystemModule
{
public:
    enum class Action : int32_t
    {
        kIgnore,
        kKill,
        kCallback
    };

    static const char* GetTypeString() { return "TriggerModule"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    TriggerModule() { Reset(); }

    void Reset() override;

    Action inside;
    Action outside;
    Action enter;
    Action exit;
    ParticleTriggerMode colliderQueryMode; ///< what scripts learn of the colliders
    float radiusScale;
    dynamic_array<PPtr<Component>> primitives{kMemParticles};

private:
    template <class TransferFunction>
    void ReadOldLayout(TransferFunction& transfer);
};
