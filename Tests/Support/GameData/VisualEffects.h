#pragma once

#include "Tests/Support/GameData/SerializedFile.h"

#include <filesystem>

namespace GameData
{

/// A compiled effect with nothing in it, of the version that the engine plays. What is added takes its defaults:
///
///     StoredObject asset = VisualEffectAsset("Lanterns");
///     asset["m_Infos"]["m_Expressions"]["m_Expressions"].Append()["op"] = 7;
///     asset["m_Systems"].Append()["capacity"] = 64;
StoredObject VisualEffectAsset(const std::string& name);

/// Components: see SceneComponents.h.
StoredObject VisualEffect(ObjectRef asset);

/// The manager of all effects. Without its compute shaders they stand still.
StoredObject DefaultVFXManager();

/// What these shaders are made of: the texts in Resources/Effects/.
struct EffectShaders
{
    explicit EffectShaders(const std::filesystem::path& folder);

    StoredObject indirect, copyBuffer, sort, stripUpdate;
};

} // namespace GameData
