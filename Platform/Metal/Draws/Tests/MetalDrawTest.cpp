/*
 * Draws with each kind of draw call and compares pixels, log text or traced calls with what the
 * inputs should give. Most tests pair a vertex program with a fragment program through Use, draw
 * over the target and read a pixel back. Clearing between draws makes sure that a pixel comes from
 * the latest one. Where a message is expected, the same draw is made twice to show that it is
 * logged once.
 */
#include "MetalDrawFixture.h"
#include "Runtime/GfxDevice/TextureSamplerDesc.h"
#include "Tests/Support/CapturedLog.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace
{
struct MetalDrawTest : MetalDrawFixture
{
    /// Reads positions and colours, and the object's matrix.
    GpuProgramMetal* CreateVertexProgram()
    {
        GpuProgramMetal* const program = CreateProgram(kShaderVertex, kDrawsShader, "DrawVertex");
        VertexInputs inputs;
        // Position is read from slot 0 and colour from slot 1; the mask has to name the same
        // channels as the slots.
        inputs.channels = 1 << kChannelPosition | 1 << kChannelColor;
        inputs.slots[kChannelPosition] = 0;
        inputs.slots[kChannelColor] = 1;
        program->SetVertexInputs(inputs);
        GpuProgramParameters& parameters = GetParameters(program);
        // A matrix of 4 by 4 floats fills the 64 bytes exactly.
        AddConstantBuffer(parameters, "QuarnPerDraw", 64, 0);
        parameters.AddMatrixParam("quarn_ObjectToWorld", 0, 0, 0, 4, 4, 0, -1, GpuProgramParameters::kValueIsMatrix,
                                  nullptr);
        parameters.MakeReady();
        return program;
    }
};
} // namespace

TEST_F(MetalDrawTest, DrawsWhatStreamsIndicesAndPropertiesSay)
{
    // A quad over the left half; before it lies a vertex that nobody is to draw. Positions and colours have a stream
    // each.
    const Vector3f positions[] = {{9, 9, 9}, {-1, -1, 0}, {0, -1, 0}, {-1, 1, 0}, {0, 1, 0}};
    // In memory order the bytes are FF FF 80 FF: red 255, green 255, blue 128, alpha 255.
    const uint32_t colors[] = {0, 0xFF80FFFF, 0xFF80FFFF, 0xFF80FFFF, 0xFF80FFFF};
    const uint16_t indices[] = {7, 7, 0, 2, 1, 1, 2, 3};
    GfxBuffer* const streams[] = {CreateBuffer(positions, 12, kGfxBufferVertex),
                                  CreateBuffer(colors, 4, kGfxBufferVertex)};
    GfxBuffer* const indexBuffer = CreateBuffer(indices, 2, kGfxBufferIndex);
    VertexChannelLayout layout = {};
    layout.channels[kChannelPosition] = {0, 0, kVertexFloat, 3};
    layout.channels[kChannelColor] = {1, 0, kVertexUNorm8, 4};
    VertexDeclaration* const declaration = m_Device.GetVertexDeclarationForLayout(layout);
    // Four bytes skip both sevens. The base vertex then turns the triangles 0 2 1 and 1 2 3 into
    // vertices 1 3 2 and 2 3 4, which passes over the one at 9, 9, 9.
    const DrawBuffersRange range = {.firstIndexByte = 4, .indexCount = 6, .baseVertex = 1, .vertexCount = 4};
    const auto draw = [&](float x, uint16_t streamCount)
    {
        Matrix4x4f matrix = Matrix4x4f::identity;
        // An x of 1 moves the quad from the left half to the right one, so two draws can be told
        // apart.
        matrix.SetPosition({x, 0, 0.5F});
        m_Device.SetWorldMatrix(matrix);
        m_Device.DrawBuffersWithArgs(indexBuffer, 0, streams, nullptr, streamCount, &range, 1, declaration);
    };

    Use(CreateVertexProgram(), CreateTintProgram());
    m_Material.SetVector(FastPropertyName("_Tint"), {1, 0.4F, 1, 1});
    m_Device.SetShaderPropertiesCopied(m_Material);
    draw(0, 2);
    // The first draw keeps what it was given.
    m_Material.SetFloat(FastPropertyName("_Strength"), 0.6F);
    // The values are copied at this call, so it has to be repeated after each change to the
    // material.
    m_Device.SetShaderPropertiesCopied(m_Material);
    draw(1, 2);
    // Green is 255 * 0.4 = 102. With a strength of 0.6 the second quad has red 153, green 61, blue
    // 128 * 0.6 = 77 and alpha 153.
    EXPECT_EQ(GetPixel(3, 7), (Pixel{255, 102, 128, 255}));
    EXPECT_EQ(GetPixel(4, 0), (Pixel{153, 61, 77, 153}));

    // Only the positions are passed. The alpha of 0 shows that the quad was drawn, since a cleared
    // pixel would have 255.
    draw(0, 1);
    EXPECT_EQ(GetPixel(3, 7), (Pixel{0, 0, 0, 0})) << "a stream that is missing has zeros";
}

