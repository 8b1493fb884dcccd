#pragma once

#include "Runtime/Files/MemoryData.h"

#include <map>
#include <ranges>

/// Files that live in memory, under paths that begin with a prefix such as "mem:/". Letters match in any case. A
/// directory need not exist for files to lie in it. Any thread may use it.
class MemoryFileSystem final : public FileSystemHandler
{
public:
    explicit MemoryFileSystem(core::string_ref prefix);
    ~MemoryFileSystem() override;

    /// A file that is being written has one writer, and no new readers. A directory reads as an empty file.
    bool Open(FileSystemEntry& entry, FileMode mode, uint32_t options) override;
    bool ReadAt(FileSystemEntry& entry, uint64_t position, uint64_t size, void* buffer, uint64_t& bytesRead,
                uint32_t flags) override;
    bool Read(FileSystemEntry& entry, uint64_t size, void* buffer, uint64_t& bytesRead, uint32_t flags) override;
    bool WriteAt(FileSystemEntry& entry, uint64_t position, uint64_t size, const void* bytes,
                 uint64_t& bytesWritten) override;
    bool Write(FileSystemEntry& entry, uint64_t size, const void* bytes, uint64_t& bytesWritten) override;
    bool Close(FileSystemEntry& entry) override;
    bool Seek(FileSystemEntry& entry, int64_t offset, FileSeekOrigin origin) override;
    uint64_t GetPosition(FileSystemEntry& entry) override;
    bool SetLength(FileSystemEntry& entry, uint64_t length) override;
    uint64_t GetSize(FileSystemEntry& entry) override;

    bool OwnsPath(core::string_ref path) override;
    core::string ToAbsolutePath(core::string_ref path) override;
    bool IsAbsolutePath(core::string_ref path) override;
    const char* GetName() override { return "Memory"; }
    bool GetParentDirectory(const char* path, core::string& parent) override;
    bool IsDirectory(FileSystemEntry& entry) override;
    bool IsFile(FileSystemEntry& entry) override;
    bool IsHidden(FileSystemEntry& entry) override;
    DateTime GetLastModified(FileSystemEntry& entry) override;
    bool IsLocked(FileSystemEntry& entry) override;
    bool SetAttributes(FileSystemEntry& entry, uint32_t mask, uint32_t values) override;
    bool CreateFile(FileSystemEntry& entry) override;
    bool CreateDirectory(FileSystemEntry& entry) override;
    /// A file that is open keeps its bytes.
    bool Delete(FileSystemEntry& entry, bool recursive) override;
    /// Costs nothing until one of the two files is written. What is being written to the destination is lost.
    bool Copy(FileSystemEntry& source, FileSystemEntry& destination) override;
    bool Move(FileSystemEntry& source, FileSystemEntry& destination) override;
    bool Enumerate(const char* directory, dynamic_array<FileEntryInfo>& found, bool recursive, uint64_t& totalSize,
                   uint32_t filterFlags) override;
    bool Exists(FileSystemEntry& entry) override;

    bool ResolveRealPath(FileSystemEntry&, FileSystemEntry&) override { return false; }
    bool Lock(FileSystemEntry&, FileLockOperation) override { return false; }
    bool Touch(FileSystemEntry&) override { return false; }
    bool GetLocalFileSystemName(FileSystemEntry&, core::string&, uint64_t&, uint64_t&) override { return false; }

private:
    struct Node
    {
        ~Node() { SetData(nullptr); }
        void SetData(MemoryData* newData)
        {
            if (data)
                data->Release();
            data = newData;
        }

        MemoryData* data = nullptr; // null for a directory
        DateTime lastModified;
        uint32_t attributes = 0;
        bool isWritten = false;   // somebody has it open for writing
        bool sharesData = false;  // with a copy: the next writer takes one of its own
        core::string displayName; // as it was first written
    };
    using Nodes = std::map<core::string, Node, std::less<>>;

    core::string_ref StripPrefix(core::string_ref path) const;
    core::string ToKey(core::string_ref path) const;
    Node* Find(core::string_ref path);
    Node& GetOrCreateFile(core::string_ref path);
    std::ranges::subrange<Nodes::iterator> GetContents(const core::string& directoryKey);

    core::string m_Prefix; // without a slash at its end

    Mutex m_Mutex; // guards the nodes; not held while bytes are read or written
    Nodes m_Nodes; // by the path without the prefix, in lower case
};
