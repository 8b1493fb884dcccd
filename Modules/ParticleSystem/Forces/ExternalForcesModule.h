#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Runtime/BaseClasses/BitField.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Float4.h"

class ParticleSystemForceField;
class ParticleSystemUpdateContext;

struct ExternalForcesSettings
{
    /// The ways to choose the force fields.
    enum class Filter : int32_t
    {
        kLayerMask,
        kList, ///< no wind, either
        kLayerMaskAndList
    };

    bool enabled = false;
    MinMaxCurve multiplierCurve{1}; ///< over a particle's life
    Filter influenceFilter = Filter::kLayerMask;
    BitField influenceMask = {~0u};
    dynamic_array<PPtr<ParticleSystemForceField>> influenceList{kMemParticles};
};

/// Lets particles feel the force fields and the wind of the scene.
class ExternalForcesModule final : public ParticleSystemModule<ExternalForcesModule, ExternalForcesSettings>
{
public:
    static const char* GetTypeString() { return "ExternalForcesModule"; }
    static constexpr int16_t kVersion = 2;
    template <class TransferFunction>
    void ReadOldLayout(TransferFunction& transfer);

    /// Finds the force fields and wind zones, for the jobs of an update.
    void Prepare(ParticleSystemUpdateContext& context);
    /// Applies the forces. `steps` has a time step for each lane of a group.
    void Update(ParticleSystemUpdateContext& context, size_t first, size_t end, Float4 steps) const;

    /// Whether the field acts on the system at present.
    bool IsAffectedBy(const ParticleSystemForceField* field) const;

private:
    bool HasInLayers(const ParticleSystemForceField& field) const;
};
