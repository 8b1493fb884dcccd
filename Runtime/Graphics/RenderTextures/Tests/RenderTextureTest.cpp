/*
 * Checks what a render texture stores, how it reads old data, and when it may be changed or
 * created. The first tests build serialized fields and read them into a texture; the later ones
 * take a texture from its description through Create() and Release(). Where a call is refused, the
 * captured log is checked for the message, and for silence where none is due.
 */
#include "Runtime/Graphics/RenderTexture.h"

#include "GameData/Texture.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"
#include "Tests/Support/TextureRecorder.h"

#include <gmock/gmock.h>

namespace
{
struct RenderTextureTest : testing::Test, ObjectSystem
{
    RenderTextureTest() { GetGraphicsCaps().m_MaxRenderTextureSize = 4096; }
    ~RenderTextureTest() override { DestroyAllObjects(); }

    TextureRecorder device;
    CapturedLog log;
};
} // namespace

TEST_F(RenderTextureTest, IsStoredAsAlways)
{
    RenderTexture& texture = *MakeObject<RenderTexture>();
    GameData::StoredObject stored = GameData::RenderTexture("Mirror", 64, 32);
    FillWithDistinctValues(stored);
    // The distinct values would give away two swapped fields, but this field has to hold a real
    // format.
    stored["m_ColorFormat"] = int32_t(kFormatRGBA8_UNorm);
    ReadStored(texture, stored);
    EXPECT_EQ(WriteStored(texture), StoredBytes(stored));
    EXPECT_EQ(DescribeLayout(texture), DescribeLayout(stored));
}

TEST_F(RenderTextureTest, ReadsOldData)
{
    // Version 1 stores the colour as a RenderTextureFormat, version 3 as a GraphicsFormat. Depths
    // 0, 1 and 2 become none, D16 and D24 with stencil, except that a shadow map with depth 0
    // still gets D16, and compares.
    const struct
    {
        int version, color, depth;
        GraphicsFormat newColor, newDepth;
        bool compares = false;
    } cases[] = {{1, kRenderTextureFormatARGBHalf, 1, kFormatRGBA16_SFloat, kFormatD16_UNorm},
                 {1, kRenderTextureFormatShadowMap, 0, kFormatNone, kFormatD16_UNorm, true},
                 {3, kFormatRGBA8_UNorm, 2, kFormatRGBA8_UNorm, kFormatD24_UNorm_S8_UInt},
                 {3, kFormatRGBA8_UNorm, 0, kFormatRGBA8_UNorm, kFormatNone}};
    for (const auto& old : cases)
    {
        // The present layout is turned into an old one: version and colour are replaced, the depth
        // field gets its former name in the same place, and the last field is dropped. The type
        // tree tells the reader about these differences, and the big-endian order makes it swap
        // bytes too.
        GameData::StoredObject stored = GameData::RenderTexture("Mirror", 64, 32);
        stored.version = old.version;
        stored["m_ColorFormat"] = old.color;
        for (GameData::Field& field : stored.fields)
            if (field.name == "m_DepthStencilFormat")
                field = GameData::Int("m_DepthFormat", old.depth);
        stored.fields.pop_back();
        RenderTexture& texture = *MakeObject<RenderTexture>();
        ReadStoredWithTypeTree(texture, stored, GameData::ByteOrder::Big);
        const RenderTextureDesc& desc = texture.GetDescriptor();
        EXPECT_EQ(desc.colorFormat, old.newColor) << old.version;
        EXPECT_EQ(desc.depthStencilFormat, old.newDepth) << old.version;
        EXPECT_EQ(desc.shadowSamplingMode == kShadowSamplingCompareDepths, old.compares) << old.version;
    }
}

TEST_F(RenderTextureTest, StaysAsItIsOnceItHasSurfaces)
{
    RenderTexture& texture = *MakeObject<RenderTexture>();
    texture.SetWidth(64);
    ASSERT_TRUE(texture.Create());
    EXPECT_TRUE(texture.Create()) << "once more";
    texture.SetVolumeDepth(1); // as it is
    EXPECT_EQ(log.GetText(), "");
    // The width is fixed while surfaces exist: the setter logs and leaves 64 in place. After
    // Release() the same call succeeds.
    texture.SetWidth(32);
    EXPECT_EQ(log.TakeText(), "Setting width of already created render texture is not supported!\n");
    EXPECT_EQ(texture.GetDataWidth(), 64);
    texture.Release();
    texture.SetWidth(32);
    EXPECT_EQ(texture.GetDataWidth(), 32);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(RenderTextureTest, IsRefusedWhenTheDeviceCannotMakeIt)
{
    // Each change spoils a default description in one way. The width of 5000 is over the limit of
    // 4096 that the fixture sets.
    const struct
    {
        const char* error;
        void (*change)(RenderTextureDesc&);
    } cases[] = {{"requested size is too large", [](RenderTextureDesc& desc) { desc.width = 5000; }},
                 {"must be larger than 0", [](RenderTextureDesc& desc) { desc.height = 0; }},
                 {"cannot both be none",
                  [](RenderTextureDesc& desc) { desc.colorFormat = desc.depthStencilFormat = kFormatNone; }}};
    for (const auto& mistake : cases)
    {
        SCOPED_TRACE(mistake.error);
        RenderTexture& texture = *MakeObject<RenderTexture>();
        RenderTextureDesc desc;
        mistake.change(desc);
        texture.SetRenderTextureDesc(desc);
        EXPECT_FALSE(texture.Create());
        EXPECT_FALSE(texture.IsCreated());
        EXPECT_THAT(log.TakeText(), testing::HasSubstr(mistake.error));

        // The second failure stays silent, or a camera would log it in every frame. A new
        // description lets Create() try again.
        EXPECT_FALSE(texture.Create());
        EXPECT_EQ(log.GetText(), "") << "the camera's next frame";
        texture.SetRenderTextureDesc({.width = 64, .height = 64});
        EXPECT_TRUE(texture.Create());
    }
}
