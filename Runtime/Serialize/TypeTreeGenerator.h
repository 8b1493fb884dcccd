#pragma once

#include "Runtime/Serialize/TransferBase.h"
#include "Runtime/Serialize/TypeTree.h"

/// Describes the present layout of a type: run over an object, its routine builds the tree.
///
///     TypeTree tree;
///     TypeTreeGenerator generator(tree, flags, object, sizeof(*object));
///     object->VirtualTransferTypeTree(generator);
class TypeTreeGenerator : public TransferBase
{
public:
    static constexpr bool kIsTypeTree = true;

    /// The tree is new. With the object's address and size, the tree also tells where each field lies in it.
    explicit TypeTreeGenerator(TypeTree& tree, uint64_t flags, const void* nativeBase = nullptr, size_t nativeSize = 0);

    /// Fields of a script object that belongs to the described one are told apart by bit 31 of their offset.
    void SetManagedRange(const void* base, size_t size);

    template <class T>
    void Transfer(T& data, const char* name, uint32_t metaFlags = kMetaNone)
    {
        BeginTransfer(name, SerializeTraits<T>::GetTypeString(), &data, metaFlags);
        SerializeTraits<T>::Transfer(data, *this);
        EndTransfer();
    }

    template <class T>
    void TransferBasicData(T&)
    {
        m_Current->m_ByteSize = sizeof(T);
    }
    void TransferStringData(core::string&);

    template <class T>
    void TransferArray(dynamic_array<T>&)
    {
        T element = T();
        BeginArrayTransfer("Array", "Array", nullptr, kMetaNone);
        Transfer(element, "data");
        EndArrayTransfer();
    }

    void TransferTypelessData(uint32_t size, const char* name, uint32_t metaFlags = kMetaNone);
    void TransferTypelessDataData(uint32_t, const void*) {}

    void Align();
    void SetVersion(int16_t version) { m_Current->m_Version = version; }
    void AddMetaFlags(uint32_t metaFlags) { m_Current->m_MetaFlag |= metaFlags; }

    void BeginTransfer(const char* name, const char* typeName, const void* data, uint32_t metaFlags);
    void EndTransfer();
    void BeginArrayTransfer(const char* name, const char* typeName, const void* size, uint32_t metaFlags);
    void EndArrayTransfer();

    TypeTreeIterator GetCurrent() const { return m_Current; }

private:
    void AddBasicField(const char* name, const char* typeName, const void* data, int32_t size, uint32_t metaFlags);

    struct Range
    {
        const void* base = nullptr;
        size_t size = 0;
        int64_t OffsetOf(const void* address) const
        {
            const uintptr_t offset = reinterpret_cast<uintptr_t>(address) - reinterpret_cast<uintptr_t>(base);
            return base && address && offset < size ? int64_t(offset) : -1;
        }
    };

    TypeTree& m_Tree;
    TypeTreeIterator m_Current; // null before the root and after it
    Range m_Native;
    Range m_Managed;
    int32_t m_NextIndex = 0;
};
