#include "GameData/ShaderSource.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Director/PlayableGraph.h"
#include "Runtime/Director/Textures/CameraPlayable.h"
#include "Runtime/Director/Textures/MaterialEffectPlayable.h"
#include "Runtime/Director/Textures/TextureMixerPlayable.h"
#include "Runtime/Director/Textures/TexturePlayableOutput.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/ShowTexture.h"
#include "Tests/Support/StoredObjects.h"

namespace
{
using Pixel = OffscreenDevice::Pixel;
const Pixel kBlack = {0, 0, 0, 255}, kClear = {0, 0, 0, 0}, kGreen = {0, 255, 0, 255};

/// Paints the colour that an expression of uv gives.
struct Painting final : TexturePlayable
{
    Painting(std::string color, int width, int height) : color(std::move(color)), width(width), height(height) {}

    void ProcessFrame(int32_t, const PlayableFrameInfo&) override
    {
        RenderTexture::SetActive(GetOrCreateOutputTexture(width, height));
        ShowTexture(*GetBuiltinWhiteTexture(), "sampler2D", color);
        RenderTexture::SetActive(nullptr);
    }

    std::string color;
    int width, height;
};

struct TexturePlayablesTest : testing::Test, RenderingSystem, TestScripts
{
    TexturePlayablesTest()
    {
        AddEngineShader("Compositing");
        output.SetTarget(&target);
    }
    ~TexturePlayablesTest() override
    {
        if (PlayableGraph* living = handle.Get())
            living->Destroy();
        GlobalCallbacks::Get().playerCleanup.Invoke();
    }

    static RenderTexture& MakeTexture(int width, int height, GraphicsFormat format = kFormatRGBA8_UNorm)
    {
        RenderTextureDesc desc;
        desc.width = width;
        desc.height = height;
        desc.colorFormat = format;
        auto* texture = MakeObject<RenderTexture>();
        texture->SetRenderTextureDesc(desc);
        return *texture;
    }

    void Show(Texture& texture)
    {
        EXPECT_EQ(RenderTexture::GetActive(), nullptr);
        ShowTexture(texture);
    }
    /// The middle of the picture.
    Pixel GetColor(Texture& texture)
    {
        Show(texture);
        return window.GetPixel(32, 32);
    }
    Pixel Evaluate()
    {
        graph.Evaluate(0, 0, 0);
        return GetColor(target);
    }

    PlayableGraphHandle handle = PlayableGraph::Create();
    PlayableGraph& graph = *handle.Get();
    TexturePlayableOutput& output = graph.CreateOutput<TexturePlayableOutput>();
    RenderTexture& target = MakeTexture(64, 64);
};
} // namespace

