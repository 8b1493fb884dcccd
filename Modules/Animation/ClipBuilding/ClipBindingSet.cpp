#include "Modules/Animation/ClipBuilding/ClipBindingSet.h"

#include "Modules/Animation/Binding/GenericAnimationBindings.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <tuple>

namespace
{
bool IsTransform(const GenericBinding& binding)
{
    return binding.typeID == Transform::kPersistentTypeID;
}

/// The attribute of a binding. Both forms of a rotation count as the same one.
uint32_t GetAttribute(const GenericBinding& binding)
{
    return IsTransform(binding) && binding.attribute == kTransformEuler ? uint32_t(kTransformRotation)
                                                                        : binding.attribute;
}

uint32_t GetCurveCount(const GenericBinding& binding)
{
    return !IsTransform(binding) ? 1 : binding.attribute == kTransformRotation ? 4 : 3;
}

ScriptingClassPtr GetScriptClass(int32_t scriptID)
{
    const MonoScript* script = PPtr<MonoScript>(scriptID);
    return script ? script->GetClass() : nullptr;
}

struct HashBinding
{
    uint32_t operator()(const GenericBinding& binding) const
    {
        return core::HashInteger(binding.path ^ GetAttribute(binding) * 0x01010101 ^ uint32_t(binding.typeID));
    }
};

struct IsSameBinding
{
    bool operator()(const GenericBinding& a, const GenericBinding& b) const { return DriveSameValue(a, b); }
};

/// A value that some clips drive.
struct BoundValue
{
    bool isAnimated = false;
    bool hasConstant = false;
    Float4 constant{}; ///< of a transform that stands still in all clips that drive it
    AnimationValueType type = kUnsetValue;
    int32_t index = -1; ///< among those of its type
};

/// Rotations become quaternions, so that clips with Euler angles can be compared with others.
Float4 ReadConstant(const GenericBinding& binding, const float* values)
{
    const Float4 vector = LoadFloat3(values);
    if (binding.attribute == kTransformRotation)
        return LoadFloat4(values);
    return binding.attribute == kTransformEuler ? QuatFromEuler(vector * kDegreesToRadians, binding.customType)
                                                : vector;
}

bool IsSameConstant(Float4 a, Float4 b, bool isRotation)
{
    const Float4 difference = Abs(a - (isRotation ? QuatAlign(a, b) : b));
    return !IsAnyNegative(1e-6F - difference);
}

struct Entry
{
    const GenericBinding* binding;
    BoundValue* value;
};

/// Animated bindings come first, and transforms before all others.
auto GetOrder(const Entry& entry)
{
    const GenericBinding& b = *entry.binding;
    return IsTransform(b) ? std::tuple(!entry.value->isAnimated, false, GetAttribute(b), b.path, 0, 0, 0, 0, 0u)
                          : std::tuple(!entry.value->isAnimated, true, uint32_t(b.typeID), uint32_t(b.isPPtrCurve),
                                       int(b.isIntCurve), int(b.customType), int(b.path), b.script, b.attribute);
}

class Builder
{
public:
    Builder(std::span<AnimationClip* const> clips, std::span<const GenericBinding> others)
    {
        for (const GenericBinding& binding : others)
            m_Values.try_emplace(binding).first->second.isAnimated = true;
        for (AnimationClip* clip : clips)
        {
            ClipCurveMap& map = m_Set->clips.emplace_back();
            map.clip = clip;
            if (!clip || !clip->HasValidMuscleClip())
                continue;
            map.objects = &clip->GetBindingConstant().pptrCurveMapping;
            m_Set->hasRootMotion |= clip->HasRootMotion();
        }
    }

    std::unique_ptr<ClipBindingSet> Build()
    {
        for (const ClipCurveMap& map : m_Set->clips)
            ForEachBinding(map, [&](const GenericBinding& binding, uint32_t curve) { Collect(map, binding, curve); });
        for (auto& [binding, value] : m_Values)
            m_Sorted.push_back({&binding, &value});
        std::sort(m_Sorted.begin(), m_Sorted.end(),
                  [](const Entry& a, const Entry& b) { return GetOrder(a) < GetOrder(b); });
        FillLists();
        CreateLayout();
        for (ClipCurveMap& map : m_Set->clips)
            MapCurves(map);
        return std::move(m_Set);
    }

private:
    static uint32_t GetAnimatedCurveCount(const Clip& clip)
    {
        return clip.m_StreamedClip.curveCount + clip.m_DenseClip.m_CurveCount;
    }

