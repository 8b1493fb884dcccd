/*
 * Collects the marked transforms with everything below and above them into flat arrays of local
 * poses and parent slots, and hands these to the graphics device once a frame. Transforms are
 * marked first, then Update builds the slots, then renderers ask for indices through AssignIndex,
 * and EndFrame forgets marks and slots. A slot is a position in the arrays, while an index belongs
 * to a renderer and leads to a slot and a kind.
 */
#include "Modules/XR/Textures/XRLateLatching.h"

#include "Runtime/Camera/XRRenderInterface.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/DeviceSample.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cstring>

static ProfilerMarker s_Update("XR.LateLatchUpdate", kProfilerVr);
static ProfilerMarker s_SetAbove("XR.LateLatchSetAbove", kProfilerVr);

constexpr uint32_t kMostSlots = 65535; // renderers have 16 bits, one value of which means none
constexpr uint32_t kRestoresMatrix = 1, kMatrixIsDue = 8;

void XRLateLatching::MarkTransform(Transform* transform, int32_t node)
{
    // The cast turns negative nodes into huge numbers, so one comparison refuses both ends.
    if (uint32_t(node) < kNodeCount)
        m_Transforms[node] = transform;
}

bool XRLateLatching::IsSupported() const
{
    const XRRenderInterface* const xr = GetXRRenderInterface();
    return GetGfxDeviceRendererType() == kGfxDeviceVulkan && xr && xr->IsLateLatchingEnabled();
}

// --- A frame ---

void XRLateLatching::Update()
{
    if (!IsSupported())
        return;
    GfxDevice& device = *GetGfxDevice();
    const DeviceSample sample(device, s_Update);
    m_Slots.clear();
    m_Records.clear();
    m_Parents.clear();
    for (const PPtr<Transform>& each : m_Transforms)
    {
        const Transform* const transform = each;
        if (!transform)
            continue;
        // The transform enters without a parent; AddAbove then links it to its ancestors.
        AddBelow(*transform, -1);
        AddAbove(*transform);
    }
    {
        // Renderers may use the indices from other threads, so the latches and the counter start
        // over under the lock.
        const Mutex::AutoLock lock(m_Mutex);
        m_Latches.clear();
        m_NextIndex = 0;
    }
    uint32_t roots[kNodeCount];
    for (int32_t i = 0; i < kNodeCount; ++i)
    {
        const Transform* const transform = m_Transforms[i];
        // Runs after all slots are given out. A node without a transform becomes 0xFFFFFFFF, which
        // is kNoSlot.
        roots[i] = uint32_t(transform ? FindSlot(*transform) : -1);
    }
    device.SetLateLatchData(int32_t(m_Records.size()), m_Records, m_Parents, roots);
}

int32_t XRLateLatching::FindSlot(const Transform& transform) const
{
    const TransformAccess access = transform.GetTransformAccess();
    const auto found = m_Slots.find({access.hierarchy, access.index});
    return found != m_Slots.end() ? int32_t(found->second) : -1;
}

/// Returns false when there is no room.
bool XRLateLatching::AddSlot(const Transform& transform, int32_t parent)
{
    if (m_Records.size() >= kMostSlots)
        return false;
    // A transform is known by its hierarchy and its index there. The slot is the number of records
    // so far, so the record and its parent must be appended together to keep both arrays in step.
    const TransformAccess access = transform.GetTransformAccess();
    m_Slots[{access.hierarchy, access.index}] = uint32_t(m_Records.size());
    const Vector3f position = transform.GetLocalPosition(), scale = transform.GetLocalScale();
    const Quaternionf rotation = transform.GetLocalRotation();
    // Three rows of four floats: position, rotation, scale. The zeros fill up the rows.
    const float values[12] = {position.x, position.y, position.z, 0,       rotation.x, rotation.y,
                              rotation.z, rotation.w, scale.x,    scale.y, scale.z,    0};
    memcpy(&m_Records.emplace_back(), values, sizeof values);
    m_Parents.push_back(uint32_t(parent));
    return true;
}

void XRLateLatching::AddBelow(const Transform& transform, int32_t parent)
{
    // A transform that was already reached through another marked one keeps its slot and its
    // parent.
    if (FindSlot(transform) >= 0)
        return;
    if (!AddSlot(transform, parent))
    {
        PrintfConsole("Warning: Late latch indices exceed max %d. Please reduce the number of children under late "
                      "latched node.\n",
                      int(kMostSlots));
        return;
    }
    // Drops the index from an earlier frame, which would point to a latch that no longer exists.
    if (auto* const renderer = transform.GetGameObject().GetComponent<Renderer>())
        renderer->GetRendererDataForUpdate().lateLatchIndex = RendererData::kNoLateLatchIndex;
    const int32_t slot = FindSlot(transform);
    for (const Transform& child : transform.GetChildren())
        if (child.GetGameObject().IsActive())
            AddBelow(child, slot);
}

/// Adds the ancestors of a transform, up to the root.
void XRLateLatching::AddAbove(const Transform& transform)
{
    const ProfilerMarker::AutoSample sample(s_SetAbove);
    const Transform* child = &transform;
    // For a childless head below a rig below a root, the head has slot 0. The rig gets slot 1 and
    // becomes the parent of 0, then the root gets slot 2 and becomes the parent of 1. The root
    // itself keeps -1.
    for (const Transform* parent = child->GetParent(); parent; child = parent, parent = parent->GetParent())
    {
        if (FindSlot(*parent) < 0 && !AddSlot(*parent, -1))
        {
            PrintfConsole("Warning: Late latch indices exceed max %d. Please reduce number of children under late "
                          "latched node.\n",
                          int(kMostSlots));
            return;
        }
        // The child has no slot if AddBelow ran out of room.
        if (const int32_t slot = FindSlot(*child); slot >= 0)
            m_Parents[slot] = uint32_t(FindSlot(*parent));
    }
}

void XRLateLatching::EndFrame()
{
    if (!IsSupported())
        return;
    const Mutex::AutoLock lock(m_Mutex);
    // A kind with the lowest bit set becomes 8, any other becomes 0: 5 gives 8, and 4 gives 0. The
    // latches themselves stay until the next Update, so GetKind can still answer.
    for (auto& [index, latch] : m_Latches)
        latch.kind = latch.kind & kRestoresMatrix ? kMatrixIsDue : 0;
    std::ranges::fill(m_Transforms, nullptr);
    m_Slots.clear();
}

// --- Renderers ---

uint32_t XRLateLatching::GetKind(uint32_t index) const
{
    const Mutex::AutoLock lock(m_Mutex);
    const auto found = m_Latches.find(index);
    return found != m_Latches.end() ? found->second.kind : 0;
}

uint32_t XRLateLatching::GetSlot(uint32_t index) const
{
    const Mutex::AutoLock lock(m_Mutex);
    const auto found = m_Latches.find(index);
    // 0 is a real slot as well, so it does not show that the index is unknown.
    return found != m_Latches.end() ? found->second.slot : 0;
}

// Gives a renderer the next free index for its transform's slot. Returns false and leaves the
// index alone when the transform has no slot, as is the case between EndFrame and the next Update.
bool XRLateLatching::AssignIndex(const TransformHierarchy& hierarchy, uint32_t node, uint16_t& index, uint32_t kind)
{
    const auto slot = m_Slots.find({&hierarchy, node});
    if (slot == m_Slots.end())
        return false;
    const Mutex::AutoLock lock(m_Mutex);
    index = uint16_t(m_NextIndex++);
    m_Latches[index] = {kind, slot->second};
    return true;
}
