#include "Modules/ParticleSystem/Animation/ParticleAnimationBindings.h"
#include "Modules/ParticleSystem/ParticleSystemForceField.h"
#include "Modules/ParticleSystem/Tests/ParticleFixture.h"
#include "Runtime/Modules/AnimationModuleInterface.h"

#include <map>

namespace
{
using ParticleAnimationTest = ParticleFixture;

/// Animates single properties, as a clip would.
struct ClipPlayer : AnimationModuleInterface
{
    ClipPlayer() { SetAnimationModuleInterface(this); }
    ~ClipPlayer() { SetAnimationModuleInterface(nullptr); }

    void RegisterCustomBinding(const NativeTypeRecord& type, uint32_t,
                               const AnimationBindingInterface& binding) override
    {
        bindings[&type] = &binding;
    }
    /// The value that it has then. None for a name that nothing has.
    std::optional<float> Set(Component& component, const char* name, float value)
    {
        const AnimationBindingInterface& binding = *bindings[&component.GetType()];
        GenericBinding generic;
        BoundCurve curve{.target = &component};
        if (!binding.GenerateBinding(name, false, generic) ||
            !binding.BindValue(component, generic, curve.propertyIndex))
            return {};
        binding.SetFloatValue(curve, value);
        return binding.GetFloatValue(curve);
    }

    std::map<const NativeTypeRecord*, const AnimationBindingInterface*> bindings;
};
} // namespace

TEST_F(ParticleAnimationTest, ClipsDriveSettingsWithinTheirLimits)
{
    ClipPlayer clip;
    RegisterParticleSystemAnimationBinding();
    RegisterForceFieldAnimationBinding();
    ParticleSystem& system = MakeSystem();
    auto& field = Add<ParticleSystemForceField>(MakeGameObject("wind", {0, 0, 0}));

    struct Case
    {
        Component& component;
        const char* name;
        float value, expected;
    };
    const Case cases[] = {
        {system, "looping", 0.0005F, 0},
        {system, "InitialModule.startLifetime.minScalar", 0, 0.0001F},
        {system, "InitialModule.startColor.maxColor.a", 0.5F, 0.5F},
        {system, "EmissionModule.m_Bursts.Array.data[7].countCurve.scalar", -3, 0},
        {system, "EmissionModule.m_Bursts.Array.data[2].cycleCount", 2.9F, 2},
        {system, "ShapeModule.boxThickness.y", 3, 1},
        {system, "CollisionModule.m_Bounce.scalar", 3, 2},
        {system, "UVModule.fps", 0, 0.0001F},
        {system, "CustomDataModule.vector1_3.minScalar", 7, 7},
        {system, "NoiseModule.enabled", -1, 1},
        {field, "m_Parameters.m_Drag.scalar", -2, -2},
        {field, "m_Parameters.m_MultiplyDragByParticleSize", 0.0005F, 0},
    };
    for (const Case& each : cases)
        EXPECT_EQ(clip.Set(each.component, each.name, each.value), each.expected) << each.name;
    EXPECT_FALSE(clip.Set(system, "NoiseModule.octaves", 1));
}

TEST_F(ParticleAnimationTest, ParticlesStayInSightWhenAClipSlowsDownNewOnes)
{
    ClipPlayer clip;
    RegisterParticleSystemAnimationBinding();
    ParticleSystem& system = MakeSystem();
    system.Emit(3);
    RunFrames(50);
    clip.Set(system, "InitialModule.startSpeed.scalar", 0);
    RunFrames(1);
    EXPECT_GT(system.GetWorldBounds().GetMax().z, system.GetParticles().position.z[0]);
}
