#pragma once

#include "ScriptClasses/QuarnEngine.h"

namespace QuarnEngine
{

struct AssetBundleCreateRequest;
struct AssetBundleRequest;

/// A source of bytes for AssetBundle::LoadFromStream. It is also read on other threads than the main one.
struct Stream : System::Object
{
    virtual int32_t Read(Array<uint8_t>* buffer, int32_t offset, int32_t count) = 0; ///< returns 0 at the end
    virtual void Seek(int64_t position) = 0;                                         ///< counts from the beginning
    virtual int64_t GetLength() = 0;
};

/// A file of assets, or of scenes, that comes apart from the game. Once a bundle of scenes is loaded, SceneManager
/// finds them.
///
///     AssetBundle* bundle = AssetBundle::LoadFromFile(Application::GetStreamingAssetsPath() + "/lamps");
///     Lamp* lamp = bundle->LoadAsset<Lamp>("red lamp");
///     ...
///     bundle->Unload(true);
struct AssetBundle : Object
{
    AssetBundle() {}

    // These return null if the bundle cannot be loaded, and the log says why. A checksum of 0 is not compared.
    static AssetBundle* LoadFromFile(std::string_view path, uint32_t crc = 0, uint64_t offset = 0);
    static AssetBundle* LoadFromMemory(Array<uint8_t>* bytes, uint32_t crc = 0);
    static AssetBundle* LoadFromStream(Stream* stream, uint32_t crc = 0, uint32_t bufferSize = 0);
    static AssetBundleCreateRequest* LoadFromFileAsync(std::string_view path, uint32_t crc = 0, uint64_t offset = 0);
    static AssetBundleCreateRequest* LoadFromMemoryAsync(Array<uint8_t>* bytes, uint32_t crc = 0);
    static AssetBundleCreateRequest* LoadFromStreamAsync(Stream* stream, uint32_t crc = 0, uint32_t bufferSize = 0);

    static Array<AssetBundle*>* GetAllLoadedAssetBundles();
    static void UnloadAllAssetBundles(bool unloadAllObjects);

    /// Loads an asset by its path in the project, or by its file name. Returns null if there is none of the type.
    template <class T>
    T* LoadAsset(std::string_view name)
    {
        return static_cast<T*>(LoadAsset(name, Type::Of<T>()));
    }
    template <class T>
    AssetBundleRequest* LoadAssetAsync(std::string_view name)
    {
        return LoadAssetAsync(name, Type::Of<T>());
    }
    /// Loads an asset with everything that lies beside it in the same file. Without a name, it loads all assets of the
    /// bundle.
    template <class T>
    Array<Object*>* LoadAssetWithSubAssets(std::string_view name = "")
    {
        return LoadAssetWithSubAssets(name, Type::Of<T>());
    }

    bool IsStreamedSceneAssetBundle();
    bool Contains(std::string_view name);
    Array<String*>* GetAllAssetNames();
    Array<String*>* GetAllScenePaths();

    /// Unloads the bundle. With `unloadAllLoadedObjects`, the objects that were loaded from it are destroyed, too.
    void Unload(bool unloadAllLoadedObjects);
    AsyncOperation* UnloadAsync(bool unloadAllLoadedObjects);

private:
    Object* LoadAsset(std::string_view name, Type* type);
    AssetBundleRequest* LoadAssetAsync(std::string_view name, Type* type);
    Array<Object*>* LoadAssetWithSubAssets(std::string_view name, Type* type);
};

struct AssetBundleCreateRequest : AsyncOperation
{
    AssetBundleCreateRequest() {}

    /// Returns the bundle. Waits for it if need be. Returns null if the bundle cannot be loaded.
    AssetBundle* GetAssetBundle();
};

struct AssetBundleRequest : AsyncOperation
{
    AssetBundleRequest() {}

    /// These wait for the assets if need be.
    Object* GetAsset();
    Array<Object*>* GetAllAssets();
};

} // namespace QuarnEngine
