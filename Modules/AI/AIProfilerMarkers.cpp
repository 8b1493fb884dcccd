#include "Runtime/Profiler/ProfilerMarker.h"

/// Tools look for them by name, and must find them. They have no samples.
[[maybe_unused]] static ProfilerMarker s_Markers[] = {
    {"NavMesh.AddTile", kProfilerAi},
    {"NavMesh.ConnectOffMeshConnection", kProfilerAi},
    {"Crowd.Proximity.Insert", kProfilerAi},
    {"Crowd.Pathfinding", kProfilerAi},
    {"Crowd.PathOptimization", kProfilerAi},
    {"Crowd.Proximity.Collect", kProfilerAi},
    {"Crowd.Corners", kProfilerAi},
    {"Crowd.ValidatePath", kProfilerAi},
    {"Crowd.RepathTrigger", kProfilerAi},
    {"Crowd.Movement", kProfilerAi},
    {"Crowd.Collision", kProfilerAi},
    {"Crowd.Avoidance", kProfilerAi},
    {"Crowd.Integrate", kProfilerAi},
    {"Crowd.Steering", kProfilerAi},
    {"Crowd.OffMeshLinkTrigger", kProfilerAi},
    {"Crowd.OffMeshLinkMovement", kProfilerAi},
    {"Crowd.HeightMesh", kProfilerAi},
};
