/*
 * Implements the device interface with calls that mostly do nothing and return fixed answers. Real
 * state is kept only where callers depend on it: the current render targets, the back buffer
 * surfaces, the frame flag, and the buffer objects with their statistics. Setting render targets
 * stores the whole setup, and the queries for active surfaces read it, falling back to the back
 * buffer for empty slots. Buffers and programs are real allocations and must be given back through
 * their delete calls, while the state objects are shared statics.
 */
#pragma once

#include "Runtime/GfxDevice/GfxThreadableDevice.h"
#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/GfxDevice/SharedObject.h"

#include <algorithm>
#include <iterator>

/// The device that draws nothing: for servers, tests, and machines without graphics. Whatever is asked of it succeeds;
/// its buffers, programs and surfaces are objects like those of other devices.
class NullGfxDevice : public GfxThreadableDevice
{
public:
    explicit NullGfxDevice(MemLabelId label);

    void Clear(uint32_t, const ColorRGBAf&, float, uint32_t) override {}
    bool SetInvertProjectionMatrix(bool) override { return false; }

    // Every description yields the same shared object, so callers can't tell two states apart by
    // pointer and must not free what they get. The three below work alike.
    const DeviceBlendState* CreateBlendState(const GfxBlendState&) override { return &s_BlendState; }
    const DeviceDepthState* CreateDepthState(const GfxDepthState&) override { return &s_DepthState; }
    const DeviceStencilState* CreateStencilState(const GfxStencilState&) override { return &s_StencilState; }
    const DeviceRasterState* CreateRasterState(const GfxRasterState&) override { return &s_RasterState; }
    void SetBlendState(const DeviceBlendState*) override {}
    void SetRasterState(const DeviceRasterState*) override {}
    void SetDepthState(const DeviceDepthState*) override {}
    void SetStencilState(const DeviceStencilState*, int32_t) override {}
    void SetSRGBWrite(bool) override {}
    // Stays false whatever was set, as do the wireframe and scissor queries.
    bool GetSRGBWrite() override { return false; }
    void SetUserBackfaceMode(bool enable) override { m_UserBackfaceMode = enable; }
    void SetForceCullMode(CullMode) override {}
    void SetWireframe(bool) override {}
    bool GetWireframe() override { return false; }
    void SetOddNegativeScale(bool) override {}
    void SetViewport(const RectInt&) override {}
    // A fixed rectangle of one pixel rather than the one last set; its size is not zero, so
    // dividing by it works.
    RectInt GetViewport() override { return RectInt(0, 0, 1, 1); }
    void SetScissorRect(const RectInt&) override {}
    void DisableScissor() override {}
    bool IsScissorEnabled() override { return false; }
    RectInt GetScissorRect() override { return RectInt(0, 0, 1, 1); }

    void SetTextures(ShaderType, int32_t, const GfxTextureParam*) override {}
    void SetTextureParams(TextureID, const TextureSamplerDesc&) override {}
    void SetShaderPropertiesCopied(const ShaderPropertySheet&) override {}
    GpuProgram* CreateGpuProgram(uint32_t, const dynamic_array<uint8_t>&, GpuProgramCreationRecord&) override;
    void SetShadersMainThread(const GpuProgram* const (&)[kShaderTypeCount],
                              const GpuProgramParameters* const (&)[kShaderTypeCount], const ShaderPropertySheet*,
                              const ShaderPropertySheet*) override
    {
    }
    void SetShadersThreadable(GpuProgram* const (&)[kShaderTypeCount],
                              const GpuProgramParameters* const (&)[kShaderTypeCount],
                              const uint8_t* const (&)[kShaderTypeCount]) override
    {
    }
    bool IsShaderActive(ShaderType) override { return false; }
    // Gives up one reference only; the program lives on while others hold it.
    void DestroySubProgram(SharedObject* subProgram) override { subProgram->Release(); }

    // The object holds the description, and later writes of data to it are ignored.
    GfxBuffer* CreateBuffer(const GfxBufferDesc& desc) override { return NewWithLabel<GfxBuffer>(kMemGfxDevice, desc); }
    // The data is dropped, but the buffer is entered in the statistics. DeleteBuffer takes it out
    // again.
    void UpdateBuffer(GfxBuffer* buffer, const void*, uint32_t) override { RegisterBufferStats(*buffer); }
    void UpdateBufferImmediate(GfxBuffer*, const void*, uint32_t) override {}
    void UpdateBufferRanges(GfxBuffer*, const GfxBufferRange*, int32_t, size_t, size_t) override {}
    // There is no memory to write to, so callers must check for null before they fill it.
    void* BeginBufferWrite(GfxBuffer*, size_t, size_t) override { return nullptr; }
    void EndBufferWrite(GfxBuffer*, size_t) override {}
    void DeleteBuffer(GfxBuffer* buffer) override
    {
        // Must come before the deletion, because it still reads the buffer.
        UnregisterBufferStats(*buffer);
        DeleteWithLabel(buffer, kMemGfxDevice);
    }
    void CopyBuffer(GfxBufferID, GfxBufferID) override {}

