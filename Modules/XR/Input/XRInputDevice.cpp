#include "Modules/XR/Input/XRInputDevice.h"

#include "Runtime/Math/Rounding.h"

#include <cstring>
#include <utility>

static_assert(sizeof(Vector2f) == 8 && sizeof(Vector3f) == 12 && sizeof(Quaternionf) == 16);

// --- XRInputDeviceState ---

static uint32_t GetFeatureSize(const XRInputFeature& feature)
{
    return feature.featureType == kXRInputCustom ? feature.customSize : GetFeatureTypeSize(feature.featureType);
}

XRInputDeviceState::XRInputDeviceState(const dynamic_array<XRInputFeature>& features)
{
    m_Offsets.reserve(features.size());
    uint32_t size = 0;
    for (const XRInputFeature& feature : features)
    {
        const uint32_t featureSize = GetFeatureSize(feature);
        if (featureSize >= 4)
            size = RoundUp(size, 4);
        m_Offsets.push_back(size);
        m_Sizes.push_back(featureSize);
        size += featureSize;
    }
    m_Data.resize(size);

    for (uint32_t i = 0; i < features.size(); ++i)
    {
        switch (features[i].featureType)
        {
        case kXRInputRotation:
            Set(i, Quaternionf::kIdentity);
            break;
        case kXRInputHand:
            Set(i, XRHand());
            break;
        case kXRInputBone:
            Set(i, XRBone());
            break;
        case kXRInputEyes:
            Set(i, XREyes());
            break;
        }
    }
}

XRResult XRInputDeviceState::SetCustom(uint32_t featureIndex, const void* bytes, uint32_t size)
{
    const bool isWhole = featureIndex < m_Sizes.size() && m_Sizes[featureIndex] == size;
    if (!isWhole && GetSlotSize(featureIndex) != size)
        return kXRFailure;
    if (size != 0)
        memcpy(GetFeatureData(featureIndex), bytes, size);
    return kXRSuccess;
}

XRResult XRInputDeviceState::SetTime(int64_t time)
{
    if (time < 0)
        return kXRInvalidArguments;
    m_Time = time;
    return kXRSuccess;
}

uint32_t XRInputDeviceState::GetFeatureOffset(uint32_t featureIndex) const
{
    return featureIndex < m_Offsets.size() ? m_Offsets[featureIndex] : 0xFFFFFFFF;
}

uint32_t XRInputDeviceState::GetSlotSize(uint32_t featureIndex) const
{
    if (featureIndex >= m_Offsets.size())
        return 0;
    const uint32_t end = featureIndex + 1 < m_Offsets.size() ? m_Offsets[featureIndex + 1] : GetSize();
    return end - m_Offsets[featureIndex];
}

const uint8_t* XRInputDeviceState::GetFeatureData(uint32_t featureIndex) const
{
    return featureIndex < m_Offsets.size() ? m_Data.data() + m_Offsets[featureIndex] : nullptr;
}

uint8_t* XRInputDeviceState::GetFeatureData(uint32_t featureIndex)
{
    return const_cast<uint8_t*>(std::as_const(*this).GetFeatureData(featureIndex));
}

// --- XRInputDevice ---

uint32_t XRInputDevice::GetFeatureType(uint32_t index) const
{
    const auto& features = definition.inputFeatures;
    return index < features.size() ? features[index].featureType : kXRInputInvalidType;
}

uint32_t XRInputDevice::FindFeatureIndexByUsage(const XRInputUsageHint& usage) const
{
    const auto& features = definition.inputFeatures;
    for (uint32_t i = 0; i < features.size(); ++i)
        for (const XRInputUsageHint& hint : features[i].usageHints)
            if (hint.id == usage.id)
                return i;
    return kInvalidXRFeature;
}

bool XRInputDevice::TryGetCustom(uint32_t index, const uint8_t** bytes, uint32_t* size) const
{
    if (GetFeatureType(index) != kXRInputCustom)
        return false;
    *bytes = state.GetFeatureData(index);
    *size = definition.inputFeatures[index].customSize;
    return true;
}
