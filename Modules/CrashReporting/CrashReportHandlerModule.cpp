/*
 * Gives scripts access to the crash reporter and ties it to the engine's module life cycle. The
 * bound properties and internal calls forward to the one CrashReporter, whose log buffer and
 * metadata they share. Sizes are checked here, before the reporter is touched, because the
 * metadata store leaves that to its caller. A failed check sets the exception and changes nothing.
 */
#include "Modules/CrashReporting/CrashReporter.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

#define CRASH_REPORT_HANDLER "QuarnEngine.CrashReportHandler.CrashReportHandler"

namespace
{
// On true the exception is already set, so the caller just returns. The limit is inclusive: a key
// of 255 characters passes and fills its slot together with the terminator, 256 are refused.
bool IsKeyTooLong(const core::string& key, ScriptingExceptionPtr* exception)
{
    if (key.size() <= CrashUserMetadata::kMaxKeySize)
        return false;
    *exception = CreateArgumentException("Length of 'key' must be less than or equal to %d",
                                         int32_t(CrashUserMetadata::kMaxKeySize));
    return true;
}

ScriptingStringPtr GetUserMetadata(const core::string& key, ScriptingExceptionPtr* exception)
{
    // Null comes back in two cases: with an exception for a key that is too long, without one for
    // a key that isn't there.
    if (IsKeyTooLong(key, exception))
        return nullptr;
    const std::optional<core::string> value = CrashReporter::Get().userMetadata.Get(key.c_str());
    return value ? scripting_string_new(*value) : nullptr;
}

/// Null removes the key.
void SetUserMetadata(const core::string& key, const core::string* value, ScriptingExceptionPtr* exception)
{
    CrashUserMetadata& metadata = CrashReporter::Get().userMetadata;
    if (IsKeyTooLong(key, exception))
        return;
    // Removal is tried first, so it works when the table is full. The count is held against new
    // keys only: with 64 entries, a present key can still change its value.
    if (!value)
        metadata.Remove(key.c_str());
    else if (metadata.GetCount() >= CrashUserMetadata::kMaxCount && !metadata.Get(key.c_str()))
        *exception = CreateArgumentException("Number of metadata entries may not exceed %d",
                                             int32_t(CrashUserMetadata::kMaxCount));
    else if (value->size() > CrashUserMetadata::kMaxValueSize)
        *exception = CreateArgumentException("Length of 'value' must be less than or equal to %d",
                                             int32_t(CrashUserMetadata::kMaxValueSize));
    else
        metadata.Set(key.c_str(), value->c_str());
}

void SetLogBufferSize(uint32_t size, ScriptingExceptionPtr* exception)
{
    // Zero passes, and then no messages are kept.
    if (size > CrashLogBuffer::kMaxSize)
        *exception = CreateArgumentException("logBufferSize must be less than or equal to %d",
                                             int32_t(CrashLogBuffer::kMaxSize));
    else
        CrashReporter::Get().logBuffer.Resize(size);
}

void BindCrashReportHandler()
{
    // The accessors are template arguments, so the lambdas cannot capture; they fetch the reporter
    // on each call.
    BindProperty<[] { return CrashReporter::Get().GetCaptureExceptions(); }, [](bool isCapturing)
                 { CrashReporter::Get().SetCaptureExceptions(isCapturing); }>(CRASH_REPORT_HANDLER,
                                                                              "enableCaptureExceptions");
    BindProperty<[] { return CrashReporter::Get().logBuffer.GetSize(); }, &SetLogBufferSize>(CRASH_REPORT_HANDLER,
                                                                                             "logBufferSize");
    BindProperty<[] { return CrashReporter::Get().GetInstallationIdentifier(); }, [](const core::string& identifier)
                 { CrashReporter::Get().SetInstallationIdentifier(identifier); }>(CRASH_REPORT_HANDLER,
                                                                                  "installationIdentifier");
    BindInternalCall<&GetUserMetadata>(CRASH_REPORT_HANDLER "::GetUserMetadata");
    BindInternalCall<&SetUserMetadata>(CRASH_REPORT_HANDLER "::SetUserMetadata");
}
} // namespace

void RegisterModule_CrashReportHandler()
{
    // Static, so that the module outlives this call.
    static Module module{.registerInternalCalls = &BindCrashReportHandler,
                         .initialize = [] { CrashReporter::Get().Initialize(); },
                         .cleanup = [] { CrashReporter::Get().Shutdown(); }};
    ModuleCallbacks::Get().AddModule(module);
}
