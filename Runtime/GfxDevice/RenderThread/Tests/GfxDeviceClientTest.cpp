/*
 * Makes the same calls on a device with and without a render thread and compares the logs of what
 * arrived. UseDevice and CallTheRest supply the calls, and RenderThreadSystem supplies the client
 * and, through Finish, the text recorded since the last Finish. Much of the data lives on the
 * stack or is released right after a call, so the tests also check that queued commands don't
 * depend on it, or they finish the queue before it goes. The remaining tests cover answers the
 * client gives by itself, staged buffer writes, read-backs, fences, callbacks and the lending of
 * the device to the calling thread.
 */
#include "Runtime/GfxDevice/RenderThread/Tests/RecordingDevice.h"

namespace
{
/// Calls of every kind, with data of all sizes.
void UseDevice(GfxDevice& device, int round)
{
    // The round number is part of several calls, so a command that is replayed late or twice
    // changes the log.
    device.Clear(7, ColorRGBAf(0.5F, 0, 0, 0), 1, uint32_t(round));
    const ColorRGBAf colors[3] = {ColorRGBAf(1, 2, 3, 4), ColorRGBAf(5, 6, 7, 8), ColorRGBAf(0, 1, 0, 1)};
    device.ClearImpl(1, 3, colors, 5, 0, 0);
    GfxRasterState raster;
    raster.depthBias = 3;
    const DeviceRasterState* state = device.CreateRasterState(raster);
    // An equal description has to give the same state object, so states can be compared by
    // pointer.
    EXPECT_EQ(device.CreateRasterState(raster), state);
    device.SetRasterState(state);
    device.SetViewport(RectInt(1, 2, 3, round));
    Matrix4x4f world;
    world.SetTranslate(Vector3f(1, 2, 3));
    device.SetWorldMatrix(world);
    device.SetStereoScissor({RectInt(4, 0, 0, 0), RectInt(0, 0, 5, 0)});
    const LateLatchRecord latches[2] = {{}, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 9}};
    const uint32_t numbers[5] = {11, 12, 13, 14, 15};
    device.SetLateLatchData(2, latches, numbers, {1, 2, 3});
    // With a count of 0 the arrays may be null; the command then carries nothing after the count.
    device.SetLateLatchData(0, {}, {}, {1, 2, 3});
    device.MarkLateLatchMatrixShaderPropertyID(1, 2);

    GfxTextureParam textures[2];
    textures[1].texture = TextureID(77);
    device.SetTextures(kShaderFragment, 2, textures);
    {
        // The sheet dies at the end of this block, possibly before the render thread gets to the
        // calls, so they must not refer to it later. It is sent empty first and then with values.
        ShaderPropertySheet properties(kMemShader);
        device.SetShaderPropertiesCopied(properties);
        const float values[4] = {1, 2, 3, 4};
        properties.SetInt(FastPropertyName(3), 1);
        properties.SetArray(FastPropertyName(7), kShaderPropFloat, values, 4);
        device.SetShaderPropertiesCopied(properties);
    }
    // Here the sheet itself is handed over. The only reference held here is released right after
    // the call, so the device needs its own until the command has run.
    auto* shared = NewWithLabel<ShaderPropertySheet>(kMemShader, kMemShader);
    shared->SetFloat(FastPropertyName(7), 8);
    device.SetShaderPropertiesShared(*shared);
    shared->Release();
    device.UpdateConstantBuffer(nullptr, "constants", 9);
    // Programs and parameters are locals whose addresses go into the queue. They stay valid
    // because FinishRendering at the end of this function empties it first.
    GpuProgram vertexProgram, fragmentProgram;
    GpuProgramParameters vertexParams, fragmentParams;
    fragmentParams.m_SamplerParams.push_back(round);
    vertexParams.MakeReady();
    fragmentParams.MakeReady();
    device.SetShadersMainThread({nullptr, &vertexProgram, &fragmentProgram}, {nullptr, &vertexParams, &fragmentParams},
                                nullptr, nullptr);
    // Asked right after the call, when the render thread may not have seen the shaders yet. No
    // hull program was among them.
    EXPECT_TRUE(device.IsShaderActive(kShaderFragment));
    EXPECT_FALSE(device.IsShaderActive(kShaderHull));

