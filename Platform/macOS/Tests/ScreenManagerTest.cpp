#include "Platform/macOS/ScreenManagerOSXStandalone.h"

#include "Platform/macOS/EventTranslation.h"
#include "Platform/macOS/GfxDisplayGLES.h"
#include "Platform/macOS/MoveWindowOperation.h"
#include "Runtime/GfxDevice/ChosenRenderer.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Input/GUIEventManager.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Player/PlayerPrefs.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Screens/Cursor.h"
#include "Runtime/Screens/DisplayList.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/FakeDesktop.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/UsedAssets.h"

#include <gmock/gmock.h>

using Host::Rect;
using Host::WindowChange;

static bool operator==(const WindowPosition& a, const WindowPosition& b)
{
    return a.x == b.x && a.y == b.y;
}

namespace
{
struct ScreenManagerTest : testing::Test, ObjectSystem
{
    ScreenManagerTest()
    {
        PlayerPrefs::DeleteAll();
        SetManagerPtrInContext(kPlayerSettings, &settings);
        SetManagerPtrInContext(kInputManager, &input);
        desktop.AddScreen({0, 0, 2560, 1440});
        Start();
    }
    ~ScreenManagerTest()
    {
        screen.reset();
        SetScreenManager(nullptr);
        PlayerPrefs::DeleteAll();
    }

    void Start()
    {
        screen.reset();
        screen = std::make_unique<ScreenManagerOSXStandalone>();
        SetScreenManager(screen.get());
    }

    /// What the application does before a frame.
    void Update()
    {
        Host::RunLoop::GetMain().Stop(); // a single pass
        Host::RunLoop::GetMain().Run();
        screen->ApplyPendingRequests();
        screen->UpdateSurfaces();
    }
    void Apply(int32_t width, int32_t height, int32_t mode)
    {
        screen->RequestResolution(width, height, mode, {});
        Update();
    }
    std::string GetImage() const
    {
        return std::to_string(screen->GetWidth()) + "x" + std::to_string(screen->GetHeight()) + " mode " +
               std::to_string(screen->GetFullscreenMode());
    }
    /// Those with keys: their types, key codes and characters.
    static std::string TakeGUIEvents()
    {
        std::string events;
        for (InputEvent event; GetGUIEventManager().PopEvent(event);)
            if (event.type == InputEvent::kKeyDown || event.type == InputEvent::kKeyUp)
                events += std::to_string(event.type) + ":" + std::to_string(event.keyCode) + "," +
                          std::to_string(event.character) + " ";
        return events;
    }

    PlayerSettings& settings = *MakeObject<PlayerSettings>();
    InputManager& input = *MakeObject<InputManager>();
    FakeDesktop desktop;
    std::unique_ptr<ScreenManagerOSXStandalone> screen;
};
} // namespace

TEST_F(ScreenManagerTest, OpensTheWindowALittleBelowTheTop)
{
    const struct
    {
        int32_t height;
        Rect content;
    } kCases[] = {
        {880, {780, 490, 1000, 880}},  // the frame's upper edge is 50 points down
        {1380, {780, 40, 1000, 1380}}, // no room for that
    };
    for (const auto& test : kCases)
    {
        SCOPED_TRACE(test.height);
        Start();
        Apply(1000, test.height, kWindowed);
        EXPECT_EQ(desktop.window->rect, test.content);
        EXPECT_FALSE(desktop.window->isResizable);
    }
    EXPECT_EQ(GetImage(), "1000x1380 mode 3");
    EXPECT_EQ(screen->GetCurrentResolution().width, 2560) << "in a window it is the desktop's";

    const CapturedLog log;
    Apply(0, 600, kWindowed);
    Apply(20000, 100, kWindowed);
    for (const char* size : {"0x600", "20000x100"})
        EXPECT_THAT(log.GetText(), testing::HasSubstr(std::string("Resolution of ") + size +
                                                      " is invalid. Ignoring resolution request."));
    EXPECT_EQ(GetImage(), "1000x1380 mode 3");
}

