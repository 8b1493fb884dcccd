#pragma once

#include "Modules/Analytics/RemoteSettings/RemoteConfigValue.h"
#include "Runtime/Mono/ScriptingTypes.h"
#include "Runtime/Serialize/PPtrTransfer.h"
#include "Runtime/Serialize/TransferBase.h"

/// Fills the stored fields of a script's object from a map of the configuration, each from the member of its name:
///
///     RemoteConfigRead(map).ReadObject(object, scriptClass);
///
/// Other types of the engine are read as in old files, before they had versions. A field whose value is no map looks
/// for its own members beside itself.
class RemoteConfigRead : public TransferBase
{
public:
    static constexpr bool kIsReading = true;
    static constexpr bool kIsValueTree = true;

    /// The map stays as it is meanwhile: its lock is held.
    explicit RemoteConfigRead(const RemoteConfigValueMap& map);

    /// Returns false when an object that others refer to is of an unknown class. The log has it.
    bool ReadObject(ScriptingObjectPtr object, ScriptingClassPtr scriptClass);

    template <class T>
    void Transfer(T& data, const char* name, uint32_t metaFlags = kMetaNone)
    {
        if (!BeginField(name))
            return;
        SerializeTraits<T>::Transfer(data, *this);
        EndField();
    }
    template <class T>
    void TransferBasicData(T& data)
    {
        if constexpr (std::is_same_v<T, bool>)
            data = uint8_t(GetNumber()) != 0;
        else if constexpr (std::is_floating_point_v<T>)
            data = T(GetFloat());
        else
            data = T(GetNumber()); // the low bits
    }
    void TransferStringData(core::string& data);
    template <class T>
    void TransferArray(dynamic_array<T>& array);

    void Align() {}
    static constexpr bool IsVersionEqual(int16_t version) { return version == 1; }
    static constexpr bool IsVersionSmallerOrEqual(int16_t version) { return version >= 1; }
    bool DidReadLastField() const { return m_DidRead; }

    // By hand, as with JSONRead.
    bool BeginField(const char* name, const char* typeName = nullptr, uint32_t metaFlags = kMetaNone);
    void EndField();
    int64_t GetArraySize() const; ///< -1 for what is no array
    void BeginElement(size_t index, const char* typeName = nullptr);
    static constexpr bool IsNull() { return false; }

private:
    struct Field
    {
        const RemoteConfigValueMap* map;
        const RemoteConfigValue* value; // null at the root
    };

    void Open(const RemoteConfigValue& value);
    int64_t GetNumber() const;
    double GetFloat() const;

    dynamic_array<Field> m_Open{kMemTempAlloc};
    bool m_DidRead = false;
};

template <class T>
void RemoteConfigRead::TransferArray(dynamic_array<T>& array)
{
    const int64_t size = GetArraySize();
    array.resize(size > 0 ? size : 0);
    for (int64_t i = 0; i < size; ++i)
    {
        BeginElement(i);
        SerializeTraits<T>::Transfer(array[i], *this);
        EndField();
    }
}

/// Objects of the engine are told by their instance ID.
template <>
void TransferReference(int32_t& instanceID, RemoteConfigRead& transfer);
