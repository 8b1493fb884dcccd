#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GameCode/Component.h"
#include "Runtime/Math/Float4.h"
#include "Runtime/Modules/PhysicsQueryInterface.h"

class ParticleSystemUpdateContext;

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

    /// Finds the colliders, for the jobs of an update.
    void Prepare(ParticleSystemUpdateContext& context);
    /// `steps`: for each lane of a group. `isStep`: all particles, and not new ones alone.
    void Update(ParticleSystemUpdateContext& context, size_t first, size_t end, Float4 steps, bool isStep);

    Action inside;
    Action outside;
    Action enter;
    Action exit;
    ParticleTriggerMode colliderQueryMode; ///< what scripts learn of the colliders
    float radiusScale;
    dynamic_array<PPtr<Component>> primitives{kMemParticles};

private:
    bool NeedsHistory() const { return enter == Action::kCallback || exit != Action::kIgnore; }
    void TellOfEvents(ParticleSystemUpdateContext& context, size_t first, std::span<const ParticleTriggerSweeps> sweeps,
                      size_t end) const;
    void LeaveAll(ParticleSystemUpdateContext& context, size_t end) const;
    template <class TransferFunction>
    void ReadOldLayout(TransferFunction& transfer);
};