TEST_F(ScreenManagerTest, WindowsThatGrowKeepTheirTitleInSight)
{
    Apply(1000, 600, kWindowed);
    Apply(1400, 1000, kWindowed);
    EXPECT_EQ(desktop.window->rect, Rect(580, 420, 1400, 1000));
    Apply(1000, 600, kWindowed); // around the same middle
    EXPECT_EQ(desktop.window->rect, Rect(780, 620, 1000, 600));
}

TEST_F(ScreenManagerTest, FullScreenTakesItsTimeAndWhatIsRequestedWaits)
{
    Apply(1000, 600, kWindowed);
    const Rect windowed = desktop.window->rect;
    screen->RequestResolution(1280, 720, kFullscreenWindow, {});
    screen->ApplyPendingRequests();
    EXPECT_EQ(GetImage(), "1280x720 mode 1") << "the image has its own size in full screen";
    EXPECT_EQ(desktop.window->rect, desktop.screens[0].frame);

    screen->RequestResolution(800, 600, kWindowed, {});
    screen->ApplyPendingRequests();
    EXPECT_EQ(GetImage(), "1280x720 mode 1") << "the window is still on its way";
    Update();
    EXPECT_EQ(desktop.window->rect.GetSize(), Host::Size(800, 600));
    Update();
    EXPECT_EQ(GetImage(), "800x600 mode 3");
    EXPECT_EQ(desktop.window->rect, Rect(windowed.x + 100, windowed.y, 800, 600)) << "around the same middle";
    EXPECT_FALSE(desktop.window->isResizable);

    // The user's own way in and out.
    desktop.window->window.ToggleFullScreen();
    Update();
    EXPECT_EQ(screen->GetFullscreenMode(), kMaximizedWindow);
    desktop.window->window.ToggleFullScreen();
    Update();
    EXPECT_EQ(GetImage(), "800x600 mode 3");
}

TEST_F(ScreenManagerTest, FollowsTheWindowAndRemembersIt)
{
    Apply(1000, 600, kWindowed);
    desktop.window->SetContentRect({10, 20, 640, 360});
    Update();
    EXPECT_EQ(GetImage(), "640x360 mode 3");
    EXPECT_EQ(PlayerPrefs::GetInt("Screenmanager Resolution Width", 0), 640);
    EXPECT_EQ(PlayerPrefs::GetInt("Screenmanager Window Position X", 0), 10);
    EXPECT_EQ(PlayerPrefs::GetInt("Screenmanager Window Position Y", 0), 1440 - 20 - 360 - 20);

    desktop.window->onChange(WindowChange::CloseRequested);
    EXPECT_TRUE(input.ShouldQuit());
    EXPECT_TRUE(desktop.window) << "scripts may refuse";
}

TEST_F(ScreenManagerTest, TheGUIGetsKeysAndWhatTheyType)
{
    Apply(1000, 600, kWindowed);
    TakeGUIEvents();
    desktop.Send({.type = Host::kKeyDown, .keyCode = 0, .characters = u"a"});
    desktop.Send({.type = Host::kKeyDown, .modifierFlags = Host::kCommandFlag, .keyCode = 0, .characters = u"a"});
    desktop.Send({.type = Host::kKeyUp, .keyCode = 0, .characters = u"a"});
    desktop.Send({.type = Host::kKeyDown, .keyCode = Host::kNoKeyCode, .characters = u"\u4F60\u597D"});
    EXPECT_EQ(TakeGUIEvents(), "4:97,0 4:0,97 4:97,0 5:97,0 4:0,20320 4:0,22909 ");
}

