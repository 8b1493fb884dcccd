#pragma once

#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Math/Vector3f.h"

#include <cstdint>

/// The weights of a key that count.
enum WeightedMode : int32_t
{
    kNotWeighted = 0,
    kInWeighted = 1,
    kOutWeighted = 2,
    kBothWeighted = 3
};

constexpr float kDefaultWeight = 1.0F / 3.0F;

/// A point that a curve goes through, with the slopes at which it comes and goes. T is float, Vector3f or Quaternionf.
///
/// An infinite slope makes a step: up to the next key the curve holds the value before it (+), or has the one behind it
/// (-). Weights stretch the slopes' influence; they are parts of the time between two keys.
template <class T>
struct KeyframeTpl
{
    static const char* GetTypeString() { return "Keyframe"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.SetVersion(3);
        transfer.Transfer(time, "time");
        transfer.Transfer(value, "value");
        transfer.Transfer(inSlope, "inSlope");
        transfer.Transfer(outSlope, "outSlope");
        transfer.Transfer(weightedMode, "weightedMode");
        transfer.Transfer(inWeight, "inWeight");
        transfer.Transfer(outWeight, "outWeight");
    }

    KeyframeTpl() : KeyframeTpl(0.0F, T()) {}
    KeyframeTpl(float inTime, const T& inValue);
    KeyframeTpl(float inTime, const T& inValue, const T& slope) : KeyframeTpl(inTime, inValue)
    {
        inSlope = outSlope = slope;
    }

    bool operator==(const KeyframeTpl&) const = default;

    float time;
    T value;
    T inSlope;
    T outSlope;
    int32_t weightedMode = kNotWeighted;
    T inWeight;
    T outWeight;
};

using Keyframe = KeyframeTpl<float>;
static_assert(sizeof(Keyframe) == 28); // scripts pass arrays of them

/// Curves treat each component by itself.
template <class T>
constexpr int kComponentCount = sizeof(T) / sizeof(float);

inline float& GetComponent(float& value, int)
{
    return value;
}
inline float GetComponent(const float& value, int)
{
    return value;
}
template <class T>
float& GetComponent(T& value, int i)
{
    return value[i];
}
template <class T>
float GetComponent(const T& value, int i)
{
    return value[i];
}

template <class T>
T MakeSplat(float value)
{
    T result;
    for (int i = 0; i < kComponentCount<T>; ++i)
        GetComponent(result, i) = value;
    return result;
}

template <class T>
KeyframeTpl<T>::KeyframeTpl(float inTime, const T& inValue)
    : time(inTime)
    , value(inValue)
    , inSlope(MakeSplat<T>(0.0F))
    , outSlope(MakeSplat<T>(0.0F))
    , inWeight(MakeSplat<T>(kDefaultWeight))
    , outWeight(MakeSplat<T>(kDefaultWeight))
{
}
