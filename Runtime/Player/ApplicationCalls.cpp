#include "Host/OpenExternally.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/BootConfigData.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/Core/EngineVersion.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/VersionNumber.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/Files/ApplicationPaths.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Logging/LogFile.h"
#include "Runtime/Logging/LogType.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Player/AdvertisingIdentifierRequest.h"
#include "Runtime/Player/ApplicationInfo.h"
#include "Runtime/Player/AsyncOperation.h"
#include "Runtime/Player/AsyncOperationWrapper.h"
#include "Runtime/Player/FramePacing.h"
#include "Runtime/Player/Loading/PreloadManager.h"
#include "Runtime/Player/MemoryUsage.h"
#include "Runtime/Player/PlayerPause.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/RuntimePlatform.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/System/SystemLanguage.h"

#include <atomic>
#include <cctype>

namespace
{
std::atomic<bool> s_IsLogCallbackDefined = false;

/// Hands each message to the scripts' own listeners, on the thread that logs it.
void CallLogCallback(const LogEntry& entry, LogType logType, bool isMainThread)
{
    if (!s_IsLogCallbackDefined || !GetMonoManager() || !IsScriptingRuntimeRunning())
        return;
    ScopedThreadAttach attach;
    ScriptingInvocation invocation(GetCoreScriptingClasses().Application_CallLogCallback);
    invocation.AddString(entry.message);
    invocation.AddString(entry.shortStackTrace);
    invocation.AddInt(logType);
    invocation.AddBoolean(isMainThread);
    invocation.logExceptions = false;
    ScriptingExceptionPtr exception = nullptr;
    invocation.InvokeChecked(&exception);
    if (exception)
        LogScriptingException(exception, 0);
}

/// CallLogCallback stays registered from the start: scripts set and clear their callback while other threads log, and
/// the list of callbacks must not change then.
void BindLogCallback()
{
    auto& callbacks = GlobalCallbacks::Get().logEntrySubmitted;
    if (!callbacks.IsRegistered(&CallLogCallback))
        callbacks.Register(&CallLogCallback);
    BindInternalCall("QuarnEngine.Application::SetLogCallbackDefined",
                     [](bool defined) { s_IsLogCallbackDefined = defined; });
}

const char* GetBuildGUID()
{
    const char* guid = GetBootConfigValue("build-guid");
    return guid ? guid : "00000000000000000000000000000000";
}

void SetBuildTags(ScriptingArrayPtr tags)
{
    dynamic_array<core::string> converted;
    ScriptingStringArrayToStrings(converted, tags);
    GetBuildSettings().buildTags = std::move(converted);
}

/// Scripts ask whether they may use cameras and microphones. Players always say yes.
class GrantedAuthorization final : public AsyncOperation
{
public:
    using AsyncOperation::AsyncOperation;
    bool IsDone() const override { return true; }
    float GetProgress() const override { return 0; }
};

bool CanStreamedLevelBeLoaded(const core::string& name)
{
    SceneBuildLocation location;
    return ResolveSceneBuildPath(name, -1, location);
}

ScriptingObjectPtr RequestUserAuthorization(int32_t mode)
{
    auto* operation = NewWithLabel<GrantedAuthorization>(kMemDefault, kMemDefault);
    const ScriptingObjectPtr wrapper = CreateAsyncOperationWrapper(operation);
    operation->ReleaseScriptingObject(); // operations do so when they complete, which this one never does
    return wrapper;
}

void BindLoading()
{
    BindInternalCall<&GetTargetFrameRate>("QuarnEngine.Application::get_targetFrameRate");
    BindInternalCall<&SetTargetFrameRate>("QuarnEngine.Application::set_targetFrameRate");
    BindInternalCall<&GetEffectiveRenderFrameRate>(
        "QuarnEngine.Rendering.OnDemandRendering::GetEffectiveRenderFrameRate");
    BindInternalCall("QuarnEngine.Application::get_backgroundLoadingPriority",
                     [] { return GetPreloadManager().GetThreadPriority(); });
    BindInternalCall("QuarnEngine.Application::set_backgroundLoadingPriority",
                     [](int32_t priority) { GetPreloadManager().SetThreadPriority(priority); });
    BindInternalCall("QuarnEngine.Application::get_isLoadingLevel",
                     [] { return GetPreloadManager().IsLoadingOrQueued(); });
    BindInternalCall<&CanStreamedLevelBeLoaded>("QuarnEngine.Application::CanStreamedLevelBeLoaded");
    BindInternalCall<&RequestUserAuthorization>("QuarnEngine.Application::RequestUserAuthorization");
}

void BindLifeCycle()
{
    BindInternalCall("QuarnEngine.Application::Quit",
                     [](int32_t exitCode) { GetInputManager().RequestQuit(exitCode); });
    BindInternalCall("QuarnEngine.Application::CancelQuit", [] { GetInputManager().CancelQuit(); });
    BindInternalCall("QuarnEngine.Application::Unload", []
                     { LogWarning("Application.Unload is only supported on iOS, Android and Windows Store apps."); });
    BindInternalCall<&IsPlaying>("QuarnEngine.Application::get_isPlaying");
    BindInternalCall("QuarnEngine.Application::IsPlaying", [](Object& object) { return IsPlaying(); });
    BindInternalCall<&IsBatchmode>("QuarnEngine.Application::get_isBatchMode");
    BindInternalCall<&IsRunningTests>("QuarnEngine.Application::get_isTestRun");
    BindInternalCall<&IsInteractiveSession>("QuarnEngine.Application::get_isHumanControllingUs");
    BindInternalCall<&IsApplicationFocused>("QuarnEngine.Application::get_isFocused");
    BindInternalCall<&GetRunInBackground>("QuarnEngine.Application::get_runInBackground");
    BindInternalCall<&SetRunInBackground>("QuarnEngine.Application::set_runInBackground");
    BindInternalCall("QuarnEngine.Application::SimulateMemoryUsage",
                     [](int32_t level) { RequestSimulatedMemoryUsage(level); });
    BindInternalCall("QuarnEngine.Application::HasUserAuthorization", [](int32_t mode) { return true; });
    BindInternalCall("QuarnEngine.Application::HasARGV",
                     [](const core::string& name) { return HasCommandLineArgument(name); });
    BindInternalCall<&GetCommandLineArgumentValue>("QuarnEngine.Application::GetValueForARGV");
}

/// Only what names its scheme is an address; anything else would open a file.
void OpenURL(const core::string& url)
{
    size_t length = 0;
    while (length < url.size() && (isalnum(static_cast<unsigned char>(url[length])) ||
                                   core::string_ref("+-.").find(url[length]) != core::string_ref::npos))
        ++length;
    if (length > 0 && length < url.size() && url[length] == ':')
        Host::OpenExternally(url.c_str());
}

void BindIdentity()
{
    BindInternalCall<&GetAppDataPath>("QuarnEngine.Application::get_dataPath");
    BindInternalCall<&GetStreamingAssetsPath>("QuarnEngine.Application::get_streamingAssetsPath");
    BindInternalCall<&GetPersistentDataPath>("QuarnEngine.Application::get_persistentDataPath");
    BindInternalCall<&GetTemporaryCachePath>("QuarnEngine.Application::get_temporaryCachePath");
    BindInternalCall<&GetApplicationVersion>("QuarnEngine.Application::get_version");
    BindInternalCall<&GetBundleIdentifier>("QuarnEngine.Application::get_identifier");
    BindInternalCall<&GetSandboxType>("QuarnEngine.Application::get_sandboxType");
    BindInternalCall<&GetSystemLanguage>("QuarnEngine.Application::get_systemLanguage");
    BindInternalCall<&GetLogFilePath>("QuarnEngine.Application::get_consoleLogPath");
    BindInternalCall("QuarnEngine.Application::get_absoluteURL", [] { return GetPlayerSettings().absoluteURL; });
    BindInternalCall("QuarnEngine.Application::get_productName", [] { return GetPlayerSettings().productName; });
    BindInternalCall("QuarnEngine.Application::get_companyName", [] { return GetPlayerSettings().companyName; });
    BindInternalCall("QuarnEngine.Application::get_cloudProjectId", [] { return GetPlayerSettings().cloudProjectId; });
    BindInternalCall("QuarnEngine.Application::get_submitAnalytics",
                     [] { return GetPlayerSettings().submitAnalytics; });

    BindInternalCall("QuarnEngine.Application::get_quarnVersion", [] { return kEngineVersion; });
    BindInternalCall("QuarnEngine.Application::get_quarnVersionVer",
                     [] { return int32_t(GetEngineVersionNumber().major); });
    BindInternalCall("QuarnEngine.Application::get_quarnVersionMaj",
                     [] { return int32_t(GetEngineVersionNumber().minor); });
    BindInternalCall("QuarnEngine.Application::get_quarnVersionMin",
                     [] { return int32_t(GetEngineVersionNumber().patch); });

    BindInternalCall<&GetBuildGUID>("QuarnEngine.Application::get_buildGUID");
    BindInternalCall("QuarnEngine.Application::GetBuildTags",
                     [] { return StringArrayToScripting(GetBuildSettings().buildTags); });
    BindInternalCall<&SetBuildTags>("QuarnEngine.Application::SetBuildTags");

    BindInternalCall<&OpenURL>("QuarnEngine.Application::OpenURL");

    BindInternalCall("QuarnEngine.Application::RequestAdvertisingIdentifierAsync", [](ScriptingObjectPtr callback)
                     { return AdvertisingIdentifierRequest::Get().Request(callback, GetTimeSinceStartup()); });

    // Calls whose answer is the same on every machine.
    BindInternalCall<&GetRuntimePlatform>("QuarnEngine.Application::get_platform");
    BindInternalCall("QuarnEngine.Application::get_installerName", [] { return ""; });
    BindInternalCall("QuarnEngine.Application::get_installMode", [] { return 0; });
    BindInternalCall("QuarnEngine.Application::get_internetReachability", [] { return 2; });
}

void BindLog()
{
    BindLogCallback();
    BindInternalCall("QuarnEngine.Application::get_stackTraceLogType",
                     [] { return GetStackTraceLogType(kLogTypeLog); });
    BindInternalCall("QuarnEngine.Application::set_stackTraceLogType",
                     [](StackTraceLogType kind) { SetStackTraceLogType(kLogTypeLog, kind); });
    BindInternalCall<&GetStackTraceLogType>("QuarnEngine.Application::GetStackTraceLogType");
    BindInternalCall<&SetStackTraceLogType>("QuarnEngine.Application::SetStackTraceLogType");
    BindInternalCall("QuarnEngine.Application::Internal_ExternalCall",
                     [](const char* script) { LogMessage("External Call: %s", script); });
}

void BindBootConfig()
{
    using Config = NativeReceiver<BootConfigData>;
    // A null string is no key, and no value.
    static constexpr auto kTextOrNone = [](const core::string* text)
    { return text ? core::string_ref(*text) : core::string_ref(); };

    BindInternalCall("QuarnEngine.BootConfigData::Append",
                     [](Config self, const core::string* key, const core::string* value)
                     { self->Append(kTextOrNone(key), kTextOrNone(value)); });
    BindInternalCall("QuarnEngine.BootConfigData::Set",
                     [](Config self, const core::string* key, const core::string* value)
                     { self->Set(kTextOrNone(key), kTextOrNone(value)); });
    BindInternalCall("QuarnEngine.BootConfigData::GetValue", [](Config self, const core::string& key, int32_t index)
                     { return index < 0 ? nullptr : self->GetValue(key, size_t(index)); });
}

const CoreInternalCalls s_Calls(
    []
    {
        BindLifeCycle();
        BindLoading();
        BindIdentity();
        BindLog();
        BindBootConfig();
    });
} // namespace
