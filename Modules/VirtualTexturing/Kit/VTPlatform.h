#pragma once

#include <cstdint>

class File;

/// How the tile kit reads what it needs at once: through the engine's file system.
namespace VTPlatform
{
/// Null when the file can't be read.
File* OpenFile(const char* path);
void CloseFile(File* file);
bool SeekFile(File* file, uint64_t position);
/// False unless all bytes are there.
bool ReadFile(File* file, void* buffer, uint32_t size);
} // namespace VTPlatform
