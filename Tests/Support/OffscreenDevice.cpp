#include "Tests/Support/OffscreenDevice.h"

#include "Platform/OpenGL/GraphicsContext.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/GfxDevice/RenderThread/GfxDeviceClient.h"
#include "Runtime/Graphics/Image.h"
#include "Runtime/Graphics/Readback/AsyncGPUReadbackManager.h"
#include "Runtime/Graphics/StaticVertexFormat.h"
#include "TestFolders.h"
#include "Tests/Support/Picture.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <stdexcept>

constexpr int kChannels = 4;

/// Whether the tests of a program draw with a render thread. They do when OFFSCREEN_THREADS has the number of a
/// threaded GfxThreadingMode. Tests that speak to the device itself, or count its draws, can't.
static bool s_HasRenderThread;

OffscreenDevice::Connection::Connection()
{
    if (getenv("OFFSCREEN_METAL") && !OffscreenMetal::s_IsWanted)
        metal = std::make_shared<OffscreenMetal>();
    InitializeCleanupRecord::InitializeAll(); // names of shader properties
    const GfxDeviceType type = OffscreenMetal::s_IsWanted ? kGfxDeviceMetal : kGfxDeviceOpenGLCore;
    const char* const mode = getenv("OFFSCREEN_THREADS");
    s_HasRenderThread = mode != nullptr;
    if (mode)
    {
        g_GfxThreadingMode = GfxThreadingMode(atoi(mode));
        InitializeAsyncUploadManager();
    }
    GfxDevice* const created = mode ? CreateClientGfxDevice(type) : CreateRealGfxDevice(type);
    if (!created)
        throw std::runtime_error("no graphics device");
    if (!mode)
        SetRealGfxDevice(created);
    SetGfxDevice(created);
    GetGraphicsCaps().FinishInitialization();
    ResolveStaticVertexFormats();
}

OffscreenDevice::Connection::~Connection()
{
    AsyncGPUReadbackManager::Get().Shutdown();
    ClearStaticVertexFormats();
    if (s_HasRenderThread)
        GetGfxDevice()->FinishRendering();
    DestroyGfxDevice();
    DestroyMasterGraphicsContext();
    if (!s_HasRenderThread)
        return;
    CleanupAsyncUploadManager();
    g_GfxThreadingMode = kGfxThreadingModeDirect;
}

OffscreenDevice::OffscreenDevice(int width, int height, GraphicsFormat format)
    : device(static_cast<GfxThreadableDevice&>(*GetRealGfxDevice())), width(width), height(height)
{
    GfxDevice& client = *GetGfxDevice();
    RenderSurfaceDesc desc;
    desc.width = width;
    desc.height = height;
    desc.format = format;
    if (IsSRGBFormat(format))
        desc.flags = kSurfaceCreateSRGB;
    m_Target.color[0] = client.CreateRenderColorSurfaceFromDesc(desc);
    desc.format = GetGraphicsCaps().GetDefaultGraphicsFormat(kDefaultFormatDepthStencil);
    desc.flags = 0;
    m_Target.depth = client.CreateRenderDepthSurfaceFromDesc(desc);
    m_Target.colorCount = 1;
    client.BeginFrame();
    Activate();
    client.Clear(kGfxClearAll, {0, 0, 0, 1}, 1, 0);
}

OffscreenDevice::~OffscreenDevice()
{
    GfxDevice& client = *GetGfxDevice();
    if (auto* openGL = dynamic_cast<GfxDeviceGLES*>(&client))
    {
        EXPECT_EQ(openGL->GetApi().glGetError(), GLenum(GL_NO_ERROR));
    }
    client.EndFrame();
    if (m_WindowColor)
    {
        client.SetBackBufferColorDepthSurface(m_WindowColor, m_WindowDepth);
        client.DeallocRenderSurface(m_WindowColor);
        client.DeallocRenderSurface(m_WindowDepth);
    }
    client.SetRenderTargets(
        {.color = {client.GetBackBufferColorSurface()}, .depth = client.GetBackBufferDepthSurface(), .colorCount = 1});
    client.DestroyRenderSurface(m_Target.color[0]);
    client.DestroyRenderSurface(m_Target.depth);
}

void OffscreenDevice::Activate()
{
    GfxDevice& client = *GetGfxDevice();
    client.SetRenderTargets(m_Target);
    client.SetViewport({0, 0, width, height});
    client.DisableScissor();
}

void OffscreenDevice::StandForWindow()
{
    GfxDevice& client = *GetGfxDevice();
    m_WindowColor = client.CloneRenderSurface(*client.GetBackBufferColorSurface());
    m_WindowDepth = client.CloneRenderSurface(*client.GetBackBufferDepthSurface());
    client.SetBackBufferColorDepthSurface(m_Target.color[0], m_Target.depth);
}

OffscreenDevice::Pixel OffscreenDevice::GetPixel(int x, int y)
{
    const std::vector<uint8_t> rows = ReadRows();
    const uint8_t* const pixel = &rows[size_t((height - 1 - y) * width + x) * kChannels];
    return {pixel[0], pixel[1], pixel[2], pixel[3]};
}

std::vector<uint8_t> OffscreenDevice::ReadRows()
{
    Activate();
    const size_t pitch = size_t(width) * kChannels;
    std::vector<uint8_t> rows(pitch * size_t(height));
    ImageReference image(width, height, int(pitch), kFormatRGBA8_UNorm, rows.data());
    GetGfxDevice()->ReadPixels(image, 0, 0, width, height, 0, 0);
    for (int y = 0; y < height / 2; ++y)
        std::swap_ranges(&rows[y * pitch], &rows[y * pitch] + pitch, &rows[(height - 1 - y) * pitch]);
    return rows;
}

Picture OffscreenDevice::GetPicture()
{
    return {uint32_t(width), uint32_t(height), ReadRows()};
}

testing::AssertionResult OffscreenDevice::Shows(const char* name, const std::source_location& test)
{
    const Picture seen = GetPicture();
    const std::filesystem::path folder = std::filesystem::path(test.file_name()).parent_path() / "Pictures";
    const std::filesystem::path file = folder / (std::string(name) + ".png");
    const Picture expected = Picture::Load(TEST_SOURCE_FOLDER / file);
    std::string difference;
    if (expected.rows.empty())
    {
        difference = "there is no picture";
    }
    else if (expected.width != seen.width || expected.height != seen.height)
    {
        difference = "the picture has another size";
    }
    else
    {
        if (seen.LooksLike(expected))
            return testing::AssertionSuccess();
        difference = std::to_string(seen.CountDifferences(expected)) + " pixels are different";
    }
    const std::filesystem::path kept = TEST_BUILD_FOLDER / file;
    seen.Save(kept);
    return testing::AssertionFailure() << difference << ". Look at " << kept << ": if it is right, it belongs to "
                                       << file;
}
