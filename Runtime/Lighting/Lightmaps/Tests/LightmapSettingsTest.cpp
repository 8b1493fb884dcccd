/*
 * Checks lightmap settings from their stored form to the shader parameters made from them. The
 * storage tests read and write current, old and damaged data; others cover the snapshot a frame
 * holds, the limit on lightmaps and the table of Enlighten renderers that loaded scenes share. The
 * last test calls the binding functions directly and reads back keywords, textures and vectors.
 * The fixture registers one settings object as the manager, and the tests that need an instance
 * work on it.
 */
#include "Runtime/Lighting/LightmapSettings.h"

#include "GameData/Lighting.h"
#include "Runtime/GfxDevice/BuiltinShaderParams.h"
#include "Runtime/Lighting/LightProbes/LightProbes.h"
#include "Runtime/Lighting/Lightmaps/LightmapBindings.h"
#include "Runtime/Mono/ScriptingException.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Keywords/BuiltinKeywords.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

namespace
{
struct LightmapSettingsTest : testing::Test, ScriptingSystem
{
    // The object exists by now: the scripting base is constructed first, then the members, then
    // this body runs.
    LightmapSettingsTest() { SetManagerPtrInContext(kLightmapSettings, &settings); }

    static dynamic_array<LightmapData> MakeLightmaps(int count) { return dynamic_array<LightmapData>(size_t(count)); }

    LightmapSettings& settings = *MakeObject<LightmapSettings>();
};

// Compares the layouts, then makes the round trip twice, once read directly and once through the
// type tree. The bytes must come back unchanged, so stored values have to be ones that reading
// does not correct.
template <class T>
void CheckStored(GameData::StoredObject stored)
{
    T& object = *MakeObject<T>();
    EXPECT_EQ(DescribeLayout(object), DescribeLayout(stored));
    ReadStored(object, stored);
    EXPECT_EQ(WriteStored(object), StoredBytes(stored));
    ReadStoredWithTypeTree(object, stored);
    EXPECT_EQ(WriteStored(object), StoredBytes(stored));
}
} // namespace

TEST_F(LightmapSettingsTest, AreStored)
{
    CheckStored<LightmapSettings>(GameData::LightmapSettings());
    GameData::StoredObject stored = GameData::LightmapSettings();
    // With a different value in each field, two fields read in the wrong order would show up in
    // the bytes.
    FillWithDistinctValues(stored);
    GameData::Field& mapping = stored["m_EnlightenSceneMapping"];
    // Distinct values in index fields would point outside the lists, and reading need not keep
    // such entries: DamagedIndicesLeadNowhere sees a terrain chunk dropped. The calls below put
    // small indices in their place.
    const auto forAll = [](GameData::Field& list, const char* field, int value)
    {
        for (size_t i = 0; i < list.Size(); ++i)
            list[i][field] = value;
    };
    forAll(mapping["m_Renderers"], "systemId", 1);
    forAll(mapping["m_Systems"], "rendererIndex", 1);
    forAll(mapping["m_Systems"], "rendererSize", 1);
    forAll(mapping["m_Systems"], "atlasIndex", 1);
    forAll(mapping["m_SystemAtlases"], "firstSystemId", 1);
    // A chunk covers numChunksInX * numChunksInY systems from firstSystemId on, here 2 * 1, which
    // are systems 0 and 1.
    forAll(mapping["m_TerrainChunks"], "firstSystemId", 0);
    forAll(mapping["m_TerrainChunks"], "numChunksInX", 2);
    forAll(mapping["m_TerrainChunks"], "numChunksInY", 1);
    CheckStored<LightmapSettings>(stored);

    stored = GameData::LightingSettings();
    // 4 and 3 are within the ranges that reading enforces, so they survive the round trip.
    stored["m_AlbedoBoost"] = 4;
    stored["m_IndirectOutputScale"] = 3;
    CheckStored<LightingSettings>(stored);
    // Each of these is out of range and is moved to the nearest bound: 12 becomes 10, 0.5 becomes
    // 1 and -1 becomes 0.
    stored["m_BounceScale"] = 12;
    stored["m_AlbedoBoost"] = 0.5F;
    stored["m_IndirectOutputScale"] = -1;
    LightingSettings& lighting = *MakeObject<LightingSettings>();
    ReadStored(lighting, stored);
    EXPECT_EQ(lighting.GetBounceScale(), 10);
    EXPECT_EQ(lighting.GetAlbedoBoost(), 1);
    EXPECT_EQ(lighting.GetIndirectOutputScale(), 0);
}