    // More than the queue takes in one piece
    const std::string large(9000 + round * 1000, 'x');
    GfxBufferDesc desc;
    desc.size = large.size();
    GfxBuffer* buffer = device.CreateBuffer(desc);
    // The buffer's own size says how much is read from the pointer, so desc.size has to equal the
    // length of the text.
    device.UpdateBuffer(buffer, large.data(), 0);
    // An empty range in the middle must neither get lost nor shift the data of the next one. The
    // last range ends at 100 + 8 = 108, the value passed below.
    const GfxBufferRange ranges[3] = {{0, 4, "four"}, {10, 0, ""}, {100, 8, "eight..."}};
    device.UpdateBufferRanges(buffer, ranges, 3, 0, 108);
    // The text is exactly 16 characters, so its terminator is not copied. The pointer is good for
    // writing until EndBufferWrite.
    memcpy(device.BeginBufferWrite(buffer, 8, 16), "written in place", 16);
    device.EndBufferWrite(buffer, 16);
    const uint32_t strides[2] = {12, 16};
    GfxBuffer* const streams[2] = {buffer, buffer};
    const DrawBuffersRange draws[2] = {{}, {kPrimitiveTriangles, 0, 42}};
    device.DrawBuffersWithArgs(nullptr, 2, streams, strides, 2, draws, 2, nullptr);
    // Strides may be null, which the command has to remember.
    device.DrawBuffersWithArgs(nullptr, 4, streams, nullptr, 1, draws, 1, nullptr);
    // Draws that use the buffer may still be queued, so the deletion must not overtake them.
    device.DeleteBuffer(buffer);
    const Vector3f positions[3] = {Vector3f(1, 2, 3), Vector3f(4, 5, 6), Vector3f(7, 8, 9)};
    device.ImmediateVertices(positions, nullptr, colors, 3);
    device.ImmediateVertices(positions, nullptr, colors, 0);

    DynamicVBO& vbo = device.GetDynamicVBO();
    DynamicVBO::Chunk chunk;
    // Room for 100 vertices of 4 bytes is requested, but 3 × 4 = 12 bytes are written and
    // ReleaseChunk reports 3 vertices, so the used part is what counts.
    ASSERT_TRUE(vbo.GetChunk(4, 100, 1, 10, kPrimitiveTriangles, chunk));
    memcpy(chunk.vertices, "ver1ver2ver3", 12);
    memcpy(chunk.indices, "i", 1);
    vbo.ReleaseChunk(3, 1);
    vbo.DrawChunk(nullptr, true);

    RenderSurfaceDesc surfaceDesc;
    surfaceDesc.textureID = TextureID(5);
    surfaceDesc.width = 16;
    surfaceDesc.format = kFormatRGBA8_UNorm;
    RenderSurfaceHandle color = device.CreateRenderColorSurface(surfaceDesc, nullptr);
    surfaceDesc.textureID = TextureID(6);
    surfaceDesc.width = 13;
    RenderSurfaceHandle failing = device.CreateRenderColorSurface(surfaceDesc, nullptr);
    // Set before SetRenderTargets and cleared after it, although the render thread may not run the
    // command until later. The log must still name texture 6 as the resolve surface.
    color->resolveSurface = failing;
    device.SetRenderSurfaceName(color, "surface");
    RenderTargetSetup targets;
    targets.colorCount = 1;
    targets.color[0] = color;
    targets.mipLevel = 2;
    device.SetRenderTargets(targets);
    // The client answers from the targets it was just given, not from what has been replayed.
    EXPECT_EQ(device.GetActiveRenderColorSurface(0), color);
    EXPECT_EQ(device.GetCurrentTargetWidth(), 16u);
    color->resolveSurface = nullptr; // the render thread knows what it was
    device.ResolveColorSurface(color, failing);
    device.DiscardContents(color);
    // The back buffer takes over as target before the surfaces are destroyed, so neither of them
    // is still set when it goes.
    targets.color[0] = device.GetBackBufferColorSurface();
    device.SetRenderTargets(targets);
    EXPECT_TRUE(device.IsRenderingToBackBuffer());
    device.DestroyRenderSurface(color);
    device.DestroyRenderSurface(failing);

    // Takes 4000 bytes of a text that has at least 9000, so the size passed matters and not the
    // length of the string.
    device.UploadTexture2D(TextureID(1), kTexDim2D, large.data(), 4000, 4, 5, kFormatRGBA8_UNorm, 6, 0);
    device.UploadTexture2D(TextureID(2), kTexDim2D, nullptr, 0, 4, 5, kFormatRGBA8_UNorm, 6, kUploadWithoutData);
    // With kUploadTakeOverData a pointer is passed on instead of a copy, so the text has to
    // outlive the queued command; being static, it does.
    static const std::string s_Kept(100, 'k');
    device.UploadTexture2D(TextureID(3), kTexDim2D, s_Kept.data(), 100, 4, 5, kFormatRGBA8_UNorm, 6,
                           kUploadTakeOverData);
    device.CopyTextureRegion({{{TextureID(1), 2, 3, 4}, 5, 6, 7}, 8, 9, 10}, {{TextureID(11), 12, 13, 14}, 15, 16, 17});

