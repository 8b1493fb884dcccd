// Where a mesh ends, and how its texture is spread.

#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshUVDistribution.h"
#include "Runtime/Logging/LogEntry.h"

// Keeps the box around the whole mesh and those around its parts in step with the vertices, and
// holds a measure of texture spread for each UV set. RecalculateBounds() rebuilds all boxes, while
// RecalculateSubMeshBounds() redoes one part and touches the mesh's box only if the part reaches
// out of it. Changes to the mesh's box are announced through NotifyBoundsChanged(), unless the
// caller asks for a silent edit.
void Mesh::SetBounds(const AABB& bounds)
{
    m_LocalAABB = bounds;
    NotifyBoundsChanged();
}

void Mesh::RecalculateBounds(uint32_t options)
{
    SharedMeshData& data = UnshareMeshData();
    const VertexData& vertices = data.vertices;
    const ChannelInfo& position = vertices.GetChannel(kChannelPosition);
    MinMaxAABB box;
    if (vertices.GetVertexCount() != 0 && vertices.GetData())
    {
        // Positions are read as three floats, so other formats only cause a warning. The box then
        // stays as it was created and still replaces the old bounds.
        if (position.format == kVertexFloat && position.dimension >= 3)
        {
            const auto positions = vertices.GetChannelData<Vector3f>(kChannelPosition);
            box = CalculateBounds(positions, vertices.GetVertexCount());
            // Each delta is added by itself to the resting position, so the box covers every frame
            // at its full displacement.
            if (!data.blendShapes.IsEmpty())
                for (const BlendShapeVertex& moved : data.blendShapes.vertices)
                    box.Encapsulate(positions[moved.index] + moved.vertex);
        }
        else
            LogWarningObject(GetInstanceID(),
                             "Can't recalculate bounds of a mesh that does not have Float3 position format");
    }
    m_LocalAABB = box.ToAABB();
    for (uint32_t i = 0; i < GetSubMeshCount(); ++i)
        data.RecalculateSubMeshBounds(i, GetInstanceID());
    if (!(options & kMeshEditSilent))
        NotifyBoundsChanged();
}

static MinMaxAABB GetBoundsOfParts(const SharedMeshData& data)
{
    // A zero box marks a part without bounds. Including it would stretch the result to the origin.
    MinMaxAABB whole;
    for (const SubMesh& part : data.subMeshes)
        if (part.localAABB != AABB::kZero)
            whole.Encapsulate(MinMaxAABB(part.localAABB));
    return whole;
}

void Mesh::RecalculateSubMeshBounds(uint32_t subMesh, uint32_t options)
{
    // A silent edit updates the part alone and leaves the box of the mesh as it is.
    if (options & kMeshEditSilent)
        return m_SharedData->RecalculateSubMeshBounds(subMesh, GetInstanceID());
    // Must be taken before the next line overwrites the box of the part.
    const AABB before = GetBoundsOfParts(*m_SharedData).ToAABB();
    m_SharedData->RecalculateSubMeshBounds(subMesh, GetInstanceID());

    // The mesh reaches at least as far as its parts, or they would vanish with it at the edge of the picture.
    const AABB& part = m_SharedData->subMeshes[subMesh].localAABB;
    if (m_LocalAABB == AABB::kZero)
        m_LocalAABB = part;
    else if (!part.IsInside(m_LocalAABB) && part != AABB::kZero)
    {
        // One that travels takes its bounds along. Wider ones, as scripts set them, stay.
        const float rounding = 0.00001F * (Magnitude(before.GetCenter()) + Magnitude(before.GetExtent()));
        // If the parts spanned 0 to 1 on an axis and so did the mesh, a single part that moves to
        // 5 to 6 gives a mesh box of 5 to 6. Had the mesh box been -10 to 2, it would differ from
        // the old parts and grow to -10 to 6.
        MinMaxAABB whole = GetBoundsOfParts(*m_SharedData);
        if (!CompareApproximately(m_LocalAABB.GetCenter(), before.GetCenter(), rounding) ||
            !CompareApproximately(m_LocalAABB.GetExtent(), before.GetExtent(), rounding))
            whole.Encapsulate(MinMaxAABB(m_LocalAABB));
        m_LocalAABB = whole.ToAABB();
    }
    NotifyBoundsChanged();
}

uint32_t Mesh::RecalculateSubMeshVertexRange(uint32_t subMesh)
{
    SharedMeshData& data = UnshareMeshData();
    data.RecalculateSubMeshVertexRange(subMesh);
    return data.subMeshes[subMesh].firstVertex;
}

// --- The spread of the texture ---

float Mesh::GetUVDistributionMetric(int32_t uvSet) const
{
    // The cast makes negative sets fail the range check as well. The fallback of 1 equals the
    // metric of a mesh that lacks the set.
    if (uint32_t(uvSet) < std::size(m_MeshMetrics))
        return m_MeshMetrics[uvSet];
    LogError("Invalid uvSetIndex %d for GetMeshMetric on %s", uvSet, GetName());
    return 1;
}

void Mesh::SetUVDistributionMetric(int32_t uvSet, float metric)
{
    // Unlike the getter, this ignores an invalid set without a log entry.
    if (uint32_t(uvSet) < std::size(m_MeshMetrics))
        m_MeshMetrics[uvSet] = metric;
}

void Mesh::RecalculateUVDistributionMetric(int32_t uvSet, float areaThreshold)
{
    if (uint32_t(uvSet) >= std::size(m_MeshMetrics))
        return LogError("Invalid uvSetIndex %d for RecalculateMeshMetric on %s", uvSet, GetName());
    const bool hasSet = m_SharedData->vertices.HasChannel(kChannelTexCoord0 + uvSet);
    m_MeshMetrics[uvSet] = hasSet ? ComputeMeshUVDistributionMetric(*this, uvSet, areaThreshold) : 1;
}

void Mesh::RecalculateUVDistributionMetrics(float areaThreshold)
{
    for (int32_t i = 0; i < 2; ++i)
        RecalculateUVDistributionMetric(i, areaThreshold);
}
