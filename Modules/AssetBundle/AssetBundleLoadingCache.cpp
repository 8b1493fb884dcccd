/*
 * Serves reads of serialized files from one shared pool of equally large blocks. A Reader locks a
 * block by its index in the file; on a miss, TakeBlock finds or makes one, and DirectRead fills
 * it. A block that holds data stands in two lists, its file's and the common one, both sorted by
 * last use. The pool owns the blocks, readers only point to them. There is no lock in here for
 * reading: callers hold the persistent manager's.
 */
#include "Modules/AssetBundle/AssetBundleLoadingCache.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Files/AsyncReadManager.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/PersistentManager.h"

#include <algorithm>
#include <atomic>
#include <cstring>

namespace
{
class Reader;

struct Block
{
    ListNode<Block> recentlyUsed{this};       // by any file
    ListNode<Block> recentlyUsedByFile{this}; // both lists end with the latest
    Reader* reader = nullptr;                 // null: holds nothing that anybody wants
    uint64_t index = 0;                       // in the file
    uint32_t lockCount = 0;
    bool isComplete = false; // all its bytes could be read
    alignas(16) uint8_t bytes[AssetBundleLoadingCache::kBlockSize];
};
using BlockList = IntrusiveList<Block>;

/// Reads one file.
class Reader final : public CacheReaderBase
{
public:
    explicit Reader(core::string_ref path);
    ~Reader() override;

    bool DirectRead(void* destination, uint64_t position, uint64_t size) override;
    bool LockCacheBlock(uint64_t index, uint8_t*& start, uint8_t*& end) override;
    void UnlockCacheBlock(uint64_t index) override;
    uint64_t GetCacheSize() const override { return AssetBundleLoadingCache::kBlockSize; }
    core::string GetPathName() const override { return m_Path; }
    uint64_t GetFileLength() const override { return m_FileSize; }

    core::hash_map<uint64_t, Block*> blocks{kMemSerialization}; // by index
    BlockList recentlyUsed;

private:
    core::string m_Path;
    uint64_t m_FileSize;
    AsyncReadCommand m_Command;
};

std::atomic<uint32_t> s_BlockCount{AssetBundleLoadingCache::kDefaultBlockCount};
std::atomic<uint32_t> s_MaxBlocksPerFile{AssetBundleLoadingCache::kDefaultMaxBlocksPerFile};
uint32_t s_ReaderCount;
dynamic_array<std::unique_ptr<Block>> s_Blocks(kMemSerialization);
BlockList s_RecentlyUsed;

// Unties block and file on both sides, so that neither points to the other. The block keeps its
// place in s_RecentlyUsed, where TakeBlock can still find it.
void Forget(Block& block)
{
    if (block.reader)
        block.reader->blocks.erase(block.index);
    block.reader = nullptr;
    block.recentlyUsedByFile.Unlink();
}

/// While an object is read, another one may be: what is locked stays.
Block* FindLongestUnused(const BlockList& list)
{
    for (Block& block : list)
        if (block.lockCount == 0)
            return &block;
    return nullptr;
}

// Reuses a block of the same file once that is at its limit, then any unlocked one if the pool is
// full. If there is none, the pool grows beyond its limit instead of failing: with the defaults, a
// 147th block is made while 146 are locked.
Block& TakeBlock(const Reader& reader)
{
    Block* block = reader.blocks.size() >= s_MaxBlocksPerFile ? FindLongestUnused(reader.recentlyUsed) : nullptr;
    if (!block && s_Blocks.size() >= s_BlockCount)
        block = FindLongestUnused(s_RecentlyUsed);
    if (!block)
        return *s_Blocks.emplace_back(std::make_unique<Block>());
    Forget(*block);
    return *block;
}
} // namespace

// --- Reading ---

Reader::Reader(core::string_ref path)
    : m_Path(ResolvePath(path), kMemSerialization), m_FileSize(::GetFileLength(m_Path))
{
    m_Command.path = m_Path;
    ++s_ReaderCount;
}

