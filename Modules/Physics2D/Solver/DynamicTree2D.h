#pragma once

#include "Modules/Physics2D/Solver/Collision/Shape2D.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/DynamicArray.h"

/// A binary tree of boxes: its leaves are what somebody has put in, and each other node's box holds both its
/// children's.
///
///     const int32_t leaf = tree.CreateLeaf(box, userData);
///     tree.Query(region, [&](int32_t leaf) { ...; return true; });      // true: go on
///
/// It turns itself so that no way down is much longer than another. A leaf keeps its index until it is destroyed. Any
/// thread may search while nobody changes the tree.
class DynamicTree2D
{
public:
    static constexpr int32_t kNone = -1;

    DynamicTree2D();

    int32_t CreateLeaf(const AABB2D& box, void* userData);
    void DestroyLeaf(int32_t leaf);
    void MoveLeaf(int32_t leaf, const AABB2D& box);

    const AABB2D& GetBox(int32_t leaf) const { return m_Nodes[leaf].aabb; }
    void* GetUserData(int32_t leaf) const { return m_Nodes[leaf].userData; }
    /// A number for the owner of the leaf to use. At first it is kNone.
    int32_t GetMark(int32_t leaf) const { return m_Nodes[leaf].child2; }
    void SetMark(int32_t leaf, int32_t mark) { m_Nodes[leaf].child2 = mark; }

    /// Calls `callback(leaf)` for each leaf whose box overlaps this one, until it returns false.
    template <class Callback>
    void Query(const AABB2D& box, Callback&& callback) const;

    /// Calls `callback(input, leaf)` for each leaf that the ray may meet, more or less the nearest first. It returns
    /// how long the ray is from now on: 0 ends the search, a negative number leaves the ray as it is. A thick ray is
    /// the way of a box with these half extents.
    template <class Callback>
    void RayCast(RayCastInput2D input, Callback&& callback, const Vector2f& thickness = Vector2f::kZero) const;

    int32_t GetNodeCount() const { return int32_t(m_Nodes.size() - m_FreeLeaves.size() - m_FreeParents.size()); }
    int32_t GetHeight() const { return m_Root == kNone ? 0 : m_Nodes[m_Root].height; }

private:
    struct TreeNode2D
    {
        bool IsLeaf() const { return child1 == kNone; }

        AABB2D aabb;
        void* userData;
        int32_t parent;
        int32_t child1;
        int32_t child2; ///< the mark, of a leaf
        int32_t height; ///< above the leaves
    };

    /// Nodes that a search has still to look at. Only very large trees need more room than it has.
    class Stack
    {
    public:
        ~Stack()
        {
            if (m_Nodes != m_Inline)
                FreeWithLabel(m_Nodes, kMemPhysics2D);
        }
        bool IsEmpty() const { return m_Count == 0; }
        int32_t Pop() { return m_Nodes[--m_Count]; }
        void Push(int32_t node)
        {
            if (m_Count == m_Capacity)
                Grow();
            m_Nodes[m_Count++] = node;
        }

    private:
        void Grow();

        int32_t m_Count = 0;
        int32_t m_Capacity = 256;
        int32_t* m_Nodes = m_Inline;
        int32_t m_Inline[256];
    };

    int32_t AllocateNode(dynamic_array<int32_t>& free);
    void InsertLeaf(int32_t leaf, int32_t parent);
    int32_t RemoveLeaf(int32_t leaf);
    int32_t FindSibling(const AABB2D& box) const;
    void ReplaceChild(int32_t parent, int32_t child, int32_t replacement);
    int32_t Balance(int32_t node);
    void Refit(int32_t node);
    void RefitUpwards(int32_t node);

    int32_t m_Root = kNone;
    dynamic_array<TreeNode2D> m_Nodes;
    dynamic_array<int32_t> m_FreeLeaves{kMemPhysics2D};  ///< a heap, the first one on top
    dynamic_array<int32_t> m_FreeParents{kMemPhysics2D}; ///< nobody else knows of these
};

template <class Callback>
void DynamicTree2D::Query(const AABB2D& box, Callback&& callback) const
{
    if (m_Root == kNone)
        return;
    Stack stack;
    if (m_Nodes[m_Root].aabb.Overlaps(box))
        stack.Push(m_Root);
    while (!stack.IsEmpty())
    {
        const int32_t index = stack.Pop();
        const TreeNode2D& node = m_Nodes[index];
        if (node.IsLeaf())
        {
            if (!callback(index))
                return;
            continue;
        }
        if (m_Nodes[node.child1].aabb.Overlaps(box))
            stack.Push(node.child1);
        if (m_Nodes[node.child2].aabb.Overlaps(box))
            stack.Push(node.child2);
    }
}

template <class Callback>
void DynamicTree2D::RayCast(RayCastInput2D input, Callback&& callback, const Vector2f& thickness) const
{
    if (m_Root == kNone)
        return;
    const Vector2f way = input.p2 - input.p1;
    const Vector2f direction = ToDirection(way);
    const Vector2f side(-direction.y, direction.x);
    const Vector2f absoluteSide(__builtin_fabsf(side.x), __builtin_fabsf(side.y));
    const auto getSegmentBox = [&]
    {
        const Vector2f end = input.p1 + input.maxFraction * way;
        return AABB2D{Min(input.p1, end) - thickness, Max(input.p1, end) + thickness};
    };
    AABB2D segmentBox = getSegmentBox();

    Stack stack;
    stack.Push(m_Root);
    while (!stack.IsEmpty())
    {
        const int32_t index = stack.Pop();
        const TreeNode2D& node = m_Nodes[index];
        if (!node.aabb.Overlaps(segmentBox))
            continue;
        const Vector2f center = 0.5F * (node.aabb.lowerBound + node.aabb.upperBound);
        const Vector2f extents = 0.5F * (node.aabb.upperBound - node.aabb.lowerBound) + thickness;
        if (__builtin_fabsf(Dot(side, input.p1 - center)) - Dot(absoluteSide, extents) > 0)
            continue;
        if (!node.IsLeaf())
        {
            const AABB2D& box1 = m_Nodes[node.child1].aabb;
            const AABB2D& box2 = m_Nodes[node.child2].aabb;
            const Vector2f twiceApart = box2.lowerBound + box2.upperBound - box1.lowerBound - box1.upperBound;
            const bool isFirstNearer = Dot(twiceApart, direction) > 0;
            stack.Push(isFirstNearer ? node.child2 : node.child1);
            stack.Push(isFirstNearer ? node.child1 : node.child2);
            continue;
        }
        const float maxFraction = callback(input, index);
        if (maxFraction == 0)
            return;
        if (maxFraction > 0)
        {
            input.maxFraction = maxFraction;
            segmentBox = getSegmentBox();
        }
    }
}
