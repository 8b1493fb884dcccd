/*
 * Draws patches whose corners come from a kernel and compares the picture, single pixels and the
 * traced calls. The vertex program is loaded from serialized bytes instead of source text, while
 * the fragment program is built through the fixture. The same corners are drawn first with
 * indices, then without, and last in each wireframe mode.
 */
#include "Disc.metal.h"
#include "GameData/MetalProgram.h"
#include "MetalDrawFixture.h"

struct MetalPatchTest : MetalDrawFixture
{
    /// Of an older version: newer ones say themselves how many buffers their kernels share with the vertex stage.
    GpuProgramMetal* CreateVertexProgram()
    {
        // Load takes a packed program, so the source, the function's name and the version are put
        // into bytes first.
        const std::string bytes =
            GameData::MetalProgram{.function = "DiscVertex", .source = kDiscShader, .version = 1}.Bytes();
        dynamic_array<uint8_t> code;
        code.assign(bytes.begin(), bytes.end());
        GpuProgramCreationRecord record;
        auto* const program = NewWithLabel<GpuProgramMetal>(kMemGfxDevice, kShaderVertex);
        program->Load(code, record);
        program->SetParameters(NewWithLabel<GpuProgramParameters>(kMemShader));
        // From here on the fixture destroys it, as it does those made by CreateProgram.
        return m_Programs.emplace_back(program);
    }
};

TEST_F(MetalPatchTest, DividesPatchesWhoseCornersAKernelMoves)
{
    GpuProgramMetal* const vertex = CreateVertexProgram();
    VertexInputs inputs;
    inputs.channels = 1 << kChannelPosition;
    inputs.slots[kChannelPosition] = 0;
    vertex->SetVertexInputs(inputs);
    GpuProgramParameters& parameters = GetParameters(vertex);
    // One vector of four floats, 16 bytes.
    AddConstantBuffer(parameters, "Scale", 16, 0);
    parameters.AddVectorParam("_Scale", 0, 0, 0, 4, 0, -1, nullptr);
    parameters.MakeReady();
    m_Material.SetVector(FastPropertyName("_Scale"), {1, 1, 1, 1});
    GpuProgramMetal* const fragment = CreateProgram(kShaderFragment, kDiscShader, "DiscColor");
    GetParameters(fragment).MakeReady();
    Use(vertex, fragment);

    const Vector3f corners[] = {{9, 9, 9}, {-1, -1, 0}, {1, -1, 0}, {-1, 1, 0}, {1, 1, 0}};
    // Seven indices make 7 / 3 = 2 whole patches. With the base vertex they are corners 1 2 3 and
    // 3 2 4, which together cover the full square.
    const uint16_t indices[] = {0, 1, 2, 2, 1, 3, 3}; // the last one makes no patch
    GfxBuffer* const stream = CreateBuffer(corners, 12, kGfxBufferVertex);
    GfxBuffer* const indexBuffer = CreateBuffer(indices, 2, kGfxBufferIndex);
    VertexChannelLayout layout = {};
    layout.channels[kChannelPosition] = {0, 0, kVertexFloat, 3};
    const DrawBuffersRange range = {.indexCount = 7, .baseVertex = 1, .vertexCount = 4};
    m_Device.DrawBuffersWithArgs(indexBuffer, 0, &stream, nullptr, 1, &range, 1,
                                 m_Device.GetVertexDeclarationForLayout(layout));
    // The unmoved square would fill all 64 pixels; the missing corners show that the kernel's
    // positions were used.
    EXPECT_EQ(ReadPicture(), "..####..\n"
                             ".######.\n"
                             "########\n"
                             "########\n"
                             "########\n"
                             "########\n"
                             ".######.\n"
                             "..####..\n");

    // Without indices, from the second vertex on
    Clear();
    // Corners 1 to 3 make the lower left half of the square, so the pixel at 2, 2 is inside and
    // the one at 5, 5 is not.
    const DrawBuffersRange half = {.firstVertex = 1, .vertexCount = 3};
    m_Device.DrawBuffersWithArgs(nullptr, 0, &stream, nullptr, 1, &half, 1,
                                 m_Device.GetVertexDeclarationForLayout(layout));
    EXPECT_EQ(GetPixel(2, 2)[0], 64);
    EXPECT_EQ(GetPixel(5, 5)[0], 0);

    // Their edges can be shown, alone or as light over the filled triangles.
    m_Device.FinishRendering();
    Gpu::Trace trace;
    // None comes last, to show that filling returns after the modes with lines.
    for (const PatchWireframe wireframe : {PatchWireframe::Lines, PatchWireframe::Overlay, PatchWireframe::None})
    {
        vertex->SetPatchWireframe(wireframe);
        Clear();
        m_Device.DrawBuffersWithArgs(nullptr, 0, &stream, nullptr, 1, &half, 1,
                                     m_Device.GetVertexDeclarationForLayout(layout));
        std::string calls;
        // Taking the calls also empties the trace, so each mode is judged by its own calls.
        for (const std::string& call : trace.Take())
            if (const size_t mode = call.find("SetTriangleFillMode "); mode != std::string::npos)
                calls += call.back() == '1' ? "lines " : "filled ";
            else if (call.find("DrawPatches") != std::string::npos)
                calls += "draw ";
        // An overlay needs two draws, filled and then as lines. Lines alone switch the mode before
        // their single draw.
        EXPECT_EQ(calls, wireframe == PatchWireframe::Lines     ? "filled lines draw "
                         : wireframe == PatchWireframe::Overlay ? "filled draw lines draw "
                                                                : "filled draw ");
        // The plain fill gives 64 here. Only the overlay adds light on top of it.
        EXPECT_EQ(GetPixel(2, 2)[0] > 64, wireframe == PatchWireframe::Overlay);
    }
}
