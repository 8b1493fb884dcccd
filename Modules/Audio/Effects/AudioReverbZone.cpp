/*
 * Keeps a reverb object of the sound kit in step with a zone's place, radii and room properties.
 * Init makes the object once there is a sound system, and until then the settings are merely
 * stored. Changes go through ApplyProperties, which sends the place and then either the preset or
 * the zone's own values. CopyPreset mirrors the preset into the fields, so that readers of these
 * see what is heard.
 */
#include "Modules/Audio/Effects/AudioReverbZone.h"

#include "Host/Sound/System.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Effects/ReverbPresets.h"
#include "Modules/Audio/SoundErrors.h"
#include "Modules/Audio/ToSoundKit.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

REGISTER_NATIVE_CLASS(AudioReverbZone, "Audio")

template <class TransferFunction>
void AudioReverbZone::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    SoundKit::ReverbProperties& p = m_Properties;
    transfer.Transfer(m_MinDistance, "m_MinDistance");
    transfer.Transfer(m_MaxDistance, "m_MaxDistance");
    transfer.Transfer(m_ReverbPreset, "m_ReverbPreset", kMetaNotAnimatable);
    transfer.Transfer(p.room, "m_Room", kMetaNotAnimatable);
    transfer.Transfer(p.roomHF, "m_RoomHF", kMetaNotAnimatable);
    transfer.Transfer(p.decayTime, "m_DecayTime", kMetaNotAnimatable);
    transfer.Transfer(p.decayHFRatio, "m_DecayHFRatio", kMetaNotAnimatable);
    transfer.Transfer(p.reflections, "m_Reflections", kMetaNotAnimatable);
    transfer.Transfer(p.reflectionsDelay, "m_ReflectionsDelay", kMetaNotAnimatable);
    transfer.Transfer(p.reverb, "m_Reverb", kMetaNotAnimatable);
    transfer.Transfer(p.reverbDelay, "m_ReverbDelay", kMetaNotAnimatable);
    transfer.Transfer(p.hfReference, "m_HFReference", kMetaNotAnimatable);
    transfer.Transfer(p.diffusion, "m_Diffusion", kMetaNotAnimatable);
    transfer.Transfer(p.density, "m_Density", kMetaNotAnimatable);
    transfer.Transfer(p.lfReference, "m_LFReference", kMetaNotAnimatable);
    transfer.Transfer(p.roomLF, "m_RoomLF", kMetaNotAnimatable);
}
IMPLEMENT_OBJECT_TRANSFER(AudioReverbZone)

AudioReverbZone::AudioReverbZone(MemLabelId label, ObjectCreationMode mode)
    : Super(label, mode, true), m_Properties(*FindReverbPreset(0))
{
    // There is no reverb object yet, so this only fills in the fields; ApplyProperties returns at
    // once. The initializer above relies on preset 0 being found, since it dereferences the
    // result.
    AudioReverbZone::Reset();
}

void AudioReverbZone::Reset()
{
    constexpr int32_t kGeneric = 1;
    m_MinDistance = 10;
    m_MaxDistance = 15;
    m_ReverbPreset = kGeneric;
    CopyPreset();
    ApplyProperties();
}

void AudioReverbZone::CheckConsistency()
{
    Super::CheckConsistency();
    SoundKit::ReverbProperties& p = m_Properties;
    // A comparison with NaN is false, so NaN takes the minimum. The limits are passed by value,
    // which lets a field serve as its own maximum below.
    const auto clamp = [](auto& value, auto minimum, auto maximum)
    { value = value >= minimum ? std::min(value, maximum) : minimum; }; // also for NaN
    // With itself as the maximum, a distance is bounded only from below. The inner radius has to
    // come first, because the outer one is measured against it: 10 and 5 become 10 and 10.
    clamp(m_MinDistance, 0.0F, m_MinDistance);
    clamp(m_MaxDistance, m_MinDistance, m_MaxDistance);
    for (int32_t* level : {&p.room, &p.roomHF, &p.roomLF})
        clamp(*level, -10000, 0);
    clamp(p.decayTime, 0.1F, 20.0F);
    clamp(p.decayHFRatio, 0.1F, 2.0F);
    clamp(p.reflections, -10000, 1000);
    clamp(p.reflectionsDelay, 0.0F, 0.3F);
    clamp(p.reverb, -10000, 2000);
    clamp(p.reverbDelay, 0.0F, 0.1F);
    clamp(p.hfReference, 1000.0F, 20000.0F);
    clamp(p.lfReference, 20.0F, 1000.0F);
    clamp(p.diffusion, 0.0F, 100.0F);
    clamp(p.density, 0.0F, 100.0F);
}

