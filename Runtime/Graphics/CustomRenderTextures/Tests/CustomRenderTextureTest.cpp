#include "Runtime/Graphics/CustomRenderTextures/CustomRenderTexture.h"
#include "GameData/ShaderSource.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/CustomRenderTextures/CustomRenderTextureManager.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Shaders/Material.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ShowTexture.h"
#include "Tests/Support/StoryCast.h"

namespace
{
using Pixel = OffscreenDevice::Pixel;

/// Each update adds some red, and the blue of _Other. The second pass paints green.
const std::string kVertex = R"(#pragma pass
#pragma state culling Off zTest Always zWrite Off
#pragma vertex
uniform vec4 CustomRenderTextureCenters[16];
uniform vec4 CustomRenderTextureSizesAndRotations[16];
out vec2 uv;
void main()
{
    int corner = gl_VertexID % 6, zone = gl_VertexID / 6;
    vec2 place = vec2(corner == 1 || corner == 2 || corner == 4, corner >= 2 && corner != 3) - 0.5;
    uv = CustomRenderTextureCenters[zone].xy + place * CustomRenderTextureSizesAndRotations[zone].xy;
    gl_Position = vec4(uv * 2 - 1, 0, 1);
}
#pragma fragment
in vec2 uv;
out vec4 color;
)";
const std::string kShader = "#pragma shader Paint\n#pragma property _Other texture black\n"
                            "#pragma property _SelfTexture2D texture black\n" +
                            kVertex +
                            R"(uniform sampler2D _SelfTexture2D;
uniform sampler2D _Other;
void main() { color = texture(_SelfTexture2D, uv) + vec4(0.2, 0, texture(_Other, uv).b, 1); }
)" + kVertex + "void main() { color = vec4(0, 1, 0, 1); }\n";

struct CustomRenderTextureTest : testing::Test, RenderingSystem
{
    CustomRenderTextureTest() : RenderingSystem(8, 8), shader(AddShader(GameData::ReadShaderSource(kShader)))
    {
        GetCustomRenderTextureManager() = CustomRenderTextureManager(); // which knows no frames yet
    }

    CustomRenderTexture& Make(const char* name, const ColorRGBAf& initialColor = {0, 0, 0, 1})
    {
        auto& texture = *CreateEngineObject<CustomRenderTexture>();
        texture.SetName(name);
        texture.SetWidth(8);
        texture.SetHeight(8);
        texture.SetFilterMode(kTexFilterPoint);
        texture.SetInitializationMode(kCustomTextureOnLoad);
        texture.SetInitializationColor(initialColor);
        texture.SetMaterial(Material::CreateMaterial(shader, 0));
        return texture;
    }
    static void NextFrame()
    {
        GetTimeManager().Update(0);
        GetCustomRenderTextureManager().Update();
    }
    Pixel GetPixel(Texture& texture, int x, int y)
    {
        window.Activate();
        ShowTexture(texture);
        return window.GetPixel(x, y);
    }

    Shader& shader;
};
} // namespace

TEST_F(CustomRenderTextureTest, PaintsOnWhatItPaintedBefore)
{
    CustomRenderTexture& texture = Make("Rain");
    texture.SetDoubleBuffered(true);
    texture.TriggerUpdate(2); // beside the one on load
    NextFrame();
    GetCustomRenderTextureManager().Update(); // the same frame
    EXPECT_EQ(texture.GetUpdateCount(), 3U);
    EXPECT_EQ(GetPixel(texture, 4, 4), (Pixel{153, 0, 0, 255}));
    NextFrame();
    EXPECT_EQ(texture.GetUpdateCount(), 3U);

    RenderTexture::SetActive(&texture);
    GetGfxDevice()->Clear(kGfxClearColor, {0, 1, 0, 1}, 1, 0);
    texture.TriggerUpdate(1);
    NextFrame();
    EXPECT_EQ(GetPixel(texture, 4, 4), (Pixel{51, 255, 0, 255})) << "on what others have painted, too";
    texture.Release();
    texture.TriggerUpdate(1);
    NextFrame();
    EXPECT_EQ(GetPixel(texture, 4, 4), (Pixel{102, 255, 0, 255}));

    texture.SetUpdateMode(kCustomTextureRealtime);
    texture.SetDoubleBuffered(false);
    NextFrame();
    EXPECT_EQ(texture.GetDoubleBufferRenderTexture(), nullptr);
    EXPECT_EQ(GetPixel(texture, 4, 4), (Pixel{51, 0, 0, 255}));
    texture.SetDoubleBuffered(true);
    NextFrame();
    EXPECT_EQ(GetPixel(texture, 4, 4), (Pixel{102, 0, 0, 255}));

    const int32_t secondID = texture.GetDoubleBufferRenderTexture()->GetInstanceID();
    DeleteObjectInternal(&texture);
    EXPECT_FALSE(Object::FindLoaded(secondID));
}

