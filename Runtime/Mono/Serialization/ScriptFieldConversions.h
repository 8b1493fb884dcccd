#pragma once

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Mono/Serialization/ManagedFieldAccess.h"
#include "Runtime/Mono/Serialization/ScriptFieldValues.h"
#include "Runtime/Mono/Serialization/TransferCommand.h"

// Script fields that are stored in another form than they have in memory. Each kind says what native value is stored,
// takes it out of a field or an element of an array, and puts it there.

struct StringConversion
{
    using Native = core::string;

    static void Load(const TransferCommand&, void* slot, core::string& value)
    {
        value = ScriptingStringToCppString(*static_cast<ScriptingStringPtr*>(slot));
    }
    static void Store(const TransferCommand&, void* slot, const core::string& value, uint64_t)
    {
        StoreScriptingReference(slot, scripting_string_new(value));
    }
};

/// An engine object, by its instance ID.
struct StoredObjectReference
{
    static constexpr bool kTakesAnyStoredType = true; // the stored one names a class
    static const char* GetTypeString() { return "PPtr<$>"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        TransferReference(instanceID, transfer);
    }

    int32_t instanceID = 0;
};

struct ObjectReferenceConversion
{
    using Native = StoredObjectReference;

    static void Load(const TransferCommand&, void* slot, StoredObjectReference& value)
    {
        value.instanceID = GetInstanceIDFromScriptingWrapper(*static_cast<ScriptingObjectPtr*>(slot));
    }
    static void Store(const TransferCommand& command, void* slot, const StoredObjectReference& value, uint64_t flags)
    {
        Object* object = Object::IDToPointerForRead(value.instanceID, flags & kTransferThreaded);
        StoreScriptingReferenceOfClass(slot, GetOrCreateScriptingWrapper(object), command.valueClass);
    }
};

/// The object is loaded when the script asks for it.
struct LazyLoadReferenceConversion
{
    using Native = StoredObjectReference;

    static void Load(const TransferCommand&, void* slot, StoredObjectReference& value)
    {
        value.instanceID = *static_cast<int32_t*>(slot);
    }
    static void Store(const TransferCommand&, void* slot, const StoredObjectReference& value, uint64_t)
    {
        *static_cast<int32_t*>(slot) = value.instanceID;
    }
};

/// A script object whose first field points to a native value, which its constructor makes.
template <class T>
struct WrappedValueConversion
{
    using Native = T;

    static void Load(const TransferCommand& command, void* slot, T& value)
    {
        // Without an object, a field tells what a new object would hold, and an element what a new value does.
        ScriptingObjectPtr object = *static_cast<ScriptingObjectPtr*>(slot);
        if (!object && command.form == ScriptFieldForm::kSingle)
            object = CreateScriptingObjectConstructed(command.valueClass);
        if (const T* native = object ? GetScriptingObjectData<const T*>(object) : nullptr)
            value = *native;
        asm volatile("" : : "r"(object)); // alive until here: the native value goes with it
    }
    static void Store(const TransferCommand& command, void* slot, const T& value, uint64_t)
    {
        const ScriptingObjectPtr object = GetOrCreateScriptingObject(slot, command.valueClass);
        if (T* native = GetScriptingObjectData<T*>(object))
            *native = value;
        if constexpr (std::is_same_v<T, GUIStyle>)
            if (const ScriptingMethodPtr method =
                    FindScriptingMethodByName(command.valueClass, "InternalOnAfterDeserialize", kSearchInstanceMethods))
                ScriptingInvocation(object, method).Invoke();
    }
};
