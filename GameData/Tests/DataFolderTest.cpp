#include "GameData/DataFolder.h"

#include <gtest/gtest.h>

using namespace GameData;

static size_t SizeOf(const StoredObject& object)
{
    ByteWriter writer;
    for (const Field& field : object.fields)
        WriteValue(writer, field);
    return writer.Size();
}

// Added up by hand from the fields' widths.
TEST(GameDataTest, ManagersHaveTheirStoredSizes)
{
    EXPECT_EQ(SizeOf(DefaultTimeManager()), 16u);
    EXPECT_EQ(SizeOf(DefaultBuildSettings()), 4 * 4 + 16 + (4 + 12) + (4 + 8));
    EXPECT_EQ(SizeOf(DefaultMonoManager()), 12u);
    EXPECT_EQ(SizeOf(PreloadData({{0, 2}, {1, 3}})), 4u + (4 + 24) + 4 + 1);
    EXPECT_EQ(SizeOf(DefaultGraphicsSettings()),
              7 * 16 + 4 + 4 + 4 + 4 + 12 + 12 + 4 + 12 + 3 * 16 + 4 + 4 + 4 + 4 + 4 + 4 + 2u);
    EXPECT_EQ(SizeOf(DefaultQualitySettings({"High"})),
              4 + 4 + (8 + 8 * 4 + 12 + 3 * 4 + 4 + 8 + 8 + 8 + 8 + 4 + 4 * 4 + 3 * 4 + 4 + 4 + 12 + 9 * 4) + 4 + 4u);
}

TEST(GameDataTest, FieldsChangeByName)
{
    StoredObject quality = DefaultQualitySettings({"Low", "High"});
    quality["m_QualitySettings"][1]["lodBias"] = 1.5;
    EXPECT_EQ(quality["m_QualitySettings"][1]["lodBias"].bits, 0x3FC00000u);
    quality["m_TextureMipmapLimitGroupNames"] = std::vector<std::string>{"a", "bcdef"};
    EXPECT_EQ(SizeOf(quality) - SizeOf(DefaultQualitySettings({"Low", "High"})), 8 + 12u);
    EXPECT_THROW(quality["lodBias"], std::out_of_range);
}
