#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashSet.h"

class Object;

// Objects as bytes in memory, which live no longer than the process: references are kept as instance IDs. Main thread
// only.

void WriteObjectToVector(Object& object, dynamic_array<uint8_t>& data, uint64_t flags);
void ReadObjectFromVector(Object& object, const dynamic_array<uint8_t>& data, uint64_t flags);

/// Gives one object the stored state of another of the same class. A component stays with its own game object.
void CopySerialized(Object& source, Object& destination);

/// Adds the object and everything that belongs to it: components, children and their components.
void CollectHierarchyInstanceIDs(const Object& object, core::hash_set<int32_t>& instanceIDs);
