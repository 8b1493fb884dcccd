#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashSet.h"
#include "Runtime/Files/Archives/ArchiveStorage.h"
#include "Runtime/Files/FileSystemHandler.h"

#include <map>

/// Shows the files in archives as read-only files of the virtual file system. Any thread may use it.
///
///     ArchiveFileSystem archives("/game/Data");
///     archives.MountArchive("/game/Data/data.quarn3d");
///     // now "/game/Data/level0" is found in the archive
class ArchiveFileSystem final : public FileSystemHandler
{
public:
    /// The folder, or the prefix, under which the archives' files appear.
    explicit ArchiveFileSystem(core::string_ref root);
    ~ArchiveFileSystem() override;

    /// Files appear below the mount point, and below the folder that holds the archive. Returns false when it cannot be
    /// opened, or is mounted already. What is mounted later hides what has the same path.
    bool MountArchive(core::string_ref archivePath, core::string_ref mountPoint = {});

    /// An open archive stays its owner's, who takes it out again.
    void AddStorage(ArchiveStorage& storage);
    void RemoveStorage(ArchiveStorage& storage);
    bool HasStorages() const;

    bool Open(FileSystemEntry& entry, FileMode mode, uint32_t options) override;
    bool ReadAt(FileSystemEntry& entry, uint64_t position, uint64_t size, void* buffer, uint64_t& bytesRead,
                uint32_t flags) override;
    bool Read(FileSystemEntry& entry, uint64_t size, void* buffer, uint64_t& bytesRead, uint32_t flags) override;
    bool Write(FileSystemEntry&, uint64_t, const void*, uint64_t&) override { return false; }
    bool Close(FileSystemEntry& entry) override;
    bool Seek(FileSystemEntry& entry, int64_t offset, FileSeekOrigin origin) override;
    uint64_t GetPosition(FileSystemEntry& entry) override;
    bool SetLength(FileSystemEntry&, uint64_t) override { return false; }
    uint64_t GetSize(FileSystemEntry& entry) override;

    bool OwnsPath(core::string_ref path) override;
    core::string ToAbsolutePath(core::string_ref path) override;
    bool IsAbsolutePath(core::string_ref path) override { return OwnsPath(path); }
    const char* GetName() override { return "Archive"; }
    bool GetParentDirectory(const char* path, core::string& parent) override;
    bool IsDirectory(FileSystemEntry& entry) override;
    bool IsFile(FileSystemEntry& entry) override;
    DateTime GetLastModified(FileSystemEntry&) override { return {}; }
    bool IsLocked(FileSystemEntry&) override { return false; }
    bool Exists(FileSystemEntry& entry) override;
    bool GetLocalFileSystemName(FileSystemEntry& entry, core::string& path, uint64_t& offset, uint64_t& size) override;
    bool Enumerate(const char* directory, dynamic_array<FileEntryInfo>& found, bool recursive, uint64_t& totalSize,
                   uint32_t filterFlags) override;

    bool SetAttributes(FileSystemEntry& entry, uint32_t, uint32_t) override { return NotSupported(entry); }
    bool CreateFile(FileSystemEntry& entry) override { return NotSupported(entry); }
    bool CreateDirectory(FileSystemEntry& entry) override { return NotSupported(entry); }
    bool Delete(FileSystemEntry& entry, bool) override { return NotSupported(entry); }
    bool ResolveRealPath(FileSystemEntry& entry, FileSystemEntry&) override { return NotSupported(entry); }
    bool Lock(FileSystemEntry& entry, FileLockOperation) override { return NotSupported(entry); }
    bool Copy(FileSystemEntry& source, FileSystemEntry&) override { return NotSupported(source); }
    bool Touch(FileSystemEntry& entry) override { return NotSupported(entry); }

private:
    struct Node
    {
        ArchiveStorage* storage = nullptr;
        const ArchiveNode* node = nullptr;
    };
    struct OpenNode;

    core::string_ref StripPrefix(core::string_ref path) const;
    Node Find(core::string_ref path) const; ///< the caller holds the mutex for as long as he uses the node

    core::string m_Root; // without a slash at its end

    mutable Mutex m_Mutex; // guards the rest; never held while an archive is read
    dynamic_array<ArchiveStorage*> m_Storages;
    dynamic_array<ArchiveStorage*> m_OwnStorages;
    /// The nodes by their paths below the root. The last one of a path hides the others, until its archive goes.
    std::multimap<core::string, Node, std::less<>> m_Nodes;
};
