#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

/// The property values of bundles, preferences and devices, and the files that hold them.
namespace Host
{
/// A value of any other type, such as a list. It is written back as it was.
struct EncodedProperty
{
    std::string bytes;
    bool operator==(const EncodedProperty&) const = default;
};

/// A number stays an integer or a real one. Booleans become the integers 0 and 1.
using Property = std::variant<int64_t, double, std::string, std::vector<uint8_t>, EncodedProperty>;
using PropertyMap = std::map<std::string, Property, std::less<>>;

/// The string under a key, or an empty one when there is none.
const std::string& GetString(const PropertyMap& properties, std::string_view key);

/// Reads a property list file, binary or XML. Returns nothing when it is missing or damaged.
std::optional<PropertyMap> ReadPropertyList(const std::string& path);

/// Returns the bytes of a binary property list.
std::string EncodePropertyList(const PropertyMap& properties);
/// Reads a property list from bytes, binary or XML. Returns nothing when they are damaged.
std::optional<PropertyMap> DecodePropertyList(const std::string& bytes);
} // namespace Host
