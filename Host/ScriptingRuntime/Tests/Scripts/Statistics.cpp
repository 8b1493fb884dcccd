/*
 * Checks the analytics calls by comparing their result codes with the expected ones, and offers a
 * component that plays through a short session. Listen and TakeSessions share s_Sessions: the
 * first installs callbacks that append to it, the second hands out the text and empties it.
 * SendEvents and GatherTemperatures need a running service, while AskWithoutService expects none,
 * so they cannot pass in the same state. Within a function the order of calls matters, because
 * later results depend on what was registered or disabled before.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Services.h"

using namespace QuarnEngine;
using Analytics::AnalyticsSessionInfo;
using Analytics::ContinuousEvent;
using Analytics::CustomEventData;
using Result = Analytics::AnalyticsResult;
using Events = Analytics::Analytics;

namespace
{
std::string s_Sessions;

// Serves as the parameters of an event. Its fields are registered by name at the end, so they can
// be found from outside C++.
struct Level : System::Object
{
    int32_t level = 3;
    String* name = String::New("bridge");
};

struct Temperature : System::Delegate
{
    // Successive readings are 10, 20, 30 and so on, so the first falls below the threshold of 15
    // set in GatherTemperatures and the later ones above it.
    int32_t Invoke() { return value += 10; }
    int32_t value = 0;
};
struct Failure : System::Delegate
{
    int32_t Invoke() { Scripting::Throw<System::InvalidOperationException>("no thermometer"); }
};

void Listen()
{
    AnalyticsSessionInfo::sessionStateChanged =
        [](Analytics::AnalyticsSessionState state, int64_t id, int64_t, bool isNew)
    {
        // The getters must already agree with the arguments while the callback runs.
        Expect(id == AnalyticsSessionInfo::GetSessionId() && state == AnalyticsSessionInfo::GetSessionState());
        // A new session in state 1 adds "1new ", a known one "1 ". Tokens go into the same text,
        // so the order of both kinds of call can be checked.
        s_Sessions += std::to_string(int(state)) + (isNew ? "new " : " ");
    };
    AnalyticsSessionInfo::identityTokenChanged = [](const std::string& token) { s_Sessions += token + " "; };
}

std::string TakeSessions()
{
    return std::exchange(s_Sessions, {});
}

void SendEvents()
{
    Expect(Events::IsInitialized() && Events::GetEnabled());
    auto* const done = New<CustomEventData>("levelDone");
    // The key level is taken by the number, so adding it again as a string must return false and
    // leave the first entry.
    Expect(done->AddInt32("level", 3) && !done->AddString("level", "4") && done->AddString("name", "bridge"));
    Expect(done->AddInt64("a", -5) && done->AddUInt64("b", 5) && done->AddUInt32("c", 6) && done->AddBool("d", true));
    Expect(done->AddDouble("e", 1.5));
    Expect(Events::CustomEvent(done) == Result::Ok && Events::CustomEvent("empty") == Result::Ok);
    // The cast picks the overload that takes event data, not a name.
    Expect(Events::CustomEvent(static_cast<CustomEventData*>(nullptr)) == Result::InvalidData);
    Expect(Events::CustomEvent(std::string(101, 'x')) == Result::SizeLimitReached);
    // Adds f, g, h and i to the seven entries already there. The same event that was accepted with
    // 7 is refused with 11.
    for (char key = 'f'; key < 'j'; ++key)
        done->AddBool({key}, true);
    Expect(Events::CustomEvent(done) == Result::TooManyItems);
    Expect(Events::Transaction("lamp", 1.5, "EUR", "receipt") == Result::Ok);
    Expect(Events::Transaction("lamp", 1.5, "") == Result::InvalidData);
    Expect(Events::QueueEvent("queued", New<Level>(), 2, "game"));

    Expect(Events::EnableCustomEvent("rare", false) == Result::Ok);
    Expect(Events::CustomEvent("rare") == Result::AnalyticsDisabled);
    Expect(Events::IsCustomEventEnabled("rare") == Result::AnalyticsDisabled);
    // One send passes and the next is refused, though nothing in this function sets such an
    // allowance.
    Expect(Events::CustomEvent("limited") == Result::Ok && Events::CustomEvent("limited") == Result::TooManyRequests);

    // The event is not registered yet, so it counts as disabled. The same answer comes back at the
    // end, once EnableEvent has switched it off.
    Expect(Events::SendEvent("step", nullptr) == Result::AnalyticsDisabled);
    Expect(Events::RegisterEvent("step", 10, 10, "other.key") == Result::InvalidData);
    Expect(Events::RegisterEvents(Array<String*>::New({String::New("step")}), 10, 10, "quarn.test") == Result::Ok);
    Expect(Events::SendEvent("step", New<Level>()) == Result::Ok && Events::IsEventEnabled("step") == Result::Ok);
    Expect(Events::SetEventPriority("step", 1) == Result::Ok && Events::EnableEvent("step", false) == Result::Ok);
    Expect(Events::SendEvent("step", nullptr) == Result::AnalyticsDisabled);

    Events::SetEnabled(false);
    Expect(!Events::GetEnabled() && Events::CustomEvent("off") == Result::AnalyticsDisabled);
    // Switched on again so that whatever runs next does not find the service disabled.
    Events::SetEnabled(true);
    Expect(!AnalyticsSessionInfo::GetUserId().empty() && AnalyticsSessionInfo::GetSessionCount() > 0);
}

void GatherTemperatures()
{
    Expect(ContinuousEvent::ConfigureCustomEvent("heat", "thermometer", 0, 1) == Result::Ok);
    // No collector is registered yet, so the thresholds are refused. The same call succeeds below
    // once there is one.
    Expect(ContinuousEvent::SetCustomEventHistogramThresholds("System.Int32", "heat", Array<int32_t>::New({15})) ==
           Result::InvalidData);
    Expect(ContinuousEvent::RegisterCollector("System.Decimal", "thermometer", New<Temperature>()) ==
           Result::InvalidData);
    // Registering succeeds even though reading will throw, so the collector's failure can surface
    // only when it is invoked. The next line registers another under the same name.
    Expect(ContinuousEvent::RegisterCollector("System.Int32", "thermometer", New<Failure>()) == Result::Ok);
    Expect(ContinuousEvent::RegisterCollector("System.Int32", "thermometer", New<Temperature>()) == Result::Ok);
    Expect(ContinuousEvent::SetCustomEventHistogramThresholds("System.Int32", "heat", Array<int32_t>::New({15})) ==
           Result::Ok);
    Expect(ContinuousEvent::ConfigureEvent("unknown", "thermometer", 0, 1) == Result::AnalyticsDisabled);
}

void AskWithoutService()
{
    Expect(!Events::IsInitialized() && !Events::GetEnabled());
    Expect(Events::CustomEvent("lost") == Result::NotInitialized && !Events::QueueEvent("lost", nullptr));
    Expect(AnalyticsSessionInfo::GetSessionId() == 0);
    // There is no result to compare; the call just has to return without a service.
    Events::SetEnabled(false);
}

/// Plays until the server has said what it wants to know, then goes to another scene, and home.
struct Wanderer : MonoBehaviour
{
    void Start()
    {
        // Once an update has arrived the flag stays set, even if a later completion reports none.
        RemoteSettings::Completed = [this](bool wasUpdated, bool, int32_t) { knowsServer |= wasUpdated; };
        Expect(Analytics::PerformanceReporting::GetEnabled());
        Expect(Analytics::PerformanceReporting::GetGraphicsInitializationFinishTime() > 0);
    }
    void Update()
    {
        if (!knowsServer)
            return;
        // Steps are counted only after the server has answered, so these numbers are updates since
        // then. Steps 5 and 8 follow the load, so this component has to outlive it.
        if (++steps == 2)
            SceneManager::LoadScene("Square", true);
        if (steps == 5)
            CallEngine<"QuarnEngine.Application::set_targetFrameRate">(30);
        if (steps == 8)
            Application::Quit(7);
    }

    bool knowsServer;
    int32_t steps;
};

const auto s_Wanderer = Class<Wanderer, MonoBehaviour>("Game.Wanderer");
const auto s_Level =
    Class<Level, System::Object>("Game.Level").Field("level", &Level::level).Field("name", &Level::name);
// Invoke returns int32_t, which matches the System.Int32 named when the collector is registered.
const auto s_Temperature =
    Class<Temperature, System::Delegate>("Game.Temperature").Method("Invoke", &Temperature::Invoke);
const auto s_Failure = Class<Failure, System::Delegate>("Game.Failure").Method("Invoke", &Failure::Invoke);
const auto s_Statistics = Class<void>("Game.Statistics")
                              .StaticMethod("Listen", &Listen)
                              .StaticMethod("TakeSessions", &TakeSessions)
                              .StaticMethod("SendEvents", &SendEvents)
                              .StaticMethod("GatherTemperatures", &GatherTemperatures)
                              .StaticMethod("AskWithoutService", &AskWithoutService);
} // namespace
