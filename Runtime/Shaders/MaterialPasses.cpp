#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Camera/RenderNodes/BatchRendererGroupChangeRegistry.h"
#include "Runtime/Graphics/DestroyedTextures.h"
#include "Runtime/Graphics/ResizedTextures.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/RuntimeShader/ShaderPass.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"

// --- Drawing with a pass ---

uint32_t ApplyShaderPassWithKeywords(const SharedMaterialData& material, GlobalShaderProperties& globalProperties,
                                     Shader& shader, ShaderPass& pass, int32_t subShader, int32_t passIndex,
                                     const RenderStateOverride* stateOverride, GrabPassRecordMap* grabRecords,
                                     ShaderVariants* outVariants)
{
    const LocalKeywordSpace& space = shader.GetKeywordSpace();
    ShaderKeywordSet keywords(space, kMemTempAlloc);
    const bool isForeign = material.shader != &shader;
    if (isForeign && globalProperties.remapsMaterialKeywords)
    {
        ShaderKeywordSet own(space, kMemTempAlloc);
        if (material.shader)
            for (const uint32_t keyword : material.keywords)
                space.Enable(material.shader->GetKeywordSpace().GetNames()[keyword], own);
        for (const core::string& name : material.unresolvedKeywordNames)
            space.Enable(name, own);
        space.CombineWithGlobalState(globalProperties.keywords, own, keywords);
    }
    else if (shader.IsSupported())
        // Keywords of another shader are other numbers.
        space.CombineWithGlobalState(globalProperties.keywords,
                                     isForeign ? ShaderKeywordSet(space, kMemTempAlloc) : material.keywords, keywords);
    return pass.ApplyPass({.properties = *material.properties,
                           .globalProperties = globalProperties,
                           .keywords = keywords,
                           .stateKey = material.stateKey,
                           .shader = &shader,
                           .subShaderIndex = subShader,
                           .passIndex = passIndex,
                           .stateOverride = stateOverride,
                           .grabRecords = grabRecords,
                           .outVariants = outVariants});
}

uint32_t Material::SetPass(int32_t pass)
{
    return SetPass(pass, GetGlobalShaderProperties(), -1);
}

uint32_t Material::SetPass(int32_t pass, GlobalShaderProperties& globalProperties, int32_t subShader)
{
    Shader* const shader = GetShader();
    return shader ? SetPassWithShader(*shader, pass, globalProperties, subShader) : kCannotBeSet;
}

uint32_t Material::SetPassWithShader(Shader& shader, int32_t passIndex, GlobalShaderProperties& globalProperties,
                                     int32_t subShaderIndex)
{
    RuntimeShader* const runtime = shader.GetRuntimeShader();
    if (!runtime)
        return kCannotBeSet;
    if (subShaderIndex < 0)
        subShaderIndex = runtime->GetActiveSubShaderIndex();
    if (subShaderIndex >= int32_t(runtime->GetSubShaderCount()))
        return kCannotBeSet;
    const SubShader& subShader = runtime->GetSubShader(uint32_t(subShaderIndex));
    if (passIndex < 0 || passIndex >= int32_t(subShader.GetPassCount()))
        return kCannotBeSet;
    ForgetDestroyedTextures();
    UpdateTexelSizesInMaterials();
    EnsureBuilt();
    UpdateHashesIfNeeded();
    return ApplyShaderPassWithKeywords(*m_SharedData, globalProperties, shader, subShader.GetPass(uint32_t(passIndex)),
                                       subShaderIndex, passIndex);
}

// --- Names ---

int32_t Material::GetPassCount() const
{
    const Shader* const shader = GetShader();
    return shader ? int32_t(shader->GetPassCount()) : 0;
}

core::string Material::GetPassName(int32_t pass) const
{
    const Shader* const shader = GetShader();
    if (!shader || !shader->GetRuntimeShader())
    {
        LogError("Trying to access pass %d, but material '%s' has no shader.", pass, GetName());
        return core::string();
    }
    if (pass < 0 || pass >= GetPassCount())
    {
        LogError("Trying to access pass %d, but material '%s' has only %d passes.", pass, GetName(), GetPassCount());
        return core::string();
    }
    return shader->GetRuntimeShader()->GetActiveSubShader().GetPass(uint32_t(pass)).GetName();
}