TEST_F(LightmapSettingsTest, ReadOldData)
{
    // The meaning of the stored mode depends on the version: 0 is read as 1 in version 3 but stays
    // 0 in version 8, where 2 becomes 1. The same settings are read into each time, so the third
    // case also shows that an earlier 1 is replaced.
    for (const auto& [version, stored, expected] : {std::tuple(3, 0, 1), {8, 2, 1}, {8, 0, 0}, {12, 0, 0}})
    {
        GameData::StoredObject old = GameData::LightmapSettings();
        old.version = uint16_t(version);
        old["m_LightmapsMode"] = stored;
        ReadStoredWithTypeTree(settings, old);
        EXPECT_EQ(settings.GetLightmapsMode(), expected) << version;
    }
    GameData::StoredObject old = GameData::LightmapSettings();
    // This is the pattern for the list's elements. It has to be changed before Append, so that the
    // new element carries the old version and the old field name.
    GameData::Field& lightmap = old["m_Lightmaps"].children[0].children[0];
    lightmap.version = 1;
    lightmap["m_DirLightmap"].name = "m_IndirectLightmap";
    old["m_Lightmaps"].Append()["m_IndirectLightmap"] = GameData::ObjectRef{42, 0};
    ReadStoredWithTypeTree(settings, old);
    // The reference stored under the old name has to arrive in m_DirLightmap.
    EXPECT_NE(settings.GetLightmaps()[0].m_DirLightmap.GetInstanceID(), 0);
}

TEST_F(LightmapSettingsTest, FramesKeepWhatTheyBeganWith)
{
    settings.SetLightmaps(MakeLightmaps(2));
    {
        // Holds the data as a frame would. The setters below must then work on a copy, leaving
        // this one with its two lightmaps and its mode.
        const SharedObjectRef<const LightmapSettingsData> frame = settings.GetSharedData();
        settings.SetLightmapsMode(kLightmapsNonDirectional);
        settings.SetLightmaps({});
        EXPECT_EQ(frame->lightmaps.size(), 2);
        EXPECT_EQ(frame->mode, kLightmapsDirectional);
        EXPECT_EQ(settings.GetSharedData()->lightmaps.size(), 0);
    }
    ScriptingExceptionPtr exception = nullptr;
    // A mode out of range raises an exception and leaves the current mode in place.
    settings.SetLightmapsModeChecked(-1, &exception);
    EXPECT_TRUE(exception);
    EXPECT_EQ(settings.GetLightmapsMode(), kLightmapsNonDirectional);
}

TEST_F(LightmapSettingsTest, KeepWithinTheNumbersOfRenderers)
{
    const CapturedLog log;
    // 65530 + 10 is over the limit of 65533 and is refused as a whole; 65530 + 3 reaches it
    // exactly and is accepted. The highest index is then 65532, clear of 0xFFFE and 0xFFFF, which
    // stand for no lightmap when textures are bound.
    settings.SetLightmaps(MakeLightmaps(65530));
    EXPECT_FALSE(settings.AppendLightmaps(1, MakeLightmaps(10)));
    EXPECT_TRUE(settings.AppendLightmaps(1, MakeLightmaps(3)));
    EXPECT_EQ(log.GetText(), "Can't append 10 lightmaps, since that would exceed the 65533 lightmaps limit. \n");
}

