#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

// Path names as text: nothing here looks at files. Paths are separated by '/'. The views point into the argument, and
// new strings are made under kMemTempAlloc.

/// Joins two parts with one separator at the seam. An empty part gives the other.
core::string AppendPathName(core::string_ref first, core::string_ref second);

/// Gives "a/b" for "a/b/c" and "a/b/c/", "/" for "/a", and nothing for "a".
core::string_ref DeleteLastPathNameComponent(core::string_ref path);
core::string_ref DeleteLastPathNameComponents(core::string_ref path, int count);

/// Returns the part behind the last '/': nothing for "a/".
core::string_ref GetLastPathNameComponent(core::string_ref path);
/// Gives "gz" for "a.tar.gz".
core::string_ref GetPathNameExtension(core::string_ref path);
core::string_ref DeletePathNameExtension(core::string_ref path);

/// Gives nothing when there is no '/'.
core::string_ref GetPathAfterFirstSeparator(core::string_ref path);
/// Removes a single slash only, and not that of "/" itself.
core::string_ref TrimLeadingSlash(core::string_ref path);

void ConvertBackslashes(char* path);

/// Appends the components that are not empty.
void SplitPath(core::string_ref path, char separator, dynamic_array<core::string_ref>& components);

enum PathPrefixPlace
{
    kPrefixAtStart,
    kPrefixAnywhere,
};
/// Returns the path without the prefix, if it has it, and without '/' in front.
core::string_ref SkipPathPrefix(core::string_ref path, core::string_ref prefix, PathPrefixPlace place, bool ignoreCase);

/// Whether the path is the folder or lies in it, in any case of letters. Everything lies in the empty folder.
bool IsPathUnder(core::string_ref path, core::string_ref folder);
/// Moves a path from one folder to another. Paths outside the first stay.
core::string RemapPathRoot(core::string_ref path, core::string_ref from, core::string_ref to);

/// Resolves "." and "..", and drops needless separators.
core::string NormalizePath(core::string_ref path);
