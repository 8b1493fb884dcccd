#include "Host/Paths.h"
#include "Platform/macOS/PlayerMain.h"
#include "Runtime/GfxDevice/GfxDeviceType.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopHooks.h"
#include "Tests/Support/DisplayServer.h"
#include "Tests/Support/GameBundle.h"
#include "Tests/Support/GameData/Material.h"
#include "Tests/Support/GameData/Mesh.h"
#include "Tests/Support/GameData/SceneComponents.h"
#include "Tests/Support/GameData/ShaderSource.h"
#include "Tests/Support/GameData/Texture.h"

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
    Display* const display = XOpenDisplay(nullptr);
    Window root, parent;
    Window* children = nullptr;
    unsigned int count = 0;
    XQueryTree(display, DefaultRootWindow(display), &root, &parent, &children, &count);
    XImage* image = nullptr;
    for (unsigned int i = 0; i < count && !image; ++i)
    {
        XWindowAttributes attributes;
        XGetWindowAttributes(display, children[i], &attributes);
        if (attributes.width == kWidth && attributes.height == kHeight && attributes.map_state == IsViewable)
            image = XGetImage(display, children[i], 0, 0, kWidth, kHeight, AllPlanes, ZPixmap);
    }
    if (!image)
        return "no window\n";
    constexpr int kPiece = 20;
    std::string text;
    for (int y = kPiece / 2; y < kHeight; y += kPiece)
    {
        for (int x = kPiece / 2; x < kWidth; x += kPiece)
        {
            const unsigned long color = XGetPixel(image, x, y) & 0xFFFFFF;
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

void Watch(uint32_t)
{
    constexpr int kWatchedFrame = 7; // the window shows the ones before
    static int s_Frame;
    if (++s_Frame == kWatchedFrame)
        fprintf(stderr, "%s", DescribeWindow().c_str());
}
} // namespace

TEST(MetalWindowTest, ShowsTheScene)
{
    if (!StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    GTEST_FLAG_SET(death_test_style, "threadsafe"); // a process of its own
    GameBundle game(TEST_BUILD_FOLDER "/PlayerTestScripts/GameAssembly.dylib");
    game.data.bootConfig = {{"force-gfx-direct", ""}};
    game.data.Manager("BuildSettings")["m_GraphicsAPIs"] = std::vector{kGfxDeviceMetal};
    GameData::SerializedFile& scene = game.data.AddScene("Assets/Flag.quarn").objects;
    const GameData::GameObjectRef eye = AddGameObject(scene, "eye", {.position = {0, 0, -4}});
    GameData::StoredObject camera = GameData::Camera();
    camera["m_ClearFlags"] = 2;
    camera["m_BackGroundColor"]["r"] = camera["m_BackGroundColor"]["g"] = 0;
    camera["m_BackGroundColor"]["b"] = 128 / 255.0F;
    camera["m_HDR"] = false;
    camera["orthographic"] = true;
    camera["orthographic size"] = 6;
    AddBehaviour(scene, eye, std::move(camera));
    AddScriptComponent(scene, eye, game.data.AddScript("BufferWitness", "Game"), {});

    const GameData::ObjectRef shader = game.data.AddShader(GameData::ReadShaderFile(SHADER_FOLDER "/BlitCopy.shader"));
    const std::string pixels("\xFF\0\0\xFF\0\xFF\0\xFF\xFF\xFF\xFF\xFF\xFF\xFF\0\xFF", 16);
    const GameData::ObjectRef cloth =
        scene.Add(GameData::Texture2D({.name = "cloth", .width = 2, .height = 2, .pixels = pixels, .filterMode = 0}));
    const GameData::ObjectRef material =
        scene.Add(GameData::Material({.name = "flag", .shader = shader, .textures = {{"_MainTex", {cloth}}}}));
    const GameData::GameObjectRef flag = AddGameObject(scene, "flag", {.position = {1, 1, 0}, .scale = {8, 4, 1}});
    AddComponent(scene, flag, GameData::MeshFilter(scene.Add(GameData::Mesh(GameData::CubeMesh()))));
    AddComponent(scene, flag, GameData::MeshRenderer({material}));
    GameData::WriteDataFolder(game.contents + "/Resources/Data", game.data);

    const auto play = [&]
    {
        setenv("HOME", game.folder.GetPath().c_str(), 1);
        setenv("HOST_GPU_DEVICES", "1", 1);
        Host::OverrideExecutablePath(game.contents + "/MacOS/Game");
        g_PlayerLoopHooks.renderImmediateGUI = &Watch;
        const char* arguments[] = {"Game", "-logfile",       "-",  "-screen-fullscreen", "0", "-screen-width",
                                   "320",  "-screen-height", "240"};
        dup2(2, 1);
        PlayerMain(std::size(arguments), arguments);
    };
    EXPECT_EXIT(play(), testing::ExitedWithCode(0),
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
