/*
 * Reduces the environment, materials and lights to hashes, so that a change shows by comparing two
 * of them. The functions fold in one value after another, which makes the order of the calls part
 * of the result. Matrices and the sun's direction pass through Quantize first, so that tiny
 * movements don't count, while colours and other settings go in exactly.
 */
#include "Modules/GlobalIllumination/Inputs/GIChangeHashes.h"

#include "Modules/GlobalIllumination/Data/SortedHashSet.h"
#include "Modules/GlobalIllumination/Inputs/GILightSet.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <limits>

// Hashes the bytes as they lie in memory. T must have no padding, or equal values could get
// different hashes; 0 and -0 differ as well.
template <class T>
static void Fold(Hash128& hash, const T& value)
{
    hash.Append(&value, sizeof(value));
}

// Turns a value into whole thousandths: 1.2342 becomes 1234.7 and then 1234. The cast cuts towards
// zero, so -1.2342 becomes -1233.
static int32_t Quantize(float value)
{
    constexpr double kMost = std::numeric_limits<int32_t>::max();
    const double thousandths = double(value) * 1000 + 0.5;
    // NaN is not equal to itself and gives 0. The clamp has to come before the cast, which is
    // undefined for numbers that don't fit.
    return thousandths == thousandths ? int32_t(std::clamp(thousandths, -kMost, kMost)) : 0;
}

// --- The environment ---

Hash128 ComputeEnvironmentLightingHash()
{
    // Goes into each environment hash, so another number here makes all earlier ones differ.
    constexpr int32_t kVersion = 201512230;
    const RenderSettings& settings = GetRenderSettings();
    const int32_t mode = settings.GetAmbientMode();
    const ColorRGBAf& sky = settings.GetAmbientSkyColor();
    Hash128 hash;
    if (settings.UsesSkyboxAmbient())
    {
        hash = ComputeSkyboxLightingHash(*settings.GetSkyboxMaterial());
        // Counts for a sky only, just as ComputeEnvironmentCubemap applies the intensity to a sky
        // but not to plain colours.
        Fold(hash, settings.GetAmbientIntensity());
    }
    else if (mode == kAmbientTrilight)
        for (const ColorRGBAf& color : {sky, settings.GetAmbientEquatorColor(), settings.GetAmbientGroundColor()})
            Fold(hash, GammaToLinearSpace(color));
    else if (sky.r != 0 || sky.g != 0 || sky.b != 0)
        Fold(hash, GammaToLinearSpace(sky));
    Fold(hash, mode);
    Fold(hash, kVersion);
    return hash;
}

Hash128 ComputeSkyboxLightingHash(const Material& skybox)
{
    const Light* const sun = GetRenderSettings().FindSun(RuntimeScene::kDefaultCullingMask);
    // The light shines along its Z axis, so the opposite points to the sun. Turning the sun
    // changes the hash, moving it doesn't. Without a sun a fixed direction stands in.
    const Vector3f toSun = sun ? sun->GetTransform().TransformDirection(-Vector3f::kZAxis) : -Vector3f::kZAxis;
    Hash128 direction;
    Fold(direction, std::array{Quantize(toSun.x), Quantize(toSun.y), Quantize(toSun.z)});
    Hash128 hash = ComputeMetaPassHash(&skybox);
    Fold(hash, direction);
    return hash;
}

// --- Materials ---

namespace
{
/// The hashes of a material's values, in whatever order they were added.
class PropertyHashes
{
public:
    // Begins with the name, so that equal values of two properties differ. The reference holds
    // until the next Add, which may move the array.
    Hash128& Add(FastPropertyName name)
    {
        const core::string_ref text = name.GetName();
        Hash128& hash = m_Hashes.emplace_back();
        hash.Append(text.data(), text.size());
        return hash;
    }

