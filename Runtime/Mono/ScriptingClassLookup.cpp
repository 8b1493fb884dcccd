/*
 * Finds script classes and methods by name through the runtime, and keeps a table of core library
 * classes. The method searches all come down to FindScriptingMethod, which tests candidates with
 * Fits. A miss gives null, and the OrError and corlib variants log it as well. The table and the
 * caches that others register follow the life of the scripts: setup fills them and cleanup empties
 * them, so a pointer copied out before a cleanup has to be looked up again.
 */
#include "Runtime/Mono/ScriptingClassLookup.h"

#include "Runtime/Core/CallbackArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingProxyRegistry.h"
#include "Runtime/Threads/Mutex.h"

#include <cstring>

namespace
{
// Zeroed as a static, so its members are null before the first setup.
CommonScriptingClasses s_CommonClasses;
// Constant initialization lets static constructors in other files register callbacks, whatever
// order they run in.
constinit CallbackArray<> s_FillCallbacks = {};
constinit CallbackArray<> s_ClearCallbacks = {};

// Judges a single method and leaves the walk over classes to the caller. The name goes first, so a
// method with another name costs one query.
bool Fits(ScriptingMethodPtr method, const char* name, int32_t parameterCount, uint32_t options)
{
    if (strcmp(scripting_method_get_name(method), name) != 0)
        return false;
    const int32_t count = int32_t(scripting_method_get_param_count(method));
    if (parameterCount != kAnyParameterCount && parameterCount != count)
        return false;
    // An open generic method has no type arguments yet and cannot be invoked; an inflated one has
    // them.
    if (scripting_method_is_generic(method) && !scripting_method_is_inflated(method))
        return false;
    // Asking for one kind refuses the other: an instance method is turned away when the options
    // hold kSearchStaticMethods. With options 0, both kinds fit.
    const uint32_t refused = (scripting_method_is_instance(method) ? kSearchStaticMethods : kSearchInstanceMethods);
    return !(options & refused) && !(options & kSearchWithoutParameters && count > 0);
}

// Adds behind what the array already holds, without clearing it. The iterator starts as null, and
// a null member ends the walk.
template <class Member>
void CollectMembers(ScriptingClassPtr scriptClass, Member (*next)(ScriptingClassPtr, void**),
                    dynamic_array<Member>& members)
{
    void* iterator = nullptr;
    while (const Member member = next(scriptClass, &iterator))
        members.push_back(member);
}

// The name comes as a string_ref because it may be the middle of a longer path, with no terminator
// behind it.
ScriptingClassPtr FindNestedClass(ScriptingClassPtr outer, core::string_ref name)
{
    void* iterator = nullptr;
    while (const ScriptingClassPtr nested = scripting_class_get_nested_types(outer, &iterator))
        if (name == scripting_class_get_name(nested))
            return nested;
    return nullptr;
}

// Comparing the image keeps out classes of other assemblies that have the same name.
bool IsCorlibClass(ScriptingClassPtr scriptClass, const char* name)
{
    return scripting_class_get_image(scriptClass) == scripting_get_corlib() &&
           strcmp(scripting_class_get_name(scriptClass), name) == 0;
}

// A class that is not found is logged by FindCorlibClass and stored as null, and the rest is still
// filled. The order matters for singleArray, which is made from single.
void FillCommonClasses(CommonScriptingClasses& classes)
{
    const ScriptingClassPtr object = GetCoreScriptingClasses().Object;
    // This is the engine's own Object, unlike classes.object below, which is System.Object.
    classes.coreModuleImage = object ? scripting_class_get_image(object) : nullptr;
    classes.enumClass = FindCorlibClass("System", "Enum");
    classes.enumerator = FindCorlibClass("System.Collections", "IEnumerator");
    classes.object = FindCorlibClass("System", "Object");
    classes.type = FindCorlibClass("System", "Type");
    classes.valueType = FindCorlibClass("System", "ValueType");
    classes.attribute = FindCorlibClass("System", "Attribute");
    classes.fixedBufferAttribute = FindCorlibClass("System.Runtime.CompilerServices", "FixedBufferAttribute");
    classes.gcHandle = FindCorlibClass("System.Runtime.InteropServices", "GCHandle");
    classes.intPtr = FindCorlibClass("System", "IntPtr");
    classes.uint16 = FindCorlibClass("System", "UInt16");
    classes.uint32 = FindCorlibClass("System", "UInt32");
    classes.uint64 = FindCorlibClass("System", "UInt64");
    classes.int16 = FindCorlibClass("System", "Int16");
    classes.int32 = FindCorlibClass("System", "Int32");
    classes.int64 = FindCorlibClass("System", "Int64");
    classes.boolean = FindCorlibClass("System", "Boolean");
    classes.delegate = FindCorlibClass("System", "Delegate");
    classes.multicastDelegate = FindCorlibClass("System", "MulticastDelegate");
    classes.attributeUsageAttribute = FindCorlibClass("System", "AttributeUsageAttribute");
    classes.dateTime = FindCorlibClass("System", "DateTime");
    classes.dictionary = FindCorlibClass("System.Collections", "IDictionary");
    classes.list = FindCorlibClass("System.Collections", "IList");
    classes.sbyte = FindCorlibClass("System", "SByte");
    classes.byte = FindCorlibClass("System", "Byte");
    classes.character = FindCorlibClass("System", "Char");
    classes.string = FindCorlibClass("System", "String");
    classes.single = FindCorlibClass("System", "Single");
    // The 1 is the rank: a one-dimensional array of floats.
    classes.singleArray = classes.single ? scripting_array_class_get(classes.single, 1) : nullptr;
    classes.doubleClass = FindCorlibClass("System", "Double");
    classes.enumeratorMoveNext = FindCorlibMethod("System.Collections", "IEnumerator", "MoveNext");
    classes.enumeratorGetCurrent = FindCorlibMethod("System.Collections", "IEnumerator", "get_Current");
    classes.disposableDispose = FindCorlibMethod("System", "IDisposable", "Dispose");
}
} // namespace

