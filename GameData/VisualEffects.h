#pragma once

#include "GameData/SerializedFile.h"

#include <filesystem>

namespace GameData
{

struct DataFolder;

/// A compiled effect with nothing in it, of the version that the engine plays. What is added takes its defaults:
///
///     StoredObject asset = VisualEffectAsset("Lanterns");
///     asset["m_Infos"]["m_Expressions"]["m_Expressions"].Append()["op"] = 7;
///     asset["m_Systems"].Append()["capacity"] = 64;
StoredObject VisualEffectAsset(const std::string& name);

/// Components: see SceneComponents.h.
StoredObject VisualEffect(ObjectRef asset);
StoredObject VFXRenderer(); ///< stands beside an effect in most scenes

/// The manager of all effects, still without its compute shaders: see AddVFXManager.
StoredObject DefaultVFXManager();

/// The shaders of effects, made of the texts in Resources/Effects/.
struct EffectShaders
{
    explicit EffectShaders(const std::filesystem::path& folder);

    StoredObject indirect, copyBuffer, sort, stripUpdate;
};

/// Adds what a game with effects needs besides. The folder is that of EffectShaders; for games that use Scenery,
/// EFFECT_SHADER_FOLDER.
void AddVFXManager(DataFolder& data, const std::filesystem::path& shaderFolder);

} // namespace GameData
