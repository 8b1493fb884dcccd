#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

/// The values that bundles, preferences and devices are described with, and the files that hold them.
namespace Host
{
/// Any other kind, such as a list: kept to be written back as it was.
struct EncodedProperty
{
    std::string bytes;
    bool operator==(const EncodedProperty&) const = default;
};

/// A number keeps its kind. Booleans are the integers 0 and 1.
using Property = std::variant<int64_t, double, std::string, std::vector<uint8_t>, EncodedProperty>;
using PropertyMap = std::map<std::string, Property, std::less<>>;

/// The string under a key; empty when there is none.
const std::string& GetString(const PropertyMap& properties, std::string_view key);

/// Reads a property list file, binary or XML. Nothing when it is missing or damaged.
std::optional<PropertyMap> ReadPropertyList(const std::string& path);

/// The bytes of a binary property list.
std::string EncodePropertyList(const PropertyMap& properties);
/// Reads a property list from bytes, which may also be XML. Returns nothing when they are damaged.
std::optional<PropertyMap> DecodePropertyList(const std::string& bytes);
} // namespace Host
