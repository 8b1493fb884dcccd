/*
 * Draws mesh particles as instances, with one device call for each mesh in use. The constructor
 * takes what it needs from the geometry job: the mesh data, the instance counts, the mirroring and
 * the texture sheet. Draw waits for the jobs that fill the buffers, binds their vertices as
 * instance data and tells the shader where each mesh's instances begin.
 */
#include "Modules/ParticleSystem/Renderer/ParticleInstances.h"

#include "Modules/ParticleSystem/Geometry/ParticleSystemGeometryJob.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/InstancedDraws.h"
#include "Runtime/Graphics/Mesh.h"

static FastPropertyName s_UsesMeshColors("quarn_ParticleUseMeshColors"), s_BaseInstance("quarn_BaseInstanceID"),
    s_Sheet("quarn_ParticleUVShiftData"), s_Instances("quarn_ParticleInstanceData");

ParticleInstances::ParticleInstances(const ParticleSystemGeometryJob& geometry, const PPtr<Mesh>* meshes,
                                     ViewGeometryBuffers& buffers, MemLabelId label)
    : SharedObject(label)
    , m_Buffers(&buffers)
    , m_AreMirrored(geometry.scale.x * geometry.scale.y * geometry.scale.z < 0)
{
    for (int i = 0; i < geometry.meshes.choice.count; ++i)
    {
        // One flag serves all meshes, so a single mesh with colors turns it on.
        m_UsesMeshColors |= geometry.meshes.meshes[i]->source->vertices.HasChannel(kChannelColor); // others are white
        if (static_cast<Mesh*>(meshes[i])->GetDrawData(m_Meshes[i]))
        {
            // The destructor gives this reference back.
            m_Meshes[i].AddRef();
            m_Counts[i] = geometry.meshes.instanceCounts[i];
        }
    }
    const UVModule& uv = geometry.GetModules().uv;
    // A sheet of 4 by 2 tiles for the first UV channel gives {1, 4, 0.25, 0.5}. Without animation
    // the default {0, 1, 1, 1} stays.
    if (uv.IsAnimated())
        m_Sheet = {float(geometry.layout.GetUVCount() > 0 && (uv.uvChannelMask & 1)), float(uv.tilesX),
                   1 / float(uv.tilesX), 1 / float(uv.tilesY)};
}

ParticleInstances::~ParticleInstances()
{
    for (const DrawMeshData& mesh : m_Meshes)
        if (mesh.geometry)
            mesh.ReleaseSharedMeshData();
}

void ParticleInstances::Draw(GfxDevice& device, uint32_t channels)
{
    m_Buffers->WaitForJobs(device);
    PrepareProceduralInstances(device);
    ShaderPropertySheet properties(kMemTempAlloc);
    properties.SetFloat(s_UsesMeshColors, m_UsesMeshColors);
    properties.SetVector(s_Sheet, m_Sheet);
    properties.SetBuffer(s_Instances, m_Buffers->GetVertices()->GetDesc().id);
    device.SetOddNegativeScale(m_AreMirrored);
    uint32_t first = 0;
    // Counts of 3, 0 and 5 begin at 0, 3 and 3. The sum is in the loop's header, so that a mesh
    // skipped because it can't be drawn still moves it on.
    for (int i = 0; i < ParticleRendererSettings::kMaxMeshes; first += m_Counts[i++])
    {
        if (m_Counts[i] == 0 || !m_Meshes[i].CanBeDrawn())
            continue;
        DrawBuffersRange range = PrepareSubMeshDraw(device, m_Meshes[i], 0);
        range.instanceCount = m_Counts[i];
        properties.SetFloat(s_BaseInstance, float(first) + 0.5F); // shaders round it down
        device.SetShaderPropertiesCopied(properties);
        DrawVertexBuffers(device, m_Meshes[i], channels).Draw(&range, 1);
    }
    // The device keeps this state after the call, and later draws would come out with their faces
    // turned.
    device.SetOddNegativeScale(false);
}
