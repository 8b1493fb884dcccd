/*
 * Tests how a ray tracing shader is stored and how it keeps values and resources. The helpers at
 * the top build a stored shader field by field, from parameters up to variants, in the order in
 * which the Transfer functions expect it. The tests read such a shader into the object of the
 * fixture, turn on the ray tracing capability by hand, call the setters and then look at the
 * constants, bindings and log that result. The capability is global state, so the fixture turns it
 * off again at the end.
 */
#include "Runtime/Shaders/RayTracing/RayTracingShader.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/OffscreenDevice.h"
#include "Tests/Support/StoredObjects.h"

#include <bit>
#include <cmath>

using namespace GameData;

namespace
{
// The element gives the type, which a list needs even when it is empty; the elements are what it
// really contains. The padding matches the Align that follows the lists in Transfer.
Field List(std::string name, Field element, std::vector<Field> elements = {})
{
    return Sequence(std::move(name), "vector", std::move(element), std::move(elements)).Align();
}

// Follows RayTracingShaderParam::Transfer field by field. Version 2 keeps propertySheetType from
// being raised on reading, and both one-byte counts are padded as they are there.
Field Param(const std::string& name, int type, uint32_t size, uint32_t offset, uint32_t count, int rows, int columns)
{
    return Struct("data", "RayTracingShaderParam",
                  {String("name", name), Int("dataType", type), UInt("dataSize", size), UInt("offset", offset),
                   Int("propertySheetType", 0), UInt("arraySize", count), UInt8("rowCount", uint8_t(rows)).Align(),
                   UInt8("colCount", uint8_t(columns)).Align()})
        .Version(2);
}

// The last field has no padding of its own, because Transfer pads only behind the whole list of
// resources.
Field Resource(const std::string& name)
{
    return Struct("data", "RayTracingShaderResource",
                  {String("name", name), Int("bindPoint", 0), Int("samplerBindPoint", 0), Int("texDimension", 0),
                   UInt64("rayGenMask", 0), Int("arraySize", 0), Bool("multisampled", false)});
}
Field Resources(std::string name, const std::vector<std::string>& names = {})
{
    std::vector<Field> elements;
    for (const std::string& element : names)
        elements.push_back(Resource(element));
    return List(std::move(name), Resource(""), elements);
}

// Without params all lists are empty. With params the scope has the texture "_Sky", the output
// "_Out" and one constant buffer of 128 bytes, so tests that need only the names pass a dummy
// parameter.
Field Scope(std::string name, const std::vector<Field>& params = {})
{
    const auto buffer = [&](const std::vector<Field>& values)
    {
        return Struct("data", "RayTracingShaderConstantBuffer",
                      {String("name", "Constants"), Int("byteSize", 128), UInt("hash", 0),
                       List("params", Param("", 0, 0, 0, 0, 0, 0), values)});
    };
    // An empty scope still gets its element types from the prototypes, such as buffer({}) below.
    const bool isEmpty = params.empty();
    return Struct(
        std::move(name), "RayTracingShaderResources",
        {Resources("textures", isEmpty ? std::vector<std::string>() : std::vector<std::string>{"_Sky"}),
         List("builtinSamplers",
              Struct("data", "RayTracingShaderBuiltinSampler", {UInt("sampler", 0), Int("bindPoint", 0)})),
         Resources("inputBuffers"),
         Resources("outputBuffers", isEmpty ? std::vector<std::string>() : std::vector<std::string>{"_Out"}),
         List("constantBuffersDesc", buffer({}), isEmpty ? std::vector<Field>() : std::vector{buffer(params)}),
         Resources("constantBuffers")});
}

// The params go to the local scope alone; the global one stays empty, and so does the list of
// functions.
Field Variant(int renderer, const std::string& code, const std::vector<Field>& params = {})
{
    Field function = Struct("data", "RayTracingShaderFunctionDesc",
                            {Struct("identifier", "RayTracingShaderID", {Int("type", 0), String("name", "")}),
                             UInt("payloadSizeInBytes", 0), UInt("attributeSizeInBytes", 0)});
    return Struct(
        "data", "RayTracingShaderVariant",
        {Int("targetRenderer", renderer),
         Struct("resourceReflectionData", "RayTracingShaderReflectionData",
                {List("functions", std::move(function)), Scope("localResources", params), Scope("globalResources"),
                 Bool("hasErrors", false).Align(), Bytes("code", code, 1).Align(), Bytes("precompiled", "", 1).Align()})
             .Align()});
}

// The variant for renderer 0 is only the type of the list's elements. The shader contains just the
// variants that are passed in.
StoredObject StoredShader(const std::vector<Field>& variants, const std::string& name = "Rays")
{
    return {.classID = 825902497,
            .className = "RayTracingShader",
            .fields = {String("m_Name", name, 0x80001), List("variants", Variant(0, ""), variants),
                       UInt("m_MaxRecursionDepth", 1)}};
}

constexpr int kFloat = 0, kInt = 1, kBool = 2, kUInt = 5, kOpenGLCore = 17;

// The bases are constructed before the members, so the object system is there when the shader is
// made. The shader is only referred to here; DestroyAllObjects ends its life.
struct RayTracingShaderTest : testing::Test, ObjectSystem, OffscreenDevice
{
    ~RayTracingShaderTest() override
    {
        // The next test would otherwise start with a device that can trace rays.
        GetGraphicsCaps().m_HasRayTracing = false;
        DestroyAllObjects();
    }

