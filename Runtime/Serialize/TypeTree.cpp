/*
 * Stores the layout of a type as a flat, depth-first list of nodes, in which the levels alone tell
 * who is whose child. Trees are built node by node with AddChildNode and the iterator's setters,
 * or read whole by ReadTypeTree, which picks the nested or the flat stored form and then checks
 * the result. Iterators find siblings and parents by scanning the levels, and cache siblings in
 * the shared data. Copies of a tree point at the same counted data, so a change made through one
 * shows in all.
 */
#include "Runtime/Serialize/TypeTree.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/CommonTypeTreeStrings.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/StoredInput.h"

#include <algorithm>
#include <cstring>

TypeTreeShareableData::TypeTreeShareableData(MemLabelId label)
    : m_Nodes(label)
    , m_Levels(label)
    , m_NextIndex(label)
    , m_StringBuffer(label)
    , m_ByteOffsets(label)
    , m_MemLabel(label)
{
    // The root exists from the start, so index 0 can be used before anything is added. Nodes,
    // levels and next indexes are parallel arrays and must grow together.
    m_Nodes.emplace_back();
    m_Levels.push_back(0);
    m_NextIndex.push_back(kUnknown);
}

TypeTree::TypeTree(MemLabelId label) : m_Data(NewWithLabel<TypeTreeShareableData>(label, label)) {}

TypeTree::TypeTree(const TypeTree& other) : m_Data(other.m_Data)
{
    m_Data->m_RefCount.fetch_add(1);
}

TypeTree& TypeTree::operator=(const TypeTree& other)
{
    // The copy takes its reference before the old data is let go, and its destructor releases the
    // old data after the swap. Assigning a tree to itself therefore works.
    TypeTree copy(other);
    std::swap(m_Data, copy.m_Data);
    return *this;
}

TypeTree::~TypeTree()
{
    // fetch_sub returns the count before the subtraction, so 1 means that this was the last owner.
    if (m_Data->m_RefCount.fetch_sub(1) == 1)
        DeleteWithLabel(m_Data, m_Data->m_MemLabel);
}

size_t TypeTree::AddChildNode(size_t parent)
{
    const size_t index = m_Data->m_Nodes.size();
    TypeTreeNode node;
    // The parent is known only by level and position. It must be the last node or one of that
    // node's ancestors, or the new node ends up under another parent.
    node.m_Level = m_Data->m_Nodes[parent].m_Level + 1;
    m_Data->m_Nodes.push_back(node);
    m_Data->m_Levels.push_back(node.m_Level);
    m_Data->m_NextIndex.push_back(TypeTreeShareableData::kUnknown);
    return index;
}

uint32_t TypeTreeIterator::StoreText(core::string_ref text)
{
    if (const char* common = InternTypeTreeString(text))
        return uint32_t(common - CommonTypeTreeStrings) | kCommonTypeTreeStringFlag;

    constexpr size_t kMostSearched = 64 * 1024; // far more than a type has; a damaged file may have any amount
    dynamic_array<char>& buffer = m_Data->m_StringBuffer;
    // Each step jumps over one string and its terminator: with "a" and "bc" stored, the search
    // looks at 0 and 2, and a new text goes to 5. Beyond the limit a text may be stored twice,
    // which costs only space.
    for (size_t position = 0; position < std::min(buffer.size(), kMostSearched);
         position += strlen(&buffer[position]) + 1)
        if (text == core::string_ref(&buffer[position]))
            return uint32_t(position);

    const size_t position = buffer.size();
    buffer.insert(buffer.end(), text.begin(), text.end());
    buffer.push_back('\0');
    return uint32_t(position);
}

int32_t TypeTreeIterator::ByteOffset() const
{
    return m_Index < m_Data->m_ByteOffsets.size() ? m_Data->m_ByteOffsets[m_Index] : -1;
}

