#include "Modules/Audio/Clip/ScriptSampleBuffers.h"

#include "Host/Sound/System.h"
#include "Modules/Audio/AudioManager.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"

#include <algorithm>

ScriptSampleBuffers::ScriptSampleBuffers()
{
    Allocate();
}

ScriptSampleBuffers::~ScriptSampleBuffers()
{
    m_PCMArray.ReleaseAndClear();
    m_FilterArray.ReleaseAndClear();
}

void ScriptSampleBuffers::Allocate()
{
    const SoundKit::System* system = GetAudioManager().GetFMODSystem();
    if (!system)
        return;
    Mutex::AutoLock filter(filterLock);
    Mutex::AutoLock pcm(pcmLock);
    const SoundKit::SoftwareFormat format = system->GetSoftwareFormat();
    m_FilterCapacity =
        size_t(std::max(format.outputChannels, format.maxInputChannels)) * GetAudioManager().GetDSPBufferSize();
    const auto replace = [](ScriptingGCHandle& handle, size_t count)
    {
        handle.ReleaseAndClear();
        handle.AcquireStrong(
            reinterpret_cast<ScriptingObjectPtr>(scripting_array_new(GetCommonScriptingClasses().single, count)));
    };
    replace(m_PCMArray, kPCMCapacity);
    replace(m_FilterArray, m_FilterCapacity);
}

/// The array keeps its memory; only its length changes.
ScriptingArrayPtr ScriptSampleBuffers::Prepare(const ScriptingGCHandle& handle, size_t count)
{
    const auto array = reinterpret_cast<ScriptingArrayPtr>(handle.Resolve());
    if (array)
        SetScriptingArrayLength(array, count);
    return array;
}
