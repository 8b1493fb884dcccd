/*
 * Connects animation curves to renderers: which material a slot has, material properties, and a
 * few plain values. For the first two, GenerateBinding packs the text of a curve into one 32-bit
 * word, BindValue turns that word into the property index of a bound curve, and the getters and
 * setters unpack it whenever the curve is read or written. Material properties are written to the
 * renderer's own sheet, so the materials themselves stay unchanged. All bindings live in one
 * object, which must be registered before curves can use it and is destroyed on unregistering.
 */
#include "Runtime/Graphics/Renderers/RendererAnimationBindings.h"

#include "Runtime/BaseClasses/ValueTypes.h"
#include "Runtime/Core/ParseNumber.h"
#include "Runtime/GfxDevice/AnimatedPropertyName.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Lines/LineRenderer.h"
#include "Runtime/Graphics/Lines/TrailRenderer.h"
#include "Runtime/Modules/AnimationPropertyBindingTable.h"
#include "Runtime/Modules/GlobalIlluminationInterface.h"
#include "Runtime/Shaders/Material.h"

#include <cmath>

namespace
{
// Stored clips know the bindings by these numbers.
constexpr uint32_t kMaterialReferenceBinding = 21;
constexpr uint32_t kRendererBinding = 26;
constexpr uint32_t kLineBinding = 29;
constexpr uint32_t kTrailBinding = 30;

/// "m_Materials.Array.data[2]": which material a slot has.
class MaterialReferenceBinding final : public AnimationBindingInterface
{
public:
    // Slots hold references, so the float pair has nothing to read or write.
    float GetFloatValue(const BoundCurve&) const override { return 0; }
    void SetFloatValue(const BoundCurve&, float) const override {}

    int32_t GetPPtrValue(const BoundCurve& curve) const override
    {
        const auto& renderer = static_cast<Renderer&>(*curve.target);
        // Reads go by GetMaterialCount, which may exceed the number of slots for renderers that
        // draw materials of an asset. Past the end the result is 0, no material.
        return curve.propertyIndex < uint32_t(renderer.GetMaterialCount())
                   ? renderer.GetMaterial(int32_t(curve.propertyIndex))
                   : 0;
    }
    void SetPPtrValue(const BoundCurve& curve, int32_t instanceID) const override
    {
        auto& renderer = static_cast<Renderer&>(*curve.target);
        // SetMaterial doesn't check its index, and a clip may name a slot that this renderer
        // lacks. Such a curve is ignored.
        if (curve.propertyIndex < renderer.GetMaterialArray().size())
            renderer.SetMaterial(instanceID, int32_t(curve.propertyIndex));
    }

    bool GenerateBinding(core::string_ref attribute, bool isPPtrCurve, GenericBinding& binding) const override
    {
        constexpr core::string_ref kPrefix = "m_Materials.Array.data[";
        // The prefix has 23 characters, so in "m_Materials.Array.data[2]" the search starts at the
        // digit and finds the bracket at 24. The one character between them gives slot 2.
        const size_t end = attribute.find(']', kPrefix.size());
        if (!isPPtrCurve || !attribute.starts_with(kPrefix) || end == core::string_ref::npos)
            return false;
        const int32_t index = core::StringToInt(attribute.substr(kPrefix.size(), end - kPrefix.size()));
        binding.attribute = uint32_t(index);
        // A negative number is refused, though the attribute has been written by then: it means
        // something only when this returns true.
        return index >= 0;
    }
    const NativeTypeRecord* BindValue(Object&, const GenericBinding& binding, uint32_t& propertyIndex) const override
    {
        // The attribute is the slot number itself and needs no translation. The renderer isn't
        // asked for its count here, which is why each access checks the range.
        propertyIndex = binding.attribute;
        return &Material::GetClassType();
    }

    core::string PropertyPathToAttribute(Object&, core::string_ref) const override { return {}; }
    core::string AttributeToPropertyPath(const BoundCurve&) const override { return {}; }
};

/// "material._Color.r": a property of all materials of the renderer, through its own sheet.
class MaterialPropertyBinding final : public AnimationBindingInterface
{
public:
    // The renderer's own sheet comes first, then the first material that has the property, then 0.
    // This matches drawing with an override on top of the material.
    float GetFloatValue(const BoundCurve& curve) const override
    {
        const Property property(curve.propertyIndex);
        const auto& renderer = static_cast<Renderer&>(*curve.target);
        const ShaderPropertySheet* sheet = renderer.GetCustomProperties();
        if (property.kind == kFloat)
        {
            if (const ShaderProperty own = FindProperty(sheet, property.name, kShaderPropFloat))
                return own.GetFloat();
            const Material* material = FindMaterial(renderer, property.name);
            return material ? material->GetFloat(property.name) : 0;
        }
        // Colours are looked up as vectors as well; their kind matters only for writing.
        if (const ShaderProperty own = FindProperty(sheet, property.name, kShaderPropVector))
            return own.GetVector()[int(property.component)];
        return GetMaterialVector(renderer, property.name)[int(property.component)];
    }

