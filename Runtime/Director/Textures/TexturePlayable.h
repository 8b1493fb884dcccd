#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Director/Playable.h"

class RenderTexture;

/// A playable that makes pictures, into a texture of its own:
///
///     void SnowPlayable::ProcessFrame(int32_t port, const PlayableFrameInfo& frame)
///     {
///         if (RenderTexture* picture = GetOrCreateOutputTexture(256, 256))
///             Graphics::Blit(nullptr, picture, *m_Snow);
///     }
///
/// The last picture stays until there is another one. Mixers and outputs take it from here. Main thread only, as all
/// that is drawn.
class TexturePlayable : public Playable
{
public:
    TexturePlayable() : Playable(kPlayableTexture) {}

    Object* GetOutputObject() override;
    bool IsOfType(ScriptingClassPtr type) const override;
    void OnDestroy() override;

    /// Returns null before the first picture.
    RenderTexture* GetOutputTexture() const { return m_OutputTexture; }
    /// The texture of any playable. Null for those of other kinds.
    static RenderTexture* GetOutputTexture(const Playable& playable);

protected:
    /// If the texture is another one than before, its contents are undefined. Null when a side is below 1: then the
    /// last picture stays.
    RenderTexture* GetOrCreateOutputTexture(int32_t width, int32_t height);
    void ReleaseOutputTexture();

private:
    PPtr<RenderTexture> m_OutputTexture; // borrowed from the RenderBufferManager
};
