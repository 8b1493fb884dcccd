#include "Modules/XR/XRStats.h"

#include "Modules/XR/XRModuleEvents.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Modules/VRDeviceInterface.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"

#include <bit>
#include <cstring>

static LazyStaticObject<XRStats> s_Stats(kMemVR, "XR", "XRStats");

/// The frame that the thread is working on.
static thread_local uint32_t t_StatsFrame;

namespace
{
struct StatsInterfaceTable
{
    uint32_t (*RegisterStatsHandle)(uint64_t handle);
    uint32_t (*RegisterStatDefinition)(uint64_t handle, const char* name, uint32_t flags);
    uint32_t (*SetStatFloat)(uint32_t index, float value);
    void (*IncrementStatsFrame)();
    uint32_t (*UnregisterStatsHandle)(uint64_t handle);
};
StatsInterfaceTable s_Interface = {
    [](uint64_t handle) { return XRStats::Get().RegisterStatsHandle(handle); },
    [](uint64_t handle, const char* name, uint32_t flags)
    { return XRStats::Get().RegisterStatDefinition(handle, name, flags); },
    [](uint32_t index, float value) { return uint32_t(XRStats::Get().SetStatFloat(index, value)); },
    &XRStats::IncrementStatsFrame, [](uint64_t handle) { return XRStats::Get().UnregisterStatsHandle(handle); }};
const PluginInterfaceRegistration s_Registration({0xab695a1c94114266, 0x0bdb5a1b3f7a54b8}, &s_Interface);

void Warn(const char* message)
{
    SubmitLogFormat(kWarning | kNoStackTrace, 0, __FILE__, __LINE__, "%s", message);
}

/// Tells the render thread in order with its other commands.
void TellRenderThread(void (*function)(int32_t, void*))
{
    if (IsGfxDevice() && g_GfxThreadingMode >= kGfxThreadingModeThreaded)
        GetGfxDevice()->InsertCustomMarkerCallback(function, 0, 0, nullptr, 0);
}
} // namespace

XRStats& XRStats::Get()
{
    return *s_Stats;
}

XRStats::XRStats()
{
    constexpr uint32_t kQueueSize = 32768;
    m_Queue.Initialize(kQueueSize);
}

XRStats::~XRStats()
{
    XRModuleEvents::Get().frameStarted.Unregister(&FlushFrame, this); // a plug-in may have left its numbers
}

void XRStats::Open()
{
    if (!m_IsOpen)
        XRModuleEvents::Get().frameStarted.Register(&FlushFrame, this);
    m_IsOpen = true;
}

void XRStats::Shutdown()
{
    XRModuleEvents::Get().frameStarted.Unregister(&FlushFrame, this);
    m_IsOpen = false;
    DiscardPendingStats(); // other threads may still be writing: the queue itself stays
    m_HighestIndex = -1;
    m_Values.clear_dealloc();
    m_ResetList.clear_dealloc();
    m_CurrentFrame = t_StatsFrame = 0;
    TellRenderThread([](int32_t, void*) { t_StatsFrame = 0; });
}

uint32_t XRStats::RegisterStatsHandle(uint64_t handle)
{
    Open();
    m_Handles.try_emplace(handle);
    return 0;
}

uint32_t XRStats::RegisterStatDefinition(uint64_t handle, const char* name, uint32_t flags)
{
    constexpr size_t kNameSize = 128;
    if (!name || strnlen(name, kNameSize) == kNameSize)
    {
        Warn("XRStats::RegisterStatDefinition Failed. The name was invalid.");
        return kInvalidIndex;
    }
    const auto names = m_Handles.find(handle);
    if (names == m_Handles.end())
    {
        Warn("XRStats::RegisterStatDefinition failed. Subsystem handle was invalid");
        return kInvalidIndex;
    }
    const auto [definition, isNew] = names->second.try_emplace(core::string(name), 0U);
    if (isNew)
    {
        definition->second = uint32_t(++m_HighestIndex);
        if (flags & kResetEachFrame)
            m_ResetList.push_back(definition->second);
    }
    return definition->second;
}

bool XRStats::Enqueue(const Record& record)
{
    const MessageRingBuffer::Message message = m_Queue.Reserve(sizeof record);
    if (message)
        m_Queue.Commit(message, &record);
    return bool(message);
}

XRStats::SetResult XRStats::SetStatFloat(uint32_t index, float value)
{
    if (int64_t(index) > m_HighestIndex)
        return kInvalid;
    if (Enqueue({index, value, t_StatsFrame}))
        return kSet;
    Warn("XRStats::SetStatFloat failed. Stats queue full! Stats for this frame will be lost.");
    return kQueueFull;
}

void XRStats::IncrementStatsFrame()
{
    ++t_StatsFrame;
}

uint32_t XRStats::UnregisterStatsHandle(uint64_t handle)
{
    const auto names = m_Handles.find(handle);
    if (names == m_Handles.end())
        return kInvalid;
    m_Handles.erase(names);
    if (m_Handles.empty())
        Shutdown();
    return 0;
}

bool XRStats::TryGetStat(uint64_t handle, const core::string& name, uint32_t* bits) const
{
    const auto names = m_Handles.find(handle);
    if (names == m_Handles.end())
        return false;
    const auto definition = names->second.find(name);
    if (definition == names->second.end() || definition->second >= m_Values.size())
        return false;
    *bits = std::bit_cast<uint32_t>(m_Values[definition->second]);
    return true;
}

void XRStats::Drain(dynamic_array<Record>* later)
{
    if (m_HighestIndex < 0)
        return;
    m_Values.resize(size_t(m_HighestIndex + 1), 0.0F);
    Record record;
    while (m_Queue.Read(&record))
        if (record.frame == m_CurrentFrame && record.index < m_Values.size())
            m_Values[record.index] = record.value;
        else if (record.frame > m_CurrentFrame && later)
            later->push_back(record);
}

void XRStats::DiscardPendingStats()
{
    Drain(nullptr);
}

void XRStats::FlushFrame(void* self)
{
    VRDeviceInterface* const device = GetVRDeviceInterface();
    XRSettingsInterface* const settings = GetXRSettingsInterface();
    if (!(device && device->IsDeviceActive()) && !(settings && settings->IsDeviceActive()))
        return;

    XRStats& stats = *static_cast<XRStats*>(self);
    dynamic_array<Record> later(kMemTempAlloc);
    stats.Drain(&later);
    for (const uint32_t index : stats.m_ResetList)
        stats.Enqueue({index, 0, stats.m_CurrentFrame + 1}); // before what the coming frame sets
    for (const Record& record : later)
        stats.Enqueue(record);
    ++stats.m_CurrentFrame;
    ++t_StatsFrame;
    TellRenderThread([](int32_t, void*) { ++t_StatsFrame; });
}
