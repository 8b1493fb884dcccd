/*
 * Plays the splash screen at chosen times and compares a trace of stages and draw calls. A
 * graphics device that draws nothing writes down textures, colours and corners, and a callback
 * adds the stage changes, all into s_Trace. GoTo restarts the show and moves it to a time; DrawAt
 * draws a frame there as well. Shaders, pictures and sprites are made by hand, with numbers that
 * identify them in the trace. The test of zooming and fading bypasses the show and hands a
 * SplashScreenState to the drawing functions itself.
 */
#include "Runtime/Player/SplashScreen.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Modules/XRStartupInterface.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/SplashScreenDrawing.h"
#include "Runtime/Player/UnusedAssets.h"
#include "Runtime/Screens/ScreenManager.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Serialize/SerializedShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"
#include "Runtime/Sprites/Sprite.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <string>
#include <utility>
#include <vector>

namespace
{
std::string s_Trace;
std::string TakeTrace()
{
    return std::exchange(s_Trace, "");
}

class Picture final : public Texture2D
{
    DECLARE_NATIVE_CLASS(Picture, Texture2D, 5320)
public:
    using Texture2D::Texture2D;
    // Looks through the live objects, so null tells that the picture has been unloaded.
    static Picture* Find(int number)
    {
        for (Picture* picture : FindAllObjects<Picture>())
            if (picture->number == number)
                return picture;
        return nullptr;
    }
    void SetNumber(int value)
    {
        number = value;
        // Lets the device get from the texture ID in a property sheet back to this picture.
        RegisterTextureID();
    }
    int number = 0;
};
REGISTER_NATIVE_CLASS(Picture, "Test")

/// Notes what is drawn: rectangles in pixels by their lower left and upper right corners, all else in percent.
class TracingDevice final : public NullGfxDevice
{
public:
    TracingDevice() : NullGfxDevice(kMemGfxDevice)
    {
        m_Renderer = kGfxDeviceMetal;
        SetRealGfxDevice(this);
        SetGfxDevice(this);
    }
    ~TracingDevice() override
    {
        SetGfxDevice(nullptr);
        SetRealGfxDevice(nullptr);
    }

