// How a shader lies in files: each record's fields, in their order.

#include "Runtime/Graphics/Texture.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/SerializeOrderedMap.h"
#include "Runtime/Shaders/Serialize/SerializedShader.h"
#include "Runtime/Shaders/Serialize/ShaderBlobStore.h"
#include "Runtime/Shaders/SerializeFastPropertyName.h"
#include "Runtime/Shaders/Shader.h"

/// Files hold the value in less space than memory does.
template <class Stored, class T, class TransferFunction>
static void TransferAs(T& value, const char* name, TransferFunction& transfer)
{
    // The copy starts from the current value, so a transfer that leaves it alone gives the member
    // back what it had, as far as that fits Stored. Values have to fit the narrower type: an
    // int8_t keeps 5 or -1, but 200 would come back as -56.
    auto stored = Stored(value);
    transfer.Transfer(stored, name);
    // In writing, the narrowed copy goes out and the member itself is not touched.
    if constexpr (TransferFunction::kIsReading)
        value = stored;
}

// --- Parameters of programs ---

template <class TransferFunction>
void VectorParameter::Transfer(TransferFunction& transfer)
{
    // Data without a type tree carries no field names, so the order and width of these calls are
    // the format itself. Moving one would make the fields after it read the wrong bytes of
    // existing files.
    transfer.Transfer(m_NameIndex, "m_NameIndex");
    transfer.Transfer(m_Index, "m_Index");
    transfer.Transfer(m_ArraySize, "m_ArraySize");
    TransferAs<int8_t>(m_Type, "m_Type", transfer);
    transfer.Transfer(m_Dim, "m_Dim");
    // The narrowed type takes a single byte, so the record is padded before whatever follows it,
    // such as the next parameter of an array.
    transfer.Align();
}

template <class TransferFunction>
void MatrixParameter::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_NameIndex, "m_NameIndex");
    transfer.Transfer(m_Index, "m_Index");
    transfer.Transfer(m_ArraySize, "m_ArraySize");
    TransferAs<int8_t>(m_Type, "m_Type", transfer);
    // No column count is stored beside the rows.
    transfer.Transfer(m_RowCount, "m_RowCount");
    transfer.Align();
}

template <class TransferFunction>
void TextureParameter::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_NameIndex, "m_NameIndex");
    transfer.Transfer(m_Index, "m_Index");
    transfer.Transfer(m_SamplerIndex, "m_SamplerIndex");
    transfer.Transfer(m_MultiSampled, "m_MultiSampled");
    // The dimension takes one byte and follows the flag directly; the padding comes after both.
    TransferAs<int8_t>(m_Dim, "m_Dim", transfer);
    transfer.Align();
}

template <class TransferFunction>
void BufferBinding::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_NameIndex, "m_NameIndex");
    transfer.Transfer(m_Index, "m_Index");
    transfer.Transfer(m_ArraySize, "m_ArraySize");
}

template <class TransferFunction>
void UAVParameter::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_NameIndex, "m_NameIndex");
    transfer.Transfer(m_Index, "m_Index");
    transfer.Transfer(m_OriginalIndex, "m_OriginalIndex");
}

template <class TransferFunction>
void SamplerParameter::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(sampler, "sampler");
    transfer.Transfer(bindPoint, "bindPoint");
}

template <class TransferFunction>
void StructParameter::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_NameIndex, "m_NameIndex");
    transfer.Transfer(m_Index, "m_Index");
    transfer.Transfer(m_ArraySize, "m_ArraySize");
    transfer.Transfer(m_StructSize, "m_StructSize");
    transfer.Transfer(m_VectorMembers, "m_VectorMembers");
    transfer.Transfer(m_MatrixMembers, "m_MatrixMembers");
}

