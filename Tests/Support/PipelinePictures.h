#pragma once

#include <cstdint>
#include <string>

class Camera;
class OffscreenDevice;
struct Picture;

/// Compares a picture of the window with what a render pipeline of the game's own draws for the camera, on black: one
/// by one, as instances, and in batches. Returns what differs, or an empty text.
///
///     if (std::string fault = FindPipelineDifference(seen, window, camera, kPerObjectLightProbe); !fault.empty())
std::string FindPipelineDifference(const Picture& seen, OffscreenDevice& window, Camera& camera,
                                   uint32_t perObjectData);
