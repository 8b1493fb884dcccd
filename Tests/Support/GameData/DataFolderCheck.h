#pragma once

namespace GameData
{

struct DataFolder;

/// Throws where a scene or an asset refers to an object of another class than it wants, or to none, and where a
/// component lacks one that it needs. The engine would go on without: a sprite isn't drawn, a door has no hinge, and
/// nobody says why.
void CheckDataFolder(const DataFolder& data);

} // namespace GameData
