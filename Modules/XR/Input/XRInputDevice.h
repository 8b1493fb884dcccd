#pragma once

#include "Modules/XR/Input/XRInputDeviceDefinition.h"
#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector3f.h"

#include <algorithm>

// The composite values. They are part of the interface for plug-ins.

/// A bone of a hand. Bones name each other by their features' indices: kInvalidXRFeature stands for none.
struct XRBone
{
    uint32_t parentBone = kInvalidXRFeature;
    Vector3f position = Vector3f::kZero;
    Quaternionf rotation = Quaternionf::kIdentity;
};
static_assert(sizeof(XRBone) == 32);

struct XRHand
{
    uint32_t rootBone = kInvalidXRFeature;
    uint32_t fingerBones[5][5]; ///< from the thumb on
    XRHand() { std::fill_n(&fingerBones[0][0], 25, kInvalidXRFeature); }
};
static_assert(sizeof(XRHand) == 104);

struct XREyes
{
    Vector3f leftPosition = Vector3f::kZero;
    Quaternionf leftRotation = Quaternionf::kIdentity;
    Vector3f rightPosition = Vector3f::kZero;
    Quaternionf rightRotation = Quaternionf::kIdentity;
    Vector3f fixationPoint = Vector3f::kZero;
    float leftOpenAmount = 0;
    float rightOpenAmount = 0;
};
static_assert(sizeof(XREyes) == 76);

/// The values of a device's features at one time. Each feature has a slot in one buffer, which reaches to the next
/// feature's. Values are written when their slot has room for them, whatever the feature's type:
///
///     state.Set(kTrigger, 0.5F);
class XRInputDeviceState
{
public:
    /// Makes a state in which all features have their neutral values.
    explicit XRInputDeviceState(const dynamic_array<XRInputFeature>& features);

    template <class T>
    XRResult Set(uint32_t featureIndex, const T& value)
    {
        if (GetSlotSize(featureIndex) < sizeof(T))
            return kXRInvalidArguments;
        __builtin_memcpy(GetFeatureData(featureIndex), &value, sizeof(T));
        return kXRSuccess;
    }
    /// Sets the bytes of a custom feature. The size must be the feature's, or that of its slot.
    XRResult SetCustom(uint32_t featureIndex, const void* bytes, uint32_t size);
    XRResult SetTime(int64_t time); ///< from 0 on

    int64_t GetTime() const { return m_Time; }
    uint32_t GetFeatureCount() const { return uint32_t(m_Offsets.size()); }
    /// The place of a feature's value. Returns kInvalidXRFeature when there is no such feature.
    uint32_t GetFeatureOffset(uint32_t featureIndex) const;
    uint32_t GetSlotSize(uint32_t featureIndex) const;          ///< 0 when there is no such feature
    const uint8_t* GetFeatureData(uint32_t featureIndex) const; ///< null when there is no such feature
    uint8_t* GetFeatureData(uint32_t featureIndex);
    const uint8_t* GetData() const { return m_Data.data(); }
    uint32_t GetSize() const { return uint32_t(m_Data.size()); }

private:
    dynamic_array<uint32_t> m_Offsets{kMemVR};
    dynamic_array<uint32_t> m_Sizes{kMemVR}; // of the values: slots may be larger
    dynamic_array<uint8_t> m_Data{kMemVR};
    int64_t m_Time = 0;
};

/// A connected input device, with the values that its plug-in last gave it. Main thread only.
///
///     const uint32_t trigger = device.FindFeatureIndexByUsage(MakeUsageHint("Trigger"));
///     float pressure;
///     if (device.TryGetAxis1D(trigger, &pressure)) ...
class XRInputDevice
{
public:
    explicit XRInputDevice(const XRInputDeviceDefinition& inDefinition)
        : definition(inDefinition), state(definition.inputFeatures), stateAtTime(definition.inputFeatures)
    {
    }

    uint32_t GetFeatureType(uint32_t index) const; ///< kXRInputInvalidType when there is no such feature
    /// Finds the first feature with that usage, or returns kInvalidXRFeature.
    uint32_t FindFeatureIndexByUsage(const XRInputUsageHint& usage) const;

    // These return false, and leave the value alone, when the feature isn't there or has another type.
    bool TryGetBinary(uint32_t index, bool* value) const { return TryGet<kXRInputBinary>(state, index, value); }
    bool TryGetDiscreteStates(uint32_t index, uint32_t* value) const
    {
        return TryGet<kXRInputDiscreteStates>(state, index, value);
    }
    bool TryGetAxis1D(uint32_t index, float* value) const { return TryGet<kXRInputAxis1D>(state, index, value); }
    bool TryGetAxis2D(uint32_t index, Vector2f* value) const { return TryGet<kXRInputAxis2D>(state, index, value); }
    bool TryGetAxis3D(uint32_t index, Vector3f* value) const { return TryGet<kXRInputAxis3D>(state, index, value); }
    bool TryGetRotation(uint32_t index, Quaternionf* value) const
    {
        return TryGet<kXRInputRotation>(state, index, value);
    }
    bool TryGetHand(uint32_t index, XRHand* value) const { return TryGet<kXRInputHand>(state, index, value); }
    bool TryGetBone(uint32_t index, XRBone* value) const { return TryGet<kXRInputBone>(state, index, value); }
    bool TryGetEyes(uint32_t index, XREyes* value) const { return TryGet<kXRInputEyes>(state, index, value); }
    bool TryGetCustom(uint32_t index, const uint8_t** bytes, uint32_t* size) const;

    // These do the same for another time, for which the plug-in has been asked.
    bool HasStateAtTime(int64_t time) const { return stateAtTime.GetTime() == time; }
    bool TryGetBinaryAtTime(int64_t time, uint32_t index, bool* value) const
    {
        return HasStateAtTime(time) && TryGet<kXRInputBinary>(stateAtTime, index, value);
    }
    bool TryGetDiscreteStatesAtTime(int64_t time, uint32_t index, uint32_t* value) const
    {
        return HasStateAtTime(time) && TryGet<kXRInputDiscreteStates>(stateAtTime, index, value);
    }
    bool TryGetAxis1DAtTime(int64_t time, uint32_t index, float* value) const
    {
        return HasStateAtTime(time) && TryGet<kXRInputAxis1D>(stateAtTime, index, value);
    }
    bool TryGetAxis2DAtTime(int64_t time, uint32_t index, Vector2f* value) const
    {
        return HasStateAtTime(time) && TryGet<kXRInputAxis2D>(stateAtTime, index, value);
    }
    bool TryGetAxis3DAtTime(int64_t time, uint32_t index, Vector3f* value) const
    {
        return HasStateAtTime(time) && TryGet<kXRInputAxis3D>(stateAtTime, index, value);
    }
    bool TryGetRotationAtTime(int64_t time, uint32_t index, Quaternionf* value) const
    {
        return HasStateAtTime(time) && TryGet<kXRInputRotation>(stateAtTime, index, value);
    }

    XRInputDeviceDefinition definition;
    XRInputDeviceState state;
    XRInputDeviceState stateAtTime;

private:
    template <QuarnXRInputFeatureType Type, class T>
    bool TryGet(const XRInputDeviceState& values, uint32_t index, T* value) const
    {
        if (GetFeatureType(index) != Type)
            return false;
        const uint8_t* const data = values.GetFeatureData(index);
        if constexpr (std::is_same_v<T, bool>)
            *value = *data != 0; // it need not be 1
        else
            __builtin_memcpy(value, data, sizeof(T));
        return true;
    }
};
