/*
 * Feeds hand-made serialized states to a ShaderState and checks the device states that come out.
 * Each test fills a SerializedShaderState and passes it to Init, then resolves it, either directly
 * or through states that are kept by key. The fixture supplies the device and two property sheets
 * for values that are bound to properties. As the device stores the description of each state it
 * makes, results are read back through sourceState.
 */
#include "Runtime/Shaders/RuntimeShader/ShaderState.h"

#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/GfxDevice/PropertyValueRef.h"
#include "Runtime/Shaders/RuntimeShader/Tests/ShaderTestDevice.h"
#include "Runtime/Shaders/Serialize/SerializedShader.h"

#include <cmath>

namespace
{
struct ShaderStateTest : testing::Test
{
    static void SetUpTestSuite() { InitializeCleanupRecord::InitializeAll(); }

    ShaderTestDevice device;
    ShaderPropertySheet material{kMemDefault};
    ShaderPropertySheet everybody{kMemDefault};
    // Holds the addresses of the two sheets, so what a test sets in them later counts at the next
    // lookup.
    const PropertyValueSources properties{&material, &everybody, nullptr};

    // Pairs the name with a stored value of 0, which the state falls back on while no sheet has
    // the property.
    SerializedShaderFloatValue Property(const char* name) { return {0, FastPropertyName(name)}; }
};

TEST_F(ShaderStateTest, ValuesOutOfRangeBecomeTheNextOnesInIt)
{
    constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
    SerializedShaderState stored;
    stored.rtBlend[0].srcBlend = {12.7F};
    stored.rtBlend[0].destBlend = {-3};
    stored.rtBlend[0].colMask = {255};
    stored.rtBlend[0].blendOp = {1e20F};
    stored.rtBlend[1].colMask = {1}; // not used without separate blending
    // NaN is neither below nor above a range, so it needs an outcome of its own: depth writing
    // ends up on, the depth test disabled.
    stored.zWrite = {kNaN};
    stored.zTest = {kNaN};
    stored.culling = {-1e20F};
    // Units become an integer and lose their fraction towards zero, -2.9 giving -2, while the
    // factor below stays 0.5.
    stored.offsetUnits = {-2.9F};
    stored.offsetFactor = {0.5F};
    ShaderState state;
    state.Init(stored);
    const ShaderState::DeviceStates states = state.ResolveDeviceStates(device, properties);

    const GfxBlendState& blend = states.blend->sourceState;
    EXPECT_EQ(blend.targets[0].source, kBlendOneMinusSrcAlpha);
    EXPECT_EQ(blend.targets[0].destination, kBlendZero);
    EXPECT_EQ(blend.targets[0].writeMask, 15);
    EXPECT_EQ(blend.targets[0].operation, 35);
    EXPECT_EQ(blend.targets[1], GfxBlendTarget());
    EXPECT_TRUE(states.depth->sourceState.depthWrite);
    EXPECT_EQ(states.depth->sourceState.depthFunc, kFuncDisabled);
    EXPECT_EQ(states.raster->sourceState.cullMode, kCullOff);
    EXPECT_EQ(states.raster->sourceState.depthBias, -2);
    EXPECT_EQ(states.raster->sourceState.slopeScaledDepthBias, 0.5F);
}

TEST_F(ShaderStateTest, StencilOperationsForBothFacesGoToThoseThatAreSeen)
{
    enum Set
    {
        kNone,
        kCommon,
        kFront,
        kBack
    };
    // With culling off, common operations replace those of both faces. With one face culled, only
    // the other gets them: kCullFront leaves the front at kFront and gives the back kCommon.
    // Without common ones, both faces keep their own.
    for (const auto& [cull, hasCommon, front, back] :
         {std::tuple(kCullOff, true, kCommon, kCommon), std::tuple(kCullFront, true, kFront, kCommon),
          std::tuple(kCullBack, true, kCommon, kBack), std::tuple(kCullOff, false, kFront, kBack)})
    {
        SerializedShaderState stored;
        stored.culling = {float(cull)};
        stored.stencilOp.comp = {hasCommon ? float(kCommon) : float(kFuncAlways)};
        stored.stencilOpFront.comp = {kFront};
        stored.stencilOpBack.comp = {kBack};
        ShaderState state;
        state.Init(stored);
        const GfxStencilState& stencil = state.ResolveDeviceStates(device, properties).stencil->sourceState;
        EXPECT_TRUE(stencil.enabled);
        EXPECT_EQ(int(stencil.front.function), int(front)) << cull << hasCommon;
        EXPECT_EQ(int(stencil.back.function), int(back)) << cull << hasCommon;
    }
}

TEST_F(ShaderStateTest, MaterialsDecideWhatIsBoundToProperties)
{
    SerializedShaderState stored;
    stored.zWrite = Property("_ZWrite");
    stored.culling = Property("_Cull");
    stored.stencilRef = Property("_Ref");
    ShaderState state;
    state.Init(stored);

    ShaderPropertySheet defaults(kMemDefault);
    dynamic_array<FastPropertyName> names;
    defaults.SetFloat(FastPropertyName("_ZWrite"), 1);
    defaults.SetInt(FastPropertyName("_Cull"), 0);
    state.CollectPropertyIDs(defaults, names);
    EXPECT_TRUE(state.IsPropertyDependent()) << "nobody declares the reference";
    defaults.SetFloat(FastPropertyName("_Ref"), 0);
    state.CollectPropertyIDs(defaults, names);
    EXPECT_FALSE(state.IsPropertyDependent());
    // Two collections leave three names, one for each property, so repeats do not pile up.
    EXPECT_EQ(names.size(), 3U);

    EXPECT_EQ(state.GetDeviceStates(0), nullptr);
    // Neither sheet has a value yet, so these first states come from the stored zeros.
    EXPECT_TRUE(state.CreateDeviceStates(0, properties));
    material.SetFloat(FastPropertyName("_ZWrite"), 1);
    everybody.SetInt(FastPropertyName("_Cull"), 2);
    material.SetInt(FastPropertyName("_Ref"), 7);
    EXPECT_TRUE(state.CreateDeviceStates(5, properties));
    // False because key 5 has its states already.
    EXPECT_FALSE(state.CreateDeviceStates(5, properties));
    EXPECT_TRUE(state.GetDeviceStates(5)->depth->sourceState.depthWrite);
    EXPECT_EQ(state.GetDeviceStates(5)->raster->sourceState.cullMode, kCullBack);
    EXPECT_FALSE(state.GetDeviceStates(6)->depth->sourceState.depthWrite) << "those of another key are the first ones";
    // The reference is looked up in the sheets at the time of the call and needs no key.
    EXPECT_EQ(state.GetStencilRef(properties), 7);

    dynamic_array<uint8_t> values;
    state.AppendPropertyValues(material, values);
    // Two values of four bytes each, although three properties are bound.
    EXPECT_EQ(values.size(), 8U);
}
} // namespace
