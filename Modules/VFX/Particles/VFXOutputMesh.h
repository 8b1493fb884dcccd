#pragma once

#include <cstdint>

class Mesh;
class VisualEffect;
struct VFXTaskDesc;

/// The mesh that an effect draws, and the parts of it. Without any part there is no mesh.
struct VFXOutputMesh
{
    VFXOutputMesh() = default;
    /// Takes the parts that the mask selects. It may have bits for parts that the mesh doesn't have.
    VFXOutputMesh(Mesh* inMesh, uint32_t mask);

    Mesh* mesh = nullptr;
    uint32_t subMeshMask = 0;
};

/// The mesh of an output for particles.
VFXOutputMesh FindOutputMesh(VisualEffect& effect, const VFXTaskDesc& task);
