/*
 * Decodes the binary records of a shader's program blob into SerializedSubProgram and
 * SerializedProgramParameters. Each record starts with a version, which decides what fields follow
 * and how they are packed. RecordReader walks the bytes and remembers a failure, so the functions
 * read on and ask HasFailed before they store a parameter or repeat a loop. ReadHeader takes the
 * code, keywords and channels, ReadParameters the buffers and bindings, and the public functions
 * combine the two.
 */
#include "Runtime/Shaders/Serialize/GpuProgramData.h"

#include "Runtime/Math/Rounding.h"
#include "Runtime/Serialize/StoredInput.h"
#include "Runtime/Shaders/Keywords/LocalKeywordSpace.h"
#include "Runtime/Shaders/Serialize/SerializedProgram.h"

#include <algorithm>

namespace
{
constexpr uint32_t kOldestVersion = 201609010;
constexpr uint32_t kVersionWithStructs = 201703280;
constexpr uint32_t kVersionWithMultiSampled = 201708220;
constexpr uint32_t kLastVersionWithPackedSampler = 201802149;
constexpr uint32_t kVersionWithLocalKeywords = 201806140; // in a list of their own
constexpr uint32_t kVersionWithOneKeywordList = 202012090;

/// Little-endian words, and texts that are padded to whole words.
class RecordReader : public StoredInput
{
public:
    RecordReader(const uint8_t* begin, const uint8_t* end) : StoredInput(begin, end, false) {}

    uint32_t ReadWord() { return Read<uint32_t>(); }

    // The result points into the record and lives only as long as its bytes. A size of 5 consumes
    // 8 bytes and returns 5.
    core::string_ref ReadText()
    {
        const uint32_t size = ReadWord();
        // Rounding is done in 64 bits because a size of 0xFFFFFFFF would wrap to 0 in 32, and the
        // read would then succeed with a huge length.
        const uint8_t* bytes = ReadBytes(RoundUp(uint64_t(size), 4));
        return {reinterpret_cast<const char*>(bytes), bytes ? size : 0};
    }

