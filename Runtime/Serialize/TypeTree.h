#pragma once

#include "Runtime/Core/CommonTypeTreeStrings.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/StringRef.h"

#include <atomic>
#include <cstdint>

class StoredInput;

enum TypeTreeNodeFlags : uint8_t
{
    kTypeTreeArray = 1,            ///< children "size" and "data"
    kTypeTreeManagedReference = 2, ///< holds the id of a referenced script object
    kTypeTreeReferences = 4,       ///< the block of referenced script objects itself: its length is not in the tree
};

/// One field of a type, as stored: files hold these records in one block.
struct TypeTreeNode
{
    uint16_t m_Version = 1;
    uint8_t m_Level = 0; ///< the root's is 0
    uint8_t m_TypeFlags = 0;
    uint32_t m_TypeStrOffset = 0; ///< into the tree's names, or into CommonTypeTreeStrings when bit 31 is set
    uint32_t m_NameStrOffset = 0;
    int32_t m_ByteSize = -1; ///< -1: varies
    int32_t m_Index = -1;
    uint32_t m_MetaFlag = 0;
    uint64_t m_RefTypeHash = 0; ///< names a referenced script type
};
static_assert(sizeof(TypeTreeNode) == 32);

class TypeTree;

/// The nodes of a tree, shared by all trees made from them and never changed once the tree is complete.
struct TypeTreeShareableData
{
    explicit TypeTreeShareableData(MemLabelId label);

    dynamic_array<TypeTreeNode> m_Nodes; ///< depth first: a node's children follow it, one level deeper
    dynamic_array<uint8_t> m_Levels;     ///< a copy, for quick scans
    dynamic_array<int32_t> m_NextIndex;  ///< the next sibling: kUnknown until asked for, kNone
    dynamic_array<char> m_StringBuffer;
    dynamic_array<int32_t> m_ByteOffsets; ///< where the fields lie in the running object; may be short
    uint64_t m_TransferFlags = 0;
    std::atomic<int32_t> m_RefCount{1};
    MemLabelId m_MemLabel;

    static constexpr int32_t kUnknown = -1;
    static constexpr int32_t kNone = -2;
};

/// A place in a tree. Steps that lead nowhere give the null iterator.
class TypeTreeIterator
{
public:
    TypeTreeIterator() = default;
    TypeTreeIterator(TypeTreeShareableData* data, size_t index) : m_Data(data), m_Index(index) {}

    bool IsNull() const { return m_Data == nullptr; }
    explicit operator bool() const { return m_Data != nullptr; }
    bool operator==(const TypeTreeIterator&) const = default;
    size_t GetIndex() const { return m_Index; }
    TypeTreeIterator At(size_t index) const { return TypeTreeIterator(m_Data, index); } ///< in the same tree

    TypeTreeNode& GetNode() const { return m_Data->m_Nodes[m_Index]; }
    TypeTreeNode* operator->() const { return &GetNode(); }
    const char* Type() const { return GetText(GetNode().m_TypeStrOffset); }
    const char* Name() const { return GetText(GetNode().m_NameStrOffset); }
    int32_t ByteOffset() const; ///< -1 when none is recorded

    bool IsArray() const { return GetNode().m_TypeFlags & kTypeTreeArray; }

    /// The first child.
    TypeTreeIterator Children() const
    {
        const dynamic_array<uint8_t>& levels = m_Data->m_Levels;
        const size_t child = m_Index + 1;
        const bool isChild = child < levels.size() && levels[child] == levels[m_Index] + 1;
        return isChild ? TypeTreeIterator(m_Data, child) : TypeTreeIterator();
    }

    /// The next sibling.
    TypeTreeIterator Next() const
    {
        // Threads that share a tree may fill the cache at once: they store the same answer.
        const int32_t next = std::atomic_ref(m_Data->m_NextIndex[m_Index]).load(std::memory_order_relaxed);
        return next >= 0 ? TypeTreeIterator(m_Data, next) : FindNext(next);
    }
    TypeTreeIterator Last() const; ///< the last sibling
    TypeTreeIterator Parent() const;

    // These are for those who build a tree.
    void SetType(core::string_ref text) { GetNode().m_TypeStrOffset = StoreText(text); }
    void SetName(core::string_ref text) { GetNode().m_NameStrOffset = StoreText(text); }
    void SetByteOffset(int32_t offset);

private:
    const char* GetText(uint32_t offset) const
    {
        if (offset & kCommonTypeTreeStringFlag)
            return CommonTypeTreeStrings + (offset & ~kCommonTypeTreeStringFlag);
        return m_Data->m_StringBuffer.empty() ? "" : &m_Data->m_StringBuffer[offset];
    }
    TypeTreeIterator FindNext(int32_t cached) const;
    uint32_t StoreText(core::string_ref text);

    TypeTreeShareableData* m_Data = nullptr;
    size_t m_Index = 0;
};

/// The layout of a stored type: its fields in the order of its transfer routine. Copies share the nodes.
class TypeTree
{
public:
    explicit TypeTree(MemLabelId label = kMemTypeTree);
    TypeTree(const TypeTree& other);
    TypeTree& operator=(const TypeTree& other);
    ~TypeTree();

    TypeTreeIterator Root() const { return TypeTreeIterator(m_Data, 0); }
    const TypeTreeShareableData& GetData() const { return *m_Data; }
    TypeTreeShareableData& GetData() { return *m_Data; }

    /// Appends a child. Children are added depth first.
    size_t AddChildNode(size_t parent);

    /// Reads a tree as serialized files of this version store it. Returns false when the data makes no tree.
    bool ReadTypeTree(StoredInput& input, uint32_t formatVersion);

private:
    bool ReadNodes(StoredInput& input, uint32_t formatVersion);
    bool ReadRecursive(StoredInput& input, uint32_t formatVersion, size_t index, int depth);
    bool IsSound() const;

    TypeTreeShareableData* m_Data;
};
