#include "Runtime/Lighting/LightProbes/ProbeGrid.h"

#include "Runtime/Camera/LightProbeContext.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Math/HalfFloat.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <atomic>

static ProfilerMarker s_Blend("BlendLightProbesJob", kProfilerRender);
static ProfilerMarker s_BlendHalfFloat("BlendLightProbesJobHalfFloat", kProfilerRender);

namespace
{
struct GridAndProbes
{
    const ProbeGrid& grid;
    const LightProbeContext& probes;
    std::atomic<bool> hasAmbientLight = false;
};

void StoreTexel(const Vector4f& value, float* texel)
{
    for (int i = 0; i < 4; ++i)
        texel[i] = value[i];
}
void StoreTexel(const Vector4f& value, uint16_t* texel)
{
    for (int i = 0; i < 4; ++i)
        texel[i] = FloatToHalf(value[i]);
}

/// Writes a probe into the four blocks of an image.
template <class Number>
void StoreProbe(const SphericalHarmonicsL2& light, const Vector4f& occlusion, uint8_t* image, size_t texel,
                uint32_t blockWidth)
{
    Vector4f constants[SphericalHarmonicsL2::kShaderVectorCount];
    light.GetShaderConstants(constants);
    constants[3] = occlusion;
    for (uint32_t block = 0; block < 4; ++block)
        StoreTexel(constants[block], reinterpret_cast<Number*>(image) + (texel + block * blockWidth) * 4);
}

constexpr uint32_t kBatchSize = 64;

template <class Number>
void BlendLightProbes(void* userData, uint32_t batch)
{
    const ProfilerMarker::AutoSample sample(sizeof(Number) == 4 ? s_Blend : s_BlendHalfFloat);
    auto& [grid, probes, hasAmbientLight] = *static_cast<GridAndProbes*>(userData);
    const auto& [width, height, depth] = grid.size;
    const Vector3f extent = grid.bounds.m_Max - grid.bounds.m_Min;
    const uint32_t end = std::min((batch + 1) * kBatchSize, grid.GetCount());
    int32_t hint = grid.hint;
    for (uint32_t i = batch * kBatchSize; i < end; ++i)
    {
        const uint32_t x = i % width, row = i / width, y = row % height, z = row / height;
        const Vector3f place((float(x) + 0.5F) / float(width), (float(y) + 0.5F) / float(height),
                             (float(z) + 0.5F) / float(depth));
        LightProbeSample found;
        probes.FindTetrahedron(grid.toWorld.MultiplyPoint3(grid.bounds.m_Min + Scale(place, extent)), hint, found);
        hint = found.index;
        if (found.index < 0)
            hasAmbientLight = true;
        const Vector4f occlusion = probes.GetInterpolatedProbeOcclusion(found);
        const size_t texel = size_t(row) * 4 * width + x;
        StoreProbe<Number>(probes.GetInterpolatedProbe(found, kLightProbesAll), occlusion, grid.light, texel, width);
        if (grid.realtime)
            StoreProbe<Number>(probes.GetInterpolatedProbe(found, kLightProbesRealtime), occlusion, grid.realtime,
                               texel, width);
    }
}
} // namespace

bool FillProbeGrid(const ProbeGrid& grid, const LightProbeContext& probes)
{
    GridAndProbes work = {grid, probes};
    JobFence fence;
    ScheduleJobForEach(fence, grid.hasHalfFloats ? &BlendLightProbes<uint16_t> : &BlendLightProbes<float>, &work,
                       DivideUp(grid.GetCount(), kBatchSize));
    SyncFence(fence);
    return work.hasAmbientLight;
}