    void BeginFrameCapture(uint32_t, const char*) override {}
    void EndFrameCapture() override {}
    void CaptureNextFrame(uint32_t, const char*) override {}

    void ResolveColorSurface(RenderSurfaceHandle, RenderSurfaceHandle) override {}
    void DiscardContents(RenderSurfaceHandle&) override {}
    // An empty slot gives the back buffer, even for an index at or above the active count. The
    // index is not checked and must lie within the array.
    RenderSurfaceHandle GetActiveRenderColorSurface(uint32_t index) override
    {
        return m_Targets.color[index] ? m_Targets.color[index] : GetBackBufferColorSurface();
    }
    RenderSurfaceHandle GetActiveRenderDepthSurface() override
    {
        return m_Targets.depth ? m_Targets.depth : GetBackBufferDepthSurface();
    }
    int32_t GetActiveRenderTargetCount() override { return int32_t(m_Targets.colorCount); }
    // Colour and depth surfaces need no fields beyond the base, so the size is the same for both.
    size_t RenderSurfaceStructSize(bool) override { return sizeof(RenderSurfaceBase); }
    // True reports a created surface, though nothing is allocated for it. Destroying it therefore
    // has nothing to undo.
    bool CreateColorRenderSurfacePlatform(RenderSurfaceBase*, GraphicsFormat) override { return true; }
    bool CreateDepthRenderSurfacePlatform(RenderSurfaceBase*, GraphicsFormat) override { return true; }
    void DestroyRenderSurfacePlatform(RenderSurfaceBase*) override {}

    void UploadTexture2D(TextureID, TextureDimension, const void*, size_t, int, int, GraphicsFormat, int,
                         uint32_t) override
    {
    }
    void UploadTextureCube(TextureID, const void*, size_t, size_t, int, GraphicsFormat, int, uint32_t) override {}
    void UploadTexture3D(TextureID, const void*, size_t, int, int, int, GraphicsFormat, int, uint32_t) override {}
    void DeleteTexture(TextureID) override {}

    bool SkipsPresentBeforeUpdate() override { return false; }
    void BeginFrame() override { m_InsideFrame = true; }
    void EndFrame() override { m_InsideFrame = false; }
    void PresentFrame() override {}
    void FinishRendering() override {}
    // The signed difference keeps the order right when the counter wraps. With 3 completed, fence
    // 3 gives 0 and has passed, while 5 gives 2 and has not. With 1 completed, fence 0xFFFFFFFF
    // gives -2 and has passed.
    bool HasCPUFencePassed(uint32_t fence) override { return int32_t(fence - m_LastCompletedCPUFence) <= 0; }
    void SetSwapInterval(uint32_t) override {}

    void ImmediateVertex(float, float, float) override {}
    void ImmediateNormal(float, float, float) override {}
    void ImmediateColor(float, float, float, float) override {}
    void ImmediateTexCoordAll(float, float, float) override {}
    void ImmediateTexCoord(uint32_t, float, float, float) override {}
    void ImmediateBegin(GfxPrimitiveType, uint32_t) override {}
    void ImmediateEnd() override {}
    // False tells the caller that the image was not filled.
    bool ReadbackImage(int, int, int, int, ImageReference&) override { return false; }
    // Reports success but leaves the image as it was, so its pixels are whatever the caller had
    // there.
    bool ReadPixels(ImageReference&, int, int, int, int, int, int) override { return true; }
    void GrabIntoRenderTexture(RenderSurfaceHandle, RenderSurfaceHandle, int, int, int, int) override {}
    void BeforeDrawCall() override {}

protected:
    void SetRenderTargetsImpl(const RenderTargetSetup& setup) override
    {
        m_Targets = setup;
        // Clears the slots beyond the count, so that handles left in the caller's setup are not
        // returned as active surfaces. With a count of 2, slots 0 and 1 stay and the rest become
        // null. The count must not exceed the size of the array.
        std::fill(m_Targets.color + setup.colorCount, std::end(m_Targets.color), nullptr);
    }
    void UploadTextureSubData2DImpl(TextureID, const void*, size_t, int, int, int, int, int, GraphicsFormat,
                                    uint32_t) override
    {
    }

private:
    // Shared by all null devices and never changed, so the pointers given out stay valid after a
    // device is gone.
    static constexpr DeviceBlendState s_BlendState{};
    static constexpr DeviceDepthState s_DepthState{};
    static constexpr DeviceStencilState s_StencilState{};
    static constexpr DeviceRasterState s_RasterState{};

    RenderTargetSetup m_Targets;
    // Colour first, then depth. The base class holds pointers to both, so a device must not be
    // copied or moved in memory.
    RenderSurfaceBase m_BackBuffer[2] = {};
};

/// Fills in GetGraphicsCaps() as well.
GfxThreadableDevice* CreateNullGfxDevice();
