#pragma once

#include "GameData/Archive.h"
#include "GameData/Managers.h"
#include "GameData/Scene.h"
#include "GameData/Shader.h"

#include <deque>
#include <filesystem>
#include <map>
#include <optional>

namespace GameData
{

/// A static script method that the engine calls by itself while it starts.
struct InitializeOnLoadCall
{
    std::string assembly;
    std::string namespaceName;
    std::string className;
    std::string method;
    int loadType = 0;
    bool isEngineClass = false;
};

struct ScriptingAssembly
{
    std::string name;
    int type = 16; // bits 1 and 2 mark the engine's own
};

/// A game's data folder:
///
///     DataFolder data;
///     const ObjectRef lampScript = data.AddScript("Lamp", "Lanterns");
///     SerializedFile& scene = data.AddScene("Assets/Street.quarn").objects;
///     const GameObjectRef street = AddGameObject(scene, "Street");
///     const GameObjectRef lamp = AddGameObject(scene, "Lamp", {.parent = street, .position = {0, 3, 0}});
///     AddScriptComponent(scene, lamp, lampScript,
///                        {Float("brightness", 2), Bool("isLit", true), Reference("street", "GameObject", street)});
///     WriteDataFolder(path, data);
///
/// It starts with the managers of a new project and without scenes. Everything can be changed or left out:
///
///     data.productName = "Lanterns";
///     data.bootConfig["job-worker-count"] = "2";
///     data.Manager("TimeManager")["m_TimeScale"] = 0.5F;
///     data.Remove("BuildSettings");
struct DataFolder
{
    DataFolder();

    std::string companyName = "Lamplighters";
    std::string productName = "Lantern";
    std::map<std::string, std::string> bootConfig;
    /// The assemblies that scripts may use. Some modules must be added, such as "QuarnEngine.UIElementsModule.dll".
    std::vector<ScriptingAssembly> assemblies;
    std::vector<InitializeOnLoadCall> initializeOnLoadCalls;

    std::vector<StoredObject> managers;

    /// The assets that the managers refer to, and the scripts. Managers, scenes and shared assets call this file number
    /// 1. Its object 1 is added when the folder is written.
    SerializedFile managerAssets;

    std::deque<Scene> scenes; // in build order

    /// Whether scenes tell the names of what they store. Scripts then find their fields by name, and those that are
    /// left out keep the values of their class. Games that are finished leave them out: they load faster.
    bool hasFieldNames = false;

    std::map<std::string, std::string> streamingAssets; // by their names in "StreamingAssets"

    std::map<std::string, std::string> resources; // bulk data, by the names that objects give

    /// When set, the serialized files and the resources go into "data.quarn3d", an archive that is otherwise like this
    /// one.
    std::optional<Archive> packedData;

    /// Returns the script as scenes and shared assets refer to it.
    ObjectRef AddScript(std::string className, std::string namespaceName = "", std::string assembly = "Game.dll",
                        int32_t executionOrder = 0);

    /// Adds a shader that scripts and the engine find by its name. Returns it as scenes and shared assets refer to it.
    ObjectRef AddShader(const ShaderDescription& shader);

    Scene& AddScene(std::string path);

    StoredObject& Manager(std::string_view className);
    void Remove(std::string_view className);

    /// The files' names and contents.
    std::map<std::string, std::string> Files() const;

private:
    std::string ManagersFile() const;
};

/// Creates the folder, or replaces the files of an earlier one.
void WriteDataFolder(const std::filesystem::path& folder, const DataFolder& data);

} // namespace GameData
