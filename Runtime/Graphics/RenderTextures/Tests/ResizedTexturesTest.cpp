/*
 * Checks that a renderer's property sheets learn the new size of a texture that is resized after
 * it was set. The texture is put into the renderer's own sheet and into that of material 1, then
 * remade at another width, and UpdateTexelSizesInMaterials() has to bring the z of its texel size
 * up to date.
 */
#include "Runtime/Graphics/ResizedTextures.h"

#include "Runtime/Camera/Tests/CameraSystem.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/RenderTexture.h"

#include <gtest/gtest.h>

struct ResizedTexturesTest : testing::Test, CameraSystem
{
    ResizedTexturesTest() { GetGraphicsCaps().m_MaxRenderTextureSize = 4096; }
};

TEST_F(ResizedTexturesTest, RenderersKnowTheSizeOfTheirOwnTextures)
{
    const FastPropertyName mirror("_Mirror"), texelSize("_Mirror_TexelSize");
    RenderTexture& texture = *MakeObject<RenderTexture>();
    auto& renderer =
        *CreateActiveGameObjectWithComponents("puddle", {"Transform", "MeshRenderer"})->GetComponent<MeshRenderer>();
    renderer.SetMaterialCount(2);
    for (const int width : {64, 200}) // as the window is
    {
        // A texture with surfaces refuses a new width, so they go first. The second round does not
        // set the texture again: 200 has to reach the sheets through the update.
        texture.Release();
        texture.SetWidth(width);
        ASSERT_TRUE(texture.Create());
        if (width == 64)
            for (ShaderPropertySheet* sheet :
                 {&renderer.GetWritableCustomProperties(), &renderer.GetWritablePropertiesForMaterial(1)})
                sheet->SetTexture(mirror, &texture);
        UpdateTexelSizesInMaterials();
        for (const ShaderPropertySheet* sheet :
             {static_cast<const ShaderPropertySheet*>(renderer.GetCustomProperties()),
              renderer.GetPropertyBlockForMaterial(1)})
            EXPECT_EQ(sheet->FindProperty(texelSize, kShaderPropVector).GetVector().z, float(width));
    }
}