TEST_F(LightmapSettingsTest, ScenesShareOneTableOfRenderers)
{
    // Each scene counts its systems and atlases from 0, as if it were alone. The hash repeats the
    // renderer's ID and atlasSize the scene's first ID, so a wrong link after appending can be
    // recognised.
    const auto makeScene = [](int32_t firstRenderer, int32_t systems)
    {
        EnlightenSceneMapping mapping;
        for (int32_t i = 0; i < systems; ++i)
        {
            mapping.m_Renderers.push_back({.renderer = PPtr<Object>(firstRenderer + i), .systemId = i});
            mapping.m_Systems.push_back({.rendererIndex = uint32_t(i), .rendererSize = 1, .atlasIndex = i});
            mapping.m_Systems.back().inputSystemHash.words[0] = uint64_t(firstRenderer + i);
            mapping.m_SystemAtlases.push_back({.atlasSize = firstRenderer, .firstSystemId = i});
        }
        mapping.m_TerrainChunks.push_back({0, 2, 1});
        return mapping;
    };
    EnlightenSceneMapping mapping;
    // The systems of the three scenes now take up 0 to 1, 2 to 4 and 5 to 6, so the indices inside
    // the later scenes have to be shifted.
    mapping.AppendScene(1, makeScene(100, 2));
    mapping.AppendScene(2, makeScene(200, 3));
    mapping.AppendScene(3, makeScene(300, 2));

    // Follows the links from renderer to system and back, then from hash to atlas. For renderer
    // 201 the atlas size must be 201 / 100 * 100 = 200.
    const auto check = [&](int32_t renderer)
    {
        const EnlightenRendererInformation* found = mapping.FindRendererInformation(renderer);
        ASSERT_TRUE(found) << renderer;
        EXPECT_EQ(mapping.GetRendererOfSystem(found->systemId), found);
        const Hash128 hash = mapping.GetInputSystemHashOfRenderer(renderer);
        EXPECT_EQ(hash.words[0], uint64_t(renderer));
        EXPECT_EQ(mapping.FindAtlasOfSystemHash(hash)->atlasSize, renderer / 100 * 100);
        EXPECT_EQ(mapping.FindAtlasOfSystemHash(hash)->firstSystemId, found->systemId);
        Vector4f place;
        EXPECT_EQ(mapping.GetTerrainChunkScaleOffset(renderer / 100 * 100, hash, place), renderer % 100 < 2);
        // The chunk is two systems wide, so its second system starts halfway: renderer 201 gives 1
        // * 0.5.
        EXPECT_EQ(place.z, renderer % 100 * 0.5F);
    };
    for (const int32_t renderer : {100, 101, 200, 201, 300, 301})
        check(renderer);
    // Scene 2 held systems 2 to 4. What follows, from 5 on, moves down by 3, so renderer 300 goes
    // from system 5 to system 2.
    const LightmapIndexShift shift = mapping.RemoveScene(mapping.FindSceneRange(2));
    EXPECT_EQ(shift.first, 5);
    EXPECT_EQ(shift.delta, -3);
    EXPECT_FALSE(mapping.FindRendererInformation(200));
    for (const int32_t renderer : {100, 101, 300, 301})
        check(renderer);
    EXPECT_EQ(mapping.RemoveScene(mapping.FindSceneRange(3)).delta, -2);
    EXPECT_EQ(mapping.FindSceneRange(3), -1);
}

TEST_F(LightmapSettingsTest, DamagedIndicesLeadNowhere)
{
    GameData::StoredObject stored = GameData::LightmapSettings();
    GameData::Field& mapping = stored["m_EnlightenSceneMapping"];
    mapping["m_Renderers"].Append()["systemId"] = 7;
    // Added to a size of 2, this index wraps round to 1 in 32 bits, so a check of the sum alone
    // would let it pass.
    mapping["m_Systems"].Append()["rendererIndex"] = 0xFFFFFFFFU;
    mapping["m_Systems"][0]["rendererSize"] = 2;
    mapping["m_Systems"][0]["atlasIndex"] = -3;
    // 0x7FFFFFFF * 3 does not fit in 32 bits. The chunk has to be dropped on reading, as the last
    // check shows.
    mapping["m_TerrainChunks"].Append()["numChunksInX"] = 0x7FFFFFFF;
    mapping["m_TerrainChunks"][0]["numChunksInY"] = 3;
    ReadStored(settings, stored);
    const EnlightenSceneMapping& read = settings.GetEnlightenSceneMapping();
    EXPECT_EQ(read.GetInputSystemHashOfRenderer(0), Hash128());
    EXPECT_FALSE(read.GetRendererOfSystem(0));
    EXPECT_FALSE(read.GetAtlasOfSystem(read.FindSystem({})));
    EXPECT_TRUE(read.m_TerrainChunks.empty());
}

