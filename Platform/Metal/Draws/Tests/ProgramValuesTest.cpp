/*
 * Checks how a material's value is converted to the type that the shader declares and how arrays
 * are laid out. Write builds programs with one constant buffer, applies the material through Use
 * and copies the bytes back out of the binder's snapshot. No draw is needed, since the values are
 * already in the block after Use.
 */
#include "MetalDrawFixture.h"

#include <cmath>
#include <cstring>

using testing::ElementsAre;

namespace
{
struct ProgramValuesTest : MetalDrawFixture
{
    /// What becomes of the property in the only constant buffer.
    template <class Value>
    std::vector<Value> Write(uint32_t type, uint8_t columns, int32_t arraySize, size_t count)
    {
        GpuProgramMetal* const vertex = CreateProgram(kShaderVertex, kDrawsShader, "DrawScreen");
        // The property begins at byte 0 of 256, which also limits how much a caller can read back.
        AddConstantBuffer(GetParameters(vertex), "Values", 256, 0);
        GetParameters(vertex).AddVectorParam("_Value", 0, arraySize, type, columns, 0, -1, nullptr);
        GetParameters(vertex).MakeReady();
        GpuProgramMetal* const fragment = CreateProgram(kShaderFragment, kDrawsShader, "DrawColor");
        // The fragment program declares no constants, so the block holds nothing but the value.
        GetParameters(fragment).MakeReady();
        Use(vertex, fragment);
        std::vector<Value> values(count);
        const auto snapshot = m_Device.GetContext().binder.SnapshotConstantBlocks();
        // Copied as bytes, because the block has no type of its own.
        memcpy(values.data(), snapshot.data[0], count * sizeof(Value));
        return values;
    }

    const FastPropertyName m_Name{"_Value"};
};
} // namespace

TEST_F(ProgramValuesTest, NumbersTakeTheFormOfTheShader)
{
    m_Material.SetFloat(m_Name, 300.75F);
    EXPECT_THAT(Write<float>(0, 1, 0, 1), ElementsAre(300.75F));
    EXPECT_THAT(Write<int32_t>(1, 1, 0, 1), ElementsAre(300));
    // Type 2 is a truth value: anything but zero becomes 1, whereas the low byte of 300 would be
    // 44.
    EXPECT_THAT(Write<uint8_t>(2, 1, 0, 1), ElementsAre(1));
    EXPECT_THAT(Write<_Float16>(3, 1, 0, 1), ElementsAre(_Float16(300.75F)));
    EXPECT_THAT(Write<uint16_t>(4, 1, 0, 1), ElementsAre(300));
    m_Material.SetFloat(m_Name, 3e9F);
    // 3000000000 is above the largest signed number, 2147483647, so it has to be converted as
    // unsigned.
    EXPECT_THAT(Write<uint32_t>(5, 1, 0, 1), ElementsAre(3000000000U));
    m_Material.SetFloat(m_Name, NAN);
    // NaN is not equal to zero and so counts as true, but as an integer it becomes 0.
    EXPECT_THAT(Write<uint8_t>(2, 1, 0, 1), ElementsAre(1));
    EXPECT_THAT(Write<int32_t>(1, 1, 0, 1), ElementsAre(0));
    m_Material.SetFloat(m_Name, -0.0F);
    // Negative zero equals zero, although its sign bit is set.
    EXPECT_THAT(Write<uint8_t>(2, 1, 0, 1), ElementsAre(0));

    // Removes the float, so that only the integer of the same name is found.
    m_Material.Clear();
    m_Material.SetInt(m_Name, -5);
    EXPECT_THAT(Write<float>(0, 1, 0, 1), ElementsAre(-5.0F));
    EXPECT_THAT(Write<int32_t>(1, 1, 0, 1), ElementsAre(-5));
    EXPECT_THAT(Write<_Float16>(3, 1, 0, 1), ElementsAre(_Float16(-5)));
}

TEST_F(ProgramValuesTest, ArraysOfShortVectorsHaveNoGaps)
{
    const Vector4f values[] = {{1, 2, 9, 9}, {3, 4, 9, 9}, {5, 6, 9, 9}};
    m_Material.SetArray(m_Name, kShaderPropVector, values, 3);
    // Two columns take 8 bytes each, and the last two numbers of every vector are dropped.
    EXPECT_THAT(Write<float>(0, 2, 3, 6), ElementsAre(1, 2, 3, 4, 5, 6));
    // Three columns take 16 bytes each, as a float3 does in Metal, so the second vector begins at
    // the fifth float.
    EXPECT_THAT(Write<float>(0, 3, 3, 7), ElementsAre(1, 2, 9, 9, 3, 4, 9));
}
