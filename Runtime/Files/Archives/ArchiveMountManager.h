#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Files/Archives/ArchiveFileSystem.h"
#include "Runtime/Jobs/JobFence.h"

#include <atomic>
#include <map>
#include <memory>

/// Mounts archives for scripts, in jobs: their files then appear below "ns:/", in the folder of a namespace and of a
/// name.
///
///     const uint64_t handle = GetArchiveMountManager().MountAsync(space, "levels.archive", "levels");
///     WaitForFence(GetArchiveMountManager().Get(handle)->job);
///     // "ns:/<space>/levels/forest" can be read
///
/// One archive comes after the other, in the order of the calls. Main thread only.
class ArchiveMountManager
{
public:
    // The numbers are known to scripts.
    enum Status : uint32_t
    {
        kInProgress = 0,
        kMounted = 1,
        kFailed = 2, ///< and the log says why
    };
    class Mount
    {
    public:
        explicit Mount(ArchiveFileSystem& fileSystem) : m_FileSystem(fileSystem) {}
        ~Mount();

        core::string GetPath() const { return "ns:/" + folder; }
        Status GetStatus() const { return m_Status; }

        // These log an error while the archive is not mounted.
        uint32_t GetCompression() const; ///< that of the first compressed block; 0: there is none
        bool IsStreamed() const;
        const dynamic_array<ArchiveNode>& GetFiles() const;

        core::string archivePath;
        core::string folder; ///< below "ns:/"
        uint64_t namespaceID = 0;
        JobFence job; ///< the job that mounts the archive

    private:
        friend class ArchiveMountManager;

        bool Open();
        bool CheckMounted() const;

        ArchiveFileSystem& m_FileSystem;
        std::atomic<Status> m_Status{kInProgress};
        ArchiveStorage* m_Storage = nullptr; // once it is mounted
    };

    ArchiveMountManager() = default;
    ArchiveMountManager(const ArchiveMountManager&) = delete;
    ~ArchiveMountManager();

    /// The handle is valid at once. An empty name stands for the namespace's own folder.
    uint64_t MountAsync(uint64_t namespaceID, core::string_ref archivePath, core::string_ref name);
    /// The handle becomes invalid at once, before the archive is gone.
    JobFence UnmountAsync(uint64_t handle);

    const Mount* Get(uint64_t handle) const; ///< null for an invalid one
    dynamic_array<uint64_t> GetMountedArchives(uint64_t namespaceID) const;

private:
    ArchiveFileSystem m_FileSystem{"ns:/"};
    std::map<uint64_t, std::unique_ptr<Mount>> m_Mounts;
    uint64_t m_LastHandle = 1;
    JobFence m_LastJob;
};

ArchiveMountManager& GetArchiveMountManager();
