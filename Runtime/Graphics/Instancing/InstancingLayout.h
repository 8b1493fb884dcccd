#pragma once

#include "Runtime/GfxDevice/GpuProgram.h"
#include "Runtime/GfxDevice/InstancedAttributeLayout.h"
#include "Runtime/Graphics/GPUInstancing.h"

class GpuProgramParameters;
class ShaderPropertySheet;
class ShaderSubProgram;
class SharedMaterialData;

/// Where the programs of a pass look for what differs from instance to instance: in arrays, in constant buffers of
/// their own. How many elements these have decides how many instances one draw can have.
///
///     layout.Build(parameters);                         // of all stages of the pass
///     layout.SetMaterial(&material);
///     if (layout.IsInstanced())
///         InstanceBuffers buffers(device, layout);      // and so on
///
/// It belongs to the one who draws. Programs and material must outlast it.
class InstancingLayout
{
public:
    static constexpr uint32_t kNotInstanced = 0xFFFFFFFF;

    /// Null for a stage that the pass doesn't have. What is built already for the same programs stays.
    void Build(const GpuProgramParameters* const (&programs)[kShaderTypeCount]);
    /// Does the same for the variants that a pass is drawn with.
    void Build(ShaderSubProgram* const (&variants)[kShaderTypeCount]);

    /// The material's properties stand in for those that an instance lacks.
    void SetMaterial(const SharedMaterialData* material) { m_Material = material; }
    const SharedMaterialData* GetMaterial() const { return m_Material; }

    /// Returns false when the programs have no such arrays.
    bool IsInstanced() const { return m_MaxInstanceCount != kNotInstanced; }
    uint32_t GetMaxInstanceCount() const { return m_MaxInstanceCount; } ///< of one draw
    const InstancedAttributeLayout& GetAttributes() const { return m_Attributes; }

    /// Whether each instance has its own value of one of the engine's properties, by a BuiltinInstancedPropertyIndex.
    bool HasBuiltin(uint32_t property) const { return (m_BuiltinMask >> property & 1) != 0; }
    bool HasMatrices() const
    {
        return HasAnyBuiltin(kInstancedObjectToWorld, kInstancedWorldToObject) ||
               HasAnyBuiltin(kInstancedPrevObjectToWorld, kInstancedPrevWorldToObject);
    }
    bool HasLightProbes() const { return HasAnyBuiltin(kInstancedSHAr, kInstancedSHC); }
    bool HasLightmaps() const { return HasAnyBuiltin(kInstancedLightmapST, kInstancedDynamicLightmapST); }

    /// Whether renderers with such a sheet can be instances of one draw: each value must be one that instances have of
    /// their own, or that the programs don't read.
    bool IsPropertySheetCompatible(const ShaderPropertySheet& sheet) const;

    /// The values that the engine works out for each instance, instead of reading them from the render node: vectors in
    /// this order, and where each begins.
    struct VectorsPerInstance
    {
        uint32_t lightProbe = 0; ///< where its seven vectors begin
        uint32_t probesOcclusion = 0;
        uint32_t lightmaps = 0; ///< where the scale-offsets of both kinds begin
        uint32_t count = 0;
    };
    VectorsPerInstance GetVectorsPerInstance() const;

    /// A constant buffer, as the programs declare it and as it is for so many instances.
    struct Buffer
    {
        FastPropertyName name;
        uint32_t declaredSize;
        uint32_t dataSize; ///< of the part that is written
        uint32_t boundSize;
    };
    uint32_t GetBufferCount() const { return uint32_t(m_Buffers.size()); }
    Buffer GetBuffer(uint32_t index, uint32_t instanceCount) const;
    /// Whether buffers and arrays get another size with each number of instances.
    bool HasVariableSize() const { return m_HasVariableSize; }
    uint32_t GetArraySize(uint32_t instanceCount) const;

private:
    bool HasAnyBuiltin(uint32_t first, uint32_t last) const
    {
        return (m_BuiltinMask & ((2U << last) - (1U << first))) != 0;
    }

    struct DeclaredBuffer
    {
        FastPropertyName name;
        uint32_t size;
    };

    void Reset();
    void AddBuffer(const GpuProgramParameters& program, uint32_t constantBuffer);
    void LimitToBufferSize();
    /// How many bytes there are up to the end of the last instance.
    uint32_t GetDataSize(uint32_t buffer, uint32_t instanceCount) const;
    /// Whether a program has one value of the property for all instances.
    bool IsShared(FastPropertyName name) const;

    const GpuProgramParameters* m_Programs[kShaderTypeCount] = {};
    const SharedMaterialData* m_Material = nullptr;
    dynamic_array<DeclaredBuffer> m_Buffers; // the streams of the attributes
    InstancedAttributeLayout m_Attributes;
    InstancingCapabilities m_Device;
    bool m_HasVariableSize = false;
    uint32_t m_MaxInstanceCount = kNotInstanced;
    uint32_t m_BuiltinMask = 0;
};
