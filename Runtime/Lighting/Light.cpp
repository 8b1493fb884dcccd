/*
 * Keeps a light's settings in a reference counted block that others may hold, and passes changes
 * on to whatever depends on them. Setters reach the block through GetWritableData, which first
 * makes a copy if somebody else holds it, then ReportChange tells the light manager and watchers,
 * and recomputes derived values, halo and flare as far as the change requires. AddToManager
 * refreshes the transform and these values before the light manager gets the light;
 * RemoveFromManager takes away the halo and flare as well. Animations go through the same setters
 * as other callers.
 */
#include "Runtime/Lighting/Light.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Camera/Halos/HaloManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Lighting/Flares/Flare.h"
#include "Runtime/Lighting/Flares/FlareManager.h"
#include "Runtime/Lighting/LightManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Modules/AnimationPropertyBindingTable.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>
#include <utility>

REGISTER_NATIVE_CLASS(Light, "Core", {.initialize = &Light::InitializeClass, .cleanup = &Light::CleanupClass})

// --- Animations ---

namespace
{
// Exists from InitializeClass to CleanupClass, and stays null when there is no animation module.
AnimationPropertyBindingTable* s_AnimatedProperties;

/// A getter of a number in the light's data, and the light's setter for it.
template <auto get, auto set>
void Animate(const char* path)
{
    // The getter and setter are template arguments, so the lambdas need no captures. A bool is
    // read as 0 or 1.
    s_AnimatedProperties->Add(
        path, [](Object& object) { return float(get(static_cast<Light&>(object).GetData())); },
        [](Object& object, float value) { set(static_cast<Light&>(object), value); });
}

// Reads the whole colour, replaces one channel and sets it again, so that the other three keep
// their values. Each animated channel thus causes a full recompute of its own.
template <float ColorRGBAf::*channel>
void AnimateColor(const char* path)
{
    Animate<[](const SharedLightData& data) { return data.m_Color.*channel; },
            [](Light& light, float value)
            {
                ColorRGBAf color = light.GetData().m_Color;
                color.*channel = value;
                light.SetColor(color);
            }>(path);
}

void RegisterAnimatedProperties(AnimationModuleInterface& animation)
{
    using Data = const SharedLightData&;
    constexpr uint32_t kBindingIndex = 25; // known to stored clips
    s_AnimatedProperties = NewWithLabel<AnimationPropertyBindingTable>(kMemAnimation);
    AnimateColor<&ColorRGBAf::r>("m_Color.r");
    AnimateColor<&ColorRGBAf::g>("m_Color.g");
    AnimateColor<&ColorRGBAf::b>("m_Color.b");
    AnimateColor<&ColorRGBAf::a>("m_Color.a");
    Animate<[](Data data) { return data.m_CookieSize; }, [](Light& light, float value) { light.SetCookieSize(value); }>(
        "m_CookieSize");
    // Curves give numbers between off and on: 0.5 or -1 switches the halo on, while anything
    // within 0.001 of zero switches it off.
    Animate<[](Data data) { return data.m_DrawHalo; },
            [](Light& light, float value) { light.SetDrawHalo(std::abs(value) > 0.001F); }>("m_DrawHalo");
    Animate<[](Data data) { return data.m_Intensity; }, [](Light& light, float value) { light.SetIntensity(value); }>(
        "m_Intensity");
    Animate<[](Data data) { return data.m_BounceIntensity; },
            [](Light& light, float value) { light.SetBounceIntensity(value); }>("m_BounceIntensity");
    Animate<[](Data data) { return data.GetRange(); }, [](Light& light, float value) { light.SetRange(value); }>(
        "m_Range");
    // This setter clamps, so a curve that overshoots to 1.2 stores 1 and logs a warning each time
    // it is applied.
    Animate<[](Data data) { return data.m_Shadows.m_Strength; },
            [](Light& light, float value) { light.SetShadowStrength(value); }>("m_Shadows.m_Strength");
    Animate<[](Data data) { return data.m_Shadows.m_Bias; },
            [](Light& light, float value) { light.SetShadowBias(value); }>("m_Shadows.m_Bias");
    Animate<[](Data data) { return data.m_Shadows.m_NormalBias; },
            [](Light& light, float value) { light.SetShadowNormalBias(value); }>("m_Shadows.m_NormalBias");
    Animate<[](Data data) { return data.m_Shadows.m_NearPlane; },
            [](Light& light, float value) { light.SetShadowNearPlane(value); }>("m_Shadows.m_NearPlane");
    Animate<[](Data data) { return data.m_SpotAngle; }, [](Light& light, float value) { light.SetSpotAngle(value); }>(
        "m_SpotAngle");
    Animate<[](Data data) { return data.m_InnerSpotAngle; },
            [](Light& light, float value) { light.SetInnerSpotAngle(value); }>("m_InnerSpotAngle");
    Animate<[](Data data) { return data.m_ColorTemperature; },
            [](Light& light, float value) { light.SetColorTemperature(value); }>("m_ColorTemperature");
    animation.RegisterCustomBinding(Light::GetClassType(), kBindingIndex, *s_AnimatedProperties);
}
} // namespace

