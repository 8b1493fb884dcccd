#pragma once

#include "Runtime/GfxDevice/VertexChannelLayout.h"

#include <span>

class VertexFormat;

/// What a vertex of a particle can hold. Files and shaders know the numbers.
enum ParticleVertexStream : uint8_t
{
    kParticlePosition,
    kParticleNormal,
    kParticleTangent,
    kParticleColor,

    // Those that follow make up the record of a particle, a float for each component: all of its vertices have a copy.

    kParticleUV, ///< of the vertex, as are the next three. The second is that of the next frame.
    kParticleUV2,
    kParticleUV3,
    kParticleUV4,
    kParticleSheetBlend, ///< how far the next frame shows through
    kParticleSheetFrame,
    kParticleCenter,
    kParticleVertexIndex, ///< among those of the particle
    kParticleSizeX,
    kParticleSizeXY,
    kParticleSizeXYZ,
    kParticleRotation,
    kParticleRotation3D,
    kParticleRotationSpeed,
    kParticleRotationSpeed3D,
    kParticleVelocity,
    kParticleSpeed,
    kParticleAge, ///< from 0 to 1
    kParticleInverseLifetime,
    kParticleRandom,                            ///< 1 to 4 numbers, the same for its whole life
    kParticleAgingRandom = kParticleRandom + 4, ///< 1 to 4, others at each moment
    kParticleCustomA = kParticleAgingRandom + 4,
    kParticleCustomB = kParticleCustomA + 4,
    kParticleNoiseA = kParticleCustomB + 4, ///< 1 to 3
    kParticleNoiseB = kParticleNoiseA + 3,
    kParticleMeshIndex = kParticleNoiseB + 3,
    kParticleIndex,
    kParticleColorPair, ///< four bytes in two floats
    kParticleRotationAxis,
    kParticleVertexStreamCount
};
static_assert(kParticleVertexStreamCount == 49);

/// What it takes in the record, in bytes.
uint32_t GetParticleStreamSize(uint8_t stream);

/// How the vertices of one renderer's particles are built up: position, normal, tangent and colour, as far as they are
/// wanted, then the particle's record.
class ParticleVertexLayout
{
public:
    static constexpr int kMissing = -1;

    ParticleVertexLayout() = default;
    /// As the game asks for it. The position is always there. `takesUVsFromMesh`: records don't have them.
    static ParticleVertexLayout FromStreams(std::span<const uint8_t> streams, bool takesUVsFromMesh);
    /// The usual one of quads, and that of meshes. There are no records: texture coordinates follow the rest, the
    /// second ones as (u, v, blend, frame).
    static ParticleVertexLayout ForMeshes(bool hasNormals, bool hasTangents, uint32_t uvCount);

    bool Has(ParticleVertexStream stream) const { return m_Offsets[stream] != kMissing; }
    /// In the record, in bytes.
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

    uint8_t m_Streams[kParticleVertexStreamCount + 1];
    int16_t m_Offsets[kParticleVertexStreamCount];
    uint32_t m_StreamCount = 0;
    uint32_t m_RecordSize = 0;
    uint32_t m_UVCount = 0;
    uint32_t m_VertexSize = 0;
    bool m_IsCustom = false;
    VertexChannelLayout m_Channels;
};
