#pragma once

#include "Runtime/Core/CallbackArray.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Threads/Mutex.h"

// Assets stay in memory until nothing refers to them any more: no game object, no script, nobody who registered here.

/// Destroys those that are unused. Main thread only; it follows every reference there is.
void UnloadUnusedAssets();

/// Keeps one object, and everything that it refers to. From any thread.
void AddAssetGCRoot(int32_t instanceID);
void RemoveAssetGCRoot(int32_t instanceID);

/// Called at each collection for those who hold assets by their instance IDs: they append them.
CallbackArray<dynamic_array<int32_t>&>& GetGCRootCallbacks();

/// Held while assets are collected. Whoever inspects loaded objects on another thread takes it.
Mutex& GetAssetGCMutex();