    ComputeProgramHandle program = device.CreateComputeProgram("code", 4, "kernel");
    // Code that is too large for one piece, together with a missing kernel name.
    ComputeProgramHandle nameless = device.CreateComputeProgram(large.data(), large.size(), nullptr);
    const uint32_t sizes[2] = {64, 128};
    ConstantBuffer* constants[2];
    device.CreateComputeConstantBuffers(2, sizes, constants);
    // The second pointer is a made-up address: it can be passed along and logged but must never be
    // followed.
    ConstantBuffer* const used[2] = {constants[1], reinterpret_cast<ConstantBuffer*>(5)};
    const int32_t bindings[2] = {0, -1};
    const uint32_t offsets[2] = {0, 64};
    device.UpdateComputeConstantBuffers(2, used, 3, 4, "data", sizes, offsets, bindings);
    const uint64_t counters[5] = {21, 22, 23, 24, 25};
    // One byte per entry: five of them end off a 4-byte boundary, so the array packed behind them
    // needs padding.
    const uint8_t mips[5] = {1, 2, 3, 4, 5};
    device.UpdateComputeResources({{5, numbers, numbers, numbers, numbers},
                                   {},
                                   {1, numbers, numbers, counters},
                                   {5, numbers, numbers, numbers, mips, numbers, counters}});
    device.DispatchComputeProgram(program, 1, 2, 3);
    device.DispatchComputeProgram(nullptr, 1, 2, 3);
    device.DestroyComputeConstantBuffers(2, constants);
    // The caller's array is cleared when the call returns, whether or not the render thread has
    // destroyed the buffers yet.
    EXPECT_EQ(constants[1], nullptr);
    device.DestroyComputeProgram(program);
    device.DestroyComputeProgram(nameless);
    // The handle is taken by reference and set to null at once, while the deletion itself may
    // still be queued.
    EXPECT_EQ(program, nullptr);
    device.FinishRendering(); // the shaders' programs go
}

