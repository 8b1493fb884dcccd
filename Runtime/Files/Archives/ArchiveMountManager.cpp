/*
 * Opens archives and adds their files to the manager's ArchiveFileSystem, one job after the other.
 * MountAsync and UnmountAsync make each job depend on m_LastJob and then put it there, so a mount
 * is finished before the job that deletes it begins. A Mount belongs to m_Mounts until
 * UnmountAsync hands it to that job. Job and main thread meet in the atomic m_Status, which is set
 * only after Open has stored m_Storage.
 */
#include "Runtime/Files/Archives/ArchiveMountManager.h"

#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Files/ContentNamespaceRegistry.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Runtime/Logging/LogEntry.h"

static LazyStaticObject<ArchiveMountManager> s_Manager(kMemFile, "Managers", "ArchiveMountManager");

ArchiveMountManager& GetArchiveMountManager()
{
    return *s_Manager;
}

ArchiveMountManager::~ArchiveMountManager()
{
    // No job may still use a mount or the file system when they go. Members are destroyed in
    // reverse order, so the mounts can still take their storages out of m_FileSystem.
    WaitForFence(m_LastJob);
    if (GetFileSystem())
        GetFileSystem()->RemoveHandler(&m_FileSystem);
}

// --- One archive ---

ArchiveMountManager::Mount::~Mount()
{
    if (!m_Storage)
        return;
    // Taken out first, so that the file system does not keep a storage whose last reference may be
    // gone.
    m_FileSystem.RemoveStorage(*m_Storage);
    m_Storage->Release();
}

bool ArchiveMountManager::Mount::Open()
{
    if (core::BeginsWith(folder, "/")) // it would take all paths of the disk for its own
    {
        LogError("Archive '%s' cannot be mounted in a namespace without a name.", archivePath.c_str());
        return false;
    }
    if (!IsFileCreated(archivePath))
    {
        LogError("Trying to mount archive '%s' which does not exist.", archivePath.c_str());
        return false;
    }
    ArchiveStorage* storage = new ArchiveStorage;
    if (storage->Open(FileSystemEntry(ResolvePath(archivePath))) != kArchiveOK)
    {
        LogError("Failed to initialize archive storage for archive '%s'", archivePath.c_str());
        storage->Release();
        return false;
    }
    storage->mountPoint = storage->mountPrefix = folder;
    m_FileSystem.AddStorage(*storage);
    storage->Close(); // until one of its files is read
    m_Storage = storage;
    return true;
}

bool ArchiveMountManager::Mount::CheckMounted() const
{
    if (m_Status == kMounted)
        return true;
    LogError("Archive not loaded '%s'.", archivePath.c_str());
    return false;
}

uint32_t ArchiveMountManager::Mount::GetCompression() const
{
    if (CheckMounted())
        for (const ArchiveBlock& block : m_Storage->GetBlocks())
            if (block.GetCompression() != kArchiveStored)
                return block.GetCompression();
    return kArchiveStored;
}

bool ArchiveMountManager::Mount::IsStreamed() const
{
    return CheckMounted() && m_Storage->IsStreamed();
}

const dynamic_array<ArchiveNode>& ArchiveMountManager::Mount::GetFiles() const
{
    static const dynamic_array<ArchiveNode> s_None;
    // The list belongs to the storage, so the reference ends with the mount.
    return CheckMounted() ? m_Storage->GetNodes() : s_None;
}

// --- All of them ---

uint64_t ArchiveMountManager::MountAsync(uint64_t namespaceID, core::string_ref archivePath, core::string_ref name)
{
    GetFileSystem()->AddHandler(&m_FileSystem); // unless it is there
    auto mount = std::make_unique<Mount>(m_FileSystem);
    mount->archivePath = archivePath;
    mount->namespaceID = namespaceID;
    // A namespace without a name gives "/" here, which Open refuses. "space" and "levels" give
    // "space/levels/".
    mount->folder = GetContentNamespaceRegistry().GetNamespaceName(namespaceID) + "/";
    if (!name.empty())
        mount->folder += core::string(name) + "/";
    ScheduleJobDepends(
        mount->job,
        [](void* job)
        {
            auto& opened = *static_cast<Mount*>(job);
            opened.m_Status = opened.Open() ? kMounted : kFailed;
        },
        mount.get(), m_LastJob);
    m_LastJob = mount->job;
    // The first handle is 2, since the counter begins at 1 and is raised before use.
    m_Mounts.emplace(++m_LastHandle, std::move(mount));
    return m_LastHandle;
}

JobFence ArchiveMountManager::UnmountAsync(uint64_t handle)
{
    const auto found = m_Mounts.find(handle);
    if (found == m_Mounts.end())
        return {};
    JobFence job;
    // From here the job owns the mount, and pointers from Get must no longer be used.
    ScheduleJobDepends(
        job, [](void* mount) { delete static_cast<Mount*>(mount); }, found->second.release(), m_LastJob);
    m_Mounts.erase(found);
    return m_LastJob = job;
}

const ArchiveMountManager::Mount* ArchiveMountManager::Get(uint64_t handle) const
{
    const auto found = m_Mounts.find(handle);
    return found != m_Mounts.end() ? found->second.get() : nullptr;
}

dynamic_array<uint64_t> ArchiveMountManager::GetMountedArchives(uint64_t namespaceID) const
{
    dynamic_array<uint64_t> handles;
    // Mounts that failed or are still in progress are listed too, the oldest first.
    for (const auto& [handle, mount] : m_Mounts)
        if (mount->namespaceID == namespaceID)
            handles.push_back(handle);
    return handles;
}
