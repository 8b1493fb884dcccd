#include "Modules/Animation/Constraints/ConstraintAnimationBinding.h"

#include "Modules/Animation/Constraints/AimConstraint.h"
#include "Modules/Animation/Constraints/LookAtConstraint.h"
#include "Modules/Animation/Constraints/ParentConstraint.h"
#include "Modules/Animation/Constraints/PositionConstraint.h"
#include "Modules/Animation/Constraints/RotationConstraint.h"
#include "Modules/Animation/Constraints/ScaleConstraint.h"
#include "Runtime/BaseClasses/ValueTypes.h"
#include "Runtime/Core/ParseNumber.h"
#include "Runtime/Modules/AnimationModuleInterface.h"
#include "Runtime/Transform/Transform.h"

namespace
{
/// A field that is a number, a truth value or a transform. Those of sources take the index of one; the others ignore
/// it.
struct Property
{
    bool IsReference() const { return getReference; }

    const char* name;
    bool isBool = false; ///< is set to 0 or 1
    float (*get)(const IConstraint& constraint, int32_t source) = nullptr;
    void (*set)(IConstraint& constraint, int32_t source, float value) = nullptr;
    PPtr<Transform> (*getReference)(const IConstraint& constraint, int32_t source) = nullptr;
    void (*setReference)(IConstraint& constraint, int32_t source, PPtr<Transform> value) = nullptr;
};

bool IsOn(float value)
{
    return value > 0.001F || value < -0.001F;
}

// --- Properties from getters and setters ---

template <class>
struct Getter;
template <class Result, class Class_, class... A>
struct Getter<Result (Class_::*)(A...) const>
{
    using Class = Class_;
};
template <auto kGet>
using ClassOf = typename Getter<decltype(kGet)>::Class;

template <auto kGet, auto kSet>
constexpr Property Number(const char* name)
{
    using Class = ClassOf<kGet>;
    return {.name = name,
            .get = [](const IConstraint& c, int32_t) { return (static_cast<const Class&>(c).*kGet)(); },
            .set = [](IConstraint& c, int32_t, float value) { (static_cast<Class&>(c).*kSet)(value); }};
}

template <auto kGet, auto kSet, int kAxis>
constexpr Property Coordinate(const char* name)
{
    using Class = ClassOf<kGet>;
    return {.name = name,
            .get = [](const IConstraint& c, int32_t) { return (static_cast<const Class&>(c).*kGet)()[kAxis]; },
            .set =
                [](IConstraint& c, int32_t, float value)
            {
                Vector3f vector = (static_cast<Class&>(c).*kGet)();
                vector[kAxis] = value;
                (static_cast<Class&>(c).*kSet)(vector);
            }};
}

template <auto kGet, auto kSet, int kAxis>
constexpr Property CoordinateOfSource(const char* name)
{
    using Class = ClassOf<kGet>;
    return {.name = name,
            .get = [](const IConstraint& c, int32_t source)
            { return (static_cast<const Class&>(c).*kGet)(source)[kAxis]; },
            .set =
                [](IConstraint& c, int32_t source, float value)
            {
                Vector3f vector = (static_cast<Class&>(c).*kGet)(source);
                vector[kAxis] = value;
                (static_cast<Class&>(c).*kSet)(source, vector);
            }};
}

template <auto kGet, auto kSet, int kAxis>
constexpr Property Axis(const char* name)
{
    using Class = ClassOf<kGet>;
    return {.name = name,
            .isBool = true,
            .get = [](const IConstraint& c, int32_t)
            { return float((static_cast<const Class&>(c).*kGet)() >> kAxis & 1); },
            .set =
                [](IConstraint& c, int32_t, float value)
            {
                Class& constraint = static_cast<Class&>(c);
                (constraint.*kSet)(((constraint.*kGet)() & ~(1U << kAxis)) | uint32_t(value) << kAxis);
            }};
}

template <class Class>
constexpr Property WorldUpObject()
{
    return {.name = "m_WorldUpObject",
            .getReference = [](const IConstraint& c, int32_t)
            { return static_cast<const Class&>(c).GetWorldUpObject(); },
            .setReference = [](IConstraint& c, int32_t, PPtr<Transform> value)
            { static_cast<Class&>(c).SetWorldUpObject(value); }};
}

constexpr Property kWeight = Number<&IConstraint::GetWeight, &IConstraint::SetWeight>("m_Weight");
constexpr Property kActive = {.name = "m_Active",
                              .isBool = true,
                              .get = [](const IConstraint& c, int32_t) { return float(c.GetActive()); },
                              .set = [](IConstraint& c, int32_t, float value) { c.SetActive(IsOn(value)); }};
constexpr Property kActiveAsNumber = {.name = kActive.name, .get = kActive.get, .set = kActive.set};
constexpr Property kSourceTransform = {.name = "sourceTransform",
                                       .getReference = [](const IConstraint& c, int32_t source)
                                       { return c.GetSource(source).sourceTransform; },
                                       .setReference =
                                           [](IConstraint& c, int32_t source, PPtr<Transform> value) {
                                               c.SetSource(source, {value, c.GetSource(source).weight});
                                           }};
constexpr Property kSourceWeight = {.name = "weight",
                                    .get = [](const IConstraint& c, int32_t source)
                                    { return c.GetSource(source).weight; },
                                    .set =
                                        [](IConstraint& c, int32_t source, float value) {
                                            c.SetSource(source, {c.GetSource(source).sourceTransform, value});
                                        }};

using Single = SingleValueConstraint;
template <int kIndex>
constexpr Property AtRest(const char* name)
{
    return Coordinate<&Single::GetAtRest, &Single::SetAtRest, kIndex>(name);
}
template <int kIndex>
constexpr Property Offset(const char* name)
{
    return Coordinate<&Single::GetOffset, &Single::SetOffset, kIndex>(name);
}
template <int kIndex>
constexpr Property Affects(const char* name)
{
    return Axis<&Single::GetAxes, &Single::SetAxes, kIndex>(name);
}

using Parent = ParentConstraint;
template <int kIndex>
constexpr Property
    kParentTranslationOffset = CoordinateOfSource<&Parent::GetTranslationOffset, &Parent::SetTranslationOffset, kIndex>(
        "m_TranslationOffsets.Array.data[");
template <int kIndex>
constexpr Property kParentRotationOffset =
    CoordinateOfSource<&Parent::GetRotationOffset, &Parent::SetRotationOffset, kIndex>("m_RotationOffsets.Array.data[");

// --- The classes. Stored clips know the properties by their places. ---

constexpr Property kPositionProperties[] = {AtRest<0>("m_RestTranslation.x"),
                                            AtRest<1>("m_RestTranslation.y"),
                                            AtRest<2>("m_RestTranslation.z"),
                                            kWeight,
                                            Offset<0>("m_TranslationOffset.x"),
                                            Offset<1>("m_TranslationOffset.y"),
                                            Offset<2>("m_TranslationOffset.z"),
                                            Affects<0>("m_AffectTranslationX"),
                                            Affects<1>("m_AffectTranslationY"),
                                            Affects<2>("m_AffectTranslationZ"),
                                            kActive,
                                            kSourceTransform,
                                            kSourceWeight};

constexpr Property kRotationProperties[] = {AtRest<0>("m_RestRotation.x"),
                                            AtRest<1>("m_RestRotation.y"),
                                            AtRest<2>("m_RestRotation.z"),
                                            kWeight,
                                            Offset<0>("m_RotationOffset.x"),
                                            Offset<1>("m_RotationOffset.y"),
                                            Offset<2>("m_RotationOffset.z"),
                                            Affects<0>("m_AffectRotationX"),
                                            Affects<1>("m_AffectRotationY"),
                                            Affects<2>("m_AffectRotationZ"),
                                            kActive,
                                            kSourceTransform,
                                            kSourceWeight};

constexpr Property kScaleProperties[] = {AtRest<0>("m_ScaleAtRest.x"),
                                         AtRest<1>("m_ScaleAtRest.y"),
                                         AtRest<2>("m_ScaleAtRest.z"),
                                         kWeight,
                                         Offset<0>("m_ScalingOffset.x"),
                                         Offset<1>("m_ScalingOffset.y"),
                                         Offset<2>("m_ScalingOffset.z"),
                                         Affects<0>("m_AffectScalingX"),
                                         Affects<1>("m_AffectScalingY"),
                                         Affects<2>("m_AffectScalingZ"),
                                         kActive,
                                         kSourceTransform,
                                         kSourceWeight};

constexpr Property kAimProperties[] = {kWeight,
                                       Affects<0>("m_AffectRotationX"),
                                       Affects<1>("m_AffectRotationY"),
                                       Affects<2>("m_AffectRotationZ"),
                                       kActive,
                                       WorldUpObject<AimConstraint>(),
                                       kSourceTransform,
                                       kSourceWeight};

constexpr Property kParentProperties[] = {
    kWeight,
    Axis<&Parent::GetTranslationAxes, &Parent::SetTranslationAxes, 0>("m_AffectTranslationX"),
    Axis<&Parent::GetTranslationAxes, &Parent::SetTranslationAxes, 1>("m_AffectTranslationY"),
    Axis<&Parent::GetTranslationAxes, &Parent::SetTranslationAxes, 2>("m_AffectTranslationZ"),
    Axis<&Parent::GetRotationAxes, &Parent::SetRotationAxes, 0>("m_AffectRotationX"),
    Axis<&Parent::GetRotationAxes, &Parent::SetRotationAxes, 1>("m_AffectRotationY"),
    Axis<&Parent::GetRotationAxes, &Parent::SetRotationAxes, 2>("m_AffectRotationZ"),
    kActive,
    kParentTranslationOffset<0>,
    kParentTranslationOffset<1>,
    kParentTranslationOffset<2>,
    kParentRotationOffset<0>,
    kParentRotationOffset<1>,
    kParentRotationOffset<2>,
    kSourceTransform,
    kSourceWeight};

constexpr Property kLookAtProperties[] = {
    kWeight,          kActiveAsNumber, WorldUpObject<LookAtConstraint>(),
    kSourceTransform, kSourceWeight,   Number<&LookAtConstraint::GetRoll, &LookAtConstraint::SetRoll>("m_Roll")};

// --- Attributes ---

constexpr uint32_t kPropertyBits = 4; // of an attribute; above them stands the source's index, or only ones

struct ParsedAttribute
{
    const Property* property = nullptr;
    int32_t source = -1;
};

/// Returns the number in "name[2]...".
int32_t ParseSource(core::string_ref attribute, core::string_ref name)
{
    const size_t bracket = attribute.find('[');
    return attribute.starts_with(name) && bracket != core::string_ref::npos && attribute.contains("]")
               ? core::StringToInt(attribute.substr(bracket + 1))
               : -1;
}

ParsedAttribute ParseConstraintBindingAttribute(std::span<const Property> properties, core::string_ref attribute)
{
    constexpr core::string_ref kSources = "m_Sources.Array.data[";
    if (attribute.contains(kSources))
        for (const Property& property : properties)
            if ((property.name == kSourceTransform.name || property.name == kSourceWeight.name) &&
                attribute.contains(property.name))
                return {&property, ParseSource(attribute, kSources)};
    for (const Property& property : properties)
        if (attribute.contains(property.name))
            return {&property, ParseSource(attribute, property.name)};
    return {};
}

class ConstraintAnimationBinding final : public AnimationBindingInterface
{
public:
    explicit constexpr ConstraintAnimationBinding(std::span<const Property> properties) : m_Properties(properties) {}

