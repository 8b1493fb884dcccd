/*
 * Runs the life of a terrain asset and carries its changes to the terrains that show it and to
 * scripts. A change of the ground enters through AnnounceGroundChange, goes on to NotifyUsers,
 * which brings details and trees up to date before telling the terrains, and ends with the script
 * callbacks. Loading and destruction send their notices by way of NotifyUsers too. Since scripts
 * run in between and may unload objects, the code keeps instance IDs across such calls and looks
 * the objects up again.
 */
#include "Modules/Terrain/TerrainData.h"

#include "Modules/Terrain/Manager/TerrainManager.h"
#include "Modules/Terrain/Terrain.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Modules/ModuleMessages.h"
#include "Runtime/Modules/TerrainPhysicsModuleInterface.h"
#include "Runtime/Mono/ScriptingClassTable.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"

static ProfilerMarker s_AwakeFromLoad("TerrainData.AwakeFromLoad", kProfilerLoading);

// --- The class ---

REGISTER_NATIVE_CLASS(TerrainData, "Terrain",
                      {.initialize = &TerrainData::InitializeClass, .cleanup = &TerrainData::CleanupClass})

/// Runs early in the teardown, since the data's last notices need other objects.
static void DestroyAllTerrainData()
{
    for (TerrainData* object : FindAllObjects<TerrainData>())
        DeleteObjectInternal(object);
}

void TerrainData::InitializeClass()
{
    // Has to be matched by the Unregister in CleanupClass, with the same function.
    GlobalCallbacks::Get().objectsTeardown.Register(&DestroyAllTerrainData);
}

void TerrainData::CleanupClass()
{
    GlobalCallbacks::Get().objectsTeardown.Unregister(&DestroyAllTerrainData);
}

// The instance ID must be assigned before AwakeFromLoad, which guards the data with a KeepAlive
// that finds them by this ID.
void TerrainData::CreateForScript(ScriptingObjectPtr wrapper)
{
    auto* data = NewWithLabel<TerrainData>(kMemBaseObject, kMemBaseObject, kCreateObjectDefault);
    data->AllocateAndAssignInstanceID();
    data->Reset();
    // Zero does not mean that there is no ground: it asks for the smallest resolution.
    data->m_Heightmap.SetResolution(0);
    AttachManagedWrapper(wrapper, data);
    data->AwakeFromLoad(kAwakeInstantiated);
}

// --- Life ---

/// Keeps scripts from destroying the data while they hear of a change.
class TerrainData::KeepAlive
{
public:
    // Marks the data with kHideFlagIsResetting and remembers the flags from before. Guards may be
    // nested: an inner one saves the flags with the mark already set and puts them back like that,
    // so the mark stays until the outermost guard ends.
    explicit KeepAlive(TerrainData& data) : m_InstanceID(data.GetInstanceID()), m_HideFlags(data.GetHideFlags())
    {
        data.SetHideFlags(m_HideFlags | kHideFlagIsResetting);
    }
    KeepAlive(const KeepAlive&) = delete;
    ~KeepAlive()
    {
        // The data are looked up by ID, so nothing is written if they are gone by now.
        if (TerrainData* data = Find())
            data->SetHideFlags(m_HideFlags);
    }

    /// Returns null if the data were unloaded nevertheless, or are being destroyed.
    TerrainData* Find() const { return static_cast<TerrainData*>(Object::FindLoaded(m_InstanceID)); }

private:
    const int32_t m_InstanceID;
    const uint32_t m_HideFlags;
};

// The parts wake up first, then terrains attach, and the notice comes last, so that whoever hears
// of it finds the data ready. The guard spans the whole method.
void TerrainData::AwakeFromLoad(AwakeFromLoadMode mode)
{
    ProfilerMarker::AutoSample sample(s_AwakeFromLoad);
    const KeepAlive keep(*this);
    Super::AwakeFromLoad(mode);
    m_Heightmap.AwakeFromLoad();
    m_SplatDatabase.AwakeFromLoad();
    m_DetailDatabase.AwakeFromLoad();
    m_TreeDatabase.RefreshPrototypes();

    // Terrains that were loaded before their data attach to them here.
    for (Terrain* terrain : TerrainManager::Get().GetActiveTerrains())
    {
        if (terrain->GetTerrainDataID() != GetInstanceID())
            continue;
        terrain->AttachToTerrainData(*this);
        // Without the physics module there is no interface, and this step is left out.
        if (TerrainPhysicsModuleInterface* physics = GetTerrainPhysicsModuleInterface())
            physics->TerrainDataAwoke(terrain->GetGameObject());
    }
    // This flag, 0x008, is neither of the two that make NotifyUsers update details and snap trees,
    // so that work is not done here. The heightmap is still told of the trees.
    NotifyUsers(kEverythingChanged);
}

