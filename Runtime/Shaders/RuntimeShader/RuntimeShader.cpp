#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"

#include "Runtime/Shaders/ShaderPropertySheet.h"

#include <algorithm>

SubShader::~SubShader()
{
    for (const PassEntry& entry : m_Passes)
        entry.pass->Release();
}

int32_t SubShader::FindPass(int32_t lightModeTag) const
{
    const auto found = std::find_if(m_LightModes.begin(), m_LightModes.end(),
                                    [=](const LightModeEntry& entry) { return entry.tag == lightModeTag; });
    return found == m_LightModes.end() ? -1 : found->pass;
}

RuntimeShader::RuntimeShader(MemLabelId label)
    : m_SubShaders(label)
    , m_StateProperties(label)
    , m_KeywordRemaps(label)
    , m_DefaultProperties(NewWithLabel<ShaderPropertySheet>(label, label))
    , m_Label(label)
{
    std::fill(std::begin(m_SubShaderOfPath), std::end(m_SubShaderOfPath), -1);
    m_SubShaders.push_back(NewWithLabel<SubShader>(label, label));
}

RuntimeShader::~RuntimeShader()
{
    for (SubShader* subShader : m_SubShaders)
        DeleteWithLabel(subShader, m_Label);
    m_DefaultProperties->Release();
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
    for (const SubShader* subShader : m_SubShaders)
        if (subShader->GetTags().Contains(tag))
            return subShader->GetTags().Get(tag);
    return 0;
}

void RuntimeShader::PrepareStateObjects(uint32_t, const PropertyValueSources&) {}
