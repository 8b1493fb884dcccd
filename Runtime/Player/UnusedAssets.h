#pragma once

#include "Runtime/Core/CallbackArray.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Threads/Mutex.h"

// Assets stay in memory as long as something refers to them: a game object, a script, or somebody who registered here.

/// Destroys those that are unused. Main thread only; it follows every reference there is.
void UnloadUnusedAssets();

/// Keeps one object, and everything that it refers to. Any thread may call it.
void AddAssetGCRoot(int32_t instanceID);
void RemoveAssetGCRoot(int32_t instanceID);

/// These are called at each collection. If you hold assets by their instance IDs, append them.
CallbackArray<dynamic_array<int32_t>&>& GetGCRootCallbacks();

/// Held while assets are collected. Take it to inspect loaded objects on another thread.
Mutex& GetAssetGCMutex();
