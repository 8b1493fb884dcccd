/*
 * Loads shaders that are put together in memory and checks the passes, selection, keywords and
 * device states that come out. A test fills the parsed form through MakeShader, AddSubShader and
 * MakePass, calls Awake, and then reads the RuntimeShader. Lenders and fallbacks are found by
 * name, so they must be registered, which MakeShader does. Some tests change the global level of
 * detail or pipeline and have to put them back. The render queue test at the end needs none of
 * this setup.
 */
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"

#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/GfxDevice/PropertyValueRef.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Keywords/GlobalKeywordSpace.h"
#include "Runtime/Shaders/Programs/ShaderProgram.h"
#include "Runtime/Shaders/RuntimeShader/RenderQueue.h"
#include "Runtime/Shaders/RuntimeShader/Tests/ShaderTestDevice.h"
#include "Runtime/Shaders/Serialize/SerializedShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"

#include <map>
#include <string>
#include <thread>

namespace
{
using Tags = std::map<std::string, std::string>;

// Names and values are both stored as tag IDs, not as text.
void SetTags(SerializedTagMap& target, const Tags& tags)
{
    for (const auto& [name, value] : tags)
        target.tags.Set(GetShaderTagID(name), GetShaderTagID(value));
}

struct RuntimeShaderTest : testing::Test, ObjectSystem
{
    RuntimeShaderTest()
    {
        SetManagerPtrInContext(kShaderNameRegistry, MakeObject<ShaderNameRegistry>());
        GetGraphicsCaps().m_HasDeferred = true;
    }
    ~RuntimeShaderTest()
    {
        // The destructor body runs before the device member is destroyed, so the shaders go while
        // their device still exists. Clearing the registry pointer afterwards keeps later tests
        // from finding this fixture's registry.
        DestroyAllObjects();
        Shader::ReleaseErrorRuntimeShader();
        SetManagerPtrInContext(kShaderNameRegistry, nullptr);
    }

    // Gives both stages one variant without keywords. An unsupported pass differs just in the
    // program type, which is not the one that the test device uses.
    static SerializedPass MakePass(const char* name, const Tags& tags = {}, bool isSupported = true,
                                   std::initializer_list<const char*> keywords = {}, LocalKeywordSpace* space = nullptr)
    {
        SerializedPass pass;
        pass.m_State.m_Name = name;
        SetTags(pass.m_State.m_Tags, tags);
        pass.m_ProgramMask = 1 << kShaderVertex | 1 << kShaderFragment;
        for (const ShaderType stage : {kShaderVertex, kShaderFragment})
        {
            SerializedSubProgram& variant = pass.m_Programs[stage].m_SubPrograms.emplace_back();
            variant.m_GpuProgramType = isSupported ? ShaderTestDevice::kProgramType : 1;
            // The mask names the keywords that the stage reacts to. Without a keyword space the
            // list of names is ignored.
            if (space)
                pass.m_Programs[stage].m_KeywordStateMask.FromNames(*space, keywords);
        }
        return pass;
    }
    // The name is the shader's name, a slash and the pass name. The shader's part may contain
    // slashes itself, as in "Effects/Lender/OTHER", and the tests expect the pass name to match in
    // any case.
    static SerializedPass MakeUsePass(const char* name)
    {
        SerializedPass pass;
        pass.m_Type = kPassTypeUse;
        pass.m_UseName = name;
        return pass;
    }

    static Shader& MakeShader(const char* name, std::initializer_list<const char*> keywords = {})
    {
        Shader& shader = *MakeObject<Shader>();
        SerializedShader& stored = shader.GetParsedForm();
        stored.m_Name = name;
        for (const char* keyword : keywords)
            stored.m_KeywordNames.emplace_back(keyword);
        // Has to come after the names are stored and before MakePass builds a mask from this
        // shader's keyword space.
        stored.RegisterDeclaredKeywords(shader.GetKeywordSpace());
        GetShaderNameRegistry().AddShader(PPtr<Shader>(&shader), name);
        return shader;
    }
    // Fill the returned subshader before adding the next one, since growing the container may move
    // it.
    static SerializedSubShader& AddSubShader(Shader& shader, const Tags& tags = {}, int32_t lod = 0)
    {
        SerializedSubShader& subShader = shader.GetParsedForm().m_SubShaders.emplace_back();
        SetTags(subShader.m_Tags, tags);
        subShader.m_LOD = lod;
        return subShader;
    }

