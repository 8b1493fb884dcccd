/*
 * Runs small GLSL programs through the OpenGL device and checks the pixels they leave, the buffers
 * they write and the memory barriers the device asks for. A test builds one program from two stage
 * sources, hands it over with the property sheets through Use, draws and reads back. The fixture
 * owns the offscreen image and the sheets, but not the programs and buffers: each test destroys
 * what it made.
 */
#include "Runtime/GfxDevice/BuiltinShaderParams.h"
#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Tests/Support/OffscreenDevice.h"

#include <functional>
#include <gtest/gtest.h>

namespace
{
/// Draws into an image of 8 by 8 pixels.
class GfxDeviceGLESDrawTest : public testing::Test
{
protected:
    using Pixel = OffscreenDevice::Pixel;

    template <class Element, size_t count>
    GfxBuffer* CreateBuffer(const Element (&elements)[count], uint32_t stride, uint32_t target)
    {
        GfxBuffer* const buffer = m_Device.CreateBuffer({.size = sizeof(elements), .stride = stride, .target = target});
        m_Device.UpdateBuffer(buffer, elements, 0);
        return buffer;
    }
    GpuProgram* CreateProgram(core::string_ref vertex, core::string_ref fragment)
    {
        // Both stages travel in one text, each under the define that selects it. SV_Target0 and
        // the version are declared here, so the sources passed in must not declare them again.
        const core::string text = core::string("#ifdef VERTEX\n#version 430\n") + vertex +
                                  "\n#endif\n#ifdef FRAGMENT\n#version 430\nout vec4 SV_Target0;\n" + fragment +
                                  "\n#endif\n";
        const dynamic_array<uint8_t> source(reinterpret_cast<const uint8_t*>(text.begin()),
                                            reinterpret_cast<const uint8_t*>(text.end()));
        GpuProgramCreationRecord record;
        GpuProgram* const program = CreateGpuProgramGLES(source, record);
        EXPECT_TRUE(program->IsSupported());
        return program;
    }
    // One program holds both stages and goes into the vertex slot alone; the other slots stay
    // null. After changing a property, the tests call this again before they draw.
    void Use(GpuProgram* program)
    {
        const GpuProgram* programs[kShaderTypeCount] = {};
        const GpuProgramParameters* parameters[kShaderTypeCount] = {};
        programs[kShaderVertex] = program;
        parameters[kShaderVertex] = program->GetParameters();
        m_Device.SetShaders(programs, parameters, {&m_Material, &m_Globals, &m_Device.GetBuiltinParams()});
    }
    Pixel GetPixel(int x, int y) { return m_Offscreen.GetPixel(x, y); }

    // Must stay ahead of m_Device: members are initialised in the order of their declaration, and
    // the reference is taken from this object.
    OffscreenDevice m_Offscreen{8, 8};
    GfxDeviceGLES& m_Device = static_cast<GfxDeviceGLES&>(m_Offscreen.device);
    ShaderPropertySheet m_Material{kMemShader};
    ShaderPropertySheet m_Globals{kMemShader};
};

// The order of the bases counts: OffscreenCompute is constructed before the fixture, and so before
// m_Offscreen, and is destroyed after it.
class GfxDeviceGLESWriteTest : OffscreenCompute, public GfxDeviceGLESDrawTest
{
};
} // namespace

