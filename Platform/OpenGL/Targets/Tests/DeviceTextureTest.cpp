#include "Platform/OpenGL/GfxDeviceGLES.h"
#include "Platform/OpenGL/GraphicsContext.h"
#include "Platform/OpenGL/Targets/GLContextRecords.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/GfxDevice/ResourceIDTable.h"
#include "Runtime/GfxDevice/TextureSamplerDesc.h"
#include "Runtime/Graphics/Image.h"
#include "Tests/Support/CapturedLog.h"

#include <array>
#include <gtest/gtest.h>

namespace
{
using Pixel = std::array<uint8_t, 4>;

class DeviceTextureTest : public testing::Test
{
protected:
    static constexpr int kSize = 8;

    DeviceTextureTest() : m_Device(std::make_unique<GfxDeviceGLES>(kMemGfxDevice))
    {
        if (!m_Device->Init(kGfxLevelCore41))
            throw std::runtime_error("no OpenGL");
        m_Target = m_Device->CreateRenderColorSurfaceSimple(
            {.textureID = CreateTextureID(), .width = kSize, .height = kSize, .format = kFormatRGBA8_UNorm});
        m_TargetDepth = m_Device->CreateRenderDepthSurfaceFromDesc(
            {.width = kSize, .height = kSize, .format = kFormatNone, .flags = kSurfaceCreateFailed});
    }
    ~DeviceTextureTest() override
    {
        SetTarget(m_Device->GetBackBufferColorSurface(), m_Device->GetBackBufferDepthSurface());
        m_Device->DestroyRenderSurface(m_Target);
        m_Device->DestroyRenderSurface(m_TargetDepth);
        EXPECT_EQ(Api().glGetError(), GLenum(GL_NO_ERROR));
        m_Device.reset();
        DestroyMasterGraphicsContext();
    }

    GLApi& Api() { return m_Device->GetApi(); }

    void SetTarget(RenderSurfaceHandle color, RenderSurfaceHandle depth)
    {
        RenderTargetSetup setup;
        setup.color[0] = color;
        setup.depth = depth;
        setup.colorCount = 1;
        m_Device->SetRenderTargets(setup);
    }

    Pixel ReadPixel(int x = 0, int y = 0)
    {
        Pixel pixel;
        ImageReference image(1, 1, 4, kFormatRGBA8_UNorm, pixel.data());
        m_Device->ReadPixels(image, x, y, 1, 1, 0, 0);
        return pixel;
    }

    /// What a shader sees of the texture's level, at the given place.
    Pixel Sample(TextureID texture, const char* samplerType, const char* place, int mip = 0)
    {
        const std::string fragmentText = std::string("#version 150\nuniform ") + samplerType +
                                         " t;\nout vec4 c;\nvoid main() { c = textureLod(t, " + place + ", " +
                                         std::to_string(mip) + ".0); }";
        GLuint vertex = Api().CompileShader(kGLStageVertex, R"(#version 150
            void main() { gl_Position = vec4(gl_VertexID == 2 ? 3.0 : -1.0, gl_VertexID == 1 ? 3.0 : -1.0, 0.0, 1.0); })");
        GLuint fragment = Api().CompileShader(kGLStageFragment, fragmentText.c_str());
        EXPECT_TRUE(Api().CheckShaderCompile(fragment, "Sample", 0));
        GLuint program = Api().CreateProgram(vertex, 0, 0, 0, fragment);
        Api().LinkProgram(program);
        EXPECT_TRUE(Api().CheckProgramLink(program, "Sample"));
        Api().UseProgram(program, false);

        SetTarget(m_Target, m_TargetDepth);
        m_Device->Clear(kGfxClearColor, {0.5F, 0.5F, 0.5F, 0.5F}, 1.0F, 0);
        const GfxTextureParam param = {.textureSlot = 0, .texture = texture};
        m_Device->SetTextures(kShaderFragment, 1, &param);
        m_Device->SetRasterState(m_Device->CreateRasterState({.cullMode = kCullOff}));
        m_Device->GetFramebuffers().PrepareForDraw();
        Api().DrawArrays(kPrimitiveTriangles, 0, 3, 1);
        Api().DeleteShader(vertex);
        Api().DeleteShader(fragment);
        Api().DeleteProgram(program);
        return ReadPixel();
    }
    Pixel Sample(TextureID texture, int mip = 0) { return Sample(texture, "sampler2D", "vec2(0.1)", mip); }

