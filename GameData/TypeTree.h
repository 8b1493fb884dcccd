#pragma once

#include "GameData/Field.h"

namespace GameData
{

/// The stored description of a class's layout, derived from its fields.
class TypeTree
{
public:
    TypeTree(const std::string& className, const std::vector<Field>& fields, uint16_t version = 1);

    /// Appends the tree in the layout of a serialized file's format version.
    void Write(ByteWriter& writer, int formatVersion) const;

    /// Returns a hash that differs where layouts differ.
    Hash128 Hash() const;

    bool operator==(const TypeTree&) const = default;

private:
    struct Node
    {
        std::string type;
        std::string name;
        uint16_t version;
        uint8_t level;
        uint8_t typeFlags;
        int32_t byteSize;
        uint32_t metaFlags;

        bool operator==(const Node&) const = default;
    };

    struct Extent
    {
        int32_t size;
        bool hasAlignment;
    };

    Extent Add(const Field& field, int level, uint32_t inheritedFlags);
    void WriteNested(ByteWriter& writer, int formatVersion, size_t& index) const;

    std::vector<Node> m_Nodes; // parents before their children
};

} // namespace GameData
