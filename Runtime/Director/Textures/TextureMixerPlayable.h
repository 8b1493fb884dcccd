#pragma once

#include "Runtime/Director/Textures/TexturePlayable.h"

class Texture;

/// Lays the picture of its second input over that of its first, and both over black. Their weights are their opacity,
/// as far as they have any: to fade from one to the other, only the second weight changes.
///
/// Inputs that don't play, or have no weight or no picture, don't count; of the others the first two do. The picture is
/// as wide as the wider one of them, and as high as the higher one: both fill it.
class TextureMixerPlayable final : public TexturePlayable
{
public:
    TextureMixerPlayable() { Initialize(); }

    void ProcessFrame(int32_t port, const PlayableFrameInfo& frame) override;
    ScriptingClassPtr GetScriptingType() const override;

private:
    /// Makes the material that all mixers share. The log says so when there is none.
    static void Initialize();
    /// The second texture may be null.
    static void Composite(const Texture& first, const Texture* second, RenderTexture& target, float firstAlpha,
                          float secondAlpha);
};
