/*
 * Sorts the drawn parts of a canvas so that those which can share a draw come together, without a
 * part slipping below one that it covers. SetPart marks what has changed; Sort then gives changed
 * parts a depth, with a grid that finds the parts beneath them, and merges them into the sorted
 * entries. A depth depends only on parts with lower numbers, so one pass in ascending order
 * settles all of them. When too much has changed, Sort drops the grid and the entries and starts
 * over.
 */
#include "Modules/UI/Batching/CanvasDrawOrder.h"

#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <cmath>
#include <numeric>

static ProfilerMarker s_Sort("Canvas.Sort", kProfilerRender);

// Clip rectangles matter only when clipping is on. By then both flags are known to be equal, so
// looking at one part is enough. A single edge that is off by more than the tolerance makes the
// rectangles differ.
bool NeedsOtherDraw(const SplitInstruction& a, const SplitInstruction& b)
{
    constexpr float kSameRect = 1e-6F;
    constexpr uint8_t kStates = CanvasRenderInstruction::kRectClipping | CanvasRenderInstruction::kTextureSampleAdd;
    if (a.material != b.material || a.mainTexture != b.mainTexture || ((a.flags ^ b.flags) & kStates) != 0)
        return true;
    if (!(a.flags & CanvasRenderInstruction::kRectClipping))
        return false;
    const Float4 difference = Abs(LoadFloat4(&a.clipRect.x) - LoadFloat4(&b.clipRect.x));
    return GetSetLanes(difference > Splat(kSameRect)) != 0;
}

// --- The grid ---

static bool Overlap(const Float4& a, const Float4& b)
{
    // With the maxima negated, this checks a.min < b.max and a.max > b.min on both axes at once.
    // Boxes that merely touch don't overlap: for 0 to 10 and 10 to 20, one lane compares -10 <
    // -10. NaN fails the comparison, too.
    return GetSetLanes(a < -Swizzle<2, 3, 0, 1>(b)) == 0xF;
}

/// How many cells along an axis are twice as long as a part is on average: a long list has many rows, but no columns.
static float CountCells(const dynamic_array<SplitInstruction>& parts, int axis, float extent)
{
    // For 100 rows of height 10 in an extent of 1000, the sum is 1000 and the result 1000 * 100 /
    // 2000 = 50 cells. Parts as wide as the extent give 0.5, which Reset raises to 1. An infinite
    // or NaN size counts as the extent.
    float sum = 0;
    size_t count = 0;
    for (const SplitInstruction& part : parts)
        if (part.IsDrawn())
        {
            sum += std::min(extent, -part.box[axis + 2] - part.box[axis]);
            ++count;
        }
    return extent * float(count) / (2 * sum);
}

void CanvasDepthGrid::Reset(const dynamic_array<SplitInstruction>& parts, const MinMaxAABB& bounds)
{
    // There is at most one cell for four parts. Where both axes together want more, each is cut by
    // the same factor: 400 parts allow 100 cells, so 50 by 50 is divided by the root of 25 and
    // becomes 10 by 10.
    const float most = std::max(float(parts.size()) / 4, 1.0F);
    float counts[2];
    for (int axis = 0; axis < 2; ++axis)
    {
        const float extent = bounds.m_Max[axis] - bounds.m_Min[axis];
        counts[axis] = std::min(most, std::max(1.0F, CountCells(parts, axis, extent))); // in this order, NaN becomes 1
    }
    const float excess = std::sqrt(std::max(counts[0] * counts[1] / most, 1.0F));
    for (int axis = 0; axis < 2; ++axis)
    {
        m_CellCounts[axis] = std::max(int32_t(counts[axis] / excess), 1);
        m_Origin[axis] = bounds.m_Min[axis];
        m_CellsPerUnit[axis] = float(m_CellCounts[axis]) / (bounds.m_Max[axis] - bounds.m_Min[axis]);
    }
    m_Heads.clear();
    m_Heads.resize(size_t(m_CellCounts[0]) * m_CellCounts[1], kNone);
    m_Nodes.clear();
    m_FreeNode = kNone;
}