/// Every argument has a value of its own.
void CallTheRest(GfxDevice& device)
{
    // Distinct numbers make swapped or dropped arguments visible in the log, which equal values
    // would hide.
    const uint32_t words[4] = {31, 32, 33, 34};
    const uint64_t longs[2] = {41, 42};
    Matrix4x4f matrix;
    matrix.SetTranslate(Vector3f(1, 2, 3));
    const RectInt rect(1, 2, 3, 4);
    GfxBufferDesc desc;
    desc.size = 7;
    GfxBuffer* buffer = device.CreateBuffer(desc);
    // One stream is null, so a missing buffer inside an array has to survive the trip too.
    GfxBuffer* const streams[2] = {nullptr, buffer};
    const DrawBuffersRange draws[2] = {{}, {kPrimitiveLines, 1, 2, 3, 4, 5, 6, 7}};
    // Not a real object: the value 1 is there to be recognised and must not be dereferenced.
    auto* const declaration = reinterpret_cast<VertexDeclaration*>(1);
    ConstantBuffer* const constants[2] = {nullptr, reinterpret_cast<ConstantBuffer*>(1)};
    const GfxBufferID id = GfxBufferID(51), other = GfxBufferID(52);
    const TextureID texture = TextureID(61), target = TextureID(62);
    RenderSurfaceDesc surfaceDesc;
    surfaceDesc.textureID = TextureID(71);
    RenderSurfaceHandle color = device.CreateRenderColorSurfaceFromDesc(surfaceDesc);
    surfaceDesc.textureID = TextureID(72);
    RenderSurfaceHandle depth = device.CreateRenderDepthSurfaceFromDesc(surfaceDesc);

    device.RenderTargetBarrier();
    device.SetUserBackfaceMode(true);
    device.SetForceCullMode(kCullFront);
    device.SetWireframe(true);
    device.SetOddNegativeScale(true);
    device.SetStencilState(device.CreateStencilState({}), 5);
    device.SetDeviceStateValue({1, 2, 3, 4});
    device.ClearDeviceStateValue();
    device.SetGlobalDepthBias(1, 2);
    device.SetScissorRect(rect);
    device.DisableScissor();
    device.SetStereoTarget(2);
    device.SetStereoMatrix(1, 0, matrix);
    device.SetStereoViewport(1, rect);
    device.SetStereoConstantBuffers(1, 2, 3, 4);
    device.SetStereoActiveEye(1);
    device.SetStereoActiveEye(kStereoActiveEyeBoth);
    device.SaveStereoConstants();
    device.RestoreStereoConstants();
    device.SetSinglePassStereo(kSinglePassStereoInstancing);
    device.SetInstanceMultiplier(2); // as it is
    device.SetInstanceMultiplier(4);
    device.SetFoveatedRenderingMode(3);
    device.UnmarkLateLatchMatrix(4);
    device.SetPerRendererParams(1, 2, 3);
    // The upper half is 5 and the lower half 6, so a lost or exchanged half would show.
    device.SetOpaqueDeviceValue(5ULL << 32 | 6);
    device.SetExecutionQueue(1);
    device.SetDrawFlag(2);
    device.ResetDrawState(3);
    device.SetSwapInterval(4);
    device.FrameAsyncHook();

    device.SetTexturesByID(kShaderFragment, 2, longs);
    TextureSamplerDesc sampler;
    sampler.anisoLevel = 9;
    device.SetTextureParams(texture, sampler);
    device.SetConstantBuffers(2, constants, longs, 8);
    device.SetConstantBufferRanges(2, longs);
    void* blocks[2];
    const size_t sizes[2] = {4, 6};
    // The order matters: the call fills in the addresses, this thread writes the content, and
    // SubmitBufferUploads then hands the blocks over.
    device.AllocateBufferUploadMemory(blocks, sizes, 2);
    memcpy(blocks[0], "four", 4);
    memcpy(blocks[1], "sixsix", 6);
    // No job is scheduled for this fence, so nothing has to finish before the uploads that take
    // it.
    JobFence fence;
    device.SubmitBufferUploads(fence, blocks, constants, sizes, 2);
    device.UpdateBufferImmediate(buffer, "content", 2);
    device.UpdateBufferData(id, "data", 4, 9);
    // Unlike the literals above, this block comes from an allocator and is not freed here; it goes
    // along with the call and its fence.
    void* const jobData = AllocateWithLabel(5, 16, kMemTempJobAlloc);
    memcpy(jobData, "later", 5);
    device.UpdateBufferWithFence(fence, jobData, id, 5, 8);
    device.ReadBufferData(id, blocks, 3, 4);
    device.SetBufferCounterValue(id, 1);
    device.CopyBufferCounter(id, other, 2);
    device.CopyBuffer(id, other);
    device.SetRandomWriteTargetTexture(1, texture);
    device.SetRandomWriteTargetBuffer(2, id);
    device.ClearRandomWriteTargets();

    device.DrawBuffersWithArgsByID(id, 2, streams, words, 2, draws, 2, declaration);
    // The indirect draws come with a buffer pointer and with an id, once without strides and once
    // with them.
    device.DrawBuffersIndirect(buffer, 2, streams, nullptr, 2, declaration, kPrimitiveLines, id, 4);
    device.DrawBuffersIndirectByID(id, 2, streams, words, 2, declaration, kPrimitiveLines, other, 4);
    device.DrawVertexStreams({nullptr, true, 2}, 4, {nullptr, true, 1}, 12, draws, 2, declaration, 1);
    device.DrawProcedural(kPrimitiveLines, 1, 2);
    device.DrawProceduralIndirect(kPrimitiveLines, id, 2);
    device.DrawProceduralIndexed(kPrimitiveLines, id, 2, 3, 4);
    device.DrawProceduralIndexedIndirect(kPrimitiveLines, id, other, 3);
    device.ImmediateBegin(kPrimitiveLines, 6);
    device.ImmediateNormal(1, 2, 3);
    device.ImmediateColor(1, 2, 3, 4);
    device.ImmediateTexCoordAll(4, 5, 6);
    device.ImmediateTexCoord(1, 7, 8, 9);
    device.ImmediateVertex(3, 2, 1);
    device.ImmediateEnd();

    device.SetColorSurfaceFlag(color, true);
    device.SetDepthSurfaceFlag(depth, true);
    device.SetColorSurfaceParams(color, 1, 2, true, 3);
    device.SetDepthSurfaceParams(depth, 1, 2, 3, true, 4);
    device.ScaleRenderSurface(color, 0.5F, 0.25F);
    device.SetRenderSurfaceFlags(color, 8);
    device.RegisterRenderSurfaceTexture(color, texture);
    device.ReleaseRenderSurfaceView(texture, color);
    device.ResolveDepthSurface(depth, color);
    device.GrabIntoRenderTexture(color, nullptr, 1, 2, 3, 4);
    device.GenerateMips(color);
    // The back buffer is replaced on the client, so the query below gives the surface with texture
    // 71 right away.
    device.SetBackBufferColorDepthSurface(color, depth);
    EXPECT_EQ(device.GetBackBufferColorSurface()->textureID, 71u);
    device.SetGraphicsContext(7);

    device.RegisterNativeTexture(texture, buffer, 1);
    device.UpdateNativeTexture(texture, buffer, kTexDim3D, kFormatRGBA8_UNorm, 1, 2, 3, 4, 5, 6);
    // Shared by several uploads and sized for the cube: six faces of 100 bytes are 600.
    const std::string pixels(600, 'p');
    device.UploadTextureSubData2D(texture, "part", 4, 1, 2, 3, 4, 5, kFormatRGBA8_UNorm, 0);
    device.UploadTextureCube(texture, pixels.data(), 600, 100, 5, kFormatRGBA8_UNorm, 2, 0);
    device.UploadTexture3D(texture, pixels.data(), 500, 1, 2, 3, kFormatRGBA8_UNorm, 4, 0);
    device.UploadTexture2DArray(texture, pixels.data(), 100, 1, 2, 4, kFormatRGBA8_UNorm, 3, 0);
    device.UploadTextureCubeArray(texture, pixels.data(), 50, 1, 2, kFormatRGBA8_UNorm, 3, 0);
    device.UploadSparseTextureTile(texture, 1, 2, 3, "tile", 4, 5);
    device.SetTextureName(texture, "");
    device.CopyTexture(texture, target);
    device.CopyTextureSlice({texture, 1, 2, 3}, {target, 4, 5, 6});
    device.DeleteTexture(texture);
    // Both start at 0, so a product of 1 shows that the call filled them in before it returned.
    uint32_t width = 0, height = 0;
    device.GetSparseTextureTileSize(texture, 8, 8, kFormatRGBA8_UNorm, 1, width, height);
    EXPECT_EQ(width * height, 1u);

    device.IssuePluginEvent(9);
    device.ExecutePluginCallback([](int32_t) {}, 8);
    const PluginDataCallback callback = [](int32_t, void*) {};
    // The first marker passes a size of 5, so the bytes are copied into its command. The second
    // passes 0 and thereby the address, which is why this array has to live until FinishRendering
    // below.
    char data[6] = "plug!";
    device.InsertCustomMarkerCallback(callback, 1, 2, data, 5);
    device.InsertCustomMarkerImpl(callback, 3, data, 0);
    PluginMarkerData markerData = {1, color, 2, 3, 4, 0};
    device.InsertCustomMarkerCallbackAndData(callback, markerData);
    PluginTextureUpdate update = {{1, 2, 3, 4, 5, 6}};
    device.IssuePluginCustomTextureUpdate(callback, update);
    static ProfilerMarker s_Marker("GfxDeviceClientTest", kProfilerRender);
    device.BeginProfileEvent(&s_Marker, 0);
    device.EndProfileEvent(&s_Marker);
    auto* gpuFence = NewWithLabel<GraphicsFence>(kMemGfxDevice);
    // This reference is given back after both calls, so the fence cannot vanish between them.
    gpuFence->AddRef();
    device.CreateGPUFence(gpuFence, 1, 2);
    device.WaitOnGPUFence(gpuFence, 3);
    gpuFence->Release();

    // A capture of kind 1 leaves the path out of its command, while kind 2 carries it, so both
    // forms are used.
    device.BeginFrameCapture(1, "unused");
    device.EndFrameCapture();
    device.BeginFrameCapture(2, "file");
    ComputeProgramHandle program = device.CreateComputeProgram("code", 4, "kernel");
    dynamic_array<ComputeUniform> uniforms;
    EXPECT_TRUE(device.ResolveComputeProgramResources(program, nullptr, nullptr, &uniforms, true));
    EXPECT_FALSE(device.ResolveComputeProgramResources(program, nullptr, nullptr, &uniforms, false));
    device.DispatchComputeProgramIndirect(program, id, 4);
    device.DestroyComputeProgram(program);
    device.DestroyRenderSurface(color);
    device.DestroyRenderSurface(depth);
    device.DeleteBuffer(buffer);
    // Empties the queue while the locals whose addresses were passed still exist.
    device.FinishRendering();
}
} // namespace

