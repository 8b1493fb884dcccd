/*
 * Supplies the behaviour that file system backends share unless they override it, and the name
 * filter for directory listings. Positioned access is put together from the backend's own Seek,
 * Read and Write, while the path helpers work on the text alone.
 */
#include "Runtime/Files/FileSystemHandler.h"

#include "Runtime/Core/StringCompare.h"

#include <cstring>

bool FileAccessor::ReadAt(FileSystemEntry& entry, uint64_t position, uint64_t size, void* buffer, uint64_t& bytesRead,
                          uint32_t flags)
{
    // Moves the file position as a side effect. If the seek fails, bytesRead is left unwritten.
    return Seek(entry, position, kSeekBegin) && Read(entry, size, buffer, bytesRead, flags);
}

bool FileAccessor::WriteAt(FileSystemEntry& entry, uint64_t position, uint64_t size, const void* data,
                           uint64_t& bytesWritten)
{
    return Seek(entry, position, kSeekBegin) && Write(entry, size, data, bytesWritten);
}

void FileSystemHandler::Register(FileSystemEntry& entry)
{
    entry.handler = this;
    entry.accessor = this;
}

bool FileSystemHandler::GetParentDirectory(const char* path, core::string& parent)
{
    size_t length = strlen(path);
    const auto isSeparator = [](char c) { return c == '/' || c == '\\'; };
    // Trailing separators go first, then the last name: "a/b/" gives "a". A bare "b" has no parent
    // and fails, while "/b" succeeds with an empty one.
    while (length > 0 && isSeparator(path[length - 1]))
        --length;
    while (length > 0 && !isSeparator(path[length - 1]))
        --length;
    if (length == 0)
        return false;

    parent.assign(path, length - 1);
    for (char& c : parent)
        if (c == '\\')
            c = '/';
    return true;
}

const char* FileSystemHandler::GetFileName(const char* path)
{
    const char* separator = strrchr(path, '/');
    // Backslashes count only when the path has no slash at all.
    if (!separator)
        separator = strrchr(path, '\\');
    return separator ? separator + 1 : path;
}

bool FileSystemHandler::DeleteAll(FileSystemEntry& entry)
{
    Delete(entry, true);
    return true;
}

bool FileSystemHandler::GetLocalFileSystemName(FileSystemEntry& entry, core::string& path, uint64_t& offset,
                                               uint64_t& size)
{
    // On failure the three outputs keep their old values.
    if (!Exists(entry))
        return false;
    path = entry.Path();
    offset = 0;
    size = GetSize(entry);
    return true;
}

bool IsFilteredFromEnumeration(core::string_ref name, bool isDirectory, bool isHidden, uint32_t flags)
{
    if (name.empty())
        return false;
    // Kind and visibility select a single flag to test, so a hidden folder is checked against
    // kSkipHiddenDirectories alone.
    const uint32_t skipped = isDirectory ? (isHidden ? kSkipHiddenDirectories : kSkipVisibleDirectories)
                                         : (isHidden ? kSkipHiddenFiles : kSkipVisibleFiles);
    if (flags & skipped)
        return true;
    if (flags & kSkipWorkingFiles &&
        (name[0] == '.' || name[name.size() - 1] == '~' || core::EqualsIgnoringCase(name, "cvs")))
        return true;
    // A folder named "x.tmp" is kept; this rule is for files.
    return flags & kSkipTemporaryFiles && !isDirectory && core::EndsWithCaseInsensitive(name, ".tmp");
}
