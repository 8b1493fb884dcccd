/*
 * Writes trees of structs into one block of bytes, where a pointer becomes the distance from its
 * own slot to its target, and reads them back in place through Follow. A few bones made by hand
 * and thousands of random trees show what SetReduceCopy shares and that sharing does not change
 * the meaning; the last test checks the exact bytes of narrow offsets.
 */
#include "Runtime/Serialize/OffsetBlobWriter.h"

#include <gtest/gtest.h>

#include <cstring>
#include <deque>
#include <random>

namespace
{
/// In the blob, the pointers are distances.
struct Bone
{
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        // The fields go out in the order of their declaration, since the test lays a Bone over the
        // bytes and the padding has to match too.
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

// Takes the slot by reference, because the distance counts from the slot's own address; a copy of
// the pointer would lead elsewhere. Zero stands for null.
template <class T>
const T* Follow(T* const& slot)
{
    int64_t distance;
    memcpy(&distance, &slot, sizeof(distance));
    return distance ? reinterpret_cast<const T*>(reinterpret_cast<const char*>(&slot) + distance) : nullptr;
}

/// Its numbers look like distances, and like what is not written yet.
struct Node
{
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.TransferOffsetPtr(number);
        transfer.TransferOffsetPtr(child);
        transfer.TransferOffsetPtr(sibling);
        transfer.Transfer(value, "m_Value");
    }

    int64_t* number = nullptr;
    Node* child = nullptr;
    Node* sibling = nullptr;
    int64_t value = 0;
};

class RandomTree
{
public:
    explicit RandomTree(uint32_t seed) : m_Random(seed) {}

    Node* Make(int depth)
    {
        if (depth == 0 || m_Random() % 4 == 0)
            return nullptr;
        Node& node = m_Nodes.emplace_back();
        node.number = m_Random() % 2 ? &m_Numbers.emplace_back(MakeNumber()) : nullptr;
        node.child = Make(depth - 1);
        node.sibling = Make(depth - 1);
        node.value = MakeNumber();
        return &node;
    }

private:
    // Multiples of 8 from -32 to 56: twelve values, so few that equal nodes turn up within a tree.
    int64_t MakeNumber() { return int64_t(m_Random() % 12) * 8 - 32; }

    std::minstd_rand m_Random;
    // Deques, as growing at the end leaves the earlier elements where they are: Make holds a
    // reference to its node while it adds others.
    std::deque<Node> m_Nodes;
    std::deque<int64_t> m_Numbers;
};

bool IsSame(const Node* node, const Node* written)
{
    if (!node || !written)
        return !node && !written;
    // The written side goes through Follow; the original has real pointers.
    const int64_t* number = Follow(written->number);
    return node->value == written->value && (node->number ? number && *number == *node->number : !number) &&
           IsSame(node->child, Follow(written->child)) && IsSame(node->sibling, Follow(written->sibling));
}
} // namespace

TEST(OffsetBlobWriterTest, WritesStructuresThatCanBeUsedWhereTheyLie)
{
    // sameHand has the content of hand at another address: four bones in full, three if equal ones
    // are shared.
    Bone hand{false, 1, nullptr, nullptr, 0.25}, sameHand = hand, arm{false, 2, &hand, nullptr, 0.5};
    Bone body{true, 3, &arm, &sameHand, 1};
    for (const bool reduceCopy : {false, true})
    {
        SCOPED_TRACE(reduceCopy);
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

TEST(OffsetBlobWriterTest, SharesOnlyWhatMeansTheSame)
{
    for (uint32_t seed = 1; seed < 3000; ++seed)
    {
        RandomTree tree(seed);
        Node root;
        root.child = tree.Make(5);
        root.sibling = tree.Make(5);
        dynamic_array<uint8_t> blob;
        OffsetBlobWriter writer(blob, 0, -2);
        writer.SetReduceCopy(true);
        writer.Transfer(root, "m_Root");
        ASSERT_TRUE(IsSame(&root, reinterpret_cast<const Node*>(blob.data()))) << seed;
    }
}

TEST(OffsetBlobWriterTest, WritesNarrowOffsetsForOtherPlatforms)
{
    dynamic_array<uint8_t> blob;
    OffsetBlobWriter writer(blob, 0, 0);
    int32_t number = 7;
    writer.TransferOffsetPtr(&number);
    // The slot at 0 holds the distance 8, four zero bytes follow, and the 7 lies at 8.
    const int32_t expected[] = {8, 0, 7};
    ASSERT_EQ(blob.size(), sizeof(expected));
    EXPECT_EQ(memcmp(blob.data(), expected, sizeof(expected)), 0);
}