TEST(GfxDeviceClientTest, CallsArriveAsTheyWereMade)
{
    // The first case has no render thread and supplies the reference log. The flag is left out in
    // the first two cases and is therefore false.
    const struct
    {
        GfxThreadingMode mode;
        bool borrowsDevice; ///< every other time
    } cases[] = {{kGfxThreadingModeNonThreaded}, {kGfxThreadingModeThreaded}, {kGfxThreadingModeThreaded, true}};
    std::string expected;
    for (const auto& [mode, borrowsDevice] : cases)
    {
        SCOPED_TRACE(mode);
        // Made before the system, so messages from its start are caught as well.
        CapturedLog log;
        RenderThreadSystem system(mode);
        std::string calls;
        for (int round = 0; round < 20; ++round)
        {
            // Odd rounds run with the device borrowed, so calls go straight to it from this thread
            // in between queued rounds; the log must not reveal the difference.
            const bool isBorrowed = borrowsDevice && round % 2 == 1;
            if (isBorrowed)
                system.client->AcquireThreadOwnership();
            UseDevice(*system.client, round);
            // Rounds 0 and 1 are enough: in the borrowing case one of them is queued and the other
            // direct.
            if (round < 2)
                CallTheRest(*system.client);
            if (isBorrowed)
                system.client->ReleaseThreadOwnership();
            calls += system.Finish();
        }
        if (expected.empty())
            expected = calls;
        EXPECT_EQ(calls, expected);
        EXPECT_EQ(log.TakeText(), "");
    }
    // Equal logs could share the same mistake, so a few lines are also compared with fixed text.
    // The 6 after "5 0" is the resolve surface that UseDevice has cleared by then, and -1 stands
    // for a null surface.
    for (const char* part : {"SetRenderTargets 5 0 6 1 2\nResolveColorSurface 5 6\n", "ResolveDepthSurface 72 71\n",
                             "GrabIntoRenderTexture 71 -1 1 2 3 4\n", "CopyTextureSlice 61 1 2 3 62 4 5 6\n"})
        EXPECT_NE(expected.find(part), std::string::npos) << part;
}

