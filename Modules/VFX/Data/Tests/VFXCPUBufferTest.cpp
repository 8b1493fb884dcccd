/*
 * Tests how records are copied between buffers whose attributes lie in different places. A
 * remapper is built once from two layouts, matching attributes by name, and then applied to single
 * records. The first test copies between two CPU buffers, the second into an image in the layout
 * of the graphics device, where an attribute's place also depends on the capacity.
 */
#include "Modules/VFX/Data/VFXCPUBuffer.h"

#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"

#include <gtest/gtest.h>

namespace
{
struct VFXCPUBufferTest : testing::Test, ObjectSystem
{
    struct Attribute
    {
        const char* name;
        uint32_t type;
        uint32_t offset;
    };
    static dynamic_array<VFXLayoutElementDesc> MakeLayout(std::initializer_list<Attribute> attributes)
    {
        dynamic_array<VFXLayoutElementDesc> layout;
        for (const Attribute& attribute : attributes)
            layout.push_back({FastPropertyName(attribute.name), int32_t(attribute.type), {0, 0, attribute.offset}});
        return layout;
    }
    static VFXCPUBuffer MakeBuffer(uint32_t stride, std::initializer_list<Attribute> attributes)
    {
        VFXCPUBufferDesc desc = {.capacity = 2, .stride = stride, .layout = MakeLayout(attributes)};
        VFXCPUBuffer buffer;
        // The capacity in the description is for one effect, so 4 records make two effects of 2.
        // With a stride of 5, the buffer has 20 words.
        buffer.Initialize(desc, false, 4); // two effects
        return buffer;
    }

    CapturedLog log;
};
} // namespace

TEST_F(VFXCPUBufferTest, CopiesValuesByTheirNames)
{
    VFXCPUBuffer source =
        MakeBuffer(9, {{"a", kVFXValueFloat, 4}, {"b", kVFXValueFloat, 5}, {"c", kVFXValueFloat3, 6}});
    // Not in the order of their places
    VFXCPUBuffer destination =
        MakeBuffer(5, {{"c", kVFXValueFloat3, 2}, {"a", kVFXValueFloat, 0}, {"b", kVFXValueFloat, 1}});
    VFXRemapper remapper;
    VFXCPUBuffer::BuildRemapper(remapper, source, destination);
    // An entry holds the word count, the source place and the destination place. Since a, b and c
    // follow each other in both layouts, the three copies of 1, 1 and 3 words become one of 5.
    EXPECT_EQ(remapper, (VFXRemapper{{5, 4, 0}}));

    for (uint32_t i = 0; i < 9; ++i)
        source.GetRecord(1, 1)[i] = i;
    // Copies record 1 of the second effect to its record 0. That is record 1 * 2 + 0 = 2 of the
    // whole buffer, which begins at word 2 * 5 = 10.
    VFXCPUBuffer::ApplyRemapper(remapper, source, destination, 1, 0, 1);
    EXPECT_EQ(destination.GetWords(),
              (dynamic_array<uint32_t>{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 4, 5, 6, 7, 8, 0, 0, 0, 0, 0}));
    // Records are counted within an effect: 2 is past its capacity, although the buffer holds 4.
    EXPECT_EQ(destination.GetRecord(2), nullptr);

    const VFXCPUBuffer other = MakeBuffer(9, {{"a", kVFXValueFloat, 4}, {"c", kVFXValueFloat3, 6}});
    VFXCPUBuffer::BuildRemapper(remapper, other, destination);
    // Without b there is a gap at word 5 of the source, so the copies can't be joined.
    EXPECT_EQ(remapper, (VFXRemapper{{1, 4, 0}, {3, 6, 2}}));

    // A matrix has no room in a number.
    const VFXCPUBuffer matrix = MakeBuffer(16, {{"c", kVFXValueMatrix4x4, 0}});
    VFXCPUBuffer::BuildRemapper(remapper, matrix, destination);
    // Only the three words for which the destination has room are copied, and the log stays empty.
    EXPECT_EQ(remapper, (VFXRemapper{{3, 0, 2}}));
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(VFXCPUBufferTest, CopiesIntoTheLayoutOfTheGraphicsCard)
{
    dynamic_array<VFXLayoutElementDesc> destination;
    const auto add = [&](const char* name, uint32_t type, const VFXLayoutOffset& offset) {
        destination.push_back({FastPropertyName(name), int32_t(type), offset});
    };
    add("position", kVFXValueFloat3, {0, 4, 0}); // with the one behind it, four words for each record
    add("size", kVFXValueFloat, {0, 4, 3});
    add("alive", kVFXValueBoolean, {4, 1, 0}); // one for each, behind all the others
    VFXGPURemapper remapper;
    BuildGPULayoutRemapper(remapper, MakeLayout({{"alive", kVFXValueBoolean, 0}, {"position", kVFXValueFloat3, 1}}),
                           destination);
    EXPECT_EQ(remapper.last, 1u);

    constexpr uint32_t kCapacity = 2;
    // The boolean of record 1 lies at 4 * 2 + 1 * 1 + 0 = 9, so the image must have 10 words.
    EXPECT_EQ(GetRemappedLayoutSize(remapper, 1, kCapacity), 10u);
    const uint32_t source[] = {1, 20, 30, 40};
    uint32_t image[10] = {};
    VFXCPUBuffer::ApplyRemapper(remapper, source, image, 10, 1, kCapacity);
    // The position of record 1 begins at 1 * 4 + 0 = 4. Word 7 belongs to the size, which the
    // source doesn't have, so it keeps its zero.
    EXPECT_EQ(std::vector<uint32_t>(image, image + 10), (std::vector<uint32_t>{0, 0, 0, 0, 20, 30, 40, 0, 0, 1}));
    EXPECT_EQ(log.GetText(), "");
    // One word less leaves no room for the boolean at word 9, which is reported in the log.
    VFXCPUBuffer::ApplyRemapper(remapper, source, image, 9, 1, kCapacity);
    EXPECT_EQ(log.GetText(), "VFXCPUBuffer::ApplyRemapper failed\n");
}
