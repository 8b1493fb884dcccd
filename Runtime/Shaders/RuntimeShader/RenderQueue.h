#pragma once

#include "Runtime/Core/StringRef.h"

#include <cstdint>

class Shader;
class ShaderTagMap;

/// When a shader is drawn: those with lower numbers come first. Shaders name them in their "Queue" tag, like
/// "Transparent+1".
enum RenderQueue : int32_t
{
    kRenderQueueBackground = 1000,
    kRenderQueueGeometry = 2000,
    kRenderQueueAlphaTest = 2450,
    kRenderQueueLastOpaque = 2500, ///< what comes later is transparent
    kRenderQueueTransparent = 3000,
    kRenderQueueOverlay = 4000
};

/// Returns false, with `out` as it was, when the text is no queue.
bool ParseRenderQueue(core::string_ref text, int32_t& out);
/// Gives `missing` when there is no such tag, or a wrong one, which is an error of the shader. `shader` may be null.
int32_t GetRenderQueueFromTags(const ShaderTagMap& tags, int32_t missing, const Shader* shader);
