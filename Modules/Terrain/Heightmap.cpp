#include "Modules/Terrain/Heightmap.h"

#include "Modules/Physics/PhysX.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/PhysicsModuleInterface.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"

#include <algorithm>

template <class TransferFunction>
void Heightmap::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(5);
    transfer.Transfer(m_Heights, "m_Heights", kMetaNotInJSON);
    transfer.Transfer(m_Holes, "m_Holes", kMetaNotInJSON);
    transfer.Transfer(m_HolesLOD, "m_HolesLOD", kMetaNotInJSON);
    transfer.Transfer(m_EnableHolesTextureCompression, "m_EnableHolesTextureCompression");
    transfer.Align();
    transfer.Transfer(m_PrecomputedError, "m_PrecomputedError", kMetaNotInJSON);
    transfer.Transfer(m_MinMaxPatchHeights, "m_MinMaxPatchHeights", kMetaNotInJSON);
    transfer.Transfer(m_Resolution, "m_Resolution");
    transfer.Transfer(m_Levels, "m_Levels");
    transfer.Transfer(m_Scale, "m_Scale");
}
template void Heightmap::Transfer(StreamedBinaryWrite&);
template void Heightmap::Transfer(StreamedBinaryRead&);
template void Heightmap::Transfer(PPtrRemapTransfer&);
template void Heightmap::Transfer(TypeTreeGenerator&);
template void Heightmap::Transfer(SafeBinaryRead&);

Heightmap::~Heightmap()
{
    ReplacePhysicsHeightField(true);
}

Vector3f Heightmap::GetSize() const
{
    const float cells = float(m_Resolution - 1);
    return {cells * m_Scale.x, m_Scale.y, cells * m_Scale.z};
}

/// Of the sample's cell. The last row and column begin none.
bool Heightmap::IsHole(int32_t x, int32_t z) const
{
    const int32_t cells = m_Resolution - 1;
    return HasHoles() && x < cells && z < cells && m_Holes[size_t(z) * size_t(cells) + size_t(x)] == 0;
}

PxHeightField* Heightmap::CreateHeightField(bool withHoles) const
{
    PhysicsModuleInterface* physics = GetPhysicsModuleInterface();
    const uint64_t side = uint64_t(std::max(m_Resolution, 0)), count = side * side;
    const bool hasRightSize =
        side >= 2 && m_Heights.size() == count && (!HasHoles() || m_Holes.size() == (side - 1) * (side - 1));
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
        {
            PxHeightFieldSample& sample = samples[uint64_t(x) * side + uint64_t(z)]; // its rows run along z
            const bool isHole = withHoles && IsHole(x, z);
            sample.height = m_Heights[uint64_t(z) * side + uint64_t(x)];
            sample.materialIndex0 = sample.materialIndex1 = isHole ? PxHeightFieldMaterial::eHOLE : 0;
            sample.setTessFlag();
        }
    PxHeightFieldDesc description;
    description.nbRows = description.nbColumns = uint32_t(side);
    description.samples.data = samples;
    description.samples.stride = sizeof(PxHeightFieldSample);
    description.convexEdgeThreshold = 4;
    PxHeightField* field = physics->CreateHeightField(description);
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
