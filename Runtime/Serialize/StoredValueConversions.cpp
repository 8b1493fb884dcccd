/*
 * Keeps one sorted table of functions that turn a stored value into a requested type, keyed by the
 * pair of type names. Registration inserts through a binary search and lookup uses the same
 * search, so both depend on the order being kept. A converter reads from the transfer in the
 * stored type and writes through an untyped pointer, which must therefore point to an object of
 * the requested type.
 */
#include "Runtime/Serialize/StoredValueConversions.h"

#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Serialize/SafeBinaryRead.h"

#include <algorithm>
#include <cstring>

namespace
{
struct RegisteredConverter
{
    // Both names are kept as pointers, not copies: the strings must outlive the entry.
    const char* storedType;
    const char* requestedType;
    SafeBinaryRead::Converter converter;

    // The converter takes no part in the order, so a key with a null converter still finds its
    // entry.
    bool operator<(const RegisteredConverter& other) const
    {
        const int order = strcmp(storedType, other.storedType);
        return order != 0 ? order < 0 : strcmp(requestedType, other.requestedType) < 0;
    }
};

dynamic_array<RegisteredConverter> s_Converters(kMemSerialization); // sorted

RegisteredConverter* FindPlace(const RegisteredConverter& key)
{
    return std::lower_bound(s_Converters.begin(), s_Converters.end(), key);
}

// The search gives the first entry that is not less than the key, so the two are equal unless the
// key is less. The end has no entry to compare and is ruled out first.
bool IsAt(const RegisteredConverter* place, const RegisteredConverter& key)
{
    return place != s_Converters.end() && !(key < *place);
}

/// Widens by the stored type's sign, cuts to the low bytes, and makes bool of anything that is not 0.
template <class Stored, class Requested>
bool ConvertValue(void* data, SafeBinaryRead& transfer)
{
    *static_cast<Requested*>(data) = static_cast<Requested>(transfer.ReadValue<Stored>());
    return true;
}

/// A class ID to the class. All bits set stands for none.
template <class Stored>
bool ConvertType(void* data, SafeBinaryRead& transfer)
{
    // The test for none is made in the stored width: a uint16_t of 65535 equals Stored(-1) and
    // gives null, while widened first it would be looked up as class 65535.
    const Stored stored = transfer.ReadValue<Stored>();
    *static_cast<const NativeTypeRecord**>(data) =
        stored == Stored(-1) ? nullptr : TypeRegistry::FindTypeByPersistentTypeID(int32_t(stored));
    return true;
}

template <class Stored, class Requested>
void Register()
{
    SafeBinaryRead::RegisterConverter(SerializeTraits<Stored>::GetTypeString(),
                                      SerializeTraits<Requested>::GetTypeString(), &ConvertValue<Stored, Requested>);
}

template <class Stored>
void RegisterInteger()
{
    Register<Stored, uint64_t>();
    Register<Stored, int64_t>();
    Register<Stored, int32_t>();
    Register<Stored, uint32_t>();
    Register<Stored, uint16_t>();
    Register<Stored, int16_t>();
    Register<Stored, uint8_t>();
    Register<Stored, int8_t>();
    Register<Stored, bool>();
}

template <class Stored>
void RegisterType()
{
    SafeBinaryRead::RegisterConverter(SerializeTraits<Stored>::GetTypeString(), CommonTypeTreeString("Type*"),
                                      &ConvertType<Stored>);
}
} // namespace

void SafeBinaryRead::RegisterConverter(const char* storedType, const char* requestedType, Converter converter)
{
    const RegisteredConverter entry = {storedType, requestedType, converter};
    // Inserting at the found place keeps the table sorted. A pair that is already there gets the
    // new converter instead of a second entry.
    RegisteredConverter* place = FindPlace(entry);
    if (IsAt(place, entry))
        *place = entry;
    else
        s_Converters.insert(place, entry);
}

SafeBinaryRead::Converter SafeBinaryRead::FindConverter(const char* storedType, const char* requestedType)
{
    const RegisteredConverter key = {storedType, requestedType, nullptr};
    const RegisteredConverter* place = FindPlace(key);
    return IsAt(place, key) ? place->converter : nullptr;
}

// Frees the table's memory too. Until converters are registered again, every lookup gives null.
void SafeBinaryRead::CleanupConverters()
{
    s_Converters.clear_dealloc();
}

void RegisterStoredValueConversions()
{
    RegisterInteger<uint64_t>();
    RegisterInteger<int32_t>();
    RegisterInteger<uint32_t>();
    RegisterInteger<uint16_t>();
    RegisterInteger<int16_t>();
    RegisterInteger<uint8_t>();
    RegisterInteger<int8_t>();
    RegisterInteger<bool>();
    Register<float, double>();
    Register<double, float>();
    Register<int32_t, float>();
    RegisterType<int16_t>();
    RegisterType<uint16_t>();
    RegisterType<int32_t>();
    RegisterType<uint32_t>();
}
