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

static const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall(CAMERA "InternalCreateCameraPlayable",
                         [](PlayableGraph& graph, PPtr<Camera> camera, PlayableHandle* handle)
                         {
                             auto& playable = graph.CreatePlayable<CameraPlayable>();
                             playable.SetCamera(camera);
                             *handle = playable.GetHandle();
                             return true;
                         });
        BindInternalCall(CAMERA "ValidateType", [](Playable& playable)
                         { return playable.GetScriptingType() == GetCoreScriptingClasses().CameraPlayable; });
        BindInternalCall<&CameraPlayable::GetCamera>(CAMERA "GetCameraInternal");
        BindInternalCall<&CameraPlayable::SetCamera>(CAMERA "SetCameraInternal");

        BindInternalCall(EFFECT "InternalCreateMaterialEffectPlayable",
                         [](PlayableGraph& graph, PPtr<Material> material, int32_t pass, PlayableHandle* handle)
                         {
                             auto& playable = graph.CreatePlayable<MaterialEffectPlayable>();
                             playable.SetMaterial(material);
                             playable.SetPass(pass);
                             *handle = playable.GetHandle();
                             return true;
                         });
        BindInternalCall(EFFECT "ValidateType", [](Playable& playable)
                         { return playable.GetScriptingType() == GetCoreScriptingClasses().MaterialEffectPlayable; });
        BindInternalCall<&MaterialEffectPlayable::GetMaterial>(EFFECT "GetMaterialInternal");
        BindInternalCall<&MaterialEffectPlayable::SetMaterial>(EFFECT "SetMaterialInternal");
        BindInternalCall<&MaterialEffectPlayable::GetPass>(EFFECT "GetPassInternal");
        BindInternalCall<&MaterialEffectPlayable::SetPass>(EFFECT "SetPassInternal");

        BindInternalCall(NAMESPACE "TextureMixerPlayable::CreateTextureMixerPlayableInternal",
                         [](PlayableGraph& graph, PlayableHandle* handle)
                         {
                             *handle = graph.CreatePlayable<TextureMixerPlayable>().GetHandle();
                             return true;
                         });

        BindInternalCall(NAMESPACE "TexturePlayableGraphExtensions::InternalCreateTextureOutput",
                         [](PlayableGraph& graph, ScriptingStringPtr name, PlayableOutputHandle* handle)
                         {
                             *handle = graph.CreateOutput<TexturePlayableOutput>().GetHandle();
                             return true;
                         });
        BindInternalCall<&TexturePlayableOutput::GetTarget>(OUTPUT "InternalGetTarget");
        BindInternalCall<&TexturePlayableOutput::SetTarget>(OUTPUT "InternalSetTarget");
    });
