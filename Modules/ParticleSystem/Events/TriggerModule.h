#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GameCode/Component.h"
#include "Runtime/Math/Float4.h"
#include "Runtime/Modules/PhysicsQueryInterface.h"

class ParticleSystemUpdateContext;

struct TriggerSettings
{
    enum class Action : int32_t
    {
        kIgnore,
        kKill,
        kCallback
    };

    bool enabled = false;
    Action inside = Action::kKill;
    Action outside = Action::kIgnore;
    Action enter = Action::kIgnore;
    Action exit = Action::kIgnore;
    ParticleTriggerMode colliderQueryMode = kMeetAnyCollider; ///< what scripts learn of the colliders
    float radiusScale = 1;
    dynamic_array<PPtr<Component>> primitives{kMemParticles};
};

/// Does something to particles that are in colliders, enter or leave them.
class TriggerModule final : public ParticleSystemModule<TriggerModule, TriggerSettings>
{
public:
    static const char* GetTypeString() { return "TriggerModule"; }
    static constexpr int16_t kVersion = 2;
    template <class TransferFunction>
    void ReadOldLayout(TransferFunction& transfer);

    /// Finds the colliders, for the jobs of an update.
    void Prepare(ParticleSystemUpdateContext& context);
    /// Finds the events of a step. `steps` has a time step for each lane of a group. With `isStep`, the range has all
    /// particles, not only new ones.
    void Update(ParticleSystemUpdateContext& context, size_t first, size_t end, Float4 steps, bool isStep);

private:
    bool NeedsHistory() const { return enter == Action::kCallback || exit != Action::kIgnore; }
    void TellOfEvents(ParticleSystemUpdateContext& context, size_t first, std::span<const ParticleTriggerSweeps> sweeps,
                      size_t end) const;
    void LeaveAll(ParticleSystemUpdateContext& context, size_t end) const;
};
