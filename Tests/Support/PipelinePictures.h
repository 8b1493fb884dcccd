#pragma once

#include <cstdint>
#include <functional>
#include <string>

class OffscreenDevice;
struct Picture;

/// Has a render pipeline of the game's own draw for all cameras. `flags` are RendererDrawingSettings::Flags.
void RenderAsAPipeline(uint32_t perObjectData = 0, uint32_t flags = 0);

/// Compares a picture of the window with what a render pipeline of the game's own draws for all cameras: one by one, as
/// instances, and in batches. `prepare` runs before each. Returns what is wrong, or an empty text.
///
///     if (std::string fault = FindPipelineDifference(seen, window, kPerObjectLightProbe); !fault.empty())
std::string FindPipelineDifference(const Picture& seen, OffscreenDevice& window, uint32_t perObjectData = 0,
                                   const std::function<void()>& prepare = {});
