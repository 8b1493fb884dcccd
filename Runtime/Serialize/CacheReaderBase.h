#pragma once

#include "Runtime/Core/String.h"

#include <cstdint>

/// A source of bytes in blocks of one size; the last one may be shorter. CachedReader makes a stream of it.
///
/// One reader at a time, with one block locked.
class CacheReaderBase
{
public:
    virtual ~CacheReaderBase() = default;

    /// Copies without using the blocks. Returns false when not all bytes could be had; the missing ones are 0.
    virtual bool DirectRead(void* destination, uint64_t position, uint64_t size) = 0;

    /// Makes the block's bytes available until it is unlocked. Returns false when they could not be had; the missing
    /// ones are 0.
    virtual bool LockCacheBlock(uint64_t block, uint8_t*& start, uint8_t*& end) = 0;
    virtual void UnlockCacheBlock(uint64_t block) = 0;

    virtual uint64_t GetCacheSize() const = 0; ///< the size of a block, a multiple of 4
    virtual core::string GetPathName() const = 0;
    virtual uint64_t GetFileLength() const = 0;

    /// The whole source as one block of memory, for those that are memory.
    virtual uint8_t* GetAddressOfMemory();
};

/// Copies bytes out of a source block by block. What lies behind its end stays as it was in the destination.
void ReadFromCacheBlocks(CacheReaderBase& source, void* destination, uint64_t position, uint64_t size);

/// A sink of bytes in blocks. CachedWriter makes a stream of it.
class CacheWriterBase
{
public:
    virtual ~CacheWriterBase() = default;

    /// The sink keeps exactly so many bytes.
    virtual bool CompleteWriting(uint64_t size) = 0;

    virtual void LockCacheBlock(uint64_t block, uint8_t*& start, uint8_t*& end) = 0;
    virtual void UnlockCacheBlock(uint64_t block) = 0;

    /// Makes the locked block larger, which may move it. Sinks with fixed blocks do nothing.
    virtual void ExtendCacheBlock(uint64_t block, uint8_t*& start, uint8_t*& end, uint64_t extraSize) {}

    virtual uint64_t GetCacheSize() const = 0;
    virtual core::string GetPathName() const = 0;
    virtual uint8_t* GetAddressOfMemory();
};
