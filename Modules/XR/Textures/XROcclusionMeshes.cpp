/*
 * Keeps occlusion meshes as plain arrays by id and brings them to the screen in two ways. Draw
 * sends the triangles straight from the arrays, while UpdateMeshObjects copies them into engine
 * meshes that GetMeshObject hands out. Two flags connect the halves: one says that the set of
 * meshes has changed, the other that only their contents or the scale have. Changes reach the
 * engine meshes only with the next UpdateMeshObjects.
 */
#include "Modules/XR/Textures/XROcclusionMeshes.h"

#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Camera/Blits/BuiltinShaderMaterial.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>

// Keeps 0.5 in place: with a scale of 2, 0 becomes -0.5, 0.5 stays, and 1 becomes 1.5.
static float ScaleAboutMiddle(float x, float scale)
{
    return x * scale - (scale - 1) * 0.5F;
}

void DrawOcclusionTriangles(GfxDevice& device, std::span<const Vector2f> vertices, std::span<const uint32_t> indices,
                            float scale, const Rectf& part)
{
    constexpr int32_t kColorAndDepth = 3; // the shader's pass that clears both
    constexpr float kNear = 0.1F;
    static PPtr<Material> s_Material;
    EnsureBuiltinShaderMaterial(Shader::GetClearShader(), s_Material, kColorAndDepth + 1);
    Material* const material = s_Material;
    // Leaves before any device state is touched, so nothing has to be restored.
    if (!material || indices.empty())
        return;
    const SavedDeviceMatrices saved(device);
    const bool isForBothEyes = device.GetSinglePassStereo() != kSinglePassStereoNone;
    if (isForBothEyes)
        device.SaveStereoConstants();
    device.SetWorldMatrix(Matrix4x4f::identity);
    if (isForBothEyes)
        LoadFullScreenOrthoMatrixStereo(device);
    else
        LoadFullScreenOrthoMatrix(device);
    if (const uint32_t channels = material->SetPass(kColorAndDepth); channels != Material::kCannotBeSet)
    {
        device.ImmediateBegin(kPrimitiveTriangles, channels);
        device.ImmediateColor(0, 0, 0, 0);
        // Maps the shown part to the range from 0 to 1. With x = 0.5 and a width of 0.5, a vertex
        // at 0.75 lands at 0.5. The part must not be empty, as its size is the divisor.
        for (const uint32_t index : indices)
            device.ImmediateVertex((ScaleAboutMiddle(vertices[index].x, scale) - part.x) / part.width,
                                   (ScaleAboutMiddle(vertices[index].y, scale) - part.y) / part.height, kNear);
        device.ImmediateEnd();
    }
    if (isForBothEyes)
        device.RestoreStereoConstants();
}

// Ids start at 1. The arrays get their full size here and never grow later. Until Set is called no
// index counts as used, so Draw shows nothing.
uint32_t XROcclusionMeshes::Create(uint32_t vertexCount, uint32_t indexCount)
{
    OcclusionMeshRecord& record = m_Meshes[m_NextID];
    record.vertices.resize(vertexCount, Vector2f(0, 0));
    record.indices.resize(indexCount, 0);
    m_AreObjectsDirty = true;
    return m_NextID++;
}

void XROcclusionMeshes::Destroy(uint32_t id)
{
    // An unknown id erases nothing and so causes no rebuild.
    m_AreObjectsDirty |= m_Meshes.erase(id) > 0;
}

bool XROcclusionMeshes::Set(uint32_t id, std::span<const Vector2f> vertices, std::span<const uint32_t> indices)
{
    const auto found = m_Meshes.find(id);
    if (found == m_Meshes.end())
        return false;
    OcclusionMeshRecord& record = found->second;
    const size_t room = record.vertices.size();
    // Indices are checked against the room, not against the vertices given. With room for 4 and
    // only 3 vertices, index 3 passes and means (0, 0). All checks come before the first write, so
    // a refused call leaves the old mesh whole.
    if (vertices.size() > room || indices.size() > record.indices.size() ||
        std::ranges::any_of(indices, [room](uint32_t index) { return index >= room; }))
        return false;
    // Clears what a longer mesh may have left behind. The engine mesh takes the whole index array,
    // where the remaining zeros form triangles without area; Draw stops at usedIndexCount.
    std::ranges::fill(record.vertices, Vector2f(0, 0));
    std::ranges::fill(record.indices, 0);
    std::ranges::copy(vertices, record.vertices.begin());
    std::ranges::copy(indices, record.indices.begin());
    record.usedIndexCount = uint32_t(indices.size());
    m_IsDataDirty = true;
    return true;
}

void XROcclusionMeshes::SetScale(float scale)
{
    m_IsDataDirty |= scale != m_Scale;
    m_Scale = scale;
}

void XROcclusionMeshes::Draw(GfxDevice& device, uint32_t id, const Rectf& part) const
{
    if (const auto found = m_Meshes.find(id); found != m_Meshes.end())
        DrawOcclusionTriangles(device, found->second.vertices,
                               {found->second.indices.data(), found->second.usedIndexCount}, m_Scale, part);
}

// --- For render pipelines ---

void XROcclusionMeshes::UpdateMeshObjects()
{
    if (std::exchange(m_AreObjectsDirty, false))
    {
        DestroyMeshObjects();
        for (const auto& [id, record] : m_Meshes)
        {
            Mesh* const mesh = m_MeshObjects[id] = CreateEngineObject<Mesh>(kHiddenAndNeverSaved);
            mesh->SetName("OcclusionMeshSRP");
        }
        // The new meshes are still empty, so the second step has to fill them in this same call.
        m_IsDataDirty = true;
    }
    if (std::exchange(m_IsDataDirty, false))
        for (const auto& [id, record] : m_Meshes)
            if (Mesh* const mesh = m_MeshObjects[id])
                FillMeshObject(record, *mesh);
}

void XROcclusionMeshes::FillMeshObject(const OcclusionMeshRecord& record, Mesh& mesh) const
{
    dynamic_array<Vector3f> vertices(kMemTempAlloc);
    // The scale is baked into the vertices here, which is why SetScale marks the data as dirty.
    for (const Vector2f& vertex : record.vertices)
        vertices.emplace_back(ScaleAboutMiddle(vertex.x, m_Scale), ScaleAboutMiddle(vertex.y, m_Scale), 0.0F);
    mesh.Clear(true);
    mesh.SetVertices(vertices.data(), vertices.size());
    mesh.SetIndices(record.indices.data(), record.indices.size(), 0, kPrimitiveTriangles);
    mesh.UploadMeshData(false);
}

void XROcclusionMeshes::DestroyMeshObjects()
{
    for (const auto& [id, mesh] : m_MeshObjects)
        if (Mesh* const living = mesh)
            DestroyObjectHighLevel(living);
    m_MeshObjects.clear();
}

Mesh* XROcclusionMeshes::GetMeshObject(uint32_t id) const
{
    const auto found = m_MeshObjects.find(id);
    return found != m_MeshObjects.end() ? found->second : nullptr;
}
