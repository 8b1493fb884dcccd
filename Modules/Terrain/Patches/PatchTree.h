#pragma once

#include <cstdint>

/// A patch of a terrain's ground: 16 by 16 cells, whose corners lie 2^level samples apart.
struct PatchPlace
{
    int32_t x = 0; ///< in patches of its level
    int32_t y = 0;
    int32_t level = 0; ///< 0 is the finest

    bool operator==(const PatchPlace&) const = default;
};

/// The patches of all levels, each of which is as large as four of the level below; the last level has one. Tables with
/// an entry for each begin with the finest level, row after row:
///
///     errors[tree.GetIndex({x, y, level})]
class PatchTree
{
public:
    static constexpr int32_t kCells = 16; ///< along each side of a patch
    static constexpr int32_t kSamples = kCells + 1;
    static constexpr uint32_t kVertexCount = kSamples * kSamples;

    explicit constexpr PatchTree(int32_t lastLevel) : m_LastLevel(lastLevel) {}

    constexpr int32_t GetLastLevel() const { return m_LastLevel; }
    constexpr PatchPlace GetRoot() const { return {0, 0, m_LastLevel}; }
    /// The number of patches along each side.
    constexpr int32_t GetSide(int32_t level) const { return 1 << (m_LastLevel - level); }
    constexpr int32_t GetCount() const { return GetFirst(m_LastLevel) + 1; }
    constexpr int32_t GetIndex(const PatchPlace& patch) const
    {
        return GetFirst(patch.level) + patch.x + GetSide(patch.level) * patch.y;
    }
    constexpr PatchPlace GetPlace(int32_t index) const
    {
        int32_t level = 0;
        for (; index >= GetSide(level) * GetSide(level); ++level)
            index -= GetSide(level) * GetSide(level);
        return {index % GetSide(level), index / GetSide(level), level};
    }
    static constexpr PatchPlace GetChild(const PatchPlace& patch, int32_t child)
    {
        return {2 * patch.x + (child & 1), 2 * patch.y + (child >> 1), patch.level - 1};
    }

private:
    /// The number of patches in all finer levels.
    constexpr int32_t GetFirst(int32_t level) const
    {
        return int32_t(((int64_t(4) << 2 * m_LastLevel) - (int64_t(4) << 2 * (m_LastLevel - level))) / 3);
    }

    int32_t m_LastLevel;
};
static_assert(PatchTree(5).GetCount() == 1365 && PatchTree(0).GetCount() == 1);
