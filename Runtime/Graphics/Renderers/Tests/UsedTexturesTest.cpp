/*
 * Checks which assets the search for used assets finds through renderers, materials, global shader
 * properties, cameras and reflection probes. Each test hands a texture or shader to such an owner,
 * then looks for its instance ID among the results of FindUsedAssets, called for that owner or,
 * for global properties, without an argument. The objects stay alive in the test, so only the
 * reported references are examined, not any destruction.
 */
#include "GameData/Texture.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbe.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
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
    // The second slot has to exist before material 1 gets properties of its own.
    renderer.SetMaterialCount(2);
    renderer.GetWritableCustomProperties().SetTexture(s_Picture, &own);
    renderer.GetWritablePropertiesForMaterial(1).SetTexture(s_Picture, &second);
    // Both textures have the same property name, one for the whole renderer and one for a single
    // material, and neither may hide the other. Other assets may be found too, hence a superset.
    EXPECT_THAT(FindUsedAssets(renderer), testing::IsSupersetOf({own.GetInstanceID(), second.GetInstanceID()}));

    auto& material = *MakeObject<Material>();
    material.SetTexture(s_Picture, &own); // which its shader doesn't declare
    EXPECT_THAT(FindUsedAssets(material), testing::Contains(own.GetInstanceID()));

    GetGlobalShaderProperties().sheet.SetTexture(s_Picture, &everybodys);
    EXPECT_THAT(FindUsedAssets(), testing::Contains(everybodys.GetInstanceID()));
    // Null takes the texture out of the global sheet, so the same search must no longer find it.
    // It also leaves nothing behind for other tests.
    GetGlobalShaderProperties().sheet.SetTexture(s_Picture, nullptr);
    EXPECT_THAT(FindUsedAssets(), testing::Not(testing::Contains(everybodys.GetInstanceID())));
}

/// What a camera or a probe draws into is seen elsewhere. Nobody else may have the shader that a camera draws with.
TEST_F(UsedTexturesTest, WhatCamerasGetStays)
{
    GameObject& eye = *CreateActiveGameObjectWithComponents("eye", {"Transform", "Camera", "ReflectionProbe"});
    auto& target = *MakeObject<RenderTexture>();
    target.SetWidth(16);
    target.SetHeight(16);
    // The size has to be set before Create, and the surfaces passed to the camera below are taken
    // only once it has succeeded. A failure therefore ends the test here.
    ASSERT_TRUE(target.Create());
    auto& camera = *eye.GetComponent<Camera>();
    const RenderSurfaceHandle color = target.GetColorSurface();
    // The camera gets one colour surface and a depth surface, not the render texture itself, so
    // the search has to get from the surfaces back to the texture.
    camera.SetTargetBuffers(1, &color, target.GetDepthSurface());
    auto& probe = *eye.GetComponent<ReflectionProbe>();
    probe.SetRealtimeTexture(&target);
    auto& shader = *MakeObject<Shader>();
    camera.SetReplacementShader(&shader, "");
    EXPECT_THAT(FindUsedAssets(camera), testing::Contains(shader.GetInstanceID()));
    // The casts give both pointers one type, as the list needs. The class name in the message
    // tells which of the two failed.
    for (Object* object : {static_cast<Object*>(&camera), static_cast<Object*>(&probe)})
        EXPECT_THAT(FindUsedAssets(*object), testing::Contains(target.GetInstanceID())) << object->GetType().className;
}
