/*
 * Builds the device that draws nothing, together with the capabilities it claims. Creation first
 * fills the global capabilities with fixed values, then constructs the device. The format table is
 * built by adding usage bits in several passes, so later passes extend earlier ones. The
 * constructor makes the device's two own surfaces its back buffer, which serves as the target
 * until others are set.
 */
#include "Runtime/GfxDevice/NullGfxDevice.h"

#include "Runtime/GfxDevice/FrameTimingManager.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/GfxDevice/TextureFormat.h"
#include "Runtime/Logging/Console.h"

#include <algorithm>
#include <iterator>

namespace
{
class NullGpuProgram final : public GpuProgram
{
};

} // namespace

NullGfxDevice::NullGfxDevice(MemLabelId label) : GfxThreadableDevice(label)
{
    m_Renderer = kGfxDeviceNull;
    m_UsesPreparedShaderParams = false; // it uses no parameters at all
    m_MaxPendingFrames = -1;
    m_FrameTiming = NewWithLabel<FrameTimingManager>(label, *this);
    // One target counts as active even before any is set.
    m_Targets.colorCount = 1;
    // Both point into the device itself, so the surfaces live exactly as long as it does.
    m_BackBufferColor = &m_BackBuffer[0];
    m_BackBufferDepth = &m_BackBuffer[1];
    m_BackBufferColor->isColor = true;
    for (RenderSurfaceBase& surface : m_BackBuffer)
    {
        surface.dimension = kTexDim2D;
        surface.samples = 1;
        surface.isBackBuffer = true;
    }
    InvalidateState();
    ResetFrameStats();
}

GpuProgram* NullGfxDevice::CreateGpuProgram(uint32_t, const dynamic_array<uint8_t>&, GpuProgramCreationRecord&)
{
    // The program's bytes are never looked at, so any input gives a program.
    return NewWithLabel<NullGpuProgram>(kMemGfxDevice);
}

namespace
{
void InitGraphicsCaps()
{
    GraphicsCaps& caps = GetGraphicsCaps();
    caps.m_RendererString = "Null Device";
    caps.m_VendorString = "Quarn";
    caps.m_DriverVersionString = "1.0";
    caps.m_FixedVersionString = "NULL 1.0 [1.0]";
    caps.m_DriverLibraryString = "(null)";
    caps.m_VideoMemoryMB = 128.0F;
    PrintfConsole("NullGfxDevice:\n");
    PrintfConsole("    Version:  %s\n", caps.m_FixedVersionString.c_str());
    PrintfConsole("    Renderer: %s\n", caps.m_RendererString.c_str());
    PrintfConsole("    Vendor:   %s\n", caps.m_VendorString.c_str());

    caps.m_ShaderCaps = 0;
    caps.m_MaxTextureUnits = 16;
    caps.m_MaxTextureSize = 4096;
    caps.m_MaxTexture3DSize = 512;
    caps.m_MaxCubeMapSize = 512;
    caps.m_MaxRenderTextureSize = 4096;
    caps.m_MaxTextureArraySlices = 2048;
    caps.m_MaxRenderTargets = kMaxSupportedRenderTargets;
    caps.m_NPOTSupport = 2;
    std::fill(std::begin(caps.m_VertexFormatDimensions), std::end(caps.m_VertexFormatDimensions), 15);

    // A reference to the array, not a copy: the writes below land in the capabilities, and the
    // bounds come from its type.
    uint32_t(&formats)[kGraphicsFormatCount] = caps.m_FormatCaps;
    std::fill(std::begin(formats), std::end(formats), 0);
    constexpr uint32_t kSampled = 1 << kUsageSample | 1 << kUsageLinear;
    constexpr uint32_t kRendered = 1 << kUsageRender;
    constexpr uint32_t kReadBack = kRendered | 1 << kUsageSetPixels32 | 1 << kUsageReadPixels;
    // Starts after the format with value 0. Both colour spaces may give the same format, which
    // does no harm because bits are only added.
    for (int i = 1; i < kTextureFormatCount; ++i)
        for (const bool sRGB : {false, true})
            formats[GetGraphicsFormat(TextureFormat(i), sRGB)] |= kSampled;
    formats[kFormatARGB8_SRGB] |= kReadBack;
    formats[kFormatARGB8_UNorm] |= kReadBack;
    formats[kFormatRGBA8_UNorm] |= kReadBack;
    formats[kFormatRGBA8_SRGB] |= kReadBack | kSampled;
    formats[kFormatR8_UNorm] |= kRendered;
    for (int i = 0; i < kGraphicsFormatCount - 1; ++i)
        if (IsDepthStencilFormat(GraphicsFormat(i)))
            formats[i] |= kRendered;
    caps.InitDefaultFormats();
    for (int i = 0; i < kRenderTextureFormatCount; ++i)
        for (const bool sRGB : {false, true})
            formats[GetGraphicsFormatForRenderTextureFormat(RenderTextureFormat(i), sRGB)] |= kRendered;
    // Comes last, since the loops above add bits at whatever index a conversion returns, and that
    // may be this one.
    formats[kFormatNone] = 0;
}
} // namespace

GfxThreadableDevice* CreateNullGfxDevice()
{
    // Done before construction, so that whatever the constructor runs already finds the values.
    InitGraphicsCaps();
    // The first label is for the allocation, the second goes to the constructor.
    return NewWithLabel<NullGfxDevice>(kMemGfxDevice, kMemGfxDevice);
}
