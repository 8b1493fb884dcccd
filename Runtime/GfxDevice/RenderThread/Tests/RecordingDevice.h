/*
 * Lets tests see which calls arrive at a real device behind a GfxDeviceClient, and with what
 * contents. RenderThreadSystem builds the pair and installs the client as the current device; what
 * comes through reaches RecordingDevice, where Write appends lines of text to m_Calls. Finish has
 * the client finish rendering and then takes that text, which leaves it empty for the next step of
 * a test. Pointed-to data is read while the call runs and enters the text as raw bytes, a checksum
 * or a weighted sum, so a stale or damaged copy shows up as a different line.
 */
#pragma once

#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GfxDevice/DynamicVBO.h"
#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/GfxDevice/RenderThread/GfxDeviceClient.h"
#include "Runtime/GfxDevice/RenderThread/GfxDeviceClientPool.h"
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
        // The VBO writes through this device, so its chunks appear in the same text and in order
        // with the other calls.
        m_DynamicVBO = NewWithLabel<RecordingVBO>(m_MemLabel, *this);
    }

    /// While nothing is on its way.
    std::string TakeCalls() { return std::exchange(m_Calls, std::ostringstream()).str(); }

    // Puts a space before each argument and ends the line: Write("SetViewport", 0, 0, 64, 32) adds
    // "SetViewport 0 0 64 32". The comma fold keeps the arguments in order from left to right, and
    // the overloads of Print decide how each one looks.
    template <class... Arguments>
    void Write(const char* name, const Arguments&... arguments)
    {
        // A call on the wrong thread fails the test but is still written down, and the name in the
        // message tells which call it was.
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
        // Reads the colours as one run of floats, four for each, so count 2 sums eight values.
        // Depth and stencil do not appear in the line.
        Write("ClearImpl", flags, Sum(&colors->r, count * 4), mask);
    }
    const DeviceRasterState* CreateRasterState(const GfxRasterState& state) override
    {
        Write("CreateRasterState", state.depthBias);
        // The device owns each state through its own allocation, so the pointer returned here
        // stays valid when the vector grows. Equal descriptions are not merged: two calls give two
        // states.
        m_RasterStates.push_back(std::make_unique<DeviceRasterState>(state));
        return m_RasterStates.back().get();
    }
    void SetRasterState(const DeviceRasterState* state) override
    {
        // The bias reached through the pointer ties this line to the CreateRasterState line that
        // wrote the same number.
        Write("SetRasterState", state->sourceState.depthBias);
    }
    void SetSRGBWrite(bool enable) override { Write("SetSRGBWrite", enable); }
    void SetViewport(const RectInt& rect) override { Write("SetViewport", rect.x, rect.y, rect.width, rect.height); }
    void SetWorldMatrix(const Matrix4x4f& matrix) override { Write("SetWorldMatrix", Sum(matrix.GetPtr(), 16)); }
    // One value from each rectangle is enough to show that both elements of the array came across.
    void SetStereoScissor(const RectInt (&rects)[2]) override { Write("SetStereoScissor", rects[0].x, rects[1].width); }
    void SetLateLatchData(int32_t count, std::span<const LateLatchRecord> records, std::span<const uint32_t> indices,
                          const uint32_t (&settings)[3]) override
    {
        // Writing the last element of each array shows that the data arrived up to its end. Both
        // spans must hold at least one element, because back() has no meaning on an empty one.
        Write("SetLateLatchData", count, records.size(), records.back().words[11], indices.back(), settings[2]);
    }
    void MarkLateLatchMatrixShaderPropertyID(uint32_t matrix, uint32_t property) override
    {
        Write("MarkLateLatch", matrix, property);
    }

    // Shaders

    void SetTextures(ShaderType type, int32_t count, const GfxTextureParam* textures) override
    {
        // Needs a count of at least one, since the last entry stands for the whole array.
        Write("SetTextures", type, count, textures[count - 1].texture);
    }
    void SetShaderPropertiesCopied(const ShaderPropertySheet& properties) override
    {
        // Starts at zero so that Sum has a defined count; with a count of zero it never touches
        // the values pointer. Tests that want to see a value here have to set the float property
        // with index 7.
        uint32_t count = 0;
        const auto* values = static_cast<const float*>(properties.Find(FastPropertyName(7), kShaderPropFloat, count));
        Write("SetShaderProperties", properties.GetPropertyCount(), Sum(values, count));
    }
    void SetShadersThreadable(GpuProgram* const (&programs)[kShaderTypeCount],
                              const GpuProgramParameters* const (&params)[kShaderTypeCount],
                              const uint8_t* const (&data)[kShaderTypeCount]) override
    {
        // Gives one line for each stage that has a program, and none for the others. The
        // parameters and data of a stage are read only if its program is set, so they may be null
        // elsewhere.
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
        // No size is passed along, so data must cover the whole size in the buffer's description.
        Write("UpdateBuffer", flags, Bytes(data, buffer->GetDesc().size));
    }
    void UpdateBufferRanges(GfxBuffer*, const GfxBufferRange* ranges, int32_t count, size_t begin, size_t end) override
    {
        // The line for the call is followed by one indented line per range, so a call with three
        // ranges adds four lines. A count of zero leaves just the first.
        Write("UpdateBufferRanges", begin, end);
        for (int32_t i = 0; i < count; ++i)
            Write("  range", ranges[i].offset, Bytes(ranges[i].data, ranges[i].size));
    }
    void* BeginBufferWrite(GfxBuffer*, size_t offset, size_t size) override
    {
        Write("BeginBufferWrite", offset, size);
        // One block of 256 bytes serves every write, so a single write may be open at a time and
        // must fit into it. The offset is written down but does not move the returned pointer.
        // Zeroing the block keeps bytes of an earlier write out of the text of the next
        // EndBufferWrite.
        m_Mapping.assign(256, 0);
        return m_Mapping.data();
    }
    void EndBufferWrite(GfxBuffer*, size_t size) override { Write("EndBufferWrite", Bytes(m_Mapping.data(), size)); }
    void DrawBuffersWithArgs(GfxBuffer*, uint8_t format, GfxBuffer* const* streams, const uint32_t* strides,
                             uint16_t streamCount, const DrawBuffersRange* ranges, uint32_t rangeCount,
                             VertexDeclaration*) override
    {
        // The last stream and the last range stand for their arrays, so both counts must be at
        // least one. The strides may be null, which is written as 0.
        Write("DrawBuffersWithArgs", int(format), streams[streamCount - 1]->GetDesc().size, strides ? strides[0] : 0,
              ranges[rangeCount - 1].indexCount);
    }
    void ImmediateVertices(const Vector3f* positions, const Vector3f* texCoords, const ColorRGBAf* colors,
                           int32_t count) override
    {
        // Positions count as three floats per vertex and colours as four, so two vertices give
        // sums over six and eight values. Texture coordinates may be null; only their presence is
        // written.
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
        // Width 13 is reserved for failure: a test picks it to see how the caller copes when the
        // device cannot create the surface. The call is written down in either case.
        return surface->width != 13;
    }
    void DestroyRenderSurfacePlatform(RenderSurfaceBase* surface) override
    {
        Write("DestroySurface", surface->textureID, surface->flags);
    }
    void SetRenderSurfaceName(RenderSurfaceBase* surface, const char* name) override
    {
        // Wrapped in a string because Print turns a bare character pointer into "something"
        // instead of its text.
        Write("SetRenderSurfaceName", surface->textureID, std::string(name));
    }

    // Textures

    void UploadTexture2D(TextureID texture, TextureDimension dimension, const void* data, size_t size, int width,
                         int height, GraphicsFormat format, int mipCount, uint32_t flags) override
    {
        // Null data becomes "none" without being read. The size is written separately, as a
        // checksum does not reveal it.
        Write("UploadTexture2D", texture, dimension, data ? Bytes(data, size) : "none", size, width, height, format,
              mipCount, flags);
    }
    void CopyTextureRegion(const TexturePart& a, const TexturePlace& b) override
    {
        Write("CopyTextureRegion", a.texture, a.element, a.mip, a.mipCount, a.x, a.y, a.z, a.width, a.height, a.depth,
              b.texture, b.element, b.mip, b.mipCount, b.x, b.y, b.z);
    }

    // Frames

    void PresentFrameWithParam(int32_t parameter) override { Write("PresentFrame", parameter); }
    bool ReadPixels(ImageReference&, int x, int, int, int, int, int destinationY) override
    {
        Write("ReadPixels", x, destinationY);
        // Column 1 succeeds and all others fail, so a test chooses the result that has to travel
        // back to the caller.
        return x == 1;
    }
    GpuProgram* CreateGpuProgram(uint32_t type, const dynamic_array<uint8_t>& code, GpuProgramCreationRecord&) override
    {
        EXPECT_TRUE(IsRealGfxDeviceThread());
        // The pointer is only a number in disguise and must not be followed. Type 3 with three
        // bytes of code gives the pointer value 3, while type 3 with four bytes gives null, as a
        // failed creation would. This call adds no line to the text.
        return type == code.size() ? reinterpret_cast<GpuProgram*>(uintptr_t(type)) : nullptr;
    }

    // Compute

    struct NumberedProgram : ComputeProgram
    {
        // The size of the code the program was created from. Later lines use it to name the
        // program, because an address would change from run to run.
        size_t number;
    };
    ComputeProgramHandle CreateComputeProgram(const void* code, size_t size, const char* name) override
    {
        // A null name is replaced first, since a string cannot be built from a null pointer.
        Write("CreateComputeProgram", Bytes(code, size), std::string(name ? name : "nameless"));
        auto* program = new NumberedProgram;
        program->number = size;
        return program;
    }
    void DestroyComputeProgram(ComputeProgramHandle& program) override
    {
        // Written before the deletion, which ends the object that holds the number.
        Write("DestroyComputeProgram", static_cast<NumberedProgram*>(program)->number);
        delete program;
    }
    void CreateComputeConstantBuffers(uint32_t count, const uint32_t* sizes, ConstantBuffer** out) override
    {
        Write("CreateComputeConstantBuffers", count, sizes[count - 1]);
        // Each buffer is a made-up pointer whose value is its size: sizes 16 and 64 give the
        // pointers 16 and 64. The update and destroy calls below print those values again, which
        // shows that the client passed on the right buffers. Nothing here may follow them.
        for (uint32_t i = 0; i < count; ++i)
            out[i] = reinterpret_cast<ConstantBuffer*>(uintptr_t(sizes[i]));
    }
    void UpdateComputeConstantBuffers(uint32_t count, ConstantBuffer* const* buffers, uint32_t mask, size_t size,
                                      const void* data, const uint32_t* sizes, const uint32_t* offsets,
                                      const int32_t* bindings) override
    {
        // Reads the elements at 0 and 1 whatever the count, so callers must pass at least two
        // buffers with their sizes, offsets and bindings.
        Write("UpdateComputeConstantBuffers", uintptr_t(buffers[0]), uintptr_t(buffers[1]), mask, Bytes(data, size),
              sizes[1], offsets[1], bindings[1]);
    }
    void DestroyComputeConstantBuffers(uint32_t count, ConstantBuffer** buffers) override
    {
        Write("DestroyComputeConstantBuffers", uintptr_t(buffers[0]), uintptr_t(buffers[count - 1]));
    }
    void UpdateComputeResources(const ComputeResourceBindings& bindings) override
    {
        // Index 4 is read in the random write arrays to show that entries beyond the first come
        // across too.
        Write("UpdateComputeResources", bindings.textures.count, bindings.buffers.counters[0],
              int(bindings.randomWrites.mips[4]), bindings.randomWrites.counters[4]);
    }
    void DispatchComputeProgram(ComputeProgramHandle program, uint32_t x, uint32_t y, uint32_t z) override
    {
        Write("DispatchComputeProgram", static_cast<NumberedProgram*>(program)->number, x, y, z);
    }

    // Read-backs that take their time: `wait` ends them.

    void RequestAsyncReadback(AsyncReadbackData* data, const AsyncReadbackRequest& request) override
    {
        Write("RequestAsyncReadback", request.width);
        // The status stays pending however often the request is polled without waiting, so tests
        // do not depend on timing. Only the status changes later; no pixels are filled in.
        data->status = kAsyncReadbackPending;
    }
    void UpdateAsyncReadback(AsyncReadbackData* data, bool wait) override
    {
        Write("UpdateAsyncReadback", wait);
        if (wait)
            data->status = kAsyncReadbackDone;
    }

    // Plug-ins, and fences on the GPU

    uint64_t InsertCustomMarkerCallback(PluginDataCallback callback, uint32_t eventID, uint32_t flags, void* data,
                                        uint64_t size) override
    {
        // With size zero the data pointer is not read, and the line says "its own" in place of the
        // contents.
        Write("InsertCustomMarkerCallback", callback, eventID, flags, size > 0 ? Bytes(data, size) : "its own", size);
        return 0;
    }
    uint64_t InsertCustomMarkerCallbackAndData(PluginDataCallback callback, PluginMarkerData& record) override
    {
        Write("InsertCustomMarkerCallbackAndData", callback, record.texture, record.surface, record.flags);
        return 0;
    }
    int32_t IssuePluginEvent(int32_t eventID) override
    {
        Write("IssuePluginEvent", eventID);
        // The ID is handed back so that a test can check that the result reaches the caller.
        return eventID;
    }
    bool ResolveComputeProgramResources(ComputeProgramHandle program, ComputeShaderKernel* kernel,
                                        dynamic_array<ComputeShaderCB>* constantBuffers,
                                        dynamic_array<ComputeUniform>* uniforms, bool isResolved) override
    {
        Write("ResolveComputeProgramResources", static_cast<NumberedProgram*>(program)->number, kernel, constantBuffers,
              uniforms, isResolved);
        // The caller's own flag is the result, which lets a test choose either outcome.
        return isResolved;
    }

    // The others, with their arguments as they come

