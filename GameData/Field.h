#pragma once

#include "GameData/ByteWriter.h"

#include <array>
#include <bit>
#include <initializer_list>
#include <span>
#include <stdexcept>
#include <type_traits>
#include <vector>

namespace GameData
{

/// Names a stored object: file 0 is the file that holds the reference, file n its n-th external. {0, 0} is none.
struct ObjectRef
{
    int32_t file = 0;
    int64_t pathID = 0;

    bool operator==(const ObjectRef&) const = default;
};

/// A stored field with its value. The object's bytes and its type tree both follow from a list of these:
///
///     std::vector<Field> fields = {
///         String("m_Name", "Lamp"),
///         Bool("m_Enabled", true).Align(),
///         Reference("m_GameObject", "GameObject", lamp, 0x41),
///         Struct("m_Range", "Limits", {Float("low", 0), Float("high", 10)}),
///         Vector("m_Weights", weights, [](float weight) { return Float("data", weight); }),
///     };
///
/// Fields can be changed later, by name; the layout stays:
///
///     lamp["m_Range"]["low"] = 2.5F;
///     lamp["m_Color"] = {1, 0.8F, 0.5F, 1};
///     lamp["m_Weights"] = std::vector<float>{1, 2};
///     axes.Append()["m_Name"] = "Jump";
///
/// Meta flags reach everything inside a field by themselves, as do the marks that alignment leaves on its ancestors.
struct Field
{
    enum class Kind
    {
        Number,   // `bits`, `width` bytes of them
        Struct,   // `children`
        Array,    // `children` = {the element's layout}, `elements`
        ByteArray // `children` = {the element's layout}, `blob`
    };

    std::string type;
    std::string name;
    Kind kind = Kind::Struct;
    uint32_t metaFlags = 0;
    uint16_t version = 1;
    uint8_t typeFlags = 0;
    bool aligned = false;

    uint64_t bits = 0;
    int width = 0;
    std::vector<Field> children;
    std::vector<Field> elements;
    std::string blob;

    /// The field of this name directly inside this one. Throws when there is none.
    Field& operator[](std::string_view child);

    /// An element of a sequence.
    Field& operator[](size_t index);

    template <class Value>
    requires std::is_arithmetic_v<Value> || std::is_enum_v<Value> Field& operator=(Value value)
    {
        if (kind != Kind::Number)
            throw std::invalid_argument(name + " is a " + type + ", not a number");
        if (type == "float")
            bits = std::bit_cast<uint32_t>(float(value));
        else if (type == "double")
            bits = std::bit_cast<uint64_t>(double(value));
        else
            bits = uint64_t(value);
        return *this;
    }

    /// Strings and arrays of bytes.
    Field& operator=(std::string_view bytes);
    Field& operator=(const char* text) { return *this = std::string_view(text); }
    Field& operator=(const std::string& text) { return *this = std::string_view(text); }

    Field& operator=(ObjectRef target);

    /// Vectors, colours and the like: a value for each of their fields.
    Field& operator=(std::initializer_list<float> values) { return AssignFloats({values.begin(), values.size()}); }
    template <size_t Count>
    Field& operator=(const std::array<float, Count>& values)
    {
        return AssignFloats(values);
    }

    /// Sequences; every element takes one value.
    template <class Value>
    Field& operator=(const std::vector<Value>& values)
    {
        Clear();
        for (const Value& value : values)
            Append() = value;
        return *this;
    }

    /// Adds an element of default values to a sequence.
    Field& Append();
    void Clear();
    size_t Size();

    /// Padding to a multiple of 4 follows the field.
    Field Align() &&
    {
        aligned = true;
        return std::move(*this);
    }

