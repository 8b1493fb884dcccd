#include "Modules/ParticleSystem/Geometry/ParticleSystemGeometryJob.h"
#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <utility>

ParticlePrepass::ParticlePrepass(const ParticleSystemGeometryJob& geometry)
    : m_RecordSize(geometry.layout.GetRecordSize())
{
    const ParticleBuffer& particles = geometry.GetParticles();
    const size_t count = RoundUp(particles.GetCount(), 4);
    if (geometry.look.sortMode != ParticleSortMode::kNone)
        Sort(geometry);
    colors.resize_uninitialized(count);
    ComputeRenderColors(geometry.GetModules(), particles, geometry.convertsColors, colors.data());

    const UVModule& uv = geometry.GetModules().uv;
    if (uv.IsAnimated())
    {
        constexpr uint32_t kMostChannels = 6;
        sheet = &uv;
        sheetChannels = uint32_t(uv.uvChannelMask) & ((1 << kMostChannels) - 1);
        sheetFrames.resize_uninitialized(count);
        uv.UpdateFrames(particles, geometry.meshes.choice, sheetFrames.data());
    }
    if (geometry.layout.HasRecords())
        WriteParticleStreamRecords(geometry);
}

// --- Colours ---

void ComputeRenderColors(const ParticleSystemModules& modules, const ParticleBuffer& particles, bool convertsColors,
                         ColorRGBA32* colors)
{
    static const auto s_ToLinear = []
    {
        std::array<uint8_t, 256> table;
        for (size_t i = 0; i < table.size(); ++i)
            table[i] = uint8_t(GammaToLinearSpace(float(i) / 255) * 255 + 0.5F);
        return table;
    }();
    const size_t count = RoundUp(particles.GetCount(), 4);
    for (size_t i = 0; i < count; i += 4)
        __builtin_memcpy(colors + i, &particles.color[0] + i, 4 * sizeof(ColorRGBA32));
    if (modules.color.enabled)
        modules.color.UpdateColors(particles, colors);
    if (modules.colorBySpeed.enabled)
        modules.colorBySpeed.UpdateColors(particles, colors);
    for (size_t i = 0; convertsColors && i < count; ++i)
        colors[i] = ColorRGBA32(s_ToLinear[colors[i].r], s_ToLinear[colors[i].g], s_ToLinear[colors[i].b], colors[i].a);
}

// --- The order in which they are drawn ---

void SortParticles(dynamic_array<ParticleSortEntry>& entries)
{
    constexpr size_t kFewEntries = 400;
    if (entries.size() < kFewEntries)
    {
        std::sort(entries.begin(), entries.end(),
                  [](const ParticleSortEntry& a, const ParticleSortEntry& b) { return a.key < b.key; });
        return;
    }
    // A radix sort: digit by digit, the last one first.
    constexpr uint32_t kDigits = 3, kDigitBits = 11, kDigitValues = 1 << kDigitBits;
    const auto getDigit = [](uint32_t key, uint32_t digit) { return key >> (digit * kDigitBits) & (kDigitValues - 1); };
    uint32_t places[kDigits][kDigitValues] = {};
    for (const ParticleSortEntry& entry : entries)
        for (uint32_t digit = 0; digit < kDigits; ++digit)
            ++places[digit][getDigit(entry.key, digit)];

    dynamic_array<ParticleSortEntry> sorted(kMemTempAlloc);
    sorted.resize_uninitialized(entries.size());
    for (uint32_t digit = 0; digit < kDigits; ++digit)
    {
        uint32_t* const next = places[digit];
        if (next[getDigit(entries[0].key, digit)] == entries.size())
            continue; // all have the same
        uint32_t place = 0;
        for (uint32_t value = 0; value < kDigitValues; ++value)
            place += std::exchange(next[value], place);
        for (const ParticleSortEntry& entry : entries)
            sorted[next[getDigit(entry.key, digit)]++] = entry;
        entries.swap(sorted);
    }
}

