#pragma once

#include "Modules/XR/Meshes/XRMeshPluginSDK.h"

/// Finds room in the buffer for as many vertices and indices as the geometry has. Only the wanted attributes get any.
/// The buffer's old contents are lost.
void PlaceMeshArrays(XRMeshGeometry& geometry, uint32_t attributes, dynamic_array<uint8_t>& buffer);

/// Receives the mesh for which a plug-in is asked. One thread at a time.
class XRMeshOutput
{
public:
    /// Prepares for the next mesh. The memory stays.
    void Reset(uint32_t requestedAttributes);

    /// Gives the plug-in arrays to fill. Attributes that nobody wants have none. It may write where the mesh lies into
    /// the layout, too.
    XRMeshLayout* AllocateMesh(uint64_t vertexCount, uint64_t indexCount, uint32_t indexFormat, uint32_t attributes,
                               uint32_t topology);
    /// Takes arrays of the plug-in's, which stay valid until it is told to release the mesh.
    void SetMesh(const XRMeshLayout* layout);

    /// The mesh, with the place that the plug-in has given last.
    XRMeshLayout GetLayout() const;
    uint32_t GetAttributes() const { return m_Attributes; }
    /// The layout with the plug-in's own words, if the arrays are its own. Otherwise null.
    const XRMeshLayout* GetProviderLayout() const { return m_IsEngineOwned ? nullptr : &m_ProviderLayout; }

    uint64_t userData = 0; ///< the plug-in gets it back with the mesh

private:
    uint32_t m_RequestedAttributes = 0;
    uint32_t m_Attributes = 0;
    XRMeshLayout m_Layout;
    XRMeshLayout m_ProviderLayout; // plug-ins may write into it
    bool m_IsEngineOwned = false;
    dynamic_array<uint8_t> m_Buffer{kMemVR};
};