    GpuProgram* CreateGpuProgram(uint32_t, const dynamic_array<uint8_t>&, GpuProgramCreationRecord&) override
    {
        return NewWithLabel<GpuProgram>(kMemGfxDevice);
    }
    void Clear(uint32_t, const ColorRGBAf& color, float, uint32_t) override
    {
        Note("clear", {color.r * 100, color.g * 100, color.b * 100});
    }
    void SetShadersMainThread(const GpuProgram* const (&)[kShaderTypeCount],
                              const GpuProgramParameters* const (&)[kShaderTypeCount], const ShaderPropertySheet* sheet,
                              const ShaderPropertySheet*) override
    {
        uint32_t count;
        const void* texture = sheet->Find(FastPropertyName("_MainTex"), kShaderPropTexture, count);
        const void* color = sheet->Find(FastPropertyName("_Color"), kShaderPropVector, count);
        // The texture is used without a check, so a shader drawn here needs a _MainTex property,
        // which MakeShader adds. _Color may be absent, and then no opacity is noted.
        const TextureID id = static_cast<const TexturePropertyBinding*>(texture)->textureID;
        const Texture* picture = Texture::FindTextureByID(id);
        Note("texture", {picture ? float(static_cast<const Picture*>(picture)->number) : 0});
        if (color)
            Note("opacity", {static_cast<const Vector4f*>(color)->w * 100});
    }
    void ImmediateColor(float r, float g, float b, float a) override
    {
        Note("color", {r * 100, g * 100, b * 100, a * 100});
    }
    void ImmediateVertices(const Vector3f* positions, const Vector3f* uvs, const ColorRGBAf*, int32_t) override
    {
        // Corners 0 and 2 of the quad lie opposite each other and describe the whole rectangle.
        Note("at", {positions[0].x, positions[0].y, positions[2].x, positions[2].y});
        Note("uv", {uvs[0].x * 100, uvs[0].y * 100, uvs[2].x * 100, uvs[2].y * 100});
    }
    void DrawBuffersWithArgs(GfxBuffer*, uint8_t, GfxBuffer* const*, const uint32_t*, uint16_t, const DrawBuffersRange*,
                             uint32_t, VertexDeclaration*) override
    {
        // AddLogo's sprite reaches from -1, 0 to 3, 2. Its projected corners are scaled from the
        // range of -1 to 1 to 640x480 pixels, so that 0 lands at 320 and 240.
        const Vector3f lower = GetProjectionMatrix().MultiplyPoint3({-1, 0, 0});
        const Vector3f upper = GetProjectionMatrix().MultiplyPoint3({3, 2, 0});
        Note("logo at", {(lower.x + 1) * 320, (lower.y + 1) * 240, (upper.x + 1) * 320, (upper.y + 1) * 240});
    }

private:
    static void Note(const char* what, std::initializer_list<float> numbers)
    {
        s_Trace += what;
        for (const float number : numbers)
            s_Trace += " " + std::to_string(std::lround(number));
        s_Trace += "; ";
    }
};

struct SplashScreenTest : testing::Test, ObjectSystem
{
    SplashScreenTest()
    {
        SetManagerPtrInContext(kPlayerSettings, MakeObject<PlayerSettings>());
        SetManagerPtrInContext(kShaderNameRegistry, MakeObject<ShaderNameRegistry>());
        SetScreenManager(&screen);
        screen.SetupBatchModeResolution();
        settings().m_SplashScreenAnimation = 0;
        // Ends a show that an earlier test may have left going. The callback is registered after
        // this, so that stage change isn't noted.
        CancelSplashScreen();
        s_Trace.clear();
        GlobalCallbacks::Get().splashScreenStageChanged.Register(&NoteStage);
    }
    ~SplashScreenTest()
    {
        DestroyAllObjects(); // before the device
        GlobalCallbacks::Get().splashScreenStageChanged.Unregister(&NoteStage);
        SetScreenManager(nullptr);
        SetManagerPtrInContext(kPlayerSettings, nullptr);
        SetManagerPtrInContext(kShaderNameRegistry, nullptr);
    }

    static SplashScreenSettings& settings() { return GetPlayerSettings().splashScreen; }

    static void NoteStage(int32_t stage) { s_Trace += "stage " + std::to_string(stage) + "; "; }

    /// One with a single pass, which the device can draw.
    static Shader& MakeShader(bool hasColor)
    {
        constexpr int32_t kMetalVertexType = 23;
        Shader& shader = *MakeObject<Shader>();
        SerializedPass& pass = shader.GetParsedForm().m_SubShaders.emplace_back().m_Passes.emplace_back();
        for (const ShaderType stage : {kShaderVertex, kShaderFragment})
        {
            pass.m_ProgramMask |= 1 << stage;
            pass.m_Programs[stage].m_SubPrograms.emplace_back().m_GpuProgramType = kMetalVertexType;
        }
        dynamic_array<SerializedProperty>& properties = shader.GetParsedForm().m_PropInfo.m_Props;
        properties.emplace_back().m_Name = "_MainTex";
        properties.back().m_Type = kPropertyTexture;
        if (hasColor)
            properties.emplace_back().m_Name = "_Color";
        shader.AwakeFromLoadThreaded();
        shader.AwakeFromLoad(kAwakeFromFile);
        return shader;
    }
    static void AddShaders()
    {
        GetShaderNameRegistry().AddShader(PPtr<Shader>(&MakeShader(false)), "Hidden/Internal-GUITexture");
        GetShaderNameRegistry().AddShader(PPtr<Shader>(&MakeShader(true)), "Sprites/Default");
    }
    static Picture* AddPicture(int number)
    {
        Picture* picture = MakeObject<Picture>();
        picture->SetNumber(number);
        return picture;
    }
    /// 4 units wide and 2 units high, from -1 on.
    static Sprite* AddLogo(int texture)
    {
        auto* logo = CreateEngineObject<Sprite>();
        // At 100 pixels to the unit 400x200 gives 4x2, and a pivot at a quarter of the width puts
        // the left edge at -1.
        logo->Initialize({.texture = AddPicture(texture), .rect = Rectf(0, 0, 400, 200), .pivot = Vector2f(0.25F, 0)});
        return logo;
    }

