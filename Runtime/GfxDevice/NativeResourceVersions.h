#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashSet.h"
#include "Runtime/GfxDevice/ResourceIDTable.h"

/// The state of a device's texture, from one frame on. A device derives its records from it.
struct NativeResourceVersion
{
    NativeResourceVersion* next = nullptr; // the older one
    uint64_t frame = 0;
};

// The versions of each texture, newest first, for devices that replace a texture while earlier frames still show the
// old one:
//
//     MergePendingNativeList(id, record, currentFrame);
//     ...
//     s_DeletedTextureIDs.insert(id);                 // the texture is gone, but not yet for the GPU
//     ...
//     CollectStaleNativeVersions(completedFrame, stale); // at the end of a frame; the device frees them
//
// Only the thread that drives the real device uses them.
extern ResourceIDTable s_PendingNativeLists;
extern core::hash_set<int> s_VersionedTextureIDs; // those with several versions
extern core::hash_set<int> s_DeletedTextureIDs;

/// Adds a version, with those that it heads already, to the texture, which counts as living again.
void MergePendingNativeList(uint32_t id, NativeResourceVersion* list, uint64_t frame);
/// Moves all versions of a texture to another one, and returns them.
NativeResourceVersion* TakePendingNativeList(uint32_t owner, uint32_t id, uint64_t frame);
void ClearPendingNativeEntry(uint32_t id);

/// Unlinks versions that no frame after the completed one was given: old ones, and all of deleted textures.
void CollectStaleNativeVersions(uint64_t completedFrame, dynamic_array<NativeResourceVersion*>& stale);
