#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

#include <cstdint>

// The tags of subshaders and passes are pairs of names and values, like "LightMode" and "ForwardBase". Both are
// numbers:
//
//     static const int32_t s_Outline = GetShaderTagID("Outline");
//     if (pass.GetTags().Get(kShaderTagLightMode) == s_Outline) ...

/// Names that differ only in their ASCII case have the same ID, as long as the engine runs. 0 for no name. Any thread
/// may ask.
int32_t GetShaderTagID(core::string_ref name);
/// The name as it was first written; "<unknown tag>" for a number that nobody has.
core::string GetShaderTagName(int32_t id);

/// The tags that the engine itself knows.
enum ShaderTag : int32_t
{
    kShaderTagInvalid,
    kShaderTagLightMode,
    kShaderTagShadowCaster,
    kShaderTagShadowCollector,
    kShaderTagVertex,
    kShaderTagVertexLM,
    kShaderTagVertexLMRGBM,
    kShaderTagTrue,
    kShaderTagQueue,
    kShaderTagRequireOptions,
    kShaderTagForceNoShadowCasting,
    kShaderTagIgnoreProjector,
    kShaderTagShadowSupport,
    kShaderTagPassFlags,
    kShaderTagRenderType,
    kShaderTagDisableBatching,
    kShaderTagLodFading,
    kShaderTagRenderPipeline,
    kShaderTagAlways,
    kShaderTagForwardBase,
    kShaderTagForwardAdd,
    kShaderTagPrepassBase,
    kShaderTagPrepassFinal,
    kShaderTagDeferred,
    kShaderTagMeta,
    kShaderTagMotionVectors,
    kShaderTagNeverExecuted,
    kShaderTagSRPDefaultUnlit,
    kShaderTagGrabPass,
    kShaderTagCount
};

/// The purpose of a pass, from its "LightMode" tag. Variant collections store the numbers.
enum ShaderLightMode : int32_t
{
    kLightModeAlways,
    kLightModeVertex,
    kLightModeVertexLM,
    kLightModeVertexLMRGBM,
    kLightModeForwardBase,
    kLightModeForwardAdd,
    kLightModePrepassBase,
    kLightModePrepassFinal,
    kLightModeShadowCaster,
    kLightModeShadowCollector,
    kLightModeDeferred,
    kLightModeMeta,
    kLightModeMotionVectors,
    kLightModeNeverExecuted,
    kLightModeSRPDefaultUnlit,
    kLightModeGrabPass,
    kLightModeCount
};

/// The tag that stands for each light mode.
inline constexpr ShaderTag kLightModeTags[kLightModeCount] = {
    kShaderTagAlways,        kShaderTagVertex,          kShaderTagVertexLM,        kShaderTagVertexLMRGBM,
    kShaderTagForwardBase,   kShaderTagForwardAdd,      kShaderTagPrepassBase,     kShaderTagPrepassFinal,
    kShaderTagShadowCaster,  kShaderTagShadowCollector, kShaderTagDeferred,        kShaderTagMeta,
    kShaderTagMotionVectors, kShaderTagNeverExecuted,   kShaderTagSRPDefaultUnlit, kShaderTagGrabPass};

/// Tags of a subshader or pass, each name once, in the order of their numbers.
class ShaderTagMap
{
public:
    struct Tag
    {
        int32_t name;
        int32_t value;

        bool operator==(const Tag&) const = default;
    };

    explicit ShaderTagMap(MemLabelId label = kMemShader) : m_Tags(label) {}

    void Set(int32_t name, int32_t value);
    void SetAll(const ShaderTagMap& others);
    void Remove(int32_t name);
    int32_t Get(int32_t name, int32_t missing = 0) const;
    bool Contains(int32_t name) const;
    void Clear() { m_Tags.clear(); }

    const Tag* begin() const { return m_Tags.begin(); }
    const Tag* end() const { return m_Tags.end(); }
    size_t size() const { return m_Tags.size(); }

private:
    size_t LowerBound(int32_t name) const;

    dynamic_array<Tag> m_Tags;
};