    /// What happens on the way there.
    static std::string GoTo(float time)
    {
        // Cancelling makes the show start anew at each call. A stage change that this causes is
        // cleared away, so the trace holds just the way to the given time.
        CancelSplashScreen();
        s_Trace.clear();
        SetSplashScreenTime(time);
        return TakeTrace();
    }
    static std::string DrawAt(float time)
    {
        // The returned stages are dropped, which leaves the draw calls alone in the trace.
        GoTo(time);
        DrawSplashScreen(false);
        return TakeTrace();
    }

    ScreenManager screen;
    TracingDevice device;
};
constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
constexpr float kInfinity = std::numeric_limits<float>::infinity();
} // namespace

TEST_F(SplashScreenTest, ShowsEachLogoForItsTime)
{
    settings().m_ShowQuarnSplashLogo = false;
    // The durations 1, NaN and -5 count as 2, so the sum is 2 + 30 + 2 + 2 = 36. At 36.1 the fade
    // out runs, and by 36.6 it is over.
    for (const float duration : {1.0F, 30.0F, kNaN, -5.0F}) // two seconds at least
        settings().m_SplashScreenLogos.push_back({{}, duration});
    EXPECT_EQ(GoTo(-1), "stage 1; ");
    EXPECT_EQ(GoTo(35), "stage 1; ");
    EXPECT_EQ(GoTo(36.1F), "stage 1; stage 2; ");
    EXPECT_EQ(GoTo(36.6F), "stage 1; stage 2; stage 3; ");
    EXPECT_EQ(GoTo(kInfinity), "stage 1; stage 2; stage 3; ");
    // NaN counts as the beginning, unlike infinity, which lies past the end.
    EXPECT_EQ(GoTo(kNaN), "stage 1; ");
}

TEST_F(SplashScreenTest, NothingHoldsUpTheStart)
{
    EXPECT_EQ(GoTo(0), "stage 1; stage 2; "); // the engine's logo is missing
    settings().m_ShowQuarnSplashLogo = false;
    EXPECT_EQ(GoTo(0), "stage 1; stage 2; ");
    // Neither a sprite that can't be found nor an endless duration keeps the show in stage 1.
    settings().m_SplashScreenLogos.push_back({PPtr<Sprite>(12345), kInfinity});
    EXPECT_EQ(GoTo(60), "stage 1; stage 2; ");
    CapturedLog log;
    EXPECT_EQ(DrawAt(1), "");
    EXPECT_EQ(log.GetText(), "Could not find splash screen shader: 'Hidden/Internal-GUITexture'\n"
                             "Could not find splash screen shader: 'Sprites/Default'\n");
}

TEST_F(SplashScreenTest, DrawsLogosBeforeTheBackground)
{
    AddShaders();
    settings().m_SplashScreenBackgroundColor = {0.2F, 0.2F, 0.2F, 0};
    settings().m_QuarnSplashLogo = AddLogo(1);
    // Colours are handed over at half their value: 0.2 becomes 10 percent, and full opacity 50.
    // The alpha of 0 in the setting has no effect.
    constexpr char kBackground[] = "texture 0; color 10 10 10 50; at 0 0 640 480; uv 0 0 100 100; ";

    // The engine's logo alone
    EXPECT_EQ(DrawAt(1), kBackground + std::string("texture 1; opacity 100; logo at 166 163 474 317; "));
    // Below another
    settings().m_SplashScreenLogos.push_back({AddLogo(2), 10});
    // The other logo stands on the middle line, from 240 up, and the engine's goes below it at its
    // former size of 308x154.
    EXPECT_EQ(DrawAt(5), kBackground + std::string("texture 2; opacity 100; logo at 128 240 512 432; "
                                                   "texture 1; opacity 100; logo at 166 55 474 209; "));
    // As one of them
    settings().m_SplashScreenLogos = {{AddLogo(3), 10}, {settings().m_QuarnSplashLogo, 10}};
    // Once the engine's logo is in the list, it isn't added below the others but waits for its own
    // turn, which starts at 10 seconds.
    EXPECT_EQ(DrawAt(5), kBackground + std::string("texture 3; opacity 100; logo at 96 128 544 352; "));
    EXPECT_EQ(DrawAt(15), kBackground + std::string("texture 1; opacity 100; logo at 166 163 474 317; "));
}

