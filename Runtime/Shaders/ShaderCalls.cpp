/*
 * Ties the methods and properties of the scripting class QuarnEngine.Shader to native code.
 * s_Calls hands over one function, which runs the Bind functions group by group. The helpers for a
 * single shader read its RuntimeShader or its declared properties, and answer wrong indices with
 * fallback values. Global keywords and values are shared by all shaders: they lie in what
 * GetGlobalShaderProperties returns, except for the built-in vectors and matrices that the device
 * holds itself. The setter and the getter of such a value therefore have to choose the same place.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/TextureAssets.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Player/BuiltinResourceManager.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Keywords/ScriptingKeywords.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Serialize/SerializedShader.h"
#include "Runtime/Shaders/Serialize/ShaderBlobStore.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/Variants/ShaderWarmup.h"

#include <algorithm>
#include <cstring>

// A macro rather than a constant, because the compiler joins neighboring string literals: SHADER
// "TagToID" becomes "QuarnEngine.Shader::TagToID". It works only in front of a literal.
#define SHADER "QuarnEngine.Shader::"

namespace
{
// Subshaders, passes, tags. What is not there has no tags.

const SubShader* GetSubShader(const Shader& shader, int32_t index)
{
    // Null while there are no graphics, so the helpers below have an answer for that case too.
    const RuntimeShader* runtime = shader.GetRuntimeShader();
    // The cast lets one comparison refuse both kinds of wrong index: -1 becomes 4294967295, which
    // is above any real count.
    return runtime && uint32_t(index) < runtime->GetSubShaderCount() ? &runtime->GetSubShader(index) : nullptr;
}

// Gives 0 alike for a missing subshader and a missing pass, so scripts can't tell these from each
// other. The pass index is checked by the same cast as in GetSubShader, and only once the
// subshader is known to exist.
int32_t FindPassTagValue(const Shader& shader, int32_t subShader, int32_t pass, int32_t tag)
{
    const SubShader* found = GetSubShader(shader, subShader);
    return found && uint32_t(pass) < found->GetPassCount() ? found->GetPass(pass).GetTags().Get(tag) : 0;
}

int32_t GetRenderQueue(Shader& self)
{
    const RuntimeShader* runtime = self.GetRuntimeShader();
    return runtime ? runtime->GetRenderQueue() : 0;
}

// Without a runtime form nothing speaks against batching, so the answer is that it is allowed.
RuntimeShader::DisableBatching GetDisableBatching(Shader& self)
{
    const RuntimeShader* runtime = self.GetRuntimeShader();
    return runtime ? runtime->GetDisableBatching() : RuntimeShader::kBatchingAllowed;
}

uint32_t GetSubshaderCount(Shader& self)
{
    const RuntimeShader* runtime = self.GetRuntimeShader();
    return runtime ? runtime->GetSubShaderCount() : 0;
}

// Answers -1 for a subshader that isn't there, so that it differs from one with 0 passes.
// GetSubshaderCount needs no such value, since 0 is already true when there is no runtime form.
int32_t GetPassCountInSubshader(Shader& self, int32_t subShader)
{
    const SubShader* found = GetSubShader(self, subShader);
    return found ? int32_t(found->GetPassCount()) : -1;
}

int32_t FindSubshaderTagValue(Shader& self, int32_t subShader, int32_t tag)
{
    const SubShader* found = GetSubShader(self, subShader);
    return found ? found->GetTags().Get(tag) : 0;
}

void BindStructure()
{
    // The first two are bound with a getter alone; the properties after them have a setter as
    // well.
    BindProperty<&Shader::IsSupported>("QuarnEngine.Shader", "isSupported");
    BindProperty<&Shader::GetPassCount>("QuarnEngine.Shader", "passCount");
    BindProperty<&Shader::GetMaximumLOD, &Shader::SetMaximumLOD>("QuarnEngine.Shader", "maximumLOD");
    BindProperty<&Shader::GetGlobalMaximumLOD, &Shader::SetGlobalMaximumLOD>("QuarnEngine.Shader", "globalMaximumLOD");
    BindProperty<&Shader::GetGlobalRenderPipeline, &Shader::SetGlobalRenderPipeline>("QuarnEngine.Shader",
                                                                                     "globalRenderPipeline");
    BindProperty<&ShaderBlobStore::GetMaximumChunksOverride, &ShaderBlobStore::SetMaximumChunksOverride>(
        "QuarnEngine.Shader", "maximumChunksOverride");
    BindInternalCall<&GetRenderQueue>(SHADER "get_renderQueue");
    BindInternalCall<&GetDisableBatching>(SHADER "get_disableBatching");
    BindInternalCall<&GetSubshaderCount>(SHADER "get_subshaderCount");
    BindInternalCall<&GetPassCountInSubshader>(SHADER "GetPassCountInSubshader");
    // The active subshader is asked for at each call rather than kept, as it can change with the
    // maximum level of detail.
    BindInternalCall(SHADER "Internal_FindPassTagValue", [](Shader& self, int32_t pass, int32_t tag)
                     { return FindPassTagValue(self, self.GetActiveSubShaderIndex(), pass, tag); });
    BindInternalCall(SHADER "Internal_FindPassTagValueInSubShader",
                     [](Shader& self, int32_t subShader, int32_t pass, int32_t tag)
                     { return FindPassTagValue(self, subShader, pass, tag); });
    BindInternalCall<&FindSubshaderTagValue>(SHADER "Internal_FindSubshaderTagValue");
    // The tag calls above take numbers. Scripts get the number for a tag's name from TagToID, and
    // IDToTag leads back to the name.
    BindInternalCall<&GetShaderTagID>(SHADER "TagToID");
    BindInternalCall<&GetShaderTagName>(SHADER "IDToTag");
    BindInternalCall<&Shader::GetDependency>(SHADER "GetDependency");
    // Asks the built-in resources directly and does not go through ShaderNameRegistry::FindShader.
    BindInternalCall(SHADER "FindBuiltin",
                     [](core::string_ref name) { return GetBuiltinResourceManager().GetResource<Shader>(name); });
    BindInternalCall<&WarmupAllShaders>(SHADER "WarmupAllShaders");
}

// The declared properties.

using TheShader = Required<Shader, "shader">;

/// Returns an empty property for a number that none has.
const SerializedProperty& GetProperty(const Shader& shader, int32_t index)
{
    // It is static because the function returns a reference: a local object would be gone before
    // the caller reads it. One empty property serves all wrong indices, and it is const so that no
    // caller can change it for the others.
    static const SerializedProperty s_None;
    return uint32_t(index) < shader.GetPropertyCount() ? shader.GetPropertyInfo(index) : s_None;
}

// Binds a call that returns one member of SerializedProperty, chosen at compile time by a pointer
// to that member. BindField<&SerializedProperty::m_Flags>, for example, makes a call that takes a
// shader and an index and returns the flags. As kField is a template argument, the lambda needs no
// capture.
template <auto kField>
void BindField(const char* name)
{
    // The lambda names no return type, so it returns a copy of the member and no reference into
    // the shader.
    BindInternalCall(name, [](TheShader shader, int32_t index) { return GetProperty(*shader, index).*kField; });
}

int32_t GetPropertyDefaultIntValue(TheShader shader, int32_t index)
{
    // Default values are kept as floats, but an integer property has its bits in the first of
    // them. The bits are copied, not converted: if the float there were 1.0, the result would be
    // 1065353216 and not 1. memcpy does this without reading a float through an int pointer, which
    // the language forbids.
    int32_t value;
    memcpy(&value, GetProperty(*shader, index).m_DefValue, sizeof(value));
    return value;
}

Vector4f GetPropertyDefaultValue(TheShader shader, int32_t index)
{
    const float* value = GetProperty(*shader, index).m_DefValue;
    return Vector4f(value[0], value[1], value[2], value[3]);
}

// The result tells whether the property belongs to a stack. When it doesn't, stackName keeps what
// the caller had in it, while layer is written in both cases.
bool FindTextureStack(Required<Shader, "s"> shader, int32_t index, ScriptingStringPtr& stackName, int32_t& layer)
{
    // Starts at 0 because it is copied to layer even when no stack is found.
    uint32_t found = 0;
    const FastPropertyName property(GetProperty(*shader, index).m_Name.c_str());
    const TextureStackInfo* stack = shader->GetTextureStacks().FindStackOfProperty(property, found);
    if (stack)
        StoreScriptingReference(&stackName, scripting_string_new(stack->name.GetName()));
    layer = int32_t(found);
    return stack != nullptr;
}

void BindDeclaredProperties()
{
    BindInternalCall<&Shader::GetPropertyCount>(SHADER "GetPropertyCount");
    BindInternalCall<&Shader::FindPropertyIndex>(SHADER "FindPropertyIndex");
    BindField<&SerializedProperty::m_Name>(SHADER "GetPropertyName");
    BindField<&SerializedProperty::m_Description>(SHADER "GetPropertyDescription");
    BindField<&SerializedProperty::m_Attributes>(SHADER "GetPropertyAttributes");
    BindField<&SerializedProperty::m_Type>(SHADER "GetPropertyType");
    BindField<&SerializedProperty::m_Flags>(SHADER "GetPropertyFlags");
    // Can't use BindField, because the number is no member of the property: it is made from the
    // name.
    BindInternalCall(SHADER "GetPropertyNameId", [](TheShader shader, int32_t index)
                     { return PropertyNameToID(GetProperty(*shader, index).m_Name.c_str()); });
    BindInternalCall<&GetPropertyDefaultIntValue>(SHADER "GetPropertyDefaultIntValue");
    BindInternalCall<&GetPropertyDefaultValue>(SHADER "GetPropertyDefaultValue_Injected");
    BindInternalCall(SHADER "GetPropertyTextureDimension",
                     [](TheShader shader, int32_t index) { return GetProperty(*shader, index).m_DefTexture.m_TexDim; });
    BindInternalCall(SHADER "GetPropertyTextureDefaultName", [](TheShader shader, int32_t index)
                     { return GetProperty(*shader, index).m_DefTexture.m_DefaultName; });
    BindInternalCall<&FindTextureStack>(SHADER "FindTextureStackImpl");
}

// Global keywords.

GlobalKeywordState& GetGlobalKeywords()
{
    // These are the keywords that are on. Which keywords exist, and their numbers, is the business
    // of GetGlobalKeywordSpace, so most calls below need both.
    return GetGlobalShaderProperties().keywords;
}

// Makes an array of script structs from keyword numbers, in the order given. For the numbers 2 and
// 5 it has two elements: names[2] with index 2, and names[5] with index 5. Each number has to be
// one that the global keyword space has given out, since it is used as an index into the names.
ScriptingArrayPtr KeywordsToScripting(const dynamic_array<uint32_t>& keywords)
{
    // Copied once, before the loop, so that every element is named from the same list.
    const dynamic_array<core::string> names = GetGlobalKeywordSpace().CopyNames();
    const ScriptingArrayPtr array = scripting_array_new(GetCoreScriptingClasses().GlobalKeyword, keywords.size());
    auto* element = GetScriptingArrayElements<ScriptingGlobalKeyword>(array);
    for (const uint32_t keyword : keywords)
    {
        StoreScriptingReference(&element->name, scripting_string_new(names[keyword]));
        // The number goes along with the name, so that the "Fast" calls can find the keyword again
        // without a search by name.
        element->index = keyword;
        ++element;
    }
    return array;
}

ScriptingArrayPtr GetEnabledGlobalKeywords()
{
    dynamic_array<uint32_t> keywords(kMemTempAlloc);
    for (const uint32_t keyword : GetGlobalKeywords())
        keywords.push_back(keyword);
    return KeywordsToScripting(keywords);
}

ScriptingArrayPtr GetAllGlobalKeywords()
{
    dynamic_array<uint32_t> keywords(kMemTempAlloc);
    // Relies on the numbers running from 0 to the count without gaps.
    for (uint32_t keyword = 0; keyword < GetGlobalKeywordSpace().GetKeywordCount(); ++keyword)
        keywords.push_back(keyword);
    return KeywordsToScripting(keywords);
}

void EnableKeyword(core::string_ref name)
{
    GlobalKeywordSpace& space = GetGlobalKeywordSpace();
    // Turning on works by number, so the name has to get one first, and a new keyword is made if
    // there is none of that name. The two steps use the same state.
    space.EnableKeyword(space.FindOrCreateAndNotify(name, &GetGlobalKeywords()), GetGlobalKeywords());
}

void BindGlobalKeywords()
{
    BindInternalCall<&EnableKeyword>(SHADER "EnableKeyword");
    BindInternalCall(SHADER "DisableKeyword",
                     [](core::string_ref name) { GetGlobalKeywordSpace().DisableKeyword(name, GetGlobalKeywords()); });
    BindInternalCall(SHADER "IsKeywordEnabled", [](core::string_ref name)
                     { return GetGlobalKeywordSpace().IsKeywordEnabled(name, GetGlobalKeywords()); });
    // The "Fast" calls take the number from the script's struct and leave its name alone. The
    // number must come from this keyword space.
    BindInternalCall(SHADER "EnableKeywordFast_Injected", [](const ScriptingGlobalKeyword& keyword)
                     { GetGlobalKeywordSpace().EnableKeyword(keyword.index, GetGlobalKeywords()); });
    BindInternalCall(SHADER "DisableKeywordFast_Injected", [](const ScriptingGlobalKeyword& keyword)
                     { GetGlobalKeywordSpace().DisableKeyword(keyword.index, GetGlobalKeywords()); });
    BindInternalCall(SHADER "SetKeywordFast_Injected", [](const ScriptingGlobalKeyword& keyword, bool enabled)
                     { GetGlobalKeywordSpace().SetKeyword(keyword.index, enabled, GetGlobalKeywords()); });
    BindInternalCall(SHADER "IsKeywordEnabledFast_Injected", [](const ScriptingGlobalKeyword& keyword)
                     { return GetGlobalKeywordSpace().IsKeywordEnabled(keyword.index, GetGlobalKeywords()); });
    BindInternalCall<&GetEnabledGlobalKeywords>(SHADER "GetEnabledGlobalKeywords");
    BindInternalCall<&GetAllGlobalKeywords>(SHADER "GetAllGlobalKeywords");
    // The script gets a pointer to the keyword space inside the shader, not a copy. It is good
    // only as long as the shader lives.
    BindInternalCall(SHADER "get_keywordSpace_Injected",
                     [](Shader& self) { return ScriptingKeywordSpace{&self.GetKeywordSpace()}; });
}

// Global properties. Those that the engine itself sets lie in the device.

ShaderPropertySheet& GetSheet()
{
    return GetGlobalShaderProperties().sheet;
}

// Whether the device holds the vector. The order of the tests matters, as the index says something
// only for a built-in name. The second test keeps the index within the device's array; built-in
// vectors beyond it go to the sheet like ordinary ones.
bool IsDeviceVector(FastPropertyName name)
{
    return name.IsBuiltinVector() && name.GetBuiltinIndex() < kShaderVecCount;
}

bool IsDeviceMatrix(FastPropertyName name)
{
    return name.IsBuiltinMatrix() && name.GetBuiltinIndex() < kShaderMatCount;
}

// Uses the same test as GetGlobalVector. If the two differed, a value would be written to one
// place and looked for in another.
void SetGlobalVector(FastPropertyName name, const Vector4f& value)
{
    if (IsDeviceVector(name))
        GetGfxDevice()->GetBuiltinParams().SetVector(BuiltinShaderVector(name.GetBuiltinIndex()), value);
    else
        GetSheet().SetVector(name, value);
}

Vector4f GetGlobalVector(FastPropertyName name)
{
    // Reads the array without a further check, since IsDeviceVector has compared the index with
    // kShaderVecCount.
    if (IsDeviceVector(name))
        return GetGfxDevice()->GetBuiltinParams().vectors[name.GetBuiltinIndex()];
    const ShaderProperty property = GetSheet().FindProperty(name, kShaderPropVector);
    return property ? property.GetVector() : Vector4f(0, 0, 0, 0);
}

void SetGlobalMatrix(FastPropertyName name, const Matrix4x4f& value)
{
    if (IsDeviceMatrix(name))
        GetGfxDevice()->GetBuiltinParams().SetMatrix(BuiltinShaderMatrix(name.GetBuiltinIndex()), value);
    else
        GetSheet().SetMatrix(name, value);
}

Matrix4x4f GetGlobalMatrix(FastPropertyName name)
{
    if (IsDeviceMatrix(name))
        return GetGfxDevice()->GetBuiltinParams().matrices[name.GetBuiltinIndex()];
    const ShaderProperty property = GetSheet().FindProperty(name, kShaderPropMatrix);
    // A matrix that was never set reads as identity, whereas vectors and numbers read as zero. The
    // cast is right only because the search above asked for a matrix.
    return property ? *static_cast<const Matrix4x4f*>(property.data) : Matrix4x4f::identity;
}

int32_t GetGlobalInt(FastPropertyName name)
{
    const ShaderProperty property = GetSheet().FindProperty(name, kShaderPropInt);
    return property ? *static_cast<const int32_t*>(property.data) : 0;
}

float GetGlobalFloat(FastPropertyName name)
{
    const ShaderProperty property = GetSheet().FindProperty(name, kShaderPropFloat);
    return property ? property.GetFloat() : 0.0F;
}

void BindGlobalValues()
{
    // Takes a pointer so that a null string from a script can be told apart and gets kNone. The
    // test has to come before c_str().
    BindInternalCall(SHADER "PropertyToID", [](const core::string* name)
                     { return name ? PropertyNameToID(name->c_str()) : FastPropertyName::kNone; });
    BindInternalCall(SHADER "SetGlobalIntImpl",
                     [](FastPropertyName name, int32_t value) { GetSheet().SetInt(name, value); });
    BindInternalCall<&GetGlobalInt>(SHADER "GetGlobalIntImpl");
    BindInternalCall(SHADER "SetGlobalFloatImpl",
                     [](FastPropertyName name, float value) { GetSheet().SetFloat(name, value); });
    BindInternalCall<&GetGlobalFloat>(SHADER "GetGlobalFloatImpl");
    BindInternalCall<&SetGlobalVector>(SHADER "SetGlobalVectorImpl_Injected");
    BindInternalCall<&GetGlobalVector>(SHADER "GetGlobalVectorImpl_Injected");
    BindInternalCall<&SetGlobalMatrix>(SHADER "SetGlobalMatrixImpl_Injected");
    BindInternalCall<&GetGlobalMatrix>(SHADER "GetGlobalMatrixImpl_Injected");
}

void BindGlobalResources()
{
    BindInternalCall(SHADER "SetGlobalTextureImpl",
                     [](FastPropertyName name, Texture* texture)
                     {
                         RememberTextureAsset(texture);
                         GetSheet().SetTexture(name, texture);
                     });
    BindInternalCall(SHADER "SetGlobalRenderTextureImpl",
                     [](FastPropertyName name, RenderTexture* texture, RenderTextureSubElement element)
                     { GetSheet().SetRenderTexture(name, texture, element); });
    BindInternalCall(SHADER "GetGlobalTextureImpl",
                     [](FastPropertyName name)
                     {
                         // Has to come before the lookup, because GetTexture reads the very sheet
                         // that this call works on.
                         RestoreUnloadedTextures(GetSheet());
                         return GetSheet().GetTexture(name);
                     });
    // Both script methods pass a GraphicsBuffer, so one body serves the two names. The same goes
    // for the constant buffers below.
    for (const char* name : {SHADER "SetGlobalBufferImpl", SHADER "SetGlobalGraphicsBufferImpl"})
        BindInternalCall(name, [](FastPropertyName property, Held<GraphicsBuffer> buffer)
                         { GetSheet().SetBuffer(property, buffer); });
    for (const char* name : {SHADER "SetGlobalConstantBufferImpl", SHADER "SetGlobalConstantGraphicsBufferImpl"})
        BindInternalCall(name, [](FastPropertyName property, Held<GraphicsBuffer> buffer, int32_t offset, int32_t size)
                         { GetSheet().SetConstantBuffer(property, buffer, offset, size); });
}

// Binds the four calls for global arrays of one element type: set, get, count and extract. kType
// tells the sheet what the elements are and kGetArray is the sheet's getter for them, so both must
// fit T.
template <class T, ShaderPropertyType kType,
          std::span<const T> (ShaderPropertySheet::*kGetArray)(FastPropertyName) const>
void BindGlobalArray(const char* set, const char* get, const char* count, const char* extract)
{
    BindInternalCall(set,
                     [](FastPropertyName name, std::span<const T> values, int32_t valueCount)
                     {
                         // The script's count may be less than the array, but never more is read
                         // than there is. With 8 values, a count of 5 uses 5, 12 uses 8 and -1
                         // uses none. The max has to come before the cast, or -1 would turn into a
                         // huge number and all 8 would be used.
                         const size_t used = std::min(values.size(), size_t(std::max(valueCount, 0)));
                         GetSheet().SetArray(name, kType, values.data(), uint32_t(used));
                     });
    BindInternalCall(get,
                     [](FastPropertyName name)
                     {
                         const std::span<const T> values = (GetSheet().*kGetArray)(name);
                         return StructArrayToScripting(values.data(), values.size(), GetScriptingClassOf<T>());
                     });
    BindInternalCall(count, [](FastPropertyName name) { return int32_t((GetSheet().*kGetArray)(name).size()); });
    BindInternalCall(extract,
                     [](FastPropertyName name, std::span<T> out)
                     {
                         const std::span<const T> values = (GetSheet().*kGetArray)(name);
                         // Copies as many as both sides have room for. With 10 values and an array
                         // of 4, the first 4 are copied; with 3 values, the fourth element keeps
                         // what it had.
                         std::copy_n(values.data(), std::min(values.size(), out.size()), out.data());
                     });
}

void BindGlobalArrays()
{
// The kind is used as text and as part of a name: Vector gives "SetGlobalVectorArrayImpl" and
// ShaderPropertySheet::GetVectorArray. It must therefore be spelled as the sheet and the scripts
// spell it, which for Vector4f is not the name of the type.
#define BIND_ARRAY(T, kind, type)                                                                                      \
    BindGlobalArray<T, type, &ShaderPropertySheet::Get##kind##Array>(                                                  \
        SHADER "SetGlobal" #kind "ArrayImpl", SHADER "GetGlobal" #kind "ArrayImpl",                                    \
        SHADER "GetGlobal" #kind "ArrayCountImpl", SHADER "ExtractGlobal" #kind "ArrayImpl")
    BIND_ARRAY(float, Float, kShaderPropFloat);
    BIND_ARRAY(Vector4f, Vector, kShaderPropVector);
    BIND_ARRAY(Matrix4x4f, Matrix, kShaderPropMatrix);
#undef BIND_ARRAY
}

// Nothing uses this object by name; constructing it at startup is what passes the function on. A
// new Bind function has to be called from here, or its calls stay unbound.
const CoreInternalCalls s_Calls(
    []
    {
        BindStructure();
        BindDeclaredProperties();
        BindGlobalKeywords();
        BindGlobalValues();
        BindGlobalResources();
        BindGlobalArrays();
    });
} // namespace
