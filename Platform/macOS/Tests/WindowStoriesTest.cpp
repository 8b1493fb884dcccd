#include "Platform/macOS/EventTranslation.h"
#include "Platform/macOS/GfxDisplayGLES.h"
#include "Platform/macOS/MoveWindowOperation.h"
#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Player/PlayerPrefs.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Screens/DisplayList.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/FakeDesktop.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/ToldStory.h"

#include <cmath>
#include <gtest/gtest.h>

// A user and scripts change the game's window, in turns or at once, while displays come and go. In the end the image is
// as large as it should be, clicks arrive where they were made, and a new window would be the same.

namespace
{
constexpr Host::Rect kScreens[] = {{0, 0, 1440, 900}, {1440, 100, 1024, 768}, {-800, 0, 800, 600}};

struct WindowStoriesTest : testing::Test, ObjectSystem
{
    WindowStoriesTest()
    {
        SetManagerPtrInContext(kPlayerSettings, &settings);
        SetManagerPtrInContext(kInputManager, MakeObject<InputManager>());
    }
    ~WindowStoriesTest() override
    {
        Close();
        PlayerPrefs::DeleteAll();
    }

    void Open()
    {
        PlayerPrefs::DeleteAll();
        desktop.screens.clear();
        for (const Host::Rect& frame : kScreens)
            desktop.AddScreen(frame);
        desktop.screens[1].backingScale = 2;
        screen = std::make_unique<ScreenManagerOSXStandalone>();
        SetScreenManager(screen.get());
        UpdateDisplayList();
        screen->RequestResolution(800, 600, kWindowed, {});
        Update();
    }
    void Close()
    {
        further.reset();
        screen.reset();
        SetScreenManager(nullptr);
    }

    /// What the application does before a frame.
    void Update()
    {
        Host::RunLoop::GetMain().Stop(); // a single pass
        Host::RunLoop::GetMain().Run();
        screen->ApplyPendingRequests();
        screen->UpdateSurfaces();
    }
    Host::Window& GetWindow() const { return *screen->GetMainView()->GetWindow(); }
    /// As the user does it, who can't drag a window that fills the screen.
    void DragTo(const Host::Rect& rect)
    {
        if (!GetWindow().IsFullScreen())
            GetWindow().SetContentRect(rect);
    }
    /// The desktop takes its windows with it.
    void RemoveScreen(size_t index)
    {
        const Host::Rect gone = desktop.screens[index].frame, content = GetWindow().GetContentRect();
        const bool wasThere = gone.Contains({content.x + content.width / 2, content.y + content.height / 2});
        desktop.screens.erase(desktop.screens.begin() + ptrdiff_t(index));
        const Host::Rect& main = desktop.screens[0].frame;
        if (wasThere)
            GetWindow().SetContentRect(GetWindow().IsFullScreen()
                                           ? main
                                           : Host::Rect{main.x + 50, main.y + 50, content.width, content.height});
        UpdateDisplayList();
    }

    void Change(ToldStory& story);
    std::string FindFault();
    std::string CheckClick(double u, double v);
    std::string GetImage() const
    {
        return std::to_string(screen->GetWidth()) + "x" + std::to_string(screen->GetHeight()) +
               (screen->IsFullscreen() ? " in full screen" : "");
    }