    bool ReadVersion()
    {
        m_Version = ReadWord();
        // There is no upper limit: newer versions are read like the newest one known here.
        return m_Version >= kOldestVersion;
    }
    uint32_t GetVersion() const { return m_Version; }

private:
    uint32_t m_Version = 0;
};

void ReadKeywords(RecordReader& reader, const LocalKeywordSpace& space, ShaderKeywordSet& keywords)
{
    // The count comes from the file and may be absurd, so the loop also ends at the first failed
    // read. The other loops over counts do the same.
    for (uint32_t left = reader.ReadWord(); left != 0 && !reader.HasFailed(); --left)
        space.Enable(reader.ReadText(), keywords);
}

bool ReadHeader(RecordReader& reader, const LocalKeywordSpace& space, SerializedSubProgram& out)
{
    // Cleared before the version is checked, so that a rejected record does not leave the code,
    // channels or parameters of an earlier one. Parameters from a separate record must therefore
    // be read after the header.
    out.m_Code.clear();
    out.m_Channels = {};
    out.m_Parameters = {};
    // Must come before ReadKeywords, which enables keywords of this space in the set.
    out.m_Keywords.BindToSpace(space);
    if (!reader.ReadVersion())
        return false;

    out.m_GpuProgramType = reader.Read<int32_t>();
    reader.ReadBytes(4 * sizeof(uint32_t)); // statistics of the compiler
    ReadKeywords(reader, space, out.m_Keywords);
    // Versions in between have a second list, which joins the same set. Reading it for others
    // would take the size of the code for a count.
    if (reader.GetVersion() >= kVersionWithLocalKeywords && reader.GetVersion() < kVersionWithOneKeywordList)
        ReadKeywords(reader, space, out.m_Keywords);

    // Code is stored like a text, with its size in front and padding behind. It is copied, as the
    // reference only points into the record.
    const core::string_ref code = reader.ReadText();
    const auto* bytes = reinterpret_cast<const uint8_t*>(code.data());
    out.m_Code.assign(bytes, bytes + code.size());

    // The stored map has to be set first, since Add puts further bits into it.
    out.m_Channels.m_SourceMap = reader.Read<int32_t>();
    for (uint32_t left = reader.ReadWord(); left != 0 && !reader.HasFailed(); --left)
    {
        const int32_t source = reader.Read<int32_t>();
        const int32_t target = reader.Read<int32_t>();
        if (!reader.HasFailed())
            out.m_Channels.Add(source, target);
    }
    return !reader.HasFailed();
}

void ReadValue(RecordReader& reader, dynamic_array<VectorParameter>& vectors, dynamic_array<MatrixParameter>& matrices,
               size_t prefixSize = 0)
{
    core::string_ref name = reader.ReadText();
    // Limited to the length of the name, so a member name shorter than the prefix becomes empty.
    name.remove_prefix(std::min(prefixSize, name.size()));
    const int32_t type = reader.Read<int32_t>();
    const int32_t rows = reader.Read<int32_t>();
    const int32_t columns = reader.Read<int32_t>();
    const bool isMatrix = reader.ReadWord() != 0;
    const int32_t arraySize = reader.Read<int32_t>();
    const int32_t index = reader.Read<int32_t>();
    // All fields are read before anything is added, so a record that ends here leaves no
    // half-filled parameter.
    if (reader.HasFailed())
        return;

    const auto set = [&](auto& parameter)
    {
        parameter.m_Name = name;
        parameter.m_Index = index;
        parameter.m_ArraySize = arraySize;
        parameter.m_Type = type;
    };
    if (isMatrix)
    {
        set(matrices.emplace_back());
        matrices.back().m_RowCount = int8_t(rows);
    }
    else
    {
        set(vectors.emplace_back());
        vectors.back().m_Dim = int8_t(columns);
    }
}

void ReadStruct(RecordReader& reader, bool isLoose, SerializedProgramParameters& out)
{
    StructParameter parameter;
    parameter.m_Name = reader.ReadText();
    parameter.m_Index = reader.Read<int32_t>();
    parameter.m_ArraySize = reader.Read<int32_t>();
    parameter.m_StructSize = reader.Read<int32_t>();
    // For a struct "light" this is 6, which turns "light.color" into "color".
    const size_t prefixSize = parameter.m_Name.size() + 1; // members are called "struct.member"
    for (uint32_t left = reader.ReadWord(); left != 0 && !reader.HasFailed(); --left)
    {
        // Members of a loose struct join the loose values under their full names, and the struct
        // itself is not kept.
        if (isLoose)
            ReadValue(reader, out.m_VectorParams, out.m_MatrixParams);
        else
            ReadValue(reader, parameter.m_VectorMembers, parameter.m_MatrixMembers, prefixSize);
    }
    // The last buffer is the one that ReadConstantBuffer has just added. After a failure the
    // struct is still stored with the members read so far.
    if (!isLoose)
        out.m_ConstantBuffers.back().m_StructParams.push_back(std::move(parameter));
}

/// Values outside of constant buffers come first, like a buffer of their own.
void ReadConstantBuffer(RecordReader& reader, bool isLoose, SerializedProgramParameters& out)
{
    const core::string_ref name = reader.ReadText();
    const int32_t size = reader.Read<int32_t>();
    if (!isLoose)
    {
        out.m_ConstantBuffers.emplace_back().m_Name = name;
        out.m_ConstantBuffers.back().m_Size = size;
    }
    // These references into the last buffer stay valid because no buffer is added until this
    // function returns.
    auto& vectors = isLoose ? out.m_VectorParams : out.m_ConstantBuffers.back().m_VectorParams;
    auto& matrices = isLoose ? out.m_MatrixParams : out.m_ConstantBuffers.back().m_MatrixParams;
    for (uint32_t left = reader.ReadWord(); left != 0 && !reader.HasFailed(); --left)
        ReadValue(reader, vectors, matrices);
    if (reader.GetVersion() >= kVersionWithStructs)
        for (uint32_t left = reader.ReadWord(); left != 0 && !reader.HasFailed(); --left)
            ReadStruct(reader, isLoose, out);
}

void ReadTexture(RecordReader& reader, core::string_ref name, int32_t index, uint32_t sampler, TextureParameter& out)
{
    out.m_Name = name;
    out.m_Index = index;
    if (reader.GetVersion() > kLastVersionWithPackedSampler)
    {
        // The lowest bit tells multisampling and the seven above it the dimension: 5 means
        // dimension 2, multisampled.
        const uint32_t kind = reader.ReadWord();
        out.m_SamplerIndex = int32_t(sampler);
        out.m_Dim = kind >> 1 & 0x7F;
        out.m_MultiSampled = kind & 1;
        return;
    }
    // Older records pack the dimension into the low 8 bits and the sampler into the upper 24,
    // where all ones mean none: 0x302 is sampler 3 with dimension 2, and 0xFFFFFF02 has no
    // sampler.
    out.m_SamplerIndex = sampler >> 8 == 0xFFFFFF ? -1 : int32_t(sampler >> 8);
    out.m_Dim = sampler & 0xFF;
    // The version is tested first, as older records lack this word and reading it would shift all
    // that follows.
    out.m_MultiSampled = reader.GetVersion() >= kVersionWithMultiSampled && reader.ReadWord() != 0;
}

void ReadBinding(RecordReader& reader, SerializedProgramParameters& out)
{
    enum Kind
    {
        kTexture,
        kConstantBuffer,
        kBuffer,
        kRandomWrite,
        kSampler
    };
    const core::string_ref name = reader.ReadText();
    const uint32_t kind = reader.ReadWord();
    const int32_t index = reader.Read<int32_t>();
    const int32_t value = reader.Read<int32_t>();
    if (reader.HasFailed())
        return;

    const auto add = [&](auto& list) -> auto&
    {
        auto& parameter = list.emplace_back();
        parameter.m_Name = name;
        parameter.m_Index = index;
        return parameter;
    };
    switch (kind)
    {
    case kTexture:
        // Textures are the only kind here that may have another word after the four common fields.
        ReadTexture(reader, name, index, uint32_t(value), out.m_TextureParams.emplace_back());
        break;
    case kConstantBuffer:
        add(out.m_ConstantBufferBindings).m_ArraySize = 1;
        break;
    case kBuffer:
        // A count of 0 or less becomes 1.
        add(out.m_BufferParams).m_ArraySize = std::max(value, 1);
        break;
    case kRandomWrite:
        add(out.m_UAVParams).m_OriginalIndex = value;
        break;
    case kSampler:
        out.m_Samplers.push_back({uint32_t(value), index});
        break;
    default:
        break; // of a kind that came later
    }
}

bool ReadParameters(RecordReader& reader, SerializedProgramParameters& out)
{
    const uint32_t bufferCount = reader.ReadWord();
    // A count of 3 means the loose values and two real buffers.
    for (uint32_t i = 0; i < bufferCount && !reader.HasFailed(); ++i)
        ReadConstantBuffer(reader, i == 0, out);
    for (uint32_t left = reader.ReadWord(); left != 0 && !reader.HasFailed(); --left)
        ReadBinding(reader, out);
    return !reader.HasFailed();
}
} // namespace

bool ReadGpuProgramHeader(const uint8_t* begin, const uint8_t* end, const LocalKeywordSpace& keywordSpace,
                          SerializedSubProgram& out)
{
    RecordReader reader(begin, end);
    return ReadHeader(reader, keywordSpace, out);
}

bool ReadGpuProgramData(const uint8_t* begin, const uint8_t* end, const LocalKeywordSpace& keywordSpace,
                        SerializedSubProgram& out)
{
    RecordReader reader(begin, end);
    return ReadHeader(reader, keywordSpace, out) && ReadParameters(reader, out.m_Parameters);
}

bool ReadGpuProgramParameters(const uint8_t* begin, const uint8_t* end, SerializedProgramParameters& out)
{
    RecordReader reader(begin, end);
    return reader.ReadVersion() && ReadParameters(reader, out);
}

uint32_t GetGpuProgramDataType(const uint8_t* begin, const uint8_t* end)
{
    RecordReader reader(begin, end);
    // The type directly follows the version, just where ReadHeader reads it.
    return reader.ReadVersion() ? reader.ReadWord() : 0;
}
