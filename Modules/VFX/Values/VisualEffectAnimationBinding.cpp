/*
 * Translates between animation clips, which know a property by a text or its hash, and the live
 * rows of a VisualEffect. GenerateBinding turns an attribute into a hash, BindValue finds the row
 * with that hash and packs name, kind and component into a 32-bit word, and the getters and
 * setters unpack the word and look the row up again through FindRow. Writes go to the live values
 * and mark the row overridden. Two more methods convert between attributes and the paths of
 * entries in the component's stored sheet.
 */
#include "Modules/VFX/Values/VisualEffectAnimationBinding.h"

#include "Modules/VFX/VisualEffect.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/BaseClasses/ValueTypes.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/ParseNumber.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Modules/AnimationModuleInterface.h"

#include <algorithm>
#include <cmath>

namespace
{
constexpr core::string_ref kEnabled = "m_Enabled";
constexpr core::string_ref kSuffixes[] = {".x", ".y", ".z", ".w"};

/// How clips and files call the values of a type.
struct ValueField
{
    core::string_ref attribute;
    core::string_ref path; ///< in the component's sheet
    uint32_t type;         ///< a VFXValueType. All objects are in one field.
};
constexpr ValueField kFields[] = {
    {"float.", "m_Float", kVFXValueFloat},       {"Vector2.", "m_Vector2f", kVFXValueFloat2},
    {"Vector3.", "m_Vector3f", kVFXValueFloat3}, {"Vector4.", "m_Vector4f", kVFXValueFloat4},
    {"uint.", "m_Uint", kVFXValueUint32},        {"int.", "m_Int", kVFXValueInt32},
    {"bool.", "m_Bool", kVFXValueBoolean},       {"Object.", "m_NamedObject", kVFXValueTexture2D},
};

// For "m_Float" this is "m_PropertySheet.m_Float.m_Array.Array.data[", which the entry's number
// and a closing bracket follow.
core::string GetPathPrefix(const ValueField& field)
{
    return core::string("m_PropertySheet.") + field.path + ".m_Array.Array.data[";
}

const ValueField* FindField(uint32_t type)
{
    // The table has one row for objects, filed under kVFXValueTexture2D, so meshes and renderers
    // are looked up under that type too.
    const uint32_t stored = IsObjectValueType(type) ? uint32_t(kVFXValueTexture2D) : type;
    const auto* const field =
        std::find_if(std::begin(kFields), std::end(kFields), [&](const ValueField& f) { return f.type == stored; });
    return field != std::end(kFields) ? field : nullptr;
}

// --- What a curve is bound to, in 32 bits ---

enum ValueKind : uint32_t
{
    // The order counts: kinds up to kBoolKind take numbers, those from kTextureKind on take
    // objects, and the accessors compare against these two. With kNoKind at 7, the three bits in
    // BoundProperty are full.
    kFloatKind,
    kUintKind,
    kIntKind,
    kBoolKind,
    kTextureKind,
    kMeshKind,
    kSkinnedMeshRendererKind,
    kNoKind
};

ValueKind GetKind(uint32_t type)
{
    switch (type)
    {
    case kVFXValueFloat:
    case kVFXValueFloat2:
    case kVFXValueFloat3:
    case kVFXValueFloat4:
        // A curve drives one component, so vectors are floats here and the component tells their
        // parts apart.
        return kFloatKind;
    case kVFXValueUint32:
        return kUintKind;
    case kVFXValueInt32:
        return kIntKind;
    case kVFXValueBoolean:
        return kBoolKind;
    case kVFXValueMesh:
        return kMeshKind;
    case kVFXValueSkinnedMeshRenderer:
        return kSkinnedMeshRendererKind;
    default:
        return IsTextureValueType(type) ? kTextureKind : kNoKind;
    }
}

const NativeTypeRecord* GetTypeOfKind(ValueKind kind)
{
    switch (kind)
    {
    case kFloatKind:
        return &GetValueType(kFloatType);
    case kUintKind:
    case kIntKind:
        return &GetValueType(kIntType);
    case kBoolKind:
        return &GetValueType(kBoolType);
    case kTextureKind:
        return &Texture::GetClassType();
    case kMeshKind:
        return &Mesh::GetClassType();
    case kSkinnedMeshRendererKind:
        return &SkinnedMeshRenderer::GetClassType();
    case kNoKind:
        break;
    }
    return nullptr;
}

struct BoundProperty
{
    // Pack leaves bit 0 clear, so no property can produce this word.
    static constexpr uint32_t kEnabledSwitch = 0xFFFFFFFF;
    static constexpr uint32_t kMaxName = 0x3FFFFFF;

    explicit BoundProperty(uint32_t word)
        : name(word >> 1 & kMaxName), kind(ValueKind(word >> 27 & 7)), component(word >> 30)
    {
    }
    // Bits 1 to 26 hold the name, 27 to 29 the kind, 30 and 31 the component. Name 5 as a float
    // with component 1 gives 0x4000000A. A name above kMaxName would run into the kind, which is
    // why BindValue refuses it.
    static uint32_t Pack(FastPropertyName name, ValueKind kind, uint32_t component)
    {
        return component << 30 | uint32_t(kind) << 27 | name.index << 1;
    }

