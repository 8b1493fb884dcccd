// What canvas renderers tell their canvas.

#include "Modules/UI/Canvas.h"
#include "Modules/UI/CanvasRenderer.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/ResourceIDTable.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>

static ProfilerMarker s_SyncTransform("CanvasRenderer.SyncTransform", kProfilerRender);
static ProfilerMarker s_SyncWorldRect("CanvasRenderer.SyncWorldRect", kProfilerRender);
static ProfilerMarker s_SyncClipRect("CanvasRenderer.SyncClipRect", kProfilerRender);

// Attaches the push or pop handle to the canvas's list. What the canvas already knows is kept;
// otherwise the renderer is marked dirty, so that SyncDirtyState tells everything again.
void CanvasRenderer::AddHandle(Canvas& canvas, bool isPop, dynamic_array<CanvasRendererHandle*>& handles)
{
    CanvasBatchData& data = canvas.GetBatchData();
    CanvasRendererHandle& handle = isPop ? m_Pop : m_Push;
    if (handle.batchData != &data)
        CanvasBatchData::RemoveInstruction(handle);
    handles.push_back(&handle);
    // Has to be found out before the next two statements, which change the canvas and clear
    // m_MustRetell.
    const bool isUpToDate = handle.IsAttached() && !handle.isHidden && m_Canvas == &canvas && !m_MustRetell &&
                            !(data.flags & CanvasBatchData::kRetell);
    ChangeCanvas(&canvas);
    m_MustRetell = false;
    if (!isUpToDate)
        MarkDirty(~uint32_t(kDirtyWhileInactive));
    // The contributions already count the geometry twice if there is a pop instruction, see
    // UpdateGeometryTotals. Adding them for the pop handle too would count it four times.
    if (isPop)
        return;
    data.vertexTotal += m_VertexContribution;
    data.indexTotal += m_IndexContribution;
}

static void SetFlag(CanvasRenderInstruction& instruction, CanvasRenderInstruction::Flags flag, bool isSet)
{
    instruction.flags = uint8_t(isSet ? instruction.flags | flag : instruction.flags & ~flag);
}

// Passes on what the dirty flags name, to the push instruction and, if attached, the pop
// instruction. The flags are cleared only after both, because SyncInstruction reads them for each.
void CanvasRenderer::SyncDirtyState()
{
    const GameObject* const gameObject = GetGameObjectPtr();
    const bool isActive = gameObject && gameObject->IsActive();
    // Returning here leaves the flags set, so that the changes aren't lost while the handle is
    // detached or hidden. An inactive object only goes on if kDirtyWhileInactive is among them.
    if (!m_Push.IsAttached() || m_Push.isHidden || m_DirtyFlags == 0 ||
        (!isActive && !(m_DirtyFlags & kDirtyWhileInactive)))
        return;
    // The matrix leaves out the root canvas's own place, so an exact comparison is enough to see
    // that nothing has moved within the canvas.
    if (m_DirtyFlags == kDirtyPlace && m_Push.instruction.toCanvas == GetToCanvas())
    {
        m_DirtyFlags = 0; // the whole canvas has moved
        return;
    }
    CanvasBatchData& data = *m_Push.batchData;
    // Changes that ask for new batches wherever the renderer lies. Flags for the transform, the
    // canvas box and clipping are not in this list, so on their own they don't mark a rebatch
    // here.
    constexpr uint32_t kAlwaysSeen = kDirtyLocalBox | kDirtyMaterials | kDirtyGeometry | kDirtyColor |
                                     kDirtyInheritedAlpha | kDirtyInstruction | kDirtyCulling | kDirtyBatches;
    if (m_DirtyFlags & kAlwaysSeen)
        data.Mark(CanvasBatchData::kRebatch);
    if (m_DirtyFlags & (kDirtyGeometry | kDirtyCulling))
        UpdateGeometryTotals();
    SyncInstruction(data.ChangeInstruction(m_Push), m_Materials[kMaterials]);
    if (m_Pop.IsAttached())
        SyncInstruction(m_Pop.batchData->ChangeInstruction(m_Pop), m_Materials[kPopMaterials]);
    m_DirtyFlags = 0;
    ReportObjectChanged(this);
}

/// Leaves out the root canvas's own place, so that the matrix stays the same to the last bit while the canvas moves.
Matrix4x4f CanvasRenderer::GetToCanvas() const
{
    const Transform* const root = &m_Canvas->GetRootCanvas().GetTransform();
    Matrix4x4f toCanvas = Matrix4x4f::identity;
    // Goes up from this object and puts each parent's matrix on the left, so that the innermost
    // one applies first. Gives the identity if the renderer sits on the root canvas itself.
    for (const Transform* level = GetGameObject().GetTransform(); level && level != root; level = level->GetParent())
    {
        Matrix4x4f toParent;
        toParent.SetTRS(level->GetLocalPosition(), level->GetLocalRotation(), level->GetLocalScale());
        toCanvas = toParent * toCanvas;
    }
    return toCanvas;
}