    float GetFloatValue(const BoundCurve& curve) const override
    {
        const Property* property = Find(curve.propertyIndex);
        return property && property->get ? property->get(GetConstraint(curve), GetSource(curve)) : 0;
    }

    void SetFloatValue(const BoundCurve& curve, float value) const override
    {
        const Property* property = Find(curve.propertyIndex);
        if (property && property->set)
            property->set(GetConstraint(curve), GetSource(curve), property->isBool ? IsOn(value) : value);
    }

    void SetPPtrValue(const BoundCurve& curve, int32_t instanceID) const override
    {
        const Property* property = Find(curve.propertyIndex);
        if (property && property->setReference)
            property->setReference(GetConstraint(curve), GetSource(curve), PPtr<Transform>(instanceID));
    }

    int32_t GetPPtrValue(const BoundCurve& curve) const override
    {
        const Property* property = Find(curve.propertyIndex);
        return property && property->getReference
                   ? property->getReference(GetConstraint(curve), GetSource(curve)).GetInstanceID()
                   : 0;
    }

    bool GenerateBinding(core::string_ref attribute, bool isPPtrCurve, GenericBinding& binding) const override
    {
        const ParsedAttribute parsed = ParseConstraintBindingAttribute(m_Properties, attribute);
        if (!parsed.property || parsed.property->IsReference() != isPPtrCurve)
            return false;
        uint32_t index = uint32_t(parsed.property - m_Properties.data());
        if (m_Properties.data() == kParentProperties) // the offsets, whose coordinates have the same name
            index += attribute.ends_with("z") ? 2 : attribute.ends_with("y") ? 1 : 0;
        binding.attribute = uint32_t(parsed.source) << kPropertyBits | index;
        return true;
    }

