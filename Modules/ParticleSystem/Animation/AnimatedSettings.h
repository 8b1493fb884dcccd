#pragma once

#include "Modules/ParticleSystem/MinMaxCurve.h"
#include "Modules/ParticleSystem/MinMaxGradient.h"
#include "Runtime/BaseClasses/ValueTypes.h"
#include "Runtime/Modules/AnimationPropertyBindingTable.h"

#include <cmath>
#include <functional>

/// Lets animation clips drive settings, by the names that they have in files:
///
///     constexpr AnimatedSettings<NoiseOwner> kNoise("NoiseModule.");
///     kNoise.Add<&NoiseModule::frequency, NoiseModule::kFrequencyRange>(table, "frequency");
///     kNoise.Add<&NoiseModule::strength>(table, "strength");     // "strength.scalar" and "strength.minScalar"
///
/// The owner finds the settings in an object: Get reads them, and Change calls a function that may write them. Fields
/// are members, or functions that find them in the settings.
template <class Owner>
class AnimatedSettings
{
public:
    struct AnyValue
    {
        template <class T>
        void Limit(T&) const
        {
        }
    };

    explicit constexpr AnimatedSettings(const char* prefix) : m_Prefix(prefix) {}

    template <auto kField, auto kRange = AnyValue{}>
    void Add(AnimationPropertyBindingTable& table, const core::string& name) const
    {
        using Value = std::remove_cvref_t<decltype(std::invoke(kField, Owner::Get(std::declval<Object&>())))>;
        if constexpr (std::is_same_v<Value, MinMaxCurve>)
        {
            AddPart<kField, kRange, Scalar>(table, name + ".scalar");
            AddPart<kField, kRange, MinScalar>(table, name + ".minScalar");
        }
        else if constexpr (std::is_same_v<Value, MinMaxGradient>)
        {
            AddChannels<kField, &MinMaxGradient::minColor>(table, name + ".minColor");
            AddChannels<kField, &MinMaxGradient::maxColor>(table, name + ".maxColor");
        }
        else if constexpr (std::is_class_v<Value>)
        {
            AddPart<kField, kRange, Component<0>>(table, name + ".x");
            AddPart<kField, kRange, Component<1>>(table, name + ".y");
            if constexpr (sizeof(Value) > 2 * sizeof(float))
                AddPart<kField, kRange, Component<2>>(table, name + ".z");
        }
        else
            AddPart<kField, kRange, Whole<Value>>(table, name);
    }

private:
    // What of a field the clip drives.

    template <class Value>
    struct Whole
    {
        static constexpr bool kIsBool = std::is_same_v<Value, bool>;
        static float Get(const Value& value) { return float(value); }
        static void Set(Value& target, float value)
        {
            if constexpr (kIsBool)
                target = std::abs(value) > 0.001f;
            else if constexpr (std::is_integral_v<Value>)
                target = Value(std::min(std::max(value, -1e9f), 1e9f));
            else
                target = value;
        }
    };
    struct Scalar
    {
        static constexpr bool kIsBool = false;
        static float Get(const MinMaxCurve& curve) { return curve.GetScalar(); }
        static void Set(MinMaxCurve& curve, float value) { curve.SetScalar(value); }
    };
    struct MinScalar
    {
        static constexpr bool kIsBool = false;
        static float Get(const MinMaxCurve& curve) { return curve.GetMinScalar(); }
        static void Set(MinMaxCurve& curve, float value) { curve.SetMinScalar(value); }
    };
    template <int kIndex>
    struct Component
    {
        static constexpr bool kIsBool = false;
        template <class Vector>
        static float Get(const Vector& vector)
        {
            return vector[kIndex];
        }
        template <class Vector>
        static void Set(Vector& vector, float value)
        {
            vector[kIndex] = value;
        }
    };
    template <auto kColor, auto kChannel>
    struct Channel
    {
        static constexpr bool kIsBool = false;
        static float Get(const MinMaxGradient& gradient) { return gradient.*kColor.*kChannel; }
        static void Set(MinMaxGradient& gradient, float value) { gradient.*kColor.*kChannel = value; }
    };

    template <auto kField, auto kColor>
    void AddChannels(AnimationPropertyBindingTable& table, const core::string& name) const
    {
        AddPart<kField, AnyValue{}, Channel<kColor, &ColorRGBAf::r>>(table, name + ".r");
        AddPart<kField, AnyValue{}, Channel<kColor, &ColorRGBAf::g>>(table, name + ".g");
        AddPart<kField, AnyValue{}, Channel<kColor, &ColorRGBAf::b>>(table, name + ".b");
        AddPart<kField, AnyValue{}, Channel<kColor, &ColorRGBAf::a>>(table, name + ".a");
    }

    template <auto kField, auto kRange, class Part>
    void AddPart(AnimationPropertyBindingTable& table, const core::string& name) const
    {
        table.Add(
            m_Prefix + name, [](Object& object) { return Part::Get(std::invoke(kField, Owner::Get(object))); },
            [](Object& object, float value)
            {
                Owner::Change(object,
                              [value](auto& settings)
                              {
                                  auto& field = std::invoke(kField, settings);
                                  Part::Set(field, value);
                                  Limit<kRange>(field);
                              });
            },
            Part::kIsBool ? &GetValueType(kBoolType) : nullptr);
    }

    template <auto kRange, class Value>
    static void Limit(Value& value)
    {
        if constexpr (std::is_same_v<decltype(kRange), const AnyValue>)
            return;
        else if constexpr (std::is_same_v<Value, MinMaxCurve>)
            value.Limit(kRange);
        else if constexpr (std::is_class_v<Value>)
            for (size_t i = 0; i < sizeof(Value) / sizeof(float); ++i)
                kRange.Limit(value[int(i)]);
        else
            kRange.Limit(value);
    }

    const char* m_Prefix;
};
