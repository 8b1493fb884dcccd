/*
 * Builds a tree of nodes from nested begin and end calls. Each begin adds a child below m_Current
 * and steps into it; each end steps back out and adds the finished node's size and flags to its
 * parent, so every begin needs its end. A size of -1 means that it varies, and it spreads to all
 * nodes above.
 */
#include "Runtime/Serialize/TypeTreeGenerator.h"

TypeTreeGenerator::TypeTreeGenerator(TypeTree& tree, uint64_t flags, const void* nativeBase, size_t nativeSize)
    : TransferBase(flags), m_Tree(tree), m_Native{nativeBase, nativeSize}
{
    tree.GetData().m_TransferFlags = flags;
}

void TypeTreeGenerator::SetManagedRange(const void* base, size_t size)
{
    m_Managed = {base, size};
}

void TypeTreeGenerator::BeginTransfer(const char* name, const char* typeName, const void* data, uint32_t metaFlags)
{
    TypeTreeIterator node = m_Tree.Root();
    if (m_Current)
    {
        // Flags pass from parent to child, except kMetaAlignedInside: EndTransfer carries that one
        // upward, from aligned children to what holds them.
        metaFlags = (metaFlags | m_Current->m_MetaFlag) & ~kMetaAlignedInside;
        node = TypeTreeIterator(&m_Tree.GetData(), m_Tree.AddChildNode(m_Current.GetIndex()));
    }
    node.SetType(typeName);
    node.SetName(name);
    node->m_MetaFlag = metaFlags;
    node->m_ByteSize = 0;
    // A node left out of the numbering gets -1 and uses up no number. The merged flags decide, so
    // its children are left out too.
    node->m_Index = HasFlag(kTransferWithoutIndexes) && (metaFlags & kMetaNoIndex) ? -1 : m_NextIndex++;

    constexpr uint32_t kManagedOffset = 0x80000000;
    // Offset 16 in the managed range becomes 0x80000010. An address in neither range, like that of
    // the temporary element in TransferArray, sets no offset.
    if (const int64_t offset = m_Native.OffsetOf(data); offset >= 0)
        node.SetByteOffset(int32_t(offset));
    else if (const int64_t managedOffset = m_Managed.OffsetOf(data); managedOffset >= 0)
        node.SetByteOffset(int32_t(uint32_t(managedOffset) | kManagedOffset));
    m_Current = node;
}

void TypeTreeGenerator::EndTransfer()
{
    const TypeTreeIterator child = m_Current;
    m_Current = child.Parent();
    if (!m_Current)
        return;
    // Adding -1 as a number would turn a size of 8 into 7.
    const bool isVariable = m_Current->m_ByteSize == -1 || child->m_ByteSize == -1;
    m_Current->m_ByteSize = isVariable ? -1 : m_Current->m_ByteSize + child->m_ByteSize;
    m_Current->m_MetaFlag |= child->m_MetaFlag & kMetaAlignedInside;
}

void TypeTreeGenerator::AddBasicField(const char* name, const char* typeName, const void* data, int32_t size,
                                      uint32_t metaFlags)
{
    BeginTransfer(name, typeName, data, metaFlags);
    m_Current->m_ByteSize = size;
    EndTransfer();
}

void TypeTreeGenerator::BeginArrayTransfer(const char* name, const char* typeName, const void* size, uint32_t metaFlags)
{
    BeginTransfer(name, typeName, nullptr, metaFlags);
    m_Current->m_TypeFlags |= kTypeTreeArray;
    AddBasicField("size", "int", size, 4, kMetaNone);
}

void TypeTreeGenerator::EndArrayTransfer()
{
    // Replaces the sum of the children, 4 + 1 = 5 for a string, since the element count differs
    // between objects.
    m_Current->m_ByteSize = -1;
    EndTransfer();
}

void TypeTreeGenerator::Align()
{
    const TypeTreeIterator child = m_Current.Children();
    if (!child)
        return;
    // Call it after the field has ended: m_Current is then the parent, and the field its last
    // child.
    child.Last()->m_MetaFlag |= kMetaAligned;
    m_Current->m_MetaFlag |= kMetaAlignedInside;
}

void TypeTreeGenerator::TransferStringData(core::string&)
{
    BeginArrayTransfer("Array", "Array", nullptr, kMetaHidden);
    AddBasicField("data", "char", nullptr, 1, kMetaNone);
    EndArrayTransfer();
    Align();
}

void TypeTreeGenerator::TransferTypelessData(uint32_t, const char* name, uint32_t metaFlags)
{
    BeginArrayTransfer(name, "TypelessData", nullptr, metaFlags);
    AddBasicField("data", "UInt8", nullptr, 1, metaFlags);
    EndArrayTransfer();
    Align();
}
