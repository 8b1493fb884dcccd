#pragma once

#include "Host/ScriptClasses/QuarnEngine.h"

namespace QuarnEngine
{

struct AssetBundleCreateRequest;
struct AssetBundleRequest;

/// Bytes from anywhere, for AssetBundle::LoadFromStream. Other threads than the main one read it, too.
struct Stream : System::Object
{
    virtual int32_t Read(Array<uint8_t>* buffer, int32_t offset, int32_t count) = 0; ///< 0 at the end
    virtual void Seek(int64_t position) = 0;                                         ///< from the beginning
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

    // Null when the bundle cannot be loaded: then the log says why. A checksum of 0 is not compared.
    static AssetBundle* LoadFromFile(std::string_view path, uint32_t crc = 0, uint64_t offset = 0);
    static AssetBundle* LoadFromMemory(Array<uint8_t>* bytes, uint32_t crc = 0);
    static AssetBundle* LoadFromStream(Stream* stream, uint32_t crc = 0, uint32_t bufferSize = 0);
    static AssetBundleCreateRequest* LoadFromFileAsync(std::string_view path, uint32_t crc = 0, uint64_t offset = 0);
    static AssetBundleCreateRequest* LoadFromMemoryAsync(Array<uint8_t>* bytes, uint32_t crc = 0);
    static AssetBundleCreateRequest* LoadFromStreamAsync(Stream* stream, uint32_t crc = 0, uint32_t bufferSize = 0);

    static Array<AssetBundle*>* GetAllLoadedAssetBundles();
    static void UnloadAllAssetBundles(bool unloadAllObjects);

    /// Loads an asset by its path in the project, or by its file name. Null when there is none of the type.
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
    /// Loads an asset with everything that lies beside it in the same file, or without a name all assets of the bundle.
    template <class T>
    Array<Object*>* LoadAssetWithSubAssets(std::string_view name = "")
    {
        return LoadAssetWithSubAssets(name, Type::Of<T>());
    }

    bool IsStreamedSceneAssetBundle();
    bool Contains(std::string_view name);
    Array<String*>* GetAllAssetNames();
    Array<String*>* GetAllScenePaths();

    /// Unloads the bundle, and if wanted the objects that were loaded from it.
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

    /// Waits for it when need be. Null when the bundle cannot be loaded.
    AssetBundle* GetAssetBundle();
};

struct AssetBundleRequest : AsyncOperation
{
    AssetBundleRequest() {}

    /// They wait when need be.
    Object* GetAsset();
    Array<Object*>* GetAllAssets();
};

} // namespace QuarnEngine
