/*
 * Times work on an OpenGL device: uploading a texture of 2048 by 2048 pixels, once through the
 * device and once with bare GL calls, and setting the states of a pass. The benchmarks share one
 * device, which the first call of GetDevice makes. Both uploads wait for the GPU in each round, so
 * their rates can be compared.
 */
#include "Platform/OpenGL/GfxDeviceGLES.h"
#include "Platform/OpenGL/GraphicsContext.h"
#include "Platform/OpenGL/State/RenderStateCacheGLES.h"

#include <benchmark/benchmark.h>
#include <vector>

namespace
{
struct Device
{
    Device() { device.Init(kGfxLevelCore41); }
    GfxDeviceGLES device{kMemGfxDevice};
};
GfxDeviceGLES& GetDevice()
{
    // Made on first use and deliberately not deleted, so no destructor calls into OpenGL while the
    // process shuts down.
    static Device& s_Device = *new Device;
    return s_Device.device;
}
} // namespace

constexpr int kEdge = 2048;

/// A new picture for a texture, again and again.
static void UploadTexture(benchmark::State& state)
{
    GfxDeviceGLES& device = GetDevice();
    // Four bytes a pixel: 2048 * 2048 * 4 = 16,777,216 bytes for each upload.
    const std::vector<uint8_t> pixels(size_t(kEdge) * kEdge * 4, 7);
    const TextureID texture = CreateTextureID();
    const auto upload = [&]
    {
        device.UploadTexture2D(texture, kTexDim2D, pixels.data(), pixels.size(), kEdge, kEdge, kFormatRGBA8_UNorm, 1,
                               0);
        // Without this wait the loop would time little more than the queueing of commands.
        device.FinishRendering();
    };
    upload(); // which makes its memory
    for (auto _ : state)
        upload();
    state.SetBytesProcessed(int64_t(state.iterations() * pixels.size()));
    device.DeleteTexture(texture);
}
BENCHMARK(UploadTexture);

static void UploadTexturePlainGL(benchmark::State& state)
{
    GLApi& api = GetDevice().GetApi();
    const std::vector<uint8_t> pixels(size_t(kEdge) * kEdge * 4, 7);
    GLuint texture = api.GenTexture();
    api.BindTexture(GL_TEXTURE_2D, texture);
    api.glTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, kEdge, kEdge);
    const auto upload = [&]
    {
        api.glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kEdge, kEdge, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
        api.glFinish();
    };
    // One upload before the loop, as in UploadTexture, keeps the cost of the first use out of the
    // measurement.
    upload();
    for (auto _ : state)
        upload();
    state.SetBytesProcessed(int64_t(state.iterations() * pixels.size()));
    api.DeleteGLTexture(texture);
}
BENCHMARK(UploadTexturePlainGL);

/// What a pass sets before its draws: most of it is as before.
static void SetPassStates(benchmark::State& state)
{
    GfxDeviceGLES& device = GetDevice();
    GfxBlendState blend;
    blend.targets[0].source = kBlendSrcAlpha;
    const DeviceBlendState* const blends[] = {device.CreateBlendState({}), device.CreateBlendState(blend)};
    const DeviceDepthState* const depth = device.CreateDepthState({});
    const DeviceStencilState* const stencil = device.CreateStencilState({});
    const DeviceRasterState* const raster = device.CreateRasterState({});
    const GfxTextureParam texture = {.textureSlot = 3};
    uint32_t pass = 0;
    for (auto _ : state)
    {
        // The lowest bit of the counter alternates between 1 and 0, so the blend state differs
        // from the previous pass each time, while the calls below repeat what is already set.
        device.SetBlendState(blends[++pass & 1]);
        device.SetDepthState(depth);
        device.SetStencilState(stencil, 0);
        device.SetRasterState(raster);
        device.SetTextures(kShaderFragment, 1, &texture);
    }
}
BENCHMARK(SetPassStates);
