#pragma once

#include "Runtime/Allocator/MemLabelId.h"

#include <cstdint>

class Object;

enum ObjectCreationMode : int32_t
{
    kCreateObjectDefault = 0,        ///< registered at once
    kCreateObjectFromLoadThread = 1, ///< registered when the main thread integrates the load
    kCreateObjectLocked = 2,         ///< registered by a caller that holds the object registry for writing
};

constexpr uint32_t kNoRuntimeTypeIndex = 0x80000000;

/// Something that is said of a class: the kind is named by a type record of its own.
struct TypeAttribute
{
    const struct NativeTypeRecord* kind;
    const void* data;
};

/// The description of a native class. There is one static record per class; whether an object is of a class, or of one
/// derived from it, is one subtraction and one comparison:
///
///     if (object->IsDerivedFrom(Component::GetClassType()))
struct NativeTypeRecord
{
    using Factory = Object* (*)(MemLabelId label, ObjectCreationMode mode);

    const NativeTypeRecord* base = nullptr;
    Factory factory = nullptr; ///< gives null for abstract classes
    const char* className = "[UNREGISTERED]";
    const char* nameSpace = "";
    const char* moduleName = "undefined";
    int32_t persistentTypeID = -1; ///< the class ID in files
    uint32_t instanceSize = 0xFFFFFFFF;
    uint32_t runtimeTypeIndex = kNoRuntimeTypeIndex; ///< a class comes first, then all its descendants
    uint32_t descendantCount = 0;                    ///< with the class itself
    bool isAbstract = false;
    bool isSealed = false;
    bool isStripped = false;
    const TypeAttribute* attributes = nullptr;
    uint64_t attributeCount = 0;

    bool IsDerivedFrom(const NativeTypeRecord& other) const
    {
        return runtimeTypeIndex - other.runtimeTypeIndex < other.descendantCount;
    }

    /// The attribute of this kind that the class has; null when it has none. Base classes are not asked.
    const void* FindAttribute(const NativeTypeRecord& kind) const
    {
        for (uint64_t i = 0; i < attributeCount; ++i)
            if (attributes[i].kind == &kind)
                return attributes[i].data;
        return nullptr;
    }
};

constexpr uint32_t kMaximumRuntimeTypes = 1024;

/// The classes that carry an attribute, one bit for each. One static instance per kind; filled when the runtime type
/// indices are assigned.
class TypeAttributeSet
{
public:
    explicit TypeAttributeSet(const NativeTypeRecord& kind);

    bool Contains(uint32_t runtimeTypeIndex) const
    {
        return runtimeTypeIndex < kMaximumRuntimeTypes &&
               (m_Bits[runtimeTypeIndex / 64] >> (runtimeTypeIndex % 64)) & 1;
    }

private:
    friend class TypeRegistry;

    uint64_t m_Bits[kMaximumRuntimeTypes / 64] = {};
    const NativeTypeRecord& m_Kind;
    TypeAttributeSet* m_Next;
};
