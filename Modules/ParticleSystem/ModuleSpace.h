#pragma once

#include "Modules/ParticleSystem/ParticleSystemMainSettings.h"
#include "Modules/ParticleSystem/ParticleSystemRuntimeState.h"

// These convert a module's vectors. A module may have them in the world or in the emitter's space, whatever space the
// particles are in.

/// The matrices that lead from the module's space into that of the simulation, and back.
struct ModuleSpaceMatrices
{
    Matrix4x4f toSimulation = Matrix4x4f::identity;
    Matrix4x4f fromSimulation = Matrix4x4f::identity;
    bool isConverting = false;
};

inline ModuleSpaceMatrices GetModuleSpaceMatrices(const ParticleSystemMainSettings& settings,
                                                  const ParticleSystemRuntimeState& state, bool isModuleInWorld)
{
    Matrix4x4f localToWorld = state.localToWorld, worldToLocal = state.worldToLocal;
    bool isInWorld = settings.IsInWorldSpace();
    if (settings.simulationSpace == ParticleSystemSimulationSpace::kCustom)
    {
        isInWorld = true; // the custom space stands for the world
        localToWorld = state.emitterToSimulation;
        if (!Matrix4x4f::Invert3DAffine(localToWorld, worldToLocal))
            return {};
    }
    if (isInWorld == isModuleInWorld)
        return {};
    return isInWorld ? ModuleSpaceMatrices{localToWorld, worldToLocal, true}
                     : ModuleSpaceMatrices{worldToLocal, localToWorld, true};
}

/// The matrix that takes a module's forces to the particles. The emitter's scale makes them larger.
inline Matrix3x3f GetForceSpaceMatrix(const ParticleSystemMainSettings& settings,
                                      const ParticleSystemRuntimeState& state, bool isModuleInWorld)
{
    Matrix3x3f matrix = Matrix3x3f::identity;
    if (settings.IsInWorldSpace() && !isModuleInWorld)
        return Matrix3x3f(state.localToWorld);
    if (isModuleInWorld)
    {
        if (!settings.IsInWorldSpace())
            matrix = Matrix3x3f(state.worldToLocal);
        matrix.Scale(state.emitterScale);
    }
    return matrix;
}

/// Takes a normal into another space. `back` leads from there to here: where one axis is longer than the others,
/// surfaces lean another way than directions do.
inline Vector3f TransformNormal(const Matrix4x4f& back, const Vector3f& normal)
{
    const Vector3f there(Dot(back.GetAxis(0), normal), Dot(back.GetAxis(1), normal), Dot(back.GetAxis(2), normal));
    return NormalizeSafe(there, Vector3f(0, 0, 1));
}
