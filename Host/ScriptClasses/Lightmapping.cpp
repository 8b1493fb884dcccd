/*
 * Answers the engine's request for lights by describing each one as a fixed record for global
 * illumination. RequestLights walks the array and has Describe write one LightDataGI a light into
 * the caller's buffer, which needs room for count records. Describe gathers the values from the
 * light and its transform, and converts colours, angles, type and mode on the way.
 */
#include "Host/ScriptClasses/Lights.h"

#include <cmath>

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
// The buffer is indexed in steps of this size, so a changed field would shift all records after
// the first. The last four fields take one byte each and fill up the 96.
static_assert(sizeof(LightDataGI) == 96);

float ToLinear(float channel)
{
    // The sRGB curve: a straight line near black, a power above it. 0.5 becomes about 0.214.
    return channel <= 0.04045F ? channel / 12.92F : std::pow((channel + 0.055F) / 1.055F, 2.4F);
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
    // The engine fills the struct in through the pointer, so the order and widths of its fields
    // matter.
    CallEngine<"QuarnEngine.Light::get_bakingOutput_Injected">(light, &baking);
    // Without baked data the light counts as realtime, whatever its bakeType says.
    if (!baking.isBaked)
        return LightDataGI::kRealtime;
    constexpr int32_t kMixedType = 1;
    return baking.bakeType == kMixedType ? LightDataGI::kMixed : LightDataGI::kBaked;
}

LightDataGI Describe(Light* light)
{
    // Indexed by the light's type, which has to be 0 to 4: a spot light, 0, becomes 2, and a
    // directional one, 1, becomes 0.
    constexpr uint8_t kTypes[] = {2, 0, 1, 3, 4}; // of spot, directional, point, rectangle, disc
    constexpr uint8_t kLegacyFalloff = 3;
    const Color color = light->GetColor();
    const float intensity = light->GetIntensity();
    const float bounce = CallEngine<"QuarnEngine.Light::get_bounceIntensity", float>(light);
    const LightDataGI::LinearColor linear = {ToLinear(color.r), ToLinear(color.g), ToLinear(color.b), intensity};
    Transform* const transform = light->GetTransform();
    // Fields that aren't named here, such as cookieID, become 0. The bounce changes only the
    // intensity of the indirect colour.
    return {
        .instanceID = light->GetInstanceID(),
        .cookieScale = 1,
        .color = linear,
        .indirectColor = {linear.red, linear.green, linear.blue, intensity * bounce},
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
