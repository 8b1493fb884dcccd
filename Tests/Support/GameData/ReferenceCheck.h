#pragma once

namespace GameData
{

struct DataFolder;

/// Throws where a scene or an asset refers to an object of another class than it wants, or to none. The engine takes
/// such a reference for an empty one: a sprite isn't drawn, and nobody says why.
void CheckReferences(const DataFolder& data);

} // namespace GameData
