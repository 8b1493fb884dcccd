#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Shaders/Compute/ComputeConstants.h"
#include "Runtime/Shaders/RayTracing/RayTracingShaderData.h"

/// Programs that follow rays through a scene. No device of this engine can do that: see GraphicsCaps::m_HasRayTracing.
/// Until there is one, values and resources are refused without a word, and Dispatch does nothing. On one that can, a
/// shader keeps what it is given for the functions that were compiled for the device:
///
///     shader.SetValue(FastPropertyName("_Bounces"), ComputeValue::kInt, &bounces, sizeof(bounces), 1);
///     shader.SetBuffer(RayTracingShader::kLocal, FastPropertyName("_Lights"), lights.GetBufferID());
///
/// Names that the functions don't know are ignored. Main thread only.
class RayTracingShader final : public NamedObject
{
    DECLARE_NATIVE_CLASS(RayTracingShader, NamedObject, 825902497)
    DECLARE_OBJECT_TRANSFER()

public:
    RayTracingShader(MemLabelId label, ObjectCreationMode mode) : NamedObject(label, mode), m_Variants(label) {}

    /// Forgets values that were set; textures and buffers stay.
    void AwakeFromLoad(AwakeFromLoadMode mode) override;

    /// How often a ray may cause another one.
    uint32_t GetMaxRecursionDepth() const { return m_MaxRecursionDepth; }

    /// The data are `count` elements in `size` bytes.
    void SetValue(FastPropertyName name, ComputeValue::Type type, const void* data, size_t size, uint32_t count);
    /// Sets a part of a buffer that replaces the values that belong there.
    void SetConstantBuffer(FastPropertyName name, GfxBufferID buffer, uint32_t offset, uint32_t size);

    /// The functions that see a resource: single ones, or all.
    enum Scope
    {
        kLocal,
        kGlobal,
        kScopeCount
    };
    struct TextureBinding
    {
        TextureID id = kNoTextureID;
        TextureDimension dimension = kTexDimNone;
    };
    // False when the shader can't be used, or not with that.
    bool SetTexture(Scope scope, FastPropertyName name, const TextureBinding& texture, bool isWritable);
    bool SetBuffer(Scope scope, FastPropertyName name, GfxBufferID buffer);
    /// Always false: no acceleration structure is valid without a device that builds them.
    bool SetAccelerationStructure();

    /// Sets the name of the pass that materials use where rays meet them.
    void SetShaderPass(const core::string& name) { m_ShaderPassName = name; }
    bool Dispatch(const char* rayGenerationShader, uint32_t width, uint32_t height, uint32_t depth) { return true; }

    // --- For a device ---

    /// The functions that were compiled for this interface. Null when there are none.
    const RayTracingShaderVariant* FindVariant(GfxDeviceType renderer) const;
    /// The contents of a constant buffer, by its place in the variant. Empty before the first value is set.
    std::span<const uint8_t> GetConstants(Scope scope, uint32_t buffer) const;
    TextureBinding GetTexture(Scope scope, FastPropertyName name) const;
    GfxBufferID GetBuffer(Scope scope, FastPropertyName name) const;
    const ShaderPropertySheet& GetConstantBuffers() const { return m_ConstantBuffers; }
    const core::string& GetShaderPass() const { return m_ShaderPassName; }

protected:
    ~RayTracingShader() override = default;

private:
    const RayTracingShaderReflectionData* GetUsableFunctions() const;
    bool SetValueInScope(const RayTracingShaderResources& resources, Scope scope, FastPropertyName name,
                         ComputeValue::Type type, std::span<const uint32_t> words, uint32_t count);

    uint32_t m_MaxRecursionDepth = 1;
    dynamic_array<RayTracingShaderVariant> m_Variants;
    core::string m_ShaderPassName;

    dynamic_array<dynamic_array<uint8_t>> m_Constants[kScopeCount]; // for each constant buffer of the variant
    core::hash_map<uint32_t, TextureBinding> m_Textures[kScopeCount];
    core::hash_map<uint32_t, GfxBufferID> m_Buffers[kScopeCount];
    ShaderPropertySheet m_ConstantBuffers{kMemShader};
};
