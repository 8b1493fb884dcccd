#include "Modules/Terrain/Heightmap/Heightmap.h"
#include "Modules/Terrain/TerrainData.h"

#include <algorithm>

constexpr uint8_t kHole = 0, kSolid = 255; // any other number is solid, too

// --- Asking ---

bool Heightmap::HasHoles() const
{
    return !m_Holes.empty() && (m_HolesLOD.empty() || m_HolesLOD.back() != kNoHoles);
}

bool Heightmap::IsHoleAt(float x, float z) const
{
    const float cells = float(m_Resolution - 1);
    const auto getCell = [cells](float place) { return place > 0 ? int32_t(std::min(place * cells, cells - 1)) : 0; };
    return !m_Holes.empty() && IsHole(getCell(x), getCell(z));
}

Heightmap::HoleSummary Heightmap::GetHolesLODValue(const PatchPlace& patch) const
{
    return m_HolesLOD.empty() ? kNoHoles : HoleSummary(m_HolesLOD[size_t(GetPatches().GetIndex(patch))]);
}

int32_t Heightmap::CountSolidCellsInPatch(int32_t x, int32_t y) const
{
    constexpr int32_t kCells = PatchTree::kCells;
    if (m_Holes.empty())
        return kCells * kCells;
    const int32_t last = GetPatches().GetSide(0) - 1;
    x = std::clamp(x, 0, last);
    y = std::clamp(y, 0, last);
    int32_t count = 0;
    for (int32_t row = 0; row < kCells; ++row)
    {
        const uint8_t* cells = &m_Holes[GetCellIndex(x * kCells, y * kCells + row)];
        count += int32_t(std::count_if(cells, cells + kCells, [](uint8_t cell) { return cell != kHole; }));
    }
    return count;
}

// --- The summary of each patch ---

/// Sums up the holes of a patch. A larger patch takes them from the four below it, whose summaries must be known
/// already.
Heightmap::HoleSummary Heightmap::ComputeHoleSummary(const PatchPlace& patch) const
{
    if (patch.level == 0)
    {
        const int32_t solid = CountSolidCellsInPatch(patch.x, patch.y);
        return solid == 0 ? kAllHoles : solid == PatchTree::kCells * PatchTree::kCells ? kNoHoles : kSomeHoles;
    }
    uint32_t summary = 0;
    for (int32_t i = 0; i < 4; ++i)
    {
        const HoleSummary child = GetHolesLODValue(PatchTree::GetChild(patch, i));
        if (child == kHolesDirty)
            return kHolesDirty;
        summary |= child;
    }
    return HoleSummary(summary);
}

template <class Function>
void Heightmap::ForEachPatchWithCells(const RectInt& cells, Function function) const
{
    const int32_t last = m_Resolution - 2;
    const auto getPatch = [&](int32_t cell, int32_t level)
    { return std::clamp(cell, 0, last) / (PatchTree::kCells << level); };
    for (int32_t level = 0; level <= m_Levels; ++level)
        for (int32_t y = getPatch(cells.y, level); y <= getPatch(cells.GetBottom() - 1, level); ++y)
            for (int32_t x = getPatch(cells.x, level); x <= getPatch(cells.GetRight() - 1, level); ++x)
                function(PatchPlace{x, y, level});
}

void Heightmap::UpdateHolesLOD(const RectInt& cells)
{
    ForEachPatchWithCells(cells, [&](const PatchPlace& patch)
                          { m_HolesLOD[size_t(GetPatches().GetIndex(patch))] = ComputeHoleSummary(patch); });
}

void Heightmap::MarkHolesDirty(const RectInt& cells)
{
    ForEachPatchWithCells(cells, [&](const PatchPlace& patch)
                          { m_HolesLOD[size_t(GetPatches().GetIndex(patch))] = kHolesDirty; });
}

// --- Changing ---

/// Makes sure that there are holes to be set. All new cells are solid.
void Heightmap::EnsureHoles()
{
    const size_t cells = size_t(m_Resolution - 1);
    m_Holes.resize(cells * cells, kSolid);
    m_Holes.shrink_to_fit();
    m_HolesLOD.resize(size_t(GetPatches().GetCount()), kNoHoles);
    m_HolesLOD.shrink_to_fit();
}

/// Each cell stays where it is.
void Heightmap::ResizeHoles(int32_t oldCells)
{
    const dynamic_array<uint8_t> old = std::move(m_Holes);
    DropHoles();
    EnsureHoles();
    const int32_t cells = m_Resolution - 1, common = std::min(cells, oldCells);
    for (int32_t row = 0; row < common; ++row)
        std::copy_n(&old[size_t(row) * size_t(oldCells)], common, &m_Holes[GetCellIndex(0, row)]);
    UpdateHolesLOD({0, 0, cells, cells});
}

void Heightmap::DropHoles()
{
    m_Holes.clear_dealloc();
    m_HolesLOD.clear_dealloc();
}

void Heightmap::SetHoles(const RectInt& cells, const bool* solid, bool delayLOD)
{
    if (m_Holes.empty())
        EnsureHoles();
    if (m_AreHolesAwaitingReadback) // the texture goes, and with it what was painted there
        ReadPendingHoles(GetPatchesWithDirtyHoles().area);
    for (int32_t row = 0; row < cells.height; ++row)
        for (int32_t column = 0; column < cells.width; ++column)
        {
            const size_t index = GetCellIndex(cells.x + column, cells.y + row);
            m_Holes[std::min(index, m_Holes.size() - 1)] = *solid++ ? kSolid : kHole;
        }
    UpdatePhysicsRegion(cells);
    if (delayLOD)
        MarkHolesDirty(cells);
    else
        UpdateHolesLOD(cells);
    DestroyHolesTextures();
    m_Owner.AnnounceGroundChange(
        {.flags = delayLOD ? kHolesChangedLodDeferred : kHolesChanged, .holes = cells, .isSynched = !delayLOD});
}

void Heightmap::DirtyHolesRegion(const RectInt& cells, bool delayed)
{
    if (m_Holes.empty())
        EnsureHoles();
    MarkHolesDirty(cells);
    m_AreHolesAwaitingReadback = true;
    if (delayed)
        m_Owner.AnnounceGroundChange({.flags = kHolesChangedLodDeferred, .holes = cells, .isSynched = false});
    else
        SyncHoles();
}

void Heightmap::SyncHoles()
{
    const DirtyPatches dirty = GetPatchesWithDirtyHoles();
    if (dirty.places.empty())
        return;
    if (m_AreHolesAwaitingReadback)
        ReadPendingHoles(dirty.area);
    for (const PatchPlace& patch : dirty.places)
        m_HolesLOD[size_t(GetPatches().GetIndex(patch))] = ComputeHoleSummary(patch);
    m_Owner.AnnounceGroundChange({.flags = kHolesChanged, .holes = dirty.area});
}

/// Reads what was painted on the texture. The summaries aren't known afterwards.
void Heightmap::ReadPendingHoles(const RectInt& cells)
{
    ReadbackHolesRegion(cells);
    UpdatePhysicsRegion(cells);
    m_AreHolesAwaitingReadback = false;
}
