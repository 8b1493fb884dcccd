/*
 * Turns the present particles or trails of a system into the triangles of an ordinary mesh.
 * BakeMesh settles the jobs, clears the mesh, builds a geometry job for the camera's view and
 * moves it into the wanted space. BakeTrails or BakeParticles then has the geometry written to
 * temporary arrays, which BakedGeometry copies into the mesh. Without a particle system the mesh
 * stays as it was; with one that has nothing to show, it ends up empty.
 */
#include "Modules/ParticleSystem/Geometry/ParticleSystemGeometryJob.h"
#include "Modules/ParticleSystem/Geometry/ParticleTrailGeometry.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Lines/LineStripBuilder.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Math/Rounding.h"

#include <utility>

namespace
{
/// The vertices and indices that particles leave in a mesh.
struct BakedGeometry
{
    void Resize(size_t vertexCount, size_t vertexSize, size_t indexCount)
    {
        vertices.resize(vertexCount * vertexSize);
        indices.resize(indexCount);
    }
    // Channels that the layout has take their format from it, the others keep the default. The
    // vertex count is passed in because the array may have more room than there are vertices.
    void CopyTo(Mesh& mesh, const VertexChannelLayout& layout, uint32_t vertexCount, uint32_t vertexSize) const
    {
        VertexAttributeFormats formats = kDefaultVertexChannelFormats;
        for (uint32_t i = 0; i < kShaderChannelCount; ++i)
            if (layout.channels[i].IsPresent())
                formats.channels[i] = {layout.channels[i].format, layout.channels[i].dimension};
        const uint32_t channels = layout.GetChannelMask();
        mesh.ResizeVertices(vertexCount, channels, channels, formats);
        // 65535 vertices still get 16-bit indices, 65536 get 32-bit ones. The format is set before
        // SetIndices, which gets 32-bit values in both cases.
        mesh.SetIndexFormat(vertexCount > 65535 ? kMeshIndices32 : kMeshIndices16);
        mesh.SetVertexData(vertices.data(), vertexSize, vertexCount, 0, 0);
        mesh.SetIndices(indices.data(), indices.size(), 0, kPrimitiveTriangles);
        mesh.RecalculateBounds();
        mesh.UploadMeshData(false);
    }

    dynamic_array<uint8_t> vertices{kMemTempAlloc};
    dynamic_array<uint32_t> indices{kMemTempAlloc};
};

void BakeTrails(const ParticleSystemGeometryJob& geometry, Mesh& mesh)
{
    const ParticleTrailSize size(geometry);
    // Fewer than two vertices make no strip. The caller has cleared the mesh, so it stays empty.
    if (size.vertexCount < 2)
        return;
    BakedGeometry baked;
    baked.Resize(size.vertexCount, size.vertexStride, size.indexCount);
    GenerateTrailGeometry(geometry, size, baked.vertices.data(), baked.indices.data(), sizeof(uint32_t));
    baked.CopyTo(mesh, GetLineStripChannels(size.vertexStride), uint32_t(size.vertexCount), size.vertexStride);
}

void BakeParticles(const ParticleSystemGeometryJob& geometry, Mesh& mesh)
{
    const uint32_t vertexSize = geometry.layout.GetVertexSize();
    const auto particleCount = uint32_t(geometry.GetParticles().GetCount());
    const bool areMeshes = geometry.meshes.choice.count > 0;
    const uint32_t vertexCount = areMeshes ? geometry.meshes.vertexCount : 4 * particleCount;
    BakedGeometry baked;
    // Quads get room in whole groups of four particles, 16 vertices each: 5 particles have 20
    // vertices but room for 32. The mesh later takes just the 20.
    if (areMeshes)
        baked.Resize(vertexCount, vertexSize, geometry.meshes.indexCount);
    else
        baked.Resize(DivideUp(particleCount, 4) * 16, vertexSize, 6 * particleCount);
    GenerateParticleGeometry(geometry, baked.vertices.data(), baked.indices.data(), sizeof(uint32_t));
    constexpr uint32_t kQuad[] = {0, 1, 2, 0, 2, 3};
    // Quads get their indices here, over whatever was generated: index 7 is the second of quad 1,
    // so 7 / 6 * 4 + kQuad[1] = 5. Meshes keep the indices that were generated.
    for (uint32_t i = 0; i < baked.indices.size() && !areMeshes; ++i)
        baked.indices[i] = i / 6 * 4 + kQuad[i % 6];
    baked.CopyTo(mesh, geometry.layout.GetChannels(), vertexCount, vertexSize);
}
} // namespace

void ParticleSystemRenderer::BakeMesh(Mesh& mesh, Camera& camera, bool useTransform, bool bakesTrails)
{
    auto* const system = GetGameObject().GetComponent<ParticleSystem>();
    if (!system)
        return;
    // The jobs may still change the particles, so they have to end before the count is read.
    system->SyncJobs();
    mesh.Clear(false);
    if (system->GetParticles().GetCount() == 0)
        return;
    PrepareSystem(*system);
    CullingViewInfo view = CullingViewInfo::FromCamera(camera, camera.GetWorldToCameraMatrix());
    ParticleSystemGeometryJob geometry(*system, *this, ParticleView(view));
    const TrailModule& trail = geometry.GetModules().trail;
    const bool areInWorld = bakesTrails && trail.HasTrailPerParticle() && trail.worldSpace; // and stay there
    // The emitter's position moves from the geometry into the view, so both together still put
    // each particle at the same place before the camera. With an emitter at x = 10, the vertices
    // lie around 0 and the view adds the 10. Rotation and scale stay in the vertices.
    if (useTransform && !areInWorld)
    {
        Matrix4x4f toPlace; // the mesh leaves out the place at which the camera sees the particles
        toPlace.SetTranslate(geometry.localToWorld.GetPosition());
        view.viewMatrix = view.viewMatrix * toPlace;
        view.worldToCameraMatrix = view.worldToCameraMatrix * toPlace;
        geometry.view = ParticleView(view);
        geometry.localToWorld.SetPosition(Vector3f::kZero);
    }
    else if (!areInWorld)
    {
        // Without the transform, the emitter's position, rotation and scale all stay out of the
        // vertices, while the view remains that of the camera.
        geometry.localToWorld = Matrix4x4f::identity;
        geometry.emitterRotation = Quaternionf::kIdentity;
        geometry.scale = Vector3f::kOne;
    }
    const ParticleRenderMode mode = geometry.look.renderMode;
    // Switched off just while AddMeshes runs, which happens in mesh mode alone. The renderer keeps
    // its settings, so the old value has to be back before the return below.
    const bool wasInstanced = std::exchange(m_Settings.enableGPUInstancing, false); // the mesh has all triangles
    const bool hasShape = mode != ParticleRenderMode::kMesh || AddMeshes(geometry);
    m_Settings.enableGPUInstancing = wasInstanced;
    if (!hasShape)
        return;
    // Trails come before the check for kNone, so they are baked even when the particles themselves
    // aren't drawn.
    if (bakesTrails)
        return BakeTrails(geometry, mesh);
    // Depends on the meshes, so it has to follow AddMeshes.
    geometry.layout = GetVertexLayout(geometry.meshes);
    if (mode != ParticleRenderMode::kNone)
        BakeParticles(geometry, mesh);
}