// Users are told first, while the parts still have their contents. The data can no longer be found
// by ID at this point, which ForEachUser allows for.
void TerrainData::MainThreadCleanup()
{
    NotifyUsers(kTerrainDataDestroyed);
    m_Heightmap.MainThreadCleanup();
    m_SplatDatabase.MainThreadCleanup();
    m_TreeDatabase.DestroyMaterialCopies();
    m_DetailDatabase.MainThreadCleanup();
    Super::MainThreadCleanup();
}

void TerrainData::CheckConsistency()
{
    Super::CheckConsistency();
    m_Heightmap.CheckConsistency();
    m_TreeDatabase.ValidateTrees();
    m_DetailDatabase.CheckConsistency();
}

Shader* TerrainData::FindShader(core::string_ref name) const
{
    // References that lead to no shader are skipped. If two preloaded shaders share the name, the
    // earlier one wins.
    for (const PPtr<Shader>& preloaded : m_PreloadShaders)
        if (Shader* shader = preloaded; shader && core::string_ref(shader->GetName()) == name)
            return shader;
    return GetShaderNameRegistry().FindShader(name);
}

// Sent as a change of heights without a rectangle, so the whole ground counts as changed: details
// are told and trees are snapped again. This happens even if the multiplier is the same as before.
void TerrainData::SetPatchBoundsMultiplier(const Vector3f& multiplier)
{
    m_PatchBoundsMultiplier = multiplier;
    NotifyUsers(kHeightsChanged);
}

// --- Users ---

bool TerrainData::AddUser(Terrain& terrain)
{
    // A terrain is listed once at most, so it gets a notice only once and RemoveUser has a single
    // entry to erase.
    if (contains(m_Users, &terrain))
        return false;
    m_Users.push_back(&terrain);
    return true;
}

bool TerrainData::RemoveUser(Terrain& terrain)
{
    return erase(m_Users, &terrain) != 0;
}

/// Calls the function for each terrain that uses the data, as long as it still does. Scripts may run in between.
template <class Function>
void TerrainData::ForEachUser(Function function)
{
    const KeepAlive keep(*this);
    // Data that are being destroyed cannot be found even at the start. The check in the loop must
    // then be skipped, or it would return at once and kTerrainDataDestroyed would reach nobody.
    const bool isGoing = !keep.Find();
    // Scripts may add, remove or destroy terrains during the loop, so it runs over a copy of IDs,
    // not over m_Users. A terrain that is added meanwhile is not called.
    dynamic_array<int32_t> ids(kMemTempAlloc);
    ids.reserve(m_Users.size());
    for (const Terrain* user : m_Users)
        ids.push_back(user->GetInstanceID());
    for (const int32_t id : ids)
    {
        // Must come before m_Users is touched, as the member is gone together with the data.
        if (!isGoing && !keep.Find())
            return;
        auto* user = static_cast<Terrain*>(Object::FindLoaded(id));
        // Skips terrains that were unloaded, or that moved to other data, since the IDs were
        // collected.
        if (user && contains(m_Users, user))
            function(*user);
    }
}

void TerrainData::NotifyUsers(uint32_t flags, const RectInt* ground)
{
    uint32_t ownFlags = flags; // unlike scripts, terrains hear of trees only if the trees have changed
    // The deferred flags, 0x004 and 0x080, do not match here: they leave details and trees as they
    // are.
    if (flags & (kHeightsChanged | kHolesChanged))
    {
        m_DetailDatabase.GroundChanged(ground);
        // The snapping stands first in the condition so that it runs in either case. Take holes
        // changed in a rectangle, 0x040, with no tree affected: terrains get 0x040, scripts 0x042.
        // Without a rectangle both get 0x042.
        if (m_TreeDatabase.SnapTreesToHeightmap() || !ground)
            ownFlags |= kTreeInstancesChanged;
        flags |= kTreeInstancesChanged;
    }
    // The heightmap is told before the terrains are, and once for the whole notice, not once per
    // terrain.
    if (ownFlags & (kTreeInstancesChanged | kEverythingChanged))
        m_Heightmap.TellUsersOfTrees();
    ForEachUser(
        [flags, ownFlags](Terrain& terrain)
        {
            terrain.OnTerrainChanged(ownFlags);
            if (GameObject* gameObject = terrain.GetGameObjectPtr())
                gameObject->SendMessage(kOnTerrainChanged, MessageArgument(int32_t(flags)));
        });
}