// Copies only the fields whose flags are set. The order matters: the matrix and the local box must
// be up to date before SyncCanvasBox combines them.
void CanvasRenderer::SyncInstruction(CanvasRenderInstruction& instruction, const dynamic_array<int32_t>& materials)
{
    if (m_DirtyFlags & kDirtyTransform)
    {
        const ProfilerMarker::AutoSample sample(s_SyncTransform);
        instruction.toCanvas = GetToCanvas();
    }
    if (m_DirtyFlags & kDirtyCulling)
    {
        SetFlag(instruction, CanvasRenderInstruction::kCulled, m_Cull);
        SetFlag(instruction, CanvasRenderInstruction::kCullTransparent, m_CullTransparentMesh);
    }
    if (m_DirtyFlags & kDirtyGeometry)
        instruction.mesh = m_MeshData;
    if (m_DirtyFlags & kDirtyLocalBox)
        instruction.localBox = m_LocalBounds;
    if (m_DirtyFlags & kDirtyCanvasBox)
        SyncCanvasBox(instruction);
    if (m_DirtyFlags & kDirtyClipping)
    {
        const ProfilerMarker::AutoSample sample(s_SyncClipRect);
        SetFlag(instruction, CanvasRenderInstruction::kRectClipping, m_HasRectClipping);
        instruction.clipRect = m_ClipRect;
        instruction.clipSoftness = m_ClippingSoftness;
    }
    if (m_DirtyFlags & kDirtyColor)
        instruction.color = m_Color;
    if (m_DirtyFlags & kDirtyInheritedAlpha)
        instruction.inheritedAlpha = GetInheritedAlpha();
    // New geometry also needs this, as the number of draws depends on the number of sub-meshes.
    if (m_DirtyFlags & (kDirtyMaterials | kDirtyGeometry))
        SyncMaterials(instruction, materials);
}

void CanvasRenderer::SyncCanvasBox(CanvasRenderInstruction& instruction) const
{
    const ProfilerMarker::AutoSample sample(s_SyncWorldRect);
    constexpr float kThinnest = 0.001F;
    // An empty box is passed on as it is, since it has no corners worth transforming.
    const MinMaxAABB box = instruction.localBox.IsEmpty()
                               ? instruction.localBox
                               : TransformMinMaxAABBCorners(instruction.localBox, instruction.toCanvas);
    instruction.canvasBox = box;
    // Both ends must lie near zero: a box from -0.0005 to 0.0005 along z counts as flat, one from
    // 0 to 0.002 does not.
    SetFlag(instruction, CanvasRenderInstruction::kInCanvasPlane,
            std::abs(box.m_Min.z) <= kThinnest && std::abs(box.m_Max.z) <= kThinnest);
}

/// Loads textures again that were only unloaded. Textures that were destroyed are replaced, since the draw would
/// otherwise keep the texture of the draw before.
void CanvasRenderer::RestoreTextures()
{
    if (IsFreedTextureID(m_MainTexture))
        TakeTexture(PPtr<Texture>(m_MainTextureAsset));
    if (IsFreedTextureID(m_AlphaTexture))
        TakeAlphaTexture(PPtr<Texture>(m_AlphaTextureAsset));
}

void CanvasRenderer::SyncMaterials(CanvasRenderInstruction& instruction, const dynamic_array<int32_t>& materials)
{
    // Must come before the texture IDs are copied below, since it may replace them.
    RestoreTextures();
    const size_t subMeshCount = m_MeshData ? m_MeshData->subMeshes.size() : 0;
    // Each draw needs a material and a sub-mesh, and must fit into the instruction's array. Three
    // materials and two sub-meshes give two draws; without a mesh there are none.
    instruction.drawCount =
        uint32_t(std::min({materials.size(), subMeshCount, size_t(CanvasRenderInstruction::kMaxDraws)}));
    std::copy_n(materials.data(), instruction.drawCount, instruction.materials);
    instruction.mainTexture = m_MainTexture;
    instruction.alphaTexture = m_AlphaTexture;
    SetFlag(instruction, CanvasRenderInstruction::kTextureSampleAdd, m_TextureSampleAdd);
    if (const Texture* const texture = PPtr<Texture>(m_MainTextureAsset)) // a font's may have grown
        instruction.mainTextureInfo = Vector4f(texture->GetTexelSizeX(), texture->GetTexelSizeY(),
                                               float(texture->GetDataWidth()), float(texture->GetDataHeight()));
}

// Replaces this renderer's share in the canvas's totals. A culled renderer or one without a mesh
// counts as nothing. Materials aren't looked at, so the share can be larger than what
// SyncMaterials lets through.
void CanvasRenderer::UpdateGeometryTotals()
{
    if (!m_Canvas)
        return;
    uint32_t vertexCount = 0, indexCount = 0;
    if (m_MeshData && !m_Cull)
    {
        const dynamic_array<SubMesh>& subMeshes = m_MeshData->subMeshes;
        // Sub-meshes behind kMaxDraws are never drawn, see SyncMaterials, so they don't count.
        for (uint32_t i = 0; i < std::min<size_t>(subMeshes.size(), CanvasRenderInstruction::kMaxDraws); ++i)
        {
            vertexCount += subMeshes[i].vertexCount;
            indexCount += subMeshes[i].indexCount;
        }
        for (uint32_t i = kChannelTexCoord0; i < kChannelTexCoord0 + 4; ++i)
            m_Canvas->RaiseTexCoordDimension(m_MeshData->vertices.GetChannel(i).dimension);
    }
    const uint32_t times = m_HasPopInstruction ? 2 : 1;
    const auto change = [](uint32_t& total, uint32_t& contribution, uint32_t count)
    {
        // Takes out the old share before adding the new one: a total of 100 with a share of 40
        // that grows to 60 becomes 120. The minimum keeps the unsigned total from wrapping below
        // zero.
        total = total - std::min(total, contribution) + count;
        contribution = count;
    };
    CanvasBatchData& data = m_Canvas->GetBatchData();
    change(data.vertexTotal, m_VertexContribution, vertexCount * times);
    change(data.indexTotal, m_IndexContribution, indexCount * times);
}
