/*
 * Registers the native functions behind the script class QuarnEngine.Light: its settings, shadows
 * and command buffers. Small templates turn a place in the light's data into a getter and a
 * setter; the getter reads through GetData, while the setter calls a method of Light or goes
 * through Light::Modify with a Consequence for that kind of change. The setters here that refuse a
 * value fill the exception pointer and leave the light as it was. One static object at the end
 * takes a lambda that runs all the Bind functions, so a new property is a new line in one of them.
 */
#include "Runtime/CommandBuffers/ScriptingCommandBuffer.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Texture.h"
#include "Runtime/Lighting/Flares/Flare.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Lighting/LightManager.h"
#include "Runtime/Logging/LogEntry.h"

#define LIGHT "QuarnEngine.Light"

namespace
{
// Where a setting lies in a light's data.
template <auto kField>
constexpr auto kSetting = [](auto& data) -> auto&
{
    // A reference comes back because one selector serves both directions: getters copy from it,
    // and BindPlain and BindEnum assign through it.
    return data.*kField;
};
template <auto kField>
constexpr auto kShadowSetting = [](auto& data) -> auto&
{
    // C++ has no member pointer to a field within a field, so the shadow settings, and the mask
    // bits below, need selectors of their own.
    return data.m_Shadows.*kField;
};
constexpr auto kCullingMask = [](auto& data) -> auto&
{
    return data.m_CullingMask.m_Bits;
};

template <auto kFind, auto kSet>
void Bind(const char* name)
{
    // The lambda captures nothing, as kFind is a template argument. Only that allows it to be a
    // template argument of BindProperty in turn.
    BindProperty<[](Light& self) { return kFind(self.GetData()); }, kSet>(LIGHT, name);
}
template <auto kFind, Light::Consequence kConsequence>
void BindPlain(const char* name)
{
    using Value = std::remove_cvref_t<decltype(kFind(std::declval<SharedLightData&>()))>;
    using Argument = std::conditional_t<std::is_class_v<Value>, const Value&, Value>; // as calls get them
    // The value is stored as it comes, with no clamping; a setting that needs a check has to use
    // another binder. Structs arrive by const reference, numbers and flags by value.
    Bind<kFind, [](Light& self, Argument value)
         { self.Modify(kConsequence, [&](SharedLightData& data) { kFind(data) = value; }); }>(name);
}
template <float LightState::*kField>
void BindLimited(const char* name)
{
    // The member pointer itself goes to SetLimited, so one method of Light serves several float
    // settings and their limits stay out of the bindings.
    Bind<kSetting<kField>, [](Light& self, float value) { self.SetLimited(kField, value); }>(name);
}
/// Scripts can make any number into a value of an enum: those outside are refused.
template <auto kFind, int32_t kFirst, int32_t kLast, ParameterName kName>
void BindEnum()
{
    // kName is a template argument and not a parameter because the setter can't capture anything,
    // yet its error text needs the name.
    Bind<kFind, [](Light& self, int32_t value, ScriptingExceptionPtr* exception)
         {
             // Both ends are valid. For renderMode, bound with 0 and 2, a 2 is stored, while a 3
             // sets the exception and Modify isn't called.
             if (kFirst <= value && value <= kLast)
                 self.Modify(Light::kNotify, [value](SharedLightData& data) { kFind(data) = value; });
             else
                 *exception = CreateArgumentException("Invalid value for %s", kName.text);
         }>(kName.text);
}

void Reset(Light& self)
{
    // The settings have to be reset first, so that AwakeFromLoad works from the new values and not
    // from the old ones.
    self.Reset();
    self.AwakeFromLoad(kAwakeDefault); // it may shine already
}

void BindSettings()
{
    Bind<kSetting<&LightState::m_Type>, &Light::SetType>("type");
    Bind<kSetting<&LightState::m_Shape>, &Light::SetShape>("shape");
    Bind<kSetting<&LightState::m_Color>, &Light::SetColor>("color");
    Bind<kSetting<&LightState::m_Intensity>, &Light::SetIntensity>("intensity");
    // The range is read with GetRange and not straight from a field, so Bind with a selector
    // doesn't fit here.
    BindProperty<[](Light& self) { return self.GetData().GetRange(); }, &Light::SetRange>(LIGHT, "range");
    BindLimited<&LightState::m_SpotAngle>("spotAngle");
    BindLimited<&LightState::m_InnerSpotAngle>("innerSpotAngle");
    BindLimited<&LightState::m_CookieSize>("cookieSize");
    Bind<kSetting<&LightState::m_ColorTemperature>, &Light::SetColorTemperature>("colorTemperature");
    BindPlain<kSetting<&LightState::m_UseColorTemperature>, Light::kRecompute>("useColorTemperature");
    Bind<kSetting<&LightState::m_BounceIntensity>, &Light::SetBounceIntensity>("bounceIntensity");
    Bind<kSetting<&LightState::m_BakingOutput>, &Light::SetBakingOutput>("bakingOutput");
    BindEnum<kSetting<&LightState::m_RenderMode>, 0, 2, "renderMode">();
    BindProperty<&Light::GetCookie, &Light::SetCookie>(LIGHT, "cookie");
    BindProperty<&Light::GetFlare, &Light::SetFlare>(LIGHT, "flare");
    BindInternalCall<&Reset>(LIGHT "::Reset");

    // Modify is told nothing about a change except its consequence, so each line has to name the
    // right one. A wrong choice here still compiles and still stores the value.
    BindPlain<kCullingMask, Light::kTrack>("cullingMask");
    BindPlain<kSetting<&LightState::m_RenderingLayerMask>, Light::kTrack>("renderingLayerMask");
    BindPlain<kSetting<&LightState::m_LightShadowCasterMode>, Light::kTrack>("lightShadowCasterMode");
    BindPlain<kSetting<&LightState::m_UseBoundingSphereOverride>, Light::kStoreOnly>("useBoundingSphereOverride");
    BindPlain<kSetting<&LightState::m_BoundingSphereOverride>, Light::kStoreOnly>("boundingSphereOverride");
    BindPlain<kSetting<&LightState::m_UseViewFrustumForShadowCasterCull>, Light::kStoreOnly>(
        "useViewFrustumForShadowCasterCull");
}

void SetLayerShadowCullDistances(Light& self, std::span<const float> distances, ScriptingExceptionPtr* exception)
{
    // An empty array is valid and clears the distances. An array of 31 sets the exception, and the
    // distances stored before remain.
    if (!distances.empty() && distances.size() != 32)
        *exception = CreateArgumentException("Array needs to contain exactly 32 floats for layerShadowCullDistances "
                                             "(or 0/null to clear all distances).");
    else
        self.Modify(Light::kStoreOnly, [&](SharedLightData& data)
                    { data.layerShadowCullDistances.assign(distances.begin(), distances.end()); });
}

ScriptingArrayPtr GetLayerShadowCullDistances(Light& self)
{
    // The zeros stay when no distances are stored, so a script gets 32 floats in either case. The
    // setter stores none or exactly 32, which is what this array has room for.
    float distances[32] = {};
    std::ranges::copy(self.GetData().layerShadowCullDistances, distances);
    return StructArrayToScripting(distances, std::size(distances), GetScriptingClassOf<float>());
}

void BindShadows()
{
    BindEnum<kShadowSetting<&ShadowSettings::m_Type>, kShadowNone, kShadowSoft, "shadows">();
    // The lowest valid value is -1 here, not 0.
    BindEnum<kShadowSetting<&ShadowSettings::m_Resolution>, -1, 3, "shadowResolution">();
    BindPlain<kShadowSetting<&ShadowSettings::m_CustomResolution>, Light::kNotify>("shadowCustomResolution");
    Bind<kShadowSetting<&ShadowSettings::m_Strength>, &Light::SetShadowStrength>("shadowStrength");
    Bind<kShadowSetting<&ShadowSettings::m_Bias>, &Light::SetShadowBias>("shadowBias");
    Bind<kShadowSetting<&ShadowSettings::m_NormalBias>, &Light::SetShadowNormalBias>("shadowNormalBias");
    Bind<kShadowSetting<&ShadowSettings::m_NearPlane>, &Light::SetShadowNearPlane>("shadowNearPlane");
    BindPlain<kShadowSetting<&ShadowSettings::m_UseCullingMatrixOverride>, Light::kStoreOnly>(
        "useShadowMatrixOverride");
    BindPlain<kShadowSetting<&ShadowSettings::m_CullingMatrixOverride>, Light::kStoreOnly>("shadowMatrixOverride");

    BindInternalCall<&GetLayerShadowCullDistances>(LIGHT "::get_layerShadowCullDistances");
    BindInternalCall<&SetLayerShadowCullDistances>(LIGHT "::set_layerShadowCullDistances");
}

using CommandBuffer = Held<RenderingCommandBuffer>;

void AddCommandBuffer(Light& self, int32_t event, CommandBuffer buffer, uint32_t passes, uint32_t queue)
{
    // A null buffer is logged with the light's instance ID and otherwise ignored; the script gets
    // no exception.
    if (!buffer)
    {
        LogErrorObject(self.GetInstanceID(), "null CommandBuffer passed to Light.AddCommandBuffer");
        return;
    }
    // The queue type is set on the buffer itself. The light's list is given only the event, the
    // buffer and the passes.
    buffer->SetQueueType(queue);
    self.Modify(Light::kStoreOnly,
                [&](SharedLightData& data) { data.commandBuffers.AddCommandBuffer(event, *buffer, passes); });
}

void RemoveCommandBuffer(Light& self, int32_t event, CommandBuffer buffer)
{
    self.Modify(Light::kStoreOnly,
                [&](SharedLightData& data) { data.commandBuffers.RemoveCommandBuffer(event, buffer); });
}

void RemoveCommandBuffers(Light& self, int32_t event)
{
    self.Modify(Light::kStoreOnly, [&](SharedLightData& data) { data.commandBuffers.RemoveCommandBuffers(event); });
}

void RemoveAllCommandBuffers(Light& self)
{
    self.Modify(Light::kStoreOnly, [](SharedLightData& data) { data.commandBuffers.RemoveAllCommandBuffers(); });
}

void BindCommandBuffers()
{
    // There is a getter alone, so the property is read-only.
    BindProperty<[](Light& self) { return int32_t(self.GetData().commandBuffers.GetCommandBufferCount()); }>(
        LIGHT, "commandBufferCount");
    BindInternalCall(LIGHT "::GetCommandBuffers", [](Light& self, int32_t event)
                     { return CreateScriptingCommandBuffers(self.GetData().commandBuffers, event); });
    // This is the asynchronous call with the queue fixed to graphics, so the null check and the
    // storing are written once.
    BindInternalCall(LIGHT "::AddCommandBuffer", [](Light& self, int32_t event, CommandBuffer buffer, uint32_t passes)
                     { AddCommandBuffer(self, event, buffer, passes, kGraphicsQueue); });
    BindInternalCall<&AddCommandBuffer>(LIGHT "::AddCommandBufferAsync");
    BindInternalCall<&RemoveCommandBuffer>(LIGHT "::RemoveCommandBuffer");
    BindInternalCall<&RemoveCommandBuffers>(LIGHT "::RemoveCommandBuffers");
    BindInternalCall<&RemoveAllCommandBuffers>(LIGHT "::RemoveAllCommandBuffers");
}

// Nothing refers to this object by name: it exists for its constructor, which takes the lambda.
const CoreInternalCalls s_Calls(
    []
    {
        BindSettings();
        BindShadows();
        BindCommandBuffers();
        // This call takes no light, as it asks the manager about all lights that shine.
        BindInternalCall(LIGHT "::GetLights",
                         [](int32_t type, uint32_t layer) { return GetLightManager().GetLights(type, layer); });
    });
} // namespace
