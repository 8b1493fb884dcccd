/*
 * Exercises real contexts: the attribute list for a pixel format, the life of the master context
 * and of window contexts that share its objects, and the upload of texture formats. The context
 * tests change process-wide state, namely the current context, the stored level and the command
 * line flags. The sharing test expects that no master exists when it starts, and destroys it at
 * the end.
 */
#include "Platform/OpenGL/GraphicsContext.h"

#include "Platform/OpenGL/GLApi.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Tests/Support/CapturedLog.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <thread>

TEST(GraphicsContext, AsksForTheWantedPixelFormat)
{
    using List = std::vector<uint32_t>;
    const auto build = [](uint32_t depth, uint32_t stencil, bool doubleBuffer)
    {
        uint32_t attributes[16];
        BuildPixelFormatAttributes(32, depth, stencil, attributes, doubleBuffer, false);
        // A 0 ends the list, so only what precedes it is compared.
        return List(attributes, std::find(attributes, std::end(attributes), 0));
    };
    EXPECT_EQ(build(24, 8, true), List({99, 0x3200, 8, 32, 12, 24, 13, 8, 5, 72}));
    // Without depth, stencil and double buffering the entries 12, 13 and 5 are left out. A size of
    // 0 in their place would read as the end of the list.
    EXPECT_EQ(build(0, 0, false), List({99, 0x3200, 8, 32, 72}));
    const char* arguments[] = {"Player", "-force-gl-ref"};
    InitCommandLineFlags(2, arguments);
    // The option replaces the closing 72 with the pair 70, 0x20400.
    EXPECT_EQ(build(16, 0, true), List({99, 0x3200, 8, 32, 12, 16, 5, 70, 0x20400}));
    InitCommandLineFlags(0, nullptr);
}

TEST(GraphicsContext, SharesObjectsWithTheMasterAndGoesOnWithIt)
{
    EXPECT_FALSE(IsMasterGraphicsContextCreated());
    EXPECT_EQ(GetCurrentCGLContextOrInvalid(), kInvalidGLContext);
    const GraphicsContextHandle master = GetMasterGraphicsContext();
    ASSERT_TRUE(master) << "no OpenGL";
    ASSERT_TRUE(MakeGraphicsContextCurrent(master, true));

    SetStoredGLContextLevel(kGfxLevelCore41);
    uint32_t level = GetRequestedGLContextLevel();
    GLApi api;
    api.Initialize(level);
    EXPECT_EQ(level, uint32_t(kGfxLevelCore41));
    GLuint texture = 0;
    api.glGenTextures(1, &texture);
    api.glBindTexture(GL_TEXTURE_2D, texture);

    const std::unique_ptr<Host::GLSurface> surface = Host::GLSurface::CreateOffscreen(40, 30);
    EXPECT_EQ(surface->GetSize(), (Host::Size{40, 30}));
    GraphicsContextHandle window = CreateWindowGraphicsContext(level, false, true, kFormatD24_UNorm_S8_UInt);
    // Creating a window context must not switch contexts behind the caller's back.
    EXPECT_EQ(GetCurrentCGLContextOrInvalid(), master->context->GetNumber()) << "stays current";
    window->context->SetSurface(surface.get());
    EXPECT_TRUE(MakeGraphicsContextCurrent(window));
    EXPECT_EQ(GetCurrentGraphicsContext(), window);
    // The texture name was generated in the master context. A core profile rejects unknown names,
    // so the missing error further down proves that the two share objects.
    api.glBindTexture(GL_TEXTURE_2D, texture);
    api.glClearColor(0.2F, 0.4F, 0.6F, 1);
    api.glClear(GL_COLOR_BUFFER_BIT);
    GLubyte pixel[4] = {};
    // The last pixel of the 40 by 30 surface. 0.2, 0.4 and 0.6 times 255 give 51, 102 and 153.
    api.glReadPixels(39, 29, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, pixel);
    EXPECT_EQ(std::vector<int>(pixel, pixel + 4), std::vector<int>({51, 102, 153, 255}));
    EXPECT_EQ(api.glGetError(), GLenum(GL_NO_ERROR));
    PresentCurrentGraphicsContext();

    // A context is on one thread at a time.
    std::thread([&] { EXPECT_FALSE(ActivateGraphicsContext(window)); }).join();

    // Kept now because destroying the context sets the handle to null. Numbers are not reused, so
    // an old one cannot be taken for a new context.
    const uint64_t number = window->context->GetNumber();
    DestroyGraphicsContext(window);
    EXPECT_EQ(window, nullptr);
    EXPECT_EQ(GetCurrentGraphicsContext(), master);
    window = CreateWindowGraphicsContext(level, false, true, kFormatD24_UNorm_S8_UInt);
    EXPECT_NE(window->context->GetNumber(), number);
    DestroyGraphicsContext(window);

    CapturedLog log;
    // DestroyGraphicsContext changes the handle it is given, so it gets a copy. It refuses the
    // master with a message; only DestroyMasterGraphicsContext removes that.
    GraphicsContextHandle same = master;
    DestroyGraphicsContext(same);
    EXPECT_EQ(log.GetText(), "GetMasterGraphicsContext() == contextHandle\n");
    EXPECT_EQ(GetMasterGraphicsContext(), master);
    DestroyMasterGraphicsContext();
    EXPECT_FALSE(IsMasterGraphicsContextCreated());
}

