#pragma once

#include "Modules/Animation/Binding/AnimatableFields.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/String.h"
#include "Runtime/Modules/AnimationModuleInterface.h"

#include <map>

class GameObject;
class Transform;

constexpr int32_t kAnimatorTypeID = 95;
/// The custom type of an animator's own values: motion, root and human curves. Their attribute is a HumanCurveIndex.
constexpr uint8_t kAnimatorValueBinding = 8;

/// Finds what a curve of a clip drives:
///
///     GenericBinding binding = bindings.Create("Door/Lamp", Light::GetClassType(), 0, "m_Color.r", false);
///     BoundCurve curve;
///     if (bindings.Bind(binding, lampTransform, curve))
///         SetFloatValue(curve, 0.5F);
///
/// Binding is by the classes' stored fields, except where another module has registered a custom binding for a class.
/// Main thread only. The animation module owns the one that all share.
class GenericAnimationBindings
{
public:
    static constexpr uint32_t kCustomTypeCount = 42;

    GenericAnimationBindings();
    ~GenericAnimationBindings();
    GenericAnimationBindings(const GenericAnimationBindings&) = delete;
    /// The bindings that all share. They exist while the module runs.
    static GenericAnimationBindings& Get() { return *s_Instance; }

    void RegisterCustomBinding(const NativeTypeRecord& type, uint32_t index, const AnimationBindingInterface& binding);

    const AnimationBindingInterface* GetCustomBinding(uint32_t index) const { return m_CustomBindings[index]; }

    /// Makes the binding of a curve. `scriptID` names the script asset, for script components.
    GenericBinding Create(core::string_ref path, const NativeTypeRecord& type, int32_t scriptID,
                          core::string_ref attribute, bool isPPtrCurve) const;

    /// Binds to a component of the transform's game object, or to the game object itself. Returns the type of the
    /// value, or null when there is no such value. For an animator's own values it returns a float's type, and `curve`
    /// stays as it is.
    const NativeTypeRecord* Bind(const GenericBinding& binding, Transform& transform, BoundCurve& curve);

    /// Forgets all script classes, which are about to go.
    void ForgetScripts();

private:
    struct Registration
    {
        const NativeTypeRecord* type;
        uint32_t index;
    };

    const NativeTypeRecord* BindCustom(const GenericBinding& binding, const GameObject& gameObject, BoundCurve& curve);
    const NativeTypeRecord* BindNativeField(Object& object, uint32_t attribute, bool isPPtrCurve, BoundCurve& curve);
    const NativeTypeRecord* BindScriptField(Object& object, const GenericBinding& binding, BoundCurve& curve);
    const NativeTypeRecord* BindReferencedField(Object& target, class ScriptHost& host, const GenericBinding& binding,
                                                BoundCurve& curve);

    static GenericAnimationBindings* s_Instance;

    dynamic_array<Registration> m_Registrations{kMemAnimation};
    const AnimationBindingInterface* m_CustomBindings[kCustomTypeCount] = {};
    std::map<const NativeTypeRecord*, AnimatableFieldTable> m_NativeFields;
    std::map<ScriptingClassPtr, AnimatableFieldTable> m_ScriptFields;
    std::map<std::pair<int64_t, ScriptingClassPtr>, AnimatableFieldTable> m_ReferencedFields; // by reference ID
};

/// Makes a binding to a property of a transform. Its kind takes the place of the attribute's hash.
GenericBinding CreateTransformBinding(core::string_ref path, AnimatedPropertyKind kind);

bool IsAnimatorClass(const NativeTypeRecord* type);
bool GenericBindingIsAnimatorParameter(const GenericBinding& binding);
/// Whether curves hold the bits of whole numbers for this field of a script component.
bool IsDiscreteScriptField(int32_t scriptID, core::string_ref attribute, const NativeTypeRecord* type);

// --- Values of bound curves. Those that write answer whether the target must be told of a new value. ---

float GetFloatValue(const BoundCurve& curve);
bool SetFloatValue(const BoundCurve& curve, float value);
/// Sets a discrete field. Other fields must not be set this way.
bool SetIntValue(const BoundCurve& curve, int32_t value);
int32_t GetObjectValue(const BoundCurve& curve); ///< an instance ID
bool SetObjectValue(const BoundCurve& curve, int32_t instanceID);

/// Tells a target that its values were written. Call it once for each run of values.
void NotifyBoundTargetChanged(Object& target);
