#pragma once

#include "Host/Media/MediaReader.h"
#include "Runtime/BaseClasses/PPtr.h"

class Texture;
class Texture2D;

/// Brings pictures from the memory of the machine's own kit into textures, on any graphics device. Main thread.
class AVFTextureOutput
{
public:
    AVFTextureOutput() = default;
    AVFTextureOutput(const AVFTextureOutput&) = delete;
    ~AVFTextureOutput();

    /// Draws a picture. It has colours; with `splitAlpha`, its right half is the transparency of the left one. The
    /// device reads it later, and holds it until then. Returns false when there is nothing to draw into, or no shader.
    bool Show(const std::shared_ptr<const Host::MediaPicture>& picture, bool splitAlpha, Texture* target,
              bool toLinear);

private:
    Texture2D* Upload(const std::shared_ptr<const Host::MediaPicture>& picture);

    PPtr<Texture2D> m_Texture; // the picture as it comes, upside down
};
