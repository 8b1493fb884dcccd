/*
 * Checks a CachedReader on top of a FileBlockCacheReader, and the latter alone, against a file
 * whose content is known. The fixture writes 100000 pseudo-random bytes to "data" and keeps them
 * in memory as the expected result. Its generator has the default seed, so a failing sequence of
 * reads comes again on the next run.
 */
#include "Runtime/Serialize/FileBlockCacheReader.h"
#include "Runtime/Files/AsyncReadManager.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Runtime/Serialize/CachedReader.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/TemporaryFileSystem.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace
{
class FileBlockCacheReaderTest : public testing::Test, protected TemporaryFileSystem
{
protected:
    FileBlockCacheReaderTest()
    {
        InitializeAsyncReadManager();
        for (uint8_t& byte : m_Bytes)
            byte = uint8_t(m_Random());
        WriteBytesToFile(m_Bytes.data(), m_Bytes.size(), "data");
    }
    ~FileBlockCacheReaderTest() override { CleanupAsyncReadManager(); }

    std::minstd_rand m_Random;
    std::vector<uint8_t> m_Bytes = std::vector<uint8_t>(100000);
};
} // namespace

TEST_F(FileBlockCacheReaderTest, GivesTheSameBytesInEveryOrder)
{
    for (const uint64_t blockSize : {256, 7168})
        for (const bool readAhead : {false, true})
        {
            SCOPED_TRACE(testing::Message() << blockSize << ' ' << readAhead);
            FileBlockCacheReader source(kMemTempAlloc, "data", blockSize, readAhead);
            CachedReader reader;
            reader.InitRead(source, 0, m_Bytes.size());
            uint64_t position = 0;
            for (int i = 0; i < 500; ++i)
            {
                // Every tenth size may span several blocks, up to 767 bytes for blocks of 256; the
                // others are at most 11 bytes. A size of 0 occurs too.
                const uint64_t size = m_Random() % (i % 10 == 0 ? 3 * blockSize : 12);
                switch (m_Random() % 8)
                {
                case 0:
                    reader.SetPosition(position = m_Random() % m_Bytes.size());
                    break;
                case 1:
                    reader.Align();
                    // Rounds up to a multiple of 4, as the reader should: 5 becomes 8, and 8
                    // stays. The file's length is itself such a multiple, so this cannot pass the
                    // end.
                    position = (position + 3) & ~uint64_t(3);
                    break;
                default:
                    // Starts over rather than read past the end, since the reader must not be out
                    // of bounds when the loop is done.
                    if (position + size > m_Bytes.size())
                        reader.SetPosition(position = 0);
                    std::vector<uint8_t> bytes(size);
                    reader.Read(bytes.data(), size);
                    ASSERT_TRUE(std::equal(bytes.begin(), bytes.end(), m_Bytes.begin() + position));
                    position += size;
                }
                ASSERT_EQ(reader.GetPosition(), position);
            }
            reader.SetPosition(m_Bytes.size());
            EXPECT_EQ(reader.End(), m_Bytes.size());
            EXPECT_FALSE(reader.IsOutOfBounds());
        }
}

TEST_F(FileBlockCacheReaderTest, BytesThatCannotBeReadAreZerosAndMarkTheReader)
{
    FileBlockCacheReader source(kMemTempAlloc, "data", 256, false);
    CachedReader reader;
    reader.InitRead(source, 0, m_Bytes.size());
    // The reader's range still ends at 100000, so the positions read below lie inside it although
    // the file now stops at 1000.
    WriteBytesToFile(m_Bytes.data(), 1000, "data"); // cut short meanwhile

    CapturedLog log;
    uint32_t value;
    // These are the last 4 bytes of the block from 512 to 767, which is still whole. The next read
    // starts at 768, in a block that the file no longer fills, and even its bytes before 1000 are
    // expected as zeros.
    reader.SetPosition(764);
    reader.Read(value);
    EXPECT_EQ(value, *reinterpret_cast<uint32_t*>(&m_Bytes[764]));
    for (int i = 0; i < 100; ++i)
    {
        reader.Read(value);
        EXPECT_EQ(value, 0u);
    }
    EXPECT_TRUE(reader.IsOutOfBounds());
    EXPECT_NE(log.GetText().find("data' is corrupted!"), std::string::npos);
}

TEST_F(FileBlockCacheReaderTest, ReadsWhatHasTakenTheFilesPlace)
{
    uint8_t first = 0;
    // The reader is a temporary, gone before the file is replaced. The second one opens the same
    // path and must not give bytes kept from the first.
    FileBlockCacheReader(kMemTempAlloc, "data", 256, false).DirectRead(&first, 0, 1);
    EXPECT_EQ(first, m_Bytes[0]);
    // Differs from the first byte in every case, as 255 wraps to 0.
    const uint8_t changed = uint8_t(first + 1);
    WriteBytesToFile(&changed, 1, "new");
    MoveFileReplacing("new", "data");
    FileBlockCacheReader(kMemTempAlloc, "data", 256, false).DirectRead(&first, 0, 1);
    EXPECT_EQ(first, changed);
}
