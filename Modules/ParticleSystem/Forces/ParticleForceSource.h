#pragma once

#include "Modules/ParticleSystem/ParticleSystemForceField.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Modules/WindModuleInterface.h"

/// A force field or a wind zone, as the jobs of one update see it.
struct ParticleForceSource
{
    Matrix4x4f localToWorld;
    SharedObjectRef<const ParticleSystemForceFieldParameters> parameters; ///< none: it is a wind zone

    // Only for wind zones
    WindZoneMode windMode = kDirectionalWind;
    float windStrength = 0;
    float windRadius = 0;
};
