#pragma once

#include <cstdint>

struct ParticleSystemGeometryJob;

/// The room that all ribbons of a system need. Some of it may stay empty.
struct ParticleTrailSize
{
    ParticleTrailSize() = default;
    explicit ParticleTrailSize(const ParticleSystemGeometryJob& geometry);

    uint64_t vertexCount = 0;
    uint64_t indexCount = 0;
    uint32_t vertexStride = 0; ///< as of lines: see LineStripSize
};

/// Writes the ribbons with exactly so many indices: those that are not needed make triangles without a surface.
void GenerateTrailGeometry(const ParticleSystemGeometryJob& geometry, const ParticleTrailSize& size, void* vertices,
                           void* indices, uint32_t indexSize);
