#pragma once

class RenderTexture;

/// Makes the destination show what the source does, whatever their sizes and formats. What is drawn into stays the
/// same.
void CopyPicture(RenderTexture& source, RenderTexture& destination);
