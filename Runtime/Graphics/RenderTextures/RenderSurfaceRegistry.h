#pragma once

#include "Runtime/GfxDevice/RenderSurface.h"

class RenderTexture;

/// Finds the render texture that a surface belongs to. Scripts keep the addresses of surfaces in their `RenderBuffer`s,
/// and may do so for longer than the surfaces live: use none that is not in here, or a back buffer.
///
/// From any thread.
namespace RenderSurfaceRegistry
{
void Register(RenderSurfaceHandle surface, RenderTexture* texture);
void Unregister(RenderSurfaceHandle surface);
/// Returns null for the screen's surfaces, for null, and for surfaces that are gone.
RenderTexture* Find(RenderSurfaceHandle surface);
} // namespace RenderSurfaceRegistry
