/*
 * Generates six constraint components out of macros, since their engine calls differ mainly in
 * class and property names. CONSTRAINT writes the constructor, the weight, the active and locked
 * switches and the handling of sources; CONSTRAINT_VECTOR and CONSTRAINT_VALUE add a getter and a
 * setter for each property. All of them build the engine's method name with CONSTRAINT_CALL and
 * pass the component itself as the first argument. The structs add no fields, so sources and
 * offsets are read from and written to the engine on every call. The macros are undefined at the
 * end to keep them out of including files.
 */
#pragma once

#include "Host/ScriptingRuntime/CallEngine.h"
#include "ScriptClasses/QuarnEngine.h"

namespace QuarnEngine::Animations
{

/// A transform that a constraint follows, and how much.
struct ConstraintSource
{
    // Null by default, so a source follows nothing until this is set.
    Transform* sourceTransform = nullptr;
    // A source with only its transform set has weight 0 and no pull. ConstraintSource{target, 1}
    // sets both, in the order of the fields.
    float weight = 0;
};

/// The calls that all constraints have. Axes are bits: x is 1, y is 2, z is 4.
#define CONSTRAINT(name)                                                                                               \
    name() {}                                                                                                          \
    float GetWeight()                                                                                                  \
    {                                                                                                                  \
        return CallEngine<CONSTRAINT_CALL(name, "get_weight"), float>(this);                                           \
    }                                                                                                                  \
    void SetWeight(float weight)                                                                                       \
    {                                                                                                                  \
        CallEngine<CONSTRAINT_CALL(name, "set_weight")>(this, weight);                                                 \
    }                                                                                                                  \
    bool IsConstraintActive()                                                                                          \
    {                                                                                                                  \
        return CallEngine<CONSTRAINT_CALL(name, "get_constraintActive"), bool>(this);                                  \
    }                                                                                                                  \
    void SetConstraintActive(bool on)                                                                                  \
    {                                                                                                                  \
        CallEngine<CONSTRAINT_CALL(name, "set_constraintActive")>(this, on);                                           \
    }                                                                                                                  \
    bool IsLocked()                                                                                                    \
    {                                                                                                                  \
        return CallEngine<CONSTRAINT_CALL(name, "get_locked"), bool>(this);                                            \
    }                                                                                                                  \
    void SetLocked(bool locked)                                                                                        \
    {                                                                                                                  \
        CallEngine<CONSTRAINT_CALL(name, "set_locked")>(this, locked);                                                 \
    }                                                                                                                  \
    int32_t GetSourceCount()                                                                                           \
    {                                                                                                                  \
        return CallEngine<CONSTRAINT_CALL(name, "GetSourceCountInternal"), int32_t>(this);                             \
    }                                                                                                                  \
    void GetSources(List<ConstraintSource>* sources)                                                                   \
    {                                                                                                                  \
        CallEngine<CONSTRAINT_CALL(name, "GetSources")>(this, sources);                                                \
    }                                                                                                                  \
    void SetSources(List<ConstraintSource>* sources)                                                                   \
    {                                                                                                                  \
        CallEngine<CONSTRAINT_CALL(name, "SetSourcesInternal")>(this, sources);                                        \
    }                                                                                                                  \
    int32_t AddSource(const ConstraintSource& source)                                                                  \
    {                                                                                                                  \
        return CallEngine<CONSTRAINT_CALL(name, "AddSource_Injected"), int32_t>(this, source);                         \
    }                                                                                                                  \
    void RemoveSource(int32_t index)                                                                                   \
    {                                                                                                                  \
        CallEngine<CONSTRAINT_CALL(name, "RemoveSourceInternal")>(this, index);                                        \
    }                                                                                                                  \
    ConstraintSource GetSource(int32_t index)                                                                          \
    {                                                                                                                  \
        return CallEngine<CONSTRAINT_CALL(name, "GetSourceInternal_Injected"), ConstraintSource>(this, index);         \
    }                                                                                                                  \
    void SetSource(int32_t index, const ConstraintSource& source)                                                      \
    {                                                                                                                  \
        CallEngine<CONSTRAINT_CALL(name, "SetSourceInternal_Injected")>(this, index, source);                          \
    }
// Turns name into a string and joins the pieces: CONSTRAINT_CALL(AimConstraint, "get_weight") is
// "QuarnEngine.Animations.AimConstraint::get_weight". This has to be a literal, as it becomes a
// template argument of CallEngine. CONSTRAINT can mention this macro before its definition,
// because a macro's body is expanded only where it is used.
#define CONSTRAINT_CALL(name, method) "QuarnEngine.Animations." #name "::" method
// Property is the C++ name, pasted onto Get and Set; property is the engine's name as a string
// literal, joined to "get_" or "set_". The two are written separately and have to be kept in step.
// Type is both the getter's result and the setter's parameter, which is taken by value.
#define CONSTRAINT_PROPERTY(name, Type, Property, property, suffix)                                                    \
    Type Get##Property()                                                                                               \
    {                                                                                                                  \
        return CallEngine<CONSTRAINT_CALL(name, "get_" property suffix), Type>(this);                                  \
    }                                                                                                                  \
    void Set##Property(Type value)                                                                                     \
    {                                                                                                                  \
        CallEngine<CONSTRAINT_CALL(name, "set_" property suffix)>(this, value);                                        \
    }
// CONSTRAINT_VECTOR(PositionConstraint, TranslationAtRest, "translationAtRest") gives
// GetTranslationAtRest and SetTranslationAtRest, which call get_translationAtRest_Injected and
// set_translationAtRest_Injected.
#define CONSTRAINT_VECTOR(name, Property, property) CONSTRAINT_PROPERTY(name, Vector3, Property, property, "_Injected")
// For numbers, bools and pointers. Type may be a template such as Array<Vector3>*, but not one
// with a comma between its arguments: the preprocessor would take that comma for the start of the
// next macro argument.
#define CONSTRAINT_VALUE(name, Type, Property, property) CONSTRAINT_PROPERTY(name, Type, Property, property, "")

// Moves its transform with its sources. TranslationAxis holds axis bits, so 5 = 1 + 4 names x and
// z without y.
struct PositionConstraint final : Behaviour
{
    // Must name the enclosing struct, as the macro defines a constructor with that name. The
    // property macros put the name into engine strings, where another constraint's name would
    // address that class instead.
    CONSTRAINT(PositionConstraint)
    CONSTRAINT_VECTOR(PositionConstraint, TranslationAtRest, "translationAtRest")
    CONSTRAINT_VECTOR(PositionConstraint, TranslationOffset, "translationOffset")
    CONSTRAINT_VALUE(PositionConstraint, int32_t, TranslationAxis, "translationAxis")
};

// The counterpart of PositionConstraint for rotations, which are given as a Vector3, not as a
// Quaternion. A RotationAxis of 2 names y alone.
struct RotationConstraint final : Behaviour
{
    CONSTRAINT(RotationConstraint)
    CONSTRAINT_VECTOR(RotationConstraint, RotationAtRest, "rotationAtRest")
    CONSTRAINT_VECTOR(RotationConstraint, RotationOffset, "rotationOffset")
    CONSTRAINT_VALUE(RotationConstraint, int32_t, RotationAxis, "rotationAxis")
};

// The axis property is ScalingAxis here, not ScaleAxis as its neighbours would suggest. 7 = 1 + 2
// + 4 names all three axes.
struct ScaleConstraint final : Behaviour
{
    CONSTRAINT(ScaleConstraint)
    CONSTRAINT_VECTOR(ScaleConstraint, ScaleAtRest, "scaleAtRest")
    CONSTRAINT_VECTOR(ScaleConstraint, ScaleOffset, "scaleOffset")
    CONSTRAINT_VALUE(ScaleConstraint, int32_t, ScalingAxis, "scalingAxis")
};

// Has the rest, offset and axis values of RotationConstraint and adds the aiming: a vector to aim,
// one for up, and a world up that can be a vector or an object. WorldUpType is a plain int32_t
// that goes to the engine as given.
struct AimConstraint final : Behaviour
{
    CONSTRAINT(AimConstraint)
    CONSTRAINT_VECTOR(AimConstraint, RotationAtRest, "rotationAtRest")
    CONSTRAINT_VECTOR(AimConstraint, RotationOffset, "rotationOffset")
    CONSTRAINT_VALUE(AimConstraint, int32_t, RotationAxis, "rotationAxis")
    CONSTRAINT_VECTOR(AimConstraint, AimVector, "aimVector")
    CONSTRAINT_VECTOR(AimConstraint, UpVector, "upVector")
    CONSTRAINT_VECTOR(AimConstraint, WorldUpVector, "worldUpVector")
    CONSTRAINT_VALUE(AimConstraint, Transform*, WorldUpObject, "worldUpObject")
    CONSTRAINT_VALUE(AimConstraint, int32_t, WorldUpType, "worldUpType")
};

// Unlike AimConstraint, it has no aim vector and no axis bits, but a roll. UseUpObject is a
// property of its own, so SetWorldUpObject sends no change of it. Being made by the macro, its
// getter is GetUseUpObject, without the Is of IsLocked.
struct LookAtConstraint final : Behaviour
{
    CONSTRAINT(LookAtConstraint)
    CONSTRAINT_VALUE(LookAtConstraint, float, Roll, "roll")
    CONSTRAINT_VECTOR(LookAtConstraint, RotationAtRest, "rotationAtRest")
    CONSTRAINT_VECTOR(LookAtConstraint, RotationOffset, "rotationOffset")
    CONSTRAINT_VALUE(LookAtConstraint, Transform*, WorldUpObject, "worldUpObject")
    CONSTRAINT_VALUE(LookAtConstraint, bool, UseUpObject, "useUpObject")
};

// Follows position and rotation together, so it has rest values and axis bits for both. In place
// of a single offset there is an array for each kind, since every source has its own.
struct ParentConstraint final : Behaviour
{
    CONSTRAINT(ParentConstraint)
    CONSTRAINT_VECTOR(ParentConstraint, TranslationAtRest, "translationAtRest")
    CONSTRAINT_VECTOR(ParentConstraint, RotationAtRest, "rotationAtRest")
    CONSTRAINT_VALUE(ParentConstraint, int32_t, TranslationAxis, "translationAxis")
    CONSTRAINT_VALUE(ParentConstraint, int32_t, RotationAxis, "rotationAxis")
    CONSTRAINT_VALUE(ParentConstraint, Array<Vector3>*, TranslationOffsets, "translationOffsets")
    CONSTRAINT_VALUE(ParentConstraint, Array<Vector3>*, RotationOffsets, "rotationOffsets")

