/*
 * Feeds hand-built byte records to the readers of GPU program data and checks what arrives.
 * MakeHeader and MakeParameters write the two halves of a record in the layout of a given version,
 * and joined in that order they form the input of ReadGpuProgramData. One test goes through the
 * versions around the changes of layout, where the same numbers must be understood differently.
 * The other makes sure that shortened records and a version that is too old are refused.
 */
#include "Runtime/Shaders/Serialize/GpuProgramData.h"

#include "GameData/ByteWriter.h"
#include "Runtime/Shaders/Keywords/LocalKeywordSpace.h"
#include "Runtime/Shaders/Serialize/SerializedProgram.h"

#include <gtest/gtest.h>

#include <initializer_list>
#include <string>

namespace
{
struct Record : GameData::ByteWriter
{
    // Signed 64-bit words let -1 stand in the same list as a uint32_t version without a narrowing
    // error.
    Record& Words(std::initializer_list<int64_t> words)
    {
        for (const int64_t word : words)
            U32(uint64_t(word));
        return *this;
    }
    Record& String(std::string_view text)
    {
        // A text is its length, its bytes and then padding. The five characters of "code!" make
        // the padding matter.
        U32(text.size());
        Raw(text);
        Align();
        return *this;
    }
};

Record MakeHeader(uint32_t version)
{
    Record record;
    record.Words({version, 6, 0, 0, 0, 0}).Words({2}).String("KNOWN").String("UNKNOWN");
    // The list of local keywords exists only in this range: 202012090 itself is already without
    // it.
    if (version >= 201806140 && version < 202012090)
        record.Words({1}).String("LOCAL");
    record.String("code!");
    // The map starts with bit 3, and the pairs of the next line add their own bits to it.
    record.Words({1 << 3, 5});                                 // colours are read, bindings follow
    return record.Words({0, 0, 4, 13, 5, 13, 2, -1, 200, 14}); // two want input 13; one is no channel
}

Record MakeParameters(uint32_t version)
{
    Record record;
    // Three groups follow. The parameters of the first end up in the lists of the program itself,
    // the other two become constant buffers.
    record.Words({3});
    record.String("").Words({0, 1}).String("_Color").Words({0, 1, 4, 0, 0, 7});
    if (version >= 201703280)
        record.Words({1}).String("light").Words({0, 0, 16, 1}).String("light.color").Words({0, 1, 4, 0, 0, 8});
    // The checks expect the second word of the matrix, 3, as its row count and the fifth, 2, as
    // its array size.
    record.String("Globals").Words({96, 1}).String("_Matrix").Words({0, 3, 4, 1, 2, 16});
    if (version >= 201703280)
        record.Words({1}).String("fog").Words({80, 5, 16, 1}).String("fog.range").Words({1, 1, 2, 0, 0, 4});
    record.String("Empty").Words({16, 0});
    if (version >= 201703280)
        record.Words({0});

    // The count covers the seven resources below. The first word after each name tells its kind.
    record.Words({7});
    // Before 201802150 this number holds two things, sampler 3 in the high byte and dimension 2 in
    // the low one. From then on it is the sampler index as a whole.
    record.String("_MainTex").Words({0, 3, 0x302});
    if (version >= 201708220)
        record.Words({5});
    record.String("Globals").Words({1, 2, 0});
    record.String("_Buffer").Words({2, 4, -1});
    record.String("_Results").Words({3, 1, 9});
    record.String("linear").Words({4, 7, 3});
    // No list is checked for this kind. It stands before the last buffer to show that reading goes
    // on correctly behind it.
    record.String("later").Words({5, 1, 1});
    return record.String("_Buffers").Words({2, 5, 3});
}

const uint8_t* BytesOf(const std::string& text)
{
    return reinterpret_cast<const uint8_t*>(text.data());
}

TEST(GpuProgramData, ReadsEveryVersion)
{
    LocalKeywordSpace space(kMemShader);
    // Added in the opposite order to the sorted text expected below. "UNKNOWN" is left out on
    // purpose and must not appear in the result.
    space.FindOrAdd("LOCAL");
    space.FindOrAdd("KNOWN");

    struct Case
    {
        uint32_t version;
        const char* keywords;
        int32_t sampler;
        int32_t dimension;
        bool multiSampled;
        bool hasStructs;
    };
    // Neighbouring versions such as 201703279 and 201703280 pin each change to its exact number.
    for (const Case& expected :
         {Case{201609010, "KNOWN", 3, 2, false, false}, Case{201703279, "KNOWN", 3, 2, false, false},
          Case{201703280, "KNOWN", 3, 2, false, true}, Case{201708220, "KNOWN", 3, 2, true, true},
          Case{201802149, "KNOWN", 3, 2, true, true}, Case{201802150, "KNOWN", 0x302, 2, true, true},
          Case{201806140, "KNOWN LOCAL", 0x302, 2, true, true}, Case{202012090, "KNOWN", 0x302, 2, true, true}})
    {
        SCOPED_TRACE(expected.version);
        const std::string bytes = MakeHeader(expected.version).Bytes() + MakeParameters(expected.version).Bytes();
        const uint8_t* end = BytesOf(bytes) + bytes.size();
        EXPECT_EQ(GetGpuProgramDataType(BytesOf(bytes), end), 6U);
        SerializedSubProgram program;
        ASSERT_TRUE(ReadGpuProgramData(BytesOf(bytes), end, space, program));
        ASSERT_TRUE(ReadGpuProgramData(BytesOf(bytes), end, space, program)) << "into what another record has left";

        EXPECT_EQ(program.m_GpuProgramType, 6);
        EXPECT_EQ(program.m_Keywords.ToString(space, ShaderKeywordSet::kSorted), expected.keywords);
        EXPECT_EQ(std::string(program.m_Code.begin(), program.m_Code.end()), "code!");
        // Bits 0, 2, 4 and 5 come from the pairs and 3 from the initial map. Source 2 counts
        // although its target is -1, while 200 leaves no trace.
        EXPECT_EQ(program.m_Channels.m_SourceMap, 1 << 0 | 1 << 2 | 1 << 3 | 1 << 4 | 1 << 5);
        ASSERT_EQ(program.m_Channels.m_Channels.size(), 2U);
        // Sources 4 and 5 both want input 13, and the later one wins.
        EXPECT_EQ(program.m_Channels.m_Channels[1].source, 5);

        const SerializedProgramParameters& parameters = program.m_Parameters;
        ASSERT_EQ(parameters.m_VectorParams.size(), expected.hasStructs ? 2U : 1U);
        EXPECT_EQ(parameters.m_VectorParams[0].m_Name, "_Color");
        EXPECT_EQ(parameters.m_VectorParams[0].m_Index, 7);
        EXPECT_EQ(parameters.m_VectorParams[0].m_Dim, 4);
        // Outside a constant buffer the struct is dissolved and its member keeps the full name;
        // inside one, "fog.range" becomes "range" within its struct.
        EXPECT_EQ(parameters.m_VectorParams.back().m_Name, expected.hasStructs ? "light.color" : "_Color");
        ASSERT_EQ(parameters.m_ConstantBuffers.size(), 2U);
        const SerializedConstantBuffer& globals = parameters.m_ConstantBuffers[0];
        EXPECT_EQ(globals.m_Size, 96);
        EXPECT_EQ(globals.m_MatrixParams[0].m_RowCount, 3);
        EXPECT_EQ(globals.m_MatrixParams[0].m_ArraySize, 2);
        ASSERT_EQ(globals.m_StructParams.size(), expected.hasStructs ? 1U : 0U);
        if (expected.hasStructs)
        {
            EXPECT_EQ(globals.m_StructParams[0].m_ArraySize, 5);
            EXPECT_EQ(globals.m_StructParams[0].m_VectorMembers[0].m_Name, "range");
        }

        const TextureParameter& texture = parameters.m_TextureParams[0];
        EXPECT_EQ(texture.m_SamplerIndex, expected.sampler);
        EXPECT_EQ(texture.m_Dim, expected.dimension);
        EXPECT_EQ(texture.m_MultiSampled, expected.multiSampled);
        EXPECT_EQ(parameters.m_ConstantBufferBindings[0].m_Index, 2);
        // The stored -1 is read as a single buffer, while the 3 of the other one is kept.
        EXPECT_EQ(parameters.m_BufferParams[0].m_ArraySize, 1);
        EXPECT_EQ(parameters.m_BufferParams[1].m_ArraySize, 3);
        EXPECT_EQ(parameters.m_UAVParams[0].m_OriginalIndex, 9);
        EXPECT_EQ(parameters.m_Samplers[0].sampler, 3U);
        EXPECT_EQ(parameters.m_Samplers[0].bindPoint, 7);
    }
}

TEST(GpuProgramData, RefusesWhatIsCutOff)
{
    LocalKeywordSpace space(kMemShader);
    const std::string whole = MakeHeader(202012090).Bytes() + MakeParameters(202012090).Bytes();
    // Tries all lengths from nothing up to one byte short of the whole record.
    for (size_t size = 0; size < whole.size(); ++size)
    {
        const dynamic_array<uint8_t> bytes(BytesOf(whole), BytesOf(whole) + size); // its end is watched
        SerializedSubProgram program;
        ASSERT_FALSE(ReadGpuProgramData(bytes.begin(), bytes.end(), space, program)) << size;
    }

    std::string old = whole;
    // The number is one below the oldest version read above. The rest of the record is unchanged,
    // so the refusal comes from the version.
    old.replace(0, 4, Record().Words({201609009}).Bytes());
    SerializedSubProgram program;
    EXPECT_FALSE(ReadGpuProgramHeader(BytesOf(old), BytesOf(old) + old.size(), space, program));
    EXPECT_EQ(GetGpuProgramDataType(BytesOf(old), BytesOf(old) + old.size()), 0U);
    SerializedProgramParameters parameters;
    EXPECT_FALSE(ReadGpuProgramParameters(BytesOf(old), BytesOf(old) + old.size(), parameters));
}
} // namespace