// Accepts bounds from half to twice the size that the grid was made for. Their position doesn't
// matter, as GetCell puts what lies outside into the cells at the edge. The test is negated so
// that NaN leads to a new grid.
bool CanvasDepthGrid::HasGoodCellsFor(const MinMaxAABB& bounds) const
{
    for (int axis = 0; axis < 2; ++axis)
        if (const float cells = (bounds.m_Max[axis] - bounds.m_Min[axis]) * m_CellsPerUnit[axis];
            !(cells >= float(m_CellCounts[axis]) / 2 && cells <= float(m_CellCounts[axis]) * 2))
            return false;
    return true;
}

/// Games produce boxes that are infinite or NaN.
int32_t CanvasDepthGrid::GetCell(float place, int axis) const
{
    // The limit is applied before the conversion, since a float too large for an integer has no
    // defined result there. NaN isn't above 0 and ends in cell 0.
    const float cell = (place - m_Origin[axis]) * m_CellsPerUnit[axis];
    return cell > 0 ? int32_t(std::min(cell, float(m_CellCounts[axis] - 1))) : 0;
}

template <class Function>
void CanvasDepthGrid::ForEachCell(const Float4& box, Function function) const
{
    const int32_t firstX = GetCell(box[0], 0), lastX = GetCell(-box[2], 0), lastY = GetCell(-box[3], 1);
    for (int32_t y = GetCell(box[1], 1); y <= lastY; ++y)
        for (int32_t x = firstX; x <= lastX; ++x)
            function(size_t(y * m_CellCounts[0] + x));
}

// Only parts with lower numbers count, as those are drawn below. The nodes of a cell go from deep
// to shallow, so the search ends where they can't raise the depth any more. With a depth of 3
// found, another node at 3 may still raise it to 4, but one at 2 gives 3 at best.
int32_t CanvasDepthGrid::FindDepth(const dynamic_array<SplitInstruction>& parts, uint32_t part, int32_t least)
{
    const Float4 box = parts[part].box;
    int32_t depth = least;
    ForEachCell(box,
                [&](size_t cell)
                {
                    for (int32_t i = m_Heads[cell]; i != kNone && m_Nodes[i].depth >= depth; i = m_Nodes[i].next)
                    {
                        ++m_StepCount;
                        if (const Node& other = m_Nodes[i]; other.part < part && Overlap(other.box, box))
                            depth =
                                std::max(depth, other.depth + int32_t(NeedsOtherDraw(parts[other.part], parts[part])));
                    }
                });
    return depth;
}

// A part that shares several cells with the box is reported once for each, so the function must
// bear repeats. It must not add or remove nodes either, as the walk is still in the list.
template <class Function>
void CanvasDepthGrid::ForEachOverlapping(const Float4& box, Function function)
{
    ForEachCell(box,
                [&](size_t cell)
                {
                    for (int32_t i = m_Heads[cell]; i != kNone; i = m_Nodes[i].next)
                    {
                        ++m_StepCount;
                        if (Overlap(m_Nodes[i].box, box))
                            function(m_Nodes[i].part);
                    }
                });
}

// Freed nodes are chained through their `next` and used again first. Otherwise the array grows,
// which can move all nodes.
int32_t CanvasDepthGrid::TakeNode()
{
    if (m_FreeNode != kNone)
        return std::exchange(m_FreeNode, m_Nodes[m_FreeNode].next);
    m_Nodes.emplace_back();
    return int32_t(m_Nodes.size()) - 1;
}

void CanvasDepthGrid::Add(const Float4& box, uint32_t part, int32_t depth)
{
    ForEachCell(box,
                [&](size_t cell)
                {
                    // Take the node before the link: the link may point into the array of nodes,
                    // and would dangle if that grew.
                    const int32_t node = TakeNode();
                    int32_t* link = &m_Heads[cell];
                    // Goes in front of nodes of the same or a lesser depth, which keeps the
                    // descending order that FindDepth relies on.
                    while (*link != kNone && m_Nodes[*link].depth > depth)
                        link = &m_Nodes[*link].next;
                    m_Nodes[node] = {box, part, depth, *link};
                    *link = node;
                });
}

// The part must be in the grid with exactly this box. The box leads to the cells that Add used,
// and the walk through each list doesn't look for its end.
void CanvasDepthGrid::Remove(const Float4& box, uint32_t part)
{
    ForEachCell(box,
                [&](size_t cell)
                {
                    int32_t* link = &m_Heads[cell];
                    while (m_Nodes[*link].part != part)
                        link = &m_Nodes[*link].next;
                    const int32_t node = *link;
                    *link = std::exchange(m_Nodes[node].next, m_FreeNode);
                    m_FreeNode = node;
                });
}

