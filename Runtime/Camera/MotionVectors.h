#pragma once

#include <cstdint>

class RenderLoopContext;
struct RenderNode;

/// Whether cameras can render how far everything has moved since the last frame.
bool SupportsMotionVectors();

/// Whether the node has moved since the frame before this one, as RendererUpdateManager counts frames.
bool HasMoved(const RenderNode& node, uint32_t frame);

/// Draws motion vectors for a camera that wants them: what the camera's own motion does to the whole image, and over it
/// the objects that move by themselves. Shaders find them in "_CameraMotionVectorsTexture". Main thread only; render
/// jobs do the drawing.
void RenderMotionVectors(RenderLoopContext& context);
