#pragma once

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/Mono/ScriptingException.h"
#include "Runtime/Mono/ScriptingWrappers.h"

#include <algorithm>
#include <span>
#include <type_traits>

// Kinds of arguments that say more than a plain type does. InternalCalls.h tells which one a call takes when.

/// The name of a script method's parameter, as its exception tells it.
template <size_t kSize>
struct ParameterName
{
    constexpr ParameterName(const char (&name)[kSize]) { std::copy_n(name, kSize, text); }
    char text[kSize];
};

/// Something of the script that must be there: an object of the engine, what an object holds, a text, an array.
///
///     [](Collider2D& self, Required<Collider2D, "collider"> other) { return self.IsTouching(other); }
///     [](Mesh& self, Required<std::span<const Vector3f>, "vertices"> vertices) { self.SetVertices(vertices); }
///
/// Else the call raises an ArgumentNullException with the name, or without a name a NullReferenceException.
template <class T, ParameterName kName = "">
struct Required
{
    operator T&() const { return *native; }
    T& operator*() const { return *native; }
    T* operator->() const { return native; }

    T* native;
};
template <class T, ParameterName kName>
struct Required<std::span<T>, kName> : std::span<T>
{
};
template <ParameterName kName>
struct Required<core::string, kName> : core::string
{
};
template <class T, ParameterName kName>
struct Required<T*, kName> // a ScriptingArrayPtr, ScriptingObjectPtr or ScriptingStringPtr
{
    operator T*() const { return native; }

    T* native;
};

/// The receiver of a call, if its script object holds the address of something that is no Object.
template <class T>
using NativeReceiver = Required<T, "_quarn_self">;

/// The same as an argument: a buffer, a property block, a command buffer, a curve. It may be null.
template <class T>
struct Held
{
    operator T*() const { return native; }
    T* operator->() const { return native; }

    T* native;
};

/// T is a struct, a number, a text, or a class of engine objects, of which pointers or PPtrs are given. Returns the
/// count.
template <class T, class Given>
int32_t CopyToScriptingArray(ScriptingArrayPtr array, const Given* given, size_t count)
{
    if constexpr (std::is_base_of_v<Object, T>)
        for (size_t i = 0; i < count; ++i)
            SetScriptingArrayElement(array, uint32_t(i), GetOrCreateScriptingWrapper(static_cast<T*>(given[i])));
    else if constexpr (std::is_same_v<T, core::string>)
        for (size_t i = 0; i < count; ++i)
            SetScriptingArrayElement(array, uint32_t(i),
                                     reinterpret_cast<ScriptingObjectPtr>(scripting_string_new(given[i])));
    else
        std::copy_n(given, count, GetScriptingArrayElements<T>(array));
    return int32_t(count);
}

/// Appends the engine's objects behind an array. When one is missing, the call raises a NullReferenceException and
/// should do nothing.
template <class T>
bool GetAllObjects(std::span<const ScriptingObjectPtr> wrappers, dynamic_array<T*>& objects,
                   ScriptingExceptionPtr* exception)
{
    for (const ScriptingObjectPtr wrapper : wrappers)
    {
        objects.push_back(static_cast<T*>(GetCachedPtrFromScriptingWrapper(wrapper)));
        if (!objects.back())
        {
            *exception = CreateNullReferenceExceptionFormat("(null)");
            return false;
        }
    }
    return true;
}

/// The caller's array for what the call finds. Null: an ArgumentNullException. T is a struct, a number, or a class of
/// engine objects.
///
///     [](const Ray& ray, Results<RaycastHit, "results"> results) { return results.Fill(FindHits(ray)); }
///
/// What lies behind the results stays as it was.
template <class T, ParameterName kName>
struct Results
{
    /// How many elements there is room for. Ask for no more, and for nothing at all if it is 0.
    size_t GetCapacity() const { return GetScriptingArrayLength(array); }

    /// Returns how many fit.
    template <class Found>
    int32_t Fill(const Found& found) const
    {
        return CopyToScriptingArray<T>(array, std::data(found), std::min(GetCapacity(), std::size(found)));
    }

    ScriptingArrayPtr array;
};

/// The same with the caller's list. It grows as needed, and has only the results afterwards.
template <class T, ParameterName kName>
struct ListResults
{
    /// How many elements fit without a new array.
    size_t GetCapacity() const
    {
        return GetScriptingArrayLength(GetScriptingObjectData<ScriptingListData>(list).items);
    }

    template <class Found>
    int32_t Fill(const Found& found) const
    {
        const size_t count = std::size(found);
        return CopyToScriptingArray<T>(ResizeScriptingList(list, uint32_t(count)), std::data(found), count);
    }

    /// The present elements, for calls that read the list.
    std::span<const T> GetElements() const
    {
        const ScriptingListData& data = GetScriptingObjectData<ScriptingListData>(list);
        return {GetScriptingArrayElements<T>(data.items), std::min(size_t(data.size), GetCapacity())};
    }

    ScriptingObjectPtr list;
};
