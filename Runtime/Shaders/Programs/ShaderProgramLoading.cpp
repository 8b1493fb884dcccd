/*
 * Builds the program of a stage from its stored form, leaving out variants that this device cannot
 * run. They come in two layouts: entries that are complete or refer to one blob record, and those
 * of players, with separate records for code and parameters. Either way a variant is filtered by
 * tier, requirements and program type, gets its parameters worked out, and is added with its
 * keywords resized to the owner's space. For players, the code is read now if the blob store is
 * resident; otherwise its index is kept, and ReadVariant fetches it when the GPU program is made.
 */
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Programs/ProgramParameters.h"
#include "Runtime/Shaders/Programs/ShaderProgram.h"
#include "Runtime/Shaders/Serialize/GpuProgramData.h"
#include "Runtime/Shaders/Serialize/SerializedProgram.h"
#include "Runtime/Shaders/Serialize/ShaderBlobStore.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>

// From the stored programs of a pass to those that are drawn with.

namespace
{
bool IsUsableType(uint32_t programType)
{
    return !ShouldSkipGpuProgramType(programType, GetGfxDeviceRendererType(), GetGraphicsCaps());
}

// A number of kGraphicsTierCount or more stands for all tiers; a lower one must equal the active
// tier.
bool IsForActiveTier(int32_t tier)
{
    return tier >= kGraphicsTierCount || tier == GetGraphicsCaps().m_ActiveTier;
}

/// Old data number two features of a device one higher: "interpolators32", which is bit 2 now, and "mrt4", bit 3.
int64_t UpgradeRequirements(int64_t old)
{
    return (old >> 1 & 12) | (old & ~int64_t(20));
}

/// Reads a record of the shader's blobs that describes a variant. Returns false, with a warning, when there is none.
bool ReadVariantRecord(Shader& owner, uint32_t blobIndex, bool withParameters, SerializedSubProgram& out)
{
    ShaderBlobStore* const store = owner.GetBlobStore();
    if (!store)
        return false;
    const ShaderBlobStore::Record record = store->AcquireRecord(blobIndex);
    if (!record)
    {
        if (GetGfxDeviceRendererType() != kGfxDeviceNull)
            LogWarningObject(owner.GetInstanceID(), "Failed to find expected binary shader data in '%s'.",
                             owner.GetName());
        return false;
    }
    // The type is looked at before the rest is parsed, so records for other devices are dropped
    // early and without a warning.
    const uint32_t programType = GetGpuProgramDataType(record.begin(), record.end());
    if (programType == 0 || !IsUsableType(programType))
        return false;
    const auto read = withParameters ? &ReadGpuProgramData : &ReadGpuProgramHeader;
    if (read(record.begin(), record.end(), owner.GetKeywordSpace(), out))
        return true;
    LogWarningObject(owner.GetInstanceID(), "Failed to load GpuProgram from binary shader data in '%s'.",
                     owner.GetName());
    return false;
}
} // namespace

bool ShaderProgram::ReadVariant(uint32_t blobIndex, SerializedSubProgram& out) const
{
    // After ForgetOwner there are no blobs to read from, and the variant counts as unreadable.
    // Parameters are not asked for, because AddPlayerVariant has already read them from their own
    // record.
    return m_Owner && ReadVariantRecord(*m_Owner, blobIndex, false, out);
}

ShaderProgram* ShaderProgram::Create(const SerializedProgram& source, ShaderType stage, Shader& owner,
                                     UsedPropertyList& usedProperties)
{
    auto* program = NewWithLabel<ShaderProgram>(kMemShader, stage, owner, usedProperties);
    for (const SerializedSubProgram& stored : source.m_SubPrograms)
        program->AddVariant(stored, source.m_CommonParameters);

    for (uint32_t tier = 0; tier < source.m_PlayerSubPrograms.size(); ++tier)
    {
        if (!IsForActiveTier(int32_t(tier)))
            continue;
        const dynamic_array<SerializedPlayerSubProgram>& variants = source.m_PlayerSubPrograms[tier];
        for (uint32_t i = 0; i < variants.size(); ++i)
        {
            const bool hasParameters =
                tier < source.m_ParameterBlobIndices.size() && i < source.m_ParameterBlobIndices[tier].size();
            const uint32_t parameters = hasParameters ? source.m_ParameterBlobIndices[tier][i] : 0xFFFFFFFF;
            if (!program->AddPlayerVariant(variants[i], parameters, source.m_CommonParameters))
                return program; // with what there is
        }
    }
    program->m_Variants.shrink_to_fit();
    return program;
}

void ShaderProgram::SetCode(ShaderSubProgram& variant, const SerializedSubProgram& source)
{
    // This must be set before the variant packs its code against it, and must not change
    // afterwards, since ReadCode unpacks with the same one. The first variant is thus packed
    // against its own code.
    if (m_FirstCode.empty())
        m_FirstCode.assign(source.m_Code.begin(), source.m_Code.end());
    variant.SetCode(source);
}

