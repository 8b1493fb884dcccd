#pragma once

#include "ScriptClasses/Cameras.h"
#include "ScriptClasses/Materials.h"
#include "ScriptClasses/Playables.h"
#include "ScriptClasses/RenderTextures.h"

/// Pictures in playable graphs:
///
///     TextureMixerPlayable mixer = TextureMixerPlayable::Create(graph, 2);
///     graph.Connect(CameraPlayable::Create(graph, gate), 0, mixer, 0);
///     graph.Connect(CameraPlayable::Create(graph, hall), 0, mixer, 1);
///     TexturePlayableOutput::Create(graph, "monitor", monitor).SetSourcePlayable(mixer);
namespace QuarnEngine
{

#define CALL "QuarnEngine.Experimental.Playables.CameraPlayable::"
/// What a camera has last drawn into its target texture.
struct CameraPlayable : PlayableHandle
{
    static CameraPlayable Create(PlayableGraph graph, Camera* camera)
    {
        CameraPlayable playable;
        CallEngine<CALL "InternalCreateCameraPlayable", bool>(graph, camera, &playable);
        return playable;
    }

    Camera* GetCamera() const { return CallEngine<CALL "GetCameraInternal", Camera*>(*this); }
    void SetCamera(Camera* camera) const { CallEngine<CALL "SetCameraInternal">(*this, camera); }
};
#undef CALL

#define CALL "QuarnEngine.Experimental.Playables.MaterialEffectPlayable::"
/// Draws its inputs with a material, whose textures they are.
struct MaterialEffectPlayable : PlayableHandle
{
    /// With a pass of -1, all passes are drawn.
    static MaterialEffectPlayable Create(PlayableGraph graph, Material* material, int32_t pass = -1)
    {
        MaterialEffectPlayable playable;
        CallEngine<CALL "InternalCreateMaterialEffectPlayable", bool>(graph, material, pass, &playable);
        return playable;
    }

    Material* GetMaterial() const { return CallEngine<CALL "GetMaterialInternal", Material*>(*this); }
    void SetMaterial(Material* material) const { CallEngine<CALL "SetMaterialInternal">(*this, material); }
    int32_t GetPass() const { return CallEngine<CALL "GetPassInternal", int32_t>(*this); }
    void SetPass(int32_t pass) const { CallEngine<CALL "SetPassInternal">(*this, pass); }
};
#undef CALL

/// Lays its second input over the first.
struct TextureMixerPlayable : PlayableHandle
{
    static TextureMixerPlayable Create(PlayableGraph graph, int32_t inputCount = 0)
    {
        TextureMixerPlayable playable;
        CallEngine<"QuarnEngine.Experimental.Playables.TextureMixerPlayable::CreateTextureMixerPlayableInternal", bool>(
            graph, &playable);
        playable.SetInputCount(inputCount);
        return playable;
    }
};

#define NAMESPACE "QuarnEngine.Experimental.Playables."
struct TexturePlayableOutput : PlayableOutputHandle
{
    static TexturePlayableOutput Create(PlayableGraph graph, std::string_view name, RenderTexture* target)
    {
        TexturePlayableOutput output;
        CallEngine<NAMESPACE "TexturePlayableGraphExtensions::InternalCreateTextureOutput", bool>(graph, name, &output);
        output.SetTarget(target);
        return output;
    }

    RenderTexture* GetTarget() const
    {
        return CallEngine<NAMESPACE "TexturePlayableOutput::InternalGetTarget", RenderTexture*>(*this);
    }
    void SetTarget(RenderTexture* target) const
    {
        CallEngine<NAMESPACE "TexturePlayableOutput::InternalSetTarget">(*this, target);
    }
};
#undef NAMESPACE

} // namespace QuarnEngine