TEST_F(ScreenManagerTest, ShowsTextWhileItIsComposed)
{
    const Host::Event composed = {.type = Host::kTextComposed, .characters = u"ni"};
    Apply(1000, 600, kWindowed);
    desktop.Send(composed);
    EXPECT_EQ(input.GetCompositionString(), "") << "there is no text field";
    screen->GetMainView()->UpdateInputMethods();
    EXPECT_FALSE(desktop.hasInputMethods) << "the game wants the keys";
    input.SetTextFieldInput(true);
    screen->GetMainView()->UpdateInputMethods();
    EXPECT_TRUE(desktop.hasInputMethods);

    input.SetCompositionCursorPos({30, 40});
    TakeGUIEvents();
    desktop.Send(composed);
    EXPECT_EQ(input.GetCompositionString(), "ni");
    EXPECT_TRUE(input.GetIMEIsSelected());
    EXPECT_EQ(desktop.composedTextLocation, (Host::Point{desktop.window->rect.x + 30, desktop.window->rect.y + 40}));
    EXPECT_EQ(TakeGUIEvents(), "4:0,0 ") << "the text field draws itself anew";
    desktop.Send({.type = Host::kKeyDown, .keyCode = Host::kNoKeyCode, .characters = u"\u4F60"});
    EXPECT_EQ(input.GetCompositionString(), "");
    EXPECT_EQ(TakeGUIEvents(), "4:0,0 4:0,20320 ");

    const struct
    {
        Host::Event end;
        int abandonedTexts;
        const char* events;
    } kCases[] = {
        {{.type = Host::kLeftMouseDown, .location = {5, 5}}, 1, "4:0,0 4:0,0 "},
        {{.type = Host::kKeyDown, .keyCode = 0x33, .characters = u"\x7F"}, 1, "4:0,0 4:0,0 4:0,0 "}, // backspace
        {{.type = Host::kKeyDown, .keyCode = 0x7E, .characters = u"\xF700"}, 0, "4:0,0 4:273,0 "},   // an arrow
    };
    for (const auto& test : kCases)
    {
        desktop.abandonedTexts = 0;
        desktop.Send(composed);
        desktop.Send(test.end);
        EXPECT_EQ(desktop.abandonedTexts, test.abandonedTexts);
        EXPECT_EQ(TakeGUIEvents(), test.events);
    }
    EXPECT_EQ(input.GetCompositionString(), "ni") << "an arrow leaves it alone";
    desktop.window->onChange(WindowChange::FocusLost);
    EXPECT_EQ(input.GetCompositionString(), "");
    EXPECT_EQ(TakeGUIEvents(), "4:0,0 4:0,110 4:0,105 ") << "it counts as typed";

    desktop.Send(composed);
    screen->GetMainView()->UpdateInputMethods();
    EXPECT_EQ(input.GetCompositionString(), "ni");
    input.SetTextFieldInput(false);
    screen->GetMainView()->UpdateInputMethods();
    EXPECT_EQ(input.GetCompositionString(), "") << "nobody shows it any more";
    EXPECT_FALSE(desktop.hasInputMethods);
}

TEST_F(ScreenManagerTest, FurtherDisplaysHaveWindowsOfTheirOwn)
{
    desktop.AddScreen({2560, 400, 1024, 768});
    Apply(1000, 600, kWindowed);
    UpdateDisplayList();
    {
        GfxDisplayGLES display;
        EXPECT_FALSE(display.Present());
        EXPECT_TRUE(display.Initialize(*GetDisplayInfo(1), 1));
        EXPECT_FALSE(display.Initialize(*GetDisplayInfo(1), 1)) << "it is there already";
        EXPECT_EQ(desktop.window->rect, desktop.screens[1].frame);
        EXPECT_FALSE(desktop.window->isTitled);
        EXPECT_TRUE(screen->GetView(1));
        EXPECT_TRUE(display.Present());

        const Host::Event press = {
            .type = Host::kLeftMouseDown, .window = &desktop.window->window, .location = {10, 100}};
        const InputEvent click = CreateInputEventFromEvent(press, nullptr, false);
        EXPECT_EQ(click.displayIndex, 1);
        EXPECT_EQ(click.mousePosition, Vector2f(10, 667));
        const Host::Event release = {
            .type = Host::kLeftMouseUp, .window = screen->GetMainView()->GetWindow(), .location = {0, 0}};
        EXPECT_EQ(CreateInputEventFromEvent(release, nullptr, false).displayIndex, 1) << "the drag began there";
    }
    EXPECT_FALSE(screen->GetView(1));
}

