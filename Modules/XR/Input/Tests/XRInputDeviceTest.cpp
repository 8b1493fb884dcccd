#include "Modules/XR/Input/XRInputDevice.h"

#include "Tests/Support/CapturedLog.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

static XRInputDeviceState MakeState(std::initializer_list<std::pair<uint32_t, uint32_t>> typesAndSizes)
{
    XRInputDeviceDefinition definition;
    for (const auto& [type, customSize] : typesAndSizes)
        if (type == kXRInputCustom)
            definition.AddCustomFeature("f", customSize);
        else
            definition.AddFeature("f", type);
    return XRInputDeviceState(definition.inputFeatures);
}

static std::vector<uint32_t> GetLayout(const XRInputDeviceState& state)
{
    std::vector<uint32_t> layout;
    for (uint32_t i = 0; i < state.GetFeatureCount(); ++i)
        layout.push_back(state.GetFeatureOffset(i));
    layout.push_back(state.GetSize());
    return layout;
}

TEST(XRInputDeviceTest, FeaturesHaveTheirPlaces)
{
    EXPECT_THAT(GetLayout(MakeState({{kXRInputBinary, 0}, {kXRInputAxis1D, 0}})), ElementsAre(0, 4, 8));
    EXPECT_THAT(
        GetLayout(MakeState({{kXRInputBinary, 0}, {kXRInputBinary, 0}, {kXRInputCustom, 2}, {kXRInputCustom, 5}})),
        ElementsAre(0, 1, 2, 4, 9));
    EXPECT_THAT(GetLayout(MakeState({{kXRInputCustom, 3}, {kXRInputRotation, 0}})), ElementsAre(0, 4, 20));
    EXPECT_THAT(GetLayout(MakeState({{kXRInputHand, 0}, {kXRInputBone, 0}, {kXRInputEyes, 0}, {12, 0}})),
                ElementsAre(0, 104, 136, 212, 212));
    EXPECT_THAT(GetLayout(MakeState({})), ElementsAre(0));
    EXPECT_EQ(GetFeatureTypeSize(10), 0u);
    EXPECT_EQ(GetFeatureTypeSize(kXRInputInvalidType), 0u);
}

TEST(XRInputDeviceTest, ValuesAreWrittenWhereTheyFit)
{
    XRInputDeviceState state =
        MakeState({{kXRInputBinary, 0}, {kXRInputDiscreteStates, 0}, {12, 0}, {kXRInputBinary, 0}});
    EXPECT_EQ(state.Set(3, 1.0F), kXRInvalidArguments) << "a slot of 1 byte";
    EXPECT_EQ(state.Set(0, 1.0F), kXRSuccess) << "there is room up to the next one";
    EXPECT_EQ(state.Set(1, 1.0F), kXRSuccess);
    EXPECT_EQ(memcmp(state.GetFeatureData(1), "\0\0\x80\x3F", 4), 0);
    EXPECT_EQ(state.Set(2, true), kXRInvalidArguments);
    EXPECT_EQ(state.Set(4, true), kXRInvalidArguments);
    EXPECT_EQ(state.SetCustom(3, "ab", 2), kXRFailure);
    EXPECT_EQ(state.SetCustom(3, "a", 1), kXRSuccess);
    EXPECT_EQ(state.SetCustom(2, nullptr, 0), kXRSuccess);
    XRInputDeviceState padded = MakeState({{kXRInputCustom, 3}, {kXRInputAxis1D, 0}});
    for (const uint32_t size : {2, 3, 4, 5})
        EXPECT_EQ(padded.SetCustom(0, "abcde", size), size == 3 || size == 4 ? kXRSuccess : kXRFailure) << size;
    EXPECT_EQ(state.SetTime(5), kXRSuccess);
    EXPECT_EQ(state.SetTime(-1), kXRInvalidArguments);
    EXPECT_EQ(state.GetTime(), 5);
}

