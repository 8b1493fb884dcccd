/*
 * Describes how the module's settings are stored under their names, and how data in the old layout
 * is read.
 */
#include "Modules/ParticleSystem/Forces/ExternalForcesModule.h"

#include "Modules/ParticleSystem/ParticleSettings.h"
#include "Modules/ParticleSystem/ParticleSystemForceField.h"

// The old layout had a single number, which becomes a constant curve, with 1 when it is missing.
template <class TransferFunction>
void ExternalForcesModule::ReadOldLayout(TransferFunction& transfer)
{
    multiplierCurve.Reset(MinMaxCurve::kConstant, TransferOld<float>(transfer, "multiplier", 1));
}

using M = ExternalForcesModule;
template <>
constexpr auto kSettings<M> = ParticleSettings{
    "ExternalForcesModule",
    Switch<M>(),
    Unscripted<&M::multiplierCurve, kNotNegative>{"multiplierCurve"},
    Setting<&M::influenceFilter, M::Filter::kLayerMaskAndList>{"influenceFilter"},
    Setting<&M::influenceMask>{"influenceMask"},
    Stored<&M::influenceList>{"influenceList"},
};
IMPLEMENT_PARTICLE_MODULE(ExternalForcesModule)
