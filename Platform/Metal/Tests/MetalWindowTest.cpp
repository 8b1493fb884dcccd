#include "GameData/Material.h"
#include "GameData/Mesh.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "GameData/Texture.h"
#include "Host/Paths.h"
#include "Platform/macOS/Player/PlayerMain.h"
#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GfxDeviceType.h"
#include "Runtime/Graphics/Image.h"
#include "Runtime/Screens/DisplayList.h"
#include "TestFolders.h"
#include "Tests/Support/DisplayServer.h"
#include "Tests/Support/FakeDesktop.h"
#include "Tests/Support/FakeModules.h"
#include "Tests/Support/GameBundle.h"

#include <gmock/gmock.h>

// Behind the others, for the sake of its macros
#include <X11/Xlib.h>
#include <X11/Xutil.h>

using testing::HasSubstr;

namespace
{
constexpr int kWidth = 320, kHeight = 240;

/// The only one of the display, a letter for each piece of it.
std::string DescribeWindow()
{
    const std::unique_ptr<Display, int (*)(Display*)> connection(XOpenDisplay(nullptr), &XCloseDisplay);
    Display* const display = connection.get();
    Window root, parent;
    Window* children = nullptr;
    unsigned int count = 0;
    XQueryTree(display, DefaultRootWindow(display), &root, &parent, &children, &count);
    std::unique_ptr<XImage, void (*)(XImage*)> image(nullptr, [](XImage* seen) { XDestroyImage(seen); });
    for (unsigned int i = 0; i < count && !image; ++i)
    {
        XWindowAttributes attributes;
        XGetWindowAttributes(display, children[i], &attributes);
        if (attributes.width == kWidth && attributes.height == kHeight && attributes.map_state == IsViewable)
            image.reset(XGetImage(display, children[i], 0, 0, kWidth, kHeight, AllPlanes, ZPixmap));
    }
    XFree(children);
    if (!image)
        return "no window\n";
    constexpr int kPiece = 20;
    std::string text;
    for (int y = kPiece / 2; y < kHeight; y += kPiece)
    {
        for (int x = kPiece / 2; x < kWidth; x += kPiece)
        {
            const unsigned long color = XGetPixel(image.get(), x, y) & 0xFFFFFF;
            text += color == 0x000080   ? '.'
                    : color == 0xFF0000 ? 'R'
                    : color == 0x00FF00 ? 'G'
                    : color == 0xFFFFFF ? 'W'
                    : color == 0xFFFF00 ? 'Y'
                                        : '?';
        }
        text += '\n';
    }
    return text;
}

void Watch(int32_t)
{
    constexpr int kWatchedFrame = 7; // the window shows the ones before
    static int s_Frame;
    if (++s_Frame == kWatchedFrame)
        fprintf(stderr, "%s", DescribeWindow().c_str());
}

void TellTarget(const char* name)
{
    GfxDevice& device = *GetGfxDevice();
    uint8_t pixel[4] = {};
    ImageReference image(1, 1, 4, kFormatRGBA8_UNorm, pixel);
    device.ReadPixels(image, 10, 10, 1, 1, 0, 0);
    fprintf(stderr, "%s: %ux%u %02x%02x%02x\n", name, device.GetCurrentTargetWidth(), device.GetCurrentTargetHeight(),
            pixel[0], pixel[1], pixel[2]);
}

/// Of the target that the display's cameras have drawn into.
void TellColor(int32_t display)
{
    static int s_Frame;
    s_Frame += display == 0;
    if ((s_Frame == 2 || s_Frame == 3) && display == 0) // a script may do it twice
        ActivateDisplay(1);
    if (s_Frame == 6)
        TellTarget(("display " + std::to_string(display)).c_str());
}

/// Of the middle of all windows, once they have shown some frames, and of what scripts can take a picture of.
void TellShownColors(int32_t display)
{
    static int s_Frame;
    if (display != 0)
        return;
    if (++s_Frame == 2)
        ActivateDisplay(1);
    if (s_Frame != 9)
        return;
    GlobalCallbacks::Get().frameRendered.Register(
        []
        {
            if (s_Frame == 9)
                TellTarget("picture");
        });
    for (const uint32_t shown : {0, 1})
    {
        PlayerWindowView& view = *ScreenManagerOSXStandalone::Get()->GetView(shown);
        const Host::Picture picture = view.GetMetalSurface().layer->GetShownPicture();
        const uint32_t color = picture.pixels.empty() ? 0 : picture.pixels[picture.pixels.size() / 2] & 0xFFFFFF;
        fprintf(stderr, "window %u: %ux%u %06x\n", shown, picture.width, picture.height, color);
    }
}

/// Stands in for the GUI, which comes last on each display.
struct Onlooker final : FakeGUI
{
    void RepaintDisplay(int32_t display) override { s_Look(display); }

