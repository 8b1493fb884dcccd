#pragma once

#include <cstdint>

class RenderLoopContext;
struct RenderNode;

/// Whether cameras can render how far everything has moved since the last frame.
bool SupportsMotionVectors();

/// Since the frame before this one, as RendererUpdateManager counts them.
bool HasMoved(const RenderNode& node, uint32_t frame);

/// Does so, for a camera that wants it: what the camera's own motion does to the whole image, and over it the objects
/// that move by themselves. Shaders find it in "_CameraMotionVectorsTexture". Main thread; render jobs do the drawing.
void RenderMotionVectors(RenderLoopContext& context);
