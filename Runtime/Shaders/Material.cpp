#include "Runtime/Shaders/Material.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/VertexChannelLayout.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderPropertySheet.h"

Material::Material(MemLabelId label, ObjectCreationMode mode)
    : NamedObject(label, mode), m_Properties(NewWithLabel<ShaderPropertySheet>(kMemMaterial, kMemMaterial))
{
}

Material::~Material()
{
    m_Properties->Release();
}

Material* Material::CreateMaterial(Shader& shader, uint32_t hideFlags)
{
    Material* material = NewWithLabel<Material>(kMemMaterial, kMemMaterial, kCreateObjectDefault);
    material->AllocateAndAssignInstanceID();
    material->SetHideFlags(hideFlags);
    material->SetName(shader.GetName());
    return material;
}

void Material::SetTexture(FastPropertyName name, const Texture* texture)
{
    m_Properties->SetTexture(name, texture);
}

void Material::SetColor(FastPropertyName name, const ColorRGBAf& color)
{
    m_Properties->SetVector(name, {color.r, color.g, color.b, color.a});
}

uint32_t Material::SetPass(int32_t) const
{
    GetGfxDevice()->SetShaderPropertiesCopied(*m_Properties);
    return 1 << kChannelPosition | 1 << kChannelColor | 1 << kChannelTexCoord0;
}