    /// Of one colour for each image, the red of which counts them.
    static std::vector<uint8_t> MakeImages(int edge, int mipCount, int imageCount)
    {
        std::vector<uint8_t> data;
        for (uint8_t image = 0; image < imageCount; ++image)
        {
            for (uint8_t mip = 0; mip < mipCount; ++mip)
            {
                const int size = std::max(edge >> mip, 1);
                for (int i = 0; i < size * size; ++i)
                    data.insert(data.end(), {uint8_t(image * 10), uint8_t(mip * 20), 7, 255});
            }
        }
        return data;
    }
    static Pixel GetImageColor(int image, int mip) { return {uint8_t(image * 10), uint8_t(mip * 20), 7, 255}; }

    std::unique_ptr<GfxDeviceGLES> m_Device;
    RenderSurfaceHandle m_Target;
    RenderSurfaceHandle m_TargetDepth;
};
} // namespace

TEST_F(DeviceTextureTest, ShadersSeeTheColorsOfEachFormat)
{
    const struct
    {
        GraphicsFormat format;
        std::vector<uint8_t> block; ///< repeated over 4 x 4 pixels
        Pixel seen;
    } cases[] = {
        {kFormatRGBA8_UNorm, {10, 20, 30, 40}, {10, 20, 30, 40}},
        {kFormatBGRA8_UNorm, {10, 20, 30, 40}, {30, 20, 10, 40}},
        {kFormatARGB8_UNorm, {10, 20, 30, 40}, {20, 30, 40, 10}},
        {kFormatRGBA8_SRGB, {128, 0, 255, 128}, {55, 0, 255, 128}},
        {kFormatRGB8_UNorm, {10, 20, 30}, {10, 20, 30, 255}},
        {kFormatAlpha8_UNorm, {40}, {0, 0, 0, 40}},
        {kFormatR8_UNorm, {40}, {40, 0, 0, 255}},
        {kFormatB5G6B5_UNorm, {0x1F, 0xF8}, {255, 0, 255, 255}},
        {kFormatRGBA16_SFloat, {0, 0x3C, 0, 0, 0, 0x38, 0, 0x3C}, {255, 0, 128, 255}},
        {kFormatBC1_UNorm, {0x00, 0xF8, 0x1F, 0x00, 0, 0, 0, 0}, {255, 0, 0, 255}},
        {kFormatBC3_UNorm, {80, 0, 0, 0, 0, 0, 0, 0, 0x1F, 0x00, 0, 0, 0, 0, 0, 0}, {0, 0, 255, 80}},
        {kFormatBC4_UNorm, {80, 0, 0, 0, 0, 0, 0, 0}, {80, 0, 0, 255}},
    };
    const TextureID texture = CreateTextureID();
    for (const auto& test : cases)
    {
        SCOPED_TRACE(GetFormatString(test.format).c_str());
        std::vector<uint8_t> data;
        const size_t size = ComputeTextureSize(4, 4, test.format);
        while (data.size() < size)
            data.insert(data.end(), test.block.begin(), test.block.end());
        // Each time under the number of the one before, which has another format.
        m_Device->UploadTexture2D(texture, kTexDim2D, data.data(), size, 4, 4, test.format, 1, 0);
        const Pixel seen = Sample(texture);
        for (int i = 0; i < 4; ++i)
            EXPECT_NEAR(seen[i], test.seen[i], 1) << "channel " << i;
    }
    m_Device->DeleteTexture(texture);
    FreeTextureID(texture);
}