TEST(GfxDeviceClientTest, RenderPassesReachDevicesThatHaveThem)
{
    // These caps are global. The test sets them back at the end and uses EXPECT rather than
    // ASSERT, so a failed check doesn't skip that and change later tests.
    GetGraphicsCaps().m_HasNativeRenderPass = true;
    for (const GfxThreadingMode mode : {kGfxThreadingModeNonThreaded, kGfxThreadingModeThreaded})
    {
        SCOPED_TRACE(mode);
        RenderThreadSystem system(mode);
        GfxDevice& device = *system.client;
        RenderSurfaceDesc desc;
        desc.textureID = TextureID(5);
        RenderSurfaceHandle color = device.CreateRenderColorSurface(desc, nullptr);
        desc.textureID = TextureID(6);
        RenderSurfaceHandle resolve = device.CreateRenderColorSurface(desc, nullptr);
        color->resolveSurface = resolve;
        // Drops what creating the surfaces has logged, so the comparison below sees the pass
        // alone.
        system.Finish();

        RenderPassSetup pass;
        pass.attachments.emplace_back().surface = color;
        // The 0 is an index into attachments, not a surface.
        pass.subPasses.emplace_back().colors.push_back(0);
        device.BeginRenderPass(pass);
        // Cleared while the pass is open; the 6 in the expected line shows that the surface was
        // taken down at BeginRenderPass.
        color->resolveSurface = nullptr;
        device.EndRenderPass();
        EXPECT_EQ(system.Finish(), "BeginRenderPass 5 0 6 1 -1\n");
        device.DestroyRenderSurface(color);
        device.DestroyRenderSurface(resolve);
    }
    GetGraphicsCaps().m_HasNativeRenderPass = false;
}