/// Whatever the capabilities promise of a format, OpenGL must take it as the tables describe it.
TEST(GLTranslationTables, DescribeFormatsAsThisMachineTakesThem)
{
    ASSERT_TRUE(MakeGraphicsContextCurrent(GetMasterGraphicsContext(), true));
    GLApi api;
    uint32_t level = kGfxLevelCore41;
    api.Initialize(level);
    // Zeros, enough for 12 by 12 pixels of 16 bytes each.
    const std::vector<uint8_t> pixels(12 * 12 * 16);
    int count = 0;
    for (int i = 1; i < kGraphicsFormatCount; ++i)
    {
        const GraphicsFormat format = GraphicsFormat(i);
        const GLFormatDesc& desc = api.GetTables().GetGLFormatDesc(format);
        const bool isSampled = GetGraphicsCaps().IsFormatSupported(format, kUsageSample);
        const bool isDrawn = GetGraphicsCaps().IsFormatSupported(format, kUsageRender);
        if (!isSampled && !isDrawn)
            continue;
        ++count;
        GLuint texture = 0;
        api.glGenTextures(1, &texture);
        api.glBindTexture(GL_TEXTURE_2D, texture);
        api.glTexStorage2D(GL_TEXTURE_2D, 1, desc.internalFormat, 12, 12);
        // A description without a format marks a compressed one, which is uploaded in blocks
        // instead. Formats that can only be drawn to get storage but no upload.
        if (isSampled && desc.format)
            api.glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 12, 12, desc.format, desc.type, pixels.data());
        else if (isSampled)
        {
            // Rounds up to whole blocks: a width of 4 gives 15 / 4 = 3, a width of 5 gives 16 / 5
            // = 3, and a width of 8 gives 19 / 8 = 2.
            const int blocks = (12 + GetBlockWidth(format) - 1) / GetBlockWidth(format);
            api.glCompressedTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 12, 12, desc.internalFormat,
                                          blocks * blocks * GetBlockSize(format), pixels.data());
        }
        EXPECT_EQ(api.glGetError(), GLenum(GL_NO_ERROR)) << GetGraphicsFormatDesc(format).name;
        api.glDeleteTextures(1, &texture);
    }
    // Keeps the test from passing when the capabilities offer hardly any format and the loop skips
    // nearly all.
    EXPECT_GT(count, 80);
}
