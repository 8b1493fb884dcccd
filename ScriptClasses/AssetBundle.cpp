/*
 * Binds the bundle classes to the player's names and carries the calls of AssetBundle and its two
 * requests over to the player. On the way there, a method turns text into a String, puts `this`
 * first if it has one, and hands back what the player returned. Streams go the other way: the
 * player calls the functions in s_StreamHelpers, which pass the work on to the virtual methods of
 * Stream. The Async methods return a request or an operation at once, and the result is fetched
 * from the request later.
 */
#include "ScriptClasses/AssetBundle.h"

namespace QuarnEngine
{

namespace
{

// The bundle classes are looked up in this module. The stream helpers below name the core module
// instead.
constexpr const char* kAssembly = "QuarnEngine.AssetBundleModule.dll";

// None of these constants is read again: they are here for what their initializers do when the
// program starts.
const auto s_AssetBundle = Class<AssetBundle, Object>("QuarnEngine.AssetBundle", kAssembly).ConstructedAtBirth();
const auto s_CreateRequest =
    Class<AssetBundleCreateRequest, AsyncOperation>("QuarnEngine.AssetBundleCreateRequest", kAssembly)
        .ConstructedAtBirth();
const auto s_Request =
    Class<AssetBundleRequest, AsyncOperation>("QuarnEngine.AssetBundleRequest", kAssembly).ConstructedAtBirth();

struct AssetBundleRecompressOperation : AsyncOperation
{
    // As this constructor is written out, `T()` runs it without first setting the object to zeros,
    // which an implicit one would not prevent.
    AssetBundleRecompressOperation() {}
};
const auto s_RecompressOperation =
    Class<AssetBundleRecompressOperation, AsyncOperation>("QuarnEngine.AssetBundleRecompressOperation", kAssembly)
        .ConstructedAtBirth();
// UnloadAsync hands its result out as a plain AsyncOperation, so callers need no name for this
// type and it can stay in this file.
struct AssetBundleUnloadOperation : AsyncOperation
{
    AssetBundleUnloadOperation() {}
};
const auto s_UnloadOperation =
    Class<AssetBundleUnloadOperation, AsyncOperation>("QuarnEngine.AssetBundleUnloadOperation", kAssembly)
        .ConstructedAtBirth();

/// How the player reaches a stream. The results go to the addresses.
const auto s_Stream = Class<Stream>("System.IO.Stream", "mscorlib.dll");
// The widths have to fit what the player set aside: Read writes 4 bytes to the address, while Seek
// and Length write 8.
const auto s_StreamHelpers =
    Class<void>("QuarnEngine.ManagedStreamHelpers", "QuarnEngine.CoreModule.dll")
        .StaticMethod("ManagedStreamRead",
                      [](Array<uint8_t>* buffer, int32_t offset, int32_t count, Stream* stream, void* result)
                      { *static_cast<int32_t*>(result) = stream->Read(buffer, offset, count); })
        .StaticMethod("ManagedStreamSeek",
                      [](int64_t position, uint32_t, Stream* stream, void* result)
                      {
                          // Stream::Seek returns nothing, so the position that was asked for is
                          // reported as the one reached: 4096 goes in and 4096 comes out. The
                          // unnamed argument isn't looked at, as positions count from the
                          // beginning.
                          stream->Seek(position);
                          *static_cast<int64_t*>(result) = position;
                      })
        .StaticMethod("ManagedStreamLength",
                      [](Stream* stream, void* result) { *static_cast<int64_t*>(result) = stream->GetLength(); });

} // namespace

AssetBundle* AssetBundle::LoadFromFile(std::string_view path, uint32_t crc, uint64_t offset)
{
    // The static is made once, in the first call, so the name isn't looked at before somebody
    // loads a file. The compiler can't compare the signature with the name: if one changes, the
    // other has to be checked by hand.
    static InternalCall<AssetBundle*(String*, uint32_t, uint64_t)> s_Call(
        "QuarnEngine.AssetBundle::LoadFromFile_Internal");
    return s_Call(String::New(path), crc, offset);
}

// The array itself is passed on; no copy is made on this side.
AssetBundle* AssetBundle::LoadFromMemory(Array<uint8_t>* bytes, uint32_t crc)
{
    static InternalCall<AssetBundle*(Array<uint8_t>*, uint32_t)> s_Call(
        "QuarnEngine.AssetBundle::LoadFromMemory_Internal");
    return s_Call(bytes, crc);
}

AssetBundleCreateRequest* AssetBundle::LoadFromFileAsync(std::string_view path, uint32_t crc, uint64_t offset)
{
    static InternalCall<AssetBundleCreateRequest*(String*, uint32_t, uint64_t)> s_Call(
        "QuarnEngine.AssetBundle::LoadFromFileAsync_Internal");
    return s_Call(String::New(path), crc, offset);
}

AssetBundleCreateRequest* AssetBundle::LoadFromMemoryAsync(Array<uint8_t>* bytes, uint32_t crc)
{
    static InternalCall<AssetBundleCreateRequest*(Array<uint8_t>*, uint32_t)> s_Call(
        "QuarnEngine.AssetBundle::LoadFromMemoryAsync_Internal");
    return s_Call(bytes, crc);
}

// Only the pointer goes over here. The bytes are fetched through s_StreamHelpers, which call Read,
// Seek and GetLength of this object.
AssetBundle* AssetBundle::LoadFromStream(Stream* stream, uint32_t crc, uint32_t bufferSize)
{
    static InternalCall<AssetBundle*(Stream*, uint32_t, uint32_t)> s_Call(
        "QuarnEngine.AssetBundle::LoadFromStreamInternal");
    return s_Call(stream, crc, bufferSize);
}

// The caller goes on while the player reads, so Read and Seek can run on another thread at the
// same time as the caller's own code. A stream that shares state with that code has to guard it.
AssetBundleCreateRequest* AssetBundle::LoadFromStreamAsync(Stream* stream, uint32_t crc, uint32_t bufferSize)
{
    static InternalCall<AssetBundleCreateRequest*(Stream*, uint32_t, uint32_t)> s_Call(
        "QuarnEngine.AssetBundle::LoadFromStreamAsyncInternal");
    return s_Call(stream, crc, bufferSize);
}

Array<AssetBundle*>* AssetBundle::GetAllLoadedAssetBundles()
{
    static InternalCall<Array<AssetBundle*>*()> s_Call("QuarnEngine.AssetBundle::GetAllLoadedAssetBundles_Native");
    return s_Call();
}

void AssetBundle::UnloadAllAssetBundles(bool unloadAllObjects)
{
    static InternalCall<void(bool)> s_Call("QuarnEngine.AssetBundle::UnloadAllAssetBundles");
    s_Call(unloadAllObjects);
}

// The template LoadAsset<T> ends here and casts the result to T without a check. It is the type
// passed along that makes this cast right: LoadAsset<Lamp>("red lamp") arrives with the type of
// Lamp, and null stays null.
Object* AssetBundle::LoadAsset(std::string_view name, Type* type)
{
    static InternalCall<Object*(AssetBundle*, String*, Type*)> s_Call("QuarnEngine.AssetBundle::LoadAsset_Internal");
    return s_Call(this, String::New(name), type);
}

// T only serves to choose the type here. The request doesn't keep it for C++, so callers have to
// cast what GetAsset returns.
AssetBundleRequest* AssetBundle::LoadAssetAsync(std::string_view name, Type* type)
{
    static InternalCall<AssetBundleRequest*(AssetBundle*, String*, Type*)> s_Call(
        "QuarnEngine.AssetBundle::LoadAssetAsync_Internal");
    return s_Call(this, String::New(name), type);
}

// Even the template returns plain Objects, so each element has to be cast by the caller.
Array<Object*>* AssetBundle::LoadAssetWithSubAssets(std::string_view name, Type* type)
{
    static InternalCall<Array<Object*>*(AssetBundle*, String*, Type*)> s_Call(
        "QuarnEngine.AssetBundle::LoadAssetWithSubAssets_Internal");
    return s_Call(this, String::New(name), type);
}

bool AssetBundle::IsStreamedSceneAssetBundle()
{
    static InternalCall<bool(AssetBundle*)> s_Call("QuarnEngine.AssetBundle::get_isStreamedSceneAssetBundle");
    return s_Call(this);
}

bool AssetBundle::Contains(std::string_view name)
{
    static InternalCall<bool(AssetBundle*, String*)> s_Call("QuarnEngine.AssetBundle::Contains");
    return s_Call(this, String::New(name));
}

Array<String*>* AssetBundle::GetAllAssetNames()
{
    static InternalCall<Array<String*>*(AssetBundle*)> s_Call("QuarnEngine.AssetBundle::GetAllAssetNames");
    return s_Call(this);
}

Array<String*>* AssetBundle::GetAllScenePaths()
{
    static InternalCall<Array<String*>*(AssetBundle*)> s_Call("QuarnEngine.AssetBundle::GetAllScenePaths");
    return s_Call(this);
}

void AssetBundle::Unload(bool unloadAllLoadedObjects)
{
    static InternalCall<void(AssetBundle*, bool)> s_Call("QuarnEngine.AssetBundle::Unload");
    s_Call(this, unloadAllLoadedObjects);
}

AsyncOperation* AssetBundle::UnloadAsync(bool unloadAllLoadedObjects)
{
    static InternalCall<AsyncOperation*(AssetBundle*, bool)> s_Call("QuarnEngine.AssetBundle::UnloadAsync");
    return s_Call(this, unloadAllLoadedObjects);
}

// Wait for the request first if the frame must not stall, since this blocks until the bundle is
// there.
AssetBundle* AssetBundleCreateRequest::GetAssetBundle()
{
    static InternalCall<AssetBundle*(AssetBundleCreateRequest*)> s_Call(
        "QuarnEngine.AssetBundleCreateRequest::get_assetBundle");
    return s_Call(this);
}

// The player calls this GetResult, unlike get_allAssets below, so its name can't be derived from
// the method's.
Object* AssetBundleRequest::GetAsset()
{
    static InternalCall<Object*(AssetBundleRequest*)> s_Call("QuarnEngine.AssetBundleRequest::GetResult");
    return s_Call(this);
}

Array<Object*>* AssetBundleRequest::GetAllAssets()
{
    static InternalCall<Array<Object*>*(AssetBundleRequest*)> s_Call("QuarnEngine.AssetBundleRequest::get_allAssets");
    return s_Call(this);
}

} // namespace QuarnEngine
