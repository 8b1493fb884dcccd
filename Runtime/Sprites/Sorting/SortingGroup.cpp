/*
 * Collects the renderers on and below a game object, sorts them by key and numbers them, so that
 * they draw as one unit. Changes to settings, hierarchy or renderers don't sort at once: they lead
 * to Queue, which marks a group and links it into the manager's update list. The manager's Update
 * then calls SortMembers, which climbs to the outermost group, collects and sorts its members, and
 * writes the numbers into renderers and inner groups. Groups and renderers are tied together by
 * m_Index, a place in the manager's array.
 */
#include "Runtime/Sprites/Sorting/SortingGroup.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/BaseClasses/TagManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Sprites/Sorting/SortingGroupManager.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformHierarchyChangeDispatch.h"

#include <algorithm>
#include <tuple>

static ProfilerMarker s_SortChildren("SortingGroup.SortChildren", kProfilerRender);

template <class TransferFunction>
void SortingGroup::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_SortingLayerID, "m_SortingLayerID", kMetaNotAnimatable | kMetaHidden);
    transfer.Transfer(m_SortingLayer, "m_SortingLayer", kMetaHidden);
    transfer.Transfer(m_SortingOrder, "m_SortingOrder", kMetaHidden);
    transfer.Transfer(m_SortAtRoot, "m_SortAtRoot", kMetaHidden);
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(SortingGroup)
REGISTER_NATIVE_CLASS(SortingGroup, "Core",
                      {.initialize = &SortingGroup::InitializeClass, .cleanup = &SortingGroup::CleanupClass})

// --- The class ---

namespace
{
TransformHierarchySystemHandle s_SystemParentHierarchy = -1;
TransformHierarchySystemHandle s_SystemChildHierarchy = -1;

template <auto kFunction>
void ForEachGroup(const TransformAccess* transforms, uint32_t count)
{
    for (uint32_t i = 0; i < count; ++i)
    {
        const Transform& transform = *transforms[i].hierarchy->transformPointers[transforms[i].index];
        if (auto* group = transform.GetGameObject().GetComponent<SortingGroup>())
            kFunction(*group);
    }
}
} // namespace

// A new parent may put the group into another one, so its place is worked out anew; new children
// change only what it contains, so sorting again is enough. This has to run before the first group
// is added, as WatchHierarchy uses both handles.
void SortingGroup::InitializeClass()
{
    TransformHierarchyChangeDispatch& dispatch = TransformHierarchyChangeDispatch::Get();
    s_SystemParentHierarchy =
        dispatch.RegisterSystem("SortingGroup::kSystemParentHierarchy", kHierarchyChangeParent,
                                &ForEachGroup<[](SortingGroup& group) { group.UpdateSortingGroup(); }>);
    s_SystemChildHierarchy = dispatch.RegisterSystem("SortingGroup::kSystemChildHierarchy", kHierarchyChangeChildren,
                                                     &ForEachGroup<[](SortingGroup& group) { group.Queue(); }>);
}

void SortingGroup::CleanupClass()
{
    TransformHierarchyChangeDispatch::Get().UnregisterSystem(s_SystemParentHierarchy);
    TransformHierarchyChangeDispatch::Get().UnregisterSystem(s_SystemChildHierarchy);
}

// --- Life ---

SortingGroup::SortingGroup(MemLabelId label, ObjectCreationMode mode) : Super(label, mode, true) {}

// Remove returns at once when RemoveFromManager has already taken the index away, so both may run.
// Unlinking keeps the update list from pointing to a group that is gone.
void SortingGroup::MainThreadCleanup()
{
    GetSortingGroupManager().Remove(*this);
    m_UpdateNode.Unlink();
    Super::MainThreadCleanup();
}

void SortingGroup::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (mode != kAwakeActivated) // then it was added just now, or was there already
        UpdateSortingGroup();
}

void SortingGroup::ResetFromComponents()
{
    Super::ResetFromComponents();
    m_SortingLayerID = 0;
    m_SortingLayer = m_SortingOrder = 0;
    m_SortAtRoot = false;
    UpdateSortingGroup();
}

static void WatchHierarchy(const SortingGroup& group, bool isInterested)
{
    const TransformAccess transform = group.GetTransform().GetTransformAccess();
    for (const TransformHierarchySystemHandle system : {s_SystemParentHierarchy, s_SystemChildHierarchy})
        TransformHierarchyChangeDispatch::Get().SetSystemInterested(transform, system, isInterested);
}

