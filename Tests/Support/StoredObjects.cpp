#include "Tests/Support/StoredObjects.h"

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Serialize/MemoryCacheReader.h"
#include "Runtime/Serialize/MemoryCacheWriter.h"
#include "Runtime/Serialize/StoredInput.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"

#include <gtest/gtest.h>
#include <stdexcept>

using GameData::Field;

namespace
{
void Fill(Field& field, uint32_t& counter, size_t elementCount = 2)
{
    switch (field.kind)
    {
    case Field::Kind::Number:
        ++counter;
        if (field.type == "bool")
            field = counter % 2 == 0;
        else if (field.name == "m_PathID")
            field = 0;
        else
            field = counter;
        break;
    case Field::Kind::ByteArray:
        field.blob = "text " + std::to_string(++counter);
        break;
    case Field::Kind::Array:
        if (field.elements.empty())
            field.elements.assign(elementCount, field.children.front());
        for (Field& element : field.elements)
            Fill(element, counter);
        break;
    case Field::Kind::Struct:
        for (Field& child : field.children)
            Fill(child, counter, field.type == "map" ? 1 : 2); // the engine's order of entries is its own
        break;
    }
}

TypeTree TreeOf(const GameData::StoredObject& stored)
{
    constexpr int kFormatVersion = 22;
    GameData::ByteWriter writer;
    GameData::TypeTree(stored.className, stored.fields, stored.version).Write(writer, kFormatVersion);
    const uint8_t* bytes = reinterpret_cast<const uint8_t*>(writer.Bytes().data());
    StoredInput input(bytes, bytes + writer.Size(), false);
    TypeTree tree;
    if (!tree.ReadTypeTree(input, kFormatVersion))
        throw std::logic_error("the engine refuses the type tree");
    return tree;
}

std::string Describe(const TypeTree& tree)
{
    std::string text;
    for (size_t i = 0; i < tree.GetData().m_Nodes.size(); ++i)
    {
        const TypeTreeIterator node(const_cast<TypeTreeShareableData*>(&tree.GetData()), i);
        char line[300];
        snprintf(line, sizeof(line), "%*s%s %s, size %d, version %d, flags %x, type flags %x\n", node->m_Level, "",
                 node.Type(), node.Name(), node->m_ByteSize, node->m_Version, node->m_MetaFlag, node->m_TypeFlags);
        text += line;
    }
    return text;
}
} // namespace

void ReadStored(Object& object, const GameData::StoredObject& stored)
{
    const std::string bytes = StoredBytes(stored);
    MemoryCacheReader source(bytes.data(), bytes.size());
    StreamedBinaryRead transfer(0);
    transfer.GetReader().InitRead(source, 0, bytes.size());
    object.VirtualTransferStreamedRead(transfer);
    if (transfer.GetReader().End() != bytes.size())
        throw std::logic_error("the object was not read to its end");
}

void ReadStoredWithTypeTree(Object& object, const GameData::StoredObject& stored, GameData::ByteOrder order)
{
    const std::string bytes = StoredBytes(stored, order);
    const TypeTree tree = TreeOf(stored);
    MemoryCacheReader source(bytes.data(), bytes.size());
    SafeBinaryRead transfer(order == GameData::ByteOrder::Big ? uint64_t(kTransferSwapBytes) : 0, tree.Root(), 0);
    transfer.GetReader().InitRead(source, 0, bytes.size());
    object.VirtualTransferSafeRead(transfer);
}

std::string StoredBytes(const GameData::StoredObject& stored, GameData::ByteOrder order)
{
    GameData::ByteWriter writer(order);
    for (const Field& field : stored.fields)
        GameData::WriteValue(writer, field);
    return writer.Bytes();
}

std::string WriteStored(Object& object, uint64_t transferFlags)
{
    dynamic_array<uint8_t> data;
    MemoryCacheWriter sink(data);
    StreamedBinaryWrite transfer(transferFlags);
    transfer.GetWriter().InitWrite(sink);
    object.VirtualTransferStreamedWrite(transfer);
    transfer.GetWriter().CompleteWriting();
    return std::string(reinterpret_cast<const char*>(data.data()), data.size());
}