TEST_F(CustomRenderTextureTest, PaintsAnewWhenTheDeviceHasLostIt)
{
    CustomRenderTexture& texture = Make("Rain", {0, 0, 1, 1});
    texture.SetDoubleBuffered(true);
    NextFrame();
    ReloadGraphicsResources(kGraphicsResourcesRenderTextures);
    NextFrame();
    EXPECT_EQ(GetPixel(texture, 4, 4), (Pixel{51, 0, 255, 255}));
}

TEST_F(CustomRenderTextureTest, PaintsZones)
{
    CustomRenderTexture& texture = Make("Zones", {0, 0, 1, 1});
    texture.SetUpdateZoneSpace(kZonesInPixels);
    texture.SetUpdateZones(
        std::to_array<UpdateZoneInfo>({{{0, 4, 0.5F}, {4, 2, 1}, 0, 1}, {{4, 1, 0.5F}, {2, 2, 1}, 0, -1, true}}));
    texture.SetUpdateZoneSpace(kZonesNormalized);
    EXPECT_EQ(texture.GetUpdateZones()[0].updateZoneSize, Vector3f(0.5F, 0.25F, 1));
    texture.SetWrapUpdateZones(true);
    NextFrame();
    EXPECT_EQ(GetPixel(texture, 1, 4), (Pixel{0, 255, 0, 255}));
    EXPECT_EQ(GetPixel(texture, 7, 4), (Pixel{0, 255, 0, 255})); // what reached over the left edge
    EXPECT_EQ(GetPixel(texture, 3, 4), (Pixel{0, 0, 255, 255}));
    EXPECT_EQ(GetPixel(texture, 4, 1), (Pixel{51, 0, 0, 255}));

    // Up to 16 at a time.
    texture.SetUpdateZones(std::vector<UpdateZoneInfo>(17));
    texture.SetWrapUpdateZones(false);
    const auto batches = texture.BuildBatches();
    ASSERT_EQ(batches.size(), 2U);
    EXPECT_EQ(batches[0].count + batches[1].count, 17U);

    texture.Release();
    texture.SetDimension(kTexDim3D);
    texture.SetVolumeDepth(8);
    texture.SetUpdateZones(
        std::to_array<UpdateZoneInfo>({{{0, 0, 0.5F}, {1, 1, 0.25F}}, {{0, 0, 0.9F}, {1, 1, 0.25F}}}));
    for (int slice = 0; slice < 8; ++slice)
        EXPECT_EQ(texture.IsImageUpdated(slice), slice >= 3) << slice;
}

TEST_F(CustomRenderTextureTest, BeginsWithThePictureInEachSlice)
{
    AddEngineShader("BlitCopy");
    CustomRenderTexture& air = Make("Air", {0, 0, 1, 1});
    air.SetDimension(kTexDim3D);
    air.SetVolumeDepth(4);
    air.SetDepthStencilFormat(kFormatNone);
    air.SetMaterial(nullptr);
    air.SetInitializationTexture(GetBuiltinWhiteTexture());
    NextFrame();
    window.Activate();
    ShowTexture(air, "sampler3D", "texture(_MainTex, vec3(uv, 0.6))");
    EXPECT_EQ(window.GetPixel(4, 4), (Pixel{0, 0, 255, 255}));
}

TEST_F(CustomRenderTextureTest, PaintsFirstWhatOthersRead)
{
    CustomRenderTexture& reader = Make("Reader");
    CustomRenderTexture& source = Make("Source", {0, 0, 1, 1});
    CustomRenderTexture& sky = Make("Sky", {0, 0, 1, 1});
    source.SetMaterial(nullptr);
    sky.SetUpdateMode(kCustomTextureOnDemand);
    reader.GetMaterial()->SetTexture(FastPropertyName("_Other"), &source);
    reader.SetInitializationTexture(&source);
    AddEngineShader("BlitCopy");
    reader.SetInitializationColor({0, 0, 0.4F, 1});
    NextFrame();
    EXPECT_EQ(GetPixel(reader, 4, 4), (Pixel{51, 0, 255, 255}));

    source.SetMaterial(Material::CreateMaterial(shader, 0));
    source.GetMaterial()->SetTexture(FastPropertyName("_Other"), &reader);
    reader.TriggerUpdate(1);
    EXPECT_EQ(log.GetText(), "");
    NextFrame();
    EXPECT_NE(log.TakeText().find("Update order will not be sorted."), std::string::npos);
}

TEST_F(CustomRenderTextureTest, LeavesTheWindowAloneWithoutSurfaces)
{
    window.device.Clear(kGfxClearAll, {1, 0, 0, 1}, 1, 0);
    CustomRenderTexture& texture = Make("Flat cube");
    texture.SetDimension(kTexDimCube);
    texture.SetWidth(4);
    NextFrame();
    EXPECT_NE(log.TakeText(), "");
    NextFrame();
    EXPECT_EQ(log.GetText(), ""); // nobody has asked again
    EXPECT_EQ(window.GetPixel(4, 4), (Pixel{255, 0, 0, 255}));
}

// --- Stories ---

