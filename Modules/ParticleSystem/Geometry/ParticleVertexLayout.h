#pragma once

#include "Runtime/GfxDevice/VertexChannelLayout.h"

#include <span>

/// The data that a vertex of a particle can hold. Files and shaders know the numbers.
enum ParticleVertexStream : uint8_t
{
    kStreamPosition,
    kStreamNormal,
    kStreamTangent,
    kStreamColor,

    // All streams from here on make up the record of a particle, a float for each component. Each of its vertices has a
    // copy.

    kStreamUV, ///< of the vertex, as are the next three. The second is that of the next frame.
    kStreamUV2,
    kStreamUV3,
    kStreamUV4,
    kStreamSheetBlend, ///< how far the next frame shows through
    kStreamSheetFrame,
    kStreamCenter,
    kStreamVertexIndex, ///< the vertex's number within the particle
    kStreamSizeX,
    kStreamSizeXY,
    kStreamSizeXYZ,
    kStreamRotation,
    kStreamRotation3D,
    kStreamRotationSpeed,
    kStreamRotationSpeed3D,
    kStreamVelocity,
    kStreamSpeed,
    kStreamAgeFraction, ///< from 0 to 1
    kStreamLifetimeReciprocal,
    kStreamFixedRandom1,                           ///< 1 to 4 numbers, the same for its whole life
    kStreamAgingRandom1 = kStreamFixedRandom1 + 4, ///< 1 to 4, others at each moment
    kStreamCustomA1 = kStreamAgingRandom1 + 4,
    kStreamCustomB1 = kStreamCustomA1 + 4,
    kStreamNoiseTotal1 = kStreamCustomB1 + 4, ///< 1 to 3
    kStreamNoiseSample1 = kStreamNoiseTotal1 + 3,
    kStreamMeshIndex = kStreamNoiseSample1 + 3,
    kStreamParticleIndex,
    kStreamColorPair, ///< four bytes in two floats
    kStreamRotationAxis,
    kStreamEnd
};
static_assert(kStreamEnd == 49);

/// The size of a stream in the record, in bytes.
uint32_t GetParticleStreamSize(uint8_t stream);

/// The layout of the vertices of one renderer's particles: position, normal, tangent and colour, as far as they are
/// wanted, then the particle's record.
class ParticleVertexLayout
{
public:
    static constexpr int kMissing = -1;

    ParticleVertexLayout() = default;
    /// Makes the layout that the game asks for. The position is always there. With `takesUVsFromMesh`, records have no
    /// texture coordinates.
    static ParticleVertexLayout FromStreams(std::span<const uint8_t> streams, bool takesUVsFromMesh);
    /// Make the usual layouts of quads and meshes. There are no records: texture coordinates follow the rest, the
    /// second ones as (u, v, blend, frame).
    static ParticleVertexLayout ForMeshes(bool hasNormals, bool hasTangents, uint32_t uvCount);

    bool Has(ParticleVertexStream stream) const { return m_Offsets[stream] != kMissing; }
    /// The place of the stream in the record, in bytes.
    int GetOffset(ParticleVertexStream stream) const { return m_Offsets[stream]; }
    std::span<const uint8_t> GetStreams() const { return {m_Streams, m_StreamCount}; }
    uint32_t GetRecordSize() const { return m_RecordSize; }
    bool HasRecords() const { return m_IsCustom; }
    uint32_t GetUVCount() const { return m_UVCount; }
    uint32_t GetVertexSize() const { return m_VertexSize; }
    const VertexChannelLayout& GetChannels() const { return m_Channels; }

private:
    void Add(ParticleVertexStream stream);
    void Finish(uint32_t uvSize);

    uint8_t m_Streams[kStreamEnd + 1];
    int16_t m_Offsets[kStreamEnd];
    uint32_t m_StreamCount = 0;
    uint32_t m_RecordSize = 0;
    uint32_t m_UVCount = 0;
    uint32_t m_VertexSize = 0;
    bool m_IsCustom = false;
    VertexChannelLayout m_Channels;
};
