#include "Runtime/Camera/Camera.h"
#include "Runtime/Director/PlayableArguments.h"
#include "Runtime/Director/Textures/CameraPlayable.h"
#include "Runtime/Director/Textures/MaterialEffectPlayable.h"
#include "Runtime/Director/Textures/TextureMixerPlayable.h"
#include "Runtime/Director/Textures/TexturePlayableOutput.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Shaders/Material.h"

#define NAMESPACE "QuarnEngine.Experimental.Playables."
#define CAMERA NAMESPACE "CameraPlayable::"
#define EFFECT NAMESPACE "MaterialEffectPlayable::"
#define OUTPUT NAMESPACE "TexturePlayableOutput::"

static bool CreateCameraPlayable(PlayableGraph& graph, PPtr<Camera> camera, PlayableHandle* handle)
{
    auto& playable = graph.CreatePlayable<CameraPlayable>();
    playable.SetCamera(camera);
    *handle = playable.GetHandle();
    return true;
}

static bool CreateMaterialEffectPlayable(PlayableGraph& graph, PPtr<Material> material, int32_t pass,
                                         PlayableHandle* handle)
{
    auto& playable = graph.CreatePlayable<MaterialEffectPlayable>();
    playable.SetMaterial(material);
    playable.SetPass(pass);
    *handle = playable.GetHandle();
    return true;
}

static bool CreateTextureMixerPlayable(PlayableGraph& graph, PlayableHandle* handle)
{
    *handle = graph.CreatePlayable<TextureMixerPlayable>().GetHandle();
    return true;
}

static bool CreateTextureOutput(PlayableGraph& graph, ScriptingStringPtr name, PlayableOutputHandle* handle)
{
    *handle = graph.CreateOutput<TexturePlayableOutput>().GetHandle();
    return true;
}

static const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall<&CreateCameraPlayable>(CAMERA "InternalCreateCameraPlayable");
        BindInternalCall(CAMERA "ValidateType", [](Playable& playable)
                         { return playable.GetScriptingType() == GetCoreScriptingClasses().CameraPlayable; });
        BindInternalCall<&CameraPlayable::GetCamera>(CAMERA "GetCameraInternal");
        BindInternalCall<&CameraPlayable::SetCamera>(CAMERA "SetCameraInternal");

        BindInternalCall<&CreateMaterialEffectPlayable>(EFFECT "InternalCreateMaterialEffectPlayable");
        BindInternalCall(EFFECT "ValidateType", [](Playable& playable)
                         { return playable.GetScriptingType() == GetCoreScriptingClasses().MaterialEffectPlayable; });
        BindInternalCall<&MaterialEffectPlayable::GetMaterial>(EFFECT "GetMaterialInternal");
        BindInternalCall<&MaterialEffectPlayable::SetMaterial>(EFFECT "SetMaterialInternal");
        BindInternalCall<&MaterialEffectPlayable::GetPass>(EFFECT "GetPassInternal");
        BindInternalCall<&MaterialEffectPlayable::SetPass>(EFFECT "SetPassInternal");

        BindInternalCall<&CreateTextureMixerPlayable>(NAMESPACE
                                                      "TextureMixerPlayable::CreateTextureMixerPlayableInternal");

        BindInternalCall<&CreateTextureOutput>(NAMESPACE "TexturePlayableGraphExtensions::InternalCreateTextureOutput");
        BindInternalCall<&TexturePlayableOutput::GetTarget>(OUTPUT "InternalGetTarget");
        BindInternalCall<&TexturePlayableOutput::SetTarget>(OUTPUT "InternalSetTarget");
    });
