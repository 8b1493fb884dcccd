#pragma once

#include "Runtime/BaseClasses/BitField.h"
#include "Runtime/CommandBuffers/CommandBufferEvents.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/TextureBindingInfo.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Vector2f.h"

enum LightType : int32_t
{
    kLightSpot,
    kLightDirectional,
    kLightPoint,
    kLightRectangle,
    kLightDisc
};

enum LightmapBakeType : int32_t
{
    kLightMixed = 1,
    kLightBaked = 2,
    kLightRealtime = 4
};

enum LightShadowType : int32_t
{
    kShadowNone,
    kShadowHard,
    kShadowSoft
};

/// Moments at which a light's command buffers run.
enum LightEvent : int32_t
{
    kBeforeShadowMap,
    kAfterShadowMap,
    kBeforeScreenspaceMask,
    kAfterScreenspaceMask,
    kBeforeShadowMapPass,
    kAfterShadowMapPass,
    kLightEventCount
};

/// What is baked of a mixed light.
enum MixedLightingMode : int32_t
{
    kMixedSubtractive,
    kMixedIndirect,
    kMixedShadowMask
};

/// How much of a light is left to be done while the game runs.
enum LightRuntimeRole : uint32_t
{
    kLightRoleRealtime,
    kLightRoleBakedIndirect, ///< in part: see GetLightRuntimeRole
    kLightRoleBaked          ///< nothing
};

/// The results of baking a light.
struct LightBakingOutput
{
    static const char* GetTypeString() { return "LightBakingOutput"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    int32_t probeOcclusionLightIndex = -1;
    int32_t occlusionMaskChannel = -1; ///< 0 to 3; anything else means none
    int32_t lightmapBakeType = kLightRealtime;
    int32_t mixedLightingMode = kMixedShadowMask;
    bool isBaked = false;
};

struct ShadowSettings
{
    static const char* GetTypeString() { return "ShadowSettings"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    int32_t m_Type = kShadowNone;
    int32_t m_Resolution = -1; ///< -1: that of the quality level
    int32_t m_CustomResolution = -1;
    float m_Strength = 1;
    float m_Bias = 0.05F;
    float m_NormalBias = 0.4F;
    float m_NearPlane = 0.2F;
    bool m_UseCullingMatrixOverride = false;
    Matrix4x4f m_CullingMatrixOverride = Matrix4x4f::identity;
};

/// Every setting of a light, and what follows from them.
struct LightState
{
    /// How far it shines. Area lights reach as far beyond their edge.
    float GetRange() const { return m_Type == kLightRectangle || m_Type == kLightDisc ? areaRange : m_Range; }
    Vector3f GetPosition() const { return localToWorld.GetPosition(); }

    /// Brings everything into its limits.
    void CheckConsistency();
    /// Works out what follows from the settings and the place.
    void Recompute();

    int32_t ownerID = 0; ///< instance ID of the light

    // Settings, by their names in files.
    ColorRGBAf m_Color = ColorRGBAf(1, 1, 1, 1);
    BitField m_CullingMask{~0U};
    uint32_t m_RenderingLayerMask = 1;
    int32_t m_Type = kLightPoint;
    int32_t m_Shape = 0;
    float m_Intensity = 1;
    float m_Range = 10;
    Vector2f m_AreaSize = Vector2f(1, 1);
    float m_SpotAngle = 30; ///< of the whole cone, in degrees
    float m_InnerSpotAngle = 21.80208F;
    float m_CookieSize = 10;
    int32_t m_RenderMode = 0;
    LightBakingOutput m_BakingOutput;
    int32_t m_Lightmapping = kLightRealtime;
    int32_t m_LightShadowCasterMode = 0;
    bool m_DrawHalo = false;
    int32_t m_Cookie = 0; ///< instance ID
    float m_ColorTemperature = 6570;
    bool m_UseColorTemperature = false;
    ShadowSettings m_Shadows;
    bool m_UseBoundingSphereOverride = false;
    Vector4f m_BoundingSphereOverride = Vector4f(0, 0, 0, 0);
    bool m_UseViewFrustumForShadowCasterCull = true;
    float m_BounceIntensity = 1;

    // Values that follow from these, and from the transform.
    float spotCotangent = 3.7320507F; ///< of half the angle
    float spotSecant = 1.0352762F;
    bool hasCookie = false;
    TextureBindingInfo cookieBinding;
    ColorRGBAf finalColor = ColorRGBAf(1, 1, 1, 1); ///< linear, with the intensity
    Vector4f shaderColor = Vector4f(1, 1, 1, 1);    ///< the same in the project's colour space
    float areaRange = 10;
    Matrix4x4f localToWorld = Matrix4x4f::identity; ///< without scale
    Matrix4x4f worldToLocal = Matrix4x4f::identity;

    dynamic_array<float> layerShadowCullDistances; ///< 32, or none
};

/// The state of a light as frames see it: they hold references, and keep what was when they began. The light copies the
/// block before it changes anything in it, unless nobody else has it.
class SharedLightData final : public SharedObject, public LightState
{
public:
    explicit SharedLightData(MemLabelId label)
        : SharedObject(label), commandBuffers(label, CommandBufferEvents::kOfLight)
    {
    }
    SharedLightData(const SharedLightData& source, MemLabelId label)
        : SharedObject(label), LightState(source), commandBuffers(source.commandBuffers)
    {
    }

    /// Runs the command buffers that are attached to the event for one of the passes. Each pass has a bit: from 0 on
    /// for the sides of a point light, from 6 on for the cascades of a directional one, and 10 for the others.
    void ExecuteCommandBuffers(LightEvent event, uint32_t passes = CommandBufferEvents::kAllPasses) const;

    CommandBufferEvents commandBuffers;
};

/// The role that baking has left to the light.
LightRuntimeRole GetLightRuntimeRole(const LightState& light);
/// Whether the shadows of what stands still were baked, apart from the light.
bool HasShadowMask(const LightState& light);
