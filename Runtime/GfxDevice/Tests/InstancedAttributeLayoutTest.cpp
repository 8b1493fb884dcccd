/*
 * Tests two kinds of per-instance data: a layout that drops the "Array" suffix from property names
 * and marks properties lying without a gap as a group, whatever order they were added in, and a
 * probe record that shares its property sheet by counted reference.
 */
#include "Runtime/GfxDevice/InstancedAttributeLayout.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Graphics/InstanceProbeRecord.h"

#include <gtest/gtest.h>

TEST(InstancedAttributeLayoutTest, FindsPropertiesThatLieTogether)
{
    InitializeCleanupRecord::InitializeAll();
    // Offset 32 follows 0 and 16 in even steps, so the three properties form a run and the mask is
    // 1 << 4. Offset 48 leaves a hole after 16, and the mask stays 0.
    for (const uint16_t lastOffset : {32, 48})
    {
        InstancedAttributeLayout layout;
        layout.Add(FastPropertyName("quarn_SHAbArray"), 1, 0, 1, 4, 0, lastOffset);
        layout.Add(FastPropertyName("quarn_SHArArray"), 1, 0, 1, 4, 0, 0);
        layout.Add(FastPropertyName("quarn_SHAgArray"), 1, 0, 1, 4, 0, 16);
        EXPECT_EQ(layout.Add(FastPropertyName("_Color"), 1, 0, 1, 4, 0, 16), nullptr);
        EXPECT_EQ(layout.Add(FastPropertyName("_Color"), 0, 2, 1, 4, 0, 0), nullptr);
        EXPECT_EQ(layout.Add(FastPropertyName("_Color"), 0, 3, 1, 4, 0, 0)->size, 8);
        layout.MarkContiguousGroups();
        EXPECT_EQ(layout.GetGroupMask(), lastOffset == 32 ? 1U << 4 : 0);
        EXPECT_EQ(layout.GetEntries()[1].name, FastPropertyName("quarn_SHAr"));

        InstancedAttributeLayout stream;
        // The stream leaves _Color behind, so its hash differs while the group stays the same.
        stream.ExtractStream(layout, 1);
        EXPECT_EQ(stream.GetEntries().size(), 3u);
        EXPECT_EQ(stream.GetGroupMask(), layout.GetGroupMask());
        EXPECT_NE(stream.Hash(), layout.Hash());
    }
}

TEST(InstanceProbeRecordTest, KeepsTheSheetAndWhatIsGiven)
{
    auto* sheet = NewWithLabel<ShaderPropertySheet>(kMemRenderer, kMemRenderer);
    const Vector4f light[4] = {Vector4f(1, 1, 1, 1), Vector4f(2, 2, 2, 2), Vector4f(3, 3, 3, 3), Vector4f(4, 4, 4, 4)};
    {
        InstanceProbeRecord record(*sheet, nullptr, light, nullptr, 2, 0);
        sheet->Release(); // the record's is the last reference
        InstanceProbeRecord& same = record;
        // The record holds the last reference here, so an assignment to itself that released the
        // old sheet before taking the new one would destroy it.
        record = same;
        const InstanceProbeRecord copy = record;
        EXPECT_EQ(copy.GetSheet()->GetRefCount(), 2);
        EXPECT_EQ(copy.GetLight()[6], light[3]);
        EXPECT_EQ(copy.GetOcclusionChannel(), 2);
        EXPECT_EQ(copy.GetSplitGroups(), 0x1014u);
    }
    EXPECT_EQ(InstanceProbeRecord().GetSplitGroups(), 0x1004u);
}
