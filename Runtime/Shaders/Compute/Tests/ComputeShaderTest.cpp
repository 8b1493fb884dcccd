/*
 * Runs small GLSL kernels on an offscreen device and compares what they leave in buffers and
 * textures, as well as the exact text of the log. The fixture stores a shader with four kernels,
 * loads it and binds the buffers of the first; a test then changes values, keywords or bindings
 * and dispatches. Bindings and values stay from one dispatch to the next, so the order of steps
 * within a test matters. The last test needs no device and writes parameters straight into an
 * array of words.
 */
#include "Runtime/Shaders/Compute/ComputeShader.h"
#include "GameData/ComputeShader.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/LoadingSystem.h"
#include "Tests/Support/OffscreenDevice.h"
#include "Tests/Support/ShowTexture.h"
#include "Tests/Support/StoredAssets.h"
#include "Tests/Support/StoredObjects.h"
#include "Tests/Support/UsedAssets.h"

#include <bit>
#include <cmath>

namespace
{
/// Sums numbers, or with DOUBLED twice as much.
constexpr char kSum[] = R"(#version 430
layout(local_size_x = 8) in;
layout(std140, binding = 0) uniform Settings
{
    float _Scale;
    int _Count;
    vec4 _Offset;
    float _Weights[3];
    mat4 _Turn;
};
layout(std430, binding = 1) readonly buffer _Numbers { int numbers[]; };
layout(std430, binding = 2) buffer _Result { float result[]; };
void main()
{
    uint i = gl_GlobalInvocationID.x;
    float value = i < uint(_Count) ? numbers[i] * _Scale : 0.0;
    result[i] = FACTOR * (value + _Offset.y + _Weights[2]) + _Turn[1][2];
}
)";
// Reads the numbers through a sampler, so the buffer has to be bound as a texture rather than as a
// storage block.
constexpr char kCopyTyped[] = R"(#version 430
layout(local_size_x = 8) in;
uniform isamplerBuffer _Numbers;
layout(std430, binding = 2) buffer _Result { float result[]; };
void main() { result[gl_GlobalInvocationID.x] = texelFetch(_Numbers, int(gl_GlobalInvocationID.x)).x; }
)";
// The colour tells the position: in a texture of 8 by 8, texel (6, 2) gets red 0.75 and green
// 0.25. One group covers only 4 by 4 texels.
constexpr char kPaint[] = R"(#version 430
layout(local_size_x = 4, local_size_y = 4) in;
layout(rgba8, binding = 0) writeonly uniform image2D _Picture;
void main() { imageStore(_Picture, ivec2(gl_GlobalInvocationID.xy), vec4(gl_GlobalInvocationID.xy / 8.0, 0, 1)); }
)";
// Puts the green of the first texel into result[0] and leaves the other results alone.
constexpr char kRead[] = R"(#version 430
layout(local_size_x = 1) in;
uniform sampler2D _Picture;
layout(std430, binding = 2) buffer _Result { float result[]; };
void main() { result[0] = texelFetch(_Picture, ivec2(0), 0).g; }
)";

// kSum is no valid program until this has put a number in place of FACTOR, whose length is the 6.
// A #define could not simply go in front, since GLSL wants #version first.
std::string WithFactor(const char* factor)
{
    std::string code = kSum;
    return code.replace(code.find("FACTOR"), 6, factor);
}

// The bases are constructed before the members, so the device is there when the two buffers are
// made.
struct ComputeShaderTest : testing::Test, LoadingSystem, OffscreenCompute, OffscreenDevice
{
    ComputeShaderTest() : shader(*MakeObject<ComputeShader>())
    {
        // The order gives the kernels their numbers, and expected messages name Sum as 0 and Paint
        // as 1, so further kernels belong at the end. HUGE is declared as a keyword of Sum but has
        // no program, which the test of mistakes needs.
        ReadStored(shader, GameData::ComputeShader(
                               "Tools",
                               {{"Sum", {{"", WithFactor("1.0")}, {"DOUBLED", WithFactor("2.0")}}, {"DOUBLED", "HUGE"}},
                                {"Paint", {{"", kPaint}}},
                                {"CopyTyped", {{"", kCopyTyped}}},
                                {"Read", {{"", kRead}}}}));
        shader.AwakeFromLoad(kAwakeFromFile);
        // Fills the first four of eight elements. The temporary array lives until the end of this
        // statement, long enough for the call.
        numbers.SetData(std::to_array<int32_t>({1, 2, 3, 4}).data(), 4 * sizeof(int32_t), 0);
        kernel = shader.FindKernel(FastPropertyName("Sum"));
        shader.SetBuffer(kernel, FastPropertyName("_Numbers"), numbers.GetBufferID());
        shader.SetBuffer(kernel, FastPropertyName("_Result"), result.GetBufferID());
    }
    // Runs before members and bases go, so the shader is destroyed while its buffers and the
    // device still exist.
    ~ComputeShaderTest() override { DestroyAllObjects(); }
    // One group of Sum or CopyTyped is 8 threads and fills the whole result buffer; only the first
    // 4 of its floats are read back. For Read, just the first one has a meaning.
    std::array<float, 4> Run()
    {
        EXPECT_TRUE(shader.Dispatch(kernel, 1, 1, 1));
        std::array<float, 4> values = {};
        result.GetData(reinterpret_cast<uint8_t*>(values.data()), sizeof(values), 0);
        return values;
    }

