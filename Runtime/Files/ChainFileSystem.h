/*
 * Declares a handler that stands for a list of others. Children are added first, then the chain is
 * used like any single handler. Questions about paths and entries go through FindChild to the
 * children, while the calls that work on an opened file are answered here with fixed values,
 * because by then the file is served by the child that opened it.
 */
#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Files/FileSystemHandler.h"

/// Several handlers as one: the one that was added last is asked first. They stay their owners', and don't change once
/// the chain is in use.
class ChainFileSystem final : public FileSystemHandler
{
public:
    // The order of the calls is the order of precedence: after A and then B, B is asked before A.
    // The address is kept, so the handler must live as long as the chain is used.
    void AddChild(FileSystemHandler& handler) { m_Children.push_back(&handler); }

    // An entry that is opened belongs to the child that opened it, and no longer to the chain.
    bool Open(FileSystemEntry& entry, FileMode mode, uint32_t options) override;
    bool Read(FileSystemEntry&, uint64_t, void*, uint64_t&, uint32_t) override { return false; }
    bool Write(FileSystemEntry&, uint64_t, const void*, uint64_t&) override { return false; }
    // Succeeds because the chain holds nothing for an entry that would have to be released.
    bool Close(FileSystemEntry&) override { return true; }
    bool Seek(FileSystemEntry&, int64_t, FileSeekOrigin) override { return false; }
    uint64_t GetPosition(FileSystemEntry&) override { return 0; }
    bool SetLength(FileSystemEntry&, uint64_t) override { return false; }
    // Unlike the position, the size is looked up in a child, as it can be found without opening
    // the entry through the chain.
    uint64_t GetSize(FileSystemEntry& entry) override;

    bool OwnsPath(core::string_ref path) override;
    core::string ToAbsolutePath(core::string_ref path) override;
    bool IsAbsolutePath(core::string_ref path) override;
    const char* GetName() override { return "Chain"; }
    bool GetParentDirectory(const char* path, core::string& parent) override;
    const char* GetFileName(const char* path) override;
    bool IsDirectory(FileSystemEntry& entry) override;
    bool IsFile(FileSystemEntry& entry) override;
    bool IsHidden(FileSystemEntry& entry) override;
    bool IsSymLink(FileSystemEntry& entry) override;
    DateTime GetLastModified(FileSystemEntry& entry) override;
    bool IsLocked(FileSystemEntry& entry) override;
    bool SetAttributes(FileSystemEntry& entry, uint32_t mask, uint32_t values) override;
    bool CreateFile(FileSystemEntry& entry) override;
    bool CreateDirectory(FileSystemEntry& entry) override;
    bool Delete(FileSystemEntry& entry, bool recursive) override;
    bool ResolveRealPath(FileSystemEntry& entry, FileSystemEntry& resolved) override;
    bool Lock(FileSystemEntry& entry, FileLockOperation operation) override;
    bool Copy(FileSystemEntry& source, FileSystemEntry& destination) override;
    bool Move(FileSystemEntry& source, FileSystemEntry& destination) override;
    bool ExistsOfKind(FileSystemEntry& entry, uint32_t kind) override;
    bool GetLocalFileSystemName(FileSystemEntry& entry, core::string& path, uint64_t& offset, uint64_t& size) override;
    bool Enumerate(const char* directory, dynamic_array<FileEntryInfo>& found, bool recursive, uint64_t& totalSize,
                   uint32_t filterFlags) override;
    bool Touch(FileSystemEntry&) override { return false; }
    bool Exists(FileSystemEntry& entry) override;

private:
    // Defined in the .cpp file, so it can be used from there and not from other files.
    template <class Question>
    FileSystemHandler* FindChild(Question question);
    FileSystemHandler* FindOwner(FileSystemEntry& entry);

    // Oldest first, and walked from the back. The chain does not delete what the pointers lead to,
    // and takes no lock around the list.
    dynamic_array<FileSystemHandler*> m_Children;
};
