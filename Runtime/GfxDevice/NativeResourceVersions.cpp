/*
 * Keeps for each texture ID a linked list of version records, newest frame first, with the address
 * of its head stored as an integer in s_PendingNativeLists. Merging splices records in by frame
 * and notes in one set which IDs have more than one; callers note deleted IDs in another.
 * Collecting walks only these two sets and hands over unlinked records through an array, so
 * nothing is freed here.
 */
#include "Runtime/GfxDevice/NativeResourceVersions.h"

#include <utility>

ResourceIDTable s_PendingNativeLists;
core::hash_set<int> s_VersionedTextureIDs(kMemGfxDevice);
core::hash_set<int> s_DeletedTextureIDs(kMemGfxDevice);

namespace
{
NativeResourceVersion* GetVersions(uint32_t id)
{
    return reinterpret_cast<NativeResourceVersion*>(s_PendingNativeLists.GetResource(id));
}

void Unlink(NativeResourceVersion* versions, dynamic_array<NativeResourceVersion*>& stale)
{
    while (versions)
    {
        stale.push_back(versions);
        versions = std::exchange(versions->next, nullptr);
    }
}

/// Keeps what frames after the completed one see. Returns true when just the newest is left.
bool Prune(NativeResourceVersion* versions, uint64_t completedFrame, dynamic_array<NativeResourceVersion*>& stale)
{
    // An entry may have been cleared while its ID stayed in the versioned set; true lets the
    // caller drop such an ID.
    if (!versions)
        return true;
    NativeResourceVersion* last = versions;
    // The first record not newer than the completed frame stays too, since later frames may still
    // show it. With frames 9, 7, 4 and 7 completed, only 4 goes; with 9 completed, 7 and 4 go.
    while (last->next && last->frame > completedFrame)
        last = last->next;
    Unlink(std::exchange(last->next, nullptr), stale);
    return last == versions;
}
} // namespace

void MergePendingNativeList(uint32_t id, NativeResourceVersion* list, uint64_t frame)
{
    if (!list)
        return;
    if (id == 0 || id > kMaxGfxResourceID)
        return s_PendingNativeLists.SetResource(id, 0); // tells of the number
    // Otherwise the next collection could take the new version along with the deleted ones.
    s_DeletedTextureIDs.erase(int(id));
    // Only the head is stamped; records behind it keep their frames.
    list->frame = frame;

    NativeResourceVersion* older = GetVersions(id);
    NativeResourceVersion* merged = nullptr;
    NativeResourceVersion** end = &merged;
    while (list && older)
    {
        // The reference names the list variable itself, so advancing it below consumes that list.
        // On equal frames the added record comes first: 8 merged into 8, 5 gives new 8, old 8, 5.
        NativeResourceVersion*& newer = list->frame >= older->frame ? list : older;
        *end = newer;
        end = &newer->next;
        newer = newer->next;
    }
    *end = list ? list : older;
    s_PendingNativeLists.SetResource(id, reinterpret_cast<uintptr_t>(merged));
    if (merged->next)
        s_VersionedTextureIDs.insert(int(id));
}

NativeResourceVersion* TakePendingNativeList(uint32_t owner, uint32_t id, uint64_t frame)
{
    NativeResourceVersion* const list = GetVersions(id);
    if (!list || owner == id)
        return list;
    // The old entry goes first, so that two IDs never lead to the same records.
    ClearPendingNativeEntry(id);
    MergePendingNativeList(owner, list, frame);
    return list;
}

void ClearPendingNativeEntry(uint32_t id)
{
    s_PendingNativeLists.SetResource(id, 0);
}

void CollectStaleNativeVersions(uint64_t completedFrame, dynamic_array<NativeResourceVersion*>& stale)
{
    for (auto id = s_DeletedTextureIDs.begin(); id != s_DeletedTextureIDs.end();)
    {
        NativeResourceVersion* const versions = GetVersions(uint32_t(*id));
        // While the newest version is beyond the completed frame, the ID stays in the set and only
        // older records go. Once it is not, the whole list goes.
        if (versions && versions->frame > completedFrame)
        {
            Prune(versions, completedFrame, stale);
            ++id;
            continue;
        }
        Unlink(versions, stale);
        ClearPendingNativeEntry(uint32_t(*id));
        id = s_DeletedTextureIDs.erase(id);
    }
    // Runs second: IDs emptied above now have no list and leave this set as well.
    for (auto id = s_VersionedTextureIDs.begin(); id != s_VersionedTextureIDs.end();)
    {
        if (Prune(GetVersions(uint32_t(*id)), completedFrame, stale))
            id = s_VersionedTextureIDs.erase(id);
        else
            ++id;
    }
}
