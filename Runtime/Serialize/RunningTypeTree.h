#pragma once

#include "Runtime/Mono/ScriptingTypes.h"
#include "Runtime/Serialize/TypeTree.h"

class Object;

/// The layout in which the running engine stores an object, with the fields of its script. Trees are made once for a
/// class and flags, then shared: leave them as they are. From any thread; for scripts, from one that is attached to the
/// scripting runtime.
///
/// Returns false when the object has no script object where it should: the tree then tells of the native fields alone.
bool GenerateTypeTree(Object& object, uint64_t flags, TypeTree& tree);

/// Makes the layout of a script object on its own, or of any object of a class. Returns false when there is none; a
/// class without objects is named in the log.
bool GenerateTypeTreeForManagedObject(ScriptingObjectPtr instance, uint64_t flags, TypeTree& tree);
bool GenerateTypeTreeForManagedClass(ScriptingClassPtr scriptClass, uint64_t flags, TypeTree& tree);

/// Forgets all made trees. Those in use live on.
void ClearTypeTreeCaches();

/// Whether data of one layout can be read as the other: sizes, names, types, versions and padding.
bool TypeTreesEqual(TypeTreeIterator a, TypeTreeIterator b);

/// The same, where fields of `a` may also hold scripts derived from those in `b`.
bool TypeTreesCompatible(TypeTreeIterator a, TypeTreeIterator b);

/// Whether the stored state of `a` can be given to `b`.
bool ObjectTypeTreesCompatible(Object& a, Object& b, uint64_t flags);

/// Finds a field inside the node by the names that lead to it: "m_LocalPosition.x". The result is null when there is
/// none.
TypeTreeIterator FindTypeTreeNodeByPath(TypeTreeIterator node, core::string_ref path);
