/*
 * Shader parameters are declared by name, property sheets are filled with values, and the packed
 * image that results is compared word by word with the expected layout. The fixture holds one
 * parameter set, one sheet and one block of builtin values, and packs them in two ways: Prepare
 * looks through the sheets and the builtins and writes defaults for values and textures nobody
 * set, while PrepareFromSheet writes what the one sheet holds. Prepare also makes the parameters
 * ready, so the tests call it before PrepareFromSheet. The last two tests check which source wins
 * once a buffer is freed, and which program types are skipped.
 */
#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/GfxDevice/GfxDrawTypes.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Tests/Support/CapturedLog.h"

#include <bit>
#include <gmock/gmock.h>
#include <vector>

namespace
{
using Words = std::vector<uint32_t>;
constexpr uint32_t kEnd = GpuProgramParameters::kValueBlockEnd;
constexpr uint32_t kBuffersEnd = GpuProgramParameters::kBufferListEnd;

// Keeps the bit pattern, so floats in an image can be compared exactly as words.
uint32_t F(float value)
{
    return std::bit_cast<uint32_t>(value);
}

// The image length must be a multiple of four: the vector is sized by division, but the copy takes
// the full byte count.
Words ToWords(const dynamic_array<uint8_t>& image)
{
    Words words(image.size() / 4);
    memcpy(words.data(), image.data(), image.size());
    return words;
}

struct GpuProgramParametersTest : testing::Test
{
    static void SetUpTestSuite() { InitializeCleanupRecord::InitializeAll(); }

    Words Prepare(const ShaderPropertySheet* second = nullptr)
    {
        parameters.MakeReady();
        dynamic_array<uint8_t> image;
        image.resize(parameters.GetImageSize());
        // GetImageSize is an upper bound that PrepareValues may not fill. The pointer it returns
        // marks the end of what was written, and the image is cut to that length before it is
        // compared.
        image.resize(parameters.PrepareValues({&sheet, second, &builtin}, image.data()) - image.data());
        EXPECT_LE(image.size(), parameters.GetImageSize());
        return ToWords(image);
    }
    Words PrepareFromSheet(dynamic_array<uint8_t>* perMaterial = nullptr, uint64_t textures = 0)
    {
        dynamic_array<uint8_t> image;
        parameters.PrepareValuesFromSheet(sheet, nullptr, image, perMaterial, textures);
        return ToWords(image);
    }

    GpuProgramParameters parameters;
    ShaderPropertySheet sheet{kMemShader};
    BuiltinShaderParams builtin;
};
} // namespace

TEST_F(GpuProgramParametersTest, SendsLooseValuesAsTheyWereSet)
{
    EXPECT_EQ(Prepare(), (Words{kEnd, 0, kBuffersEnd, 0, 0}));
    EXPECT_EQ(parameters.GetImageSize(), 20u);

    constexpr uint32_t kInt = GpuProgramParameters::kShaderParamInt;
    UsedPropertyList used;
    // Object-to-world is a per-draw matrix: its index 3 is stored in m_PerDrawMatrices and no word
    // of it shows up in the images below. It and the builtin _Time are also left out of the used
    // names, which leaves four of the six.
    parameters.AddMatrixParam("quarn_ObjectToWorld", 3, 0, 0, 4, 4, -1, -1, 1, &used);
    parameters.AddVectorParam("_Color", 0, 0, 0, 4, -1, -1, &used);
    parameters.AddVectorParam("_Weights", 1, 3, 0, 1, -1, -1, &used);
    parameters.AddVectorParam("_Mode", 2, 0, kInt, 1, -1, -1, &used);
    parameters.AddVectorParam("_Both", 3, 0, 0, 1, -1, -1, &used);
    parameters.AddVectorParam("_Time", 4, 0, 0, 4, -1, -1, &used);
    EXPECT_EQ(parameters.m_PerDrawMatrices[kShaderPerDrawObjectToWorld].index, 3);
    EXPECT_EQ(used.GetNames().size(), 4u);

    const float weights[2] = {1, 2};
    sheet.SetArray(FastPropertyName("_Weights"), kShaderPropFloat, weights, 2);
    sheet.SetFloat(FastPropertyName("_Both"), 5);
    sheet.SetInt(FastPropertyName("_Both"), 6);
    ShaderPropertySheet everybodys(kMemShader);
    everybodys.SetVector(FastPropertyName("_Color"), Vector4f(1, 2, 3, 4));
    builtin.vectors[FastPropertyName("_Time").GetBuiltinIndex()] = Vector4f(9, 8, 7, 6);
    // A header holds the element count in its upper 16 bits, 0x8000 for integers, and the
    // parameter's place in the low bits. Places go by component count first, so the scalars
    // _Weights, _Mode and _Both get 0, 1 and 2, ahead of _Color at 3. _Weights was declared with
    // three elements but set with two, hence 0x30000 and a zero after 1 and 2. _Both was set as
    // float and as integer and goes out both ways under place 2. _Mode, which nobody set, goes out
    // as integer 0.
    EXPECT_EQ(Prepare(&everybodys), (Words{0x30000, F(1), F(2),        0,    0x10002, F(5), // floats
                                           0x18001, 0,    0x18002,     6,                   // integers
                                           0x10003, F(1), F(2),        F(3), F(4),          // vectors
                                           0x10004, F(9), F(8),        F(7), F(6),          //
                                           kEnd,    0,    kBuffersEnd, 0,    0}));
    // Only this sheet's own values appear: _Weights keeps its count of two without padding, and
    // _Mode, _Color and _Time are absent.
    EXPECT_EQ(PrepareFromSheet(), (Words{0x20000, F(1), F(2), 0x10002, F(5), 0x18002, 6, kEnd, 0, kBuffersEnd, 0, 0}));

    parameters.UpdateBuiltinMasks();
    const uint32_t time = FastPropertyName("_Time").GetBuiltinIndex();
    // One bit per builtin vector, 32 to a word: the quotient picks the word and the remainder the
    // bit.
    EXPECT_EQ(parameters.m_BuiltinVectorMask[time / 32], 1U << (time % 32));
}

