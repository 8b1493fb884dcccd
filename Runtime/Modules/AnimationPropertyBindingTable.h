#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Modules/AnimationModuleInterface.h"

/// A custom binding that is a list of properties, each with its getter and setter:
///
///     table.Add("m_Range", [](Object& light) { ... }, [](Object& light, float value) { ... });
///     animation->RegisterCustomBinding(Light::GetClassType(), 25, table);
class AnimationPropertyBindingTable final : public AnimationBindingInterface
{
public:
    using Getter = float (*)(Object& target);
    using Setter = void (*)(Object& target, float value);

    /// Without a type, the value is a float.
    void Add(core::string_ref path, Getter getter, Setter setter, const NativeTypeRecord* valueType = nullptr);

    float GetFloatValue(const BoundCurve& curve) const override;
    void SetFloatValue(const BoundCurve& curve, float value) const override;
    void SetPPtrValue(const BoundCurve&, int32_t) const override {}
    int32_t GetPPtrValue(const BoundCurve&) const override { return 0; }
    bool GenerateBinding(core::string_ref attribute, bool isPPtrCurve, GenericBinding& binding) const override;
    const NativeTypeRecord* BindValue(Object& target, const GenericBinding& binding,
                                      uint32_t& propertyIndex) const override;
    core::string PropertyPathToAttribute(Object&, core::string_ref) const override { return {}; }
    core::string AttributeToPropertyPath(const BoundCurve&) const override { return {}; }

private:
    struct Property
    {
        uint32_t id; // CRC-32 of the path
        Getter getter;
        Setter setter;
        const NativeTypeRecord* valueType;
    };
    const Property* Find(uint32_t id) const;

    dynamic_array<Property> m_Properties{kMemAnimation};
};