TEST_F(SplashScreenTest, ZoomsAndFades)
{
    settings().m_SplashScreenBackgroundLandscapeAspect = 2;
    settings().m_SplashScreenBackgroundPortraitAspect = 0.5F;
    settings().m_SplashScreenBackgroundPortraitUvs = {0, 0, 0.5F, 0.5F};
    SplashScreenState state;
    state.m_BackgroundMaterial = Material::CreateMaterial(MakeShader(false), 0);
    state.m_ForegroundMaterial = Material::CreateMaterial(MakeShader(true), 0);
    state.m_Stage = kSplashScreenShowingLogos;
    state.m_TotalDuration = 10;
    state.m_PhaseDuration = 10;
    state.m_BackgroundZoom = state.m_LogoZoom = 1;
    const auto drawBackground = [&](double now, float width, float height)
    {
        DrawSplashScreenBackground(device, state, Rectf(0, 0, width, height), now);
        return TakeTrace();
    };

    state.m_BackgroundPortrait = AddPicture(2);
    // A portrait picture without a landscape one isn't used, even on a portrait screen.
    EXPECT_EQ(drawBackground(0, 300, 600), "texture 0; color 6 6 6 50; at 0 0 300 600; uv 0 0 100 100; ");
    state.m_BackgroundLandscape = AddPicture(1);
    EXPECT_EQ(drawBackground(0, 300, 600), "texture 2; color 50 50 50 50; at 0 0 300 600; uv 0 0 50 50; ");
    // The picture has an aspect of 2 and the screen 4/3, so two thirds of its width are visible:
    // from 1/6 to 5/6, or 17 to 83.
    EXPECT_EQ(drawBackground(0, 640, 480), "texture 1; color 50 50 50 50; at 0 0 640 480; uv 17 0 83 100; ");
    // At the end of the phase the picture is enlarged 1.5 times around its centre. The visible
    // width shrinks from 67 percent to 44, from 28 to 72, and the height from 100 to 67, from 17
    // to 83.
    EXPECT_EQ(drawBackground(10, 640, 480), "texture 1; color 50 50 50 50; at 0 0 640 480; uv 28 17 72 83; ");
    state.m_Stage = kSplashScreenFadingOut;
    state.m_PhaseStart = 10;
    // A quarter of a second halves the opacity from 50 to 25, so the fade takes half a second. The
    // zoom stays where it ended, and long afterwards the opacity rests at 0 instead of going
    // negative.
    EXPECT_EQ(drawBackground(10.25, 640, 480), "texture 1; color 50 50 50 25; at 0 0 640 480; uv 28 17 72 83; ");
    EXPECT_EQ(drawBackground(1000, 640, 480), "texture 1; color 50 50 50 0; at 0 0 640 480; uv 28 17 72 83; ");

    state.m_PhaseStart = 0;
    state.m_CurrentLogo = AddLogo(3);
    const auto drawForeground = [&](double now)
    {
        DrawSplashScreenForeground(device, state, Rectf(0, 0, 640, 480), now);
        return TakeTrace();
    };
    // At opacity 0 nothing is drawn at all. The logo takes 0.8 seconds to appear and the last 0.8
    // of the 10 to vanish, so 0.4 and 9.6 both give 50. Meanwhile it grows from 302 to 440 pixels
    // in width.
    EXPECT_EQ(drawForeground(0), "");
    EXPECT_EQ(drawForeground(0.4), "texture 3; opacity 50; logo at 169 164 471 316; ");
    EXPECT_EQ(drawForeground(9.2), "texture 3; opacity 100; logo at 105 132 535 348; ");
    EXPECT_EQ(drawForeground(9.6), "texture 3; opacity 50; logo at 100 130 540 350; ");
}

