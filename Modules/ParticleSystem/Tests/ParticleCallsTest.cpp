#include "Modules/ParticleSystem/ModuleCalls.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

struct ParticleCallsTest : testing::Test, ScriptingSystem
{
    ParticleCallsTest() { ParticleInternalCalls::BindAll(); }
};

TEST_F(ParticleCallsTest, ScriptsReachTheModules)
{
    for (const char* method :
         {"CheckCurves", "CheckBursts", "CheckOtherModules", "CheckMainModule", "CheckPlayback", "CheckStrayModules"})
        RunScript("Game.ParticleModuleCalls", method);
}
