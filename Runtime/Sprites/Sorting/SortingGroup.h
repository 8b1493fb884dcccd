#pragma once

#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/Core/String.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/Graphics/Renderers/BaseRenderer.h"

class Renderer;

/// Sorts all renderers on its game object and below as one, so that puppets don't get into each other. A group inside
/// another sorts among the renderers there, and its own follow it.
///
///     group.SetSortingOrder(3);                  // of all that is below
///     GetSortingGroupManager().Update();         // happens before each frame is drawn
///
/// Each renderer knows the outermost group, and the order in which it comes there. Main thread only.
class SortingGroup : public Behaviour
{
    DECLARE_NATIVE_CLASS(SortingGroup, Behaviour, 210)
    DECLARE_OBJECT_TRANSFER()

public:
    static constexpr uint32_t kNoGroup = RendererData::kNoSortingGroup;

    SortingGroup(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void ResetFromComponents() override;
    void AddToManager() override;
    void RemoveFromManager() override;

    int32_t GetSortingLayerID() const;
    void SetSortingLayerID(int32_t uniqueID);
    core::string GetSortingLayerName() const;
    void SetSortingLayerName(core::string_ref name);
    int16_t GetSortingOrder() const { return m_SortingOrder; }
    void SetSortingOrder(int32_t order); ///< the low 16 bits count
    bool GetSortAtRoot() const { return m_SortAtRoot; }
    /// Sets whether the group sorts by itself though it is inside another.
    void SetSortAtRoot(bool sortAtRoot);

    /// The key is built like that of renderers: the layer in the high half, the order in the low one.
    uint32_t GetSortingKey() const;
    uint32_t GetIndex() const { return m_Index; } ///< by which its renderers know it
    // Inside another group
    uint32_t GetContainerIndex() const { return m_ContainerIndex; }
    uint32_t GetOrderInContainer() const { return m_OrderInContainer; }

    // Renderers call these

    /// Call it when the renderer came into the scene, or its sorting key changed: the group above it takes it in.
    static void UpdateRenderer(Renderer& renderer);
    static void ClearRendererSortingGroup(Renderer& renderer);

    static void InitializeClass();
    static void CleanupClass();

private:
    friend class SortingGroupManager;
    struct Member;

    bool IsActive() const { return GetEnabled() && IsAddedToManager() && m_Index != kNoGroup; }
    static SortingGroup* FindActive(const GameObject* gameObject);
    SortingGroup* FindActiveAbove() const;

    void Queue();
    void UpdateSortingGroup();
    void AssignMembership(uint32_t index);
    void SortMembers();
    dynamic_array<Member> CollectMembers(dynamic_array<SortingGroup*>& groups);
    static void NumberMembers(const dynamic_array<Member>& members, const dynamic_array<SortingGroup*>& groups);

    int32_t m_SortingLayerID = 0; // as stored; the value below counts
    int16_t m_SortingLayer = 0;
    int16_t m_SortingOrder = 0;
    bool m_SortAtRoot = false;
    bool m_NeedsSorting = false;
    uint32_t m_ContainerIndex = kNoGroup;
    uint32_t m_OrderInContainer = 0;
    uint32_t m_Index = kNoGroup;
    ListNode<SortingGroup> m_UpdateNode{this};
};