TEST_F(GfxDeviceGLESDrawTest, DrawsWhatStreamsIndicesAndPropertiesSay)
{
    // A quad over the left half; before it lies a vertex that nobody is to draw. Positions and colours have a stream
    // each.
    const Vector3f positions[] = {{9, 9, 9}, {-1, -1, 0}, {0, -1, 0}, {-1, 1, 0}, {0, 1, 0}};
    // On a little-endian machine 0xFF80FFFF lies in memory as FF FF 80 FF, which gives red 1,
    // green 1, blue 128/255 and alpha 1.
    const uint32_t colors[] = {0, 0xFF80FFFF, 0xFF80FFFF, 0xFF80FFFF, 0xFF80FFFF};
    const uint16_t indices[] = {7, 7, 0, 2, 1, 1, 2, 3};
    GfxBuffer* const streams[] = {CreateBuffer(positions, 12, kGfxBufferVertex),
                                  CreateBuffer(colors, 4, kGfxBufferVertex)};
    GfxBuffer* const indexBuffer = CreateBuffer(indices, 2, kGfxBufferIndex);
    VertexChannelLayout layout = {};
    layout.channels[kChannelPosition] = {0, 0, kVertexFloat, 3};
    layout.channels[kChannelColor] = {1, 0, kVertexUNorm8, 4};
    VertexDeclaration* const declaration = m_Device.GetVertexDeclarationForLayout(layout);
    // Four bytes skip the two indices 7, which would reach beyond the five vertices. The base of 1
    // is added to each index, so 0, 2, 1 draws the vertices 1, 3, 2 and passes over the one at 9,
    // 9, 9.
    const DrawBuffersRange range = {
        .firstIndexByte = 4, .indexCount = 6, .baseVertex = 1, .firstVertex = 0, .vertexCount = 4};
    const auto draw = [&](float x)
    {
        Matrix4x4f matrix = Matrix4x4f::identity;
        matrix.SetPosition({x, 0, 0});
        m_Device.SetWorldMatrix(matrix);
        m_Device.DrawBuffersWithArgs(indexBuffer, 0, streams, nullptr, 2, &range, 1, declaration);
    };

    // In std140, _Strength lies at byte 0, _Tint at 16 and _Tints at 32, so values packed without
    // gaps would reach the shader wrongly. _Which stands outside the block and is set in the other
    // sheet.
    GpuProgram* const program = CreateProgram(R"(
        uniform mat4 quarn_ObjectToWorld;
        in vec3 in_POSITION0;
        in vec4 in_COLOR0;
        out vec4 color;
        void main() { gl_Position = quarn_ObjectToWorld * vec4(in_POSITION0, 1); color = in_COLOR0; })",
                                              R"(
        layout(std140) uniform Tints { float _Strength; vec3 _Tint; vec4 _Tints[2]; };
        uniform int _Which;
        in vec4 color;
        void main() { SV_Target0 = color * _Strength * vec4(_Tint, 1) * _Tints[_Which]; })");
    const Vector4f tints[] = {{1, 0, 1, 1}, {1, 1, 0, 1}};
    m_Material.SetFloat(FastPropertyName("_Strength"), 1);
    m_Material.SetVector(FastPropertyName("_Tint"), {1, 0.4F, 1, 1});
    m_Material.SetArray(FastPropertyName("_Tints"), kShaderPropVector, tints, 2);
    m_Globals.SetInt(FastPropertyName("_Which"), 1);
    Use(program);
    draw(0);
    // Green is 0.4 * 255 = 102, and the second tint takes blue away. Column 3 is the last one of
    // the left half, column 4 the first beyond it.
    EXPECT_EQ(GetPixel(3, 7), (Pixel{255, 102, 0, 255}));
    EXPECT_EQ(GetPixel(4, 0), (Pixel{0, 0, 0, 255}));

    // What has changed goes along, and nothing else is lost.
    m_Globals.SetInt(FastPropertyName("_Which"), 0);
    m_Material.SetFloat(FastPropertyName("_Strength"), 0.6F);
    Use(program);
    draw(1);
    EXPECT_EQ(GetPixel(3, 0), (Pixel{255, 102, 0, 255}));
    // Red and alpha are 0.6 * 255 = 153, blue is 128 * 0.6 = 76.8, rounded to 77, and the first
    // tint removes green. The quad has moved to columns 4 to 7, so column 3 keeps the first draw.
    EXPECT_EQ(GetPixel(4, 0), (Pixel{153, 0, 77, 153}));

    m_Device.DestroyGpuProgram(program);
    for (GfxBuffer* buffer : {streams[0], streams[1], indexBuffer})
        m_Device.DeleteBuffer(buffer);
}

TEST_F(GfxDeviceGLESDrawTest, DrawsFacesThatRunClockwiseBeforeTheyAreTurned)
{
    // The corners (-1, -1), (3, -1) and (-1, 3) run counter-clockwise and cover the whole image.
    // No matrix enters the shader, so they stay there in all eight passes.
    GpuProgram* const program = CreateProgram(R"(
        void main() { gl_Position = vec4(gl_VertexID == 1 ? 3 : -1, gl_VertexID == 2 ? 3 : -1, 0, 1); })",
                                              "void main() { SV_Target0 = vec4(1); }");
    Use(program);
    m_Device.SetRasterState(m_Device.CreateRasterState({.cullMode = kCullBack}));
    // The triangle runs the other way: it shows when an odd number of things turns it.
    for (const bool isUpsideDown : {false, true})
        for (const bool isMirrored : {false, true})
            for (const bool showsBacks : {false, true})
            {
                m_Device.SetInvertProjectionMatrix(isUpsideDown);
                m_Device.SetOddNegativeScale(isMirrored);
                m_Device.SetUserBackfaceMode(showsBacks);
                // Without this, a triangle from an earlier pass would still show where the current
                // one is culled.
                m_Device.Clear(kGfxClearAll, {0, 0, 0, 1}, 1, 0);
                m_Device.DrawProcedural(kPrimitiveTriangles, 3, 1);
                // With none of the three set the triangle is culled, with one it shows, with two
                // it is culled again, and with all three it shows.
                EXPECT_EQ(GetPixel(4, 4)[0] == 255, isUpsideDown ^ isMirrored ^ showsBacks)
                    << isUpsideDown << isMirrored << showsBacks;
            }
    m_Device.DestroyGpuProgram(program);
}

