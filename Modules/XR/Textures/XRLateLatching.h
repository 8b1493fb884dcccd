#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Threads/Mutex.h"

#include <map>

class Camera;
class Transform;
struct TransformHierarchy;

/// Some displays' drivers move whatever is attached to the head or the hands at the last moment, to where these are by
/// then. For that, scripts mark transforms in each frame. The graphics device gets these, and all transforms below and
/// above them:
///
///     latching.MarkTransform(head, 0);
///     ... the frame's scripts are through ...
///     latching.Update();
///
/// Only one kind of device does so. Main thread, but for the indices of renderers.
class XRLateLatching
{
public:
    static constexpr uint32_t kNoSlot = 0xFFFFFFFF;
    static constexpr int32_t kNodeCount = 3; ///< the camera's transform is 0

    XRLateLatching() = default;
    XRLateLatching(const XRLateLatching&) = delete;

    /// Marks the transform until the frame ends. Null stands for none; other nodes are left alone.
    void MarkTransform(Transform* transform, int32_t node);

    // Called around the draws of a camera. Returns false without one.
    bool TryBeginRecording(const Camera* camera) const { return camera != nullptr; }
    bool TryEndRecording(const Camera* camera) const { return camera != nullptr; }

    void Update();
    void EndFrame();

    // The kind of node at a renderer's index. Returns 0 when nobody has that index.
    uint32_t GetKind(uint32_t index) const;
    uint32_t GetSlot(uint32_t index) const;
    bool AssignIndex(const TransformHierarchy& hierarchy, uint32_t node, uint16_t& index, uint32_t kind);

private:
    struct Latch
    {
        uint32_t kind;
        uint32_t slot;
    };
    using Node = std::pair<const TransformHierarchy*, uint32_t>;

    bool IsSupported() const;
    bool AddSlot(const Transform& transform, int32_t parent);
    void AddBelow(const Transform& transform, int32_t parent);
    void AddAbove(const Transform& transform);
    int32_t FindSlot(const Transform& transform) const;

    PPtr<Transform> m_Transforms[kNodeCount];
    std::map<Node, uint32_t> m_Slots;
    dynamic_array<LateLatchRecord> m_Records; // by slot
    dynamic_array<uint32_t> m_Parents;
    mutable Mutex m_Mutex; // guards m_Latches
    std::map<uint32_t, Latch> m_Latches;
    uint32_t m_NextIndex = 0;
};
