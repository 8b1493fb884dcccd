/*
 * Connects the scripting API for asset bundles to the engine, by binding native functions to the
 * full names of script methods. Bundles load in two ways from the same operations: a blocking call
 * runs the operation and releases it, an asynchronous one starts it and hands the script a
 * wrapper. Functions here that load assets or unload a bundle first check its state, and report
 * misuse through the `exception` parameter. Unloading sets a flag on the bundle at once, so these
 * checks refuse it even while the native object still exists.
 */
#include "Modules/AssetBundle/AssetBundleCalls.h"

#include "Modules/AssetBundle/AssetBundle.h"
#include "Modules/AssetBundle/AssetBundleLoadOperations.h"
#include "Modules/AssetBundle/AssetBundleLoadingCache.h"
#include "Modules/AssetBundle/AssetBundleManager.h"
#include "Modules/AssetBundle/AssetBundleManifest.h"
#include "Modules/AssetBundle/AssetBundleRecompressOperation.h"
#include "Modules/AssetBundle/AssetBundleRequest.h"
#include "Modules/AssetBundle/PatchAssetBundles.h"
#include "Modules/AssetBundle/UnloadAssetBundle.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingClassTable.h"
#include "Runtime/Player/AsyncOperationWrapper.h"
#include "Runtime/Player/Loading/PreloadManager.h"

#include <algorithm>

namespace
{
struct AssetBundleScriptingClasses
{
    // Classes are found by assembly, namespace and name, so renaming one in the managed assembly
    // means changing it here too.
    void Find()
    {
        constexpr char kAssembly[] = "QuarnEngine.AssetBundleModule.dll", kNamespace[] = "QuarnEngine";
        assetBundle = FindScriptingClass(kAssembly, kNamespace, "AssetBundle");
        createRequest = FindScriptingClassOrError(kAssembly, kNamespace, "AssetBundleCreateRequest");
        request = FindScriptingClassOrError(kAssembly, kNamespace, "AssetBundleRequest");
        unloadOperation = FindScriptingClassOrError(kAssembly, kNamespace, "AssetBundleUnloadOperation");
        recompressOperation = FindScriptingClassOrError(kAssembly, kNamespace, "AssetBundleRecompressOperation");
    }

