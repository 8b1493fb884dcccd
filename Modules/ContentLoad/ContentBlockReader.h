#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Files/AsyncReadCommand.h"
#include "Runtime/Threads/Mutex.h"

class ContentBlockReader;
struct ContentFileReadRequest;

/// A part of a file in memory.
struct ContentReadBlock
{
    uint8_t* data;
    uint64_t offset;
    uint32_t size;
    bool isComplete; ///< false: the file could not be read, and what is missing is filled with zeros

    uint64_t GetEnd() const { return offset + size; }

    // These belong to the reader.
    ContentBlockReader* reader;
    ContentFileReadRequest* request;
    AsyncReadCommand command;
};

/// A file to be read from front to back. The caller keeps it until the last block has come.
struct ContentFileReadRequest
{
    core::string path;
    uint64_t fileSize; ///< above 0

    /// Called on the reading thread, once for each block, which the receiver releases later.
    void (*receive)(void* userData, ContentReadBlock& block, bool isLast);
    void* userData;

    // These belong to the reader.
    uint64_t nextOffset = 0;
    uint32_t pendingBlocks = 0;
};

/// Reads content files in blocks, one file after the other, and as far ahead as there is memory. When all blocks are in
/// use, it goes on as soon as one is released. Any thread may call it.
class ContentBlockReader
{
public:
    ContentBlockReader(uint32_t blockCount, uint32_t blockSize);
    ContentBlockReader(const ContentBlockReader&) = delete;
    ~ContentBlockReader(); ///< call it when nothing is being read any more

    void RequestFile(ContentFileReadRequest& request);
    void ReleaseBlock(ContentReadBlock& block);

    /// Leaves out the rest of the file. Returns true when no more blocks will come; otherwise the last one is still
    /// being read.
    bool StopReading(ContentFileReadRequest& request);

    uint32_t GetBlockSize() const { return m_BlockSize; }
    uint64_t GetMemorySize() const { return uint64_t(m_BlockSize) * m_Blocks.size(); }

private:
    void ReadAhead();
    void Complete(ContentReadBlock& block, ReadStatus status);

    const uint32_t m_BlockSize;
    dynamic_array<ContentReadBlock*> m_Blocks{kMemFile};

    Mutex m_Mutex; // guards what follows, and what is the reader's in requests
    dynamic_array<ContentReadBlock*> m_FreeBlocks{kMemFile};
    dynamic_array<ContentFileReadRequest*> m_Requests{kMemFile}; // files with blocks that have not been asked for
};
