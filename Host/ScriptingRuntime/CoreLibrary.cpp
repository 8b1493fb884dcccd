/*
 * Gives the runtime its built-in mscorlib classes and implements the few members of them that need
 * code. The registrations are namespace-scope objects, so they run during static initialization,
 * from top to bottom, and each parent stands above the classes that name it. Type::Get keeps one
 * Type object per type record in a slot of that record, while Delegate::GetMethod makes a new
 * object on every call.
 */
#include "Host/ScriptingRuntime/Class.h"
#include "Host/ScriptingRuntime/Collector.h"
#include "Host/ScriptingRuntime/System.h"

using namespace Scripting;
using namespace System;

namespace System
{

// Returns the same object for the same record every time, so callers can compare types by
// reference. No lock is taken: threads that arrive together may each build an object, but only one
// gets into the slot.
Type* Type::Get(const TrenoxType* type)
{
    // The cast allows writing to the cache slot of a record that is otherwise constant. The
    // acquire load pairs with the exchange below, so whoever finds an object here also sees its
    // type field set.
    auto& slot = const_cast<TrenoxType*>(type)->object;
    if (TrenoxObject* known = slot.load(std::memory_order_acquire))
        return static_cast<Type*>(known);
    Type* object = New<Type>();
    object->type = type;
    // The handle must exist before the exchange: from then on other threads can rely on the
    // object. The winner's handle is never freed, so its Type lives as long as the process.
    uint32_t handle = Collector::NewHandle(object); // type records are no place where the collector looks
    TrenoxObject* first = nullptr;
    if (slot.compare_exchange_strong(first, object, std::memory_order_acq_rel))
        return object;
    // Another thread was faster. If A and B both read null and A stores first, B's exchange fails
    // and puts A's object into first. B then drops its handle, as otherwise its unused object
    // would never be collected.
    Collector::FreeHandle(handle);
    return static_cast<Type*>(first);
}

String* Type::ToString()
{
    return String::New(type->klass->FullName());
}

// Looks up Invoke in the delegate's own class, so the result describes the delegate's signature.
MethodInfo* Delegate::GetMethod()
{
    return New<MethodInfo>(FindMethod(GetClass(), "Invoke"));
}

} // namespace System

namespace
{

constexpr const char* kAssembly = "mscorlib.dll";

struct GCHandle
{
    int32_t handle;
};

struct DateTime
{
    uint64_t data;
};

const auto s_Object = Class<Object>("System.Object", kAssembly).Element(kElementObject).ConstructedAtBirth();
const auto s_String = Class<String>("System.String", kAssembly).Element(kElementString);
const auto s_Array = Class<TrenoxArray>("System.Array", kAssembly).Abstract();
const auto s_ValueType = Class<void>("System.ValueType", kAssembly).StandsFor<ValueType>().Abstract();
const auto s_Enum = Class<void, ValueType>("System.Enum", kAssembly).StandsFor<Enum>().Abstract();

// The constructor serves only to run the registrations in order, without a variable for each. It
// must stay below s_ValueType, which Void names as its parent.
struct Primitives
{
    Primitives()
    {
        Class<void, ValueType>("System.Void", kAssembly).StandsFor<void>().Element(kElementVoid).Value(0);
        Class<bool>("System.Boolean", kAssembly).Element(kElementBoolean);
        Class<char16_t>("System.Char", kAssembly).Element(kElementChar);
        Class<int8_t>("System.SByte", kAssembly).Element(kElementInt8);
        Class<uint8_t>("System.Byte", kAssembly).Element(kElementUInt8);
        Class<int16_t>("System.Int16", kAssembly).Element(kElementInt16);
        Class<uint16_t>("System.UInt16", kAssembly).Element(kElementUInt16);
        Class<int32_t>("System.Int32", kAssembly).Element(kElementInt32);
        Class<uint32_t>("System.UInt32", kAssembly).Element(kElementUInt32);
        Class<int64_t>("System.Int64", kAssembly).Element(kElementInt64);
        Class<uint64_t>("System.UInt64", kAssembly).Element(kElementUInt64);
        Class<float>("System.Single", kAssembly).Element(kElementFloat);
        Class<double>("System.Double", kAssembly).Element(kElementDouble);
        // The width follows the platform's pointers, unlike the fixed sizes above.
        Class<void*>("System.IntPtr", kAssembly).Element(kElementNativeInt);
        Class<GCHandle>("System.Runtime.InteropServices.GCHandle", kAssembly)
            .Field("handle", &GCHandle::handle, kPrivate);
        Class<DateTime>("System.DateTime", kAssembly).Field("data", &DateTime::data, kPrivate);
    }
} s_Primitives;

struct Exceptions
{
    Exceptions()
    {
        Class<Exception>("System.Exception", kAssembly)
            .Field("message", &Exception::message, kPrivate)
            .Field("stackTrace", &Exception::stackTrace, kPrivate);
        Add<ArgumentException>("System.ArgumentException");
        Add<ArgumentNullException, ArgumentException>("System.ArgumentNullException");
        Add<InvalidOperationException>("System.InvalidOperationException");
        Add<NotSupportedException>("System.NotSupportedException");
        Add<NullReferenceException>("System.NullReferenceException");
        Add<IndexOutOfRangeException>("System.IndexOutOfRangeException");
        Add<DivideByZeroException>("System.DivideByZeroException");
        Add<MissingMethodException>("System.MissingMethodException");
        Add<OutOfMemoryException>("System.OutOfMemoryException");
    }