TEST_F(SplashScreenTest, LetsImagesGoThatTheGameDoesNotUse)
{
    AddShaders();
    settings().m_QuarnSplashLogo = AddLogo(1);
    settings().m_SplashScreenBackgroundLandscape = AddPicture(2);
    for (const int texture : {3, 4})
        settings().m_SplashScreenLogos.push_back({AddLogo(texture), 2});
    // This material is no part of the splash screen and stays loaded by its flag. It holds picture
    // 4, which therefore outlasts the show.
    Material& sign = *Material::CreateMaterial(MakeShader(false), kHideFlagDontUnload);
    sign.SetTexture(FastPropertyName("_MainTex"), Picture::Find(4));
    const auto getTextures = []
    {
        UnloadUnusedAssets();
        std::string textures;
        for (int i = 1; i <= 4; ++i)
            textures += Picture::Find(i) ? std::to_string(i) : "";
        return textures;
    };

    DrawAt(1);
    EXPECT_EQ(getTextures(), "1234");
    SetSplashScreenTime(3);
    // Picture 3 belongs to the first logo, whose 2 seconds are over. Picture 4 has its turn now,
    // and 1 and 2 stay until the show is cancelled.
    EXPECT_EQ(getTextures(), "124");
    CancelSplashScreen();
    EXPECT_EQ(getTextures(), "4");
}

TEST_F(SplashScreenTest, HeadsetsMayShowTheirOwn)
{
    struct Headset final : XRStartupInterface
    {
        Headset() { SetXRStartupInterface(this); }
        ~Headset() { SetXRStartupInterface(nullptr); }
        bool HandlesSplashScreen() override { return true; }
        void BeginSplashScreen() override {}
    } headset;
    BeginSplashScreen(false);
    EXPECT_FALSE(DrawSplashScreen(true));
    // The headset takes over, so nothing is drawn and stage 2, the fade out, is skipped.
    EXPECT_EQ(TakeTrace(), "stage 1; stage 3; ");
}

TEST_F(SplashScreenTest, BackgroundsLetLogosStandOut)
{
    const auto getBackground = [](ColorRGBAf color, int32_t logoStyle, float opacity)
    {
        settings().m_SplashScreenBackgroundColor = color;
        settings().m_SplashScreenLogoStyle = logoStyle;
        settings().m_SplashScreenOverlayOpacity = opacity;
        const ColorRGBAf background = GetSplashScreenBackgroundColor(nullptr);
        // Whatever alpha the setting has, the background is opaque.
        EXPECT_EQ(background.a, 1);
        return std::vector<int>{int(std::lround(background.r * 100)), int(std::lround(background.g * 100)),
                                int(std::lround(background.b * 100))};
    };
    EXPECT_EQ(getBackground({0.2F, 0.2F, 0.2F, 0}, 0, 1), std::vector({50, 50, 50}));
    // Style 0 brightens. At full strength 0.2 rises to 0.5, as above; half strength goes half the
    // way, to 0.35, while the 1 stays.
    EXPECT_EQ(getBackground({0.2F, 0.6F, 1, 1}, 0, 0.5F), std::vector({35, 68, 100}));
    // Style 1 darkens: the largest part, 1, comes down to 0.5, and the others are halved with it.
    // The next colour peaks at 0.4 and stays as it is.
    EXPECT_EQ(getBackground({0.2F, 0.6F, 1, 1}, 1, 1), std::vector({10, 30, 50}));
    EXPECT_EQ(getBackground({0.2F, 0.3F, 0.4F, 1}, 1, 1), std::vector({20, 30, 40}));
    // A negative opacity, or NaN, counts as 0 and leaves the colour alone.
    EXPECT_EQ(getBackground({0.2F, 0.6F, 1, 1}, 1, -1), std::vector({20, 60, 100}));
    EXPECT_EQ(getBackground({0.2F, 0.6F, 1, 1}, 1, kNaN), std::vector({20, 60, 100}));
}