template <class TransferFunction>
void SerializedConstantBuffer::Transfer(TransferFunction& transfer)
{
    // The version is declared ahead of the check below, which decides by it whether the last field
    // exists.
    transfer.SetVersion(2);
    transfer.Transfer(m_NameIndex, "m_NameIndex");
    transfer.Transfer(m_MatrixParams, "m_MatrixParams");
    transfer.Transfer(m_VectorParams, "m_VectorParams");
    transfer.Transfer(m_StructParams, "m_StructParams");
    transfer.Transfer(m_Size, "m_Size");
    // Version 1 data has no such flag. It is not asked for there, so the member keeps the value it
    // had before the read.
    if (!transfer.IsVersionSmallerOrEqual(1))
        transfer.Transfer(m_IsPartialCB, "m_IsPartialCB");
    transfer.Align();
}

// Sub-programs of version 3 and older call this directly on their own record, so these names also
// serve as fields of SerializedSubProgram. It sets no version, which leaves the version of the
// calling record in force.
template <class TransferFunction>
void SerializedProgramParameters::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_VectorParams, "m_VectorParams");
    transfer.Transfer(m_MatrixParams, "m_MatrixParams");
    transfer.Transfer(m_TextureParams, "m_TextureParams");
    transfer.Transfer(m_BufferParams, "m_BufferParams");
    transfer.Transfer(m_ConstantBuffers, "m_ConstantBuffers");
    transfer.Transfer(m_ConstantBufferBindings, "m_ConstantBufferBindings");
    transfer.Transfer(m_UAVParams, "m_UAVParams");
    transfer.Transfer(m_Samplers, "m_Samplers");
}

// --- Programs ---

template <class TransferFunction>
void ShaderBindChannel::Transfer(TransferFunction& transfer)
{
    // A channel takes two bytes and is not padded here, because ParserBindChannels pads once
    // behind the whole list.
    TransferAs<int8_t>(source, "source", transfer);
    TransferAs<int8_t>(target, "target", transfer);
}

template <class TransferFunction>
void ParserBindChannels::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_Channels, "m_Channels");
    // Three channels take six bytes, for example, so without padding the source map would start
    // off a four-byte boundary.
    transfer.Align();
    transfer.Transfer(m_SourceMap, "m_SourceMap");
}

template <class TransferFunction>
void SerializedSubProgram::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(5);
    transfer.Transfer(m_BlobIndex, "m_BlobIndex");
    transfer.Transfer(m_Channels, "m_Channels");
    // Versions 3 and 4 kept global and local keywords in two lists. They are joined with the
    // global ones in front, and the count remembers where the local ones begin: global {4, 9} and
    // local {2} give {4, 9, 2} with a count of 2.
    if (transfer.IsVersionEqual(3) || transfer.IsVersionEqual(4))
    {
        dynamic_array<uint16_t> localIndices(kMemTempAlloc);
        // Indices left from earlier use must not be counted as global ones if the transfer adds
        // nothing.
        m_KeywordIndices.clear();
        transfer.Transfer(m_KeywordIndices, "m_GlobalKeywordIndices");
        // The count has to be taken before the local indices are appended, or it would cover them
        // too.
        m_GlobalKeywordIndexCount = uint16_t(m_KeywordIndices.size());
        transfer.Transfer(localIndices, "m_LocalKeywordIndices");
        m_KeywordIndices.insert(m_KeywordIndices.end(), localIndices.begin(), localIndices.end());
    }
    else
    {
        // The single list comes without a split, so m_GlobalKeywordIndexCount is not changed on
        // this path.
        transfer.Transfer(m_KeywordIndices, "m_KeywordIndices");
    }
    TransferAs<int8_t>(m_ShaderHardwareTier, "m_ShaderHardwareTier", transfer);
    TransferAs<int8_t>(m_GpuProgramType, "m_GpuProgramType", transfer);
    transfer.Align();
    // The direct call opens no field named m_Parameters, so the lists are looked up in this
    // record. Version 4 already nests them, although it still has the two keyword lists handled
    // above.
    if (transfer.IsVersionSmallerOrEqual(3))
        m_Parameters.Transfer(transfer); // they lay directly in the record
    else
        transfer.Transfer(m_Parameters, "m_Parameters");

    // Bit 8 of the requirements is masked out of what is written, while the object in memory keeps
    // it: 0x105 goes out as 0x005. Reading takes the stored number unchanged.
    constexpr int64_t kNeverWritten = 1 << 8;
    int64_t requirements = TransferFunction::kIsWriting ? m_ShaderRequirements & ~kNeverWritten : m_ShaderRequirements;
    transfer.Transfer(requirements, "m_ShaderRequirements");
    if constexpr (TransferFunction::kIsReading)
        m_ShaderRequirements = requirements;
}

