/*
 * Loads and stores a snapshot object's mixer and identifier; the parameter values are not kept
 * here.
 */
#include "Modules/Audio/Mixer/AudioMixerSnapshot.h"

#include "Modules/Audio/Mixer/AudioMixer.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(AudioMixerSnapshot, "Audio")

template <class TransferFunction>
void AudioMixerSnapshot::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_AudioMixer, "m_AudioMixer");
    transfer.Transfer(m_SnapshotID, "m_SnapshotID");
}
IMPLEMENT_OBJECT_TRANSFER(AudioMixerSnapshot)

void AudioMixerSnapshot::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    // A copy made by instantiation must not go on with the identifier of its source.
    if (mode & kAwakeInstantiated)
        CreateGUID(m_SnapshotID);
}
