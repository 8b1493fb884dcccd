/*
 * Binds the scripting API's logging, developer console, crash report and diagnostic switch calls
 * to native functions. Script messages become a LogEntry and go through SubmitLogEntry, while raw
 * log text goes straight to the console writer. Developer console calls are passed on to the
 * immediate-mode GUI module when there is one. Much of the rest has nothing behind it here and
 * answers with an empty result, a fixed value or an exception. The binding names are plain
 * strings, so they have to agree with the scripting side exactly.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Logging/LogFile.h"
#include "Runtime/Logging/LogType.h"
#include "Runtime/Modules/IMGUIModuleInterface.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Threads/CurrentThread.h"

namespace
{
/// Other threads may not look at the object: the main thread may be destroying it.
int32_t GetContextID(const Object* context)
{
    // The condition covers both tests: a null context or a call from another thread gives 0. A
    // message logged by a worker thread is therefore still submitted, only without its object.
    return context && CurrentThread::IsMainThread() ? context->GetInstanceID() : 0;
}

void Log(uint32_t logType, int32_t options, const core::string& message, const Object* context)
{
    LogEntry entry;
    // The entry borrows the characters, so the message has to outlive the SubmitLogEntry call
    // below. It does, as the caller holds it.
    entry.message = message.c_str();
    entry.file = "./Runtime/Export/Debug/Debug.bindings.h"; // by this name the log knows that the place says nothing
    entry.line = 39;
    // The type and options are folded into mode bits, and the two flags added here mark the entry
    // as coming from a script.
    entry.mode = LogTypeAndOptionsToMode(logType, options) | kScriptLogCall | kScriptLocation;
    entry.instanceID = GetContextID(context);
    SubmitLogEntry(entry);
}

// The failure travels through the out parameter; the null result is only a filler beside it.
ScriptingArrayPtr GetDiagnosticSwitches(ScriptingExceptionPtr* exception)
{
    *exception = CreateNotSupportedException("Diagnostic switches are not supported in this build.");
    return nullptr;
}

ScriptingArrayPtr GetCrashReports()
{
    // A scripting array needs its element class, so that is looked up first. Scripts get an array
    // of length 0 that they can loop over, or null if the class isn't found.
    const ScriptingClassPtr report = FindScriptingClass("QuarnEngine.CoreModule.dll", "QuarnEngine", "CrashReport");
    return report ? scripting_array_new(report, 0) : nullptr;
}

void ClearDeveloperConsole()
{
    // The module is asked for on every call instead of being kept, and without it the call does
    // nothing.
    if (IMGUIModuleInterface* gui = GetIMGUIModuleInterface())
        gui->ClearDeveloperConsole();
}

bool GetDeveloperConsoleEnabled()
{
    IMGUIModuleInterface* gui = GetIMGUIModuleInterface();
    // Without the module this reads false, even right after a script has set it to true, because
    // nothing here stores the value.
    return gui && gui->IsDeveloperConsoleEnabled();
}

void SetDeveloperConsoleEnabled(bool isEnabled)
{
    if (IMGUIModuleInterface* gui = GetIMGUIModuleInterface())
        gui->SetDeveloperConsoleEnabled(isEnabled);
}

bool GetDeveloperConsoleVisible()
{
    IMGUIModuleInterface* gui = GetIMGUIModuleInterface();
    return gui && gui->IsDeveloperConsoleVisible();
}

void SetDeveloperConsoleVisible(bool isVisible)
{
    if (IMGUIModuleInterface* gui = GetIMGUIModuleInterface())
        gui->SetDeveloperConsoleVisible(isVisible);
}

/// The console is a part of the immediate-mode GUI.
void BindDeveloperConsole()
{
    BindInternalCall<&ClearDeveloperConsole>("QuarnEngine.Debug::ClearDeveloperConsole");
    // Script properties are bound through their accessors, hence the get_ and set_ prefixes.
    BindInternalCall<&GetDeveloperConsoleEnabled>("QuarnEngine.Debug::get_developerConsoleEnabled");
    BindInternalCall<&SetDeveloperConsoleEnabled>("QuarnEngine.Debug::set_developerConsoleEnabled");
    BindInternalCall<&GetDeveloperConsoleVisible>("QuarnEngine.Debug::get_developerConsoleVisible");
    BindInternalCall<&SetDeveloperConsoleVisible>("QuarnEngine.Debug::set_developerConsoleVisible");
}

ScriptingStringPtr GetReportData(ScriptingStringPtr id, double& time)
{
    // No report is ever found, whatever the id. The time is still written so that the caller
    // doesn't read a leftover value.
    time = 0;
    return ScriptingStringPtr();
}

// Nothing reads this object. It exists for its constructor, which receives the function that does
// the binding during static initialization.
const CoreInternalCalls s_Calls(
    []
    {
        // The text is passed as an argument and not as the format, so a script can write "100%"
        // without printf looking for a value.
        BindInternalCall("QuarnEngine.QuarnLogWriter::WriteStringToQuarnLogImpl",
                         [](const char* text) { PrintfConsole("%s", text); });
        BindInternalCall<&Log>("QuarnEngine.DebugLogHandler::Internal_Log");
        BindInternalCall("QuarnEngine.DebugLogHandler::Internal_LogException",
                         [](ScriptingExceptionPtr exception, const Object* context)
                         { LogScriptingException(exception, GetContextID(context)); });

        // Drawing and breaking are accepted and ignored, so scripts that use them keep running.
        BindInternalCall("QuarnEngine.Debug::DrawLine_Injected",
                         [](const void* start, const void* end, const void* color, float duration, bool depthTest) {});
        BindInternalCall("QuarnEngine.Debug::Break", [] {});
        BindInternalCall("QuarnEngine.Debug::DebugBreak", [] {});
        BindInternalCall("QuarnEngine.Debug::get_isDebugBuild", [] { return false; });
        // Returns 0 and leaves the buffer untouched: no trace is extracted, whatever the capacity.
        BindInternalCall("QuarnEngine.Debug::ExtractStackTraceNoAlloc",
                         [](uint8_t* buffer, int32_t capacity, ScriptingStringPtr projectFolder) { return 0; });
        BindInternalCall<&OpenConsoleFile>("QuarnEngine.Debug::OpenConsoleFile");
        BindInternalCall<&GetDiagnosticSwitches>("QuarnEngine.Debug::get_diagnosticSwitches");

        BindDeveloperConsole();

        // The player keeps no crash reports for scripts.
        BindInternalCall<&GetCrashReports>("QuarnEngine.CrashReport::GetReports");
        BindInternalCall<&GetReportData>("QuarnEngine.CrashReport::GetReportData");
        BindInternalCall("QuarnEngine.CrashReport::RemoveReport", [](ScriptingStringPtr id) { return false; });

        // There are no switches in this build, and so no receiver for these calls: each of them fails.
        for (const char* name : {
                 "QuarnEngine.DiagnosticSwitch::get_name",
                 "QuarnEngine.DiagnosticSwitch::get_description",
                 "QuarnEngine.DiagnosticSwitch::get_owningModule",
                 "QuarnEngine.DiagnosticSwitch::get_flags",
                 "QuarnEngine.DiagnosticSwitch::get_defaultValue",
                 "QuarnEngine.DiagnosticSwitch::get_minValue",
                 "QuarnEngine.DiagnosticSwitch::get_maxValue",
                 "QuarnEngine.DiagnosticSwitch::get_enumInfo",
                 "QuarnEngine.DiagnosticSwitch::GetScriptingValue",
                 "QuarnEngine.DiagnosticSwitch::GetScriptingPersistentValue",
                 "QuarnEngine.DiagnosticSwitch::SetScriptingValue",
             })
            BindInternalCall(name, [](NativeReceiver<class DiagnosticSwitch> self) {});
    });
} // namespace
