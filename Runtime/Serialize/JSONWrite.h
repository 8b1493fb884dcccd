#pragma once

#include "Runtime/Serialize/TransferBase.h"

#include <memory>
#include <type_traits>

/// Turns what a routine transfers into JSON text, a member for each field:
///
///     JSONWrite transfer;
///     transfer.Transfer(settings.volume, "volume");
///     transfer.Transfer(settings.resolution, "resolution");    // any type with a transfer routine, and arrays
///     transfer.OutputToString(text, false);
class JSONWrite : public TransferBase
{
public:
    static constexpr bool kIsWriting = true;
    static constexpr bool kIsJSON = true;

    explicit JSONWrite(uint64_t flags = 0);
    ~JSONWrite();

    template <class T>
    void Transfer(T& data, const char* name, uint32_t metaFlags = kMetaNone)
    {
        if (!BeginField(name, metaFlags))
            return;
        SerializeTraits<std::remove_const_t<T>>::Transfer(const_cast<std::remove_const_t<T>&>(data), *this);
        EndField();
    }

    template <class T>
    void TransferBasicData(const T& data)
    {
        if constexpr (std::is_same_v<T, bool>)
            SetBool(data);
        else if constexpr (std::is_floating_point_v<T>)
            SetDouble(data);
        else if constexpr (sizeof(T) == 8)
            SetInteger64(uint64_t(data), std::is_signed_v<T>);
        else if (std::is_same_v<T, uint8_t> && (GetMetaFlags() & kMetaBool))
            SetBool(data != 0);
        else
            SetInteger(data);
    }
    void TransferStringData(const core::string& data) { SetStringValue(data.c_str()); }
    template <class T>
    void TransferArray(dynamic_array<T>& array)
    {
        BeginArray();
        for (T& element : array)
            Transfer(element, "data");
    }

    void Align() {}
    /// Called first by a type that has a version.
    void SetVersion(int16_t version);

    // These are for those who write fields by hand. Between the two calls, what is transferred goes into the field; a
    // field that gets no other value is an object.

    /// Returns false when the flags leave the field out: then it is not ended. In an array the name does not matter.
    bool BeginField(const char* name, uint32_t metaFlags = kMetaNone);
    void EndField();

    void BeginArray();
    void SetStringValue(const char* text);
    void SetBool(bool value);
    void SetInteger(int64_t value);
    void SetDouble(double value);

    /// With `pretty`, the text has several lines.
    void OutputToString(core::string& text, bool pretty) const;

private:
    struct Document;

    void SetInteger64(uint64_t bits, bool isSigned);
    uint32_t GetMetaFlags() const; ///< those of the open fields together

    std::unique_ptr<Document> m_Document;
};
