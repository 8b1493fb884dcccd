/*
 * Draws small textures with known bytes through the video shaders and compares single pixels of a
 * 64 by 64 window with colours worked out beforehand. The conversion test blits planes into a
 * render texture and shows that, the next one composites straight into the window, and the last
 * follows the messages and return values while shaders are absent and after they arrive. Materials
 * are looked up by InitializeVideoShaders or SetVideoShaderList, so shaders have to be registered
 * before either call to be found.
 */
#include "Modules/Video/Frames/VideoShaders.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ShowTexture.h"
#include "Tests/Support/StoredObjects.h"

#include <gmock/gmock.h>

namespace
{
using Pixel = OffscreenDevice::Pixel;

struct VideoShadersTest : testing::Test, RenderingSystem
{
    // Messages that were logged once stay silent for the rest of the process. Without clearing
    // them, a test that expects one would depend on which tests ran before.
    VideoShadersTest() { ClearLogStringOnceSet(); }
    // The materials outlive a single test, and TellsOnceWhatIsMissing needs to begin without them.
    ~VideoShadersTest() { ReleaseVideoShaders(); }

    static void AddVideoShaders()
    {
        for (const char* const name : {"VideoDecode", "VideoDecodeOSX", "VideoComposite"})
            AddEngineShader(name);
    }
    // The bytes run row by row from the bottom. Point filtering keeps neighbouring texels from
    // blending, so that a pixel can be traced to one byte of each plane.
    static Texture2D& MakeTexture(int width, int height, TextureFormat format, const std::vector<uint8_t>& bytes)
    {
        Texture2D& texture = *Texture2D::Create();
        texture.InitTexture(width, height, format);
        texture.SetFilterMode(kTexFilterPoint);
        texture.LoadRawTextureData(bytes.data(), bytes.size());
        texture.Apply();
        return texture;
    }
    static RenderTexture& MakeTarget(int width, int height)
    {
        RenderTextureDesc desc;
        desc.width = width;
        desc.height = height;
        desc.depthStencilFormat = kFormatNone;
        auto* const target = MakeObject<RenderTexture>();
        target->SetRenderTextureDesc(desc);
        target->SetFilterMode(kTexFilterPoint);
        return *target;
    }
    /// Draws a texture. Returns its lower left and upper right corner.
    std::vector<Pixel> Show(Texture& texture)
    {
        ShowTexture(texture);
        return {window.GetPixel(0, 0), window.GetPixel(63, 63)};
    }
};

TEST_F(VideoShadersTest, ConvertsEachKindOfPicture)
{
    AddVideoShaders();
    // This has to follow AddVideoShaders, as it looks the shaders up at once.
    InitializeVideoShaders();
    RenderTexture& target = MakeTarget(2, 2);
    // Each channel may be off by two, which leaves room for rounding in the shader and the target.
    const auto near = [](const Pixel& color)
    {
        std::vector<testing::Matcher<int>> channels;
        for (const int channel : color)
            channels.push_back(testing::AllOf(testing::Ge(channel - 2), testing::Le(channel + 2)));
        return testing::ElementsAreArray(channels);
    };
    const auto show = [&](VideoDecodePass pass, const video_YUV420_convert::Planes& planes, bool toLinear,
                          VideoColorStandard standard)
    {
        EXPECT_TRUE(video_YUV420_convert::Blit(pass, planes, target, toLinear, standard));
        return Show(target);
    };

    // Grey below, white above; then with transparency to the right.
    const video_YUV420_convert::Planes grey = {&MakeTexture(2, 2, kTextureFormatAlpha8, {126, 126, 235, 235}),
                                               &MakeTexture(1, 1, kTextureFormatAlpha8, {128}),
                                               &MakeTexture(1, 1, kTextureFormatAlpha8, {128})};
    // Luma runs from 16 to 235: (126 - 16) * 255 / 219 is 128, and 235 becomes 255. A colour value
    // of 128 adds no tint.
    EXPECT_THAT(show(kYCbCrToRGB, grey, false, kVideoBT601),
                testing::ElementsAre(near({128, 128, 128, 255}), near({255, 255, 255, 255})));
    // The same grey in linear space: 128 / 255 is about 0.5, which the sRGB curve turns into
    // 0.216, or 55.
    EXPECT_THAT(show(kYCbCrToRGB, grey, true, kVideoBT709)[0], near({55, 55, 55, 255}));

    // A red, by each standard. Small pictures have that of old television.
    const video_YUV420_convert::Planes red = {
        &MakeTexture(4, 2, kTextureFormatAlpha8, {81, 81, 235, 235, 81, 81, 16, 16}),
        &MakeTexture(2, 1, kTextureFormatAlpha8, {110, 0}), &MakeTexture(2, 1, kTextureFormatAlpha8, {170, 0})};
    // The left half of the planes is the picture, the right half its transparency; the zeros there
    // must not tint the red. This pass takes transparency as it is, so 235 stays 235.
    for (const auto& [standard, color] : {std::pair{kVideoBT601, Pixel{143, 49, 39, 235}},
                                          {kVideoBT709, Pixel{151, 57, 38, 235}},
                                          {kVideoBT2020, Pixel{147, 52, 37, 235}},
                                          {kVideoColorStandardUnknown, Pixel{143, 49, 39, 235}}})
        EXPECT_THAT(show(kYCbCrAToRGBAFull, red, false, standard)[0], near(color)) << standard;
    // Here transparency has the range of luma: 235 in the lower row becomes 255, and 16 in the
    // upper row becomes 0.
    EXPECT_THAT(show(kYCbCrAToRGBA, red, false, kVideoBT601),
                testing::ElementsAre(near({143, 49, 39, 255}), near({143, 49, 39, 0})));

    // The last of five rows has the third place of the colours for itself.
    const video_YUV420_convert::Planes odd = {&MakeTexture(1, 5, kTextureFormatAlpha8, {81, 81, 81, 81, 81}),
                                              &MakeTexture(1, 3, kTextureFormatAlpha8, {110, 110, 128}),
                                              &MakeTexture(1, 3, kTextureFormatAlpha8, {170, 170, 128})};
    RenderTexture& rows = MakeTarget(1, 5);
    // Two rows share one colour row, so row 3 belongs to place 1 and is red. Stretching three
    // places over five rows would put it at 3.5 * 3 / 5 = 2.1, in the grey one.
    EXPECT_TRUE(video_YUV420_convert::Blit(kYCbCrToRGB, odd, rows, false, kVideoBT601));
    ShowTexture(rows);
    // The middle of a row in the window: row 3 is read at 7 * 64 / 10 = 44, row 4 at 57.
    for (const auto& [row, color] : {std::pair{3, Pixel{143, 49, 39, 255}}, {4, Pixel{76, 76, 76, 255}}})
        EXPECT_THAT(window.GetPixel(32, (2 * row + 1) * 64 / 10), near(color)) << row;

    // Upside down
    Texture2D& colors =
        MakeTexture(2, 2, kTextureFormatRGBA32, {1, 2, 3, 255, 100, 100, 100, 255, 200, 0, 0, 255, 50, 50, 50, 255});
    // The upper row comes out below, so the lower left pixel is the third texel and the upper
    // right one the second.
    EXPECT_THAT(show(kFlipRGBA, {&colors}, false, kVideoBT601),
                testing::ElementsAre(near({200, 0, 0, 255}), near({100, 100, 100, 255})));
    // The left half fills the target and the right half gives its transparency: 200, 0, 0 takes 50
    // from its neighbour.
    EXPECT_THAT(show(kFlipRGBASplit, {&colors}, false, kVideoBT601),
                testing::ElementsAre(near({200, 0, 0, 50}), near({1, 2, 3, 100})));
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(VideoShadersTest, LaysFilmsOverWhatIsDrawn)
{
    AddVideoShaders();
    GfxDevice& device = window.device;
    // With both matrices at identity, positions from -1 to 1 span the window. The film reaches
    // from -1 to 0 in height, so the upper half keeps its black.
    device.SetProjectionMatrix(Matrix4x4f::identity);
    device.SetViewMatrix(Matrix4x4f::identity);
    Texture2D& film = MakeTexture(2, 1, kTextureFormatRGBA32, {255, 0, 0, 255, 0, 255, 0, 128});
    EXPECT_TRUE(video_YUV420_convert::Composite(&film, {-1, -1, 1, 0, 0, 0, 0, 1, 1}));
    EXPECT_EQ(window.GetPixel(5, 5), (Pixel{255, 0, 0, 255}));
    // Green with a transparency of 128 over black leaves 255 * 128 / 255 = 128.
    EXPECT_NEAR(window.GetPixel(60, 5)[1], 128, 1);
    EXPECT_EQ(window.GetPixel(5, 60), (Pixel{0, 0, 0, 255}));
}

TEST_F(VideoShadersTest, TellsOnceWhatIsMissing)
{
    InitializeVideoShaders();
    // Taking the text also empties the log, so the comparison below sees only what the loop adds.
    EXPECT_THAT(log.TakeText(), testing::HasSubstr("Could not find material Hidden/VideoDecode. Make sure"));
    // The second round must fail in the same way but add nothing to the log. GetCompositeMaterial
    // adds no message of its own.
    for (int i = 0; i < 2; ++i)
    {
        EXPECT_FALSE(VideoShadersAvailable());
        EXPECT_FALSE(video_YUV420_convert::Composite(nullptr, {}));
        EXPECT_FALSE(GetCompositeMaterial());
    }
    EXPECT_EQ(
        log.TakeText(),
        "Video shaders not found. Make sure the Video shaders are enabled in the Built-in Shader Settings section "
        "of the Graphics Settings.\nvideo_YUV420_convert::Composite could not find material. Shader probably "
        "missing or unsupported. See earlier Video shader error messages.\n");

    // A clip brings them along.
    AddVideoShaders();
    // Registering shaders is not enough, since the failed lookup is not repeated until a list is
    // set.
    EXPECT_FALSE(VideoShadersAvailable());
    // The list names just the decoding shader, yet the composite material must be there afterwards
    // too.
    const PPtr<Shader> shaders[] = {PPtr<Shader>(GetShaderNameRegistry().FindShader("Hidden/VideoDecode"))};
    SetVideoShaderList(shaders);
    EXPECT_TRUE(VideoShadersAvailable());
    EXPECT_TRUE(GetCompositeMaterial());
}
} // namespace
