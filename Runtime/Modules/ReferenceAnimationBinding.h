/*
 * Lets an animation curve set and read one object reference through a getter and a setter fixed at
 * compile time. GenerateBinding matches the attribute name and stores the ID; later calls cast the
 * curve's target to the class and go through the two member functions. Float curves are refused,
 * so the float methods do nothing.
 */
#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Modules/AnimationModuleInterface.h"

/// A custom binding for one reference of a class, such as the sprite that a renderer shows:
///
///     using SpriteBinding = ReferenceAnimationBinding<&SpriteRenderer::GetSprite, &SpriteRenderer::SetSprite>;
///     static const SpriteBinding s_Binding("m_Sprite", 0);
///     animation->RegisterCustomBinding(SpriteRenderer::GetClassType(), 23, s_Binding);
template <auto kGet, auto kSet>
class ReferenceAnimationBinding;

// Deduces both classes from the member pointers. A getter and a setter that disagree on the class
// or on the reference type do not match and fail to compile.
template <class Target, class Value, PPtr<Value> (Target::*kGet)() const, void (Target::*kSet)(PPtr<Value>)>
class ReferenceAnimationBinding<kGet, kSet> final : public AnimationBindingInterface
{
public:
    /// Bindings of clips name the attribute by `id`.
    ReferenceAnimationBinding(core::string_ref attribute, uint32_t id) : m_Attribute(attribute), m_ID(id) {}

    float GetFloatValue(const BoundCurve&) const override { return 0; }
    void SetFloatValue(const BoundCurve&, float) const override {}
    void SetPPtrValue(const BoundCurve& curve, int32_t instanceID) const override
    {
        (static_cast<Target*>(curve.target)->*kSet)(PPtr<Value>(instanceID));
    }
    int32_t GetPPtrValue(const BoundCurve& curve) const override
    {
        return (static_cast<const Target*>(curve.target)->*kGet)().GetInstanceID();
    }

    bool GenerateBinding(core::string_ref attribute, bool isPPtrCurve, GenericBinding& binding) const override
    {
        if (!isPPtrCurve || attribute != m_Attribute)
            return false;
        binding.attribute = m_ID;
        return true;
    }
    const NativeTypeRecord* BindValue(Object&, const GenericBinding&, uint32_t&) const override
    {
        // Reports the class of the reference, not that of the object which holds it.
        return &Value::GetClassType();
    }

    core::string PropertyPathToAttribute(Object&, core::string_ref) const override { return {}; }
    core::string AttributeToPropertyPath(const BoundCurve&) const override { return {}; }

private:
    const core::string_ref m_Attribute;
    const uint32_t m_ID;
};
