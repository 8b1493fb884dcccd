#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Script.h"

// What scripts hear of the log, and on which thread.

using namespace QuarnEngine;

static std::string s_Heard;

static void Listen(const std::string& message, LogType)
{
    s_Heard += message + GameObject::Find("home")->GetName() + " ";
    Throw<System::Exception>("It doesn't hear this, which is logged, too.");
}

static const auto s_LogChecks = Class<void, System::Object>("Game.LogChecks")
                                    .StaticMethod("Listen",
                                                  []
                                                  {
                                                      s_Heard.clear();
                                                      Application::SetLogListener(&Listen);
                                                  })
                                    .StaticMethod("HearTheirOwnThread", [] { Expect(s_Heard == "here:home "); })
                                    .StaticMethod("HearAll",
                                                  []
                                                  {
                                                      Application::SetLogListener(nullptr);
                                                      Expect(s_Heard == "here:home there:home far:home ");
                                                  });
