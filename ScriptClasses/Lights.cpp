/*
 * Ties the C++ light types to the engine's classes by name, in static objects that are built when
 * the program starts or the library is loaded. Many types need only their name and assembly, while
 * those with fields or callbacks list these too. Events come the other way: a static method that
 * is registered by name receives the event and hands it to a listener, which is a static member of
 * the class. A null listener is skipped, so an event that comes before one is set is lost, not
 * kept for later.
 */
#include "ScriptClasses/Lights.h"

#include "ScriptClasses/Textures.h"

namespace QuarnEngine
{

static constexpr char kAssembly[] = "QuarnEngine.CoreModule.dll";

// Takes the listener's address, not its value, so a listener that is set after registration is
// still found. Each address makes a function of its own without parameters.
template <LightProbes::Listener* kListener>
static void Fire()
{
    if (*kListener)
        (*kListener)();
}

static const auto s_Light = Class<Light, Behaviour>("QuarnEngine.Light", kAssembly).ConstructedAtBirth();
static const auto s_RenderSettings =
    Class<RenderSettings, Object>("QuarnEngine.RenderSettings", kAssembly).ConstructedAtBirth();
static const auto s_LightingSettings =
    Class<LightingSettings, Object>("QuarnEngine.LightingSettings", kAssembly).ConstructedAtBirth();
static const auto s_LightProbes =
    Class<LightProbes, Object>("QuarnEngine.LightProbes", kAssembly)
        .ConstructedAtBirth()
        .StaticMethod("Internal_CallLightProbesUpdatedFunction", &Fire<&LightProbes::lightProbesUpdated>)
        .StaticMethod("Internal_CallNeedsRetetrahedralizationFunction", &Fire<&LightProbes::needsRetetrahedralization>)
        .StaticMethod("Internal_CallTetrahedralizationCompletedFunction",
                      &Fire<&LightProbes::tetrahedralizationCompleted>);
// The registered names differ from the C++ ones: m_Light is lightmapColor. If a member is renamed,
// its string must stay.
static const auto s_LightmapData = Class<LightmapData>("QuarnEngine.LightmapData", kAssembly)
                                       .Field("m_Light", &LightmapData::lightmapColor)
                                       .Field("m_Dir", &LightmapData::lightmapDir)
                                       .Field("m_ShadowMask", &LightmapData::shadowMask);
static const auto s_LightmapSettings =
    Class<LightmapSettings, Object>("QuarnEngine.LightmapSettings", kAssembly).ConstructedAtBirth();

// An event of 0 reaches the listener as true, for a probe that is added, and any other number as
// false.
static void TellOfProbe(ReflectionProbe* probe, int32_t event)
{
    if (ReflectionProbe::reflectionProbeChanged)
        ReflectionProbe::reflectionProbeChanged(probe, event == 0);
}
static void TellOfDefaultReflection(Texture* texture)
{
    if (ReflectionProbe::defaultReflectionTexture)
        ReflectionProbe::defaultReflectionTexture(texture);
}
static const auto s_ReflectionProbe = Class<ReflectionProbe, Behaviour>("QuarnEngine.ReflectionProbe", kAssembly)
                                          .ConstructedAtBirth()
                                          .StaticMethod("CallReflectionProbeEvent", &TellOfProbe)
                                          .StaticMethod("CallSetDefaultReflection", &TellOfDefaultReflection);
static const auto s_ReflectionProbeBlendInfo =
    Class<ReflectionProbeBlendInfo>("QuarnEngine.Rendering.ReflectionProbeBlendInfo", kAssembly)
        .Field("probe", &ReflectionProbeBlendInfo::probe)
        .Field("weight", &ReflectionProbeBlendInfo::weight);
static const auto s_LightProbeProxyVolume =
    Class<LightProbeProxyVolume, Behaviour>("QuarnEngine.LightProbeProxyVolume", kAssembly).ConstructedAtBirth();
// Has no ConstructedAtBirth: the default constructor of Flare isn't empty like those of its
// neighbours, but calls Internal_Create itself.
static const auto s_Flare = Class<Flare, Object>("QuarnEngine.Flare", kAssembly);
static const auto s_FlareLayer = Class<FlareLayer, Behaviour>("QuarnEngine.FlareLayer", kAssembly).ConstructedAtBirth();
static const auto s_LensFlare = Class<LensFlare, Behaviour>("QuarnEngine.LensFlare", kAssembly).ConstructedAtBirth();
static const auto s_Projector = Class<Projector, Behaviour>("QuarnEngine.Projector", kAssembly).ConstructedAtBirth();
static const auto s_OcclusionPortal =
    Class<OcclusionPortal, Component>("QuarnEngine.OcclusionPortal", kAssembly).ConstructedAtBirth();

} // namespace QuarnEngine
