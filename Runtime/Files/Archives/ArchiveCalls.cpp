#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/Files/Archives/ArchiveMountManager.h"
#include "Runtime/Mono/CoreScriptingClasses.h"

namespace
{
using Mount = ArchiveMountManager::Mount;

/// Asks about the archive with this handle. One that is not valid gives 0, or nothing.
template <auto kQuestion>
auto Ask(const uint64_t& handle)
{
    const Mount* mount = GetArchiveMountManager().Get(handle);
    return mount ? std::invoke(kQuestion, *mount) : std::decay_t<std::invoke_result_t<decltype(kQuestion), Mount>>();
}

ScriptingArrayPtr GetMountedArchives(const uint64_t& namespaceID)
{
    const dynamic_array<uint64_t> handles = GetArchiveMountManager().GetMountedArchives(namespaceID);
    return StructArrayToScripting(handles.data(), handles.size(), GetCoreScriptingClasses().ArchiveHandle);
}

ScriptingArrayPtr GetFileInfo(const uint64_t& handle)
{
    struct ArchiveFileInfo // as scripts have it
    {
        ScriptingStringPtr name;
        uint64_t size;
    };
    const dynamic_array<ArchiveNode> files = Ask<&Mount::GetFiles>(handle);
    const ScriptingArrayPtr array = scripting_array_new(GetCoreScriptingClasses().ArchiveFileInfo, files.size());
    for (size_t i = 0; i < files.size(); ++i)
    {
        ArchiveFileInfo& info = GetScriptingArrayElements<ArchiveFileInfo>(array)[i];
        StoreScriptingReference(&info.name, scripting_string_new(files[i].path));
        info.size = files[i].size;
    }
    return array;
}

const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall(
            "Quarn.IO.Archive.ArchiveFileInterface::MountAsync_Injected",
            [](const uint64_t& namespaceID, const core::string& path, const core::string& name, uint64_t& handle)
            { handle = GetArchiveMountManager().MountAsync(namespaceID, path, name); });
        BindInternalCall("Quarn.IO.Archive.ArchiveFileInterface::Archive_UnmountAsync_Injected",
                         [](const uint64_t& handle) { return GetArchiveMountManager().UnmountAsync(handle); });
        BindInternalCall<&GetMountedArchives>("Quarn.IO.Archive.ArchiveFileInterface::GetMountedArchives_Injected");
        BindInternalCall("Quarn.IO.Archive.ArchiveFileInterface::Archive_IsValid_Injected",
                         [](const uint64_t& handle) { return GetArchiveMountManager().Get(handle) != nullptr; });
        BindInternalCall<&Ask<&Mount::GetStatus>>("Quarn.IO.Archive.ArchiveFileInterface::Archive_GetStatus_Injected");
        BindInternalCall<&Ask<&Mount::job>>("Quarn.IO.Archive.ArchiveFileInterface::Archive_GetJobHandle_Injected");
        BindInternalCall<&Ask<&Mount::GetPath>>("Quarn.IO.Archive.ArchiveFileInterface::Archive_GetMountPath_Injected");
        BindInternalCall<&Ask<&Mount::GetCompression>>(
            "Quarn.IO.Archive.ArchiveFileInterface::Archive_GetCompression_Injected");
        BindInternalCall<&Ask<&Mount::IsStreamed>>(
            "Quarn.IO.Archive.ArchiveFileInterface::Archive_IsStreamed_Injected");
        BindInternalCall<&GetFileInfo>("Quarn.IO.Archive.ArchiveFileInterface::Archive_GetFileInfo_Injected");
    });
} // namespace
