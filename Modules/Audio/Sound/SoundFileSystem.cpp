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

SoundKit::Result OpenFile(const char* name, uint32_t* size, void** handle)
{
    FileSystemEntry entry(name);
    File file;
    if (!file.Open(entry, kFileModeRead))
        return SoundKit::kFileNotFound;
    const uint64_t length = file.GetSize();
    if (!file.Close() || length > UINT32_MAX)
        return SoundKit::kBadFile;
    *size = uint32_t(length);
    *handle = NewWithLabel<FMODFileHandle>(kMemAudio, FMODFileHandle{entry.Path(), length, 0});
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

SoundKit::Result SeekFile(void* handle, uint32_t position)
{
    if (!handle)
        return SoundKit::kInternalError;
    static_cast<FMODFileHandle*>(handle)->position = position;
    return SoundKit::kOk;
}
} // namespace

const SoundKit::FileFunctions kSoundFileFunctions = {&OpenFile, &CloseFile, &ReadFile, &SeekFile};
