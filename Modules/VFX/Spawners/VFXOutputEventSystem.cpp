/*
 * Looks at the spawn counts of an effect in each update and notes an output event for each input
 * buffer that holds at least one whole particle. The indices are checked once, when the system is
 * created, and Update relies on that.
 */
#include "Modules/VFX/Batches/VFXBatch.h"
#include "Modules/VFX/Batches/VFXSystemKinds.h"
#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Modules/VFX/VisualEffect.h"

#include <algorithm>
#include <bit>

namespace
{
const FastPropertyName s_SpawnerInput("spawner_input");

/// Tells the game of it when spawners spawn.
class VFXOutputEventSystem final : public VFXSystem
{
public:
    using VFXSystem::VFXSystem;

    // Nothing is kept between updates.
    void Reset() override {}
    void Update(VFXStepParameters& step, VFXUpdateContext&) override
    {
        const VFXBatchedEffect::Location location = m_Owner.GetInstance();
        for (const VFXMapping& input : GetDesc().buffers)
        {
            // The first word of a record holds the count as the bits of a float: 0.5 gives no
            // event, 1.5 gives one.
            const uint32_t* const words = location.batch->GetCPUBuffers()[input.index].GetRecord(location.slot);
            if (words && std::bit_cast<float>(words[0]) >= 1)
                step.outputEvents->push_back({GetIndex(), input.index});
        }
    }
};
} // namespace

VFXSystem* CreateOutputEventSystem(VisualEffect& effect, uint32_t systemIndex)
{
    const VisualEffectAsset& asset = *effect.GetAssetData();
    const dynamic_array<VFXMapping>& inputs = asset.GetSystems()[systemIndex].buffers;
    // True for an empty list too; such a system just never reports anything.
    const bool isValid =
        std::all_of(inputs.begin(), inputs.end(),
                    [&](const VFXMapping& input)
                    { return input.name == s_SpawnerInput && input.index < asset.GetCPUBuffers().size(); });
    return isValid ? NewWithLabel<VFXOutputEventSystem>(effect.GetMemoryLabel(), effect, systemIndex) : nullptr;
}