    /// Calls the function with each binding and its first curve. Files may have bindings without curves, which are left
    /// out.
    template <class Visit>
    static void ForEachBinding(const ClipCurveMap& map, Visit visit)
    {
        const ClipMuscleConstant* constant = map.clip ? map.clip->GetValidMuscleClip() : nullptr;
        if (!constant)
            return;
        uint32_t curve = 0;
        const uint32_t curveCount = std::min(ClipGetCurveCount(*constant), uint32_t(INT16_MAX));
        for (const GenericBinding& binding : map.clip->GetBindingConstant().genericBindings)
        {
            const uint32_t count = GetCurveCount(binding);
            if (curve + count <= curveCount)
                visit(binding, curve);
            curve += count;
        }
    }

    void Collect(const ClipCurveMap& map, const GenericBinding& binding, uint32_t curve)
    {
        BoundValue& value = m_Values.try_emplace(binding).first->second;
        const Clip& clip = *map.clip->GetMuscleClip()->m_Clip;
        const uint32_t animatedCount = GetAnimatedCurveCount(clip);
        if (!IsTransform(binding) || curve < animatedCount)
        {
            value.isAnimated = true;
            return;
        }
        const Float4 constant = ReadConstant(binding, clip.m_ConstantClip.data.data() + (curve - animatedCount));
        if (!std::exchange(value.hasConstant, true))
            value.constant = constant;
        else if (!IsSameConstant(value.constant, constant, GetAttribute(binding) == kTransformRotation))
            value.isAnimated = true;
    }

    void FillLists()
    {
        const auto setType = [this](BoundValue& value, AnimationValueType type)
        {
            value.type = type;
            value.index = m_Counts[type]++;
        };
        for (const auto& [binding, value] : m_Sorted)
        {
            if (IsTransform(*binding))
            {
                const uint32_t attribute = GetAttribute(*binding);
                if (attribute < kTransformPosition || attribute > kTransformScale)
                    continue;
                setType(*value, attribute == kTransformPosition   ? kPositionValue
                                : attribute == kTransformRotation ? kQuaternionValue
                                                                  : kScaleValue);
                m_Set->transforms.push_back({binding->path, attribute});
                if (value->isAnimated)
                    m_Set->animatedTransformCount = uint32_t(m_Set->transforms.size());
                else
                    for (int i = 0; i < (attribute == kTransformRotation ? 4 : 3); ++i)
                        m_Set->constantTransformValues.push_back(value->constant[i]);
            }
            else if (!binding->isPPtrCurve && !GenericBindingIsAnimatorParameter(*binding))
            {
                setType(*value, binding->isIntCurve ? kIntValue : kFloatValue);
                (binding->isIntCurve ? m_Set->ints : m_Set->floats).push_back(*binding);
            }
        }
        for (const auto& [binding, value] : m_Sorted)
        {
            if (IsTransform(*binding) || !binding->isPPtrCurve)
                continue;
            setType(*value, kIntValue);
            m_Set->objects.push_back(*binding);
        }
    }

    void CreateLayout()
    {
        const uint32_t count =
            uint32_t(m_Set->floats.size() + m_Set->ints.size() + m_Set->objects.size() + m_Set->transforms.size());
        m_Set->values = CreateValueArrayConstant(kUnsetValue, count, m_Set->allocator);
        ValueConstant* next = m_Set->values->m_ValueArray.data();
        const auto add = [&](const dynamic_array<GenericBinding>& bindings, AnimationValueType type, uint32_t first)
        {
            for (const GenericBinding& binding : bindings)
                *next++ = {binding.attribute, type, first++};
        };
        add(m_Set->floats, kFloatValue, 0);
        add(m_Set->ints, kIntValue, 0);
        add(m_Set->objects, kIntValue, uint32_t(m_Set->ints.size()));
        for (const auto& [binding, value] : m_Sorted)
            if (IsTransform(*binding) && value->index >= 0)
                *next++ = {binding->path, value->type, uint32_t(value->index)};
        m_Set->gravityWeight = FindValueIndex(m_Set->values, HashName("GravityWeight"));
    }

