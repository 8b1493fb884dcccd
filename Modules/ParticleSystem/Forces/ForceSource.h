#pragma once

#include "Modules/ParticleSystem/ParticleSystemForceField.h"
#include "Runtime/Math/Matrix4x4f.h"

/// A force field, as the jobs of one update see it.
struct ParticleForceSource
{
    Matrix4x4f localToWorld;
    SharedObjectRef<const ParticleSystemForceFieldParameters> parameters;
};
