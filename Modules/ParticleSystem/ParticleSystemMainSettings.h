#pragma once

#include "Modules/ParticleSystem/MinMaxCurve.h"
#include "Runtime/BaseClasses/PPtr.h"

class Transform;

enum class ParticleSystemStopAction : int32_t
{
    kNone,
    kDisable, ///< the game object
    kDestroy,
    kCallback ///< "OnParticleSystemStopped"
};

/// Whose movement particles share.
enum class ParticleSystemSimulationSpace : int32_t
{
    kLocal, ///< the emitter's
    kWorld, ///< nobody's
    kCustom
};

/// Which scale counts.
enum class ParticleSystemScalingMode : int32_t
{
    kHierarchy, ///< that of all parents, too
    kLocal,
    kShape ///< where particles start, but not their size and speed
};

/// Where a moving emitter's velocity comes from.
enum class ParticleSystemEmitterVelocityMode : int32_t
{
    kTransform,
    kRigidbody, ///< as above without one
    kCustom
};

/// What a system does that no camera sees.
enum class ParticleSystemCullingMode : int32_t
{
    kAutomatic, ///< rests if it can tell later what it would have done, else goes on
    kPauseAndCatchup,
    kPause,
    kAlwaysSimulate
};

/// What happens to particles at the end of their life.
enum class ParticleSystemRingBufferMode : int32_t
{
    kDisabled, ///< they die
    kPauseUntilReplaced,
    kLoopUntilReplaced
};

/// The settings of a particle system as a whole. Those of new particles are the InitialModule's.
class ParticleSystemMainSettings
{
public:
    static constexpr SettingRange<float> kLengthRange = {0.05f, 100000};
    static constexpr SettingRange<float> kSpeedRange = {0, 100};

    ParticleSystemMainSettings() { Reset(); }

    /// All but the custom space.
    void Reset();
    void CheckConsistency();

    /// The fields of the component, without a node of their own.
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    bool IsInWorldSpace() const { return simulationSpace == ParticleSystemSimulationSpace::kWorld; }

    MinMaxCurve startDelay{0};
    float lengthInSec;
    float simulationSpeed;
    uint32_t randomSeed;
    bool autoRandomSeed; ///< a new one for each start
    bool looping;
    bool prewarm;
    bool playOnAwake;
    bool useUnscaledTime;
    ParticleSystemEmitterVelocityMode emitterVelocityMode;
    ParticleSystemStopAction stopAction;
    ParticleSystemCullingMode cullingMode;
    ParticleSystemSimulationSpace simulationSpace;
    ParticleSystemScalingMode scalingMode;
    PPtr<Transform> customSimulationSpace;
    ParticleSystemRingBufferMode ringBufferMode;
    Vector2f ringBufferLoopRange; ///< the part of a life that is repeated, from 0 to 1
};