void Light::InitializeClass()
{
    // Lets data stored under the first name still be read into m_BounceIntensity.
    RegisterAllowNameConversion("Light", "m_IndirectIntensity", "m_BounceIntensity");
    if (AnimationModuleInterface* const animation = GetAnimationModuleInterface())
        RegisterAnimatedProperties(*animation);
}

void Light::CleanupClass()
{
    DeleteWithLabel(std::exchange(s_AnimatedProperties, nullptr), kMemAnimation);
}

// --- Life ---

Light::Light(MemLabelId label, ObjectCreationMode mode)
    : Behaviour(label, mode, true), m_Data(NewWithLabel<SharedLightData>(label, label))
{
}

Light::~Light() = default;

// Gives up the light's reference here and not in the destructor. The block lives on while others
// hold it, but m_Data is null from now on, so neither GetData nor a setter may be called
// afterwards.
void Light::MainThreadCleanup()
{
    Behaviour::MainThreadCleanup();
    std::exchange(m_Data, nullptr)->Release();
}

void Light::Reset()
{
    Behaviour::Reset();
    // The results of baking, and the light's place, are no settings.
    LightState initial;
    // What must survive is copied out before GetWritableData is called, since that may replace
    // this block and release it.
    const SharedLightData& old = *m_Data;
    initial.ownerID = old.ownerID;
    initial.m_BakingOutput = old.m_BakingOutput;
    initial.localToWorld = old.localToWorld;
    initial.worldToLocal = old.worldToLocal;
    // The cast limits the assignment to the LightState part; what SharedLightData adds to it stays
    // as it is.
    static_cast<LightState&>(GetWritableData()) = initial;
}

void Light::CheckConsistency()
{
    Behaviour::CheckConsistency();
    GetWritableData().CheckConsistency();
}

void Light::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Behaviour::AwakeFromLoad(mode);
    GetWritableData().ownerID = GetInstanceID();
    // After loading from a file, or while the light is off, the transform is left alone here:
    // AddToManager reads it.
    if ((mode & kAwakeFromFile) == 0 && GetEnabled() && GetGameObject().IsActive())
        UpdateTransform();
    UpdateCookie();
    Recompute();
    // Comes last, so that listeners find the cookie and the derived values up to date.
    GetLightManager().OnLightChanged(*this);
}

void Light::AddToManager()
{
    // The transform comes first because derived values are computed after it, as in
    // OnTransformChanged, and the manager then receives finished data.
    UpdateTransform();
    Recompute();
    GetLightManager().AddLight(*this);
}

