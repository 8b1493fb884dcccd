#pragma once

#include <cstdint>

class Object;
struct NativeTypeRecord;

/// Where each manager stands. The numbers are part of the data format: the object with path ID slot + 1 in
/// "globalgamemanagers" fills the slot.
enum ManagerSlot : int32_t
{
    kPlayerSettings,
    kInputManager,
    kTagManager,
    kAudioManager,
    kShaderNameRegistry,
    kMonoManager,
    kGraphicsSettings,
    kTimeManager,
    kDelayedCallManager,
    kPhysicsManager,
    kBuildSettings,
    kQualitySettings,
    kResourceManager,
    kNavMeshProjectSettings,
    kPhysics2DSettings,
    kClusterInputManager,
    kRuntimeInitializeOnLoadManager,
    kQuarnConnectSettings,
    kStreamingManager,
    kVFXManager,
    kGlobalManagerCount,

    // The managers from here on change with the active scene.
    kOcclusionCullingSettings = kGlobalManagerCount,
    kRenderSettings,
    kLightmapSettings,
    kNavMeshSettings,
    kManagerCount
};

/// The engine's singleton managers; an empty slot gives null. Main thread only, except for asking for those that stay
/// as long as the player.
Object* GetManagerFromContext(ManagerSlot slot);
inline bool HasManagerInContext(ManagerSlot slot)
{
    return GetManagerFromContext(slot) != nullptr;
}
void SetManagerPtrInContext(ManagerSlot slot, Object* manager);

/// The class that a slot must hold; null when this build has no such class.
const NativeTypeRecord* GetManagerType(ManagerSlot slot);
const char* GetManagerClassName(ManagerSlot slot);

/// Finds the slots' classes, once all are registered.
void InitializeManagerContext();

/// True as long as the player lives.
constexpr bool IsPlaying()
{
    return true;
}
