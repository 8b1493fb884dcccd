#include "Tests/Support/StoredLayout.h"

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Serialize/MemoryCacheReader.h"
#include "Runtime/Serialize/ObjectCopy.h"
#include "Runtime/Serialize/SafeBinaryRead.h"
#include "Runtime/Serialize/StoredValueConversions.h"
#include "Runtime/Serialize/TypeTreeGenerator.h"

#include <gtest/gtest.h>

#include <algorithm>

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
        else if (field.name == "m_FileID")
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

std::string GetBytes(const GameData::StoredObject& stored)
{
    GameData::ByteWriter writer;
    for (const Field& field : stored.fields)
        GameData::WriteValue(writer, field);
    return writer.Bytes();
}

TypeTree GetTree(const GameData::StoredObject& stored)
{
    constexpr int kFormatVersion = 22;
    GameData::ByteWriter writer;
    GameData::TypeTree(stored.className, stored.fields, stored.version).Write(writer, kFormatVersion);
    const uint8_t* cursor = reinterpret_cast<const uint8_t*>(writer.Bytes().data());
    TypeTree tree;
    EXPECT_TRUE(tree.ReadTypeTree(cursor, cursor + writer.Size(), kFormatVersion, false));
    return tree;
}

std::string DescribeNode(const TypeTree& tree, size_t index)
{
    if (index >= tree.GetData().m_Nodes.size())
        return "nothing";
    const TypeTreeIterator node(const_cast<TypeTreeShareableData*>(&tree.GetData()), index);
    return std::string(node->m_Level, ' ') + node.Type() + " " + node.Name() + ", version " +
           std::to_string(node->m_Version) + ", size " + std::to_string(node->m_ByteSize) +
           (node->m_MetaFlag & kMetaAligned ? ", aligned" : "");
}
} // namespace

void FillWithDistinctValues(GameData::StoredObject& object)
{
    uint32_t counter = 0;
    for (Field& field : object.fields)
        Fill(field, counter);
}

void ReadStoredObject(Object& object, const GameData::StoredObject& stored)
{
    const std::string bytes = GetBytes(stored);
    const auto* start = reinterpret_cast<const uint8_t*>(bytes.data());
    ReadObjectFromVector(object, dynamic_array<uint8_t>(start, start + bytes.size()), 0);
}

void ReadOlderStoredObject(Object& object, const GameData::StoredObject& stored)
{
    RegisterStoredValueConversions();
    const std::string bytes = GetBytes(stored);
    const TypeTree tree = GetTree(stored);
    MemoryCacheReader source(bytes.data(), bytes.size());
    SafeBinaryRead transfer(0, tree.Root(), 0);
    transfer.GetReader().InitRead(source, 0, bytes.size());
    object.VirtualTransferSafeRead(transfer);
    EXPECT_FALSE(transfer.GetReader().IsOutOfBounds());
}

void ExpectStoredAs(Object& object, const GameData::StoredObject& stored)
{
    TypeTree tree;
    TypeTreeGenerator generator(tree, 0);
    object.VirtualTransferTypeTree(generator);
    const TypeTree storedTree = GetTree(stored);
    for (size_t i = 0; i < std::max(tree.GetData().m_Nodes.size(), storedTree.GetData().m_Nodes.size()); ++i)
        ASSERT_EQ(DescribeNode(tree, i), DescribeNode(storedTree, i));

    dynamic_array<uint8_t> written;
    WriteObjectToVector(object, written, 0);
    const std::string expected = GetBytes(stored);
    ASSERT_EQ(written.size(), expected.size());
    for (size_t i = 0; i < expected.size(); ++i)
        ASSERT_EQ(written[i], uint8_t(expected[i])) << "at byte " << i;
}
