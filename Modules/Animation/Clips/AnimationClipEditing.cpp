#include "Modules/Animation/Clips/AnimationClip.h"
#include "Modules/Animation/Legacy/AnimationState.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/CompositeCurves.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

struct TransformCurveKind
{
    bool Fits(const core::string& attribute) const
    {
        return attribute.starts_with(name) || attribute.starts_with(oldName);
    }

    const char* name;
    const char* oldName;
    const char* wordsForRemoval;
};

static constexpr TransformCurveKind kRotation = {"m_LocalRotation", "localRotation", "animation rotation"};
static constexpr TransformCurveKind kEuler = {"m_LocalEuler", "localEuler", "rotation animation"};
static constexpr TransformCurveKind kPosition = {"m_LocalPosition", "localPosition", "position animation"};
static constexpr TransformCurveKind kScale = {"m_LocalScale", "localScale", "scale animation"};

/// False when nothing happened that anybody must hear of.
template <class T>
bool AnimationClip::SetTransformCurve(dynamic_array<TransformCurve<T>>& curves, const TransformCurveKind& kind,
                                      const core::string& path, const core::string& attribute,
                                      const AnimationCurve* curve)
{
    TransformCurve<T>* record =
        std::find_if(curves.begin(), curves.end(), [&](const TransformCurve<T>& other) { return other.path == path; });
    if (!curve)
    {
        if (attribute != kind.name && attribute != kind.oldName)
        {
            LogError("Can't remove individual %s curve %s you must remove the entire animation curve with %s.",
                     kind.wordsForRemoval, attribute.c_str(), kind.name);
            return false;
        }
        if (record == curves.end())
            return false;
        curves.erase(record);
        return true;
    }

    if (record == curves.end())
    {
        record = &curves.emplace_back();
        record->path = path;
    }
    const size_t component = core::string_ref("xyzw").substr(0, kComponentCount<T>).find(attribute.back());
    if (component == core::string_ref::npos)
        LogError("Can't assign curve because %s is not a valid Transform property.", attribute.c_str());
    else
        SetComponentCurve(*curve, int(component), record->curve, MakeSplat<T>(&kind == &kScale ? 1.0F : 0.0F));
    return true;
}

bool AnimationClip::SetFloatCurve(const core::string& path, const NativeTypeRecord* type, PPtr<MonoScript> script,
                                  const core::string& attribute, const AnimationCurve* curve)
{
    FloatCurve* record = std::find_if(m_FloatCurves.begin(), m_FloatCurves.end(),
                                      [&](const FloatCurve& other) {
                                          return other.classID.type == type && other.path == path &&
                                                 other.attribute == attribute && other.script == script;
                                      });
    const bool isKnown = record != m_FloatCurves.end();
    if (!curve)
    {
        if (isKnown)
            m_FloatCurves.erase(record);
        return isKnown;
    }
    if (isKnown)
        record->curve = *curve;
    else
        AddFloatCurve(*curve, path, type, attribute, script);
    return true;
}

void AnimationClip::SetCurve(const core::string& path, const NativeTypeRecord* type, PPtr<MonoScript> script,
                             const core::string& attribute, const AnimationCurve* curve, bool notify)
{
    if (!m_Legacy)
        return LogError("Can't use AnimationClip::SetCurve at Runtime on non Legacy AnimationClips");
    if (!type || !type->IsDerivedFrom(Object::GetClassType()))
        return LogError("Can't assign curve because the type does not inherit from Object.");

    const bool isTransform = type->IsDerivedFrom(Transform::GetClassType());
    bool hasChanged;
    if (isTransform && kRotation.Fits(attribute))
        hasChanged = SetTransformCurve(m_RotationCurves, kRotation, path, attribute, curve);
    else if (isTransform && kEuler.Fits(attribute))
        hasChanged = SetTransformCurve(m_EulerCurves, kEuler, path, attribute, curve);
    else if (type == &Transform::GetClassType() && kPosition.Fits(attribute))
        hasChanged = SetTransformCurve(m_PositionCurves, kPosition, path, attribute, curve);
    else if (isTransform && kScale.Fits(attribute))
        hasChanged = SetTransformCurve(m_ScaleCurves, kScale, path, attribute, curve);
    else
        hasChanged = SetFloatCurve(path, type, script, attribute, curve);

    if (hasChanged && notify)
        NotifyModified();
    else if (hasChanged)
        ReportObjectChanged(this);
}

void AnimationClip::ClearCurves()
{
    m_RotationCurves.clear();
    m_EulerCurves.clear();
    m_PositionCurves.clear();
    m_ScaleCurves.clear();
    m_FloatCurves.clear();
    m_PPtrCurves.clear();
    NotifyModified();
}

void AnimationClip::EnsureQuaternionContinuity()
{
    for (QuaternionCurve& record : m_RotationCurves)
        MakeQuaternionSignsContinuous(record.curve);
    AnimationState::OnClipChanged(this, m_AnimationStates);
    ReportObjectChanged(this);
}

void AnimationClip::AddRotationCurve(const AnimationCurveQuat& curve, const core::string& path)
{
    m_RotationCurves.push_back({path, curve});
}
void AnimationClip::AddPositionCurve(const AnimationCurveVec3& curve, const core::string& path)
{
    m_PositionCurves.push_back({path, curve});
}
void AnimationClip::AddEulerCurve(const AnimationCurveVec3& curve, const core::string& path)
{
    m_EulerCurves.push_back({path, curve});
}
void AnimationClip::AddScaleCurve(const AnimationCurveVec3& curve, const core::string& path)
{
    m_ScaleCurves.push_back({path, curve});
}
void AnimationClip::AddFloatCurve(const AnimationCurve& curve, const core::string& path, const NativeTypeRecord* type,
                                  const core::string& attribute, PPtr<MonoScript> script)
{
    m_FloatCurves.push_back({{path, attribute, {type}, script, 0}, curve});
}
void AnimationClip::AddPPtrCurve(const dynamic_array<PPtrKeyframe>& keys, const core::string& path,
                                 const NativeTypeRecord* type, const core::string& attribute, PPtr<MonoScript> script)
{
    m_PPtrCurves.push_back({{path, attribute, {type}, script, kPPtrCurve}, keys});
}
