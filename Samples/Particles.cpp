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
    SetCurve(particles["EmissionModule"]["rateOverTime"], description.rate);
    Field& birth = particles["InitialModule"];
    SetCurve(birth["startLifetime"], description.lifetime[0], description.lifetime[1]);
    SetCurve(birth["startSpeed"], description.speed[0], description.speed[1]);
    SetCurve(birth["startSize"], description.size[0], description.size[1]);
    return particles;
}

void FadeOverLife(StoredObject& particles, const GradientKeys& colors)
{
    SetColors(Enable(particles, "ColorModule")["gradient"], colors);
}

StoredObject MakeParticleRenderer(ObjectRef material)
{
    StoredObject renderer = ParticleSystemRenderer(material);
    renderer["m_CastShadows"] = uint8_t(0);
    return renderer;
}
