/*
 * Binds the dispatcher's functions to the names by which scripts call them. Those that concern a
 * class go through WithClass, which turns the script's type object into the class pointer that
 * they expect; the others are bound directly. The bindings stand in a function handed to a static
 * object.
 */
#include "Runtime/BaseClasses/ChangeTracking/DispatchSystem.h"
#include "Runtime/Export/InternalCalls.h"

using ObjectDispatcher::DispatchSystem;

/// Scripts name classes by their type objects.
template <auto kFunction, class... Others>
static void WithClass(DispatchSystem* system, ScriptingObjectPtr type, Others... others)
{
    // The system and the class come first in each function bound this way, and the other arguments
    // follow unchanged.
    kFunction(system, scripting_class_from_system_type(type), others...);
}

static const CoreInternalCalls s_Calls(
    []
    {
        using namespace ObjectDispatcher;
        using ScriptingObject = ScriptingObjectPtr;
        BindInternalCall<&CreateDispatchSystemHandle>("QuarnEngine.ObjectDispatcher::CreateDispatchSystemHandle");
        BindInternalCall<&DestroyDispatchSystemHandle>("QuarnEngine.ObjectDispatcher::DestroyDispatchSystemHandle");
        BindInternalCall<&GetMaxDispatchHistoryFramesCount>(
            "QuarnEngine.ObjectDispatcher::GetMaxDispatchHistoryFramesCount");
        BindInternalCall<&SetMaxDispatchHistoryFramesCount>(
            "QuarnEngine.ObjectDispatcher::SetMaxDispatchHistoryFramesCount");
        // The types behind the function are its parameters after the class, in order. They are
        // spelled out because taking the address of WithClass gives no arguments to deduce them
        // from.
        BindInternalCall<&WithClass<&EnableTypeTracking, uint32_t>>("QuarnEngine.ObjectDispatcher::EnableTypeTracking");
        BindInternalCall<&WithClass<&DisableTypeTracking>>("QuarnEngine.ObjectDispatcher::DisableTypeTracking");
        BindInternalCall<&WithClass<&EnableTransformTracking, int32_t>>(
            "QuarnEngine.ObjectDispatcher::EnableTransformTracking");
        BindInternalCall<&WithClass<&DisableTransformTracking, int32_t>>(
            "QuarnEngine.ObjectDispatcher::DisableTransformTracking");
        // Here they are the callback, the two flags for sorting and for leaving out the wrappers,
        // and the user object.
        BindInternalCall<&WithClass<&DispatchTypeChangesAndClear, ScriptingObject, bool, bool, ScriptingObject>>(
            "QuarnEngine.ObjectDispatcher::DispatchTypeChangesAndClear");
        BindInternalCall<&WithClass<&DispatchTransformChangesAndClear, int32_t, ScriptingObject, bool>>(
            "QuarnEngine.ObjectDispatcher::DispatchTransformChangesAndClear");
        BindInternalCall<&WithClass<&DispatchTransformDataChangesAndClear, int32_t, ScriptingObject, ScriptingObject>>(
            "QuarnEngine.ObjectDispatcher::DispatchTransformDataChangesAndClear");
    });
