#pragma once

#include "Runtime/GfxDevice/GpuProgram.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"

class GpuProgramParameters;
class SharedMaterialData;
class ShaderPass;

/// The values that the programs and states of a pass read from a material and from a renderer's own properties. Other
/// values make no difference: to a shadow, for instance, all colours are alike. Properties that each instance has for
/// itself don't count.
///
///     inputs.Read(pass, programs, *material); // whose values the device has
///     if (inputs.Compare(*next) == PassInputs::kAlike) ...
///
/// Belongs to a job. Materials must outlast it.
class PassInputs
{
public:
    enum Difference
    {
        kAlike,
        kNumbersDiffer, ///< which SetNumbers can change
        kUnlike         ///< the pass must be applied again
    };

    /// Programs are null for stages that the pass doesn't have. What is known already of the same programs stays.
    void Read(const ShaderPass& pass, const GpuProgramParameters* const (&programs)[kShaderTypeCount],
              const SharedMaterialData& material);

    /// Compares the current material with another one.
    Difference Compare(const SharedMaterialData& material) const;
    /// Adds to `changes` the numbers that differ in the new material, which becomes the current one.
    void SetNumbers(const SharedMaterialData& material, ShaderPropertySheet& changes);

    /// Whether the programs or states read any of a renderer's properties.
    bool ReadsAny(const ShaderPropertySheet& properties) const;

private:
    /// A property of the material, by its place among those of its kind.
    struct Input
    {
        uint32_t index;
        ShaderPropertyType type;
        bool isState; ///< decides a state of the pass, such as its blending
    };

    void ReadNames(const GpuProgramParameters& program);
    void FindInputs(const ShaderPass& pass);
    bool IsRead(FastPropertyName name) const;

    const GpuProgramParameters* m_Programs[kShaderTypeCount] = {};
    const ShaderPass* m_Pass = nullptr;
    const SharedMaterialData* m_Material = nullptr;
    dynamic_array<FastPropertyName> m_Names{kMemTempAlloc}; ///< in order
    dynamic_array<Input> m_Inputs{kMemTempAlloc};
};
