#include "Modules/UI/Batching/SplitInstruction.h"
#include "Runtime/Math/Float4.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <cmath>

static ProfilerMarker s_Sort("Canvas.Sort", kProfilerRender);

bool NeedsOtherDraw(const SplitInstruction& a, const SplitInstruction& b)
{
    constexpr float kSameRect = 1e-6F;
    constexpr uint8_t kStates = CanvasRenderInstruction::kRectClipping | CanvasRenderInstruction::kTextureSampleAdd;
    if (a.material != b.material || a.mainTexture != b.mainTexture || ((a.flags ^ b.flags) & kStates) != 0)
        return true;
    if (!(a.flags & CanvasRenderInstruction::kRectClipping))
        return false;
    const Float4 difference = Abs(LoadFloat4(&a.source->clipRect.x) - LoadFloat4(&b.source->clipRect.x));
    return GetSetLanes(difference > Splat(kSameRect)) != 0;
}

namespace
{
/// Remembers what lies where, so that only neighbours are compared. How large its cells are changes nothing but the
/// time that it takes.
class CanvasDepthGrid
{
public:
    CanvasDepthGrid(const dynamic_array<SplitInstruction>& instructions, const MinMaxAABB& bounds)
        : m_Instructions(instructions)
        , m_CellsPerAxis(std::clamp(int32_t(std::sqrt(float(instructions.size())) / 3), 1, 32))
        , m_Origin{bounds.m_Min.x, bounds.m_Min.y}
    {
        m_Heads.resize(size_t(m_CellsPerAxis) * m_CellsPerAxis, kNone);
        for (int axis = 0; axis < 2; ++axis)
            m_CellsPerUnit[axis] = float(m_CellsPerAxis) / (bounds.m_Max[axis] - bounds.m_Min[axis]);
    }

    /// In front of all that it must not cover: at least as deep as each thing that it overlaps, and deeper if the two
    /// can't be drawn together.
    int32_t Add(uint32_t instruction)
    {
        const MinMaxAABB& box = m_Instructions[instruction].source->canvasBox;
        const Float4 low = {box.m_Min.x, box.m_Min.y, -box.m_Max.x, -box.m_Max.y};
        const Float4 high = {box.m_Max.x, box.m_Max.y, -box.m_Min.x, -box.m_Min.y};
        const Cells cells = {GetCell(box.m_Min.x, 0), GetCell(box.m_Max.x, 0), GetCell(box.m_Min.y, 1),
                             GetCell(box.m_Max.y, 1)};
        int32_t depth = 0;
        ForEachCell(cells,
                    [&](int32_t head)
                    {
                        for (int32_t i = head; i != kNone && m_Nodes[i].depth >= depth; i = m_Nodes[i].next)
                        {
                            const Node& other = m_Nodes[i];
                            if (GetSetLanes(other.low < high) == 0xF)
                                depth = std::max(depth,
                                                 other.depth + int32_t(NeedsOtherDraw(m_Instructions[other.instruction],
                                                                                      m_Instructions[instruction])));
                        }
                    });
        ForEachCell(cells,
                    [&](int32_t& head)
                    {
                        int32_t previous = kNone, next = head;
                        for (; next != kNone && m_Nodes[next].depth > depth; next = m_Nodes[next].next)
                            previous = next;
                        (previous == kNone ? head : m_Nodes[previous].next) = int32_t(m_Nodes.size());
                        m_Nodes.push_back({low, instruction, depth, next});
                    });
        return depth;
    }

    void Clear()
    {
        if (m_Nodes.empty())
            return;
        m_Nodes.clear();
        std::fill(m_Heads.begin(), m_Heads.end(), kNone);
    }

private:
    static constexpr int32_t kNone = -1;

    struct Node
    {
        Float4 low;
        uint32_t instruction;
        int32_t depth;
        int32_t next; // in the same cell: the next lower one
    };

    struct Cells
    {
        int32_t firstX, lastX, firstY, lastY;
    };

    /// Games produce boxes that are infinite, or no numbers.
    int32_t GetCell(float place, int axis) const
    {
        const float cell = (place - m_Origin[axis]) * m_CellsPerUnit[axis];
        return cell > 0 ? int32_t(std::min(cell, float(m_CellsPerAxis - 1))) : 0;
    }
    template <class Function>
    void ForEachCell(const Cells& cells, Function function)
    {
        for (int32_t y = cells.firstY; y <= cells.lastY; ++y)
            for (int32_t x = cells.firstX; x <= cells.lastX; ++x)
                function(m_Heads[y * m_CellsPerAxis + x]);
    }

    const dynamic_array<SplitInstruction>& m_Instructions;
    const int32_t m_CellsPerAxis;
    const float m_Origin[2];
    float m_CellsPerUnit[2];
    dynamic_array<int32_t> m_Heads{kMemTempJobAlloc};
    dynamic_array<Node> m_Nodes{kMemTempJobAlloc};
};

/// For each instruction: those of equal depth may be drawn in any order. Returns how many there are.
int32_t FindDepths(const dynamic_array<SplitInstruction>& instructions, const MinMaxAABB& bounds,
                   dynamic_array<int32_t>& depths)
{
    CanvasDepthGrid grid(instructions, bounds);
    int32_t base = 0, end = 0; // of the instructions since the last one that keeps its place
    for (uint32_t i = 0; i < instructions.size(); ++i)
    {
        if (instructions[i].IsSortable())
        {
            depths[i] = base + grid.Add(i);
            end = std::max(end, depths[i] + 1);
            continue;
        }
        depths[i] = end++;
        base = end;
        grid.Clear();
    }
    return end;
}
} // namespace

void SortSplitInstructions(dynamic_array<SplitInstruction>& instructions, const MinMaxAABB& bounds)
{
    const ProfilerMarker::AutoSample sample(s_Sort);
    dynamic_array<int32_t> depths(kMemTempJobAlloc);
    depths.resize_uninitialized(instructions.size());
    const int32_t depthCount = FindDepths(instructions, bounds, depths);

    // By depth
    struct Key
    {
        bool operator<(const Key& other) const
        {
            return material != other.material ? material < other.material : mainTexture < other.mainTexture;
        }

        int32_t material;
        TextureID mainTexture;
        uint32_t instruction;
    };
    dynamic_array<uint32_t> ends(kMemTempJobAlloc);
    ends.resize(size_t(depthCount) + 1, 0);
    for (const int32_t depth : depths)
        ++ends[depth + 1];
    for (int32_t depth = 0; depth < depthCount; ++depth)
        ends[depth + 1] += ends[depth];
    dynamic_array<Key> keys(kMemTempJobAlloc);
    keys.resize_uninitialized(instructions.size());
    for (uint32_t i = 0; i < instructions.size(); ++i)
        keys[ends[depths[i]]++] = {instructions[i].material, instructions[i].mainTexture, i};

    // Then by what separates draws, else in their order. Each end has moved to where the next depth begins.
    Key* first = keys.begin();
    for (int32_t depth = 0; depth < depthCount; ++depth)
    {
        Key* const end = keys.begin() + ends[depth];
        if (!std::is_sorted(first, end))
            std::stable_sort(first, end);
        first = end;
    }
    dynamic_array<SplitInstruction> sorted(kMemTempJobAlloc);
    sorted.reserve(instructions.size());
    for (const Key& key : keys)
        sorted.push_back(instructions[key.instruction]);
    instructions.swap(sorted);
}
