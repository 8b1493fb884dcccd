#pragma once

#include "Runtime/Serialize/CachedReader.h"
#include "Runtime/Serialize/SwapBytes.h"
#include "Runtime/Serialize/TransferBase.h"
#include "Runtime/Serialize/TypeTree.h"

class SerializedFile;

/// Reads objects that were stored in another layout, or in the other byte order, with the help of the type tree that
/// was stored beside them. For each field that a routine asks for, it finds where the stored one lies:
///
/// - a field that was not stored keeps its value;
/// - one that was stored as another type goes through a converter, if there is one;
/// - one that had another name then is found by its old names (see AllowNameConversion.h).
///
/// A routine that must know the stored version asks `IsVersionSmallerOrEqual`.
class SafeBinaryRead : public TransferBase
{
public:
    static constexpr bool kIsReading = true;

    /// Reads the stored value at the present field into `data`.
    using Converter = bool (*)(void* data, SafeBinaryRead& transfer);

    enum Match
    {
        kNotFound = 0,   ///< nothing was opened: no EndTransfer
        kOtherType = -1, ///< stored as another type: only a converter can read it
        kFound = 1,
        kFoundAsBlock = 2 ///< found, of fixed size and without padding inside
    };

    /// The object's bytes start at `position`; the caller opens the reader on them.
    SafeBinaryRead(uint64_t flags, TypeTreeIterator storedRoot, uint64_t position);

    CachedReader& GetReader() { return m_Reader; }

    template <class T>
    void Transfer(T& data, const char* name, uint32_t metaFlags = kMetaNone, bool acceptOtherType = kTakesAnyType<T>)
    {
        const char* typeName = SerializeTraits<T>::GetTypeString();
        const StoredField stored = Find(name, typeName, acceptOtherType);
        if (stored.match == kNotFound)
            return;
        bool didRead = true;
        if (IsPlainData<T>(stored))
        {
            ReadPlainData(&data, 1, stored.position);
        }
        else
        {
            Open(stored, typeName);
            if (stored.match != kOtherType)
                SerializeTraits<T>::Transfer(data, *this);
            else if (const Converter converter = FindConverter(stored.node.Type(), typeName))
                converter(&data, *this);
            else
                didRead = false;
            EndTransfer();
        }
        m_DidRead = didRead;
    }

    template <class T>
    void TransferBasicData(T& data)
    {
        data = ReadValue<T>();
    }
    void TransferStringData(core::string& data);
    template <class T>
    void TransferArray(dynamic_array<T>& array);

    void TransferTypelessData(uint32_t& size, const char* name, uint32_t metaFlags = kMetaNone);
    void TransferTypelessDataData(uint32_t size, void* data);

    void Align() {} // the tree tells where padding lies

    void SetVersion(int16_t version) { Top().requestedVersion = version; }
    bool IsVersionEqual(int16_t version) { return GetStoredVersion() == version; }
    bool IsVersionSmallerOrEqual(int16_t version) { return GetStoredVersion() <= version; }
    bool IsCurrentVersion() { return GetStoredVersion() == Top().requestedVersion; }
    bool DidReadLastField() const { return m_DidRead; }

    /// Opens a field. With `acceptOtherType` the stored type does not matter. The type name must last until the end of
    /// the transfer.
    Match BeginTransfer(const char* name, const char* typeName, bool acceptOtherType = false)
    {
        const StoredField stored = Find(name, typeName, acceptOtherType);
        if (stored.match != kNotFound)
            Open(stored, typeName);
        return stored.match;
    }
    void EndTransfer();

    /// Opens a sequence and tells how many elements were stored. Returns false when there is none.
    bool BeginArrayTransfer(const char* name, const char* typeName, int32_t& count);
    void EndArrayTransfer();
    /// For those who read the elements of an open sequence one by one. Gives 0 when there cannot be so many.
    uint32_t CheckElementCount(int32_t count);

    /// Opens a value that lies at a position and was stored by a type of its own. The present field stays as it is.
    void BeginStoredType(TypeTreeIterator root, const char* typeName, uint64_t position)
    {
        Open({root, position, kFound, false}, typeName);
    }

    /// The file that the object lies in, if any: it describes the script objects that others refer to.
    const SerializedFile* GetFile() const { return m_File; }
    void SetFile(const SerializedFile& file) { m_File = &file; }

    /// The stored value of the present field.
    template <class T>
    T ReadValue()
    {
        if constexpr (std::is_same_v<T, bool>)
        {
            return ReadValue<uint8_t>() != 0;
        }
        else
        {
            T value;
            m_Reader.SetPosition(Top().position);
            m_Reader.Read(value);
            return HasFlag(kTransferSwapBytes) ? SwapBytes(value) : value;
        }
    }

    /// From here on, old names of the fields inside are looked up under this type.
    void SetRequestedTypeName(const char* typeName) { Top().typeName = typeName; }

    /// Moves the position behind a stored field. Stops inside at a node with one of these flags, and clears the mask.
    void SkipField(TypeTreeIterator node, uint64_t& position, uint32_t& stopMask);

    TypeTreeIterator GetStoredNode() { return Top().node; }
    uint64_t GetFieldPosition() { return Top().position; }

