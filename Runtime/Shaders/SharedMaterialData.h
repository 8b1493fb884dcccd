#pragma once

#include "Runtime/GfxDevice/GfxResourceID.h"
#include "Runtime/GfxDevice/GpuProgram.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Shaders/Keywords/ShaderKeywordSet.h"
#include "Runtime/Shaders/Materials/MaterialTextureStacks.h"
#include "Runtime/Shaders/ShaderTags.h"

class GfxBuffer;
class GrabPassRecordMap;
class Shader;
class ShaderPass;
class ShaderSubProgram;
struct GlobalShaderProperties;
struct RenderStateOverride;

/// The data for drawing with a material. Renderers and jobs hold a reference while they draw:
///
///     const SharedMaterialData* data = material->AcquireSharedMaterialData();
///     ...
///     data->Release();
///
/// Once there is a second reference nobody changes it: the material takes a copy of its own before it changes again.
class SharedMaterialData final : public SharedObject
{
public:
    explicit SharedMaterialData(MemLabelId label = kMemMaterial);
    /// Makes a copy that can be changed while others hold the source.
    SharedMaterialData(const SharedMaterialData& source);

    /// Returns false for passes that scripts have switched off, by their "LightMode".
    bool IsPassEnabled(int32_t lightModeTag) const;

    Shader* shader = nullptr;                                         ///< whose properties and keywords these are
    ShaderKeywordSet keywords;                                        ///< what the material itself turns on
    dynamic_array<core::string> unresolvedKeywordNames{kMemMaterial}; ///< that the shader doesn't know
    ShaderPropertySheet* const properties;

    // These are hashes; 0 until they are worked out.
    uint32_t layoutHash = 0;            ///< of the programs and where their properties lie
    uint32_t perMaterialLayoutHash = 0; ///< of the constant buffer alone
    uint32_t stateKey = 0;              ///< of the values that decide the fixed-function state: see ShaderState
    uint32_t keywordHash = 0;

    bool isBuilt = false; ///< the properties are the shader's
    bool usesInstancing = false;
    bool needsUpdate = false;     ///< the hashes are old
    bool hasLostTextures = false; ///< they were destroyed: those that are stored can be loaded again

    int32_t ownerInstanceID = 0;                           ///< the material that built it last
    dynamic_array<int32_t> disabledPassTags{kMemMaterial}; ///< see IsPassEnabled
    ShaderTagMap overrideTags{kMemMaterial};

    // These are for batches: see ShaderBatching. They are kept up to date while the batcher is active.
    GfxBuffer* constantBuffer = nullptr;               ///< null: the shader has none
    dynamic_array<TextureID> textureIDs{kMemMaterial}; ///< by the shader's numbers
    bool needsBatchUpdate = true;                      ///< constantBuffer and textureIDs are out of date

    MaterialTextureStacks textureStacks;

private:
    ~SharedMaterialData() override;
};

/// Has the device draw with a pass for the material, which may be another shader's than the material has. Keywords that
/// are on for everybody join its own. Gives the ShaderChannel bits of what is read of each vertex, or
/// ShaderPass::kCannotBeApplied. For the last arguments see ShaderPassArguments. Any thread that has a device.
uint32_t ApplyShaderPassWithKeywords(const SharedMaterialData& material, GlobalShaderProperties& globalProperties,
                                     Shader& shader, ShaderPass& pass, int32_t subShader, int32_t passIndex,
                                     const RenderStateOverride* stateOverride = nullptr,
                                     GrabPassRecordMap* grabRecords = nullptr,
                                     ShaderSubProgram* (*outVariants)[kShaderTypeCount] = nullptr);
