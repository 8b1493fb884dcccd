#include "Host/ScriptingRuntime/Object.h"

#include "Host/ScriptingRuntime/Collector.h"
#include "Host/ScriptingRuntime/Exception.h"
#include "Host/ScriptingRuntime/Text.h"

#include <algorithm>
#include <cstring>

/// Sets what only the runtime sets.
struct ObjectHeader
{
    static void SetClass(TrenoxObject* object, const TrenoxClass* klass)
    {
        object->m_Class = const_cast<TrenoxClass*>(klass);
    }

    static void SetLength(TrenoxArray* array, uintptr_t length, uintptr_t* bounds)
    {
        array->m_Length = length;
        array->m_Bounds = bounds;
    }
};

namespace Scripting
{

namespace
{

struct BoxedValue final : TrenoxObject
{
};

void* AllocateOfClass(const TrenoxClass* klass, size_t size, bool hasReferences)
{
    void* memory = Collector::Allocate(size, hasReferences);
    if (!memory) [[unlikely]]
        throw std::bad_alloc();
    ObjectHeader::SetClass(static_cast<TrenoxObject*>(memory), klass);
    return memory;
}

TrenoxArray* AllocateArray(TrenoxClass* arrayClass, uintptr_t length, size_t extra)
{
    const TrenoxClass& element = *arrayClass->element;
    size_t size;
    if (__builtin_mul_overflow(length, size_t(element.SizeAsElement()), &size) ||
        __builtin_add_overflow(size, kArrayHeaderSize + extra, &size) || length > INT32_MAX)
        throw std::bad_alloc();
    bool hasReferences = extra || !element.isValueType || element.hasReferences;
    return new (AllocateOfClass(arrayClass, size, hasReferences)) TrenoxArray;
}

} // namespace

void* AllocateObject(const TrenoxClass* klass)
{
    // C++ types may hold references in members that nobody declared, so their memory is always searched.
    return AllocateOfClass(klass, klass->instanceSize, true);
}

void AddFinalizer(TrenoxObject* object)
{
    Collector::AddFinalizer(object);
}

TrenoxObject* NewObject(const TrenoxClass* klass)
{
    if (klass->isValueType)
        return new (AllocateOfClass(klass, klass->instanceSize, klass->hasReferences)) BoxedValue;
    auto* object = static_cast<TrenoxObject*>(AllocateObject(klass));
    if (klass->finalize) // the player may fill it without a constructor
        AddFinalizer(object);
    if (klass->constructAtBirth && klass->construct)
        klass->construct(object);
    return object;
}

static void RunConstructors(TrenoxObject* object, const TrenoxClass* klass)
{
    if (klass->parent)
        RunConstructors(object, klass->parent);
    if (klass->constructor)
        (*klass->constructor)(object);
}

void Construct(TrenoxObject* object)
{
    const TrenoxClass* klass = object->GetClass();
    if (!klass->constructAtBirth && klass->construct)
        klass->construct(object);
    RunConstructors(object, klass);
}

TrenoxArray* NewArray(TrenoxClass* arrayClass, uintptr_t length)
{
    TrenoxArray* array = AllocateArray(arrayClass, length, 0);
    ObjectHeader::SetLength(array, length, nullptr);
    return array;
}

TrenoxArray* NewArray(TrenoxClass* arrayClass, const uintptr_t* lengths)
{
    uintptr_t length = 1;
    for (uint32_t rank = 0; rank < arrayClass->rank; ++rank)
    {
        if (__builtin_mul_overflow(length, lengths[rank], &length))
            throw std::bad_alloc();
    }
    // The lengths lie behind the elements.
    size_t boundsSize = arrayClass->rank * sizeof(uintptr_t);
    TrenoxArray* array = AllocateArray(arrayClass, length, boundsSize + alignof(uintptr_t));
    uintptr_t end = reinterpret_cast<uintptr_t>(array->Data()) + length * arrayClass->element->SizeAsElement();
    auto* bounds = reinterpret_cast<uintptr_t*>((end + alignof(uintptr_t) - 1) & ~(alignof(uintptr_t) - 1));
    memcpy(bounds, lengths, boundsSize);
    ObjectHeader::SetLength(array, length, bounds);
    return array;
}

TrenoxObject* Box(const TrenoxClass* klass, const void* value)
{
    if (!klass->isValueType)
        return *static_cast<TrenoxObject* const*>(value);
    TrenoxObject* object = NewObject(klass);
    memcpy(static_cast<void*>(object + 1), value, klass->DataSize());
    return object;
}

void ThrowIndexOutOfRange()
{
    Throw<System::IndexOutOfRangeException>("Index was outside the bounds of the array.");
}

} // namespace Scripting

TrenoxString* TrenoxObject::ToString()
{
    return TrenoxString::New(m_Class->FullName());
}

std::string TrenoxString::Utf8() const
{
    return Scripting::ToUtf8(View());
}

TrenoxString* TrenoxString::New(std::string_view utf8)
{
    if (!Scripting::IsAscii(utf8))
        return New(Scripting::ToUtf16(utf8));
    TrenoxString* string = NewOfLength(utf8.size());
    std::copy(utf8.begin(), utf8.end(), string->m_Characters);
    return string;
}

TrenoxString* TrenoxString::New(std::u16string_view text)
{
    TrenoxString* string = NewOfLength(text.size());
    memcpy(string->m_Characters, text.data(), text.size() * sizeof(char16_t));
    return string;
}

TrenoxString* TrenoxString::NewOfLength(size_t length)
{
    if (length > INT32_MAX / 2)
        throw std::bad_alloc();
    static const TrenoxClass* const s_Class = Scripting::ClassOf<TrenoxString>();
    size_t size = sizeof(TrenoxObject) + sizeof(int32_t) + (length + 1) * sizeof(char16_t);
    auto* string = new (Scripting::AllocateOfClass(s_Class, size, false)) TrenoxString;
    string->m_Length = length;
    return string;
}
