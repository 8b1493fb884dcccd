#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/ImmediatePass.h"
#include "Runtime/Shaders/Keywords/ScriptingKeywords.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderPropertyCalls.h"

#define MATERIAL "QuarnEngine.Material::"

namespace
{
// Life

void Attach(ScriptingObjectPtr wrapper, Material* material)
{
    if (material)
        AttachManagedWrapper(wrapper, material);
}

void CreateWithString(ScriptingObjectPtr wrapper)
{
    LogError("Trying to create a material from string - this is no longer supported.");
    if (Shader* const shader = Shader::GetErrorShader())
        Attach(wrapper, Material::CreateMaterial(*shader, 0));
}

void CopyPropertiesFromMaterial(Material& self, Material* source)
{
    if (source)
        self.CopyPropertiesFromMaterial(*source);
    else
        LogError("Trying to copy properties from null material.");
}

void CopyMatchingPropertiesFromMaterial(Material& self, Material* source)
{
    if (source)
        self.CopyMatchingPropertiesFromMaterial(*source);
    else
        LogError("Trying to copy properties from null material.");
}

void LerpProperties(Material& self, Material* start, Material* end, float t, ScriptingExceptionPtr* exception)
{
    if (start && end)
        self.Lerp(*start, *end, t);
    else
        *exception = CreateNullReferenceExceptionFormat("Material has not been assigned");
}

void BindLife()
{
    BindInternalCall(MATERIAL "CreateWithShader", [](ScriptingObjectPtr wrapper, Required<Shader, "shader"> shader)
                     { Attach(wrapper, Material::CreateMaterial(*shader, 0)); });
    BindInternalCall(MATERIAL "CreateWithMaterial", [](ScriptingObjectPtr wrapper, Required<Material, "source"> source)
                     { Attach(wrapper, Material::CreateMaterialCopy(*source, 0)); });
    BindInternalCall<&CreateWithString>(MATERIAL "CreateWithString");
    BindInternalCall<&Material::GetDefaultMaterial>(MATERIAL "GetDefaultMaterial");
    BindInternalCall<&Material::GetDefaultParticleMaterial>(MATERIAL "GetDefaultParticleMaterial");
    BindInternalCall<&Material::GetDefaultLineMaterial>(MATERIAL "GetDefaultLineMaterial");
    BindProperty<&Material::GetShader, &Material::SetShader>("QuarnEngine.Material", "shader");

    BindInternalCall<&CopyPropertiesFromMaterial>(MATERIAL "CopyPropertiesFromMaterial");
    BindInternalCall<&CopyMatchingPropertiesFromMaterial>(MATERIAL "CopyMatchingPropertiesFromMaterial");
    BindInternalCall<&LerpProperties>(MATERIAL "Lerp");
    BindInternalCall<&Material::ComputeCRC>(MATERIAL "ComputeCRC");
}

// --- Values ---

struct MaterialValues
{
    using Self = Required<Material>;
    static const ShaderPropertySheet& Read(const Self& self) { return self->GetProperties(); }
    static void SetArray(const Self& self, FastPropertyName name, ShaderPropertyType type, const void* data,
                         uint32_t count)
    {
        self->SetArray(name, type, data, count);
    }
};

void BindValues()
{
    BindInternalCall<&Material::SetInt>(MATERIAL "SetIntImpl");
    BindInternalCall<&Material::SetFloat>(MATERIAL "SetFloatImpl");
    BindInternalCall<&Material::SetColor>(MATERIAL "SetColorImpl_Injected");
    BindInternalCall<&Material::SetMatrix>(MATERIAL "SetMatrixImpl_Injected");
    BindInternalCall<&Material::GetInt>(MATERIAL "GetIntImpl");
    BindInternalCall<&Material::GetFloat>(MATERIAL "GetFloatImpl");
    BindInternalCall<&Material::GetColor>(MATERIAL "GetColorImpl_Injected");
    BindInternalCall<&Material::GetMatrix>(MATERIAL "GetMatrixImpl_Injected");

    BindInternalCall(MATERIAL "HasProperty",
                     [](Material& self, FastPropertyName name) { return self.HasProperty(name); });
    BindInternalCall<&Material::GetFirstPropertyNameByAttribute>(MATERIAL "GetFirstPropertyNameIdByAttribute");
#define BIND_HAS(kind, type) BindHasProperty<MaterialValues, type>(MATERIAL "Has" #kind "Impl")
    BIND_HAS(Float, kShaderPropFloat);
    BIND_HAS(Int, kShaderPropInt);
    BIND_HAS(Vector, kShaderPropVector);
    BIND_HAS(Matrix, kShaderPropMatrix);
    BIND_HAS(Texture, kShaderPropTexture);
    BIND_HAS(ConstantBuffer, kShaderPropConstantBuffer);
    BIND_HAS(Buffer, kShaderPropBuffer);
#undef BIND_HAS
#define BIND_ARRAY(T, Stored, kind, type)                                                                              \
    BindPropertyArray<MaterialValues, T, Stored, type>(                                                                \
        MATERIAL "Set" #kind "ArrayImpl", MATERIAL "Get" #kind "ArrayImpl", MATERIAL "Get" #kind "ArrayCountImpl",     \
        MATERIAL "Extract" #kind "ArrayImpl")
    BIND_ARRAY(float, float, Float, kShaderPropFloat);
    BIND_ARRAY(Vector4f, Vector4f, Vector, kShaderPropVector);
    BIND_ARRAY(ColorRGBAf, Vector4f, Color, kShaderPropVector);
    BIND_ARRAY(Matrix4x4f, Matrix4x4f, Matrix, kShaderPropMatrix);
#undef BIND_ARRAY
}

void BindResources()
{
    BindInternalCall(MATERIAL "SetTextureImpl",
                     [](Material& self, FastPropertyName name, Texture* texture) { self.SetTexture(name, texture); });
    BindInternalCall(MATERIAL "SetRenderTextureImpl",
                     [](Material& self, FastPropertyName name, RenderTexture* texture, RenderTextureSubElement element)
                     { self.SetRenderTexture(name, texture, element); });
    BindInternalCall<&Material::GetTexture>(MATERIAL "GetTextureImpl");
    BindInternalCall<&Material::GetTextureScaleAndOffset>(MATERIAL "GetTextureScaleAndOffsetImpl_Injected");
    BindInternalCall<&Material::SetTextureOffset>(MATERIAL "SetTextureOffsetImpl_Injected");
    BindInternalCall<&Material::SetTextureScale>(MATERIAL "SetTextureScaleImpl_Injected");
    for (const char* name : {MATERIAL "SetBufferImpl", MATERIAL "SetGraphicsBufferImpl"})
        BindInternalCall(name, [](Material& self, FastPropertyName property, Held<GraphicsBuffer> buffer)
                         { self.SetGraphicsBuffer(property, buffer); });
    for (const char* name : {MATERIAL "SetConstantBufferImpl", MATERIAL "SetConstantGraphicsBufferImpl"})
        BindInternalCall(name,
                         [](Material& self, FastPropertyName property, Held<GraphicsBuffer> buffer, int32_t offset,
                            int32_t size) { self.SetConstantGraphicsBuffer(property, buffer, offset, size); });
    BindInternalCall(MATERIAL "GetBufferImpl_Injected",
                     [](Material& self, FastPropertyName name, GfxBufferID& out) { out = self.GetBuffer(name); });
    BindInternalCall(MATERIAL "GetConstantBufferImpl_Injected",
                     [](Material& self, FastPropertyName name, GfxBufferID& out)
                     { out = self.GetConstantBuffer(name); });

    BindInternalCall<&Material::GetPropertyNames>(MATERIAL "GetPropertyNamesImpl");
    constexpr auto getTextureNames = [](const Material& self)
    {
        dynamic_array<core::string> names(kMemTempAlloc);
        for (const FastPropertyName name : self.GetTexturePropertyNames())
            names.emplace_back(name.GetName());
        return names;
    };
    constexpr auto getTextureIDs = [](const Material& self)
    {
        dynamic_array<int32_t> ids(kMemTempAlloc);
        for (const FastPropertyName name : self.GetTexturePropertyNames())
            ids.push_back(name.index);
        return ids;
    };
    BindInternalCall(MATERIAL "GetTexturePropertyNames",
                     [](Material& self) { return decltype(getTextureNames)()(self); });
    BindInternalCall(MATERIAL "GetTexturePropertyNameIDs",
                     [](Material& self) { return decltype(getTextureIDs)()(self); });
    BindInternalCall(MATERIAL "GetTexturePropertyNamesInternal",
                     [](Material& self, ListResults<core::string, "outNames"> out)
                     { out.Fill(decltype(getTextureNames)()(self)); });
    BindInternalCall(MATERIAL "GetTexturePropertyNameIDsInternal",
                     [](Material& self, ListResults<int32_t, "outNames"> out)
                     { out.Fill(decltype(getTextureIDs)()(self)); });
}

// --- Keywords ---

uint32_t GetIndex(const Material& self, const ScriptingLocalKeyword& keyword)
{
    const Shader* const shader = self.GetShader();
    return GetLocalKeywordIndex(keyword, shader ? &shader->GetKeywordSpace() : nullptr);
}

ScriptingArrayPtr GetEnabledKeywords(Material& self)
{
    const Shader* const shader = self.GetShader();
    if (shader)
        return LocalKeywordsToScripting(self.GetKeywordState(), shader->GetKeywordSpace());
    static const LocalKeywordSpace s_None(kMemShader); // the state still has the last shader's
    return LocalKeywordsToScripting(ShaderKeywordSet(s_None), s_None);
}

void SetEnabledKeywords(Material& self, std::span<const ScriptingLocalKeyword> keywords)
{
    if (const Shader* const shader = self.GetShader())
        self.SetKeywordState(ScriptingToLocalKeywords(keywords, shader->GetKeywordSpace()));
}

void BindKeywords()
{
    BindInternalCall<&Material::EnableKeyword>(MATERIAL "EnableKeyword");
    BindInternalCall<&Material::DisableKeyword>(MATERIAL "DisableKeyword");
    BindInternalCall<&Material::IsKeywordEnabled>(MATERIAL "IsKeywordEnabled");
    BindInternalCall(MATERIAL "EnableLocalKeyword_Injected", [](Material& self, const ScriptingLocalKeyword& keyword)
                     { self.SetLocalKeyword(GetIndex(self, keyword), true); });
    BindInternalCall(MATERIAL "DisableLocalKeyword_Injected", [](Material& self, const ScriptingLocalKeyword& keyword)
                     { self.SetLocalKeyword(GetIndex(self, keyword), false); });
    BindInternalCall(MATERIAL "SetLocalKeyword_Injected",
                     [](Material& self, const ScriptingLocalKeyword& keyword, bool enabled)
                     { self.SetLocalKeyword(GetIndex(self, keyword), enabled); });
    BindInternalCall(MATERIAL "IsLocalKeywordEnabled_Injected", [](Material& self, const ScriptingLocalKeyword& keyword)
                     { return self.IsLocalKeywordEnabled(GetIndex(self, keyword)); });
    BindInternalCall<&GetEnabledKeywords>(MATERIAL "GetEnabledKeywords");
    BindInternalCall<&SetEnabledKeywords>(MATERIAL "SetEnabledKeywords");
    BindInternalCall<&Material::GetShaderKeywords>(MATERIAL "GetShaderKeywords");
    BindInternalCall(MATERIAL "SetShaderKeywords",
                     [](Material& self, const dynamic_array<core::string>& names) { self.SetShaderKeywords(names); });
}

// --- Passes ---

/// The script's next draws use the pass.
bool SetPass(Material& self, int32_t pass)
{
    Shader* const shader = self.GetShader();
    const int32_t count = shader ? shader->GetPassCount() : 0;
    if (pass < 0 || pass >= count)
    {
        LogError("Trying to access pass %d, but material '%s' subshader (0) has only %d valid passes.", pass,
                 self.GetName(), count);
        return false;
    }
    const uint32_t flags = shader->GetRuntimeShader()->GetActiveSubShader().GetPass(uint32_t(pass)).GetFlags();
    if ((flags & ShaderPass::kSoftVegetation) != 0 && !GetQualitySettings().GetCurrent().softVegetation)
        return false;
    GetImmediatePass() = {shader->GetInstanceID(), self.SetPass(pass)};
    return GetImmediatePass().channels != ImmediatePass::kNone;
}

void BindPasses()
{
    constexpr const char* kClass = "QuarnEngine.Material";
    BindProperty<&Material::GetPassCount>(kClass, "passCount");
    BindInternalCall<&SetPass>(MATERIAL "SetPass");
    BindInternalCall<&Material::GetPassName>(MATERIAL "GetPassName");
    BindInternalCall<&Material::FindPass>(MATERIAL "FindPass");
    BindInternalCall(MATERIAL "SetShaderPassEnabled", [](Material& self, core::string_ref lightMode, bool enabled)
                     { self.SetShaderPassEnabled(GetShaderTagID(lightMode), enabled); });
    BindInternalCall(MATERIAL "GetShaderPassEnabled", [](Material& self, core::string_ref lightMode)
                     { return self.GetShaderPassEnabled(GetShaderTagID(lightMode)); });
    BindInternalCall<&Material::SetOverrideTag>(MATERIAL "SetOverrideTag");
    BindInternalCall(MATERIAL "GetTagImpl",
                     [](Material& self, core::string_ref tag, bool activeSubShaderOnly, core::string_ref missing)
                     { return self.GetTag(tag, activeSubShaderOnly, missing); });

    BindProperty<&Material::GetActualRenderQueue, &Material::SetCustomRenderQueue>(kClass, "renderQueue");
    BindProperty<&Material::GetCustomRenderQueue>(kClass, "rawRenderQueue");
    BindProperty<&Material::GetLightmapFlags, &Material::SetLightmapFlags>(kClass, "globalIlluminationFlags");
    BindProperty<&Material::GetDoubleSidedGI, &Material::SetDoubleSidedGI>(kClass, "doubleSidedGI");
    BindProperty<&Material::GetEnableInstancingVariants, &Material::SetEnableInstancingVariants>(kClass,
                                                                                                 "enableInstancing");
}

const CoreInternalCalls s_Calls(
    []
    {
        BindLife();
        BindValues();
        BindResources();
        BindKeywords();
        BindPasses();
    });
} // namespace