template <class TransferFunction>
void SerializedPlayerSubProgram::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_BlobIndex, "m_BlobIndex");
    transfer.Transfer(m_KeywordIndices, "m_KeywordIndices");
    transfer.Transfer(m_ShaderRequirements, "m_ShaderRequirements");
    TransferAs<int8_t>(m_GpuProgramType, "m_GpuProgramType", transfer);
    transfer.Align();
}

template <class TransferFunction>
void SerializedProgram::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_SubPrograms, "m_SubPrograms");
    transfer.Transfer(m_PlayerSubPrograms, "m_PlayerSubPrograms");
    transfer.Transfer(m_ParameterBlobIndices, "m_ParameterBlobIndices");
    transfer.Transfer(m_CommonParameters, "m_CommonParameters");
    // Passes of version 1 store one mask behind all their programs; SerializedPass::Transfer then
    // overwrites this member with it.
    transfer.Transfer(m_SerializedKeywordStateMask, "m_SerializedKeywordStateMask");
}

// --- States of passes ---

template <class TransferFunction>
void SerializedShaderFloatValue::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(val, "val");
    transfer.Transfer(name, "name");
}

template <class TransferFunction>
void SerializedShaderVectorValue::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(x, "x");
    transfer.Transfer(y, "y");
    transfer.Transfer(z, "z");
    transfer.Transfer(w, "w");
    transfer.Transfer(name, "name");
}

// States of version 1 call this directly to read the one blend record they have, so the names here
// are also field names of the old SerializedShaderState. No version is set, which keeps that of
// the state in force.
template <class TransferFunction>
void SerializedShaderRTBlendState::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(srcBlend, "srcBlend");
    transfer.Transfer(destBlend, "destBlend");
    transfer.Transfer(srcBlendAlpha, "srcBlendAlpha");
    transfer.Transfer(destBlendAlpha, "destBlendAlpha");
    transfer.Transfer(blendOp, "blendOp");
    transfer.Transfer(blendOpAlpha, "blendOpAlpha");
    transfer.Transfer(colMask, "colMask");
}

template <class TransferFunction>
void SerializedStencilOp::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(pass, "pass");
    transfer.Transfer(fail, "fail");
    transfer.Transfer(zFail, "zFail");
    transfer.Transfer(comp, "comp");
}

template <class TransferFunction>
void SerializedTagMap::Transfer(TransferFunction& transfer)
{
    // Tags are held by ID in memory but stored as texts, so this map stands between the two. It
    // sorts the entries by name, which makes their order in the file independent of the order in
    // the tag list.
    std::map<core::string, core::string> texts;
    // If two tags had the same name text, the later one would win.
    if constexpr (TransferFunction::kIsWriting)
        for (const ShaderTagMap::Tag& tag : tags)
            texts.insert_or_assign(GetShaderTagName(tag.name), GetShaderTagName(tag.value));
    transfer.Transfer(texts, "tags");
    // Tags are set one by one without clearing the list first, so a tag that the file does not
    // mention stays if the object had it before.
    if constexpr (TransferFunction::kIsReading)
        for (const auto& [name, value] : texts)
            tags.Set(GetShaderTagID(name), GetShaderTagID(value));
}

