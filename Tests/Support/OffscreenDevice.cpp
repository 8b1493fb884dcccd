#include "Tests/Support/OffscreenDevice.h"

#include "Platform/OpenGL/GraphicsContext.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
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

OffscreenDevice::Connection::Connection()
{
    if (getenv("OFFSCREEN_METAL") && !OffscreenMetal::s_IsWanted)
        metal = std::make_shared<OffscreenMetal>();
    InitializeCleanupRecord::InitializeAll(); // names of shader properties
    GfxDevice* const created = CreateRealGfxDevice(OffscreenMetal::s_IsWanted ? kGfxDeviceMetal : kGfxDeviceOpenGLCore);
    if (!created)
        throw std::runtime_error("no graphics device");
    SetRealGfxDevice(created);
    SetGfxDevice(created);
    GetGraphicsCaps().FinishInitialization();
    ResolveStaticVertexFormats();
}

OffscreenDevice::Connection::~Connection()
{
    AsyncGPUReadbackManager::Get().Shutdown();
    ClearStaticVertexFormats();
    DestroyGfxDevice();
    DestroyMasterGraphicsContext();
}

OffscreenDevice::OffscreenDevice(int width, int height, GraphicsFormat format)
    : device(static_cast<GfxThreadableDevice&>(*GetRealGfxDevice())), width(width), height(height)
{
    RenderSurfaceDesc desc;
    desc.width = width;
    desc.height = height;
    desc.format = format;
    if (IsSRGBFormat(format))
        desc.flags = kSurfaceCreateSRGB;
    m_Target.color[0] = device.CreateRenderColorSurfaceFromDesc(desc);
    desc.format = GetGraphicsCaps().GetDefaultGraphicsFormat(kDefaultFormatDepthStencil);
    desc.flags = 0;
    m_Target.depth = device.CreateRenderDepthSurfaceFromDesc(desc);
    m_Target.colorCount = 1;
    device.BeginFrame();
    Activate();
    device.Clear(kGfxClearAll, {0, 0, 0, 1}, 1, 0);
}

OffscreenDevice::~OffscreenDevice()
{
    if (auto* openGL = dynamic_cast<GfxDeviceGLES*>(&device))
    {
        EXPECT_EQ(openGL->GetApi().glGetError(), GLenum(GL_NO_ERROR));
    }
    device.EndFrame();
    if (m_WindowColor)
    {
        device.SetBackBufferColorDepthSurface(m_WindowColor, m_WindowDepth);
        device.DeallocRenderSurface(m_WindowColor);
        device.DeallocRenderSurface(m_WindowDepth);
    }
    device.SetRenderTargets(
        {.color = {device.GetBackBufferColorSurface()}, .depth = device.GetBackBufferDepthSurface(), .colorCount = 1});
    device.DestroyRenderSurface(m_Target.color[0]);
    device.DestroyRenderSurface(m_Target.depth);
}

void OffscreenDevice::Activate()
{
    device.SetRenderTargets(m_Target);
    device.SetViewport({0, 0, width, height});
    device.DisableScissor();
}

void OffscreenDevice::StandForWindow()
{
    m_WindowColor = device.CloneRenderSurface(*device.GetBackBufferColorSurface());
    m_WindowDepth = device.CloneRenderSurface(*device.GetBackBufferDepthSurface());
    device.SetBackBufferColorDepthSurface(m_Target.color[0], m_Target.depth);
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
    device.ReadPixels(image, 0, 0, width, height, 0, 0);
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
