#pragma once

#include "Runtime/GfxDevice/GfxStates.h"
#include "Runtime/GfxDevice/GpuProgram.h"
#include "Runtime/Shaders/Keywords/ShaderKeywordSet.h"

#include <atomic>

class GfxDevice;
class LocalKeywordSpace;
class ShaderProgram;
class ShaderPropertySheet;
struct PropertyValueSources;
struct SerializedShaderState;
struct ShaderPassArguments;

/// A value of the fixed-function state: a constant, or what a property says at the time.
struct ShaderStateValue
{
    float value = 0.0F;
    FastPropertyName name; ///< none: the value counts

    bool operator==(const ShaderStateValue&) const = default;
};

/// How a pass draws, besides its programs: blending, depth, culling, stencil. ShaderPass owns it.
///
/// The device's state objects are made once for each set of values that materials give the properties, and are known
/// by a key: the hash of these values, which SharedMaterialData keeps. Drawing threads read them without a lock while
/// the main thread adds more.
class ShaderState
{
public:
    struct BlendValues
    {
        ShaderStateValue source{1.0F};
        ShaderStateValue destination;
        ShaderStateValue sourceAlpha{1.0F};
        ShaderStateValue destinationAlpha;
        ShaderStateValue operation;
        ShaderStateValue operationAlpha;
        ShaderStateValue writeMask{15.0F};
    };
    struct StencilValues
    {
        ShaderStateValue function{kFuncAlways};
        ShaderStateValue passOp;
        ShaderStateValue failOp;
        ShaderStateValue depthFailOp;

        bool operator==(const StencilValues&) const = default;
    };

    /// The state objects of the device.
    struct DeviceStates
    {
        const DeviceBlendState* blend;
        const DeviceDepthState* depth;
        const DeviceRasterState* raster;
        const DeviceStencilState* stencil;
    };

    ShaderState() = default;
    ShaderState(const ShaderState&) = delete;
    ~ShaderState();

    void Init(const SerializedShaderState& source);

    /// Makes the device's states for a key. Returns false when there are some. Main thread only.
    bool CreateDeviceStates(uint32_t key, const PropertyValueSources& properties);
    /// The states of the key, or else the first ones. Null as long as there are none.
    const DeviceStates* GetDeviceStates(uint32_t key) const;
    DeviceStates ResolveDeviceStates(GfxDevice& device, const PropertyValueSources& properties) const;
    int32_t GetStencilRef(const PropertyValueSources& properties) const;

    /// Notes which properties decide the state, and adds them to the shader's. `defaults` has all that it declares.
    void CollectPropertyIDs(const ShaderPropertySheet& defaults, dynamic_array<FastPropertyName>& shaderProperties);
    const dynamic_array<FastPropertyName>& GetPropertyIDs() const { return m_PropertyIDs; }
    /// Whether materials may lack some of them, so that every draw makes its own states.
    bool IsPropertyDependent() const { return m_IsPropertyDependent; }
    /// Appends what counts for the hash of a material's layout.
    void AppendPropertyValues(const ShaderPropertySheet& properties, dynamic_array<uint8_t>& out) const;

    /// Copies everything but culling, depth offset and clipping.
    void CopyValuesFrom(const ShaderState& source);

    // The programs.

    /// A program without variants leaves the pass unsupported.
    void InstallProgram(ShaderType stage, ShaderProgram* program);
    ShaderProgram* GetProgram(ShaderType stage) const { return m_Programs[stage]; }
    bool IsSupported() const;
    bool UsesShadowKeywords() const;
    void RebindKeywordSpace(const LocalKeywordSpace& space);
    /// Marks them in all stages: variants for either set of keywords are not used any more.
    void MarkVariantsFailed(const ShaderKeywordSet& asked, const ShaderKeywordSet& found);
    bool HasFailedVariants() const;
    /// Call it only while nothing is drawn.
    void RemoveFailedVariants();

    /// Lets the device draw with the states for a pass's arguments.
    void Apply(GfxDevice& device, const ShaderPassArguments& arguments, const PropertyValueSources& sources) const;

    ShaderStateValue m_StencilRef;
    BlendValues m_Blend[kMaxSupportedRenderTargets];
    ShaderStateValue m_AlphaToMask;
    bool m_SeparateBlend = false; ///< else the first target's blending is everybody's
    ShaderStateValue m_DepthWrite;
    ShaderStateValue m_DepthTest;
    ShaderStateValue m_Culling;
    ShaderStateValue m_OffsetUnits;
    ShaderStateValue m_OffsetFactor;
    ShaderStateValue m_DepthClip{1.0F};
    ShaderStateValue m_Conservative;
    ShaderStateValue m_StencilReadMask{255.0F};
    ShaderStateValue m_StencilWriteMask{255.0F};
    StencilValues m_Stencil; ///< of both faces, where it says something
    StencilValues m_StencilFront;
    StencilValues m_StencilBack;
    int32_t m_GpuProgramID = -1;

private:
    struct Entry
    {
        uint32_t key;
        DeviceStates states;
        std::atomic<Entry*> next{nullptr};
    };

    template <class Visitor>
    void VisitValues(Visitor visit) const;

    std::atomic<Entry*> m_Entries{nullptr}; // the first one; each is whole before it is linked, and stays

    dynamic_array<FastPropertyName> m_PropertyIDs{kMemShader};
    bool m_IsPropertyDependent = false;

    ShaderProgram* m_Programs[kShaderTypeCount] = {};
    bool m_IsUnsupported = false; ///< the device cannot run one of the programs
};