void Light::RemoveFromManager()
{
    GetLightManager().RemoveLight(*this);
    GetHaloManager().RemoveHalo(*this);
    GetFlareManager().DeleteFlare(*this);
}

// --- The place ---

void Light::UpdateTransform()
{
    SharedLightData& data = GetWritableData();
    const TransformAccess transform = GetGameObject().GetComponent<Transform>()->GetTransformAccess();
    // The scale is left out, so that a stretched game object does not stretch its light. It also
    // means that the matrix can be inverted even if the object's scale is zero.
    data.localToWorld.SetTRS(transform.GetPosition(), transform.GetRotation(), Vector3f::kOne);
    Matrix4x4f::Invert3DAffine(data.localToWorld, data.worldToLocal);
}

void Light::OnTransformChanged()
{
    UpdateTransform();
    // Recomputes the data alone: a flare follows its game object by itself and needs no update
    // here.
    GetWritableData().Recompute();
}

void Light::EnsureTransformUpToDate()
{
    // Updates all transforms that have changed, not just this one. The result arrives through
    // OnTransformChanged.
    if (m_IsInManager && !GetLightManager().IsTransformUpToDate(*this))
        GetLightManager().UpdateChangedTransforms();
}

// --- Settings ---

SharedLightData& Light::GetWritableData()
{
    // Copies on write. If a renderer holds the block, it keeps the old values while the light goes
    // on with a copy; if nobody does, the block is changed in place. References taken from GetData
    // earlier may therefore show an outdated block after any setter.
    if (!m_Data->IsOnlyReference())
    {
        auto* const copy = NewWithLabel<SharedLightData>(GetMemoryLabel(), *m_Data, GetMemoryLabel());
        copy->commandBuffers.Swap(m_Data->commandBuffers); // the light keeps those that scripts know
        std::exchange(m_Data, copy)->Release();
    }
    return *m_Data;
}

// The comparisons rely on the order of Consequence. A kNotify change, such as a new shadow bias,
// reaches the manager and the watchers, but leaves derived values, halo and flare alone.
void Light::ReportChange(Consequence consequence)
{
    if (consequence >= kNotify)
        GetLightManager().OnLightChanged(*this);
    if (consequence >= kTrack)
        ReportObjectChanged(this);
    if (consequence == kRecompute)
        Recompute();
}

void Light::Recompute()
{
    SharedLightData& data = GetWritableData();
    // Set before the data recomputes itself, so that this works with the present cookie. Halo and
    // flare follow last, as they take their colour from the data.
    data.hasCookie = GetCookie() != nullptr;
    data.Recompute();
    UpdateHalo();
    UpdateFlare();
}

// In linear colour space the stored colour must be converted for display: 0.5 becomes roughly
// 0.73. Alpha is no colour and is passed on unchanged.
ColorRGBAf Light::GetShownColor() const
{
    const Vector4f& light = m_Data->shaderColor;
    if (GetActiveColorSpace() != kLinearColorSpace)
        return ColorRGBAf(light.x, light.y, light.z, light.w);
    return ColorRGBAf(LinearToGammaSpace(light.x), LinearToGammaSpace(light.y), LinearToGammaSpace(light.z), light.w);
}

void Light::UpdateHalo()
{
    if (!m_Data->m_DrawHalo || !IsAddedToManager())
        return GetHaloManager().RemoveHalo(*this);
    // The scene's strength scales both size and brightness, the latter on the gamma curve. With
    // strength 0.5, a range of 10 gives a halo of size 5, and a rectangle of 2 by 4 gives 2, from
    // its longer side.
    const float strength = GetRenderSettings().GetHaloStrength(), brightness = LinearToGammaSpace(strength);
    const bool isArea = m_Data->m_Type == kLightRectangle || m_Data->m_Type == kLightDisc;
    const float size = isArea ? std::max(m_Data->m_AreaSize.x, m_Data->m_AreaSize.y) : m_Data->m_Range;
    GetHaloManager().UpdateHalo(*this, ColorRGBA32(GetShownColor() * brightness), strength * size);
}

