#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Modules/ModuleInterfaces.h"
#include "Runtime/Mono/ScriptingTypes.h"

#include <cstdint>
#include <memory>

class Component;
class GameObject;
class Matrix4x4f;
class Object;
class Renderer;
struct JobFence;
struct NativeTypeRecord;

class AnimationBindingInterface;

/// The property that a curve of an animation clip drives, named by hashes.
struct GenericBinding
{
    uint32_t path = 0;      ///< of the path from the animated game object down to the property's
    uint32_t attribute = 0; ///< CRC-32 of the property's name, unless a custom binding puts something else here
    int32_t script = 0;     ///< instance ID
    int32_t typeID = -1;    ///< the class of the component
    uint8_t customType = 0; ///< the index of the custom binding that made it; 0 without one
    uint8_t isPPtrCurve = 0;
    uint8_t isIntCurve = 0;
    uint8_t isSerializeReferenceCurve = 0; ///< the value is in an object that a script refers to
};

/// A binding for one animated game object: a value that can be read and written as long as the target lives.
struct BoundCurve
{
    uint32_t propertyIndex = 0; ///< what the custom binding calls the property
    Object* target = nullptr;

    // Only the animation module uses these.
    const AnimationBindingInterface* binding = nullptr; ///< null for what the module reads and writes itself
    uint32_t kind = 0;                     ///< an AnimatedPropertyKind: how the module reads and writes the value
    void* value = nullptr;                 ///< where it lies in the target
    std::shared_ptr<const void> keepAlive; ///< the script object in which it lies, when it isn't the target's own
};

/// Makes properties of a native class animatable that have no stored field of their own, or must not be written
/// directly. The module of the class registers it with the animation module.
class AnimationBindingInterface
{
public:
    // The order of the virtual operations is part of the engine's interface.
    virtual float GetFloatValue(const BoundCurve& curve) const = 0;
    virtual void SetFloatValue(const BoundCurve& curve, float value) const = 0;
    virtual void SetPPtrValue(const BoundCurve& curve, int32_t instanceID) const = 0;
    virtual int32_t GetPPtrValue(const BoundCurve& curve) const = 0;

    /// Returns false when the class has no such property.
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

/// The functions of the animation module for other modules.
class AnimationModuleInterface
{
public:
    /// Registers a binding for a class and those derived from it. Stored clips know it by its index.
    virtual void RegisterCustomBinding(const NativeTypeRecord& type, uint32_t index,
                                       const AnimationBindingInterface& binding) = 0;

    /// Binds a clip's curves to fields of the target. Returns null when the first is no clip.
    virtual ClipPropertyCurveSet* CreateClipPropertyCurveSet(Object&, ScriptingObjectPtr) const { return nullptr; }
    virtual void DestroyClipPropertyCurveSet(ClipPropertyCurveSet*&) const {} ///< null stays null

    /// The animator of this game object: its own, or the nearest above it. Null when there is none.
    virtual Component* FindAnimator(const GameObject&) const { return nullptr; }
    /// For skinned meshes whose bones are no transforms any more: the places of the bones in the animator's skeleton.
    /// Returns false when the bones are transforms, or, with an error in the log, when the skeleton lacks one of them.
    virtual bool GetSkeletonBoneIndices(Component& animator, const uint32_t*, size_t, uint16_t*) const { return false; }
    /// Where such bones are, seen from another space than the world. Returns false when the animator shows nothing.
    virtual bool GetSkeletonBoneMatrices(Component& animator, const uint16_t* bones, size_t count,
                                         const Matrix4x4f& worldToSpace, Matrix4x4f* matrices) const
    {
        return false;
    }
    /// Jobs that use what the animator writes run after this fence, and leave theirs here. Returns null without one.
    virtual JobFence* GetAnimatorJobFence(Component& animator) const { return nullptr; }
    /// Called before the renderer tells its listeners. Animators that rest while nobody sees their renderers may not
    /// listen to a new renderer yet.
    virtual void OnRendererBecameVisible(Renderer&) const {}

protected:
    ~AnimationModuleInterface() = default;
};