/// Equal ones have an order that lasts as long as they live: in 2D games all may be as far away, and each that dies
/// lets another one take its place in the buffer.
static void SortEqualParticles(const ParticleBuffer& particles, dynamic_array<ParticleSortEntry>& entries)
{
    for (ParticleSortEntry *first = entries.begin(), *last; first != entries.end(); first = last)
    {
        last = std::find_if(first + 1, entries.end(), [&](const auto& entry) { return entry.key != first->key; });
        std::sort(first, last,
                  [&](const ParticleSortEntry& a, const ParticleSortEntry& b)
                  {
                      return std::pair(particles.randomSeed[a.particle], a.particle) <
                             std::pair(particles.randomSeed[b.particle], b.particle);
                  });
    }
}

/// The way from a place to its depth. The rounding error of a quarter turn would let particles on one plane change
/// their order while they move.
static Vector3f GetDepthAxis(const Matrix4x4f& toCamera)
{
    constexpr float kSmallestPart = 1e-6F;
    Vector3f axis = -toCamera.GetRow(2).GetXYZ();
    const float smallest = kSmallestPart * Magnitude(axis);
    for (int i = 0; i < 3; ++i)
        axis[i] = std::abs(axis[i]) > smallest ? axis[i] : 0;
    return axis;
}

void ParticlePrepass::Sort(const ParticleSystemGeometryJob& geometry)
{
    const ParticleBuffer& particles = geometry.GetParticles();
    const ParticleSortMode mode = geometry.look.sortMode;
    const Matrix4x4f toCamera = geometry.view.toCamera * geometry.localToWorld;
    const bool isByDepth = mode == ParticleSortMode::kByDepth || geometry.view.isOrthographic;
    const Vector3f depthAxis = GetDepthAxis(toCamera);
    const auto getValue = [&](size_t i)
    {
        if (mode == ParticleSortMode::kOldestInFront || mode == ParticleSortMode::kYoungestInFront)
            return std::max(100 - particles.agePercent[i], 0.0F) / particles.invStartLifetime[i];
        const Vector3f place = particles.position.Get(i);
        return isByDepth ? std::max(Dot(depthAxis, place) - toCamera.Get(2, 3), 0.0F)
                         : SqrMagnitude(toCamera.MultiplyPoint3(place));
    };
    // The bits of a float, so that there is an order for any. All but the youngest in front: the largest values first.
    const uint32_t flips = mode == ParticleSortMode::kYoungestInFront ? 0 : ~0u;
    dynamic_array<ParticleSortEntry> entries(kMemTempAlloc);
    entries.resize_uninitialized(particles.GetCount());
    for (size_t i = 0; i < entries.size(); ++i)
        entries[i] = {std::bit_cast<uint32_t>(getValue(i)) ^ flips, uint32_t(i)};
    SortParticles(entries);
    SortEqualParticles(particles, entries);

    sortOrder.resize_uninitialized(RoundUp(entries.size(), 4));
    for (size_t i = 0; i < sortOrder.size(); ++i)
        sortOrder[i] = entries[std::min(i, entries.size() - 1)].particle;
}

// --- Records ---

void ParticlePrepass::WriteParticleStreamRecords(const ParticleSystemGeometryJob& geometry)
{
    records.resize(std::max<size_t>(colors.size() * m_RecordSize, 1)); // never empty, even if the records hold nothing
    int offset = 0;
    // A stream that is there twice is written twice: the place of each follows from those before it.
    for (const uint8_t stream : geometry.layout.GetStreams())
    {
        WriteStream(geometry, stream, offset);
        offset += int(GetParticleStreamSize(stream));
    }
}

