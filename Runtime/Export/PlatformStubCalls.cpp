#include "Runtime/Export/InternalCalls.h"

// What scripts may call on every platform, though there is nothing behind it on this one.

#define FILE_CLASS "QuarnEngine.IO.File::"
#define COVERAGE "QuarnEngine.TestTools.Coverage::"

namespace
{
/// Counts of file operations, which nobody takes.
void BindFileStatistics()
{
    for (const char* name : {FILE_CLASS "GetRecordZeroSeeks", FILE_CLASS "GetMainThreadFileIORestriction"})
        BindInternalCall(name, [] { return false; });
    for (const char* name : {FILE_CLASS "SetRecordZeroSeeks", FILE_CLASS "SetMainThreadFileIORestriction"})
        BindInternalCall(name, [](bool) {});
    for (const char* name :
         {FILE_CLASS "GetTotalOpenCalls", FILE_CLASS "GetTotalCloseCalls", FILE_CLASS "GetTotalReadCalls",
          FILE_CLASS "GetTotalWriteCalls", FILE_CLASS "GetTotalSeekCalls", FILE_CLASS "GetTotalZeroSeekCalls",
          FILE_CLASS "GetTotalFilesOpened", FILE_CLASS "GetTotalFilesClosed", FILE_CLASS "GetTotalBytesRead",
          FILE_CLASS "GetTotalBytesWritten"})
        BindInternalCall(name, [] { return uint64_t(0); });
}

void BindCoverage()
{
    BindInternalCall(COVERAGE "get_enabled", [] { return false; });
    BindInternalCall(COVERAGE "set_enabled", [](bool) {});
    for (const char* name :
         {COVERAGE "GetSequencePointsFor_Internal", COVERAGE "ResetFor_Internal",
          COVERAGE "GetStatsFor_Internal_Injected", COVERAGE "GetStatsForAllCoveredMethods", COVERAGE "ResetAll"})
        BindInternalCall(name, [](ScriptingExceptionPtr* exception)
                         { *exception = CreateNotSupportedException("Coverage is not supported in Trenox."); });
}

const CoreInternalCalls s_Calls(
    []
    {
        BindFileStatistics();
        BindCoverage();
    });
} // namespace
