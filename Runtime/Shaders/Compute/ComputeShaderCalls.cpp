/*
 * Connects the script class ComputeShader with the native one: a binding pairs a script method's
 * name with code that gets the native shader as its first argument. Where the native method does
 * as it is, it is bound directly; elsewhere small functions check arguments, pick a texture's ID
 * or drop a result that scripts don't get. Wrong textures and unknown kernel names come back
 * through the `exception` pointer, while wrong kernels for buffers and dispatches only reach the
 * log. Values, bindings and keywords stay in the shader, so nothing is remembered here between
 * calls.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Shaders/Compute/ComputeShader.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Keywords/ScriptingKeywords.h"

// Must stay a macro for a literal: the compiler joins it with the literal that follows, so SHADER
// "SetInt" is one string. A constant variable could not be joined like that.
#define SHADER "QuarnEngine.ComputeShader::"

namespace
{
// Only makes the exception; the caller has to store it. The count is cast because "%d" reads an
// int.
ScriptingExceptionPtr CreateKernelException(const ComputeShader& self, int32_t kernel)
{
    return CreateIndexOutOfRangeException("Invalid kernelIndex (%d) passed, must be non-negative less than %d.", kernel,
                                          int(self.GetKernelCount()));
}

int32_t FindKernel(ComputeShader& self, const core::string& name, ScriptingExceptionPtr* exception)
{
    const int32_t kernel = self.FindKernel(FastPropertyName(name.c_str()));
    // The shader has already written its own error to the log, so an unknown name gives both that
    // and the exception. The script method's result is still -1.
    if (kernel < 0)
        *exception = CreateArgumentException("Kernel '%s' not found.", name.c_str());
    return kernel;
}

void GetKernelThreadGroupSizes(ComputeShader& self, int32_t kernel, uint32_t& x, uint32_t& y, uint32_t& z,
                               ScriptingExceptionPtr* exception)
{
    ComputeThreadGroupSize size;
    // The cast covers both ends with one comparison: -1 becomes 4294967295, which is above any
    // count. A kernel that exists but has no variant for the present keywords passes this check
    // and raises no exception.
    if (uint32_t(kernel) >= self.GetKernelCount())
        *exception = CreateKernelException(self, kernel);
    else
        self.GetKernelThreadGroupSizes(kernel, size);
    x = size.x;
    y = size.y;
    z = size.z;
}

// --- Values ---

template <class T, ComputeValue::Type kType>
void BindArray(const char* setArray)
{
    // The shader gets plain bytes and learns the element type only from `kType`, so `T` and
    // `kType` must agree. The size is that of the whole span: three floats arrive as 12 bytes.
    BindInternalCall(setArray, [](ComputeShader& self, FastPropertyName name, std::span<const T> values)
                     { self.SetValue(name, kType, values.data(), values.size_bytes()); });
}
// Binds the single value and the array of one type together, so that both reach SetValue with the
// same `kType`. The single value is passed as an array of one.
template <class T, ComputeValue::Type kType>
void BindStruct(const char* set, const char* setArray)
{
    BindInternalCall(set, [](ComputeShader& self, FastPropertyName name, const T& value)
                     { self.SetValue(name, kType, &value, sizeof(value)); });
    BindArray<T, kType>(setArray);
}

// --- Textures and buffers ---

void SetTexture(ComputeShader& self, int32_t kernel, FastPropertyName name, const Texture& texture, TextureID id,
                int32_t mip, ScriptingExceptionPtr* exception)
{
    const int32_t mipCount = texture.GetMipmapCount();
    // With 4 levels, mips 0 to 3 pass. For 4 or -1 the exception is set, yet the texture is still
    // bound, with mip 0; without that choice the cast to uint8_t would turn -1 into 255. When the
    // kernel is wrong as well, its exception replaces the one about the mip.
    const bool hasMip = mip >= 0 && mip < mipCount;
    if (!hasMip)
        *exception = CreateIndexOutOfRangeException(
            "Attempting to bind MIP %d of Texture ID %d as an UAV, but the texture only has %d MIP levels!", mip,
            int(id), mipCount);
    // Shaders may write to the texture: isNotForWriting is left out.
    if (!self.SetTexture(kernel, name, {id, texture.GetDimension(), uint8_t(hasMip ? mip : 0)}))
        *exception = CreateKernelException(self, kernel);
}

// Takes the texture that the global property holds at this moment. The kernel gets its ID and
// dimension, not a link to the property, so giving the global another texture later doesn't change
// the kernel's binding.
void SetTextureFromGlobal(ComputeShader& self, int32_t kernel, FastPropertyName name, FastPropertyName global,
                          ScriptingExceptionPtr* exception)
{
    const ShaderProperty property = GetGlobalShaderProperties().sheet.FindProperty(global, kShaderPropTexture);
    // Checked before the cast below, which reads through `property.data`. The message can only
    // give the number, since the name comes in as an index.
    if (!property)
    {
        *exception = CreateArgumentException("Texture for property id %d not found.", int(global.index));
        return;
    }
    // The cast holds because FindProperty was asked for kShaderPropTexture and nothing else.
    const TexturePropertyBinding& texture = static_cast<const TexturePropertyValue*>(property.data)->binding;
    if (!self.SetTexture(kernel, name, {texture.textureID, texture.dimension}))
        *exception = CreateKernelException(self, kernel);
}

void SetOwnTexture(ComputeShader& self, int32_t kernel, FastPropertyName name, Required<Texture, "texture"> texture,
                   int32_t mip, ScriptingExceptionPtr* exception)
{
    // A render texture has to be created before its ID is read in the call below. Textures of
    // other kinds fail the cast and go on as they are.
    if (auto* const target = dynamic_object_cast<RenderTexture>(&*texture))
        target->Create();
    SetTexture(self, kernel, name, *texture, texture->GetTextureID(), mip, exception);
}

void SetRenderTexture(ComputeShader& self, int32_t kernel, FastPropertyName name,
                      Required<RenderTexture, "texture"> texture, int32_t mip, RenderTextureSubElement element,
                      ScriptingExceptionPtr* exception)
{
    texture->Create();
    // The ID depends on the element asked for, so it can differ from the texture's own, while mip
    // count and dimension still come from the texture. When there is no ID for the element,
    // nothing is bound and the kernel keeps what it had.
    if (const TextureID id = texture->GetTextureIDForElement(element); id != kNoTextureID)
        SetTexture(self, kernel, name, *texture, id, mip, exception);
}

void BindResources()
{
    BindInternalCall<&SetOwnTexture>(SHADER "SetTexture");
    BindInternalCall<&SetRenderTexture>(SHADER "SetRenderTexture");
    BindInternalCall<&SetTextureFromGlobal>(SHADER "SetTextureFromGlobal");

    using Buffer = Required<GraphicsBuffer, "buffer">;
    // Scripts have two names for one native function, as both kinds of buffer are a GraphicsBuffer
    // here. The result of SetBuffer is dropped: a wrong kernel is told in the log, not by an
    // exception.
    for (const char* name : {SHADER "Internal_SetBuffer", SHADER "Internal_SetGraphicsBuffer"})
        BindInternalCall(name, [](ComputeShader& self, int32_t kernel, FastPropertyName property, Buffer buffer)
                         { self.SetBuffer(kernel, property, buffer->GetBufferID()); });
    // No kernel is passed, because a constant buffer takes the place of values, and those are
    // shared by the kernels.
    for (const char* name : {SHADER "SetConstantComputeBuffer", SHADER "SetConstantGraphicsBuffer"})
        BindInternalCall(
            name, [](ComputeShader& self, FastPropertyName property, Buffer buffer, int32_t offset, int32_t size)
            { self.SetConstantBuffer(property, buffer->GetBufferID(), uint32_t(offset), uint32_t(size)); });
    // `globals` is left out, so the values that everybody has fill in what the shader lacks. The
    // same goes for Dispatch below.
    for (const char* name : {SHADER "Internal_DispatchIndirect", SHADER "Internal_DispatchIndirectGraphicsBuffer"})
        BindInternalCall(name,
                         [](ComputeShader& self, int32_t kernel, Required<GraphicsBuffer, "argsBuffer"> arguments,
                            uint32_t offset) { self.DispatchIndirect(kernel, arguments->GetBufferID(), offset); });
}

// --- Keywords ---

uint32_t GetIndex(const ComputeShader& self, const ScriptingLocalKeyword& keyword)
{
    // Turns a script's keyword into an index for this shader's own space. The four calls for local
    // keywords go through here, so they agree on which space counts.
    return GetLocalKeywordIndex(keyword, &self.GetKeywordSpace());
}

dynamic_array<core::string> GetShaderKeywords(ComputeShader& self)
{
    dynamic_array<core::string> names;
    // The names come as references, so each is copied into a string that the returned array keeps.
    for (const core::string_ref name : self.GetKeywords().GetNames(self.GetKeywordSpace(), ShaderKeywordSet::kSorted))
        names.emplace_back(name);
    return names;
}

void BindKeywords()
{
    // Hands out the address of a member of the shader, so the script's copy is good only as long
    // as the shader lives.
    BindInternalCall(SHADER "get_keywordSpace_Injected",
                     [](ComputeShader& self, ScriptingKeywordSpace& space) { space.space = &self.GetKeywordSpace(); });
    // Two objects work together in these calls: the space knows which keywords exist, and the set
    // holds those that are on. Only the set changes, and later dispatches choose their programs by
    // it.
    BindInternalCall(SHADER "EnableKeyword", [](ComputeShader& self, core::string_ref name)
                     { self.GetKeywordSpace().Enable(name, self.GetKeywords()); });
    BindInternalCall(SHADER "DisableKeyword", [](ComputeShader& self, core::string_ref name)
                     { self.GetKeywordSpace().Disable(name, self.GetKeywords()); });
    BindInternalCall(SHADER "IsKeywordEnabled", [](ComputeShader& self, core::string_ref name)
                     { return self.GetKeywordSpace().IsEnabled(name, self.GetKeywords()); });
    BindInternalCall(SHADER "EnableLocalKeyword_Injected", [](ComputeShader& self, const ScriptingLocalKeyword& keyword)
                     { self.GetKeywordSpace().Enable(GetIndex(self, keyword), self.GetKeywords()); });
    BindInternalCall(SHADER "DisableLocalKeyword_Injected",
                     [](ComputeShader& self, const ScriptingLocalKeyword& keyword)
                     { self.GetKeywordSpace().Disable(GetIndex(self, keyword), self.GetKeywords()); });
    BindInternalCall(SHADER "SetLocalKeyword_Injected",
                     [](ComputeShader& self, const ScriptingLocalKeyword& keyword, bool enabled)
                     { self.GetKeywordSpace().Set(GetIndex(self, keyword), enabled, self.GetKeywords()); });
    BindInternalCall(SHADER "IsLocalKeywordEnabled_Injected",
                     [](ComputeShader& self, const ScriptingLocalKeyword& keyword)
                     { return self.GetKeywordSpace().IsEnabled(GetIndex(self, keyword), self.GetKeywords()); });
    BindInternalCall<&GetShaderKeywords>(SHADER "GetShaderKeywords");
    BindInternalCall(SHADER "SetShaderKeywords", [](ComputeShader& self, const dynamic_array<core::string>& names)
                     { self.GetKeywords().FromNames(self.GetKeywordSpace(), names); });
    BindInternalCall(SHADER "GetEnabledKeywords", [](ComputeShader& self)
                     { return LocalKeywordsToScripting(self.GetKeywords(), self.GetKeywordSpace()); });
    // Assigns a whole new set, so a keyword that isn't in the span is off afterwards. An empty
    // span turns off everything.
    BindInternalCall(SHADER "SetEnabledKeywords",
                     [](ComputeShader& self, std::span<const ScriptingLocalKeyword> keywords)
                     { self.GetKeywords() = ScriptingToLocalKeywords(keywords, self.GetKeywordSpace()); });
}

// Constructing this static object is what hands over the registration. A new script method needs a
// line in this function or in a helper that it calls, under the exact name.
const CoreInternalCalls s_Calls(
    []
    {
        // This is the function above, which adds the exception, and not the shader's method of
        // that name.
        BindInternalCall<&FindKernel>(SHADER "FindKernel");
        BindInternalCall<&ComputeShader::HasKernel>(SHADER "HasKernel");
        BindInternalCall<&GetKernelThreadGroupSizes>(SHADER "GetKernelThreadGroupSizes");
        BindInternalCall<&ComputeShader::IsSupported>(SHADER "IsSupported");
        // Needs a lambda because a pointer to a method doesn't carry default arguments: `globals`
        // would become a fifth parameter. It also drops the result.
        BindInternalCall(SHADER "Dispatch", [](ComputeShader& self, int32_t kernel, int32_t x, int32_t y, int32_t z)
                         { self.Dispatch(kernel, x, y, z); });
        BindInternalCall<&ComputeShader::SetFloat>(SHADER "SetFloat");
        BindInternalCall<&ComputeShader::SetInt>(SHADER "SetInt");
        BindStruct<Vector4f, ComputeValue::kVector>(SHADER "SetVector_Injected", SHADER "SetVectorArray");
        BindStruct<Matrix4x4f, ComputeValue::kMatrix>(SHADER "SetMatrix_Injected", SHADER "SetMatrixArray");
        BindArray<float, ComputeValue::kFloat>(SHADER "SetFloatArray");
        BindArray<int32_t, ComputeValue::kInt>(SHADER "SetIntArray");
        BindResources();
        BindKeywords();
    });
} // namespace
