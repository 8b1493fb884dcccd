#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Rectf.h"
#include "Runtime/Math/Vector2f.h"

#include <map>
#include <span>

class GfxDevice;
class Mesh;

/// Covers triangles of the target, so that nothing is drawn there any more. They go from (0, 0) to (1, 1), and are
/// scaled about the middle. The target shows `part` of that area. The device's viewport and single-pass stereo stay as
/// they are.
void DrawOcclusionTriangles(GfxDevice& device, std::span<const Vector2f> vertices, std::span<const uint32_t> indices,
                            float scale, const Rectf& part = Rectf(0, 0, 1, 1));

/// What a display's lenses hide, as its plug-in tells for each eye. The engine's own render loops draw it by
/// themselves; render pipelines get meshes:
///
///     const uint32_t id = meshes.Create(3, 3);
///     meshes.Set(id, corners, indices);
///
/// Main thread only.
class XROcclusionMeshes
{
public:
    XROcclusionMeshes() = default;
    XROcclusionMeshes(const XROcclusionMeshes&) = delete;

    /// Makes a mesh with room for so many vertices and indices.
    uint32_t Create(uint32_t vertexCount, uint32_t indexCount);
    void Destroy(uint32_t id);
    /// Sets a mesh. Returns false, and changes nothing, when there is no such mesh, or too little room, or an index has
    /// no vertex.
    bool Set(uint32_t id, std::span<const Vector2f> vertices, std::span<const uint32_t> indices);

    float GetScale() const { return m_Scale; }
    void SetScale(float scale);

    /// Draws an occlusion mesh. Nothing happens when there is no such mesh.
    void Draw(GfxDevice& device, uint32_t id, const Rectf& part) const;

    // These are for render pipelines.
    void UpdateMeshObjects();
    void DestroyMeshObjects();
    Mesh* GetMeshObject(uint32_t id) const; ///< null when there is none

private:
    struct OcclusionMeshRecord
    {
        uint32_t usedIndexCount = 0;
        dynamic_array<Vector2f> vertices{kMemVR};
        dynamic_array<uint32_t> indices{kMemVR};
    };

    void FillMeshObject(const OcclusionMeshRecord& record, Mesh& mesh) const;

    std::map<uint32_t, OcclusionMeshRecord> m_Meshes;
    std::map<uint32_t, PPtr<Mesh>> m_MeshObjects; // scripts may destroy them
    uint32_t m_NextID = 1;
    float m_Scale = 1;
    bool m_AreObjectsDirty = false;
    bool m_IsDataDirty = false;
};
