#include "Modules/Audio/Source/AudioListener.h"

#include "Host/Sound/ChannelGroup.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Effects/AudioLowPassFilter.h"
#include "Modules/Audio/SoundErrors.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

REGISTER_NATIVE_CLASS(AudioListener, "Audio", {.initialize = &AudioListener::InitializeClass})

template <class TransferFunction>
void AudioListener::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
}
IMPLEMENT_OBJECT_TRANSFER(AudioListener)

void AudioListener::InitializeClass()
{
    GetMessageHandler().Register<AudioListener, &AudioListener::ApplyFilters>(kOnDidAddComponent);
}

void AudioListener::AddToManager()
{
    m_Position = GetTransform().GetPosition();
    AppearAt(m_Position);
    GetAudioManager().AddListener(m_ManagerNode);
    ApplyFilters();
    UpdatePlace();
}

void AudioListener::RemoveFromManager()
{
    ReleaseFilterDSPs(*this);
    m_ManagerNode.Unlink();
}

void AudioListener::Update()
{
    if (IsUpdatedIn(kFrameUpdate))
        MeasureVelocity(GetTransform().GetPosition());
    UpdatePlace();
}

void AudioListener::FixedUpdate()
{
    if (IsUpdatedIn(kFixedUpdate))
        MeasureVelocity(GetTransform().GetPosition());
}

Vector3f AudioListener::GetWaySinceUpdate() const
{
    return GetTransform().GetPosition() - m_Position;
}

void AudioListener::UpdatePlace()
{
    const GameObject& gameObject = GetGameObject();
    const Transform& transform = *gameObject.GetTransform();
    Quaternionf rotation; // a camera there looks the same way, also below parents that mirror
    transform.GetPositionAndRotation(m_Position, rotation);
    m_WorldToLocal = transform.GetWorldToLocalMatrix();
    AudioManager& manager = GetAudioManager();
    if (manager.GetListener() == this) // or another one has taken over
        manager.Set3DListenerAttributes(m_Position, GetVelocity(),
                                        NormalizeSafe(RotateVectorByQuat(rotation, Vector3f::kZAxis)),
                                        NormalizeSafe(RotateVectorByQuat(rotation, Vector3f::kYAxis)));
    if (AudioLowPassFilter* filter = gameObject.GetComponent<AudioLowPassFilter>())
        filter->ApplyCutoff(*this, 0);
}

void AudioListener::ApplyFilters()
{
    SoundKit::ChannelGroup* group = GetAudioManager().GetChannelGroup_FX_IgnoreVolume();
    if (!group || !IsAddedToManager())
        return;
    dynamic_array<SoundKit::DSP*> units(kMemTempAlloc);
    CollectFilterDSPs(*this, units);
    for (SoundKit::DSP* unit : units)
    {
        unit->Remove();
        CheckSoundCall(group->AddDSP(*unit), "./Modules/Audio/Public/AudioListener.cpp",
                       "GetAudioManager().GetChannelGroup_FX_IgnoreVolume()->addDSP(dsp, 0)");
    }
}
