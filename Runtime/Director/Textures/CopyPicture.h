#pragma once

class RenderTexture;

/// Makes the destination show what the source does, whatever their sizes and formats. The active targets stay the same.
void CopyPicture(RenderTexture& source, RenderTexture& destination);