TEST(GfxDeviceClientTest, AnswersWithoutTheRenderThread)
{
    CapturedLog log;
    RenderThreadSystem system(kGfxThreadingModeThreaded);
    GfxDevice& device = *system.client;
    // Nothing here calls Finish: the values come from state the client keeps, so they are right
    // straight after each setter.
    EXPECT_FALSE(device.IsScissorEnabled());
    device.SetScissorRect(RectInt(1, 2, 3, 4));
    EXPECT_TRUE(device.IsScissorEnabled());
    EXPECT_EQ(device.GetScissorRect().width, 3);
    device.SetSRGBWrite(true);
    EXPECT_TRUE(device.GetSRGBWrite());
    EXPECT_TRUE(device.IsThreadedClient());
    EXPECT_EQ(device.GetNativeBufferPointer(nullptr), nullptr);

    RenderSurfaceDesc desc;
    desc.width = desc.height = 256;
    RenderTargetSetup setup;
    setup.colorCount = 1;
    setup.color[0] = device.CreateRenderColorSurface(desc, nullptr);
    // The height stays 256, so the depth surface is 128 by 256 against a color surface of 256 by
    // 256.
    desc.width = 128;
    setup.depth = device.CreateRenderDepthSurface(desc, nullptr);
    device.SetRenderTargets(setup);
    // Read without waiting, so the client has to compare the sizes itself, on this thread.
    EXPECT_EQ(log.TakeText(), "Dimensions of color surface (\"null\") do not match dimensions of depth surface "
                              "(\"null\"): (256, 256) != (128, 256)\n");
    device.DestroyRenderSurface(setup.color[0]);
    device.DestroyRenderSurface(setup.depth);
}

TEST(GfxDeviceClientTest, StagesBufferWrites)
{
    CapturedLog log;
    RenderThreadSystem system(kGfxThreadingModeThreaded);
    GfxDevice& device = *system.client;
    GfxBufferDesc desc;
    desc.size = 24;
    GfxBuffer* buffer = device.CreateBuffer(desc);

    // 16 + 16 = 32 goes past the 24 bytes of the buffer. The caller still gets memory it can write
    // to, but nothing reaches the device.
    memset(device.BeginBufferWrite(buffer, 16, 16), 'x', 16);
    device.EndBufferWrite(buffer, 16);
    EXPECT_EQ(system.Finish(), "");
    EXPECT_EQ(log.TakeText(), "Illegal offset/size in BeginBufferWrite()\n");

    // A size of 0 means the rest of the buffer, here all 24 bytes.
    memset(device.BeginBufferWrite(buffer, 0, 0), 'y', 24);
    device.EndBufferWrite(buffer, 24);
    device.BeginBufferWrite(buffer, 0, 8);
    // Ending with 0 bytes written drops the whole write, so the log has no line for it.
    device.EndBufferWrite(buffer, 0);
    // Seven letters and the terminator fill the 8 bytes requested. EndBufferWrite then reports 3,
    // so the device sees a write of 3 bytes at offset 4 with "abc".
    strcpy(static_cast<char*>(device.BeginBufferWrite(buffer, 4, 8)), "abcdefg");
    // Borrowing the device changes where calls go, but the write that is already staged has to
    // carry on.
    device.AcquireThreadOwnership(); // in between
    device.EndBufferWrite(buffer, 3);
    device.ReleaseThreadOwnership();
    // Deleting the buffer discards the open write, which therefore leaves no trace in the log.
    device.BeginBufferWrite(buffer, 0, 8); // never ended
    device.DeleteBuffer(buffer);
    EXPECT_EQ(system.Finish(), "BeginBufferWrite 0 24\nEndBufferWrite yyyyyyyyyyyyyyyyyyyyyyyy\n"
                               "BeginBufferWrite 4 3\nEndBufferWrite abc\n");
}

TEST(GfxDeviceClientTest, ReadBacksTellOfTheNewestRequest)
{
    for (const GfxThreadingMode mode : {kGfxThreadingModeNonThreaded, kGfxThreadingModeThreaded})
    {
        SCOPED_TRACE(mode);
        RenderThreadSystem system(mode);
        GfxDevice& device = *system.client;
        AsyncReadbackData* data = device.CreateAsyncReadbackData();
        // Before the first request there is nothing to wait for, and the status says failed rather
        // than pending.
        EXPECT_EQ(data->status, kAsyncReadbackFailed);
        AsyncReadbackRequest request = {};
        // The width doubles as the number of the request. The second one reuses the same data,
        // whose status must go back from done to pending.
        for (request.width = 1; request.width < 3; ++request.width)
        {
            device.RequestAsyncReadback(data, request);
            device.UpdateAsyncReadback(data, false);
            EXPECT_EQ(data->status, kAsyncReadbackPending);
            device.UpdateAsyncReadback(data, true);
            EXPECT_EQ(data->status, kAsyncReadbackDone);
            // Once the status is done, further updates stop at the client: the log has two updates
            // per request, not three.
            device.UpdateAsyncReadback(data, true); // nothing more to know
        }
        EXPECT_EQ(system.Finish(), "RequestAsyncReadback 1\nUpdateAsyncReadback 0\nUpdateAsyncReadback 1\n"
                                   "RequestAsyncReadback 2\nUpdateAsyncReadback 0\nUpdateAsyncReadback 1\n");
        device.DestroyAsyncReadbackData(data);
    }
}