void ShaderProgram::Add(ShaderSubProgram* variant, int32_t programType)
{
    const LocalKeywordSpace& space = m_Owner->GetKeywordSpace();
    variant->ResizeKeywords(space);
    m_Variants.push_back(variant);
    // Each variant overwrites this, so the last one added decides the type with which the GPU
    // programs of all of them are made.
    m_ProgramType = uint32_t(programType);
    for (const uint32_t keyword :
         {kBuiltinKeywordShadowsDepth, kBuiltinKeywordShadowsScreen, kBuiltinKeywordShadowsCube})
        m_UsesShadowKeywords |= space.IsGlobalKeywordEnabled(keyword, variant->GetKeywords());
}

/// Takes the layout that has everything in place, or a reference to a record with all of it.
bool ShaderProgram::AddVariant(const SerializedSubProgram& stored, const SerializedProgramParameters& common)
{
    constexpr uint32_t kNoBlob = 0xFFFFFFFF;
    if (!IsForActiveTier(stored.m_ShaderHardwareTier))
        return false;
    const int64_t requirements =
        stored.m_LegacyChannelLayout ? UpgradeRequirements(stored.m_ShaderRequirements) : stored.m_ShaderRequirements;
    if (!GetGraphicsCaps().HasShaderCapabilities(uint64_t(requirements)))
        return false;

    SerializedSubProgram record;
    const SerializedSubProgram* source = &stored;
    if (stored.m_BlobIndex != kNoBlob)
    {
        // Type 0 means that the entry does not tell; then the type in the record decides.
        if (stored.m_GpuProgramType != 0 && !IsUsableType(stored.m_GpuProgramType))
            return false;
        // If the record cannot be read, source stays the entry itself, which then has to pass the
        // type check below.
        if (ReadVariantRecord(*m_Owner, stored.m_BlobIndex, true, record))
        {
            if (stored.m_LegacyChannelLayout)
            {
                // The entry's channels replace the record's, and the flag goes with them, because
                // SetMetalInputs puts the tangent at a fixed attribute when it is set.
                record.m_Channels = stored.m_Channels;
                record.m_LegacyChannelLayout = true;
            }
            source = &record;
        }
    }
    if (!IsUsableType(source->m_GpuProgramType))
        return false;

    // Made before the variant, so that there is nothing to undo when this returns null. The
    // variant takes them over.
    GpuProgramParameters* parameters =
        CreateProgramParameters(source->m_Parameters, common, *m_Owner, m_UsedProperties);
    if (!parameters)
        return false;
    auto* variant = NewWithLabel<ShaderSubProgram>(kMemShader, *this, source->m_Keywords, kNoBlob, parameters);
    SetCode(*variant, *source);
    Add(variant, source->m_GpuProgramType);
    return true;
}

/// Takes the layout of players, where code and parameters have a record each. Returns false when the shader's blobs are
/// broken; a variant that is left out is no failure.
bool ShaderProgram::AddPlayerVariant(const SerializedPlayerSubProgram& stored, uint32_t parameterBlobIndex,
                                     const SerializedProgramParameters& common)
{
    // A variant that is not for this device is skipped with true; false would make Create stop at
    // this point.
    if (!GetGraphicsCaps().HasShaderCapabilities(uint64_t(stored.m_ShaderRequirements)) ||
        (stored.m_GpuProgramType != 0 && !IsUsableType(stored.m_GpuProgramType)))
        return true;

    ShaderBlobStore* const store = m_Owner->GetBlobStore();
    if (!store)
        return false;
    SerializedProgramParameters own;
    {
        const ShaderBlobStore::Record record = store->AcquireRecord(parameterBlobIndex);
        if (!record)
        {
            LogWarningObject(m_Owner->GetInstanceID(), "Failed to find expected binary data in '%s'.",
                             m_Owner->GetName());
            return false;
        }
        if (!ReadGpuProgramParameters(record.begin(), record.end(), own))
            return false;
    }
    SerializedSubProgram code;
    // A resident store gives the code now, and the variant is left out if that fails. Otherwise a
    // record that cannot be read shows up later, in ReadCode.
    if (store->IsResident() && !ReadVariantRecord(*m_Owner, stored.m_BlobIndex, false, code))
        return true;
    GpuProgramParameters* parameters = CreateProgramParameters(own, common, *m_Owner, m_UsedProperties);
    if (!parameters)
        return true;
    // If the store is not resident, the code's record has not been read yet, and the keywords have
    // to come from the entry.
    const ShaderKeywordSet& keywords = store->IsResident() ? code.m_Keywords : stored.m_Keywords;
    auto* variant = NewWithLabel<ShaderSubProgram>(kMemShader, *this, keywords, stored.m_BlobIndex, parameters);
    // This also replaces the blob index, so ReadCode unpacks the code from memory and does not go
    // back to the store.
    if (store->IsResident())
        SetCode(*variant, code);
    Add(variant, stored.m_GpuProgramType);
    return true;
}
