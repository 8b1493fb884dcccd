#include "Runtime/Camera/RenderLoops/TransparentOrder.h"

#include "Runtime/Camera/RenderNode.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/Math/Float4.h"
#include "Runtime/Math/Matrix4x4f.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>
#include <utility>

namespace
{
/// One of several draws that are equally far away.
struct Draw
{
    Float4 box;     // on the screen: the lower corner, and the upper one with the opposite sign
    uint64_t age;   // of the renderer, then of its nodes
    uint32_t place; // among the sorted draws
    uint32_t group;
};

constexpr float kInfinity = INFINITY;
constexpr Float4 kEverywhere = {-kInfinity, -kInfinity, -kInfinity, -kInfinity};

/// Contains all that may be seen of the bounds, less a seam that nobody sees: neighbours that touch don't overlap.
Float4 GetBoxOnScreen(const AABB& bounds, const Matrix4x4f& worldToClip)
{
    constexpr float kSeam = 1e-4F;
    constexpr float kNearest = 1e-5F;
    Float4 center = LoadFloat4(&worldToClip.m_Data[12]), extent = {};
    for (int axis = 0; axis < 3; ++axis)
    {
        const Float4 column = LoadFloat4(&worldToClip.m_Data[4 * axis]);
        center += column * bounds.m_Center[axis];
        extent += Abs(column) * bounds.m_Extent[axis];
    }
    const float nearest = center[3] - extent[3], farthest = center[3] + extent[3];
    if (!(nearest > kNearest))
        return kEverywhere;
    const Float4 corners = Shuffle<0, 1, 4, 5>(center, -center) - Swizzle<0, 1, 0, 1>(extent);
    const Float4 box = corners / (corners < 0 ? Splat(nearest) : Splat(farthest)) + kSeam;
    return GetSetLanes(box == box) == 0xF ? box : kEverywhere;
}

bool Overlap(Float4 a, Float4 b)
{
    return GetSetLanes(a < -Swizzle<2, 3, 0, 1>(b)) == 0xF;
}

/// Remembers which draws lie where on the screen, so that only neighbours are compared.
class ScreenGrid
{
public:
    explicit ScreenGrid(const dynamic_array<Draw>& draws) : m_Draws(draws)
    {
        // The cells are about twice as long as a draw is on average.
        const float most = std::sqrt(float(draws.size()));
        for (int axis = 0; axis < 2; ++axis)
        {
            float sum = 0;
            for (const Draw& draw : draws)
                sum += std::clamp(-draw.box[axis + 2] - draw.box[axis], 0.0F, kScreenSize);
            m_CellCounts[axis] = std::max(int32_t(std::min(kScreenSize * float(draws.size()) / (2 * sum), most)), 1);
        }
        m_Heads.resize(size_t(m_CellCounts[0]) * m_CellCounts[1], kNone);
        m_Entries.reserve(draws.size() * 2);
    }

    /// Finds the turn in which the draw can come: the groups take turns, again and again, so that many of one group
    /// come together. It is none before those of all older draws that lie below this one. Add the oldest draw first.
    uint32_t Add(uint32_t index)
    {
        const Draw& draw = m_Draws[index];
        uint32_t turn = 0;
        ForEachCell(draw.box,
                    [&](int32_t& head)
                    {
                        for (int32_t i = head; i != kNone && m_Entries[i].turn >= turn; i = m_Entries[i].next)
                            if (const Draw& below = m_Draws[m_Entries[i].draw]; Overlap(below.box, draw.box))
                            {
                                turn = m_Entries[i].turn + (below.group != draw.group);
                                break; // the next ones have earlier turns, or are of the same group
                            }
                    });
        turn = TakeTurn(draw.group, turn);
        ForEachCell(draw.box,
                    [&](int32_t& head)
                    {
                        int32_t* link = &head;
                        while (*link != kNone && m_Entries[*link].turn > turn)
                            link = &m_Entries[*link].next;
                        const int32_t next = std::exchange(*link, int32_t(m_Entries.size()));
                        m_Entries.push_back({index, turn, next});
                    });
        return turn;
    }

private:
    static constexpr float kScreenSize = 2; // in clip space
    static constexpr int32_t kNone = -1;
    static constexpr uint32_t kNoGroup = 0xFFFFFFFF;

