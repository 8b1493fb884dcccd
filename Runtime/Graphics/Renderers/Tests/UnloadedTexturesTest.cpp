/*
 * Checks that a texture whose asset was unloaded comes back when something visible draws with it,
 * and stays unloaded otherwise. A cube is drawn with a shader that outputs one texel of a stored
 * texture, so a single pixel tells whether the texture was there. The texture reaches the shader
 * through a property block, the global properties or a draw command, never through the material.
 * Each test switches such an owner on, unloads the asset and renders again.
 */
#include "GameData/ShaderSource.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Graphics/TextureAssets.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "TestFolders.h"
#include "Tests/Support/CubeScene.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/StoredAssets.h"

#include <gtest/gtest.h>

#include <functional>

namespace
{
/// A cube with a poster, which its material knows nothing of.
struct UnloadedTexturesTest : testing::Test, CubeScene
{
    // The material is declared before the cube and so exists when the cube is made with it. The
    // shader samples at a constant coordinate, so the cube's texture coordinates don't matter.
    UnloadedTexturesTest()
        : material(*Material::CreateMaterial(AddShader(GameData::ReadShaderSource(R"(#pragma shader Wall
#pragma pass
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0;
void main() { gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1)); }
#pragma fragment
uniform sampler2D _Poster;
out vec4 color;
void main() { color = vec4(texture(_Poster, vec2(0.25)).rgb, 1); }
)")),
                                             0))
        , cube(AddCube({0, 0, 0}, 1, material))
    {
        Hang();
    }
    // Puts the stored texture into the block. The hashes are computed from the contents, so they
    // follow each change of them.
    void Hang()
    {
        block.SetTextureObject(poster, GetStoredTexture(folder));
        block.ComputeHashes();
    }
    OffscreenDevice::Pixel GetPixel()
    {
        RenderFrame();
        return window.GetPixel(80, 60);
    }

    static constexpr OffscreenDevice::Pixel kPoster = {255, 128, 0, 255};
    const FastPropertyName poster{"_Poster"};
    ShaderPropertySheet block{kMemTempAlloc};
    Material& material;
    MeshRenderer& cube;
};
} // namespace

TEST_F(UnloadedTexturesTest, AreLoadedAgainForThoseWhoDrawWithThem)
{
    const auto commands = Adopt(NewWithLabel<RenderingCommandBuffer>(kMemDefault, kMemDefault));
    // Each entry can hand the texture to the shader and take it back, so that one loop serves all
    // owners.
    const struct
    {
        const char* owner;
        std::function<void(bool)> show;
    } cases[] = {{"the renderer", [&](bool on) { cube.SetPropertyBlock(on ? &block : nullptr); }},
                 {"the renderer, for one material",
                  [&](bool on) { cube.SetPropertyBlockForMaterial(0, on ? &block : nullptr); }},
                 {"all shaders",
                  [&](bool on)
                  {
                      RememberTextureAsset(GetStoredTexture(folder));
                      GetGlobalShaderProperties().sheet.SetTexture(poster, on ? GetStoredTexture(folder) : nullptr);
                  }},
                 {"commands", [&](bool on)
                  {
                      // The cube is hidden while the command draws, otherwise the pixel could come
                      // from the cube. Removing the command buffers first also serves the way
                      // back, which ends there.
                      cube.SetEnabled(!on);
                      m_Camera.GetRenderEvents().RemoveAllCommandBuffers();
                      if (!on)
                          return;
                      commands->AddDrawMesh(Matrix4x4f::identity, &m_Cube, &material, 0, 0, &block);
                      m_Camera.GetRenderEvents().AddCommandBuffer(kAfterForwardOpaque, *commands);
                  }}};
    for (const auto& [owner, show] : cases)
    {
        SCOPED_TRACE(owner);
        Hang();
        show(true);
        // Three unloads, each followed by a draw: the first check sees the texture as it was hung,
        // the later ones and the one after the loop see it loaded again. Repeating it shows that a
        // reloaded texture can be unloaded and found once more.
        for (int i = 0; i < 3; ++i)
        {
            EXPECT_EQ(GetPixel(), kPoster) << i;
            UnloadAsset(GetStoredTexture(folder));
        }
        EXPECT_EQ(GetPixel(), kPoster);
        // Without this, the next owner's pixel could be right because of this one.
        show(false);
    }
}

TEST_F(UnloadedTexturesTest, StayAwayWhileNobodyIsSeenWithThem)
{
    cube.SetPropertyBlock(&block);
    cube.SetEnabled(false);
    // The ID is taken while the texture is there, as its pointer is of no use after unloading.
    // FindLoaded then tells whether rendering brought it back.
    const int32_t instanceID = GetStoredTexture(folder)->GetInstanceID();
    UnloadAsset(GetStoredTexture(folder));
    RenderFrame();
    EXPECT_FALSE(Object::FindLoaded(instanceID));
    // The block stayed on the disabled renderer, so enabling it is enough for the next frame to
    // load the texture.
    cube.SetEnabled(true);
    EXPECT_EQ(GetPixel(), kPoster);
}
