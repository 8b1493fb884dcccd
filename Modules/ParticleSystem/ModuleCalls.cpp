/*
 * Binds the script calls of the particle modules, and converts curves and gradients between the
 * engine's form and that of scripts. ParticleInternalCalls objects link themselves into a list
 * when constructed; BindAll walks it later, so they must exist by then and still be alive. In the
 * conversions the mode decides which fields count, so it is set before the others.
 */
#include "Modules/ParticleSystem/ModuleCalls.h"

// Static storage is zeroed before constructors run, so the list starts empty whichever source file
// is initialised first.
static const ParticleInternalCalls* s_FirstCalls;

ParticleInternalCalls::ParticleInternalCalls(void (*bind)()) : m_Bind(bind), m_Next(s_FirstCalls)
{
    s_FirstCalls = this;
}

void ParticleInternalCalls::BindAll()
{
    for (const ParticleInternalCalls* calls = s_FirstCalls; calls; calls = calls->m_Next)
        calls->m_Bind();
    ParticleSystemMainSettings::BindCalls();
    ParticleSystemModules().ForEach([](auto& module) { module.BindCalls(); });
}

ScriptingExceptionPtr LiveParticleModuleStruct::CheckForScript() const
{
    // Null means no exception. The struct's operators use the result of Find unchecked, so this
    // check has to come before them.
    return Find() ? nullptr
                  : CreateNullReferenceExceptionFormat(
                        "Do not create your own module instances, get them from a ParticleSystem instance");
}

// --- Curves ---

void MinMaxCurve::AssignFromScript(const ScriptingMinMaxCurve& value)
{
    const auto assign = [this](OnDemand<Block>& block, ScriptingObjectPtr holder)
    {
        AnimationCurve& curve = GetOrCreate(block, 1);
        if (const AnimationCurve* const source = holder ? GetScriptingObjectData<AnimationCurve*>(holder) : nullptr)
            curve = *source;
        else
        {
            // Without a curve from the script, a single key of value 1 makes the setting equal its
            // multiplier at all times.
            const Keyframe one(0, 1);
            curve.AssignKeys(&one, &one + 1);
        }
        curve.StripInvalidKeys();
    };
    m_Mode = Mode(uint16_t(value.mode));
    if (m_Mode == kTwoCurves)
        assign(m_Min, value.minCurve);
    if (HasCurves())
        assign(m_Max, value.maxCurve);
    // The quick forms contain the multiplier, so this has to precede EnsureCurveData.
    m_Scalar = HasCurves() ? value.curveMultiplier : value.maxConstant;
    if (m_Mode >= kTwoConstants)
        m_MinScalar = value.minConstant;
    EnsureCurveData();
}

void MinMaxCurve::CopyToScript(ScriptingMinMaxCurve& value) const
{
    // Fields not named here become 0 or null. A constant 5 is passed as maxConstant 5 with
    // multiplier 1.
    value = {.mode = m_Mode, .curveMultiplier = HasCurves() ? m_Scalar : 1};
    if (m_Mode == kTwoCurves)
        StoreScriptingReference(&value.minCurve, InternalCallDetail::ToScript(m_Min->curve));
    if (HasCurves())
        StoreScriptingReference(&value.maxCurve, InternalCallDetail::ToScript(m_Max->curve));
    else
        value.maxConstant = m_Scalar;
    if (m_Mode >= kTwoConstants)
        value.minConstant = m_MinScalar;
}

void CopyDefaultCurveToScript(ScriptingMinMaxCurve& value)
{
    MinMaxCurve(1).CopyToScript(value);
}

// --- Gradients ---

void MinMaxGradient::AssignFromScript(const ScriptingMinMaxGradient& value)
{
    const auto assign = [](OnDemand<Gradient>& gradient, ScriptingObjectPtr holder)
    {
        const Gradient* const source = holder ? GetScriptingObjectData<Gradient*>(holder) : nullptr;
        gradient.GetOrCreate() = source ? *source : Gradient();
    };
    // Creates the gradients that the mode needs. Colours it doesn't use keep their values.
    SetMode(Mode(uint16_t(value.mode)));
    if (m_Mode == kTwoColors)
        minColor = value.minColor;
    if (m_Mode == kColor || m_Mode == kTwoColors)
        maxColor = value.maxColor;
    if (m_Mode == kTwoGradients)
        assign(m_Min, value.minGradient);
    if (HasMaxGradient())
        assign(m_Max, value.maxGradient);
}

void MinMaxGradient::CopyToScript(ScriptingMinMaxGradient& value) const
{
    value = {.mode = m_Mode, .minColor = ColorRGBAf::kClear, .maxColor = ColorRGBAf::kClear};
    if (m_Mode == kTwoColors)
        value.minColor = minColor;
    if (m_Mode == kColor || m_Mode == kTwoColors)
        value.maxColor = maxColor;
    if (m_Mode == kTwoGradients)
        StoreScriptingReference(&value.minGradient, InternalCallDetail::ToScript(*m_Min));
    if (HasMaxGradient())
        StoreScriptingReference(&value.maxGradient, InternalCallDetail::ToScript(*m_Max));
}

void CopyDefaultGradientToScript(ScriptingMinMaxGradient& value)
{
    // Gives mode kColor with a white maxColor; minColor is clear, as this mode doesn't use it.
    MinMaxGradient().CopyToScript(value);
}
