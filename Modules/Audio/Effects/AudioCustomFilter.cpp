#include "Modules/Audio/Effects/AudioCustomFilter.h"

#include "Host/Sound/System.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Clip/ScriptSampleBuffers.h"
#include "Modules/Audio/SoundErrors.h"
#include "Modules/Audio/Source/AudioSource.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Mono/ScriptingWrappers.h"

#include <cstring>

SoundKit::DSP* AudioCustomFilter::GetOrCreateDSP(Object& owner)
{
    SoundKit::System* system = IsAudioDisabled() ? nullptr : GetAudioManager().GetFMODSystem();
    if (!system)
        return nullptr;
    if (SoundKit::DSP* present = GetDSP(owner))
        return present;
    if (const Object* other = m_DSP ? Object::FindLoaded(m_OwnerID) : nullptr)
    {
        LogSecondOwner(*other, owner);
        return nullptr;
    }
    ReleaseDSP();

    GetAudioManager().GetScriptSampleBuffers(); // the mixer thread finds them made
    m_ScriptObject.ReleaseAndClear();
    m_ScriptObject.AcquireWeak(GetOrCreateScriptingWrapper(&m_Script));
    m_Method = m_Script.GetScriptHost().GetMethod(kScriptOnAudioFilterRead);
    m_ScriptInstanceID = m_Script.GetInstanceID();
    const SoundKit::DSPDescription description = {.read = &Read, .userData = this};
    if (!CheckSoundCall(system->CreateDSP(description, &m_DSP), "./Modules/Audio/Public/AudioCustomFilter.cpp",
                        "GetAudioManager().GetFMODSystem()->createDSP(&dspdesc, &dsp)"))
        return nullptr;
    m_DSP->SetBypass(!m_Script.GetEnabled());
    m_OwnerID = owner.GetInstanceID();
    return m_DSP;
}

void AudioCustomFilter::LogSecondOwner(const Object& first, const Object& second) const
{
    LogErrorObject(
        m_Script.GetInstanceID(),
        "GameObject has multiple AudioSources and/or AudioListeners attached. While built-in filters like lowpass are "
        "instantiated separately, components implementing OnAudioFilterRead may only be used by either one AudioSource "
        "or AudioListener at a time.\nThe reason for this is that any state information used by the callback exists "
        "only once in the component, and the source or listener calling it cannot be inferred from the "
        "callback.\nIn this case the OnAudioFilterRead callback of script %s was first attached to a component of type "
        "%s on the game object %s after which %s component of type %s tried to attach it.",
        m_Script.GetScriptClassName().c_str(), first.GetType().className, first.GetName(),
        &second.GetType() == &first.GetType() ? "another" : "a", second.GetType().className);
}

void AudioCustomFilter::ReleaseDSP()
{
    if (!m_DSP)
        return;
    std::exchange(m_DSP, nullptr)->Release();
    m_ScriptObject.ReleaseAndClear();
    if (AudioSource* source = dynamic_object_cast<AudioSource>(Object::FindLoaded(m_OwnerID)))
        source->ForgetPlayedFilter(*this);
}

// --- On the mixer thread ---

SoundKit::Result AudioCustomFilter::Read(SoundKit::DSPState& dsp, float* input, float* output, uint32_t frames,
                                         int32_t inputChannels, int32_t outputChannels)
{
    const auto& filter = *static_cast<const AudioCustomFilter*>(dsp.instance->GetUserData());
    std::memcpy(output, input, size_t(frames) * size_t(inputChannels) * sizeof(float));
    filter.CallScript(output, frames, inputChannels);
    return SoundKit::kOk;
}

/// The samples stay as they are when the script throws an exception.
void AudioCustomFilter::CallScript(float* samples, uint32_t frames, int32_t channels) const
{
    const ScopedThreadAttach attach;
    ScriptSampleBuffers& buffers = GetAudioManager().GetScriptSampleBuffers();
    Mutex::AutoLock lock(buffers.filterLock);
    const size_t count = size_t(frames) * size_t(channels);
    const ScriptingObjectPtr script = m_ScriptObject.Resolve();
    const ScriptingArrayPtr array = script ? buffers.PrepareFilterArray(count) : nullptr;
    if (!array)
        return;
    std::memcpy(GetScriptingArrayElements<float>(array), samples, count * sizeof(float));
    ScriptingInvocation invocation(script, m_Method);
    invocation.contextInstanceID = m_ScriptInstanceID;
    invocation.AddArray(array);
    invocation.AddInt(channels);
    ScriptingExceptionPtr exception = nullptr;
    invocation.Invoke(&exception);
    if (!exception)
        std::memcpy(samples, GetScriptingArrayElements<float>(array), count * sizeof(float));
}
