#include "Runtime/Player/SplashScreen.h"

#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Tests/Support/ObjectSystem.h"

#include <gtest/gtest.h>

#include <utility>
#include <vector>

namespace
{
std::vector<int> s_Stages;
void NoteStage(int32_t stage)
{
    s_Stages.push_back(stage);
}

struct SplashScreenTest : testing::Test, ObjectSystem
{
    SplashScreenTest()
    {
        PlayerSettings* settings = MakeObject<PlayerSettings>();
        SetManagerPtrInContext(kPlayerSettings, settings);
        logos = &settings->splashScreen.m_SplashScreenLogos;
        CancelSplashScreen();
        s_Stages.clear();
        GlobalCallbacks::Get().splashScreenStageChanged.Register(&NoteStage);
    }
    ~SplashScreenTest()
    {
        GlobalCallbacks::Get().splashScreenStageChanged.Unregister(&NoteStage);
        SetManagerPtrInContext(kPlayerSettings, nullptr);
    }

    /// The stages on the way there.
    static std::vector<int> GoTo(float time)
    {
        CancelSplashScreen();
        s_Stages.clear();
        SetSplashScreenTime(time);
        EXPECT_EQ(IsSplashScreenFinished(), s_Stages.back() == kSplashScreenFinished);
        return std::exchange(s_Stages, {});
    }

    dynamic_array<SplashScreenLogo>* logos;
};
using Stages = std::vector<int>;
} // namespace

TEST_F(SplashScreenTest, ShowsEachLogoForItsTime)
{
    logos->push_back({{}, 1}); // two seconds at least
    logos->push_back({{}, 30});
    EXPECT_EQ(GoTo(-1), Stages({1}));
    EXPECT_EQ(GoTo(20), Stages({1}));
    EXPECT_EQ(GoTo(32.1f), Stages({1, 2}));
    EXPECT_EQ(GoTo(32.6f), Stages({1, 2, 3}));
    EXPECT_EQ(GoTo(1000), Stages({1, 2, 3}));
}

TEST_F(SplashScreenTest, NeedsNoLogos)
{
    EXPECT_EQ(GoTo(0.5f), Stages({1})); // the engine's own
    GetPlayerSettings().splashScreen.m_ShowQuarnSplashLogo = false;
    EXPECT_EQ(GoTo(0), Stages({1, 2}));
}
