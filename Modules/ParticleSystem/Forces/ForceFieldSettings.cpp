#include "Modules/ParticleSystem/Animation/ParticleAnimationBindings.h"
#include "Modules/ParticleSystem/ParticleSettings.h"
#include "Modules/ParticleSystem/ParticleSystemForceField.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Graphics/Volumes/Texture3D.h"

using S = ParticleSystemForceFieldSettings;
template <>
constexpr auto kSettings<S> = ParticleSettings{
    "ParticleSystemForceField",
    Setting<&S::shape>{"m_Shape", "shape"},
    Animated<&S::startRange>{"m_StartRange", "startRange"},
    Animated<&S::endRange>{"m_EndRange", "endRange"},
    Animated<&S::length>{"m_Length", "length"},
    Animated<&S::gravityFocus>{"m_GravityFocus", "gravityFocus"},
    Animated<&S::rotationRandomness>{"m_RotationRandomness", "rotationRandomness"},
    Animated<&S::directionX>{"m_DirectionCurveX", "directionX", nullptr, "m_DirectionX"},
    Animated<&S::directionY>{"m_DirectionCurveY", "directionY", nullptr, "m_DirectionY"},
    Animated<&S::directionZ>{"m_DirectionCurveZ", "directionZ", nullptr, "m_DirectionZ"},
    Animated<&S::gravity>{"m_GravityCurve", "gravity", nullptr, "m_Gravity"},
    Animated<&S::rotationSpeed>{"m_RotationSpeedCurve", "rotationSpeed", nullptr, "m_RotationSpeed"},
    Animated<&S::rotationAttraction>{"m_RotationAttractionCurve", "rotationAttraction", nullptr,
                                     "m_RotationAttraction"},
    Animated<&S::drag>{"m_DragCurve", "drag", nullptr, "m_Drag"}, // below 0, it speeds particles up
    Setting<&S::vectorField>{"m_VectorField", "vectorField"},
    Animated<&S::vectorFieldSpeed>{"m_VectorFieldSpeedCurve", "vectorFieldSpeed", nullptr, "m_VectorFieldSpeed"},
    Animated<&S::vectorFieldAttraction>{"m_VectorFieldAttractionCurve", "vectorFieldAttraction", nullptr,
                                        "m_VectorFieldAttraction"},
    Animated<&S::multiplyDragByParticleSize>{"m_MultiplyDragByParticleSize", "multiplyDragByParticleSize"},
    Animated<&S::multiplyDragByParticleVelocity>{"m_MultiplyDragByParticleVelocity", "multiplyDragByParticleVelocity"},
    Align(),
};
static_assert(kSettings<S>.kFieldCount + 1 == CountFields<S>(), "all but the pixels have a row");

template <class TransferFunction>
void ParticleSystemForceFieldParameters::Transfer(TransferFunction& transfer)
{
    kSettings<S>.Transfer(*this, transfer);
}
IMPLEMENT_MODULE_TRANSFER(ParticleSystemForceFieldParameters)

#define FORCE_FIELD "QuarnEngine.ParticleSystemForceField"

namespace
{
/// Scripts reach the component itself. Ranges count when it is loaded.
struct ForceFieldCalls
{
    template <auto kField, auto, int>
    void Bind(const char* property) const
    {
        using Field = ParticleSystemForceField;
        using Value = std::remove_cvref_t<decltype(std::declval<S&>().*kField)>;
        if constexpr (std::is_same_v<Value, MinMaxCurve>)
        {
            const auto getName = [property](const char* verb)
            { return core::string(FORCE_FIELD "::") + verb + property + "_Injected"; };
            BindInternalCall(getName("get_").c_str(), [](Field& self, ScriptingMinMaxCurve& value)
                             { (self.GetParameters().*kField).CopyToScript(value); });
            BindInternalCall(getName("set_").c_str(), [](Field& self, const ScriptingMinMaxCurve& value)
                             { (self.ChangeParameters().*kField).AssignFromScript(value); });
        }
        else
            BindProperty<[](Field& self) { return Value(self.GetParameters().*kField); },
                         [](Field& self, PassedValue<Value> value) { self.ChangeParameters().*kField = value; }>(
                FORCE_FIELD, property);
    }
};

struct ForceFieldOwner
{
    static const S& Get(Object& object) { return static_cast<ParticleSystemForceField&>(object).GetParameters(); }
    template <class Function>
    static void Change(Object& object, Function function)
    {
        function(static_cast<ParticleSystemForceField&>(object).ChangeParameters());
    }
};

struct ForceFieldProperties
{
    ForceFieldProperties() { kSettings<S>.AddAnimated(AnimatedSettings<ForceFieldOwner>(table, "m_Parameters.")); }

    AnimationPropertyBindingTable table;
};
} // namespace

static const ParticleInternalCalls s_Calls([] { kSettings<S>.BindCalls(ForceFieldCalls()); });

void RegisterForceFieldAnimationBinding()
{
    constexpr uint32_t kStoredNumber = 39;
    static LazyStaticObject<ForceFieldProperties> s_Properties(kMemAnimation, "Animation", "ParticleSystemForceField");
    if (AnimationModuleInterface* const animation = GetAnimationModuleInterface())
        animation->RegisterCustomBinding(ParticleSystemForceField::GetClassType(), kStoredNumber, s_Properties->table);
}
