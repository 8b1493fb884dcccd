#pragma once

#include "Runtime/Shaders/Batching/ShaderBatching.h"
#include "Runtime/Shaders/RuntimeShader/ShaderPass.h"

class RuntimeShader;
struct SerializedSubShader;

/// The ways of rendering that a subshader can serve. These are the bits of SubShader::GetRenderPaths.
enum RenderPathGroup
{
    kPathGroupVertexLit,
    kPathGroupVertexLM,
    kPathGroupForward,
    kPathGroupUnused,
    kPathGroupDeferred,
    kPathGroupMotionVectors,
    kPathGroupCount
};

/// The passes with which a shader draws an object, for one kind of device, level of detail or render pipeline.
/// A RuntimeShader owns it.
class SubShader
{
public:
    /// A pass, and how its own shader's keywords are found from those of the shader that has it here.
    struct PassEntry
    {
        ShaderPass* pass;
        int32_t keywordRemap = -1; ///< among the RuntimeShader's; -1: the keywords are the same
    };

    explicit SubShader(MemLabelId label) : m_Passes(label), m_LightModes(label), m_Tags(label), m_PendingUses(label) {}
    /// Copies the passes and tags. The ways of rendering must be found out again.
    SubShader(const SubShader& source);
    ~SubShader();

    uint32_t GetPassCount() const { return uint32_t(m_Passes.size()); }
    ShaderPass& GetPass(uint32_t index) const { return *m_Passes[index].pass; }
    const dynamic_array<PassEntry>& GetPasses() const { return m_Passes; }
    /// The first one whose "LightMode" is that tag; -1 when there is none.
    int32_t FindPass(int32_t lightModeTag) const;

    const ShaderTagMap& GetTags() const { return m_Tags; }
    int32_t GetLOD() const { return m_LOD; }
    /// -1 stands for the shader's.
    int32_t GetRenderQueue() const { return m_RenderQueue; }

    // The ways of rendering that its passes support.
    uint32_t GetRenderPaths() const { return m_RenderPaths; }
    bool HasForwardAdd() const { return m_HasForwardAdd; }
    bool IsForwardBaseOnlyDirectional() const { return m_IsForwardBaseOnlyDirectional; }
    bool HasForwardAddShadows() const { return m_HasForwardAddShadows; }
    bool HasScreenShadows() const { return m_HasScreenShadows; }
    bool IsVertexLitOrForward() const { return m_IsVertexLitOrForward; }
    bool CastsShadows() const { return m_CastsShadows; }
    /// Returns -1 when it has none of its own.
    int32_t GetShadowCasterPass() const { return m_ShadowCasterPass; }

    const SubShaderBatching& GetBatching() const { return m_Batching; }
    void SetBatching(SubShaderBatching batching) { m_Batching = std::move(batching); }

private:
    friend class RuntimeShader;

    struct LightModeEntry
    {
        int32_t tag;
        int32_t pass;
    };
    /// A pass of another shader, which is looked up when all are there.
    struct PendingUse
    {
        uint32_t storedPass;
        uint32_t position; ///< among our passes
    };

    void CreatePasses(const SerializedSubShader& source, Shader& owner);
    /// Returns false when a pass of another shader cannot be found.
    bool Finish(const SerializedSubShader& source, Shader& owner, RuntimeShader& runtimeShader);
    void BuildLightModeLookup();
    void RemovePass(uint32_t index);
    /// Returns false when what is left cannot be drawn with.
    bool RemoveUnsupportedPasses(const char* shaderName);
    void UpdateRenderPathInfo(const Shader* shader);

    dynamic_array<PassEntry> m_Passes; ///< holds a reference on each
    dynamic_array<LightModeEntry> m_LightModes;
    ShaderTagMap m_Tags;
    int32_t m_LOD = 0;
    int32_t m_RenderQueue = -1;
    uint32_t m_RenderPaths = 0; ///< a bit for each RenderPathGroup
    bool m_HasForwardAdd = false;
    bool m_IsForwardBaseOnlyDirectional = false;
    bool m_HasForwardAddShadows = false;
    bool m_HasScreenShadows = false;
    bool m_IsVertexLitOrForward = false;
    bool m_CastsShadows = true;
    int32_t m_ShadowCasterPass = -1;
    dynamic_array<PendingUse> m_PendingUses;
    SubShaderBatching m_Batching;
};
