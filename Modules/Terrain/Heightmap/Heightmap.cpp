#include "Modules/Terrain/Heightmap/Heightmap.h"

#include "Modules/Terrain/TerrainData.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"

#include <algorithm>
#include <bit>

Heightmap::~Heightmap()
{
    ReplacePhysicsHeightField(true);
}

// --- Life ---

/// Levels beyond this one are no terrain's.
constexpr int32_t kMaxStoredLevel = 8;

void Heightmap::CheckConsistency()
{
    int32_t levels = m_Levels;
    if (uint32_t(levels) > uint32_t(kMaxStoredLevel))
        for (levels = 0; levels < kMaxStoredLevel; ++levels)
        {
            const size_t side = size_t(PatchTree::kCells << levels) + 1;
            if (side * side >= m_Heights.size())
                break;
        }
    SetLevels(levels);

    bool hasChanged = false;
    const size_t side = size_t(m_Resolution), cells = side - 1, patches = size_t(GetPatches().GetCount());
    if (m_Heights.size() != side * side)
    {
        m_Heights.assign(side * side, 0);
        m_PrecomputedError.clear();
        DropHoles();
        hasChanged = true;
    }
    if (m_Holes.size() != cells * cells || (!m_HolesLOD.empty() && m_HolesLOD.size() != patches))
    {
        DropHoles();
        hasChanged = true;
    }
    else if (m_HolesLOD.empty())
    {
        EnsureHoles();
        UpdateHolesLOD({0, 0, m_Resolution - 1, m_Resolution - 1});
    }
    if (m_PrecomputedError.size() != patches || m_MinMaxPatchHeights.size() != 2 * patches)
    {
        m_PrecomputedError.resize(patches);
        m_MinMaxPatchHeights.resize(2 * patches);
        m_ErrorOverride.clear_dealloc();
        m_MinMaxOverride.clear_dealloc();
        UpdatePatchErrors({0, 0, m_Resolution, m_Resolution}, false);
        hasChanged = true;
    }
    if (hasChanged)
        ReportObjectChanged(&m_Owner);
}

void Heightmap::AwakeFromLoad()
{
    if (!m_HolesLOD.empty() && m_HolesLOD.back() == kNoHoles)
        DropHoles();
    ReplacePhysicsHeightField(false);
    DestroyTextures();
    if (m_EnableHolesTextureCompression)
        RequestCompressedHoles(false);
}

void Heightmap::MainThreadCleanup()
{
    DestroyTextures();
    ReplacePhysicsHeightField(true);
}

// --- Size ---

void Heightmap::SetLevels(int32_t levels)
{
    m_Levels = levels;
    m_Resolution = (PatchTree::kCells << levels) + 1;
}

Vector3f Heightmap::GetSize() const
{
    const float cells = float(std::max(m_Resolution - 1, 0));
    return {cells * m_Scale.x, m_Scale.y, cells * m_Scale.z};
}

void Heightmap::SetSize(const Vector3f& size)
{
    const float cells = float(std::max(m_Resolution - 1, 1));
    const Vector3f scale = {size.x / cells, size.y, size.z / cells};
    if (m_Scale == scale)
        return; // all that lies on the ground would touch it anew
    m_Scale = scale;
    ReplacePhysicsHeightField(false);
    ReportObjectChanged(&m_Owner);
    m_Owner.NotifyUsers(kHeightsChanged);
}

/// The levels of the smallest grid that has as many whole patches along each side. The grid has two at least.
static int32_t GetLevelsForResolution(int32_t resolution)
{
    const uint32_t patches = uint32_t(std::max(resolution / PatchTree::kSamples, 2));
    return std::bit_width(patches - 1);
}

int32_t Heightmap::GetAdjustedSize(int32_t resolution)
{
    return (PatchTree::kCells << GetLevelsForResolution(resolution)) + 1;
}

void Heightmap::SetResolution(int32_t resolution)
{
    const int32_t before = m_Resolution;
    SetLevels(GetLevelsForResolution(resolution));
    const size_t side = size_t(m_Resolution), patches = size_t(GetPatches().GetCount());
    m_Heights.clear_dealloc();
    m_Heights.resize(side * side);
    m_PrecomputedError.clear_dealloc();
    m_PrecomputedError.resize(patches);
    m_MinMaxPatchHeights.clear_dealloc();
    m_MinMaxPatchHeights.resize(2 * patches);
    m_ErrorOverride.clear_dealloc();
    m_MinMaxOverride.clear_dealloc();
    if (!m_Holes.empty() && m_Resolution != before)
        ResizeHoles(before - 1);

    ReplacePhysicsHeightField(false);
    DestroyTextures();
    m_Owner.AnnounceGroundChange({.flags = kHeightsChanged | kResolutionChanged | kHolesChanged,
                                  .heights = RectInt(0, 0, m_Resolution, m_Resolution),
                                  .holes = RectInt(0, 0, m_Resolution - 1, m_Resolution - 1)});
}

/// Old files have columns for rows.
void Heightmap::TransposeHeights()
{
    const size_t side = size_t(std::max(m_Resolution, 0));
    if (m_Heights.size() != side * side)
        return; // CheckConsistency flattens them
    for (size_t row = 0; row < side; ++row)
        for (size_t column = row + 1; column < side; ++column)
            std::swap(m_Heights[row * side + column], m_Heights[column * side + row]);
}
