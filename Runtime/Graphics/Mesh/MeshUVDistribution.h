#pragma once

#include <cstdint>

class Mesh;

/// How much of the mesh's surface a piece of texture covers, for choosing the mip levels to load: a little above the
/// usual ratio of both areas. Triangles that are tiny, or thin, or have less texture than `leastTextureArea`, don't
/// count; 1 when none is left. Texture coordinates 0 to 7.
float ComputeMeshUVDistributionMetric(const Mesh& mesh, uint32_t uvSet, float leastTextureArea);
