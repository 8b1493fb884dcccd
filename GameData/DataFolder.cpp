#include "GameData/DataFolder.h"

#include "GameData/DataFolderCheck.h"
#include "GameData/Physics2DComponents.h"
#include "GameData/PhysicsComponents.h"

#include <algorithm>
#include <fstream>
#include <stdexcept>

namespace GameData
{

DataFolder::DataFolder()
    : assemblies{{"QuarnEngine.dll", 2},
                 {"QuarnEngine.CoreModule.dll", 2},
                 {"QuarnEngine.PhysicsModule.dll", 2},
                 {"QuarnEngine.SpriteMaskModule.dll", 2},
                 {"QuarnEngine.Physics2DModule.dll", 2},
                 {"QuarnEngine.AudioModule.dll", 2},
                 {"QuarnEngine.GridModule.dll", 2},
                 {"QuarnEngine.TilemapModule.dll", 2},
                 {"QuarnEngine.AnimationModule.dll", 2},
                 {"QuarnEngine.DirectorModule.dll", 2},
                 {"QuarnEngine.VehiclesModule.dll", 2},
                 {"QuarnEngine.VideoModule.dll", 2},
                 {"QuarnEngine.ClothModule.dll", 2},
                 {"QuarnEngine.SpriteShapeModule.dll", 2},
                 {"QuarnEngine.ParticleSystemModule.dll", 2},
                 {"QuarnEngine.TextRenderingModule.dll", 2},
                 {"QuarnEngine.IMGUIModule.dll", 2},
                 {"QuarnEngine.AIModule.dll", 2},
                 {"QuarnEngine.AssetBundleModule.dll", 2},
                 {"QuarnEngine.UIModule.dll", 2},
                 {"QuarnEngine.TerrainModule.dll", 2},
                 {"QuarnEngine.TerrainPhysicsModule.dll", 2},
                 {"QuarnEngine.WindModule.dll", 2},
                 {"QuarnEngine.VFXModule.dll", 2},
                 {"QuarnEngine.QuarnWebRequestModule.dll", 2},
                 {"QuarnEngine.QuarnWebRequestAssetBundleModule.dll", 2},
                 {"QuarnEngine.QuarnWebRequestAudioModule.dll", 2},
                 {"QuarnEngine.QuarnWebRequestTextureModule.dll", 2},
                 {"Game.dll"}}
    , managers{DefaultPlayerSettings(),    DefaultInputManager(),       DefaultTagManager(),
               DefaultAudioManager(),      DefaultMonoManager(),        DefaultGraphicsSettings(),
               DefaultTimeManager(),       DefaultDelayedCallManager(), DefaultShaderNameRegistry(),
               DefaultBuildSettings(),     DefaultQualitySettings(),    DefaultPhysicsManager(),
               DefaultPhysics2DSettings(), DefaultResourceManager(),    DefaultRuntimeInitializeOnLoadManager()}
{
    managerAssets.Reserve(); // for the PreloadData
}

ObjectRef DataFolder::AddShader(const ShaderDescription& shader)
{
    const ObjectRef reference = {1, managerAssets.Add(Shader(shader)).pathID};
    Manager("GraphicsSettings")["m_AlwaysIncludedShaders"].Append() = reference;
    Field& entry = Manager("ShaderNameRegistry")["m_Shaders"]["m_ObjectToName"].Append();
    entry["first"] = reference;
    entry["second"] = shader.name;
    return reference;
}

StoredObject& DataFolder::Manager(std::string_view className)
{
    for (StoredObject& manager : managers)
        if (manager.className == className)
            return manager;
    throw std::out_of_range("the data folder has no " + std::string(className));
}

void DataFolder::Remove(std::string_view className)
{
    std::erase_if(managers, [&](const StoredObject& manager) { return manager.className == className; });
}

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
    for (const InitializeOnLoadCall& call : data.initializeOnLoadCalls)
        calls += (calls.empty() ? "" : ",") + std::string("{\"assemblyName\":") + Json(call.assembly) +
                 ",\"nameSpace\":" + Json(call.namespaceName) + ",\"className\":" + Json(call.className) +
                 ",\"methodName\":" + Json(call.method) + ",\"loadTypes\":" + std::to_string(call.loadType) +
                 ",\"isQuarnClass\":" + (call.isEngineClass ? "true" : "false") + "}";
    return "{\"root\":[" + calls + "]}";
}

