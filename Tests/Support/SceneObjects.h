#pragma once

#include "Runtime/Math/Vector3f.h"

#include <functional>
#include <span>

class GameObject;
class Material;
class Mesh;
class MeshRenderer;
class Texture2D;
namespace GameData
{
struct MeshDescription;
struct Texture2DDescription;
} // namespace GameData

// What the scenes of picture tests are made of: as if a file had brought it.

Mesh& MakeMesh(const GameData::MeshDescription& description);
Texture2D& MakeTexture(const GameData::Texture2DDescription& description);

/// A game object that shows the mesh.
MeshRenderer& AddMeshObject(Mesh& mesh, const Material& material, const Vector3f& position, const Vector3f& size);

// What stories do to their things in the end, when nothing may look different.

/// Switches objects: those that are on go and come, the others come and go.
void SwitchForAMoment(std::span<GameObject* const> objects);
/// Asks while clones of the objects are in their places. The originals are off afterwards.
bool AskOfClones(std::span<GameObject* const> originals, const std::function<bool()>& question);