    struct Entry
    {
        uint32_t draw;
        uint32_t turn;
        int32_t next; // in the same cell: one that has its turn no later
    };

    uint32_t TakeTurn(uint32_t group, uint32_t earliest)
    {
        constexpr uint32_t kCycle = 32; // a power of 2
        uint32_t turn = earliest + (group - earliest) % kCycle;
        while (turn < m_Groups.size() && m_Groups[turn] != group && m_Groups[turn] != kNoGroup)
            turn += kCycle;
        if (turn >= m_Groups.size())
            m_Groups.resize(turn + 1, kNoGroup);
        m_Groups[turn] = group;
        return turn;
    }

    int32_t GetCell(float place, int axis) const
    {
        const float cell = (place / kScreenSize + 0.5F) * float(m_CellCounts[axis]);
        return cell > 0 ? int32_t(std::min(cell, float(m_CellCounts[axis] - 1))) : 0;
    }
    template <class Function>
    void ForEachCell(Float4 box, Function function)
    {
        const int32_t firstX = GetCell(box[0], 0), lastX = GetCell(-box[2], 0), lastY = GetCell(-box[3], 1);
        for (int32_t y = GetCell(box[1], 1); y <= lastY; ++y)
            for (int32_t x = firstX; x <= lastX; ++x)
                function(m_Heads[size_t(y) * m_CellCounts[0] + x]);
    }

    const dynamic_array<Draw>& m_Draws;
    int32_t m_CellCounts[2];
    dynamic_array<int32_t> m_Heads{kMemTempAlloc};
    dynamic_array<Entry> m_Entries{kMemTempAlloc};
    dynamic_array<uint32_t> m_Groups{kMemTempAlloc}; // by turn: the group that has it for itself
};

/// Brings draws that are sorted by their groups into an order that shows the newest on top.
void SortByAge(std::span<uint32_t> order, dynamic_array<Draw>& draws)
{
    std::ranges::sort(draws,
                      [](const Draw& a, const Draw& b) { return a.age != b.age ? a.age < b.age : a.place < b.place; });
    ScreenGrid grid(draws);
    dynamic_array<uint32_t> turns(kMemTempAlloc), ends(kMemTempAlloc);
    turns.resize_uninitialized(draws.size());
    for (uint32_t i = 0; i < draws.size(); ++i)
    {
        const uint32_t turn = grid.Add(i);
        turns[draws[i].place] = turn;
        if (turn + 2 > ends.size())
            ends.resize(turn + 2, 0);
        ++ends[turn + 1];
    }
    std::partial_sum(ends.begin(), ends.end(), ends.begin());
    const dynamic_array<uint32_t> unsorted(order.data(), order.data() + order.size(), kMemTempAlloc);
    for (size_t i = 0; i < unsorted.size(); ++i)
        order[ends[turns[i]]++] = unsorted[i];
}
} // namespace

dynamic_array<uint32_t> SortTransparentDraws(const dynamic_array<DrawOrderKey>& keys,
                                             const dynamic_array<uint32_t>& nodes, const RenderNodeQueue& queue,
                                             const Matrix4x4f& worldToClip)
{
    dynamic_array<uint32_t> order = DrawOrderKey::Sort(keys);
    if (std::ranges::all_of(keys, [&](const DrawOrderKey& key) { return key.IsInGroupOf(keys[0]); }))
        return order;
    dynamic_array<Draw> draws(kMemTempAlloc);
    for (size_t first = 0; first < order.size(); first += draws.size())
    {
        draws.clear();
        uint32_t group = 0;
        for (size_t i = first; i < order.size() && keys[order[i]].IsAsFarAwayAs(keys[order[first]]); ++i)
        {
            group += i > first && !keys[order[i]].IsInGroupOf(keys[order[i - 1]]);
            draws.push_back({kEverywhere, nodes[order[i]], uint32_t(i - first), group});
        }
        if (group == 0)
            continue;
        for (Draw& draw : draws)
        {
            const auto nodeIndex = uint32_t(draw.age);
            const RenderNode& node = queue.GetNode(nodeIndex);
            draw.age |= uint64_t(GetAgeRank(node, nodeIndex)) << 32;
            draw.box = GetBoxOnScreen(node.worldBounds, worldToClip);
        }
        SortByAge({order.begin() + first, draws.size()}, draws);
    }
    return order;
}
