#pragma once

struct CullResults;

// These jobs find the visible nodes of a cull. They only read the scene, which must stay as it is until their fences
// are done.

/// Asks the baked occlusion data what the view sees of the static objects, on several threads. Called before anything
/// else of a cull, so that the camera goes on meanwhile. Does nothing without occlusion data. Its fence is
/// `occlusionQueryFence`.
void ScheduleOcclusionVisibilityQuery(CullResults& cull);

/// Fills the visible lists. Its fence is `sceneObjectCullingFence`.
void ScheduleSceneObjectCulling(CullResults& cull);

/// Finds the visible renderers whose scripts hear "OnWillRenderObject", and those whose type is prepared before it is
/// drawn. Its fence is `prepareSceneNodesFence`.
void PrepareSceneNodes(CullResults& cull);
