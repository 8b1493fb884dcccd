/*
 * Gives animation clips access to the parameters of a ParticleSystemForceField.
 * ForceFieldProperties holds the table of names, ForceFieldOwner finds the parameters in the
 * object that a clip drives, and the function at the end hands the table to the animation module,
 * if there is one.
 */
#include "Modules/ParticleSystem/Animation/AnimatedSettings.h"
#include "Modules/ParticleSystem/Animation/ParticleAnimationBindings.h"
#include "Modules/ParticleSystem/ParticleSystemForceField.h"
#include "Runtime/Core/LazyStaticObject.h"

namespace
{
// The casts are unchecked. They hold because the table is registered for the class type of
// ParticleSystemForceField, so entries must not be used with another class.
struct ForceFieldOwner
{
    static const ParticleSystemForceFieldParameters& Get(Object& object)
    {
        return static_cast<ParticleSystemForceField&>(object).GetParameters();
    }
    template <class Function>
    static void Change(Object& object, Function function)
    {
        // Writes go through ChangeParameters rather than GetParameters, which is used for reading
        // alone.
        function(static_cast<ParticleSystemForceField&>(object).ChangeParameters());
    }
};

// The strings are the names by which clips find the fields. Renaming a member is harmless, but
// changing its string cuts off clips that use the old one.
struct ForceFieldProperties
{
    ForceFieldProperties()
    {
        using P = ParticleSystemForceFieldSettings;
        constexpr AnimatedSettings<ForceFieldOwner> kField("m_Parameters.");
        kField.Add<&P::startRange>(table, "m_StartRange");
        kField.Add<&P::endRange>(table, "m_EndRange");
        kField.Add<&P::length>(table, "m_Length");
        kField.Add<&P::gravityFocus>(table, "m_GravityFocus");
        kField.Add<&P::rotationRandomness>(table, "m_RotationRandomness");
        kField.Add<&P::directionX>(table, "m_DirectionX");
        kField.Add<&P::directionY>(table, "m_DirectionY");
        kField.Add<&P::directionZ>(table, "m_DirectionZ");
        kField.Add<&P::gravity>(table, "m_Gravity");
        kField.Add<&P::rotationSpeed>(table, "m_RotationSpeed");
        kField.Add<&P::rotationAttraction>(table, "m_RotationAttraction");
        kField.Add<&P::drag>(table, "m_Drag");
        kField.Add<&P::vectorFieldSpeed>(table, "m_VectorFieldSpeed");
        kField.Add<&P::vectorFieldAttraction>(table, "m_VectorFieldAttraction");
        kField.Add<&P::multiplyDragByParticleSize>(table, "m_MultiplyDragByParticleSize");
        kField.Add<&P::multiplyDragByParticleVelocity>(table, "m_MultiplyDragByParticleVelocity");
    }

    AnimationPropertyBindingTable table;
};
} // namespace

void RegisterForceFieldAnimationBinding()
{
    constexpr uint32_t kStoredNumber = 39;
    static LazyStaticObject<ForceFieldProperties> s_Properties(kMemAnimation, "Animation", "ParticleSystemForceField");
    // The table is reached only when there is an animation module to take it.
    if (AnimationModuleInterface* const animation = GetAnimationModuleInterface())
        animation->RegisterCustomBinding(ParticleSystemForceField::GetClassType(), kStoredNumber, s_Properties->table);
}
