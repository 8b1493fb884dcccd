#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Network/PingTime.h"

#define CONNECTION "QuarnEngine.PlayerConnectionInternal::"

namespace
{
using Ping = NativeReceiver<PingTime>;

/// The script releases the result.
PingTime* StartPing(const core::string& ip)
{
    PingTime* ping = PingTime::Create(ip);
    ping->Retain();
    GetBackgroundJobQueue()->ScheduleJob(&PingJob, ping);
    return ping;
}

void BindPing()
{
    BindInternalCall<&StartPing>("QuarnEngine.Ping::Internal_Create");
    BindInternalCall("QuarnEngine.Ping::Internal_Destroy", [](PingTime* ping) { ping->Release(); });
    BindInternalCall("QuarnEngine.Ping::Internal_IsDone", [](Ping self) { return self->IsDone(); });
    BindInternalCall("QuarnEngine.Ping::get_time", [](Ping self) { return self->GetTime(); });
    BindInternalCall("QuarnEngine.Ping::get_ip", [](Ping self) { return self->GetIP(); });
}

/// The way to an editor, which a finished game does not have.
void BindPlayerConnection()
{
    BindInternalCall(CONNECTION "IsConnected", [] { return false; });
    for (const char* name : {CONNECTION "Initialize", CONNECTION "PollInternal", CONNECTION "DisconnectAll"})
        BindInternalCall(name, [] {});
    for (const char* name : {CONNECTION "RegisterInternal", CONNECTION "UnregisterInternal"})
        BindInternalCall(name, [](ScriptingStringPtr message) {});
    BindInternalCall(CONNECTION "SendMessage",
                     [](ScriptingStringPtr message, ScriptingArrayPtr data, int32_t player) {});
    BindInternalCall(CONNECTION "TrySendMessage",
                     [](ScriptingStringPtr message, ScriptingArrayPtr data, int32_t player) { return false; });
}

const CoreInternalCalls s_Calls(
    []
    {
        BindPing();
        BindPlayerConnection();
    });
} // namespace
