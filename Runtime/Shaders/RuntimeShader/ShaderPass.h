#pragma once

#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Shaders/RuntimeShader/ShaderState.h"
#include "Runtime/Shaders/ShaderPassType.h"
#include "Runtime/Shaders/ShaderTags.h"

class GrabPassRecordMap;
class Shader;
class ShaderPass;
class ShaderSubProgram;
struct GlobalShaderProperties;
struct SerializedPass;

/// A variant for each stage that has one.
using ShaderVariants = ShaderSubProgram* [kShaderTypeCount];

/// States that replace a pass's own, for those who draw everything with them.
struct RenderStateOverride
{
    enum Mask : uint32_t
    {
        kBlend = 1,
        kRaster = 2,
        kDepth = 4,
        kStencil = 8 ///< with the reference
    };
    void ApplyTo(ShaderState::DeviceStates& inoutStates, int32_t& inoutStencilRef) const;

    ShaderState::DeviceStates states = {};
    int32_t stencilRef = 0;
    uint32_t mask = 0;
};

/// The arguments for drawing with a pass.
struct ShaderPassArguments
{
    const ShaderPropertySheet& properties;
    GlobalShaderProperties& globalProperties;
    const ShaderKeywordSet& keywords; ///< of `shader`
    uint32_t stateKey = 0;            ///< see ShaderState

    // The shader that draws. It may have borrowed the pass from another one. -1 stands for the active subshader, and
    // for the first pass.
    Shader* shader = nullptr;
    int32_t subShaderIndex = -1;
    int32_t passIndex = -1;

    const RenderStateOverride* stateOverride = nullptr;
    ShaderPass* replacement = nullptr;        ///< drawn where the pass cannot be; null: the error shader's
    GrabPassRecordMap* grabRecords = nullptr; ///< a render loop's, which has prepared them; null: grabs at once
    ShaderVariants* outVariants = nullptr;
};

/// One way to draw an object: its programs, its fixed-function state, and tags that tell render loops what it is for.
/// Made with its shader, and shared by the shaders that use it. It changes only while shaders are loaded.
class alignas(64) ShaderPass final : public SharedObject
{
public:
    static constexpr uint32_t kCannotBeApplied = 0xFFFFFFFF;

    enum Flags : uint32_t
    {
        kSoftVegetation = 1,
        kOnlyDirectional = 2
    };

    /// Create makes these objects.
    ShaderPass(MemLabelId label, ShaderPassType type, Shader* owner);

    /// `index` is its place among the stored ones. Null where the device has no use for it.
    static ShaderPass* Create(const SerializedPass& source, int32_t index, Shader& owner);

    /// Makes the device draw with it: the programs for the keywords, the values of their properties, the states.
    ///
    /// Gives the ShaderChannel bits of what the programs read of each vertex. Any thread that has a device.
    uint32_t ApplyPass(const ShaderPassArguments& arguments);
    /// Materials whose hashes are equal have the same properties in the same places, for these programs: of all that
    /// the pass reads, and of the constant buffer for materials alone. 0: there is no such buffer.
    void ComputeLayoutHashes(const ShaderPassArguments& arguments, uint32_t& outLayout,
                             uint32_t& outPerMaterialLayout) const;
    bool UsesWeldInstancing(const ShaderKeywordSet& keywords) const;

    ShaderPassType GetType() const { return m_Type; }
    const core::string& GetName() const { return m_Name; }
    /// Letters match in any case.
    bool HasName(core::string_ref name) const;
    const ShaderTagMap& GetTags() const { return m_Tags; }
    ShaderLightMode GetLightMode() const { return m_LightMode; }
    uint32_t GetFlags() const { return m_Flags; }
    bool HasInstancingVariant() const { return m_HasInstancingVariant; }
    bool HasProceduralInstancingVariant() const { return m_HasProceduralInstancingVariant; }
    /// The texture into which a grab pass copies the screen. Without a name, it is the one that all others share.
    FastPropertyName GetGrabTexture() const { return m_GrabTexture; }

    ShaderState& GetState() { return m_State; }
    const ShaderState& GetState() const { return m_State; }
    UsedPropertyList& GetUsedProperties() { return m_UsedProperties; }

    /// The shader that it was made for. Null once that one is gone.
    Shader* GetOwner() const { return m_Owner; }
    void ForgetOwner();

    /// The owner's keywords that its programs know, in all stages or in one.
    const ShaderKeywordSet& GetKeywordMask() const { return m_KeywordMask; }
    const ShaderKeywordSet& GetKeywordMask(ShaderType stage) const { return m_StageKeywordMasks[stage]; }
    /// Call it after keywords have joined the owner's.
    void RebindKeywordSpace();

    void UpdateLightModeAndFlags();
    /// Whether the device can draw it. The name is for messages.
    bool IsSupported(const char* shaderName) const;

private:
    ~ShaderPass() override = default;
    void CreatePrograms(const SerializedPass& source);

    enum Resolution
    {
        kResolved,
        kMissing, ///< there is no variant for exactly these keywords, which strict matching asks for
        kFailed   ///< no variant works; the shader will do without the subshader
    };
    Resolution ResolveVariants(const ShaderPassArguments& arguments, const ShaderKeywordSet& keywords,
                               ShaderVariants& variants);
    Resolution FindVariants(const ShaderPassArguments& arguments, const ShaderKeywordSet& keywords,
                            ShaderVariants& variants, const ShaderSubProgram*& outFailed) const;
    void ResolveAsReplacement(const ShaderPassArguments& replaced, ShaderVariants& variants);
    uint32_t ApplyNormalPass(const ShaderPassArguments& arguments, ShaderVariants& variants);
    static ShaderPass* GetErrorPass();
    static void SetPrograms(GfxDevice& device, const ShaderVariants& variants, const PropertyValueSources& sources);

    ShaderKeywordSet m_KeywordMask;
    ShaderKeywordSet m_StageKeywordMasks[kShaderTypeCount];
    ShaderState m_State;
    core::string m_Name;
    const ShaderPassType m_Type;
    ShaderLightMode m_LightMode = kLightModeAlways;
    uint32_t m_Flags = 0;
    ShaderTagMap m_Tags;
    FastPropertyName m_GrabTexture;
    UsedPropertyList m_UsedProperties;
    Shader* m_Owner;
    bool m_HasInstancingVariant = false;
    bool m_HasProceduralInstancingVariant = false;
};

/// The hash by which passes know the states for a material: see ShaderState. The names are
/// RuntimeShader::GetStateProperties().
uint32_t ComputePropertyValuesHash(const dynamic_array<FastPropertyName>& names, const PropertyValueSources& sources);