    static inline void (*s_Look)(int32_t display);
};

/// A game that is played in a process of its own, where somebody looks at what is drawn. It ends after some frames.
struct MetalWindowTest : testing::Test
{
    MetalWindowTest() : game(TEST_BUILD_FOLDER "/PlayerTestScripts/GameAssembly.dylib")
    {
        GTEST_FLAG_SET(death_test_style, "threadsafe");
        game.data.bootConfig = {{"force-gfx-direct", ""}};
        game.data.Manager("BuildSettings")["m_GraphicsAPIs"] = std::vector{kGfxDeviceMetal};
        AddScriptComponent(scene, AddGameObject(scene, "buffer"), game.data.AddScript("BufferWitness", "Game"), {});
    }

    void AddCamera(int display, const std::array<float, 3>& background)
    {
        GameData::StoredObject camera = GameData::OrthographicCamera(6);
        camera["m_ClearFlags"] = 2;
        for (size_t i = 0; i < background.size(); ++i)
            camera["m_BackGroundColor"][std::string(1, "rgb"[i])] = background[i];
        camera["m_TargetDisplay"] = display;
        camera["m_HDR"] = false;
        AddBehaviour(scene, AddGameObject(scene, "eye", {.position = {0, 0, -4}}), std::move(camera));
    }

    [[noreturn]] void Play(void (*look)(int32_t display))
    {
        GameData::WriteDataFolder(game.contents + "/Resources/Data", game.data);
        setenv("HOME", game.folder.GetPath().c_str(), 1);
        setenv("HOST_GPU_DEVICES", "1", 1);
        Host::OverrideExecutablePath(game.contents + "/MacOS/Game");
        Onlooker::s_Look = look;
        // By then, the GUI's own module is there.
        GlobalCallbacks::Get().cameraWillRender.Register([](Camera&) { static Onlooker s_Onlooker; });
        const char* arguments[] = {"Game", "-logfile",       "-",  "-screen-fullscreen", "0", "-screen-width",
                                   "320",  "-screen-height", "240"};
        dup2(2, 1);
        exit(PlayerMain(std::size(arguments), arguments));
    }

    GameBundle game;
    GameData::SerializedFile& scene = game.data.AddScene("Assets/Flag.quarn").objects;
};
} // namespace