// Add must come first: without an index IsActive is false, and UpdateSortingGroup would release
// the members instead of queueing the group.
void SortingGroup::AddToManager()
{
    GetSortingGroupManager().Add(*this);
    UpdateSortingGroup();
    WatchHierarchy(*this, true);
    ReportObjectChanged(this);
}

// The index is still set while UpdateSortingGroup runs, so GetEnabled or IsAddedToManager must be
// false by then for the members to be released. After the unlinking no update can sort a group
// that has no index.
void SortingGroup::RemoveFromManager()
{
    WatchHierarchy(*this, false);
    UpdateSortingGroup();
    GetSortingGroupManager().Remove(*this);
    m_UpdateNode.Unlink();
    ReportObjectChanged(this);
}

// --- Settings ---

uint32_t SortingGroup::GetSortingKey() const
{
    return Renderer::MakeSortingKey(m_SortingLayer, m_SortingOrder);
}

int32_t SortingGroup::GetSortingLayerID() const
{
    return int32_t(GetTagManager().GetSortingLayerUniqueIDFromIndex(m_SortingLayer));
}

void SortingGroup::SetSortingLayerID(int32_t uniqueID)
{
    const TagManager& tags = GetTagManager();
    if (!tags.IsSortingLayerUniqueIDValid(uint32_t(uniqueID)))
        return LogError(
            "Invalid layer id. Please use the unique id of the layer (which is not the same as its index in "
            "the list).");
    m_SortingLayer = int16_t(tags.GetSortingLayerIndexFromUniqueID(uint32_t(uniqueID)));
    UpdateSortingGroup();
    ReportObjectChanged(this);
}

core::string SortingGroup::GetSortingLayerName() const
{
    return GetTagManager().GetSortingLayerNameFromIndex(m_SortingLayer);
}

void SortingGroup::SetSortingLayerName(core::string_ref name)
{
    SetSortingLayerID(int32_t(GetTagManager().SortingLayerNameToID(name)));
}

void SortingGroup::SetSortingOrder(int32_t order)
{
    // Compared after narrowing: 65539 becomes 3, so it changes nothing in a group whose order is
    // 3.
    if (m_SortingOrder == int16_t(order))
        return;
    m_SortingOrder = int16_t(order);
    UpdateSortingGroup();
    ReportObjectChanged(this);
}

void SortingGroup::SetSortAtRoot(bool sortAtRoot)
{
    if (m_SortAtRoot == sortAtRoot)
        return;
    m_SortAtRoot = sortAtRoot;
    UpdateSortingGroup();
    ReportObjectChanged(this);
}

// --- Who belongs where ---

/// Searches the game object and those above it.
SortingGroup* SortingGroup::FindActive(const GameObject* gameObject)
{
    const Transform* transform = gameObject ? gameObject->GetTransform() : nullptr;
    // A group that isn't active is passed over, and the search goes on above it.
    for (; transform; transform = transform->GetParent())
        if (auto* group = transform->GetGameObject().GetComponent<SortingGroup>(); group && group->IsActive())
            return group;
    return nullptr;
}

// Starts at the parent, as a search from its own game object could find this group itself. It
// ignores m_SortAtRoot; SortMembers checks that before it climbs.
SortingGroup* SortingGroup::FindActiveAbove() const
{
    const Transform* transform = GetGameObjectPtr() ? GetGameObject().GetTransform() : nullptr;
    const Transform* parent = transform ? transform->GetParent() : nullptr;
    return parent ? FindActive(&parent->GetGameObject()) : nullptr;
}

/// The next update sorts it.
void SortingGroup::Queue()
{
    // The flag is kept apart from the link: sorting an outer group clears it for the inner ones
    // too, and Update then skips those that are still in the list.
    m_NeedsSorting = true;
    if (m_Index != kNoGroup)
        GetSortingGroupManager().m_UpdateList.PushBack(m_UpdateNode);
}

/// Called when its place among others may have changed, or it is not active any more.
void SortingGroup::UpdateSortingGroup()
{
    m_ContainerIndex = kNoGroup;
    if (IsActive())
        return Queue();
    if (!GetGameObjectPtr())
        return;
    if (SortingGroup* above = FindActiveAbove())
        above->Queue();
    AssignMembership(kNoGroup);
}

