/*
 * Connects animation curves to getters and setters in two steps. GenerateBinding turns a
 * property's name into its hash, and BindValue turns that hash into a position in the list.
 * Reading and writing then go straight to that position without a search, so entries must keep
 * their places while curves are bound.
 */
#include "Runtime/Modules/AnimationPropertyBindingTable.h"

#include "Runtime/BaseClasses/ValueTypes.h"
#include "Runtime/Core/CRC32.h"

#include <algorithm>

void AnimationPropertyBindingTable::Add(core::string_ref path, Getter getter, Setter setter,
                                        const NativeTypeRecord* valueType)
{
    m_Properties.push_back({HashName(path), getter, setter, valueType ? valueType : &GetValueType(kFloatType)});
}

const AnimationPropertyBindingTable::Property* AnimationPropertyBindingTable::Find(uint32_t id) const
{
    // Takes the first match, so a second entry with the same path is never reached.
    const Property* const found = std::find_if(m_Properties.begin(), m_Properties.end(),
                                               [id](const Property& property) { return property.id == id; });
    return found != m_Properties.end() ? found : nullptr;
}

float AnimationPropertyBindingTable::GetFloatValue(const BoundCurve& curve) const
{
    // The index is not checked: it must come from BindValue of this same table.
    return m_Properties[curve.propertyIndex].getter(*curve.target);
}

void AnimationPropertyBindingTable::SetFloatValue(const BoundCurve& curve, float value) const
{
    m_Properties[curve.propertyIndex].setter(*curve.target, value);
}

bool AnimationPropertyBindingTable::GenerateBinding(core::string_ref attribute, bool isPPtrCurve,
                                                    GenericBinding& binding) const
{
    // Object references find nothing here, because getters and setters handle floats only. On
    // failure the binding stays untouched.
    const Property* property = isPPtrCurve ? nullptr : Find(HashName(attribute));
    if (!property)
        return false;
    binding.attribute = property->id;
    return true;
}

const NativeTypeRecord* AnimationPropertyBindingTable::BindValue(Object&, const GenericBinding& binding,
                                                                 uint32_t& propertyIndex) const
{
    const Property* property = binding.isPPtrCurve ? nullptr : Find(binding.attribute);
    if (!property)
        return nullptr;
    // The distance from the start is the index: the third property gets 2.
    propertyIndex = uint32_t(property - m_Properties.begin());
    return property->valueType;
}
