/*
 * Converts between the bytes of property lists and a PropertyMap, by way of libplist's trees of
 * nodes. Decoding needs a dictionary at the root and turns each of its values into a C++ type;
 * encoding builds a node for each value and writes the tree in the binary format. Kinds without a
 * C++ type here, such as arrays and dates, are kept as encoded bytes of their own and parsed again
 * when the map is written.
 */
#include "Host/PropertyList.h"

#include <cstdlib>
#include <fstream>
#include <memory>
#include <plist/plist.h>
#include <sstream>

namespace
{
using Node = std::unique_ptr<void, decltype(&plist_free)>;

Node Parse(const std::string& bytes)
{
    // Stays null when the bytes can't be parsed. The Node then holds nothing, and plist_free isn't
    // called.
    plist_t root = nullptr;
    plist_from_memory(bytes.data(), bytes.size(), &root);
    return Node(root, plist_free);
}

std::string Encode(plist_t root)
{
    char* bytes = nullptr;
    uint32_t length = 0;
    plist_to_bin(root, &bytes, &length);
    std::string encoded(bytes, length);
    plist_to_bin_free(bytes);
    return encoded;
}

Host::Property FromNode(plist_t node)
{
    switch (plist_get_node_type(node))
    {
    case PLIST_BOOLEAN:
        // Becomes the integer 0 or 1, and so is written as an integer when the map is encoded
        // again.
        return int64_t(plist_bool_val_is_true(node));
    case PLIST_UINT:
    {
        uint64_t value = 0;
        plist_get_uint_val(node, &value);
        return int64_t(value);
    }
    case PLIST_REAL:
    {
        double value = 0;
        plist_get_real_val(node, &value);
        return value;
    }
    case PLIST_STRING:
    {
        uint64_t length = 0;
        const char* text = plist_get_string_ptr(node, &length);
        // The text belongs to the node, so it is copied, by its length rather than up to the first
        // zero.
        return std::string(text, length);
    }
    case PLIST_DATA:
    {
        uint64_t length = 0;
        const char* bytes = plist_get_data_ptr(node, &length);
        return std::vector<uint8_t>(bytes, bytes + length);
    }
    default:
        return Host::EncodedProperty{Encode(node)};
    }
}

/// Reads the key as a normal text, since the library's own function for keys ends the process over a zero in one.
std::string GetKey(plist_t value)
{
    const Node key = Parse(Encode(plist_dict_item_get_key(value)));
    uint64_t length = 0;
    const char* text = key ? plist_get_string_ptr(key.get(), &length) : nullptr;
    return text ? std::string(text, length) : std::string();
}

struct MakeNode
{
    plist_t operator()(int64_t value) const { return plist_new_uint(value); }
    plist_t operator()(double value) const { return plist_new_real(value); }
    plist_t operator()(const std::string& value) const { return plist_new_string(value.c_str()); }
    plist_t operator()(const std::vector<uint8_t>& value) const
    {
        return plist_new_data(reinterpret_cast<const char*>(value.data()), value.size());
    }
    // Releases the node because plist_dict_set_item takes ownership of it: the dictionary frees it
    // together with its other items.
    plist_t operator()(const Host::EncodedProperty& value) const { return Parse(value.bytes).release(); }
};
} // namespace

// Gives an empty text for a missing key and also for a value of another type. Otherwise the
// reference points into the map, and holds only as long as that entry does.
const std::string& Host::GetString(const PropertyMap& properties, std::string_view key)
{
    static const std::string s_None;
    const auto found = properties.find(key);
    const std::string* text = found != properties.end() ? std::get_if<std::string>(&found->second) : nullptr;
    return text ? *text : s_None;
}

std::optional<Host::PropertyMap> Host::ReadPropertyList(const std::string& path)
{
    std::ifstream file(path, std::ios::binary);
    std::ostringstream text;
    text << file.rdbuf(); // fails quietly when the file cannot be read
    return DecodePropertyList(text.str());
}

std::optional<Host::PropertyMap> Host::DecodePropertyList(const std::string& bytes)
{
    const Node root = Parse(bytes);
    if (!root || plist_get_node_type(root.get()) != PLIST_DICT)
        return std::nullopt;

    PropertyMap properties;
    plist_dict_iter position = nullptr;
    plist_dict_new_iter(root.get(), &position);
    plist_t value = nullptr;
    // The function returns nothing, so the comma passes on the value, which is null after the last
    // item.
    while (plist_dict_next_item(root.get(), position, nullptr, &value), value)
        properties.emplace(GetKey(value), FromNode(value));
    free(position);
    return properties;
}

std::string Host::EncodePropertyList(const PropertyMap& properties)
{
    const Node root(plist_new_dict(), plist_free);
    for (const auto& [key, value] : properties)
        if (const plist_t node = std::visit(MakeNode(), value)) // null for values that came from a damaged file
            plist_dict_set_item(root.get(), key.c_str(), node);
    return Encode(root.get());
}
