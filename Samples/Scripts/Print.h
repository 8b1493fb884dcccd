#pragma once

#include "Samples/Scripts/Story.h"
#include "ScriptClasses/RenderPipelines.h"

namespace Lanterns
{
/// As long as it is the game's pipeline, everything looks as if it were printed on paper.
struct Print : Rendering::RenderPipelineAsset
{
    void Render(Rendering::ScriptableRenderContext context, List<Camera*>* cameras) override;
};
} // namespace Lanterns