// Strength and fade speed belong to the scene and not to the light, so a change of them shows only
// after another call. Without a flare, or while the light is off, the entry is removed.
void Light::UpdateFlare()
{
    if (!GetFlare() || !IsAddedToManager())
        return GetFlareManager().DeleteFlare(*this);
    constexpr uint32_t kIgnoredLayers = 6;
    const RenderSettings& settings = GetRenderSettings();
    GetFlareManager().UpdateFlare(*this, {.flare = m_Flare,
                                          .color = GetShownColor(),
                                          .brightness = settings.GetFlareStrength(),
                                          .fadeSpeed = settings.GetFlareFadeSpeed(),
                                          .ignoredLayers = kIgnoredLayers,
                                          .isDirectional = m_Data->m_Type == kLightDirectional});
}

// A disc is always baked, so choosing it overwrites the lightmapping mode. Choosing another type
// later does not bring the former mode back. Both fields change in one step, and the consequences
// run once.
void Light::SetType(int32_t type)
{
    Modify(kRecompute,
           [type](SharedLightData& data)
           {
               data.m_Type = type;
               if (type == kLightDisc)
                   data.m_Lightmapping = kLightBaked;
           });
}

void Light::SetLimited(float LightState::*field, float value)
{
    GetWritableData().*field = value;
    // Limits are applied before the change is reported, so that nobody is told of a value outside
    // them.
    CheckConsistency();
    ReportChange(kRecompute);
}

void Light::SetShadowStrength(float strength)
{
    // -0.2 becomes 0 and 1.5 becomes 1. NaN fails both comparisons and ends as 1, with the
    // warning, since it differs from every number.
    const float clamped = strength < 0 ? 0 : strength <= 1 ? strength : 1;
    if (clamped != strength)
        LogWarningObject(GetInstanceID(), "Shadow strength %f was clamped to 0..1 range.", strength);
    SetShadow(&ShadowSettings::m_Strength, clamped);
}

void Light::SetDrawHalo(bool draw)
{
    // The recompute that follows creates or removes the halo.
    Set(&LightState::m_DrawHalo, draw);
}

void Light::SetBakingOutput(const LightBakingOutput& output)
{
    GetWritableData().m_BakingOutput = output;
    ReportChange(kNotify);
}

Texture* Light::GetCookie() const
{
    // The data stores an instance ID, which is resolved to a texture at each call.
    return PPtr<Texture>(m_Data->m_Cookie);
}

void Light::UpdateCookie()
{
    SharedLightData& data = GetWritableData();
    const Texture* const cookie = GetCookie();
    data.hasCookie = cookie != nullptr;
    // Recompute refreshes only hasCookie. The binding is filled here, so whoever changes the
    // cookie's ID must call this, too.
    FillTextureBindingInfo(data.cookieBinding, cookie);
}

void Light::SetCookie(Texture* texture)
{
    // Setting the same texture again neither copies the data nor notifies anybody.
    if (texture == GetCookie())
        return;
    GetWritableData().m_Cookie = PPtr<Texture>(texture).GetInstanceID();
    CheckConsistency();
    UpdateCookie();
    ReportChange(kRecompute);
}

Flare* Light::GetFlare() const
{
    return m_Flare;
}

void Light::SetFlare(Flare* flare)
{
    // The flare lies in the light and not in the shared data, so no copy is needed, and only the
    // flare manager is told.
    m_Flare = flare;
    UpdateFlare();
}

// Runs the whole chain for lights in use, because the colour space and the scene's strengths are
// read only while recomputing.
void Light::UpdateAll()
{
    for (Light* light : FindAllObjects<Light>())
        if (light->IsAddedToManager()) // others do so when they are switched on
            light->ReportChange(kRecompute);
}
