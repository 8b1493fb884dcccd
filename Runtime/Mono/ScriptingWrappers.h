#pragma once

#include "Runtime/Mono/Scripting.h"

template <class T>
class dynamic_array;
class ScriptingGCHandle;
struct NativeTypeRecord;

// The script objects that stand for native ones. A native object has at most one wrapper, made when a script first asks
// for it, and kept alive as long as the native object lives. Then the wrapper becomes an empty shell.

/// The object's wrapper, which is made when there is none. Null when the object's class has no script class, and for a
/// script component without its instance. Any attached thread may call it; two that ask at once get the same wrapper.
ScriptingObjectPtr GetOrCreateScriptingWrapper(Object* object);

/// The wrapper that is there; makes none.
ScriptingObjectPtr GetCachedScriptingObject(Object* object);

/// Binds a wrapper that a script made. Returns the object's wrapper: the older one, when it had one.
ScriptingObjectPtr AttachManagedWrapper(ScriptingObjectPtr wrapper, Object* object);

/// The class of the object's wrapper, or of the one that it would get.
ScriptingClassPtr GetScriptingClassOfObject(const Object& object);
/// The script class for a native class, or for its nearest base class that has one.
ScriptingClassPtr GetScriptingClassForNativeType(const NativeTypeRecord& type);

/// Makes a script object of that class which stands for nothing yet. Returns null when there is no such class.
ScriptingObjectPtr CreateScriptingInstanceForNativeType(const NativeTypeRecord& type);

/// For native things that are no Objects. The script object that stands for them is made at the first call, and kept
/// alive by their own handle. Scripts bring back the handle's address in place of an object's.
ScriptingObjectPtr GetOrCreateHandleOwnedWrapper(ScriptingGCHandle& handle, ScriptingClassPtr scriptClass);

/// The native class that a script class of the engine stands for. Null for the game's own classes.
const NativeTypeRecord* GetNativeTypeBoundToClass(ScriptingClassPtr scriptClass);
/// The native class of the objects behind a script class: for the game's scripts, MonoBehaviour. Null when there are
/// none.
const NativeTypeRecord* NativeTypeForScriptingClass(ScriptingClassPtr scriptClass);

/// Returns 0 for a null wrapper, and for one whose object has been destroyed.
int32_t GetInstanceIDFromScriptingWrapper(ScriptingObjectPtr wrapper);

/// Loads the object if need be. Main thread only.
ScriptingObjectPtr ScriptingWrapperForInstanceID(int32_t instanceID);
ScriptingArrayPtr ScriptingWrappersForInstanceIDs(const dynamic_array<int32_t>& instanceIDs,
                                                  ScriptingClassPtr elementClass);