/// Renderers and groups directly in this one get its index. Groups that lose theirs are sorted by themselves, unless
/// one above takes them in.
void SortingGroup::AssignMembership(uint32_t index)
{
    dynamic_array<const Transform*> waiting(kMemTempAlloc); // no recursion: hierarchies may be deep
    waiting.push_back(GetGameObject().GetTransform());
    while (!waiting.empty())
    {
        const Transform* transform = waiting.back();
        waiting.pop_back();
        if (!transform)
            continue;
        const GameObject& gameObject = transform->GetGameObject();
        // The walk starts at this group's own game object. Were it taken for an inner group, the
        // walk would end there.
        if (&gameObject != GetGameObjectPtr())
            if (auto* inner = gameObject.GetComponent<SortingGroup>(); inner && inner->IsActive())
            {
                if (!inner->m_SortAtRoot)
                    inner->m_ContainerIndex = index;
                if (index == kNoGroup)
                    inner->Queue();
                // The renderers of an inner group aren't reached from here. With kNoGroup the
                // inner group has just been queued and writes them itself; with a real index the
                // manager queues this group afterwards, and its sort does.
                continue;
            }
        for (Renderer& renderer : gameObject.GetComponents<Renderer>())
            for (uint32_t entry = 0; entry < renderer.GetSortingGroupEntryCount(); ++entry)
                renderer.SetSortingGroupID(index, entry);
        for (Transform& child : transform->GetChildren())
            waiting.push_back(&child);
    }
}

void SortingGroup::UpdateRenderer(Renderer& renderer)
{
    // The first entry stands for all of them. With an index the group is looked up directly;
    // without one the hierarchy is searched upwards.
    const uint32_t index = renderer.GetSortingGroupID(0);
    SortingGroup* group =
        index != kNoGroup ? GetSortingGroupManager().GetSortingGroup(index) : FindActive(renderer.GetGameObjectPtr());
    if (group)
        group->Queue();
    else if (index == kNoGroup)
        ClearRendererSortingGroup(renderer);
}

void SortingGroup::ClearRendererSortingGroup(Renderer& renderer)
{
    for (uint32_t entry = 0; entry < renderer.GetSortingGroupEntryCount(); ++entry)
        renderer.SetSortingGroupID(kNoGroup, entry);
}

// --- Sorting ---

/// A renderer's entry, or a group inside another.
struct SortingGroup::Member
{
    uint32_t container; // the group directly around it, as the walk has found it
    uint32_t key;
    uint32_t innerGroup; // 0: a renderer. The outermost group is in no other.
    uint32_t sequence;   // in the hierarchy
    Renderer* renderer;
    uint32_t entry;

    // The container comes first, so that the members of a group lie together. With equal keys
    // renderers come before groups, then the hierarchy decides: two renderers and a group, all of
    // order 5, keep the renderers as they stand and put the group last. No two members share a
    // sequence, so std::sort, which isn't stable, still has only one possible result.
    auto GetPlace() const { return std::tuple(container, key, innerGroup != 0, sequence); }
};

/// The members of an outermost group, with all groups inside it. `groups` lists these; the first is the group itself.
dynamic_array<SortingGroup::Member> SortingGroup::CollectMembers(dynamic_array<SortingGroup*>& groups)
{
    struct Visit
    {
        const Transform* transform;
        uint32_t container;
    };
    dynamic_array<Visit> waiting(kMemTempAlloc);
    dynamic_array<Member> members(kMemTempAlloc);
    groups.push_back(this);
    // Containers are places in `groups`, not values of m_Index; 0 is this group itself.
    waiting.push_back({GetGameObject().GetTransform(), 0});
    while (!waiting.empty())
    {
        const Transform* transform = waiting.back().transform;
        uint32_t container = waiting.back().container;
        waiting.pop_back();
        const GameObject& gameObject = transform->GetGameObject();
        if (!gameObject.IsActive())
            continue;
        auto* group = gameObject.GetComponent<SortingGroup>();
        // A group that isn't active counts as a plain object: its renderers go to the container
        // around it.
        if (group && group != this && group->IsActive())
        {
            if (group->m_SortAtRoot)
                continue;
            const uint32_t number = uint32_t(groups.size());
            members.push_back({container, group->GetSortingKey(), number, uint32_t(members.size())});
            // An inner group refers to the one directly around it, whereas its renderers get the
            // index of the outermost one in NumberMembers.
            group->m_ContainerIndex = groups[container]->m_Index;
            groups.push_back(group);
            container = number;
        }
        // Nothing here asks whether a renderer is enabled, so one that isn't still uses up a
        // number.
        for (Renderer& renderer : gameObject.GetComponents<Renderer>())
            for (uint32_t entry = 0; entry < renderer.GetSortingGroupEntryCount(); ++entry)
                members.push_back({container, uint32_t(renderer.GetSortingKeys(entry)), 0, uint32_t(members.size()),
                                   &renderer, entry});
        // Pushed from last to first, so that the first child is popped first and the sequence
        // follows the hierarchy: three children go in as 2, 1, 0 and come out as 0, 1, 2.
        for (uint32_t i = transform->GetChildCount(); i-- > 0;)
            waiting.push_back({&transform->GetChild(i), container});
    }
    return members;
}

