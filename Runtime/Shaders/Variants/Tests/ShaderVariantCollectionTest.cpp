/*
 * Tests how a ShaderVariantCollection is stored, how it tells variants apart and how it makes them
 * ready, together with the functions that warm up whole shaders. The fixture gives each test an
 * empty collection and a shader with four variants. Whether warming up worked is read from the
 * shader's programs, from the count of draw calls and from a pixel of the window that has to stay
 * black.
 */
#include "Runtime/Shaders/Variants/ShaderVariantCollection.h"

#include "GameData/ShaderSource.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"
#include "Runtime/Shaders/Programs/ShaderProgram.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/Variants/ShaderWarmup.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gmock/gmock.h>

using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace
{
using Names = ShaderVariantCollection::KeywordNames;

struct ShaderVariantCollectionTest : testing::Test, RenderingSystem
{
    /// Fills the whole screen.
    static Shader& AddLamp(const std::string& name)
    {
        // The corners (-1, -1), (-1, 3) and (3, -1) come from gl_VertexID alone and enclose the
        // whole picture. The zeros in the warmup's vertex buffer therefore don't shrink this
        // triangle, and without the empty scissor rectangle it would turn the window white.
        return AddShader(GameData::ReadShaderSource("#pragma shader " + name + R"(
#pragma pass
#pragma tag LIGHTMODE ForwardBase
#pragma state culling Off zTest Always
#pragma keywords _ BRIGHT
#pragma keywords _ WARM
#pragma vertex
void main() { gl_Position = vec4(gl_VertexID == 2 ? 3 : -1, gl_VertexID == 1 ? 3 : -1, 0, 1); }
#pragma fragment
out vec4 color;
void main() { color = vec4(1); }
)"));
    }

    /// The variants that the device could draw with at once.
    static std::vector<std::string> ListReady(const Shader& shader)
    {
        // A variant has no GPU program until it is made ready. The names are sorted, so that the
        // texts can be compared whatever order the keywords were given in.
        std::vector<std::string> ready;
        const ShaderPass& pass = shader.GetRuntimeShader()->GetSubShader(0).GetPass(0);
        for (const ShaderSubProgram* variant : pass.GetState().GetProgram(kShaderVertex)->GetVariants())
            if (variant->GetGpuProgram())
                ready.emplace_back(
                    variant->GetKeywords().ToString(shader.GetKeywordSpace(), ShaderKeywordSet::kSorted).c_str());
        return ready;
    }

    ShaderVariantCollection& collection = *MakeObject<ShaderVariantCollection>();
};

// The collection as it would lie in a file, with disorder and duplicates that loading has to cope
// with.
GameData::StoredObject StoredCollection()
{
    using namespace GameData;
    // Serves both as the description of an element's type and as the start value of each element.
    const Field variant = Struct("data", "VariantInfo", {String("keywords", ""), Int("passType", 0)});
    const auto describeShader = [](int32_t id) { return Reference("first", "Shader", {id, 0}); };
    const auto describeVariants = [&](const std::vector<std::pair<std::string, int32_t>>& variants)
    {
        std::vector<Field> elements(variants.size(), variant);
        for (size_t i = 0; i < variants.size(); ++i)
        {
            elements[i]["keywords"] = variants[i].first;
            elements[i]["passType"] = variants[i].second;
        }
        return Struct("second", "ShaderInfo", {Sequence("variants", "set", variant, elements)});
    };
    using Variants = std::vector<std::pair<std::string, int32_t>>;
    // Shader 8 is there twice, and its first entry is unsorted and holds {"B", 4} twice. Four
    // variants less the duplicate leave three. If the second entry won, there would be only one.
    const std::vector<std::pair<int32_t, Variants>> shaders = {{8, {{"B", 4}, {"A", 4}, {"C", 1}, {"B", 4}}},
                                                               {8, {{"lost", 0}}}};
    return {
        .classID = 200,
        .className = "ShaderVariantCollection",
        .fields = {String("m_Name", "Lamps", 0x80001), Map("m_Shaders", shaders, describeShader, describeVariants)}};
}
} // namespace

TEST_F(ShaderVariantCollectionTest, IsStored)
{
    const GameData::StoredObject stored = StoredCollection();
    // The layouts must agree before the data is read, as the names, types and order of the fields
    // are part of the format.
    EXPECT_EQ(DescribeLayout(collection), DescribeLayout(stored));
    ReadStored(collection, stored);
    collection.AwakeFromLoad(kAwakeFromFile);
    EXPECT_EQ(collection.GetShaderCount(), 1U);
    EXPECT_EQ(collection.GetVariantCount(), 3U) << "the first entry of the shader, each variant once";
    // Variants compare by pass type first and by keywords second, although the keywords are stored
    // first. So C with type 1 comes before A and B with type 4.
    const std::string bytes = WriteStored(collection);
    EXPECT_LT(bytes.find('C'), bytes.find('A'));
    EXPECT_LT(bytes.find('A'), bytes.find('B'));
}

TEST_F(ShaderVariantCollectionTest, KnowsVariantsHoweverTheyAreNamed)
{
    Shader& lamp = AddLamp("Lamp");
    // These two calls name the same variant: order, blanks around a name, empty names and names
    // unknown to the shader make no difference.
    EXPECT_TRUE(collection.AddVariant(&lamp, kLightModeForwardBase, {"WARM", "BRIGHT"}));
    EXPECT_FALSE(collection.AddVariant(&lamp, kLightModeForwardBase, {" BRIGHT", "", "OTHER", "\tWARM "}));
    // The unknown name is dropped, which leaves the variant without keywords. That is why the next
    // line finds it with an empty list.
    EXPECT_TRUE(collection.AddVariant(&lamp, kLightModeForwardBase, {"OTHER"}));
    EXPECT_TRUE(collection.ContainsVariant(&lamp, kLightModeForwardBase, {}));
    EXPECT_FALSE(collection.ContainsVariant(&lamp, kLightModeAlways, {}));
    // The last light mode there is. It is accepted although the shader has no pass for it.
    EXPECT_TRUE(collection.AddVariant(&lamp, 15, {}));
    EXPECT_EQ(collection.GetVariantCount(), 3U);

    // Empties the log, so that the comparison below sees only the lines of the next three calls.
    log.TakeText();
    // Each call has to return false for the next one to run at all, and the three lines in the log
    // prove that all of them did.
    EXPECT_FALSE(collection.AddVariant(&lamp, 16, {}) || collection.RemoveVariant(&lamp, -1, {}) ||
                 collection.ContainsVariant(nullptr, 0, {}));
    EXPECT_EQ(log.TakeText(), "Invalid pass type\nInvalid pass type\nNULL shader passed\n");

    EXPECT_TRUE(collection.RemoveVariant(&lamp, 15, {}));
    EXPECT_FALSE(collection.RemoveVariant(&lamp, 15, {}));
    EXPECT_EQ(collection.GetVariantCount(), 2U);
    collection.Clear();
    EXPECT_EQ(collection.GetShaderCount(), 0U);
}

TEST_F(ShaderVariantCollectionTest, MakesItsVariantsReadyStepByStep)
{
    Shader &lamp = AddLamp("Lamp"), &lantern = AddLamp("Lantern"), &lost = AddLamp("Lost");
    // Three shaders with three variants each make nine, and the shadow caster below is the tenth.
    for (Shader* shader : {&lamp, &lantern, &lost})
        for (const Names& keywords : {Names{}, Names{"BRIGHT"}, Names{"BRIGHT", "WARM"}})
            collection.AddVariant(shader, kLightModeForwardBase, keywords);
    collection.AddVariant(&lamp, kLightModeShadowCaster, {"WARM"}); // no pass is for that
    // The collection keeps the entry of the deleted shader, with a reference that leads nowhere.
    DeleteObjectInternal(&lost);
    EXPECT_THAT(ListReady(lamp), IsEmpty());

    // With a limit of 0 nothing is made ready, so the collection cannot be done yet.
    EXPECT_FALSE(collection.WarmUpProgressively(0));
    // The steps reach 3, 6 and 7. The third call returns true, which ends the loop before steps
    // grows to 4.
    uint32_t steps = 1;
    for (; !collection.WarmUpProgressively(3); ++steps)
        EXPECT_EQ(collection.GetWarmedUpVariantCount(), steps * 3);
    EXPECT_EQ(steps, 3U);
    EXPECT_TRUE(collection.IsWarmedUp());
    // Three of each remaining shader and the shadow caster, which counts although no pass draws
    // it. The three of the deleted shader are left out.
    EXPECT_EQ(collection.GetWarmedUpVariantCount(), 7U);
    for (const Shader* shader : {&lamp, &lantern})
        EXPECT_THAT(ListReady(*shader), UnorderedElementsAre("", "BRIGHT", "BRIGHT WARM"));
    EXPECT_EQ(window.GetPixel(32, 32), (OffscreenDevice::Pixel{0, 0, 0, 255})) << "nobody sees it";

    // Taking out a variant is a change too, so the warmup starts over.
    collection.RemoveVariant(&lamp, kLightModeShadowCaster, {"WARM"});
    EXPECT_FALSE(collection.IsWarmedUp());
    collection.WarmUp();
    // WarmUp counts all that the collection holds, 10 - 1 = 9, with the three variants of the
    // deleted shader among them.
    EXPECT_EQ(collection.GetWarmedUpVariantCount(), 9U);
}

TEST_F(ShaderVariantCollectionTest, AllShadersCanBeMadeReady)
{
    Shader* const shaders[] = {&AddLamp("Lamp"), &AddLamp("Lantern")};
    const WarmedUpShaders warmedUp = WarmupShaders(shaders, GetDefaultWarmupFormat());
    EXPECT_EQ(warmedUp.shaderCount, 2U);
    // Two shaders with four variants each.
    EXPECT_EQ(warmedUp.variantCount, 8U);
    // Added after the first warmup, so its programs can only come from the call that goes over all
    // loaded shaders.
    const Shader& lamp = AddLamp("Third");
    WarmupAllShaders();
    EXPECT_EQ(ListReady(lamp).size(), 4U);
}

TEST_F(ShaderVariantCollectionTest, DrawsInstancesInAllNumbersThatNeedAProgram)
{
    const auto addCrowd = [&](const std::string& name, const std::string& members) -> Shader&
    {
        // The members are put behind the first matrix of the struct, so each name adds another
        // mat4 of 64 bytes to an instance. The array length of 2 only holds when none is defined
        // from outside.
        return AddShader(GameData::ReadShaderSource("#pragma shader " + name + R"(
#pragma pass
#pragma keywords _ INSTANCING_ON
#pragma vertex
#ifdef INSTANCING_ON
#ifndef QUARN_RUNTIME_INSTANCING_ARRAY_SIZE
#define QUARN_RUNTIME_INSTANCING_ARRAY_SIZE 2
#endif
struct Instance { mat4 quarn_ObjectToWorldArray)" + members +
                                                    R"(; };
layout(std140) uniform QuarnInstancing_PerDraw0 { Instance instances[QUARN_RUNTIME_INSTANCING_ARRAY_SIZE]; };
#define TO_WORLD instances[gl_InstanceID].quarn_ObjectToWorldArray
#else
uniform mat4 quarn_ObjectToWorld;
#define TO_WORLD quarn_ObjectToWorld
#endif
in vec3 in_POSITION0;
void main() { gl_Position = TO_WORLD * vec4(in_POSITION0, 1); }
#pragma fragment
out vec4 color;
void main() { color = vec4(1); }
)"));
    };
    const auto countDraws = [&](Shader& shader, const Names& keywords)
    {
        // Without this, the variants of the call before would be drawn again and counted.
        collection.Clear();
        collection.AddVariant(&shader, kLightModeAlways, keywords);
        const int64_t before = g_GfxDeviceStats.m_Counters.drawCalls;
        collection.WarmUp();
        return g_GfxDeviceStats.m_Counters.drawCalls - before;
    };
    // Four matrices take 256 bytes, and 256 * 256 = 65536 bytes. The array lengths up to 256 come
    // in three steps, hence three draws.
    Shader& crowd = addCrowd("Crowd", ", _Past, _Present, _Future"); // 256 fit into a buffer
    EXPECT_EQ(countDraws(crowd, {}), 1);
    EXPECT_EQ(countDraws(crowd, {"INSTANCING_ON"}), 3);
    EXPECT_EQ(log.TakeText(), "");

    // With 40 bones an instance has 41 matrices or 2624 bytes, and 65536 / 2624 is a little under
    // 25. One length covers that few.
    std::string bones;
    for (int i = 0; i < 40; ++i)
        bones += ", _Bone" + std::to_string(i);
    EXPECT_EQ(countDraws(addCrowd("Puppets", bones), {"INSTANCING_ON"}), 1); // 24 fit
    EXPECT_EQ(log.TakeText(), "");
}