TEST(GfxDeviceClientTest, WaitsForTheRenderThread)
{
    CapturedLog log;
    RenderThreadSystem system(kGfxThreadingModeThreaded);
    GfxDevice& device = *system.client;
    // Merely an address to pass as a reference; no image was ever built in it, so its content must
    // not be used.
    alignas(8) char image[8];
    // The two answers differ, so each has to come back from the device before the call returns.
    EXPECT_TRUE(device.ReadPixels(reinterpret_cast<ImageReference&>(image), 1, 0, 0, 0, 0, 9));
    EXPECT_FALSE(device.ReadPixels(reinterpret_cast<ImageReference&>(image), 2, 0, 0, 0, 0, 9));

    // Frames, with calls that nobody expects
    for (int frame = 0; frame < 100; ++frame)
    {
        device.BeginFrame();
        device.PresentFrame();
        if (frame % 3 == 0)
            device.PresentFrameWithParam(frame);
        if (frame % 5 == 0)
            device.EndFrame();
        device.EndFrame();
        if (frame % 7 == 0)
            device.AcquireThreadOwnership();
        // Must return even while this thread holds the device and the render thread stands aside.
        device.WaitForRenderJobs();
        if (frame % 7 == 0)
            device.ReleaseThreadOwnership();
    }
    device.ReleaseThreadOwnership(); // once too often
    // Ownership nests: two acquires need two releases, and the device goes back with the last one.
    // The surplus release above must not have upset the count.
    device.AcquireThreadOwnership();
    device.AcquireThreadOwnership();
    EXPECT_TRUE(IsRealGfxDeviceThread());
    device.ReleaseThreadOwnership();
    EXPECT_TRUE(IsRealGfxDeviceThread());
    device.ReleaseThreadOwnership();
    EXPECT_FALSE(IsRealGfxDeviceThread());

    const uint32_t fence = device.InsertCPUFence();
    device.WaitOnCPUFence(fence);
    EXPECT_TRUE(device.HasCPUFencePassed(fence));
    // The number after the newest fence has not been handed out, so it cannot have passed. Waiting
    // for it below gives a message instead of blocking.
    EXPECT_FALSE(device.HasCPUFencePassed(fence + 1));
    EXPECT_EQ(log.TakeText(), "");
    device.WaitOnCPUFence(fence + 1);
    EXPECT_EQ(log.TakeText(), "CPU fence is invalid or very old!\n");
    // The counter skips 0 when it wraps, because InsertCPUFence returns 0 when there is no render
    // thread.
    EXPECT_EQ(GetNextCPUFence(0xFFFFFFFF), 1u);

    // Callbacks run here first, then there.
    static std::atomic<int> s_Phases;
    s_Phases = 0;
    const DeviceCallback callback = [](GfxDevice*, uint32_t isRenderThread, void*)
    {
        // The counter is 0 in the first run and 1 in the second, which is just what the argument
        // has to be.
        EXPECT_EQ(isRenderThread, uint32_t(s_Phases++));
        EXPECT_EQ(IsRealGfxDeviceThread(), isRenderThread == 1);
    };
    device.InvokeWithDevice(nullptr, callback);
    // Waits for the second run; without it the reset below could come in between.
    device.FinishRendering();
    s_Phases = 0;
    device.RegisterFrameCallback(callback);
    device.InvokeFrameCallbacks();
    device.FinishRendering();
    EXPECT_EQ(s_Phases, 2);
    device.UnregisterFrameCallback(callback);
    // After unregistering, the count has to stay at 2.
    device.InvokeFrameCallbacks();
    device.FinishRendering();
    EXPECT_EQ(s_Phases, 2);

    system.client->StopRenderThread();
    // Stopping twice is allowed. Afterwards the client still takes calls, but it no longer counts
    // as threaded.
    system.client->StopRenderThread();
    EXPECT_FALSE(device.IsThreadedClient());
    EXPECT_EQ(device.InsertCPUFence(), 0u);
    device.PresentFrame();
    EXPECT_EQ(log.TakeText(), "");
}
