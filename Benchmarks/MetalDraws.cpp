/*
 * Times what 10,000 small draws, each with its own world matrix, cost the processor on the Metal
 * and OpenGL devices. A Triangle owns the vertex buffer and issues the draws, either directly or
 * from jobs that each use the device of their own thread. For Metal, Draw sets up target and
 * programs, times the recording, and completes the frame with the clock stopped. Jobs and triangle
 * are gone before the programs are destroyed, and the target is unbound before its surface is.
 */
#include "Platform/Metal/Shaders/Clear.metal.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/GfxDevice/PropertyValueRef.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/MetalDevice.h"
#include "Tests/Support/OffscreenDevice.h"

#include <benchmark/benchmark.h>

// Draws of small meshes that have a matrix each. Their triangles show their backs, so that nothing is rasterized.

namespace
{
constexpr uint32_t kDraws = 10000;

/// Small, and seen from behind.
struct Triangle
{
    explicit Triangle(GfxDevice& device) : m_Device(device)
    {
        // Position and color are interleaved in one stream, the color behind the 16 bytes of the
        // position. The layout below describes just that and has to follow any change here.
        struct Vertex
        {
            float position[4];
            uint32_t color;
        };
        constexpr Vertex kVertices[] = {{{0, 0, 0, 1}, 0}, {{1, 0, 0, 1}, 0}, {{0, 1, 0, 1}, 0}};
        m_Vertices = device.CreateAndInitBuffer(
            {.size = sizeof(kVertices), .stride = sizeof(Vertex), .target = kGfxBufferVertex}, kVertices);
        VertexChannelLayout layout = {};
        layout.channels[kChannelPosition] = {0, 0, kVertexFloat, 4};
        layout.channels[kChannelColor] = {0, offsetof(Vertex, color), kVertexUNorm8, 4};
        m_Declaration = device.GetVertexDeclarationForLayout(layout);
        // Default states. The culling of back faces comes from the raster state, and without it
        // the triangles would be filled and timed as well.
        device.SetRasterState(device.CreateRasterState({}));
        device.SetBlendState(device.CreateBlendState({}));
    }
    // Uses the device that made the buffer, which must therefore outlive the triangle.
    ~Triangle() { m_Device.DeleteBuffer(m_Vertices); }

    /// Jobs have devices of their own.
    void Draw(GfxDevice& device, uint32_t count)
    {
        const DrawBuffersRange range = {.vertexCount = 3};
        // A local matrix and a buffer that is only read let several jobs run this at once on one
        // triangle.
        Matrix4x4f matrix = Matrix4x4f::identity;
        for (uint32_t i = 0; i < count; ++i)
        {
            // A new position before each draw, so the matrix has to be passed on every time and
            // cannot be reused from the draw before.
            matrix.SetPosition({float(i), 0, 0});
            device.SetWorldMatrix(matrix);
            device.DrawBuffersWithArgs(nullptr, 0, &m_Vertices, nullptr, 1, &range, 1, m_Declaration);
        }
    }

private:
    GfxDevice& m_Device;
    GfxBuffer* m_Vertices;
    VertexDeclaration* m_Declaration;
};

// Builds a Metal program for one stage from the source of the clear shaders. The parameters are
// complete before the program gets them, and the program gets them before its source. The caller
// destroys the result with DestroyGpuProgram.
GpuProgramMetal* MakeProgram(ShaderType stage, const char* entry)
{
    auto* const program = NewWithLabel<GpuProgramMetal>(kMemGfxDevice, stage);
    auto* const parameters = NewWithLabel<GpuProgramParameters>(kMemShader);
    GpuProgramParameters::ConstantBufferParameter& buffer = parameters->m_ConstantBuffers.emplace_back();
    buffer.name = FastPropertyName("QuarnPerDraw");
    // One matrix of 4 x 4 floats: 16 * 4 = 64 bytes.
    buffer.size = 64;
    buffer.bindIndex = 0;
    parameters->AddMatrixParam("quarn_ObjectToWorld", 0, 0, 0, 4, 4, 0, -1, GpuProgramParameters::kValueIsMatrix,
                               nullptr);
    parameters->MakeReady();
    program->SetParameters(parameters);
    program->CreateFromSourceText(kClearShader, entry);
    VertexInputs inputs;
    // The two channels that Triangle's layout provides.
    inputs.channels = 1 << kChannelPosition | 1 << kChannelColor;
    inputs.slots[kChannelPosition] = 0;
    inputs.slots[kChannelColor] = 3;
    program->SetVertexInputs(inputs);
    return program;
}

/// A part of the draws.
struct DrawJob : SharedObject
{
    DrawJob(Triangle& triangle, uint32_t count) : SharedObject(kMemTempJobAlloc), triangle(triangle), count(count) {}
    // Runs on a job's thread, so the device is asked for here and not stored in the job. The
    // object is only read, which is why many jobs may share it.
    static void Run(SharedObject* job, SharedObject*)
    {
        auto& self = static_cast<DrawJob&>(*job);
        self.triangle.Draw(*GetGfxDevice(), self.count);
    }
    // Not owned: the triangle has to exist until the jobs are done.
    Triangle& triangle;
    const uint32_t count;
};

/// Divided among so many jobs.
void Draw(benchmark::State& state, GfxDeviceMetal& device, uint32_t jobCount)
{
    RenderTargetSetup target;
    target.color[0] = device.CreateRenderColorSurfaceFromDesc({.width = 8, .height = 8, .format = kFormatRGBA8_UNorm});
    target.colorCount = 1;
    device.SetRenderTargets(target);
    GpuProgramMetal* const vertex = MakeProgram(kShaderVertex, "clear_vprog");
    GpuProgramMetal* const fragment = MakeProgram(kShaderFragment, "clear_fshader");
    // Indexed by shader type, so the order has to match the enumeration; the first entry stays
    // empty.
    const GpuProgram* const programs[kShaderTypeCount] = {nullptr, vertex, fragment};
    const GpuProgramParameters* const parameters[kShaderTypeCount] = {nullptr, vertex->GetParameters(),
                                                                      fragment->GetParameters()};
    {
        // The scope ends the job first and then the triangle it refers to, both while device and
        // programs still exist.
        Triangle triangle(device);
        SharedObjectRef<SharedObject> job(NewWithLabel<DrawJob>(kMemTempJobAlloc, triangle, kDraws / jobCount));
        // Gives up the reference from creation, so that the smart pointer alone keeps the job.
        job->Release();
        // The same object for every job, as all do the same share.
        const std::vector<SharedObject*> jobs(jobCount, job.Get());
        for (auto _ : state)
        {
            device.SetShaders(programs, parameters, {nullptr, nullptr, &device.GetBuiltinParams()});
            // The timed part: starting the jobs and waiting until the last has recorded its draws.
            device.ExecuteDeviceJobs(int32_t(jobCount), &DrawJob::Run, jobs.data(), nullptr, nullptr);
            device.WaitForRenderJobs();
            state.PauseTiming(); // the processor plays the graphics card
            device.PollCompletedFrames();
            device.FinishRendering();
            // Binds the target again after the frame has been finished, ready for the next
            // iteration.
            device.SetRenderTargets(target);
            state.ResumeTiming();
        }
    }
    state.SetItemsProcessed(int64_t(state.iterations()) * kDraws);
    device.DestroyGpuProgram(vertex);
    device.DestroyGpuProgram(fragment);
    // The surface is still bound here, so the default target takes its place before it is
    // destroyed.
    device.SetRenderTargets(MakeDefaultRenderTargetSetup());
    device.DestroyRenderSurface(target.color[0]);
}
} // namespace

