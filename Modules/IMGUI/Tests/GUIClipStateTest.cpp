#include "Modules/IMGUI/GUIClipState.h"

#include "Runtime/Input/InputEvent.h"
#include "Runtime/Math/Quaternionf.h"
#include "Tests/Support/CapturedLog.h"

#include <gtest/gtest.h>
#include <random>

TEST(GUIClipStateTest, ClipUndoesUnclip)
{
    std::mt19937 random(7);
    const auto pick = [&](float least, float most)
    { return std::uniform_real_distribution<float>(least, most)(random); };
    for (int round = 0; round < 200; ++round)
    {
        GUIClipState clip;
        InputEvent event;
        event.type = InputEvent::kMouseDown;
        event.mousePosition = Vector2f(pick(0, 640), pick(0, 480));
        const Vector2f mouse = event.mousePosition;
        clip.BeginOnGUI(event);
        for (int depth = 0; depth < 4; ++depth)
        {
            if (depth == round % 4)
            {
                Matrix4x4f matrix;
                matrix.SetTRS(Vector3f(pick(-50, 50), pick(-50, 50), 0), Quaternionf(0, 0, 0, 1),
                              Vector3f(pick(0.5F, 3), pick(0.5F, 3), 1));
                clip.SetMatrix(event, matrix);
            }
            clip.Push(event, Rectf(pick(-20, 60), pick(-20, 60), pick(50, 500), pick(50, 500)),
                      Vector2f(pick(-9, 9), pick(-9, 9)), Vector2f::kZero, false);
            const Vector2f point(pick(-100, 700), pick(-100, 700));
            EXPECT_LT(Magnitude(clip.Clip(clip.Unclip(point)) - point), 0.01F);
            EXPECT_LT(Magnitude(clip.Unclip(event.mousePosition) - mouse), 0.01F);
        }
        while (clip.GetCount() > 0)
            clip.Pop(event);
        clip.EndOnGUI(event);
        EXPECT_EQ(event.mousePosition, mouse);
    }
}

TEST(GUIClipStateTest, MistakesAreLogged)
{
    CapturedLog log;
    GUIClipState clip;
    InputEvent event;
    event.type = InputEvent::kMouseDown;
    clip.BeginOnGUI(event);
    clip.Pop(event);
    clip.PopParentClip(event);
    EXPECT_EQ(log.TakeText(), "Invalid GUIClip stack popping\nInvalid ParentClips stack popping\n");
    Matrix4x4f flat = Matrix4x4f::identity;
    flat.Get(2, 2) = 0;
    clip.SetMatrix(event, flat);
    EXPECT_NE(log.TakeText().find("needs to be invertible"), std::string::npos);
    EXPECT_EQ(clip.GetMatrix(), Matrix4x4f::identity);
    clip.Push(event, Rectf(0, 0, 9, 9), Vector2f::kZero, Vector2f::kZero, false);
    clip.EndOnGUI(event);
    EXPECT_NE(log.TakeText().find("pushing more GUIClips"), std::string::npos);
    EXPECT_EQ(clip.GetCount(), 0);
}
