#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Runtime/BaseClasses/PPtr.h"

class Transform;

enum class ParticleSystemStopAction : int32_t
{
    kNone,
    kDisable, ///< switches the game object off
    kDestroy,
    kCallback ///< "OnParticleSystemStopped"
};

/// The space whose movement particles share.
enum class ParticleSystemSimulationSpace : int32_t
{
    kLocal, ///< the emitter's
    kWorld, ///< nobody's
    kCustom
};

/// The transforms whose scale counts.
enum class ParticleSystemScalingMode : int32_t
{
    kHierarchy, ///< that of all parents, too
    kLocal,
    kShape ///< scales where particles start, but not their size and speed
};

/// The source of a moving emitter's velocity.
enum class ParticleSystemEmitterVelocityMode : int32_t
{
    kTransform,
    kRigidbody, ///< like kTransform if there is none
    kCustom
};

/// The behaviour of a system that no camera sees.
enum class ParticleSystemCullingMode : int32_t
{
    kAutomatic, ///< rests if it can tell later what it would have done, else goes on
    kPauseAndCatchup,
    kPause,
    kAlwaysSimulate
};

/// The ways in which particles end.
enum class ParticleSystemRingBufferMode : int32_t
{
    kDisabled, ///< they die
    kPauseUntilReplaced,
    kLoopUntilReplaced
};

struct MainSettings
{
    static constexpr SettingRange<float> kLengthRange = {0.05F, 100000};
    static constexpr SettingRange<float> kSpeedRange = {0, 100};

    MinMaxCurve startDelay{0};
    float lengthInSec = 5;
    float simulationSpeed = 1;
    uint32_t randomSeed = 0;
    bool autoRandomSeed = true; ///< a new one for each start
    bool looping = true;
    bool prewarm = false;
    bool playOnAwake = true;
    bool useUnscaledTime = false;
    ParticleSystemEmitterVelocityMode emitterVelocityMode = ParticleSystemEmitterVelocityMode::kRigidbody;
    ParticleSystemStopAction stopAction = ParticleSystemStopAction::kNone;
    ParticleSystemCullingMode cullingMode = ParticleSystemCullingMode::kAutomatic;
    ParticleSystemSimulationSpace simulationSpace = ParticleSystemSimulationSpace::kLocal;
    ParticleSystemScalingMode scalingMode = ParticleSystemScalingMode::kLocal;
    PPtr<Transform> customSimulationSpace;
    ParticleSystemRingBufferMode ringBufferMode = ParticleSystemRingBufferMode::kDisabled;
    Vector2f ringBufferLoopRange = {0, 1}; ///< the part of a life that is repeated, from 0 to 1
};

/// The settings of a particle system as a whole. Those of new particles are the InitialModule's. In files they are the
/// component's own, without a node for themselves.
class ParticleSystemMainSettings final : public ParticleSystemModule<ParticleSystemMainSettings, MainSettings>
{
public:
    static constexpr int16_t kVersion = 8;
    static constexpr bool kKeepsSameValues = true;
    template <class TransferFunction>
    void ReadOldLayout(TransferFunction& transfer);

    /// Resets all settings but the custom space.
    void Reset() { ResetAllBut(customSimulationSpace); }
    void CheckConsistency();

    bool IsInWorldSpace() const { return simulationSpace == ParticleSystemSimulationSpace::kWorld; }
};