// --- The order ---

void CanvasDrawOrder::Resize(size_t partCount)
{
    // Cuts the arrays only when less than half is left: from 100 parts, 40 cut them, while 60 just
    // blank the last 40. After a cut, grid and entries still name parts that are gone, so all must
    // begin anew.
    if (partCount < m_Parts.size() / 2)
    {
        m_Parts.resize(partCount);
        m_States.resize(partCount);
        m_Places.resize(partCount);
        m_MustBeginAnew = true;
    }
    for (size_t i = partCount; i < m_Parts.size(); ++i) // a few stay, unseen: mostly others come soon
        SetPart(uint32_t(i), {});
    if (partCount <= m_Parts.size())
        return;
    m_Parts.resize(partCount);
    m_States.resize(partCount, 0);
    m_Places.resize(partCount);
}

// A part that sorts as before is stored all the same, as its other data may be new, but it isn't
// marked. A change of KeepsPlace forces a new beginning, because the state for it is set only
// there.
void CanvasDrawOrder::SetPart(uint32_t number, const SplitInstruction& part)
{
    SplitInstruction& own = m_Parts[number];
    m_MustBeginAnew |= part.KeepsPlace() != own.KeepsPlace();
    if (!part.SortsLike(own))
    {
        m_States[number] |= kChanged;
        ++m_ChangedCount;
    }
    own = part;
}

void CanvasDrawOrder::Sort(const MinMaxAABB& bounds)
{
    const ProfilerMarker::AutoSample sample(s_Sort);
    constexpr size_t kMostSteps = 16; // for each part; starting over takes several times as many
    // The conditions are tried in this order, so FindPlaces runs only if the others allow it. With
    // 1000 parts, 251 changed ones lead straight to a new beginning, and so does a search of more
    // than 16000 steps. What an abandoned search has left is thrown away by BeginAnew.
    if (m_MustBeginAnew || m_ChangedCount > m_Parts.size() / 4 || !m_Grid.HasGoodCellsFor(bounds) ||
        !FindPlaces(kMostSteps * m_Parts.size()))
    {
        BeginAnew(bounds);
        FindPlaces(SIZE_MAX);
    }
    m_ChangedCount = 0;
    MoveEntries();
}

/// Finds places for all parts that have changed, and for those that they touch. Returns false when it takes more
/// comparisons than allowed, as in piles of parts that all need draws of their own.
bool CanvasDrawOrder::FindPlaces(size_t mostSteps)
{
    const size_t firstStep = m_Grid.GetStepCount();
    int32_t least = 0;
    // The order must ascend: FindPlace marks only later parts as touched, so the same pass still
    // reaches them. A part that keeps its place has its number as depth. No earlier part is that
    // deep, since a depth never exceeds the part's number, and all later ones start one deeper.
    for (uint32_t i = 0; i < m_Parts.size(); ++i)
        if (m_States[i] & kKeepsPlace)
            least = int32_t(i) + 1;
        else if (m_States[i] & (kChanged | kTouched))
        {
            FindPlace(i, least);
            if (m_Grid.GetStepCount() - firstStep > mostSteps)
                return false;
        }
    return true;
}

void CanvasDrawOrder::BeginAnew(const MinMaxAABB& bounds)
{
    m_Grid.Reset(m_Parts, bounds);
    m_MustBeginAnew = false;
    m_PlacedEnd = 0;
    m_Entries.clear();
    m_Moved.clear();
    // Parts that keep their place are passed over by FindPlaces, so they get their depth here and
    // are noted as moved, which gives them an entry.
    for (uint32_t i = 0; i < m_Parts.size(); ++i)
    {
        const bool keepsPlace = m_Parts[i].KeepsPlace();
        m_States[i] = keepsPlace ? kKeepsPlace : kChanged;
        m_Places[i].depth = keepsPlace ? int32_t(i) : kNowhere;
        if (keepsPlace)
            m_Moved.push_back(i);
    }
}

