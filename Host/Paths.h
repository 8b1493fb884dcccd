#pragma once

#include <string>

/// Where the process runs and where its user keeps files: absolute paths without a slash at their end.
///
/// The target's layout holds on every machine. A game is a bundle, "Sample.app", whose executable lies in its
/// "Contents/MacOS", and below the home folder the engine keeps its files in "Library".
namespace Host
{
std::string GetExecutablePath();

/// The bundle that holds the executable. Of a program outside any bundle, the folder that holds the program.
std::string GetBundlePath();
/// The bundle's path at this moment: the user may have moved it since the start.
std::string GetPresentBundlePath();

/// Empty when the user has none.
std::string GetHomeFolder();
std::string GetTemporaryFolder();

/// The folder for files that all users of the machine share.
std::string GetSharedApplicationSupportFolder();

/// Lets tests pretend that the process runs from this path, whether or not the file exists. "" ends that.
void OverrideExecutablePath(std::string path);
} // namespace Host
