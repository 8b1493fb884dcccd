/*
 * Has the plug-in bend a grid for each eye, keeps the grids as meshes and draws the eyes' pictures
 * on them. An Ensure method has to run before its matching Draw method, which draws nothing
 * without a mesh. Grids are kept between frames until the plug-in asks for new ones. The left
 * eye's vertices lie in the left half and the right eye's in the right, so both are drawn with one
 * full-screen projection. When the eyes share a texture, the two grids are merged and drawn in one
 * go.
 */
#include "Modules/VR/Eyes/VRDistortion.h"

#include "Modules/VR/VRDeviceSDKTable.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Camera/SharedDrawing.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/Combining/CombineMeshes.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"

#include <utility>

static const FastPropertyName s_MainTex("_MainTex");

// A shader that isn't found leaves m_Material null, so the next draw looks for it again.
bool VRDistortion::EnsureMaterial()
{
    if (m_Material)
        return true;
    if (Shader* const shader = GetShaderNameRegistry().FindShader("Hidden/VR/Internal-VRDistortion"))
        m_Material = Material::CreateMaterial(*shader, kHiddenAndNeverSaved | kHideFlagIsResetting);
    return m_Material;
}

void VRDistortion::Release()
{
    // Clearing the pointer lets Release run again, as in the destructor, and makes the Ensure
    // methods build anew.
    const auto destroy = [](auto& object)
    {
        if (object)
            DeleteObjectInternal(object);
        object = nullptr;
    };
    destroy(m_Material);
    destroy(m_EyeMesh[0]);
    destroy(m_EyeMesh[1]);
    destroy(m_CombinedMesh);
}

// --- Meshes ---

static Mesh* CreateHiddenMesh()
{
    return CreateEngineObject<Mesh>(kHiddenAndNeverSaved);
}

static void BuildDistortMesh(const VRDeviceSDKTable& table, uint32_t eye, bool isShared, Mesh& mesh)
{
    constexpr uint32_t kUsualSize = 40, kMost16BitVertices = 0x10000;
    // A size of zero stands for the usual one. The usual 40 by 40 grid has 1600 vertices and 39 *
    // 39 * 6 = 9126 indices.
    const uint32_t columns = table.distortionGridSize[0] ? table.distortionGridSize[0] : kUsualSize;
    const uint32_t rows = table.distortionGridSize[1] ? table.distortionGridSize[1] : kUsualSize;
    const size_t vertexCount = size_t(columns) * rows;
    dynamic_array<Vector2f> positions(vertexCount, Vector2f(0, 0), kMemTempAlloc);
    dynamic_array<Vector2f> uvs(vertexCount, Vector2f(0, 0), kMemTempAlloc);
    dynamic_array<uint32_t> indices(size_t(6) * (columns - 1) * (rows - 1), 0, kMemTempAlloc);
    // The plug-in writes straight into the three arrays, so they must have their full size before
    // this call.
    table.BuildDistortionGrid(eye, columns, rows, positions.data(), uvs.data(), indices.data());

    dynamic_array<Vector3f> vertices(kMemTempAlloc);
    vertices.reserve(vertexCount);
    // Moves the grid into the eye's half: x = 0.6 becomes 0.3 for the left eye and 0.8 for the
    // right.
    const float half = 0.5F * float(eye);
    for (const Vector2f& position : positions)
        vertices.emplace_back(position.x * 0.5F + half, position.y, 0);
    if (isShared)
        for (Vector2f& uv : uvs)
            uv.x = uv.x * 0.5F + half;
    mesh.SetName("DistortMesh");
    // With exactly 65536 vertices the highest index is 65535, which still fits 16 bits.
    mesh.SetIndexFormat(vertexCount > kMost16BitVertices ? kMeshIndices32 : kMeshIndices16);
    mesh.SetVertices(vertices.data(), vertexCount);
    mesh.SetUv(0, &uvs.data()->x, 2, vertexCount);
    mesh.SetIndices(indices.data(), indices.size(), 0, kPrimitiveTriangles);
    mesh.RecalculateNormals();
    mesh.RecalculateBounds();
}

