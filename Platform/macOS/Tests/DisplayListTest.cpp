/*
 * Checks that the display list follows the desktop's screens, with the main one first, at most
 * eight entries, and none when the screens are gone.
 */
#include "Runtime/Screens/DisplayList.h"

#include "Tests/Support/FakeDesktop.h"

#include <gtest/gtest.h>

TEST(DisplayList, BeginsWithTheMainDisplay)
{
    FakeDesktop desktop;
    desktop.AddScreen({-1920, 0, 1920, 1080});
    desktop.AddScreen({0, 0, 1280, 800}).refreshPeriod = {1001, 60000};
    UpdateDisplayList();
    ASSERT_EQ(GetDisplayCount(), 2);
    // The screen at the origin comes first although it was added second, hence screenIndex 1. Its
    // period of 1001/60000 becomes the rate 60000/1001.
    EXPECT_EQ(GetDisplayInfo(0)->systemWidth, 1280);
    EXPECT_EQ(GetDisplayInfo(0)->screenIndex, 1);
    EXPECT_EQ(GetDisplayInfo(0)->refreshRate, (RefreshRate{60000, 1001}));
    EXPECT_TRUE(IsDisplayActive(0));
    EXPECT_FALSE(IsDisplayActive(1));
    EXPECT_FALSE(GetDisplayInfo(2));

    int32_t width = -1, height = -1;
    // An unknown display leaves the caller's values untouched.
    GetDisplaySystemSize(2, width, height);
    EXPECT_EQ(width, -1);
    GetDisplaySystemSize(1, width, height);
    EXPECT_EQ(width, 1920);

    for (int i = 0; i < 9; ++i)
        desktop.AddScreen({double(i), 5000, 10, 10});
    // There are eleven screens now, and the list stops at eight.
    UpdateDisplayList();
    EXPECT_EQ(GetDisplayCount(), 8);
    desktop.screens.clear();
    UpdateDisplayList();
    EXPECT_EQ(GetDisplayCount(), 0);
    EXPECT_TRUE(IsDisplayActive(0));
}
