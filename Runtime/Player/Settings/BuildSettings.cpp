/*
 * Loads the description of the build and translates between build indices, scene paths and scene
 * names. Transfer reads the stored fields, then AwakeFromLoad derives the level file names from
 * the scene list, so these are not ready before it has run. Scene lookups go through the list in
 * build order.
 */
#include "Runtime/Player/Settings/BuildSettings.h"

#include "Host/Exit.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Core/VersionNumber.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/Plugins/NativePluginLoader.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(BuildSettings, "Core")

namespace
{
constexpr char kSceneExtension[] = ".quarn";

// Ends the process with code 1 instead of returning an error, so Transfer goes on only with data
// it can read.
void ExitIfTooOld(const core::string& dataVersion)
{
    VersionNumber version, oldest;
    ParseVersionNumber(version, dataVersion.c_str());
    ParseVersionNumber(oldest, "5.0.0a1");
    if (version < oldest)
    {
        LogError("Incompatible build settings.");
        Host::Exit(1);
    }
}
} // namespace

BuildSettings::BuildSettings(MemLabelId label, ObjectCreationMode mode) : Super(label, mode)
{
    CallbackArray<>& managersLoaded = GlobalCallbacks::Get().globalManagersLoaded;
    // The callback list is global while this constructor can run more than once; the test keeps
    // the plug-ins from being loaded twice.
    if (!managersLoaded.IsRegistered(&LoadPreloadedPlugins))
        managersLoaded.Register(&LoadPreloadedPlugins);
}

template <class TransferFunction>
void BuildSettings::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(2);
    transfer.Transfer(scenes, "scenes");
    transfer.Transfer(preloadedPlugins, "preloadedPlugins");
    transfer.Transfer(enabledVRDevices, "enabledVRDevices");
    transfer.Transfer(buildTags, "buildTags");

    // The reserved values keep the stored layout. Dropping one, or moving the eighth from its
    // place among the named flags below, would shift the fields after it.
    transfer.Transfer(m_Reserved[0], "reserved0");
    transfer.Transfer(m_Reserved[1], "reserved1");
    transfer.Transfer(m_Reserved[2], "reserved2");
    transfer.Transfer(m_Reserved[3], "reserved3");
    transfer.Transfer(m_Reserved[4], "reserved4");
    transfer.Transfer(m_Reserved[5], "reserved5");
    transfer.Transfer(m_Reserved[6], "reserved6");
    transfer.Transfer(hasShadows, "hasShadows");
    transfer.Transfer(hasSoftShadows, "hasSoftShadows");
    transfer.Transfer(hasLocalLightShadows, "hasLocalLightShadows");
    transfer.Transfer(m_Reserved[7], "reserved7");
    transfer.Transfer(enableDynamicBatching, "enableDynamicBatching");
    transfer.Transfer(usesOnMouseEvents, "usesOnMouseEvents");
    transfer.Transfer(hasClusterRendering, "hasClusterRendering");
    // Fourteen flags come before this; the padding after them puts m_Version where the data has
    // it.
    transfer.Align();

    transfer.Transfer(m_Version, "m_Version");
    if constexpr (TransferFunction::kIsReading)
        ExitIfTooOld(m_Version); // what follows may lie elsewhere in such data
    transfer.Transfer(m_GraphicsAPIs, "m_GraphicsAPIs");
}
IMPLEMENT_OBJECT_TRANSFER(BuildSettings)

void BuildSettings::AwakeFromLoad(AwakeFromLoadMode)
{
    // Rebuilt from the scene list on each load: scenes[0] gets "level0", scenes[1] "level1".
    m_LevelNames.resize(scenes.size());
    for (size_t i = 0; i < scenes.size(); ++i)
        m_LevelNames[i] = core::Format("level%d", int(i));
}

core::string BuildSettings::GetScenePathName(int32_t buildIndex) const
{
    // The cast turns a negative index into a huge one, so one comparison covers both ends.
    return size_t(buildIndex) < scenes.size() ? scenes[buildIndex] : core::string();
}

int32_t BuildSettings::GetSceneBuildIndex(core::string_ref name) const
{
    const auto find = [&](auto getName) -> int32_t
    {
        for (size_t i = 0; i < scenes.size(); ++i)
            if (core::EqualsIgnoringCase(name, getName(scenes[i])))
                return i;
        return -1;
    };

    // Without a slash just file names are compared: "forest" finds "Assets/Levels/Forest.quarn".
    if (!name.contains("/"))
        return find([](core::string_ref path) { return DeletePathNameExtension(GetLastPathNameComponent(path)); });

    // The whole path is tried over all scenes first, so an exact match wins over a shortened one
    // earlier in the list.
    const int32_t byWholePath = find([](core::string_ref path) { return path; });
    if (byWholePath >= 0)
        return byWholePath;
    // Compares without extension and without a leading "Assets": "Levels/Forest" finds
    // "Assets/Levels/Forest.quarn".
    return find(
        [](core::string_ref path)
        {
            path = DeletePathNameExtension(path);
            return IsPathUnder(path, "Assets") ? GetPathAfterFirstSeparator(path) : path;
        });
}

bool BuildSettings::GetFirstScenePath(core::string& path) const
{
    // The caller's path is left untouched when there is no scene.
    if (scenes.empty())
        return false;
    path = scenes[0];
    return true;
}

core::string BuildSettings::ToSceneAssetPath(core::string_ref name)
{
    // Adds just what is missing, so "Assets/Forest.quarn" comes back unchanged.
    core::string path(IsPathUnder(name, "Assets") ? "" : "Assets/");
    path += name;
    if (!core::EndsWithCaseInsensitive(path, kSceneExtension))
        path += kSceneExtension;
    return path;
}
