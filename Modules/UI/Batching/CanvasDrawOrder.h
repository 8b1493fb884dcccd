#pragma once

#include "Modules/UI/Batching/SplitInstruction.h"

/// Remembers which parts of a canvas lie where, so that only neighbours are compared. A part is known by its number in
/// the order of the hierarchy.
class CanvasDepthGrid
{
public:
    /// Forgets everything, and chooses cells that suit the parts, which lie within the bounds.
    void Reset(const dynamic_array<SplitInstruction>& parts, const MinMaxAABB& bounds);
    /// Whether the cells still suit these bounds. The size of the cells only affects the speed.
    bool HasGoodCellsFor(const MinMaxAABB& bounds) const;

    /// Finds a depth at which the part covers nothing that it must not cover: at least as deep as each earlier part
    /// that it overlaps, and deeper if the two can't be drawn together.
    int32_t FindDepth(const dynamic_array<SplitInstruction>& parts, uint32_t part, int32_t least);
    void Add(const Float4& box, uint32_t part, int32_t depth);
    void Remove(const Float4& box, uint32_t part);
    /// Calls `function(part)` for all parts that the box overlaps.
    template <class Function>
    void ForEachOverlapping(const Float4& box, Function function);
    /// The number of comparisons so far.
    size_t GetStepCount() const { return m_StepCount; }

private:
    static constexpr int32_t kNone = -1;

    struct Node
    {
        Float4 box;
        uint32_t part;
        int32_t depth;
        int32_t next; // in the same cell: one that is no deeper
    };

    int32_t GetCell(float place, int axis) const;
    template <class Function>
    void ForEachCell(const Float4& box, Function function) const;
    int32_t TakeNode();

    int32_t m_CellCounts[2] = {}; // along x and y
    float m_Origin[2] = {};
    float m_CellsPerUnit[2] = {};
    dynamic_array<int32_t> m_Heads{kMemRenderer};
    dynamic_array<Node> m_Nodes{kMemRenderer};
    int32_t m_FreeNode = kNone; // the first of those that can be used again
    size_t m_StepCount = 0;
};

/// The order in which a canvas draws its parts. What can be drawn together lies next to each other, and what overlaps
/// stays in the order of the hierarchy.
///
/// It is kept from frame to frame. Only what has changed, and what lies above that, has to find its place again.
///
///     order.SetPart(7, part);
///     order.Sort(bounds);
///     for (const CanvasDrawOrder::Entry& entry : order.GetEntries())
///         Draw(order.GetPart(entry));
class CanvasDrawOrder
{
public:
    struct Entry
    {
        auto operator<=>(const Entry& other) const = default; // by the members in their order

        int32_t depth; // those of equal depth may be drawn in any order
        int32_t material;
        TextureID mainTexture;
        uint32_t part; // its number in the hierarchy
    };

    /// Changes the number of parts. New ones are not drawn until they are set.
    void Resize(size_t partCount);
    void SetPart(uint32_t number, const SplitInstruction& part);
    /// Sorts the parts. `bounds` is the box around everything that is drawn.
    void Sort(const MinMaxAABB& bounds);

    const dynamic_array<Entry>& GetEntries() const { return m_Entries; }
    const SplitInstruction& GetPart(const Entry& entry) const { return m_Parts[entry.part]; }

private:
    static constexpr int32_t kNowhere = -1;

    enum State : uint8_t
    {
        kKeepsPlace = 1, // see SplitInstruction
        kChanged = 2,
        kTouched = 4, // what lies under it has changed
        kMoved = 8    // its entry is out of date
    };

    struct Place
    {
        Float4 box = {};
        int32_t depth = kNowhere;
    };

    void BeginAnew(const MinMaxAABB& bounds);
    bool FindPlaces(size_t mostSteps);
    void FindPlace(uint32_t number, int32_t least);
    void MoveEntries();

    dynamic_array<SplitInstruction> m_Parts{kMemRenderer};
    // These have an element for each part.
    dynamic_array<uint8_t> m_States{kMemRenderer};
    dynamic_array<Place> m_Places{kMemRenderer}; // as the grid has it

    CanvasDepthGrid m_Grid;
    uint32_t m_PlacedEnd = 0; // behind the last part that has a place
    size_t m_ChangedCount = 0;
    bool m_MustBeginAnew = true; // other parts keep their place
    dynamic_array<uint32_t> m_Moved{kMemRenderer};
    dynamic_array<Entry> m_Entries{kMemRenderer};
};
