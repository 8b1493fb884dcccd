/*
 * Collects one mesh from a plug-in, either in memory that the engine lends or in the plug-in's own
 * arrays. Reset() names the wanted attributes and must come before each mesh; AllocateMesh() or
 * SetMesh() then fills two layouts. m_Layout holds the filtered geometry, while m_ProviderLayout
 * is the copy that the plug-in sees and may alter.
 */
#include "Modules/XR/Meshes/XRMeshOutput.h"

#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector4f.h"

void PlaceMeshArrays(XRMeshGeometry& geometry, uint32_t attributes, dynamic_array<uint8_t>& buffer)
{
    size_t size = 0;
    // Hands out the next stretch of the buffer. With 3 vertices, normals and three 16-bit indices,
    // positions start at 0, normals at 36, indices at 72, and size ends at 78.
    const auto place = [&]<class T>(T*& array, bool isWanted, uint64_t count, size_t elementSize)
    {
        array = isWanted ? reinterpret_cast<T*>(buffer.data() + size) : nullptr;
        size += isWanted ? count * elementSize : 0;
    };
    const auto placeAll = [&]
    {
        size = 0;
        const uint64_t count = geometry.vertexCount;
        place(geometry.positions, true, count, sizeof(Vector3f));
        place(geometry.normals, attributes & kMeshNormals, count, sizeof(Vector3f));
        place(geometry.tangents, attributes & kMeshTangents, count, sizeof(Vector4f));
        place(geometry.uvs, attributes & kMeshUVs, count, sizeof(Vector2f));
        place(geometry.colors, attributes & kMeshColors, count, sizeof(ColorRGBA32));
        uint8_t* indices;
        place(indices, geometry.indexFormat <= 1, geometry.indexCount, geometry.indexFormat == 0 ? 2 : 4);
        geometry.indices = indices;
    };
    placeAll();
    // The first pass also measures. If the buffer is too small, its pointers are useless, so a
    // second pass places everything in the new memory.
    if (size <= buffer.size())
        return;
    buffer.clear_dealloc();
    buffer.resize_uninitialized(size);
    placeAll();
}

void XRMeshOutput::Reset(uint32_t requestedAttributes)
{
    m_RequestedAttributes = requestedAttributes;
    m_Attributes = 0;
    m_Layout = m_ProviderLayout = XRMeshLayout();
    m_IsEngineOwned = false;
    userData = 0;
}

XRMeshLayout* XRMeshOutput::AllocateMesh(uint64_t vertexCount, uint64_t indexCount, uint32_t indexFormat,
                                         uint32_t attributes, uint32_t topology)
{
    m_Attributes = attributes & m_RequestedAttributes;
    m_Layout = XRMeshLayout();
    m_Layout.vertexCount = vertexCount;
    m_Layout.indexCount = indexCount;
    m_Layout.indexFormat = indexFormat;
    m_Layout.topology = topology;
    PlaceMeshArrays(m_Layout, m_Attributes, m_Buffer);
    m_IsEngineOwned = true;
    // The plug-in gets a copy, so what it does to pointers or counts there can't reach m_Layout.
    m_ProviderLayout = m_Layout;
    return &m_ProviderLayout;
}

void XRMeshOutput::SetMesh(const XRMeshLayout* layout)
{
    if (!layout)
        return;
    m_Layout = m_ProviderLayout = *layout;
    m_IsEngineOwned = false;
    m_Attributes = 0;
    const auto check = [&](auto*& array, MeshVertexAttributes attribute)
    {
        if (array && m_RequestedAttributes & attribute)
            m_Attributes |= attribute;
        else
            array = nullptr;
    };
    check(m_Layout.normals, kMeshNormals);
    check(m_Layout.tangents, kMeshTangents);
    check(m_Layout.uvs, kMeshUVs);
    check(m_Layout.colors, kMeshColors);
}

XRMeshLayout XRMeshOutput::GetLayout() const
{
    XRMeshLayout layout = m_ProviderLayout;
    // Geometry comes from m_Layout, and only the place, flags and passThrough from the plug-in's
    // copy.
    static_cast<XRMeshGeometry&>(layout) = m_Layout;
    return layout;
}
