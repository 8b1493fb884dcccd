/*
 * Builds the parameters of a GPU program from two stored sets, its own and the common one. Add
 * copies the contents of a set and checks them against limits; SetBindings then gives the constant
 * buffers their places. The own set must come first, because a partial buffer in the common set
 * extends one that is already there. A failure in either set discards everything, and the caller
 * gets null.
 */
#include "Runtime/Shaders/Programs/ProgramParameters.h"

#include "Runtime/Camera/RenderPipeline.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Shaders/RuntimeShader/ShaderDeviceWorkQueue.h"
#include "Runtime/Shaders/Serialize/SerializedProgram.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>

namespace
{
using Parameters = GpuProgramParameters;

/// Constant buffers that the engine fills itself, on devices that draw for both eyes at once.
constexpr struct
{
    core::string_ref name;
    // Compared with a size that was rounded up to 16, so an entry must be a multiple of 16 to
    // match.
    uint32_t size;
    bool isForBuiltinPipelines; ///< scripted ones fill it as any other
} kStereoBuffers[] = {{"QuarnStereoGlobals", 1088, true},
                      {"QuarnStereoEyeIndex", 16, true},
                      {"QuarnStereoEyeIndices", 32, true},
                      {"QuarnDrawCallInfo", 16, false}};

Parameters::ConstantBufferKind GetKind(const SerializedConstantBuffer& buffer, uint32_t size, const Shader& owner)
{
    // Decided by prefix and before the device is looked at, so it holds on every renderer.
    if (core::string_ref(buffer.m_Name).starts_with("QuarnInstancing"))
        return Parameters::kConstantBufferPerInstance;
    const GfxDeviceType renderer = GetGfxDeviceRendererType();
    if (renderer != kGfxDeviceMetal && renderer != kGfxDeviceDirect3D11)
        return Parameters::kConstantBufferOrdinary;
    const auto* const known = std::find_if(std::begin(kStereoBuffers), std::end(kStereoBuffers),
                                           [&](const auto& stereo) { return stereo.name == buffer.m_Name; });
    // Under a scripted pipeline QuarnStereoGlobals is therefore ordinary, while QuarnDrawCallInfo
    // can still be a stereo buffer.
    if (known == std::end(kStereoBuffers) || (known->isForBuiltinPipelines && IsScriptableRenderPipelineActive()))
        return Parameters::kConstantBufferOrdinary;
    if (size == known->size)
        return Parameters::kConstantBufferStereo;
    // A wrong size isn't a failure: the shader still gets its program, with this buffer treated as
    // an ordinary one.
    LogWarningObject(owner.GetInstanceID(),
                     "Expected size of %s constant buffer is %i, but found %i in shader '%s'. Stereo rendering may not "
                     "work.",
                     buffer.m_Name.c_str(), known->size, size, owner.GetName());
    return Parameters::kConstantBufferOrdinary;
}

/// Adds stored parameters to those of a program.
class ParameterBuilder
{
public:
    // Holds references alone, so all three objects must outlive the builder.
    ParameterBuilder(Parameters& parameters, const Shader& owner, UsedPropertyList& usedProperties)
        : m_Parameters(parameters), m_Owner(owner), m_UsedProperties(usedProperties)
    {
    }

    bool Add(const SerializedProgramParameters& source)
    {
        // The two -1 say that these values lie in no constant buffer and in no struct. After a
        // failure the parameters may be partly filled, so the caller must discard them.
        if (!AddValues(source.m_VectorParams, source.m_MatrixParams, -1, -1) || !AddConstantBuffers(source))
            return false;
        for (const TextureParameter& texture : source.m_TextureParams)
            m_Parameters.AddTextureParam(texture.m_Name.c_str(), texture.m_Index, texture.m_SamplerIndex,
                                         texture.m_MultiSampled, TextureDimension(texture.m_Dim), &m_UsedProperties);
        for (const UAVParameter& target : source.m_UAVParams)
            m_Parameters.AddUAVParam(target.m_Name.c_str(), target.m_Index, target.m_OriginalIndex, &m_UsedProperties);
        // Sampler in the upper half, bind point in the lower: sampler 5 at point 2 gives
        // 0x0000000500000002. The first cast makes room for the shift, and the second keeps a
        // negative bind point from spreading its sign over the sampler.
        for (const SamplerParameter& sampler : source.m_Samplers)
            m_Parameters.m_SamplerParams.push_back(uint64_t(sampler.sampler) << 32 | uint32_t(sampler.bindPoint));
        for (const BufferBinding& buffer : source.m_BufferParams)
        {
            if (!IsArrayFine(buffer.m_ArraySize))
                return false;
            m_Parameters.AddBufferParam(buffer.m_Name.c_str(), buffer.m_Index, buffer.m_ArraySize, &m_UsedProperties);
        }

        const GraphicsCaps& caps = GetGraphicsCaps();
        // These are the program's lists, not the source's, so the second Add checks what both sets
        // brought in together.
        return IsWithinLimit(m_Parameters.m_TextureParams.size(), caps.m_MaxTextureUnits, "texture parameters") &&
               IsWithinLimit(m_Parameters.m_UAVParams.size(), caps.m_MaxRandomWriteTargets, "random write textures");
    }

