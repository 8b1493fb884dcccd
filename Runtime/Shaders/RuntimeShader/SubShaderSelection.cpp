/*
 * Filters the subshaders by level of detail and pipeline, then picks from the rest the active one,
 * the shadow caster and one for each render path. The picks are indices into m_SubShaders, where a
 * lower index is preferred. UpdateSubShaderSelection refreshes the render path info of the
 * subshaders first, because the picks read it. Queue, projector and batching settings follow from
 * the active subshader and so come last.
 */
#include "Runtime/Core/StringSplit.h"
#include "Runtime/Shaders/RuntimeShader/RenderQueue.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>

// Chooses the subshader for each purpose. The choice follows from the subshaders' tags, the level of detail and the
// global render pipeline, and is worked out again when one of them changes.

void RuntimeShader::SetMaximumLOD(int32_t maximum, const Shader* owner)
{
    if (maximum == m_MaximumLOD)
        return;
    m_MaximumLOD = maximum;
    UpdateSubShaderSelection(owner);
}

void RuntimeShader::CollectUsableSubShaders(dynamic_array<int32_t>& out) const
{
    // A maximum of -1 on the shader hands the decision to the global one.
    const int32_t maximumLOD = m_MaximumLOD == -1 ? Shader::GetGlobalMaximumLOD() : m_MaximumLOD;
    dynamic_array<core::string_ref> activePipelines(kMemTempAlloc);
    core::SplitToRefs(Shader::GetGlobalRenderPipeline(), ',', activePipelines);

    for (uint32_t i = 0; i < GetSubShaderCount(); ++i)
    {
        const SubShader& subShader = *m_SubShaders[i];
        // A level equal to the maximum still passes: with 200, a subshader of 300 is left out and
        // one of 100 stays.
        if (subShader.GetPassCount() == 0 || subShader.GetLOD() > maximumLOD)
            continue;
        // Without the tag a subshader suits every pipeline. With it, one common name is enough:
        // "Fancy,Plain" matches "Other,Plain". The comparison is case-sensitive.
        if (subShader.GetTags().Contains(kShaderTagRenderPipeline))
        {
            // The split parts refer into this string, so it has to stay alive until the search is
            // done.
            const core::string tag = GetShaderTagName(subShader.GetTags().Get(kShaderTagRenderPipeline));
            dynamic_array<core::string_ref> pipelines(kMemTempAlloc);
            core::SplitToRefs(tag, ',', pipelines);
            if (std::find_first_of(pipelines.begin(), pipelines.end(), activePipelines.begin(),
                                   activePipelines.end()) == pipelines.end())
                continue;
        }
        out.push_back(int32_t(i));
    }
}

void RuntimeShader::UpdateSubShaderSelection(const Shader* owner)
{
    m_IsAnyVertexLitOrForward = false;
    for (SubShader* subShader : m_SubShaders)
    {
        subShader->UpdateRenderPathInfo(owner);
        m_IsAnyVertexLitOrForward |= subShader->IsVertexLitOrForward();
    }

    dynamic_array<int32_t> usable(kMemTempAlloc);
    CollectUsableSubShaders(usable);
    // Index 0 is the fallback when nothing is usable, which is a valid index as long as there are
    // subshaders at all.
    m_ActiveSubShader = usable.empty() ? 0 : usable[0];
    const auto hasShadowCaster = [this](int32_t i)
    { return m_SubShaders[i]->CastsShadows() && m_SubShaders[i]->GetShadowCasterPass() != -1; };
    // Searched apart from the active subshader, so shadows may come from a different one.
    const auto caster = std::find_if(usable.begin(), usable.end(), hasShadowCaster);
    m_ShadowCasterSubShader = caster == usable.end() ? -1 : *caster;
    // Groups are settled in enum order, since a later one looks at the results of those before it.
    for (int path = 0; path < kPathGroupCount; ++path)
    {
        const auto serves = [&](int32_t i) { return (m_SubShaders[i]->GetRenderPaths() >> path & 1) != 0; };
        const auto found = std::find_if(usable.begin(), usable.end(), serves);
        m_SubShaderOfPath[path] = found == usable.end() ? -1 : *found;
        // The author has put the simpler ways to render first: they go before the better ones of later subshaders.
        const auto isEarlier = [&](int32_t i) { return i != -1 && i < m_SubShaderOfPath[path]; };
        // If vertex lighting is served by subshader 2 and forward by 3, forward is dropped to -1.
        // If forward is served by 1, it stays.
        if (path >= kPathGroupForward && std::any_of(m_SubShaderOfPath, m_SubShaderOfPath + path, isEarlier))
            m_SubShaderOfPath[path] = -1;
    }

    // There is no active subshader to read tags from, so the settings below keep their values.
    if (m_SubShaders.empty())
        return;
    const ShaderTagMap& tags = GetActiveSubShader().GetTags();
    m_RenderQueue = GetRenderQueueFromTags(tags, kRenderQueueGeometry, owner);
    m_IgnoresProjectors = tags.Get(kShaderTagIgnoreProjector) == kShaderTagTrue;
    const int32_t disableBatching = tags.Get(kShaderTagDisableBatching);
    m_DisableBatching = disableBatching == kShaderTagTrue        ? kBatchingDisabled
                        : disableBatching == kShaderTagLodFading ? kBatchingDisabledWhileFading
                                                                 : kBatchingAllowed;
}

int32_t RuntimeShader::GetSubShaderRenderQueue(uint32_t index) const
{
    const int32_t queue = m_SubShaders[index]->GetRenderQueue();
    return queue == -1 ? m_RenderQueue : queue;
}

int32_t RuntimeShader::GetTagValue(int32_t tag, bool activeSubShaderOnly) const
{
    if (activeSubShaderOnly)
        return GetActiveSubShader().GetTags().Get(tag);
    // Looks through the subshaders in order, including those that the selection has left out. A
    // result of 0 also stands for a tag that none of them has.
    for (const SubShader* subShader : m_SubShaders)
        if (subShader->GetTags().Contains(tag))
            return subShader->GetTags().Get(tag);
    return 0;
}
