#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Core/StringSplit.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Keywords/LocalKeywordSpace.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <algorithm>

// The keywords that are on are bits for those who draw, and names for files and other shaders.

static void SortAndUnique(dynamic_array<core::string>& names)
{
    std::sort(names.begin(), names.end());
    names.resize(std::unique(names.begin(), names.end()) - names.begin());
}

void Material::ValidateKeywords()
{
    Shader* const own = m_Shader;
    const Shader* const shader = own ? own : m_SharedData->shader;
    m_InvalidKeywords.insert(m_InvalidKeywords.end(), m_ValidKeywords.begin(), m_ValidKeywords.end());
    m_ValidKeywords.clear();
    if (shader)
    {
        const LocalKeywordSpace& space = shader->GetKeywordSpace();
        const auto isKnown = [&space](const core::string& name)
        { return space.Find(name) != LocalKeywordSpace::kNoKeyword; };
        const auto known = std::stable_partition(m_InvalidKeywords.begin(), m_InvalidKeywords.end(),
                                                 [&](const core::string& name) { return !isKnown(name); });
        m_ValidKeywords.assign(known, m_InvalidKeywords.end());
        m_InvalidKeywords.resize(known - m_InvalidKeywords.begin());
    }
    SortAndUnique(m_ValidKeywords);
    SortAndUnique(m_InvalidKeywords);
    SharedMaterialData& data = GetWritableSharedData();
    data.unresolvedKeywordNames = m_InvalidKeywords;
    if (!shader)
        return;
    data.keywords.FromNames(shader->GetKeywordSpace(), m_ValidKeywords);
    data.needsUpdate = true;
}

/// Call it after bits have changed.
void Material::RefreshValidKeywords()
{
    SharedMaterialData& data = GetWritableSharedData();
    if (const Shader* const shader = m_Shader)
    {
        m_ValidKeywords.clear();
        for (const uint32_t keyword : data.keywords)
            if (keyword < shader->GetKeywordSpace().GetKeywordCount())
                m_ValidKeywords.push_back(shader->GetKeywordSpace().GetNames()[keyword]);
        std::sort(m_ValidKeywords.begin(), m_ValidKeywords.end());
    }
    data.needsUpdate = true;
    ReportObjectChanged(this);
}

void Material::SetUnknownKeyword(core::string_ref name, bool enabled)
{
    const auto place =
        std::lower_bound(m_InvalidKeywords.begin(), m_InvalidKeywords.end(), name,
                         [](const core::string& a, core::string_ref b) { return core::string_ref(a) < b; });
    const bool isThere = place != m_InvalidKeywords.end() && *place == name;
    if (isThere == enabled)
        return;
    if (enabled)
        m_InvalidKeywords.insert(place, core::string(name, kMemMaterial));
    else
        m_InvalidKeywords.erase(place);
    GetWritableSharedData().unresolvedKeywordNames = m_InvalidKeywords;
}

void Material::EnableKeyword(core::string_ref name)
{
    const Shader* const shader = m_Shader;
    const uint32_t keyword = shader ? shader->GetKeywordSpace().Find(name) : LocalKeywordSpace::kNoKeyword;
    if (keyword == LocalKeywordSpace::kNoKeyword)
        return SetUnknownKeyword(name, true);
    if (shader->GetKeywordSpace().GetInstancingKeywords().IsEnabled(keyword))
        LogError("Enabling local keyword '%s' for Material '%s' has been skipped. This keyword cannot be enabled "
                 "directly.",
                 core::string(name).c_str(), GetName());
    else
        SetLocalKeyword(keyword, true);
}

void Material::DisableKeyword(core::string_ref name)
{
    const Shader* const shader = m_Shader;
    const uint32_t keyword = shader ? shader->GetKeywordSpace().Find(name) : LocalKeywordSpace::kNoKeyword;
    if (keyword == LocalKeywordSpace::kNoKeyword)
        SetUnknownKeyword(name, false);
    else
        SetLocalKeyword(keyword, false);
}

bool Material::IsKeywordEnabled(core::string_ref name) const
{
    const Shader* const shader = m_Shader;
    return shader && IsLocalKeywordEnabled(shader->GetKeywordSpace().Find(name));
}

void Material::SetLocalKeyword(uint32_t keyword, bool enabled)
{
    const Shader* const shader = m_Shader;
    if (!shader || keyword >= shader->GetKeywordSpace().GetKeywordCount() || IsLocalKeywordEnabled(keyword) == enabled)
        return;
    SharedMaterialData& data = GetWritableSharedData();
    if (data.keywords.GetBitCount() <= keyword) // the shader has got more of them
        data.keywords.ResizeToSpace(shader->GetKeywordSpace());
    data.keywords.Set(keyword, enabled);
    RefreshValidKeywords();
}

bool Material::IsLocalKeywordEnabled(uint32_t keyword) const
{
    EnsureBuilt();
    const Shader* const shader = m_Shader;
    return shader && shader->GetKeywordSpace().IsEnabled(keyword, m_SharedData->keywords);
}

dynamic_array<core::string> Material::GetShaderKeywords() const
{
    dynamic_array<core::string> names(m_ValidKeywords);
    names.insert(names.end(), m_InvalidKeywords.begin(), m_InvalidKeywords.end());
    return names;
}

core::string Material::GetShaderKeywordsString() const
{
    return core::JoinStrings(m_ValidKeywords, " ");
}

void Material::SetKeywordNames(const dynamic_array<core::string>& names)
{
    EnsureBuilt();
    const Shader* const shader = m_Shader;
    ShaderKeywordSet keywords;
    if (shader)
        keywords.BindToSpace(shader->GetKeywordSpace());
    else
        m_ValidKeywords.clear();
    m_InvalidKeywords.clear();
    for (const core::string& name : names)
        if (!shader || !shader->GetKeywordSpace().Enable(name, keywords))
            m_InvalidKeywords.push_back(name);
    SortAndUnique(m_InvalidKeywords);
    if (m_SharedData->unresolvedKeywordNames != m_InvalidKeywords)
        GetWritableSharedData().unresolvedKeywordNames = m_InvalidKeywords;
    if (shader && !(m_SharedData->keywords == keywords))
        SetKeywordState(keywords);
}

void Material::SetShaderKeywordsString(core::string_ref text)
{
    dynamic_array<core::string> names(kMemTempAlloc);
    core::Split(text, ' ', names);
    SetKeywordNames(names);
}

ShaderKeywordSet Material::GetKeywordState() const
{
    EnsureBuilt();
    ShaderKeywordSet keywords = m_SharedData->keywords;
    if (m_SharedData->shader)
        keywords.SetSpace(&m_SharedData->shader->GetKeywordSpace());
    return keywords;
}

void Material::SetKeywordState(const ShaderKeywordSet& keywords)
{
    EnsureBuilt();
    SharedMaterialData& data = GetWritableSharedData();
    data.keywords = keywords;
    if (data.shader)
        data.keywords.ResizeToSpace(data.shader->GetKeywordSpace());
    RefreshValidKeywords();
}

void Material::CopyKeywordsFromMaterial(const Material& source)
{
    if (const Shader* const shader = source.GetShader())
        for (const core::string& name : shader->GetKeywordSpace().GetNames())
            DisableKeyword(name);
    for (const core::string& name : source.GetShaderKeywords())
        EnableKeyword(name);
    ValidateKeywords();
}
