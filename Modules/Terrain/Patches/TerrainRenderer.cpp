#include "Modules/Terrain/Patches/TerrainRenderer.h"

#include "Modules/Terrain/TerrainData.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/GfxDevice/VertexFormat.h"
#include "Runtime/Graphics/RenderBufferManager.h"

#include <cmath>
#include <utility>

namespace
{
/// A vertex in the layout that the device reads.
struct PatchVertex
{
    Vector3f position;
    Vector3f normal;
    Vector2f uv;
};
} // namespace

TerrainRenderer::TerrainRenderer(int32_t terrainDataID, TerrainPatchGeometry* sharedGeometry, const Vector3f& position)
    : SharedObject(kMemTerrain), m_TerrainDataID(terrainDataID), m_SharedGeometry(sharedGeometry), m_Position(position)
{
    BuildPatchTable();
}

TerrainRenderer::~TerrainRenderer()
{
    ReleaseGfxResources();
}

Matrix4x4f TerrainRenderer::GetLocalToWorld() const
{
    Matrix4x4f matrix = Matrix4x4f::identity;
    matrix.SetTranslate(m_Position);
    return matrix;
}

TerrainData* TerrainRenderer::GetTerrainData() const
{
    return static_cast<TerrainData*>(Object::FindLoaded(m_TerrainDataID));
}

// --- The patches ---

void TerrainRenderer::SetPatchBounds(QuadTreeNode& patch, const Heightmap& heightmap) const
{
    patch.bounds = heightmap.GetPatchBounds(patch.place);
    patch.bounds.m_Center += m_Position;
    if (std::isinf(patch.error)) // not measured yet: its heights may be any
    {
        const float halfHeight = heightmap.GetScale().y * 0.5F;
        patch.bounds.m_Center.y = m_Position.y + halfHeight;
        patch.bounds.m_Extent.y = halfHeight;
    }
}

void TerrainRenderer::BuildPatchTable()
{
    const TerrainData* data = GetTerrainData();
    if (!data || data->GetHeightmap().GetResolution() == 0)
        return;
    const Heightmap& heightmap = data->GetHeightmap();
    m_Levels = heightmap.GetPatches().GetLastLevel();
    m_Patches.resize(size_t(GetTree().GetCount()));
    m_Patches.shrink_to_fit();
    QuadTreeNode* patch = m_Patches.begin();
    for (int32_t level = 0; level <= m_Levels; ++level)
        for (int32_t y = 0; y < GetTree().GetSide(level); ++y)
            for (int32_t x = 0; x < GetTree().GetSide(level); ++x, ++patch)
            {
                patch->place = {x, y, level};
                patch->error = heightmap.GetPatchError(patch->place) * heightmap.GetScale().y;
                patch->holes = heightmap.GetHolesLODValue(patch->place);
                SetPatchBounds(*patch, heightmap);
            }
}

void TerrainRenderer::SetPosition(const Vector3f& position)
{
    if (m_Position == position)
        return;
    m_Position = position;
    if (const TerrainData* data = GetTerrainData();
        data && data->GetHeightmap().GetPatches().GetLastLevel() == m_Levels)
        for (QuadTreeNode& patch : m_Patches)
            SetPatchBounds(patch, data->GetHeightmap());
}

void TerrainRenderer::ReloadPatchTable()
{
    for (QuadTreeNode& patch : m_Patches)
    {
        RetireBuffers(patch);
        patch.state = patch.previousState = QuadTreeNode::kNotDrawn;
    }
    BuildPatchTable();
}

void TerrainRenderer::RefreshPatchErrorsAndHoles()
{
    const TerrainData* data = GetTerrainData();
    if (!data || data->GetHeightmap().GetPatches().GetLastLevel() != m_Levels)
        return;
    const Heightmap& heightmap = data->GetHeightmap();
    for (QuadTreeNode& patch : m_Patches)
    {
        patch.error = heightmap.GetPatchError(patch.place) * heightmap.GetScale().y;
        if (std::isinf(patch.error))
            SetPatchBounds(patch, heightmap);
        patch.holes = heightmap.GetHolesLODValue(patch.place);
        patch.needsVertices = true;
    }
}

void TerrainRenderer::SetNeighbors(const Neighbors& neighbors)
{
    m_Neighbors = neighbors;
    if (m_LastNeighbors != neighbors)
        RefreshBorder();
    m_LastNeighbors = neighbors;
}