    /// The version of the type's layout.
    Field Version(uint16_t layoutVersion) &&
    {
        version = layoutVersion;
        return std::move(*this);
    }

private:
    Field& AssignFloats(std::span<const float> values);
};

/// Throws when there is none of that name: the message lists what `owner` has.
Field& FindField(std::vector<Field>& fields, std::string_view name, const std::string& owner);

Field Number(std::string type, std::string name, uint64_t bits, int width, uint32_t metaFlags = 0);

Field Bool(std::string name, bool value, uint32_t metaFlags = 0);
Field UInt8(std::string name, uint8_t value, uint32_t metaFlags = 0);
Field SInt8(std::string name, int8_t value, uint32_t metaFlags = 0);
Field UInt16(std::string name, uint16_t value, uint32_t metaFlags = 0);
Field SInt16(std::string name, int16_t value, uint32_t metaFlags = 0);
Field Int(std::string name, int32_t value, uint32_t metaFlags = 0);
Field UInt(std::string name, uint32_t value, uint32_t metaFlags = 0); // type "unsigned int"
Field SInt64(std::string name, int64_t value, uint32_t metaFlags = 0);
Field UInt64(std::string name, uint64_t value, uint32_t metaFlags = 0);
Field Float(std::string name, float value, uint32_t metaFlags = 0);
Field Double(std::string name, double value, uint32_t metaFlags = 0);

/// Padding follows the characters, as it does in every stored string.
Field String(std::string name, std::string text, uint32_t metaFlags = 0);

Field Struct(std::string name, std::string type, std::vector<Field> fields, uint32_t metaFlags = 0);

/// Type "PPtr<className>".
Field Reference(std::string name, const std::string& className, ObjectRef target, uint32_t metaFlags = 0);

/// A byte count, the bytes, padding; type "TypelessData".
Field TypelessData(std::string name, std::string bytes, uint32_t metaFlags = 0);

/// A "vector" of "UInt8", padded.
Field Bytes(std::string name, std::string bytes, uint32_t metaFlags = 0);

/// A sequence whose elements are laid out like `element`. Padding follows it unless its type is "map" or "set".
Field Sequence(std::string name, std::string type, Field element, std::vector<Field> elements, uint32_t metaFlags = 0);

/// A sequence of values, each described by a function that returns a field named "data". The function also sees a
/// default value: the layout of the elements must be known when there are none.
template <class Value, class Describe>
Field Vector(std::string name, const std::vector<Value>& values, Describe describe, uint32_t metaFlags = 0)
{
    std::vector<Field> elements;
    for (const Value& value : values)
        elements.push_back(describe(value));
    return Sequence(std::move(name), "vector", describe(Value()), std::move(elements), metaFlags);
}

/// A "map" of "pair"s, without padding behind it; both functions return the field for one half, named "first" and
/// "second".
template <class Pairs, class First, class Second>
Field Map(std::string name, const Pairs& pairs, First first, Second second, uint32_t metaFlags = 0)
{
    using Pair = typename Pairs::value_type;
    const auto describe = [&](const auto& key, const auto& value) {
        return Struct("data", "pair", {first(key), second(value)});
    };
    std::vector<Field> elements;
    for (const Pair& pair : pairs)
        elements.push_back(describe(pair.first, pair.second));
    Field element = describe(std::remove_const_t<typename Pair::first_type>(), typename Pair::second_type());
    Field map = Sequence(std::move(name), "map", std::move(element), std::move(elements), metaFlags);
    map.children[0].aligned = false;
    return map;
}

Field Ints(std::string name, const std::vector<int32_t>& values, uint32_t metaFlags = 0);
Field Strings(std::string name, const std::vector<std::string>& texts, uint32_t metaFlags = 0);
Field References(std::string name, const std::string& className, const std::vector<ObjectRef>& targets,
                 uint32_t metaFlags = 0);

Field Vector2(std::string name, std::array<float, 2> value, uint32_t metaFlags = 0);
Field Vector3(std::string name, std::array<float, 3> value, uint32_t metaFlags = 0);
Field Vector4(std::string name, std::array<float, 4> value, uint32_t metaFlags = 0);
Field Quaternion(std::string name, std::array<float, 4> value, uint32_t metaFlags = 0);
Field Color(std::string name, std::array<float, 4> value, uint32_t metaFlags = 0);
Field Rect(std::string name, std::array<float, 4> value, uint32_t metaFlags = 0);

using Hash128 = std::array<uint32_t, 4>;

Field Hash(std::string name, const Hash128& hash, uint32_t metaFlags = 0);
Field Guid(std::string name, const Hash128& guid, uint32_t metaFlags = 0);

/// Tells where bulk data lies in a resource file.
Field StreamingInfo(std::string name, uint64_t offset, uint32_t size, std::string path);

/// Appends the value as it lies in an object. The writer must stand at a multiple of 4 of the object's own bytes when
/// alignment matters, so objects are written into a writer of their own.
void WriteValue(ByteWriter& writer, const Field& field);

} // namespace GameData
