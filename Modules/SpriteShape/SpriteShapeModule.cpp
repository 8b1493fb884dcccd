/*
 * Binds the script-side calls of sprite shapes to native code. Registration hands over a module
 * whose hook binds two groups: calls on a renderer, and calls on a utility class. Scripts that
 * make their own geometry set the sizes, ask where to write, and pass the fence of their jobs with
 * Prepare. The sizes and places come from the renderer's scripted shape, and reaching it waits for
 * the stored fence. The utility calls take a whole description of a shape instead.
 */
#include "Modules/SpriteShape/SpriteShapeRenderer.h"
#include "Modules/SpriteShape/SpriteShapeUtility.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

#define RENDERER "QuarnEngine.Q2D.SpriteShapeRenderer"
#define UTILITY "QuarnEngine.Q2D.SpriteShapeUtility"

/// Null ones stay as such.
static dynamic_array<PPtr<Sprite>> GetSprites(ScriptingArrayPtr array)
{
    // The place in the result equals the place in the script's array. The renderer relies on that
    // when it looks up m_Sprites by a part's number.
    dynamic_array<int32_t> instanceIDs(kMemTempAlloc);
    ScriptingObjectArrayToInstanceIDs(instanceIDs, array);
    dynamic_array<PPtr<Sprite>> sprites;
    for (const int32_t instanceID : instanceIDs)
        sprites.push_back(PPtr<Sprite>(instanceID));
    return sprites;
}

static SpriteShapeDataInfo GetDataInfo(SpriteShapeRenderer& self, int32_t arrayType)
{
    switch (arrayType)
    {
    case 0:
        return self.GetScriptedShape().GetIndices();
    case 1:
        return self.GetScriptedShape().GetSegments();
    case 2:
        // The box is handed out as an array of one. The pointer leads right into the renderer, so
        // what scripts write there becomes the bounds when RebuildRenderData takes m_LocalAABB
        // over.
        return {&self.GetLocalAABBForWriting(), 1, 0, sizeof(AABB)};
    default:
        LogMessage("GetDataInfo is called with an invalid arrayType");
        return {};
    }
}

static void BindRenderer()
{
    using R = SpriteShapeRenderer;
    BindProperty<&R::GetColor, &R::SetColor>(RENDERER, "color");
    BindProperty<&R::GetMaskInteraction, &R::SetMaskInteraction>(RENDERER, "maskInteraction");
    BindInternalCall(
        RENDERER "::Prepare_Injected",
        [](R& self, const JobFence& fence, const ScriptShapeParameters& parameters, ScriptingArrayPtr sprites)
        { self.Prepare(fence, SpriteShapeUtility::GetFillTexture(parameters), GetSprites(sprites)); });
    // GetScriptedShape waits for the geometry fence first, so no array changes its size under a
    // job that still writes to it.
    BindInternalCall(RENDERER "::SetSegmentCount",
                     [](R& self, int32_t count) { self.GetScriptedShape().SetSegmentCount(count); });
    BindInternalCall(RENDERER "::SetMeshDataCount", [](R& self, int32_t vertexCount, int32_t indexCount)
                     { self.GetScriptedShape().SetMeshSize(vertexCount, indexCount, ScriptedShape::kLeastChannels); });
    BindInternalCall(RENDERER "::SetMeshChannelInfo",
                     [](R& self, int32_t vertexCount, int32_t indexCount, uint32_t channels)
                     { self.GetScriptedShape().SetMeshSize(vertexCount, indexCount, channels); });
    BindInternalCall<&GetDataInfo>(RENDERER "::GetDataInfo_Injected");
    BindInternalCall(RENDERER "::GetChannelInfo_Injected",
                     [](R& self, int32_t channel) { return self.GetScriptedShape().GetChannel(channel); });
    BindInternalCall<&R::SetLocalBounds>(RENDERER "::SetLocalAABB_Injected");
}

static void BindUtility()
{
    // The braces fill the description by position. Sprites and corners have the same type, so the
    // compiler wouldn't notice if they were swapped.
    BindInternalCall(
        UTILITY "::Generate_Injected",
        [](Mesh* mesh, const ScriptShapeParameters& parameters, std::span<const ScriptControlPoint> points,
           std::span<const ScriptPointMetaData> metaData, std::span<const ScriptAngleRange> angleRanges,
           ScriptingArrayPtr sprites, ScriptingArrayPtr corners, ScriptingExceptionPtr* exception)
        {
            return SpriteShapeUtility::Generate(
                mesh, {parameters, points, metaData, angleRanges, GetSprites(sprites), GetSprites(corners)}, exception);
        });
    BindInternalCall(UTILITY "::GenerateSpriteShape_Injected",
                     [](SpriteShapeRenderer* renderer, const ScriptShapeParameters& parameters,
                        std::span<const ScriptControlPoint> points, std::span<const ScriptPointMetaData> metaData,
                        std::span<const ScriptAngleRange> angleRanges, ScriptingArrayPtr sprites,
                        ScriptingArrayPtr corners, ScriptingExceptionPtr* exception)
                     {
                         SpriteShapeUtility::GenerateSpriteShape(
                             renderer,
                             {parameters, points, metaData, angleRanges, GetSprites(sprites), GetSprites(corners)},
                             exception);
                     });
}

static void BindCalls()
{
    BindRenderer();
    BindUtility();
}

void RegisterModule_SpriteShape()
{
    // Static, so that the module outlives this call. Nothing is bound here: that is left to the
    // hook.
    static Module module{.registerInternalCalls = &BindCalls};
    ModuleCallbacks::Get().AddModule(module);
}
