#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Modules/ModuleInterfaces.h"

class Object;
struct NativeTypeRecord;

/// Where the data of a scene lies.
struct SceneFilePaths
{
    core::string scenePath;
    core::string levelFile;
    core::string sharedAssetsFile;
};

/// The functions of asset bundles for the core.
class AssetBundleModuleInterface
{
public:
    /// The paths of all files in bundles begin with it.
    virtual const char* GetArchivePathPrefix() const = 0;
    virtual bool IsAssetBundle(const NativeTypeRecord& type) const = 0;
    /// Finds a scene in a loaded bundle, by its name or path.
    virtual bool FindScene(core::string_ref nameOrPath, SceneFilePaths& paths) const = 0;
    /// Adds the objects that a scene needs of the bundles with these names. Called on a loading thread.
    virtual void CollectSceneLoadSet(const dynamic_array<core::string>& bundles,
                                     dynamic_array<int32_t>& instanceIDs) const = 0;
    /// Adds what must be in memory for the asset with that path in the bundle. Returns false when the object is no
    /// bundle, or has no such asset.
    virtual bool CollectAssetPreloadInstanceIDs(const Object* bundle, core::string_ref path,
                                                dynamic_array<int32_t>& instanceIDs) const = 0;

protected:
    ~AssetBundleModuleInterface() = default;
};