// False means that nothing was built, either because the old grid still serves or because the
// plug-in can't build one.
bool VRDistortion::EnsureEyeMesh(const VRDeviceSDKTable& table, uint32_t eye, bool isShared, bool rebuilds)
{
    PPtr<Mesh>& mesh = m_EyeMesh[eye];
    if ((mesh && !rebuilds) || !table.BuildDistortionGrid)
        return false;
    if (mesh)
        DeleteObjectInternal(mesh);
    mesh = CreateHiddenMesh();
    BuildDistortMesh(table, eye, isShared, *mesh);
    return true;
}

void VRDistortion::EnsureEyeMeshes(const VRDeviceSDKTable& table)
{
    // Asked once, before the loop, so that both eyes follow the same answer.
    const bool rebuilds = table.ShouldRebuildDistortion && table.ShouldRebuildDistortion();
    for (const uint32_t eye : {0, 1})
        EnsureEyeMesh(table, eye, false, rebuilds);
}

void VRDistortion::EnsureCombinedMesh(const VRDeviceSDKTable& table)
{
    const bool rebuilds = table.ShouldRebuildDistortion && table.ShouldRebuildDistortion();
    // Both results are stored before they are tested, so that a new left grid doesn't keep the
    // right one from being rebuilt.
    const bool isLeftNew = EnsureEyeMesh(table, 0, true, rebuilds);
    const bool isRightNew = EnsureEyeMesh(table, 1, true, rebuilds);
    if (!isLeftNew && !isRightNew && m_CombinedMesh)
        return;
    if (!m_CombinedMesh)
        m_CombinedMesh = CreateHiddenMesh();
    const Vector4f wholeLightmap(1, 1, 0, 0);
    const MeshCombineInstance eyes[] = {{m_EyeMesh[0], 0, Matrix4x4f::identity, wholeLightmap, wholeLightmap},
                                        {m_EyeMesh[1], 0, Matrix4x4f::identity, wholeLightmap, wholeLightmap}};
    CombineMeshes(*m_CombinedMesh, eyes, true, false, false, nullptr);
}

// --- Drawing ---

void VRDistortion::DrawEyes(const RenderTexture* left, const RenderTexture* right, RenderTexture* target)
{
    RenderTexture::SetActive(target);
    Draw(m_EyeMesh[0], left, target);
    Draw(m_EyeMesh[1], right, target);
}

void VRDistortion::DrawCombined(const RenderTexture* both)
{
    RenderTexture::SetActive(nullptr);
    Draw(m_CombinedMesh, both, nullptr);
}

void VRDistortion::Draw(Mesh* mesh, const RenderTexture* texture, const RenderTexture* target)
{
    DrawMeshData data;
    if (!mesh || !mesh->GetDrawData(data) || !EnsureMaterial())
        return;
    Material& material = *m_Material;
    // Scale -1 with offset 1 turns v into 1 - v, so 0.25 reads from 0.75.
    const bool isFlipped = texture && Graphics::NeedsVerticalFlip(*texture, target);
    material.SetTexture(s_MainTex, texture);
    material.SetTextureScaleAndOffset(s_MainTex, Vector2f(1, isFlipped ? -1 : 1), Vector2f(0, isFlipped ? 1 : 0));
    GfxDevice& device = *GetGfxDevice();
    // Has to come before the projection is replaced on the next line.
    const SavedDeviceMatrices savedMatrices(device);
    LoadFullScreenOrthoMatrix(device);
    const uint32_t channels = material.SetPass(0);
    if (channels != Material::kCannotBeSet)
    {
        // Sub-mesh 0 is the one drawn, so the combined mesh has to hold both eyes in it.
        const DrawBuffersRange range = PrepareSubMeshDraw(device, data, 0);
        DrawVertexBuffers(device, data, channels).Draw(&range, 1);
    }
    // The material outlives this call, while the texture may be a temporary buffer that
    // DrawDistorted gives back right afterwards.
    material.SetTexture(s_MainTex, nullptr);
}
