#include "Modules/Animation/Binding/LegacyPropertyBinding.h"

#include "Runtime/Core/ParseNumber.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformPath.h"

#include <optional>

namespace
{
/// Sets one number in a property of a renderer's material. The curve's kind tells which material it is.
class MaterialValueBinding final : public AnimationBindingInterface
{
public:
    float GetFloatValue(const BoundCurve&) const override { return 0; }
    void SetFloatValue(const BoundCurve& curve, float value) const override
    {
        auto& renderer = static_cast<Renderer&>(*curve.target);
        if (curve.kind >= uint32_t(renderer.GetMaterialCount()))
            return;
        Material* material = renderer.GetAndAssignInstantiatedMaterial(int32_t(curve.kind), true);
        if (!material)
            return;
        const FastPropertyName name(curve.propertyIndex & kNameMask);
        const uint32_t component = curve.propertyIndex >> kComponentShift & 3;
        switch (curve.propertyIndex >> kSortShift)
        {
        case kNumber:
            material->SetFloat(name, value);
            break;
        case kColorComponent:
            material->SetColorComponent(name, component, value);
            break;
        case kScaleOffsetComponent:
            material->SetTextureScaleOffsetComponent(name, component, value);
            break;
        }
    }
    void SetPPtrValue(const BoundCurve&, int32_t) const override {}
    int32_t GetPPtrValue(const BoundCurve&) const override { return 0; }
    bool GenerateBinding(core::string_ref, bool, GenericBinding&) const override { return false; }
    const NativeTypeRecord* BindValue(Object&, const GenericBinding&, uint32_t&) const override { return nullptr; }
    core::string PropertyPathToAttribute(Object&, core::string_ref) const override { return {}; }
    core::string AttributeToPropertyPath(const BoundCurve&) const override { return {}; }

    /// Fills in which number of which material.
    bool Bind(core::string_ref attribute, BoundCurve& curve) const
    {
        curve.kind = 0;
        if (!attribute.empty() && attribute.front() == '[')
        {
            const size_t dot = attribute.find('.');
            if (dot == core::string_ref::npos)
                return false;
            curve.kind = uint32_t(core::StringToInt(attribute.substr(1)));
            attribute = attribute.substr(dot + 1);
        }

        const size_t dot = attribute.find('.');
        const core::string name(attribute.substr(0, dot), kMemTempAlloc);
        const std::optional<uint32_t> number =
            dot == core::string_ref::npos ? kNumber << kSortShift : ParseComponent(attribute.substr(dot + 1));
        if (!number)
            return false;
        curve.propertyIndex = *number | (FastPropertyName(name.c_str()).index & kNameMask);
        return true;
    }

private:
    enum Sort : uint32_t
    {
        kNumber,
        kColorComponent,
        kScaleOffsetComponent
    };
    static constexpr uint32_t kNameMask = 0xFFFFFF, kComponentShift = 24, kSortShift = 26;

    /// Reads which component of a property a name's end stands for. Longer names count by their first character, except
    /// for those that begin with "r", "s" or "o".
    static std::optional<uint32_t> ParseComponent(core::string_ref suffix)
    {
        const auto make = [](Sort sort, uint32_t component)
        { return sort << kSortShift | component << kComponentShift; };
        if (suffix.empty())
            return std::nullopt;
        const bool isX = suffix.back() == 'x';
        switch (suffix.front())
        {
        case 'r':
            return suffix.size() == 1 ? std::optional(make(kColorComponent, 0)) : std::nullopt;
        case 'x':
            return make(kColorComponent, 0);
        case 'g':
        case 'y':
            return make(kColorComponent, 1);
        case 'b':
        case 'z':
            return make(kColorComponent, 2);
        case 'a':
        case 'w':
            return make(kColorComponent, 3);
        case 's':
            return make(kScaleOffsetComponent, isX ? 0 : 1);
        case 'o':
            return make(kScaleOffsetComponent, isX ? 2 : 3);
        default:
            return std::nullopt;
        }
    }
};
const MaterialValueBinding s_MaterialValues;

AnimatedPropertyKind GetTransformKind(core::string_ref attribute)
{
    if (attribute == "m_LocalPosition")
        return kTransformPosition;
    if (attribute == "m_LocalRotation")
        return kTransformRotation;
    if (attribute == "m_LocalScale")
        return kTransformScale;
    return attribute == "m_LocalEuler" ? kTransformEuler : kUnbound;
}
} // namespace

bool BindLegacyProperty(const LegacyProperty& property, Transform& root, BoundCurve& curve)
{
    curve = {};
    Transform* transform = property.path.empty() ? &root : FindRelativeTransformWithPath(root, property.path);
    if (!transform || !property.type || IsAnimatorClass(property.type))
        return false;

    GameObject& gameObject = transform->GetGameObject();
    if (property.type == &Transform::GetClassType())
    {
        curve = {.target = transform, .kind = GetTransformKind(property.attribute)};
        return curve.kind != kUnbound;
    }
    if (property.type == &GameObject::GetClassType())
    {
        if (property.attribute != "m_IsActive")
            return false;
        curve = {.target = &gameObject, .kind = kGameObjectActive};
        return true;
    }
    if (property.type == &Material::GetClassType())
    {
        curve = {.target = gameObject.GetComponent<Renderer>(), .binding = &s_MaterialValues};
        return curve.target && s_MaterialValues.Bind(property.attribute, curve);
    }
    GenericAnimationBindings& bindings = GenericAnimationBindings::Get();
    const GenericBinding binding =
        bindings.Create(property.path, *property.type, property.scriptID, property.attribute, false);
    return bindings.Bind(binding, *transform, curve) && curve.target;
}

bool NeedsNotification(const BoundCurve& curve)
{
    return !curve.binding && (curve.kind == kFloatField || curve.kind == kBoolField || curve.kind == kIntField ||
                              curve.kind == kDiscreteIntField);
}
