/*
 * Builds trees of fields that hold a type description and a value side by side, and writes the
 * values as bytes. The small functions for numbers end in Number, and those for strings,
 * references and sequences are put together from Struct and Array. WriteValue walks a finished
 * tree and writes neither names nor types, so the order of the children alone decides where a
 * value lands.
 */
#include "Tests/Support/GameData/Field.h"

#include <bit>

namespace GameData
{

// Holds any number as raw bits, with the count of bytes that it takes in the file.
Field Number(std::string type, std::string name, uint64_t bits, int width, uint32_t metaFlags)
{
    Field field;
    field.type = std::move(type);
    field.name = std::move(name);
    field.kind = Field::Kind::Number;
    field.metaFlags = metaFlags;
    field.bits = bits;
    field.width = width;
    return field;
}

Field Bool(std::string name, bool value, uint32_t metaFlags)
{
    return Number("bool", std::move(name), value, 1, metaFlags);
}

Field UInt8(std::string name, uint8_t value, uint32_t metaFlags)
{
    return Number("UInt8", std::move(name), value, 1, metaFlags);
}

// The conversion extends the sign: -2 becomes 0xFFFFFFFFFFFFFFFE, whose lowest byte is the 0xFE of
// the int8_t. The wider signed types rely on the same.
Field SInt8(std::string name, int8_t value, uint32_t metaFlags)
{
    return Number("SInt8", std::move(name), uint64_t(value), 1, metaFlags);
}

Field UInt16(std::string name, uint16_t value, uint32_t metaFlags)
{
    return Number("UInt16", std::move(name), value, 2, metaFlags);
}

Field SInt16(std::string name, int16_t value, uint32_t metaFlags)
{
    return Number("SInt16", std::move(name), uint64_t(value), 2, metaFlags);
}

Field Int(std::string name, int32_t value, uint32_t metaFlags)
{
    return Number("int", std::move(name), uint64_t(value), 4, metaFlags);
}

Field UInt(std::string name, uint32_t value, uint32_t metaFlags)
{
    return Number("unsigned int", std::move(name), value, 4, metaFlags);
}

Field SInt64(std::string name, int64_t value, uint32_t metaFlags)
{
    return Number("SInt64", std::move(name), uint64_t(value), 8, metaFlags);
}

Field UInt64(std::string name, uint64_t value, uint32_t metaFlags)
{
    return Number("UInt64", std::move(name), value, 8, metaFlags);
}

// Keeps the bit pattern: 1.0f is stored as 0x3F800000, where a plain conversion would store 1.
Field Float(std::string name, float value, uint32_t metaFlags)
{
    return Number("float", std::move(name), std::bit_cast<uint32_t>(value), 4, metaFlags);
}

Field Double(std::string name, double value, uint32_t metaFlags)
{
    return Number("double", std::move(name), std::bit_cast<uint64_t>(value), 8, metaFlags);
}

Field Struct(std::string name, std::string type, std::vector<Field> fields, uint32_t metaFlags)
{
    Field field;
    field.type = std::move(type);
    field.name = std::move(name);
    field.metaFlags = metaFlags;
    field.children = std::move(fields);
    return field;
}

/// The "Array" node that stands inside every sequence.
static Field Array(Field element, uint32_t metaFlags)
{
    // The child only describes what an element looks like. The values are in `elements` or `blob`,
    // so an empty array still has a full type.
    Field array = Struct("Array", "Array", {std::move(element)}, metaFlags);
    array.kind = Field::Kind::Array;
    array.typeFlags = 1;
    array.aligned = true;
    return array;
}

// Keeps the bytes in one string instead of a Field for each.
static Field ByteArray(Field element, std::string bytes, uint32_t metaFlags)
{
    Field array = Array(std::move(element), metaFlags);
    array.kind = Field::Kind::ByteArray;
    array.blob = std::move(bytes);
    return array;
}

Field String(std::string name, std::string text, uint32_t metaFlags)
{
    // The text's length is written before it, so it needs no end mark and may contain zero bytes.
    Field characters = ByteArray(Number("char", "data", 0, 1), std::move(text), 1);
    return Struct(std::move(name), "string", {std::move(characters)}, metaFlags);
}

Field Reference(std::string name, const std::string& className, ObjectRef target, uint32_t metaFlags)
{
    return Struct(std::move(name), "PPtr<" + className + ">",
                  {Int("m_FileID", target.file, 1), SInt64("m_PathID", target.pathID, 1)}, metaFlags);
}

Field TypelessData(std::string name, std::string bytes, uint32_t metaFlags)
{
    // The array node itself takes the name and type, without the struct that Bytes puts around it.
    // The written value is the same.
    Field field = ByteArray(UInt8("data", 0, metaFlags), std::move(bytes), metaFlags);
    field.type = "TypelessData";
    field.name = std::move(name);
    return field;
}

Field Bytes(std::string name, std::string bytes, uint32_t metaFlags)
{
    return Struct(std::move(name), "vector", {ByteArray(UInt8("data", 0), std::move(bytes), 0)}, metaFlags);
}

// `elements` must have the shape of `element`. Nothing checks it, and a reader that goes by the
// type would misread the rest.
Field Sequence(std::string name, std::string type, Field element, std::vector<Field> elements, uint32_t metaFlags)
{
    Field array = Array(std::move(element), 0);
    array.elements = std::move(elements);
    return Struct(std::move(name), std::move(type), {std::move(array)}, metaFlags);
}

void WriteValue(ByteWriter& writer, const Field& field)
{
    switch (field.kind)
    {
    case Field::Kind::Number:
        writer.Number(field.bits, field.width);
        break;
    case Field::Kind::Struct:
        for (const Field& child : field.children)
            WriteValue(writer, child);
        break;
    case Field::Kind::Array:
        // Counts elements, not bytes: three ints give a 3 and then 12 bytes.
        writer.U32(field.elements.size());
        for (const Field& element : field.elements)
            WriteValue(writer, element);
        break;
    case Field::Kind::ByteArray:
        writer.U32(field.blob.size());
        writer.Raw(field.blob);
        break;
    }
    // Comes after the whole value, children included, and also after an empty array.
    if (field.aligned)
        writer.Align();
}

} // namespace GameData