/// Finds the place of a part. It is at least as deep as `least`, and as all parts that it lies over.
void CanvasDrawOrder::FindPlace(uint32_t number, int32_t least)
{
    const SplitInstruction& part = m_Parts[number];
    Place& place = m_Places[number];
    const int32_t depth = part.IsDrawn() ? m_Grid.FindDepth(m_Parts, number, least) : kNowhere;
    const bool hasChanged = m_States[number] & kChanged;
    m_States[number] = 0;
    // A part that was only touched and stays at its depth changes nothing for those above, so the
    // wave ends here. A changed part goes on even at the same depth, since its material or box may
    // be another.
    if (!hasChanged && depth == place.depth)
        return;

    const auto touch = [this, number](uint32_t other)
    {
        if (other > number)
            m_States[other] |= kTouched;
    };
    // Parts over the old box may rise now that this one is gone. The stored box is used, because
    // the part's own may already be the new one, while the grid knows only the old.
    if (place.depth != kNowhere)
    {
        m_Grid.Remove(place.box, number);
        m_Grid.ForEachOverlapping(place.box, touch);
    }
    place = {part.box, depth};
    if (depth != kNowhere)
    {
        // No part from m_PlacedEnd on has been in the grid yet, so behind that nobody can lie over
        // this one. After a new beginning, this spares the search for every part.
        if (number < m_PlacedEnd)
            m_Grid.ForEachOverlapping(place.box, touch);
        m_Grid.Add(place.box, number, depth);
    }
    m_PlacedEnd = std::max(m_PlacedEnd, number + 1);
    m_Moved.push_back(number);
}

/// Sorts the entries. Their depths come first, and are sorted without comparisons.
static void SortEntries(dynamic_array<CanvasDrawOrder::Entry>& entries)
{
    using Entry = CanvasDrawOrder::Entry;
    // Depths must not be negative, as they serve as indices. For depths 2, 0, 2 the counts are {0,
    // 1, 0, 2} and their sums {0, 1, 1, 3}: depth 0 begins at 0 and depth 2 at 1. Writing the
    // entries moves each beginning on to its end.
    int32_t deepest = 0;
    for (const Entry& entry : entries)
        deepest = std::max(deepest, entry.depth);
    dynamic_array<uint32_t> ends(size_t(deepest) + 2, 0, kMemTempJobAlloc);
    for (const Entry& entry : entries)
        ++ends[size_t(entry.depth) + 1];
    std::partial_sum(ends.begin(), ends.end(), ends.begin());
    dynamic_array<Entry> sorted(kMemTempJobAlloc);
    sorted.resize_uninitialized(entries.size());
    for (const Entry& entry : entries)
        sorted[ends[size_t(entry.depth)]++] = entry;

    Entry* first = sorted.begin();
    for (const uint32_t end : ends) // each has moved on to where the next depth begins
    {
        Entry* const last = sorted.begin() + end;
        // Only entries of one depth are compared with each other, and a group that is already in
        // order is left alone.
        if (!std::is_sorted(first, last))
            std::stable_sort(first, last);
        first = last;
    }
    entries.swap(sorted);
}

void CanvasDrawOrder::MoveEntries()
{
    dynamic_array<Entry> moved(kMemTempJobAlloc);
    for (const uint32_t number : m_Moved)
    {
        // The mark lets one pass over the entries drop all old ones of moved parts. Parts that are
        // nowhere now lose their entry and get no other.
        m_States[number] |= kMoved;
        if (const int32_t depth = m_Places[number].depth; depth != kNowhere)
            moved.push_back({depth, m_Parts[number].material, m_Parts[number].mainTexture, number});
    }
    SortEntries(moved);
    erase_if(m_Entries, [&](const Entry& entry) { return (m_States[entry.part] & kMoved) != 0; });
    // The marks may go only after the old entries have, and must not stay for the next sort.
    for (const uint32_t number : m_Moved)
        m_States[number] &= ~kMoved;
    m_Moved.clear();
    // What was kept is still in order, and so are the moved entries behind it. Merging the two
    // halves spares sorting everything when only a few parts have moved.
    const size_t keptCount = m_Entries.size();
    m_Entries.insert(m_Entries.end(), moved.begin(), moved.end());
    std::inplace_merge(m_Entries.begin(), m_Entries.begin() + keptCount, m_Entries.end());
}
