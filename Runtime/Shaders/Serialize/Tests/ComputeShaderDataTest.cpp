/*
 * Checks that compute shader variants come back byte for byte after reading and writing, and that
 * records of older versions are converted while they are read. KernelHolder wraps a variant in an
 * object, since the helpers for stored data work on objects, and MakeHolder describes the same
 * object as a tree of stored fields. The tests change that tree, read it into a new holder and
 * then compare the written bytes or the converted members.
 */
#include "Runtime/Shaders/Serialize/ComputeShaderData.h"

#include "GameData/ComputeShader.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gmock/gmock.h>

using namespace GameData;
using testing::ElementsAre;

class KernelHolder final : public NamedObject
{
    // The ID and the name have to agree with those in MakeHolder.
    DECLARE_NATIVE_CLASS(KernelHolder, NamedObject, 5331)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;
    ComputeShaderPlatformVariant variant;
};
template <class TransferFunction>
void KernelHolder::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(variant, "variant");
}
IMPLEMENT_OBJECT_TRANSFER(KernelHolder)
REGISTER_NATIVE_CLASS(KernelHolder, "Test")

namespace
{
using ComputeShaderDataTest = struct : testing::Test, ObjectSystem
{
};

// Describes one entry of a stored map, key first.
Field Pair(Field first, Field second)
{
    return Struct("data", "pair", {std::move(first), std::move(second)});
}

// Returns the pattern of the elements, not an element. Changes made through the reference shape
// what Append adds afterwards.
Field& ElementLayout(Field& sequence)
{
    return sequence.children[0].children[0];
}

StoredObject MakeHolder()
{
    return {.classID = 5331, .className = "KernelHolder", .fields = {EmptyComputeVariant("variant")}};
}
} // namespace

TEST_F(ComputeShaderDataTest, IsReadAndWrittenAsItLies)
{
    StoredObject stored = MakeHolder();
    // A difference in layout is caught here first, before it can blur the comparison of bytes.
    EXPECT_EQ(DescribeLayout(*MakeObject<KernelHolder>()), DescribeLayout(stored));
    // Distinct values make swapped or skipped fields show up in the written bytes.
    FillWithDistinctValues(stored);
    for (size_t parent = 0; parent < 2; ++parent)
        for (size_t kernel = 0; kernel < 2; ++kernel)
            stored["variant"]["kernels"][parent]["uniqueVariants"][kernel]["threadGroupSize"] =
                std::vector<int>{8, 4, 2};
    // Both ways of reading must lead to the same written bytes, although the one with a type tree
    // also starts from big-endian data.
    for (const bool withTypeTree : {false, true})
    {
        SCOPED_TRACE(withTypeTree);
        auto* holder = MakeObject<KernelHolder>();
        if (withTypeTree)
            ReadStoredWithTypeTree(*holder, stored, ByteOrder::Big);
        else
            ReadStored(*holder, stored);
        EXPECT_EQ(WriteStored(*holder), StoredBytes(stored));
    }
}

TEST_F(ComputeShaderDataTest, KernelsOfOldDataGetParents)
{
    // Kernels with their names, without variants.
    StoredObject stored = MakeHolder();
    Field& variant = stored["variant"];
    variant.version = 1;
    Field kernel = EmptyComputeKernel();
    kernel.version = 1;
    // Kernels of version 1 carried their name as the first field.
    kernel.children.insert(kernel.children.begin(), String("name", ""));
    variant["kernels"] = Sequence("kernels", "vector", kernel, {kernel, kernel});
    variant["kernels"][size_t(0)]["name"] = "First";
    // Two sizes are enough for an old kernel; the second one must arrive as y.
    variant["kernels"][size_t(0)]["threadGroupSize"] = std::vector<int>{8, 4};
    variant["kernels"][size_t(1)]["name"] = "Second";
    variant["kernels"][size_t(1)]["cbs"].Append();
    variant["kernels"][size_t(1)]["cbs"].Append();
    auto* holder = MakeObject<KernelHolder>();
    ReadStoredWithTypeTree(*holder, stored);
    const auto& kernels = holder->variant.kernels;
    ASSERT_EQ(kernels.size(), 2u);
    EXPECT_STREQ(kernels[0].name.GetName(), "First");
    EXPECT_EQ(kernels[0].uniqueVariants[0].threadGroupSize.y, 4u);
    EXPECT_STREQ(kernels[1].name.GetName(), "Second");
    // The two buffers appended above are numbered in their order.
    EXPECT_THAT(kernels[1].uniqueVariants[0].cbVariantIndices, ElementsAre(0, 1));
    // The whole old kernel becomes variant 0 of its parent.
    EXPECT_THAT(kernels[1].variantIndices, ElementsAre(std::pair(core::string(), 0U)));

    // Variants by their keywords.
    stored = MakeHolder();
    Field& parents = stored["variant"]["kernels"];
    Field& parent = ElementLayout(parents);
    parent.version = 1;
    // In this older form the kernels lie in a map under their keywords, in place of a plain list
    // with separate indices.
    parent["uniqueVariants"] =
        Sequence("variantMap", "map",
                 Pair(String("first", ""), Struct("second", "ComputeShaderKernel", EmptyComputeKernel().children)), {});
    parent["globalKeywords"].name = "validKeywords";
    Field& stored1 = parents.Append();
    stored1["variantMap"].Append()["first"] = "FOG";
    stored1["variantMap"].Append()["first"] = "FOG GLOW";
    // The value marks the second kernel, so that the check below can tell it landed in slot 1.
    stored1["variantMap"][size_t(1)]["second"]["requirements"] = 5;
    stored1["validKeywords"] = std::vector<std::string>{"FOG", "GLOW"};
    holder = MakeObject<KernelHolder>();
    ReadStoredWithTypeTree(*holder, stored);
    const ComputeShaderKernelParent& converted = holder->variant.kernels[0];
    EXPECT_THAT(converted.variantIndices,
                ElementsAre(std::pair(core::string("FOG"), 0U), std::pair(core::string("FOG GLOW"), 1U)));
    EXPECT_EQ(converted.uniqueVariants[1].requirements, 5);
    EXPECT_THAT(converted.globalKeywords, ElementsAre("FOG", "GLOW"));
}