void TerrainRenderer::RefreshBorder()
{
    for (QuadTreeNode& patch : m_Patches)
    {
        const PatchPlace& place = patch.place;
        const int32_t last = GetTree().GetSide(place.level) - 1;
        patch.needsVertices |= place.x == 0 || place.y == 0 || place.x == last || place.y == last;
    }
}

// --- Their buffers ---

void TerrainRenderer::RetireBuffers(QuadTreeNode& patch)
{
    if (patch.vertexBuffer)
        m_RetiredBuffers.push_back({m_Frame, std::exchange(patch.vertexBuffer, nullptr)});
    patch.indexBuffer = nullptr;
    patch.edges = QuadTreeNode::kNoEdges;
    patch.needsVertices = patch.needsIndices = false;
}

void TerrainRenderer::PreparePatchBuffers(QuadTreeNode& patch)
{
    if (patch.needsVertices && patch.vertexBuffer)
        m_RetiredBuffers.push_back({m_Frame, std::exchange(patch.vertexBuffer, nullptr)});
    if (!patch.vertexBuffer)
        CreatePatchVertexBuffer(patch);
    patch.needsVertices = false;
    if (patch.needsIndices || !patch.indexBuffer)
        patch.indexBuffer = GetIndexBuffer(patch.edges);
    patch.needsIndices = false;
}

void TerrainRenderer::CreatePatchVertexBuffer(QuadTreeNode& patch)
{
    const TerrainData* data = GetTerrainData();
    if (!data)
        return;
    GfxDevice& device = *GetGfxDevice();
    if (!m_RetiredBuffers.empty() && m_RetiredBuffers.front().frame < m_Frame)
    {
        patch.vertexBuffer = m_RetiredBuffers.front().buffer;
        m_RetiredBuffers.erase(m_RetiredBuffers.begin());
    }
    else
    {
        GfxBufferDesc desc = {PatchTree::kVertexCount * sizeof(PatchVertex), sizeof(PatchVertex), kGfxBufferVertex,
                              kGfxBufferModeDiscard};
        desc.id = AllocateGfxResourceID();
        patch.vertexBuffer = device.CreateBuffer(desc);
    }
    PatchVertex vertices[PatchTree::kVertexCount];
    constexpr size_t kStride = sizeof(PatchVertex);
    data->GetHeightmap().FillPatchVertices(
        {{&vertices->position, kStride}, {&vertices->normal, kStride}, {&vertices->uv, kStride}}, patch.place, this);
    device.UpdateBuffer(patch.vertexBuffer, vertices, 0);
}

GfxBuffer* TerrainRenderer::GetIndexBuffer(uint32_t edges)
{
    GfxBuffer*& buffer = m_IndexBuffers[edges & kAllPatchEdges];
    if (!buffer)
    {
        const std::span<const uint16_t> indices = GetPatchIndices(edges);
        GfxBufferDesc desc = {indices.size_bytes(), sizeof(uint16_t), kGfxBufferIndex};
        desc.id = AllocateGfxResourceID();
        buffer = GetGfxDevice()->CreateAndInitBuffer(desc, indices.data());
    }
    return buffer;
}

const VertexFormat& TerrainRenderer::GetVertexFormat()
{
    if (!m_VertexFormat)
    {
        VertexChannelLayout layout;
        [[maybe_unused]] const uint32_t size = BuildSingleStreamChannels(
            layout, 1 << kChannelPosition | 1 << kChannelNormal | 1 << kChannelTexCoord0, 1 << (kChannelTexCoord0 + 1));
        m_VertexFormat = GetMeshVertexFormatManager().GetVertexFormat(layout);
    }
    return *m_VertexFormat;
}

void TerrainRenderer::ReleaseGfxResources()
{
    for (QuadTreeNode& patch : m_Patches)
    {
        RetireBuffers(patch);
        patch.needsVertices = patch.needsIndices = true;
    }
    for (const RetiredBuffer& retired : m_RetiredBuffers)
        RenderBufferManager::ReleaseGraphicsBufferDeferred(retired.buffer);
    m_RetiredBuffers.clear_dealloc();
    for (GfxBuffer*& buffer : m_IndexBuffers)
        RenderBufferManager::ReleaseGraphicsBufferDeferred(std::exchange(buffer, nullptr));
    m_VertexFormat = nullptr;
}
