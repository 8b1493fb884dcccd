#include "Samples/Particles.h"

using namespace GameData;

StoredObject MakeParticles(const ParticleDescription& description)
{
    constexpr int32_t kSimulatesUnseen = 3, kInWorld = 1;
    StoredObject particles = ParticleSystem();
    particles["autoRandomSeed"] = false;
    particles["randomSeed"] = description.seed;
    particles["cullingMode"] = kSimulatesUnseen;
    particles["moveWithTransform"] = kInWorld;
    particles["playOnAwake"] = false;
    particles["EmissionModule"]["rateOverTime"] = ParticleCurve("rateOverTime", description.rate);
    Field& birth = particles["InitialModule"];
    birth["startLifetime"] = ParticleCurve("startLifetime", description.lifetime[0], description.lifetime[1]);
    birth["startSpeed"] = ParticleCurve("startSpeed", description.speed[0], description.speed[1]);
    birth["startSize"] = ParticleCurve("startSize", description.size[0], description.size[1]);
    return particles;
}

void FadeOverLife(StoredObject& particles, const GradientKeys& colors)
{
    constexpr uint16_t kGradient = 1;
    Field& module = particles["ColorModule"];
    module["enabled"] = true;
    module["gradient"]["minMaxState"] = kGradient;
    module["gradient"]["maxGradient"] = Gradient("maxGradient", colors);
}

StoredObject MakeParticleRenderer(ObjectRef material)
{
    StoredObject renderer = ParticleSystemRenderer(material);
    renderer["m_CastShadows"] = uint8_t(0);
    return renderer;
}