TEST_F(DeviceTextureTest, NumbersOfDeletedTexturesFindNothing)
{
    const auto upload = [&](TextureID texture, const Pixel& pixel)
    { m_Device->UploadTexture2D(texture, kTexDim2D, pixel.data(), 4, 1, 1, kFormatRGBA8_UNorm, 1, 0); };
    const TextureID old = CreateTextureID();
    upload(old, {1, 2, 3, 4});
    m_Device->DeleteTexture(old);
    FreeTextureID(old);
    const TextureID texture = CreateTextureID();
    ASSERT_EQ(GetResourcePlace(texture), GetResourcePlace(old));
    upload(texture, {5, 6, 7, 8});
    EXPECT_EQ(Sample(old), Pixel({0, 0, 0, 255}));
    upload(old, {1, 2, 3, 4});
    m_Device->DeleteTexture(old);
    EXPECT_EQ(Sample(texture), Pixel({5, 6, 7, 8}));

    const TextureID moved = CreateTextureID();
    m_Device->CopyTextureResource(0, moved, texture);
    EXPECT_EQ(Sample(moved), Pixel({5, 6, 7, 8}));
    m_Device->DeleteTexture(moved);
    FreeTextureID(moved);
}

TEST_F(DeviceTextureTest, UploadsAndCopiesEveryLevelFaceAndSlice)
{
    constexpr int kMipCount = 4;
    const TextureID flat = CreateTextureID();
    const TextureID cube = CreateTextureID();
    const TextureID array = CreateTextureID();
    const TextureID volume = CreateTextureID();
    const std::vector<uint8_t> images = MakeImages(kSize, kMipCount, 6);
    const size_t imageSize = images.size() / 6;
    m_Device->UploadTexture2D(flat, kTexDim2D, images.data(), imageSize, kSize, kSize, kFormatRGBA8_UNorm, kMipCount,
                              0);
    m_Device->UploadTextureCube(cube, images.data(), images.size(), imageSize, kSize, kFormatRGBA8_UNorm, kMipCount, 0);
    m_Device->UploadTexture2DArray(array, images.data(), imageSize, kSize, kSize, 6, kFormatRGBA8_UNorm, kMipCount, 0);
    const std::vector<uint8_t> slices = MakeImages(kSize, 1, 8);
    m_Device->UploadTexture3D(volume, slices.data(), slices.size(), kSize, kSize, 8, kFormatRGBA8_UNorm, 1, 0);
    EXPECT_EQ(Sample(flat, 3), GetImageColor(0, 3));
    EXPECT_EQ(Sample(volume, "sampler3D", "vec3(0.5, 0.5, 5.5 / 8.0)"), GetImageColor(5, 0));
    static const char* const kDirections[] = {"vec3(1, 0, 0)",  "vec3(-1, 0, 0)", "vec3(0, 1, 0)",
                                              "vec3(0, -1, 0)", "vec3(0, 0, 1)",  "vec3(0, 0, -1)"};
    for (int image = 0; image < 6; ++image)
    {
        EXPECT_EQ(Sample(cube, "samplerCube", kDirections[image], 2), GetImageColor(image, 2));
        const std::string place = "vec3(0.5, 0.5, " + std::to_string(image) + ")";
        EXPECT_EQ(Sample(array, "sampler2DArray", place.c_str(), 1), GetImageColor(image, 1));
    }

    // From texture to texture: all, one image, a part. Devices that can't do that get there another way.
    const uint32_t copySupport = GetGraphicsCaps().m_CopyTextureSupport;
    for (const int face : {5, 3})
    {
        SCOPED_TRACE(face);
        GetGraphicsCaps().m_CopyTextureSupport = face == 5 ? copySupport : 0;
        const TextureID copy = CreateTextureID();
        m_Device->UploadTextureCube(copy, nullptr, 0, 0, kSize, kFormatRGBA8_UNorm, kMipCount, kUploadWithoutData);
        m_Device->CopyTexture(cube, copy);
        EXPECT_EQ(Sample(copy, "samplerCube", kDirections[5], 3), GetImageColor(5, 3));
        m_Device->CopyTextureSlice({array, 4, 1}, {copy, 2, 1});
        EXPECT_EQ(Sample(copy, "samplerCube", kDirections[2], 1), GetImageColor(4, 1));
        m_Device->CopyTextureRegion({{{volume}, 0, 0, face}, 2}, {{flat}});
        EXPECT_EQ(Sample(flat, "sampler2D", "vec2(1.5, 0.5) / 8.0"), GetImageColor(face, 0));
        EXPECT_EQ(Sample(flat, "sampler2D", "vec2(2.5, 0.5) / 8.0"), GetImageColor(0, 0));

        // What is copied into a target outlives a clear that was asked for before.
        RenderTargetSetup setup;
        setup.color[0] = m_Target;
        setup.colorCount = 1;
        setup.colorLoadActions[0] = kGfxLoadDontCare;
        m_Device->SetRenderTargets(setup);
        m_Device->CopyTextureSlice({array, face}, {m_Target->textureID});
        EXPECT_EQ(ReadPixel(), GetImageColor(face, 0));
        m_Device->DeleteTexture(copy);
    }
    GetGraphicsCaps().m_CopyTextureSupport = copySupport;

    CapturedLog log;
    m_Device->CopyTexture(CreateTextureID(), flat);
    const TextureID wide = CreateTextureID();
    m_Device->UploadTexture2D(wide, kTexDim2D, nullptr, 0, 4, 4, kFormatRGBA16_SFloat, 1, kUploadWithoutData);
    m_Device->CopyTexture(flat, wide);
    EXPECT_EQ(log.GetText(),
              "Graphics.CopyTexture could not find source GL texture object. Maybe it is a RenderTexture "
              "that is not created yet?\nGraphics.CopyTexture can only copy between same texture format "
              "groups (OpenGL internal formats: src=32856, blockSize=4 ; dst=34842, blockSize=8)\n");
    for (const TextureID texture : {flat, cube, array, volume, wide})
        m_Device->DeleteTexture(texture);
}

