/*
 * Tests GIFileStream and SortedHashSet by comparing them with simpler models: a string that holds
 * what the file should, and a std::set of numbers. The random numbers have fixed seeds, so a
 * failure can be repeated.
 */
#include "Modules/GlobalIllumination/Data/GIFileStream.h"
#include "Modules/GlobalIllumination/Data/SortedHashSet.h"
#include "Runtime/Files/File.h"
#include "Tests/Support/TemporaryFileSystem.h"

#include <gtest/gtest.h>
#include <random>
#include <set>

struct GIFileStreamTest : testing::Test, TemporaryFileSystem
{
};

TEST_F(GIFileStreamTest, SmallReadsComeFromAPage)
{
    std::string contents(10000, 0);
    // The pattern repeats after 1280 bytes. As 4096 isn't a multiple of that, bytes from a
    // neighbouring page would be noticed.
    for (size_t i = 0; i < contents.size(); ++i)
        contents[i] = char(i * 7 / 5);
    const TemporaryFolder folder;
    File file;
    ASSERT_TRUE(file.Open(folder.Write("data", contents).c_str(), kFileModeRead));
    GIFileStream stream(file);

    // The first four reads stay within one page of 4096 bytes: 4088 + 8 ends exactly at its
    // border, and 9990 to 10000 lies in the third page. The fifth crosses a border at 4096, and
    // the last spans all pages.
    struct
    {
        uint64_t position, elementSize, count, expected;
        bool isFromFile;
    } const cases[] = {
        {0, 4, 0, 0, false},    {4088, 8, 1, 1, false}, {0, 4, 1024, 1024, false},
        {9990, 2, 5, 5, false}, {4092, 8, 1, 1, true},  {0, 1, 10000, 10000, true},
    };
    char bytes[10000];
    for (const auto& test : cases)
    {
        stream.Seek(test.position);
        ASSERT_EQ(stream.Read(bytes, test.elementSize, test.count), test.expected) << test.position;
        const uint64_t size = test.expected * test.elementSize;
        EXPECT_EQ(std::string(bytes, size), contents.substr(test.position, size));
        EXPECT_EQ(stream.Tell(), test.position + size);
        // IsEof depends on how the bytes were read, not on the position: it is false after reading
        // up to 10000 from a page, but true at 4100.
        EXPECT_EQ(stream.IsEof(), test.isFromFile) << test.position;
    }
    EXPECT_EQ(stream.GetLeft(), 0U);
    EXPECT_TRUE(stream.IsOk());
    // Two elements need 16 bytes where 2 are left. The other count is 2^62 - 1: times 8 it wraps
    // to 2^64 - 8, and with 9998 added to 9990, which would seem to lie within the file.
    for (const uint64_t count : {uint64_t(2), ~uint64_t(0) / 4})
    {
        SCOPED_TRACE(count);
        stream.Seek(9998);
        EXPECT_EQ(stream.Read(bytes, 8, count), 0U);
        EXPECT_FALSE(stream.IsOk());
    }
    stream.Seek(5);
    EXPECT_EQ(stream.Read(bytes, 1, 1), 1U) << "it goes on trying";
    // An error stays, even after a seek and a read that succeeds.
    EXPECT_FALSE(stream.IsOk());
}

TEST_F(GIFileStreamTest, WritesAsAPlainFileWould)
{
    const TemporaryFolder folder;
    const core::string path((folder / "data").c_str());
    std::string model;
    std::mt19937 random(5);
    {
        // The stream is declared after the file and thus destroyed before it; both are gone when
        // the file is opened again below.
        File file;
        ASSERT_TRUE(file.Open(path, kFileModeReadWrite));
        GIFileStream stream(file);
        for (int i = 0; i < 500; ++i)
        {
            // Every ninth size may reach 9000 bytes, which is more than two pages.
            const size_t size = random() % (i % 9 == 0 ? 9000 : 300) + 1;
            // Every third step jumps, at most to the end, so that no gap arises; the others go on
            // where the last one stopped.
            const size_t position = i % 3 == 0 ? random() % (model.size() + 1) : size_t(stream.Tell());
            const std::string bytes(size, char(i));
            stream.Seek(position);
            if (i % 5 == 4)
            {
                // Near the end fewer bytes are left than `size`, perhaps none.
                const size_t left = std::min(size, model.size() - position);
                std::string read(left, 0);
                ASSERT_EQ(stream.Read(read.data(), 1, left), left);
                ASSERT_EQ(read, model.substr(position, left)) << i;
                continue;
            }
            ASSERT_EQ(stream.Write(bytes.data(), size, 1), 1U);
            model.resize(std::max(model.size(), position + size));
            model.replace(position, size, bytes);
            ASSERT_EQ(stream.GetLeft(), model.size() - position - size);
        }
    }
    File file;
    ASSERT_TRUE(file.Open(path, kFileModeRead));
    std::string written(file.GetSize(), 0);
    uint64_t bytesRead = 0;
    file.Read(written.size(), written.data(), bytesRead);
    EXPECT_TRUE(written == model);
}

TEST(SortedHashSetTest, IsASet)
{
    std::mt19937 random(3);
    SortedHashSet<Hash128> set, other;
    std::set<uint64_t> model, otherModel;
    for (int i = 0; i < 2000; ++i)
    {
        // There are just 80 different keys, so duplicates and successful erasures are frequent.
        const Hash128 key{{random() % 40, random() % 2}};
        // Keeps the order of HashLess: {3, 1} becomes 7 and {4, 0} becomes 8. The results can thus
        // be compared in order.
        const uint64_t number = key.words[0] << 1 | key.words[1];
        const bool isFirst = random() % 2 == 0;
        SortedHashSet<Hash128>& changed = isFirst ? set : other;
        std::set<uint64_t>& changedModel = isFirst ? model : otherModel;
        if (random() % 2)
            changed.Add(key), changedModel.insert(number);
        else
            changed.Erase(key), changedModel.erase(number);
        // Looking sorts the entries, so most steps don't look and let additions pile up.
        if (i % 10)
            continue;
        ASSERT_EQ(changed.Find(key) != nullptr, changedModel.contains(number));
        dynamic_array<Hash128> onlyInOther, onlyInSet;
        const size_t count = Difference(set, other, onlyInOther, onlyInSet);
        std::vector<uint64_t> expected, found;
        std::ranges::set_difference(model, otherModel, std::back_inserter(expected));
        std::ranges::set_difference(otherModel, model, std::back_inserter(expected));
        // The same order as in `expected`: first what only `set` has.
        for (const auto* keys : {&onlyInSet, &onlyInOther})
            for (const Hash128& hash : *keys)
                found.push_back(hash.words[0] << 1 | hash.words[1]);
        ASSERT_EQ(found, expected);
        ASSERT_EQ(count, expected.size());
    }
    set.Clear();
    EXPECT_EQ(set.GetCombinedHash(), Hash128());
}
