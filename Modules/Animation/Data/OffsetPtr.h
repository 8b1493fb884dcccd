#pragma once

#include "Modules/Animation/Data/RuntimeAllocator.h"
#include "Runtime/Serialize/SerializeTraits.h"

#include <algorithm>
#include <type_traits>

class OffsetBlobWriter;

/// A pointer that holds how far away its target lies. A tree of records that are linked so, and share one block of
/// memory, can be copied or moved as a whole and is still a tree. Copies of the pointer alone lead to the same target.
///
/// In stored data, what it points to lies in its place. There is no null there: it is read as, and written as, a record
/// of its own with default values. Transfers get their memory from the RuntimeAllocator that is their user data.
template <class T>
class OffsetPtr
{
public:
    OffsetPtr() = default;
    OffsetPtr(T* target) { Set(target); }
    OffsetPtr(const OffsetPtr& other) { Set(other); }
    OffsetPtr& operator=(const OffsetPtr& other)
    {
        Set(other);
        return *this;
    }

    operator T*() const
    {
        return m_Distance ? reinterpret_cast<T*>(reinterpret_cast<intptr_t>(this) + m_Distance) : nullptr;
    }
    T* operator->() const { return *this; }

private:
    void Set(T* target)
    {
        m_Distance = target ? reinterpret_cast<intptr_t>(target) - reinterpret_cast<intptr_t>(this) : 0;
    }

    int64_t m_Distance = 0;
};

/// Elements one behind the other, somewhere in the tree.
template <class T>
class BlobArray
{
public:
    uint32_t size() const { return m_Size; }
    bool empty() const { return m_Size == 0; }
    T* data() const { return m_Data; }
    T* begin() const { return data(); }
    T* end() const { return data() + m_Size; }
    T& operator[](size_t index) const { return data()[index]; }

    /// Lets go of what was there, and makes so many default elements.
    void Allocate(uint32_t size, RuntimeAllocator& allocator)
    {
        Set(size ? static_cast<T*>(allocator.Allocate(size * sizeof(T), alignof(T))) : nullptr, size);
        for (T& element : *this)
            new (&element) T();
    }
    template <class Source>
    void Assign(const Source* first, uint32_t size, RuntimeAllocator& allocator)
    {
        Allocate(size, allocator);
        std::copy_n(first, size, begin());
    }
    /// Stands for elements that are part of something else.
    void Set(T* elements, uint32_t size)
    {
        m_Data = elements;
        m_Size = size;
    }
    void Free(RuntimeAllocator& allocator)
    {
        allocator.Delete(data());
        Set(nullptr, 0);
    }

private:
    uint32_t m_Size = 0;
    OffsetPtr<T> m_Data;
};

/// The allocator of the tree that is being transferred.
template <class TransferFunction>
RuntimeAllocator& GetRuntimeAllocator(TransferFunction& transfer)
{
    return *reinterpret_cast<RuntimeAllocator*>(transfer.GetUserData());
}

template <class T>
struct SerializeTraits<OffsetPtr<T>>
{
    static constexpr bool kIsBasic = false;
    static constexpr bool kMayHoldReferences = false;
    static const char* GetTypeString() { return "OffsetPtr"; }

    template <class TransferFunction>
    static void Transfer(OffsetPtr<T>& pointer, TransferFunction& transfer)
    {
        if constexpr (std::is_same_v<TransferFunction, OffsetBlobWriter>)
        {
            transfer.TransferOffsetPtr(static_cast<T*>(pointer));
        }
        else if constexpr (TransferFunction::kIsTypeTree)
        {
            T example;
            transfer.Transfer(example, "data");
        }
        else
        {
            if (!pointer)
                pointer = GetRuntimeAllocator(transfer).template New<T>();
            transfer.Transfer(*pointer, "data");
        }
    }
};

/// An array that is stored as one of another type: a `Stored` can be made from a T, and gives one back.
template <class Stored, class T>
struct StoredBlobArray
{
    BlobArray<T>& array;
};

template <class Stored, class T>
struct SerializeTraits<StoredBlobArray<Stored, T>>
{
    static constexpr bool kIsBasic = false;
    static constexpr bool kMayHoldReferences = false;
    static const char* GetTypeString() { return CommonTypeTreeString("vector"); }

    template <class TransferFunction>
    static void Transfer(StoredBlobArray<Stored, T>& field, TransferFunction& transfer)
    {
        BlobArray<T>& array = field.array;
        dynamic_array<Stored> elements(kMemTempAlloc);
        if constexpr (TransferFunction::kIsWriting)
            elements.assign(array.begin(), array.end());
        if constexpr (std::is_same_v<TransferFunction, OffsetBlobWriter>)
        {
            uint32_t size = array.size();
            transfer.Transfer(size, "size");
            transfer.TransferOffsetArray(elements.data(), elements.size());
        }
        else
        {
            transfer.TransferArray(elements);
            if constexpr (TransferFunction::kIsReading)
                array.Assign(elements.data(), uint32_t(elements.size()), GetRuntimeAllocator(transfer));
            else if constexpr (!std::is_trivially_copyable_v<Stored>)
                std::copy(elements.begin(), elements.end(), array.begin()); // null pointers have got their records
        }
    }
};

/// The array is stored without padding behind it, unlike a dynamic_array.
template <class T>
struct SerializeTraits<BlobArray<T>>
{
    static constexpr bool kIsBasic = false;
    static constexpr bool kMayHoldReferences = false;
    static const char* GetTypeString() { return CommonTypeTreeString("vector"); }

    template <class TransferFunction>
    static void Transfer(BlobArray<T>& array, TransferFunction& transfer)
    {
        StoredBlobArray<T, T> field{array};
        SerializeTraits<StoredBlobArray<T, T>>::Transfer(field, transfer);
    }
};

/// An array inside a record. Its length is stored, too: of data that holds another number of elements, those are read
/// that there are and that fit.
template <class Stored, class T>
struct StoredFixedArray
{
    T* elements;
    uint32_t size;
    uint32_t storedSize = size; ///< of the data that was read last
};

template <class Stored, class T>
struct SerializeTraits<StoredFixedArray<Stored, T>>
{
    static constexpr bool kIsBasic = false;
    static constexpr bool kMayHoldReferences = false;
    static const char* GetTypeString() { return CommonTypeTreeString("staticvector"); }

    template <class TransferFunction>
    static void Transfer(StoredFixedArray<Stored, T>& field, TransferFunction& transfer)
    {
        dynamic_array<Stored> elements(kMemTempAlloc);
        if constexpr (TransferFunction::kIsWriting)
            elements.assign(field.elements, field.elements + field.size);
        transfer.TransferArray(elements);
        if constexpr (TransferFunction::kIsReading)
        {
            field.storedSize = uint32_t(elements.size());
            std::copy_n(elements.begin(), std::min(field.storedSize, field.size), field.elements);
        }
    }
};

template <class TransferFunction, class Stored, class T>
void TransferFixedArray(TransferFunction& transfer, StoredFixedArray<Stored, T>& field, const char* name)
{
    if constexpr (std::is_same_v<TransferFunction, OffsetBlobWriter>)
        for (uint32_t i = 0; i < field.size; ++i) // as they lie in the record, aligned as one of them
        {
            Stored element(field.elements[i]);
            transfer.Transfer(element, "data");
        }
    else
        transfer.Transfer(field, name);
}
template <class TransferFunction, class T, size_t size>
void TransferFixedArray(TransferFunction& transfer, T (&array)[size], const char* name)
{
    StoredFixedArray<T, T> field{array, size};
    TransferFixedArray(transfer, field, name);
}
