#include "Runtime/Shaders/Material.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/VertexChannelLayout.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Keywords/LocalKeywordSpace.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <algorithm>

Material::Material(MemLabelId label, ObjectCreationMode mode)
    : NamedObject(label, mode), m_SharedData(NewWithLabel<SharedMaterialData>(kMemMaterial, kMemMaterial))
{
}

Material::~Material()
{
    m_SharedData->Release();
}

Material* Material::CreateMaterial(Shader& shader, uint32_t hideFlags)
{
    Material* material = NewWithLabel<Material>(kMemMaterial, kMemMaterial, kCreateObjectDefault);
    material->AllocateAndAssignInstanceID();
    material->SetHideFlags(hideFlags);
    material->SetName(shader.GetName());
    material->SetShader(&shader);
    return material;
}

void Material::SetShader(Shader* shader)
{
    m_Shader = shader;
    SharedMaterialData& data = GetWritableSharedData();
    data.shader = shader;
    if (shader)
        data.keywords.BindToSpace(shader->GetKeywordSpace());
}

SharedMaterialData* Material::AcquireSharedMaterialData()
{
    m_SharedData->AddRef();
    return m_SharedData;
}

SharedMaterialData* Material::AcquireSharedMaterialDataIfReady()
{
    return AcquireSharedMaterialData();
}

SharedMaterialData& Material::GetWritableSharedData()
{
    if (m_SharedData->GetRefCount() != 1)
    {
        SharedMaterialData* copy = NewWithLabel<SharedMaterialData>(kMemMaterial, *m_SharedData);
        m_SharedData->Release();
        m_SharedData = copy;
    }
    return *m_SharedData;
}

void Material::SetFloat(FastPropertyName name, float value)
{
    GetWritableSharedData().properties->SetFloat(name, value);
}

void Material::SetInt(FastPropertyName name, int32_t value)
{
    GetWritableSharedData().properties->SetInt(name, value);
}

void Material::SetColor(FastPropertyName name, const ColorRGBAf& color)
{
    SetVector(name, {color.r, color.g, color.b, color.a});
}

void Material::SetVector(FastPropertyName name, const Vector4f& value)
{
    GetWritableSharedData().properties->SetVector(name, value);
}

void Material::SetMatrix(FastPropertyName name, const Matrix4x4f& value)
{
    GetWritableSharedData().properties->SetMatrix(name, value);
}

void Material::SetTexture(FastPropertyName name, const Texture* texture)
{
    GetWritableSharedData().properties->SetTexture(name, texture);
}

template <class T>
static T GetProperty(const SharedMaterialData& data, FastPropertyName name, ShaderPropertyType type)
{
    uint32_t count = 0;
    const void* value = data.properties->Find(name, type, count);
    return value ? *static_cast<const T*>(value) : T();
}

float Material::GetFloat(FastPropertyName name) const
{
    return GetProperty<float>(*m_SharedData, name, kShaderPropFloat);
}

int32_t Material::GetInt(FastPropertyName name) const
{
    return GetProperty<int32_t>(*m_SharedData, name, kShaderPropInt);
}

ColorRGBAf Material::GetColor(FastPropertyName name) const
{
    const Vector4f value = GetProperty<Vector4f>(*m_SharedData, name, kShaderPropVector);
    return {value.x, value.y, value.z, value.w};
}

bool Material::HasProperty(FastPropertyName name) const
{
    uint32_t count = 0;
    for (uint32_t type = 0; type < kShaderPropTypeCount; ++type)
        if (m_SharedData->properties->Find(name, ShaderPropertyType(type), count))
            return true;
    return false;
}

void Material::EnableKeyword(core::string_ref name)
{
    if (m_Shader)
        m_Shader->GetKeywordSpace().Enable(name, GetWritableSharedData().keywords);
}

void Material::DisableKeyword(core::string_ref name)
{
    if (m_Shader)
        m_Shader->GetKeywordSpace().Disable(name, GetWritableSharedData().keywords);
}

bool Material::IsKeywordEnabled(core::string_ref name) const
{
    return m_Shader && m_Shader->GetKeywordSpace().IsEnabled(name, m_SharedData->keywords);
}

uint32_t Material::SetPass(int32_t)
{
    GetGfxDevice()->SetShaderPropertiesCopied(*m_SharedData->properties);
    return 1 << kChannelPosition | 1 << kChannelColor | 1 << kChannelTexCoord0;
}

uint32_t Material::SetPass(int32_t pass, GlobalShaderProperties&, int32_t)
{
    return SetPass(pass);
}

int32_t Material::FindPass(core::string_ref) const
{
    return -1;
}

int32_t Material::GetPassCount() const
{
    const RuntimeShader* shader = m_Shader ? m_Shader->GetRuntimeShader() : nullptr;
    return shader ? int32_t(shader->GetActiveSubShader().GetPassCount()) : 0;
}

void Material::SetShaderPassEnabled(int32_t lightModeTag, bool enabled)
{
    dynamic_array<int32_t>& disabled = GetWritableSharedData().disabledPassTags;
    erase_if(disabled, [lightModeTag](int32_t tag) { return tag == lightModeTag; });
    if (!enabled)
        disabled.push_back(lightModeTag);
}

bool Material::GetShaderPassEnabled(int32_t lightModeTag) const
{
    const dynamic_array<int32_t>& disabled = m_SharedData->disabledPassTags;
    return std::find(disabled.begin(), disabled.end(), lightModeTag) == disabled.end();
}

int32_t Material::GetTagValueID(int32_t tag, bool activeSubShaderOnly) const
{
    if (const int32_t value = m_SharedData->overrideTags.Get(tag); value > 0)
        return value;
    const RuntimeShader* shader = m_Shader ? m_Shader->GetRuntimeShader() : nullptr;
    return shader ? shader->GetTagValue(tag, activeSubShaderOnly) : 0;
}

void Material::SetOverrideTag(core::string_ref name, core::string_ref value)
{
    GetWritableSharedData().overrideTags.Set(GetShaderTagID(name), GetShaderTagID(value));
}

int32_t Material::GetActualRenderQueue() const
{
    if (m_CustomRenderQueue >= 0)
        return m_CustomRenderQueue;
    const RuntimeShader* shader = m_Shader ? m_Shader->GetRuntimeShader() : nullptr;
    return shader ? shader->GetRenderQueue() : 2000;
}

void Material::SetEnableInstancingVariants(bool enable)
{
    m_EnableInstancingVariants = enable;
    GetWritableSharedData().usesInstancing = enable;
}
