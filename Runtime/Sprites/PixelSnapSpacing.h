#pragma once

class Vector3f;

// Cameras that show pixel art without blur let sprites stand only on whole pixels.

/// The spacing in units; with 0 they may stand anywhere. Main thread only.
float GetPixelSnapSpacing();
void SetPixelSnapSpacing(float spacing);

/// Moves a position to the nearest multiple, and from the middle to the lower one.
Vector3f SnapToPixelSpacing(const Vector3f& position);