    // Without a second argument the class derives directly from Exception. ArgumentNullException
    // passes its parent, so that it also counts as an ArgumentException.
    template <class T, class Parent = Exception>
    void Add(const char* name)
    {
        Class<T, Parent>(name, kAssembly);
    }
} s_Exceptions;

const auto s_Type = Class<Type>("System.Type", kAssembly);
const auto s_MethodInfo = Class<MethodInfo>("System.Reflection.MethodInfo", kAssembly);
const auto s_Attribute = Class<Attribute>("System.Attribute", kAssembly);
// The quoted names are independent of the C++ members, so renaming a member leaves the registered
// name as it is.
const auto s_AttributeUsage = Class<AttributeUsageAttribute, Attribute>("System.AttributeUsageAttribute", kAssembly)
                                  .Field("_attributeTarget", &AttributeUsageAttribute::attributeTarget, kPrivate)
                                  .Field("_allowMultiple", &AttributeUsageAttribute::allowMultiple, kPrivate)
                                  .Field("_inherited", &AttributeUsageAttribute::inherited, kPrivate);
const auto s_FixedBuffer =
    Class<FixedBufferAttribute, Attribute>("System.Runtime.CompilerServices.FixedBufferAttribute", kAssembly);

// By the naming rule for property getters, get_Method is what a script calls when it reads the
// property Method.
const auto s_Delegate =
    Class<Delegate>("System.Delegate", kAssembly).Method("get_Method", &Delegate::GetMethod).Abstract();
const auto s_MulticastDelegate = Class<void, Delegate>("System.MulticastDelegate", kAssembly).Abstract();

const auto s_IDisposable = Class<void>("System.IDisposable", kAssembly).Interface().AbstractMethod<void()>("Dispose");
const auto s_IDictionary = Class<void>("System.Collections.IDictionary", kAssembly).Interface();
const auto s_IList = Class<void>("System.Collections.IList", kAssembly).Interface();
// The number after the backtick counts the type parameters: one for List, two for Dictionary. It
// is part of the name.
const auto s_List = Class<void>("System.Collections.Generic.List`1", kAssembly).Generic().Serializable();
const auto s_Dictionary = Class<void>("System.Collections.Generic.Dictionary`2", kAssembly).Generic().Serializable();

} // namespace