    CapturedLog log;
    RayTracingShader& shader = *MakeObject<RayTracingShader>();
};
} // namespace

TEST_F(RayTracingShaderTest, ShadersAreStored)
{
    ExpectStoredAs(shader, StoredShader({}, ""));
    // Distinct values in the fields make a swapped or skipped field show up as different bytes
    // after reading and writing.
    StoredObject stored = StoredShader({Variant(0, "")});
    FillWithDistinctValues(stored);
    ReadStored(shader, stored);
    EXPECT_EQ(WriteStored(shader), StoredBytes(stored));
}

TEST_F(RayTracingShaderTest, ValuesBecomeWhatTheShaderHolds)
{
    // Four single values fill bytes 0 to 15 and four packed floats 16 to 31. The vectors start at
    // 32, 48 and 64, and as the last has three floats they end at 76, which is 32 + 44. "_Outside"
    // would need bytes 126 to 129 of a buffer that has 128.
    const std::vector<Field> params = {
        Param("_Float", kFloat, 4, 0, 1, 1, 1),    Param("_Int", kInt, 4, 4, 1, 1, 1),
        Param("_Bool", kBool, 4, 8, 1, 1, 1),      Param("_UInt", kUInt, 4, 12, 1, 1, 1),
        Param("_Floats", kFloat, 16, 16, 4, 1, 1), Param("_Vectors", kFloat, 44, 32, 3, 1, 3),
        Param("_Ints", kInt, 12, 80, 1, 1, 3),     Param("_Outside", kFloat, 4, 126, 1, 1, 1)};
    ReadStored(shader, StoredShader({Variant(kOpenGLCore, "code", params)}));

    const auto set = [&](const char* name, ComputeValue::Type type, const auto& values, uint32_t count)
    { shader.SetValue(FastPropertyName(name), type, values.data(), sizeof(values), count); };
    const auto setFloat = [&](const char* name, float value)
    { set(name, ComputeValue::kFloat, std::to_array({value}), 1); };
    const auto setInt = [&](const char* name, int32_t value)
    { set(name, ComputeValue::kInt, std::to_array({value}), 1); };
    // Copies the word out, since the constants are bare bytes and can't be read through a pointer
    // of another type.
    const auto get = [&](uint32_t offset)
    {
        uint32_t word;
        memcpy(&word, &shader.GetConstants(RayTracingShader::kLocal, 0)[offset], sizeof(word));
        return word;
    };
    const auto getFloat = [&](uint32_t offset) { return std::bit_cast<float>(get(offset)); };

    // Must come before the capability is turned on: a refused value may not even create the
    // buffers.
    setFloat("_Float", 1); // this device can't
    EXPECT_TRUE(shader.GetConstants(RayTracingShader::kLocal, 0).empty());
    GetGraphicsCaps().m_HasRayTracing = true;

    // The parameter decides the stored type, so the integer 7 arrives as the float 7.
    setInt("_Float", 7);
    EXPECT_EQ(getFloat(0), 7);
    // Floats lose their fraction towards zero, so -2.7 becomes -2 and 0.4 is false. 1e20 stops at
    // the largest integer and NaN gives 0. An unsigned parameter keeps 3e9, which is too large for
    // a signed one, while -1 wraps around to 4294967295.
    const struct
    {
        const char* name;
        uint32_t offset;
        float value;
        uint32_t expected;
    } cases[] = {{"_Int", 4, 2.7F, 2},
                 {"_Int", 4, -2.7F, uint32_t(-2)},
                 {"_Int", 4, 1e20F, INT32_MAX},
                 {"_Int", 4, NAN, 0},
                 {"_Bool", 8, 0.4F, 0},
                 {"_Bool", 8, 1.5F, 1},
                 {"_UInt", 12, 3e9F, 3000000000},
                 {"_UInt", 12, -1, 4294967295}};
    for (const auto& [name, offset, value, expected] : cases)
    {
        setFloat(name, value);
        EXPECT_EQ(get(offset), expected) << name << value;
    }

    set("_Floats", ComputeValue::kFloat, std::to_array({1.0F, 2.0F, 3.0F, 4.0F, 5.0F, 6.0F}), 6);
    // Six floats were given for four places: the fourth is at 16 + 3 * 4 = 28, and the other two
    // are dropped so that they don't run into "_Vectors" at 32.
    EXPECT_EQ(getFloat(28), 4);
    EXPECT_EQ(get(32), 0); // the next value
    set("_Floats", ComputeValue::kFloat, std::to_array({8.0F, 9.0F}), 2);
    // Two floats replace the whole array: 9 lands at 20, and the places without a new value are
    // cleared, so the 4 at 28 is gone.
    EXPECT_EQ(getFloat(20), 9);
    EXPECT_EQ(getFloat(28), 0);
    std::array<float, 12> vectors;
    std::fill(vectors.begin(), vectors.end(), 5.0F);
    set("_Vectors", ComputeValue::kVector, vectors, 3);
    // The third vector starts at 32 + 2 * 16 = 64, so its third number is at 72. The fourth has no
    // column and must not be written to 76.
    EXPECT_EQ(getFloat(72), 5); // the last number of the last one
    EXPECT_EQ(get(76), 0);
    set("_Ints", ComputeValue::kVector, std::to_array({1.5F, 2.5F, 3.5F, 4.5F}), 1);
    // Each component is converted by itself: 3.5 becomes 3 at 80 + 2 * 4 = 88, and the fourth is
    // dropped.
    EXPECT_EQ(get(88), 3);
    EXPECT_EQ(get(92), 0);
    set("_Floats", ComputeValue::kMatrix, std::array<float, 16>{1}, 1);
    EXPECT_EQ(getFloat(16), 8) << "no matrix goes there";
    // A parameter that reaches past the end of its buffer and a name that no parameter has are
    // both ignored, without a message.
    setFloat("_Outside", 1);
    setFloat("_Unknown", 1);
    EXPECT_EQ(log.GetText(), "");

    shader.AwakeFromLoad(kAwakeFromFile);
    EXPECT_TRUE(shader.GetConstants(RayTracingShader::kLocal, 0).empty());
}

