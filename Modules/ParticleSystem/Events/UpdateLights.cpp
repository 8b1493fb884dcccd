#include "Modules/ParticleSystem/Events/LightsModule.h"
#include "Modules/ParticleSystem/ParticleRecord.h"
#include "Modules/ParticleSystem/ParticleSeedRandom.h"
#include "Modules/ParticleSystem/ParticleSystem.h"
#include "Modules/ParticleSystem/ParticleSystemRenderer.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemUpdateContext.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Lighting/Culling/LightCulling.h"
#include "Runtime/Math/QuaternionMath.h"

#include <algorithm>
#include <cmath>

// --- Making them ---

/// Culls and frames keep references to what they show: only lights that nobody else has may change.
SharedLightData& LightsModule::AddLight()
{
    SharedObjectRef<SharedLightData>* const found =
        std::find_if(m_UnusedLights.begin(), m_UnusedLights.end(),
                     [](const SharedObjectRef<SharedLightData>& light) { return light->IsOnlyReference(); });
    if (found != m_UnusedLights.end())
    {
        std::swap(*found, m_UnusedLights.back());
        m_Lights.push_back(std::move(m_UnusedLights.back()));
        m_UnusedLights.pop_back();
    }
    else
    {
        m_Lights.push_back(Adopt(NewWithLabel<SharedLightData>(kMemParticles, kMemParticles)));
        m_Lights.back()->ownerID = Object::AllocateNextInstanceID();
    }
    return *m_Lights.back();
}

void LightsModule::RetireLights()
{
    for (SharedObjectRef<SharedLightData>& light : m_Lights)
        m_UnusedLights.push_back(std::move(light));
    m_Lights.clear();
}

void LightsModule::ReleaseLights()
{
    templateLight = {};
    m_Lights.clear();
    m_UnusedLights.clear();
}

/// Looks where the particle flies.
static Matrix4x4f GetPlace(const Vector3f& position, const Vector3f& velocity, const Matrix4x4f& localToWorld)
{
    const Vector3f direction = localToWorld.MultiplyVector3(NormalizeSafe(velocity, Vector3f::kXAxis));
    Quaternionf rotation;
    if (!LookRotationToQuaternion(direction, Vector3f::kYAxis, rotation))
        LookRotationToQuaternion(direction, Vector3f::kXAxis, rotation);
    Matrix4x4f place;
    place.SetTR(localToWorld.MultiplyPoint3(position), rotation);
    return place;
}

/// The size of a particle as a single number.
static float GetSize(const ParticleBuffer& particles, size_t i, bool areMeshes)
{
    const ParticleVectors& sizes = particles.GetSizes();
    if (!particles.size3D)
        return sizes.x[i];
    const float area = sizes.x[i] * sizes.y[i];
    return areMeshes ? std::cbrt(area * sizes.z[i]) : std::sqrt(area);
}

void LightsModule::UpdateLights(ParticleSystemUpdateContext& context)
{
    constexpr uint32_t kRangeOffset = 0xAAA0982A, kIntensityOffset = 0x5B5B290A;
    RetireLights();
    const ParticleBuffer& particles = context.particles;
    if (!templateLight || !particles.hasLightFlags)
        return;
    const Matrix4x4f localToWorld =
        context.settings.IsInWorldSpace() ? Matrix4x4f::identity : context.state.localToWorld;
    const Vector3f& emitterScale = context.state.emitterScale;
    const float scale = std::max(std::cbrt(std::abs(emitterScale.x * emitterScale.y * emitterScale.z)), 1e-5F);
    for (size_t i = 0; i < particles.GetCount(); ++i)
    {
        if (!particles.lightFlags.Test(i))
            continue;
        SharedLightData& light = AddLight();
        const int32_t ownerID = light.ownerID;
        static_cast<LightState&>(light) = *templateLight;
        light.ownerID = ownerID;
        light.m_UseBoundingSphereOverride = false;
        light.m_UseViewFrustumForShadowCasterCull = true;

        const ParticleRecord particle = ReadParticle(particles, i);
        const float age = particle.GetNormalizedAge();
        light.m_Range *= scale * rangeCurve.Evaluate(age, ParticleSeedRandom(particle.randomSeed, kRangeOffset));
        if (sizeAffectsRange)
            light.m_Range *= GetSize(particles, i, context.state.renderer.drawsMeshes);
        light.m_Intensity *= intensityCurve.Evaluate(age, ParticleSeedRandom(particle.randomSeed, kIntensityOffset));
        if (useParticleColor || alphaAffectsIntensity)
        {
            ColorRGBA32 color = particle.color;
            if (context.modules.color.enabled)
                color = context.modules.color.EvaluateColor(particle, color);
            if (context.modules.colorBySpeed.enabled)
                color = context.modules.colorBySpeed.EvaluateColor(particle, color);
            if (useParticleColor)
                light.m_Color = ColorRGBAf(color);
            if (alphaAffectsIntensity)
                light.m_Intensity *= float(color.a) / 255;
        }
        light.localToWorld = GetPlace(particle.position, particle.velocity + particle.animatedVelocity, localToWorld);
        Matrix4x4f::Invert3DAffine(light.localToWorld, light.worldToLocal);
        light.Recompute();
    }
}

// --- Showing them ---

void LightsModule::AddVisibleLights(CullResults& cull, dynamic_array<ActiveLight>& found, int32_t type) const
{
    constexpr float kLeast = 1e-6F;
    const SceneCullingParameters& parameters = cull.parameters;
    if (!templateLight || templateLight->m_Type != type || !IsLightActive(*templateLight, parameters.cullingMask))
        return;
    const size_t count = std::min(m_Lights.size(), size_t(std::max(maxLights, 0)));
    for (size_t i = 0; i < count; ++i)
    {
        const SharedLightData& light = *m_Lights[i];
        if (light.m_Intensity < kLeast || light.GetRange() < kLeast)
            continue;
        const Sphere sphere = CalculateLightSphere(light);
        const bool isOutside =
            std::any_of(parameters.cullingPlanes, parameters.cullingPlanes + parameters.cullingPlaneCount,
                        [&](const Plane& plane) { return plane.GetDistance(sphere.center) < -sphere.radius; });
        Rectf rects[2];
        if (!isOutside && ComputeLightScreenRects(*cull.shadowCullData, light, sphere, rects) != 0)
            FillLocalActiveLight(found.emplace_back(), light, *cull.shadowCullData, sphere, rects, true, 1);
    }
}

void LightsModule::SetShown(bool areShown)
{
    static constexpr auto kAddLights = [](CullResults& cull, dynamic_array<ActiveLight>& found, int32_t type)
    {
        for (BaseRenderer* const renderer : cull.visibleRenderersByType[kRendererParticleSystem])
        {
            auto* const system =
                static_cast<ParticleSystemRenderer*>(renderer)->GetGameObject().GetComponent<ParticleSystem>();
            if (system && system->GetModules().lights.enabled)
                system->GetModules().lights.AddVisibleLights(cull, found, type);
        }
    };
    auto& callbacks = GlobalCallbacks::Get().addCustomActiveLights;
    if (callbacks.IsRegistered(+kAddLights) == areShown)
        return;
    if (areShown)
        callbacks.Register(+kAddLights);
    else
        callbacks.Unregister(+kAddLights);
}
