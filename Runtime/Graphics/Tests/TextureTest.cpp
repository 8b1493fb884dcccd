/*
 * Checks what textures ask of the device, using a recorder that writes each call down as text. The
 * tests change project settings, capabilities or a texture's own settings, then compare the
 * sampler parameters given last or the text of the uploads. Settings and limits are static and
 * outlive a test, so the fixture puts those of Texture back at its end. Taking the calls also
 * empties the record, so each comparison covers just what happened since the one before.
 */
#include "Runtime/Graphics/Texture2D.h"

#include "Runtime/GfxDevice/ResourceIDTable.h"
#include "Runtime/GfxDevice/TextureCreateRequest.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/TextureRecorder.h"

#include <gtest/gtest.h>

namespace
{
struct TextureTest : testing::Test, ObjectSystem
{
    ~TextureTest() override
    {
        // The textures go first, so the resets below find none left to reload or to set up again.
        DestroyAllObjects();
        Texture::SetMipmapLimitSettings(0, {}, {});
        // No name is kept, so every group is removed.
        Texture::RemoveMipmapLimitGroupsNotIn({});
        Texture::SetGlobalAnisotropicFilteringLimits(-1, -1);
        Texture::SetAnisotropicFiltering(kAnisotropicFilteringEnable);
    }

    Texture2D* MakeWithMips(const char* group)
    {
        Texture2D* texture = Texture2D::Create();
        texture->InitTexture(64, 64, kTextureFormatR8, {.flags = kTextureCreateMipChain});
        texture->SetMipmapLimitGroupName(group);
        texture->Apply();
        // The calls of the first upload are dropped, so that a test sees only what its own changes
        // cause.
        device.TakeCalls();
        return texture;
    }

    struct Device : TextureRecorder
    {
        void SetTextureParams(TextureID id, const TextureSamplerDesc& desc) override
        {
            // Keeps the latest parameters for comparison and still lets the recorder do its part.
            params = desc;
            TextureRecorder::SetTextureParams(id, desc);
        }
        TextureSamplerDesc params;
    } device;
    CapturedLog log;
};
} // namespace

