#pragma once

#include <compare>
#include <cstdint>

/// A stored object: the file, by the number that the persistent manager gave it, and the object's path ID in the file.
struct SerializedObjectIdentifier
{
    int32_t serializedFileIndex = -1; ///< -1: none
    int64_t pathID = 0;               ///< 0: no object

    auto operator<=>(const SerializedObjectIdentifier&) const = default;
};

/// A stored object as a file names it: 0 is the file itself, n its n-th external reference.
struct LocalSerializedObjectIdentifier
{
    int32_t localSerializedFileIndex = 0;
    int64_t pathID = 0;

    auto operator<=>(const LocalSerializedObjectIdentifier&) const = default;
};
