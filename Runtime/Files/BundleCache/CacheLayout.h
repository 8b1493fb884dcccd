#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/Core/String.h"

// How bundles lie in a cache's folder: one folder a bundle, and in it one a version, named by the version's hash.
//
//     <cache>/__info                          when the whole cache expires
//     <cache>/Bundles/level1/<hash>/__info    when the version was last used, and its files
//     <cache>/Bundles/level1/<hash>/__data    the bundle
//     <cache>/Bundles/level1/<hash>/__lock    locked by everyone who uses the version, or by the one who writes it
//
// Older players put each version straight into the cache's folder, under a name made of its URL.

constexpr const char* kCacheInfoFile = "__info";
constexpr const char* kCacheDataFile = "__data";
constexpr const char* kCacheLockFile = "__lock";

/// The version's folder in a cache, "Bundles/level1/<hash>". A bundle without a name is called like the file of its
/// URL.
core::string GetVersionFolderName(core::string_ref url, core::string_ref name, const Hash128& hash);
core::string GetLegacyCacheFolderName(core::string_ref url, const Hash128& hash);

/// Whether a folder of a bundle is one of its versions.
bool IsVersionHash(core::string_ref folderName);

/// The same path without needless separators, when it names something below the folder that it starts from. Empty when
/// it leads out of it, or names the folder itself.
core::string GetPathInside(core::string_ref path);

/// The hash of the bundle that a manifest describes, as text. Empty when there is none.
core::string_ref ParseManifestHash(core::string_ref manifest);

/// Returns false when the file is missing or damaged; the arguments then stay as they are.
bool ReadCacheInfoFile(core::string_ref cacheFolder, int64_t& expiryTime, int64_t& oldestUse);
bool WriteCacheInfoFile(core::string_ref cacheFolder, int64_t expiryTime, int64_t oldestUse);

struct VersionInfo
{
    int64_t lastUsed = 0; ///< seconds since 1970
    dynamic_array<core::string> files;
};
/// Returns false when the file is missing or damaged.
bool ReadVersionInfoFile(core::string_ref versionFolder, VersionInfo& info);
bool WriteVersionInfoFile(core::string_ref versionFolder, const VersionInfo& info);
