#pragma once

#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/Math/SphericalHarmonicsL2.h"

class ShaderPropertySheet;
struct BuiltinShaderParams;
struct GlobalShaderProperties;

// Forward rendering lights each object on its own: a main directional light in the base pass, the next few lights with
// a pass each, some more at the vertices, and all others as if their light came from everywhere.

/// One of the lights of an object.
struct ForwardLight
{
    const ActiveLight* light;
    float occlusion; ///< how much of it gets there
};

struct ForwardObjectLighting
{
    /// The part of a vertex light's strength that the base pass gives it.
    float GetVertexLightShare(const dynamic_array<ForwardLight>& lights, uint32_t vertexLight) const;
    /// Whether base passes may draw two objects with the same constants. Other lights have passes of their own.
    bool HasSameBaseLights(const ForwardObjectLighting& other, const dynamic_array<ForwardLight>& lights) const;

    Vector4f probe[SphericalHarmonicsL2::kShaderVectorCount]; ///< the light that comes from everywhere
    LightProbeMode probeMode = kLightProbesLightmapped;
    const ActiveLight* mainLight = nullptr;
    float mainLightOcclusion = 1;
    uint32_t firstLight = 0;       ///< in the list of all objects' lights
    uint32_t pixelLightCount = 0;  ///< with a pass each
    uint32_t vertexLightCount = 0; ///< in the list behind the pixel lights
    float lastPixelLightFade = 1;
    float lastVertexLightFade = 1;
};

/// The settings that decide which lights an object gets.
struct ForwardLightSettings
{
    bool operator==(const ForwardLightSettings&) const = default;

    LightProbeMode probeMode = kLightProbesAmbient;
    bool isLightmapped = false;
    bool isLitByVolume = false;    ///< by a light probe proxy volume, which has all light of probes
    bool isVertexLit = false;      ///< the first eight lights, at the vertices
    bool hasLightPasses = true;    ///< else all but the main light are left to the vertices
    bool hasMainLightOnly = false; ///< besides the light that comes from everywhere
    float missingOcclusion = 0;    ///< how much of the baked shadows is drawn instead, from 0 to 1
    uint32_t maximumPixelLights = 0;
};

/// Chooses among the lights that reach the object, which come with the most important first, and appends them.
/// `ownProperties` are the renderer's, and may be null.
ForwardObjectLighting BuildForwardLighting(const ForwardLightSettings& settings, const RenderNode& node,
                                           std::span<const PerObjectLight> candidates, const ActiveLights& activeLights,
                                           const LightProbeContext& lightProbes,
                                           const ShaderPropertySheet* ownProperties,
                                           dynamic_array<ForwardLight>& lights);

/// Where shaders find the lights of the next pass: the device's constants, and the properties and keywords of the draw.
struct LightShaderContext
{
    BuiltinShaderParams& constants;
    GlobalShaderProperties& properties;
    const Matrix4x4f& view;
    TextureID spotCookie = kNoTextureID; ///< what spotlights without a cookie shine through
};

void SetupNoLight(const LightShaderContext& context);
/// For the base pass: the main light, and up to four at the vertices.
void SetupForwardBaseLights(const ForwardObjectLighting& lighting, const dynamic_array<ForwardLight>& lights,
                            const LightShaderContext& context);
/// Sets the constants of a pass that adds a single light.
void SetupForwardLight(const SharedLightData& light, float intensity, const LightShaderContext& context);
/// Sets the lights of shaders that light vertices alone: up to eight.
void SetupVertexLights(const ForwardObjectLighting& lighting, const dynamic_array<ForwardLight>& lights,
                       const LightShaderContext& context);

/// The matrix that leads from the world to where the light's texture is read. Directional lights without a texture, and
/// area lights, have none.
bool CalculateLightMatrix(const SharedLightData& light, Matrix4x4f& out);
