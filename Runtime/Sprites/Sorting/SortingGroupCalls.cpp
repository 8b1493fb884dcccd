/*
 * Binds the settings, the results of the last sort and the manager's update to the managed class,
 * mostly by handing the native methods over as they are.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Sprites/Sorting/SortingGroup.h"
#include "Runtime/Sprites/Sorting/SortingGroupManager.h"

#define GROUP "QuarnEngine.Rendering.SortingGroup"

static const CoreInternalCalls s_Calls(
    []
    {
        BindProperty<&SortingGroup::GetSortingLayerID, &SortingGroup::SetSortingLayerID>(GROUP, "sortingLayerID");
        BindProperty<&SortingGroup::GetSortingLayerName, &SortingGroup::SetSortingLayerName>(GROUP, "sortingLayerName");
        // The getter widens to int32_t, the type that the setter takes.
        BindProperty<[](const SortingGroup& self) { return int32_t(self.GetSortingOrder()); },
                     &SortingGroup::SetSortingOrder>(GROUP, "sortingOrder");
        BindProperty<&SortingGroup::GetSortAtRoot, &SortingGroup::SetSortAtRoot>(GROUP, "sortAtRoot");

        // This is the index of the group directly around it, or kNoGroup; its own is bound as
        // "index".
        BindProperty<&SortingGroup::GetContainerIndex>(GROUP, "sortingGroupID");
        BindProperty<&SortingGroup::GetOrderInContainer>(GROUP, "sortingGroupOrder");
        BindProperty<&SortingGroup::GetIndex>(GROUP, "index");
        BindProperty<&SortingGroup::GetSortingKey>(GROUP, "sortingKey");
        BindProperty<[] { return SortingGroup::kNoGroup; }>(GROUP, "invalidSortingGroupID");

        BindInternalCall(GROUP "::UpdateAllSortingGroups", [] { GetSortingGroupManager().Update(); });
        // A negative index needs no check: -1 turns into 4294967295, which is beyond the array and
        // gives null.
        BindInternalCall(GROUP "::GetSortingGroupByIndex",
                         [](int32_t index) { return GetSortingGroupManager().GetSortingGroup(uint32_t(index)); });
    });
