#pragma once

#include "Host/Sound/Reverb.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/GameCode/Behaviour.h"

/// Around here, everything sounds as in a room of some kind: fully within the inner radius, less and less up to the
/// outer one. The place of the listener counts, not that of the sources.
///
/// With a preset, all that is heard follows that, whatever the fields are.
class AudioReverbZone final : public Behaviour
{
    DECLARE_NATIVE_CLASS(AudioReverbZone, Behaviour, 167)
    DECLARE_OBJECT_TRANSFER()

public:
    AudioReverbZone(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    void Update() override;
    void AddToManager() override;
    void RemoveFromManager() override;

    /// Takes part in the sound system that there is now.
    void Init();
    void ReleaseReverb();
    void ApplyProperties();

    int32_t GetReverbPreset() const { return m_ReverbPreset; }
    void SetReverbPreset(int32_t preset);
    /// Called after a field has changed. Fields of the properties that zones do not have are ignored.
    void ApplyChange();

    float m_MinDistance;
    float m_MaxDistance;
    SoundKit::ReverbProperties m_Properties;

    ListNode<AudioReverbZone>& GetListNode() { return m_ManagerNode; }

private:
    void CopyPreset();

    int32_t m_ReverbPreset;
    SoundKit::Reverb* m_Reverb = nullptr; // the kit's, made when there is a sound system
    ListNode<AudioReverbZone> m_ManagerNode{this};
};