TEST_F(ScreenManagerTest, CursorsHoldTheirHotspotWhereverItIs)
{
    Texture2D* texture = Texture2D::Create();
    ASSERT_TRUE(texture->InitTexture(2, 2, kTextureFormatRGBA32));
    const ColorRGBA32 colors[] = {{1, 0, 0, 0}, {2, 0, 0, 0}, {3, 0, 0, 0}, {4, 0, 0, 0}};
    texture->SetAllPixels32(0, colors, 4);

    const struct
    {
        Vector2f hotspot;
        std::string image; // the red of each pixel, from the top
        int32_t x, y;
    } kCases[] = {
        {{1, 0}, "34/12/", 1, 0},
        {{-1, -1.5F}, "000/034/012/", 0, 0},
        {{3, 2}, "3400/1200/0000/", 3, 2},
    };
    for (const auto& test : kCases)
    {
        SetCursor(texture, test.hotspot, kCursorAuto);
        ASSERT_TRUE(desktop.cursor);
        const Host::CursorImage& image = desktop.cursor->image;
        std::string reds;
        for (int32_t i = 0; i < image.width * image.height; ++i)
            reds += std::to_string(image.pixels[i * 4]) + (i % image.width == image.width - 1 ? "/" : "");
        EXPECT_EQ(reds, test.image);
        EXPECT_EQ(image.hotSpotX, test.x);
        EXPECT_EQ(image.hotSpotY, test.y);
    }

    const FakeCursor* known = desktop.cursor;
    SetDefaultCursor(nullptr, {0, 0});
    EXPECT_FALSE(desktop.cursor);
    SetCursor(texture, {3, 2}, kCursorAuto);
    EXPECT_EQ(desktop.cursor, known);
    texture->SetPixel(0, 0, 0, 1, {0, 0, 0, 0});
    SetCursor(texture, {3, 2}, kCursorAuto);
    EXPECT_EQ(desktop.cursor->image.pixels[0], 0) << "scripts have painted something else";
    SetCursor(texture, {3, 2}, kCursorForceSoftware);
    EXPECT_EQ(GetSoftwareCursorTexture(), texture);
    EXPECT_THAT(FindUsedAssets(), testing::Contains(texture->GetInstanceID()));
    SetCursor(texture, {3, 2}, kCursorAuto);
    EXPECT_FALSE(GetSoftwareCursorTexture());
    ReleaseCursorRegistry();
}

TEST_F(ScreenManagerTest, OffersEachResolutionThatTheDisplayShows)
{
    const auto getSizes = [this]
    {
        std::string sizes;
        for (const Resolution& each : screen->GetResolutions())
            sizes += std::to_string(each.width) + "x" + std::to_string(each.height) + "@" +
                     std::to_string(each.refreshRate.numerator) + " ";
        return sizes;
    };
    Host::Screen& display = desktop.screens[0];
    display = {.id = 7, .frame = {0, 0, 1280, 800}, .backingScale = 2, .refreshPeriod = {1, 60}};
    display.modes = {{2560, 1600}, {1024, 768}, {1024, 768}, {1680, 1050}};
    Start();
    EXPECT_EQ(getSizes(), "1024x768@60 1280x800@0 1680x1050@60 2560x1600@60 ");
    settings.macRetinaSupport = false;
    EXPECT_EQ(getSizes(), "1024x768@60 1280x800@0 ");
    EXPECT_EQ(screen->GetDPI(), 0);
    display.width = 254;
    EXPECT_EQ(screen->GetDPI(), 256);
}

TEST_F(ScreenManagerTest, MovesTheWindowToAnotherDisplay)
{
    desktop.AddScreen({2560, 400, 1024, 768});
    const dynamic_array<DisplayInfo> displays = BuildDisplayInfoList();
    Apply(640, 360, kWindowed);
    MoveWindowOperation* move = screen->MoveMainWindow(displays[1], {100, 50});
    MoveWindowOperation* again = screen->MoveMainWindow(displays[1], {200, 50});
    EXPECT_EQ(move, again);
    Update();
    EXPECT_TRUE(move->IsDone());
    EXPECT_EQ(GetWindowPositionOnScreen(&desktop.window->window), (WindowPosition{200, 50}));
    EXPECT_EQ(PlayerPrefs::GetInt("QuarnSelectMonitor", 0), 1);
    move->Release();
    again->Release();

    // Full screen must be left and entered again.
    Apply(1024, 768, kFullscreenWindow);
    Update();
    move = screen->MoveMainWindow(displays[0], {0, 0});
    for (int i = 0; i < 5 && !move->IsDone(); ++i)
        Update();
    Update();
    EXPECT_TRUE(move->IsDone());
    EXPECT_EQ(desktop.window->rect, desktop.screens[0].frame);
    EXPECT_TRUE(screen->IsFullscreen());
    move->Release();

    desktop.screens.pop_back();
    move = screen->MoveMainWindow(displays[1], {0, 0});
    Update();
    EXPECT_TRUE(move->IsDone()) << "the display is gone";
    move->Release();
}