TEST_F(DeviceTextureTest, TakesTexturesOfOthersAndLeavesThem)
{
    GLuint native = Api().GenTexture();
    bool hasStorage = false;
    Api().AllocateTextureStorage(native, GL_TEXTURE_2D, kFormatRGBA8_UNorm, 1, 1, 4, 4, 1, hasStorage);
    const std::vector<uint8_t> image = MakeImages(4, 1, 1);
    const TextureID texture = CreateTextureID();
    m_Device->UpdateNativeTexture(texture, reinterpret_cast<void*>(uintptr_t(native)), kTexDim2D, kFormatRGBA8_UNorm, 1,
                                  4, 4, 1, 1, 0);
    m_Device->UploadTextureSubData2D(texture, image.data(), image.size(), 0, 0, 0, 4, 4, kFormatRGBA8_UNorm, 0);
    EXPECT_EQ(Sample(texture), GetImageColor(0, 0));

    // A plug-in fills it.
    PluginTextureUpdate update = {};
    update.words[2] = uint64_t(texture) << 32;
    m_Device->IssuePluginCustomTextureUpdate(
        [](int32_t eventID, void* data)
        {
            static uint32_t s_Pixels[16];
            std::fill(std::begin(s_Pixels), std::end(s_Pixels), 0xFF030201);
            if (eventID == 7)
                *static_cast<void**>(data) = s_Pixels;
        },
        update);
    EXPECT_EQ(Sample(texture), (Pixel{1, 2, 3, 255}));

    m_Device->ReleaseTextureResource(texture);
    EXPECT_EQ(m_Device->GetNativeTexturePointer(texture), nullptr);
    EXPECT_EQ(Sample(texture), (Pixel{0, 0, 0, 255})) << "no texture";
    EXPECT_TRUE(Api().GetTextureTarget(kTexDim2D, native) == GL_TEXTURE_2D);
    Api().DeleteGLTexture(native);
}

TEST_F(DeviceTextureTest, SurfacesShareTheirStorageUntilTheLastIsGone)
{
    const TextureID id = CreateTextureID();
    RenderSurfaceHandle surface = m_Device->CreateRenderColorSurfaceSimple(
        {.textureID = id, .width = kSize, .height = kSize, .samples = 32, .format = kFormatRGBA8_UNorm});
    EXPECT_EQ(surface->samples, 4) << "as many as the device can";
    m_Device->DestroyRenderSurface(surface);

    surface = m_Device->CreateRenderColorSurfaceSimple(
        {.textureID = id, .width = kSize, .height = kSize, .format = kFormatRGBA8_UNorm});
    RenderSurfaceHandle twin = m_Device->CloneRenderSurface(*surface);
    twin->textureID = CreateTextureID();
    m_Device->RegisterRenderSurfaceTexture(twin, id);
    SetTarget(surface, m_TargetDepth);
    m_Device->Clear(kGfxClearColor, {1, 0, 0, 1}, 1.0F, 0);
    SetTarget(m_Target, m_TargetDepth);
    m_Device->DestroyRenderSurface(surface);
    EXPECT_EQ(Sample(twin->textureID), (Pixel{255, 0, 0, 255}));
    m_Device->DestroyRenderSurface(twin);
}

