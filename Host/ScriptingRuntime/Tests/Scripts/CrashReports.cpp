#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/Services.h"

#include <cstdlib>

using namespace QuarnEngine;
using Handler = CrashReportHandler::CrashReportHandler;

namespace
{
void ExpectRefusal(const std::string& message, void (*call)())
{
    try
    {
        call();
    }
    catch (const Scripting::Thrown& thrown)
    {
        Expect(thrown->message->Utf8() == message);
        return;
    }
    Expect(false);
}

void CheckLimits()
{
    Handler::SetLogBufferSize(50);
    ExpectRefusal("logBufferSize must be less than or equal to 50", [] { Handler::SetLogBufferSize(51); });
    Expect(Handler::GetLogBufferSize() == 50);

    ExpectRefusal("Length of 'key' must be less than or equal to 255",
                  [] { Handler::GetUserMetadata(std::string(256, 'k')); });
    ExpectRefusal("Length of 'value' must be less than or equal to 1024",
                  [] { Handler::SetUserMetadata("k", std::string(1025, 'v')); });
    Expect(!Handler::GetUserMetadata("k"));
    Handler::SetUserMetadata("k", nullptr);

    const std::string longest(255, 'k');
    Handler::SetUserMetadata(longest, std::string(1024, 'v'));
    Handler::SetUserMetadata(longest, "short");
    Expect(Handler::GetUserMetadata(longest)->Utf8() == "short");
    Handler::SetUserMetadata(longest, nullptr);
    Expect(!Handler::GetUserMetadata(longest));
    for (int i = 0; i < 64; ++i)
        Handler::SetUserMetadata(std::to_string(i), std::to_string(-i));
    Expect(Handler::GetUserMetadata("63")->Utf8() == "-63");
    ExpectRefusal("Number of metadata entries may not exceed 64", [] { Handler::SetUserMetadata("64", "more"); });
    Handler::SetUserMetadata("1", "again"); // what is there can still change, and go
    Expect(Handler::GetUserMetadata("1")->Utf8() == "again" && Handler::GetUserMetadata("2")->Utf8() == "-2");
    Handler::SetUserMetadata("1", nullptr);
    Handler::SetUserMetadata("64", "more");
    Expect(!Handler::GetUserMetadata("1") && Handler::GetUserMetadata("64")->Utf8() == "more");

    Handler::SetInstallationIdentifier("kitchen");
    Expect(Handler::GetInstallationIdentifier() == "kitchen");
    Handler::SetEnableCaptureExceptions(false);
    Expect(!Handler::GetEnableCaptureExceptions());
}

const auto s_CrashReports = Class<void>("Game.CrashReports").StaticMethod("CheckLimits", &CheckLimits);

/// Stumbles three times over the same thing, then goes home, or falls for good.
struct Stumbler : MonoBehaviour
{
    void Update()
    {
        if (++steps == 1)
        {
            Handler::SetUserMetadata("shoes", "untied");
            Debug::Log("a step");
        }
        if (steps <= 3)
            Scripting::Throw<System::InvalidOperationException>("the doorstep");
        if (getenv("TEST_FALL"))
            abort();
        Application::Quit(7);
    }

    int32_t steps;
};
const auto s_Stumbler = Class<Stumbler, MonoBehaviour>("Game.Stumbler");
} // namespace