TEST_F(GpuProgramParametersTest, SendsBuffersAndTextures)
{
    for (const char* name : {"First", "QuarnPerMaterial", "QuarnInstancing"})
        parameters.m_ConstantBuffers.emplace_back().name.SetName(name);
    parameters.m_ConstantBuffers[2].kind = GpuProgramParameters::kConstantBufferPerInstance;
    for (int32_t buffer = 0; buffer < 3; ++buffer)
        parameters.AddVectorParam("_Value", 0, 0, 0, 1, buffer, -1, nullptr);
    parameters.AddTextureParam("_Texture", 1, 2, false, kTexDim2D, nullptr);
    parameters.AddTextureParam("_Missing", 3, -1, false, kTexDimCube, nullptr);
    parameters.AddBufferParam("_Buffers", 0, 4, nullptr);
    parameters.AddBufferParam("quarn_WELDInstanceData", 1, 1, nullptr);
    parameters.m_SamplerParams.push_back(0x500000006);

    sheet.SetFloat(FastPropertyName("_Value"), 4);
    sheet.SetTextureBinding(FastPropertyName("_Texture"), TextureID(70), kTexDim2D);
    GetGraphicsCaps().m_HasSetConstantBuffer = true;
    // The binding of First below starts at 16, a multiple of this alignment.
    GetGraphicsCaps().m_MinConstantBufferOffsetAlignment = 16;
    sheet.SetConstantBuffer(FastPropertyName("First"), {GfxBufferID(80), 16, 32});
    const uint32_t buffers[2] = {90, 91};
    sheet.SetArray(FastPropertyName("_Buffers"), kShaderPropBuffer, buffers, 2);

    // The first kEnd closes the loose values, and each constant buffer then closes a block of its
    // own. First is bound whole from the sheet, so its block is empty, as is the per-instance one
    // here. Two textures follow, and _Missing keeps its entry with ID 0. The buffer list gives
    // index 0, two IDs and its end mark; the sampler 0x500000006 is split low word first into 6
    // and 5. Last comes the one bound constant buffer, at index 0.
    EXPECT_EQ(Prepare(), (Words{kEnd, kEnd, 0x10000, F(4), kEnd,        kEnd,                   // constant buffers
                                2,    1,    2,       0,    70,          3,    0xFFFFFFFF, 0, 0, // textures
                                0,    2,    90,      91,   kBuffersEnd, 1,    6,          5, 1, 0, 80, 16, 32}));
    // Here the per-instance buffer does get its value, while the unset texture and the sampler are
    // left out, so their counts are 1 and 0.
    EXPECT_EQ(PrepareFromSheet(),
              (Words{kEnd, kEnd, 0x10000, F(4), kEnd, 0x10000, F(4), kEnd, //
                     1,    1,    2,       0,    70,   0,       2,    90,   91, kBuffersEnd, 0, 1, 0, 80, 16, 32}));
    dynamic_array<uint8_t> perMaterial;
    // With a separate output, the per-material values and the texture picked by bit 0 of the mask
    // move there. The main image keeps an empty block and a texture count of 0.
    EXPECT_EQ(PrepareFromSheet(&perMaterial, 1), (Words{kEnd, kEnd, kEnd, 0x10000, F(4), kEnd, //
                                                        0, 0, 2, 90, 91, kBuffersEnd, 0, 1, 0, 80, 16, 32}));
    EXPECT_EQ(ToWords(perMaterial), (Words{0x10000, F(4), kEnd, 1, 2, 0, 70}));
}