int32_t Material::FindPass(core::string_ref name) const
{
    const Shader* const shader = GetShader();
    if (!shader || !shader->GetRuntimeShader())
    {
        LogError("Trying to find pass %s, but material '%s' has no shader.", core::string(name).c_str(), GetName());
        return -1;
    }
    for (int32_t pass = 0; pass < GetPassCount(); ++pass)
        if (shader->GetRuntimeShader()->GetActiveSubShader().GetPass(uint32_t(pass)).HasName(name))
            return pass;
    return -1;
}

void Material::SetShaderPassEnabled(int32_t lightModeTag, bool enabled)
{
    if (GetShaderPassEnabled(lightModeTag) == enabled)
        return;
    dynamic_array<int32_t>& disabled = GetWritableSharedData().disabledPassTags;
    if (enabled)
        erase(disabled, lightModeTag);
    else
        disabled.push_back(lightModeTag);
    ReportObjectChanged(this);
}

bool Material::GetShaderPassEnabled(int32_t lightModeTag) const
{
    return m_SharedData->IsPassEnabled(lightModeTag);
}

// --- Tags ---

int32_t Material::GetTagValueID(int32_t tag, bool activeSubShaderOnly) const
{
    if (const int32_t own = m_SharedData->overrideTags.Get(tag); own > 0)
        return own;
    const Shader* const shader = m_Shader;
    return shader && shader->GetRuntimeShader() ? shader->GetRuntimeShader()->GetTagValue(tag, activeSubShaderOnly) : 0;
}

core::string Material::GetTag(core::string_ref name, bool activeSubShaderOnly, core::string_ref missing) const
{
    const int32_t value = GetTagValueID(GetShaderTagID(name), activeSubShaderOnly);
    return value > 0 ? GetShaderTagName(value) : core::string(missing);
}

void Material::SetOverrideTag(core::string_ref name, core::string_ref value)
{
    SetOverrideTagByID(GetShaderTagID(name), GetShaderTagID(value));
}

void Material::SetOverrideTagByID(int32_t tag, int32_t value)
{
    if (tag == kShaderTagLightMode)
    {
        LogWarning("Overriding LightMode tag has no effect");
        return;
    }
    ShaderTagMap& tags = GetWritableSharedData().overrideTags;
    if (value > 0)
        tags.Set(tag, value);
    else
        tags.Remove(tag);
}

// --- Settings ---

int32_t Material::GetActualRenderQueue() const
{
    if (m_CustomRenderQueue >= 0)
        return m_CustomRenderQueue;
    const Shader* const shader = GetShader();
    return shader && shader->GetRuntimeShader() ? shader->GetRuntimeShader()->GetRenderQueue() : kRenderQueueGeometry;
}

/// Returns whether it was another one.
template <class T>
static bool SetAndReport(Object& material, T& member, T value)
{
    if (member == value)
        return false;
    member = value;
    ReportObjectChanged(&material);
    return true;
}

void Material::SetCustomRenderQueue(int32_t queue)
{
    if (SetAndReport(*this, m_CustomRenderQueue, queue))
        GetBatchRendererGroupChangeRegistry().NotifyChanged(kRenderResourceMaterial, GetInstanceID());
}

void Material::SetLightmapFlags(uint32_t flags)
{
    SetAndReport(*this, m_LightmapFlags, flags);
}

void Material::SetDoubleSidedGI(bool isDoubleSided)
{
    SetAndReport(*this, m_DoubleSidedGI, isDoubleSided);
}

void Material::SetEnableInstancingVariants(bool enable)
{
    if (m_EnableInstancingVariants == enable)
        return;
    GetWritableSharedData().usesInstancing = enable;
    SetAndReport(*this, m_EnableInstancingVariants, enable);
}
