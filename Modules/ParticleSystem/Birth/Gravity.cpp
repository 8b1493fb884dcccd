#include "Modules/ParticleSystem/Birth/InitialModule.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/PhysicsModuleInterface.h"

#include <atomic>

/// In a game without the physics that the settings ask for.
static Vector3f GetDefaultGravity(const char* moduleName, std::atomic<bool>& wasTold)
{
    if (!wasTold.exchange(true))
        LogWarning(
            "The ParticleSystem uses a gravityModifier, but the %s has been stripped, so using a default value of "
            "9.81 units/sec/sec for gravity. Disable stripping in the Player Settings to fix this, or make sure "
            "the physics module is included in the built-in packages in the Package Manager.",
            moduleName);
    return {0, -9.81f, 0};
}

Vector3f InitialModule::GetGravity() const
{
    if (gravityModifier.GetScalar() == 0)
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
