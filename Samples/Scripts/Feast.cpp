#include "Samples/Scripts/Feast.h"

#include <cmath>

namespace Lanterns
{
/// Starts a moth on the right of its lamp, and lets it fly a quarter of a round.
void Feast::LetMothFly()
{
    ParticleSystem::EmitParams start;
    start.hasPosition = start.hasVelocity = true;
    start.particle.position = {1, 0, 0};
    moth->Emit(start, 1);
    moth->Simulate(1, true, false);

    auto* const particles = Array<ParticleSystem::Particle>::New(1);
    moth->GetParticles(particles);
    const Vector3 place = (*particles)[0].position;
    Tell("A moth flies around a lamp. Now it is %.2f feet above it, and %.2f beside it.", place.y,
         std::hypot(place.x, place.z));
}

IEnumerator* Feast::Celebrate()
{
    LetMothFly();
    fountain->Simulate(6); // and all that belongs to the feast
    Tell("%d drops are in the fountain, %d lanterns over it.", fountain->GetParticleCount(),
         lanterns->GetParticleCount());
    for (int frame = 0; frame < 3; ++frame) // wait until the place is drawn
        co_yield nullptr;
    TakePicture("the feast");
    co_yield New<WaitForSeconds>(0.1F);

    auto* const look = lanterns->GetGameObject()->GetComponent<ParticleSystemRenderer>();
    look->SetRenderMode(ParticleSystemRenderMode::Billboard);
    Tell("Somebody presses the lanterns flat.");
    co_yield nullptr;
    TakePicture("the flat lanterns");
    co_yield New<WaitForSeconds>(0.1F);

    look->SetRenderMode(ParticleSystemRenderMode::Mesh);
    Tell("They unfold again.");
    co_yield nullptr;
    TakePicture("the unfolded lanterns");
    co_yield New<WaitForSeconds>(0.1F);
}

static const auto s_Feast = Class<Feast, MonoBehaviour>("Lanterns.Feast")
                                .Field("moth", &Feast::moth)
                                .Field("fountain", &Feast::fountain)
                                .Field("lanterns", &Feast::lanterns);
} // namespace Lanterns
