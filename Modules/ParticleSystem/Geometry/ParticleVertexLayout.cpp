/*
 * Works out how the vertices of particles lie in memory. Both factories set the offsets to
 * kMissing, add streams one by one, which makes the record grow, and end with Finish, which turns
 * a size in bytes into texture coordinates, channels and the size of a vertex. Finish reads the
 * offsets and m_IsCustom, so these must be set before it runs.
 */
#include "Modules/ParticleSystem/Geometry/ParticleVertexLayout.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

uint32_t GetParticleStreamSize(uint8_t stream)
{
    // Floats per stream, in the order of the enum. The first four are 0 because position, normal,
    // tangent and colour lie outside the record.
    static constexpr uint8_t kCounts[] = {0, 0, 0, 0, 2, 2, 2, 2, 1, 1, 3, 1, 1, 2, 3, 1, 3, 1, 3, 3, 1, 1, 1, 1, 2,
                                          3, 4, 1, 2, 3, 4, 1, 2, 3, 4, 1, 2, 3, 4, 1, 2, 3, 1, 2, 3, 1, 1, 2, 3};
    static_assert(std::size(kCounts) == kStreamEnd);
    return kCounts[stream] * uint32_t(sizeof(float));
}

void ParticleVertexLayout::Add(ParticleVertexStream stream)
{
    // There is one slot more than there are streams: room for the longest list that FromStreams
    // takes, and for the position it may put in front. A stream that comes twice takes room twice,
    // and its offset is that of the later copy.
    m_Streams[m_StreamCount++] = stream;
    m_Offsets[stream] = int16_t(m_RecordSize);
    m_RecordSize += GetParticleStreamSize(stream);
    m_UVCount += stream >= kStreamUV && stream <= kStreamUV4;
}

ParticleVertexLayout ParticleVertexLayout::FromStreams(std::span<const uint8_t> streams, bool takesUVsFromMesh)
{
    ParticleVertexLayout layout;
    layout.m_IsCustom = true;
    std::fill(std::begin(layout.m_Offsets), std::end(layout.m_Offsets), int16_t(kMissing));
    if (!contains(streams, kStreamPosition))
        layout.Add(kStreamPosition);
    for (const uint8_t stream : streams.first(std::min<size_t>(streams.size(), kStreamEnd)))
        if (takesUVsFromMesh && stream >= kStreamUV && stream <= kStreamUV4)
            ++layout.m_UVCount;
        else if (stream < kStreamEnd)
            layout.Add(ParticleVertexStream(stream));
        else
            LogError("Unexpected Particle System vertex stream (%d)", stream);
    layout.Finish(layout.m_RecordSize);
    return layout;
}

ParticleVertexLayout ParticleVertexLayout::ForMeshes(bool hasNormals, bool hasTangents, uint32_t uvCount)
{
    ParticleVertexLayout layout;
    std::fill(std::begin(layout.m_Offsets), std::end(layout.m_Offsets), int16_t(kMissing));
    layout.Add(kStreamPosition);
    if (hasNormals)
        layout.Add(kStreamNormal);
    if (hasTangents)
        layout.Add(kStreamTangent);
    layout.Add(kStreamColor);
    for (uint32_t i = 0; i < uvCount; ++i)
        layout.Add(ParticleVertexStream(kStreamUV + i));
    // The streams were added so that Has finds them, but there is no record to copy.
    layout.m_RecordSize = 0;
    constexpr uint32_t kSheetValues = 2 * sizeof(float);
    // Two sets make 2 * 8 + 8 = 24 bytes. Finish gives two floats to the first and four to the
    // second, for blend and frame.
    layout.Finish(uvCount * kSheetValues + (uvCount > 1 ? kSheetValues : 0));
    return layout;
}

void ParticleVertexLayout::Finish(uint32_t uvSize)
{
    VertexAttributeFormats formats = kDefaultVertexChannelFormats;
    uint32_t channels = 0;
    // Relies on the first four streams having the same numbers as their channels.
    for (uint32_t i = kChannelPosition; i <= kChannelColor; ++i)
        channels |= uint32_t(Has(ParticleVertexStream(i))) << i;
    // Records are cut into as few texture coordinates as will do. What doesn't fit into eight of them no shader sees.
    uint32_t rest = uvSize / uint32_t(sizeof(float));
    for (uint32_t i = kChannelTexCoord0; i <= kChannelTexCoord7 && rest > 0; ++i)
    {
        // A custom record of 11 floats becomes 4 + 4 + 3.
        const uint32_t most = m_IsCustom || i == kChannelTexCoord0 + 1 ? 4 : 2;
        formats.channels[i] = {kVertexFloat, uint8_t(std::min(rest, most))};
        rest -= formats.channels[i].dimension;
        channels |= 1 << i;
    }
    // Floats beyond the eighth coordinate still count here, since writers copy the whole record.
    m_VertexSize = BuildSingleStreamChannels(m_Channels, formats, channels) + rest * uint32_t(sizeof(float));
}
