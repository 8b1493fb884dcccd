#pragma once

#include "Runtime/Serialize/TypeTree.h"

class Object;

/// The layout in which the running engine stores an object. Trees are made once for a class and flags, then shared:
/// leave them as they are. From any thread.
///
/// False when the object holds a script that is not valid: the tree then tells of the native fields alone.
bool GenerateTypeTree(Object& object, uint64_t flags, TypeTree& tree);

/// Forgets all made trees. Those in use live on.
void ClearTypeTreeCaches();

/// Whether data of one layout can be read as the other: sizes, names, types, versions and padding.
bool TypeTreesEqual(TypeTreeIterator a, TypeTreeIterator b);

/// The same, where fields of `a` may also hold scripts derived from those in `b`.
bool TypeTreesCompatible(TypeTreeIterator a, TypeTreeIterator b);

/// Whether the stored state of `a` can be given to `b`.
bool ObjectTypeTreesCompatible(Object& a, Object& b, uint64_t flags);

/// Finds a field inside the node by the names that lead to it: "m_LocalPosition.x". Null when there is none.
TypeTreeIterator FindTypeTreeNodeByPath(TypeTreeIterator node, core::string_ref path);