template <class TransferFunction>
void SerializedShaderState::Transfer(TransferFunction& transfer)
{
    // The loop below takes its bound from rtBlend and its names from here, so there must be a name
    // for each target.
    static constexpr const char* kTargetNames[] = {"rtBlend0", "rtBlend1", "rtBlend2", "rtBlend3",
                                                   "rtBlend4", "rtBlend5", "rtBlend6", "rtBlend7"};
    transfer.SetVersion(2);
    transfer.Transfer(m_Name, "m_Name");
    for (size_t i = 0; i < std::size(rtBlend); ++i)
        transfer.Transfer(rtBlend[i], kTargetNames[i]);
    transfer.Transfer(rtSeparateBlend, "rtSeparateBlend");
    transfer.Align();
    // The named targets above belong to version 2. For version 1 the first target is filled from
    // fields of the state itself, and this has to happen here, where those fields lie ahead of
    // zClip.
    if (transfer.IsVersionEqual(1))
    {
        rtBlend[0].Transfer(transfer); // it lay directly in the state, for all targets
        // One blend record was read, so the other targets must not count as having their own,
        // whatever the transfer above left in the flag.
        rtSeparateBlend = false;
    }
    transfer.Transfer(zClip, "zClip");
    transfer.Transfer(zTest, "zTest");
    transfer.Transfer(zWrite, "zWrite");
    transfer.Transfer(culling, "culling");
    transfer.Transfer(conservative, "conservative");
    transfer.Transfer(offsetFactor, "offsetFactor");
    transfer.Transfer(offsetUnits, "offsetUnits");
    transfer.Transfer(alphaToMask, "alphaToMask");
    transfer.Transfer(stencilOp, "stencilOp");
    transfer.Transfer(stencilOpFront, "stencilOpFront");
    transfer.Transfer(stencilOpBack, "stencilOpBack");
    transfer.Transfer(stencilReadMask, "stencilReadMask");
    transfer.Transfer(stencilWriteMask, "stencilWriteMask");
    transfer.Transfer(stencilRef, "stencilRef");
    transfer.Transfer(fogStart, "fogStart");
    transfer.Transfer(fogEnd, "fogEnd");
    transfer.Transfer(fogDensity, "fogDensity");
    transfer.Transfer(fogColor, "fogColor");
    transfer.Transfer(fogMode, "fogMode");
    transfer.Transfer(gpuProgramID, "gpuProgramID");
    transfer.Transfer(m_Tags, "m_Tags");
    transfer.Transfer(m_LOD, "m_LOD");
    transfer.Transfer(lighting, "lighting");
    transfer.Align();
}

// --- Passes and subshaders ---

template <class TransferFunction>
void SerializedPass::Transfer(TransferFunction& transfer)
{
    transfer.SetVersion(2);
    transfer.Transfer(m_EditorDataHash, "m_EditorDataHash");
    transfer.Transfer(m_Platforms, "m_Platforms");
    transfer.Transfer(m_NameIndices, "m_NameIndices");
    transfer.Transfer(m_Type, "m_Type");
    transfer.Transfer(m_State, "m_State");
    transfer.Transfer(m_ProgramMask, "m_ProgramMask");
    // The stages are separate named fields rather than one array, so the order in the file comes
    // from these lines and not from the values of the stage constants.
    transfer.Transfer(m_Programs[kShaderVertex], "progVertex");
    transfer.Transfer(m_Programs[kShaderFragment], "progFragment");
    transfer.Transfer(m_Programs[kShaderGeometry], "progGeometry");
    transfer.Transfer(m_Programs[kShaderHull], "progHull");
    transfer.Transfer(m_Programs[kShaderDomain], "progDomain");
    transfer.Transfer(m_Programs[kShaderRayTracing], "progRayTracing");
    // The old mask lies behind the programs, so it can be handed to them only now. Each gets its
    // own copy, and from then on the pass looks like one of version 2.
    if (transfer.IsVersionSmallerOrEqual(1))
    {
        dynamic_array<uint16_t> keywords(kMemTempAlloc); // once for all programs
        transfer.Transfer(keywords, "m_SerializedKeywordStateMask");
        for (SerializedProgram& program : m_Programs)
            program.m_SerializedKeywordStateMask = keywords;
    }
    transfer.Transfer(m_HasInstancingVariant, "m_HasInstancingVariant");
    transfer.Transfer(m_HasProceduralInstancingVariant, "m_HasProceduralInstancingVariant");
    // The answer concerns the transfer just above, so no other field may be moved in between. A
    // missing m_HasProceduralInstancingVariant marks older data whose channels need converting,
    // and the programs they belong to have been read by this point.
    if (!transfer.DidReadLastField())
        UpgradeLegacyChannels();
    // One padding serves both flags, which lie next to each other. Padding after each would move
    // m_UseName and all that follows.
    transfer.Align();
    transfer.Transfer(m_UseName, "m_UseName");
    transfer.Transfer(m_Name, "m_Name");
    transfer.Transfer(m_TextureName, "m_TextureName");
    transfer.Transfer(m_Tags, "m_Tags");
}

