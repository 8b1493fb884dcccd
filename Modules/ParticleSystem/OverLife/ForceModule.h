#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Math/XorshiftRandom.h"

class ParticleBuffer;
class ParticleSystemMainSettings;
struct ParticleSystemRuntimeState;

struct ForceSettings
{
    bool enabled = false;
    MinMaxCurve x{0};
    MinMaxCurve y{0};
    MinMaxCurve z{0};
    bool inWorldSpace = false; ///< false: in the emitter's space
    bool randomizePerFrame = false;
};

/// Pushes all particles, over their life.
class ForceModule final : public ParticleSystemModule<ForceModule, ForceSettings>
{
public:
    static const char* GetTypeString() { return "ForceModule"; }

    /// Applies the force. `steps` has a time step for each lane of a group.
    void Update(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                ParticleBuffer& particles, size_t first, size_t end, Float4 steps);
    /// Moves all particles by as much as the force has moved them since their birth.
    void UpdateProcedural(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                          ParticleBuffer& particles) const;
    /// How far the force takes particles within a lifetime.
    MinMaxAABB CalculateBounds(float lifetime, const Matrix4x4f& worldToLocal) const;
    void ResetSeeds(uint32_t seed) { random.SetSeed(seed); }

    // These are only used while the system runs.
    XorshiftRandom4 random;
};
