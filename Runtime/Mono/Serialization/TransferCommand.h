#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Mono/ScriptingTypes.h"
#include "Runtime/Serialize/TransferFlags.h"

// Types of script fields that are stored like a native value: the name here, the script class, the native type, and
// the meta flags of its fields. `common` and `core` are the tables of script classes.
#define SCRIPT_VALUE_TYPES(TYPE)                                                                                       \
    TYPE(Int32, common.int32, int32_t, kMetaNone)                                                                      \
    TYPE(Boolean, common.boolean, uint8_t, kMetaBool)                                                                  \
    TYPE(Single, common.single, float, kMetaNone)                                                                      \
    TYPE(Vector3, core.Vector3, Vector3f, kMetaNone)                                                                   \
    TYPE(Vector3Int, core.Vector3Int, int3_storage, kMetaNone)                                                         \
    TYPE(Vector2, core.Vector2, Vector2f, kMetaNone)                                                                   \
    TYPE(Vector2Int, core.Vector2Int, int2_storage, kMetaNone)                                                         \
    TYPE(Quaternion, core.Quaternion, Quaternionf, kMetaNone)                                                          \
    TYPE(Color, core.Color, ColorRGBAf, kMetaNone)                                                                     \
    TYPE(Bounds, core.Bounds, AABB, kMetaNone)                                                                         \
    TYPE(BoundsInt, core.BoundsInt, BoundsInt, kMetaNone)                                                              \
    TYPE(Byte, common.byte, uint8_t, kMetaNone)                                                                        \
    TYPE(Int16, common.int16, int16_t, kMetaNone)                                                                      \
    TYPE(Int64, common.int64, int64_t, kMetaNone)                                                                      \
    TYPE(Char, common.character, uint16_t, kMetaCharacter)                                                             \
    TYPE(Vector4, core.Vector4, Vector4f, kMetaNone)                                                                   \
    TYPE(Rect, core.Rect, Rectf, kMetaNone)                                                                            \
    TYPE(RectInt, core.RectInt, RectInt, kMetaNone)                                                                    \
    TYPE(Matrix4x4, core.Matrix4x4, Matrix4x4f, kMetaNone)                                                             \
    TYPE(Color32, core.Color32, ColorRGBA32, kMetaNone)                                                                \
    TYPE(LayerMask, core.LayerMask, BitField, kMetaNone)                                                               \
    TYPE(PropertyName, core.PropertyName, PropertyName, kMetaNone)                                                     \
    TYPE(SphericalHarmonicsL2, core.SphericalHarmonicsL2, SphericalHarmonicsL2, kMetaNone)                             \
    TYPE(Hash128, core.Hash128, Hash128, kMetaNone)                                                                    \
    TYPE(SByte, common.sbyte, int8_t, kMetaNone)                                                                       \
    TYPE(UInt16, common.uint16, uint16_t, kMetaNone)                                                                   \
    TYPE(UInt32, common.uint32, uint32_t, kMetaNone)                                                                   \
    TYPE(UInt64, common.uint64, uint64_t, kMetaNone)                                                                   \
    TYPE(Double, common.doubleClass, double, kMetaNone)

// Script objects that stand for a native value.
#define SCRIPT_WRAPPED_TYPES(TYPE)                                                                                     \
    TYPE(AnimationCurve, core.AnimationCurve, AnimationCurve)                                                          \
    TYPE(Gradient, core.Gradient, Gradient)                                                                            \
    TYPE(RectOffset, core.RectOffset, RectOffset)                                                                      \
    TYPE(GUIStyle, guiStyle, GUIStyle)

enum class ScriptFieldType : uint8_t
{
#define ENGINE_FIELD_TYPE(name, ...) k##name,
    SCRIPT_VALUE_TYPES(ENGINE_FIELD_TYPE) SCRIPT_WRAPPED_TYPES(ENGINE_FIELD_TYPE)
#undef ENGINE_FIELD_TYPE
        kString,
    kObjectReference,   ///< to an engine object, or a script of one
    kLazyLoadReference, ///< the instance ID alone
    kEmbeddedObject,    ///< a serializable class or struct of the game, stored field by field where it stands
    kManagedReference,  ///< marked [SerializeReference]
    kCallback,          ///< no field: a call of the object's OnBeforeSerialize or OnAfterDeserialize
};

enum class ScriptFieldForm : uint8_t
{
    kSingle,
    kArray,      ///< also a list
    kFixedBuffer ///< numbers that lie in the object itself
};

/// One step of a script object's transfer: what there is to know of a field. Each family has its own routine for a
/// type and form.
///
/// The fields of an embedded object follow its command, in the same list.
struct TransferCommand
{
    ScriptFieldType type;
    ScriptFieldForm form = ScriptFieldForm::kSingle;
    bool isList = false;
    bool isValueType = false;          ///< the value, or an element, lies in place
    bool hasManagedReferences = false; ///< somewhere inside the elements
    bool isAfterDeserialize = false;   ///< of callbacks
    uint16_t runLength = 1;            ///< commands, from this one on, whose values make one run of bytes
    uint32_t metaFlags = kMetaNone;
    uint32_t fieldOffset = 0;
    uint32_t childCount = 0; ///< commands that follow and belong to this one, those of all levels together
    uint32_t size = 0;       ///< in bytes: of an element, or of a whole fixed buffer
    uint32_t storedSize = 0; ///< the least that a value, or an element, takes in a stream
    uint32_t runSize = 0;    ///< of the run, which is the same in the object and in a stream. 0: none
    const char* fieldName = nullptr;
    const char* className = nullptr;        ///< of valueClass
    ScriptingClassPtr valueClass = nullptr; ///< of the value, or of an element
    union
    {
        ScriptingClassPtr listClass = nullptr;
        ScriptingMethodPtr method; ///< of callbacks
    };
};
static_assert(sizeof(TransferCommand) <= 64); // a cache line for each field

using TransferCommandList = dynamic_array<TransferCommand>;

/// The stored fields of a class in file order, those of its base classes first.
struct ClassCommandSet
{
    TransferCommandList fields;
    TransferCommandList references; ///< only what may lead to engine objects, for those who look for them
};

/// Problems are reported by the caller: reporting may run scripts, which may ask for a command set.
struct TransferCommandProblems
{
    dynamic_array<core::string> errors;
    core::string depthWarning;
    ScriptingClassPtr classTooDeep = nullptr;
};

void BuildClassCommandSet(ScriptingClassPtr scriptClass, ClassCommandSet& set, TransferCommandProblems& problems);

/// Whether fields of the class are stored with their owner; or, by reference, may be stored beside it.
bool IsSerializableScriptClass(ScriptingClassPtr scriptClass, bool byReference);
