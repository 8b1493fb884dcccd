#pragma once

#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/GfxDevice/RenderThread/GfxDeviceClient.h"
#include "Runtime/GfxDevice/RenderThread/GfxDeviceClientPool.h"
#include "Runtime/Graphics/DynamicVBO.h"
#include "Tests/Support/CapturedLog.h"

#include <gtest/gtest.h>

#include <sstream>
#include <string>

/// Writes down what reaches a real device, with the contents of what the arguments lead to.
class RecordingDevice final : public NullGfxDevice
{
public:
    RecordingDevice() : NullGfxDevice(kMemGfxDevice)
    {
        m_UsesPreparedShaderParams = true;
        m_DynamicVBO = NewWithLabel<RecordingVBO>(m_MemLabel, *this);
    }

    /// While nothing is on its way.
    std::string TakeCalls() { return std::exchange(m_Calls, std::ostringstream()).str(); }

    template <class... Arguments>
    void Write(const char* name, const Arguments&... arguments)
    {
        EXPECT_TRUE(IsRealGfxDeviceThread()) << name;
        m_Calls << name;
        ((m_Calls << ' ', Print(arguments)), ...);
        m_Calls << '\n';
    }

    // State

    void Clear(uint32_t flags, const ColorRGBAf& color, float depth, uint32_t stencil) override
    {
        Write("Clear", flags, color.r, depth, stencil);
    }
    void ClearImpl(uint32_t flags, uint32_t count, const ColorRGBAf* colors, uint32_t mask, float, uint32_t) override
    {
        Write("ClearImpl", flags, Sum(&colors->r, count * 4), mask);
    }
    const DeviceRasterState* CreateRasterState(const GfxRasterState& state) override
    {
        Write("CreateRasterState", state.depthBias);
        m_RasterStates.push_back(std::make_unique<DeviceRasterState>(state));
        return m_RasterStates.back().get();
    }
    void SetRasterState(const DeviceRasterState* state) override
    {
        Write("SetRasterState", state->sourceState.depthBias);
    }
    void SetSRGBWrite(bool enable) override { Write("SetSRGBWrite", enable); }
    void SetViewport(const RectInt& rect) override { Write("SetViewport", rect.x, rect.y, rect.width, rect.height); }
    void SetWorldMatrix(const Matrix4x4f& matrix) override { Write("SetWorldMatrix", Sum(matrix.GetPtr(), 16)); }
    void SetStereoScissor(const RectInt (&rects)[2]) override { Write("SetStereoScissor", rects[0].x, rects[1].width); }
    void SetLateLatchData(int32_t count, std::span<const LateLatchRecord> records, std::span<const uint32_t> indices,
                          const uint32_t (&settings)[3]) override
    {
        Write("SetLateLatchData", count, records.size(), records.back().words[11], indices.back(), settings[2]);
    }
    void MarkLateLatchMatrixShaderPropertyID(uint32_t matrix, uint32_t property) override
    {
        Write("MarkLateLatch", matrix, property);
    }

    // Shaders

    void SetTextures(ShaderType type, int32_t count, const GfxTextureParam* textures) override
    {
        Write("SetTextures", type, count, textures[count - 1].texture);
    }
    void SetShaderPropertiesCopied(const ShaderPropertySheet& properties) override
    {
        uint32_t count = 0;
        const auto* values = static_cast<const float*>(properties.Find(FastPropertyName(7), kShaderPropFloat, count));
        Write("SetShaderProperties", properties.GetPropertyCount(), Sum(values, count));
    }
    void SetShadersThreadable(GpuProgram* const (&programs)[kShaderTypeCount],
                              const GpuProgramParameters* const (&params)[kShaderTypeCount],
                              const uint8_t* const (&data)[kShaderTypeCount]) override
    {
        for (uint32_t type = 0; type < kShaderTypeCount; ++type)
            if (programs[type])
                Write("SetShaders", type, Bytes(data[type], params[type]->GetImageSize()));
    }
    void UpdateConstantBuffer(ConstantBuffer*, const void* data, size_t size) override
    {
        Write("UpdateConstantBuffer", Bytes(data, size));
    }

    // Buffers and draws

