#pragma once

#include "Modules/ParticleSystem/ParticleSystemRenderer.h"
#include "Runtime/Graphics/DrawMeshData.h"

/// Meshes that the device multiplies. For each particle it gets only the place, and what the shader wants to know
/// besides. Nodes have references.
class ParticleInstances : public SharedObject
{
public:
    /// Draws the particles of the geometry. `meshes` are those from which it has chosen.
    ParticleInstances(const ParticleSystemGeometryJob& geometry, const PPtr<Mesh>* meshes, ViewGeometryBuffers& buffers,
                      MemLabelId label);

    /// Draws the instances with the state that is set.
    void Draw(GfxDevice& device, uint32_t channels);

protected:
    ~ParticleInstances() override;

private:
    DrawMeshData m_Meshes[ParticleRendererSettings::kMaxMeshes]; // with references
    uint32_t m_Counts[ParticleRendererSettings::kMaxMeshes] = {};
    const SharedObjectRef<ViewGeometryBuffers> m_Buffers;
    bool m_UsesMeshColors = false;
    bool m_AreMirrored;              // by their emitter
    Vector4f m_Sheet = {0, 1, 1, 1}; // whether there is one, the number of its columns, and the size of a tile
};
