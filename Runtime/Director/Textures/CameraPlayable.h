#pragma once

#include "Runtime/Director/Textures/TexturePlayable.h"

class Camera;

/// Shows what a camera has last drawn into its target texture. It doesn't have the camera draw, and a camera that draws
/// to the screen has nothing to show.
class CameraPlayable final : public TexturePlayable
{
public:
    void SetCamera(PPtr<Camera> camera) { m_Camera = camera; }
    Camera* GetCamera() const;

    void ProcessFrame(int32_t port, const PlayableFrameInfo& frame) override;
    ScriptingClassPtr GetScriptingType() const override;
    bool ConnectInput(Playable*, int32_t, int32_t) override { return false; }

private:
    PPtr<Camera> m_Camera;
};