/// The whole outermost group, of which this may be a part.
void SortingGroup::SortMembers()
{
    const ProfilerMarker::AutoSample sample(s_SortChildren);
    SortingGroup* root = this;
    while (SortingGroup* above = root->m_SortAtRoot ? nullptr : root->FindActiveAbove())
        root = above;
    dynamic_array<SortingGroup*> groups(kMemTempAlloc);
    dynamic_array<Member> members = root->CollectMembers(groups);
    // This includes groups that Update has yet to reach: it skips them, since this sort covers
    // them.
    for (SortingGroup* group : groups)
        group->m_NeedsSorting = false;

    constexpr int kMostMembers = 4095; // whose orders fit into 12 bits
    // The outermost group counts too: 4094 members just fit, while 4095 make 4096 and are refused.
    const int count = int(members.size()) + 1;
    if (count > kMostMembers)
    {
        // Though unsorted, each renderer gets the index of the group directly around it, so that
        // UpdateRenderer has a group to queue when something changes.
        for (const Member& member : members)
            if (member.renderer)
                member.renderer->SetSortingGroupID(groups[member.container]->m_Index, member.entry);
        return LogError("Number of renderers and sorting groups handled (%d) is greater than the limit (%d), Sorting "
                        "Group is disabled.",
                        count, kMostMembers);
    }
    std::sort(members.begin(), members.end(),
              [](const Member& a, const Member& b) { return a.GetPlace() < b.GetPlace(); });
    NumberMembers(members, groups);
}

/// Numbers them from 1 on; what is in a group follows it directly. Members of the same group lie together.
void SortingGroup::NumberMembers(const dynamic_array<Member>& members, const dynamic_array<SortingGroup*>& groups)
{
    // Each container's count goes into the slot after its own, so that adding them up turns slots
    // into limits: the members of group c run from slot c up to slot c + 1. Four members in the
    // outermost group and one in an inner group give 0, 4, 1 and then 0, 4, 5.
    dynamic_array<uint32_t> firstOfGroup(groups.size() + 1, 0, kMemTempAlloc);
    for (const Member& member : members)
        ++firstOfGroup[member.container + 1];
    for (size_t i = 1; i < firstOfGroup.size(); ++i)
        firstOfGroup[i] += firstOfGroup[i - 1];

    struct Range
    {
        uint32_t next, end;
    };
    // A stack of the groups being numbered. An inner group interrupts the one around it, which
    // goes on from its `next` once the inner range is used up.
    dynamic_array<Range> open(kMemTempAlloc);
    open.push_back({0, firstOfGroup[1]});
    for (uint32_t order = 1; !open.empty();)
    {
        if (open.back().next == open.back().end)
        {
            open.pop_back();
            continue;
        }
        const Member& member = members[open.back().next++];
        if (member.renderer)
        {
            member.renderer->SetSortingGroupID(groups[0]->m_Index, member.entry);
            member.renderer->SetSortingGroupOrder(order, member.entry);
        }
        else
        {
            // A group takes a number before its members do: after three renderers it gets 4, and
            // its first member 5.
            groups[member.innerGroup]->m_OrderInContainer = order;
            open.push_back({firstOfGroup[member.innerGroup], firstOfGroup[member.innerGroup + 1]});
        }
        ++order;
    }
}
