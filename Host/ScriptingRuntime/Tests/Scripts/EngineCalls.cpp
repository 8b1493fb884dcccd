#include "Host/ScriptingRuntime/Script.h"

#include <source_location>

// What scripts may rely on when they call the player. Each method throws at the first thing that is wrong.

using namespace QuarnEngine;

namespace
{

void Expect(bool condition, std::source_location place = std::source_location::current())
{
    if (!condition)
        Throw<System::InvalidOperationException>("not so: line " + std::to_string(place.line()));
}

template <class E, class F>
void ExpectThrows(F function, std::source_location place = std::source_location::current())
{
    try
    {
        function();
    }
    catch (const Thrown& thrown)
    {
        if (thrown.As<E>())
            return;
        throw;
    }
    Throw<System::InvalidOperationException>("nothing thrown: line " + std::to_string(place.line()));
}

void CheckTime()
{
    Time::SetFixedDeltaTime(0);
    Expect(Time::GetFixedDeltaTime() == 0.0001f);
    Time::SetFixedDeltaTime(0.5f);
    Expect(Time::GetFixedDeltaTime() == 0.5f);

    Time::SetTimeScale(0.25f);
    Time::SetTimeScale(-1);
    Expect(Time::GetTimeScale() == 0.25f);
}

void CheckApplication()
{
    Expect(Application::GetProductName() == "Hügelland");
    Expect(Application::GetCommandLineValue("no-such-option").empty());

    // Its wrapper says what is missing in the runtime's words.
    static InternalCall<String*(System::Object*, String*, int32_t)> s_GetValue("QuarnEngine.BootConfigData::GetValue");
    ExpectThrows<System::ArgumentNullException>([] { s_GetValue(nullptr, String::New("key"), 0); });

    static InternalCall<Array<String*>*()> s_GetTags("QuarnEngine.Application::GetBuildTags");
    static InternalCall<void(Array<String*>*)> s_SetTags("QuarnEngine.Application::SetBuildTags");
    s_SetTags(Array<String*>::New({String::New("demo"), nullptr}));
    Array<String*>* tags = s_GetTags();
    Expect(tags->Length() == 2 && (*tags)[0]->Utf8() == "demo" && (*tags)[1]->Length() == 0);
}

void CheckLog()
{
    Debug::Log("plain");
    Debug::LogWarning("a warning");
    Debug::LogException(New<System::InvalidOperationException>("thrown"));
    ExpectThrows<System::NotSupportedException>(
        []
        {
            static InternalCall<System::Object*()> s_GetSwitches("QuarnEngine.Debug::get_diagnosticSwitches");
            s_GetSwitches();
        });
}

const auto s_EngineCalls = Class<void>("Game.EngineCalls")
                               .StaticMethod("CheckTime", &CheckTime)
                               .StaticMethod("CheckApplication", &CheckApplication)
                               .StaticMethod("CheckLog", &CheckLog)
                               .StaticMethod("Quit", [] { Application::Quit(3); });

} // namespace
