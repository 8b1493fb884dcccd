#pragma once

#include "Host/Sound/DSP.h"
#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Mono/ScriptingGCHandle.h"

class MonoBehaviour;

/// A script's OnAudioFilterRead: changes, or makes, what a source or a listener next to it plays. The mixer thread
/// calls it for each block.
///
/// Unlike the engine's own filters, it serves only one source or listener, the first that asks: the script has but one
/// state. The script component owns it, through AudioModuleInterface.
class AudioCustomFilter
{
public:
    explicit AudioCustomFilter(MonoBehaviour& script) : m_Script(script) {}
    AudioCustomFilter(const AudioCustomFilter&) = delete;
    ~AudioCustomFilter() { ReleaseDSP(); }

    /// Makes the unit for a source or listener. Returns null, with the reason in the log, when the script serves
    /// another one.
    SoundKit::DSP* GetOrCreateDSP(Object& owner);
    SoundKit::DSP* GetDSP(const Object& owner) const { return m_OwnerID == owner.GetInstanceID() ? m_DSP : nullptr; }
    SoundKit::DSP* GetAnyDSP() const { return m_DSP; }
    void ReleaseDSP(); ///< waits for the script, if it runs

private:
    static SoundKit::Result Read(SoundKit::DSPState& dsp, float* input, float* output, uint32_t frames,
                                 int32_t inputChannels, int32_t outputChannels);
    void CallScript(float* samples, uint32_t frames, int32_t channels) const;
    void LogSecondOwner(const Object& first, const Object& second) const;

    MonoBehaviour& m_Script;
    int32_t m_OwnerID = 0; // of a source or listener, which may go first
    SoundKit::DSP* m_DSP = nullptr;

    // Only the mixer thread uses these, while there is a unit.
    ScriptingGCHandle m_ScriptObject;
    ScriptingMethodPtr m_Method = nullptr;
    int32_t m_ScriptInstanceID = 0;
};