    void MapCurves(ClipCurveMap& map)
    {
        const ClipMuscleConstant* constant = map.clip ? map.clip->GetValidMuscleClip() : nullptr;
        if (!constant)
            return;
        ClipCurveIndexMap& curves = map.curves;
        for (dynamic_array<int16_t>* rotations : {&curves.quaternions, &curves.eulers, &curves.rotationOrders})
            rotations->assign(m_Counts[kQuaternionValue], -1);
        curves.positions.assign(m_Counts[kPositionValue], -1);
        curves.scales.assign(m_Counts[kScaleValue], -1);
        curves.floats.assign(m_Counts[kFloatValue], -1);
        curves.ints.assign(m_Counts[kIntValue], -1);
        curves.isObject.assign(m_Counts[kIntValue], false);

        // What drives the humans' and the animator's own values counts, too.
        const int32_t* indices = constant->m_IndexArray;
        map.evaluatedCurveCount = uint32_t(*std::max_element(indices, indices + kHumanCurveCount) + 1);
        ForEachBinding(map,
                       [&](const GenericBinding& binding, uint32_t curve)
                       {
                           const BoundValue& value = m_Values.find(binding)->second;
                           if (value.isAnimated)
                               map.evaluatedCurveCount =
                                   std::max(map.evaluatedCurveCount, curve + GetCurveCount(binding));
                           if (value.index >= 0)
                               MapCurve(curves, binding, value, int16_t(curve));
                       });
    }

    static void MapCurve(ClipCurveIndexMap& curves, const GenericBinding& binding, const BoundValue& value,
                         int16_t curve)
    {
        switch (value.type)
        {
        case kPositionValue:
            curves.positions[value.index] = curve;
            break;
        case kScaleValue:
            curves.scales[value.index] = curve;
            break;
        case kQuaternionValue:
            if (binding.attribute == kTransformEuler)
            {
                curves.eulers[value.index] = curve;
                curves.rotationOrders[value.index] = binding.customType;
            }
            else
            {
                curves.quaternions[value.index] = curve;
            }
            break;
        case kFloatValue:
            curves.floats[value.index] = curve;
            break;
        default:
            curves.ints[value.index] = curve;
            curves.isObject[value.index] = binding.isPPtrCurve;
        }
    }

    std::unique_ptr<ClipBindingSet> m_Set = std::make_unique<ClipBindingSet>();
    core::hash_map<GenericBinding, BoundValue, HashBinding, IsSameBinding> m_Values;
    dynamic_array<Entry> m_Sorted{kMemTempAlloc};
    int32_t m_Counts[kUnsetValue] = {}; // by type
};
} // namespace

bool DriveSameValue(const GenericBinding& a, const GenericBinding& b)
{
    if (a.path != b.path || a.typeID != b.typeID || GetAttribute(a) != GetAttribute(b) ||
        a.isPPtrCurve != b.isPPtrCurve)
        return false;
    const bool isRotation = IsTransform(a) && GetAttribute(a) == kTransformRotation; // whatever the order of its angles
    if (a.customType != b.customType && !isRotation)
        return false;
    // Two assets may stand for one script.
    return a.script == b.script ||
           (a.script && b.script && GetScriptClass(a.script) && GetScriptClass(a.script) == GetScriptClass(b.script));
}

std::unique_ptr<ClipBindingSet> BuildClipBindingSet(std::span<AnimationClip* const> clips,
                                                    std::span<const GenericBinding> others)
{
    for (AnimationClip* clip : clips)
        if (clip)
            clip->EnsureMuscleClip(); // it has none after a change
    return Builder(clips, others).Build();
}

std::unique_ptr<ClipBindingSet> BuildClipBindingSet(std::span<const PPtr<AnimationClip>> clips)
{
    dynamic_array<AnimationClip*> pointers(kMemTempAlloc);
    for (AnimationClip* clip : clips)
        pointers.push_back(clip);
    return BuildClipBindingSet(std::span<AnimationClip* const>(pointers.data(), pointers.size()));
}
