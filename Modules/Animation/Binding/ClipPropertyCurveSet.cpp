/*
 * Drives the fields of a script object straight from the float curves of a clip. Creation looks up
 * each curve's attribute in the target once, so that Evaluate() only has to sample the curves and
 * write the results.
 */
#include "Modules/Animation/Binding/AnimationServices.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Director/ScriptFieldBinding.h"

namespace
{
class ScriptFieldCurves final : public ClipPropertyCurveSet
{
public:
    ScriptFieldCurves(const AnimationClip& clip, ScriptingObjectPtr target)
    {
        // Curves whose field is not found are left out, and without a target the set stays empty.
        for (const FloatCurve& source : clip.GetFloatCurves())
        {
            ScriptFieldBinding field;
            if (target && ResolveScriptFieldPath(source.attribute, target, field))
                m_Curves.push_back({field, source.curve});
        }
    }

    void Evaluate(ScriptingObjectPtr target, float time) const override
    {
        // The fields were resolved against the object given at construction, so this target must
        // have the same ones.
        for (const Curve& curve : m_Curves)
            if (target)
                WriteScriptFieldValue(curve.field, target, curve.curve.Evaluate(time));
    }

private:
    struct Curve
    {
        ScriptFieldBinding field;
        AnimationCurve curve;
    };
    dynamic_array<Curve> m_Curves{kMemAnimation};
};
} // namespace

ClipPropertyCurveSet* AnimationServices::CreateClipPropertyCurveSet(Object& clip, ScriptingObjectPtr target) const
{
    return clip.Is<AnimationClip>()
               ? NewWithLabel<ScriptFieldCurves>(kMemAnimation, static_cast<AnimationClip&>(clip), target)
               : nullptr;
}

void AnimationServices::DestroyClipPropertyCurveSet(ClipPropertyCurveSet*& set) const
{
    // The cast relies on the set coming from CreateClipPropertyCurveSet(), which makes no other
    // class and uses the same memory label.
    DeleteWithLabel(static_cast<ScriptFieldCurves*>(set), kMemAnimation);
    set = nullptr;
}
