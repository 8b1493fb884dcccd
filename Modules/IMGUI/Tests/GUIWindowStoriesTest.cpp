#include "Modules/IMGUI/GUIState.h"
#include "Modules/IMGUI/Tests/GUISystem.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/ToldStory.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <gtest/gtest.h>

namespace
{
constexpr float kHandle = 10; // the height by which windows are dragged

/// Windows come, go, are modal, are clicked and dragged: always the one on top hears of it.
struct GUIWindowStoriesTest : testing::Test, GUISystem
{
    static constexpr int kCount = 4;

    struct Window
    {
        Transform& transform;
        bool isShown = false;
        bool isModal = false;

        Rectf GetRect() const
        {
            const Vector3f place = transform.GetLocalPosition(), size = transform.GetLocalScale();
            return Rectf(place.x, place.y, size.x, size.y);
        }
    };

    /// The answer of a script to a clicked button.
    static inline std::function<void()> s_Answer;
    GUIWindowStoriesTest()
    {
        scripting_add_internal_call(
            "Game.Desk::Answer", +[] { s_Answer ? s_Answer() : void(); });
    }

    /// Places are those that scripts know, whatever the GUI is scaled by.
    void Send(InputEvent::Type type, const Vector2f& place, uint16_t character = 0) const
    {
        GUISystem::Send(type, place * scale, character);
    }

    void Begin(float guiScale = 1)
    {
        RunScript("Game.GUITests", "ShowDesk");
        desk = &FindGameObject("GUI");
        scale = guiScale;
        desk->GetTransform()->SetLocalScale(Vector3f(scale, scale, 1));
        for (int i = 0; i < kCount; ++i)
        {
            Transform& transform =
                *MakeGameObject("window", {30 + 40 * float(i), 20 + 25 * float(i), 0}).GetTransform();
            transform.SetParent(desk->GetTransform());
            transform.SetLocalScale(Vector3f::kZero);
            windows.push_back({transform});
        }
        Repaint();
    }
    void End()
    {
        DestroyObjectHighLevel(desk);
        windows.clear();
        order.clear();
        Repaint(); // and the GUI forgets its windows
    }

    void Raise(int index)
    {
        std::erase(order, index);
        if (windows[size_t(index)].isShown)
            order.insert(order.begin(), index);
    }
    /// -1: none.
    int FindWindowAt(const Vector2f& place) const
    {
        const auto isModal = [this](int index) { return windows[size_t(index)].isModal; };
        const auto contains = [&](int index) { return windows[size_t(index)].GetRect().Contains(place.x, place.y); };
        if (const auto modal = std::find_if(order.begin(), order.end(), isModal); modal != order.end())
            return contains(*modal) ? *modal : -1;
        const auto found = std::find_if(order.begin(), order.end(), contains);
        return found != order.end() ? *found : -1;
    }
    void OpenOrClose(ToldStory& story, int index);
    void ChangeModality(ToldStory& story, int index);
    bool HoldDuringChange(ToldStory& story, int index, const Vector2f& place);
    std::string Change(ToldStory& story);

