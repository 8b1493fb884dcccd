/*
 * Describes constant buffers by hand and checks what InstancingLayout makes of them: how many
 * instances fit, how large the buffers get and which property sheets can be drawn instanced.
 * AddArray appends to one program, and Build hands that program to both the vertex and the
 * fragment stage. The capabilities and the device are global, so the fixture resets the former
 * around each test and LookOn sets the latter just while it looks.
 */
#include "Runtime/Graphics/Instancing/InstancingLayout.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Tests/Support/CapturedLog.h"

#include <gtest/gtest.h>

namespace
{
// Behaves as the null device but reports another renderer type, which is enough to choose the
// rules of that platform.
struct OtherDevice final : NullGfxDevice
{
    explicit OtherDevice(GfxDeviceType type) : NullGfxDevice(kMemGfxDevice) { m_Renderer = type; }
};

struct InstancingLayoutTest : testing::Test
{
    InstancingLayoutTest()
    {
        InitializeCleanupRecord::InitializeAll();
        // The chained assignment resets the global object and binds to it, so the lines below
        // change the real capabilities.
        GraphicsCaps& caps = GetGraphicsCaps() = GraphicsCaps();
        caps.m_ShaderCaps |= kShaderCapsInstancing;
        caps.m_MaxConstantBufferSize = 65536;
        caps.m_MaxFlexibleArrayBatchSize = 0xFFFFFFFF;
    }
    ~InstancingLayoutTest() override { GetGraphicsCaps() = GraphicsCaps(); }

    struct Member
    {
        const char* name;
        uint8_t rows, columns;
    };
    /// An array of structs; the members lie next to each other.
    void AddArray(const char* buffer, int32_t begin, int32_t size, std::initializer_list<Member> members)
    {
        auto& buffers = program.m_ConstantBuffers;
        // Looks at the last buffer only, so arrays of one buffer have to be added one after
        // another.
        if (buffers.empty() || buffers.back().name != FastPropertyName(buffer))
        {
            buffers.emplace_back().name = FastPropertyName(buffer);
            buffers.back().kind = GpuProgramParameters::kConstantBufferPerInstance;
        }
        GpuProgramParameters::StructParameter& array = buffers.back().structs.emplace_back();
        array.name = FastPropertyName("array");
        array.index = begin;
        array.arraySize = size;
        array.structSize = 0;
        for (const Member& member : members)
        {
            // The size so far is the member's offset, so it must be read before it grows.
            array.members.push_back({FastPropertyName(member.name), array.structSize, 0, member.rows, member.columns});
            array.structSize += member.rows * member.columns * 4;
        }
        // Rounds up to 16 bytes: 20 becomes 32. A later array overwrites the size, so arrays must
        // come in rising order of begin.
        buffers.back().size = uint32_t(begin + array.structSize * size + 15) & ~15U;
    }

    InstancingLayout Build()
    {
        const GpuProgramParameters* programs[kShaderTypeCount] = {};
        // The other stages stay null.
        programs[kShaderVertex] = programs[kShaderFragment] = &program;
        InstancingLayout layout;
        layout.Build(programs);
        return layout;
    }
    template <class Look>
    void LookOn(GfxDeviceType type, const Look& look)
    {
        OtherDevice device(type);
        // The device lives on the stack, so it must be taken out again before this function
        // returns.
        SetGfxDevice(&device);
        look(Build());
        SetGfxDevice(nullptr);
    }

    GpuProgramParameters program;
    CapturedLog log;
};
} // namespace

TEST_F(InstancingLayoutTest, TheShortestArrayCounts)
{
    EXPECT_FALSE(Build().IsInstanced());
    AddArray("QuarnInstancing_A", 0, 500, {{"quarn_ObjectToWorldArray", 4, 4}, {"quarn_WorldToObjectArray", 4, 4}});
    AddArray("QuarnInstancing_B", 0, 250, {{"_Color", 1, 4}});
    // Begins right behind the first array, which takes 250 * 16 = 4000 bytes.
    AddArray("QuarnInstancing_B", 4000, 300, {{"quarn_LightmapSTArray", 1, 4}, {"_Size", 1, 1}});
    const InstancingLayout layout = Build();
    // The least of 500, 250 and 300.
    EXPECT_EQ(layout.GetMaxInstanceCount(), 250u);
    EXPECT_FALSE(layout.HasVariableSize());
    EXPECT_EQ(layout.GetAttributes().GetEntries().size(), 5u); // of both programs
    EXPECT_EQ(layout.GetAttributes().GetGroupMask(), 1U << kInstancedObjectToWorld);
    EXPECT_EQ(layout.GetVectorsPerInstance().count, 2u);
    EXPECT_EQ(layout.GetBuffer(0, 3).dataSize, 3u * 128);
    // The data runs from the start of the buffer to the end of the third struct in the second
    // array: 4000 + 3 * 20 = 4060.
    EXPECT_EQ(layout.GetBuffer(1, 3).dataSize, 4000u + 2 * 20 + 20);
    EXPECT_EQ(layout.GetBuffer(1, 3).boundSize, layout.GetBuffer(1, 3).declaredSize);

    // What a damaged shader says.
    AddArray("QuarnInstancing_C", 0, 0, {{"_Alone", 1, 4}});
    // Begins beyond the 65536 bytes set as the largest buffer; it drops out without a message.
    AddArray("QuarnInstancing_D", 70000, 300, {{"_FarAway", 1, 4}});
    program.m_ConstantBuffers[0].values.values.push_back({});
    // A loses both matrices because of the loose value, C and D give nothing, and the three
    // members of B remain.
    EXPECT_EQ(Build().GetAttributes().GetEntries().size(), 3u);
    // The messages come twice, as both stages have the same program.
    EXPECT_EQ(log.TakeText(), "Instancing: CB 'QuarnInstancing_A' has non-struct arrays. Ignoring.\n"
                              "Instancing: Ignore non-array property 'array' declared in CB 'QuarnInstancing_C'.\n"
                              "Instancing: CB 'QuarnInstancing_A' has non-struct arrays. Ignoring.\n"
                              "Instancing: Ignore non-array property 'array' declared in CB 'QuarnInstancing_C'.\n");
}