Reader::~Reader()
{
    // Forget unlinks the block from this list, which ends the loop. At the front of the common
    // list, it is taken before blocks that open files may still want.
    while (Block* block = recentlyUsed.GetFirst())
    {
        Forget(*block);
        s_RecentlyUsed.PushFront(block->recentlyUsed);
    }
    --s_ReaderCount;
}

bool Reader::DirectRead(void* destination, uint64_t position, uint64_t size)
{
    if (position > m_FileSize || m_FileSize - position < size)
        LogError("m_FileSize - position < size");
    m_Command.buffer = destination;
    m_Command.offset = position;
    m_Command.size = size;
    m_Command.bytesRead = 0;
    GetAsyncReadManager().SyncRequest(m_Command);
    const uint64_t bytesRead = m_Command.bytesRead;
    // A reused block still has another read's bytes; what could not be read becomes zero instead.
    std::memset(static_cast<uint8_t*>(destination) + bytesRead, 0, size - bytesRead);
    return bytesRead == size;
}

bool Reader::LockCacheBlock(uint64_t index, uint8_t*& start, uint8_t*& end)
{
    const auto found = blocks.find(index);
    Block& block = found != blocks.end() ? *found->second : TakeBlock(*this);
    const uint64_t position = index * GetCacheSize();
    // The last block is shorter: in a file of 10000 bytes, block 1 starts at 7168 and has 2832
    // bytes. Block 2 would start past the end, so it is empty and counts as complete.
    const uint64_t size = position < m_FileSize ? std::min(GetCacheSize(), m_FileSize - position) : 0;
    if (found == blocks.end())
    {
        block.isComplete = size == 0 || DirectRead(block.bytes, position, size);
        block.reader = this;
        block.index = index;
        blocks.insert(index, &block);
    }
    // A hit moves the block, too, which keeps both lists sorted by last use.
    recentlyUsed.PushBack(block.recentlyUsedByFile);
    s_RecentlyUsed.PushBack(block.recentlyUsed);
    ++block.lockCount;
    start = block.bytes;
    end = start + size;
    return block.isComplete;
}

void Reader::UnlockCacheBlock(uint64_t index)
{
    const auto found = blocks.find(index);
    if (found == blocks.end())
        return;
    Block& block = *found->second;
    if (--block.lockCount == 0 && !block.isComplete)
        Forget(block); // the next attempt may succeed
}

std::unique_ptr<CacheReaderBase> AssetBundleLoadingCache::CreateReader(core::string_ref path)
{
    return std::make_unique<Reader>(path);
}

// --- Settings ---

uint32_t AssetBundleLoadingCache::GetBlockCount()
{
    return s_BlockCount;
}

void AssetBundleLoadingCache::SetBlockCount(uint32_t count)
{
    if (s_BlockCount.exchange(count) == count)
        return;
    // Readers use the blocks under this lock, so none is reading into a block that is freed here.
    // Locked blocks survive, even beyond the new count.
    LoadingTurn::AutoLock turn(GetPersistentManager()->GetLoadingTurn());
    erase_if(s_Blocks,
             [](const std::unique_ptr<Block>& block)
             {
                 if (block->lockCount > 0)
                     return false;
                 Forget(*block);
                 return true;
             });
}

uint32_t AssetBundleLoadingCache::GetMaxBlocksPerFile()
{
    return s_MaxBlocksPerFile;
}

void AssetBundleLoadingCache::SetMaxBlocksPerFile(uint32_t count)
{
    // A file above the new limit gives up nothing at once; from its next miss on, it reuses its
    // own blocks.
    s_MaxBlocksPerFile = count;
}

void AssetBundleLoadingCache::Destroy()
{
    // Readers that are still alive must not keep pointers to freed blocks.
    for (const std::unique_ptr<Block>& block : s_Blocks)
        Forget(*block);
    s_Blocks.clear_dealloc();
    s_BlockCount = kDefaultBlockCount;
    s_MaxBlocksPerFile = kDefaultMaxBlocksPerFile;
    if (s_ReaderCount > 0)
        LogWarning("Deallocated serialized file cache memory but there are still active readers. This can occur when "
                   "there are Assetbundles that are still loaded.");
}
