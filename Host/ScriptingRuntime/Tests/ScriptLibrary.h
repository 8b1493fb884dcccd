#pragma once

#include "Host/ScriptingRuntime/TrenoxApi.h"

#include <string>

/// The tests' script library, driven through its exports as a player does. The first test that uses it starts it.
struct ScriptLibrary
{
#define TRENOX_DECLARE_POINTER(result, name, parameters) result(*name) parameters;
    TRENOX_API(TRENOX_DECLARE_POINTER)
#undef TRENOX_DECLARE_POINTER

    static const ScriptLibrary& Get();

    TrenoxClass* FindClass(const char* assembly, const char* nameSpace, const char* name) const;
    TrenoxClass* FindGameClass(const char* name) const
    {
        return FindClass("Game.dll", "Game", name);
    }

    /// Makes an object, and runs its constructor.
    TrenoxObject* New(const char* gameClass) const;

    /// Calls the method of that name. What it throws fails the test, unless the caller takes it.
    template <class... A>
    TrenoxObject* Call(TrenoxObject* receiver, const char* name, A... arguments) const
    {
        void* pointers[] = {arguments..., nullptr};
        return Invoke(trenox_object_get_class(receiver), receiver, name, pointers, nullptr);
    }

    TrenoxObject* Invoke(TrenoxClass* klass, void* receiver, const char* name, void** arguments,
                         TrenoxObject** exception) const;

    template <class T>
    T Unbox(TrenoxObject* boxed) const
    {
        return *static_cast<T*>(trenox_object_unbox(boxed));
    }

    std::u16string Text(TrenoxObject* string) const;

    /// "Namespace.Class: message", as the player would log it.
    std::u16string Describe(TrenoxObject* exception) const;
};
