/*
 * Turns the text of a "Queue" tag into a number, from a known name and an optional offset, and
 * reports text that can't be understood as an error of the shader.
 */
#include "Runtime/Shaders/RuntimeShader/RenderQueue.h"

#include "Runtime/Core/String.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderTags.h"

#include <cstdlib>

bool ParseRenderQueue(core::string_ref text, int32_t& out)
{
    static constexpr struct
    {
        core::string_ref name;
        RenderQueue queue;
    } kQueues[] = {{"BACKGROUND", kRenderQueueBackground},
                   {"GEOMETRY", kRenderQueueGeometry},
                   {"ALPHATEST", kRenderQueueAlphaTest},
                   {"TRANSPARENT", kRenderQueueTransparent},
                   {"OVERLAY", kRenderQueueOverlay}};
    for (const auto& [name, queue] : kQueues)
    {
        if (!core::BeginsWithCaseInsensitive(text, name))
            continue;
        // strtol needs a terminating zero, which a part of a longer text doesn't have, so the rest
        // is copied.
        const core::string offsetText(text.substr(name.size()), kMemTempAlloc);
        char* end = nullptr;
        const long offset = strtol(offsetText.c_str(), &end, 10);
        // "Transparent+1" leaves "+1" and gives 3001. "Geometry" leaves nothing, which counts as 0
        // and gives 2000. "GeometryX" has no number and fails.
        if (end == offsetText.c_str() && !offsetText.empty())
            return false; // no other name begins like this one
        out = int32_t(queue + offset);
        return true;
    }
    return false;
}

int32_t GetRenderQueueFromTags(const ShaderTagMap& tags, int32_t missing, const Shader* shader)
{
    if (!tags.Contains(kShaderTagQueue))
        return missing;
    const core::string value = GetShaderTagName(tags.Get(kShaderTagQueue));
    // Parsing leaves this alone when it fails, so a wrong tag ends up as `missing` too.
    int32_t queue = missing;
    if (!ParseRenderQueue(value, queue))
        LogErrorObject(Object::PointerToID(shader), "Shader %s uses undefined Queue: '%s'",
                       shader ? shader->GetName() : "Unknown", value.c_str());
    return queue;
}
