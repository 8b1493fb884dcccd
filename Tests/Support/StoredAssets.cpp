#include "Tests/Support/StoredAssets.h"

#include "GameData/Texture.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Tests/Support/TemporaryFolder.h"

#include <filesystem>

Texture2D* GetStoredTexture(const TemporaryFolder& folder)
{
    if (!std::filesystem::exists("coin"))
    {
        GameData::SerializedFile file;
        file.Add(GameData::Texture2D({.name = "coin",
                                      .width = 2,
                                      .height = 2,
                                      .pixels = {"\xFF\x80\0\xFF\xFF\xFF\0\xFF\0\0\0\0\xFF\x80\0\xFF", 16},
                                      .filterMode = 0}));
        folder.Write("coin", file.Bytes());
    }
    return GetStoredAsset<Texture2D>("coin");
}

void UnloadAsset(Object* asset)
{
    if (!CheckDestroyAllowedNow(*asset))
        return;
    UnregisterObject(asset);
    DeleteUnregisteredObject(asset);
}
