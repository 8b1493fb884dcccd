#include "Runtime/Mono/ScriptingStackTrace.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Mono/ScriptingWrappers.h"

#include <algorithm>

namespace
{
constexpr core::string_ref kEnginePrefixes[] = {"QuarnEditor.", "QuarnEngine.", "System.", "QuarnScript.Lang.",
                                                "Boo.Lang."};
constexpr core::string_ref kRuntimeMarks[] = {"(wrapper managed-to-native)", "(wrapper delegate-invoke)",
                                              "at <0x00000> <unknown method>"};

bool IsEngineFrame(core::string_ref line)
{
    return std::any_of(std::begin(kEnginePrefixes), std::end(kEnginePrefixes),
                       [&](core::string_ref prefix) { return line.starts_with(prefix); });
}

core::string_ref Trim(core::string_ref line)
{
    const size_t begin = line.find_first_not_of(" \t\r");
    return begin == line.npos ? core::string_ref("") : line.substr(begin, line.find_last_not_of(" \t\r") + 1 - begin);
}

void ReplaceAll(core::string& text, core::string_ref old, core::string_ref replacement)
{
    for (size_t place = text.find(old); !old.empty() && place != text.npos;
         place = text.find(old, place + replacement.size()))
        text.replace(place, old.size(), replacement);
}

/// "Method [0x0001a] in /project/File.cs:12" becomes "Method (at File.cs:12)".
core::string FormatFrame(core::string_ref line, core::string_ref projectFolder)
{
    core::string frame(line, kMemTempAlloc);
    const size_t offset = frame.find("[0x");
    const size_t offsetEnd = offset == frame.npos ? offset : frame.find(']', offset);
    if (offsetEnd != frame.npos)
        frame.erase(offset, offsetEnd + 1 - offset);
    ReplaceAll(frame, "  in <filename unknown>:0", "");
    ReplaceAll(frame, "\\", "/");
    ReplaceAll(frame, projectFolder, "");

    constexpr core::string_ref kPlaceMark = "  in ";
    const size_t place = frame.rfind(kPlaceMark);
    if (place != frame.npos)
    {
        frame.replace(place, kPlaceMark.size(), " (at ");
        frame += ')';
    }
    return frame;
}

core::string GetProjectFolder()
{
    core::string folder(GetFileSystem() ? GetFileSystem()->GetCurrentDirectory() : "", kMemTempAlloc);
    if (!folder.empty())
        folder += '/';
    ReplaceAll(folder, "\\", "/");
    return folder;
}

struct ExceptionText
{
    core::string message;
    core::string stackTrace;
};

ExceptionText ExtractText(ScriptingExceptionPtr exception)
{
    ExceptionText text;
    const MonoManager* manager = GetMonoManager();
    if (!manager || manager->IsDestroying())
        return text;
    ScriptingInvocation invocation(GetCoreScriptingClasses().StackTraceUtility_ExtractStringFromExceptionInternal);
    if (!invocation.method)
        return text;

    ScriptingStringPtr message = nullptr, stackTrace = nullptr;
    ScriptingExceptionPtr another = nullptr;
    invocation.logExceptions = false;
    invocation.AddObject(exception);
    invocation.AddOutArgument(&message);
    invocation.AddOutArgument(&stackTrace);
    invocation.Invoke(&another);
    if (another)
    {
        LogError("Couldn't extract exception string from exception (another exception of class '%s' was thrown while "
                 "processing the stack trace)",
                 scripting_class_get_name(scripting_object_get_class(another)));
        return text;
    }
    text.message = ScriptingStringToCppString(message);
    text.stackTrace = ScriptingStringToCppString(stackTrace);
    return text;
}

/// Where the exception came from in the compiled scripts, if the runtime can tell: for those who know their symbols.
struct NativeStack
{
    explicit NativeStack(ScriptingExceptionPtr exception)
    {
        if (exception)
            trenox_native_stack_trace(exception, &addresses, &count, &imageUUID, &imageName);
    }
    NativeStack(const NativeStack&) = delete;
    ~NativeStack()
    {
        for (void* block :
             {static_cast<void*>(addresses), static_cast<void*>(imageUUID), static_cast<void*>(imageName)})
            if (block)
                trenox_free(block);
    }