void TypeTreeIterator::SetByteOffset(int32_t offset)
{
    dynamic_array<int32_t>& offsets = m_Data->m_ByteOffsets;
    if (offsets.size() <= m_Index)
        offsets.resize(m_Index + 1, -1);
    offsets[m_Index] = offset;
}

TypeTreeIterator TypeTreeIterator::FindNext(int32_t cached) const
{
    // kNone is a cached answer; only kUnknown needs the scan.
    if (cached == TypeTreeShareableData::kNone)
        return TypeTreeIterator();
    const dynamic_array<uint8_t>& levels = m_Data->m_Levels;
    const uint8_t level = levels[m_Index];
    size_t index = m_Index + 1;
    // Passes over the node's descendants. With levels 0 1 2 2 1, the scan from index 1 stops at 4,
    // a sibling; from index 3 it also stops at 4, but that level is lower, so there is none.
    while (index < levels.size() && levels[index] > level)
        ++index;
    if (index == levels.size())
        return TypeTreeIterator(); // not kept: the tree may still grow
    const bool isSibling = levels[index] == level;
    std::atomic_ref(m_Data->m_NextIndex[m_Index])
        .store(isSibling ? int32_t(index) : TypeTreeShareableData::kNone, std::memory_order_relaxed);
    return isSibling ? TypeTreeIterator(m_Data, index) : TypeTreeIterator();
}

TypeTreeIterator TypeTreeIterator::Last() const
{
    TypeTreeIterator last = *this;
    while (const TypeTreeIterator next = last.Next())
        last = next;
    return last;
}

TypeTreeIterator TypeTreeIterator::Parent() const
{
    const dynamic_array<uint8_t>& levels = m_Data->m_Levels;
    if (levels[m_Index] == 0)
        return TypeTreeIterator();
    size_t index = m_Index;
    // In depth-first order the nearest earlier node one level up is the parent. A complete tree
    // has one for every node but the root, which ends the loop.
    do
        --index;
    while (levels[index] != levels[m_Index] - 1);
    return TypeTreeIterator(m_Data, index);
}

bool TypeTree::ReadTypeTree(StoredInput& input, uint32_t formatVersion)
{
    // The nested form fills the existing root and appends the rest, so it needs a tree without
    // children. The flat form replaces the nodes.
    const bool isRecursive = formatVersion < 12 && formatVersion != 10;
    const bool success = isRecursive ? ReadRecursive(input, formatVersion, 0, 0) : ReadNodes(input, formatVersion);
    // Iterators use offsets and levels unchecked, so a tree must pass IsSound before it is walked.
    return success && !input.HasFailed() && IsSound();
}

bool TypeTree::ReadNodes(StoredInput& input, uint32_t formatVersion)
{
    // The hash is the last field of the record, so older formats store 24 bytes per node instead
    // of 32.
    const uint64_t recordSize = formatVersion >= 18 ? sizeof(TypeTreeNode) : sizeof(TypeTreeNode) - sizeof(uint64_t);

    const uint64_t nodeCount = input.Read<uint32_t>();
    if (nodeCount == 0)
        return true;
    const uint64_t stringSize = input.Read<uint32_t>();
    const uint8_t* record = input.ReadBytes(nodeCount * recordSize);
    const uint8_t* strings = input.ReadBytes(stringSize);
    if (!strings)
        return false;

    m_Data->m_Nodes.resize(nodeCount);
    m_Data->m_Levels.resize_uninitialized(nodeCount);
    // Resizing alone would keep the entries already there, and with them siblings cached for the
    // former nodes.
    m_Data->m_NextIndex.clear();
    m_Data->m_NextIndex.resize(nodeCount, TypeTreeShareableData::kUnknown);
    for (uint64_t i = 0; i < nodeCount; ++i, record += recordSize)
    {
        TypeTreeNode& node = m_Data->m_Nodes[i];
        memcpy(&node, record, recordSize); // the short record leaves the hash at 0
        if (input.IsSwappingBytes())
        {
            node.m_Version = SwapBytes(node.m_Version);
            node.m_TypeStrOffset = SwapBytes(node.m_TypeStrOffset);
            node.m_NameStrOffset = SwapBytes(node.m_NameStrOffset);
            node.m_ByteSize = SwapBytes(node.m_ByteSize);
            node.m_Index = SwapBytes(node.m_Index);
            node.m_MetaFlag = SwapBytes(node.m_MetaFlag);
        }
        // Any nonzero value becomes 1, kTypeTreeArray. A stored 2 would otherwise pass for a
        // managed reference.
        if (formatVersion < 18)
            node.m_TypeFlags = node.m_TypeFlags != 0;
        m_Data->m_Levels[i] = node.m_Level;
    }
    m_Data->m_StringBuffer.assign(strings, strings + stringSize);
    return true;
}

