#include "Samples/Scripts/Forge.h"

namespace Lanterns
{
IEnumerator* Forge::Work()
{
    auto* sparks = GetGameObject()->GetComponent<ParticleSystem>();
    sparks->Simulate(1);
    Tell("A smith blows into his fire. After a second, %d sparks fly.", sparks->GetParticleCount());
    for (int frame = 0; frame < 3; ++frame) // wait until the place is drawn
        co_yield nullptr;
    TakePicture("the forge");
    co_yield New<WaitForSeconds>(0.1F);

    sparks->Simulate(1, true, false);
    Tell("After another, there are %d.", sparks->GetParticleCount());
    co_yield nullptr;
    TakePicture("the sparks");
    co_yield New<WaitForSeconds>(0.1F);

    m_HasHissed = false;
    sparks->Play();
    while (!m_HasHissed)
        co_yield nullptr;
    Tell("One falls into the trough, and hisses.");
}

static const auto s_Forge = Class<Forge, MonoBehaviour>("Lanterns.Forge");
} // namespace Lanterns
