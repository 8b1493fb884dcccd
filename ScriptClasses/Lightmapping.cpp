#include "ScriptClasses/Lights.h"

namespace QuarnEngine
{
namespace
{
/// A light as global illumination wants it.
struct LightDataGI
{
    struct LinearColor
    {
        float red, green, blue, intensity;
    };
    enum Mode : uint8_t
    {
        kRealtime,
        kMixed,
        kBaked
    };

    int32_t instanceID;
    int32_t cookieID;
    float cookieScale;
    LinearColor color;
    LinearColor indirectColor;
    Quaternion orientation;
    Vector3 position;
    float range;
    float coneAngle;
    float innerConeAngle;
    float shape[2];
    uint8_t type;
    Mode mode;
    bool castsShadows;
    uint8_t falloff;
};
static_assert(sizeof(LightDataGI) == 96);

/// What the light shines with at so many times its intensity, as on the surfaces that it reaches directly.
LightDataGI::LinearColor GetColor(Light* light, float factor)
{
    const auto toLinear = [](float channel)
    { return CallEngine<"QuarnEngine.Mathf::GammaToLinearSpace", float>(channel); };
    const Color color = light->GetColor();
    const float intensity = light->GetIntensity() * factor;
    if (!CallEngine<"QuarnEngine.Rendering.GraphicsSettings::get_lightsUseLinearIntensity", bool>())
        return {toLinear(color.r * intensity), toLinear(color.g * intensity), toLinear(color.b * intensity),
                intensity > 0 ? 1.0F : 0.0F};
    Color filter = {1, 1, 1, 1};
    if (CallEngine<"QuarnEngine.Light::get_useColorTemperature", bool>(light))
        filter = CallEngine<"QuarnEngine.Mathf::CorrelatedColorTemperatureToRGB_Injected", Color>(
            CallEngine<"QuarnEngine.Light::get_colorTemperature", float>(light));
    return {toLinear(color.r) * filter.r, toLinear(color.g) * filter.g, toLinear(color.b) * filter.b, intensity};
}

float ToRadians(float degrees)
{
    return degrees * 0.017453293F;
}

LightDataGI::Mode GetMode(Light* light)
{
    struct
    {
        int32_t occlusionLight, occlusionChannel, bakeType, mixedMode;
        uint8_t isBaked;
    } baking;
    CallEngine<"QuarnEngine.Light::get_bakingOutput_Injected">(light, &baking);
    if (!baking.isBaked)
        return LightDataGI::kRealtime;
    constexpr int32_t kMixedType = 1;
    return baking.bakeType == kMixedType ? LightDataGI::kMixed : LightDataGI::kBaked;
}

LightDataGI Describe(Light* light)
{
    constexpr uint8_t kTypes[] = {2, 0, 1, 3, 4}; // of spot, directional, point, rectangle, disc
    constexpr uint8_t kLegacyFalloff = 3;
    Transform* const transform = light->GetTransform();
    return {
        .instanceID = light->GetInstanceID(),
        .cookieScale = 1,
        .color = GetColor(light, 1),
        .indirectColor = GetColor(light, CallEngine<"QuarnEngine.Light::get_bounceIntensity", float>(light)),
        .orientation = transform->GetRotation(),
        .position = transform->GetPosition(),
        .range = light->GetRange(),
        .coneAngle = ToRadians(light->GetSpotAngle()),
        .innerConeAngle = ToRadians(CallEngine<"QuarnEngine.Light::get_innerSpotAngle", float>(light)),
        .shape = {1, 1},
        .type = kTypes[int(light->GetType())],
        .mode = GetMode(light),
        .castsShadows = light->GetShadows() != LightShadows::kNone,
        .falloff = kLegacyFalloff,
    };
}

const auto s_Lightmapping =
    Class<void>("QuarnEngine.Experimental.GlobalIllumination.Lightmapping", "QuarnEngine.CoreModule.dll")
        .StaticMethod("RequestLights",
                      [](Array<Light*>* lights, void* data, int32_t count)
                      {
                          for (int32_t i = 0; i < count; ++i)
                              static_cast<LightDataGI*>(data)[i] = Describe((*lights)[i]);
                      });
} // namespace
} // namespace QuarnEngine