    // Offsets are those of a source.
    Vector3 GetTranslationOffset(int32_t index)
    {
        // Written by hand, as the property macros make getters without an index. The index picks
        // the source, as in GetSource, and goes to the engine unchanged.
        return CallEngine<CONSTRAINT_CALL(ParentConstraint, "GetTranslationOffsetInternal_Injected"), Vector3>(this,
                                                                                                               index);
    }
    // Sets the offset of one source, where SetTranslationOffsets takes the array for all.
    // SetTranslationOffset(1, {0, 2, 0}) gives the second source an offset of 2 along y.
    void SetTranslationOffset(int32_t index, const Vector3& offset)
    {
        CallEngine<CONSTRAINT_CALL(ParentConstraint, "SetTranslationOffsetInternal_Injected")>(this, index, offset);
    }
    Vector3 GetRotationOffset(int32_t index)
    {
        return CallEngine<CONSTRAINT_CALL(ParentConstraint, "GetRotationOffsetInternal_Injected"), Vector3>(this,
                                                                                                            index);
    }
    // Separate from the translation offset: a source that needs both takes two calls with the same
    // index.
    void SetRotationOffset(int32_t index, const Vector3& offset)
    {
        CallEngine<CONSTRAINT_CALL(ParentConstraint, "SetRotationOffsetInternal_Injected")>(this, index, offset);
    }
};

#undef CONSTRAINT
#undef CONSTRAINT_CALL
#undef CONSTRAINT_PROPERTY
#undef CONSTRAINT_VECTOR
#undef CONSTRAINT_VALUE

} // namespace QuarnEngine::Animations
