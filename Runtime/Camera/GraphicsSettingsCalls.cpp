/*
 * Binds the functions through which scripts read and change the graphics settings. One static
 * object holds the function that makes all bindings, in groups for plain fields, built-in shaders
 * and render pipelines. The bound lambdas look up the settings anew on each call and keep no
 * state. Those that use GetGraphicsSettings dereference its result, so they need the global
 * managers to be loaded. Some setters go through the class's own setters, which report changes,
 * while others write the field directly.
 */
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Shaders/Shader.h"

// A macro and not a constant, since the names below are joined from adjacent literals at compile
// time: SETTINGS "get_" "lightsUseLinearIntensity" becomes one string.
#define SETTINGS "QuarnEngine.Rendering.GraphicsSettings::"

// The lambda's deduced return type is a plain value, so scripts get a copy of the field and no
// reference into the settings.
#define BIND_GETTER(name, field) BindInternalCall(SETTINGS "get_" name, [] { return GetGraphicsSettings().field; })
// The parameter takes its type from the field's declaration and follows when that changes. The
// macro expands to two statements, so it can't be the body of an if without braces.
#define BIND_PROPERTY(name, field, setter)                                                                             \
    BIND_GETTER(name, field);                                                                                          \
    BindInternalCall(SETTINGS "set_" name,                                                                             \
                     [](decltype(GraphicsSettings::field) value) { GetGraphicsSettings().setter(value); })
/// A field that may change without anybody being told.
#define BIND_FIELD(name, field)                                                                                        \
    BIND_GETTER(name, field);                                                                                          \
    BindInternalCall(SETTINGS "set_" name,                                                                             \
                     [](decltype(GraphicsSettings::field) value) { GetGraphicsSettings().field = value; })

