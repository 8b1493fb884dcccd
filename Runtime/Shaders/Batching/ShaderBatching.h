#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/GfxDevice/TextureDimension.h"
#include "Runtime/Shaders/Batching/InstancingMetadata.h"
#include "Runtime/Shaders/Batching/PerDrawLayout.h"

class Shader;

/// The reasons why the batcher of render pipelines cannot draw with a subshader.
enum BatchingProblem : int32_t
{
    kBatchingFine,
    kBatchingNotInitialized,
    kBuiltinNotFloat,
    kBuiltinNotFourWide,
    kBuiltinNotAlignedTo16,
    kBuiltinNotAlignedTo8,
    kBuiltinOutOfBuffer,
    kBuiltinOverlaps,
    kBuiltinBufferSizeDiffers,
    kBuiltinInOtherBuffer,
    kMaterialPropertyInOtherBuffer,
    kMaterialUsesBuffer,
    kBuiltinTextureInSeveralStages,
    kBuiltinNotFloatOrHalf,
    kBuiltinNot32Bits,
    kMaterialBufferSizeDiffers,
    kMaterialPropertyTypeDiffers,
    kBuiltinMayNotBeHalf,
    kBuiltinsNotAllHalf,
    kMaterialPropertyNotDeclared,
    kTooManyFallbacks,
    kSharedVariantDiffers,
    kBuiltinNotSupported,
    kTooManyBindings,
    kBindingDiffers,
    kMaterialLayoutDiffers,
    kHasGrabPass,
    kBatchingProblemCount
};
/// The problem in words, for people.
const char* GetBatcherCompatibilityMessage(int32_t problem);

/// Whether and how the batcher draws with a subshader.
struct SubShaderBatching
{
    bool IsCompatible() const { return problem == kBatchingFine; }

    PerDrawLayout perDraw;
    BatchingProblem problem = kBatchingNotInitialized;
    core::string property; ///< that the problem is about; may be empty
};

/// A material's value in its constant buffer.
struct MaterialBufferMember
{
    ShaderPropertyType GetPropertyType() const;
    uint32_t GetComponentSize() const; ///< in bytes
    uint32_t GetSize() const;          ///< in bytes, up to the end of the last element

    GpuProgramParameters::ValueParameter place;
};

/// The data that the batcher keeps ready for each material of a shader: one constant buffer, "QuarnPerMaterial", and
/// the textures. All programs of the shader have the buffer alike.
struct ShaderBatching
{
    static constexpr uint32_t kMostTextures = 64;

    struct Texture
    {
        FastPropertyName name;
        TextureDimension dimension;
    };

    bool HasMaterialBuffer() const { return materialBufferSize > 0; }
    /// Returns -1 when the materials don't have it.
    int32_t FindTexture(FastPropertyName name) const;

    dynamic_array<Texture> textures{kMemShader};            ///< materials keep theirs in the same order
    dynamic_array<MaterialBufferMember> values{kMemShader}; ///< of the constant buffer, by their places
    int32_t materialBufferSize = -1;                        ///< -1: no program has one
    bool isAnyCompatible = false;                           ///< of the subshaders
    InstancingMetadata metadata;
};

/// Looks at all programs of all subshaders of a shader that was just made. Main thread, while nothing is drawn.
void AnalyzeShaderBatching(Shader& shader, ShaderBatching& result);

/// Writes a material's values as the constant buffer has them. What the material lacks is 0.
void PackMaterialValues(const ShaderBatching& layout, const ShaderPropertySheet& properties, uint8_t* destination);
