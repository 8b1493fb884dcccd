/*
 * Turns the fields of a settings struct into named entries of an AnimationPropertyBindingTable,
 * each with one function that reads a float and one that writes it. Add picks the parts of a field
 * by its type at compile time, and AddPart makes one entry for each part. On a write, the owner's
 * Change hands out the settings, the part is set, and then the field is limited. Owner, field,
 * range and part are all template arguments, so the entries need nothing from the AnimatedSettings
 * object once Add has returned. The table, which is held by reference, has to outlive that object.
 */
#pragma once

#include "Modules/ParticleSystem/MinMaxCurve.h"
#include "Modules/ParticleSystem/MinMaxGradient.h"
#include "Runtime/BaseClasses/ValueTypes.h"
#include "Runtime/Modules/AnimationPropertyBindingTable.h"

#include <cmath>
#include <functional>

// An owner whose settings are a part of another owner's settings. Reads and writes both go through
// the outer owner, so whatever its Change does around a write still happens. kPart has to yield an
// lvalue, because a write to a copy would be lost.
template <class Owner, auto kPart>
struct PartOwner
{
    static auto& Get(Object& object) { return std::invoke(kPart, Owner::Get(object)); }
    template <class Function>
    static void Change(Object& object, Function function)
    {
        Owner::Change(object, [&](auto& settings) { function(std::invoke(kPart, settings)); });
    }
};

/// Lets animation clips drive settings, by the names that they have in files:
///
///     const AnimatedSettings<ParticleModuleOwner<NoiseModule>> clips(table, "NoiseModule.");
///     clips.Add<&NoiseModule::frequency, NoiseModule::kFrequencyRange>("frequency");
///     clips.Add<&NoiseModule::strength>("strength");     // "strength.scalar" and "strength.minScalar"
///
/// The owner finds the settings in an object: Get reads them, and Change calls a function that may write them. Fields
/// are members, or functions that find them in the settings.
template <class Owner>
class AnimatedSettings
{
public:
    AnimatedSettings(AnimationPropertyBindingTable& table, const core::string& prefix)
        : m_Table(table), m_Prefix(prefix)
    {
    }

    template <auto kField, auto kRange = AnyValue{}>
    void Add(const core::string& name) const
    {
        using Value = std::remove_cvref_t<decltype(std::invoke(kField, Owner::Get(std::declval<Object&>())))>;
        // Curves and gradients are classes too, so they have to be tested before the general class
        // case, which would take them for vectors.
        if constexpr (std::is_same_v<Value, MinMaxCurve>)
        {
            AddPart<kField, kRange, Scalar>(name + ".scalar");
            AddPart<kField, kRange, MinScalar>(name + ".minScalar");
        }
        else if constexpr (std::is_same_v<Value, MinMaxGradient>)
        {
            // A gradient has no use for kRange: its eight channels are added with AnyValue.
            AddChannels<kField, &MinMaxGradient::minColor>(name + ".minColor");
            AddChannels<kField, &MinMaxGradient::maxColor>(name + ".maxColor");
        }
        else if constexpr (std::is_class_v<Value>)
        {
            AddPart<kField, kRange, Component<0>>(name + ".x");
            AddPart<kField, kRange, Component<1>>(name + ".y");
            // The size tells the vectors apart: 8 bytes give x and y, 12 bytes give z as well. A
            // fourth component would get no entry.
            if constexpr (sizeof(Value) > 2 * sizeof(float))
                AddPart<kField, kRange, Component<2>>(name + ".z");
        }
        else
            AddPart<kField, kRange, Whole<Value>>(name);
    }

    /// Describes settings that lie in a part of the owner, such as an element of an array.
    template <auto kPart>
    auto For(const core::string& part) const
    {
        // Prefixes add up: "NoiseModule." with the part "x" gives "NoiseModule.x.", and fields
        // added there follow that. The result writes into the same table.
        return AnimatedSettings<PartOwner<Owner, kPart>>(m_Table, m_Prefix + part + ".");
    }

private:
    // Tells which part of a field the clip drives.

    template <class Value>
    struct Whole
    {
        static constexpr bool kIsBool = std::is_same_v<Value, bool>;
        static float Get(const Value& value) { return float(value); }
        static void Set(Value& target, float value)
        {
            // Clips deliver floats, so a bool is on when the value is clearly away from 0: 0.0005
            // is off, while -1 is on. Integers are clamped to a billion either way, which keeps
            // the conversion within 32 bits, and lose their fraction: 2.9 becomes 2. An enum does
            // not compile here, since no float converts to it implicitly.
            if constexpr (kIsBool)
                target = std::abs(value) > 0.001F;
            else if constexpr (std::is_integral_v<Value>)
                target = Value(std::min(std::max(value, -1e9F), 1e9F));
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
    void AddChannels(const core::string& name) const
    {
        AddPart<kField, AnyValue{}, Channel<kColor, &ColorRGBAf::r>>(name + ".r");
        AddPart<kField, AnyValue{}, Channel<kColor, &ColorRGBAf::g>>(name + ".g");
        AddPart<kField, AnyValue{}, Channel<kColor, &ColorRGBAf::b>>(name + ".b");
        AddPart<kField, AnyValue{}, Channel<kColor, &ColorRGBAf::a>>(name + ".a");
    }

    template <auto kField, auto kRange, class Part>
    void AddPart(const core::string& name) const
    {
        // Both outer lambdas capture nothing, so they carry no reference to this object or to the
        // name.
        m_Table.Add(
            m_Prefix + name, [](Object& object) { return Part::Get(std::invoke(kField, Owner::Get(object))); },
            [](Object& object, float value)
            {
                Owner::Change(object,
                              [value](auto& settings)
                              {
                                  // The limit below gets the field as a whole and not just the
                                  // part that was set, so it has to come after Set.
                                  auto& field = std::invoke(kField, settings);
                                  Part::Set(field, value);
                                  LimitSetting<kRange>(field);
                              });
            },
            Part::kIsBool ? &GetValueType(kBoolType) : nullptr);
    }

    AnimationPropertyBindingTable& m_Table;
    core::string m_Prefix;
};
