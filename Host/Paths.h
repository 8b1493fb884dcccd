#pragma once

#include <string>

/// Where the process runs and where its user keeps files. All paths are absolute, without a slash at their end.
///
/// The layout of macOS holds on every machine: a game is a bundle, "Sample.app", with its executable in
/// "Contents/MacOS", and the engine keeps its files in "Library" below the home folder.
namespace Host
{
std::string GetExecutablePath();

/// The bundle that contains the executable, or the executable's folder if there is no bundle.
std::string GetBundlePath();
/// The bundle's path at this moment: the user may have moved it since the start.
std::string GetPresentBundlePath();

/// Returns an empty text when the user has no home folder.
std::string GetHomeFolder();
std::string GetTemporaryFolder();

/// The folder for files that all users of the machine share.
std::string GetSharedApplicationSupportFolder();

/// Lets tests pretend that the process runs from this path, whether or not the file exists. An empty path ends that.
void OverrideExecutablePath(std::string path);
} // namespace Host
