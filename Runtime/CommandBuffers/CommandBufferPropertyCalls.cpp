/*
 * Binds script methods of the command buffer to the recording methods of RenderingCommandBuffer.
 * Most of the bound functions just append a command, so their effect comes only when the buffer is
 * executed. Some first check sizes or turn objects, names and keywords into IDs and indices, which
 * therefore reflect the moment of recording, not of execution. The bindings are grouped by subject
 * into one function each, and the static object at the end brings these groups together.
 */
#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Modules/VirtualTexturingModuleInterface.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/Compute/ComputeShader.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Keywords/ScriptingKeywords.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"

// A macro rather than a constant, because adjacent string literals are joined at compile time:
// followed by "SetGlobalFloat" it gives the full name of one script method.
#define COMMAND_BUFFER "QuarnEngine.Rendering.CommandBuffer::"

// Global shader properties, matrices, plug-ins, and features that few devices have.

namespace
{
using Buffer = NativeReceiver<RenderingCommandBuffer>;
using Identifier = const RenderTargetIdentifier&;

// --- Properties ---

template <auto kAdd, class T>
void SetArray(Buffer self, FastPropertyName name, Required<std::span<const T>, "values"> values,
              ScriptingExceptionPtr* exception)
{
    // The exception is only stored for the caller and does not leave the function, so it takes the
    // else to keep an empty array from being recorded.
    if (values.empty())
        *exception = CreateArgumentException("Zero-sized array is not allowed.");
    else
        (*self.*kAdd)(name, values);
}

// The counterpart of SetArray for script lists. An empty list raises no exception here: nothing is
// recorded, and the property keeps the value it has. The recording method is a template argument,
// so that one body serves floats, vectors and matrices while each instance is still a plain
// function that can be bound.
template <auto kAdd, class T>
void SetList(Buffer self, FastPropertyName name, ListResults<T, "values"> values)
{
    if (const std::span<const T> elements = values.GetElements(); !elements.empty())
        (*self.*kAdd)(name, elements);
}

void SetBuffer(Buffer self, FastPropertyName name, Held<GraphicsBuffer> buffer)
{
    // What is recorded is the ID of the graphics buffer, not the script's object.
    self->AddSetGlobalBuffer(name, GetBufferID(buffer));
}

// Takes the buffer before the name, the reverse of SetBuffer. Arguments arrive by position, so
// this order has to match the script method's.
void SetConstantBuffer(Buffer self, Held<GraphicsBuffer> buffer, FastPropertyName name, uint32_t offset, uint32_t size)
{
    self->AddSetGlobalConstantBuffer(GetBufferID(buffer), name, offset, size);
}

void BindProperties()
{
    BindInternalCall(COMMAND_BUFFER "SetGlobalFloat",
                     [](Buffer self, FastPropertyName name, float value) { self->AddSetGlobalFloat(name, value); });
    // Despite its name this records a float, which holds whole numbers exactly only up to 2^24:
    // 16777217 is recorded as 16777216. SetGlobalInteger keeps all 32 bits.
    BindInternalCall(COMMAND_BUFFER "SetGlobalInt", [](Buffer self, FastPropertyName name, int32_t value)
                     { self->AddSetGlobalFloat(name, float(value)); });
    BindInternalCall(COMMAND_BUFFER "SetGlobalInteger",
                     [](Buffer self, FastPropertyName name, int32_t value) { self->AddSetGlobalInt(name, value); });
    // A colour arrives as four floats, just like a vector, so both names share one function. It
    // records the values as they come, without any conversion of colour space.
    for (const char* name : {COMMAND_BUFFER "SetGlobalVector_Injected", COMMAND_BUFFER "SetGlobalColor_Injected"})
        BindInternalCall(name, [](Buffer self, FastPropertyName property, const Vector4f& value)
                         { self->AddSetGlobalVector(property, value); });
    BindInternalCall(COMMAND_BUFFER "SetGlobalMatrix_Injected",
                     [](Buffer self, FastPropertyName name, const Matrix4x4f& value)
                     { self->AddSetGlobalMatrix(name, value); });
    BindInternalCall(COMMAND_BUFFER "SetGlobalTexture_Impl",
                     [](Buffer self, FastPropertyName name, Identifier texture, int32_t element)
                     { self->AddSetGlobalTexture(name, texture, element); });
    // Both names lead to the same function, since either way a Held<GraphicsBuffer> arrives. The
    // same goes for the two names for constant buffers.
    BindInternalCall<&SetBuffer>(COMMAND_BUFFER "SetGlobalBufferInternal");
    BindInternalCall<&SetBuffer>(COMMAND_BUFFER "SetGlobalGraphicsBufferInternal");
    BindInternalCall<&SetConstantBuffer>(COMMAND_BUFFER "SetGlobalConstantBufferInternal");
    BindInternalCall<&SetConstantBuffer>(COMMAND_BUFFER "SetGlobalConstantGraphicsBufferInternal");

    using Commands = RenderingCommandBuffer;
    // The array and the list variant of a type end in the same recording method. They differ only
    // in how the elements arrive and in what happens when there are none.
    BindInternalCall<&SetArray<&Commands::AddSetGlobalFloatArray, float>>(COMMAND_BUFFER "SetGlobalFloatArray");
    BindInternalCall<&SetArray<&Commands::AddSetGlobalVectorArray, Vector4f>>(COMMAND_BUFFER "SetGlobalVectorArray");
    BindInternalCall<&SetArray<&Commands::AddSetGlobalMatrixArray, Matrix4x4f>>(COMMAND_BUFFER "SetGlobalMatrixArray");
    BindInternalCall<&SetList<&Commands::AddSetGlobalFloatArray, float>>(COMMAND_BUFFER "SetGlobalFloatArrayListImpl");
    BindInternalCall<&SetList<&Commands::AddSetGlobalVectorArray, Vector4f>>(COMMAND_BUFFER
                                                                             "SetGlobalVectorArrayListImpl");
    BindInternalCall<&SetList<&Commands::AddSetGlobalMatrixArray, Matrix4x4f>>(COMMAND_BUFFER
                                                                               "SetGlobalMatrixArrayListImpl");
}

// --- Keywords ---

template <bool kEnable>
void SetKeyword(Buffer self, const ScriptingGlobalKeyword& keyword)
{
    // The script's keyword already carries its index, so no lookup by name is needed, unlike in
    // EnableShaderKeyword.
    self->AddSetShaderKeyword(keyword.index, kEnable);
}

// Ignores a null material, and one without a shader, since there is then no keyword space in which
// to find the keyword.
void SetMaterialKeyword(Buffer self, Material* material, const ScriptingLocalKeyword& keyword, bool enable)
{
    const Shader* const shader = material ? material->GetShader() : nullptr;
    // A local keyword's index has a meaning only within one keyword space, so it is looked up in
    // that of the shader which the material has at the time of recording.
    if (shader)
        self->AddSetMaterialKeyword(material, GetLocalKeywordIndex(keyword, &shader->GetKeywordSpace()), enable);
}
// Fixes the flag at compile time for the script methods that have none, so that enabling and
// disabling share the checks of SetMaterialKeyword.
template <bool kEnable>
void SwitchMaterialKeyword(Buffer self, Material* material, const ScriptingLocalKeyword& keyword)
{
    SetMaterialKeyword(self, material, keyword, kEnable);
}

void SetComputeKeyword(Buffer self, ComputeShader* shader, const ScriptingLocalKeyword& keyword, bool enable)
{
    // A compute shader has a keyword space of its own, so a null check on the shader is enough.
    // The command gets the shader's instance ID, whereas the one for materials gets the pointer.
    if (shader)
        self->AddSetComputeKeyword(shader->GetInstanceID(), GetLocalKeywordIndex(keyword, &shader->GetKeywordSpace()),
                                   enable);
}
template <bool kEnable>
void SwitchComputeKeyword(Buffer self, ComputeShader* shader, const ScriptingLocalKeyword& keyword)
{
    SetComputeKeyword(self, shader, keyword, kEnable);
}

void EnableShaderKeyword(Buffer self, core::string_ref name)
{
    // Creates the keyword if the name is new, so that it can be enabled before anything else has
    // made it known. This touches the global keyword space at once, while recording, even if the
    // buffer never runs.
    const uint32_t keyword = GetGlobalKeywordSpace().FindOrCreateAndNotify(name, &GetGlobalShaderProperties().keywords);
    self->AddSetShaderKeyword(keyword, true);
}

void DisableShaderKeyword(Buffer self, core::string_ref name)
{
    // Only looks the name up. A keyword that doesn't exist cannot be on, so there is nothing to
    // record and no reason to create it.
    const uint32_t keyword = GetGlobalKeywordSpace().Find(name);
    if (keyword != GlobalKeywordSpace::kNoKeyword)
        self->AddSetShaderKeyword(keyword, false);
}

void BindKeywords()
{
    BindInternalCall<&EnableShaderKeyword>(COMMAND_BUFFER "EnableShaderKeyword");
    BindInternalCall<&DisableShaderKeyword>(COMMAND_BUFFER "DisableShaderKeyword");
    BindInternalCall<&SetKeyword<true>>(COMMAND_BUFFER "EnableGlobalKeyword_Injected");
    BindInternalCall<&SetKeyword<false>>(COMMAND_BUFFER "DisableGlobalKeyword_Injected");
    // Here the flag is an argument of the script method and known only at run time, so the
    // template above doesn't fit.
    BindInternalCall(COMMAND_BUFFER "SetGlobalKeyword_Injected",
                     [](Buffer self, const ScriptingGlobalKeyword& keyword, bool enable)
                     { self->AddSetShaderKeyword(keyword.index, enable); });
    BindInternalCall<&SwitchMaterialKeyword<true>>(COMMAND_BUFFER "EnableMaterialKeyword_Injected");
    BindInternalCall<&SwitchMaterialKeyword<false>>(COMMAND_BUFFER "DisableMaterialKeyword_Injected");
    BindInternalCall<&SetMaterialKeyword>(COMMAND_BUFFER "SetMaterialKeyword_Injected");
    BindInternalCall<&SwitchComputeKeyword<true>>(COMMAND_BUFFER "EnableComputeKeyword_Injected");
    BindInternalCall<&SwitchComputeKeyword<false>>(COMMAND_BUFFER "DisableComputeKeyword_Injected");
    BindInternalCall<&SetComputeKeyword>(COMMAND_BUFFER "SetComputeKeyword_Injected");
}

// --- Matrices, and how everything is drawn ---

void SetLateLatchProjectionMatrices(Buffer self, Required<std::span<const Matrix4x4f>, "values"> matrices,
                                    ScriptingExceptionPtr* exception)
{
    constexpr size_t kEyeCount = 2;
    // Must come before first<2>(), which requires at least two elements. Longer arrays are refused
    // as well: 1 or 3 matrices raise the exception, and nothing is recorded.
    if (matrices.size() != kEyeCount)
        *exception = CreateArgumentException("Stereo Projection Matrix must be of size 2.");
    else
        self->AddSetLateLatchProjectionMatrices(matrices.first<kEyeCount>());
}

void BindMatrices()
{
    // The three calls for view and projection share one command, in which a null pointer stands
    // for the matrix that the call doesn't give. The script's matrices are references, so they are
    // never null themselves.
    BindInternalCall(COMMAND_BUFFER "SetViewMatrix_Injected",
                     [](Buffer self, const Matrix4x4f& view) { self->AddSetViewProjectionMatrices(&view, nullptr); });
    BindInternalCall(COMMAND_BUFFER "SetProjectionMatrix_Injected", [](Buffer self, const Matrix4x4f& projection)
                     { self->AddSetViewProjectionMatrices(nullptr, &projection); });
    BindInternalCall(COMMAND_BUFFER "SetViewProjectionMatrices_Injected",
                     [](Buffer self, const Matrix4x4f& view, const Matrix4x4f& projection)
                     { self->AddSetViewProjectionMatrices(&view, &projection); });
    BindInternalCall(COMMAND_BUFFER "SetGlobalDepthBias",
                     [](Buffer self, float bias, float slopeBias) { self->AddSetGlobalDepthBias(bias, slopeBias); });
    BindInternalCall(COMMAND_BUFFER "SetShadowSamplingMode_Impl",
                     [](Buffer self, Identifier texture, ShadowSamplingMode mode)
                     { self->AddSetShadowSamplingMode(texture, mode); });
    BindInternalCall(COMMAND_BUFFER "SetInstanceMultiplier",
                     [](Buffer self, uint32_t multiplier) { self->AddSetInstanceMultiplier(multiplier); });
    BindInternalCall(COMMAND_BUFFER "SetFoveatedRenderingMode",
                     [](Buffer self, uint32_t mode) { self->AddSetFoveatedRenderingMode(mode); });
    // The script hands over an untyped pointer, and the cast checks nothing: it has to point to a
    // FoveatedRenderingConfiguration.
    BindInternalCall(
        COMMAND_BUFFER "ConfigureFoveatedRendering", [](Buffer self, const void* configuration)
        { self->AddConfigureFoveatedRendering(static_cast<const FoveatedRenderingConfiguration*>(configuration)); });

    BindInternalCall<&SetLateLatchProjectionMatrices>(COMMAND_BUFFER "SetLateLatchProjectionMatrices");
    // The script gives the matrix first and the name second, while the recording method takes them
    // the other way round.
    BindInternalCall(COMMAND_BUFFER "MarkLateLatchMatrixShaderPropertyID",
                     [](Buffer self, uint32_t matrix, FastPropertyName name)
                     { self->AddMarkLateLatchMatrixShaderPropertyID(name, matrix); });
    BindInternalCall(COMMAND_BUFFER "UnmarkLateLatchMatrix",
                     [](Buffer self, uint32_t matrix) { self->AddUnmarkLateLatchMatrix(matrix); });
}

// --- Plug-ins ---

void IssuePluginCustomTextureUpdate(Buffer self, PluginDataCallback callback, Texture* texture, uint32_t userData,
                                    bool isSecondVersion)
{
    // A null texture is allowed and recorded as kNoTextureID, so the callback's command is added
    // all the same. The texture's ID is taken now, not when the buffer runs.
    self->AddIssuePluginTextureUpdate(callback, texture ? texture->GetTextureID() : kNoTextureID, userData,
                                      isSecondVersion);
}

void BindPlugins()
{
    BindInternalCall(COMMAND_BUFFER "IssuePluginEventInternal",
                     [](Buffer self, PluginCallback callback, int32_t eventID)
                     { self->AddIssuePluginEvent(callback, eventID); });
    // The data comes as a bare pointer without a size, so its contents can't be copied into the
    // buffer. Both the callback's code and the data must therefore stay valid until the buffer has
    // run.
    BindInternalCall(COMMAND_BUFFER "IssuePluginEventAndDataInternal",
                     [](Buffer self, PluginDataCallback callback, int32_t eventID, void* data)
                     { self->AddIssuePluginEventAndData(callback, eventID, data); });
    BindInternalCall(COMMAND_BUFFER "IssuePluginEventAndDataInternalWithFlags",
                     [](Buffer self, PluginDataCallback callback, int32_t eventID, uint32_t flags, void* data)
                     { self->AddIssuePluginEventAndDataWithFlags(callback, eventID, flags, data); });
    BindInternalCall(COMMAND_BUFFER "IssuePluginCustomBlitInternal",
                     [](Buffer self, PluginDataCallback callback, uint32_t command, Identifier source,
                        Identifier destination, uint32_t parameter, uint32_t flags)
                     { self->AddIssuePluginCustomBlit(callback, command, source, destination, parameter, flags); });
    BindInternalCall<&IssuePluginCustomTextureUpdate>(COMMAND_BUFFER "IssuePluginCustomTextureUpdateInternal");
}

// --- Samples, which are not recorded ---

void BindSamples()
{
    // These do nothing, but they are bound all the same, so that scripts which call them find a
    // native function. Beginning and ending can share one, as neither leaves a trace in the
    // buffer.
    for (const char* name : {COMMAND_BUFFER "BeginSample", COMMAND_BUFFER "EndSample"})
        BindInternalCall(name, [](Buffer, ScriptingStringPtr) {});
    // The sampler is still declared as required, even though the function makes no use of it; the
    // marker in the next pair is a plain pointer.
    for (const char* name : {COMMAND_BUFFER "BeginSample_CustomSampler", COMMAND_BUFFER "EndSample_CustomSampler"})
        BindInternalCall(name, [](Buffer, Required<ProfilerMarker, "sampler">) {});
    for (const char* name : {COMMAND_BUFFER "BeginSample_ProfilerMarker", COMMAND_BUFFER "EndSample_ProfilerMarker"})
        BindInternalCall(name, [](Buffer, ProfilerMarker*) {});
}

// --- Textures ---

void ProcessVTFeedback(Buffer self, Identifier texture, const void* resolver, int32_t slice, int32_t mip, int32_t x,
                       int32_t width, int32_t y, int32_t height)
{
    // Without the module there is nobody to ask for the resolver's ID, so 0 is recorded in its
    // place. The command itself is added in either case.
    const VirtualTexturingModuleInterface* const module = GetVirtualTexturingModuleInterface();
    // The region goes in as x, width, y, height, not as x, y, width, height. All four are int32_t,
    // so the compiler wouldn't notice a mix-up.
    self->AddProcessVTFeedback(texture, module ? module->FindResolverID(resolver) : 0, slice, mip, x, width, y, height);
}

void BindTextures()
{
    BindInternalCall(COMMAND_BUFFER "IncrementUpdateCount_Injected",
                     [](Buffer self, Identifier texture) { self->AddIncrementUpdateCount(texture); });
    BindInternalCall<&ProcessVTFeedback>(COMMAND_BUFFER "Internal_ProcessVTFeedback_Injected");

    using Commands = Required<RenderingCommandBuffer>;
// These script methods belong to a different class and take the command buffer as an ordinary
// first argument, hence Required instead of the receiver type used elsewhere. The macro is needed
// only for the two calls below and is undefined right after them.
#define EXTENSIONS "QuarnEngine.Rendering.CommandBufferExtensions::"
    BindInternalCall(EXTENSIONS "Internal_SwitchIntoFastMemory",
                     [](Commands commands, Identifier texture, uint32_t flags, float residency, bool copiesContents)
                     { commands->AddSwitchIntoFastMemory(texture, flags, residency, copiesContents); });
    BindInternalCall(EXTENSIONS "Internal_SwitchOutOfFastMemory",
                     [](Commands commands, Identifier texture, bool copiesContents)
                     { commands->AddSwitchOutOfFastMemory(texture, copiesContents); });
#undef EXTENSIONS
}

// A global object, so its constructor gets the function during static initialization, without a
// call from elsewhere. The groups bind different names and don't depend on each other's order. A
// new group has to be added to this list, or its script methods stay unbound.
const CoreInternalCalls s_Calls(
    []
    {
        BindProperties();
        BindKeywords();
        BindMatrices();
        BindPlugins();
        BindSamples();
        BindTextures();
    });
} // namespace