    PlayerSettings& settings = *MakeObject<PlayerSettings>();
    FakeDesktop desktop;
    CapturedLog log;
    std::unique_ptr<ScreenManagerOSXStandalone> screen;
    std::unique_ptr<GfxDisplayGLES> further;
};

void WindowStoriesTest::Change(ToldStory& story)
{
    constexpr int kSizes[][2] = {{800, 600}, {640, 360}, {1440, 900}, {1025, 701}, {300, 900}};
    const auto& [width, height] = story.Pick(kSizes);
    const int index = story.Pick(3);
    switch (story.Pick(11))
    {
    case 0:
    case 1:
    {
        constexpr int kModes[] = {kWindowed, kWindowed, kFullscreenWindow, kMaximizedWindow};
        const int mode = story.Pick(kModes);
        story.Tell("a script wants %d by %d, %s", width, height, IsFullscreenMode(mode) ? "full screen" : "a window");
        return screen->RequestResolution(width, height, mode, {});
    }
    case 2:
        story.Tell("the user %s full screen", GetWindow().IsFullScreen() ? "leaves" : "enters");
        return GetWindow().ToggleFullScreen();
    case 3:
        story.Tell("the user drags a border: %d by %d", width, height);
        return DragTo({GetWindow().GetContentRect().x, GetWindow().GetContentRect().y, double(width), double(height)});
    case 4:
    {
        const Host::Rect& target = kScreens[index];
        story.Tell("the user drags the window to %g %g", target.x + 20, target.y + 30);
        const Host::Size size = GetWindow().GetContentRect().GetSize();
        return DragTo({target.x + 20, target.y + 30, size.width, size.height});
    }
    case 5:
        if (index == 0 || size_t(index) >= desktop.screens.size())
            return;
        story.Tell("display %d goes", index);
        return RemoveScreen(size_t(index));
    case 6:
        if (desktop.screens.size() > 2)
            return;
        story.Tell("a display comes");
        desktop.AddScreen({0, 900, 640, 480});
        return UpdateDisplayList();
    case 7:
        if (index >= GetDisplayCount())
            return;
        story.Tell("a script moves the window to display %d", index);
        return screen->MoveMainWindow(index, 30, 40);
    case 8:
        story.Tell(further ? "the second display's window is closed" : "a window opens on the second display");
        if (further)
            return further.reset();
        if (GetDisplayCount() > 1)
        {
            further = std::make_unique<GfxDisplayGLES>();
            further->Initialize(*GetDisplayInfo(1), 1);
        }
        return;
    case 9:
        story.Tell("the resolution is applied again");
        return screen->ReapplyResolution();
    default:
        story.Tell("a frame");
        return Update();
    }
}

std::string WindowStoriesTest::CheckClick(double u, double v)
{
    const Host::Size size = GetWindow().GetContentRect().GetSize();
    const Host::Event press = {
        .type = Host::kLeftMouseDown, .window = &GetWindow(), .location = {size.width * u, size.height * v}};
    const InputEvent click = CreateInputEventFromEvent(press, nullptr, false);
    if (click.displayIndex != 0)
        return "clicks go to display " + std::to_string(click.displayIndex);
    // In full screen the image keeps its shape, with bars beside it.
    const double width = screen->GetWidth(), height = screen->GetHeight();
    const double scale = std::max(width / size.width, height / size.height);
    const double x = (size.width * (u - 0.5)) * scale + width / 2;
    const double y = height / 2 - (size.height * (v - 0.5)) * scale;
    if (std::abs(click.mousePosition.x - x) > 2 || std::abs(click.mousePosition.y - y) > 2)
        return "a click is heard at " + std::to_string(click.mousePosition.x) + " " +
               std::to_string(click.mousePosition.y) + " in place of " + std::to_string(x) + " " + std::to_string(y);
    return "";
}

std::string WindowStoriesTest::FindFault()
{
    for (int i = 0; i < 8; ++i)
        Update();
    const Host::Rect content = GetWindow().GetContentRect();
    if (screen->IsFullscreen() != GetWindow().IsFullScreen())
        return std::string("the window is ") + (GetWindow().IsFullScreen() ? "" : "not ") + "in full screen";
    const double scale = GetWindow().GetBackingScale();
    if (!screen->IsFullscreen() &&
        (screen->GetWidth() != int(content.width * scale) || screen->GetHeight() != int(content.height * scale)))
        return "the image has " + GetImage() + ", the window " + std::to_string(int(content.width * scale)) + "x" +
               std::to_string(int(content.height * scale));
    if (screen->IsFullscreen() && GetWindow().GetScreen()->frame != content)
        return "the window doesn't fill its screen: it is at " + std::to_string(int(content.x)) + " " +
               std::to_string(int(content.y)) + ", " + std::to_string(int(content.width)) + " wide";
    for (const double part : {0.1, 0.5, 0.8})
        if (const std::string fault = CheckClick(part, 1 - part); !fault.empty())
            return fault;
    if (PlayerPrefs::GetInt("Screenmanager Resolution Width", 0) != screen->GetWidth() ||
        PlayerPrefs::GetInt("Screenmanager Resolution Height", 0) != screen->GetHeight() ||
        IsFullscreenMode(PlayerPrefs::GetInt("Screenmanager Fullscreen mode", 0)) != screen->IsFullscreen())
        return "the next start would bring another size";

    const std::string image = GetImage();
    const int width = screen->GetWidth(), height = screen->GetHeight(), mode = screen->GetFullscreenMode();
    Close();
    screen = std::make_unique<ScreenManagerOSXStandalone>();
    SetScreenManager(screen.get());
    screen->RequestResolution(width, height, mode, {});
    for (int i = 0; i < 4; ++i)
        Update();
    return GetImage() == image ? "" : "the image had " + image + ", in a new window it has " + GetImage();
}
} // namespace

TEST_F(WindowStoriesTest, ImagesAndClicksFollowTheWindow)
{
    TellStories({.count = 300, .length = 12},
                [this](ToldStory& story)
                {
                    Open();
                    while (story.NextStep())
                        Change(story);
                    const std::string fault = FindFault();
                    Close();
                    log.TakeText();
                    return fault;
                });
}
