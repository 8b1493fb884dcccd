/*
 * Builds, edits and writes trees of Field nodes. The constructors all end in Number or Struct, and
 * sequences wrap their contents in an inner node named "Array", which holds a sample element for
 * the layout beside the real elements or bytes. The operators find nodes by name and change values
 * in place, leaving that sample alone so that a cleared sequence can grow again. WriteValue then
 * walks the finished tree depth first and turns it into bytes, guided by kind, width and alignment
 * but not by names, types, versions or flags.
 */
#include "GameData/Field.h"

namespace GameData
{

// Searches in order, so the first of several fields with the same name wins. The reference points
// into the vector and dies when that vector reallocates. The names that exist are gathered only on
// failure, for the message.
Field& FindField(std::vector<Field>& fields, std::string_view name, const std::string& owner)
{
    for (Field& field : fields)
        if (field.name == name)
            return field;
    std::string names;
    for (const Field& field : fields)
        names += " " + field.name;
    throw std::out_of_range(owner + " has no field " + std::string(name) + ", but these:" + names);
}

Field& Field::operator[](std::string_view child)
{
    return FindField(children, child, name);
}

/// The "Array" inside a sequence, or the field itself when it is one.
static Field& ArrayOf(Field& field)
{
    // A String or a Vector is a Struct around its "Array", while TypelessData is the byte array
    // itself; testing the kind lets callers treat both alike. A struct without an "Array" ends in
    // the out_of_range of FindField.
    const bool isArray = field.kind == Field::Kind::Array || field.kind == Field::Kind::ByteArray;
    return isArray ? field : field["Array"];
}

Field& Field::operator[](size_t index)
{
    // Throws std::out_of_range past the end. Byte arrays keep their contents in blob and leave
    // elements empty, so a string can't be indexed this way.
    return ArrayOf(*this).elements.at(index);
}

Field& Field::operator=(std::string_view bytes)
{
    // The new text may have another length, because count and padding are worked out only in
    // WriteValue.
    ArrayOf(*this).blob = bytes;
    return *this;
}

Field& Field::operator=(ObjectRef target)
{
    (*this)["m_FileID"] = target.file;
    (*this)["m_PathID"] = target.pathID;
    return *this;
}

Field& Field::AssignFloats(std::span<const float> values)
{
    // Checked before anything is assigned, so a wrong count leaves the field as it was. Three
    // values for a Color, which has four children, throw.
    if (values.size() != children.size())
        throw std::invalid_argument(name + " has " + std::to_string(children.size()) + " fields");
    for (size_t i = 0; i < values.size(); ++i)
        children[i] = values[i];
    return *this;
}

Field& Field::Append()
{
    Field& array = ArrayOf(*this);
    // Copies the sample element, whose values are the defaults it was built with. The reference
    // holds until the next Append, which may move the elements.
    return array.elements.emplace_back(array.children.front());
}

void Field::Clear()
{
    // Only the elements go; children keeps the sample that Append copies, which is why assigning a
    // vector can clear first and then append.
    ArrayOf(*this).elements.clear();
}

size_t Field::Size()
{
    // Counts elements, not bytes: a string reports 0, as its text is in blob.
    return ArrayOf(*this).elements.size();
}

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

Field SInt8(std::string name, int8_t value, uint32_t metaFlags)
{
    // The cast extends the sign, so -1 sets all 64 bits, but width limits what is stored to the
    // lowest byte, 0xFF. SInt16 and Int rely on the same.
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

Field Float(std::string name, float value, uint32_t metaFlags)
{
    // Keeps the bit pattern instead of converting the number: 1.0F becomes 0x3F800000, where a
    // plain conversion would store the integer 1.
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
    // The only child is the sample element. It describes the layout and is skipped when values are
    // written.
    Field array = Struct("Array", "Array", {std::move(element)}, metaFlags);
    array.kind = Field::Kind::Array;
    array.typeFlags = 1;
    array.aligned = true;
    return array;
}

// Holds the contents as one string instead of a Field per byte; the element still goes into
// children to describe the layout.
static Field ByteArray(Field element, std::string bytes, uint32_t metaFlags)
{
    Field array = Array(std::move(element), metaFlags);
    array.kind = Field::Kind::ByteArray;
    array.blob = std::move(bytes);
    return array;
}

Field String(std::string name, std::string text, uint32_t metaFlags)
{
    // Padding comes from the inner array, so the outer node needs no Align: "Door1" takes 4 bytes
    // of count, 5 of text and 3 of padding, 12 in all.
    Field characters = ByteArray(Number("char", "data", 0, 1), std::move(text), 1);
    return Struct(std::move(name), "string", {std::move(characters)}, metaFlags);
}

Field Reference(std::string name, const std::string& className, ObjectRef target, uint32_t metaFlags)
{
    // The 4-byte file index is followed directly by the 8-byte path ID, with no padding between
    // them, so a reference takes 12 bytes.
    return Struct(std::move(name), "PPtr<" + className + ">",
                  {Int("m_FileID", target.file, 0x800001), SInt64("m_PathID", target.pathID, 0x800001)}, metaFlags);
}

Field TypelessData(std::string name, std::string bytes, uint32_t metaFlags)
{
    // Renames the array node itself rather than wrapping it, so there is no child "Array" to look
    // up. The flags go to both the node and its element.
    Field field = ByteArray(UInt8("data", 0, metaFlags), std::move(bytes), metaFlags);
    field.type = "TypelessData";
    field.name = std::move(name);
    return field;
}

Field Bytes(std::string name, std::string bytes, uint32_t metaFlags)
{
    return Struct(std::move(name), "vector", {ByteArray(UInt8("data", 0), std::move(bytes), 0)}, metaFlags);
}

Field Sequence(std::string name, std::string type, Field element, std::vector<Field> elements, uint32_t metaFlags)
{
    Field array = Array(std::move(element), 0);
    // Replaces the padding that Array switches on, and must come before the return, which moves
    // type away. Nothing checks that the elements match the layout of the sample, so the caller
    // has to see to it.
    array.aligned = type != "map" && type != "set";
    array.elements = std::move(elements);
    return Struct(std::move(name), std::move(type), {std::move(array)}, metaFlags);
}

Field Ints(std::string name, const std::vector<int32_t>& values, uint32_t metaFlags)
{
    return Vector(
        std::move(name), values, [](int32_t value) { return Int("data", value); }, metaFlags);
}

Field Strings(std::string name, const std::vector<std::string>& texts, uint32_t metaFlags)
{
    return Vector(
        std::move(name), texts, [](const std::string& text) { return String("data", text); }, metaFlags);
}

Field References(std::string name, const std::string& className, const std::vector<ObjectRef>& targets,
                 uint32_t metaFlags)
{
    const auto describe = [&](ObjectRef target) { return Reference("data", className, target); };
    return Vector(std::move(name), targets, describe, metaFlags);
}

// The flags of the whole and of its parts are separate; Color is the one caller that passes some
// for the parts.
template <size_t Count>
static Field Floats(std::string name, std::string type, std::array<const char*, Count> parts,
                    const std::array<float, Count>& values, uint32_t metaFlags, uint32_t partMetaFlags = 0)
{
    std::vector<Field> fields;
    for (size_t i = 0; i < Count; ++i)
        fields.push_back(Float(parts[i], values[i], partMetaFlags));
    return Struct(std::move(name), std::move(type), std::move(fields), metaFlags);
}

/// Vectors, quaternions and colours always carry it.
static constexpr uint32_t kVectorFlag = 0x200000;

Field Vector2(std::string name, std::array<float, 2> value, uint32_t metaFlags)
{
    return Floats<2>(std::move(name), "Vector2f", {"x", "y"}, value, metaFlags | kVectorFlag);
}

Field Vector3(std::string name, std::array<float, 3> value, uint32_t metaFlags)
{
    return Floats<3>(std::move(name), "Vector3f", {"x", "y", "z"}, value, metaFlags | kVectorFlag);
}

Field Vector4(std::string name, std::array<float, 4> value, uint32_t metaFlags)
{
    return Floats<4>(std::move(name), "Vector4f", {"x", "y", "z", "w"}, value, metaFlags | kVectorFlag);
}

Field Quaternion(std::string name, std::array<float, 4> value, uint32_t metaFlags)
{
    return Floats<4>(std::move(name), "Quaternionf", {"x", "y", "z", "w"}, value, metaFlags | kVectorFlag);
}

Field Color(std::string name, std::array<float, 4> value, uint32_t metaFlags)
{
    return Floats<4>(std::move(name), "ColorRGBA", {"r", "g", "b", "a"}, value, metaFlags | kVectorFlag, 1);
}

Field Rect(std::string name, std::array<float, 4> value, uint32_t metaFlags)
{
    // Unlike the vectors above, a rectangle doesn't get kVectorFlag, and its layout has version 2.
    return Floats<4>(std::move(name), "Rectf", {"x", "y", "width", "height"}, value, metaFlags).Version(2);
}

Field Hash(std::string name, const Hash128& hash, uint32_t metaFlags)
{
    std::vector<Field> bytes;
    // Splits each word into bytes, lowest first: hash[0] = 0x04030201 gives 1, 2, 3, 4, and i = 5
    // takes bits 8 to 15 of hash[1]. Guid keeps the same four words whole.
    for (int i = 0; i < 16; ++i)
        bytes.push_back(UInt8("bytes[" + std::to_string(i) + "]", uint8_t(hash[i / 4] >> (8 * (i % 4)))));
    return Struct(std::move(name), "Hash128", std::move(bytes), metaFlags);
}

Field Guid(std::string name, const Hash128& guid, uint32_t metaFlags)
{
    std::vector<Field> words;
    for (int i = 0; i < 4; ++i)
        words.push_back(UInt("data[" + std::to_string(i) + "]", guid[i]));
    return Struct(std::move(name), "GUID", std::move(words), metaFlags);
}

Field StreamingInfo(std::string name, uint64_t offset, uint32_t size, std::string path)
{
    return Struct(std::move(name), "StreamingInfo",
                  {UInt64("offset", offset), UInt("size", size), String("path", std::move(path))})
        .Version(2);
}

// Recurses through the tree, so the padding of an inner field is written before that of the field
// around it.
void WriteValue(ByteWriter& writer, const Field& field)
{
    switch (field.kind)
    {
    case Field::Kind::Number:
        writer.Number(field.bits, field.width);
        break;
    case Field::Kind::Struct:
        // A struct adds no bytes of its own, neither count nor header; an empty one writes
        // nothing.
        for (const Field& child : field.children)
            WriteValue(writer, child);
        break;
    case Field::Kind::Array:
        // The count goes first, even when it is 0. The sample in children isn't written, so an
        // empty array takes just these 4 bytes.
        writer.U32(field.elements.size());
        for (const Field& element : field.elements)
            WriteValue(writer, element);
        break;
    case Field::Kind::ByteArray:
        writer.U32(field.blob.size());
        writer.Raw(field.blob);
        break;
    }
    // Comes after the whole content, since the padding depends on where it ended: an aligned Bool
    // at offset 0 takes 1 byte and 3 of padding. Where an inner field has already padded, aligning
    // again adds nothing.
    if (field.aligned)
        writer.Align();
}

} // namespace GameData
