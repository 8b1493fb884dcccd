/*
 * Binds the script-side file reading, virtual path and content namespace methods to their native
 * counterparts. The static CoreInternalCalls objects each carry a lambda that pairs full script
 * method names with functions, mostly small adapters over FileReads, the file system or the
 * namespace registry. Read requests come in here, go on to FileReads and return as handles; the
 * script then passes those handles back to ask for status, counts and fences. The adapters hold no
 * state: what they report lives in the records behind the handles.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/Files/ContentNamespaceRegistry.h"
#include "Runtime/Files/FileReadHandles.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Runtime/Mono/ScriptingClassLookup.h"

// --- Asynchronous reads ---

static ReadHandle Read(const core::string& path, const ReadCommand* commands, uint32_t count,
                       ScriptingStringPtr assetName, uint64_t typeID, int32_t subsystem)
{
    // The pointer and count become a span that FileReads copies into its own record, so the
    // script's command array need not outlive this call. The buffers that the commands point to
    // must still last until the read is done.
    return FileReads::Read(path, {commands, count});
}

static const CoreInternalCalls s_ReadManagerCalls(
    []
    {
        BindInternalCall<&Read>("Quarn.IO.LowLevel.Unsafe.AsyncReadManager::ReadInternal_Injected");
        // The result pointer is kept in the queued command, so the script's struct has to stay in
        // place until the returned handle's fence is done.
        BindInternalCall("Quarn.IO.LowLevel.Unsafe.AsyncReadManager::GetFileInfoInternal_Injected",
                         [](const core::string& path, FileInfoResult* result)
                         { return FileReads::GetFileInfo(path, result); });
        BindInternalCall("Quarn.IO.LowLevel.Unsafe.AsyncReadManager::OpenFileAsync_Internal_Injected",
                         [](const core::string& path) { return FileReads::OpenFileAsync(path); });
        // The array is passed on by reference and its address is stored in the command. That lets
        // a job behind the dependency fill in the commands after this call, but obliges the script
        // to keep the array alive until the read ends.
        BindInternalCall("Quarn.IO.LowLevel.Unsafe.AsyncReadManager::ReadWithHandlesInternal_NativePtr_Injected",
                         [](const FileHandle& file, const ReadCommandArray* commands, const JobFence& dependency)
                         { return FileReads::ReadWithHandles(file, *commands, dependency); });
        // Unlike the pointer variant, this one has its commands copied before it returns, and it
        // waits for nothing but the opening of the file. The count must not be negative: the cast
        // to size_t would turn -1 into the largest possible length.
        BindInternalCall("Quarn.IO.LowLevel.Unsafe.AsyncReadManager::ReadWithHandlesInternal_NativeCopy_Injected",
                         [](const FileHandle& file, const ReadCommandArray& commands) {
                             return FileReads::ReadWithHandles(file, {commands.commands, size_t(commands.count)});
                         });
        // The first close through a handle queues the command and returns its fence. A later close
        // with the same handle finds a newer version in the record and gets an empty fence.
        BindInternalCall("Quarn.IO.LowLevel.Unsafe.AsyncReadManager::CloseFileAsync_Injected",
                         [](const FileHandle& file, const JobFence& dependency)
                         { return FileReads::CloseFileAsync(file, dependency); });
        BindInternalCall("Quarn.IO.LowLevel.Unsafe.AsyncReadManager::CloseCachedFileAsync_Injected",
                         [](const core::string& path, const JobFence& dependency)
                         { return FileReads::CloseCachedFileAsync(path, dependency); });
    });

static const CoreInternalCalls s_HandleCalls(
    []
    {
        BindInternalCall("Quarn.IO.LowLevel.Unsafe.FileHandle::IsFileHandleValid",
                         [](const FileHandle& file) { return file.IsValid(); });
        // The explicit load() is needed because the lambda's return type is deduced, and an atomic
        // cannot be copied out. This call and the next read the record without comparing versions,
        // so the script has to make sure first that the handle is valid.
        BindInternalCall("Quarn.IO.LowLevel.Unsafe.FileHandle::GetFileStatus_Internal",
                         [](const FileHandle& file) { return file.data->status.load(); });
        BindInternalCall("Quarn.IO.LowLevel.Unsafe.FileHandle::GetJobHandle_Internal_Injected",
                         [](const FileHandle& file) { return file.data->opened; });

        BindInternalCall("Quarn.IO.LowLevel.Unsafe.ReadHandle::IsReadHandleValid_Injected",
                         [](const ReadHandle& read) { return read.IsValid(); });
        // ReadCompleted stores the status before it completes the fence, so a script that has
        // waited for the fence finds the final status here.
        BindInternalCall("Quarn.IO.LowLevel.Unsafe.ReadHandle::GetReadStatus_Injected",
                         [](const ReadHandle& read) { return read.data->command.status.load(); });
        // The count is the length of bytesReadPerCommand, which is emptied when a record is
        // prepared. It therefore follows what has been entered there, not the number of commands
        // submitted.
        BindInternalCall("Quarn.IO.LowLevel.Unsafe.ReadHandle::GetReadCount_Injected",
                         [](const ReadHandle& read) { return int64_t(read.data->command.bytesReadPerCommand.size()); });
        BindInternalCall("Quarn.IO.LowLevel.Unsafe.ReadHandle::GetBytesRead_Injected",
                         [](const ReadHandle& read) { return int64_t(read.data->command.bytesRead); });
        BindInternalCall<&FileReads::GetBytesReadForCommand>(
            "Quarn.IO.LowLevel.Unsafe.ReadHandle::GetBytesReadForCommand_Injected");
        // Hands out the address of the array inside the record, not a copy. The script may use it
        // only until it releases the handle, since the next request that takes the record clears
        // and refills the same memory.
        BindInternalCall("Quarn.IO.LowLevel.Unsafe.ReadHandle::GetBytesReadArray_Injected",
                         [](const ReadHandle& read) { return read.data->command.bytesReadPerCommand.data(); });
        BindInternalCall("Quarn.IO.LowLevel.Unsafe.ReadHandle::GetJobHandle_Injected",
                         [](const ReadHandle& read) { return read.data->completed; });
        // Only raises a flag in the command and returns at once. Neither the status nor the fence
        // changes here, and the script must still release the handle.
        BindInternalCall("Quarn.IO.LowLevel.Unsafe.ReadHandle::CancelInternal_Injected",
                         [](const ReadHandle& read) { read.data->command.cancelRequested = true; });
        // Releasing a second copy of the same handle does nothing, because the first release has
        // already raised the record's version.
        BindInternalCall<&FileReads::Release>("Quarn.IO.LowLevel.Unsafe.ReadHandle::ReleaseReadHandle_Injected");
    });

// This player measures no reads: the answers are false, null and 0.
static const CoreInternalCalls s_MetricsCalls(
    []
    {
        constexpr const char* kNames[] = {
            "Quarn.IO.LowLevel.Unsafe.AsyncReadManagerMetrics::IsEnabled",
            "Quarn.IO.LowLevel.Unsafe.AsyncReadManagerMetrics::ClearMetrics_Internal",
            "Quarn.IO.LowLevel.Unsafe.AsyncReadManagerMetrics::GetMetrics_Internal",
            "Quarn.IO.LowLevel.Unsafe.AsyncReadManagerMetrics::GetMetrics_NoAlloc_Internal",
            "Quarn.IO.LowLevel.Unsafe.AsyncReadManagerMetrics::GetMetrics_Filtered_Internal",
            "Quarn.IO.LowLevel.Unsafe.AsyncReadManagerMetrics::GetMetrics_NoAlloc_Filtered_Internal",
            "Quarn.IO.LowLevel.Unsafe.AsyncReadManagerMetrics::StartCollectingMetrics",
            "Quarn.IO.LowLevel.Unsafe.AsyncReadManagerMetrics::StopCollectingMetrics",
            "Quarn.IO.LowLevel.Unsafe.AsyncReadManagerMetrics::GetSummaryMetrics_Internal",
            "Quarn.IO.LowLevel.Unsafe.AsyncReadManagerMetrics::GetSummaryMetricsWithFilters_Internal",
            "Quarn.IO.LowLevel.Unsafe.AsyncReadManagerMetrics::GetSummaryOfMetrics_Internal",
            "Quarn.IO.LowLevel.Unsafe.AsyncReadManagerMetrics::GetSummaryOfMetrics_FromContainer_Internal",
            "Quarn.IO.LowLevel.Unsafe.AsyncReadManagerMetrics::GetSummaryOfMetricsWithFilters_Internal",
            "Quarn.IO.LowLevel.Unsafe.AsyncReadManagerMetrics::GetSummaryOfMetricsWithFilters_FromContainer_Internal",
            "Quarn.IO.LowLevel.Unsafe.AsyncReadManagerMetrics::GetTotalSizeOfNonASRMReadsBytes",
        };
        // One function can stand behind names with different return types because a 64-bit zero
        // reads as false, null or 0. It takes no arguments, so a method that has to fill an output
        // argument needs a binding of its own.
        for (const char* name : kNames)
            BindInternalCall(name, [] { return uint64_t(0); });
    });

// --- Paths ---

/// The script's text in `localName` stays unless a file system writes another one.
static bool GetLocalFileSystemName(const core::string& path, ScriptingStringPtr& localName, uint64_t& offset,
                                   uint64_t& size)
{
    // Starts from the script's own text because a lookup may fail without writing a name. In that
    // case the script gets a new string object with the same characters.
    core::string found = ScriptingStringToCppString(localName);
    const bool isFound = GetFileSystem()->GetLocalFileSystemName(path, found, offset, size);
    StoreScriptingReference(&localName, scripting_string_new(found));
    return isFound;
}

static const CoreInternalCalls s_PathCalls(
    []
    {
        BindInternalCall<&GetLocalFileSystemName>("Quarn.IO.LowLevel.Unsafe.VirtualFileSystem::GetLocalFileSystemName");
        BindInternalCall("Quarn.IO.LowLevel.Unsafe.VirtualFileSystem::ToLogicalPath",
                         [](const core::string& path) { return GetFileSystem()->ToLogicalPath(path); });
    });

// --- Content namespaces ---

static ScriptingArrayPtr GetAllNamespaces()
{
    const ScriptingClassPtr handleClass =
        FindScriptingClassOrError("QuarnEngine.CoreModule.dll", "Quarn.Content", "ContentNamespace");
    // The ids are handed over as raw elements of the script's struct, which relies on
    // ContentNamespace being laid out as a single 64-bit id. If the class is not found the script
    // receives null, not an empty array.
    const dynamic_array<uint64_t> ids = GetContentNamespaceRegistry().GetAll();
    return handleClass ? StructArrayToScripting(ids.data(), ids.size(), handleClass) : nullptr;
}

static const CoreInternalCalls s_NamespaceCalls(
    []
    {
        BindInternalCall<&GetAllNamespaces>("Quarn.Content.ContentNamespace::GetAll");
        // The id travels through a reference in both directions: this call writes it to the
        // caller's variable, and the calls below read it from there.
        BindInternalCall("Quarn.Content.ContentNamespace::GetOrCreate_Injected",
                         [](const core::string& name, uint64_t& id)
                         { id = GetContentNamespaceRegistry().GetOrCreate(name); });
        BindInternalCall("Quarn.Content.ContentNamespace::RemoveNamespace_Injected",
                         [](const uint64_t& id) { GetContentNamespaceRegistry().RemoveNamespace(id); });
        BindInternalCall("Quarn.Content.ContentNamespace::GetNamespaceName_Injected",
                         [](const uint64_t& id) { return GetContentNamespaceRegistry().GetNamespaceName(id); });
        BindInternalCall("Quarn.Content.ContentNamespace::IsNamespaceHandleValid_Injected",
                         [](const uint64_t& id) { return GetContentNamespaceRegistry().IsNamespaceHandleValid(id); });
    });
