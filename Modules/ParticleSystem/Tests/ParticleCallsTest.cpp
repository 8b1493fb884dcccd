#include "Modules/ParticleSystem/ModuleCalls.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemManager.h"
#include "Runtime/Math/Vector3f.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

struct ParticleCallsTest : testing::Test, JobThreads, ScriptingSystem
{
    ParticleCallsTest() { ParticleInternalCalls::BindAll(); }
};

TEST_F(ParticleCallsTest, ScriptsReachTheModules)
{
    for (const char* method : {"CheckCurves", "CheckBursts", "CheckOtherModules", "CheckMainModule", "CheckStartDelay",
                               "CheckPlayback", "CheckStrayModules"})
        RunScript("Game.ParticleModuleCalls", method);
}

TEST_F(ParticleCallsTest, ScriptsAskWhileAJobMovesTheParticles)
{
    auto& system = Add<ParticleSystem>(MakeGameObject("sparks", Vector3f::kZero));
    system.GetMainSettings().cullingMode = ParticleSystemCullingMode::kAlwaysSimulate;
    system.Play(true);
    system.Emit(20);
    GetTimeManager().SetCaptureDeltaTime(0.02F);
    for (const char* method : {"AskForModules", "AskForSizes", "AskForProceduralSimulation", "AskForCollisions",
                               "AskForTriggers", "ExchangeMesh", "PushByJobs"})
    {
        SCOPED_TRACE(method);
        GetTimeManager().Update(0);
        ParticleSystemManager::Get().BeginUpdateAll();
        EXPECT_FALSE(system.GetLastJob().IsEmpty());
        RunScript("Game.ParticleModuleCalls", method);
        ParticleSystemManager::Get().EndUpdateAll();
    }
}
