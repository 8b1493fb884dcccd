#pragma once

#include <cstdint>

class File;

/// These read files that the tile kit needs at once, through the engine's file system.
namespace VTPlatform
{
/// Returns null if the file can't be read.
File* OpenFile(const char* path);
void CloseFile(File* file);
bool SeekFile(File* file, uint64_t position);
/// Returns false unless all bytes are there.
bool ReadFile(File* file, void* buffer, uint32_t size);
} // namespace VTPlatform
