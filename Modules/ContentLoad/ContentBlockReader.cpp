/*
 * Moves a fixed set of blocks in a circle: ReadAhead gives a free block the next piece of the
 * first file, Complete passes it to the file's receiver, and ReleaseBlock brings it back. New
 * files and released blocks both lead to ReadAhead, so reading goes on as soon as there is work
 * and memory for it.
 */
#include "Modules/ContentLoad/ContentBlockReader.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Files/AsyncReadManager.h"

#include <algorithm>
#include <cstring>

static constexpr uint64_t kBufferAlignment = 1024;

ContentBlockReader::ContentBlockReader(uint32_t blockCount, uint32_t blockSize) : m_BlockSize(blockSize)
{
    for (uint32_t i = 0; i < blockCount; ++i)
    {
        ContentReadBlock* block = NewWithLabel<ContentReadBlock>(kMemFile);
        block->data = static_cast<uint8_t*>(AllocateWithLabel(blockSize, kBufferAlignment, kMemFile));
        block->command.buffer = block->data;
        block->reader = this;
        block->command.userData = block;
        block->command.callback = [](AsyncReadCommand& command, ReadStatus status)
        {
            auto& completed = *static_cast<ContentReadBlock*>(command.userData);
            completed.reader->Complete(completed, status);
        };
        m_Blocks.push_back(block);
    }
    m_FreeBlocks = m_Blocks;
}

ContentBlockReader::~ContentBlockReader()
{
    for (ContentReadBlock* block : m_Blocks)
    {
        FreeWithLabel(block->data, kMemFile);
        DeleteWithLabel(block, kMemFile);
    }
}

void ContentBlockReader::RequestFile(ContentFileReadRequest& request)
{
    Mutex::AutoLock lock(m_Mutex);
    m_Requests.push_back(&request);
    ReadAhead();
}

void ContentBlockReader::ReleaseBlock(ContentReadBlock& block)
{
    Mutex::AutoLock lock(m_Mutex);
    m_FreeBlocks.push_back(&block);
    ReadAhead();
}

bool ContentBlockReader::StopReading(ContentFileReadRequest& request)
{
    Mutex::AutoLock lock(m_Mutex);
    erase(m_Requests, &request);
    // This makes the file look fully asked for, so that Complete marks the last pending block as
    // the last one.
    request.nextOffset = request.fileSize;
    return request.pendingBlocks == 0;
}

/// The caller holds m_Mutex.
void ContentBlockReader::ReadAhead()
{
    while (!m_Requests.empty() && !m_FreeBlocks.empty())
    {
        ContentFileReadRequest& request = *m_Requests.front();
        ContentReadBlock& block = *m_FreeBlocks.back();
        m_FreeBlocks.pop_back();
        block.request = &request;
        block.offset = request.nextOffset;
        // With blocks of 1000 bytes, a file of 2500 is read as 1000, 1000 and 500.
        block.size = uint32_t(std::min<uint64_t>(m_BlockSize, request.fileSize - request.nextOffset));
        block.command.path = request.path;
        block.command.offset = block.offset;
        block.command.size = block.size;
        block.command.bytesRead = 0;

        ++request.pendingBlocks;
        request.nextOffset += block.size;
        // The file leaves the queue once its last piece is asked for, so the next file can start
        // while those pieces are still being read.
        if (request.nextOffset == request.fileSize)
            m_Requests.erase(m_Requests.begin());
        GetAsyncReadManager().Request(block.command);
    }
}

/// Called on the reading thread, in the order of the requests.
void ContentBlockReader::Complete(ContentReadBlock& block, ReadStatus status)
{
    const uint64_t bytesRead = block.command.bytesRead;
    block.isComplete = status == kReadComplete && bytesRead == block.size;
    if (!block.isComplete)
        memset(block.data + bytesRead, 0, block.size - bytesRead);

    // In one step. Otherwise StopReading could say that no more blocks will come, and then this one would.
    Mutex::AutoLock lock(m_Mutex);
    ContentFileReadRequest& request = *block.request;
    // Both conditions are needed: while the receiver holds all blocks, nothing is pending although
    // the file has more to come.
    const bool isLast = --request.pendingBlocks == 0 && request.nextOffset == request.fileSize;
    // m_Mutex is held during this call. A receiver that takes a lock of its own must not hold that
    // lock when it calls the reader, or two threads could wait for each other.
    request.receive(request.userData, block, isLast);
}
