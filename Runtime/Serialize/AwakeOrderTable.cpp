/*
 * Maps the runtime index of a class to the queue and execution order in which its objects awake.
 * Initialize fills one shared table: first the classes named in kPlaces, then the rest through
 * FindQueue, which goes by base classes. AwakeFromLoadQueue asks for the queue when an object is
 * added, and for the execution order when it sorts scripts. The lookups don't test the index, so
 * Initialize must have run before them.
 */
#include "Runtime/Serialize/AwakeOrderTable.h"

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Mono/ManagedHostAttribute.h"
#include "Runtime/Serialize/AwakeFromLoadQueue.h"

namespace
{
// One past the last queue index, 22, so it can't be mistaken for a real place.
constexpr uint32_t kNotPlaced = 23;

struct Place
{
    uint32_t queue = kNotPlaced;
    int32_t executionOrder = 0;
};

struct ClassPlace
{
    const char* className;
    uint32_t queue;
};

constexpr ClassPlace kPlaces[] = {
    {"GameObject", 1},
    {"Shader", 4},
    {"Material", 5},
    {"TerrainData", 6},
    {"Canvas", 8},
    {"Grid", 9},
    {"Tilemap", 10},
    {"Rigidbody", 11},
    {"Rigidbody2D", 11},
    {"CompositeCollider2D", 12},
    {"MeshFilter", 14},
    {"ParticleSystemForceField", 15},
    {"WindZone", 15},
    {"ParticleSystem", 16},
    {"AnimatorController", 17},
    {"Animator", 19},
    {"SortingGroup", 20},
};

/// Classes without a place of their own take that of the first base that fits.
constexpr ClassPlace kPlacesOfDerivedClasses[] = {
    {"Collider2D", 13}, {"Collider", 13},   {"RuntimeAnimatorController", 17},
    {"Component", 18},  {"GameManager", 0}, {"Texture", 3},
};
constexpr uint32_t kOtherQueue = 7;

dynamic_array<Place> s_Places(kMemSerialization); // by runtime type index

bool IsDerivedFrom(const NativeTypeRecord& type, const char* className)
{
    const NativeTypeRecord* base = TypeRegistry::FindTypeByName(className);
    return base && type.IsDerivedFrom(*base);
}

uint32_t FindQueue(const NativeTypeRecord& type)
{
    // Transforms and script hosts are tested before the list of bases, where a class derived from
    // Component would get 18 instead of 2 or 22.
    if (IsDerivedFrom(type, "Transform"))
        return AwakeFromLoadQueue::kTransformQueue;
    if (ManagedHostAttribute::Of(type))
        return AwakeOrderTable::kScriptQueue;
    for (const ClassPlace& place : kPlacesOfDerivedClasses)
        if (IsDerivedFrom(type, place.className))
            return place.queue;
    return kOtherQueue;
}
} // namespace

void AwakeOrderTable::Initialize()
{
    s_Places.clear();
    s_Places.resize(TypeRegistry::GetRuntimeTypes().size());
    // Names that the registry doesn't know are skipped. These places must be set before the next
    // loop, which fills only what is still kNotPlaced.
    for (const ClassPlace& place : kPlaces)
        if (const NativeTypeRecord* type = TypeRegistry::FindTypeByName(place.className))
            Set(*type, place.queue, 0);
    for (const NativeTypeRecord* type : TypeRegistry::GetRuntimeTypes())
        if (s_Places[type->runtimeTypeIndex].queue == kNotPlaced)
            Set(*type, FindQueue(*type), 0);
}

void AwakeOrderTable::Cleanup()
{
    s_Places.clear_dealloc();
}

void AwakeOrderTable::Set(const NativeTypeRecord& type, uint32_t queue, int32_t executionOrder)
{
    // A type outside the table is ignored. Initialize clears the table, so places set before it
    // are lost.
    if (type.runtimeTypeIndex < s_Places.size())
        s_Places[type.runtimeTypeIndex] = {queue, executionOrder};
}

uint32_t AwakeOrderTable::GetQueue(const NativeTypeRecord& type)
{
    return s_Places[type.runtimeTypeIndex].queue;
}

int32_t AwakeOrderTable::GetExecutionOrder(Object& object)
{
    const NativeTypeRecord& type = object.GetType();
    // The hook is given the object, so two objects of one native class can have different orders.
    if (const ManagedHostAttribute* attribute = ManagedHostAttribute::Of(type);
        attribute && attribute->getExecutionOrder)
        return attribute->getExecutionOrder(object);
    return s_Places[type.runtimeTypeIndex].executionOrder;
}