    void UpdateBuffer(GfxBuffer* buffer, const void* data, uint32_t flags) override
    {
        NullGfxDevice::UpdateBuffer(buffer, data, flags);
        Write("UpdateBuffer", flags, Bytes(data, buffer->GetDesc().size));
    }
    void UpdateBufferRanges(GfxBuffer*, const GfxBufferRange* ranges, int32_t count, size_t begin, size_t end) override
    {
        Write("UpdateBufferRanges", begin, end);
        for (int32_t i = 0; i < count; ++i)
            Write("  range", ranges[i].offset, Bytes(ranges[i].data, ranges[i].size));
    }
    void* BeginBufferWrite(GfxBuffer*, size_t offset, size_t size) override
    {
        Write("BeginBufferWrite", offset, size);
        m_Mapping.assign(256, 0);
        return m_Mapping.data();
    }
    void EndBufferWrite(GfxBuffer*, size_t size) override { Write("EndBufferWrite", Bytes(m_Mapping.data(), size)); }
    void DrawBuffersWithArgs(GfxBuffer*, uint8_t format, GfxBuffer* const* streams, const uint32_t* strides,
                             uint16_t streamCount, const DrawBuffersRange* ranges, uint32_t rangeCount,
                             VertexDeclaration*) override
    {
        Write("DrawBuffersWithArgs", int(format), streams[streamCount - 1]->GetDesc().size, strides ? strides[0] : 0,
              ranges[rangeCount - 1].indexCount);
    }
    void ImmediateVertices(const Vector3f* positions, const Vector3f* texCoords, const ColorRGBAf* colors,
                           int32_t count) override
    {
        Write("ImmediateVertices", Sum(&positions->x, count * 3), texCoords != nullptr, Sum(&colors->r, count * 4));
    }

    // Surfaces

    void ResolveColorSurface(RenderSurfaceHandle source, RenderSurfaceHandle destination) override
    {
        Write("ResolveColorSurface", source->textureID, destination->textureID);
    }
    void DiscardContents(RenderSurfaceHandle& surface) override { Write("DiscardContents", surface->textureID); }
    bool CreateColorRenderSurfacePlatform(RenderSurfaceBase* surface, GraphicsFormat format) override
    {
        Write("CreateColorSurface", surface->textureID, surface->width, surface->isClientRecord, format);
        return surface->width != 13;
    }
    void DestroyRenderSurfacePlatform(RenderSurfaceBase* surface) override
    {
        Write("DestroySurface", surface->textureID, surface->flags);
    }
    void SetRenderSurfaceName(RenderSurfaceBase* surface, const char* name) override
    {
        Write("SetRenderSurfaceName", surface->textureID, std::string(name));
    }

    // Textures

    void UploadTexture2D(TextureID texture, TextureDimension dimension, const void* data, size_t size, int width,
                         int height, GraphicsFormat format, int mipCount, uint32_t flags) override
    {
        Write("UploadTexture2D", texture, dimension, data ? Bytes(data, size) : "none", size, width, height, format,
              mipCount, flags);
    }
    void CopyTextureRegion(TextureID source, int a, int b, int c, int d, int e, int f, int g, int h, int i, TextureID j,
                           int k, int l, int m, int n, int o, int p) override
    {
        Write("CopyTextureRegion", source, a, b, c, d, e, f, g, h, i, j, k, l, m, n, o, p);
    }

    // Frames

    void PresentFrameWithParam(int32_t parameter) override { Write("PresentFrame", parameter); }
    bool ReadPixels(ImageReference&, int x, int, int, int, int, int destinationY) override
    {
        Write("ReadPixels", x, destinationY);
        return x == 1;
    }
    GpuProgram* CreateGpuProgram(uint32_t type, const dynamic_array<uint8_t>& code, GpuProgramCreationRecord&) override
    {
        EXPECT_TRUE(IsRealGfxDeviceThread());
        return type == code.size() ? reinterpret_cast<GpuProgram*>(uintptr_t(type)) : nullptr;
    }

    // Compute

    struct NumberedProgram : ComputeProgram
    {
        size_t number;
    };
    ComputeProgramHandle CreateComputeProgram(const void* code, size_t size, const char* name) override
    {
        Write("CreateComputeProgram", Bytes(code, size), std::string(name ? name : "nameless"));
        auto* program = new NumberedProgram;
        program->number = size;
        return program;
    }
    void DestroyComputeProgram(ComputeProgramHandle& program) override
    {
        Write("DestroyComputeProgram", static_cast<NumberedProgram*>(program)->number);
        delete program;
    }
    void CreateComputeConstantBuffers(uint32_t count, const uint32_t* sizes, ConstantBuffer** out) override
    {
        Write("CreateComputeConstantBuffers", count, sizes[count - 1]);
        for (uint32_t i = 0; i < count; ++i)
            out[i] = reinterpret_cast<ConstantBuffer*>(uintptr_t(sizes[i]));
    }
    void UpdateComputeConstantBuffers(uint32_t count, ConstantBuffer* const* buffers, uint32_t mask, size_t size,
                                      const void* data, const uint32_t* offsets, const uint32_t*,
                                      const int32_t* bindings) override
    {
        Write("UpdateComputeConstantBuffers", uintptr_t(buffers[0]), uintptr_t(buffers[1]), mask, Bytes(data, size),
              offsets[1], bindings[1]);
    }
    void DestroyComputeConstantBuffers(uint32_t count, ConstantBuffer** buffers) override
    {
        Write("DestroyComputeConstantBuffers", uintptr_t(buffers[0]), uintptr_t(buffers[count - 1]));
    }
    void UpdateComputeResources(const ComputeResourceBindings& bindings) override
    {
        Write("UpdateComputeResources", bindings.textures.count, bindings.buffers.offsets[0],
              int(bindings.randomWrites.flags[4]), bindings.randomWrites.offsets[4]);
    }
    void DispatchComputeProgram(ComputeProgramHandle program, uint32_t x, uint32_t y, uint32_t z) override
    {
        Write("DispatchComputeProgram", static_cast<NumberedProgram*>(program)->number, x, y, z);
    }

protected:
    class RecordingVBO final : public DynamicVBO
    {
    public:
        explicit RecordingVBO(RecordingDevice& device) : DynamicVBO(device), m_Recorder(device) {}