TEST_F(InstancingLayoutTest, BuffersGrowWithTheInstances)
{
    // The declared length of 2 doesn't limit the instances on the devices below.
    AddArray("QuarnInstancing_A", 0, 2, {{"quarn_ObjectToWorldArray", 4, 4}});
    LookOn(kGfxDeviceMetal,
           [](const InstancingLayout& layout)
           {
               // 65536 / 64 bytes.
               EXPECT_EQ(layout.GetMaxInstanceCount(), 1024u);
               EXPECT_EQ(layout.GetBuffer(0, 100).boundSize, 6400u);
           });
    LookOn(kGfxDeviceOpenGLCore,
           [](const InstancingLayout& layout)
           {
               EXPECT_EQ(layout.GetArraySize(100), 128u);
               EXPECT_EQ(layout.GetArraySize(129), 512u); // few lengths: each is a program of its own
               EXPECT_EQ(layout.GetArraySize(1023), 1024u);
               EXPECT_EQ(layout.GetBuffer(0, 100).dataSize, 6400u);
               // 97 instances need an array of 128, and all 128 * 64 bytes are bound, although the
               // data is shorter.
               EXPECT_EQ(layout.GetBuffer(0, 97).boundSize, 8192u);
           });
    GetGraphicsCaps().m_MaxFlexibleArrayBatchSize = 70;
    LookOn(kGfxDeviceOpenGLCore,
           [](const InstancingLayout& layout)
           {
               EXPECT_EQ(layout.GetMaxInstanceCount(), 70u);
               // The step would be 128, but the limit of 70 cuts it.
               EXPECT_EQ(layout.GetArraySize(69), 70u);
           });
}

TEST_F(InstancingLayoutTest, TakesOnlyPropertiesThatInstancesHave)
{
    AddArray("QuarnInstancing_A", 0, 100, {{"_Color", 1, 4}, {"_Size", 1, 1}, {"_Both", 1, 1}});
    program.AddVectorParam("_Plain", 0, 0, 0, 4, -1, -1, nullptr);
    // The same name exists per instance and as an ordinary parameter.
    program.AddVectorParam("_Both", 0, 0, 0, 1, -1, -1, nullptr);
    const InstancingLayout layout = Build();
    ShaderPropertySheet sheet(kMemTempAlloc);
    // _Color fits in any case, so the answer depends on the property under test.
    const auto suits = [&](const char* name, auto set)
    {
        sheet.Clear();
        sheet.SetVector(FastPropertyName("_Color"), Vector4f(1, 1, 1, 1));
        set(FastPropertyName(name));
        return layout.IsPropertySheetCompatible(sheet);
    };
    const auto setFloat = [&](FastPropertyName name) { sheet.SetFloat(name, 1); };
    const auto setInt = [&](FastPropertyName name) { sheet.SetInt(name, 1); };
    const auto setVector = [&](FastPropertyName name) { sheet.SetVector(name, Vector4f(1, 1, 1, 1)); };
    const auto setArray = [&](FastPropertyName name) { sheet.SetArray(name, kShaderPropFloat, nullptr, 2); };
    const auto setBuffer = [&](FastPropertyName name) { sheet.SetBuffer(name, GfxBufferID(1)); };
    // Integers may fill a float, and a name that the program doesn't know does no harm.
    EXPECT_TRUE(suits("_Size", setFloat) && suits("_Size", setInt) && suits("_Unknown", setVector));
    // A wrong shape or an array rules the sheet out, and a buffer does so even under an unknown
    // name.
    EXPECT_FALSE(suits("_Size", setVector) || suits("_Size", setArray) || suits("_Unknown", setBuffer));
    // One value for the whole draw can't differ between instances, so an ordinary parameter rules
    // the sheet out, even if it is per instance as well.
    EXPECT_FALSE(suits("_Plain", setVector) || suits("_Both", setFloat));
}