bool TypeTree::ReadRecursive(StoredInput& input, uint32_t formatVersion, size_t index, int depth)
{
    constexpr uint32_t kMostChildren = 5000;
    constexpr int kDeepestLevel = 49;

    TypeTreeIterator iterator(m_Data, index);
    core::string_ref type = input.ReadString();
    if (type == "SInt32")
        type = "int";
    else if (type == "UInt32")
        type = "unsigned int";
    iterator.SetType(type);
    iterator.SetName(input.ReadString());

    // Adding children can move the node array, so this reference must not be used after the loop
    // below begins.
    TypeTreeNode& node = iterator.GetNode();
    node.m_ByteSize = input.Read<int32_t>();
    // This word is dropped, but must be read to keep the following fields in place.
    if (formatVersion == 2)
        input.Read<uint32_t>();
    if (formatVersion != 3)
        node.m_Index = input.Read<int32_t>();
    node.m_TypeFlags = uint8_t(input.Read<uint32_t>());
    node.m_Version = uint16_t(input.Read<uint32_t>());
    if (formatVersion != 3)
        node.m_MetaFlag = input.Read<uint32_t>();

    const uint32_t childCount = input.Read<uint32_t>();
    // The root has depth 0, so depth 49 is accepted and 50 refused, even without children. This
    // bounds the recursion.
    if (childCount > kMostChildren || depth > kDeepestLevel)
    {
        LogError("Fatal error while reading file. Header is invalid!");
        return false;
    }
    // Each child is appended before its own children are read, which gives the depth-first order.
    // Testing the input first keeps a truncated file from adding children up to its stated count.
    for (uint32_t i = 0; i < childCount; ++i)
        if (input.HasFailed() || !ReadRecursive(input, formatVersion, AddChildNode(index), depth + 1))
            return false;
    return true;
}

/// Whether every name lies in its buffer, and the levels make one tree.
bool TypeTree::IsSound() const
{
    // With a terminator at the very end, any offset inside the buffer leads to a string that ends
    // within it.
    const dynamic_array<char>& strings = m_Data->m_StringBuffer;
    if (!strings.empty() && strings.back() != '\0')
        return false;
    const auto isSound = [&](uint32_t offset)
    {
        if (offset & kCommonTypeTreeStringFlag)
            return (offset & ~kCommonTypeTreeStringFlag) < kCommonTypeTreeStringsSize;
        // Offset 0 is allowed without a buffer, because GetText then returns an empty text.
        return offset < strings.size() || (offset == 0 && strings.empty());
    };

    int previousLevel = -1;
    for (const TypeTreeNode& node : m_Data->m_Nodes)
    {
        const bool isRoot = previousLevel == -1;
        // A level may rise by one at most but fall by any amount, and only the first node has
        // level 0: 0 1 2 1 passes, while 0 2 and 0 1 0 fail.
        if (!isSound(node.m_TypeStrOffset) || !isSound(node.m_NameStrOffset) || node.m_Level > previousLevel + 1 ||
            (node.m_Level == 0) != isRoot)
            return false;
        previousLevel = node.m_Level;
    }
    return true;
}
