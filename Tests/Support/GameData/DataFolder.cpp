/*
 * Turns a description of a game into the files of its data folder. The constructor fills in
 * default managers and assemblies, which a test then changes or removes. Files builds the contents
 * in memory from copies, so it can be called again after further changes, and WriteDataFolder puts
 * them on disk.
 */
#include "Tests/Support/GameData/DataFolder.h"

#include <fstream>
#include <stdexcept>

namespace GameData
{

// Game.dll keeps the default type of ScriptingAssembly, 16. Files adds the managers in the order
// given here.
DataFolder::DataFolder()
    : assemblies{{"QuarnEngine.dll", 2}, {"QuarnEngine.CoreModule.dll", 2}, {"Game.dll"}}
    , managers{DefaultPlayerSettings(),
               DefaultInputManager(),
               DefaultTagManager(),
               DefaultMonoManager(),
               DefaultGraphicsSettings(),
               DefaultTimeManager(),
               DefaultDelayedCallManager(),
               DefaultBuildSettings(),
               DefaultQualitySettings(),
               DefaultResourceManager(),
               DefaultRuntimeInitializeOnLoadManager()}
{
    // Has to happen before a test adds assets, as Files gives the PreloadData path ID 1.
    managerAssets.Reserve(); // for the PreloadData
}

// The reference points into `managers`: after a Remove, fetch it again.
StoredObject& DataFolder::Manager(std::string_view className)
{
    for (StoredObject& manager : managers)
        if (manager.className == className)
            return manager;
    throw std::out_of_range("the data folder has no " + std::string(className));
}

// A class that isn't there is no error, unlike in Manager.
void DataFolder::Remove(std::string_view className)
{
    std::erase_if(managers, [&](const StoredObject& manager) { return manager.className == className; });
}

// Adds the quotes and escapes quotes and backslashes: a"b becomes "a\"b".
static std::string Json(const std::string& text)
{
    std::string result = "\"";
    for (char character : text)
    {
        if (character == '"' || character == '\\')
            result += '\\';
        result += character;
    }
    return result + '"';
}

// The two arrays are parallel: entry i of `types` belongs to entry i of `names`. The defaults give
// types 2, 2, 16.
static std::string AssembliesFile(const DataFolder& data)
{
    std::string names;
    std::string types;
    for (const ScriptingAssembly& assembly : data.assemblies)
    {
        names += (names.empty() ? "" : ",") + Json(assembly.name);
        types += (types.empty() ? "" : ",") + std::to_string(assembly.type);
    }
    return "{\"names\":[" + names + "],\"types\":[" + types + "]}";
}

static std::string InitializeOnLoadFile(const DataFolder& data)
{
    std::string calls;
    // The std::string makes the first + a concatenation; two character pointers can't be added.
    for (const InitializeOnLoadCall& call : data.initializeOnLoadCalls)
        calls += (calls.empty() ? "" : ",") + std::string("{\"assemblyName\":") + Json(call.assembly) +
                 ",\"nameSpace\":" + Json(call.namespaceName) + ",\"className\":" + Json(call.className) +
                 ",\"methodName\":" + Json(call.method) + ",\"loadTypes\":" + std::to_string(call.loadType) +
                 ",\"isQuarnClass\":" + (call.isEngineClass ? "true" : "false") + "}";
    return "{\"root\":[" + calls + "]}";
}

std::map<std::string, std::string> DataFolder::Files() const
{
    SerializedFile managerFile;
    managerFile.AddExternal("globalgamemanagers.assets");
    // By value, so that the names below reach the written file but not `managers`. They overwrite
    // companyName and productName set on the PlayerSettings directly.
    for (StoredObject manager : managers)
    {
        if (manager.className == "PlayerSettings")
        {
            manager["companyName"] = companyName;
            manager["productName"] = productName;
        }
        managerFile.Add(std::move(manager));
    }

    // A copy, or each call would add another PreloadData. The references are collected before it
    // is added, so it doesn't list itself; file 0 is the file it stands in.
    SerializedFile assets = managerAssets;
    std::vector<ObjectRef> preloaded;
    for (const StoredObject& asset : assets.objects)
        preloaded.push_back({0, asset.pathID});
    StoredObject preloadData = PreloadData(preloaded);
    preloadData.pathID = 1;
    assets.Add(std::move(preloadData));

    std::string boot;
    // An empty value still gets its equals sign: "headless" gives the line "headless=".
    for (const auto& [key, value] : bootConfig)
        boot += key + "=" + value + "\n";
    return {{"app.info", companyName + "\n" + productName},
            {"boot.config", boot},
            {"globalgamemanagers", managerFile.Bytes()},
            {"globalgamemanagers.assets", assets.Bytes()},
            {"ScriptingAssemblies.json", AssembliesFile(*this)},
            {"RuntimeInitializeOnLoads.json", InitializeOnLoadFile(*this)}};
}

void WriteDataFolder(const std::filesystem::path& folder, const DataFolder& data)
{
    std::filesystem::create_directories(folder);
    for (const auto& [name, content] : data.Files())
    {
        std::ofstream file(folder / name, std::ios::binary);
        file << content;
        // Flushing here brings write errors to light, which the destructor would swallow. A file
        // that couldn't be opened fails here too.
        if (!file.flush())
            throw std::runtime_error("cannot write " + (folder / name).string());
    }
}

} // namespace GameData