    FastPropertyName name;
    ValueKind kind;
    uint32_t component;
};

constexpr float kLeastTrue = 0.001F;

/// Rounds to the nearest whole number. Numbers that are too large become the largest one.
uint32_t RoundToWord(float value)
{
    // Halves go up: 2.5 gives 3 and -2.5 gives -2.
    const double rounded = std::floor(double(value) + 0.5);
    // NaN is caught first, as converting it to an integer is undefined. The step through int64_t
    // lets negative numbers wrap: -3 becomes 0xFFFFFFFD, which an int32_t reads as -3.
    return std::isnan(rounded) ? 0 : uint32_t(int64_t(std::clamp(rounded, double(INT32_MIN), double(UINT32_MAX))));
}

class VisualEffectAnimationBinding final : public AnimationBindingInterface
{
public:
    float GetFloatValue(const BoundCurve& curve) const override
    {
        auto& effect = static_cast<VisualEffect&>(*curve.target);
        if (curve.propertyIndex == BoundProperty::kEnabledSwitch)
            return effect.GetEnabled();
        const BoundProperty property(curve.propertyIndex);
        const VFXExposedValues::Row* const row = FindRow(effect, property);
        if (!row)
            return 0;
        const VFXValueContainer& values = effect.GetValueStore();
        // valueIndex is the first word of the value, so component 1 of a vector lands on its y.
        const uint32_t index = row->valueIndex + property.component;
        if (property.kind == kFloatKind)
            return values.Get<float>(index);
        if (property.kind == kBoolKind)
            return values.Get<bool>(index);
        return property.kind == kUintKind || property.kind == kIntKind ? float(values.Get<int32_t>(index)) : 0;
    }

    void SetFloatValue(const BoundCurve& curve, float value) const override
    {
        auto& effect = static_cast<VisualEffect&>(*curve.target);
        const bool isTrue = std::abs(value) > kLeastTrue;
        if (curve.propertyIndex == BoundProperty::kEnabledSwitch)
            return effect.SetEnabled(isTrue);
        const BoundProperty property(curve.propertyIndex);
        VFXExposedValues::Row* const row = FindRow(effect, property);
        if (!row || property.kind > kBoolKind)
            return;
        VFXValueContainer& values = effect.GetValueStore();
        const uint32_t index = row->valueIndex + property.component;
        if (property.kind == kFloatKind)
            values.Set(index, value);
        else if (property.kind == kBoolKind)
            values.Set(index, isTrue);
        else
            values.Set(index, RoundToWord(value));
        // Without the flag, ApplySheet would not carry the value over to newly made rows.
        row->isOverridden = true;
        ReportObjectChanged(&effect);
    }

    void SetPPtrValue(const BoundCurve& curve, int32_t instanceID) const override
    {
        auto& effect = static_cast<VisualEffect&>(*curve.target);
        const BoundProperty property(curve.propertyIndex);
        VFXExposedValues::Row* const row = FindRow(effect, property);
        // FindRow has already turned kNoKind away, so what passes is a texture, mesh or skinned
        // mesh renderer. The switch word needs no test of its own, since it decodes to kNoKind.
        if (!row || property.kind < kTextureKind)
            return;
        effect.GetValueStore().SetObject(row->valueIndex, instanceID);
        row->isOverridden = true;
        ReportObjectChanged(&effect);
    }

    int32_t GetPPtrValue(const BoundCurve& curve) const override
    {
        auto& effect = static_cast<VisualEffect&>(*curve.target);
        const BoundProperty property(curve.propertyIndex);
        const VFXExposedValues::Row* const row = FindRow(effect, property);
        return row && property.kind >= kTextureKind ? effect.GetValueStore().GetObjectInstanceID(row->valueIndex) : 0;
    }

    bool GenerateBinding(core::string_ref attribute, bool isPPtrCurve, GenericBinding& binding) const override
    {
        for (const ValueField& field : kFields)
        {
            if (!attribute.starts_with(field.attribute))
                continue;
            // An object field needs an object curve and a number field a float curve. No other
            // prefix can match, so the search ends here.
            if (IsObjectValueType(field.type) != isPPtrCurve)
                return false;
            // For "Vector3.Position.y" the hash is that of "Position.y"; the type is not kept, and
            // BindValue takes it from the row.
            binding.attribute = HashName(attribute.substr(field.attribute.size()));
            binding.isPPtrCurve = isPPtrCurve;
            return true;
        }
        return false;
    }

    const NativeTypeRecord* BindValue(Object& target, const GenericBinding& binding,
                                      uint32_t& propertyIndex) const override
    {
        if (binding.attribute == HashName(kEnabled))
        {
            propertyIndex = BoundProperty::kEnabledSwitch;
            return &GetValueType(kBoolType);
        }
        for (VFXExposedValues::Row& row : static_cast<VisualEffect&>(target).GetExposedValues().rows)
        {
            const int component = FindComponent(row, binding.attribute);
            if (component < 0)
                continue;
            // A row with the right hash but the wrong sort of curve ends the search, as does a
            // name whose index would not fit into the packed word.
            if (IsObjectValueType(row.type) != (binding.isPPtrCurve != 0) || row.name.index > BoundProperty::kMaxName)
                return nullptr;
            row.isOverridden = true;
            const ValueKind kind = GetKind(row.type);
            // The word holds the name and not the row's place, because the rows are rebuilt when
            // the asset changes.
            propertyIndex = BoundProperty::Pack(row.name, kind, uint32_t(component));
            return GetTypeOfKind(kind);
        }
        return nullptr;
    }

