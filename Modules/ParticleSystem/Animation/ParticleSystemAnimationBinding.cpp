#include "Modules/ParticleSystem/Animation/AnimatedSettings.h"
#include "Modules/ParticleSystem/Animation/ParticleAnimationBindings.h"
#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Runtime/Core/LazyStaticObject.h"

#include <utility>

namespace
{
/// `kWaitsForRendering`: geometry jobs read the module, too.
template <class Module, bool kWaitsForRendering = false>
struct ModuleOwner
{
    static Module& Get(Object& object)
    {
        return static_cast<ParticleSystem&>(object).GetModules().template Get<Module>();
    }
    template <class Function>
    static void Change(Object& object, Function function)
    {
        static_cast<ParticleSystem&>(object).PrepareChange(kWaitsForRendering);
        function(Get(object));
    }
};

struct MainSettingsOwner
{
    static ParticleSystemMainSettings& Get(Object& object)
    {
        return static_cast<ParticleSystem&>(object).GetMainSettings();
    }
    template <class Function>
    static void Change(Object& object, Function function)
    {
        static_cast<ParticleSystem&>(object).PrepareChange();
        function(Get(object));
    }
};

using Table = AnimationPropertyBindingTable;

void AddMainSettings(Table& table)
{
    using S = ParticleSystemMainSettings;
    constexpr AnimatedSettings<MainSettingsOwner> kMain("");
    kMain.Add<&S::looping>(table, "looping");
    kMain.Add<&S::simulationSpeed, S::kSpeedRange>(table, "simulationSpeed");
    table.Add(
        "startDelay", [](Object& object) { return MainSettingsOwner::Get(object).startDelay.GetScalar(); },
        [](Object& object, float value)
        {
            MainSettingsOwner::Change(object,
                                      [value](S& settings)
                                      {
                                          settings.startDelay.SetScalar(value);
                                          settings.startDelay.Limit(kNotNegative);
                                      });
            auto& system = static_cast<ParticleSystem&>(object);
            system.GetState().startDelayRemaining = system.EvaluateStartDelay();
        });
}

void AddInitialModule(Table& table)
{
    using M = InitialModule;
    constexpr AnimatedSettings<ModuleOwner<M>> kInitial("InitialModule.");
    kInitial.Add<&M::startLifetime, M::kLifetimeRange>(table, "startLifetime");
    kInitial.Add<&M::startSpeed, M::kSpeedRange>(table, "startSpeed");
    kInitial.Add<&M::startSize, M::kSizeRange>(table, "startSize");
    kInitial.Add<&M::startSizeY, M::kSizeRange>(table, "startSizeY");
    kInitial.Add<&M::startSizeZ, M::kSizeRange>(table, "startSizeZ");
    kInitial.Add<&M::startRotationX, M::kRotationRange>(table, "startRotationX");
    kInitial.Add<&M::startRotationY, M::kRotationRange>(table, "startRotationY");
    kInitial.Add<&M::startRotation, M::kRotationRange>(table, "startRotation");
    kInitial.Add<&M::startColor>(table, "startColor");
    kInitial.Add<&M::randomizeRotationDirection, kFactorRange>(table, "randomizeRotationDirection");
    kInitial.Add<&M::gravityModifier, M::kSpeedRange>(table, "gravityModifier");
    kInitial.Add<&M::customEmitterVelocity>(table, "customEmitterVelocity");
}

template <int kIndex>
void AddBurst(Table& table, const AnimatedSettings<ModuleOwner<EmissionModule>>& emission)
{
    using B = ParticleSystemEmissionBurst;
    static constexpr auto kMember = []<auto kField>()
    {
        return [](EmissionModule & module) -> auto&
        {
            return module.bursts[kIndex].*kField;
        };
    };
    const core::string name = "m_Bursts.Array.data[" + core::string(1, char('0' + kIndex)) + "].";
    emission.Add<kMember.template operator()<&B::countCurve>(), kNotNegative>(table, name + "countCurve");
    emission.Add<kMember.template operator()<&B::time>(), kNotNegative>(table, name + "time");
    emission.Add<kMember.template operator()<&B::cycleCount>(), kAnyCount>(table, name + "cycleCount");
    emission.Add<kMember.template operator()<&B::repeatInterval>(), B::kIntervalRange>(table, name + "repeatInterval");
    emission.Add<kMember.template operator()<&B::probability>(), kFactorRange>(table, name + "probability");
}

void AddEmissionModule(Table& table)
{
    using M = EmissionModule;
    constexpr AnimatedSettings<ModuleOwner<M>> kEmission("EmissionModule.");
    kEmission.Add<&M::enabled>(table, "enabled");
    kEmission.Add<&M::rateOverTime, M::kRateRange>(table, "rateOverTime");
    kEmission.Add<&M::rateOverDistance, M::kRateRange>(table, "rateOverDistance");
    kEmission.Add<&M::burstCount, SettingRange<int32_t>{0, M::kMaxBursts}>(table, "m_BurstCount");
    [&]<int... kIndices>(std::integer_sequence<int, kIndices...>)
    {
        (AddBurst<kIndices>(table, kEmission), ...);
    }
    (std::make_integer_sequence<int, M::kMaxBursts>());
}

template <auto kParameter, auto kMember>
auto& GetPart(ShapeModule& shape)
{
    return shape.*kParameter.*kMember;
}

void AddShapeModule(Table& table)
{
    using M = ShapeModule;
    using P = MultiModeParameter;
    constexpr AnimatedSettings<ModuleOwner<M>> kShape("ShapeModule.");
    kShape.Add<&M::enabled>(table, "enabled");
    kShape.Add<&GetPart<&M::radius, &P::value>, kPositive>(table, "radius.value");
    kShape.Add<&GetPart<&M::radius, &P::spread>, kFactorRange>(table, "radius.spread");
    kShape.Add<&GetPart<&M::radius, &P::speed>>(table, "radius.speed");
    kShape.Add<&M::radiusThickness, kFactorRange>(table, "radiusThickness");
    kShape.Add<&M::angle, M::kAngleRange>(table, "angle");
    kShape.Add<&M::length, kNotNegative>(table, "length");
    kShape.Add<&M::boxThickness, kFactorRange>(table, "boxThickness");
    kShape.Add<&GetPart<&M::arc, &P::value>, M::kArcRange>(table, "arc.value");
    kShape.Add<&GetPart<&M::arc, &P::spread>, kFactorRange>(table, "arc.spread");
    kShape.Add<&GetPart<&M::arc, &P::speed>>(table, "arc.speed");
    kShape.Add<&M::meshMaterialIndex, kAnyCount>(table, "m_MeshMaterialIndex");
    kShape.Add<&M::meshNormalOffset>(table, "m_MeshNormalOffset");
    kShape.Add<&GetPart<&M::meshSpawn, &P::value>>(table, "m_MeshSpawn.value");
    kShape.Add<&GetPart<&M::meshSpawn, &P::spread>, kFactorRange>(table, "m_MeshSpawn.spread");
    kShape.Add<&GetPart<&M::meshSpawn, &P::speed>>(table, "m_MeshSpawn.speed");
    kShape.Add<&M::alignToDirection>(table, "alignToDirection");
    kShape.Add<&M::randomDirectionAmount, kFactorRange>(table, "randomDirectionAmount");
    kShape.Add<&M::sphericalDirectionAmount, kFactorRange>(table, "sphericalDirectionAmount");
    kShape.Add<&M::randomPositionAmount, kNotNegative>(table, "randomPositionAmount");
    kShape.Add<&M::useMeshMaterialIndex>(table, "m_UseMeshMaterialIndex");
    kShape.Add<&M::useMeshColors>(table, "m_UseMeshColors");
    kShape.Add<&M::position>(table, "m_Position");
    kShape.Add<&M::rotation>(table, "m_Rotation");
    kShape.Add<&M::scale>(table, "m_Scale");
    kShape.Add<&M::textureClipThreshold, kFactorRange>(table, "m_TextureClipThreshold");
}

// --- Motion ---

void AddVelocityModules(Table& table)
{
    using V = VelocityModule;
    constexpr AnimatedSettings<ModuleOwner<V>> kVelocity("VelocityModule.");
    kVelocity.Add<&V::enabled>(table, "enabled");
    kVelocity.Add<&V::x>(table, "x");
    kVelocity.Add<&V::y>(table, "y");
    kVelocity.Add<&V::z>(table, "z");
    kVelocity.Add<&V::orbitalX>(table, "orbitalX");
    kVelocity.Add<&V::orbitalY>(table, "orbitalY");
    kVelocity.Add<&V::orbitalZ>(table, "orbitalZ");
    kVelocity.Add<&V::orbitalOffsetX>(table, "orbitalOffsetX");
    kVelocity.Add<&V::orbitalOffsetY>(table, "orbitalOffsetY");
    kVelocity.Add<&V::orbitalOffsetZ>(table, "orbitalOffsetZ");
    kVelocity.Add<&V::radial>(table, "radial");
    kVelocity.Add<&V::speedModifier>(table, "speedModifier");

    using I = InheritVelocityModule;
    constexpr AnimatedSettings<ModuleOwner<I>> kInherit("InheritVelocityModule.");
    kInherit.Add<&I::enabled>(table, "enabled");
    kInherit.Add<&I::curve, I::kCurveRange>(table, "m_Curve");

    using C = ClampVelocityModule;
    constexpr AnimatedSettings<ModuleOwner<C>> kClamp("ClampVelocityModule.");
    kClamp.Add<&C::enabled>(table, "enabled");
    kClamp.Add<&C::x, kNotNegative>(table, "x");
    kClamp.Add<&C::y, kNotNegative>(table, "y");
    kClamp.Add<&C::z, kNotNegative>(table, "z");
    kClamp.Add<&C::magnitude, kNotNegative>(table, "magnitude");
    kClamp.Add<&C::dampen, kFactorRange>(table, "dampen");
    kClamp.Add<&C::drag, C::kDragRange>(table, "drag");

    using L = LifetimeByEmitterSpeedModule;
    constexpr AnimatedSettings<ModuleOwner<L, true>> kLifetime("LifetimeByEmitterSpeedModule.");
    kLifetime.Add<&L::enabled>(table, "enabled");
    kLifetime.Add<&L::curve, L::kCurveRange>(table, "m_Curve");
    kLifetime.Add<&L::range, kNotNegative>(table, "m_Range");
}

void AddForceModules(Table& table)
{
    using F = ForceModule;
    constexpr AnimatedSettings<ModuleOwner<F>> kForce("ForceModule.");
    kForce.Add<&F::enabled>(table, "enabled");
    kForce.Add<&F::x>(table, "x");
    kForce.Add<&F::y>(table, "y");
    kForce.Add<&F::z>(table, "z");
    kForce.Add<&F::randomizePerFrame>(table, "randomizePerFrame");

    using E = ExternalForcesModule;
    constexpr AnimatedSettings<ModuleOwner<E>> kExternal("ExternalForcesModule.");
    kExternal.Add<&E::enabled>(table, "enabled");
    kExternal.Add<&E::multiplierCurve, kNotNegative>(table, "multiplierCurve");

    using N = NoiseModule;
    constexpr AnimatedSettings<ModuleOwner<N>> kNoise("NoiseModule.");
    kNoise.Add<&N::enabled>(table, "enabled");
    kNoise.Add<&N::strength, N::kCurveRange>(table, "strength");
    kNoise.Add<&N::strengthY, N::kCurveRange>(table, "strengthY");
    kNoise.Add<&N::strengthZ, N::kCurveRange>(table, "strengthZ");
    kNoise.Add<&N::frequency, N::kFrequencyRange>(table, "frequency");
    kNoise.Add<&N::damping>(table, "damping");
    kNoise.Add<&N::octaveMultiplier, kFactorRange>(table, "octaveMultiplier");
    kNoise.Add<&N::octaveScale, N::kOctaveScaleRange>(table, "octaveScale");
    kNoise.Add<&N::scrollSpeed, N::kCurveRange>(table, "scrollSpeed");
    kNoise.Add<&N::remap, N::kCurveRange>(table, "remap");
    kNoise.Add<&N::remapY, N::kCurveRange>(table, "remapY");
    kNoise.Add<&N::remapZ, N::kCurveRange>(table, "remapZ");
    kNoise.Add<&N::positionAmount>(table, "positionAmount");
    kNoise.Add<&N::rotationAmount>(table, "rotationAmount");
    kNoise.Add<&N::sizeAmount>(table, "sizeAmount");
}

void AddContactModules(Table& table)
{
    using C = CollisionModule;
    constexpr AnimatedSettings<ModuleOwner<C>> kCollision("CollisionModule.");
    kCollision.Add<&C::enabled>(table, "enabled");
    kCollision.Add<&C::dampen, kFactorRange>(table, "m_Dampen");
    kCollision.Add<&C::bounce, C::kBounceRange>(table, "m_Bounce");
    kCollision.Add<&C::energyLossOnCollision, kFactorRange>(table, "m_EnergyLossOnCollision");
    kCollision.Add<&C::minKillSpeed, kNotNegative>(table, "minKillSpeed");
    kCollision.Add<&C::maxKillSpeed, kNotNegative>(table, "maxKillSpeed");
    kCollision.Add<&C::collidesWithDynamic>(table, "collidesWithDynamic");
    kCollision.Add<&C::radiusScale, kPositive>(table, "radiusScale");
    kCollision.Add<&C::colliderForce, kNotNegative>(table, "colliderForce");

    using T = TriggerModule;
    constexpr AnimatedSettings<ModuleOwner<T>> kTrigger("TriggerModule.");
    kTrigger.Add<&T::enabled>(table, "enabled");
    kTrigger.Add<&T::radiusScale, kPositive>(table, "radiusScale");
}

// --- Looks ---

template <class Module>
void AddSizes(Table& table, const AnimatedSettings<ModuleOwner<Module>>& module)
{
    module.template Add<&Module::enabled>(table, "enabled");
    module.template Add<&Module::curve>(table, "curve");
    module.template Add<&Module::y>(table, "y");
    module.template Add<&Module::z>(table, "z");
}

template <class Module>
void AddRotations(Table& table, const AnimatedSettings<ModuleOwner<Module>>& module)
{
    module.template Add<&Module::enabled>(table, "enabled");
    module.template Add<&Module::x>(table, "x");
    module.template Add<&Module::y>(table, "y");
    module.template Add<&Module::curve>(table, "curve");
}

void AddSizeAndRotationModules(Table& table)
{
    AddSizes(table, AnimatedSettings<ModuleOwner<SizeModule>>("SizeModule."));
    constexpr AnimatedSettings<ModuleOwner<SizeBySpeedModule>> kSizeBySpeed("SizeBySpeedModule.");
    AddSizes(table, kSizeBySpeed);
    kSizeBySpeed.Add<&SizeBySpeedModule::range, kNotNegative>(table, "range");

    AddRotations(table, AnimatedSettings<ModuleOwner<RotationModule>>("RotationModule."));
    constexpr AnimatedSettings<ModuleOwner<RotationBySpeedModule>> kRotationBySpeed("RotationBySpeedModule.");
    AddRotations(table, kRotationBySpeed);
    kRotationBySpeed.Add<&RotationBySpeedModule::range, kNotNegative>(table, "range");
}

void AddColorModules(Table& table)
{
    constexpr AnimatedSettings<ModuleOwner<ColorModule, true>> kColor("ColorModule.");
    kColor.Add<&ColorModule::enabled>(table, "enabled");
    kColor.Add<&ColorModule::gradient>(table, "gradient");
    constexpr AnimatedSettings<ModuleOwner<ColorBySpeedModule, true>> kColorBySpeed("ColorBySpeedModule.");
    kColorBySpeed.Add<&ColorBySpeedModule::enabled>(table, "enabled");
    kColorBySpeed.Add<&ColorBySpeedModule::gradient>(table, "gradient");
    kColorBySpeed.Add<&ColorBySpeedModule::range, kNotNegative>(table, "range");

    using U = UVModule;
    constexpr AnimatedSettings<ModuleOwner<U, true>> kSheet("UVModule.");
    kSheet.Add<&U::enabled>(table, "enabled");
    kSheet.Add<&U::frameOverTime, U::kFrameRange>(table, "frameOverTime");
    kSheet.Add<&U::startFrame, U::kFrameRange>(table, "startFrame");
    kSheet.Add<&U::fps, U::kRateRange>(table, "fps");
    kSheet.Add<&U::speedRange, kNotNegative>(table, "speedRange");

    using L = LightsModule;
    constexpr AnimatedSettings<ModuleOwner<L>> kLights("LightsModule.");
    kLights.Add<&L::enabled>(table, "enabled");
    kLights.Add<&L::ratio, kFactorRange>(table, "ratio");
    kLights.Add<&L::randomDistribution>(table, "randomDistribution");
    kLights.Add<&L::useParticleColor>(table, "useParticleColor");
    kLights.Add<&L::sizeAffectsRange>(table, "sizeAffectsRange");
    kLights.Add<&L::alphaAffectsIntensity>(table, "alphaAffectsIntensity");
    kLights.Add<&L::rangeCurve, kNotNegative>(table, "rangeCurve");
    kLights.Add<&L::intensityCurve, kNotNegative>(table, "intensityCurve");
}

void AddTrailModule(Table& table)
{
    using M = TrailModule;
    constexpr AnimatedSettings<ModuleOwner<M, true>> kTrail("TrailModule.");
    kTrail.Add<&M::enabled>(table, "enabled");
    kTrail.Add<&M::ratio, kFactorRange>(table, "ratio");
    kTrail.Add<&M::lifetime, kFactorRange>(table, "lifetime");
    kTrail.Add<&M::minVertexDistance, kNotNegative>(table, "minVertexDistance");
    kTrail.Add<&M::dieWithParticles>(table, "dieWithParticles");
    kTrail.Add<&M::sizeAffectsWidth>(table, "sizeAffectsWidth");
    kTrail.Add<&M::sizeAffectsLifetime>(table, "sizeAffectsLifetime");
    kTrail.Add<&M::inheritParticleColor>(table, "inheritParticleColor");
    kTrail.Add<&M::colorOverLifetime>(table, "colorOverLifetime");
    kTrail.Add<&M::widthOverTrail, kNotNegative>(table, "widthOverTrail");
    kTrail.Add<&M::colorOverTrail>(table, "colorOverTrail");
    kTrail.Add<&M::shadowBias, kNotNegative>(table, "shadowBias");
    kTrail.Add<&M::textureScale>(table, "textureScale");
}

template <int kStream>
void AddCustomDataStream(Table& table, const AnimatedSettings<ModuleOwner<CustomDataModule>>& customData)
{
    static constexpr auto kVector = []<int kComponent>()
    {
        return [](CustomDataModule& module) -> MinMaxCurve& { return module.streams[kStream].vector[kComponent]; };
    };
    const core::string number(1, char('0' + kStream));
    customData.Add<kVector.template operator()<0>()>(table, "vector" + number + "_0");
    customData.Add<kVector.template operator()<1>()>(table, "vector" + number + "_1");
    customData.Add<kVector.template operator()<2>()>(table, "vector" + number + "_2");
    customData.Add<kVector.template operator()<3>()>(table, "vector" + number + "_3");
    customData.Add<[](CustomDataModule& module) -> MinMaxGradient& { return module.streams[kStream].color; }>(
        table, "color" + number);
}

void AddCustomDataModule(Table& table)
{
    constexpr AnimatedSettings<ModuleOwner<CustomDataModule>> kCustomData("CustomDataModule.");
    kCustomData.Add<&CustomDataModule::enabled>(table, "enabled");
    AddCustomDataStream<0>(table, kCustomData);
    AddCustomDataStream<1>(table, kCustomData);
}

struct ParticleSystemProperties
{
    ParticleSystemProperties()
    {
        for (const auto add : {&AddMainSettings, &AddInitialModule, &AddEmissionModule, &AddShapeModule,
                               &AddVelocityModules, &AddForceModules, &AddContactModules, &AddSizeAndRotationModules,
                               &AddColorModules, &AddTrailModule, &AddCustomDataModule})
            add(table);
    }

    Table table;
};
} // namespace

void RegisterParticleSystemAnimationBinding()
{
    constexpr uint32_t kStoredNumber = 27;
    static LazyStaticObject<ParticleSystemProperties> s_Properties(kMemAnimation, "Animation", "ParticleSystem");
    if (AnimationModuleInterface* const animation = GetAnimationModuleInterface())
        animation->RegisterCustomBinding(ParticleSystem::GetClassType(), kStoredNumber, s_Properties->table);
}