TEST_F(LightmapSettingsTest, ShadersGetTheLightmapsOfAnObject)
{
    LightmapState lightmaps;
    // One baked entry with light, direction and shadow mask, and two real-time entries of which
    // the first is empty. IDs that all differ show which texture ended up where.
    lightmaps.lightmaps = {{TextureID(1), TextureID(2), TextureID(3)}};
    lightmaps.realtimeLightmaps = {{}, {TextureID(5), TextureID(6)}};
    BuiltinShaderParams constants;
    GlobalShaderProperties properties(kMemTempAlloc);
    const LightShaderContext context = {constants, properties, Matrix4x4f::identity};
    const auto getKeywords = [&]
    {
        std::string on;
        // Relies on the five keywords having consecutive numbers.
        for (uint32_t keyword = kBuiltinKeywordLightmapOn; keyword <= kBuiltinKeywordShadowsShadowmask; ++keyword)
            on += properties.keywords.IsEnabled(keyword) ? '1' : '0';
        return on; // a lightmap, direction, a real-time lightmap, mixed shadows, a shadow mask
    };
    SetupLightmaps(lightmaps, {0, 1}, context);
    EXPECT_EQ(getKeywords(), "11100");
    EXPECT_EQ(constants.texEnvs[kShaderTexEnvLightmapInd].textureID, 2);
    EXPECT_EQ(constants.texEnvs[kShaderTexEnvDynamicLightmap].textureID, 5);
    // Index 7 is beyond the list: the keywords stay on but texture 0 is bound. 0xFFFF switches the
    // real-time lightmap off, and 0xFFFE below does the same for the baked one.
    SetupLightmaps(lightmaps, {7, 0xFFFF}, context);
    EXPECT_EQ(getKeywords(), "11000");
    EXPECT_EQ(constants.texEnvs[kShaderTexEnvLightmap].textureID, 0);
    SetupLightmaps(lightmaps, {0xFFFE, 0xFFFF}, context);
    EXPECT_EQ(getKeywords(), "00000");

    LightState light;
    light.m_BakingOutput = {.occlusionMaskChannel = 2, .lightmapBakeType = kLightMixed, .isBaked = true};
    SetupLightShadowMask(&light, true, lightmaps, {0, 0xFFFF}, context);
    EXPECT_EQ(getKeywords(), "00011");
    EXPECT_EQ(constants.texEnvs[kShaderTexEnvShadowMask].textureID, 3);
    // Channel 2 selects the third component.
    EXPECT_EQ(constants.vectors[kShaderVecOcclusionMaskSelector], Vector4f(0, 0, 1, 0));
    SetupLightShadowMask(&light, false, lightmaps, {0xFFFF, 0xFFFF}, context);
    EXPECT_EQ(getKeywords(), "00000");
    light.m_BakingOutput = {.occlusionMaskChannel = 7,
                            .lightmapBakeType = kLightMixed,
                            .mixedLightingMode = kMixedIndirect,
                            .isBaked = true};
    SetupLightShadowMask(&light, false, lightmaps, {0, 0xFFFF}, context);
    EXPECT_EQ(getKeywords(), "00010");
    // Channel 7 is not one of the four, so the selector falls back to the first.
    EXPECT_EQ(constants.vectors[kShaderVecOcclusionMaskSelector], Vector4f(1, 0, 0, 0));
    // A null light is allowed; here it is enough that the call returns.
    SetupLightShadowMask(nullptr, false, lightmaps, {0, 0xFFFF}, context);
}