    /// Of two buffers with one name the first gets the place.
    void SetBindings(const SerializedProgramParameters& source)
    {
        for (const BufferBinding& binding : source.m_ConstantBufferBindings)
            if (Parameters::ConstantBufferParameter* buffer = FindConstantBuffer(binding.m_Name))
                buffer->bindIndex = binding.m_Index;
    }

private:
    Parameters::ConstantBufferParameter* FindConstantBuffer(const core::string& name)
    {
        auto& buffers = m_Parameters.m_ConstantBuffers;
        // Compares numbers rather than text, and gives the first of several buffers with one name.
        // The pointer is good until the list grows.
        auto* const found =
            std::find_if(buffers.begin(), buffers.end(),
                         [id = FastPropertyName(name.c_str())](const auto& buffer) { return buffer.name == id; });
        return found == buffers.end() ? nullptr : found;
    }

    bool AddConstantBuffers(const SerializedProgramParameters& source)
    {
        // Tells buffers of an earlier Add from those of this one. In the first call it is 0, so a
        // partial buffer there fails; if that call added 2 buffers, the second may extend places 0
        // and 1.
        const size_t earlierCount = m_Parameters.m_ConstantBuffers.size();
        for (const SerializedConstantBuffer& stored : source.m_ConstantBuffers)
        {
            Parameters::ConstantBufferParameter* buffer = nullptr;
            if (stored.m_IsPartialCB)
            {
                buffer = FindConstantBuffer(stored.m_Name);
                if (!buffer || size_t(buffer - m_Parameters.m_ConstantBuffers.begin()) >= earlierCount)
                    return false;
            }
            else
            {
                // A negative size becomes a huge one through the cast and is refused here. The
                // check also has to come before the rounding, which could wrap around for sizes
                // near the end of the range.
                if (!IsWithinLimit(uint32_t(stored.m_Size), kMostBytes, "bytes in a constant buffer"))
                    return false;
                // This may move the whole list, so `buffer` must not be kept beyond this round of
                // the loop.
                buffer = &m_Parameters.m_ConstantBuffers.emplace_back();
                buffer->name.SetName(stored.m_Name.c_str());
                // A stored size of 20 becomes 32. GetKind needs this rounded size for its
                // comparison.
                buffer->size = RoundUp(uint32_t(stored.m_Size), 16);
                buffer->kind = GetKind(stored, buffer->size, m_Owner);
                ShaderDeviceWorkQueue::RegisterConstantBuffer(buffer->name, buffer->size);
            }
            // Values refer to their buffer by index, which stays right when the list moves.
            const int32_t index = int32_t(buffer - m_Parameters.m_ConstantBuffers.begin());
            if (!AddValues(stored.m_VectorParams, stored.m_MatrixParams, index, -1))
                return false;
            for (const StructParameter& structure : stored.m_StructParams)
            {
                Parameters::StructParameter& added = buffer->structs.emplace_back();
                added.name.SetName(structure.m_Name.c_str());
                added.index = structure.m_Index;
                added.structSize = structure.m_StructSize;
                added.arraySize = structure.m_ArraySize;
                // The struct just added is the last, so its index is the count less one. A partial
                // buffer may bring structs along: with 2 there already, the new one is 2, not 0.
                if (!AddValues(structure.m_VectorMembers, structure.m_MatrixMembers, index,
                               int32_t(buffer->structs.size()) - 1))
                    return false;
            }
        }
        return true;
    }

