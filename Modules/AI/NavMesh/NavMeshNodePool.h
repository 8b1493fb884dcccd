#pragma once

#include "Modules/AI/NavMesh/NavMesh.h"

/// The notes of a search about one polygon.
struct NavMeshNode
{
    Vector3f m_Pos;    ///< where the way enters the polygon
    float m_Cost;      ///< of the way from the start to m_Pos
    float m_Total;     ///< of the whole way to the end, at least
    float m_Heuristic; ///< of the way from m_Pos to the end, at least
    uint32_t m_ParentAndState;
    NavMeshPolyRef m_Ref;
};

// The state of a node lies above its parent. Without either bit, no way has reached it yet.
constexpr uint32_t kNodeOpen = 1u << 30;
constexpr uint32_t kNodeClosed = 1u << 31;
constexpr uint32_t kNodeParentMask = kNodeOpen - 1;

/// How many nodes the small pools have.
constexpr int32_t kTinyPoolSize = 64;
constexpr int32_t kMaxPoolSize = 65535; ///< nodes are linked by 16 bits

/// The nodes of one search, found by their polygon. Their number is limited.
class NavMeshNodePool
{
public:
    /// Makes a pool. The hash size is a power of two, and at least 2.
    NavMeshNodePool(int32_t maxNodes, int32_t hashSize, MemLabelId label = kMemAI);
    NavMeshNodePool(const NavMeshNodePool&) = delete;
    ~NavMeshNodePool();

    bool IsValid() const { return m_Nodes != nullptr; } ///< false when there was no memory
    void Clear();
    NavMeshNode* FindNode(NavMeshPolyRef ref)
    {
        uint16_t i = m_First[GetBucket(ref)];
        while (i != kNone && m_Nodes[i].m_Ref != ref)
            i = m_NextInBucket[i];
        return i != kNone ? &m_Nodes[i] : nullptr;
    }
    /// Makes a node for a polygon that has none yet. No way has reached it so far. Returns null when the pool is full.
    NavMeshNode* AddNode(NavMeshPolyRef ref);
    /// The node for a polygon, which is added if need be.
    NavMeshNode* GetNode(NavMeshPolyRef ref)
    {
        NavMeshNode* const node = FindNode(ref);
        return node ? node : AddNode(ref);
    }

    NavMeshNode* GetParent(const NavMeshNode& node)
    {
        const uint32_t parent = node.m_ParentAndState & kNodeParentMask;
        return parent ? &m_Nodes[parent - 1] : nullptr;
    }
    /// Sets the parent, and keeps the state.
    void SetParent(NavMeshNode& node, const NavMeshNode* parent)
    {
        const uint32_t number = parent ? parent - m_Nodes + 1 : 0;
        node.m_ParentAndState = (node.m_ParentAndState & ~kNodeParentMask) | number;
    }
    /// Turns the way around, so that each node on it leads to the next one, and the last one to none. Returns the first
    /// one, and how many there are.
    NavMeshNode* ReverseParents(NavMeshNode* last, int32_t& count);

private:
    static constexpr uint16_t kNone = 0xFFFF;
    /// The bucket of a polygon. Polygons that follow each other in their tile lie far apart.
    uint32_t GetBucket(NavMeshPolyRef ref) const { return ref * 0x9E3779B97F4A7C15 >> m_HashShift; }

    NavMeshNode* m_Nodes;
    uint16_t* m_First;        // for each bucket
    uint16_t* m_NextInBucket; // for each node
    int32_t m_MaxNodes;
    int32_t m_HashSize;
    int32_t m_HashShift;
    int32_t m_NodeCount = 0;
    MemLabelId m_Label;
};

/// The open nodes of a search, the cheapest in front.
class NavMeshNodeQueue
{
public:
    explicit NavMeshNodeQueue(int32_t capacity);
    NavMeshNodeQueue(const NavMeshNodeQueue&) = delete;
    ~NavMeshNodeQueue();

    bool IsValid() const { return m_Heap != nullptr; }
    bool IsEmpty() const { return m_Size == 0; }
    void Clear() { m_Size = 0; }
    void Push(NavMeshNode* node) { MoveUp(m_Size++, {node, node->m_Total}); }
    NavMeshNode* Pop();
    /// Called when a node has become cheaper.
    void Modify(NavMeshNode* node);

private:
    struct Entry
    {
        NavMeshNode* node;
        float total; // the node's
    };
    void MoveUp(int32_t index, Entry entry);

    Entry* m_Heap;
    int32_t m_Size = 0;
};
