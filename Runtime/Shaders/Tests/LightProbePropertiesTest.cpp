/*
 * Copies light probes into the instance arrays of a property sheet and reads them back, to check
 * array lengths, start places and what is logged for a bad start.
 */
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Math/SphericalHarmonicsL2.h"
#include "Tests/Support/CapturedLog.h"

#include <gmock/gmock.h>
#include <vector>

TEST(LightProbePropertiesTest, PutsProbesIntoTheArraysOfInstances)
{
    InitializeCleanupRecord::InitializeAll(); // names get their numbers
    CapturedLog log;
    ShaderPropertySheet sheet(kMemShader);
    // The call fills count, so a length check has to follow the find that it belongs to.
    const auto find = [&](const char* name, uint32_t& count)
    { return static_cast<const Vector4f*>(sheet.Find(FastPropertyName(name), kShaderPropVector, count)); };

    Vector4f constants[7];
    GetSHConstantsFromPropertySheet(nullptr, constants);
    EXPECT_EQ(constants[0], Vector4f::kZero);
    EXPECT_EQ(constants[6], Vector4f(0, 0, 0, 1));

    std::vector<SphericalHarmonicsL2> probes(10);
    // Probe i has i + 1 in red and i + 2 in blue, so a value found in w tells which probe it came
    // from.
    for (int i = 0; i < 10; ++i)
        probes[i].AddAmbient(ColorRGBAf(float(i + 1), 0, float(i + 2)));
    uint32_t count = 0;
    sheet.SetArray(FastPropertyName("quarn_SHAr"), kShaderPropVector, nullptr, 6);
    sheet.CopySHCoefficientArraysFrom(probes.data(), 0, 8);
    // Starts at place 5: quarn_SHAr has 6 places, so only probe 0 fits and gives 1 in the last. In
    // quarn_SHAb place 7 gets probe 2, which is 2 + 2 = 4.
    sheet.CopySHCoefficientArraysFrom(probes.data(), 5, 10);
    EXPECT_EQ(find("quarn_SHAr", count)[5].w, 1);
    EXPECT_EQ(count, 6u) << "an array keeps its length";
    EXPECT_EQ(find("quarn_SHAb", count)[7].w, 4);
    EXPECT_EQ(count, 8u);
    GetSHConstantsFromPropertySheet(&sheet, constants);
    // This comes from place 0 of quarn_SHAb, the blue of probe 0.
    EXPECT_EQ(constants[2], Vector4f(0, 0, 0, 2));

    const std::vector<Vector4f> occlusion(3, Vector4f::kOne);
    sheet.CopyProbeOcclusionArrayFrom(occlusion.data(), 1, 3);
    EXPECT_EQ(find("quarn_ProbesOcclusion", count)[2], Vector4f::kOne);
    EXPECT_EQ(count, 3u);
    // With nothing to copy, neither the null source nor the start beyond the end is reported.
    sheet.CopyProbeOcclusionArrayFrom(nullptr, 0xFFFFF, 0);
    EXPECT_EQ(log.TakeText(), "");

    // The array is 3 long, so 3 is the first start that is out of range.
    for (const uint32_t start : {3u, 0xFFFFFu})
    {
        SCOPED_TRACE(start);
        sheet.CopyProbeOcclusionArrayFrom(occlusion.data(), start, 1);
        EXPECT_THAT(log.TakeText(), testing::HasSubstr("destStart is out of range. Ignoring."));
    }
}
