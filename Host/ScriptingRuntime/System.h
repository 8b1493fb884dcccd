#pragma once

#include "Host/ScriptingRuntime/Coroutine.h"
#include "Host/ScriptingRuntime/Exception.h"
#include "Host/ScriptingRuntime/Object.h"

/// The part of the core library that scripts and the player use by its C++ types. The other classes that the player
/// looks up by name stand in CoreLibrary.cpp.
namespace System
{

/// A class as a value: `Type::Of<Rigidbody>()`.
struct Type : Object
{
    static Type* Get(const TrenoxType* type);

    template <class T>
    static Type* Of()
    {
        return Get(Scripting::TypeOf<T>());
    }

    String* ToString() override;

    const TrenoxType* type;
};

struct MethodInfo : Object
{
    explicit MethodInfo(const TrenoxMethod* info) : method(info) {}

    const TrenoxMethod* method;
};

/// A function as a value. Each kind is a class of its own, whose method "Invoke" does the work.
struct Delegate : Object
{
    MethodInfo* GetMethod(); ///< the method "Invoke"
};

/// The parent of everything that `Class::With` attaches.
struct Attribute : Object
{
};

/// Marks a field whose struct has room for more numbers behind its one field, "FixedElementField".
struct FixedBufferAttribute : Attribute
{
};

/// Tells where an attribute may stand, how often, and whether derived classes have it, too. Without this, it may stand
/// anywhere, once, and they have it.
struct AttributeUsageAttribute : Attribute
{
    AttributeUsageAttribute(int32_t targets, bool multiple, bool inherits)
        : attributeTarget(targets), allowMultiple(multiple), inherited(inherits)
    {
    }

    int32_t attributeTarget; ///< the bits of the CLI's AttributeTargets: 4 is a class, 64 a method, 256 a field
    bool allowMultiple;
    bool inherited;
};

} // namespace System

namespace Scripting
{

/// Declares what the player looks up by name and no C++ type stands for, as classes and methods that do nothing.
void AddMissingClasses();

} // namespace Scripting