    CapturedLog log;
    GraphicsBuffer numbers{8, 4, kGfxBufferStructured, {}};
    GraphicsBuffer result{8, 4, kGfxBufferStructured, {}};
    ComputeShader& shader;
    int32_t kernel;
};
} // namespace

TEST_F(ComputeShaderTest, KernelsComputeWithWhatTheyAreGiven)
{
    using Values = std::array<float, 4>;
    // Nothing was set yet, so _Count is 0 and each thread takes the branch that gives 0.
    EXPECT_EQ(Run(), (Values{0, 0, 0, 0}));
    shader.SetInt(FastPropertyName("_Scale"), 2); // a float there
    // Cut to 3, not rounded to 4: the first three numbers are doubled by _Scale, and the fourth
    // thread gets 0.
    shader.SetFloat(FastPropertyName("_Count"), 3.9F);
    EXPECT_EQ(Run(), (Values{2, 4, 6, 0}));

    // What it lacks is everybody's.
    GetGlobalShaderProperties().sheet.SetVector(FastPropertyName("_Offset"), {0, 10, 0, 0});
    // Under std140, elements of a float array lie 16 bytes apart, so _Weights[2] is the ninth
    // float, the 100. The 9s are filler that must not show up in a result.
    const float weights[] = {0, 9, 9, 9, 0, 9, 9, 9, 100, 9, 9, 9}; // as they lie in the buffer
    shader.SetValue(FastPropertyName("_Weights"), ComputeValue::kFloat, weights, sizeof(weights));
    // The first is 1 * 2 + 10 + 100 = 112. The fourth lies beyond _Count and has only 10 + 100.
    EXPECT_EQ(Run(), (Values{112, 114, 116, 110}));

    shader.GetKeywordSpace().Enable("DOUBLED", shader.GetKeywords());
    // The other variant, with the values set before: 2 * 112.
    EXPECT_EQ(Run()[0], 224);
    ComputeThreadGroupSize size;
    EXPECT_TRUE(shader.GetKernelThreadGroupSizes(kernel, size));
    EXPECT_EQ(size.x, 8);

    // A whole buffer instead of the values
    GraphicsBuffer settings(12, 16, kGfxBufferConstant, {});
    // Laid out like Settings: _Scale is 3, and _Count gets the bits of the integer 1, as the
    // shader reads an int there. The rest is 0.
    const std::array<float, 48> block = {3, std::bit_cast<float>(1)};
    settings.SetData(block.data(), sizeof(block), 0);
    shader.SetConstantBuffer(FastPropertyName("Settings"), settings.GetBufferID(), 0, sizeof(block));
    // Only 2 * (1 * 3) is left. The _Offset and _Weights set before don't count while the buffer
    // is bound.
    EXPECT_EQ(Run(), (Values{6, 0, 0, 0}));
    // Without a buffer the earlier values are back, so they must have been kept meanwhile.
    shader.SetConstantBuffer(FastPropertyName("Settings"), kNoGfxBufferID, 0, 0);
    EXPECT_EQ(Run()[0], 224);
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(ComputeShaderTest, KernelsSeeWhatTypedBuffersGetInBetween)
{
    kernel = shader.FindKernel(FastPropertyName("CopyTyped"));
    shader.SetBuffer(kernel, FastPropertyName("_Numbers"), numbers.GetBufferID());
    shader.SetBuffer(kernel, FastPropertyName("_Result"), result.GetBufferID());
    EXPECT_EQ(Run(), (std::array<float, 4>{1, 2, 3, 4}));
    // The last four are 0, so this replaces the whole buffer. Nothing is bound again afterwards:
    // the next run has to see the new numbers through the old binding.
    const int32_t others[8] = {5, 6, 7, 8};
    numbers.SetData(others, sizeof(others), 0);
    EXPECT_EQ(Run(), (std::array<float, 4>{5, 6, 7, 8}));
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(ComputeShaderTest, KernelsPaintTextures)
{
    RenderTexture& texture = *MakeObject<RenderTexture>();
    texture.SetWidth(8);
    texture.SetHeight(8);
    // Without this, shaders may not write to the texture.
    texture.SetEnableRandomWrite(true);
    ASSERT_TRUE(texture.Create());
    const int32_t paint = shader.FindKernel(FastPropertyName("Paint"));
    EXPECT_TRUE(shader.SetTexture(paint, FastPropertyName("_Picture"), {texture.GetTextureID(), kTexDim2D}));
    // The kernel was given only an ID, yet the texture must count as used by the shader.
    EXPECT_EQ(FindUsedAssets(shader), std::vector{texture.GetInstanceID()});
    // Two by two groups of 4 by 4 threads cover the 8 by 8 texels exactly.
    EXPECT_TRUE(shader.Dispatch(paint, 2, 2, 1));
    ShowTexture(texture);
    // In a window of 64 by 64 with bilinear filtering, x = 48 lies at 48.5 / 8 - 0.5 = 5.5625
    // texels, and 5.5625 / 8 * 255 is 177. For y = 16 it is 1.5625 texels, which gives 50.
    EXPECT_EQ(GetPixel(48, 16), (Pixel{177, 50, 0, 255}));

    // The last member is isNotForWriting. Binding still succeeds; it is the dispatch that refuses,
    // because only the kernel's program shows that it writes.
    EXPECT_TRUE(shader.SetTexture(paint, FastPropertyName("_Picture"), {texture.GetTextureID(), kTexDim2D, 0, true}));
    EXPECT_FALSE(shader.Dispatch(paint, 2, 2, 1));
    EXPECT_EQ(log.TakeText(), "Compute shader (Tools): Property (_Picture) at kernel index (1): Attempting to bind "
                              "texture as UAV but the texture wasn't created with the UAV usage flag set!\n");
}

TEST_F(ComputeShaderTest, KernelsGoOnReadingTexturesThatWereUnloaded)
{
    kernel = shader.FindKernel(FastPropertyName("Read"));
    shader.SetBuffer(kernel, FastPropertyName("_Result"), result.GetBufferID());
    // Bound once, before the loop. The second and third rounds run after the texture was unloaded
    // and must still read the same green, 128 / 255, through that binding.
    shader.SetTexture(kernel, FastPropertyName("_Picture"), {GetStoredTexture(folder)->GetTextureID(), kTexDim2D});
    for (int i = 0; i < 3; ++i)
    {
        EXPECT_NEAR(Run()[0], 0.502F, 0.001F) << i;
        UnloadAsset(GetStoredTexture(folder));
    }
}

TEST_F(ComputeShaderTest, KernelsOfAReleasedTexturePaintNoOther)
{
    const int32_t paint = shader.FindKernel(FastPropertyName("Paint"));
    const auto use = [&](const RenderTexture& texture) {
        shader.SetTexture(paint, FastPropertyName("_Picture"), {texture.GetTextureID(), kTexDim2D});
    };
    RenderTexture* textures[2] = {};
    for (RenderTexture*& texture : textures)
    {
        texture = MakeObject<RenderTexture>();
        texture->SetWidth(8);
        texture->SetHeight(8);
        texture->SetEnableRandomWrite(true);
        ASSERT_TRUE(texture->Create());
    }
    use(*textures[0]);
    // Paints only texels 0 to 3 each way, so the pixel checked at the end, near texel 6, stays
    // unpainted.
    EXPECT_TRUE(shader.Dispatch(paint, 1, 1, 1)); // a quarter
    textures[1]->Release();
    use(*textures[1]);
    // Would cover all 8 by 8 texels. If the first texture were still bound on the device, it would
    // be painted here in place of the released one. Whether the dispatch succeeds is left open.
    shader.Dispatch(paint, 2, 2, 1);
    ShowTexture(*textures[0]);
    // This is the colour that a full painting leaves there, as in KernelsPaintTextures.
    EXPECT_NE(GetPixel(48, 16), (Pixel{177, 50, 0, 255}));
}

TEST_F(ComputeShaderTest, MistakesAreToldAndRunNothing)
{
    const int32_t paint = shader.FindKernel(FastPropertyName("Paint"));
    struct Case
    {
        int32_t kernel, x;
        const char* message;
    };
    // Each case has one mistake, and the log is emptied after each, so a message can't hide behind
    // an earlier one. 65536 is the first count above the limit, and Paint fails because no texture
    // was bound to it.
    for (const Case& test : std::initializer_list<Case>{
             {7, 1, "Tools.compute: Kernel index (7) out of range\n"},
             {-1, 1, "Tools.compute: Kernel index (-1) out of range\n"},
             {kernel, 0, "Thread group size must be above zero\n"},
             {kernel, 65536,
              "Thread group count is above the maximum allowed limit. Maximum allowed thread group count is 65535.\n"},
             {paint, 1, "Compute shader (Tools): Property (_Picture) at kernel index (1) is not set\n"}})
    {
        EXPECT_FALSE(shader.Dispatch(test.kernel, test.x, 1, 1));
        EXPECT_EQ(log.TakeText(), test.message);
    }
    shader.GetKeywordSpace().Enable("HUGE", shader.GetKeywords());
    // Asking leaves nothing in the log: the text expected below has the missing variant once, from
    // the dispatch.
    EXPECT_FALSE(shader.IsSupported(kernel));
    EXPECT_FALSE(shader.Dispatch(kernel, 1, 1, 1));
    EXPECT_EQ(log.TakeText(), "Compute shader (Tools): Can't find kernel (0) variant with keywords: HUGE\n"
                              "Tools.compute: Kernel at index (0) is invalid\n");
    EXPECT_FALSE(shader.SetBuffer(9, FastPropertyName("_Numbers"), numbers.GetBufferID()));
    EXPECT_EQ(shader.FindKernel(FastPropertyName("Fly")), -1);
    EXPECT_EQ(log.TakeText(), "Kernel index (9) out of range\nKernel 'Fly' not found\n");

    // Clears the keywords, so Sum falls back to its plain variant and is supported again. The
    // kernel's number still holds.
    shader.AwakeFromLoad(kAwakeDefault); // as new
    EXPECT_TRUE(shader.GetKeywords().IsEmpty());
    EXPECT_TRUE(shader.IsSupported(kernel));
}

TEST(ComputeConstants, ValuesBecomeWhatTheParameterHolds)
{
    using V = ComputeValue;
    const auto f = [](float value) { return std::bit_cast<uint32_t>(value); };
    struct Case
    {
        int32_t type;
        uint32_t arraySize, rows, cols;
        V::Type valueType;
        std::vector<uint32_t> given, expected;
    };
    // Plain integers stand for the words here: they must arrive bit for bit, so it doesn't matter
    // what floats they would be.
    const std::vector<uint32_t> matrix = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16};
    // A value is converted when its type differs from the parameter's: the int 7 becomes 7.0F, and
    // -2.9F is cut to -2 for type 1 but gives 0 for type 5. NaN gives 0 too. Rows, columns and
    // array size limit how much is written: a parameter of 2 by 4 takes the first 8 words of the
    // matrix.
    for (const Case& test : std::initializer_list<Case>{{0, 0, 1, 1, V::kFloat, {f(1.5F)}, {f(1.5F)}},
                                                        {0, 0, 1, 1, V::kInt, {7}, {f(7)}},
                                                        {1, 0, 1, 1, V::kFloat, {f(-2.9F)}, {uint32_t(-2)}},
                                                        {5, 0, 1, 1, V::kFloat, {f(-2.9F)}, {0}},
                                                        {1, 0, 1, 1, V::kFloat, {f(NAN)}, {0}},
                                                        {0, 0, 1, 3, V::kVector, {1, 2, 3, 4}, {1, 2, 3, 99}},
                                                        {0, 8, 1, 1, V::kInt, {7}, {f(7), 99}}, // no more than is given
                                                        {0, 2, 1, 1, V::kFloat, {1, 2}, {1, 2, 99}},
                                                        {0, 0, 4, 4, V::kMatrix, matrix, matrix},
                                                        {0, 1, 2, 4, V::kMatrix, matrix, {1, 2, 3, 4, 5, 6, 7, 8, 99}}})
    {
        ComputeShaderParam param;
        param.type = test.type;
        param.arraySize = test.arraySize;
        param.rowCount = test.rows;
        param.colCount = test.cols;
        V value;
        value.type = test.valueType;
        value.words.assign(test.given.begin(), test.given.end());
        // 99 marks words that were not written. A 99 at the end of `expected` therefore checks
        // that writing stopped in time.
        std::vector<uint32_t> buffer(64, 99);
        ASSERT_TRUE(FitsConstantBuffer(param, uint32_t(buffer.size() * 4)));
        WriteComputeParam(param, value, buffer);
        // Only as many words as the case lists are compared.
        buffer.resize(test.expected.size());
        EXPECT_EQ(buffer, test.expected);
    }
    ComputeShaderParam param;
    param.rowCount = param.colCount = 1;
    // The parameter would begin just where the buffer of 64 bytes ends, so not even its first byte
    // fits.
    param.offset = 64;
    EXPECT_FALSE(FitsConstantBuffer(param, 64));
}
