/*
 * Turns what a recorded buffer names into objects and render nodes that its commands can use. The
 * constructor works in a fixed order: first the draws become nodes in the caller's queue, then the
 * tables of textures and materials are filled. Targets known only while the commands run, such as
 * the active or a temporary one, are found through GetAndCheckRT. Temporary textures are kept in
 * one list, which may be shared with other buffers.
 */
#include "Runtime/CommandBuffers/Execution/CommandBufferState.h"

#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/CameraStackState.h"
#include "Runtime/Camera/LightProbeContext.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Graphics/DestroyedTextures.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Graphics/TextureAssets.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Shaders/Material.h"

void ReleaseTemporaryTextureList(dynamic_array<TemporaryRenderTexture>& textures)
{
    for (const TemporaryRenderTexture& each : textures)
        RenderBufferManager::Get()->ReleaseTempBuffer(each.texture);
    textures.clear_dealloc();
}

// Adds an entry even for an object that has gone: slots recorded in the buffer are places in this
// list, and skipping one would shift the rest.
template <class T>
static void FindObjects(const dynamic_array<int32_t>& instanceIDs, dynamic_array<T*>& objects)
{
    objects.reserve(instanceIDs.size());
    for (const int32_t instanceID : instanceIDs)
        objects.push_back(PPtr<T>(instanceID));
}

// m_TemporaryTextures refers to the list of the options if there is one, otherwise to
// m_OwnTemporaryTextures. With a shared list the own one stays empty, so the destructor releases
// nothing and the textures outlive this buffer.
CommandBufferState::CommandBufferState(const RenderingCommandBuffer& buffer, RenderNodeQueue& nodes,
                                       const CommandBufferOptions& options)
    : m_Commands(&buffer.GetCommands())
    , m_BufferName(buffer.GetName())
    , m_CameraTarget(options.cameraTarget)
    , m_TemporaryTextures(options.temporaryTextures ? *options.temporaryTextures : m_OwnTemporaryTextures)
{
    ForgetDestroyedTextures();
    PrepareDraws(nodes); // renderers may call scripts: the objects are looked up afterwards
    FindObjects(m_Commands->targetTextures, m_TargetTextures);
    FindObjects(m_Commands->readTextures, m_ReadTextures);
    FindObjects(m_Commands->materials, m_Materials);
}

// --- Draws ---

void CommandBufferState::PrepareDraws(RenderNodeQueue& nodes)
{
    if (m_Commands->draws.empty())
        return;
    LightProbeContext lightProbes;
    lightProbes.Init();
    RenderNodeMemory memory(nodes);
    GfxDevice& device = *GetGfxDevice();
    Matrix4x4f view = device.GetViewMatrix(), projection = device.GetProjectionMatrix();
    const RecordedCommands::ViewChange* change = m_Commands->viewChanges.begin();

    m_Nodes.reserve(m_Commands->draws.size());
    for (const RecordedCommands::Draw& draw : m_Commands->draws)
    {
        // The size of m_Nodes is the index of the present draw. With changes at draws 0 and 2, the
        // first serves draws 0 and 1, and the second is applied before draw 2. This needs
        // viewChanges sorted by firstDraw.
        for (; change != m_Commands->viewChanges.end() && change->firstDraw <= m_Nodes.size(); ++change)
        {
            if (change->matrices.hasView)
                view = change->matrices.view;
            if (change->matrices.hasProjection)
                projection = change->matrices.projection;
        }
        uint32_t node = kNoNode;
        // m_Materials is still empty while draws are prepared, so GetMaterial cannot be used here
        // and the ID is looked up directly.
        if (const Material* material = PPtr<Material>(m_Commands->materials[draw.material]))
        {
            if (Renderer* renderer = PPtr<Renderer>(draw.renderer))
            {
                renderer->GetWorldMatrix(); // brings it up to date, also when it is disabled
                RestoreUnloadedTextures(*renderer);
                renderer->RendererWillRender(&view, &projection, false);
                // The count before the call is the index of the first node that the renderer adds.
                // If it goes from 5 to 6, the draw gets 5; if it stays 5, the draw gets kNoNode.
                const uint32_t next = nodes.GetRendererNodeCount();
                nodes.AddRenderer(*renderer, memory, lightProbes);
                node = nodes.GetRendererNodeCount() > next ? next : kNoNode;
            }
            else if (draw.mesh != 0)
                node = PrepareMesh(draw, *material, nodes, memory);
        }
        // Draws with nothing to show get an entry too, because GetNode and the view changes above
        // rely on matching indices.
        m_Nodes.push_back(node);
    }
}