// Converts the channels of the sub-programs in all stages of the pass. Player sub-programs are
// passed over, since their record holds no channels.
void SerializedPass::UpgradeLegacyChannels()
{
    for (SerializedProgram& program : m_Programs)
    {
        for (SerializedSubProgram& variant : program.m_SubPrograms)
        {
            variant.m_Channels.UpgradeLegacyChannels();
            // SerializedSubProgram::Transfer does not store this mark, so it is set again whenever
            // such data is read.
            variant.m_LegacyChannelLayout = true;
        }
    }
}

template <class TransferFunction>
void SerializedSubShader::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_Passes, "m_Passes");
    transfer.Transfer(m_Tags, "m_Tags");
    transfer.Transfer(m_LOD, "m_LOD");
}

// --- Properties ---

template <class TransferFunction>
void SerializedTextureProperty::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_DefaultName, "m_DefaultName");
    transfer.Transfer(m_TexDim, "m_TexDim");
}

template <class TransferFunction>
void SerializedProperty::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_Name, "m_Name");
    transfer.Transfer(m_Description, "m_Description");
    transfer.Transfer(m_Attributes, "m_Attributes");
    // The type takes four bytes here, unlike the one-byte types of the program parameters, so no
    // padding is needed before the flags.
    TransferAs<int32_t>(m_Type, "m_Type", transfer);
    transfer.Transfer(m_Flags, "m_Flags");
    // The four defaults are separate fields whose names include the brackets. They are not an
    // array in the file, so no element count precedes them.
    transfer.Transfer(m_DefValue[0], "m_DefValue[0]");
    transfer.Transfer(m_DefValue[1], "m_DefValue[1]");
    transfer.Transfer(m_DefValue[2], "m_DefValue[2]");
    transfer.Transfer(m_DefValue[3], "m_DefValue[3]");
    transfer.Transfer(m_DefTexture, "m_DefTexture");
}

template <class TransferFunction>
void SerializedProperties::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_Props, "m_Props");
}

// --- The shader ---

template <class TransferFunction>
void SerializedShaderDependency::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(from, "from");
    transfer.Transfer(to, "to");
}

template <class TransferFunction>
void SerializedCustomEditorForRenderPipeline::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(customEditorName, "customEditorName");
    transfer.Transfer(renderPipelineType, "renderPipelineType");
}

template <class TransferFunction>
void SerializedShader::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_PropInfo, "m_PropInfo");
    transfer.Transfer(m_SubShaders, "m_SubShaders");
    transfer.Transfer(m_KeywordNames, "m_KeywordNames");
    // This record has no version; whether the keyword names were found tells the age of the data
    // instead. The question must directly follow that transfer, because the next one would change
    // the answer.
    m_HasKeywordNames = transfer.DidReadLastField();
    transfer.Transfer(m_KeywordFlags, "m_KeywordFlags");
    transfer.Transfer(m_Name, "m_Name");
    transfer.Transfer(m_CustomEditorName, "m_CustomEditorName");
    transfer.Transfer(m_FallbackName, "m_FallbackName");
    transfer.Transfer(m_Dependencies, "m_Dependencies");
    transfer.Transfer(m_CustomEditorForRenderPipelines, "m_CustomEditorForRenderPipelines");
    transfer.Transfer(m_DisableNoSubshadersMessage, "m_DisableNoSubshadersMessage");
    transfer.Align();
}

