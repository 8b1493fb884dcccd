/*
 * Answers script requests about the ids of one host object. FindRegistry leads from the instance
 * ID through the host's type to the place of its registry pointer, and the other functions work on
 * what is there. Only the setter creates a registry; the getters treat an empty place as having no
 * ids.
 */
#include "Runtime/Mono/Serialization/ManagedReferenceUtility.h"

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/ManagedHostAttribute.h"
#include "Runtime/Mono/ScriptHost.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/Serialization/TransferCommand.h"

namespace
{
using RegistryPtr = std::unique_ptr<ManagedReferenceRegistry>;

/// Where the object keeps its registry, which need not be there yet. Null when it can have none.
RegistryPtr* FindRegistry(int32_t hostInstanceID)
{
    Object* host = Object::IDToPointer(hostInstanceID);
    if (!host)
        return nullptr;
    // The place is returned rather than the registry itself, so that the setter can fill it when
    // it is still empty.
    if (const ManagedHostAttribute* attribute = ManagedHostAttribute::Of(host->GetType()))
        return &attribute->getHost(*host)->GetReferences();
    LogError("The object does not support [SerializeReference]. Check that it derives from a supported type, for "
             "example MonoBehaviour or ScriptableObject.");
    return nullptr;
}
} // namespace

bool SetManagedReferenceIdForObject(int32_t hostInstanceID, ScriptingObjectPtr object, RefId id)
{
    RegistryPtr* registry = object ? FindRegistry(hostInstanceID) : nullptr;
    if (!registry)
        return false;
    // -1 and -2 stand for no id and for null, so 0 is the lowest id that can be set.
    if (id < 0)
    {
        LogError("Negative managed reference IDs are reserved and cannot be set using SetManagedReferenceIdForObject.");
        return false;
    }
    if (!IsSerializableScriptClass(scripting_object_get_class(object), true))
    {
        LogError("The provided object cannot be assigned a managed reference ID because it cannot be serialized on a "
                 "[SerializeReference] field.");
        return false;
    }

    // Made only after the checks above, so that a refused id or object does not give the host a
    // registry.
    if (!*registry)
        *registry = std::make_unique<ManagedReferenceRegistry>();
    // An object keeps the id it has: with 12, asking for 12 succeeds and asking for 13 is refused.
    // An object without one can still fail in Register, when another live object holds the id.
    const RefId present = (*registry)->GetRefId(object);
    if (present == kNoRefId)
        return (*registry)->Register(id, object);
    if (present != id)
        LogError("The provided object cannot be assigned managed reference ID %lld because it is already assigned ID "
                 "%lld.",
                 (long long)id, (long long)present);
    return present == id;
}

RefId GetManagedReferenceIdForObject(int32_t hostInstanceID, ScriptingObjectPtr object)
{
    // Null has its id whatever the host, so no lookup is needed.
    if (!object)
        return kNullRefId;
    const RegistryPtr* registry = FindRegistry(hostInstanceID);
    return registry && *registry ? (*registry)->GetRefId(object) : kNoRefId;
}

ScriptingObjectPtr GetManagedReference(int32_t hostInstanceID, RefId id)
{
    const RegistryPtr* registry = id != kNullRefId ? FindRegistry(hostInstanceID) : nullptr;
    return registry && *registry ? (*registry)->GetObject(id) : nullptr;
}

dynamic_array<RefId> GetManagedReferenceIdsForObject(int32_t hostInstanceID)
{
    const RegistryPtr* registry = FindRegistry(hostInstanceID);
    return registry && *registry ? (*registry)->GetRefIds() : dynamic_array<RefId>();
}
