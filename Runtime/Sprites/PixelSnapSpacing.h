#pragma once

class Vector3f;

// Cameras that show pixel art without blur let sprites stand only on whole pixels.

/// In units; 0: anywhere. Main thread only.
float GetPixelSnapSpacing();
void SetPixelSnapSpacing(float spacing);

/// To the nearest multiple, and in the middle to the even one.
Vector3f SnapToPixelSpacing(const Vector3f& position);
