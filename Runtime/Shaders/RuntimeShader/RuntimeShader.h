#pragma once

#include "Runtime/Shaders/Keywords/ShaderKeywordSet.h"
#include "Runtime/Shaders/RuntimeShader/SubShader.h"

/// A shader in the form in which it is drawn with: subshaders with their passes, for this device. Made from the stored
/// form when the shader is loaded.
///
///     const RuntimeShader* runtime = shader->GetRuntimeShader();
///     for (uint32_t pass = 0; pass < runtime->GetActiveSubShader().GetPassCount(); ++pass) ...
///
/// Drawing threads read it. It changes on the main thread, while nothing is drawn.
// Provisional: has a subshader without passes.
class RuntimeShader
{
public:
    explicit RuntimeShader(MemLabelId label);
    RuntimeShader(const RuntimeShader&) = delete;
    ~RuntimeShader();

    uint32_t GetSubShaderCount() const { return uint32_t(m_SubShaders.size()); }
    SubShader& GetSubShader(uint32_t index) const { return *m_SubShaders[index]; }
    int32_t GetActiveSubShaderIndex() const { return m_ActiveSubShader; }
    SubShader& GetActiveSubShader() const { return *m_SubShaders[m_ActiveSubShader]; }
    /// The one for a way of rendering; -1: cannot be drawn that way.
    int32_t GetSubShaderForPath(RenderPathGroup path) const { return m_SubShaderOfPath[path]; }

    int32_t GetRenderQueue() const { return m_RenderQueue; }
    int32_t GetSubShaderRenderQueue(uint32_t index) const;
    bool IgnoresProjectors() const { return m_IgnoresProjectors; }
    bool IsAnyVertexLitOrForward() const { return m_IsAnyVertexLitOrForward; }
    enum DisableBatching
    {
        kBatchingAllowed,
        kBatchingDisabled,
        kBatchingDisabledWhileFading ///< between levels of detail
    };
    DisableBatching GetDisableBatching() const { return m_DisableBatching; }

    /// The value's id, or 0. The active subshader's, or the first that any has.
    int32_t GetTagValue(int32_t tag, bool activeSubShaderOnly) const;

    /// Every declared property with its default value.
    const ShaderPropertySheet& GetDefaultProperties() const { return *m_DefaultProperties; }
    /// Those that decide the fixed-function state of some pass.
    const dynamic_array<FastPropertyName>& GetStateProperties() const { return m_StateProperties; }
    /// Carries keywords of this shader to the shader that a pass was borrowed from.
    const KeywordRemap& GetKeywordRemap(uint32_t index) const { return m_KeywordRemaps[index]; }

    /// Makes the passes ready for a material whose values have this key: see ShaderState.
    void PrepareStateObjects(uint32_t key, const PropertyValueSources& properties);

private:
    dynamic_array<SubShader*> m_SubShaders;
    int32_t m_SubShaderOfPath[kRenderPathCount];
    int32_t m_ActiveSubShader = 0;
    int32_t m_RenderQueue = 2000;
    bool m_IgnoresProjectors = false;
    bool m_IsAnyVertexLitOrForward = false;
    DisableBatching m_DisableBatching = kBatchingAllowed;
    dynamic_array<FastPropertyName> m_StateProperties;
    dynamic_array<KeywordRemap> m_KeywordRemaps;
    ShaderPropertySheet* m_DefaultProperties;
    const MemLabelId m_Label;
};
