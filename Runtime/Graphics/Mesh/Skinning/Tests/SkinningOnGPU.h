#pragma once

#include "GameData/SerializedFile.h"
#include "Runtime/Player/BuiltinResourceManager.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/TemporaryFolder.h"

/// While it lives, the device itself moves the vertices of skinned meshes, by the engine's own compute shaders.
struct SkinningOnGPU
{
    explicit SkinningOnGPU(const TemporaryFolder& folder)
    {
        GameData::SerializedFile file;
        for (const auto& [name, pathID] : {std::pair("Skinning", 300), std::pair("BlendShape", 301)})
        {
            GameData::StoredObject shader = ReadEngineComputeShader(name);
            shader.pathID = pathID;
            file.Add(std::move(shader));
        }
        folder.Write("builtin", file.Bytes());
        GetPersistentManager()->SetPathRemap("library/quarn default resources", "builtin");
        GetBuiltinResourceManager().RegisterResources();
        GetPlayerSettings().gpuSkinning = true;
    }
    SkinningOnGPU(const SkinningOnGPU&) = delete;
    ~SkinningOnGPU() { GetBuiltinResourceManager().DestroyLoadedResources(); }
};