static void DrawOnMetal(benchmark::State& state)
{
    MetalDevice metal;
    Draw(state, metal.device, 1);
}
BENCHMARK(DrawOnMetal);

static void DrawOnMetalInJobs(benchmark::State& state)
{
    const JobThreads threads;
    MetalDevice metal(Host::Gpu::DescribeDiscreteDevice(), kGfxThreadingModeNativeJobs);
    // Captures nothing and can therefore be passed as a plain function; the benchmark's state
    // travels through the pointer. It measures only when called for the render thread, where the
    // device is the Metal one.
    const auto draw = [](GfxDevice* device, uint32_t isRenderThread, void* state)
    {
        if (isRenderThread)
            Draw(*static_cast<benchmark::State*>(state), static_cast<GfxDeviceMetal&>(*device), 4);
    };
    GetGfxDevice()->InvokeWithDevice(&state, draw);
    GetGfxDevice()->FinishRendering();
}
// The work happens on other threads, so the processor time of this one would say little.
BENCHMARK(DrawOnMetalInJobs)->UseRealTime();

static void DrawOnOpenGL(benchmark::State& state)
{
    OffscreenDevice offscreen(8, 8);
    GfxThreadableDevice& device = offscreen.device;
    // One text holds both stages, told apart by a macro. The matrix has the same name as the
    // parameter in MakeProgram.
    constexpr core::string_ref kSource = R"(#ifdef VERTEX
#version 410
uniform mat4 quarn_ObjectToWorld;
in vec4 in_POSITION0;
void main() { gl_Position = quarn_ObjectToWorld * in_POSITION0; }
#endif
#ifdef FRAGMENT
#version 410
out vec4 SV_Target0;
void main() { SV_Target0 = vec4(1); }
#endif
)";
    const dynamic_array<uint8_t> source(reinterpret_cast<const uint8_t*>(kSource.begin()),
                                        reinterpret_cast<const uint8_t*>(kSource.end()));
    GpuProgramCreationRecord record;
    GpuProgram* const program = CreateGpuProgramGLES(source, record);
    // A single program covers both stages, so only the vertex entry is set and the others are
    // null.
    const GpuProgram* const programs[kShaderTypeCount] = {nullptr, program};
    const GpuProgramParameters* const parameters[kShaderTypeCount] = {nullptr, program->GetParameters()};
    {
        Triangle triangle(device);
        for (auto _ : state)
        {
            device.SetShaders(programs, parameters, {nullptr, nullptr, &device.GetBuiltinParams()});
            triangle.Draw(device, kDraws);
            state.PauseTiming();
            device.FinishRendering();
            state.ResumeTiming();
        }
    }
    state.SetItemsProcessed(int64_t(state.iterations()) * kDraws);
    device.DestroyGpuProgram(program);
}
BENCHMARK(DrawOnOpenGL);
