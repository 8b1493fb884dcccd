#include "Modules/Audio/Sound/SoundFileSystem.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Files/AsyncReadManager.h"
#include "Runtime/Files/File.h"

#include <algorithm>

namespace
{
/// A file that the kit has open.
struct FMODFileHandle
{
    core::string path;
    uint64_t size;
    uint64_t position;
};

SoundKit::Result OpenFile(const char* name, uint64_t* size, void** handle)
{
    FileSystemEntry entry(name);
    File file;
    if (!file.Open(entry, kFileModeRead))
        return SoundKit::kFileNotFound;
    *size = file.GetSize();
    if (!file.Close())
        return SoundKit::kBadFile;
    *handle = NewWithLabel<FMODFileHandle>(kMemAudio, FMODFileHandle{entry.Path(), *size, 0});
    return SoundKit::kOk;
}

SoundKit::Result CloseFile(void* handle)
{
    if (!handle)
        return SoundKit::kInternalError;
    DeleteWithLabel(static_cast<FMODFileHandle*>(handle), kMemAudio);
    return SoundKit::kOk;
}

SoundKit::Result ReadFile(void* handle, void* buffer, uint32_t size, uint32_t* bytesRead)
{
    if (!handle)
        return SoundKit::kInternalError;
    auto& file = *static_cast<FMODFileHandle*>(handle);
    const uint64_t left = file.size - std::min(file.position, file.size);
    AsyncReadCommand command;
    command.path = file.path;
    command.buffer = buffer;
    command.offset = file.position;
    command.size = std::min<uint64_t>(size, left);
    if (command.size > 0)
        GetAsyncReadManager().SyncRequest(command);
    if (command.size > 0 && command.status != kReadComplete)
        return SoundKit::kBadFile;
    *bytesRead = uint32_t(command.size);
    file.position += command.size;
    return size < left ? SoundKit::kOk : SoundKit::kEndOfFile;
}

SoundKit::Result SeekFile(void* handle, uint64_t position)
{
    if (!handle)
        return SoundKit::kInternalError;
    static_cast<FMODFileHandle*>(handle)->position = position;
    return SoundKit::kOk;
}
} // namespace

const SoundKit::FileFunctions kSoundFileFunctions = {&OpenFile, &CloseFile, &ReadFile, &SeekFile};
