/*
 * Checks the engine's caches, raw file reads, content files and mounted archives through internal
 * calls bound by name. The four checks share no variables; each makes its own handles and queries
 * them, and the steps within a check build on the ones before. Results come back through pointers,
 * so some variables start with a value that a right answer must replace or a refused call must
 * leave. Reads, loads and mounts are polled or waited for before their results are used.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Script.h"

// What scripts may rely on when they read files, and load what lies in them.

using namespace QuarnEngine;

namespace
{
// Relies on exactly one cache being there at the start: it sits at index 0 and "shipped" lands at
// 1. Another cache added earlier would shift the fixed indices.
void CheckCaches()
{
    static InternalCall<void(String*, bool, int32_t*)> s_Add("QuarnEngine.Caching::AddCache_Injected");
    static InternalCall<void(int32_t, int32_t*)> s_GetAt("QuarnEngine.Caching::GetCacheAt_Injected");
    static InternalCall<void(const int32_t*)> s_SetCurrent("QuarnEngine.Caching::set_currentCacheForWriting_Injected");
    static InternalCall<void(const int32_t*, const int32_t*)> s_Move("QuarnEngine.Caching::MoveCacheBefore_Injected");
    static InternalCall<bool(const int32_t*)> s_Remove("QuarnEngine.Caching::RemoveCache_Injected");
    static InternalCall<int64_t(int32_t)> s_GetSpaceFree("QuarnEngine.Cache::Cache_GetSpaceFree");
    static InternalCall<void(int32_t, int64_t)> s_SetMaximum("QuarnEngine.Cache::Cache_SetMaximumDiskSpaceAvailable");
    static InternalCall<int32_t(int32_t)> s_GetIndex("QuarnEngine.Cache::Cache_GetIndex");
    static InternalCall<Array<Hash128>*(String*)> s_GetVersions("QuarnEngine.Caching::GetCachedVersions");

    int32_t shipped = -1, own = -1, none = -1;
    s_Add(String::New("shipped"), true, &shipped);
    s_GetAt(0, &own);
    // Index 2 is one past the last of the two caches. The throw must leave the output alone, which
    // the next line sees as none == -1.
    ExpectThrows<System::IndexOutOfRangeException>([&] { s_GetAt(2, &none); });
    Expect(none == -1 && s_GetIndex(shipped) == 1 && s_GetIndex(none) == -1);
    s_SetMaximum(shipped, 500);
    Expect(s_GetSpaceFree(shipped) == 500);
    ExpectThrows<System::InvalidOperationException>([&] { s_GetSpaceFree(none); });
    // The handle is valid, as the lines above show, so it is this cache itself that is refused for
    // writing.
    ExpectThrows<System::InvalidOperationException>([&] { s_SetCurrent(&shipped); });
    ExpectThrows<System::ArgumentException>([&] { s_Move(&shipped, &none); });
    // Moves index 1 before index 0, so the two caches swap places.
    s_Move(&shipped, &own);
    Expect(s_GetIndex(shipped) == 0);
    Expect(s_GetVersions(String::New("level"))->Length() == 1);
    // The removal runs first, left of the &&. After it the old handle has index -1 instead of
    // causing a throw.
    Expect(s_Remove(&shipped) && s_GetIndex(shipped) == -1);
}

void CheckFileReads()
{
    struct Handle
    {
        void* data;
        uint32_t version;
    };
    // One piece of a read: size bytes, starting at offset in the file, go to buffer, which must
    // stay alive until the read is done.
    struct Command
    {
        void* buffer;
        int64_t offset, size;
    };
    static InternalCall<void(String*, const Command*, uint32_t, String*, uint64_t, int32_t, Handle*)> s_Read(
        "Quarn.IO.LowLevel.Unsafe.AsyncReadManager::ReadInternal_Injected");
    static InternalCall<int32_t(const Handle*)> s_GetStatus(
        "Quarn.IO.LowLevel.Unsafe.ReadHandle::GetReadStatus_Injected");
    static InternalCall<int64_t(const Handle*)> s_GetBytesRead(
        "Quarn.IO.LowLevel.Unsafe.ReadHandle::GetBytesRead_Injected");
    static InternalCall<void(const Handle*)> s_Release(
        "Quarn.IO.LowLevel.Unsafe.ReadHandle::ReleaseReadHandle_Injected");
    static InternalCall<bool(String*, String**, uint64_t*, uint64_t*)> s_GetLocalName(
        "Quarn.IO.LowLevel.Unsafe.VirtualFileSystem::GetLocalFileSystemName");
    static InternalCall<void(String*, uint64_t*)> s_GetNamespace(
        "Quarn.Content.ContentNamespace::GetOrCreate_Injected");
    static InternalCall<String*(const uint64_t*)> s_GetName(
        "Quarn.Content.ContentNamespace::GetNamespaceName_Injected");

    // Offset 1 and size 3 fetch "bcd" from a file of four bytes. The last byte of text stays zero
    // and ends the string for the comparison.
    char text[4] = {};
    const Command command = {text, 1, 3};
    Handle read = {};
    s_Read(String::New("letters"), &command, 1, nullptr, 0, 0, &read);
    // Status 1 means still reading. The loop also keeps text and command, which lie on this stack,
    // alive for that time.
    while (s_GetStatus(&read) == 1)
        ;
    Expect(s_GetBytesRead(&read) == 3 && std::string(text) == "bcd");
    s_Release(&read);

    // offset starts at 1 so that the 0 expected below must come from the call.
    uint64_t offset = 1, size = 0, first = 0, second = 0, again = 0;
    String* localName = nullptr;
    Expect(s_GetLocalName(String::New("letters"), &localName, &offset, &size) && offset == 0 && size == 4);

    // Names that differ in case get different ids, and asking again for a known name gives the
    // same id.
    s_GetNamespace(String::New("maps"), &first);
    s_GetNamespace(String::New("Maps"), &second);
    s_GetNamespace(String::New("maps"), &again);
    Expect(first == again && first != second && s_GetName(&second)->Utf8() == "Maps");
}

void CheckContentFiles()
{
    using Handle = uint64_t;
    struct Job
    {
        uint64_t group = 0;
        uint32_t manual = 0;
    };
    struct SceneParameters
    {
        int32_t loadMode, localPhysicsScenes;
        bool autoIntegrate;
    };
    static InternalCall<void(const Handle*, String*, const Handle*, int32_t, const Job*, Handle*)> s_Load(
        "Quarn.Loading.ContentLoadInterface::LoadContentFileAsync_Injected");
    static InternalCall<bool(const Handle*, int32_t)> s_Wait(
        "Quarn.Loading.ContentLoadInterface::WaitForLoadCompletion_Injected");
    static InternalCall<Object*(const Handle*, uint64_t)> s_GetObject(
        "Quarn.Loading.ContentLoadInterface::ContentFile_GetObject_Injected");
    static InternalCall<Array<Object*>*(const Handle*)> s_GetObjects(
        "Quarn.Loading.ContentLoadInterface::ContentFile_GetObjects_Injected");
    static InternalCall<void(const Handle*, Job*)> s_Unload(
        "Quarn.Loading.ContentLoadInterface::ContentFile_UnloadAsync_Injected");
    static InternalCall<bool(const Job*, int32_t)> s_WaitForJob(
        "Quarn.Loading.ContentLoadInterface::WaitForJobCompletion_Injected");
    static InternalCall<void(const Handle*, String*, String*, const SceneParameters*, const Handle*, int32_t,
                             const Job*, Handle*)>
        s_LoadScene("Quarn.Loading.ContentLoadInterface::LoadSceneAsync_Injected");
    static InternalCall<int32_t(const Handle*)> s_GetSceneStatus(
        "Quarn.Loading.ContentLoadInterface::ContentSceneFile_GetStatus_Injected");

    const Handle space = 1;
    const Job now;
    Handle file = 0, scene = 0;
    s_Load(&space, String::New("lamps"), nullptr, 0, &now, &file);
    Expect(s_Wait(&file, 0));
    // An id that is not in the file gives null, not a throw.
    Expect(s_GetObject(&file, 1)->GetName() == "Lamp" && !s_GetObject(&file, 9));
    Expect(s_GetObjects(&file)->Length() == 2);
    // The one handle passed with the count of 1 is still 0, so the load is refused. The output is
    // written even so: file becomes 0 and the first load's handle is lost.
    ExpectThrows<System::ArgumentException>([&] { s_Load(&space, String::New("lamps"), &scene, 1, &now, &file); });
    Expect(file == 0);

    // Puts back the handle that the refused load overwrote. This relies on the first load having
    // been given 2.
    file = 2;
    Job gone;
    s_Unload(&file, &gone);
    // The wait stands left of the && because the unload is asynchronous: Lamp may be looked for
    // once the job is done.
    Expect(s_WaitForJob(&gone, 0) && !GameObject::Find("Lamp"));

    const SceneParameters additive = {1, 0, false};
    s_LoadScene(&space, String::New("lamps"), String::New("Street"), &additive, nullptr, 0, &now, &scene);
    Expect(s_Wait(&scene, 0) && s_GetSceneStatus(&scene) == 1);
}

/// "levels" is an archive with the file "forest".
void CheckArchives()
{
    // Must match the array's elements field for field, since s_GetFiles gives an untyped array and
    // the static_cast below checks nothing at run time.
    struct FileInfo
    {
        String* name;
        int64_t size;
    };
    static InternalCall<void(String*, uint64_t*)> s_GetNamespace(
        "Quarn.Content.ContentNamespace::GetOrCreate_Injected");
    static InternalCall<void(const uint64_t*, String*, String*, uint64_t*)> s_Mount(
        "Quarn.IO.Archive.ArchiveFileInterface::MountAsync_Injected");
    static InternalCall<int32_t(const uint64_t*)> s_GetStatus(
        "Quarn.IO.Archive.ArchiveFileInterface::Archive_GetStatus_Injected");
    static InternalCall<String*(const uint64_t*)> s_GetPath(
        "Quarn.IO.Archive.ArchiveFileInterface::Archive_GetMountPath_Injected");
    static InternalCall<TrenoxArray*(const uint64_t*)> s_GetFiles(
        "Quarn.IO.Archive.ArchiveFileInterface::Archive_GetFileInfo_Injected");
    static InternalCall<void(const uint64_t*, void*)> s_Unmount(
        "Quarn.IO.Archive.ArchiveFileInterface::Archive_UnmountAsync_Injected");
    static InternalCall<bool(const uint64_t*)> s_IsValid(
        "Quarn.IO.Archive.ArchiveFileInterface::Archive_IsValid_Injected");

    uint64_t space = 0, archive = 0;
    // Gets or creates "maps", so it does not matter whether CheckFileReads ran before.
    s_GetNamespace(String::New("maps"), &space);
    s_Mount(&space, String::New("levels"), String::New("day"), &archive);
    // Status 0 lasts while the archive is being mounted; the path and the files are asked for
    // after it has changed.
    while (s_GetStatus(&archive) == 0)
        ;
    // The path joins the namespace's name and the mount's own: "maps" and "day" give
    // "ns:/maps/day/".
    Expect(s_GetStatus(&archive) == 1 && s_GetPath(&archive)->Utf8() == "ns:/maps/day/");
    auto* files = static_cast<Array<FileInfo>*>(s_GetFiles(&archive));
    Expect(files->Length() == 1 && (*files)[0].name->Utf8() == "forest" && (*files)[0].size == 5);
    uint64_t job[2];
    s_Unmount(&archive, job);
    // The handle is invalid at once, without a wait for the job. Status 0 alone would not show
    // that, as a mount in progress gives it too.
    Expect(!s_IsValid(&archive) && s_GetStatus(&archive) == 0);
}

const auto s_FileCalls = Class<void>("Game.FileCalls")
                             .StaticMethod("CheckCaches", &CheckCaches)
                             .StaticMethod("CheckFileReads", &CheckFileReads)
                             .StaticMethod("CheckContentFiles", &CheckContentFiles)
                             .StaticMethod("CheckArchives", &CheckArchives);
} // namespace
