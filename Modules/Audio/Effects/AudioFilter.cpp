#include "Modules/Audio/Effects/AudioFilter.h"

#include "Host/Sound/System.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Effects/AudioCustomFilter.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Mono/MonoBehaviour.h"

#include <algorithm>

REGISTER_ABSTRACT_CLASS(AudioFilter, "Audio")

void AudioFilter::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    Update();
}

void AudioFilter::AddToManager()
{
    if (IsAudioDisabled())
        return;
    Update();
    for (const OwnedDSP& owned : m_DSPs)
        owned.dsp->SetBypass(false);
}

void AudioFilter::RemoveFromManager()
{
    for (const OwnedDSP& owned : m_DSPs)
        owned.dsp->SetBypass(true);
}

SoundKit::DSP* AudioFilter::FindDSP(const Component& owner) const
{
    const auto found =
        std::find_if(m_DSPs.begin(), m_DSPs.end(), [&](const OwnedDSP& owned) { return owned.owner == &owner; });
    return found == m_DSPs.end() ? nullptr : found->dsp;
}

SoundKit::DSP* AudioFilter::GetOrCreateDSP(const Component& owner)
{
    if (SoundKit::DSP* present = FindDSP(owner))
        return present;
    SoundKit::System* system = IsAudioDisabled() ? nullptr : GetAudioManager().GetFMODSystem();
    SoundKit::DSP* created = nullptr;
    if (!system || system->CreateDSPByType(m_DSPType, &created) != SoundKit::kOk)
        return nullptr;
    created->SetBypass(!GetEnabled());
    m_DSPs.push_back({&owner, created});
    Update();
    return created;
}

void AudioFilter::ReleaseDSP(const Component* owner)
{
    for (size_t i = 0; i < m_DSPs.size();)
    {
        if (owner && m_DSPs[i].owner != owner)
        {
            ++i;
            continue;
        }
        SoundKit::DSP* released = m_DSPs[i].dsp;
        m_DSPs.erase_swap_back(&m_DSPs[i]);
        released->Release();
    }
}

void AudioFilter::SetParameter(int32_t index, float value)
{
    for (const OwnedDSP& owned : m_DSPs)
        owned.dsp->SetParameter(index, value);
}

void AudioFilter::ApplyChange()
{
    Update();
    ReportObjectChanged(this);
}

// --- For the owners ---

void CollectFilterDSPs(Component& owner, dynamic_array<SoundKit::DSP*>& units)
{
    const GameObject& gameObject = owner.GetGameObject();
    for (Component& component : gameObject.GetComponents())
    {
        SoundKit::DSP* unit = nullptr;
        if (auto* filter = dynamic_object_cast<AudioFilter>(&component))
            unit = filter->GetOrCreateDSP(owner);
        else if (auto* script = dynamic_object_cast<MonoBehaviour>(&component))
            unit = script->GetAudioFilterDSP(owner);
        if (unit)
            units.push_back(unit);
    }
}

void ReleaseFilterDSPs(const Component& owner)
{
    if (!owner.GetGameObjectPtr()) // the file that it came from was damaged
        return;
    const GameObject& gameObject = owner.GetGameObject();
    for (Component& component : gameObject.GetComponents())
    {
        if (auto* filter = dynamic_object_cast<AudioFilter>(&component))
            filter->ReleaseDSP(&owner);
        else if (auto* script = dynamic_object_cast<MonoBehaviour>(&component);
                 script && script->GetAudioFilter() && script->GetAudioFilter()->GetDSP(owner))
            script->GetAudioFilter()->ReleaseDSP();
    }
}
