#include "Runtime/Serialize/OffsetBlobWriter.h"

#include <gtest/gtest.h>

#include <cstring>

namespace
{
/// In the blob, the pointers are distances.
struct Bone
{
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(isRoot, "m_IsRoot");
        transfer.Transfer(length, "m_Length");
        transfer.TransferOffsetPtr(first);
        transfer.TransferOffsetPtr(second);
        transfer.Transfer(weight, "m_Weight");
    }

    bool isRoot = false;
    float length = 0;
    Bone* first = nullptr;
    Bone* second = nullptr;
    double weight = 0;
};

const Bone* Follow(Bone* const& slot)
{
    int64_t distance;
    memcpy(&distance, &slot, sizeof(distance));
    return distance ? reinterpret_cast<const Bone*>(reinterpret_cast<const char*>(&slot) + distance) : nullptr;
}
} // namespace

TEST(OffsetBlobWriterTest, WritesStructuresThatCanBeUsedWhereTheyLie)
{
    Bone hand{false, 1, nullptr, nullptr, 0.25}, sameHand = hand, arm{false, 2, &hand, nullptr, 0.5};
    Bone body{true, 3, &arm, &sameHand, 1};
    for (const bool reduceCopy : {false, true})
    {
        dynamic_array<uint8_t> blob;
        OffsetBlobWriter writer(blob, 0, -2);
        writer.SetReduceCopy(reduceCopy);
        writer.Transfer(body, "m_Body");
        EXPECT_EQ(blob.size(), (reduceCopy ? 3 : 4) * sizeof(Bone));

        const auto* root = reinterpret_cast<const Bone*>(blob.data());
        EXPECT_TRUE(root->isRoot);
        EXPECT_EQ(root->weight, 1);
        const Bone* first = Follow(root->first);
        const Bone* second = Follow(root->second);
        EXPECT_EQ(first->length, 2);
        EXPECT_EQ(Follow(first->first)->weight, 0.25);
        EXPECT_EQ(Follow(first->second), nullptr);
        EXPECT_EQ(second->length, 1);
        EXPECT_EQ(second == Follow(first->first), reduceCopy);
    }
}

TEST(OffsetBlobWriterTest, WritesNarrowOffsetsForOtherPlatforms)
{
    dynamic_array<uint8_t> blob;
    OffsetBlobWriter writer(blob, 0, 0);
    int32_t number = 7;
    writer.TransferOffsetPtr(&number);
    const int32_t expected[] = {8, 0, 7};
    ASSERT_EQ(blob.size(), sizeof(expected));
    EXPECT_EQ(memcmp(blob.data(), expected, sizeof(expected)), 0);
}
