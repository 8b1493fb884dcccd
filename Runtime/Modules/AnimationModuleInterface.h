#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Modules/ModuleInterfaces.h"
#include "Runtime/Mono/ScriptingTypes.h"

#include <cstdint>

class Object;
struct NativeTypeRecord;

/// What a curve of an animation clip drives, by hashes of names.
struct GenericBinding
{
    uint32_t path;      ///< of the game object, below the animated one
    uint32_t attribute; ///< CRC-32 of the property's name, unless a custom binding puts something else here
    int32_t script;     ///< instance ID
    int32_t typeID;     ///< of the component's class
    uint8_t customType; ///< the index of the custom binding that made it; 0 without one
    uint8_t isPPtrCurve;
    uint8_t isIntCurve;
    uint8_t isSerializeReferenceCurve;
};

/// The same for one animated game object.
struct BoundCurve
{
    uint32_t propertyIndex; ///< what the custom binding calls the property
    Object* target;
};

/// Makes properties of a native class animatable that have no stored field of their own, or must not be written
/// directly. Whoever has the class registers it with the animation module.
class AnimationBindingInterface
{
public:
    // The order of the virtual operations is part of the engine's interface.
    virtual float GetFloatValue(const BoundCurve& curve) const = 0;
    virtual void SetFloatValue(const BoundCurve& curve, float value) const = 0;
    virtual void SetPPtrValue(const BoundCurve& curve, int32_t instanceID) const = 0;
    virtual int32_t GetPPtrValue(const BoundCurve& curve) const = 0;

    /// False when the class has no such property.
    virtual bool GenerateBinding(core::string_ref attribute, bool isPPtrCurve, GenericBinding& binding) const = 0;
    /// Gives the type of the value; null when it cannot be bound.
    virtual const NativeTypeRecord* BindValue(Object& target, const GenericBinding& binding,
                                              uint32_t& propertyIndex) const = 0;

    virtual core::string PropertyPathToAttribute(Object& target, core::string_ref propertyPath) const = 0;
    virtual core::string AttributeToPropertyPath(const BoundCurve& curve) const = 0;

protected:
    ~AnimationBindingInterface() = default;
};

/// Fields of a script object (any object: see ResolveScriptFieldPath) that follow the curves of a clip.
class ClipPropertyCurveSet
{
public:
    virtual ~ClipPropertyCurveSet() = default;
    virtual void Evaluate(ScriptingObjectPtr target, float time) const = 0;
};

/// What others ask of the animation module.
class AnimationModuleInterface
{
public:
    /// For a class and those derived from it. Stored clips know the binding by its index.
    virtual void RegisterCustomBinding(const NativeTypeRecord& type, uint32_t index,
                                       const AnimationBindingInterface& binding) = 0;

    /// Binds a clip's curves to fields of the target. Null when the first is no clip.
    virtual ClipPropertyCurveSet* CreateClipPropertyCurveSet(Object&, ScriptingObjectPtr) const { return nullptr; }
    virtual void DestroyClipPropertyCurveSet(ClipPropertyCurveSet*&) const {} ///< null stays null

protected:
    ~AnimationModuleInterface() = default;
};
