#pragma once

#include "Runtime/Graphics/Renderers/BaseRenderer.h"
#include "Runtime/Transform/TransformChangeDispatch.h"

class Renderer;
class RendererScene;
class ShaderPropertySheet;
struct CullingViewInfo;
struct RenderNodeQueuePrepareContext;
struct RendererUpdateRecord;
struct RenderQueueExtractionContext;

/// All that the engine asks of a type of renderer as a whole. The type tells it when its class is initialised:
///
///     RegisterRendererType(kRendererLine, {.update = &UpdateTransforms, .willRender = &ScheduleGeometryJobs});
///
/// What is left out isn't needed. Many renderers at a time are given to each function.
struct RendererTypeRecord
{
    // --- Following their transforms. Without `update` they don't: see RendererUpdateManager ---

    /// Called on job threads, with the record as user data. Writes the renderers of the changed transforms, and their
    /// bounds in the scene: see UpdateRendererTransforms.
    TransformChangeCallback update = nullptr;
    /// Called before an update; null makes a plain record. `renderer` is null when there may be any number of them. The
    /// manager fills in what all records have.
    RendererUpdateRecord* (*createUpdateRecord)(Renderer* renderer) = nullptr;
    /// Called on the main thread when `update` is done. Frees the record.
    void (*applyUpdate)(RendererUpdateRecord* record) = nullptr;
    uint64_t interestMask = 0; ///< changes of other systems that count for the type as well
    /// Called before one renderer alone is updated, because a script asks where it is. May run scripts.
    void (*beforeSingleUpdate)(Renderer& renderer) = nullptr;
    /// Called before the renderers of each frame are updated.
    void (*beginFrame)(RendererScene& scene, uint32_t frameCount) = nullptr;
    /// Looks again for what the renderer shows, after RendererUpdateManager::AssetWasLost: see FindAssets. Runs no
    /// scripts.
    void (*findAssets)(Renderer& renderer) = nullptr;

    // --- Properties ---

    /// Writes the properties of a renderer that come from its type, such as the texture of a sprite. Blocks of scripts
    /// go before them: see Renderer::SetPropertyBlock.
    void (*writeProperties)(const Renderer& renderer, ShaderPropertySheet& properties) = nullptr;

    // --- Making their geometry ---

    /// Gets the renderers that a view will show, on the main thread, after culling and before their nodes are built.
    /// Each camera asks again, and so does each light with shadows.
    void (*willRender)(BaseRenderer* const* renderers, size_t count, const CullingViewInfo& view) = nullptr;

    // --- Becoming render nodes ---

    /// Consumes the run that begins at the context's position: see RenderNodeQueuePrepareContext::ForEachInRun.
    using NodeBuilder = void (*)(RenderNodeQueuePrepareContext& context);

    NodeBuilder buildOnMainThread = nullptr; ///< null: BaseRenderer::AddAsRenderNode is called for each
    /// Does the same on a job, which holds the object registry; what needs the main thread is deferred. Null leaves
    /// everything to the main thread.
    NodeBuilder buildOnJob = nullptr;
    uint32_t nodesPerRenderer = 1; ///< at most. Only the main thread makes more than one.
    uint32_t (*countNodes)(const BaseRenderer& renderer) = nullptr; ///< the same, if they differ in that
    // Called before and after each extraction, on the main thread. `endExtraction` gets what `beginExtraction` has
    // returned.
    void* (*beginExtraction)(RenderQueueExtractionContext& extraction) = nullptr;
    void (*endExtraction)(void* value) = nullptr;
};

/// For the record of a type whose class has a function for it: `.findAssets = &FindAssets<Flag, &Flag::ResolveCloth>`.
template <class T, void (T::*kFind)()>
void FindAssets(Renderer& renderer)
{
    (static_cast<T&>(renderer).*kFind)();
}

/// Replaces what was known of the type. Main thread only, while nothing is drawn.
void RegisterRendererType(RendererType type, const RendererTypeRecord& record);
const RendererTypeRecord& GetRendererTypeRecord(RendererType type);

/// Lets `write` fill the properties of the renderer, and those that it has for single materials.
void WriteRendererProperties(Renderer& renderer, void (*write)(const Renderer&, ShaderPropertySheet&));
