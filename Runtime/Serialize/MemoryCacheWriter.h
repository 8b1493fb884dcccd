/*
 * Lets a writer fill the array's memory directly. While writing goes on, the array's size covers
 * spare room too, so it says nothing about the bytes written until CompleteWriting cuts it.
 */
#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Serialize/CacheReaderBase.h"

/// Writes into an array that grows: one block holds everything.
class MemoryCacheWriter : public CacheWriterBase
{
public:
    explicit MemoryCacheWriter(dynamic_array<uint8_t>& data) : m_Data(data) {}

    bool CompleteWriting(uint64_t size) override
    {
        m_Data.resize_uninitialized(size);
        // Up to an eighth of spare room is tolerated to save a reallocation: for 800 bytes, a
        // capacity of 900 stays.
        if (m_Data.capacity() > size + size / 8)
            m_Data.shrink_to_fit();
        return true;
    }
    void LockCacheBlock(uint64_t, uint8_t*& start, uint8_t*& end) override
    {
        start = m_Data.begin();
        end = m_Data.end();
    }
    void UnlockCacheBlock(uint64_t) override {}
    void ExtendCacheBlock(uint64_t block, uint8_t*& start, uint8_t*& end, uint64_t extraSize) override
    {
        m_Data.reserve(m_Data.size() + extraSize, false);
        // The size takes in the whole capacity, so the block offers all there is. Growing may move
        // the bytes, hence the new lock.
        m_Data.resize_uninitialized(m_Data.capacity());
        LockCacheBlock(block, start, end);
    }
    uint64_t GetCacheSize() const override { return 256; }
    core::string GetPathName() const override { return core::string("MemoryStream"); }
    uint8_t* GetAddressOfMemory() override { return m_Data.begin(); }

private:
    dynamic_array<uint8_t>& m_Data;
};