TEST_F(TextureTest, SamplerSettingsFollowTheDeviceAndTheProject)
{
    const GLTextureSettings settings = {kTexFilterTrilinear, 8, 0, kTexWrapMirrorOnce, TextureWrapMode(-3),
                                        kTexWrapMirror};
    const auto apply = [&](const GLTextureSettings& wanted, bool isNonPowerOfTwo = false)
    {
        // The first false says that there are no mip levels, which is what turns trilinear into
        // bilinear below.
        wanted.Apply(TextureID(1), kTexDim2D, false, false, kShadowSamplingNone, isNonPowerOfTwo);
        return device.params;
    };
    EXPECT_EQ(apply(settings).filterMode, kTexFilterBilinear) << "there are no mip levels";
    EXPECT_EQ(device.params.wrapU, kTexWrapMirrorOnce);
    // The value -3 is no wrap mode and comes out as repeat.
    EXPECT_EQ(device.params.wrapV, kTexWrapRepeat);

    const struct
    {
        // A wanted 8 is cut to 4 by the maximum and raised to 9 by the minimum. If the two
        // contradict each other, the minimum wins. A wanted 0 is not raised at all and gives 1.
        int32_t minimum, maximum, wanted, given;
    } cases[] = {{1, 4, 8, 4}, {9, 16, 8, 9}, {9, 4, 8, 9}, {9, 16, 0, 1}};
    for (const auto& test : cases)
    {
        SCOPED_TRACE(&test - cases);
        GLTextureSettings::SetAnisoLimits(test.minimum, test.maximum);
        EXPECT_EQ(apply({.m_Aniso = test.wanted}).anisoLevel, test.given);
    }
    // The minimum is still 9 from the last case, yet point filtering gets 1.
    EXPECT_EQ(apply({.m_FilterMode = kTexFilterPoint, .m_Aniso = 16}).anisoLevel, 1);

    GetGraphicsCaps().m_HasMirrorOnce = false;
    EXPECT_EQ(apply(settings).wrapU, kTexWrapMirror);
    EXPECT_TRUE(log.TakeText().starts_with("Using mirror once texture wrap mode which is not supported"));
    GetGraphicsCaps().m_NPOTSupport = 1;
    // The settings still ask for mirror once, but a size that is no power of two is clamped, and
    // no second warning is logged.
    EXPECT_EQ(apply(settings, true).wrapU, kTexWrapClamp);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(TextureTest, ForcedAnisotropyReachesEveryTexture)
{
    Texture2D* texture = MakeWithMips("");
    Texture::SetAnisotropicFiltering(kAnisotropicFilteringForceEnable);
    EXPECT_EQ(device.params.anisoLevel, 9);
    Texture::SetGlobalAnisotropicFilteringLimits(4, -1);
    // The minimum is now 4, and -1 stands for the default maximum.
    EXPECT_EQ(device.params.anisoLevel, 4);
    // A level of 0 opts out of the forced minimum.
    texture->SetAnisoLevel(0);
    EXPECT_EQ(device.params.anisoLevel, 1);
}

TEST_F(TextureTest, LimitsLeaveOutTheLargestLevels)
{
    // 1365 is 32 * 32 + 16 * 16 and so on down to 1; the whole chain below has 64 * 64 = 4096
    // bytes more.
    constexpr char kHalf[] = "gone; flat 32 x 32 format 5, 6 levels, 1365 bytes from 205; filter 1 wrap 0; ''; ";
    constexpr char kWhole[] = "gone; flat 64 x 64 format 5, 7 levels, 5461 bytes from 205; filter 1 wrap 0; ''; ";
    Texture2D* texture = MakeWithMips("Walls");
    Texture::SetMipmapLimitSettings(0, {"Walls"}, {{kMipmapLimitOverride, 1}});
    EXPECT_EQ(device.TakeCalls(), kHalf);
    // The global limit 2 with the offset -1 gives 1, the limit that the group had already.
    Texture::SetMipmapLimitSettings(2, {"Walls"}, {{kMipmapLimitOffset, -1}});
    EXPECT_EQ(device.TakeCalls(), "") << "it comes out the same";
    texture->ChangeIgnoreMipmapLimit(true);
    EXPECT_EQ(device.TakeCalls(), kWhole);
    texture->ChangeIgnoreMipmapLimit(false);
    Texture::SetMipmapLimitSettings(0, {"Walls"}, {{kMipmapLimitOffset, -1}});
    // Respecting limits again brings back the limit of 1 and the half size. Then 0 - 1 is held at
    // 0, and the whole texture returns.
    EXPECT_EQ(device.TakeCalls(), std::string(kHalf) + kWhole);
    Texture::SetGlobalMipmapLimit(1);
    EXPECT_EQ(device.TakeCalls(), "") << "the group has a limit of its own";
    Texture::RemoveMipmapLimitGroupsNotIn({});
    // Without its group the texture falls back on the global limit, which is 1 by now.
    EXPECT_EQ(device.TakeCalls(), kHalf);
}

TEST_F(TextureTest, WhatIsTooLargeIsPink)
{
    GetGraphicsCaps().m_MaxTextureSize = 32;
    Texture2D* texture = Texture2D::Create();
    texture->SetName("Sky");
    // There is one level only, so no smaller one could take the place of the 64 x 64 pixels.
    ASSERT_TRUE(texture->InitTexture(64, 64, kTextureFormatR8));
    device.TakeCalls();
    texture->Apply();
    EXPECT_EQ(device.TakeCalls(), "flat 1 x 1 format 88, 1 levels, 4 bytes from 255; filter 1 wrap 0; 'Sky'; ");
    EXPECT_EQ(log.TakeText(), "Texture 'Sky' with size 64x64 was too large for graphics device maximum supported "
                              "texture size (32x32). Falling back to a dummy texture. Generate mip maps to provide "
                              "lower size fallback.\n");
    // The ID is kept in a local, as the texture cannot be asked once it is deleted.
    const TextureID id = texture->GetTextureID();
    EXPECT_EQ(Texture::FindTextureByID(id), texture);
    DeleteObjectInternal(texture);
    EXPECT_EQ(Texture::FindTextureByID(id), nullptr);
    EXPECT_TRUE(IsFreedTextureID(id));
}
