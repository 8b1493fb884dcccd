#pragma once

#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemManager.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemUpdateContext.h"
#include "Modules/ParticleSystem/Simulation/SimulationSteps.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/JobThreads.h"

#include <gtest/gtest.h>

/// Systems whose jobs run beside the test, in frames of a fiftieth of a second.
struct ParticleFixture : testing::Test, JobThreads, GameObjectSystem
{
    ParticleFixture() { GetTimeManager().SetCaptureDeltaTime(0.02F); }

    /// Emits nothing by itself, and everything from one place along z, with a speed of 5 and a lifetime of 5 seconds.
    static ParticleSystem& MakeSystem(const char* name = "sparks", const Vector3f& position = Vector3f::kZero)
    {
        auto& system = Add<ParticleSystem>(MakeGameObject(name, position));
        ParticleSystemMainSettings& settings = system.GetMainSettings();
        settings.autoRandomSeed = false;
        settings.randomSeed = 1;
        settings.cullingMode = ParticleSystemCullingMode::kAlwaysSimulate;
        system.GetModules().shape.enabled = false;
        system.GetModules().emission.rateOverTime.Reset(MinMaxCurve::kConstant, 0);
        Restart(system);
        return system;
    }
    static void Restart(ParticleSystem& system)
    {
        system.StopEmitting();
        system.Clear();
        system.Play(true);
    }
    static void SetBurst(ParticleSystem& system, float count)
    {
        EmissionModule& emission = system.GetModules().emission;
        emission.burstCount = 1;
        emission.bursts[0] = {};
        emission.bursts[0].countCurve.Reset(MinMaxCurve::kConstant, count);
    }
    /// Emits particles as if they had come at this moment.
    static void Emit(ParticleSystem& system, uint64_t count)
    {
        const auto context = ParticleSystemUpdateContext::Create(system, 0, 0);
        context->Prepare();
        EmitStep(*context, {.count = count, .endTime = system.GetState().time});
    }

    static void RunFrames(int count)
    {
        for (int i = 0; i < count; ++i)
        {
            GetTimeManager().Update(0);
            ParticleSystemManager::Get().BeginUpdateAll();
            ParticleSystemManager::Get().EndUpdateAll();
        }
    }
};
