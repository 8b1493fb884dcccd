/*
 * Cuts, joins and compares path names by looking for slashes and dots. The functions that shorten
 * a path return views into it and copy nothing; those that build one return a new string.
 * RemapPathRoot combines the others: it converts backslashes in copies, asks IsPathUnder whether
 * the path belongs to the folder, and lets AppendPathName mend the seam.
 */
#include "Runtime/Core/PathName.h"

#include "Runtime/Core/StringCompare.h"
#include "Runtime/Core/StringSplit.h"

#include <algorithm>

using core::string;
using core::string_ref;

namespace
{
/// The position of the last component's last dot, or npos.
size_t FindExtensionDot(string_ref path)
{
    const size_t dot = path.rfind('.');
    const size_t separator = path.rfind('/');
    // A dot in a folder's name does not count: in "a.b/c" the dot is at 1 and the separator at 3,
    // so the result is npos.
    return dot != string_ref::npos && (separator == string_ref::npos || dot > separator) ? dot : string_ref::npos;
}

string WithForwardSlashes(string_ref path)
{
    string converted(path, kMemTempAlloc);
    ConvertBackslashes(converted.data());
    return converted;
}

string_ref WithoutSlashBehind(string_ref path)
{
    // Takes off one slash at most, as the bool counts as 0 or 1: "a//" becomes "a/".
    return path.substr(0, path.size() - path.ends_with("/"));
}
} // namespace

string AppendPathName(string_ref first, string_ref second)
{
    string result(kMemTempAlloc);
    result.reserve(first.size() + second.size() + 1);
    result += first;
    // With an empty part there is no seam, and back() or front() would have no character to read.
    if (!first.empty() && !second.empty())
    {
        if (first.back() == '/' && second.front() == '/')
            second.remove_prefix(1);
        else if (first.back() != '/' && second.front() != '/')
            result += '/';
    }
    return result += second;
}

string_ref DeleteLastPathNameComponent(string_ref path)
{
    // Slashes behind the component and before it are skipped. For "a//b/" the component ends at 3,
    // its separator is at 2 and the parent ends at 0, which leaves "a".
    const size_t componentEnd = path.find_last_not_of("/");
    if (componentEnd == string_ref::npos)
        return string_ref();
    const size_t separator = path.rfind('/', componentEnd);
    if (separator == string_ref::npos)
        return string_ref();
    const size_t parentEnd = path.find_last_not_of("/", separator);
    return parentEnd == string_ref::npos ? string_ref("/") : path.substr(0, parentEnd + 1);
}

string_ref DeleteLastPathNameComponents(string_ref path, int count)
{
    for (; count > 0; --count)
        path = DeleteLastPathNameComponent(path);
    return path;
}

string_ref GetLastPathNameComponent(string_ref path)
{
    // Without a slash, npos + 1 wraps to 0 and the whole path is returned.
    return path.substr(path.rfind('/') + 1);
}

string_ref GetPathNameExtension(string_ref path)
{
    const size_t dot = FindExtensionDot(path);
    return dot == string_ref::npos ? string_ref() : path.substr(dot + 1);
}

string_ref DeletePathNameExtension(string_ref path)
{
    // A dot in front counts as well, so ".cfg" leaves nothing.
    return path.substr(0, FindExtensionDot(path));
}

string_ref GetPathAfterFirstSeparator(string_ref path)
{
    const size_t separator = path.find('/');
    return separator == string_ref::npos ? string_ref() : path.substr(separator + 1);
}

string_ref TrimLeadingSlash(string_ref path)
{
    // Two slashes in front are left alone: "//a" stays as it is.
    return path.size() >= 2 && path[0] == '/' && path[1] != '/' ? path.substr(1) : path;
}

void ConvertBackslashes(char* path)
{
    std::replace(path, path + strlen(path), '\\', '/');
}

void SplitPath(string_ref path, char separator, dynamic_array<string_ref>& components)
{
    core::SplitToRefs(path, separator, components);
}

string_ref SkipPathPrefix(string_ref path, string_ref prefix, PathPrefixPlace place, bool ignoreCase)
{
    // Only the beginning is searched for a prefix that must stand there.
    const string_ref searched = place == kPrefixAtStart ? path.substr(0, prefix.size()) : path;
    const size_t found = ignoreCase ? core::FindCaseInsensitive(searched, prefix) : searched.find(prefix);
    if (found != string_ref::npos)
        path.remove_prefix(found + prefix.size());
    // Slashes in front go even when the prefix was not found: "/a/b" becomes "a/b".
    return path.substr(path.find_first_not_of("/"));
}

bool IsPathUnder(string_ref path, string_ref folder)
{
    path = WithoutSlashBehind(path);
    folder = WithoutSlashBehind(folder);
    if (folder.empty())
        return true;
    if (!core::BeginsWithCaseInsensitive(path, folder))
        return false;
    // The next character decides, so that "ab/c" is not under "a". It exists, since the path
    // begins with the folder and is longer. A folder that still ends with a slash has brought its
    // own separator.
    return path.size() == folder.size() || path[folder.size()] == '/' || folder.ends_with("/");
}

string RemapPathRoot(string_ref path, string_ref from, string_ref to)
{
    const string converted = WithForwardSlashes(path);
    const string folder = WithForwardSlashes(from);
    // A path outside the folder is returned as it came, backslashes included.
    if (!IsPathUnder(converted, folder))
        return string(path, kMemString);
    // Moving "a\b" from "a" to "x" leaves "/b" behind the folder, and the seam gives "x/b".
    return AppendPathName(WithForwardSlashes(to), string_ref(converted).substr(folder.size()));
}

string NormalizePath(string_ref path)
{
    dynamic_array<string_ref> components(kMemTempAlloc), kept(kMemTempAlloc);
    SplitPath(path, '/', components);
    for (const string_ref component : components)
    {
        if (component == ".")
            continue;
        // A ".." removes the component before it, but stays when there is none or when that is a
        // ".." too: "a/../../b" becomes "../b".
        if (component == ".." && !kept.empty() && kept.back() != "..")
            kept.pop_back();
        else
            kept.push_back(component);
    }

    string result(kMemTempAlloc);
    result.reserve(path.size());
    if (path.starts_with("/"))
        result += '/';
    for (const string_ref component : kept)
        result.append(component).append("/");
    // Every component brought a slash, and the last one goes unless the path had it. When none is
    // kept, the slash in front must survive: "/a/.." gives "/".
    if (!kept.empty() && !path.ends_with("/"))
        result.pop_back();
    return result;
}