    void SetFloatValue(const BoundCurve& curve, float value) const override
    {
        static const FastPropertyName s_EmissionColor("_EmissionColor");
        constexpr uint32_t kBlue = 2; // the last of the three to be written

        const Property property(curve.propertyIndex);
        auto& renderer = static_cast<Renderer&>(*curve.target);
        ShaderPropertySheet& sheet = renderer.GetWritableCustomProperties();
        // A curve drives one component, so the vector of the material goes along for the others,
        // which the sheet may not have yet.
        if (property.kind == kFloat)
            sheet.SetFloat(property.name, value);
        else
            sheet.SetVectorComponent(property.name, property.component, value,
                                     GetMaterialVector(renderer, property.name),
                                     property.kind == kColor ? kShaderPropColor : kShaderPropPlain);
        // CopyPropertyBlock compares sheets by their hashes. With old ones, a later block could
        // pass for the present contents and be skipped.
        sheet.ComputeHashes();

        GlobalIlluminationInterface* illumination = GetGlobalIlluminationInterface();
        // Red, green and blue arrive as separate calls. Waiting for blue sends the colour once
        // instead of three times, and reading it back from the sheet picks up the components
        // written before. Only a renderer with a dynamic lightmap is reported.
        if (illumination && property.name == s_EmissionColor && property.component == kBlue &&
            renderer.GetRendererData().HasLightmap(kDynamicLightmap))
        {
            const Vector4f& color = sheet.FindProperty(property.name, kShaderPropVector).GetVector();
            illumination->SetEmissive(&renderer, ColorRGBAf(color.x, color.y, color.z, color.w));
        }
    }

    void SetPPtrValue(const BoundCurve&, int32_t) const override {}
    int32_t GetPPtrValue(const BoundCurve&) const override { return 0; }

    bool GenerateBinding(core::string_ref attribute, bool isPPtrCurve, GenericBinding& binding) const override
    {
        constexpr core::string_ref kPrefix = "material.";
        if (isPPtrCurve || !attribute.starts_with(kPrefix))
            return false;
        const core::string_ref path = attribute.substr(kPrefix.size());
        const size_t dot = path.find('.');
        // Without a dot, the substring runs to the end and the whole path is the name. The copy
        // provides the terminated string that the hash function takes.
        const core::string name(path.substr(0, dot), kMemTempAlloc);
        uint32_t kind = kFloat;
        size_t component = 0;
        if (dot != core::string_ref::npos)
        {
            // The order matters: positions 0 to 3 are colour letters and 4 to 7 vector letters, so
            // the position modulo 4 is the component and the half tells the kind.
            constexpr core::string_ref kComponents = "rgbaxyzw";
            const core::string_ref suffix = path.substr(dot + 1);
            // Exactly one letter may follow the first dot: "_Color.rg" is refused.
            component = suffix.size() == 1 ? kComponents.find(suffix[0]) : core::string_ref::npos;
            if (component == core::string_ref::npos)
                return false;
            kind = component < 4 ? kColor : kVector;
        }
        // The name takes the low 28 bits, then come two bits of component and two of kind.
        // "material._Color.g" has component 1 and kind 1, which adds 0x50000000 to the hash. The
        // hash isn't masked, so it must leave the top four bits clear.
        binding.attribute = ComputePropertyNameHash(name.c_str()) | uint32_t(component % 4) << 28 | kind << 30;
        return true;
    }

    const NativeTypeRecord* BindValue(Object&, const GenericBinding& binding, uint32_t& propertyIndex) const override
    {
        const FastPropertyName name = GetAnimatedPropertyName(binding.attribute & kNameMask);
        // Swaps the hash for the number of the name and keeps the four bits above it, so that
        // Property can unpack the word without another lookup.
        propertyIndex = (name.index & kNameMask) | (binding.attribute & ~kNameMask);
        return &GetValueType(kFloatType);
    }