TEST_F(MetalWindowTest, ShowsTheScene)
{
    if (!StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    AddCamera(0, {0, 0, 128 / 255.0F});
    const GameData::ObjectRef shader = game.data.AddShader(GameData::ReadShaderFile(SHADER_FOLDER "/BlitCopy.shader"));
    const std::string pixels("\xFF\0\0\xFF\0\xFF\0\xFF\xFF\xFF\xFF\xFF\xFF\xFF\0\xFF", 16);
    const GameData::ObjectRef cloth =
        scene.Add(GameData::Texture2D({.name = "cloth", .width = 2, .height = 2, .pixels = pixels, .filterMode = 0}));
    const GameData::ObjectRef material =
        scene.Add(GameData::Material({.name = "flag", .shader = shader, .textures = {{"_MainTex", {cloth}}}}));
    const GameData::GameObjectRef flag = AddGameObject(scene, "flag", {.position = {1, 1, 0}, .scale = {8, 4, 1}});
    AddComponent(scene, flag, GameData::MeshFilter(scene.Add(GameData::Mesh(GameData::CubeMesh()))));
    AddComponent(scene, flag, GameData::MeshRenderer({material}));
    EXPECT_EXIT(Play(&Watch), testing::ExitedWithCode(0),
                testing::AllOf(HasSubstr("Metal devices available: 1\n"), HasSubstr("numbers 3 1 4 1\n"),
                               HasSubstr("................\n"
                                         "................\n"
                                         "................\n"
                                         ".....WWWWYYYY...\n"
                                         ".....WWWWYYYY...\n"
                                         ".....RRRRGGGG...\n"
                                         ".....RRRRGGGG...\n"
                                         "................\n")));
}

TEST_F(MetalWindowTest, FurtherDisplaysHaveWindowsOfTheirOwn)
{
    AddCamera(0, {0, 0, 1});
    AddCamera(1, {1, 0, 0});
    const auto play = [&](void (*look)(int32_t display))
    {
        FakeDesktop desktop;
        desktop.AddScreen({0, 0, 640, 480});
        desktop.AddScreen({640, 0, 400, 300});
        Play(look);
    };
    EXPECT_EXIT(play(&TellColor), testing::ExitedWithCode(0),
                testing::AllOf(HasSubstr("display 0: 640x480 0000ff\n"), HasSubstr("display 1: 400x300 ff0000\n")));
    EXPECT_EXIT(play(&TellShownColors), testing::ExitedWithCode(0),
                testing::AllOf(HasSubstr("window 0: 640x480 0000ff\n"), HasSubstr("window 1: 400x300 ff0000\n"),
                               HasSubstr("picture: 640x480 0000ff\n")));
}

TEST_F(MetalWindowTest, CamerasGoToTheDisplayWhoseBuffersTheyGet)
{
    AddCamera(0, {0, 0, 1});
    const auto play = [&]
    {
        FakeDesktop desktop;
        desktop.AddScreen({0, 0, 640, 480});
        desktop.AddScreen({640, 0, 400, 300});
        Play(
            [](int32_t display)
            {
                static int s_Calls;
                if (++s_Calls == 4) // the second one is there now
                {
                    RenderSurfaceHandle color = nullptr, depth = nullptr;
                    GetDisplayRenderingBuffers(1, color, depth);
                    FindAllObjects<Camera>()[0]->SetTargetBuffers(1, &color, depth);
                }
                TellColor(display);
            });
    };
    EXPECT_EXIT(play(), testing::ExitedWithCode(0), HasSubstr("display 1: 400x300 0000ff\n"));
}

/// The last display takes the place of one that was pulled out, and keeps its window.
TEST_F(MetalWindowTest, WindowsFollowTheirDisplays)
{
    AddCamera(0, {0, 0, 1});
    AddCamera(1, {1, 0, 0});
    const auto play = [&]
    {
        FakeDesktop desktop;
        desktop.AddScreen({0, 0, 640, 480});
        desktop.AddScreen({640, 0, 400, 300});
        desktop.AddScreen({1040, 0, 320, 200});
        Play(
            [](int32_t display)
            {
                static int s_Calls;
                if (display == 0 && ++s_Calls == 2)
                {
                    ActivateDisplay(2);
                    ActivateDisplay(1);
                    std::vector<Host::Screen>& screens = static_cast<FakeDesktop&>(Host::Desktop::Get()).screens;
                    screens.erase(screens.begin() + 1);
                    UpdateDisplayList();
                }
                TellColor(display);
            });
    };
    EXPECT_EXIT(play(), testing::ExitedWithCode(0), HasSubstr("display 1: 320x200 ff0000\n"));
}