#define RECORD(Name, Parameters, ...)                                                                                  \
    void Name Parameters override                                                                                      \
    {                                                                                                                  \
        Write(#Name __VA_OPT__(, ) __VA_ARGS__);                                                                       \
    }
// RECORD defines an override that writes its own name and the expressions after the parameter
// list; __VA_OPT__ drops the comma if there are none. The numbered forms take types alone and name
// the parameters a, b, c and so on, so RECORD_2(CopyBuffer, GfxBufferID, GfxBufferID) writes both
// IDs. Because of override, a signature that differs from the base class does not compile.
#define RECORD_1(Name, A) RECORD(Name, (A a), a)
#define RECORD_2(Name, A, B) RECORD(Name, (A a, B b), a, b)
#define RECORD_3(Name, A, B, C) RECORD(Name, (A a, B b, C c), a, b, c)
#define RECORD_4(Name, A, B, C, D) RECORD(Name, (A a, B b, C c, D d), a, b, c, d)
#define RECORD_5(Name, A, B, C, D, E) RECORD(Name, (A a, B b, C c, D d, E e), a, b, c, d, e)
#define RECORD_6(Name, A, B, C, D, E, F) RECORD(Name, (A a, B b, C c, D d, E e, F f), a, b, c, d, e, f)
    // Plain RECORD serves where an argument must be unpacked. Expressions such as c[b - 1] write
    // the last element, so those counts must be at least one. The array uploads get the size of a
    // single layer or face and multiply it: 64 bytes with three layers reads 192 bytes, and 64
    // bytes with two cubes reads 64 * 2 * 6 = 768.
    RECORD(RenderTargetBarrier, ())
    RECORD(ClearDeviceStateValue, ())
    RECORD(SaveStereoConstants, ())
    RECORD(RestoreStereoConstants, ())
    RECORD(DisableScissor, ())
    RECORD(ImmediateEnd, ())
    RECORD(ClearRandomWriteTargets, ())
    RECORD(FrameAsyncHook, ())
    RECORD(EndFrameCapture, ())
    RECORD_1(SetUserBackfaceMode, bool)
    RECORD_1(SetForceCullMode, CullMode)
    RECORD_1(SetWireframe, bool)
    RECORD_1(SetOddNegativeScale, bool)
    RECORD_1(SetScissorRect, const RectInt&)
    RECORD_1(SetStereoTarget, uint32_t)
    RECORD_1(SetStereoActiveEye, uint32_t)
    RECORD_1(SetSinglePassStereo, SinglePassStereo)
    RECORD_1(SetInstanceMultiplier, uint32_t)
    RECORD_1(SetFoveatedRenderingMode, uint32_t)
    RECORD_1(UnmarkLateLatchMatrix, uint32_t)
    RECORD_1(SetOpaqueDeviceValue, uint64_t)
    RECORD_1(SetGraphicsContext, uint64_t)
    RECORD_1(SetExecutionQueue, uint32_t)
    RECORD_1(SetDrawFlag, uint32_t)
    RECORD_1(ResetDrawState, uint32_t)
    RECORD_1(SetSwapInterval, uint32_t)
    RECORD_1(DeleteTexture, TextureID)
    RECORD_1(GenerateMips, RenderSurfaceBase*)
    RECORD_2(SetStencilState, const DeviceStencilState*, int32_t)
    RECORD(SetTextureParams, (TextureID a, const TextureSamplerDesc& b), a, b.anisoLevel)
    RECORD_2(SetStereoViewport, uint32_t, const RectInt&)
    RECORD_2(SetGlobalDepthBias, float, float)
    RECORD_2(SetBufferCounterValue, GfxBufferID, uint32_t)
    RECORD_2(CopyBuffer, GfxBufferID, GfxBufferID)
    RECORD_2(CopyTexture, TextureID, TextureID)
    RECORD_2(SetRandomWriteTargetTexture, int32_t, TextureID)
    RECORD_2(SetRandomWriteTargetBuffer, int32_t, GfxBufferID)
    RECORD_2(ImmediateBegin, GfxPrimitiveType, uint32_t)
    RECORD_2(ResolveDepthSurface, RenderSurfaceHandle, RenderSurfaceHandle)
    RECORD_2(SetColorSurfaceFlag, RenderSurfaceBase*, bool)
    RECORD_2(SetDepthSurfaceFlag, RenderSurfaceBase*, bool)
    RECORD_2(SetRenderSurfaceFlags, RenderSurfaceBase*, uint32_t)
    RECORD_2(ReleaseRenderSurfaceView, TextureID, RenderSurfaceBase*)
    RECORD_2(RegisterRenderSurfaceTexture, RenderSurfaceBase*, TextureID)
    RECORD_2(SetBackBufferColorDepthSurface, RenderSurfaceBase*, RenderSurfaceBase*)
    RECORD_3(SetStereoMatrix, uint32_t, uint32_t, const Matrix4x4f&)
    RECORD_3(SetPerRendererParams, uint32_t, uint32_t, uint32_t)
    RECORD_3(CopyBufferCounter, GfxBufferID, GfxBufferID, uint32_t)
    RECORD_3(ScaleRenderSurface, RenderSurfaceBase*, float, float)
    RECORD_3(RegisterNativeTexture, TextureID, void*, uint32_t)
    RECORD_3(DrawProcedural, GfxPrimitiveType, uint32_t, uint32_t)
    RECORD_3(DrawProceduralIndirect, GfxPrimitiveType, GfxBufferID, uint32_t)
    RECORD_3(ImmediateVertex, float, float, float)
    RECORD_3(ImmediateNormal, float, float, float)
    RECORD_3(ImmediateTexCoordAll, float, float, float)
    RECORD_4(ImmediateTexCoord, uint32_t, float, float, float)
    RECORD_4(ImmediateColor, float, float, float, float)
    RECORD_4(SetStereoConstantBuffers, uint32_t, uint32_t, uint32_t, uint64_t)
    RECORD_4(DrawProceduralIndexedIndirect, GfxPrimitiveType, GfxBufferID, GfxBufferID, uint32_t)
    RECORD_5(DrawProceduralIndexed, GfxPrimitiveType, GfxBufferID, uint32_t, uint32_t, uint32_t)
    RECORD_5(SetColorSurfaceParams, RenderSurfaceBase*, uint32_t, uint32_t, bool, float)
    RECORD_6(SetDepthSurfaceParams, RenderSurfaceBase*, uint8_t, uint32_t, uint32_t, bool, float)
    RECORD_6(GrabIntoRenderTexture, RenderSurfaceHandle, RenderSurfaceHandle, int, int, int, int)
    RECORD(CopyTextureSlice, (const TextureSlice& a, const TextureSlice& b), a.texture, a.element, a.mip, a.mipCount,
           b.texture, b.element, b.mip, b.mipCount)
    RECORD(UpdateNativeTexture,
           (TextureID a, void* b, TextureDimension c, GraphicsFormat d, uint32_t e, uint32_t f, uint32_t g, uint32_t h,
            uint32_t i, uint32_t j),
           a, b, c, d, e, f, g, h, i, j)
    RECORD(SetTexturesByID, (ShaderType a, uint32_t b, const uint64_t* c), a, b, c[b - 1])
    RECORD(SetConstantBuffers, (size_t a, ConstantBuffer* const* b, const uint64_t* c, uint32_t d), a, b[a - 1],
           c[a - 1], d)
    RECORD(SetConstantBufferRanges, (size_t a, const uint64_t* b), a, b[a - 1])
    RECORD(UpdateBufferImmediate, (GfxBuffer * a, const void* b, uint32_t c), Bytes(b, a->GetDesc().size), c)
    RECORD(UpdateBufferData, (GfxBufferID a, const void* b, size_t c, uint32_t d), a, Bytes(b, c), d)
    RECORD(ReadBufferData, (GfxBufferID a, void* b, size_t c, uint32_t d), a, b, c, d)
    RECORD(DrawBuffersWithArgsByID,
           (GfxBufferID a, uint8_t b, GfxBuffer* const* c, const uint32_t* d, uint16_t e, const DrawBuffersRange* f,
            uint32_t g, VertexDeclaration* h),
           a, b, c[e - 1], d[e - 1], f[g - 1], h)
    RECORD(DrawBuffersIndirect,
           (GfxBuffer * a, uint8_t b, GfxBuffer* const* c, const uint32_t* d, uint16_t e, VertexDeclaration* f,
            GfxPrimitiveType g, GfxBufferID h, uint32_t i),
           a, b, c[e - 1], d == nullptr, f, g, h, i)
    RECORD(DrawBuffersIndirectByID,
           (GfxBufferID a, uint8_t b, GfxBuffer* const* c, const uint32_t* d, uint16_t e, VertexDeclaration* f,
            GfxPrimitiveType g, GfxBufferID h, uint32_t i),
           a, b, c[e - 1], d[e - 1], f, g, h, i)
    RECORD(DrawVertexStreams,
           (const GeometryBufferReference& a, uint32_t b, const GeometryBufferReference& c, uint32_t d,
            const DrawBuffersRange* e, size_t f, VertexDeclaration* g, int32_t h),
           a, b, c, d, e[f - 1], g, h)
    RECORD(UploadTextureCube,
           (TextureID a, const void* b, size_t c, size_t d, int e, GraphicsFormat f, int g, uint32_t h), a, Bytes(b, c),
           d, e, f, g, h)
    RECORD(UploadTexture3D,
           (TextureID a, const void* b, size_t c, int d, int e, int f, GraphicsFormat g, int h, uint32_t i), a,
           Bytes(b, c), d, e, f, g, h, i)
    RECORD(UploadTexture2DArray,
           (TextureID a, const void* b, size_t c, int d, int e, int f, GraphicsFormat g, int h, uint32_t i), a,
           Bytes(b, c* f), d, e, f, g, h, i)
    RECORD(UploadTextureCubeArray,
           (TextureID a, const void* b, size_t c, int d, int e, GraphicsFormat f, int g, uint32_t h), a,
           Bytes(b, c* e * 6), d, e, f, g, h)
    RECORD(UploadSparseTextureTile, (TextureID a, int b, int c, int d, const void* e, int32_t f, int g), a, b, c, d,
           Bytes(e, f), g)
    RECORD(BeginFrameCapture, (uint32_t a, const char* b), a, std::string(b ? b : "nowhere"))
    RECORD(IssuePluginCustomTextureUpdate, (PluginDataCallback a, PluginTextureUpdate& b), a, b.words[5])
    RECORD_2(ExecutePluginCallback, PluginCallback, int32_t)
    RECORD_2(BeginProfileEvent, ProfilerMarker*, uint32_t)
    RECORD_1(EndProfileEvent, ProfilerMarker*)
    RECORD_3(CreateGPUFence, GraphicsFence*, uint32_t, uint32_t)
    RECORD_2(WaitOnGPUFence, GraphicsFence*, uint32_t)
    RECORD(SetTextureName, (TextureID a, const char* b), a, std::string(b))
    RECORD(DispatchComputeProgramIndirect, (ComputeProgramHandle a, GfxBufferID b, uint32_t c),
           static_cast<NumberedProgram*>(a)->number, b, c)
#undef RECORD_1
#undef RECORD_2
#undef RECORD_3
#undef RECORD_4
#undef RECORD_5
#undef RECORD_6
#undef RECORD

protected:
    void UploadTextureSubData2DImpl(TextureID a, const void* b, size_t c, int d, int e, int f, int g, int h,
                                    GraphicsFormat i, uint32_t j) override
    {
        Write("UploadTextureSubData2D", a, Bytes(b, c), d, e, f, g, h, i, j);
    }

    // Lends out its own memory as chunks: GetChunk provides it, the caller fills it, ReleaseChunk
    // writes down what was filled and DrawChunk notes the draw. All chunks share the same two
    // strings, so one must be released before the next is requested.
    class RecordingVBO final : public DynamicVBO
    {
    public:
        explicit RecordingVBO(RecordingDevice& device) : DynamicVBO(device), m_Recorder(device) {}

        bool GetChunk(uint32_t vertexStride, uint32_t vertexCount, uint32_t indexSize, uint32_t indexCount,
                      GfxPrimitiveType, Chunk& chunk) override
        {
            // Kept for ReleaseChunk, which is told the number of vertices but not their size.
            m_Stride = vertexStride;
            m_Vertices.assign(vertexStride * vertexCount, 0);
            m_Indices.assign(indexSize * indexCount, 0);
            // These pointers last until the next GetChunk, where assign may move the memory.
            chunk = {m_Vertices.data(), m_Indices.data()};
            return true;
        }
        void ReleaseChunk(uint32_t vertexCount, uint32_t indexCount) override
        {
            // Only the vertices really used are written, as raw bytes: with a stride of 12 and
            // three vertices, the first 36 bytes, even if room for more was requested. The indices
            // are represented by their first byte. Without any indices, m_Indices[0] is the
            // string's terminating zero, which is valid to read.
            m_Recorder.Write("Chunk", m_Vertices.substr(0, vertexCount * m_Stride), indexCount, m_Indices[0]);
        }
        void DrawChunk(VertexDeclaration*, bool usesDefaultStream) override
        {
            m_Recorder.Write("DrawChunk", usesDefaultStream);
        }

    private:
        RecordingDevice& m_Recorder;
        uint32_t m_Stride = 0;
        std::string m_Vertices;
        std::string m_Indices;
    };

    void SetRenderTargetsImpl(const RenderTargetSetup& setup) override
    {
        NullGfxDevice::SetRenderTargetsImpl(setup);
        // The first colour surface and the depth surface must be set. The resolve surface is
        // optional, and kNoTextureID is written in its place.
        Write("SetRenderTargets", setup.color[0]->textureID, setup.color[0]->isClientRecord,
              setup.color[0]->resolveSurface ? setup.color[0]->resolveSurface->textureID : kNoTextureID,
              setup.depth->isBackBuffer, setup.mipLevel);
    }
    void BeginRenderPassImpl(const RenderPassSetup& setup) override
    {
        // Expects at least one attachment and one subpass, and a resolve surface on the first
        // attachment, since all of them are followed without a check.
        const RenderSurfaceBase* surface = setup.attachments[0].surface;
        Write("BeginRenderPass", surface->textureID, surface->isClientRecord, surface->resolveSurface->textureID,
              setup.subPasses[0].colors.size(), setup.depthAttachment);
    }

private:
    // Weights each value by its position so that a change of order shows: 1, 2 gives 1 * 1 + 2 * 2
    // = 5, while 2, 1 gives 4. A count of zero gives 0.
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
        // Built with an explicit length, so zero bytes within the data do not cut it short.
        const std::string bytes(static_cast<const char*>(data), size);
        // Up to 29 bytes stand as they are; from 30 on the hash is written in decimal. The
        // standard promises equal hashes only within one run of a program, so expected text should
        // be computed rather than typed in.
        return size < 30 ? bytes : std::to_string(std::hash<std::string>()(bytes));
    }
    // A stream would show a uint8_t as a character. This overload is preferred to the template for
    // that type and writes the number.
    void Print(uint8_t value)
    {
        m_Calls << int(value);
    }
    void Print(const GeometryBufferReference& reference)
    {
        m_Calls << reference.kind;
    }
    // The order of the branches matters. Surfaces and their handles come first and print their
    // texture ID, or -1 for null, with "!" after a client record: 12 becomes "12!". Other pointers
    // must be caught before the stream test, which they would pass by printing an address that
    // varies between runs. Types that cannot be streamed fall through to their bytes, padding
    // included.
    template <class T>
    void Print(const T& value)
    {
        if constexpr (std::is_convertible_v<T, const RenderSurfaceBase*>)
            m_Calls << (value ? int(value->textureID) : -1) << (value && value->isClientRecord ? "!" : "");
        else if constexpr (std::is_pointer_v<T>)
            m_Calls << (value ? "something" : "nothing");
        else if constexpr (requires { m_Calls << value; })
            m_Calls << value;
        else
            m_Calls << Bytes(&value, sizeof(value));
    }

    // Has no lock of its own, so it may be taken only while no call is being recorded.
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
        // The constructing thread is registered before the client exists, because Write checks the
        // thread on every call.
        SetRealGfxDeviceThread(CurrentThread::GetID());
        SetRealGfxDevice(&device);
        // The comparison relies on the order of the enumeration: the threaded mode and those after
        // it ask the client for a render thread.
        client = NewWithLabel<GfxDeviceClient>(kMemGfxDevice, device, mode >= kGfxThreadingModeThreaded, queueSize);
        SetGfxDevice(client);
    }
    ~RenderThreadSystem()
    {
        // Goes through the set-up in reverse, so the device is torn down while the threading mode
        // and the upload manager are still in place. The mode is global and returns to direct for
        // whatever runs next in the process.
        DestroyGfxDevice();
        g_GfxThreadingMode = kGfxThreadingModeDirect;
        CleanupAsyncUploadManager();
    }
    std::string Finish()
    {
        // Has to come before TakeCalls, as calls may still be waiting in the queue and would be
        // missing from the text.
        client->FinishRendering();
        return device.TakeCalls();
    }

    // Initialised before the constructor's body, which already uses it. Being a reference, it does
    // not delete the device when the system goes.
    RecordingDevice& device = *NewWithLabel<RecordingDevice>(kMemGfxDevice);
    GfxDeviceClient* client;
};