static TypeTree TreeOf(Object& object, uint64_t transferFlags)
{
    TypeTree tree;
    TypeTreeGenerator generator(tree, transferFlags);
    object.VirtualTransferTypeTree(generator);
    return tree;
}

std::string DescribeLayout(Object& object)
{
    return Describe(TreeOf(object, 0));
}

/// The layout of a field, without values.
static Field FieldOf(TypeTreeIterator node)
{
    constexpr uint32_t kAlignment = kMetaAligned | kMetaAlignedInside;
    Field field = GameData::Struct(node.Name(), node.Type(), {}, node->m_MetaFlag & ~kAlignment);
    field.version = node->m_Version;
    field.typeFlags = node->m_TypeFlags;
    field.aligned = node->m_MetaFlag & kMetaAligned;
    TypeTreeIterator child = node.Children();
    if (!child)
    {
        field.kind = Field::Kind::Number;
        field.width = node->m_ByteSize;
    }
    else if (node.IsArray())
    {
        field.children = {FieldOf(child.Next())};
        const Field& element = field.children.front();
        const bool isOfBytes = element.kind == Field::Kind::Number && element.width == 1 && !element.aligned;
        field.kind = isOfBytes ? Field::Kind::ByteArray : Field::Kind::Array;
    }
    else
    {
        for (; child; child = child.Next())
            field.children.push_back(FieldOf(child));
    }
    return field;
}

static void ReadValue(Field& field, const std::string& bytes, size_t& position)
{
    const auto readNumber = [&](int width)
    {
        uint64_t number = 0;
        position += bytes.copy(reinterpret_cast<char*>(&number), size_t(width), position);
        return number;
    };
    switch (field.kind)
    {
    case Field::Kind::Number:
        field.bits = readNumber(field.width);
        break;
    case Field::Kind::Struct:
        for (Field& child : field.children)
            ReadValue(child, bytes, position);
        break;
    case Field::Kind::Array:
        for (uint64_t count = readNumber(4); count > 0; --count)
            ReadValue(field.Append(), bytes, position);
        break;
    case Field::Kind::ByteArray:
    {
        const uint64_t size = readNumber(4);
        field.blob = bytes.substr(position, size);
        position += size;
        break;
    }
    }
    if (field.aligned)
        position = (position + 3) / 4 * 4;
}

GameData::StoredObject TakeStored(Object& object, uint64_t transferFlags)
{
    const std::string bytes = WriteStored(object, transferFlags);
    Field root = FieldOf(TreeOf(object, transferFlags).Root());
    size_t position = 0;
    for (Field& field : root.children)
        ReadValue(field, bytes, position);
    if (position != bytes.size())
        throw std::logic_error(root.type + " does not write what its layout says");
    return {.classID = object.GetType().persistentTypeID,
            .className = root.type,
            .fields = std::move(root.children),
            .version = root.version};
}

std::string DescribeLayout(const GameData::StoredObject& stored)
{
    return Describe(TreeOf(stored));
}

void FillWithDistinctValues(GameData::StoredObject& stored)
{
    uint32_t counter = 0;
    for (Field& field : stored.fields)
        Fill(field, counter);
}

void ExpectStoredAs(Object& object, GameData::StoredObject stored)
{
    EXPECT_EQ(DescribeLayout(object), DescribeLayout(stored));
    EXPECT_EQ(WriteStored(object), StoredBytes(stored)) << stored.className;

    FillWithDistinctValues(stored);
    for (GameData::Field& field : stored.fields)
        if (field.name == "m_GameObject")
            field = GameData::ObjectRef();
    ReadStored(object, stored);
    EXPECT_EQ(WriteStored(object), StoredBytes(stored)) << stored.className;
}
