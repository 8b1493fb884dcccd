/*
 * Opens, seeks, reads and closes engine files for callers that need the bytes at once; a File from
 * OpenFile is the caller's until CloseFile deletes it.
 */
#include "Modules/VirtualTexturing/Kit/VTPlatform.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Files/File.h"

File* VTPlatform::OpenFile(const char* path)
{
    FileSystemEntry entry(path);
    if (!entry.Exists())
        return nullptr;
    auto* const file = NewWithLabel<File>(kMemVirtualTexturing);
    if (file->Open(entry, kFileModeRead))
        return file;
    DeleteWithLabel(file, kMemVirtualTexturing);
    return nullptr;
}

void VTPlatform::CloseFile(File* file)
{
    DeleteWithLabel(file, kMemVirtualTexturing);
}

bool VTPlatform::SeekFile(File* file, uint64_t position)
{
    // Seek takes a signed offset, so positions from 2^63 up, which would turn negative, are
    // refused.
    return int64_t(position) >= 0 && file->Seek(int64_t(position), kSeekBegin);
}

bool VTPlatform::ReadFile(File* file, void* buffer, uint32_t size)
{
    uint64_t bytesRead = 0;
    return size == 0 || (file->Read(size, buffer, bytesRead) && bytesRead == size);
}
