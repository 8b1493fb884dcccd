#include "Modules/AI/NavMesh/NavMeshNodePool.h"

#include <algorithm>
#include <bit>

NavMeshNodePool::NavMeshNodePool(int32_t maxNodes, int32_t hashSize, MemLabelId label)
    : m_MaxNodes(maxNodes), m_HashSize(hashSize), m_HashShift(std::countl_zero(uint64_t(hashSize)) + 1), m_Label(label)
{
    // One block: the nodes, then both lists.
    const uint64_t size = maxNodes * (sizeof(NavMeshNode) + sizeof(uint16_t)) + hashSize * sizeof(uint16_t);
    m_Nodes = static_cast<NavMeshNode*>(CallocateWithLabel(1, size, 16, label, kMemoryFailureExpected));
    m_NextInBucket = reinterpret_cast<uint16_t*>(m_Nodes + maxNodes);
    m_First = m_NextInBucket + maxNodes;
    if (m_Nodes)
        std::fill_n(m_First, hashSize, kNone);
}

NavMeshNodePool::~NavMeshNodePool()
{
    FreeWithLabel(m_Nodes, m_Label);
}

void NavMeshNodePool::Clear()
{
    if (m_NodeCount < m_HashSize / 64) // short searches leave most of the table alone
        for (int32_t i = 0; i < m_NodeCount; ++i)
            m_First[GetBucket(m_Nodes[i].m_Ref)] = kNone;
    else
        std::fill_n(m_First, m_HashSize, kNone);
    m_NodeCount = 0;
}

NavMeshNode* NavMeshNodePool::AddNode(NavMeshPolyRef ref)
{
    if (m_NodeCount >= m_MaxNodes)
        return nullptr;
    const uint16_t index = m_NodeCount++;
    m_NextInBucket[index] = std::exchange(m_First[GetBucket(ref)], index);
    NavMeshNode& node = m_Nodes[index];
    node.m_Cost = node.m_Total = 0;
    node.m_ParentAndState = 0;
    node.m_Ref = ref;
    return &node;
}

NavMeshNode* NavMeshNodePool::ReverseParents(NavMeshNode* last, int32_t& count)
{
    NavMeshNode* next = nullptr;
    count = 0;
    for (NavMeshNode* node = last; node; ++count)
    {
        NavMeshNode* const parent = GetParent(*node);
        SetParent(*node, next);
        next = node;
        node = parent;
    }
    return next;
}

NavMeshNodeQueue::NavMeshNodeQueue(int32_t capacity)
    : m_Heap(static_cast<Entry*>(AllocateWithLabel(capacity * sizeof(Entry), 16, kMemAI, kMemoryFailureExpected)))
{
}

NavMeshNodeQueue::~NavMeshNodeQueue()
{
    FreeWithLabel(m_Heap, kMemAI);
}

void NavMeshNodeQueue::MoveUp(int32_t index, Entry entry)
{
    while (index > 0)
    {
        const int32_t parent = (index - 1) / 2;
        if (!(m_Heap[parent].total > entry.total))
            break;
        m_Heap[index] = m_Heap[parent];
        index = parent;
    }
    m_Heap[index] = entry;
}

NavMeshNode* NavMeshNodeQueue::Pop()
{
    NavMeshNode* const result = m_Heap[0].node;
    const Entry last = m_Heap[--m_Size];
    // The gap sinks to the end, and the last one rises from there: it seldom gets far.
    int32_t gap = 0;
    for (int32_t child = 1; child < m_Size; child = 2 * gap + 1)
    {
        if (child + 1 < m_Size)
            child += m_Heap[child].total > m_Heap[child + 1].total;
        m_Heap[gap] = m_Heap[child];
        gap = child;
    }
    MoveUp(gap, last);
    return result;
}

void NavMeshNodeQueue::Modify(NavMeshNode* node)
{
    const Entry* const place =
        std::find_if(m_Heap, m_Heap + m_Size, [&](const Entry& entry) { return entry.node == node; });
    MoveUp(place - m_Heap, {node, node->m_Total});
}