// Cheaper than NotifyUsers with kTreeInstancesChanged: terrains get the index of the one tree.
// Scripts are not given the index, just the flag.
void TerrainData::NotifyTreeInstanceChanged(int32_t index)
{
    m_Heightmap.TellUsersOfTrees();
    ForEachUser(
        [index](Terrain& terrain)
        {
            terrain.OnTreeInstanceChanged(index);
            if (GameObject* gameObject = terrain.GetGameObjectPtr())
                gameObject->SendMessage(kOnTerrainChanged, MessageArgument(int32_t(kTreeInstancesChanged)));
        });
}

// Passes the flags on unaltered, without updating details or trees and without adding the tree
// flag, as NotifyUsers would.
void TerrainData::TellTerrains(uint32_t flags)
{
    ForEachUser([flags](Terrain& terrain) { terrain.OnTerrainChanged(flags); });
}

// --- Scripts ---

namespace
{
// The names must match the methods of the script class TerrainCallbacks. Both callbacks take a
// null method to mean that there is nothing to call.
struct TerrainCallbackClasses
{
    void Find()
    {
        const auto findMethod = [](const char* name) {
            return FindScriptingMethodInClass("QuarnEngine.TerrainModule.dll", "QuarnEngine", "TerrainCallbacks", name);
        };
        invokeHeightmapChanged = findMethod("InvokeHeightmapChangedCallback");
        invokeTextureChanged = findMethod("InvokeTextureChangedCallback");
    }

    ScriptingMethodPtr invokeHeightmapChanged;
    ScriptingMethodPtr invokeTextureChanged;
};
} // namespace

// Data without a script object have nobody to tell. The method stays null then, so the one check
// below covers both cases.
void TerrainData::InvokeHeightmapChangedCallback(const RectInt& samples, bool synched)
{
    const ScriptingObjectPtr wrapper = GetScriptingHandle().Resolve();
    const ScriptingMethodPtr method =
        wrapper ? ScriptingClassTable<TerrainCallbackClasses>::Get().invokeHeightmapChanged : nullptr;
    if (!method)
        return;
    // The invocation takes the address of this copy, which has to live until Invoke. The arguments
    // must be added in the order of the script method's parameters.
    RectInt rectangle = samples;
    ScriptingInvocation invocation(method);
    invocation.AddObject(wrapper);
    invocation.AddStruct(&rectangle);
    invocation.AddBoolean(synched);
    invocation.Invoke();
}

// Works like InvokeHeightmapChangedCallback, with the name of the texture as an additional
// argument after the object.
void TerrainData::InvokeTextureChangedCallback(const char* texture, const RectInt& texels, bool synched)
{
    const ScriptingObjectPtr wrapper = GetScriptingHandle().Resolve();
    const ScriptingMethodPtr method =
        wrapper ? ScriptingClassTable<TerrainCallbackClasses>::Get().invokeTextureChanged : nullptr;
    if (!method)
        return;
    RectInt rectangle = texels;
    ScriptingInvocation invocation(method);
    invocation.AddObject(wrapper);
    invocation.AddString(texture);
    invocation.AddStruct(&rectangle);
    invocation.AddBoolean(synched);
    invocation.Invoke();
}

void TerrainData::AnnounceGroundChange(const GroundChange& change)
{
    ReportObjectChanged(this);
    // Holds across all the notices below, beyond the guard that ForEachUser sets up for its own
    // loop.
    const KeepAlive keep(*this);
    // The notice has room for one rectangle: that of the heights if there is one, else that of the
    // holes. With neither, null stands for the whole ground.
    const std::optional<RectInt>& ground = change.heights ? change.heights : change.holes;
    NotifyUsers(change.flags, ground ? &*ground : nullptr);
    // The data are looked up anew before each callback, since the scripts that ran before may have
    // unloaded them. From here on, members may only be used through the pointer found.
    if (TerrainData* data = keep.Find(); data && change.heights)
        data->InvokeHeightmapChangedCallback(*change.heights, change.isSynched);
    if (TerrainData* data = keep.Find(); data && change.holes)
        data->InvokeTextureChangedCallback("holes", *change.holes, change.isSynched);
}
