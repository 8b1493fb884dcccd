#pragma once

struct CullResults;

// The jobs by which a cull finds the visible nodes. They only read the scene, which must stay as it is until their
// fences are done.

/// Asks the baked occlusion data what the view sees of the static objects, on several threads. Before anything else of
/// a cull, so that the camera goes on meanwhile; without occlusion data nothing happens. Into `occlusionQueryFence`.
void ScheduleOcclusionVisibilityQuery(CullResults& cull);

/// Fills the visible lists. Into `sceneObjectCullingFence`.
void ScheduleSceneObjectCulling(CullResults& cull);

/// Finds the visible renderers that want to hear of it, or whose type has somebody who prepares them. Into
/// `prepareSceneNodesFence`.
void PrepareSceneNodes(CullResults& cull);