    bool AddValues(const dynamic_array<VectorParameter>& vectors, const dynamic_array<MatrixParameter>& matrices,
                   int32_t constantBuffer, int32_t structure)
    {
        // Stored matrices give a row count but no column count, so they are all added with four
        // columns.
        constexpr uint8_t kColumns = 4;
        for (const VectorParameter& vector : vectors)
        {
            // Checked before the value is added, so an oversized array never reaches the
            // parameters.
            if (!CountValue(vector.m_ArraySize, vector.m_Dim))
                return false;
            m_Parameters.AddVectorParam(vector.m_Name.c_str(), vector.m_Index, vector.m_ArraySize, vector.m_Type,
                                        vector.m_Dim, constantBuffer, structure, &m_UsedProperties);
        }
        for (const MatrixParameter& matrix : matrices)
        {
            if (!CountValue(matrix.m_ArraySize, matrix.m_RowCount))
                return false;
            m_Parameters.AddMatrixParam(matrix.m_Name.c_str(), matrix.m_Index, matrix.m_ArraySize, matrix.m_Type,
                                        matrix.m_RowCount, kColumns, constantBuffer, structure,
                                        Parameters::kValueIsMatrix, &m_UsedProperties);
        }
        return true;
    }

    /// Returns false when a value is too large, or there are too many. Only damaged shaders have such.
    bool CountValue(int32_t arraySize, int32_t components)
    {
        constexpr uint32_t kMostComponents = 4;
        // Each element counts as a full matrix of 64 bytes, whatever its real size, which gives an
        // upper bound: a float array of 100 counts as 6400. A size of 0 or less counts as one
        // element. The sum runs on through both sets.
        m_ValueBytes += sizeof(Matrix4x4f) * size_t(std::max(arraySize, 1));
        // A negative component count turns huge in the cast and fails. The total may reach 16 MiB,
        // which is 262144 elements at 64 bytes.
        return IsWithinLimit(size_t(components), kMostComponents, "components in a value") && IsArrayFine(arraySize) &&
               IsWithinLimit(m_ValueBytes, 16 * kMostBytes, "bytes of values");
    }

    bool IsArrayFine(int32_t size) const
    {
        constexpr uint32_t kMostElements = 65535;
        // Negative sizes are taken as 0 and pass, as does 0 itself.
        return IsWithinLimit(size_t(std::max(size, 0)), kMostElements, "elements in an array");
    }

    bool IsWithinLimit(size_t count, uint32_t limit, const char* what) const
    {
        // The limit itself is still allowed. Anything above it is logged with the shader's name,
        // and the false makes the whole program fail.
        if (count <= limit)
            return true;
        LogWarningObject(m_Owner.GetInstanceID(),
                         "Shader '%s' uses %d %s, more than the %d supported by the current graphics device.",
                         m_Owner.GetName(), int(count), what, limit);
        return false;
    }

    static constexpr uint32_t kMostBytes = 1 << 20;

    Parameters& m_Parameters;
    const Shader& m_Owner;
    UsedPropertyList& m_UsedProperties;
    size_t m_ValueBytes = 0; // at most
};
} // namespace

GpuProgramParameters* CreateProgramParameters(const SerializedProgramParameters& own,
                                              const SerializedProgramParameters& common, const Shader& owner,
                                              UsedPropertyList& usedProperties)
{
    // The caller owns the result. It was allocated under kMemShader and must be freed under the
    // same label, as is done below.
    auto* parameters = NewWithLabel<GpuProgramParameters>(kMemShader);
    ParameterBuilder builder(*parameters, owner, usedProperties);
    // If the own set fails, the common one isn't tried.
    if (!builder.Add(own) || !builder.Add(common))
    {
        DeleteWithLabel(parameters, kMemShader);
        return nullptr;
    }
    // Bindings wait until both sets are in, so that one set can place a buffer that the other has
    // added.
    builder.SetBindings(own);
    builder.SetBindings(common);
    // Comes after the bindings, when the lists and bind indices are complete.
    parameters->MakeReady();
    parameters->UpdateBuiltinMasks();
    return parameters;
}
