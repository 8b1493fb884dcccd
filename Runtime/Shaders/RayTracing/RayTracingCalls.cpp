/*
 * Binds the script methods of ray tracing structures and shaders to native functions. Apart from
 * making and destroying them, the calls for structures check their arguments and answer with
 * nothing, zero or an empty array. Those for shaders hand names, values, textures and buffers on
 * to a RayTracingShader, which decides whether its functions have a place for them. The static
 * object at the end brings in both groups of bindings.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/GraphicsBuffer.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/RayTracing/RayTracingAccelerationStructure.h"
#include "Runtime/Shaders/RayTracing/RayTracingShader.h"

#include <utility>

// Neighbouring string literals are joined, so STRUCTURE "Destroy" becomes
// "QuarnEngine.Experimental.Rendering.RayTracingAccelerationStructure::Destroy".
#define NAMESPACE "QuarnEngine.Experimental.Rendering."
#define STRUCTURE NAMESPACE "RayTracingAccelerationStructure::"
#define SHADER NAMESPACE "RayTracingShader::"

namespace
{
// --- What rays can meet: no device looks for it. Arguments are checked, and that is all. Calls may pass more of them
// than their functions name. ---

using Structure = RayTracingAccelerationStructure;
using Self = NativeReceiver<Structure>;

/// Scripts may destroy it twice.
void Destroy(ScriptingObjectPtr object)
{
    // The exchange clears the pointer in the script's object while reading it, so a second call
    // finds null and not the freed structure.
    if (object)
        DeleteWithLabel(std::exchange(GetScriptingObjectData<Structure*>(object), nullptr), kMemShader);
}

struct CullingResults
{
    ScriptingArrayPtr materialsCRC;
    bool transformsChanged;
};

void CullInstances(Self, const void* config, CullingResults& results)
{
    // The element class is needed even for an array of length 0. The script gets an empty array
    // and not null.
    const ScriptingClassPtr element = FindScriptingClassOrError(
        "QuarnEngine.CoreModule.dll", "QuarnEngine.Experimental.Rendering", "RayTracingInstanceMaterialCRC");
    StoreScriptingReference(&results.materialsCRC, scripting_array_new(element, 0));
    results.transformsChanged = false;
}

void BindStructure()
{
    // The settings aren't used. The label kMemShader has to be the one that Destroy deletes with.
    BindInternalCall(STRUCTURE "Create_Injected",
                     [](const void* settings) { return static_cast<void*>(NewWithLabel<Structure>(kMemShader)); });
    BindInternalCall<&Destroy>(STRUCTURE "Destroy");
    for (const char* name :
         {STRUCTURE "Build_Injected", STRUCTURE "Update_Injected", STRUCTURE "RemoveInstance_InstanceID",
          STRUCTURE "UpdateInstanceTransform_InstanceID_Injected", STRUCTURE "UpdateInstancePropertyBlock",
          STRUCTURE "ClearInstances"})
        BindInternalCall(name, [](Self) {});
    // Apart from the methods it binds, this loop differs from the next in the argument name that
    // Required carries, "targetRenderer" here and "renderer" there.
    for (const char* name :
         {STRUCTURE "AddInstance", STRUCTURE "AddInstanceSubMeshFlagsArray", STRUCTURE "RemoveInstance_Renderer"})
        BindInternalCall(name, [](Self, Required<Renderer, "targetRenderer">) {});
    for (const char* name :
         {STRUCTURE "UpdateInstanceTransform_Renderer", STRUCTURE "UpdateInstanceMask", STRUCTURE "UpdateInstanceID"})
        BindInternalCall(name, [](Self, Required<Renderer, "renderer">) {});
    for (const char* name :
         {STRUCTURE "AddInstance_Procedural_Injected", STRUCTURE "AddInstance_Procedural_Deprecated_Injected"})
        BindInternalCall(name, [](Self, const void*, Required<GraphicsBuffer, "aabbBuffer">,
                                  Required<Material, "material">) { return uint32_t(0); });
    // The casts set the width of the returned number, as a plain 0 would make the lambda return an
    // int.
    BindInternalCall(STRUCTURE "GetSize", [](Self) { return uint64_t(0); });
    BindInternalCall(STRUCTURE "GetInstanceCount", [](Self) { return uint32_t(0); });
    BindInternalCall<&CullInstances>(STRUCTURE "CullInstances_Injected");
}

// --- Shaders ---

template <class T, ComputeValue::Type kType>
void BindValue(const char* set, const char* setArray)
{
    // Classes such as Vector4f come by reference, numbers by value. Either way SetValue gets the
    // size in bytes and a count of one element.
    if constexpr (std::is_class_v<T>)
        BindInternalCall(set, [](RayTracingShader& self, FastPropertyName name, const T& value)
                         { self.SetValue(name, kType, &value, sizeof(value), 1); });
    else
        BindInternalCall(set, [](RayTracingShader& self, FastPropertyName name, T value)
                         { self.SetValue(name, kType, &value, sizeof(value), 1); });
    // The size is in bytes, the count in elements: three Vector4f make 48 bytes and a count of 3.
    BindInternalCall(setArray, [](RayTracingShader& self, FastPropertyName name, std::span<const T> values)
                     { self.SetValue(name, kType, values.data(), values.size_bytes(), uint32_t(values.size())); });
}

void SetTextureFromGlobal(RayTracingShader& self, FastPropertyName name, FastPropertyName global)
{
    // Takes the global texture as it is now; a later change of the global doesn't reach the
    // shader. When there is no such global, the shader keeps what it had.
    const ShaderProperty property = GetGlobalShaderProperties().sheet.FindProperty(global, kShaderPropTexture);
    if (property)
        self.SetTexture(RayTracingShader::kLocal, name,
                        {static_cast<const TexturePropertyValue*>(property.data)->binding.textureID, kTexDim2D}, true);
}

using Shader = RayTracingShader;

void SetTexture(Shader& self, FastPropertyName name, Required<Texture, "texture"> texture)
{
    // The last argument tells whether the texture may be written, without which the shader refuses
    // it as an output.
    self.SetTexture(Shader::kLocal, name, {texture->GetTextureID(), texture->GetDimension()},
                    texture->GetEnableRandomWrite());
}

void BindShader()
{
    BindInternalCall(SHADER "get_maxRecursionDepth", [](Shader& self) { return float(self.GetMaxRecursionDepth()); });
    BindValue<float, ComputeValue::kFloat>(SHADER "SetFloat", SHADER "SetFloatArray");
    BindValue<int32_t, ComputeValue::kInt>(SHADER "SetInt", SHADER "SetIntArray");
    BindValue<Vector4f, ComputeValue::kVector>(SHADER "SetVector_Injected", SHADER "SetVectorArray");
    BindValue<Matrix4x4f, ComputeValue::kMatrix>(SHADER "SetMatrix_Injected", SHADER "SetMatrixArray");
    BindInternalCall<&SetTexture>(SHADER "SetTexture");
    BindInternalCall<&SetTextureFromGlobal>(SHADER "SetTextureFromGlobal");

    using Buffer = Required<GraphicsBuffer, "buffer">;
    // Both names do the same, and the buffer goes to the local scope, as textures do.
    for (const char* name : {SHADER "SetBuffer", SHADER "SetGraphicsBuffer"})
        BindInternalCall(name, [](Shader& self, FastPropertyName property, Buffer buffer)
                         { self.SetBuffer(Shader::kLocal, property, buffer->GetBufferID()); });
    for (const char* name : {SHADER "SetConstantComputeBuffer", SHADER "SetConstantGraphicsBuffer"})
        BindInternalCall(name,
                         [](Shader& self, FastPropertyName property, Buffer buffer, int32_t offset, int32_t size) {
                             self.SetConstantBuffer(property, buffer->GetBufferID(), uint32_t(offset), uint32_t(size));
                         });
    // The structure must be there but isn't passed on: SetAccelerationStructure takes no argument,
    // and reports an error if the shader has usable functions.
    BindInternalCall(SHADER "SetAccelerationStructure",
                     [](Shader& self, FastPropertyName, Required<Structure, "accelerationStructure">)
                     { self.SetAccelerationStructure(); });
    BindInternalCall<&Shader::SetShaderPass>(SHADER "SetShaderPass");
    BindInternalCall(SHADER "Dispatch", [](Shader& self, const char* name, int32_t width, int32_t height, int32_t depth)
                     { self.Dispatch(name, uint32_t(width), uint32_t(height), uint32_t(depth)); });
}

const CoreInternalCalls s_Calls(
    []
    {
        BindStructure();
        BindShader();
    });
} // namespace