void ParticlePrepass::WriteStream(const ParticleSystemGeometryJob& geometry, uint8_t stream, int offset)
{
    const ParticleBuffer& p = geometry.GetParticles();
    const auto write = [&](int components, auto getValue)
    {
        for (size_t i = 0; i < p.GetCount(); ++i)
            for (int k = 0; k < components; ++k)
            {
                const float value = getValue(i, k);
                __builtin_memcpy(GetRecord(i) + offset + k * int(sizeof(float)), &value, sizeof(value));
            }
    };
    const auto writeVectors = [&](int components, const ParticleVectors& vectors, bool exist)
    {
        const dynamic_array<float>* const arrays[] = {&vectors.x, &vectors.y, &vectors.z};
        write(components, [&](size_t i, int k) { return exist ? (*arrays[k])[i] : 0; });
    };
    // About z, unless there are three.
    const auto writeRotations = [&](bool isVector, const ParticleVectors& vectors, bool exist)
    {
        const dynamic_array<float>* const arrays[] = {&vectors.x, &vectors.y, &vectors.z};
        if (isVector)
            write(3, [&](size_t i, int k) { return exist && (k == 2 || p.rotation3D) ? (*arrays[k])[i] : 0; });
        else
            write(1, [&](size_t i, int) { return exist ? vectors.z[i] : 0; });
    };
    const auto writeCustomData = [&](int components, int set)
    {
        const ParticleBuffer::CustomData& data = p.customData[set];
        const dynamic_array<float>* const arrays[] = {&data.x, &data.y, &data.z, &data.w};
        write(components, [&](size_t i, int k) { return p.hasCustomData[set] ? (*arrays[k])[i] : 0; });
    };
    constexpr uint32_t kRandomOffset = 0x3FB09A55;

    if (stream >= kStreamFixedRandom1 && stream < kStreamAgingRandom1)
        return write(stream - kStreamFixedRandom1 + 1,
                     [&](size_t i, int k) { return ParticleSeedRandom(p.randomSeed[i] + uint32_t(k), kRandomOffset); });
    if (stream >= kStreamAgingRandom1 && stream < kStreamCustomA1)
        return write(stream - kStreamAgingRandom1 + 1,
                     [&](size_t i, int k)
                     {
                         const auto age = uint32_t(int64_t(p.agePercent[i] * 100000));
                         return ParticleSeedRandom(p.randomSeed[i] + age + uint32_t(k), kRandomOffset);
                     });
    if (stream >= kStreamCustomA1 && stream < kStreamCustomB1)
        return writeCustomData(stream - kStreamCustomA1 + 1, 0);
    if (stream >= kStreamCustomB1 && stream < kStreamNoiseTotal1)
        return writeCustomData(stream - kStreamCustomB1 + 1, 1);
    if (stream >= kStreamNoiseTotal1 && stream < kStreamNoiseSample1)
        return writeVectors(stream - kStreamNoiseTotal1 + 1, p.noiseGroupA, p.hasNoiseGroupA);
    if (stream >= kStreamNoiseSample1 && stream < kStreamMeshIndex)
        return writeVectors(stream - kStreamNoiseSample1 + 1, p.noiseGroupB, p.hasNoiseGroupB);

    switch (stream)
    {
    case kStreamSheetBlend:
        return write(1, [&](size_t i, int) { return sheet ? sheetFrames[i] - std::trunc(sheetFrames[i]) : 0; });
    case kStreamSheetFrame:
        return write(1, [&](size_t i, int) { return sheet ? sheetFrames[i] : 0; });
    case kStreamSizeX:
    case kStreamSizeXY:
    case kStreamSizeXYZ:
    {
        const ParticleVectors& sizes = p.GetSizes();
        const dynamic_array<float>* const arrays[] = {&sizes.x, &sizes.y, &sizes.z};
        return write(stream - kStreamSizeX + 1, [&](size_t i, int k) { return (p.size3D ? *arrays[k] : sizes.x)[i]; });
    }
    case kStreamRotation:
    case kStreamRotation3D:
        return writeRotations(stream == kStreamRotation3D, p.rotation, true);
    case kStreamRotationSpeed:
    case kStreamRotationSpeed3D:
        return writeRotations(stream == kStreamRotationSpeed3D, p.angularVelocity, p.hasAngularVelocity);
    case kStreamAgeFraction:
        return write(1, [&](size_t i, int) { return p.agePercent[i] * 0.01F; });
    case kStreamLifetimeReciprocal:
        return write(1, [&](size_t i, int) { return p.invStartLifetime[i]; });
    case kStreamMeshIndex:
        return write(1, [&](size_t i, int) { return float(geometry.meshes.GetIndex(p, i)); });
    case kStreamParticleIndex:
        return write(1, [](size_t i, int) { return float(i); });
    case kStreamColorPair:
        return write(2,
                     [&](size_t i, int k)
                     {
                         const ColorRGBA32& color = colors[i];
                         const float whole = k == 0 ? color.r : color.b, fraction = k == 0 ? color.g : color.a;
                         return whole + fraction / 255 * 0.999F;
                     });
    case kStreamRotationAxis:
        return p.hasAxisOfRotation ? writeVectors(3, p.axisOfRotation, true)
                                   : write(3, [](size_t, int k) { return float(k == 2); });
    default:
        break; // the rest is filled in when the vertices are written
    }
}