TEST_F(MetalDrawTest, DrawsFacesThatRunClockwiseBeforeTheyAreTurned)
{
    Use(CreateScreenProgram(), CreateTintProgram());
    m_Device.SetRasterState(m_Device.CreateRasterState({.cullMode = kCullBack}));
    // The triangle runs the other way: it shows when an odd number of things turns it.
    for (const bool isUpsideDown : {false, true})
        for (const bool isMirrored : {false, true})
            for (const bool showsBacks : {false, true})
            {
                // The flags are set anew for each of the eight cases. With none or two of them the
                // triangle is culled, with one or all three it shows.
                m_Device.SetInvertProjectionMatrix(isUpsideDown);
                m_Device.SetOddNegativeScale(isMirrored);
                m_Device.SetUserBackfaceMode(showsBacks);
                Clear();
                m_Device.DrawProcedural(kPrimitiveTriangles, 3, 1);
                // Red is 255 where the triangle was drawn and 0 where only the clear was.
                EXPECT_EQ(GetPixel(4, 4)[0] == 255, isUpsideDown ^ isMirrored ^ showsBacks)
                    << isUpsideDown << isMirrored << showsBacks;
            }
    m_Device.SetInvertProjectionMatrix(false);
}

TEST_F(MetalDrawTest, DrawsThatLackABufferAreLeftOut)
{
    GpuProgramMetal* const fragment = CreateProgram(kShaderFragment, kDrawsShader, "DrawBuffer");
    // The fragment program expects its buffer at index 3, the number that the message below
    // repeats.
    GetParameters(fragment).AddBufferParam("_Colors", 3, 1, nullptr);
    GetParameters(fragment).MakeReady();
    GpuProgramMetal* const vertex = CreateScreenProgram();
    const float colors[][4] = {{0, 0, 0, 1}, {1, 0, 1, 1}};
    CreateBuffer(colors, 16, kGfxBufferStructured, GfxBufferID(7));

    m_Material.SetBuffer(FastPropertyName("_Colors"), GfxBufferID(7));
    Use(vertex, fragment);
    m_Device.DrawProcedural(kPrimitiveTriangles, 3, 1);
    // This is the second element of the buffer; the first would look just like a cleared pixel.
    EXPECT_EQ(GetPixel(4, 4), (Pixel{255, 0, 255, 255}));

    Clear();
    const CapturedLog log;
    m_Material.SetBuffer(FastPropertyName("_Colors"), GfxBufferID(8)); // there is none
    // Applied again so that the changed id reaches the device.
    Use(vertex, fragment);
    m_Device.DrawProcedural(kPrimitiveTriangles, 3, 1);
    // The second draw is left out too, but adds nothing to the log.
    m_Device.DrawProcedural(kPrimitiveTriangles, 3, 1);
    EXPECT_EQ(GetPixel(4, 4), (Pixel{0, 0, 0, 255}));
    EXPECT_EQ(log.GetText(), "Metal: Vertex or Fragment Shader \"DrawBuffer\" requires a ComputeBuffer at index 3 to "
                             "be bound, but none provided. Skipping draw calls to avoid crashing.\n");
}