        bool GetChunk(uint32_t vertexStride, uint32_t vertexCount, uint32_t indexSize, uint32_t indexCount,
                      GfxPrimitiveType, Chunk& chunk) override
        {
            m_Stride = vertexStride;
            m_Vertices.assign(vertexStride * vertexCount, 0);
            m_Indices.assign(indexSize * indexCount, 0);
            chunk = {m_Vertices.data(), m_Indices.data()};
            return true;
        }
        void ReleaseChunk(uint32_t vertexCount, uint32_t indexCount) override
        {
            m_Recorder.Write("Chunk", m_Vertices.substr(0, vertexCount * m_Stride), indexCount, m_Indices[0]);
        }
        void DrawChunk(uint32_t vertexFormat) override { m_Recorder.Write("DrawChunk", vertexFormat); }

    private:
        RecordingDevice& m_Recorder;
        uint32_t m_Stride = 0;
        std::string m_Vertices;
        std::string m_Indices;
    };

    void SetRenderTargetsImpl(const RenderTargetSetup& setup) override
    {
        NullGfxDevice::SetRenderTargetsImpl(setup);
        Write("SetRenderTargets", setup.color[0]->textureID, setup.color[0]->isClientRecord,
              setup.color[0]->resolveSurface ? setup.color[0]->resolveSurface->textureID : kNoTextureID,
              setup.depth->isBackBuffer, setup.mipLevel);
    }
    void BeginRenderPassImpl(const RenderPassSetup& setup) override
    {
        const RenderSurfaceBase* surface = setup.attachments[0].surface;
        Write("BeginRenderPass", surface->textureID, surface->isClientRecord, surface->resolveSurface->textureID,
              setup.subPasses[0].colors.size(), setup.depthAttachment);
    }

private:
    static float Sum(const float* values, uint32_t count)
    {
        float sum = 0;
        for (uint32_t i = 0; i < count; ++i)
            sum += values[i] * float(i + 1);
        return sum;
    }
    /// Long data as its checksum.
    static std::string Bytes(const void* data, size_t size)
    {
        const std::string bytes(static_cast<const char*>(data), size);
        return size < 30 ? bytes : std::to_string(std::hash<std::string>()(bytes));
    }
    template <class T>
    void Print(const T& value)
    {
        m_Calls << value;
    }

    std::ostringstream m_Calls;
    std::vector<std::unique_ptr<DeviceRasterState>> m_RasterStates;
    std::string m_Mapping;
};

/// A recording device behind a client, with or without a render thread.
class RenderThreadSystem
{
public:
    explicit RenderThreadSystem(GfxThreadingMode mode, uint32_t queueSize = 16384)
    {
        InitializeAsyncUploadManager();
        GetGraphicsCaps().m_MaxRenderTargets = 8;
        g_GfxThreadingMode = mode;
        SetRealGfxDeviceThread(CurrentThread::GetID());
        SetRealGfxDevice(&device);
        client = NewWithLabel<GfxDeviceClient>(kMemGfxDevice, device, mode >= kGfxThreadingModeThreaded, queueSize);
        SetGfxDevice(client);
    }
    ~RenderThreadSystem()
    {
        DestroyGfxDevice();
        g_GfxThreadingMode = kGfxThreadingModeDirect;
        CleanupAsyncUploadManager();
    }
    std::string Finish()
    {
        client->FinishRendering();
        return device.TakeCalls();
    }

    RecordingDevice& device = *NewWithLabel<RecordingDevice>(kMemGfxDevice);
    GfxDeviceClient* client;
};
