#pragma once

#include <cstdint>

class Mesh;
class VisualEffect;
struct VFXTaskDesc;

/// A mesh that an effect draws, and which parts of it. Without any part there is no mesh.
struct VFXOutputMesh
{
    VFXOutputMesh() = default;
    /// The mask may have bits for parts that the mesh doesn't have.
    VFXOutputMesh(Mesh* inMesh, uint32_t mask);

    Mesh* mesh = nullptr;
    uint32_t subMeshMask = 0;
};

/// The mesh of an output for particles.
VFXOutputMesh FindOutputMesh(VisualEffect& effect, const VFXTaskDesc& task);
