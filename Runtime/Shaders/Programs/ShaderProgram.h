#pragma once

#include "Runtime/GfxDevice/GpuProgram.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Shaders/Keywords/ShaderKeywordSet.h"

class Shader;
class ShaderPass;
class ShaderProgram;
class UsedPropertyList;
struct SerializedProgram;

/// One compiled variant of a ShaderProgram, which owns it. Its GPU program is made when it is first drawn with.
// Provisional: has neither code nor a GPU program.
class ShaderSubProgram
{
public:
    GpuProgram* GetGpuProgram() const { return m_GpuProgram; }
    /// Where its properties go, also before there is a GPU program.
    const GpuProgramParameters* GetParameters() const { return m_GpuProgram ? m_GpuProgram->GetParameters() : nullptr; }
    const VertexInputs& GetVertexInputs() const { return m_VertexInputs; }

private:
    GpuProgram* m_GpuProgram = nullptr;
    VertexInputs m_VertexInputs;
};

/// One stage of a pass: its compiled variants, each with the keywords that select it. ShaderPass::ApplyPass takes the
/// one that fits best. Passes that are drawn by several shaders share their programs; any thread may look for variants.
// Provisional: never has variants.
class ShaderProgram final : public SharedObject
{
public:
    /// Made by Create.
    ShaderProgram(MemLabelId label, ShaderType stage) : SharedObject(label), m_Stage(stage) {}

    /// The variants that this device can run.
    static ShaderProgram* Create(const SerializedProgram& source, ShaderType stage, int32_t gpuProgramID, Shader& owner,
                                 UsedPropertyList& usedProperties);

    enum Result
    {
        kFound,
        kNoExactVariant,  ///< which "strict-shader-variant-matching" asks for
        kNoUsableVariant, ///< or the best one has failed
    };
    /// `keywords` are those of `shader`, which draws the pass and may have borrowed it. `outFailed` gets the keywords
    /// of a variant that has failed.
    ShaderSubProgram* FindVariant(const Shader* shader, const ShaderPass* pass, const ShaderKeywordSet& keywords,
                                  int32_t subShaderIndex, int32_t passIndex, ShaderKeywordSet* outFailed,
                                  Result& result);

    bool HasVariants() const { return false; }
    /// Whether some variant receives shadows.
    bool UsesShadowKeywords() const { return false; }
    /// After keywords have joined the owner's.
    void RebindKeywordSpace(const LocalKeywordSpace& space) {}

    ShaderType GetStage() const { return m_Stage; }

private:
    ~ShaderProgram() override = default;

    const ShaderType m_Stage;
};
