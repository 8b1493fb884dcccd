#include "Modules/IMGUI/Tests/GUISystem.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/ToldStory.h"

#include <cstdlib>
#include <functional>
#include <gtest/gtest.h>

namespace
{
/// Signs in groups within groups, which are scrolled, while the whole GUI is moved, scaled and turned: the sign that is
/// seen under the mouse is the one that is clicked.
struct GUIGroupStoriesTest : testing::Test, GUISystem
{
    GUIGroupStoriesTest()
    {
        RunScript("Game.GUITests", "ShowSignBoard");
        board = FindGameObject("GUI").GetTransform();
    }

    /// Four places side by side, so that no sign lies on another one.
    void Fill(Transform& parent, ToldStory& story, const Vector2f& size, int depth)
    {
        for (int i = 0; i < 4; ++i)
        {
            if (story.Pick(4) == 0 || count == 25)
                continue;
            const Vector2f place(float(i % 2) * size.x / 2, float(i / 2) * size.y / 2);
            const Vector2f own(float(5 + story.Pick(5)) * size.x / 20, float(5 + story.Pick(5)) * size.y / 20);
            const float scroll = float(story.Pick(3)) * 4;
            const std::string name = std::to_string(++count);
            Transform& sign = *MakeGameObject(name.c_str(), {0, 0, 0}).GetTransform();
            sign.SetParent(&parent, Transform::kKeepLocalPose);
            sign.SetLocalPosition({place.x, place.y, scroll});
            sign.SetLocalScale({own.x, own.y, 1});
            if (depth < 2 && count < 20 && story.Toss())
                Fill(sign, story, own * 1.5F, depth + 1);
        }
    }
    static int GetSeen(const Picture& seen, int x, int y)
    {
        const uint8_t* const pixel = &seen.rows[(size_t(y) * seen.width + size_t(x)) * 4];
        return pixel[1] == 255 ? pixel[0] / 10 : 0;
    }
    /// The number that is told when the middle of the pixel is clicked.
    int GetClicked(int x, int y)
    {
        Send(InputEvent::kMouseDown, {float(x) + 0.5F, float(y) + 0.5F});
        return atoi(log.TakeText().c_str());
    }
    /// Whether the sign is also found all around the pixel. At edges, and on signs that are thinner than a pixel, the
    /// two ways of looking may differ.
    static bool IsSameAround(int x, int y, int sign, const std::function<int(int x, int y)>& find)
    {
        for (const int dx : {-1, 1})
            for (const int dy : {-1, 1})
                if (find(x + dx, y + dy) != sign)
                    return false;
        return true;
    }
    std::string FindFault()
    {
        Repaint();
        const Picture seen = window.GetPicture();
        for (int y = 5; y < 195; y += 19)
            for (int x = 5; x < 315; x += 21)
            {
                const int sign = GetSeen(seen, x, y), clicked = GetClicked(x, y);
                if (sign != clicked &&
                    IsSameAround(x, y, sign, [&](int atX, int atY) { return GetSeen(seen, atX, atY); }) &&
                    IsSameAround(x, y, clicked, [&](int atX, int atY) { return GetClicked(atX, atY); }))
                    return "at " + std::to_string(x) + ", " + std::to_string(y) + " is " + std::to_string(sign) +
                           ", but " + std::to_string(clicked) + " is clicked";
            }
        return "";
    }

    Transform* board;
    int count = 0;
};

TEST_F(GUIGroupStoriesTest, WhatIsSeenIsClicked)
{
    TellStories({.count = 60, .length = 1},
                [this](ToldStory& story)
                {
                    count = 0;
                    if (!story.NextStep())
                        return std::string();
                    const float scale = 0.5F + float(story.Pick(4)) / 2, angle = float(story.Pick(3)) * 15;
                    const Vector2f place(float(story.Pick(5)) * 10, float(story.Pick(5)) * 5);
                    story.Tell("scaled by %g, turned by %g, at %g, %g", scale, angle, place.x, place.y);
                    board->SetLocalPosition({place.x, place.y, 0});
                    board->SetLocalScale({scale, scale, 1});
                    board->SetLocalRotation(EulerToQuaternion({0, 0, angle * 0.0174533F}));
                    Fill(*board, story, {200, 120}, 0);
                    const std::string fault = FindFault();
                    while (board->GetChildCount() > 0)
                        DestroyObjectHighLevel(&board->GetChild(0).GetGameObject());
                    return fault;
                });
}
} // namespace
