/*
 * Fills the table of script classes and methods declared in the header, by expanding its list into
 * one assignment per entry. Each entry carries its own choice of what happens when the script side
 * lacks it; the two helpers turn that choice into a lookup that stays quiet or one that reports.
 * The helpers supply the assembly name, so entries give only namespace, class and method. Other
 * code reaches the result through the getter at the end.
 */
#include "Runtime/Mono/CoreScriptingClasses.h"

#include "Runtime/Mono/ScriptingClassTable.h"

namespace
{
// Both helpers pass this name, so an entry for a class of another assembly would not be found: the
// list has no column for an assembly.
constexpr char kAssembly[] = "QuarnEngine.CoreModule.dll";

// The second column of the list. The names are written there without a scope and resolve here,
// where the list becomes code; the header can use the same list without knowing this type.
enum WhenMissing
{
    // For entries that may be absent without a message. The member is then null with no trace in
    // the log, so a misspelt name in such an entry goes unnoticed until someone uses the member.
    kSilent,
    // The message is the only difference: the member is null here too, and the lookups that follow
    // still run.
    kLogMissing
};

// The parameters stand in the order of the list's columns after the member name, because the macro
// in Find passes those columns on unchanged. For example, SCRIPTING_CLASS(Camera, kSilent,
// "QuarnEngine", "Camera") becomes Camera = FindClass(kSilent, "QuarnEngine", "Camera").
ScriptingClassPtr FindClass(WhenMissing whenMissing, const char* nameSpace, const char* name)
{
    return whenMissing == kSilent ? FindScriptingClass(kAssembly, nameSpace, name)
                                  : FindScriptingClassOrError(kAssembly, nameSpace, name);
}

// Takes the class by name instead of using a class member found earlier, so a method entry needs
// no class entry beside it and the order of the list doesn't matter. Application_HasLogCallback,
// for instance, is listed although Application itself is not. No parameter types are passed, so an
// entry can't say which of several overloads it means.
ScriptingMethodPtr FindMethod(WhenMissing whenMissing, const char* nameSpace, const char* className, const char* name)
{
    return whenMissing == kSilent ? FindScriptingMethodInClass(kAssembly, nameSpace, className, name)
                                  : FindScriptingMethodOrError(kAssembly, nameSpace, className, name);
}
} // namespace

// Assigns every member of the list, found or not, so a second call would replace the earlier
// values instead of keeping them.
void CoreScriptingClasses::Find()
{
// The member name is split off as the target of the assignment, and the remaining columns become
// the arguments. The semicolon belongs to the macro, since the list puts nothing between its
// entries.
#define ENGINE_FIND_CLASS(member, ...) member = FindClass(__VA_ARGS__);
#define ENGINE_FIND_METHOD(member, ...) member = FindMethod(__VA_ARGS__);
    // Expands to one statement per entry, in list order. The compiler sees them as a single line,
    // so an error in any entry, such as a missing column, is reported here as well as at the list.
    CORE_SCRIPTING_CLASSES(ENGINE_FIND_CLASS, ENGINE_FIND_METHOD)
#undef ENGINE_FIND_CLASS
#undef ENGINE_FIND_METHOD
}

// Hands out a const reference, so callers can read the members but not assign them; filling them
// is left to Find.
const CoreScriptingClasses& GetCoreScriptingClasses()
{
    return ScriptingClassTable<CoreScriptingClasses>::Get();
}