namespace
{
void BindFields()
{
    BIND_PROPERTY("transparencySortMode", m_TransparencySortMode, SetTransparencySortMode);
    // Written out by hand, because the setter takes the vector by reference where BIND_PROPERTY
    // would declare it by value.
    BIND_GETTER("transparencySortAxis_Injected", m_TransparencySortAxis);
    BindInternalCall(SETTINGS "set_transparencySortAxis_Injected",
                     [](const Vector3f& axis) { GetGraphicsSettings().SetTransparencySortAxis(axis); });
    // This and the next two properties end in SetForLights: a new value also updates all lights,
    // while setting the same value again does nothing.
    BIND_PROPERTY("realtimeDirectRectangularAreaLights", m_RealtimeDirectRectangularAreaLights,
                  SetRealtimeDirectRectangularAreaLights);
    BIND_PROPERTY("lightsUseLinearIntensity", m_LightsUseLinearIntensity, SetLightsUseLinearIntensity);
    BIND_PROPERTY("lightsUseColorTemperature", m_LightsUseColorTemperature, SetLightsUseColorTemperature);
    BIND_PROPERTY("lightProbeOutsideHullStrategy", m_LightProbeOutsideHullStrategy, SetLightProbeOutsideHullStrategy);
    BIND_FIELD("defaultRenderingLayerMask", m_DefaultRenderingLayerMask);
    BIND_FIELD("logWhenShaderIsCompiled", m_LogWhenShaderIsCompiled);
    BIND_FIELD("disableBuiltinCustomRenderTextureUpdate", m_DisableBuiltinCustomRenderTextureUpdate);
    BIND_FIELD("cameraRelativeLightCulling", m_CameraRelativeLightCulling);
    BIND_FIELD("cameraRelativeShadowCulling", m_CameraRelativeShadowCulling);
    // Bound for reading alone; there is no matching "set_" name.
    BIND_GETTER("videoShadersIncludeMode", m_VideoShadersIncludeMode);

    // Static functions on a static flag, so these two work even before the managers are loaded.
    BindInternalCall<&GraphicsSettings::GetUseSRPBatching>(SETTINGS "get_useScriptableRenderPipelineBatching");
    BindInternalCall<&GraphicsSettings::SetUseSRPBatching>(SETTINGS "set_useScriptableRenderPipelineBatching");
}

void BindShaders()
{
    // Type numbers from scripts aren't checked here. FindBuiltinShaderSettings maps unknown ones
    // to deferred shading, for reading and for writing.
    BindInternalCall(SETTINGS "GetShaderMode",
                     [](int32_t type) { return GetGraphicsSettings().GetBuiltinShaderSettings(type).m_Mode; });
    BindInternalCall(SETTINGS "SetShaderMode",
                     [](int32_t type, int32_t mode) { GetGraphicsSettings().SetShaderMode(type, mode); });
    // The return type is spelled out to turn the stored PPtr into a pointer; a deduced one would
    // be the PPtr itself.
    BindInternalCall(SETTINGS "GetCustomShader",
                     [](int32_t type) -> Shader*
                     { return GetGraphicsSettings().GetBuiltinShaderSettings(type).m_Shader; });
    BindInternalCall(SETTINGS "SetCustomShader",
                     [](int32_t type, const Shader* shader) { GetGraphicsSettings().SetCustomShader(type, shader); });
    // Numbers out of range give false, and so does every define until SelectPlatformShaderDefines
    // has found an entry with bits set.
    BindInternalCall(SETTINGS "HasShaderDefine",
                     [](int32_t tier, int32_t define) { return GetGraphicsSettings().HasShaderDefine(tier, define); });
}

// --- Render pipelines. Their assets are scriptable objects. ---

/// The default one, then those of the quality levels, as often as they are named.
ScriptingArrayPtr GetAllConfiguredRenderPipelines()
{
    // Collected in a list first, as the number of pipelines is known only after the empty ones are
    // left out.
    dynamic_array<ScriptingObjectPtr> pipelines(kMemTempAlloc);
    const auto add = [&](MonoBehaviour* pipeline)
    {
        // Levels without a pipeline are skipped, so positions in the result don't match level
        // numbers. With A as the default and levels of B, none and A, the result is A, B, A.
        if (pipeline)
            pipelines.push_back(GetOrCreateScriptingWrapper(pipeline));
    };
    add(GetGraphicsSettings().m_CustomRenderPipeline);
    for (const QualitySetting& level : GetQualitySettings().GetLevels())
        add(level.customRenderPipeline);
    // The length is that of the list, so it is 0 when neither the project nor a level names a
    // pipeline.
    return CreateScriptingObjectArray(pipelines.data(), uint32_t(pipelines.size()),
                                      GetCoreScriptingClasses().ScriptableObject);
}

void BindRenderPipelines()
{
    // The current pipeline prefers that of the quality level and may be asked for before the
    // managers are loaded. The default one below is the project's field alone.
    BindInternalCall<&GraphicsSettings::GetCurrentRenderPipeline>(SETTINGS "get_INTERNAL_currentRenderPipeline");
    BindInternalCall(SETTINGS "get_INTERNAL_defaultRenderPipeline",
                     []() -> MonoBehaviour* { return GetGraphicsSettings().m_CustomRenderPipeline; });
    // Has no visible effect on the current pipeline while the quality level has its own.
    BindInternalCall(SETTINGS "set_INTERNAL_defaultRenderPipeline",
                     [](const MonoBehaviour* asset) { GetGraphicsSettings().SetDefaultRenderPipeline(asset); });
    BindInternalCall<&GetAllConfiguredRenderPipelines>(SETTINGS "GetAllConfiguredRenderPipelines");

    // The map's keys are strings of their own, so the name passed in needs to last only for the
    // call.
    BindInternalCall(SETTINGS "RegisterRenderPipeline", [](const core::string& name, const Object* settings)
                     { GetGraphicsSettings().RegisterRenderPipeline(name, settings); });
    BindInternalCall(SETTINGS "UnregisterRenderPipeline",
                     [](const core::string& name) { GetGraphicsSettings().UnregisterRenderPipeline(name); });
    // Gives null for a name that isn't registered.
    BindInternalCall(SETTINGS "GetSettingsForRenderPipeline",
                     [](const core::string& name) { return GetGraphicsSettings().GetSettingsForRenderPipeline(name); });
}

// Nothing else calls the three Bind functions, so a new group of bindings has to be added to this
// lambda.
const CoreInternalCalls s_Calls(
    []
    {
        // Uses the pointer getter, so that scripts get null instead of a null dereference while
        // the managers aren't loaded.
        BindInternalCall(SETTINGS "GetGraphicsSettings", [] { return GetGraphicsSettingsPtr(); });
        BindFields();
        BindShaders();
        BindRenderPipelines();
    });
} // namespace