TEST(XRInputDeviceTest, DevicesAnswerForTheirFeatures)
{
    XRInputDeviceDefinition definition;
    definition.AddFeatureWithUsageHint("a", kXRInputRotation, "DeviceRotation");
    definition.AddFeature("b", kXRInputHand);
    definition.AddUsageHint(1, "Other");
    definition.AddUsageHint(1, "Hand");
    definition.AddFeatureWithUsageHint("c", kXRInputAxis1D, "Hand");
    definition.AddCustomFeature("d", 3);
    XRInputDevice device(definition);
    EXPECT_EQ(device.FindFeatureIndexByUsage(MakeUsageHint("Hand")), 1u);
    EXPECT_EQ(device.FindFeatureIndexByUsage(MakeUsageHint("hand")), kInvalidXRFeature);
    EXPECT_EQ(device.GetFeatureType(4), kXRInputInvalidType);

    Quaternionf rotation;
    XRHand hand;
    hand.rootBone = hand.fingerBones[4][4] = 7;
    EXPECT_TRUE(device.TryGetRotation(0, &rotation));
    EXPECT_EQ(rotation, Quaternionf::kIdentity);
    EXPECT_TRUE(device.TryGetRotationAtTime(0, 0, &rotation));
    EXPECT_EQ(rotation, Quaternionf::kIdentity);
    EXPECT_TRUE(device.TryGetHand(1, &hand));
    EXPECT_EQ(hand.rootBone & hand.fingerBones[4][4], kInvalidXRFeature);

    float value = 3;
    EXPECT_FALSE(device.TryGetAxis1D(1, &value));
    EXPECT_FALSE(device.TryGetAxis1D(9, &value));
    EXPECT_FALSE(device.TryGetAxis1DAtTime(1, 2, &value));
    EXPECT_EQ(value, 3);
    device.stateAtTime.Set(2, 0.5F);
    device.stateAtTime.SetTime(1);
    EXPECT_TRUE(device.TryGetAxis1DAtTime(1, 2, &value));
    EXPECT_EQ(value, 0.5F);
    EXPECT_TRUE(device.TryGetAxis1D(2, &value));
    EXPECT_EQ(value, 0);

    device.state.SetCustom(3, "xyz", 3);
    const uint8_t* bytes;
    uint32_t size;
    EXPECT_TRUE(device.TryGetCustom(3, &bytes, &size));
    EXPECT_EQ(std::string(bytes, bytes + size), "xyz");
}

TEST(XRInputDeviceTest, DefinitionsRefuseWhatIsWrong)
{
    CapturedLog log;
    XRInputDeviceDefinition definition;
    const std::string longest(127, 'n');
    EXPECT_EQ(definition.SetName(longest.c_str()), kXRSuccess);
    EXPECT_EQ(definition.SetName((longest + "n").c_str()), kXRInvalidArguments);
    EXPECT_EQ(definition.SetManufacturer(nullptr), kXRInvalidArguments);
    EXPECT_EQ(definition.SetSerialNumber(nullptr), kXRInvalidArguments);
    EXPECT_EQ(definition.deviceName.c_str(), longest);

    EXPECT_EQ(definition.AddFeatureWithUsageHint(nullptr, kXRInputCustom, "u"), kInvalidXRFeature);
    EXPECT_EQ(definition.AddFeature("f", kXRInputInvalidType), kInvalidXRFeature);
    EXPECT_EQ(definition.AddFeature(nullptr, kXRInputBinary), kInvalidXRFeature);
    EXPECT_EQ(definition.AddCustomFeature(nullptr, 129), kInvalidXRFeature);
    EXPECT_EQ(definition.AddCustomFeature(nullptr, 128), kInvalidXRFeature);
    EXPECT_EQ(definition.AddCustomFeature("f", 128), 0u);
    EXPECT_EQ(definition.AddFeature("g", 12), 1u);
    EXPECT_EQ(definition.AddUsageHint(2, "Trigger"), kXRInvalidArguments);
    EXPECT_EQ(definition.AddUsageHint(1, nullptr), kXRInvalidArguments);

    std::string expected;
    for (const char* message :
         {"SetName Failed. deviceName was invalid.", "SetManufacturer Failed. manufacturer was invalid.",
          "SetSerialNumber Failed. serialNumber was invalid.",
          "AddFeature function does not take custom feature types, please use AddCustomFeature to add a custom "
          "feature.",
          "AddFeature Failed.  featureType was out of range. See QuarnXRInputFeatureType.",
          "AddFeature Failed. The name was invalid.",
          "AddCustomFeature Failed.  Size was too big, max size is 128 bytes.",
          "AddCustomFeature Failed. The name was invalid."})
        expected += std::string("XRInput Plugin SDK: XRInputDeviceDefinition::") + message + "\n";
    EXPECT_EQ(log.GetText(), expected);
}
