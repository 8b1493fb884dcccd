#pragma once

#include "Runtime/Serialize/TransferBase.h"

#include <memory>
#include <rapidjson/fwd.h>
#include <type_traits>

struct JSONAllocator;
using JSONValue = rapidjson::GenericValue<rapidjson::UTF8<char>, rapidjson::MemoryPoolAllocator<JSONAllocator>>;

/// Fills fields from JSON text, each from the member of its name:
///
///     JSONRead transfer(text);
///     if (const char* error = transfer.GetErrorText())
///         ...
///     transfer.Transfer(settings.volume, "volume");
///
/// A field without a member keeps its value (ask DidReadLastField). Numbers, texts and truth values are turned into
/// one another as far as that makes sense.
class JSONRead : public TransferBase
{
public:
    static constexpr bool kIsReading = true;
    static constexpr bool kIsJSON = true;

    explicit JSONRead(core::string_ref text, uint64_t flags = 0);
    ~JSONRead();

    /// Returns null when the text is JSON.
    const char* GetErrorText() const;
    size_t GetErrorOffset() const;

    template <class T>
    void Transfer(T& data, const char* name, uint32_t metaFlags = kMetaNone)
    {
        if (!BeginField(name, SerializeTraits<T>::GetTypeString(), metaFlags))
            return;
        SerializeTraits<T>::Transfer(data, *this);
        EndField();
    }

    template <class T>
    void TransferBasicData(T& data)
    {
        if constexpr (std::is_same_v<T, bool>)
            data = GetBool();
        else if constexpr (std::is_floating_point_v<T>)
            data = T(GetDouble());
        else if constexpr (sizeof(T) == 8)
            ReadInteger64(&data, std::is_signed_v<T>);
        else
            data = T(GetInteger(std::is_unsigned_v<T>, sizeof(T)));
    }
    void TransferStringData(core::string& data);
    template <class T>
    void TransferArray(dynamic_array<T>& array);

    void Align() {}

    void SetVersion(int16_t version);
    bool IsVersionEqual(int16_t version) { return GetSerializedVersion() == version; }
    bool IsVersionSmallerOrEqual(int16_t version) { return GetSerializedVersion() <= version; }
    bool IsCurrentVersion();
    bool DidReadLastField() const { return m_DidRead; }

    // These are for those who read fields by hand. Between the two calls, fields are looked up inside the open one.

    /// Returns false when there is none to open.
    bool BeginField(const char* name, const char* typeName, uint32_t metaFlags = kMetaNone);
    void EndField();

    /// From here on, old names of the fields inside are looked up under this type.
    void SetRequestedTypeName(const char* typeName);

    /// This is for those who don't know what to expect. Include "Runtime/Serialize/JSONDocument.h" to look into the
    /// value.
    const JSONValue& GetValue() const;
    bool IsNull() const;
    bool IsObject() const;
    /// Returns -1 when the present value is no array.
    int64_t GetArraySize() const;
    void BeginElement(size_t index, const char* typeName);

    /// The version of the type that stored the present value: 1 when it tells none.
    int32_t GetSerializedVersion();

private:
    struct Document;

    bool GetBool() const;
    double GetDouble() const;
    int64_t GetInteger(bool isUnsigned, size_t size) const;
    void ReadInteger64(void* data, bool isSigned) const;

    std::unique_ptr<Document> m_Document;
    bool m_DidRead = false;
};

template <class T>
void JSONRead::TransferArray(dynamic_array<T>& array)
{
    if (IsNull())
        array.clear();
    const int64_t size = GetArraySize();
    if (size < 0)
        return;
    array.resize(size);
    for (int64_t i = 0; i < size; ++i)
    {
        BeginElement(i, SerializeTraits<T>::GetTypeString());
        SerializeTraits<T>::Transfer(array[i], *this);
        EndField();
    }
}