namespace
{
using T = CustomRenderTexture;

void SetZones(T& texture, int value)
{
    static const std::vector<UpdateZoneInfo> kZones[] = {
        {},
        {{{0.25F, 0.25F, 0.5F}, {0.5F, 0.5F, 1}}},
        {{{0, 0.5F, 0.5F}, {0.5F, 0.25F, 1}, 0, 1}, {{0.5F, 0.5F, 0.5F}, {0.25F, 1, 1}, 0, -1, true}}};
    const CustomRenderTextureZoneSpace space = texture.GetUpdateZoneSpace();
    texture.SetUpdateZoneSpace(kZonesNormalized);
    texture.SetUpdateZones(kZones[value]);
    texture.SetUpdateZoneSpace(space);
}

constexpr StoryProperty<T> kProperties[] = {
    {"size", 3,
     [](T& t, int value)
     {
         t.Release();
         t.SetWidth(value == 0 ? 8 : 4 * value);
         t.SetHeight(value == 2 ? 16 : 8);
         SetZones(t, 0);
     },
     true},
    {"zones", 3, &SetZones},
    {"space of its zones", 2, [](T& t, int value) { t.SetUpdateZoneSpace(value ? kZonesInPixels : kZonesNormalized); }},
    {"wrapping", 2, [](T& t, int value) { t.SetWrapUpdateZones(value != 0); }},
    {"second buffer", 2, [](T& t, int value) { t.SetDoubleBuffered(value != 0); }},
    {"pass", 2, [](T& t, int value) { t.SetShaderPass(uint32_t(value)); }},
    {"first colour", 3,
     [](T& t, int value) {
         t.SetInitializationColor({0, 0.3F * float(value), 0.2F, 1});
     }},
    {"first picture", 2,
     [](T& t, int value) { t.SetInitializationTexture(value ? GetBuiltinGreyTexture() : nullptr); }},
    {"update mode", 3, [](T& t, int value) { t.SetUpdateMode(CustomRenderTextureMode(value)); }},
    {"first mode", 3, [](T& t, int value) { t.SetInitializationMode(CustomRenderTextureMode(value)); }},
    {"period", 2, [](T& t, int value) { t.SetUpdatePeriod(float(value)); }},
};

struct CustomRenderTextureStoriesTest : CustomRenderTextureTest
{
    CustomRenderTextureStoriesTest() { AddEngineShader("BlitCopy"); }

    void MakeAll()
    {
        for (const auto& member : textures.members)
            if (T* const old = member.owner)
            {
                DeleteObjectInternal(old->GetMaterial());
                DeleteObjectInternal(old);
            }
        textures.MakeAll([this]() -> T& { return Make("Texture"); });
        Connect(true);
    }
    /// The first one is seen in the second.
    void Connect(bool isConnected)
    {
        T* const first = textures.members[0].owner;
        textures.members[1].owner->GetMaterial()->SetTexture(FastPropertyName("_Other"), isConnected ? first : nullptr);
    }
    std::string Describe()
    {
        for (const auto& member : textures.members)
        {
            member.owner->SetUpdateMode(kCustomTextureOnDemand);
            member.owner->SetInitializationMode(kCustomTextureOnDemand);
        }
        NextFrame(); // what was asked for before is done
        for (const auto& member : textures.members)
        {
            member.owner->TriggerInitialization();
            member.owner->TriggerUpdate(2);
        }
        NextFrame();
        std::string text;
        for (const auto& member : textures.members)
        {
            window.Activate();
            Graphics::BlitCopy(member.owner, nullptr);
            for (int i = 0; i < 64; ++i)
            {
                const Pixel pixel = window.GetPixel(i % 8, i / 8);
                text += core::Format(i % 8 ? " %02x%02x%02x" : "\n%02x%02x%02x", pixel[0], pixel[1], pixel[2]).c_str();
            }
            text += "\n";
        }
        return text;
    }

    StoryCast<T, std::size(kProperties)> textures{"texture", kProperties, 2};
};
} // namespace

TEST_F(CustomRenderTextureStoriesTest, ArePaintedAsIfMadeAnew)
{
    TellStories({.count = 100, .length = 20},
                [this](ToldStory& story) -> std::string
                {
                    textures.ForgetValues();
                    MakeAll();
                    while (story.NextStep())
                    {
                        T& texture = *textures.members[size_t(story.Pick(2))].owner;
                        switch (story.Pick(6))
                        {
                        case 0:
                            story.Tell("a frame passes");
                            NextFrame();
                            break;
                        case 1:
                            story.Tell("one is asked for more");
                            texture.TriggerUpdate(1 + story.Pick(3));
                            break;
                        case 2:
                            story.Tell("one is released");
                            texture.Release();
                            break;
                        default:
                            textures.Change(story);
                        }
                    }
                    const std::string seen = Describe();
                    MakeAll();
                    const std::string wanted = Describe();
                    log.TakeText();
                    return seen == wanted ? "" : seen + "in place of" + wanted;
                });
}
