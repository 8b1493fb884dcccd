#pragma once

struct SkinMeshInfo;

/// Writes the source's vertices, each moved by the matrices of its bones. What lies in the vertices besides positions,
/// normals and tangents is copied.
void SkinVertices(const SkinMeshInfo& info);