TEST_F(RayTracingShaderTest, ResourcesAreKeptForTheirNames)
{
    constexpr RayTracingShader::Scope kLocal = RayTracingShader::kLocal;
    const FastPropertyName sky("_Sky"), out("_Out"), other("_Other");
    GetGraphicsCaps().m_HasRayTracing = true;
    // Without a variant each call fails, but the message comes only once.
    for (int i = 0; i < 2; ++i)
        EXPECT_FALSE(shader.SetBuffer(kLocal, out, GfxBufferID(3)));
    EXPECT_EQ(log.TakeText(), "Please fix all the compilation errors for Ray Tracing Shader \"\"!\n");

    // The first variant knows no names, so what follows works only if the one for the renderer of
    // the device is found, although it comes second.
    ReadStored(shader,
               StoredShader({Variant(2, "other"), Variant(kOpenGLCore, "code", {Param("", 0, 0, 0, 0, 0, 0)})}));
    EXPECT_TRUE(shader.SetTexture(kLocal, sky, {TextureID(5), kTexDimCube}, false));
    // An unknown name counts as success, but nothing is kept for it, as the check of its id shows.
    EXPECT_TRUE(shader.SetTexture(kLocal, other, {TextureID(5), kTexDimCube}, false));
    EXPECT_EQ(shader.GetTexture(kLocal, sky).dimension, kTexDimCube);
    EXPECT_EQ(shader.GetTexture(kLocal, other).id, kNoTextureID);
    // "_Out" is an output, so it refuses a texture that isn't writable, again with a single
    // message for two calls.
    for (int i = 0; i < 2; ++i)
        EXPECT_FALSE(shader.SetTexture(kLocal, out, {TextureID(5), kTexDim2D}, false));
    EXPECT_EQ(log.TakeText(), "Attempting to bind texture \"_Out\" as UAV, but the texture wasn't created with the UAV "
                              "usage flag set!\n");
    EXPECT_TRUE(shader.SetTexture(kLocal, out, {TextureID(5), kTexDim2D}, true));
    // A name holds either a texture or a buffer: setting the buffer removes the texture that was
    // set just before.
    EXPECT_TRUE(shader.SetBuffer(kLocal, out, GfxBufferID(3)));
    EXPECT_EQ(shader.GetBuffer(kLocal, out), GfxBufferID(3));
    EXPECT_EQ(shader.GetTexture(kLocal, out).id, kNoTextureID);
    EXPECT_FALSE(shader.SetAccelerationStructure());
    EXPECT_EQ(log.TakeText(), "Attempting to bind an invalid RayTracingAccelerationStructure to Ray Tracing Shader "
                              "\"Rays\"! Please make sure the RayTracingAccelerationStructure object is valid and has "
                              "been built.\n");
}
