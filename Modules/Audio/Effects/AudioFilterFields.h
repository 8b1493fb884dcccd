#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

/// A stored number of a filter, and the parameter of its units that it is for. Filters that consist of such numbers
/// list them, in the order of their files:
///
///     const AudioFilterField<AudioDistortionFilter> AudioDistortionFilter::kFields[] = {
///         {"m_DistortionLevel", &AudioDistortionFilter::m_DistortionLevel, 0, 0.5F, 0, 1}};
template <class Filter>
struct AudioFilterField
{
    const char* name;
    float Filter::*field;
    int32_t parameter;
    float initial;
    float minimum;
    float maximum;
    bool isWhole = false;
};

template <class Filter>
void ResetFields(Filter& filter)
{
    for (const auto& f : Filter::kFields)
        filter.*f.field = f.initial;
}

/// Brings all fields into their ranges. NaN becomes the least value.
template <class Filter>
void ClampFields(Filter& filter)
{
    for (const auto& f : Filter::kFields)
    {
        float& value = filter.*f.field;
        value = std::isnan(value) ? f.minimum : std::clamp(value, f.minimum, f.maximum);
        if (f.isWhole)
            value = std::trunc(value);
    }
}

template <class Filter, class TransferFunction>
void TransferFields(Filter& filter, TransferFunction& transfer)
{
    for (const auto& f : Filter::kFields)
        transfer.Transfer(filter.*f.field, f.name);
}

/// Hands all fields to the units.
template <class Filter>
void ApplyFields(Filter& filter)
{
    for (const auto& f : Filter::kFields)
        filter.SetParameter(f.parameter, filter.*f.field);
}
