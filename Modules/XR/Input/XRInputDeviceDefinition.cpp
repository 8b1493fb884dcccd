#include "Modules/XR/Input/XRInputDeviceDefinition.h"

#include "Runtime/Logging/LogEntry.h"

#include <xxhash.h>

#include <cstring>
#include <iterator>

static constexpr uint32_t kMaxCustomSize = 128;

#define WARN(...) SubmitLogFormat(kWarning | kNoStackTrace, 0, __FILE__, __LINE__, __VA_ARGS__)
#define PREFIX "XRInput Plugin SDK: XRInputDeviceDefinition::"

uint32_t GetFeatureTypeSize(uint32_t type)
{
    constexpr uint8_t kSizes[] = {0, 1, 4, 4, 8, 12, 16, 104, 32, 76}; // by QuarnXRInputFeatureType
    return type < std::size(kSizes) ? kSizes[type] : 0;
}

XRInputUsageHint MakeUsageHint(const char* name)
{
    XRInputUsageHint hint;
    hint.name = name;
    hint.id = XXH32(hint.name.data(), hint.name.size(), 0x8F37154B);
    return hint;
}

static bool IsValidText(const char* text)
{
    constexpr size_t kCapacity = 128;
    return text && strnlen(text, kCapacity) < kCapacity;
}

static XRResult SetText(core::string& field, const char* text, const char* setter, const char* argument)
{
    if (!IsValidText(text))
    {
        WARN(PREFIX "%s Failed. %s was invalid.", setter, argument);
        return kXRInvalidArguments;
    }
    field = text;
    return kXRSuccess;
}

XRResult XRInputDeviceDefinition::SetName(const char* name)
{
    return SetText(deviceName, name, "SetName", "deviceName");
}

XRResult XRInputDeviceDefinition::SetCharacteristics(uint32_t flags)
{
    characteristics = flags;
    return kXRSuccess;
}

XRResult XRInputDeviceDefinition::SetManufacturer(const char* name)
{
    return SetText(manufacturer, name, "SetManufacturer", "manufacturer");
}

XRResult XRInputDeviceDefinition::SetSerialNumber(const char* number)
{
    return SetText(serialNumber, number, "SetSerialNumber", "serialNumber");
}

XRResult XRInputDeviceDefinition::SetCanQueryForDeviceStateAtTime(bool canQuery)
{
    canQueryForDeviceStateAtTime = canQuery;
    return kXRSuccess;
}

static uint32_t Append(dynamic_array<XRInputFeature>& features, const char* name, uint32_t type, uint32_t customSize)
{
    XRInputFeature& feature = features.emplace_back();
    feature.name = name;
    feature.featureType = type;
    feature.customSize = customSize;
    return uint32_t(features.size() - 1);
}

uint32_t XRInputDeviceDefinition::AddFeature(const char* name, uint32_t featureType)
{
    if (featureType == kXRInputCustom)
        WARN(PREFIX "AddFeature function does not take custom feature types, please use AddCustomFeature to add a "
                    "custom feature.");
    else if (featureType == kXRInputInvalidType)
        WARN(PREFIX "AddFeature Failed.  featureType was out of range. See QuarnXRInputFeatureType.");
    else if (!IsValidText(name))
        WARN(PREFIX "AddFeature Failed. The name was invalid.");
    else
        return Append(inputFeatures, name, featureType, XRInputFeature().customSize);
    return kInvalidXRFeature;
}

uint32_t XRInputDeviceDefinition::AddCustomFeature(const char* name, uint32_t size)
{
    if (size > kMaxCustomSize)
        WARN(PREFIX "AddCustomFeature Failed.  Size was too big, max size is %i bytes.", int(kMaxCustomSize));
    else if (!IsValidText(name))
        WARN(PREFIX "AddCustomFeature Failed. The name was invalid.");
    else
        return Append(inputFeatures, name, kXRInputCustom, size);
    return kInvalidXRFeature;
}

uint32_t XRInputDeviceDefinition::AddFeatureWithUsageHint(const char* name, uint32_t featureType, const char* usage)
{
    const uint32_t index = AddFeature(name, featureType);
    if (index != kInvalidXRFeature)
        AddUsageHint(index, usage);
    return index;
}

XRResult XRInputDeviceDefinition::AddUsageHint(uint32_t featureIndex, const char* usage)
{
    if (featureIndex >= inputFeatures.size() || !usage)
        return kXRInvalidArguments;
    inputFeatures[featureIndex].usageHints.push_back(MakeUsageHint(usage));
    return kXRSuccess;
}
