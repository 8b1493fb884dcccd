/*
 * Finds out which properties of a material a pass depends on, through its programs or its render
 * state, so that materials can be compared by those alone. Read comes first and makes a material
 * current; Compare measures another against it, and SetNumbers moves on to that one when only
 * numbers differ. Inputs are stored as indices into the property sheet, so they hold only for
 * materials whose sheets have the same layout.
 */
#include "Runtime/Camera/Batches/PassInputs.h"

#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/Shaders/RuntimeShader/ShaderPass.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <algorithm>

using Parameters = GpuProgramParameters;

void PassInputs::Read(const ShaderPass& pass, const GpuProgramParameters* const (&programs)[kShaderTypeCount],
                      const SharedMaterialData& material)
{
    const bool isSamePass = m_Pass == &pass && std::ranges::equal(programs, m_Programs);
    // Has to be worked out before the next line replaces the current material. That happens even
    // if the inputs can be kept, because Compare needs the new values.
    const bool isSameLayout = m_Material && m_Material->properties->HasLayoutOf(*material.properties);
    m_Material = &material;
    if (isSamePass && isSameLayout)
        return;
    m_Pass = &pass;
    std::ranges::copy(programs, m_Programs);
    m_Names.clear();
    for (const Parameters* program : m_Programs)
        if (program)
            ReadNames(*program);
    // IsRead does a binary search, which needs sorted names. Names that several programs share may
    // appear more than once.
    std::sort(m_Names.begin(), m_Names.end());
    FindInputs(pass);
}

void PassInputs::ReadNames(const GpuProgramParameters& program)
{
    const auto add = [this](const auto& parameters)
    {
        for (const auto& parameter : parameters)
            m_Names.push_back(parameter.name);
    };
    add(program.m_ValueParams.values);
    add(program.m_TextureParams);
    add(program.m_UAVParams);
    add(program.m_BufferParams);
    add(program.m_ConstantBuffers);
    // The values inside each constant buffer count as well as the buffer's own name.
    for (const Parameters::ConstantBufferParameter& buffer : program.m_ConstantBuffers)
        add(buffer.values.values);
}

void PassInputs::FindInputs(const ShaderPass& pass)
{
    const dynamic_array<FastPropertyName>& stateNames = pass.GetState().GetPropertyIDs();
    m_Inputs.clear();
    for (uint32_t i = 0; i < kShaderPropTypeCount; ++i)
    {
        const auto type = ShaderPropertyType(i);
        for (uint32_t index = 0; index < m_Material->properties->GetPropertyCount(type); ++index)
        {
            const FastPropertyName name = m_Material->properties->GetProperty(index, type).name;
            if (name.IsBuiltinVector() || name.IsBuiltinMatrix())
                continue; // the engine's own value counts
            const bool isState = contains(stateNames, name);
            if (isState || IsRead(name))
                m_Inputs.push_back({index, type, isState});
        }
    }
}

bool PassInputs::IsRead(FastPropertyName name) const
{
    return std::binary_search(m_Names.begin(), m_Names.end(), name);
}

PassInputs::Difference PassInputs::Compare(const SharedMaterialData& material) const
{
    const SharedMaterialData& current = *m_Material;
    if (&material == &current)
        return kAlike;
    // The layouts must match before the loop below, which uses one index for both sheets.
    if (material.shader != current.shader || material.stateKey != current.stateKey ||
        material.usesInstancing != current.usesInstancing || !(material.keywords == current.keywords) ||
        material.unresolvedKeywordNames != current.unresolvedKeywordNames ||
        !material.properties->HasLayoutOf(*current.properties))
        return kUnlike;
    Difference result = kAlike;
    for (const Input& input : m_Inputs)
    {
        if (material.properties->HasSameValue(*current.properties, input.index, input.type))
            continue;
        // Render state and types after kShaderPropMatrix can't be changed as numbers. The loop
        // goes on after a mere number differs, since a later input may still make the materials
        // unlike.
        if (input.isState || input.type > kShaderPropMatrix)
            return kUnlike;
        result = kNumbersDiffer;
    }
    return result;
}

// Meant for a material that Compare didn't find unlike. Only values that differ from the current
// material are added to changes; then the new one becomes current, so the next comparison starts
// from it. Only its address is kept, so it must stay alive.
void PassInputs::SetNumbers(const SharedMaterialData& material, ShaderPropertySheet& changes)
{
    for (const Input& input : m_Inputs)
        if (!material.properties->HasSameValue(*m_Material->properties, input.index, input.type))
            changes.CopyProperty(*material.properties, material.properties->GetProperty(input.index, input.type).name,
                                 input.type);
    m_Material = &material;
}

// Searches by name, so the sheet may have any layout. Names used only by the render state don't
// count.
bool PassInputs::ReadsAny(const ShaderPropertySheet& properties) const
{
    for (uint32_t i = 0; i < kShaderPropTypeCount; ++i)
    {
        const auto type = ShaderPropertyType(i);
        for (uint32_t index = 0; index < properties.GetPropertyCount(type); ++index)
            if (IsRead(properties.GetProperty(index, type).name))
                return true;
    }
    return false;
}