TEST_F(DeviceTextureTest, PixelsComeBackInTheOrderOfTheirFormat)
{
    RenderSurfaceHandle surface = m_Device->CreateRenderColorSurfaceSimple(
        {.textureID = CreateTextureID(), .width = kSize, .height = kSize, .format = kFormatARGB8_UNorm});
    SetTarget(surface, m_TargetDepth);
    m_Device->Clear(kGfxClearColor, {0.2F, 0.4F, 0.6F, 1}, 1.0F, 0);
    Pixel pixel;
    ImageReference image(1, 1, 4, kFormatARGB8_UNorm, pixel.data());
    m_Device->ReadPixels(image, 0, 0, 1, 1, 0, 0);
    EXPECT_EQ(pixel, (Pixel{255, 51, 102, 153}));
    SetTarget(m_Target, m_TargetDepth);
    m_Device->DestroyRenderSurface(surface);
}

TEST_F(DeviceTextureTest, SparseTexturesGetTheirMemoryTileByTile)
{
    static std::string s_Calls;
    s_Calls.clear();
    GetGraphicsCaps().m_SparseTextureSupport = 1;
    Api().glGetInternalformativ = [](GLenum, GLenum, GLenum, GLsizei, GLint* value) { *value = 128; };
    Api().glTexStorage2D = [](GLenum, GLsizei, GLenum, GLsizei, GLsizei) {};
    Api().glTexParameteri = [](GLenum, GLenum, GLint) {};
    Api().glGetTexParameteriv = [](GLenum, GLenum, GLint* value) { *value = 3; };
    Api().glTexSubImage2D = [](GLenum, GLint, GLint, GLint, GLsizei width, GLsizei height, GLenum, GLenum, const void*)
    { s_Calls += "upload " + std::to_string(width) + "x" + std::to_string(height) + "\n"; };
    Api().glTexPageCommitment =
        [](GLenum, GLint level, GLint x, GLint y, GLint, GLsizei width, GLsizei height, GLsizei, GLboolean isCommitted)
    {
        s_Calls += (isCommitted ? "commit " : "free ") + std::to_string(level) + ": " + std::to_string(x) + "," +
                   std::to_string(y) + " " + std::to_string(width) + "x" + std::to_string(height) + "\n";
    };
    const TextureID texture = CreateTextureID();
    uint32_t width = 0;
    uint32_t height = 0;
    {
        CapturedLog log;
        m_Device->GetSparseTextureTileSize(texture, 1000, 1024, kFormatRGBA8_UNorm, 5, width, height);
        EXPECT_EQ(log.GetText(),
                  "Sparse textures on OpenGL must be multiple of tile size. Tile size for this format is "
                  "128x128; trying to create texture of size 1000x1024\n");
        EXPECT_TRUE(width == 1 && height == 1);
    }
    m_Device->GetSparseTextureTileSize(texture, 1024, 512, kFormatRGBA8_UNorm, 5, width, height);
    EXPECT_TRUE(width == 128 && height == 128);
    const std::vector<uint8_t> tile(128 * 128 * 4);
    m_Device->UploadSparseTextureTile(texture, 2, 1, 0, tile.data(), int32_t(tile.size()), 512);
    m_Device->UploadSparseTextureTile(texture, 0, 0, 3, tile.data(), int32_t(tile.size()), 512);
    m_Device->UploadSparseTextureTile(texture, 2, 1, 0, nullptr, 0, 0);
    EXPECT_EQ(s_Calls, "commit 3: 0,0 128x64\ncommit 0: 256,128 128x128\nupload 128x128\n"
                       "commit 3: 0,0 128x64\nupload 128x64\nfree 0: 256,128 128x128\n");
    LoadGLFunctions(Api(), kGfxLevelCore41);
    m_Device->DeleteTexture(texture);
}