uint32_t CommandBufferState::PrepareMesh(const RecordedCommands::Draw& draw, const Material& material,
                                         RenderNodeQueue& nodes, RenderNodeMemory& memory) const
{
    if (draw.isInstanced && !material.GetEnableInstancingVariants())
    {
        LogStringOnce(core::Format("CommandBuffer: material '%s' cannot be used with DrawMeshInstanced because it "
                                   "doesn't enable instancing.",
                                   material.GetName()),
                      kError, material.GetInstanceID());
        return kNoNode;
    }
    Mesh* const mesh = PPtr<Mesh>(draw.mesh);
    DrawMeshData data;
    if (!mesh || !mesh->GetDrawData(data) || !data.CanBeDrawn())
        return kNoNode;
    // The local data ends with this method but the node is used later, so the node must point to
    // what KeepMesh returns.
    DrawMeshData* const kept = KeepMesh(data, memory);
    if (!kept)
        return kNoNode;
    RenderNode& node = nodes.AddNode();
    node.drawData = kept;
    node.draw = &DrawMeshNode;
    return nodes.GetRendererNodeCount() - 1;
}

// --- Textures ---

bool CommandBufferState::GetAndCheckRT(int32_t type, int32_t nameID, const char* command, Texture*& texture) const
{
    if (type == kBuiltinRTCurrentActive)
    {
        texture = RenderTexture::GetActive();
        return true;
    }
    if (type > 0 && type < int32_t(kBuiltinRTCount))
    {
        const Camera* const camera = GetRenderManager().GetCurrentCamera();
        texture = camera ? camera->GetBuiltinRenderTexture(uint32_t(type)) : nullptr;
        // The target from the options wins over the camera's own. For this type null still counts
        // as found, since it means the screen; the other built-in types need a texture.
        if (type == kBuiltinRTCameraTarget && m_CameraTarget)
            texture = m_CameraTarget;
        if (texture || type == kBuiltinRTCameraTarget)
            return true;
        LogStringOnce(core::Format("CommandBuffer: built-in render texture type %i not found while executing %s (%s)",
                                   type, m_BufferName.c_str(), command),
                      kWarning);
        return false;
    }
    const FastPropertyName name{uint32_t(nameID)};
    if (name == FastPropertyName())
        return true;
    const TemporaryRenderTexture* const found = FindTempRTPair(name);
    texture = found ? found->texture : nullptr;
    if (!found)
        LogStringOnce(core::Format("CommandBuffer: temporary render texture %s not found while executing %s (%s)",
                                   name.GetName(), m_BufferName.c_str(), command),
                      kWarning);
    return found != nullptr;
}

Texture* CommandBufferState::ResolveTexture(const RenderTargetKey& key, const char* command) const
{
    if (key.instanceID != 0)
        return PPtr<Texture>(key.instanceID);
    Texture* texture = nullptr;
    return GetAndCheckRT(key.type, key.nameID, command, texture) ? texture : nullptr;
}

// Returns a pointer into the list itself, so it must not be kept while entries are added or
// removed.
TemporaryRenderTexture* CommandBufferState::FindTempRTPair(FastPropertyName name) const
{
    for (TemporaryRenderTexture& each : m_TemporaryTextures)
        if (each.name == name)
            return &each;
    return nullptr;
}

void CommandBufferState::ReleaseTemporaryTexture(FastPropertyName name)
{
    TemporaryRenderTexture* const found = FindTempRTPair(name);
    if (!found)
        return;
    RenderBufferManager::Get()->ReleaseTempBuffer(found->texture);
    // The last entry fills the gap, so the order can change: of three textures with the same name,
    // releasing the first puts the third in front, and that one is found next.
    m_TemporaryTextures.erase_swap_back(found);
}
