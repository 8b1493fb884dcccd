#include "GameData/AssetBundle.h"

#include "GameData/DataFolderCheck.h"
#include "GameData/Managers.h"

#include <algorithm>
#include <filesystem>

namespace GameData
{

static Field AssetInfo(std::string name, int32_t preloadIndex, int32_t preloadSize, ObjectRef asset)
{
    return Struct(
        std::move(name), "AssetInfo",
        {Int("preloadIndex", preloadIndex), Int("preloadSize", preloadSize), Reference("asset", "Object", asset)});
}

static StoredObject TableOfContents(std::string name, bool holdsScenes)
{
    Field container = Sequence("m_Container", "map",
                               Struct("data", "pair", {String("first", ""), AssetInfo("second", 0, 0, {})}), {});
    Field sceneHashes =
        Sequence("m_SceneHashes", "map", Struct("data", "pair", {String("first", ""), String("second", "")}), {});
    return {.classID = 142,
            .className = "AssetBundle",
            .fields = {String("m_Name", name, 0x80001), References("m_PreloadTable", "Object", {}),
                       std::move(container), AssetInfo("m_MainAsset", 0, 0, {}), UInt("m_RuntimeCompatibility", 1),
                       String("m_AssetBundleName", name), Strings("m_Dependencies", {}),
                       Bool("m_IsStreamedSceneAssetBundle", holdsScenes).Align(), Int("m_ExplicitDataLayout", 0),
                       Int("m_PathFlags", 7), std::move(sceneHashes)},
            .version = 3};
}

AssetBundle::AssetBundle(std::string name) : m_FileName("CAB-" + name)
{
    assets.typeTrees = true;
    assets.Add(TableOfContents(std::move(name), false));
}

void AssetBundle::AddAsset(std::string path, ObjectRef asset, const std::vector<ObjectRef>& required)
{
    Field& preloadTable = Contents()["m_PreloadTable"];
    const size_t first = preloadTable.Size();
    for (ObjectRef object : required)
        preloadTable.Append() = object;
    preloadTable.Append() = asset;

    Field& entry = Contents()["m_Container"].Append();
    entry["first"] = path;
    entry["second"] = AssetInfo("second", int32_t(first), int32_t(required.size() + 1), asset);
}

/// Adds the objects to which the field refers, unless they are there already.
static void AddTargets(const Field& field, std::vector<ObjectRef>& objects)
{
    if (field.type.starts_with("PPtr<"))
    {
        const ObjectRef target = {int32_t(field.children[0].bits), int64_t(field.children[1].bits)};
        if (target.pathID != 0 && !std::ranges::count(objects, target))
            objects.push_back(target);
        return;
    }
    for (const std::vector<Field>* inner : {&field.children, &field.elements})
        for (const Field& child : *inner)
            AddTargets(child, objects);
}

/// What isn't loaded with an asset can't be loaded any more once a script has unloaded the bundle.
static void RequireTargets(SerializedFile& assets)
{
    StoredObject& contents = assets[{0, 1}];
    Field &container = contents["m_Container"], &preloadTable = contents["m_PreloadTable"];
    for (size_t i = 0; i < container.Size(); ++i)
    {
        Field& info = container[i]["second"];
        if (info["preloadSize"].bits != 1) // somebody has said what the asset requires
            continue;
        std::vector<ObjectRef> required = {{0, int64_t(info["asset"]["m_PathID"].bits)}};
        for (size_t k = 0; k < required.size(); ++k)
            if (required[k].file == 0) // other bundles tell by themselves what their assets need
                for (const Field& field : assets[required[k]].fields)
                    AddTargets(field, required);
        info["preloadIndex"] = preloadTable.Size();
        info["preloadSize"] = required.size();
        for (const ObjectRef& object : required)
            preloadTable.Append() = object;
    }
}

Archive AssetBundle::ToArchive() const
{
    CheckFiles({{m_FileName, &assets}});
    SerializedFile complete = assets;
    RequireTargets(complete);
    Archive archive;
    archive.nodes = {{m_FileName, complete.Bytes(), 4}};
    return archive;
}

SceneBundle::SceneBundle(std::string name) : contents(TableOfContents(std::move(name), true)) {}

Scene& SceneBundle::AddScene(std::string path, std::string fileName)
{
    if (fileName.empty())
        fileName = "BuildPlayer-" + std::filesystem::path(path).stem().string();
    else
    {
        Field& hash = contents["m_SceneHashes"].Append();
        hash["first"] = path;
        hash["second"] = fileName;
    }
    m_FileNames.push_back(fileName);
    // All files of a bundle lie in a folder named after the first.
    const std::string sharedAssets = "archive:/" + m_FileNames.front() + "/" + fileName + ".sharedAssets";
    Scene& scene = m_Scenes.emplace_back(path, sharedAssets);
    scene.objects.typeTrees = scene.sharedAssets.typeTrees = true;
    if (m_Scenes.size() == 1)
        scene.sharedAssets.Reserve(); // for the table of contents
    contents["m_Container"].Append()["first"] = path;
    return scene;
}

Archive SceneBundle::ToArchive() const
{
    std::map<std::string, const SerializedFile*> files;
    for (size_t i = 0; i < m_Scenes.size(); ++i)
    {
        files[m_FileNames[i]] = &m_Scenes[i].objects;
        files[m_Scenes[i].objects.externals[1].path] = &m_Scenes[i].sharedAssets;
    }
    CheckFiles(files);
    Archive archive;
    for (size_t i = 0; i < m_Scenes.size(); ++i)
    {
        const Scene& scene = m_Scenes[i];
        SerializedFile sharedAssets = scene.sharedAssets;
        if (archive.nodes.empty())
        {
            StoredObject table = contents;
            table.pathID = 2;
            sharedAssets.Add(std::move(table));
        }
        archive.nodes.push_back({m_FileNames[i] + ".sharedAssets", BytesWithPreloadData(std::move(sharedAssets)), 4});
        archive.nodes.push_back({m_FileNames[i], scene.objects.Bytes(), 4});
    }
    return archive;
}

StoredObject AssetBundleManifest(const std::vector<ManifestEntry>& bundles)
{
    Field names =
        Sequence("AssetBundleNames", "map", Struct("data", "pair", {Int("first", 0), String("second", "")}), {});
    Field info = Struct("second", "AssetBundleInfo",
                        {Hash("AssetBundleHash", {}), Sequence("AssetBundleDependencies", "set", Int("data", 0), {})});
    Field infos = Sequence("AssetBundleInfos", "map", Struct("data", "pair", {Int("first", 0), std::move(info)}), {});
    for (size_t i = 0; i < bundles.size(); ++i)
    {
        Field& name = names.Append();
        name["first"] = i;
        name["second"] = bundles[i].name;
        Field& entry = infos.Append();
        entry["first"] = i;
        entry["second"]["AssetBundleHash"] = Hash("AssetBundleHash", bundles[i].hash);
        entry["second"]["AssetBundleDependencies"] = bundles[i].dependencies;
    }
    return {.classID = 290,
            .className = "AssetBundleManifest",
            .fields = {String("m_Name", "AssetBundleManifest", 0x80001), std::move(names),
                       Sequence("AssetBundlesWithVariant", "set", Int("data", 0), {}), std::move(infos)}};
}

} // namespace GameData
