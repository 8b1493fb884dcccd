#pragma once

#include "Runtime/Camera/RenderNodes/SceneNode.h"
#include "Runtime/Core/DynamicArray.h"

#include <algorithm>

class IntermediateRenderer;

/// The draws that scripts and others asked for without a renderer component, until the end of the frame. Owns them.
///
///     list.Add(new MeshIntermediateRenderer(params, mesh, subMesh, matrix));
///
/// Main thread; jobs read the nodes while the list is locked.
class IntermediateRenderers
{
public:
    IntermediateRenderers() = default;
    IntermediateRenderers(const IntermediateRenderers&) = delete;
    ~IntermediateRenderers() { Resize(0); }

    /// Returns false, with an error in the log, once culling reads the list: the renderer is deleted then.
    bool Add(IntermediateRenderer* renderer);
    /// Deletes those from `count` on.
    void Resize(size_t count);

    void Swap(IntermediateRenderers& other);

    size_t GetCount() const { return m_Nodes.size(); }
    SceneNodeList GetNodes() const { return {m_Bounds.data(), m_Nodes.data(), m_Nodes.size()}; }

    void Lock() { ++m_LockCount; }
    void Unlock() { --m_LockCount; }

private:
    dynamic_array<SceneNode> m_Nodes;
    dynamic_array<AABB> m_Bounds; // when each was added
    uint32_t m_LockCount = 0;
};

/// Takes over the renderer for the camera with this instance ID, or for all cameras when that is 0. Returns false when
/// it came too late: then it is deleted.
bool AddIntermediateRenderer(IntermediateRenderer* renderer, int32_t cameraID);

/// The draws that are meant for one camera alone, by its instance ID. Main thread only.
namespace CameraDataMap
{
IntermediateRenderers& GetOrCreateIntermediateRenderers(int32_t cameraID);
IntermediateRenderers* FindIntermediateRenderers(int32_t cameraID); ///< or null
/// Whether the camera alone was asked to draw any renderers of this class.
template <class Renderer>
bool HasIntermediateRenderers(int32_t cameraID)
{
    const IntermediateRenderers* const draws = FindIntermediateRenderers(cameraID);
    const SceneNodeList list = draws ? draws->GetNodes() : SceneNodeList();
    return std::any_of(list.nodes, list.nodes + list.count,
                       [](const SceneNode& node) { return dynamic_cast<const Renderer*>(node.renderer) != nullptr; });
}
void ResizeIntermediateRenderers(int32_t cameraID, size_t count);
void ClearAllIntermediateRenderers();
void EraseCamera(int32_t cameraID); ///< call it when the camera goes

/// Call it when draws that follow in this frame need not be kept, because they are asked for again when the frame is
/// drawn again. See RepeatedDraws.
void EndRepeatableDraws();
void ClearRepeatableDraws(); ///< call it at the frame's end. Draws go even if their camera hasn't drawn them
} // namespace CameraDataMap