    core::string PropertyPathToAttribute(Object&, core::string_ref) const override { return {}; }
    core::string AttributeToPropertyPath(const BoundCurve&) const override { return {}; }

private:
    // These values are packed into stored bindings, so their order can't change without breaking
    // existing clips. They must fit in two bits.
    enum Kind : uint32_t
    {
        kVector,
        kColor,
        kFloat
    };
    static constexpr uint32_t kNameMask = 0x0FFFFFFF;

    /// Of stored bindings the name is a hash, of bound ones a number.
    struct Property
    {
        // Expects a bound word, with the name's number in the low bits. 0x50000007 gives name 7,
        // component 1 and kind 1, a colour's green.
        explicit Property(uint32_t word) : name(word & kNameMask), component(word >> 28 & 3), kind(word >> 30) {}

        FastPropertyName name;
        uint32_t component;
        uint32_t kind;
    };

    // Goes through the slots in order and skips empty ones. When several materials have the
    // property, the first decides.
    static const Material* FindMaterial(const Renderer& renderer, FastPropertyName name)
    {
        for (const PPtr<Material>& reference : renderer.GetMaterialArray())
            if (const Material* material = reference; material && material->HasProperty(name))
                return material;
        return nullptr;
    }
    // Reads vectors as colours too, since both have four components. Without a material that has
    // the property, all four are 0.
    static Vector4f GetMaterialVector(const Renderer& renderer, FastPropertyName name)
    {
        const Material* material = FindMaterial(renderer, name);
        const ColorRGBAf color = material ? material->GetColor(name) : ColorRGBAf(0, 0, 0, 0);
        return Vector4f(color.r, color.g, color.b, color.a);
    }
    // A renderer without a sheet yields an empty property, which tests as false just like one that
    // isn't found.
    static ShaderProperty FindProperty(const ShaderPropertySheet* sheet, FastPropertyName name, ShaderPropertyType type)
    {
        return sheet ? sheet->FindProperty(name, type) : ShaderProperty();
    }
};

struct Bindings
{
    AnimationPropertyBindingTable values;
    AnimationPropertyBindingTable strips; // of lines and trails
    MaterialReferenceBinding materials;
    MaterialPropertyBinding properties;
};
Bindings* s_Bindings;
} // namespace

void RegisterRendererAnimationBindings()
{
    AnimationModuleInterface* animation = GetAnimationModuleInterface();
    if (!animation)
        return;
    // Allocated only when there is an animation module; otherwise the pointer stays null.
    s_Bindings = NewWithLabel<Bindings>(kMemAnimation);
    // A curve carries the switch as a number. Anything farther than 0.001 from zero counts as on,
    // so -1 is on and 0.0005 is off.
    s_Bindings->values.Add(
        "m_ReceiveShadows",
        [](Object& target) { return float(static_cast<Renderer&>(target).GetRendererData().flags.receivesShadows); },
        [](Object& target, float value)
        { static_cast<Renderer&>(target).SetReceivesShadows(std::abs(value) > 0.001F); },
        &GetValueType(kBoolType));
    // Rounds to the nearest integer. The floor makes this work below zero: -1.6 becomes -2, where
    // a plain cast after adding 0.5 would give -1.
    s_Bindings->values.Add(
        "m_SortingOrder", [](Object& target) { return float(static_cast<Renderer&>(target).GetSortingOrder()); },
        [](Object& target, float value)
        { static_cast<Renderer&>(target).SetSortingOrder(int16_t(int32_t(std::floor(value + 0.5F)))); },
        &GetValueType(kIntType));
    // The casts assume a StripRenderer, so this table may be registered only for classes derived
    // from it.
    s_Bindings->strips.Add(
        "m_Parameters.widthMultiplier",
        [](Object& target) { return static_cast<StripRenderer&>(target).GetParameters().widthMultiplier; },
        [](Object& target, float value)
        { static_cast<StripRenderer&>(target).SetParameter(&LineParameters::widthMultiplier, value); });
    const NativeTypeRecord& type = Renderer::GetClassType();
    animation->RegisterCustomBinding(type, kRendererBinding, s_Bindings->values);
    animation->RegisterCustomBinding(type, kMaterialReferenceBinding, s_Bindings->materials);
    animation->RegisterCustomBinding(type, kMaterialPropertyBinding, s_Bindings->properties);
    animation->RegisterCustomBinding(LineRenderer::GetClassType(), kLineBinding, s_Bindings->strips);
    animation->RegisterCustomBinding(TrailRenderer::GetClassType(), kTrailBinding, s_Bindings->strips);
}

void UnregisterRendererAnimationBindings()
{
    DeleteWithLabel(s_Bindings, kMemAnimation);
    s_Bindings = nullptr;
}