/// A triangle that covers all of it.
constexpr char kWholeScreen[] =
    "void main() { gl_Position = vec4(gl_VertexID == 2 ? 3 : -1, gl_VertexID == 1 ? 3 : -1, 0, 1); }";

TEST_F(GfxDeviceGLESDrawTest, ConstantsAreThereAsFarAsTheyCount)
{
    // Each column shows its own element: gl_FragCoord.x is 0.5 in column 0 and 7.5 in column 7,
    // and the conversion to int cuts off the half.
    GpuProgram* const program = CreateProgram(kWholeScreen,
                                              R"(
        layout(std140) uniform Instances { vec4 _Colors[8]; };
        void main() { SV_Target0 = _Colors[int(gl_FragCoord.x)]; })");
    Use(program);
    const Vector4f red(1, 0, 0, 1), green(0, 1, 0, 1);
    Vector4f colors[8];
    std::fill(std::begin(colors), std::end(colors), green);
    for (const int count : {8, 1, 2, 5}) // what is new is always the first one
    {
        colors[0] = count == 8 ? green : red;
        // The block is looked up with its full size of 128 bytes, while the upload brings 128, 16,
        // 32 and 80 bytes in turn. Elements past the upload are not checked: the loop below stops
        // at count.
        m_Device.UpdateConstantBuffer(GetNamedConstantBuffer(FastPropertyName("Instances").index, sizeof(colors)),
                                      colors, count * sizeof(Vector4f));
        m_Device.DrawProcedural(kPrimitiveTriangles, 3, 1);
        EXPECT_EQ(GetPixel(0, 0), count == 8 ? (Pixel{0, 255, 0, 255}) : (Pixel{255, 0, 0, 255}));
        for (int i = 1; i < count; ++i)
            EXPECT_EQ(GetPixel(i, 0), (Pixel{0, 255, 0, 255})) << i << " of " << count;
    }
    m_Device.DestroyGpuProgram(program);
}

TEST_F(GfxDeviceGLESWriteTest, ShadersWriteIntoBuffersByTheirPlace)
{
    // The place counts, not how many buffers there are.
    GpuProgram* const program = CreateProgram(kWholeScreen, R"(
        layout(std430, binding = 3) buffer _Counts { uint counts[]; };
        void main() { atomicAdd(counts[1], 1u); SV_Target0 = vec4(1); })");
    uint32_t counts[2] = {};
    GfxBuffer* const buffer = m_Device.CreateAndInitBuffer(
        {.size = sizeof(counts), .stride = 4, .target = kGfxBufferStructured, .id = AllocateGfxResourceID()}, counts);
    m_Device.SetRandomWriteTargetBuffer(3, buffer->GetDesc().id);
    Use(program);
    m_Device.DrawProcedural(kPrimitiveTriangles, 3, 1);
    m_Device.ClearRandomWriteTargets();
    m_Device.ReadBufferData(buffer->GetDesc().id, counts, sizeof(counts), 0);
    // The triangle covers each of the 8 by 8 pixels once, and each adds 1.
    EXPECT_EQ(counts[1], 64U);
    m_Device.DeleteBuffer(buffer);
    m_Device.DestroyGpuProgram(program);
}

