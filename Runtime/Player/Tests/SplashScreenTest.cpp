#include "Runtime/Player/SplashScreen.h"

#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Tests/Support/ObjectSystem.h"

#include <gtest/gtest.h>

#include <cmath>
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

TEST_F(SplashScreenTest, BackgroundsLetLogosStandOut)
{
    SplashScreenSettings& settings = GetPlayerSettings().splashScreen;
    const auto getBackground = [&](ColorRGBAf color, int32_t logoStyle, float opacity)
    {
        settings.m_SplashScreenBackgroundColor = color;
        settings.m_SplashScreenLogoStyle = logoStyle;
        settings.m_SplashScreenOverlayOpacity = opacity;
        const ColorRGBAf background = GetSplashScreenBackgroundColor();
        EXPECT_EQ(background.a, 1);
        return std::vector<int>{int(std::lround(background.r * 100)), int(std::lround(background.g * 100)),
                                int(std::lround(background.b * 100))};
    };
    EXPECT_EQ(getBackground({0.2f, 0.2f, 0.2f, 0}, 0, 1), std::vector({50, 50, 50}));
    EXPECT_EQ(getBackground({0.2f, 0.6f, 1, 1}, 0, 0.5f), std::vector({35, 68, 100}));
    EXPECT_EQ(getBackground({0.2f, 0.6f, 1, 1}, 1, 1), std::vector({10, 30, 50}));
    EXPECT_EQ(getBackground({0.2f, 0.3f, 0.4f, 1}, 1, 1), std::vector({20, 30, 40}));
    EXPECT_EQ(getBackground({0.2f, 0.6f, 1, 1}, 1, -1), std::vector({20, 60, 100}));
}