TEST(FitWindowToDisplays, BringsWindowsBackIntoSight)
{
    const dynamic_array<RectInt> displays = {{0, 0, 1000, 800}, {1000, 100, 500, 400}};
    const struct
    {
        RectInt window;
        WindowPosition fitting;
    } kCases[] = {
        {{10, 20, 300, 200}, {10, 20}},        {{900, 200, 300, 200}, {900, 200}}, // on both
        {{1300, 200, 300, 200}, {1200, 200}},                                      // over the right edge
        {{100, 700, 300, 200}, {100, 600}},                                        // over the lower one
        {{5000, 5000, 300, 200}, {1200, 300}},                                     // far away
        {{-500, -500, 300, 200}, {0, 0}},
    };
    for (const auto& test : kCases)
        EXPECT_EQ(FitWindowToDisplays(test.window, displays), test.fitting) << test.window.x;
    EXPECT_EQ(FitWindowToDisplays({5, 5, 5, 5}, {}), (WindowPosition{0, 0}));
}

/// Its middle counts, which a window that is dragged larger carries to the next display.
TEST_F(ScreenManagerTest, TheImageIsAsSharpAsTheDisplayOnWhichTheWindowLies)
{
    desktop.AddScreen({2560, 0, 1024, 768}).backingScale = 2;
    Apply(640, 360, kWindowed);
    Host::Window& window = desktop.window->window;
    const auto getWidth = [&](const Host::Rect& rect)
    {
        window.SetContentRect(rect);
        Update();
        return screen->GetWidth();
    };
    EXPECT_EQ(getWidth({2300, 100, 400, 300}), 400);
    EXPECT_EQ(getWidth({2300, 100, 600, 300}), 1200);
    EXPECT_EQ(getWidth({2200, 100, 600, 300}), 600);
}

TEST_F(ScreenManagerTest, FindsOutHowBrightTheDisplayIs)
{
    Host::Gpu::SetDevices({Host::Gpu::DescribeDiscreteDevice()});
    BuildSettings& build = *MakeObject<BuildSettings>();
    SetManagerPtrInContext(kBuildSettings, &build);
    build.m_GraphicsAPIs = {kGfxDeviceMetal};
    ChooseRenderer();

    HDROutputSettings& output = screen->GetHDROutputSettings();
    Apply(640, 360, kWindowed);
    EXPECT_FALSE(output.m_DisplayHDRCapable);
    EXPECT_EQ(output.m_MaxToneMapLuminance, 100);
    EXPECT_EQ(output.m_MinToneMapLuminance, 0);

    Host::Screen& bright = desktop.AddScreen({2560, 0, 1000, 1000});
    bright.brightness = 120;
    bright.potentialBrightness = 200;
    desktop.window->SetContentRect({2600, 100, 640, 360});
    EXPECT_TRUE(output.m_DisplayHDRCapable);
    EXPECT_EQ(output.m_MaxToneMapLuminance, HDROutputSettings::kUnknownLuminance) << "12000 nits make no sense";
    EXPECT_EQ(output.m_MinToneMapLuminance, HDROutputSettings::kUnknownLuminance);
    EXPECT_FALSE(output.IsAvailable()) << "the project does not want it";

    GetGraphicsCaps().m_HDRDisplaySupportFlags = HDROutputSettings::kSwitchableAtRuntime;
    output.RequestHDRModeChange(true);
    GetGraphicsCaps().m_HDRDisplaySupportFlags = 0;
    EXPECT_TRUE(screen->ApplyPendingRequests());
    EXPECT_EQ(GetImage(), "640x360 mode 3");

    // A further window tells of its own display.
    HDROutputSettings further;
    PlayerWindow window({100, 100, 640, 360}, Host::kBorderless);
    PlayerWindowView view;
    view.GetMetalSurface().hdrSettings = &further;
    window.SetContentView(&view);
    screen->SetView(1, &view);
    screen->UpdateHDRDisplaySupport();
    EXPECT_EQ(further.m_MaxToneMapLuminance, 100);
    EXPECT_TRUE(output.m_DisplayHDRCapable);
    screen->SetView(1, nullptr);

    build.m_GraphicsAPIs = {};
    ChooseRenderer();
    Host::Gpu::SetDevices({});
}

