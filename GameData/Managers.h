#pragma once

#include "GameData/SerializedFile.h"

#include <map>

namespace GameData
{

// The global managers, with the values of a new project. Games and tests change what they need:
//
//     StoredObject settings = DefaultPlayerSettings();
//     settings["productName"] = "Lanterns";
//     StoredObject quality = DefaultQualitySettings({"Low", "High"});
//     quality["m_QualitySettings"][1]["vSyncCount"] = 2;
//
// The engine finds each by its path ID, which is already set.

StoredObject DefaultPlayerSettings();
StoredObject DefaultInputManager();
StoredObject DefaultBuildSettings();
StoredObject DefaultGraphicsSettings();
StoredObject DefaultQualitySettings(const std::vector<std::string>& levels = {"Medium"});
StoredObject DefaultRuntimeInitializeOnLoadManager();
StoredObject DefaultTagManager();
StoredObject DefaultAudioManager();
StoredObject DefaultTimeManager();
StoredObject DefaultMonoManager();
StoredObject DefaultDelayedCallManager();
/// Has no shaders: see DataFolder::AddShader.
StoredObject DefaultShaderNameRegistry();
/// All services are off. A game need not have it.
StoredObject DefaultQuarnConnectSettings();
/// Lists the assets that scripts load by a path.
StoredObject DefaultResourceManager(const std::multimap<std::string, ObjectRef>& resources = {});

/// The first object of every ".assets" file that belongs to a scene or to the managers: what to load along with it.
StoredObject PreloadData(const std::vector<ObjectRef>& assets);

/// The file with such an object 1 that lists all others.
std::string BytesWithPreloadData(SerializedFile assets);

} // namespace GameData