    static void RegisterConverter(const char* storedType, const char* requestedType, Converter converter);
    static Converter FindConverter(const char* storedType, const char* requestedType);
    static void CleanupConverters();

private:
    /// Where a field lies, and how its type fits the one that the routine asked for.
    struct StoredField
    {
        TypeTreeIterator node;
        uint64_t position = 0;
        Match match = kNotFound;
        bool isStructElement = false; // of the innermost open array, and not of fixed size
    };

    /// An open field.
    struct Field
    {
        TypeTreeIterator node;
        const char* typeName; // as the routine asked for it
        uint64_t position;
        TypeTreeIterator cursor; // the child found last, where the next search begins
        uint64_t cursorPosition;
        int16_t requestedVersion;
        bool isStructElement;
    };

    /// An open sequence. It remembers the last element, and which of its fields was read last, because the next element
    /// lies behind what follows there.
    struct Array
    {
        uint32_t index = 0; // of the element that is asked for next
        uint32_t lastIndex = ~0u;
        uint64_t lastPosition = 0;
        TypeTreeIterator lastChild; // null: the whole element has to be walked
        uint64_t lastChildPosition = 0;
    };

    /// Whether T can be read from a value that was stored as any type: T has the constant then.
    template <class T>
    static constexpr bool kTakesAnyType = requires
    {
        T::kTakesAnyStoredType;
    };

    Field& Top() { return m_Fields.back(); }
    int16_t GetStoredVersion() { return int16_t(Top().node->m_Version); }
    StoredField Find(const char* name, const char* typeName, bool acceptOtherType);
    void Open(const StoredField& stored, const char* typeName);
    TypeTreeIterator FindField(const char* name);
    uint64_t MoveCursor(TypeTreeIterator child);
    uint64_t GetElementPosition(TypeTreeIterator element, uint64_t firstPosition);
    void SkipChildren(TypeTreeIterator field, TypeTreeIterator child, uint64_t& position);
    bool ReadCount(TypeTreeIterator array, int32_t& count);
    bool CheckStoredCount(int32_t count, uint64_t smallestElement);
    void PlaceElement(uint64_t position);
    /// Whether the field lies there as it would in memory, except for the byte order.
    template <class T>
    static bool IsPlainData(const StoredField& stored)
    {
        if (SerializeTraits<T>::kIsBasic)
            return stored.match != kOtherType;
        return kIsPlainData<T> && stored.match == kFoundAsBlock && stored.node->m_ByteSize == sizeof(T);
    }
    template <class T>
    void ReadPlainData(T* values, size_t count, uint64_t position);

    CachedReader m_Reader;
    TypeTreeIterator m_Root;
    uint64_t m_RootPosition;
    const SerializedFile* m_File = nullptr;
    dynamic_array<Field> m_Fields{kMemTempAlloc};
    dynamic_array<Array> m_Arrays{kMemTempAlloc};
    bool m_DidRead = false;
};

template <class T>
void SafeBinaryRead::TransferArray(dynamic_array<T>& array)
{
    int32_t count = 0;
    if (!BeginArrayTransfer("Array", "Array", count))
        return;
    array.clear();

    const Match match =
        count > 0 ? BeginTransfer("data", SerializeTraits<T>::GetTypeString(), kTakesAnyType<T>) : kNotFound;
    const int32_t elementSize = match == kFoundAsBlock ? Top().node->m_ByteSize : 0;
    if (match != kNotFound && !CheckStoredCount(count, std::max(elementSize, 1)))
        count = 0;

    if (match == kFoundAsBlock)
    {
        if constexpr (kIsPlainData<T>)
            if (elementSize == sizeof(T))
            {
                array.resize_uninitialized(count);
                ReadPlainData(array.data(), count, Top().position);
            }
        // The first element stays open, and moves along.
        for (const uint64_t first = Top().position; array.size() < size_t(count) && !m_Reader.IsOutOfBounds();)
        {
            PlaceElement(first + array.size() * elementSize);
            SerializeTraits<T>::Transfer(array.emplace_back(), *this);
        }
        EndTransfer();
    }
    else if (match != kNotFound)
    {
        EndTransfer();
        m_Arrays.back().index = 0;
        for (; count > 0 && !m_Reader.IsOutOfBounds(); --count)
            Transfer(array.emplace_back(), "data");
    }
    EndArrayTransfer();
}

template <class T>
void SafeBinaryRead::ReadPlainData(T* values, size_t count, uint64_t position)
{
    if constexpr (kIsPlainData<T>)
    {
        using Number = std::conditional_t<SerializeTraits<T>::kIsBasic, T, uint32_t>;
        m_Reader.SetPosition(position);
        m_Reader.Read(values, count * sizeof(T));
        Number* numbers = reinterpret_cast<Number*>(values);
        for (size_t i = 0; i < count * sizeof(T) / sizeof(Number); ++i)
            if constexpr (std::is_same_v<T, bool>)
                numbers[i] = reinterpret_cast<uint8_t&>(numbers[i]) != 0;
            else if (HasFlag(kTransferSwapBytes))
                numbers[i] = SwapBytes(numbers[i]);
    }
}