TEST_F(GpuProgramParametersTest, SamplesAreNotReadFromPlainTextures)
{
    CapturedLog log;
    parameters.AddTextureParam("_Texture", 1, 2, true, kTexDimAny, nullptr);
    sheet.SetTextureBinding(FastPropertyName("_Texture"), TextureID(70), kTexDim2D);
    // The parameter wants a multisampled texture and the binding is a plain one, so ID 0 is sent
    // and a message logged. Once the binding is multisampled, the last two words of the entry
    // become 1 and 70.
    EXPECT_EQ(Prepare(), (Words{kEnd, 1, 1, 2, 0, 0, kBuffersEnd, 0, 0}));
    EXPECT_THAT(log.TakeText(), testing::HasSubstr("Please enable the bindMS flag on the texture."));
    sheet.CopyTextureBinding(FastPropertyName("_Texture"), {TextureID(70), kTexDim2D, kTexDimAny, 0, 1});
    EXPECT_EQ(Prepare(), (Words{kEnd, 1, 1, 2, 1, 70, kBuffersEnd, 0, 0}));
    EXPECT_EQ(log.TakeText(), "");
}

TEST_F(GpuProgramParametersTest, DestroyedBuffersCountAsNone)
{
    struct LateDevice final : NullGfxDevice
    {
        LateDevice() : NullGfxDevice(kMemGfxDevice) {}
        bool HasBuffer(GfxBufferID) const override { return true; }
    };
    const FastPropertyName name("_Leaves"), constants("_Wind");
    const GfxBufferID own = AllocateGfxResourceID(), everybodys = AllocateGfxResourceID();
    ShaderPropertySheet second(kMemShader);
    for (const auto& [target, buffer] : {std::pair(&sheet, own), std::pair(&second, everybodys)})
    {
        target->SetBuffer(name, buffer);
        const ConstantBufferBinding binding = {buffer, 0, 16};
        target->SetArray(constants, kShaderPropConstantBuffer, &binding, 1);
    }
    // Sources are searched in order, so the first sheet wins while its buffer lives. Freeing that
    // ID makes Find pass on to the second sheet, for plain and constant buffers alike.
    PropertyValueSources sources = {&sheet, &second, nullptr};
    const auto expect = [&](GfxBufferID buffer)
    {
        EXPECT_EQ(*static_cast<const GfxBufferID*>(sources.Find(name, kShaderPropBuffer).data), buffer);
        const PropertyValueRef found = sources.Find(constants, kShaderPropConstantBuffer);
        EXPECT_EQ(static_cast<const ConstantBufferBinding*>(found.data)->buffer, buffer);
    };
    expect(own);
    FreeGfxResourceID(own);
    expect(everybodys);
    const LateDevice late;
    // A device that still has the buffer overrules the freed ID, so the first sheet wins again.
    sources.device = &late; // it still draws what came before
    expect(own);
    FreeGfxResourceID(everybodys);
}

TEST(GpuProgramTypeTest, LeavesOutWhatTheDeviceCannotRun)
{
    GraphicsCaps caps;
    // The list decides for OpenGL core, where 3 is kept and 4 dropped, but Metal drops 3 although
    // it is listed. The unlisted 99 is kept on OpenGL core and dropped by the null device.
    caps.m_SupportedProgramTypes = {3};
    const struct
    {
        uint32_t type;
        GfxDeviceType renderer;
        bool isSkipped;
    } cases[] = {{23, kGfxDeviceMetal, false},      {3, kGfxDeviceMetal, true},       {3, kGfxDeviceOpenGLCore, false},
                 {4, kGfxDeviceOpenGLCore, true},   {23, kGfxDeviceOpenGLCore, true}, {18, kGfxDeviceMetal, true},
                 {99, kGfxDeviceOpenGLCore, false}, {99, kGfxDeviceNull, true}};
    for (const auto& [type, renderer, isSkipped] : cases)
        EXPECT_EQ(ShouldSkipGpuProgramType(type, renderer, caps), isSkipped) << type;
}
