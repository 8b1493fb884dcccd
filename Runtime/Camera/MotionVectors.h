#pragma once

class RenderLoopContext;

/// Whether cameras can render how far everything has moved since the last frame.
bool SupportsMotionVectors();

/// Does so, for a camera that wants it.
// Provisional: no camera has them.
inline void RenderMotionVectors(RenderLoopContext& context) {}