/// In version 1 each platform had a single chunk.
template <class TransferFunction>
static void TransferChunkTable(dynamic_array<dynamic_array<uint32_t>>& table, const char* name,
                               TransferFunction& transfer)
{
    // The version meant is that of the Shader, which has to be set before the first call.
    if (!transfer.IsVersionSmallerOrEqual(1))
        return transfer.Transfer(table, name);
    dynamic_array<uint32_t> chunks(kMemTempAlloc);
    transfer.Transfer(chunks, name);
    // Each chunk becomes a list of its own, so {100, 250} turns into {{100}, {250}} and later code
    // sees one shape. The entries are appended, so the table must come in empty.
    for (const uint32_t chunk : chunks)
        table.push_back({chunk});
}

/// Copies of a shader at run time are written without the programs.
template <class TransferFunction>
void Shader::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    // Set before the chunk tables are transferred, because TransferChunkTable chooses their shape
    // by it.
    transfer.SetVersion(3);
    // Remapping passes over the parsed form and the programs and goes straight on to the
    // dependencies and textures below.
    if constexpr (!TransferFunction::kIsRemapping)
    {
        // The parsed form is brought into its stored state first, and the matching step after
        // reading needs the complete form. Both work with the keyword space of this shader.
        if constexpr (TransferFunction::kIsWriting)
            m_ParsedForm->PrepareForWrite(m_KeywordSpace);
        transfer.Transfer(*m_ParsedForm, "m_ParsedForm");
        if constexpr (TransferFunction::kIsReading)
            m_ParsedForm->ResolveNamesAndKeywords(m_KeywordSpace);

        // A fresh record is used in every transfer. In writing it stays empty, so all its fields
        // are still present but hold nothing; in reading it gives the chunk tables the empty lists
        // they append to.
        StoredShaderPrograms programs;
        transfer.Transfer(programs.platforms, "platforms");
        TransferChunkTable(programs.offsets, "offsets", transfer);
        TransferChunkTable(programs.compressedLengths, "compressedLengths", transfer);
        TransferChunkTable(programs.decompressedLengths, "decompressedLengths", transfer);
        transfer.Transfer(programs.compressedBlob, "compressedBlob");
        transfer.Transfer(programs.stageCounts, "stageCounts");
        if constexpr (TransferFunction::kIsReading)
        {
            // The store needs to know the layout the data came in, so the check is turned into a
            // number. Whatever is neither 1 or older nor exactly 2 counts as 3.
            const int32_t version = transfer.IsVersionSmallerOrEqual(1) ? 1 : transfer.IsVersionEqual(2) ? 2 : 3;
            ShaderBlobStore* const store =
                ShaderBlobStore::Create(programs, version, ShaderBlobStore::GetChunksPerStage(), GetMemoryLabel());
            // If no store could be made, the previous one stays in use. Otherwise the new one is
            // put in place before the old one is deleted, so the member does not point to a
            // deleted store in between.
            if (store)
                DeleteWithLabel(std::exchange(m_BlobStore, store), GetMemoryLabel());
        }
    }
    transfer.Transfer(m_Dependencies, "m_Dependencies");
    transfer.Transfer(m_NonModifiableTextures, "m_NonModifiableTextures");
    // What is written always says baked, even if this object is not, and the member keeps its own
    // value. In reading, the local starts from the member and is copied back afterwards.
    bool isBaked = m_ShaderIsBaked || TransferFunction::kIsWriting;
    transfer.Transfer(isBaked, "m_ShaderIsBaked");
    if constexpr (TransferFunction::kIsReading)
        m_ShaderIsBaked = isBaked;
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(Shader)
