#pragma once

#include <map>
#include <string>

namespace GameData
{

struct DataFolder;
struct SerializedFile;

/// Throws where a scene or an asset refers to an object of another class than it wants, or to none, and where a
/// component lacks one that it needs. The engine would go on without: a sprite isn't drawn, a door has no hinge, and
/// nobody says why.
void CheckDataFolder(const DataFolder& data);

/// Checks the files of a bundle, by the names that they have for each other.
void CheckFiles(const std::map<std::string, const SerializedFile*>& files);

} // namespace GameData