TEST_F(GfxDeviceGLESWriteTest, NobodyElseGetsABufferThatShadersStillRead)
{
    GpuProgram* const program = CreateProgram(kWholeScreen, R"(
        layout(std430, binding = 0) readonly buffer _Colors { vec4 colors[]; };
        void main() { SV_Target0 = colors[0]; })");
    const auto createBuffer = [&]
    {
        return m_Device.CreateAndInitBuffer(
            {.size = 16, .stride = 16, .target = kGfxBufferStructured, .id = AllocateGfxResourceID()}, nullptr);
    };
    GfxBuffer* const buffer = createBuffer();
    m_Material.SetBuffer(FastPropertyName("_Colors"), buffer->GetDesc().id);
    Use(program);
    m_Device.DrawProcedural(kPrimitiveTriangles, 3, 1);
    bool isCompleted = true;
    // The test has a meaning only while the draw still holds the buffer; a free one could rightly
    // be given out again.
    EXPECT_TRUE(buffer->IsBusy(isCompleted));
    const void* const name = m_Device.GetNativeBufferPointer(buffer);
    m_Device.DeleteBuffer(buffer);
    GfxBuffer* const next = createBuffer();
    EXPECT_NE(m_Device.GetNativeBufferPointer(next), name);
    m_Device.DeleteBuffer(next);
    m_Device.DestroyGpuProgram(program);
}

TEST_F(GfxDeviceGLESWriteTest, WhateverIsReadWithoutShadersWaitsForTheirWrites)
{
    GpuProgram* const program = CreateProgram(kWholeScreen, R"(
        layout(std430, binding = 3) buffer _Written { uint written[]; };
        void main() { written[0] = 3u; SV_Target0 = vec4(1); })");
    constexpr char kNothing[] = "#version 430\nlayout(local_size_x = 1) in;\nvoid main() {}";
    ComputeProgramHandle kernel = m_Device.CreateComputeProgram(kNothing, sizeof(kNothing) - 1, "Nothing");
    // A function pointer takes only a lambda without captures, so the bits are gathered in a
    // static. The replacement just records them and does not call the driver.
    static GLbitfield s_Barriers;
    m_Device.GetApi().glMemoryBarrier = [](GLbitfield bits) { s_Barriers |= bits; };

    // Each entry pairs one way of reading a buffer with the barrier bit that OpenGL demands for it
    // after a shader has written there.
    const struct
    {
        uint32_t target;
        GLbitfield barrier;
        std::function<void(GfxBufferID)> read;
    } kReaders[] = {
        {kGfxBufferIndirectArguments, GL_COMMAND_BARRIER_BIT,
         [&](GfxBufferID id) { m_Device.DrawProceduralIndirect(kPrimitiveTriangles, id, 0); }},
        {kGfxBufferIndirectArguments, GL_COMMAND_BARRIER_BIT,
         [&](GfxBufferID id) { m_Device.DispatchComputeProgramIndirect(kernel, id, 0); }},
        {kGfxBufferIndex, GL_ELEMENT_ARRAY_BARRIER_BIT,
         [&](GfxBufferID id) { m_Device.DrawProceduralIndexed(kPrimitiveTriangles, id, 3, 1, 0); }},
        {kGfxBufferConstant, GL_UNIFORM_BARRIER_BIT,
         [&](GfxBufferID id)
         {
             m_Device.SetUniformBufferRangeById(0, id, 0, 16);
             m_Device.DrawProcedural(kPrimitiveTriangles, 3, 1);
         }},
    };
    for (const auto& reader : kReaders)
    {
        // The shader turns the first word into 3. As draw arguments the words then mean 3
        // vertices, 1 instance and first vertex 1; as dispatch arguments, 3 by 1 by 1 groups.
        const uint32_t words[4] = {1, 1, 1, 0};
        GfxBuffer* const buffer = m_Device.CreateAndInitBuffer({.size = sizeof(words),
                                                                .stride = 4,
                                                                .target = kGfxBufferStructured | reader.target,
                                                                .id = AllocateGfxResourceID()},
                                                               words);
        const GfxBufferID id = buffer->GetDesc().id;
        // Each frame writes anew, so the barrier must come every time, not just at the first use.
        for (int frame = 0; frame < 3; ++frame)
        {
            m_Device.SetRandomWriteTargetBuffer(3, id);
            Use(program);
            m_Device.DrawProcedural(kPrimitiveTriangles, 3, 1);
            m_Device.ClearRandomWriteTargets();
            // Cleared after the write and the unbinding, so that only bits asked for during the
            // read count.
            s_Barriers = 0;
            reader.read(id);
            EXPECT_TRUE(s_Barriers & reader.barrier) << reader.barrier << ", frame " << frame;
        }
        m_Device.DeleteBuffer(buffer);
    }
    m_Device.DestroyComputeProgram(kernel);
    m_Device.DestroyGpuProgram(program);
}
