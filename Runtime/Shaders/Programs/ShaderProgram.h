#pragma once

#include "Runtime/Core/HashMap.h"
#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/Shaders/Programs/ShaderSubProgram.h"

class Shader;
struct SerializedPlayerSubProgram;
struct SerializedProgram;
struct SerializedProgramParameters;
struct SerializedSubProgram;

/// One stage of a pass: its compiled variants, each with the keywords that select it.
///
///     ShaderProgram::Result result;
///     if (ShaderSubProgram* variant = program->FindVariant(keywords, result)) ...
///
/// Any thread may look for variants. They are added while the pass is made, and removed only while nothing is drawn.
class ShaderProgram final : public SharedObject
{
public:
    /// Create makes these objects.
    ShaderProgram(ShaderType stage, Shader& owner, UsedPropertyList& usedProperties);

    /// Makes a program with the variants that this device can run. Its parameters are added to the pass's used
    /// properties.
    static ShaderProgram* Create(const SerializedProgram& source, ShaderType stage, Shader& owner,
                                 UsedPropertyList& usedProperties);

    enum Result
    {
        kFound,
        kNoExactVariant, ///< which "strict-shader-variant-matching" asks for
        kNoUsableVariant
    };
    /// Finds the variant that fits the keywords best, ready to be drawn with. Unless the result is kFound, it is null,
    /// or a variant that has failed and is to be marked. The keywords are the owner's, in a set of the size of its
    /// space.
    ShaderSubProgram* FindVariant(const ShaderKeywordSet& keywords, Result& result);

    bool HasVariants() const { return !m_Variants.empty(); }
    const dynamic_array<ShaderSubProgram*>& GetVariants() const { return m_Variants; }
    /// Whether some variant receives shadows.
    bool UsesShadowKeywords() const { return m_UsesShadowKeywords; }

    // Variants that have failed are not found again.

    void MarkVariantFailed(const ShaderKeywordSet& keywords);
    /// Whether some of them are still there.
    bool HasFailedVariants() const;
    /// Call it only while nothing is drawn.
    void RemoveFailedVariants();

    /// Call it after keywords have joined the owner's.
    void RebindKeywordSpace(const LocalKeywordSpace& space);

    /// Call it when the owner is about to end; others may still draw with the program. Code that was not read yet is
    /// lost.
    void ForgetOwner() { m_Owner = nullptr; }

    /// The name for messages: "vertex", and so on.
    const char* GetStageName() const;

    // The variants call these.

    /// Returns false, with a warning, when the owner's blobs don't have it.
    bool ReadVariant(uint32_t blobIndex, SerializedSubProgram& out) const;
    const core::string& GetShaderName() const { return m_ShaderName; }
    const PackedCode::Code& GetFirstCode() const { return m_FirstCode; }
    uint32_t GetProgramType() const { return m_ProgramType; }
    uint16_t GetInstancingKeyword() const { return m_InstancingKeyword; }
    UsedPropertyList& GetUsedProperties() { return m_UsedProperties; }

private:
    ~ShaderProgram() override;

    bool AddVariant(const SerializedSubProgram& stored, const SerializedProgramParameters& common);
    bool AddPlayerVariant(const SerializedPlayerSubProgram& stored, uint32_t parameterBlobIndex,
                          const SerializedProgramParameters& common);
    void SetCode(ShaderSubProgram& variant, const SerializedSubProgram& source);
    void Add(ShaderSubProgram* variant, int32_t programType);
    ShaderSubProgram* FindBestVariant(const ShaderKeywordSet& keywords) const;
    ShaderSubProgram* FindExactVariant(const ShaderKeywordSet& keywords) const;
    bool HasFailed(const ShaderKeywordSet& keywords) const;

    const ShaderType m_Stage;
    const bool m_WantsExactVariants;
    bool m_UsesShadowKeywords = false;
    uint16_t m_InstancingKeyword;
    uint32_t m_ProgramType = 0;
    dynamic_array<ShaderSubProgram*> m_Variants{kMemShader};
    PackedCode::Code m_FirstCode{kMemShader}; ///< the first variant's: others are packed by what differs

    core::hash_map<ShaderKeywordSet, ShaderSubProgram*> m_FoundVariants{kMemShader}; ///< by the keywords asked for
    ReadWriteSpinLock m_FoundVariantsLock;
    dynamic_array<ShaderKeywordSet> m_FailedKeywords{kMemShader};
    mutable ReadWriteSpinLock m_FailedKeywordsLock;

    Shader* m_Owner;
    const core::string m_ShaderName; ///< the owner's
    UsedPropertyList& m_UsedProperties;
};