TEST_F(MetalDrawTest, WarnsOfBlendingWithWhatWasGivenUp)
{
    Use(CreateScreenProgram(), CreateTintProgram());
    // Ends the current pass, so that the next draw begins one with the load action set below.
    m_Device.FinishRendering();
    GfxBlendState blend;
    // With a destination factor of one the result depends on what the target already holds.
    blend.targets[0].destination = kBlendOne;
    m_Device.SetBlendState(m_Device.CreateBlendState(blend));
    // Both the discarded surface and the load action say that the old contents are gone, which is
    // what makes blending with them worth a warning.
    m_Target.color[0]->isDiscarded = true;
    m_Target.colorLoadActions[0] = kGfxLoadDontCare;
    m_Device.GetContext().SetRenderTargetSetup(m_Target);
    const CapturedLog log;
    m_Device.DrawProcedural(kPrimitiveTriangles, 3, 1);
    m_Device.DrawProcedural(kPrimitiveTriangles, 3, 1);
    EXPECT_EQ(log.GetText(), "Rendering with alpha-blending enabled to the discarded RenderTexture (contents will be "
                             "uninitialized).\n");
}

TEST_F(MetalDrawTest, TheGpuMaySayWhatIsDrawn)
{
    Use(CreateScreenProgram(), CreateTintProgram());
    // Byte 8 is the third number: 3 vertices, 1 instance, first vertex 0, base instance 0. Byte 24
    // is the seventh: 3 indices, 1 instance, then first index, base vertex and base instance, all
    // 0.
    const uint32_t arguments[] = {9, 9, 3, 1, 0, 0, 3, 1, 0, 0, 0};
    const uint16_t indices[] = {0, 1, 2};
    CreateBuffer(arguments, 4, kGfxBufferIndirectArguments, GfxBufferID(7));
    CreateBuffer(indices, 2, kGfxBufferIndex, GfxBufferID(8));
    m_Device.DrawProceduralIndirect(kPrimitiveTriangles, GfxBufferID(7), 8);
    EXPECT_EQ(GetPixel(4, 4)[0], 255);
    // Otherwise the red of the draw before would pass for that of the next one.
    Clear();
    m_Device.DrawProceduralIndexedIndirect(kPrimitiveTriangles, GfxBufferID(8), GfxBufferID(7), 24);
    EXPECT_EQ(GetPixel(4, 4)[0], 255);
    Clear();
    m_Device.DrawProceduralIndexed(kPrimitiveTriangles, GfxBufferID(8), 3, 0, 0);
    EXPECT_EQ(GetPixel(4, 4)[0], 255);
}

/// Encoders come and go between the engine's own calls.
TEST_F(MetalDrawTest, NewEncodersKnowWhatWasBound)
{
    GpuProgramMetal* const fragment = CreateProgram(kShaderFragment, kDrawsShader, "DrawBuffer");
    GetParameters(fragment).AddBufferParam("_Colors", 3, 1, nullptr);
    GetParameters(fragment).MakeReady();
    const float colors[][4] = {{0, 0, 0, 1}, {1, 0, 1, 1}};
    CreateBuffer(colors, 16, kGfxBufferStructured, GfxBufferID(7));
    m_Material.SetBuffer(FastPropertyName("_Colors"), GfxBufferID(7));
    Use(CreateScreenProgram(), fragment);
    m_Device.DrawProcedural(kPrimitiveTriangles, 3, 1);
    Clear();
    EXPECT_EQ(GetPixel(4, 4), (Pixel{0, 0, 0, 255})); // which ends the pass
    // Use is not called again, so the device itself has to give the new encoder the program and
    // the buffer.
    m_Device.DrawProcedural(kPrimitiveTriangles, 3, 1);
    EXPECT_EQ(GetPixel(4, 4), (Pixel{255, 0, 255, 255}));
}

