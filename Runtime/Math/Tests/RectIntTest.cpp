/*
 * Checks that proportions are fitted into a target at full size and centred, and that zero width
 * gives an empty rectangle.
 */
#include "Runtime/Math/RectInt.h"

#include <gtest/gtest.h>

TEST(RectIntTest, FitsProportionsIntoATarget)
{
    EXPECT_EQ(FitRectKeepingAspect(4, 3, 1920, 1080), RectInt(240, 0, 1440, 1080));
    EXPECT_EQ(FitRectKeepingAspect(3840, 1080, 1920, 1080), RectInt(0, 270, 1920, 540));
    EXPECT_EQ(FitRectKeepingAspect(0, 3, 1920, 1080), RectInt());
}
