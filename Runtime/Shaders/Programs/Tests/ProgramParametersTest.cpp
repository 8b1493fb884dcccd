/*
 * Feeds CreateProgramParameters one constant buffer after another and expects null for each
 * description whose sizes can't be right, and an object for the one that is fine.
 */
#include "Runtime/Shaders/Programs/ProgramParameters.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Shaders/Serialize/SerializedProgram.h"
#include "Runtime/Shaders/Shader.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/OffscreenDevice.h"

#include <gmock/gmock.h>

struct ProgramParametersTest : testing::Test, ObjectSystem
{
    OffscreenDevice offscreen{1, 1};
};

/// What devices copy and bind follows from these numbers.
TEST_F(ProgramParametersTest, ImpossibleSizesAreRefused)
{
    const Shader& shader = *MakeObject<Shader>();
    struct Case
    {
        int32_t bufferSize, arraySize, count;
        int8_t components;
        bool isFine;
    };
    // The array sizes probe 16 bits: 70000 is more than they hold, while 65535 fits, but a hundred
    // such arrays come to 6,553,500 vectors for a buffer of 256 bytes.
    for (const Case& c : std::initializer_list<Case>{{65536, 0, 1, 4, true},
                                                     {-16, 0, 1, 4, false},
                                                     {1 << 30, 0, 1, 4, false},
                                                     {256, 0, 1, 100, false},
                                                     {256, 0, 1, -1, false},
                                                     {256, 70000, 1, 4, false},
                                                     {256, 65535, 100, 4, false}})
    {
        // Made anew for each case, so that a failed expectation prints what was logged for that
        // case.
        const CapturedLog log;
        SerializedProgramParameters parameters;
        auto& buffer = parameters.m_ConstantBuffers.emplace_back();
        buffer.m_Name = "Globals";
        buffer.m_Size = c.bufferSize;
        for (int32_t i = 0; i < c.count; ++i)
        {
            auto& value = buffer.m_VectorParams.emplace_back();
            value.m_Name = "_Color";
            value.m_ArraySize = c.arraySize;
            value.m_Dim = c.components;
        }
        UsedPropertyList used;
        // The caller owns what comes back and deletes it with kMemShader; a refused case leaves
        // nothing to delete.
        GpuProgramParameters* const created = CreateProgramParameters(parameters, {}, shader, used);
        EXPECT_EQ(created != nullptr, c.isFine) << log.GetText();
        if (created)
            DeleteWithLabel(created, kMemShader);
    }
}