TEST_F(TexturePlayablesTest, MixersLayPicturesOverEachOther)
{
    auto& mixer = graph.CreatePlayable<TextureMixerPlayable>();
    output.SetSourcePlayable(&mixer, 0);
    EXPECT_EQ(Evaluate(), kClear) << "no picture yet";

    const auto add = [&](const char* color, int width, int height)
    {
        Playable& painting = graph.CreatePlayable<Painting>(color, width, height);
        Playable::Connect(&painting, &mixer, 0, -1);
        return &painting;
    };
    const auto hasSize = [&](int width, int height)
    {
        const RenderTexture* picture = mixer.GetOutputTexture();
        return picture && picture->GetDataWidth() == width && picture->GetDataHeight() == height;
    };
    Playable* red = add("vec4(1, 0, 0, 1)", 32, 16);
    mixer.SetInputWeight(0, 0.5F);
    EXPECT_EQ(Evaluate(), (Pixel{128, 0, 0, 255}));
    EXPECT_TRUE(hasSize(32, 16));

    add("vec4(1)", 128, 128);
    mixer.SetInputWeight(1, 0); // doesn't count
    Playable::Connect(&graph.CreatePlayable<Playable>(kPlayableScript), &mixer, 0, -1);
    add("vec4(0, 0, 1, 0.2)", 8, 64);
    add("vec4(1)", 128, 128); // one too many
    EXPECT_EQ(Evaluate(), (Pixel{102, 0, 51, 255}));
    EXPECT_TRUE(hasSize(32, 64));
    red->Pause();
    mixer.SetInputWeight(4, 0);
    EXPECT_EQ(Evaluate(), (Pixel{0, 0, 51, 255}));
    EXPECT_TRUE(hasSize(8, 64));
    mixer.SetInputWeight(3, 0);
    EXPECT_EQ(Evaluate(), (Pixel{0, 0, 51, 255})) << "the last picture stays";
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(TexturePlayablesTest, FadesStayAsBright)
{
    auto& mixer = graph.CreatePlayable<TextureMixerPlayable>();
    output.SetSourcePlayable(&mixer, 0);
    for (int i = 0; i < 2; ++i)
        Playable::Connect(&graph.CreatePlayable<Painting>("vec4(0, 1, 0, 1)", 64, 64), &mixer, 0, -1);
    for (const float weight : {0.25F, 0.5F, 0.75F})
    {
        mixer.SetInputWeight(0, weight);
        mixer.SetInputWeight(1, 1 - weight);
        EXPECT_EQ(Evaluate(), kGreen) << weight;
    }
}

TEST_F(TexturePlayablesTest, PicturesShowThroughEachOther)
{
    auto& mixer = graph.CreatePlayable<TextureMixerPlayable>();
    output.SetSourcePlayable(&mixer, 0);
    Playable::Connect(&graph.CreatePlayable<Painting>("vec4(uv, 1 - uv.x, 1)", 64, 64), &mixer, 0, -1);
    // A soft disc, low and to the left
    Playable::Connect(
        &graph.CreatePlayable<Painting>("vec4(1, 1, 0.5, smoothstep(0.3, 0.2, distance(uv, vec2(0.35))))", 64, 64),
        &mixer, 0, -1);
    mixer.SetInputWeight(0, 0.75F);
    Evaluate();
    EXPECT_TRUE(window.Shows("Compositing"));
}

TEST_F(TexturePlayablesTest, TargetsOfAnyFormatShowThePicture)
{
    output.SetSourcePlayable(&graph.CreatePlayable<Painting>("vec4(0, 1, 0, 1)", 64, 64), 0);
    for (RenderTexture* other : {&target, &MakeTexture(64, 64, kFormatRGBA16_SFloat), &MakeTexture(16, 8)})
    {
        output.SetTarget(other);
        graph.Evaluate(0, 0, 0);
        EXPECT_EQ(GetColor(*other), kGreen);
    }
    output.SetTarget(&target);
    output.SetSourcePlayable(&graph.CreatePlayable<Playable>(kPlayableScript), 0);
    EXPECT_EQ(Evaluate(), kClear) << "it makes no pictures";
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(TexturePlayablesTest, TracksOfTimelinesAreShown)
{
    auto& timeline = graph.CreatePlayable<Playable>(kPlayableScript);
    timeline.SetPassthrough(true);
    timeline.SetOutputCount(2);
    Playable::Connect(&graph.CreatePlayable<Painting>("vec4(1, 0, 0, 1)", 64, 64), &timeline, 0, -1);
    Playable::Connect(&graph.CreatePlayable<Painting>("vec4(0, 1, 0, 1)", 64, 64), &timeline, 0, -1);
    output.SetSourcePlayable(&timeline, 1);
    EXPECT_EQ(Evaluate(), kGreen);
    output.SetSourcePlayable(&timeline, -1);
    EXPECT_EQ(Evaluate(), (Pixel{255, 0, 0, 255})) << "the first one";
}

TEST_F(TexturePlayablesTest, MaterialsDrawTheirInputs)
{
    // The first picture above, the second below; a second pass turns it all blue.
    Shader& shader = AddShader(GameData::ReadShaderSource(R"(
#pragma shader Effect
#pragma property _MainTex texture white
#pragma property _SecondTex texture white
#pragma state zTest Always culling Off
#pragma vertex
in vec4 in_POSITION0;
out vec2 uv;
void main() { uv = in_POSITION0.xy; gl_Position = vec4(uv * 2 - 1, 0, 1); }
#pragma pass
#pragma fragment
uniform sampler2D _MainTex;
uniform sampler2D _SecondTex;
in vec2 uv;
out vec4 color;
void main() { color = uv.y > 0.5 ? texture(_MainTex, uv) : texture(_SecondTex, uv); }
#pragma pass
#pragma fragment
out vec4 color;
void main() { color = vec4(0, 0, 1, 1); }
)"));
    auto& effect = graph.CreatePlayable<MaterialEffectPlayable>();
    output.SetSourcePlayable(&effect, 0);
    Playable::Connect(&graph.CreatePlayable<Playable>(kPlayableScript), &effect, 0, -1);
    Playable::Connect(&graph.CreatePlayable<Painting>("vec4(1, 0, 0, 1)", 32, 8), &effect, 0, -1);
    Playable::Connect(&graph.CreatePlayable<Painting>("vec4(0, 1, 0, 1)", 8, 64), &effect, 0, -1);
    Playable::Connect(&graph.CreatePlayable<Painting>("vec4(1)", 128, 128), &effect, 0, -1); // one too many
    EXPECT_EQ(Evaluate(), kClear) << "no material yet";

    effect.SetMaterial(PPtr<Material>(Material::CreateMaterial(shader, 0)));
    effect.SetPass(0);
    Evaluate();
    EXPECT_EQ(window.GetPixel(32, 48), (Pixel{255, 0, 0, 255}));
    EXPECT_EQ(window.GetPixel(32, 16), kGreen);
    EXPECT_EQ(effect.GetOutputTexture()->GetDataWidth(), 32);
    EXPECT_EQ(effect.GetOutputTexture()->GetDataHeight(), 64);
    effect.SetPass(-1);
    EXPECT_EQ(Evaluate(), (Pixel{0, 0, 255, 255}));
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(TexturePlayablesTest, CamerasShowWhatTheyHaveDrawn)
{
    Camera& camera = *CreateActiveGameObjectWithComponents("Gate", {"Transform", "Camera"})->GetComponent<Camera>();
    camera.SetClearFlags(kCameraClearSolidColor);
    camera.SetBackgroundColor({0, 1, 0, 1});
    auto& playable = graph.CreatePlayable<CameraPlayable>();
    playable.SetCamera(&camera);
    output.SetSourcePlayable(&playable, 0);
    EXPECT_EQ(Evaluate(), kClear) << "it draws to the screen";

    camera.SetTargetTexture(&MakeTexture(32, 16));
    RenderFrame();
    RenderTexture::SetActive(nullptr);
    EXPECT_EQ(Evaluate(), kGreen);
    EXPECT_EQ(playable.GetOutputTexture()->GetDataWidth(), 32);
    camera.SetTargetTexture(nullptr);
    EXPECT_EQ(Evaluate(), kGreen) << "the last picture stays";

    // What was borrowed goes back, and the target is black again.
    const RenderTexture* borrowed = playable.GetOutputTexture();
    const RenderTextureDesc desc = borrowed->GetDescriptor();
    graph.DestroyPlayable(playable);
    EXPECT_EQ(RenderBufferManager::Get()->GetTempBufferFromDesc(desc), borrowed);
    EXPECT_EQ(GetColor(target), kGreen);
    graph.DestroyOutput(output);
    EXPECT_EQ(GetColor(target), kClear);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(TexturePlayablesTest, ScriptsMakeThem)
{
    RunScript("Game.PlayableCalls", "CheckPictures");
    EXPECT_EQ(log.GetText(), "");
}