void AudioReverbZone::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    // The preset wins over the property values that were loaded, so those matter only when the
    // number has no preset.
    CopyPreset();
    ApplyProperties();
    ReportObjectChanged(this);
}

void AudioReverbZone::MainThreadCleanup()
{
    ReleaseReverb();
    m_ManagerNode.Unlink();
}

void AudioReverbZone::AddToManager()
{
    // The zone is linked even if Init finds no sound system, and Init can then be called again
    // later.
    Init();
    GetAudioManager().AddReverbZone(m_ManagerNode);
}

void AudioReverbZone::RemoveFromManager()
{
    // The reverb object is only switched off, not released. Init finds it again and switches it
    // on, without making a second one.
    if (m_Reverb)
        m_Reverb->SetActive(false);
    m_ManagerNode.Unlink();
}

void AudioReverbZone::Init()
{
    AudioManager& manager = GetAudioManager();
    SoundKit::System* system = manager.GetFMODSystem();
    if (!system)
        return;
    // A result other than zero is an error. The rest still runs after a failure; m_Reverb is then
    // null and ApplyProperties does nothing.
    if (!m_Reverb)
        if (const SoundKit::Result result = system->CreateReverb(&m_Reverb))
            LogErrorObject(GetInstanceID(), "%s", FMODErrorString(result));
    if (m_Reverb)
        m_Reverb->SetActive(true);
    manager.RerouteMasterReverb();
    ApplyProperties();
    system->Update();
}

void AudioReverbZone::ReleaseReverb()
{
    // The member is cleared before the release, so a second call does nothing and a later Init
    // makes a new object.
    if (SoundKit::Reverb* released = std::exchange(m_Reverb, nullptr))
        released->Release();
}

void AudioReverbZone::Update()
{
    if (m_Reverb)
        m_Reverb->Set3DAttributes(ToSoundKit(GetTransform().GetPosition()), m_MinDistance, m_MaxDistance);
}

void AudioReverbZone::ApplyProperties()
{
    if (!m_Reverb)
        return;
    Update();
    // The preset itself is sent rather than the copy in the fields. A field that is changed under
    // a preset is therefore stored but not heard.
    const SoundKit::ReverbProperties* preset = FindReverbPreset(m_ReverbPreset);
    m_Reverb->SetProperties(preset ? *preset : m_Properties);
}

/// Copies the preset into the settings that scripts and files can change.
void AudioReverbZone::CopyPreset()
{
    const SoundKit::ReverbProperties* preset = FindReverbPreset(m_ReverbPreset);
    if (!preset)
        return;
    // Only the fields that the zone saves are copied; any others in the structure keep their
    // values.
    SoundKit::ReverbProperties& p = m_Properties;
    p.room = preset->room;
    p.roomHF = preset->roomHF;
    p.roomLF = preset->roomLF;
    p.decayTime = preset->decayTime;
    p.decayHFRatio = preset->decayHFRatio;
    p.reflections = preset->reflections;
    p.reflectionsDelay = preset->reflectionsDelay;
    p.reverb = preset->reverb;
    p.reverbDelay = preset->reverbDelay;
    p.hfReference = preset->hfReference;
    p.lfReference = preset->lfReference;
    p.diffusion = preset->diffusion;
    p.density = preset->density;
}

void AudioReverbZone::SetReverbPreset(int32_t preset)
{
    // Choosing the same preset again does not copy it again, so fields that were changed since
    // then keep their values.
    if (preset == m_ReverbPreset)
        return;
    m_ReverbPreset = preset;
    CopyPreset();
    ApplyProperties();
    ReportObjectChanged(this);
}

void AudioReverbZone::ApplyChange()
{
    // The values are clamped first, so that the sound kit gets none that are out of range. The
    // preset is not copied here, which leaves the caller's change in the field.
    CheckConsistency();
    ApplyProperties();
    ReportObjectChanged(this);
}
