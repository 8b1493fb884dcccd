/*
 * Finds the gravity that acts on a system and adds it to the velocities of its particles.
 * ApplyGravity asks GetGravity for the world's gravity, scales it by the modifier and the time
 * step, and then clears the velocities that modules add anew in each step. It therefore has to run
 * before those modules, such as InheritVelocityModule::Update. Particles are handled in groups of
 * four, so the arrays need room up to the next multiple of 4 behind the end.
 */
#include "Modules/ParticleSystem/Birth/InitialModule.h"
#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/ParticleSystemMainSettings.h"
#include "Modules/ParticleSystem/ParticleSystemRuntimeState.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/PhysicsModuleInterface.h"

#include <atomic>

/// The gravity for a game that lacks the physics for which its settings ask.
static Vector3f GetDefaultGravity(const char* moduleName, std::atomic<bool>& wasTold)
{
    // The exchange is atomic, so just one caller logs the warning for each flag, even when several
    // threads get here at once. 2D and 3D physics have a flag each.
    if (!wasTold.exchange(true))
        LogWarning(
            "The ParticleSystem uses a gravityModifier, but the %s has been stripped, so using a default value of "
            "9.81 units/sec/sec for gravity. Disable stripping in the Player Settings to fix this, or make sure "
            "the physics module is included in the built-in packages in the Package Manager.",
            moduleName);
    return {0, -9.81F, 0};
}

Vector3f InitialModule::GetGravity() const
{
    // Without a modifier the physics is not even looked up, so no warning appears for a system
    // that does not use gravity.
    if (gravityModifier.IsZero())
        return Vector3f::kZero;
    if (gravitySource == ParticleGravitySource::k2D)
    {
        static std::atomic<bool> s_WasTold;
        const Physics2DModuleInterface* const physics = GetPhysics2DModuleInterface();
        if (!physics)
            return GetDefaultGravity("2D Physics Module", s_WasTold);
        const Vector2f flat = physics->GetGravity();
        return {flat.x, flat.y, 0};
    }
    static std::atomic<bool> s_WasTold;
    const PhysicsModuleInterface* const physics = GetPhysicsModuleInterface();
    return physics ? physics->GetGravity() : GetDefaultGravity("Physics Module", s_WasTold);
}

void InitialModule::ApplyGravity(const ParticleSystemMainSettings& settings, const ParticleSystemRuntimeState& state,
                                 ParticleBuffer& particles, size_t first, size_t end, Float4 steps,
                                 bool clearAngularVelocity) const
{
    constexpr uint32_t kRandomOffset = 0xE2B7C3C3;
    constexpr float kLeastSquared = 9.99999905e-09F;

    Vector3f gravity = GetGravity();
    const bool isRandom = gravityModifier.HasTwoValues();
    // The squared limit stands for a length of about 0.0001. With two values the loop runs
    // regardless of the gravity.
    const bool isFelt = isRandom || Dot(gravity, gravity) > kLeastSquared;
    if (!settings.IsInWorldSpace())
        gravity = state.worldToLocal.MultiplyVector3(gravity);
    // The modifier follows the loop of the system and not the age of the particles: 2 seconds into
    // a loop of 5 give 0.4.
    const Float4 time = Splat(state.time / settings.lengthInSec);
    MinMaxCurveEvaluator modifier(gravityModifier);
    const Vector3x4 change = Vector3x4(gravity) * steps;
    // A modifier without two values is the same for every particle, so it is evaluated once, and
    // the random number 1 is a mere filler. With a gravity of -9.81, a step of 0.02 and a modifier
    // of 0.5, the velocity changes by -0.0981.
    const Vector3x4 sameChange = isRandom ? change : change * modifier(time, Splat(1));
    for (size_t i = first; i < end && isFelt; i += 4)
    {
        const Vector3x4 velocity = Load4(particles.velocity, i);
        if (isRandom)
            Store4(particles.velocity, i,
                   velocity + change * modifier(time, GetParticleRandom(particles, i, kRandomOffset)));
        else
            Store4(particles.velocity, i, velocity + sameChange);
    }

    const Vector3x4 zero(Vector3f::kZero);
    for (size_t i = first; i < end; i += 4)
        Store4(particles.animatedVelocity, i, zero);
    if (!particles.hasAngularVelocity || !clearAngularVelocity)
        return;
    for (size_t i = first; i < end; i += 4)
    {
        Store4(particles.angularVelocity.z, i, zero.z);
        // The x and y parts are touched only when the particles rotate in 3D.
        if (particles.rotation3D)
        {
            Store4(particles.angularVelocity.x, i, zero.x);
            Store4(particles.angularVelocity.y, i, zero.y);
        }
    }
}
