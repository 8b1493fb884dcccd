/*
 * Holds three tables with the same slot index: class names, the types found for them, and the
 * managers themselves. InitializeManagerContext must run before GetManagerType can give anything
 * but null, and after the classes are registered, because it looks them up by name. The managers
 * are set and cleared separately.
 */
#include "Runtime/BaseClasses/ManagerContext.h"

#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Threads/CurrentThread.h"

namespace
{
constexpr const char* kClassNames[] = {
    "PlayerSettings",
    "InputManager",
    "TagManager",
    "AudioManager",
    "ShaderNameRegistry",
    "MonoManager",
    "GraphicsSettings",
    "TimeManager",
    "DelayedCallManager",
    "PhysicsManager",
    "BuildSettings",
    "QualitySettings",
    "ResourceManager",
    "NavMeshProjectSettings",
    "Physics2DSettings",
    "ClusterInputManager",
    "RuntimeInitializeOnLoadManager",
    "QuarnConnectSettings",
    "StreamingManager",
    "VFXManager",
    "OcclusionCullingSettings",
    "RenderSettings",
    "LightmapSettings",
    "NavMeshSettings",
};
// This checks the number of names and not their order: two swapped names would compile, yet give
// both slots the wrong class.
static_assert(sizeof(kClassNames) / sizeof(kClassNames[0]) == kManagerCount);

Object* s_Managers[kManagerCount];
const NativeTypeRecord* s_Types[kManagerCount];
} // namespace

Object* GetManagerFromContext(ManagerSlot slot)
{
    // kGlobalManagerCount is 20, so slots 20 to 23 are the ones that demand the main thread.
    Assert(slot < kGlobalManagerCount || CurrentThread::IsMainThread(), "the scene's managers are the main thread's");
    return s_Managers[slot];
}

void SetManagerPtrInContext(ManagerSlot slot, Object* manager)
{
    AssertMainThread();
    s_Managers[slot] = manager;
}

const NativeTypeRecord* GetManagerType(ManagerSlot slot)
{
    return s_Types[slot];
}

const char* GetManagerClassName(ManagerSlot slot)
{
    return kClassNames[slot];
}

void InitializeManagerContext()
{
    for (int32_t slot = 0; slot < kManagerCount; ++slot)
        s_Types[slot] = TypeRegistry::FindTypeByName(kClassNames[slot]);
}
