#include "Host/ScriptClasses/Particles.h"
#include "Host/ScriptClasses/Script.h"
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"

using namespace QuarnEngine;

namespace
{

using Curve = ParticleSystem::MinMaxCurve;
using Mode = ParticleSystemCurveMode;

ParticleSystem* MakeSystem()
{
    return New<GameObject>("sparks")->AddComponent<ParticleSystem>();
}

void CheckCurves()
{
    const ParticleSystem::EmissionModule emission = MakeSystem()->GetEmission();
    Expect(emission.GetEnabled() && emission.GetRateOverTimeMultiplier() == 10);
    emission.SetRateOverTime(-5);
    Expect(emission.GetRateOverTime().constantMax == 0);
    emission.SetRateOverTime(Curve(2, 3e7F));
    Curve rate = emission.GetRateOverTime();
    Expect(rate.mode == Mode::TwoConstants && rate.constantMin == 2 && rate.constantMax == 1e7F);

    auto* ramp = New<AnimationCurve>(std::initializer_list<Keyframe>{{0, 0}, {1, 1}});
    emission.SetRateOverTime(Curve(4, ramp));
    emission.SetRateOverTimeMultiplier(6);
    rate = emission.GetRateOverTime();
    Expect(rate.mode == Mode::Curve && rate.multiplier == 6 && rate.curveMin == nullptr);
    Expect(rate.curveMax != ramp && rate.curveMax->Evaluate(1) == 1);
}

void CheckBursts()
{
    const ParticleSystem::EmissionModule emission = MakeSystem()->GetEmission();
    emission.SetBurstCount(12);
    Expect(emission.GetBurstCount() == 8);
    emission.SetBurst(1, {.time = -2, .count = -3, .repeatCount = -7, .improbability = 0.25F});
    emission.SetBurst(800, {});
    const ParticleSystem::Burst burst = emission.GetBurst(1);
    Expect(burst.time == 0 && burst.count.constantMax == 0 && burst.repeatCount == -1);
    Expect(burst.repeatInterval == 0.0001F && burst.improbability == 0.25F);
    emission.SetBurstCount(2);
    Expect(emission.GetBurst(5).repeatCount == -1);
}

void CheckOtherModules()
{
    ParticleSystem* const system = MakeSystem();
    const ParticleSystem::ShapeModule shape = system->GetShape();
    shape.SetShapeType(25);
    shape.SetRadius(0);
    shape.SetArcMode(2);
    shape.SetArcSpeed(Curve(-1, 1));
    shape.SetBoxThickness({2, -1, 0.5F});
    Expect(shape.GetShapeType() == 20 && shape.GetRadius() == 0.0001F && shape.GetArcMode() == 2);
    Expect(shape.GetArcSpeedMultiplier() == 1 && shape.GetBoxThickness() == Vector3{1, 0, 0.5F});
    auto* mesh = New<Mesh>("rock");
    shape.SetMesh(mesh);
    Expect(shape.GetMesh() == mesh);

    system->GetLifetimeByEmitterSpeed().SetRange({-1, 4});
    Expect(system->GetLifetimeByEmitterSpeed().GetRange().x == 0);
    system->GetColorOverLifetime().SetColor(Color{1, 0.5F, 0, 1});
    Expect(system->GetColorOverLifetime().GetColor().colorMax.g == 0.5F);

    const ParticleSystem::CustomDataModule data = system->GetCustomData();
    data.SetMode(1, 7);
    data.SetVector(1, 3, 5);
    Expect(data.GetMode(1) == 2 && data.GetVector(1, 3).constantMax == 5);
    ExpectThrows<System::IndexOutOfRangeException>([&] { data.GetVector(1, 4); });
    ExpectThrows<System::IndexOutOfRangeException>([&] { data.SetMode(-1, 0); });
}

/// Scripts can make modules that belong to no system.
void CheckStrayModules()
{
    const ParticleSystem::ShapeModule shape;
    Expect(!shape.GetEnabled() && shape.GetTextureClipChannel() == 3 && shape.GetMesh() == nullptr);
    Expect(shape.GetArcSpeed().constantMax == 1);
    ExpectThrows<System::NullReferenceException>([&] { shape.SetRadius(1); });
    ExpectThrows<System::NullReferenceException>([] { ParticleSystem::CustomDataModule().SetMode(0, 1); });
}

const auto s_ParticleModuleCalls = Class<void>("Game.ParticleModuleCalls")
                                       .StaticMethod("CheckCurves", &CheckCurves)
                                       .StaticMethod("CheckBursts", &CheckBursts)
                                       .StaticMethod("CheckOtherModules", &CheckOtherModules)
                                       .StaticMethod("CheckStrayModules", &CheckStrayModules);

} // namespace
