#include "Runtime/Shaders/Serialize/ShaderBlobStore.h"

#include "GameData/ByteWriter.h"
#include "GameData/Compression.h"
#include "Runtime/Core/BootConfigData.h"

#include <gtest/gtest.h>

#include <initializer_list>
#include <random>
#include <string>
#include <thread>
#include <vector>

namespace
{
std::string Words(std::initializer_list<uint32_t> words)
{
    GameData::ByteWriter writer;
    for (const uint32_t word : words)
        writer.U32(word);
    return writer.Bytes();
}

StoredShaderPrograms MakePrograms(const std::vector<std::string>& chunks)
{
    StoredShaderPrograms programs;
    programs.platforms = {15};
    auto& offsets = programs.offsets.emplace_back();
    auto& compressedLengths = programs.compressedLengths.emplace_back();
    auto& decompressedLengths = programs.decompressedLengths.emplace_back();
    for (const std::string& chunk : chunks)
    {
        const std::string compressed = GameData::CompressLZ4(chunk);
        offsets.push_back(uint32_t(programs.compressedBlob.size()));
        compressedLengths.push_back(uint32_t(compressed.size()));
        decompressedLengths.push_back(uint32_t(chunk.size()));
        for (const char byte : compressed)
            programs.compressedBlob.push_back(uint8_t(byte));
    }
    return programs;
}

struct Store
{
    Store(StoredShaderPrograms programs, int32_t version = 3, uint32_t chunksPerStage = 0)
        : store(ShaderBlobStore::Create(programs, version, chunksPerStage, kMemShader))
    {
    }
    ~Store() { DeleteWithLabel(store, kMemShader); }

    /// "none" when there is no such record.
    std::string Read(uint32_t index) const
    {
        const ShaderBlobStore::Record record = store->AcquireRecord(index);
        return record ? std::string(record.begin(), record.end()) : "none";
    }

    ShaderBlobStore* const store;
};
} // namespace

TEST(ShaderBlobStoreTest, RecordsLieInsideTheirChunk)
{
    // The table promises more entries than it has.
    const std::string table = Words({1000, 76, 4, 0, 1, 3, 1, 78, 4, 0, 16, 0xFFFFFFF8, 0, 0, 1, 9, 0xFFFFFFFF, 2, 1});
    const Store store(MakePrograms({table + "last", "second"}));
    const char* const expected[] = {"last", "eco", "none", "none", "none", "none", "none", "none"};
    for (uint32_t i = 0; i < std::size(expected); ++i)
        EXPECT_EQ(store.Read(i), expected[i]) << i;
    EXPECT_EQ(store.Read(0xFFFFFFFF), "none");
    EXPECT_TRUE(store.store->IsResident());
    EXPECT_EQ(store.store->GetPlatform(), 15u);

    const Store old(MakePrograms({Words({1, 12, 3}) + "old"}), 1);
    EXPECT_EQ(old.Read(0), "old");
    EXPECT_EQ(old.Read(1), "none");
}

TEST(ShaderBlobStoreTest, DamagedChunksHaveNoRecords)
{
    const auto make = [] { return MakePrograms({Words({2, 28, 4, 0, 0, 4, 1}) + "here", "gone"}); };
    for (uint32_t limit : {0, 1})
    {
        SCOPED_TRACE(limit);
        StoredShaderPrograms programs = make();
        programs.compressedBlob.pop_back();
        const Store store(std::move(programs), 3, limit);
        EXPECT_EQ(store.Read(0), "here");
        EXPECT_EQ(store.Read(1), "none");
    }
    StoredShaderPrograms programs = make();
    programs.decompressedLengths[0][0] = 0xFFFFFFFF;
    EXPECT_EQ(Store(std::move(programs)).Read(0), "none");
    programs = make();
    programs.offsets.clear();
    EXPECT_EQ(Store(std::move(programs)).store, nullptr);
}

TEST(ShaderBlobStoreTest, ScriptsSetTheLimitBeforeTheStartDoes)
{
    BootConfig::GetGlobalData()->Parse(nullptr, 0, "max-chunks-per-shader=4");
    EXPECT_EQ(ShaderBlobStore::GetChunksPerStage(), 4u);
    ShaderBlobStore::SetMaximumChunksOverride(0);
    EXPECT_EQ(ShaderBlobStore::GetChunksPerStage(), 0u);
    ShaderBlobStore::SetMaximumChunksOverride(-1);
    BootConfig::GetGlobalData()->Parse(nullptr, 0, "");
}

TEST(ShaderBlobStoreTest, KeepsFewChunksForManyThreads)
{
    constexpr uint32_t kChunks = 4;
    std::vector<std::string> chunks = {Words({kChunks, 0, 1000, 1, 0, 1000, 2, 0, 1000, 3, 0, 1000, 4})};
    for (uint32_t i = 0; i < kChunks; ++i)
        chunks.emplace_back(1000, char('a' + i));
    const Store store(MakePrograms(chunks), 3, 1);
    EXPECT_FALSE(store.store->IsResident());

    const auto read = [&](uint32_t seed)
    {
        std::mt19937 random(seed);
        for (int i = 0; i < 300; ++i)
        {
            const uint32_t first = random() % kChunks, second = random() % kChunks;
            const ShaderBlobStore::Record held = store.store->AcquireRecord(first);
            EXPECT_EQ(store.Read(second), chunks[second + 1]);
            EXPECT_EQ(std::string(held.begin(), held.end()), chunks[first + 1]);
        }
    };
    std::vector<std::thread> threads;
    for (uint32_t i = 0; i < 4; ++i)
        threads.emplace_back(read, i);
    for (std::thread& thread : threads)
        thread.join();
}