TEST_F(MetalDrawTest, ReadsTexturesOrWhatStandsInForThem)
{
    GpuProgramMetal* const fragment = CreateProgram(kShaderFragment, kDrawsShader, "DrawTexture");
    GetParameters(fragment).AddTextureParam("_Image", 2, 1, false, kTexDim2D, nullptr);
    GetParameters(fragment).MakeReady();
    // Two pixels side by side, four bytes each.
    const uint8_t pixels[] = {10, 20, 30, 255, 30, 40, 50, 255};
    constexpr TextureID kImage = TextureID(1001);
    m_Device.UploadTexture2D(kImage, kTexDim2D, pixels, sizeof(pixels), 2, 1, kFormatRGBA8_UNorm, 1, 0);
    m_Device.SetTextureParams(kImage, {.filterMode = kTexFilterBilinear});
    Use(CreateScreenProgram(), fragment);
    // The first two numbers have to match those given to AddTextureParam above.
    const GfxTextureParam texture = {2, 1, 0, kImage};
    m_Device.SetTextures(kShaderFragment, 1, &texture);
    m_Device.DrawProcedural(kPrimitiveTriangles, 3, 1);
    // (10 + 30) / 2 = 20, (20 + 40) / 2 = 30 and (30 + 50) / 2 = 40; without filtering one of the
    // two pixels would come back unchanged.
    EXPECT_EQ(GetPixel(4, 4), (Pixel{20, 30, 40, 255})) << "the mean of both pixels";
    // The fixture destroys only programs and buffers, so the texture has to go here.
    m_Device.DeleteTexture(kImage);
}

TEST_F(MetalDrawTest, ABatchHasARowOfItsOwn)
{
    GpuProgramMetal* const vertex = CreateProgram(kShaderVertex, kDrawsShader, "DrawRow");
    GetParameters(vertex).MakeReady();
    Use(vertex, CreateTintProgram());
    // Two triangles that share the edge from 1 to 2 make a quad of four vertices.
    const uint16_t indices[] = {0, 1, 2, 2, 1, 3};
    const VertexStreamSetup streams = {.indexBuffer = CreateBuffer(indices, 2, kGfxBufferIndex)};
    const DrawBuffersRange ranges[] = {{.indexCount = 6, .vertexCount = 4}, {.indexCount = 6, .vertexCount = 4}};
    const auto draw = [&](std::vector<DrawBatch> batches, const DrawBatchInstances* instances, const uint32_t* rows)
    {
        // The batches are copied into a temporary allocation that is handed on with the draws; the
        // lambda does not free it.
        auto* const owned = static_cast<DrawBatch*>(
            AllocateWithLabel(batches.size() * sizeof(DrawBatch), alignof(DrawBatch), kMemTempJobAlloc));
        std::copy(batches.begin(), batches.end(), owned);
        BatchedDraws draws = {.batchCount = uint32_t(batches.size()),
                              .batches = owned,
                              .instances = instances,
                              .ranges = ranges,
                              .streamSetups = &streams,
                              .rows = reinterpret_cast<const uint8_t*>(rows)};
        // A row is four 32-bit numbers, hence 16 bytes. Without rows both sizes are 0 and the
        // instances take the binding instead.
        draws.rowStride = draws.rowSize = rows ? 16 : 0;
        draws.bindings[rows ? 0 : 1] = 1; // of the vertex stage
        m_Device.DrawBuffers(draws);
    };
    const uint32_t rows[] = {1, 0, 0, 0, 6, 0, 0, 0};
    draw({{.rangeCount = 1, .flags = DrawBatch::kNewStreams}, {.rangeCount = 1}}, nullptr, rows);
    EXPECT_EQ(ReadPicture(), "........\n"
                             "########\n"
                             "........\n"
                             "........\n"
                             "........\n"
                             "........\n"
                             "########\n"
                             "........\n");

    // Of instances only so many fit into a constant buffer. Those of the last draw are seen, too.
    Clear();
    std::vector<int32_t> numbers(10000, 2);
    numbers[9999] = 4;
    const DrawBatchInstances instances = {.count = numbers.size(), .indices = numbers.data()};
    Host::Gpu::Trace trace;
    draw({{.rangeCount = 1, .flags = DrawBatch::kNewStreams}}, &instances, nullptr);
    std::vector<std::string> calls;
    // Keeps the last word of each indexed draw, which is its instance count.
    for (const std::string& call : trace.Take())
        if (call.find("DrawIndexed") != std::string::npos)
            calls.push_back(call.substr(call.rfind(' ') + 1));
    // 4096 numbers of 4 bytes take 16384 bytes. Two full parts cover 8192 instances and leave
    // 10000 - 8192 = 1808, where number 9999 is at place 1807.
    EXPECT_THAT(calls, ElementsAre("4096", "4096", "1808"));
    EXPECT_EQ(ReadPicture(), "........\n"
                             "........\n"
                             "########\n"
                             "........\n"
                             "########\n"
                             "........\n"
                             "........\n"
                             "........\n");
}
