#include "Runtime/Graphics/BuiltinTextures.h"

#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/CubemapArray.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/TextureRecorder.h"

#include <gtest/gtest.h>

namespace
{
struct BuiltinTexturesTest : testing::Test, ObjectSystem
{
    BuiltinTexturesTest()
    {
        GetGraphicsCaps().m_ShaderCaps |= kShaderCapsCubeArray;
        GetGraphicsCaps().m_MaxTextureArraySlices = 12;
        InitializeBuiltinTextures();
    }
    ~BuiltinTexturesTest() override
    {
        DestroyAllObjects();
        ResetBuiltinTextures();
    }

    static Texture2D* Find(const char* name)
    {
        for (Texture2D* texture : FindAllObjects<Texture2D>())
            if (strcmp(texture->GetName(), name) == 0)
                return texture;
        ADD_FAILURE() << name;
        return nullptr;
    }
    template <class T = uint8_t>
    static T ReadPixel(const char* name, size_t index)
    {
        return reinterpret_cast<const T*>(Find(name)->GetSharedTextureData()->GetImageData())[index];
    }

    TextureRecorder device;
    CapturedLog log;
};
} // namespace

// Worked out by hand, or with another program.
TEST_F(BuiltinTexturesTest, HoldWhatShadersCountOn)
{
    EXPECT_EQ(ReadPixel<uint32_t>("QuarnNormalMap", 15), 0xFFFF7F7F);
    EXPECT_EQ(ReadPixel<uint32_t>("QuarnRed", 20), 0xFF) << "on its smallest level, too";
    EXPECT_EQ(ReadPixel<uint32_t>("QuarnRandomRotation", 0), 0x113FC011);
    EXPECT_EQ(ReadPixel("QuarnHalo", 32 * 64 + 32), 255);
    EXPECT_EQ(ReadPixel("QuarnHalo", 0), 0);

    EXPECT_EQ(ReadPixel<uint16_t>("QuarnAttenuation", 0), 65535);
    EXPECT_EQ(ReadPixel<uint16_t>("QuarnAttenuation", 512), 4854);
    EXPECT_EQ(ReadPixel<uint16_t>("QuarnAttenuation", 1023), 0);
    EXPECT_EQ(ReadPixel<uint16_t>("QuarnNHxRoughness", 255), 0) << "a perfect mirror has no highlight";
    EXPECT_EQ(ReadPixel<uint16_t>("QuarnNHxRoughness", 63 * 256 + 255), 942);

    int lit = 0;
    for (int i = 0; i < 16; ++i)
        lit += ReadPixel("QuarnDitherMask2D", 8 * 16 + i) == 255;
    EXPECT_EQ(lit, 9);
}

TEST_F(BuiltinTexturesTest, StandInForMissingOnes)
{
    EXPECT_EQ(GetDefaultTextureForDimension(kTexDimAny), Find("QuarnDefault2D"));
    EXPECT_EQ(GetDefaultTextureIDForDimension(kTexDimNone), kNoTextureID);
    ASSERT_TRUE(GetDefaultTextureForDimension(kTexDimCubeArray));
    EXPECT_EQ(GetDefaultTextureForDimension(kTexDimCubeArray)->GetSliceCount(), 6);
    EXPECT_EQ(GetDefaultTexEnv(kTexDim3D, true).textureID, GetDefaultTextureIDForDimension(kTexDim2D));
    EXPECT_TRUE(GetDefaultTexEnv(kTexDim2D, true).isMultiSampled);
    const TexturePropertyBinding& cube = device.GetBuiltinParams().texEnvs[kShaderTexEnvSpecCube0];
    EXPECT_EQ(cube.textureID, GetBuiltinBlackCubeTextureID());
    EXPECT_EQ(cube.dimension, kTexDimCube);
    EXPECT_EQ(log.GetText(), "");
}