ObjectRef DataFolder::AddScript(std::string className, std::string namespaceName, std::string assembly,
                                int32_t executionOrder)
{
    const ObjectRef script = managerAssets.Add(
        MonoScript(std::move(className), std::move(namespaceName), std::move(assembly), executionOrder));
    return {1, script.pathID};
}

/// Players choose a quality level by its name, before there are any quality settings.
static void ListQualityLevels(const std::vector<StoredObject>& managers, Field& names)
{
    const auto found = std::ranges::find(managers, "QualitySettings", &StoredObject::className);
    if (found == managers.end())
        return;
    names.Clear();
    StoredObject quality = *found;
    Field& levels = quality["m_QualitySettings"];
    for (size_t i = 0; i < levels.Size(); ++i)
        names.Append().children = levels[i]["name"].children;
}

std::string DataFolder::ManagersFile() const
{
    std::vector<std::string> scenePaths;
    for (const Scene& scene : scenes)
        scenePaths.push_back(scene.path);
    std::vector<ObjectRef> scripts;
    for (const StoredObject& asset : managerAssets.objects)
        if (asset.className == "MonoScript")
            scripts.push_back({1, asset.pathID});

    SerializedFile file;
    file.AddExternal("globalgamemanagers.assets");
    for (StoredObject manager : managers)
    {
        if (manager.className == "PlayerSettings")
        {
            manager["companyName"] = companyName;
            manager["productName"] = productName;
            ListQualityLevels(managers, manager["qualitySettingsNames"]);
        }
        else if (manager.className == "BuildSettings")
            manager["scenes"] = scenePaths;
        else if (manager.className == "MonoManager")
            manager["m_Scripts"] = scripts;
        file.Add(std::move(manager));
    }
    return file.Bytes();
}

Scene& DataFolder::AddScene(std::string path)
{
    return scenes.emplace_back(std::move(path), "sharedassets" + std::to_string(scenes.size()) + ".assets");
}

std::map<std::string, std::string> DataFolder::Files() const
{
    CheckDataFolder(*this);
    std::string boot;
    for (const auto& [key, value] : bootConfig)
        boot += key + "=" + value + "\n";
    std::map<std::string, std::string> files = {{"app.info", companyName + "\n" + productName},
                                                {"boot.config", boot},
                                                {"ScriptingAssemblies.json", AssembliesFile(*this)},
                                                {"RuntimeInitializeOnLoads.json", InitializeOnLoadFile(*this)}};
    for (const auto& [name, bytes] : streamingAssets)
        files["StreamingAssets/" + name] = bytes;

    std::map<std::string, std::string> serializedFiles = {
        {"globalgamemanagers", ManagersFile()}, {"globalgamemanagers.assets", BytesWithPreloadData(managerAssets)}};
    for (size_t i = 0; i < scenes.size(); ++i)
    {
        Scene scene = scenes[i];
        if (hasFieldNames)
            scene.objects.typeTrees = scene.sharedAssets.typeTrees = true;
        serializedFiles["level" + std::to_string(i)] = scene.objects.Bytes();
        serializedFiles["sharedassets" + std::to_string(i) + ".assets"] =
            BytesWithPreloadData(std::move(scene.sharedAssets));
    }
    if (!packedData)
    {
        files.merge(serializedFiles);
        files.insert(resources.begin(), resources.end());
        return files;
    }
    Archive archive = *packedData;
    for (auto& [name, bytes] : serializedFiles)
        archive.nodes.push_back({name, std::move(bytes), 4});
    for (const auto& [name, bytes] : resources)
        archive.nodes.push_back({name, bytes});
    files["data.quarn3d"] = archive.Bytes();
    return files;
}

void WriteDataFolder(const std::filesystem::path& folder, const DataFolder& data)
{
    for (const auto& [name, content] : data.Files())
    {
        std::filesystem::create_directories((folder / name).parent_path());
        std::ofstream file(folder / name, std::ios::binary);
        file << content;
        if (!file.flush())
            throw std::runtime_error("cannot write " + (folder / name).string());
    }
}

} // namespace GameData