    void FoldInto(Hash128& hash)
    {
        // Makes the result independent of the order in which the property maps are walked.
        std::sort(m_Hashes.begin(), m_Hashes.end(), HashLess());
        hash.Append(m_Hashes.data(), m_Hashes.size() * sizeof(Hash128));
    }

private:
    dynamic_array<Hash128> m_Hashes{kMemTempAlloc};
};
} // namespace

Hash128 ComputeMetaPassHash(const Material* material)
{
    Hash128 hash;
    if (!material)
        return hash;
    const QuarnPropertySheet& saved = material->GetSavedProperties();
    PropertyHashes properties;
    for (const auto& [name, texture] : saved.m_TexEnvs)
    {
        Hash128& property = properties.Add(name);
        Fold(property, texture.m_Scale);
        Fold(property, texture.m_Offset);
        // Sampling modes count, but neither the texture's identity nor its pixels do. Whoever
        // changes pixels has to announce it in another way, as kUnknownEnvironment does for a sky.
        if (const Texture* found = texture.m_Texture)
        {
            const GLTextureSettings& settings = found->GetSettings();
            for (const int32_t mode : {int32_t(settings.m_WrapU), int32_t(settings.m_WrapV), int32_t(settings.m_WrapW),
                                       int32_t(settings.m_FilterMode)})
                Fold(property, mode);
        }
    }
    for (const auto& [name, value] : saved.m_Floats)
        Fold(properties.Add(name), value);
    for (const auto& [name, color] : saved.m_Colors)
        Fold(properties.Add(name), color);
    properties.FoldInto(hash);

    Fold(hash, material->GetLightmapFlags());
    const core::string keywords = material->GetShaderKeywordsString();
    hash.Append(keywords.data(), keywords.size());
    // This and the albedo boost don't belong to the material, yet they change how the same
    // material comes out.
    Fold(hash, int32_t(GetActiveColorSpace()));
    Fold(hash, GetLightingSettings()->GetAlbedoBoost());
    return hash;
}

// --- Lights ---

Hash128 ComputeMatrixHash(const Matrix4x4f& matrix)
{
    std::array<int32_t, 16> numbers;
    // Rounds number by number: one that goes from 2.0001 to 2.0003 stays 2000 and leaves the hash
    // as it was.
    std::transform(matrix.GetPtr(), matrix.GetPtr() + 16, numbers.begin(), &Quantize);
    Hash128 hash;
    Fold(hash, numbers);
    return hash;
}

Hash128 ComputeLightHash(const LightState& light)
{
    Matrix4x4f place = light.localToWorld;
    // A directional light shines alike from wherever it stands, so its position must not count.
    // Its rotation still does.
    if (light.m_Type == kLightDirectional)
        place.SetPosition(Vector3f::kZero);
    const GraphicsSettings& settings = GetGraphicsSettings();
    Hash128 hash;
    Fold(hash, light.m_Type);
    Fold(hash, ComputeMatrixHash(place));
    for (const float value : {light.GetRange(), light.m_SpotAngle})
        Fold(hash, value);
    Fold(hash, light.finalColor);
    Fold(hash, light.m_BounceIntensity);
    Fold(hash, light.m_Shadows.m_Type);
    Fold(hash, light.m_ColorTemperature);
    // These two settings change what the same colour and intensity of a light mean, so switching
    // them has to change the hashes of lights.
    Fold(hash, settings.m_LightsUseLinearIntensity);
    Fold(hash, settings.m_LightsUseColorTemperature);
    return hash;
}

Hash128 ComputeLightDataHash(const LightDataGI& light)
{
    // The three fields before `color` take 12 bytes, so 84 of the 96 are hashed. A new field
    // counts unless it is placed before `color`.
    constexpr size_t kBegin = offsetof(LightDataGI, color); // what lies before tells whose light it is
    Hash128 hash;
    hash.Append(reinterpret_cast<const uint8_t*>(&light) + kBegin, sizeof(light) - kBegin);
    return hash;
}
