#include "Runtime/Player/SteadyVelocity.h"

#include <gtest/gtest.h>

/// Rockets are fast from the beginning, and are moved in frames as often as in steps.
TEST(SteadyVelocityTest, FindsOutHowThingsAreMoved)
{
    constexpr int kStepRate = 50;
    for (const bool isMovedInSteps : {false, true})
        for (const float speed : {3.0F, 70.0F, 100.0F, 200.0F, 300.0F})
            for (const int frameRate : {30, 60, 75, 90, 100, 144})
            {
                SteadyVelocity velocity;
                for (int frame = 0; frame < frameRate; ++frame)
                {
                    const int steps = (frame + 1) * kStepRate / frameRate - frame * kStepRate / frameRate;
                    const float inFrame = 1 / float(frameRate), inSteps = float(steps) / kStepRate;
                    if (steps > 0 || !isMovedInSteps)
                        velocity.Measure({speed * (isMovedInSteps ? inSteps : inFrame), 0, 0}, {inFrame, inSteps});
                }
                EXPECT_NEAR(velocity.Get().x, speed, speed * 0.01F) << isMovedInSteps << " at " << frameRate;
            }
}