    uintptr_t* addresses = nullptr;
    int count = 0;
    char* imageUUID = nullptr;
    char* imageName = nullptr;
};

/// Whether a log handler of the game's own has taken the exception.
bool IsHandledByScripts(ScriptingExceptionPtr exception, int32_t contextInstanceID)
{
    ScriptingInvocation invocation(GetCoreScriptingClasses().Debug_CallOverridenDebugHandler);
    if (!invocation.method)
        return false;
    invocation.logExceptions = false;
    invocation.AddObject(exception);
    invocation.AddObject(ScriptingWrapperForInstanceID(contextInstanceID));
    return invocation.InvokeBoolean();
}

bool IsLoggingEnabled()
{
    ScriptingInvocation invocation(GetCoreScriptingClasses().Debug_IsLoggingEnabled);
    invocation.logExceptions = false;
    return !invocation.method || invocation.InvokeBoolean();
}
} // namespace

core::string PostprocessStacktrace(core::string_ref rawTrace)
{
    const core::string projectFolder = GetProjectFolder();
    core::string result(kMemTempAlloc);
    for (bool isLast = false; !isLast;)
    {
        const size_t end = rawTrace.find('\n');
        isLast = end == rawTrace.npos;
        core::string_ref line = Trim(rawTrace.substr(0, end));
        rawTrace.remove_prefix(isLast ? rawTrace.size() : end + 1);

        if (line.empty() || line.starts_with("in (unmanaged)"))
            continue;
        if (line.starts_with("QuarnEditor.EditorGUIUtility:RenderGameViewCameras"))
            break;
        if (!isLast && IsEngineFrame(line))
        {
            if (IsEngineFrame(rawTrace)) // the next line
                continue;
            line = line.substr(0, line.find(" (at"));
        }
        const bool isOfTheRuntime = std::any_of(std::begin(kRuntimeMarks), std::end(kRuntimeMarks),
                                                [&](core::string_ref mark) { return line.contains(mark); });
        if (isOfTheRuntime || (line.starts_with("[") && line.ends_with("]")))
            continue;
        if (line.starts_with("at "))
            line.remove_prefix(3);
        result += FormatFrame(line, projectFolder);
        result += '\n';
    }
    return result;
}

void ExtractScriptingStackTraceForLog(const LogEntry& entry, ScriptStackTrace& trace)
{
    if (!IsScriptingRuntimeRunning() || !IsScriptingThreadAttached())
        return;
    ScriptingInvocation invocation(GetCoreScriptingClasses().StackTraceUtility_ExtractStackTrace);
    if (!invocation.method)
        return;
    ScriptingExceptionPtr exception = nullptr;
    invocation.logExceptions = false;
    const ScriptingObjectPtr rawTrace = invocation.Invoke(&exception);
    if (exception)
    {
        PrintfConsole("Failed to extract trenox stacktrace from Log message\n");
        return;
    }

    if (!(entry.mode & kScriptLocation))
    {
        trace.file = entry.file;
        trace.line = entry.line;
    }
    trace.fullTrace = ScriptingStringToCppString(reinterpret_cast<ScriptingStringPtr>(rawTrace));
    if (trace.fullTrace.empty())
        return;
    if (!(entry.mode & kScriptLogCall))
        trace.fullTrace = core::Format("%s\n[%s line %d]", trace.fullTrace.c_str(), entry.file, entry.line);
    trace.shortTrace = PostprocessStacktrace(trace.fullTrace);
}

void LogScriptingException(ScriptingExceptionPtr exception, int32_t contextInstanceID, core::string_ref prefix)
{
    if (IsHandledByScripts(exception, contextInstanceID) || !IsLoggingEnabled())
        return;

    const ExceptionText text = ExtractText(exception);
    const core::string message = core::string(prefix, kMemTempAlloc) + text.message;
    const core::string shortTrace = PostprocessStacktrace(text.stackTrace);
    const NativeStack nativeStack(exception);
    LogEntry entry;
    entry.message = message.c_str();
    if (exception) // scripts may log null
        entry.exceptionClassName = scripting_class_get_name(scripting_object_get_class(exception));
    entry.shortStackTrace = shortTrace.c_str();
    entry.stackTrace = text.stackTrace.c_str();
    entry.line = -1;
    entry.mode = kScriptException | kScriptError | kStackTraceIncluded | kScriptLocation;
    entry.instanceID = contextInstanceID;
    if (nativeStack.addresses && nativeStack.count > 0)
    {
        entry.extraValue2 = reinterpret_cast<int64_t>(nativeStack.addresses);
        entry.extraValue3 = uint32_t(nativeStack.count);
    }
    if (nativeStack.imageUUID)
        entry.extraText1 = nativeStack.imageUUID;
    if (nativeStack.imageName)
        entry.extraText2 = nativeStack.imageName;
    SubmitLogEntry(entry);
}