    GameObject* desk = nullptr;
    std::vector<Window> windows;
    std::vector<int> order; // of those that are shown, from the front
    float scale = 1;
};

void GUIWindowStoriesTest::OpenOrClose(ToldStory& story, int index)
{
    Window& window = windows[size_t(index)];
    window.isShown = !window.isShown;
    story.Tell("window %d is shown: %d", index, window.isShown);
    window.transform.SetLocalScale(window.isShown ? Vector3f(110, 70, 1) : Vector3f::kZero);
    Raise(index);
}

void GUIWindowStoriesTest::ChangeModality(ToldStory& story, int index)
{
    Window& window = windows[size_t(index)];
    if (!window.isShown || std::any_of(windows.begin(), windows.end(),
                                       [&](const Window& other) { return &other != &window && other.isModal; }))
        return; // two would be an error
    window.isModal = !window.isModal;
    story.Tell("window %d is modal: %d", index, window.isModal);
    const Vector3f corner = window.transform.GetLocalPosition();
    window.transform.SetLocalPosition({corner.x, corner.y, window.isModal ? 1.0F : 0.0F});
    Raise(index);
}

/// Returns whether nobody has the mouse when it is let go.
bool GUIWindowStoriesTest::HoldDuringChange(ToldStory& story, int index, const Vector2f& place)
{
    const int held = FindWindowAt(place);
    story.Tell("%d is held at %g, %g", held, place.x, place.y);
    Send(InputEvent::kMouseDown, place);
    if (held >= 0)
        Raise(held);
    story.Toss() ? OpenOrClose(story, index) : ChangeModality(story, index);
    if (story.Toss())
        Repaint();
    Send(InputEvent::kMouseUp, place);
    log.TakeText();
    return GUIGlobalState::Get().hotControl == 0;
}

/// Returns what is wrong.
std::string GUIWindowStoriesTest::Change(ToldStory& story)
{
    const int index = story.Pick(kCount);
    const Vector2f place(float(story.Pick(30) * 10 + 5), float(story.Pick(18) * 10 + 5));
    switch (story.Pick(7))
    {
    case 0:
        OpenOrClose(story, index);
        break;
    case 1:
        ChangeModality(story, index);
        break;
    case 2:
    {
        const int dragged = FindWindowAt(place);
        if (dragged < 0 || place.y >= windows[size_t(dragged)].GetRect().y + kHandle)
            break;
        story.Tell("%d is dragged from %g, %g", dragged, place.x, place.y);
        const Rectf before = windows[size_t(dragged)].GetRect();
        Send(InputEvent::kMouseDown, place);
        Send(InputEvent::kMouseDrag, place + Vector2f(20, -5));
        Send(InputEvent::kMouseUp, place + Vector2f(20, -5));
        Raise(dragged);
        Repaint();
        const Rectf after = windows[size_t(dragged)].GetRect();
        return std::abs(after.x - before.x - 20) < 0.01F && std::abs(after.y - before.y + 5) < 0.01F
                   ? ""
                   : "it stays where it was";
    }
    case 3:
        if (!HoldDuringChange(story, index, place))
            return "a control still has the mouse";
        break;
    default:
    {
        const int clicked = FindWindowAt(place);
        story.Tell("a click at %g, %g, on %d", place.x, place.y, clicked);
        const bool isOnButton = clicked >= 0 && place.y >= windows[size_t(clicked)].GetRect().y + kHandle;
        Send(InputEvent::kMouseDown, place);
        if (clicked >= 0)
            Raise(clicked);
        const int answer = story.Pick(4);
        s_Answer = [&]
        {
            if (answer == 0)
                OpenOrClose(story, index);
            else if (answer == 1)
                ChangeModality(story, index);
        };
        Send(InputEvent::kMouseUp, place);
        s_Answer = nullptr;
        const std::string heard = log.TakeText(), expected = isOnButton ? std::to_string(clicked + 1) + "\n" : "";
        Repaint(); // who is closed and opened again without a frame in between keeps its place
        return heard == expected ? "" : "instead, this is heard: " + heard;
    }
    }
    Repaint();
    return log.TakeText();
}

TEST_F(GUIWindowStoriesTest, TheOneOnTopIsClicked)
{
    for (const float guiScale : {1.0F, 1.25F})
        TellStories({.count = 40, .length = 25},
                    [&](ToldStory& story)
                    {
                        Begin(guiScale);
                        std::string fault;
                        while (fault.empty() && story.NextStep())
                            fault = Change(story);
                        End();
                        return fault;
                    });
}

TEST_F(GUIWindowStoriesTest, ModalOnesKeepTheKeyboard)
{
    Begin();
    windows[0].transform.SetLocalScale({110, 70, 1});
    windows[0].transform.SetLocalPosition({30, 20, 1});
    Repaint();
    Click({50, 50});
    Send(InputEvent::kKeyDown, {0, 0}, '\t');
    EXPECT_NE(GetGUIState().keyboardControl, 0) << "the button in the window";
}
} // namespace
