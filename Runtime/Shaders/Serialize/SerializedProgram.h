#pragma once

#include "Runtime/Shaders/Keywords/ShaderKeywordSet.h"

// The compiled programs of a shader as files have them, below SerializedPass. Fields are called as in the files; those
// behind "not stored" are worked out after reading. Code, and the parameters of player sub-programs, lie in the
// shader's blobs and are reached by their indices.
//
// Every record is transferred in the order of its fields here, unless it says otherwise.

/// One of the parameters that a program takes. Its name is stored as its place among the pass's names.
struct SerializedParameter
{
    int32_t m_NameIndex = -1;

    core::string m_Name; ///< not stored
};

struct VectorParameter : SerializedParameter
{
    static const char* GetTypeString() { return "VectorParameter"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    int32_t m_Index = -1;
    int32_t m_ArraySize = 0;
    int32_t m_Type = 0; ///< a GpuProgramParameters::ComponentType; stored in a byte
    int8_t m_Dim = 0;   ///< how many components
};

struct MatrixParameter : SerializedParameter
{
    static const char* GetTypeString() { return "MatrixParameter"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    int32_t m_Index = -1;
    int32_t m_ArraySize = 0;
    int32_t m_Type = 0; ///< stored in a byte
    int8_t m_RowCount = 0;
};

struct TextureParameter : SerializedParameter
{
    static const char* GetTypeString() { return "TextureParameter"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    int32_t m_Index = -1;
    int32_t m_SamplerIndex = -1;
    bool m_MultiSampled = false;
    int32_t m_Dim = 0; ///< a TextureDimension; stored in a byte
};

struct BufferBinding : SerializedParameter
{
    static const char* GetTypeString() { return "BufferBinding"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    int32_t m_Index = -1;
    int32_t m_ArraySize = 1;
};

struct UAVParameter : SerializedParameter
{
    static const char* GetTypeString() { return "UAVParameter"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    int32_t m_Index = -1;
    int32_t m_OriginalIndex = -1;
};

struct SamplerParameter
{
    static const char* GetTypeString() { return "SamplerParameter"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    uint32_t sampler = 0;
    int32_t bindPoint = -1;
};

struct StructParameter : SerializedParameter
{
    static const char* GetTypeString() { return "StructParameter"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    int32_t m_Index = -1;
    int32_t m_ArraySize = 0;
    int32_t m_StructSize = 0;
    dynamic_array<VectorParameter> m_VectorMembers{kMemShader};
    dynamic_array<MatrixParameter> m_MatrixMembers{kMemShader};
};

struct SerializedConstantBuffer : SerializedParameter
{
    static const char* GetTypeString() { return "ConstantBuffer"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    dynamic_array<MatrixParameter> m_MatrixParams{kMemShader};
    dynamic_array<VectorParameter> m_VectorParams{kMemShader};
    dynamic_array<StructParameter> m_StructParams{kMemShader};
    int32_t m_Size = 0; ///< in bytes
    bool m_IsPartialCB = false;
};

struct SerializedProgramParameters
{
    static const char* GetTypeString() { return "SerializedProgramParameters"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    dynamic_array<VectorParameter> m_VectorParams{kMemShader};
    dynamic_array<MatrixParameter> m_MatrixParams{kMemShader};
    dynamic_array<TextureParameter> m_TextureParams{kMemShader};
    dynamic_array<BufferBinding> m_BufferParams{kMemShader};
    dynamic_array<SerializedConstantBuffer> m_ConstantBuffers{kMemShader};
    dynamic_array<BufferBinding> m_ConstantBufferBindings{kMemShader};
    dynamic_array<UAVParameter> m_UAVParams{kMemShader};
    dynamic_array<SamplerParameter> m_Samplers{kMemShader};
};

struct ShaderBindChannel
{
    static const char* GetTypeString() { return "ShaderBindChannel"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    int32_t source = -1; ///< a ShaderChannel of the mesh; stored in a byte
    int32_t target = -1; ///< an input of the program; stored in a byte
};

/// The channels of a mesh that a program reads, and where it wants them.
struct ParserBindChannels
{
    static const char* GetTypeString() { return "ParserBindChannels"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    /// If the target is there already, it gets the new source. A target of -1 only notes that the source is read.
    /// Returns false for pairs that no program has.
    bool Add(int32_t source, int32_t target);
    /// Changes the numbers of old data, which have the tangent behind all other channels.
    void UpgradeLegacyChannels();

    dynamic_array<ShaderBindChannel> m_Channels{kMemShader};
    int32_t m_SourceMap = 0; ///< a bit for each source
};

/// A compiled variant of a program, in the layout that tells its parameters. Records in the blobs are read into it too.
struct SerializedSubProgram
{
    static const char* GetTypeString() { return "SerializedSubProgram"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    uint32_t m_BlobIndex = 0xFFFFFFFF; ///< of the code
    ParserBindChannels m_Channels;
    dynamic_array<uint16_t> m_KeywordIndices{kMemShader};
    int32_t m_ShaderHardwareTier = 3; ///< 3 and more: for every tier; stored in a byte
    int32_t m_GpuProgramType = 0;     ///< stored in a byte
    SerializedProgramParameters m_Parameters;
    int64_t m_ShaderRequirements = 0;

    // These are not stored.
    ShaderKeywordSet m_Keywords;
    uint16_t m_GlobalKeywordIndexCount = 0xFFFF; ///< so many of the indices are overridable keywords, in old data
    bool m_LegacyChannelLayout = false;
    dynamic_array<uint8_t> m_Code{kMemShader}; ///< only in records that were read from a blob
};

/// A compiled variant whose parameters lie in the blob: SerializedProgram::m_ParameterBlobIndices tells where.
struct SerializedPlayerSubProgram
{
    static const char* GetTypeString() { return "SerializedPlayerSubProgram"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    uint32_t m_BlobIndex = 0xFFFFFFFF; ///< of the code
    dynamic_array<uint16_t> m_KeywordIndices{kMemShader};
    int64_t m_ShaderRequirements = 0;
    int32_t m_GpuProgramType = 0; ///< stored in a byte

    ShaderKeywordSet m_Keywords; ///< not stored
};

/// All variants of one stage of a pass.
struct SerializedProgram
{
    static const char* GetTypeString() { return "SerializedProgram"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    dynamic_array<SerializedSubProgram> m_SubPrograms{kMemShader};
    /// A list for each of the graphics tiers 0 to 2, then lists that serve them all.
    dynamic_array<dynamic_array<SerializedPlayerSubProgram>> m_PlayerSubPrograms{kMemShader};
    dynamic_array<dynamic_array<uint32_t>> m_ParameterBlobIndices{kMemShader}; ///< of the same shape
    SerializedProgramParameters m_CommonParameters;
    dynamic_array<uint16_t> m_SerializedKeywordStateMask{kMemShader};

    ShaderKeywordSet m_KeywordStateMask; ///< not stored: the keywords that choose among the variants
};
