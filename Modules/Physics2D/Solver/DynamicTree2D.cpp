#include "Modules/Physics2D/Solver/DynamicTree2D.h"

#include <algorithm>
#include <functional>

DynamicTree2D::DynamicTree2D() : m_Nodes(kMemPhysics2D)
{
    m_Nodes.reserve(16);
}

void DynamicTree2D::Stack::Grow()
{
    auto* nodes = static_cast<int32_t*>(AllocateWithLabel(m_Capacity * 2 * sizeof(int32_t), 16, kMemPhysics2D));
    std::copy(m_Nodes, m_Nodes + m_Count, nodes);
    if (m_Nodes != m_Inline)
        FreeWithLabel(m_Nodes, kMemPhysics2D);
    m_Nodes = nodes;
    m_Capacity *= 2;
}

/// Makes a leaf with the first free index. A game that clears its scene and builds it again thus has the same indices
/// as before, and goes on alike.
int32_t DynamicTree2D::CreateLeaf(const AABB2D& box, void* userData)
{
    if (!m_FreeLeaves.empty())
        std::pop_heap(m_FreeLeaves.begin(), m_FreeLeaves.end(), std::greater<>());
    const int32_t leaf = AllocateNode(m_FreeLeaves);
    m_Nodes[leaf].aabb = box;
    m_Nodes[leaf].userData = userData;
    InsertLeaf(leaf, m_Root == kNone ? kNone : AllocateNode(m_FreeParents));
    return leaf;
}

void DynamicTree2D::DestroyLeaf(int32_t leaf)
{
    const int32_t parent = RemoveLeaf(leaf);
    if (parent != kNone)
        m_FreeParents.push_back(parent);
    m_FreeLeaves.push_back(leaf);
    std::push_heap(m_FreeLeaves.begin(), m_FreeLeaves.end(), std::greater<>());
}

void DynamicTree2D::MoveLeaf(int32_t leaf, const AABB2D& box)
{
    const int32_t parent = RemoveLeaf(leaf);
    m_Nodes[leaf].aabb = box;
    InsertLeaf(leaf, parent);
}

int32_t DynamicTree2D::AllocateNode(dynamic_array<int32_t>& free)
{
    int32_t index = int32_t(m_Nodes.size());
    if (free.empty())
    {
        m_Nodes.emplace_back();
    }
    else
    {
        index = free.back();
        free.pop_back();
    }
    TreeNode2D& node = m_Nodes[index];
    node.userData = nullptr;
    node.parent = node.child1 = node.child2 = kNone;
    node.height = 0;
    return index;
}

/// Finds the node beside which a new leaf makes the tree grow least, counted in perimeters.
int32_t DynamicTree2D::FindSibling(const AABB2D& box) const
{
    int32_t index = m_Root;
    while (!m_Nodes[index].IsLeaf())
    {
        const TreeNode2D& node = m_Nodes[index];
        const float combined = node.aabb.GetUnion(box).GetPerimeter();
        const float cost = 2 * combined;
        const float inheritance = 2 * (combined - node.aabb.GetPerimeter());
        const auto getCost = [&](int32_t child)
        {
            const float grown = m_Nodes[child].aabb.GetUnion(box).GetPerimeter() + inheritance;
            return m_Nodes[child].IsLeaf() ? grown : grown - m_Nodes[child].aabb.GetPerimeter();
        };
        const float cost1 = getCost(node.child1);
        const float cost2 = getCost(node.child2);
        if (cost < cost1 && cost < cost2)
            break;
        index = cost1 < cost2 ? node.child1 : node.child2;
    }
    return index;
}

/// Takes `parent` to hold it together with another node, unless it is the only one.
void DynamicTree2D::InsertLeaf(int32_t leaf, int32_t parent)
{
    if (m_Root == kNone)
    {
        m_Root = leaf;
        m_Nodes[leaf].parent = kNone;
        return;
    }
    const int32_t sibling = FindSibling(m_Nodes[leaf].aabb);
    const int32_t oldParent = m_Nodes[sibling].parent;
    m_Nodes[parent].parent = oldParent;
    m_Nodes[parent].child1 = sibling;
    m_Nodes[parent].child2 = leaf;
    m_Nodes[sibling].parent = parent;
    m_Nodes[leaf].parent = parent;
    ReplaceChild(oldParent, sibling, parent);
    Refit(parent);
    RefitUpwards(parent);
}

/// Returns its parent, which nobody needs any more.
int32_t DynamicTree2D::RemoveLeaf(int32_t leaf)
{
    if (leaf == m_Root)
        return m_Root = kNone;
    const int32_t parent = m_Nodes[leaf].parent;
    const int32_t grandParent = m_Nodes[parent].parent;
    const int32_t sibling = m_Nodes[parent].child1 == leaf ? m_Nodes[parent].child2 : m_Nodes[parent].child1;
    ReplaceChild(grandParent, parent, sibling);
    m_Nodes[sibling].parent = grandParent;
    RefitUpwards(grandParent);
    return parent;
}

void DynamicTree2D::ReplaceChild(int32_t parent, int32_t child, int32_t replacement)
{
    if (parent == kNone)
        m_Root = replacement;
    else if (m_Nodes[parent].child1 == child)
        m_Nodes[parent].child1 = replacement;
    else
        m_Nodes[parent].child2 = replacement;
}

void DynamicTree2D::Refit(int32_t index)
{
    TreeNode2D& node = m_Nodes[index];
    const TreeNode2D& child1 = m_Nodes[node.child1];
    const TreeNode2D& child2 = m_Nodes[node.child2];
    node.height = 1 + std::max(child1.height, child2.height);
    node.aabb = child1.aabb.GetUnion(child2.aabb);
}

void DynamicTree2D::RefitUpwards(int32_t index)
{
    while (index != kNone)
    {
        index = Balance(index);
        Refit(index);
        index = m_Nodes[index].parent;
    }
}

/// When one child is higher by more than a level, it takes the node's place and hands its lower child over. Returns
/// what stands in the node's place.
int32_t DynamicTree2D::Balance(int32_t a)
{
    TreeNode2D& A = m_Nodes[a];
    if (A.IsLeaf() || A.height < 2)
        return a;
    const int32_t difference = m_Nodes[A.child2].height - m_Nodes[A.child1].height;
    if (difference >= -1 && difference <= 1)
        return a;

    const bool isSecondHigher = difference > 0;
    const int32_t up = isSecondHigher ? A.child2 : A.child1;
    TreeNode2D& Up = m_Nodes[up];
    const bool isFirstKept = m_Nodes[Up.child1].height > m_Nodes[Up.child2].height;
    const int32_t kept = isFirstKept ? Up.child1 : Up.child2;
    const int32_t moved = isFirstKept ? Up.child2 : Up.child1;

    Up.parent = A.parent;
    ReplaceChild(A.parent, a, up);
    Up.child1 = a;
    Up.child2 = kept;
    A.parent = up;
    (isSecondHigher ? A.child2 : A.child1) = moved;
    m_Nodes[moved].parent = a;
    Refit(a);
    Refit(up);
    return up;
}
