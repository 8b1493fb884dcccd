#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/StringRef.h"
#include "Runtime/Mono/ScriptingTypes.h"

// These find script classes and methods by name. A search costs time: keep what you find, and look it up again when the
// classes are set up again: see RegisterScriptingClassCacheCallbacks.

constexpr int32_t kAnyParameterCount = -1;

enum ScriptingMethodSearch : uint32_t
{
    kSearchInstanceMethods = 1,
    kSearchStaticMethods = 2,
    kSearchWithoutParameters = 4,
    kSearchThisClassOnly = 8, ///< not the base classes
};

/// The first method that fits, in the class and then in its base classes. Open generic methods never fit.
ScriptingMethodPtr FindScriptingMethod(ScriptingClassPtr scriptClass, const char* name, int32_t parameterCount,
                                       uint32_t options = 0);
inline ScriptingMethodPtr scripting_class_get_method_from_name(ScriptingClassPtr scriptClass, const char* name,
                                                               int32_t parameterCount)
{
    return FindScriptingMethod(scriptClass, name, parameterCount);
}
/// Takes a method with any parameters. A null class has no methods.
ScriptingMethodPtr FindScriptingMethodByName(ScriptingClassPtr scriptClass, const char* name, uint32_t options = 0);
/// Searches the class, then its base classes below `stop`.
ScriptingMethodPtr FindScriptingMethodUpTo(const char* name, ScriptingClassPtr scriptClass, ScriptingClassPtr stop);
/// The first of the class and its base classes that is not generic; at the latest `stop`.
ScriptingClassPtr FirstNonGenericAncestor(ScriptingClassPtr scriptClass, ScriptingClassPtr stop);

void scripting_class_get_fields_list(ScriptingClassPtr scriptClass, dynamic_array<ScriptingFieldPtr>& fields);
void scripting_class_get_methods_list(ScriptingClassPtr scriptClass, dynamic_array<ScriptingMethodPtr>& methods);

/// "mscorlib.dll" is the core library. "Outer/Inner" names a nested class. Null when there is none.
ScriptingClassPtr FindScriptingClass(const char* assembly, const char* nameSpace, const char* name);
ScriptingMethodPtr FindScriptingMethodInClass(const char* assembly, const char* nameSpace, const char* className,
                                              const char* name);
// These log what is missing.
ScriptingClassPtr FindScriptingClassOrError(const char* assembly, const char* nameSpace, const char* name);
ScriptingMethodPtr FindScriptingMethodOrError(const char* assembly, const char* nameSpace, const char* className,
                                              const char* name);
ScriptingClassPtr FindCorlibClass(const char* nameSpace, const char* name);
ScriptingMethodPtr FindCorlibMethod(const char* nameSpace, const char* className, const char* name);

bool IsScriptingListClass(ScriptingClassPtr scriptClass);
bool IsScriptingDictionaryClass(ScriptingClassPtr scriptClass);

/// Whether the type holds no references, nor do the structs in it.
bool IsUnmanagedScriptingType(ScriptingTypePtr type);

/// The properties that keep a type out of the containers of jobs.
enum ScriptingTypeFlags : int32_t
{
    kHoldsReferences = 1,
    kHoldsNativeContainers = 2
};
int32_t GetScriptingTypeFlags(ScriptingTypePtr type);

/// Classes of the core library that the engine meets everywhere.
struct CommonScriptingClasses
{
    ScriptingImagePtr coreModuleImage;
    ScriptingClassPtr enumClass;
    ScriptingClassPtr enumerator;
    ScriptingClassPtr object;
    ScriptingClassPtr type;
    ScriptingClassPtr valueType;
    ScriptingClassPtr attribute;
    ScriptingClassPtr fixedBufferAttribute;
    ScriptingClassPtr gcHandle;
    ScriptingClassPtr intPtr;
    ScriptingClassPtr uint16;
    ScriptingClassPtr uint32;
    ScriptingClassPtr uint64;
    ScriptingClassPtr int16;
    ScriptingClassPtr int32;
    ScriptingClassPtr int64;
    ScriptingClassPtr boolean;
    ScriptingClassPtr delegate;
    ScriptingClassPtr multicastDelegate;
    ScriptingClassPtr attributeUsageAttribute;
    ScriptingClassPtr dateTime;
    ScriptingClassPtr dictionary;
    ScriptingClassPtr list;
    ScriptingClassPtr sbyte;
    ScriptingClassPtr byte;
    ScriptingClassPtr character;
    ScriptingClassPtr string;
    ScriptingClassPtr single;
    ScriptingClassPtr singleArray;
    ScriptingClassPtr doubleClass;
    ScriptingMethodPtr enumeratorMoveNext;
    ScriptingMethodPtr enumeratorGetCurrent;
    ScriptingMethodPtr disposableDispose;
};
const CommonScriptingClasses& GetCommonScriptingClasses();

/// For those who keep classes: `fill` is called when scripts are set up, and `clear` when they are torn down. The same
/// functions are only added once.
void RegisterScriptingClassCacheCallbacks(void (*fill)(), void (*clear)());
void SetupScriptingClassCaches();
void CleanupScriptingClassCaches();
