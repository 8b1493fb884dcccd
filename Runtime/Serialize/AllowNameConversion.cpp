/*
 * Keeps the names that fields had before, so that data stored under an old name can still be
 * matched to the present field. Registration fills one table sorted by type, present name and old
 * name, and both lookups search it by halves, relying on that order.
 */
#include "Runtime/Serialize/AllowNameConversion.h"

#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/InitializeCleanupRecord.h"

#include <algorithm>
#include <cstring>

namespace
{
struct OldName
{
    // Only pointers are kept, so the strings must outlive the table.
    const char* typeName;
    const char* fieldName;
    const char* oldName;

    int Compare(const OldName& other) const
    {
        if (const int order = strcmp(typeName, other.typeName))
            return order;
        if (const int order = strcmp(fieldName, other.fieldName))
            return order;
        return strcmp(oldName, other.oldName);
    }
    bool operator<(const OldName& other) const { return Compare(other) < 0; }
};

dynamic_array<OldName> s_OldNames(kMemSerialization); // sorted

InitializeCleanupRecord s_Record(nullptr, [](void*) { s_OldNames.clear_dealloc(); });
} // namespace

void RegisterAllowNameConversion(const char* typeName, const char* oldName, const char* newName)
{
    const OldName entry = {typeName, newName, oldName};
    OldName* place = std::lower_bound(s_OldNames.begin(), s_OldNames.end(), entry);
    // Inserting at the lower bound keeps the order, and an entry already there is left out.
    if (place == s_OldNames.end() || entry < *place)
        s_OldNames.insert(place, entry);
}

void RegisterAllowNameConversionInDerivedTypes(const char* className, const char* oldName, const char* newName)
{
    const NativeTypeRecord* type = TypeRegistry::FindTypeByName(className);
    if (!type)
        return;
    dynamic_array<const NativeTypeRecord*> derived(kMemTempAlloc);
    TypeRegistry::FindAllDerivedClasses(*type, derived);
    for (const NativeTypeRecord* record : derived)
        RegisterAllowNameConversion(record->className, oldName, newName);
}

// Steps through a field's old names: with "a" and "b" registered, a previous of "a" gives "b", and
// "b" gives null. An empty previous starts at the first.
const char* FindOldFieldName(const char* typeName, const char* fieldName, const char* previous)
{
    if (!typeName)
        return nullptr;
    const OldName* next =
        std::upper_bound(s_OldNames.begin(), s_OldNames.end(), OldName{typeName, fieldName, previous});
    const bool isOfField =
        next != s_OldNames.end() && strcmp(next->typeName, typeName) == 0 && strcmp(next->fieldName, fieldName) == 0;
    return isOfField ? next->oldName : nullptr;
}

bool IsOldFieldName(const char* typeName, const char* fieldName, const char* storedName)
{
    return typeName &&
           std::binary_search(s_OldNames.begin(), s_OldNames.end(), OldName{typeName, fieldName, storedName});
}