ScriptingMethodPtr FindScriptingMethod(ScriptingClassPtr scriptClass, const char* name, int32_t parameterCount,
                                       uint32_t options)
{
    // The class's own methods come first, so one that fits there hides a base method of the same
    // name. A null class skips the loop.
    for (; scriptClass; scriptClass = scripting_class_get_parent(scriptClass))
    {
        // Each class needs a fresh iterator, as it holds the position within one class.
        void* iterator = nullptr;
        while (const ScriptingMethodPtr method = scripting_class_get_methods(scriptClass, &iterator))
            if (Fits(method, name, parameterCount, options))
                return method;
        if (options & kSearchThisClassOnly)
            break;
    }
    return nullptr;
}

ScriptingMethodPtr FindScriptingMethodByName(ScriptingClassPtr scriptClass, const char* name, uint32_t options)
{
    return FindScriptingMethod(scriptClass, name, kAnyParameterCount, options);
}

ScriptingMethodPtr FindScriptingMethodUpTo(const char* name, ScriptingClassPtr scriptClass, ScriptingClassPtr stop)
{
    // The stop test follows the search, so scriptClass itself is searched even when it equals
    // stop. kSearchThisClassOnly keeps the walk in this loop; without it, the inner search would
    // run on past stop.
    do
    {
        if (const ScriptingMethodPtr method = FindScriptingMethodByName(scriptClass, name, kSearchThisClassOnly))
            return method;
        scriptClass = scripting_class_get_parent(scriptClass);
    } while (scriptClass && scriptClass != stop);
    return nullptr;
}

ScriptingClassPtr FirstNonGenericAncestor(ScriptingClassPtr scriptClass, ScriptingClassPtr stop)
{
    // An inflated class counts as generic, too: for a Foo<int> that derives from a plain Bar, the
    // result is Bar. The walk ends at System.Object at the latest, which is not generic.
    while (scriptClass != stop && (scripting_class_is_generic(scriptClass) || scripting_class_is_inflated(scriptClass)))
        scriptClass = scripting_class_get_parent(scriptClass);
    return scriptClass;
}

void scripting_class_get_fields_list(ScriptingClassPtr scriptClass, dynamic_array<ScriptingFieldPtr>& fields)
{
    CollectMembers(scriptClass, scripting_class_get_fields, fields);
}

void scripting_class_get_methods_list(ScriptingClassPtr scriptClass, dynamic_array<ScriptingMethodPtr>& methods)
{
    CollectMembers(scriptClass, scripting_class_get_methods, methods);
}

