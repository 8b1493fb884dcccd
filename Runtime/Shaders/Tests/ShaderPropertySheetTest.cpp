/*
 * Fills one sheet with names that occur in several kinds, then checks that the sheet, a view of
 * its flattened bytes and a copy of that view give the same values. A name may have both a float
 * array and a vector, so a lookup needs the kind too.
 */
#include "Runtime/Shaders/ShaderPropertySheet.h"
#include "Tests/Support/CapturedLog.h"

#include <gmock/gmock.h>
#include <vector>

TEST(ShaderPropertySheetTest, KeepsEachKindByItself)
{
    CapturedLog log;
    ShaderPropertySheet sheet(kMemShader);
    const auto getFloats = [&](const ShaderPropertySheet& from, uint32_t name)
    {
        uint32_t count = 0;
        const auto* values = static_cast<const float*>(from.Find(FastPropertyName(name), kShaderPropFloat, count));
        return std::vector<float>(values, values + count);
    };
    const float numbers[4] = {1, 2, 3, 4};
    sheet.SetVector(FastPropertyName(9), Vector4f(5, 6, 7, 8));
    // Names 9, 8, 7 and 6 get the first 4, 3, 2 and 1 of the numbers.
    for (uint32_t name = 9; name > 5; --name) // each goes before the others
        sheet.SetArray(FastPropertyName(name), kShaderPropFloat, numbers, name - 5);
    sheet.SetFloat(FastPropertyName(9), 10);
    // A null source writes zeros: {1, 2, 3} becomes {0, 0, 3}, with the third value left alone.
    sheet.SetArray(FastPropertyName(8), kShaderPropFloat, nullptr, 2);
    EXPECT_EQ(log.TakeText(), "");
    // An array keeps its first length: of 2, 3 and 4 only 2 and 3 fit into name 7.
    sheet.SetArray(FastPropertyName(7), kShaderPropFloat, numbers + 1, 3);
    EXPECT_THAT(log.TakeText(), testing::HasSubstr(") exceeds previous array size (3 vs 2). Cap to previous size."));

    std::vector<uint8_t> memory(sheet.GetFlattenedSize());
    sheet.Flatten(memory.data());
    ShaderPropertySheet view(kMemTempAlloc);
    view.AttachFlattened(memory.data());
    ShaderPropertySheet copy(kMemShader);
    copy.CopyPropertiesFrom(view);
    for (const ShaderPropertySheet* each : {&sheet, &view, &copy})
    {
        // Four float arrays and the vector.
        EXPECT_EQ(each->GetPropertyCount(), 5u);
        EXPECT_EQ(getFloats(*each, 6), std::vector<float>({1}));
        EXPECT_EQ(getFloats(*each, 7), std::vector<float>({2, 3}));
        EXPECT_EQ(getFloats(*each, 8), std::vector<float>({0, 0, 3}));
        EXPECT_EQ(getFloats(*each, 9), std::vector<float>({10, 2, 3, 4}));
        uint32_t count;
        EXPECT_EQ(*static_cast<const Vector4f*>(each->Find(FastPropertyName(9), kShaderPropVector, count)),
                  Vector4f(5, 6, 7, 8));
        EXPECT_EQ(each->Find(FastPropertyName(8), kShaderPropVector, count), nullptr);
    }
}