// --- The cursor ---

TEST_F(ScreenManagerTest, LocksTheCursorWhenNothingStandsAgainstIt)
{
    Apply(1000, 600, kWindowed);
    desktop.mouse = desktop.window->rect.GetOrigin();
    desktop.Send({.type = Host::kMouseEntered});
    screen->SetCursorLockState(kCursorLocked);
    EXPECT_FALSE(desktop.isMouseCaptured);
    screen->UpdateCursorLock();
    EXPECT_TRUE(desktop.isMouseCaptured);
    EXPECT_FALSE(desktop.isCursorVisible);
    EXPECT_TRUE(screen->GetShowCursor()) << "as scripts have set it";
    EXPECT_EQ(desktop.mouse.x, desktop.window->rect.x + 500);

    EXPECT_TRUE(screen->ConsumeSuppressedMouseDelta(0, 0));
    EXPECT_TRUE(screen->ConsumeSuppressedMouseDelta(5, 0));
    EXPECT_TRUE(screen->ConsumeSuppressedMouseDelta(5, 0));
    EXPECT_FALSE(screen->ConsumeSuppressedMouseDelta(5, 0));

    Apply(800, 600, kWindowed);
    screen->KeepLockedCursorInMiddle();
    EXPECT_EQ(desktop.mouse.x, desktop.window->rect.x + 400);

    const Host::Point titleBar = {20, 610};
    desktop.Send({.type = Host::kMouseExited});
    desktop.Send({.type = Host::kLeftMouseDown, .location = titleBar});
    screen->UpdateCursorLock();
    EXPECT_FALSE(desktop.isMouseCaptured);
    EXPECT_TRUE(desktop.isCursorVisible);
    desktop.Send({.type = Host::kLeftMouseUp, .location = titleBar});
    screen->UpdateCursorLock();
    desktop.Send({.type = Host::kMouseEntered});
    EXPECT_TRUE(desktop.isMouseCaptured);

    desktop.window->onChange(WindowChange::LiveResizeBegan);
    EXPECT_FALSE(desktop.isMouseCaptured);
    screen->SetCursorLockState(kCursorFree);
    screen->SetShowCursor(false);
    EXPECT_FALSE(desktop.isCursorVisible);
    desktop.Send({.type = Host::kMouseExited});
    EXPECT_TRUE(desktop.isCursorVisible);

    EXPECT_FALSE(desktop.isSleepAllowed || MaySystemSleep());
    screen->SetSleepTimeout(300);
    EXPECT_EQ(screen->GetSleepTimeout(), kSystemSleepTimeout);
    EXPECT_TRUE(desktop.isSleepAllowed && MaySystemSleep());
}

/// The picture has fewer pixels than the screen has points, or more.
TEST_F(ScreenManagerTest, TheMouseStaysInThePicture)
{
    for (const double scale : {0.5, 2.0})
    {
        desktop.screens[0].backingScale = std::max(scale, 1.0);
        Apply(int32_t(2560 * scale), int32_t(1440 * scale), kFullscreenWindow);
        Host::Event drag = {.type = Host::kLeftMouseDragged,
                            .window = screen->GetMainView()->GetWindow(),
                            .location = {2559.75, 1439.75},
                            .delta = {20, -10}};
        const InputEvent event = CreateInputEventFromEvent(drag, nullptr, false);
        EXPECT_EQ(event.mousePosition, Vector2f(float(2560 * scale) - 1, 0)) << "a button in the corner of the screen";
        EXPECT_EQ(event.delta, Vector2f(float(20 * scale), float(-10 * scale)));

        input.SetMousePosition({30, 40});
        desktop.Send({.type = Host::kKeyDown, .keyCode = 0x7E});
        InputEvent key;
        ASSERT_TRUE(GetGUIEventManager().PopEvent(key));
        EXPECT_EQ(key.mousePosition, Vector2f(30, float(1440 * scale) - 41));
    }
}
