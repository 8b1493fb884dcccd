/*
 * Forwards the life of a subsystem to the callbacks that its descriptor holds, with 0 as success.
 * Initialize, Start, Stop and Shutdown all go through Call, which picks the argument for the
 * plug-in; m_IsRunning turns a repeated Start or Stop into a no-op. The descriptor must be set
 * before the first of them. Destruction frees the tracked memory and detaches the script object,
 * but doesn't call the plug-in.
 */
#include "Modules/Subsystems/SubsystemInstance.h"

#include "Runtime/Modules/AnalyticsInterface.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Serialize/JSONWrite.h"

#include <algorithm>

// Cuts the text to kSize - 1 characters and writes no terminator, so the destination must be
// zeroed beforehand. A path of 300 characters leaves 255 in pluginPath and the last zero in place.
template <size_t kSize>
static void CopyText(char (&destination)[kSize], const core::string& text)
{
    std::copy_n(text.c_str(), std::min(text.size(), kSize - 1), destination);
}

static void Report(const char* event, const core::string& id)
{
    if (!GetAnalyticsInterface())
        return;
    JSONWrite parameters;
    parameters.Transfer(id, "subsystem");
    SendAnalyticsEvent(event, parameters);
}

SubsystemInstance::~SubsystemInstance()
{
    SetScriptingObject(nullptr);
    // TrackAllocation admits only trivially destructible types, so no destructors are due.
    for (void* block : m_TrackedAllocations)
        FreeWithLabel(block, kMemSubsystems);
}

int32_t SubsystemInstance::Call(QuarnLifecycleProvider::Callback callback)
{
    void* const userData = m_Descriptor->lifecycle.userData;
    if (m_Descriptor->managedInfo.supportName.empty())
        return callback(this, userData);
    // Lives on the stack: the plug-in can use it only during the callback.
    ManagedProviderContext context = {};
    context.userData = userData;
    CopyText(context.pluginPath, m_Descriptor->plugin->manifestPath);
    CopyText(context.id, m_Descriptor->id);
    return callback(this, &context);
}

int32_t SubsystemInstance::Initialize()
{
    const QuarnLifecycleProvider::Callback initialize = m_Descriptor->lifecycle.Initialize;
    return initialize ? Call(initialize) : kSubsystemFailure;
}

int32_t SubsystemInstance::Start()
{
    if (m_IsRunning)
        return kSubsystemSuccess;
    const QuarnLifecycleProvider::Callback start = m_Descriptor->lifecycle.Start;
    const int32_t result = start ? Call(start) : kSubsystemFailure;
    m_IsRunning = result == kSubsystemSuccess;
    Report("SubsystemStart", m_Descriptor->id);
    return result;
}

void SubsystemInstance::Stop()
{
    if (!m_IsRunning)
        return;
    if (const QuarnLifecycleProvider::Callback stop = m_Descriptor->lifecycle.Stop)
        Call(stop);
    m_IsRunning = false;
    Report("SubsystemStop", m_Descriptor->id);
}

void SubsystemInstance::Shutdown()
{
    if (m_IsRunning)
        Stop();
    if (const QuarnLifecycleProvider::Callback shutdown = m_Descriptor->lifecycle.Shutdown)
        Call(shutdown);
}

void SubsystemInstance::SetScriptingObject(ScriptingObjectPtr object)
{
    // Without a running scripting runtime the handle is just forgotten, not resolved or released.
    if (m_ScriptingObject.HasHandle() && IsScriptingRuntimeRunning())
    {
        const ScriptingObjectPtr former = m_ScriptingObject.Resolve();
        if (former && former != object)
            GetScriptingObjectData<SubsystemInstance*>(former) = nullptr; // scripts may still hold it
        m_ScriptingObject.Release();
    }
    m_ScriptingObject = {};
    if (object)
        m_ScriptingObject.AcquireWeak(object);
}
