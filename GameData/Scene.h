#pragma once

#include "GameData/SerializedFile.h"

#include <optional>

namespace GameData
{

/// A game object and its transform, as other objects of the same file refer to them. Passes for the game object's
/// reference where one is wanted.
struct GameObjectRef
{
    ObjectRef gameObject;
    ObjectRef transform;

    operator ObjectRef() const { return gameObject; }
};

struct RectPlacement
{
    std::array<float, 2> anchorMin = {0.5F, 0.5F};
    std::array<float, 2> anchorMax = {0.5F, 0.5F};
    std::array<float, 2> anchoredPosition = {0, 0};
    std::array<float, 2> sizeDelta = {100, 100};
    std::array<float, 2> pivot = {0.5F, 0.5F};
};

/// The tags that every game has.
struct Tag
{
    enum : uint16_t
    {
        kUntagged = 0,
        kRespawn = 1,
        kFinish = 2,
        kMainCamera = 5, ///< for Camera::GetMain()
        kPlayer = 6,
        kGameController = 7,
    };
};

/// Makes a rotation: about z first, then x, then y.
std::array<float, 4> Euler(const std::array<float, 3>& degrees);

struct Placement
{
    GameObjectRef parent = {};
    std::array<float, 3> position = {0, 0, 0};
    std::array<float, 4> rotation = {0, 0, 0, 1};
    std::array<float, 3> scale = {1, 1, 1};
    uint32_t layer = 0;
    uint16_t tag = Tag::kUntagged; // the game's own ones count from 20000
    bool isActive = true;
    std::optional<RectPlacement> rect = {}; // makes the transform a RectTransform
};

/// Adds a game object with a transform. It becomes the parent's last child.
GameObjectRef AddGameObject(SerializedFile& file, std::string name, const Placement& placement = {});

/// Adds a component of any class; its fields are those that follow "m_GameObject".
ObjectRef AddComponent(SerializedFile& file, const GameObjectRef& owner, StoredObject component);

/// Does the same for behaviours, whose fields follow "m_Enabled".
ObjectRef AddBehaviour(SerializedFile& file, const GameObjectRef& owner, StoredObject behaviour, bool isEnabled = true);

/// An object that fields of a script refer to by number, see ManagedReference().
struct ManagedObject
{
    int64_t id;
    std::string className;
    std::string namespaceName;
    std::string assembly;
    std::vector<Field> fields;
};

/// Adds a script component. The fields are those of the script class, all of them and in the order in which it declares
/// them, unless the data have field names (DataFolder::hasFieldNames). They are described like any others: what scripts
/// store in another way is adapted.
ObjectRef AddScriptComponent(SerializedFile& file, const GameObjectRef& owner, ObjectRef script,
                             std::vector<Field> fields, std::vector<ManagedObject> managedObjects = {});

/// Adds an instance of a script that stands alone, as an asset.
ObjectRef AddScriptAsset(SerializedFile& file, std::string name, ObjectRef script, std::vector<Field> fields,
                         std::vector<ManagedObject> managedObjects = {});

/// Fields of scripts that hold objects by reference.
Field ManagedReference(std::string name, int64_t id);
Field ManagedReferences(std::string name, std::string className, const std::vector<int64_t>& ids);

/// The asset that names a script's class.
StoredObject MonoScript(std::string className, std::string namespaceName = "", std::string assembly = "Game.dll",
                        int32_t executionOrder = 0);

/// The files of a scene. References from the scene call the shared assets file 2, and the managers' assets, where
/// scripts are, file 1.
struct Scene
{
    Scene(std::string path, std::string sharedAssetsPath);

    /// Adds it to the shared assets. Returns it as the scene's objects refer to it.
    ObjectRef AddAsset(StoredObject asset);

    std::string path; // as the build settings list it
    SerializedFile objects;

    /// Object 1 is added when the scene is written.
    SerializedFile sharedAssets;
};

/// A shared asset as the scene's objects refer to it. Among themselves, shared assets call their file 0.
ObjectRef FromScene(const ObjectRef& sharedAsset);

} // namespace GameData
