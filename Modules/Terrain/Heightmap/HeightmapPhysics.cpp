#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Terrain/Heightmap/Heightmap.h"
#include "Modules/Terrain/TerrainData.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/PhysicsModuleInterface.h"

#include <algorithm>

/// The last row and column begin no cell.
PxHeightFieldSample Heightmap::GetPhysicsSample(int32_t x, int32_t z, bool withHoles) const
{
    const int32_t cells = m_Resolution - 1;
    const bool isHole = withHoles && x < cells && z < cells && IsHole(x, z);
    PxHeightFieldSample sample;
    sample.height = m_Heights[GetSampleIndex(x, z)];
    sample.materialIndex0 = sample.materialIndex1 = isHole ? PxHeightFieldMaterial::eHOLE : 0;
    sample.setTessFlag();
    return sample;
}

namespace
{
/// Rows of the physics run along z.
PxHeightFieldDesc Describe(const PxHeightFieldSample* samples, int32_t width, int32_t height)
{
    PxHeightFieldDesc description;
    description.nbRows = uint32_t(width);
    description.nbColumns = uint32_t(height);
    description.samples.data = samples;
    description.samples.stride = sizeof(PxHeightFieldSample);
    description.convexEdgeThreshold = 4;
    // With boundary edges, a ball whose centre lies exactly on a sample at the border would be nowhere after the next
    // step.
    description.flags = PxHeightFieldFlag::eNO_BOUNDARY_EDGES;
    return description;
}
} // namespace

PxHeightField* Heightmap::CreateHeightField(bool withHoles) const
{
    PhysicsModuleInterface* physics = GetPhysicsModuleInterface();
    const uint64_t side = uint64_t(std::max(m_Resolution, 0)), count = side * side;
    const bool hasRightSize =
        side >= 2 && m_Heights.size() == count && (m_Holes.empty() || m_Holes.size() == (side - 1) * (side - 1));
    if (!physics || !hasRightSize)
        return nullptr;
    auto* samples = static_cast<PxHeightFieldSample*>(
        AllocateWithLabel(count * sizeof(PxHeightFieldSample), 16, kMemTempAlloc, kMemoryFailureExpected));
    if (!samples)
    {
        LogErrorObject(m_Owner.GetInstanceID(), "Insufficient memory for allocating terrain physics data of %lld bytes",
                       static_cast<long long>(count * sizeof(PxHeightFieldSample)));
        return nullptr;
    }
    for (int32_t z = 0; z < m_Resolution; ++z)
        for (int32_t x = 0; x < m_Resolution; ++x)
            samples[uint64_t(x) * side + uint64_t(z)] = GetPhysicsSample(x, z, withHoles);
    PxHeightField* field = physics->CreateHeightField(Describe(samples, m_Resolution, m_Resolution));
    FreeWithLabel(samples, kMemTempAlloc);
    return field;
}

PxHeightField* Heightmap::GetPhysicsHeightField()
{
    if (!m_PhysicsHeightField)
        m_PhysicsHeightField = CreateHeightField(true);
    return m_PhysicsHeightField;
}

void Heightmap::ReplacePhysicsHeightField(bool isGone)
{
    if (m_PhysicsHeightField)
        std::exchange(m_PhysicsHeightField, nullptr)->release();
    IntrusiveList<HeightmapUser> users;
    users.Append(m_Users);
    while (!users.IsEmpty())
    {
        HeightmapUser& user = *users.GetFirst();
        user.m_HeightmapNode.Unlink();
        user.HeightFieldReplaced(isGone);
    }
}

void Heightmap::TellUsersOfTrees()
{
    for (HeightmapUser& user : m_Users)
        user.TreesChanged();
}

/// Updates the samples within the rectangle, and the cells that begin there.
void Heightmap::UpdatePhysicsRegion(const RectInt& samples)
{
    const int32_t firstX = std::max(samples.x, 0), endX = std::min(samples.GetRight(), m_Resolution);
    const int32_t firstZ = std::max(samples.y, 0), endZ = std::min(samples.GetBottom(), m_Resolution);
    if (!m_PhysicsHeightField || firstX >= endX || firstZ >= endZ)
        return;
    dynamic_array<PxHeightFieldSample> changed(kMemTempAlloc);
    changed.reserve(size_t(endX - firstX) * size_t(endZ - firstZ));
    for (int32_t x = firstX; x < endX; ++x)
        for (int32_t z = firstZ; z < endZ; ++z)
            changed.push_back(GetPhysicsSample(x, z, true));
    SyncBatchQueries();
    m_PhysicsHeightField->modifySamples(firstZ, firstX, Describe(changed.data(), endX - firstX, endZ - firstZ), false);
    for (HeightmapUser& user : m_Users)
        user.RefreshHeightField();
}
