#include "Samples/Particles.h"

using namespace GameData;

StoredObject MakeParticles(int32_t seed, float rate, std::array<float, 2> lifetime, std::array<float, 2> speed,
                           std::array<float, 2> size)
{
    constexpr int32_t kSimulatesUnseen = 3, kInWorld = 1;
    StoredObject particles = ParticleSystem();
    particles["autoRandomSeed"] = false;
    particles["randomSeed"] = seed;
    particles["cullingMode"] = kSimulatesUnseen;
    particles["moveWithTransform"] = kInWorld;
    particles["playOnAwake"] = false;
    particles["EmissionModule"]["rateOverTime"] = ParticleCurve("rateOverTime", rate);
    Field& birth = particles["InitialModule"];
    birth["startLifetime"] = ParticleCurve("startLifetime", lifetime[0], lifetime[1]);
    birth["startSpeed"] = ParticleCurve("startSpeed", speed[0], speed[1]);
    birth["startSize"] = ParticleCurve("startSize", size[0], size[1]);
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