    core::string PropertyPathToAttribute(Object& target, core::string_ref propertyPath) const override;
    core::string AttributeToPropertyPath(const BoundCurve& curve) const override;

private:
    /// Returns null when the effect has no such property, or not of that kind.
    static VFXExposedValues::Row* FindRow(VisualEffect& effect, const BoundProperty& property)
    {
        VFXExposedValues& values = effect.GetExposedValues();
        const uint32_t index = values.FindIndex(property.name);
        // The effect may have another asset than when the curve was bound, so the same name can
        // now be of another kind.
        if (index == kVFXNoIndex || GetKind(values.rows[index].type) != property.kind || property.kind == kNoKind)
            return nullptr;
        VFXExposedValues::Row& row = values.rows[index];
        // All vectors share kFloatKind, so the size is checked too: a curve on w, component 3,
        // finds nothing once the property is a Vector2f.
        return property.component < GetVFXValueTypeSize(row.type) ? &row : nullptr;
    }

    /// Tells which component of a property has this hash: that of the property's name, with or without the component's
    /// suffix. Returns -1 for another property.
    static int FindComponent(const VFXExposedValues::Row& row, uint32_t hash)
    {
        const core::string_ref name = row.name.GetName();
        if (HashName(name) == hash)
            return 0;
        // Suffixes are tried whatever the row's type; FindRow later refuses a component that the
        // type lacks.
        for (int i = 0; i < 4; ++i)
            if (HashName(core::string(name) + kSuffixes[i]) == hash)
                return i;
        return -1;
    }
};

// --- Paths of the stored values ---

core::string VisualEffectAnimationBinding::PropertyPathToAttribute(Object& target, core::string_ref path) const
{
    if (path == kEnabled)
        return core::string(kEnabled);
    // With entry 2 of the Vector3 list named Position, the path
    // "m_PropertySheet.m_Vector3f.m_Array.Array.data[2].m_Value.y" becomes "Vector3.Position.y".
    const VFXPropertySheet& sheet = static_cast<VisualEffect&>(target).GetPropertySheet();
    for (const ValueField& field : kFields)
    {
        const core::string prefix = GetPathPrefix(field);
        const size_t end = path.find(']');
        if (!path.starts_with(prefix) || end == core::string_ref::npos)
            continue;
        const auto index = uint32_t(core::StringToInt(path.substr(prefix.size(), end - prefix.size())));
        core::string attribute;
        sheet.VisitField(field.type,
                         [&](const auto& entries)
                         {
                             // A negative number has become a large unsigned one and fails here
                             // too, which leaves the attribute empty.
                             if (index < entries.size())
                                 attribute = core::string(field.attribute) + entries[index].name.GetName();
                         });
        const core::string_ref last = path.substr(path.size() - 2);
        if (!attribute.empty() && contains(kSuffixes, last))
            attribute += last;
        return attribute;
    }
    return {};
}

core::string VisualEffectAnimationBinding::AttributeToPropertyPath(const BoundCurve& curve) const
{
    if (curve.propertyIndex == BoundProperty::kEnabledSwitch)
        return core::string(kEnabled);
    auto& effect = static_cast<VisualEffect&>(*curve.target);
    const BoundProperty property(curve.propertyIndex);
    const VFXExposedValues::Row* const row = FindRow(effect, property);
    const ValueField* const field = row ? FindField(row->type) : nullptr;
    core::string path;
    if (field)
        effect.GetPropertySheet().VisitField(
            row->type,
            [&](const auto& entries)
            {
                // Positions are those in the stored sheet, not among the rows. A property without
                // an entry there has no path, and the result is empty.
                const auto found = std::find_if(entries.begin(), entries.end(),
                                                [&](const auto& entry) { return entry.name == property.name; });
                if (found != entries.end())
                    path = GetPathPrefix(*field) + core::Format("%d].m_Value", int(found - entries.begin()));
            });
    const bool isVector = row && property.kind == kFloatKind && row->type != kVFXValueFloat;
    // A vector bound by its bare name has component 0, so its path ends in ".x".
    return isVector && !path.empty() ? path + kSuffixes[property.component] : path;
}
} // namespace

void RegisterVFXAnimationBinding()
{
    constexpr uint32_t kStoredNumber = 38; // identifies this binding in stored clips
    // Static, so that the object handed to the animation module lives on after this function
    // returns.
    static const VisualEffectAnimationBinding s_Binding;
    if (AnimationModuleInterface* const animation = GetAnimationModuleInterface())
        animation->RegisterCustomBinding(VisualEffect::GetClassType(), kStoredNumber, s_Binding);
}
