#pragma once

#include "GameData/Archive.h"
#include "GameData/Scene.h"

#include <deque>

namespace GameData
{

/// An asset bundle.
///
///     AssetBundle bundle("lamps");
///     const ObjectRef lamp = AddScriptAsset(bundle.assets, "Lamp", script, {Float("brightness", 2)});
///     bundle.AddAsset("assets/lamp.asset", lamp);
///     std::string bytes = bundle.ToArchive().Bytes();
///
/// Bundles carry type trees, as they outlive the players that they were made for.
struct AssetBundle
{
    explicit AssetBundle(std::string name);

    SerializedFile assets;

    /// The table of contents, object 1.
    StoredObject& Contents() { return assets[{0, 1}]; }

    /// Adds an entry to the table of contents. What it requires is loaded with it: if nothing is named, all that it
    /// refers to, directly or not. Other bundles on the way must be among "m_Dependencies" of the contents.
    void AddAsset(std::string path, ObjectRef asset, const std::vector<ObjectRef>& required = {});

    /// The name that other files use for the file of assets, for SerializedFile::AddExternal.
    std::string SerializedPath() const { return "archive:/" + m_FileName + "/" + m_FileName; }

    Archive ToArchive() const;

private:
    std::string m_FileName;
};

/// A bundle of scenes.
struct SceneBundle
{
    explicit SceneBundle(std::string name);

    StoredObject contents;

    /// Adds a scene. Its file has the name that is given, or one made from the scene's.
    Scene& AddScene(std::string path, std::string fileName = "");

    /// Needs a scene.
    Archive ToArchive() const;

private:
    std::deque<Scene> m_Scenes;
    std::vector<std::string> m_FileNames;
};

struct ManifestEntry
{
    std::string name;
    Hash128 hash = {};
    std::vector<int32_t> dependencies = {}; // positions in the manifest
};

/// The asset that lists all bundles of a build.
StoredObject AssetBundleManifest(const std::vector<ManifestEntry>& bundles);

} // namespace GameData
