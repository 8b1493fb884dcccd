#include "Modules/ParticleSystem/Velocity/VelocityModule.h"

#include "Modules/ParticleSystem/ParticleSettings.h"
#include "Modules/ParticleSystem/TransformDirectionBounds.h"

MinMaxAABB VelocityModule::CalculateDisplacementBounds(float lifetime, const Matrix4x4f& worldToLocal) const
{
    const Vector2f alongX = x.GetValueRange(), alongY = y.GetValueRange(), alongZ = z.GetValueRange();
    const MinMaxAABB box(Vector3f(alongX.x, alongY.x, alongZ.x) * lifetime,
                         Vector3f(alongX.y, alongY.y, alongZ.y) * lifetime);
    return inWorldSpace ? TransformDirectionBounds(box, worldToLocal) : box;
}

using M = VelocityModule;
template <>
constexpr auto kSettings<M> = ParticleSettings{
    "VelocityOverLifetimeModule",
    Switch<M>(),
    Animated<&M::x>{"x"},
    Animated<&M::y>{"y"},
    Animated<&M::z>{"z"},
    Animated<&M::orbitalX>{"orbitalX"},
    Animated<&M::orbitalY>{"orbitalY"},
    Animated<&M::orbitalZ>{"orbitalZ"},
    Animated<&M::orbitalOffsetX>{"orbitalOffsetX"},
    Animated<&M::orbitalOffsetY>{"orbitalOffsetY"},
    Animated<&M::orbitalOffsetZ>{"orbitalOffsetZ"},
    Animated<&M::radial>{"radial"},
    Animated<&M::speedModifier>{"speedModifier"},
    Setting<&M::inWorldSpace, AsSpace{}>{"inWorldSpace", "space"},
    Align(),
};
IMPLEMENT_PARTICLE_MODULE(VelocityModule)
