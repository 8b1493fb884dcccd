#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Player/UnusedAssets.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Tests/Support/GameData/Texture.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/UsedAssets.h"

#include <gmock/gmock.h>

namespace
{
struct UsedTexturesTest : testing::Test, RenderingSystem
{
};
} // namespace

/// Scripts set them for a renderer or for everybody, and forget them.
TEST_F(UsedTexturesTest, WhatShadersGetStays)
{
    static const FastPropertyName s_Picture("_Picture");
    const auto make = [](const char* name) -> Texture2D&
    { return MakeTexture({.name = name, .width = 1, .height = 1, .pixels = "RGBA"}); };
    Texture2D &own = make("own"), &second = make("second"), &everybodys = make("everybody's");
    auto& renderer =
        *CreateActiveGameObjectWithComponents("wall", {"Transform", "MeshRenderer"})->GetComponent<MeshRenderer>();
    renderer.SetMaterialCount(2);
    renderer.GetWritableCustomProperties().SetTexture(s_Picture, &own);
    renderer.GetWritablePropertiesForMaterial(1).SetTexture(s_Picture, &second);
    EXPECT_THAT(FindUsedAssets(renderer), testing::IsSupersetOf({own.GetInstanceID(), second.GetInstanceID()}));

    GetGlobalShaderProperties().sheet.SetTexture(s_Picture, &everybodys);
    const auto isUsed = [&]
    {
        dynamic_array<int32_t> used(kMemTempAlloc);
        GetGCRootCallbacks().Invoke(used);
        return std::find(used.begin(), used.end(), everybodys.GetInstanceID()) != used.end();
    };
    EXPECT_TRUE(isUsed());
    GetGlobalShaderProperties().sheet.SetTexture(s_Picture, nullptr);
    EXPECT_FALSE(isUsed());
}
