#include "Platform/Metal/MetalCaps.h"

#include "Platform/Metal/MetalDeviceSelection.h"
#include "Platform/Metal/MetalHardwareReport.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Tests/Support/FakeSystemInformation.h"

#include <gtest/gtest.h>

namespace
{
GraphicsCaps Detect(const Gpu::DeviceDescriptor& card)
{
    Gpu::SetDevices({card});
    GraphicsCaps caps;
    InitializeMetalCaps(caps);
    ReleaseMetalDevice();
    Gpu::SetDevices({});
    return caps;
}

Gpu::DeviceDescriptor MakeIntelCard(const char* name)
{
    Gpu::DeviceDescriptor card = Gpu::DescribeDiscreteDevice();
    card.name = name;
    card.macFamily = 1;
    return card;
}
} // namespace

TEST(MetalCaps, FollowCardAndSystem)
{
    FakeSystemInformation machine;
    const struct
    {
        Host::OperatingSystemVersion system;
        Gpu::DeviceDescriptor card;
        uint32_t level;
        bool hasHeaps, hasTessellation, isOld, hasNativePasses, has32BitIndices;
        uint32_t sparse;
    } cases[] = {
        {{12, 0, 0}, Gpu::DescribeAppleDevice(), 7, true, true, false, true, true, 3},
        {{12, 0, 0}, Gpu::DescribeDiscreteDevice(), 7, true, true, false, false, true, 0},
        {{10, 13, 0}, MakeIntelCard("Intel HD 5000"), 4, true, true, false, false, false, 0},
        {{11, 0, 0}, MakeIntelCard("Intel HD 4000"), 7, false, true, false, false, true, 0},
        {{10, 12, 0}, MakeIntelCard("Iris"), 3, false, true, false, false, true, 0},
        {{10, 11, 6}, MakeIntelCard("Iris"), 2, false, false, true, false, true, 0},
    };
    for (const auto& test : cases)
    {
        SCOPED_TRACE(test.card.name);
        machine.operatingSystemVersion = test.system;
        const GraphicsCaps caps = Detect(test.card);
        EXPECT_EQ(GetMetalCaps().systemVersionLevel, test.level);
        EXPECT_EQ(GetMetalCaps().supportsHeaps, test.hasHeaps);
        EXPECT_EQ(caps.HasShaderCapabilities(kShaderCapsTessellation), test.hasTessellation);
        EXPECT_EQ(caps.m_MaxComputeBufferInputs[3], test.hasTessellation ? 31 : 0);
        EXPECT_EQ(GetMetalCaps().isOldMacFamily1Gpu, test.isOld);
        EXPECT_EQ(caps.m_HasNativeRenderPass, test.hasNativePasses);
        EXPECT_EQ(caps.m_Has32BitIndexBuffer, test.has32BitIndices);
        EXPECT_EQ(caps.m_SparseTextureSupport, test.sparse);
        EXPECT_EQ(caps.m_RendererString, test.card.name.c_str());
    }
}

TEST(MetalCaps, AreReportedInTheirPlaces)
{
    MetalCaps caps;
    caps.isNotSimulator = false;
    caps.isAppleGpu = caps.isReported = true;
    caps.appleGPUFamily = 7;
    dynamic_array<HardwareReportField> fields;
    fields.push_back({"other", 1});
    AppendMetalReportFields(caps, fields);
    ASSERT_EQ(fields.size(), 5);
    EXPECT_EQ(fields[1].name, "metal_feature_gpu_bit_field_1");
    EXPECT_EQ(fields[1].value, 0x4800);
    EXPECT_EQ(fields[2].value, 7);
}