ScriptingClassPtr FindScriptingClass(const char* assembly, const char* nameSpace, const char* name)
{
    const core::string_ref path = name;
    // For "Outer/Inner/Deep", slash is 5 and outermost is "Outer". The loop then takes 5
    // characters from 6, "Inner", with slash now 11, and last the rest from 12, "Deep", with slash
    // at npos. Without a slash, the whole name is outermost and the loop is skipped. A part that
    // is not found ends the loop with null.
    size_t slash = path.find('/');
    // A copy, because the runtime call takes a terminated string and the path may go on after the
    // slash.
    const core::string outermost(path.substr(0, slash), kMemTempAlloc);
    ScriptingClassPtr found = scripting_class_from_name(assembly, nameSpace, outermost.c_str());
    while (found && slash != path.npos)
    {
        const size_t begin = slash + 1;
        slash = path.find('/', begin);
        found = FindNestedClass(found, path.substr(begin, slash == path.npos ? slash : slash - begin));
    }
    return found;
}

ScriptingMethodPtr FindScriptingMethodInClass(const char* assembly, const char* nameSpace, const char* className,
                                              const char* name)
{
    // A missing class arrives as null and gives a null method, so nothing has to be checked in
    // between.
    return FindScriptingMethodByName(FindScriptingClass(assembly, nameSpace, className), name);
}

ScriptingClassPtr FindScriptingClassOrError(const char* assembly, const char* nameSpace, const char* name)
{
    const ScriptingClassPtr found = FindScriptingClass(assembly, nameSpace, name);
    if (!found)
        LogError("Unable to find type [%s]%s.%s", assembly, nameSpace, name);
    return found;
}

ScriptingMethodPtr FindScriptingMethodOrError(const char* assembly, const char* nameSpace, const char* className,
                                              const char* name)
{
    const ScriptingMethodPtr found = FindScriptingMethodInClass(assembly, nameSpace, className, name);
    // A missing class ends up here as well, under the same message.
    if (!found)
        LogError("Unable to find method %s in [%s]%s.%s", name, assembly, nameSpace, className);
    return found;
}

ScriptingClassPtr FindCorlibClass(const char* nameSpace, const char* name)
{
    // Asks the core library's image directly. Unlike in FindScriptingClass, a name with a slash is
    // not split here.
    const ScriptingClassPtr found = scripting_image_class_from_name(scripting_get_corlib(), nameSpace, name);
    if (!found)
        LogError("Unable to find corlib type %s.%s", nameSpace, name);
    return found;
}

ScriptingMethodPtr FindCorlibMethod(const char* nameSpace, const char* className, const char* name)
{
    // When the class is missing, two errors are logged: one for the type by FindCorlibClass, then
    // one for the method.
    const ScriptingMethodPtr found = FindScriptingMethodByName(FindCorlibClass(nameSpace, className), name);
    if (!found)
        LogError("Unable to find method %s in corlib %s.%s", name, nameSpace, className);
    return found;
}

bool IsScriptingListClass(ScriptingClassPtr scriptClass)
{
    // The digit is the number of type parameters, as metadata names generic classes: 1 for a list,
    // 2 for a dictionary.
    return IsCorlibClass(scriptClass, "List`1");
}

bool IsScriptingDictionaryClass(ScriptingClassPtr scriptClass)
{
    return IsCorlibClass(scriptClass, "Dictionary`2");
}

const CommonScriptingClasses& GetCommonScriptingClasses()
{
    // The reference stays good, but its members change: they are null between a cleanup and the
    // next setup.
    return s_CommonClasses;
}

void RegisterScriptingClassCacheCallbacks(void (*fill)(), void (*clear)())
{
    // The lock joins check and registration, so two threads that bring the same function cannot
    // both add it. Nothing is filled here: whoever registers after setup has to fill the cache
    // first, as ScriptingClassTable::Get does.
    static Mutex s_Lock;
    Mutex::AutoLock lock(s_Lock);
    if (!s_FillCallbacks.IsRegistered(fill))
        s_FillCallbacks.Register(fill);
    if (!s_ClearCallbacks.IsRegistered(clear))
        s_ClearCallbacks.Register(clear);
}

void SetupScriptingClassCaches()
{
    // The callbacks run before the common classes are filled, so a fill callback must not count on
    // GetCommonScriptingClasses.
    s_FillCallbacks.Invoke();
    FillCommonClasses(s_CommonClasses);
    GetScriptingProxyRegistry().Fill();
}

void CleanupScriptingClassCaches()
{
    // The reverse order of setup: the common classes go last, so clear callbacks can still read
    // them.
    GetScriptingProxyRegistry().Clear();
    s_ClearCallbacks.Invoke();
    s_CommonClasses = {};
}
