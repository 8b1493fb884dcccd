/*
 * Binds a path to the backend that serves it and forwards questions and operations there. Set
 * normalises the path, looks up the handler and lets it register itself in the entry; after that
 * the handler answers for the path and the accessor for its contents. Rebinding goes through
 * Release first, so the old handler is told before its pointer is dropped.
 */
#include "Runtime/Files/FileSystemEntry.h"

#include "Runtime/Files/File.h"
#include "Runtime/Files/VirtualFileSystem.h"

#include <algorithm>
#include <cstring>

FileSystemEntry::~FileSystemEntry()
{
    Release();
}

FileSystemEntry& FileSystemEntry::operator=(const FileSystemEntry& other)
{
    // Without this check Release would clear the handler that is about to be copied, and the entry
    // would lose its binding.
    if (this == &other)
        return *this;
    Release();
    // Copies the used part and its closing zero only: 7 bytes for "level0", not the whole 1040.
    memcpy(m_Path, other.m_Path, strlen(other.m_Path) + 1);
    handler = other.handler;
    accessor = other.accessor;
    openHandle = nullptr;
    error = kFileErrorNone;
    if (handler)
        handler->Register(*this);
    return *this;
}

// Does not close or clear openHandle; the callers reset that themselves.
void FileSystemEntry::Release()
{
    if (handler)
        handler->Release(*this);
    handler = nullptr;
    accessor = nullptr;
}

void FileSystemEntry::Set(core::string_ref path)
{
    VirtualFileSystem* fileSystem = GetFileSystem();
    if (fileSystem && !path.empty() && !path.starts_with("/") && !fileSystem->IsAbsolutePath(path))
    {
        const core::string resolved = fileSystem->ToAbsolutePath(path);
        Set(resolved, fileSystem->GetHandlerForPath(resolved));
        // The entry has to be bound to the resolved path before it can be asked. After a miss, the
        // Set below releases that binding and starts over with the path as given.
        if (Exists())
            return;
    }
    Set(path, fileSystem ? fileSystem->GetHandlerForPath(path) : nullptr);
}

void FileSystemEntry::Set(core::string_ref path, FileSystemHandler* newHandler)
{
    Release();
    openHandle = nullptr;
    error = kFileErrorNone;

    // One byte is kept for the closing zero. A path of 2000 bytes is cut to 1039, so the length
    // comparison below fails and no handler is registered.
    const size_t length = std::min<size_t>(path.size(), kPathCapacity - 1);
    std::replace_copy(path.data(), path.data() + length, m_Path, '\\', '/');
    m_Path[length] = '\0';

    // A path that is cut, here or by a zero in it, names another file, which must not be touched.
    if (newHandler && strlen(m_Path) == path.size())
        newHandler->Register(*this);
}

// The handler stays null, so Exists and IsFile answer false while GetSize still works through the
// accessor.
void FileSystemEntry::SetAccessor(FileAccessor* accessorOfStream)
{
    Release();
    openHandle = nullptr;
    error = kFileErrorNone;
    m_Path[0] = '\0';
    accessor = accessorOfStream;
}

bool FileSystemEntry::Exists()
{
    return handler && handler->Exists(*this);
}

bool FileSystemEntry::IsDirectory()
{
    return handler && handler->IsDirectory(*this);
}

bool FileSystemEntry::IsFile()
{
    return handler && handler->IsFile(*this);
}

bool FileSystemEntry::IsSymLink()
{
    return handler && handler->IsSymLink(*this);
}

bool FileSystemEntry::IsLocked()
{
    return handler && handler->IsLocked(*this);
}

uint64_t FileSystemEntry::GetSize()
{
    return accessor ? accessor->GetSize(*this) : 0;
}

DateTime FileSystemEntry::GetLastModified()
{
    return handler ? handler->GetLastModified(*this) : DateTime();
}

bool FileSystemEntry::CreateFile()
{
    return handler && handler->CreateFile(*this);
}

bool FileSystemEntry::CreateDirectory()
{
    return handler && handler->CreateDirectory(*this);
}

bool FileSystemEntry::Delete(bool recursive)
{
    return handler && handler->Delete(*this, recursive);
}

bool FileSystemEntry::Move(FileSystemEntry& destination)
{
    // Set in advance, so that a move between two backends fails with this reason without the
    // handler being called.
    error = kFileErrorCrossDevice;
    return handler && handler == destination.handler && handler->Move(*this, destination);
}

bool FileSystemEntry::SetAttributes(uint32_t mask, uint32_t values)
{
    return handler && handler->SetAttributes(*this, mask, values);
}

bool FileSystemEntry::ResolveRealPath(FileSystemEntry& resolved)
{
    return handler && handler->ResolveRealPath(*this, resolved);
}

bool FileSystemEntry::GetLocalFileSystemName(core::string& path, uint64_t& offset, uint64_t& size)
{
    return handler && handler->GetLocalFileSystemName(*this, path, offset, size);
}

bool FileSystemEntry::Lock(FileLockOperation operation, File* lockedFile)
{
    if (!handler || !handler->Lock(*this, operation))
        return false;
    if (lockedFile)
    {
        lockedFile->Close();
        // Assignment leaves the open handle behind, so it is moved over separately and then
        // cleared here. Just one of the two may own it, or the file would be closed twice.
        lockedFile->m_Entry = *this;
        lockedFile->m_Entry.openHandle = openHandle;
        lockedFile->m_Opened = lockedFile->m_IsOpen = true;
        openHandle = nullptr;
    }
    return true;
}
