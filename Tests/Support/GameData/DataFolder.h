#pragma once

#include "Tests/Support/GameData/Managers.h"

#include <filesystem>
#include <map>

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

/// A game's data folder. As it stands it makes a game without scenes; every part can be changed or left out:
///
///     DataFolder data;
///     data.productName = "Lanterns";
///     data.bootConfig["job-worker-count"] = "2";
///     data.Manager("TimeManager")["m_TimeScale"] = 0.5f;
///     data.Remove("BuildSettings");
///     WriteDataFolder(path, data);
struct DataFolder
{
    DataFolder();

    std::string companyName = "Lamplighters";
    std::string productName = "Lantern";
    std::map<std::string, std::string> bootConfig;
    std::vector<ScriptingAssembly> assemblies;
    std::vector<InitializeOnLoadCall> initializeOnLoadCalls;

    std::vector<StoredObject> managers;

    /// What the managers refer to, as file 1. Its object 1 is added when the folder is written.
    SerializedFile managerAssets;

    StoredObject& Manager(std::string_view className);
    void Remove(std::string_view className);

    /// The files' names and contents.
    std::map<std::string, std::string> Files() const;
};

/// Creates the folder, or replaces the files of an earlier one.
void WriteDataFolder(const std::filesystem::path& folder, const DataFolder& data);

} // namespace GameData