    /// As if it had been read from a file.
    static void Awake(Shader& shader)
    {
        // These are the two halves of loading. The first may run on a loading thread, while the
        // second creates the device states on the main thread, so their order is fixed.
        shader.AwakeFromLoadThreaded();
        shader.AwakeFromLoad(kAwakeFromFile);
    }

    // Writes one pair of brackets for each subshader, such as "[First Glow][Plain]". An
    // unsupported shader gives an empty text, and the check in the loop condition comes before its
    // RuntimeShader is touched.
    static std::string ListPasses(const Shader& shader)
    {
        std::string text;
        for (uint32_t i = 0; shader.IsSupported() && i < shader.GetRuntimeShader()->GetSubShaderCount(); ++i)
        {
            const SubShader& subShader = shader.GetRuntimeShader()->GetSubShader(i);
            text += "[";
            for (uint32_t pass = 0; pass < subShader.GetPassCount(); ++pass)
                text += (pass ? " " : "") + std::string(subShader.GetPass(pass).GetName().c_str());
            text += "]";
        }
        return text;
    }

    ShaderTestDevice device;
};

// Covers the rules of SubShader::RemoveUnsupportedPasses, one row for each. An empty result means
// that the shader has nothing left to draw with.
TEST_F(RuntimeShaderTest, UnsupportedPassesTakeTheirWayOfRenderingWithThem)
{
    // A pass is named after its light mode, so the listing shows which ones are left. An empty
    // name makes a pass without the LightMode tag.
    const auto pass = [](const char* lightMode, bool isSupported = true) {
        return MakePass(lightMode, lightMode[0] ? Tags{{"LightMode", lightMode}} : Tags(), isSupported);
    };
    struct Case
    {
        std::vector<SerializedPass> passes;
        const char* left;
    };
    SerializedPass grab;
    grab.m_Type = kPassTypeGrab;
    grab.m_Name = "Grab";
    // In the first row ForwardAdd falls with ForwardBase, while ShadowCaster belongs to no path
    // and stays. In the third and fourth, losing a vertex or untagged pass rejects the subshader.
    // In the fifth, the supported Deferred pass goes because another of its mode failed. A grab
    // pass counts only beside another pass.
    const Case cases[] = {
        {{pass("ForwardBase", false), pass("ForwardAdd"), pass("ShadowCaster")}, "[ShadowCaster]"},
        {{pass("ForwardBase", false), pass("ForwardAdd")}, ""},
        {{pass("Vertex", false), pass("ForwardBase")}, ""},
        {{pass("", false), pass("ForwardBase")}, ""},
        {{pass("Deferred", false), pass("ForwardBase"), pass("Deferred")}, "[ForwardBase]"},
        {{pass("SRPDefaultUnlit", false), pass("SRPDefaultUnlit")}, "[SRPDefaultUnlit]"},
        {{grab, pass("ForwardBase", false)}, ""},
        {{grab, pass("Meta")}, "[Grab Meta]"},
    };
    for (const Case& expected : cases)
    {
        SCOPED_TRACE(&expected - cases);
        Shader& shader = MakeShader("Test");
        // The first pass creates the subshader, and the others of the row join it.
        for (const SerializedPass& stored : expected.passes)
            (shader.GetParsedForm().m_SubShaders.empty() ? AddSubShader(shader)
                                                         : shader.GetParsedForm().m_SubShaders[0])
                .m_Passes.push_back(stored);
        Awake(shader);
        EXPECT_EQ(ListPasses(shader), expected.left);
    }
}

// Walks one shader through changes of the level of detail and the pipeline. The runtime reference
// is read again after each change, so the selection must be updated in place.
TEST_F(RuntimeShaderTest, TagsAndLevelOfDetailDecideWhichSubShaderIsUsed)
{
    Shader& shader = MakeShader("Test");
    const auto add = [&](const Tags& tags, int32_t lod, const Tags& passTags)
    { AddSubShader(shader, tags, lod).m_Passes.push_back(MakePass("Pass", passTags)); };
    // Indices 0 to 4 follow the order of these calls. Subshader 0 is tied to a pipeline, and the
    // levels 300, 100 and 50 of the others let a maximum cut them off from the front.
    add({{"RenderPipeline", "Fancy,Plain"}, {"Queue", "Transparent+10"}}, 0, {{"LightMode", "ForwardBase"}});
    add({{"Queue", "overlay"}, {"IgnoreProjector", "True"}}, 300, {{"LightMode", "ForwardBase"}});
    add({{"Queue", "nowhere"}, {"DisableBatching", "LodFading"}}, 100, {{"LightMode", "Vertex"}});
    AddSubShader(shader, {}, 50).m_Passes.push_back(MakePass("Pass", {{"LightMode", "ForwardBase"}}));
    AddSubShader(shader, {}, 50).m_Passes.push_back(MakePass("Shadow", {{"LightMode", "ShadowCaster"}}));
    // Must exist before loading, which is when the undefined queue is reported.
    CapturedLog log;
    Awake(shader);
    const RuntimeShader& runtime = *shader.GetRuntimeShader();
    // The warning comes although subshader 2 is not the active one, because the queue is read for
    // each subshader.
    EXPECT_NE(log.TakeText().find("Shader Test uses undefined Queue: 'nowhere'"), std::string::npos);

    EXPECT_EQ(runtime.GetActiveSubShaderIndex(), 1);
    // The name "overlay" is accepted in lower case and stands for 4000.
    EXPECT_EQ(runtime.GetRenderQueue(), 4000);
    EXPECT_TRUE(runtime.IgnoresProjectors());
    // Vertex lighting is found in subshader 2, which comes after 1, so it does not displace the
    // forward path.
    EXPECT_EQ(runtime.GetSubShaderForPath(kPathGroupForward), 1);
    EXPECT_EQ(runtime.GetSubShaderForPath(kPathGroupVertexLit), 2);
    EXPECT_EQ(runtime.GetSubShaderForPath(kPathGroupDeferred), -1);
    EXPECT_EQ(runtime.GetSubShaderRenderQueue(3), 4000) << "it has none, so the shader's holds";

    // Leaves out level 300, so subshader 2 becomes active. Its unknown queue falls back to
    // Geometry, which is 2000. Forward would come from 3, but vertex lighting in 2 is earlier.
    shader.SetMaximumLOD(200);
    EXPECT_EQ(runtime.GetActiveSubShaderIndex(), 2);
    EXPECT_EQ(runtime.GetRenderQueue(), 2000);
    EXPECT_EQ(runtime.GetDisableBatching(), RuntimeShader::kBatchingDisabledWhileFading);
    EXPECT_EQ(runtime.GetSubShaderForPath(kPathGroupForward), -1) << "vertex lighting comes first";
    // With -1 the shader follows the global maximum again, and 99 then shuts out level 100 and
    // leaves subshaders 3 and 4.
    shader.SetMaximumLOD(-1);
    Shader::SetGlobalMaximumLOD(99);
    EXPECT_EQ(runtime.GetActiveSubShaderIndex(), 3);
    // This value is shared by all shaders and would otherwise carry over into later tests.
    Shader::SetGlobalMaximumLOD(INT32_MAX);

    // The lower case name does not match "Plain", so subshader 0 stays out.
    Shader::SetGlobalRenderPipeline("plain");
    EXPECT_EQ(runtime.GetActiveSubShaderIndex(), 1);
    // One matching name in the list is enough. The queue becomes 3000 + 10 from "Transparent+10".
    Shader::SetGlobalRenderPipeline("Other,Plain");
    EXPECT_EQ(runtime.GetActiveSubShaderIndex(), 0);
    EXPECT_EQ(runtime.GetRenderQueue(), 3010);
    Shader::SetGlobalRenderPipeline("");

    int32_t pass = 0;
    int32_t subShader = 0;
    // Subshader 1 has no shadow caster of its own, so the one selected for the shader is returned
    // and both outputs are set to match.
    EXPECT_EQ(shader.GetShadowCasterPass(1, pass, subShader), &runtime.GetSubShader(4).GetPass(0));
    EXPECT_EQ(subShader, 4);
    subShader = 1;
    // Subshader 1 has a single pass, so index 7 is out of range and comes back as 0. A subshader
    // index of 5 is also past the end and turns into the active one.
    pass = 7;
    shader.ResolvePassIndices(subShader, pass);
    EXPECT_EQ(pass, 0);
    subShader = 5;
    shader.ResolvePassIndices(subShader, pass);
    EXPECT_EQ(subShader, runtime.GetActiveSubShaderIndex());
}

// Follows keywords through borrowed passes, also where the fallback had borrowed the pass before,
// and then after the lender is gone.
TEST_F(RuntimeShaderTest, BorrowedPassesGetTheKeywordsByTheirNames)
{
    // The lender declares its keywords in another order than the borrower, and with one more in
    // front. Carrying over positions instead of names would switch on the wrong ones.
    Shader& lender = MakeShader("Effects/Lender", {"X", "FANCY", "GLOW"});
    AddSubShader(lender).m_Passes = {MakePass("Glow", {}, true, {"GLOW", "FANCY"}, &lender.GetKeywordSpace()),
                                     MakePass("Other")};
    Shader& fallback = MakeShader("Legacy Shaders/Diffuse", {"FANCY"});
    // The fallback borrows from the lender itself, so its last pass belongs to neither the
    // fallback nor the shader under test.
    AddSubShader(fallback).m_Passes = {MakePass("Plain"), MakeUsePass("Effects/Lender/OTHER")};

    Shader& shader = MakeShader("Borrower", {"GLOW", "FANCY"});
    shader.GetParsedForm().m_FallbackName = "Diffuse"; // as it was called once
    AddSubShader(shader).m_Passes = {MakePass("First"), MakeUsePass("Effects/Lender/glow"), MakePass("Last"),
                                     MakeUsePass("Legacy Shaders/Diffuse/Other")};
    // The lender has no pass called None. Finish fails for this subshader, so the expected list
    // has no "Lost", and the second pair of brackets comes from the fallback.
    AddSubShader(shader).m_Passes = {MakePass("Lost"), MakeUsePass("Effects/Lender/None")};
    Awake(shader);
    EXPECT_EQ(ListPasses(shader), "[First Glow Last Other][Plain Other]");

    // Switches on both keywords in the borrower's space, applies the remap and reads the result
    // with the names of the pass's own shader. Sorting makes the text independent of the order of
    // declaration.
    const auto remap = [&](uint32_t subShader, uint32_t pass, const Shader& target)
    {
        ShaderKeywordSet keywords;
        ShaderKeywordSet result;
        keywords.FromString(shader.GetKeywordSpace(), "GLOW FANCY");
        shader.GetRuntimeShader()->GetKeywordRemap(subShader, pass)->Apply(keywords, result);
        return std::string(result.ToString(target.GetKeywordSpace(), ShaderKeywordSet::kSorted).c_str());
    };
    // A shader's own pass needs no remap, which shows as a null pointer.
    EXPECT_EQ(shader.GetRuntimeShader()->GetKeywordRemap(0, 0), nullptr);
    EXPECT_EQ(remap(0, 1, lender), "FANCY GLOW");
    EXPECT_EQ(remap(0, 3, lender), "FANCY GLOW") << "the other shader has borrowed it, too";
    // The fallback itself does not know GLOW, so that keyword drops out on the way.
    EXPECT_EQ(remap(1, 0, fallback), "FANCY");
    EXPECT_EQ(remap(1, 1, lender), "FANCY GLOW") << "the fallback has borrowed it, too";

    // The passes outlive their shader, and still understand the keywords.
    LocalKeywordSpace lenderKeywords(kMemDefault);
    // The names are copied in their order, so that the result below can be read after the lender's
    // own keyword space is gone.
    for (const core::string& name : lender.GetKeywordSpace().GetNames())
        lenderKeywords.FindOrAdd(name);
    DeleteObjectInternal(&lender);
    // Adds a keyword after the remaps were made. The borrower can then switch it on, but it must
    // not reach the old pass, so only GLOW is left.
    Shader::RegisterExtraKeywords({core::string("PLUGIN")});
    EXPECT_EQ(shader.GetRuntimeShader()->GetSubShader(0).GetPass(1).GetOwner(), nullptr);
    ShaderKeywordSet keywords;
    ShaderKeywordSet result;
    keywords.FromString(shader.GetKeywordSpace(), "GLOW PLUGIN");
    shader.GetRuntimeShader()->GetKeywordRemap(1, 1)->Apply(keywords, result);
    EXPECT_EQ(result.ToString(lenderKeywords, ShaderKeywordSet::kSorted), "GLOW");
}

// The keyword SHADOWS_SCREEN has to be recognized as the built-in one even though the fallback
// brings in a name of its own.
TEST_F(RuntimeShaderTest, EngineKeywordsAreKnownAlthoughAFallbackAddsOthers)
{
    AddSubShader(MakeShader("Fallback", {"FANCY"})).m_Passes = {MakePass("Plain")};
    Shader& shader = MakeShader("Test", {"SHADOWS_SCREEN"});
    shader.GetParsedForm().m_FallbackName = "Fallback";
    shader.GetParsedForm().m_HasKeywordNames = false;
    // A Vertex pass alone serves just vertex lighting. It is the screen shadow keyword together
    // with the shadow caster that adds the forward path, so finding subshader 0 there shows that
    // the keyword was recognized.
    AddSubShader(shader).m_Passes = {
        MakePass("Lit", {{"LightMode", "Vertex"}}, true, {"SHADOWS_SCREEN"}, &shader.GetKeywordSpace()),
        MakePass("Shadow", {{"LightMode", "ShadowCaster"}})};
    Awake(shader);
    EXPECT_EQ(shader.GetRuntimeShader()->GetSubShaderForPath(kPathGroupForward), 0) << "it takes shadows";
}

// One ShaderPass is shared by several shaders, and its device states must follow the material
// values of the shader through which it is used.
TEST_F(RuntimeShaderTest, BorrowedPassesKnowTheStatesOfEachShadersMaterials)
{
    const auto makeShader = [](const char* name, const SerializedPass& first, const SerializedPass& second) -> Shader&
    {
        Shader& shader = MakeShader(name);
        // Both properties exist in all three shaders, although a pass uses one of them: Shadow
        // takes its culling from _Cull and Main its depth test from _ZTest.
        for (const char* property : {"_Cull", "_ZTest"})
        {
            SerializedProperty& added = shader.GetParsedForm().m_PropInfo.m_Props.emplace_back();
            added.m_Name = property;
            added.m_Type = kPropertyFloat;
        }
        AddSubShader(shader).m_Passes = {first, second};
        Awake(shader);
        return shader;
    };
    SerializedPass shadow = MakePass("Shadow"), main = MakePass("Main");
    shadow.m_State.culling.name = FastPropertyName("_Cull");
    main.m_State.zTest.name = FastPropertyName("_ZTest");
    makeShader("Lender", shadow, main);
    const SerializedPass borrowed = MakeUsePass("Lender/SHADOW");
    const auto getShadowCulling = [&](const Shader& shader, uint32_t pass, CullMode cull, CompareFunction test)
    {
        ShaderPropertySheet material(kMemDefault);
        material.SetFloat(FastPropertyName("_Cull"), float(cull));
        material.SetFloat(FastPropertyName("_ZTest"), float(test));
        RuntimeShader& runtime = *shader.GetRuntimeShader();
        const PropertyValueSources sources = {&material, nullptr, nullptr};
        // The key is computed from this shader's state properties. The states must be prepared
        // under the same key and from the same sources before they can be fetched with it.
        const uint32_t key = ComputePropertyValuesHash(runtime.GetStateProperties(), sources);
        runtime.PrepareStateObjects(key, sources);
        return runtime.GetSubShader(0).GetPass(pass).GetState().GetDeviceStates(key)->raster->sourceState.cullMode;
    };
    // The borrowed pass stands after Main in one shader and before it in the other, and the two
    // calls expect different culling. A state kept from the first call would show in the second.
    EXPECT_EQ(getShadowCulling(makeShader("One", main, borrowed), 1, kCullBack, kFuncNever), kCullBack);
    EXPECT_EQ(getShadowCulling(makeShader("Two", borrowed, main), 0, kCullFront, kFuncLess), kCullFront);
}

// Each of the two borrows from the other and also falls back to it, so loading must neither
// recurse without end nor depend on the other being awake already.
TEST_F(RuntimeShaderTest, ShadersThatUseEachOtherLoad)
{
    Shader& one = MakeShader("One");
    Shader& two = MakeShader("Two");
    AddSubShader(one).m_Passes = {MakePass("A"), MakeUsePass("Two/B")};
    AddSubShader(two).m_Passes = {MakePass("B"), MakeUsePass("One/A")};
    one.GetParsedForm().m_FallbackName = "Two";
    two.GetParsedForm().m_FallbackName = "One";
    Awake(one);
    Awake(two);
    // Just the five characters of the first pair of brackets are compared, which leaves open what
    // the fallback adds behind it.
    EXPECT_EQ(ListPasses(one).substr(0, 5), "[A B]");
    EXPECT_EQ(ListPasses(two).substr(0, 5), "[B A]");
}

TEST_F(RuntimeShaderTest, TheLoadingThreadLeavesTheDeviceToTheMainThread)
{
    Shader& shader = MakeShader("Test", {"FOG_LINEAR"});
    AddSubShader(shader).m_Passes = {MakePass("Pass", {{"LightMode", "Always"}})};
    shader.GetParsedForm().m_PropInfo.m_Props.resize(1);
    SerializedProperty& count = shader.GetParsedForm().m_PropInfo.m_Props[0];
    count.m_Name = "_Count";
    count.m_Type = kPropertyInt;
    // The default is stored as a float that carries the bits of the integer. Storing 7.0f instead
    // would read back as 1088421888.
    count.m_DefValue[0] = std::bit_cast<float>(7);

    // Joined at once, so nothing runs at the same time. What matters is that the first half of
    // loading happens on another thread.
    std::thread([&] { shader.AwakeFromLoadThreaded(); }).join();
    // The pass already exists here, but its device states may be created only by the second half.
    EXPECT_EQ(shader.GetRuntimeShader()->GetSubShader(0).GetPass(0).GetState().GetDeviceStates(0), nullptr);
    shader.AwakeFromLoad(kAwakeFromFile);
    EXPECT_NE(shader.GetRuntimeShader()->GetSubShader(0).GetPass(0).GetState().GetDeviceStates(0), nullptr);
    uint32_t elementCount = 0;
    const void* value = shader.GetRuntimeShader()->GetDefaultProperties().Find(FastPropertyName("_Count"),
                                                                               kShaderPropInt, elementCount);
    EXPECT_EQ(*static_cast<const int32_t*>(value), 7);

    // Global keywords of any age.
    GlobalKeywordState everybody;
    // The built-in keyword is switched on globally, and the shader has to find its own FOG_LINEAR
    // for it.
    GetGlobalKeywordSpace().EnableKeyword(kBuiltinKeywordFogLinear, everybody);
    const ShaderKeywordSet keywords = shader.MapGlobalKeywordState(everybody);
    EXPECT_EQ(keywords.ToString(shader.GetKeywordSpace(), ShaderKeywordSet::kSorted), "FOG_LINEAR");
}

TEST_F(RuntimeShaderTest, WhatCannotBeDrawnShowsTheErrorShader)
{
    Shader& broken = MakeShader("Broken");
    // The single pass has no light mode and an unsupported program, so the subshader is rejected
    // and nothing can be drawn.
    AddSubShader(broken).m_Passes = {MakePass("Pass", {}, false)};
    CapturedLog log;
    // With no error shader to stand in, the broken shader must report itself as unsupported and
    // count zero passes instead of failing.
    EXPECT_EQ(Shader::GetErrorShader(), nullptr) << "this game has none";
    log.TakeText();
    Awake(broken);
    EXPECT_FALSE(broken.IsSupported());
    EXPECT_EQ(broken.GetPassCount(), 0U);

    // Parts that fail later.
    Shader& shader = MakeShader("Test");
    AddSubShader(shader, {}, 300).m_Passes = {MakePass("Pass")};
    AddSubShader(shader, {}, 100).m_Passes = {MakePass("Pass")};
    Awake(shader);
    // Makes the second subshader the active one. Neither being left out by the level nor being
    // listed for errors may remove a subshader that works.
    shader.SetMaximumLOD(200);
    Shader::AddShaderWithErrors(shader);
    Shader::HandleShaderErrors();
    EXPECT_EQ(shader.GetRuntimeShader()->GetSubShaderCount(), 2U) << "nothing was wrong after all";
}

// Vertex and fragment variants are chosen as a set. When the one for A fails in one stage, the
// other stage has to give up its match, too.
TEST_F(RuntimeShaderTest, StagesAreChosenAnewWhenTheVariantOfAnotherFails)
{
    CapturedLog log;
    Shader& shader = MakeShader("Test", {"A"});
    ShaderKeywordSet keywords;
    keywords.FromString(shader.GetKeywordSpace(), "A");
    SerializedPass pass = MakePass("Pass", {}, true, {"A"}, &shader.GetKeywordSpace());
    for (const ShaderType stage : {kShaderVertex, kShaderFragment})
    {
        SerializedSubProgram& variant = pass.m_Programs[stage].m_SubPrograms.emplace_back();
        variant.m_GpuProgramType = ShaderTestDevice::kProgramType;
        variant.m_Keywords = keywords;
        // The size is 0 for the vertex stage and 1 for the fragment stage. So the fragment variant
        // for A is the only one of the four that holds any code, a single byte.
        variant.m_Code.resize(stage == kShaderFragment, 1);
    }
    AddSubShader(shader).m_Passes = {pass};
    Awake(shader);

    ShaderPass& made = shader.GetRuntimeShader()->GetActiveSubShader().GetPass(0);
    ShaderPropertySheet material(kMemMaterial);
    GlobalShaderProperties everybody(kMemShader);
    ShaderVariants variants;
    // Asks for keyword A, so the variants added above are the first choice.
    made.ApplyPass({.properties = material,
                    .globalProperties = everybody,
                    .keywords = keywords,
                    .shader = &shader,
                    .outVariants = &variants});
    const auto& left = made.GetState().GetProgram(kShaderVertex)->GetVariants();
    // Two vertex variants went in and one is left, although the odd byte was in the fragment
    // stage. The reported variant must be this remaining one and not the one that was dropped.
    ASSERT_EQ(left.size(), 1U);
    EXPECT_EQ(variants[kShaderVertex], left[0]);
    EXPECT_EQ(device.setPassCalls, 1) << "the device counts them in the frame that it draws";
}

TEST(RenderQueue, IsANameAndADifference)
{
    // In this table -1 stands for text that must be refused. A number may follow the name without
    // a sign, so "Overlay 5" is 4000 + 5, but a sign without a number or a number without a name
    // is an error.
    for (const auto& [text, queue] :
         {std::pair("Geometry", 2000), std::pair("Transparent+100", 3100), std::pair("geometry-1", 1999),
          std::pair("Overlay 5", 4005), std::pair("Geometry1", 2001), std::pair("Background-5", 995),
          std::pair("AlphaTest+", -1), std::pair("1000", -1), std::pair("", -1)})
    {
        // Starts at -1, so the second check also shows that a refused text leaves no partial queue
        // behind.
        int32_t result = -1;
        EXPECT_EQ(ParseRenderQueue(text, result), queue != -1) << text;
        EXPECT_EQ(result, queue) << text;
    }
}
} // namespace
