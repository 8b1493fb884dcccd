#pragma once

#include "Modules/VirtualTexturing/Kit/TileKit.h"

/// Gives the tile kit all its memory, under kMemVirtualTexturing. Any thread may use it.
class VTKitAllocator final : public TileKit::Allocator
{
public:
    void* Allocate(size_t size) override;
    void Free(void* memory) override;
    void* AllocateAligned(size_t size, uint32_t alignment) override;
    void FreeAligned(void* memory) override { Free(memory); }
};

/// Sends errors to the log, and everything else to the console. Any thread may use it.
class VTKitLogger final : public TileKit::Logger
{
public:
    void Error(uint32_t severity, const char* message, const TileKit::SourcePosition& position) override;
    void Warning(const char* message) override;
    void Info(const char* message) override;
};

/// Reads tiles on the engine's reading thread. A file's handle is its path: the reading thread keeps files open itself.
class VTKitReadCallbacks final : public TileKit::ReadCallbacks
{
public:
    bool ReadAsync(TileKit::ReadRequest& request) override;
    bool Poll(TileKit::ReadRequest& request) override;
    /// Returns true also if the file ends before the request does.
    bool ReadSync(TileKit::ReadRequest& request) override;
    bool Open(const char* path, void*& file) override;
    void Close(void* file) override;
    uint32_t GetBlockSize() override;
    uint32_t GetCommandStorageSize() override;
};

VTKitAllocator& GetVTKitAllocator();
VTKitLogger& GetVTKitLogger();
VTKitReadCallbacks& GetVTKitReadCallbacks();
