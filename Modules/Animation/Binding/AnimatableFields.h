#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/StringRef.h"
#include "Runtime/Mono/ScriptingTypes.h"

#include <cstdint>

class Object;
struct NativeTypeRecord;

/// How a BoundCurve without a custom binding is read and written.
enum AnimatedPropertyKind : uint32_t
{
    kUnbound = 0,
    kTransformPosition = 1, ///< the first four are those that legacy animation writes itself
    kTransformRotation = 2,
    kTransformScale = 3,
    kTransformEuler = 4,
    kFloatField = 5,
    kBoolField = 6,
    kGameObjectActive = 7,
    kObjectField = 9, ///< of a script
    kIntField = 10,
    kDiscreteIntField = 11, ///< an enum, or a field that is marked as discrete: curves hold the bits of its numbers
};

struct AnimatableField
{
    uint32_t attribute; ///< the CRC-32 of its path: "m_Color.r"
    int32_t offset;     ///< in the native object, or in the script object
    AnimatedPropertyKind kind;
    const NativeTypeRecord* objectClass; ///< the class that a kObjectField refers to
};

/// The fields of a class that curves may drive, by their hashes.
class AnimatableFieldTable
{
public:
    AnimatableFieldTable() = default;

    /// Lists the fields of the native object itself.
    static AnimatableFieldTable ForNativeObject(Object& object);
    /// Lists the fields of the script object behind a script component.
    static AnimatableFieldTable ForScript(Object& component, ScriptingClassPtr scriptClass);
    /// Lists the fields of an object to which a script refers by an ID, which is part of their paths.
    static AnimatableFieldTable ForReferencedObject(ScriptingObjectPtr object, int64_t referenceID);

    const AnimatableField* Find(uint32_t attribute) const;

private:
    class Builder;

    dynamic_array<AnimatableField> m_Fields{kMemAnimation}; // by their hashes
};

/// The type of the field's values, for a binding that asks for a number or an object. Null when the field is of the
/// other sort.
const NativeTypeRecord* GetValueTypeOfField(const AnimatableField& field, bool isPPtrCurve);

/// Whether curves hold the bits of whole numbers for this field. The name is a path: "settings.mode".
bool IsDiscreteField(ScriptingClassPtr scriptClass, core::string_ref path);