    // The element type of the array of loaded bundles; the classes below are those of the wrappers
    // that asynchronous calls return.
    ScriptingClassPtr assetBundle;
    ScriptingClassPtr createRequest;
    ScriptingClassPtr request;
    ScriptingClassPtr unloadOperation;
    ScriptingClassPtr recompressOperation;
};
const AssetBundleScriptingClasses& GetClasses()
{
    return ScriptingClassTable<AssetBundleScriptingClasses>::Get();
}

// Takes any indexable container of objects and keeps its order. An empty one gives an array of
// length 0 rather than null, so scripts can loop over the result without a check.
ScriptingArrayPtr ToScriptingArray(const auto& objects, ScriptingClassPtr elementClass)
{
    const ScriptingArrayPtr array = scripting_array_new(elementClass, objects.size());
    for (uint32_t i = 0; i < objects.size(); ++i)
        SetScriptingArrayElement(array, i, GetOrCreateScriptingWrapper(objects[i]));
    return array;
}

// --- Loading bundles ---

ScriptingObjectPtr LoadInBackground(AssetBundleLoadFromAsyncOperation* operation)
{
    // Started before the wrapper exists, so a script gets hold of an operation that has already
    // begun. Unlike LoadNow, this doesn't release the operation, which the wrapper still refers
    // to.
    operation->LoadInBackground();
    return CreateAsyncOperationWrapper(operation, GetClasses().createRequest);
}

AssetBundle* LoadNow(AssetBundleLoadFromAsyncOperation* operation)
{
    // The result has to be fetched before Release, after which the operation must not be touched.
    // No wrapper is made, so the script sees just the bundle.
    AssetBundle* bundle = operation->LoadNow();
    operation->Release();
    return bundle;
}

AssetBundleLoadFromAsyncOperation* FromFile(const core::string& path, uint32_t crc, uint64_t offset)
{
    // The constructor takes the offset before the checksum, the reverse of the script's order.
    // Both are integers, so swapping them would compile without an error. The first kMemFile
    // labels the allocation, the second is an argument of the operation.
    return NewWithLabel<AssetBundleLoadFromFileOperation>(kMemFile, kMemFile, path, offset, crc);
}

/// Returns null for an empty array.
AssetBundleLoadFromAsyncOperation* FromMemory(ScriptingArrayPtr array, uint32_t crc)
{
    const uint32_t size = GetScriptingArrayLength(array);
    if (size == 0)
        return nullptr;
    // The bytes are copied into native memory that belongs to the operation. A background load can
    // then go on while the script changes its array or lets it be collected.
    const uint8_t* bytes = GetScriptingArrayElements<uint8_t>(array);
    return NewWithLabel<AssetBundleLoadFromMemoryOperation>(kMemFile, kMemFile,
                                                            dynamic_array<uint8_t>(bytes, bytes + size, kMemFile), crc);
}

AssetBundleLoadFromAsyncOperation* FromStream(ScriptingObjectPtr stream, uint32_t crc, uint32_t bufferSize)
{
    // As with files, the last two arguments change places: buffer size first, then checksum.
    return NewWithLabel<AssetBundleLoadFromStreamOperation>(kMemFile, kMemFile, stream, bufferSize, crc);
}

ScriptingObjectPtr LoadFromMemoryAsync(ScriptingArrayPtr bytes, uint32_t crc)
{
    AssetBundleLoadFromAsyncOperation* operation = FromMemory(bytes, crc);
    // With an empty array there is no operation to start, and the script gets null in place of a
    // request.
    return operation ? LoadInBackground(operation) : nullptr;
}

AssetBundle* LoadFromMemory(ScriptingArrayPtr bytes, uint32_t crc)
{
    AssetBundleLoadFromAsyncOperation* operation = FromMemory(bytes, crc);
    return operation ? LoadNow(operation) : nullptr;
}

void BindLoading()
{
    // The names have to match the declarations in the managed assembly to the letter. A function
    // is bound directly where its signature fits, and through a lambda where arguments or results
    // need adapting.
    BindInternalCall("QuarnEngine.AssetBundle::LoadFromFileAsync_Internal",
                     [](const core::string& path, uint32_t crc, uint64_t offset)
                     { return LoadInBackground(FromFile(path, crc, offset)); });
    BindInternalCall("QuarnEngine.AssetBundle::LoadFromFile_Internal",
                     [](const core::string& path, uint32_t crc, uint64_t offset)
                     { return LoadNow(FromFile(path, crc, offset)); });
    BindInternalCall<&LoadFromMemoryAsync>("QuarnEngine.AssetBundle::LoadFromMemoryAsync_Internal");
    BindInternalCall<&LoadFromMemory>("QuarnEngine.AssetBundle::LoadFromMemory_Internal");

    BindInternalCall("QuarnEngine.AssetBundle::LoadFromStreamAsyncInternal",
                     [](ScriptingObjectPtr stream, uint32_t crc, uint32_t bufferSize)
                     { return LoadInBackground(FromStream(stream, crc, bufferSize)); });
    BindInternalCall("QuarnEngine.AssetBundle::LoadFromStreamInternal",
                     [](ScriptingObjectPtr stream, uint32_t crc, uint32_t bufferSize)
                     { return LoadNow(FromStream(stream, crc, bufferSize)); });

    using Operation = NativeReceiver<AssetBundleLoadFromAsyncOperation>;
    BindInternalCall("QuarnEngine.AssetBundleCreateRequest::get_assetBundle",
                     [](Operation self) { return self->GetAssetBundle(); });
    // Scripts can reach this only through the request, that is, after LoadInBackground has been
    // called.
    BindInternalCall("QuarnEngine.AssetBundleCreateRequest::SetEnableCompatibilityChecks",
                     [](Operation self, bool enable) { self->SetEnableCompatibilityChecks(enable); });
}

// --- Loaded bundles ---

ScriptingExceptionPtr CheckNotUnloaded(const AssetBundle& bundle)
{
    // Returns the exception rather than raising it. Null means that the bundle can be used, so
    // callers can store and test the result in one expression.
    return bundle.IsUnloaded() ? CreateInvalidOperationException(
                                     "This method should not be used after the AssetBundle has been unloaded.")
                               : nullptr;
}

void Unload(AssetBundle& self, bool destroyLoadedObjects, ScriptingExceptionPtr* exception)
{
    // The assignment is meant: it hands the exception to the script, or null when there is none,
    // and the condition tests the same value.
    if ((*exception = CheckNotUnloaded(self)))
        return;
    // Set before the unloading begins, so that a script asking for the bundle meanwhile finds it
    // unloaded and a second call is refused. The bundle may be gone after the next line, so don't
    // use `self` there.
    self.SetUnloaded();
    UnloadAssetBundle(self, destroyLoadedObjects);
}

ScriptingObjectPtr UnloadAsync(AssetBundle& self, bool destroyLoadedObjects, ScriptingExceptionPtr* exception)
{
    if ((*exception = CheckNotUnloaded(self)))
        return nullptr;
    // Set now although the operation waits in a queue: from this moment scripts are refused, and
    // the same bundle can't be queued for unloading twice.
    self.SetUnloaded();
    auto* operation = NewWithLabel<AssetBundleUnloadOperation>(kMemFile, kMemFile, self, destroyLoadedObjects);
    GetPreloadManager().AddToQueue(*operation);
    return CreateAsyncOperationWrapper(operation, GetClasses().unloadOperation);
}

void BindBundle()
{
    BindInternalCall(
        "QuarnEngine.AssetBundle::GetAllLoadedAssetBundles_Native",
        [] { return ToScriptingArray(GetAssetBundleManager().GetAllLoadedAssetBundles(), GetClasses().assetBundle); });
    BindInternalCall<&AssetBundle::IsStreamedSceneAssetBundle>(
        "QuarnEngine.AssetBundle::get_isStreamedSceneAssetBundle");
    BindInternalCall<&AssetBundle::Contains>("QuarnEngine.AssetBundle::Contains");
    BindInternalCall("QuarnEngine.AssetBundle::GetAllAssetNames",
                     [](AssetBundle& self) { return StringArrayToScripting(self.GetAllAssetNames()); });
    BindInternalCall("QuarnEngine.AssetBundle::GetAllScenePaths",
                     [](AssetBundle& self) { return StringArrayToScripting(self.GetAllScenePaths()); });

    BindInternalCall<&UnloadAllAssetBundles>("QuarnEngine.AssetBundle::UnloadAllAssetBundles");
    BindInternalCall<&Unload>("QuarnEngine.AssetBundle::Unload");
    BindInternalCall<&UnloadAsync>("QuarnEngine.AssetBundle::UnloadAsync");
    // Waits for everything the preload manager has pending, not just this operation. The receiver
    // is unused, and stands there to match the script's instance method.
    BindInternalCall("QuarnEngine.AssetBundleUnloadOperation::WaitForCompletion",
                     [](NativeReceiver<AssetBundleUnloadOperation>)
                     { GetPreloadManager().WaitForAllAsyncOperationsToComplete(); });
}

// --- Assets ---

ScriptingExceptionPtr CheckHasAssets(const AssetBundle& bundle)
{
    // The kind of bundle is checked first, so a scene bundle that is also unloaded gets the
    // message about scenes.
    return bundle.IsStreamedSceneAssetBundle()
               ? CreateInvalidOperationException("This method cannot be used on a streamed scene AssetBundle.")
               : CheckNotUnloaded(bundle);
}

Object* LoadAsset(AssetBundle& bundle, const core::string& name, ScriptingObjectPtr type,
                  ScriptingExceptionPtr* exception)
{
    if ((*exception = CheckHasAssets(bundle)))
        return nullptr;
    // A name can match several entries, for instance the same file name in two folders;
    // kFirstAsset asks for one of them. When nothing fits the name and type, the script gets null,
    // not an exception.
    const dynamic_array<Object*> assets =
        LoadAssets(bundle, bundle.GetPathRange(name), scripting_class_from_system_type(type), kFirstAsset);
    return assets.empty() ? nullptr : assets[0];
}

ScriptingArrayPtr LoadAssetWithSubAssets(AssetBundle& bundle, const core::string& name, ScriptingObjectPtr type,
                                         ScriptingExceptionPtr* exception)
{
    if ((*exception = CheckHasAssets(bundle)))
        return nullptr;
    // An empty name stands for the whole bundle; it must not go to GetPathRange, which would look
    // for an entry with an empty path. The array is typed as the base Object, since the assets can
    // be of different classes.
    return ToScriptingArray(LoadAssets(bundle, name.empty() ? bundle.GetAllRange() : bundle.GetPathRange(name),
                                       scripting_class_from_system_type(type), kAllAssets),
                            GetCoreScriptingClasses().Object);
}

// The choice is a template argument, so that two script methods with equal signatures can share
// this function: one binds it for a single asset, the other for the asset with those beside it.
template <AssetChoice kChoice>
ScriptingObjectPtr RequestAssets(AssetBundle& bundle, const core::string& name, ScriptingObjectPtr type,
                                 ScriptingExceptionPtr* exception)
{
    if ((*exception = CheckHasAssets(bundle)))
        return nullptr;
    // Hands over the name, where the blocking calls look up the range themselves. The state of the
    // bundle is checked just once here, before the request is queued.
    auto* request = NewWithLabel<AssetBundleRequest>(kMemFile, kMemFile, bundle, name,
                                                     scripting_class_from_system_type(type), kChoice);
    GetPreloadManager().AddToQueue(*request);
    return CreateAsyncOperationWrapper(request, GetClasses().request);
}

using Request = NativeReceiver<AssetBundleRequest>;

Object* GetResult(Request self)
{
    // Gives null when the request has found nothing, as LoadAsset does, so scripts can treat both
    // ways of loading alike.
    const dynamic_array<Object*> assets = self->GetLoadedAssets(kFirstAsset);
    return assets.empty() ? nullptr : assets[0];
}

void BindAssets()
{
    BindInternalCall<&LoadMainAsset>("QuarnEngine.AssetBundle::returnMainAsset");
    BindInternalCall<&LoadAsset>("QuarnEngine.AssetBundle::LoadAsset_Internal");
    BindInternalCall<&LoadAssetWithSubAssets>("QuarnEngine.AssetBundle::LoadAssetWithSubAssets_Internal");
    BindInternalCall<&RequestAssets<kFirstAsset>>("QuarnEngine.AssetBundle::LoadAssetAsync_Internal");
    BindInternalCall<&RequestAssets<kAllAssets>>("QuarnEngine.AssetBundle::LoadAssetWithSubAssetsAsync_Internal");

    BindInternalCall<&GetResult>("QuarnEngine.AssetBundleRequest::GetResult");
    // Builds a new array at each access, so a script that loops over the assets does better to
    // keep the result.
    BindInternalCall("QuarnEngine.AssetBundleRequest::get_allAssets", [](Request self)
                     { return ToScriptingArray(self->GetLoadedAssets(kAllAssets), GetCoreScriptingClasses().Object); });
}

// --- Files ---

using Recompression = AssetBundleRecompressOperation;

ScriptingObjectPtr Recompress(const core::string& inputPath, const core::string& outputPath,
                              const Recompression::Settings& settings, uint32_t crc, int32_t priority,
                              ScriptingExceptionPtr* exception)
{
    // Other compression methods are refused before an operation is created, so there is nothing to
    // release on this path.
    if (settings.compression != kArchiveStored && settings.compression != kArchiveLZ4)
    {
        *exception = CreateArgumentException("The selected Compression Method %d cannot be used for Recompression",
                                             int(settings.compression));
        return nullptr;
    }
    auto* operation = NewWithLabel<Recompression>(kMemFile, kMemFile, inputPath, outputPath, settings, crc);
    // The priority has to be known before the work starts. This operation is started directly,
    // whereas asset requests and unloading go through the preload manager's queue.
    operation->SetPriority(priority);
    operation->Start();
    return CreateAsyncOperationWrapper(operation, GetClasses().recompressOperation);
}

void Patch(ScriptingArrayPtr bundleArray, ScriptingArrayPtr pathArray, ScriptingExceptionPtr* exception)
{
    dynamic_array<AssetBundle*> bundles(kMemTempAlloc);
    // Elements that lead to no bundle are added as null instead of being skipped, so that the
    // check below can find them.
    for (uint32_t i = 0; i < GetScriptingArrayLength(bundleArray); ++i)
        bundles.push_back(dynamic_object_cast<AssetBundle>(
            GetCachedPtrFromScriptingWrapper(GetScriptingArrayElement(bundleArray, i))));
    // A single missing bundle rejects the whole call before anything is patched: of three bundles
    // with one null, none is changed.
    if (std::ranges::count(bundles, nullptr))
    {
        *exception = CreateNullReferenceExceptionFormat("(null)");
        return;
    }
    dynamic_array<core::string> paths(kMemTempAlloc);
    ScriptingStringArrayToStrings(paths, pathArray);
    // Both lists lie in temporary memory and end with this function, so what is called here must
    // not hold on to them.
    PatchAssetBundles(bundles, paths);
}

void BindFiles()
{
    BindInternalCall<&Recompress>("QuarnEngine.AssetBundle::RecompressAssetBundleAsync_Internal_Injected");

    using Operation = NativeReceiver<Recompression>;
    BindInternalCall("QuarnEngine.AssetBundleRecompressOperation::get_humanReadableResult",
                     [](Operation self) { return self->GetHumanReadableResult(); });
    BindInternalCall("QuarnEngine.AssetBundleRecompressOperation::get_inputPath",
                     [](Operation self) { return self->GetInputPath(); });
    BindInternalCall("QuarnEngine.AssetBundleRecompressOperation::get_outputPath",
                     [](Operation self) { return self->GetOutputPath(); });
    BindInternalCall("QuarnEngine.AssetBundleRecompressOperation::get_result",
                     [](Operation self) { return self->GetResult(); });
    BindInternalCall("QuarnEngine.AssetBundleRecompressOperation::get_success",
                     [](Operation self) { return self->HasSucceeded(); });

    BindInternalCall<&Patch>("QuarnEngine.Experimental.AssetBundlePatching.AssetBundleUtility::PatchAssetBundles");
}

// --- Other classes ---

void BindManifest()
{
    using Manifest = AssetBundleManifest;
    // The lists of names need converting into script arrays, hence the lambdas. The hash at the
    // end needs no such step and is bound directly.
    BindInternalCall("QuarnEngine.AssetBundleManifest::GetAllAssetBundles",
                     [](Manifest& self) { return StringArrayToScripting(self.GetAllAssetBundles()); });
    BindInternalCall("QuarnEngine.AssetBundleManifest::GetAllAssetBundlesWithVariant",
                     [](Manifest& self) { return StringArrayToScripting(self.GetAllAssetBundlesWithVariant()); });
    BindInternalCall("QuarnEngine.AssetBundleManifest::GetDirectDependencies",
                     [](Manifest& self, const core::string& bundle)
                     { return StringArrayToScripting(self.GetDirectDependencies(bundle)); });
    BindInternalCall("QuarnEngine.AssetBundleManifest::GetAllDependencies",
                     [](Manifest& self, const core::string& bundle)
                     { return StringArrayToScripting(self.GetAllDependencies(bundle)); });
    BindInternalCall<&Manifest::GetAssetBundleHash>("QuarnEngine.AssetBundleManifest::GetAssetBundleHash_Injected");
}

void BindLoadingCache()
{
    using namespace AssetBundleLoadingCache;
    // A constant has no function to bind, so a lambda returns it. There is no setter for it,
    // unlike for the two block counts below.
    BindInternalCall("QuarnEngine.AssetBundleLoadingCache::get_blockSize", [] { return kBlockSize; });
    BindInternalCall<&GetBlockCount>("QuarnEngine.AssetBundleLoadingCache::get_blockCount");
    BindInternalCall<&SetBlockCount>("QuarnEngine.AssetBundleLoadingCache::set_blockCount");
    BindInternalCall<&GetMaxBlocksPerFile>("QuarnEngine.AssetBundleLoadingCache::get_maxBlocksPerFile");
    BindInternalCall<&SetMaxBlocksPerFile>("QuarnEngine.AssetBundleLoadingCache::set_maxBlocksPerFile");
}
} // namespace

void RegisterAssetBundleCalls()
{
    // Scripts can call these methods only once they are bound, so this has to run before any
    // script uses asset bundles. The groups don't depend on each other's order.
    BindLoading();
    BindBundle();
    BindAssets();
    BindFiles();
    BindManifest();
    BindLoadingCache();
}
