#pragma once

#include "Host/ScriptingRuntime/CallEngine.h"
#include "ScriptClasses/Cameras.h"

namespace QuarnEngine
{

struct BoundingSphere
{
    Vector3 position;
    float radius;
};

/// A sphere that a camera has begun or ceased to see, or that has changed its band of distances.
struct CullingGroupEvent
{
    bool IsVisible() const { return state & 0x80; }
    bool WasVisible() const { return previousState & 0x80; }
    int32_t GetDistance() const { return state & 0x7F; }
    int32_t GetPreviousDistance() const { return previousState & 0x7F; }

    int32_t index;
    uint8_t previousState;
    uint8_t state;
};

/// Tells which of many spheres a camera sees, and how far away they are, without any renderers.
///
///     auto* group = New<CullingGroup>();
///     group->onStateChanged = [](CullingGroup* group, const CullingGroupEvent& event) { ... };
///     group->SetTargetCamera(Camera::GetMain());
///     group->SetBoundingSpheres(spheres);
///     group->SetBoundingDistances(Array<float>::New({10, 50}));
///     ...
///     group->Dispose();
///
/// The array stays the group's: what a script changes there counts.
struct CullingGroup : System::Object
{
    CullingGroup() : native(CallEngine<"QuarnEngine.CullingGroup::Init", void*>(this)) {}
    void Dispose()
    {
        if (native)
            CallEngine<"QuarnEngine.CullingGroup::DisposeInternal">(this);
        native = nullptr;
    }

    void SetEnabled(bool isEnabled) { CallEngine<"QuarnEngine.CullingGroup::set_enabled">(this, isEnabled); }
    void SetTargetCamera(Camera* camera) { CallEngine<"QuarnEngine.CullingGroup::set_targetCamera">(this, camera); }
    void SetBoundingSpheres(Array<BoundingSphere>* spheres)
    {
        CallEngine<"QuarnEngine.CullingGroup::SetBoundingSpheres">(this, spheres);
    }
    void SetBoundingSphereCount(int32_t count)
    {
        CallEngine<"QuarnEngine.CullingGroup::SetBoundingSphereCount">(this, count);
    }
    void SetBoundingDistances(Array<float>* distances)
    {
        CallEngine<"QuarnEngine.CullingGroup::SetBoundingDistances">(this, distances);
    }
    void SetDistanceReferencePoint(Transform* transform)
    {
        CallEngine<"QuarnEngine.CullingGroup::SetDistanceReferencePoint_InternalTransform">(this, transform);
    }
    bool IsVisible(int32_t index) { return CallEngine<"QuarnEngine.CullingGroup::IsVisible", bool>(this, index); }
    int32_t GetDistance(int32_t index)
    {
        return CallEngine<"QuarnEngine.CullingGroup::GetDistance", int32_t>(this, index);
    }

    void* native;
    void (*onStateChanged)(CullingGroup* group, const CullingGroupEvent& event) = nullptr;
};

} // namespace QuarnEngine