    const NativeTypeRecord* BindValue(Object&, const GenericBinding& binding, uint32_t& propertyIndex) const override
    {
        const Property* property = Find(binding.attribute);
        if (!property || property->IsReference() != bool(binding.isPPtrCurve))
            return nullptr;
        propertyIndex = binding.attribute;
        return property->IsReference() ? &Transform::GetClassType()
                                       : &GetValueType(property->isBool ? kBoolType : kFloatType);
    }

    core::string PropertyPathToAttribute(Object&, core::string_ref) const override { return {}; }
    core::string AttributeToPropertyPath(const BoundCurve&) const override { return {}; }

private:
    static IConstraint& GetConstraint(const BoundCurve& curve) { return static_cast<IConstraint&>(*curve.target); }
    static int32_t GetSource(const BoundCurve& curve) { return int32_t(curve.propertyIndex) >> kPropertyBits; }
    const Property* Find(uint32_t attribute) const
    {
        const uint32_t index = attribute & ((1 << kPropertyBits) - 1);
        return index < m_Properties.size() ? &m_Properties[index] : nullptr;
    }

    std::span<const Property> m_Properties;
};

/// Stored clips know the binding by its index.
template <class Class, const auto& kProperties, uint32_t kIndex>
void Register()
{
    static_assert(std::size(kProperties) <= 1 << kPropertyBits);
    static const ConstraintAnimationBinding s_Binding(kProperties);
    if (AnimationModuleInterface* animation = GetAnimationModuleInterface())
        animation->RegisterCustomBinding(Class::GetClassType(), kIndex, s_Binding);
}
} // namespace

void RegisterPositionConstraintBinding()
{
    Register<PositionConstraint, kPositionProperties, 31>();
}
void RegisterRotationConstraintBinding()
{
    Register<RotationConstraint, kRotationProperties, 32>();
}
void RegisterScaleConstraintBinding()
{
    Register<ScaleConstraint, kScaleProperties, 33>();
}
void RegisterAimConstraintBinding()
{
    Register<AimConstraint, kAimProperties, 34>();
}
void RegisterParentConstraintBinding()
{
    Register<ParentConstraint, kParentProperties, 35>();
}
void RegisterLookAtConstraintBinding()
{
    Register<LookAtConstraint, kLookAtProperties, 36>();
}
