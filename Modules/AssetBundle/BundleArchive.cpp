#include "Modules/AssetBundle/BundleArchive.h"

#include "Runtime/Core/PathName.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Files/Archives/ArchiveFileSystem.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/Files/BundleCache/CacheLayout.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Files/VirtualFileSystem.h"

#include <algorithm>

// --- Folders ---

core::string BundleFolder::GetArchivePath() const
{
    return AppendPathName(m_Path, kCacheDataFile);
}

namespace
{
constexpr int kFolderAttempts = 100;

/// Keeps the memory file system alive for as long as the folder exists.
class FolderInMemory final : public BundleFolder
{
public:
    explicit FolderInMemory(core::string path) : BundleFolder(std::move(path)) {}
    ~FolderInMemory() override
    {
        DeleteFileOrDirectory(GetPath());
        GetFileSystem()->ReleaseMemoryFileSystem();
    }
};
} // namespace

std::unique_ptr<BundleFolder> CreateBundleFolderInMemory(core::string_ref name)
{
    GetFileSystem()->AcquireMemoryFileSystem();
    core::string path = CreateUniqueTemporaryDirectory(AppendPathName("mem:/", name), kFolderAttempts);
    if (!path.empty())
        return std::make_unique<FolderInMemory>(std::move(path));
    GetFileSystem()->ReleaseMemoryFileSystem();
    return nullptr;
}

// --- Mounting ---

namespace
{
/// Part of the virtual file system as long as it holds any archive.
class BundleFileSystem
{
public:
    static BundleFileSystem& Get()
    {
        static BundleFileSystem fileSystem;
        return fileSystem;
    }

    void Add(ArchiveStorage& storage)
    {
        Mutex::AutoLock lock(m_Mutex);
        m_Storages.push_back(&storage);
        m_Archives.AddStorage(storage);
        GetFileSystem()->AddHandler(&m_Archives);
    }
    void Remove(ArchiveStorage& storage)
    {
        Mutex::AutoLock lock(m_Mutex);
        m_Archives.RemoveStorage(storage);
        erase(m_Storages, &storage);
        m_Storages.shrink_to_fit();
        if (m_Storages.empty())
            GetFileSystem()->RemoveHandler(&m_Archives);
    }

    bool HasFile(const core::string& path)
    {
        Mutex::AutoLock lock(m_Mutex);
        return std::ranges::any_of(m_Storages, [&](const ArchiveStorage* storage)
                                   { return NormalizePath(storage->GetPath()) == path; });
    }

private:
    Mutex m_Mutex; // mounting and unmounting are one step each
    dynamic_array<ArchiveStorage*> m_Storages;
    ArchiveFileSystem m_Archives{kArchivePathPrefix};
};
} // namespace

/// The name of an archive's folder. Only the archives of bundle builds have one, and data refer to their files by such
/// paths.
static core::string GetArchiveFolderName(core::string_ref fileName)
{
    for (const char* prefix : {"BuildPlayer-", "CustomAssetBundle", "CAB"})
        if (core::BeginsWith(fileName, prefix))
            return core::string(DeletePathNameExtension(GetLastPathNameComponent(fileName))) + "/";
    return {};
}

BundleArchive::BundleArchive(ArchiveStorage& storage) : m_Storage(storage)
{
    storage.mountPrefix = kArchivePathPrefix;
    if (!storage.GetNodes().empty())
        storage.mountPoint = GetArchiveFolderName(storage.GetNodes()[0].path);
    m_MountPath = kArchivePathPrefix + storage.mountPoint;
}

BundleArchive::~BundleArchive()
{
    if (m_IsMounted)
    {
        for (const core::string& path : GetFilePaths(kAllFiles))
            GetAsyncUploadManager().CloseFile(path);
        BundleFileSystem::Get().Remove(m_Storage);
    }
    m_Storage.Release();
}

void BundleArchive::Mount()
{
    BundleFileSystem::Get().Add(m_Storage);
    m_IsMounted = true;
}

void BundleArchive::ReportDamage()
{
    if (m_Storage.source)
        m_Storage.source->FoundDamaged();
}

dynamic_array<core::string> BundleArchive::GetFilePaths(FileKind kind) const
{
    dynamic_array<core::string> paths;
    for (const ArchiveNode& node : m_Storage.GetNodes())
        if (kind == kAllFiles || (node.flags & kArchiveNodeIsSerializedFile))
            paths.push_back(AppendPathName(m_MountPath, node.path));
    return paths;
}

bool IsBundleArchiveMounted(core::string_ref filePath)
{
    return BundleFileSystem::Get().HasFile(NormalizePath(filePath));
}
