#include "Modules/ParticleSystem/Events/TriggerModule.h"

#include "Modules/ParticleSystem/ReferenceList.h"

template <class TransferFunction>
void TriggerModule::ReadOldLayout(TransferFunction& transfer)
{
    primitives.clear();
    for (const char* name : {"collisionShape0", "collisionShape1", "collisionShape2", "collisionShape3",
                             "collisionShape4", "collisionShape5"})
        primitives.push_back(TransferOld<PPtr<Component>>(transfer, name));
}

using M = TriggerModule;
template <>
constexpr auto kSettings<M> = ParticleSettings{
    "TriggerModule",
    Switch<M>(),
    Setting<&M::inside, M::Action::kCallback>{"inside"},
    Setting<&M::outside, M::Action::kCallback>{"outside"},
    Setting<&M::enter, M::Action::kCallback>{"enter"},
    Setting<&M::exit, M::Action::kCallback>{"exit"},
    Setting<&M::colliderQueryMode, kMeetAllColliders>{"colliderQueryMode"},
    Animated<&M::radiusScale, kPositive>{"radiusScale"},
    ReferenceList<&M::primitives>{"primitives", "Collider", "colliderCount"},
};
IMPLEMENT_PARTICLE_MODULE(TriggerModule)
