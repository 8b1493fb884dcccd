/*
 * Turns bundle names, URLs and hashes into folder paths, and reads and writes the small text files
 * that record when a cache expires and when a version was last used. Both kinds of file hold one
 * value a line, and go through ReadLines on the way in and ReplaceInfoFile on the way out. Nothing
 * is kept between calls; the disk holds the only state.
 */
#include "Runtime/Files/BundleCache/CacheLayout.h"

#include "Runtime/Core/Format.h"
#include "Runtime/Core/GUID.h"
#include "Runtime/Core/HexText.h"
#include "Runtime/Core/ParseNumber.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Core/StringSplit.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Files/FileSystemEntry.h"

#include <algorithm>
#include <cinttypes>
#include <mbedtls/sha1.h>

using core::string;
using core::string_ref;

namespace
{
constexpr int kCacheFormat = 1;
constexpr string_ref kVersionFormat = "-1"; // older files begin with a time, which is positive

// The lines point into the text, which must outlive them and stay unchanged while they are used.
bool ReadLines(string_ref folder, string& text, dynamic_array<string_ref>& lines)
{
    if (!ReadTextFile(text, AppendPathName(folder, kCacheInfoFile)))
        return false;
    core::SplitToRefs(text, '\n', lines);
    return true;
}

/// Another game that reads the file meanwhile, and the next one after a crash, finds the old text or the new.
bool ReplaceInfoFile(string_ref folder, string_ref text)
{
    GUID guid;
    CreateGUID(guid);
    const string path = AppendPathName(folder, kCacheInfoFile);
    // The new text goes to a file beside the old one, which then takes its place by a move. The
    // GUID keeps two writers of the same folder from sharing that file.
    FileSystemEntry written(ResolvePath(path + "." + GUIDToString(guid))), info(ResolvePath(path));
    if (WriteBytesToFile(text.data(), text.size(), written.Path()) && written.Move(info))
        return true;
    written.Delete();
    return false;
}
} // namespace

string GetVersionFolderName(string_ref url, string_ref name, const Hash128& hash)
{
    string bundle(name, kMemTempAlloc);
    if (bundle.empty())
    {
        // The query goes first, since it may hold slashes and dots of its own:
        // "a/level1.bundle?v=1.2/x" becomes "a/level1.bundle", then "level1.bundle", then
        // "level1".
        bundle = url.substr(0, url.find('?'));
        std::replace(bundle.begin(), bundle.end(), '\\', '/');
        bundle = string(DeletePathNameExtension(GetLastPathNameComponent(bundle)), kMemTempAlloc);
    }
    return AppendPathName(bundle, Hash128ToString(hash));
}

string GetLegacyCacheFolderName(string_ref url, const Hash128& hash)
{
    const string_ref file = GetLastPathNameComponent(url);
    string named(file.substr(0, file.find('?')), kMemTempAlloc);
    // A zero hash adds nothing. Any change to this text changes the digest, and folders that older
    // players made would no longer be found.
    if (hash != Hash128())
        named += Hash128ToString(hash);

    uint8_t digest[20];
    mbedtls_sha1_ret(reinterpret_cast<const uint8_t*>(named.c_str()), named.size(), digest);
    return core::BytesToHexString(digest, sizeof(digest));
}

bool IsVersionHash(string_ref folderName)
{
    return folderName.size() == 2 * sizeof(Hash128) &&
           std::all_of(folderName.begin(), folderName.end(), [](char c) { return core::HexDigitValue(c) >= 0; });
}

string GetPathInside(string_ref path)
{
    // The file system takes '\' for a separator, and ends a path at a NUL.
    string result(kMemTempAlloc), converted(path, kMemTempAlloc);
    std::replace(converted.begin(), converted.end(), '\\', '/');
    dynamic_array<string_ref> components(kMemTempAlloc);
    SplitPath(converted, '/', components);
    for (const string_ref component : components)
    {
        // Such components are refused, not resolved: even "a/../b", which stays inside, gives an
        // empty path.
        if (component == "." || component == ".." || component.find('\0') != string_ref::npos)
            return string(kMemTempAlloc);
        result = AppendPathName(result, component);
    }
    return result;
}

string_ref ParseManifestHash(string_ref manifest)
{
    if (manifest.find("ManifestFileVersion") == string_ref::npos)
        return {};
    size_t position = 0;
    // Each search starts where the previous key was found, so the order of the keys leads to the
    // hash under AssetFileHash and passes over a "Hash" that stands earlier. From "    Hash: 12ab"
    // the result is "12ab", which points into the manifest's text.
    for (const string_ref key : {"Hashes", "  AssetFileHash", "    Hash"})
    {
        position = manifest.find(key, position);
        if (position == string_ref::npos)
            return {};
    }
    position = manifest.find(": ", position);
    if (position == string_ref::npos)
        return {};
    const string_ref value = manifest.substr(position + 2);
    return value.substr(0, value.find('\n'));
}

bool ReadCacheInfoFile(string_ref cacheFolder, int64_t& expiryTime, int64_t& oldestUse)
{
    string text(kMemTempAlloc);
    dynamic_array<string_ref> lines(kMemTempAlloc);
    // A file that was cut short could name a time long ago, and the cache would be thrown away.
    if (!ReadLines(cacheFolder, text, lines) || lines.size() < 3 || !text.ends_with("\n") ||
        !std::all_of(lines.begin(), lines.begin() + 3, core::IsUnsignedInteger) || core::StringToInt64(lines[1]) <= 0)
        return false;
    // Lines of 9000, 1 and 5000 give an expiry time of 9000 and an oldest use of 5000. The 1 is
    // the format, of which any positive number passes.
    expiryTime = core::StringToInt64(lines[0]);
    oldestUse = core::StringToInt64(lines[2]);
    return true;
}

bool WriteCacheInfoFile(string_ref cacheFolder, int64_t expiryTime, int64_t oldestUse)
{
    return ReplaceInfoFile(cacheFolder,
                           core::Format("%" PRIu64 "\n%d\n%" PRIu64 "\n", expiryTime, kCacheFormat, oldestUse));
}

bool ReadVersionInfoFile(string_ref versionFolder, VersionInfo& info)
{
    string text(kMemTempAlloc);
    dynamic_array<string_ref> lines(kMemTempAlloc);
    if (!ReadLines(versionFolder, text, lines) || lines.size() < 4 || core::StringToInt64(lines[0]) >= 0)
        return false;
    // A negative count reads as 0. The subtraction below cannot wrap, as there are at least four
    // lines here; a count of 2 needs five.
    const size_t count = std::max<int64_t>(core::StringToInt64(lines[2]), 0);
    if (count > lines.size() - 3)
        return false;

    // Changed only after all the checks, so a damaged file leaves the caller's info as it was.
    info.lastUsed = core::StringToInt64(lines[1]);
    info.files.clear();
    for (size_t i = 0; i < count; ++i)
        info.files.emplace_back(lines[3 + i]);
    return true;
}

bool WriteVersionInfoFile(string_ref versionFolder, const VersionInfo& info)
{
    string text(kVersionFormat, kMemTempAlloc);
    text += core::Format("\n%" PRId64 "\n%zu\n", info.lastUsed, info.files.size());
    for (const string& file : info.files)
        text.append(file).append("\n");
    return ReplaceInfoFile(versionFolder, text);
}
