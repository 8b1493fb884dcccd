/*
 * Binds the virtual texturing functions that scripts call to the manager and to resolver objects.
 * Calls that need the manager get it through GetEnabledVirtualTexturing, which raises a script
 * exception when the feature is off; the callers then do nothing or return an empty value.
 * Arguments from scripts are checked here, before signed numbers become unsigned ones for the
 * manager. Streaming calls also turn a material and a stack name into a handle, where 0 means that
 * there is nothing to act on.
 */
#include "Modules/VirtualTexturing/VirtualTexturingCalls.h"

#include "Modules/VirtualTexturing/VirtualTextureResolver.h"
#include "Modules/VirtualTexturing/VirtualTexturingManager.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#define NAMESPACE "QuarnEngine.Rendering.VirtualTexturing."

template <>
ScriptingClassPtr GetScriptingClassOf<GPUCacheSetting>()
{
    return FindScriptingClassOrError("QuarnEngine.VirtualTexturingModule.dll", "QuarnEngine.Rendering.VirtualTexturing",
                                     "GPUCacheSetting");
}

// Callers test the returned pointer and not the exception. They must do so before their own checks
// of arguments, so that the exception raised here isn't replaced by a later one.
VirtualTexturingManager* GetEnabledVirtualTexturing(ScriptingExceptionPtr* exception)
{
    if (IsVirtualTexturingEnabled())
        return GetVirtualTexturingManager();
    *exception = CreateInvalidOperationException("Virtual texturing is not enabled in the player settings.");
    return nullptr;
}

namespace
{
using Manager = VirtualTexturingManager;

/// Calls a function of the manager. Without virtual texturing it raises an exception, and returns nothing.
template <auto kFunction>
auto Get(ScriptingExceptionPtr* exception)
{
    // The pointer is const, so kFunction has to be a const member function of the manager.
    const Manager* const manager = GetEnabledVirtualTexturing(exception);
    using Result = std::decay_t<decltype((manager->*kFunction)())>;
    // Result is the decayed type, so a getter that returns a reference yields a copy here, and the
    // fallback can be built as a plain value: 0 for a number, false for a switch.
    return manager ? (manager->*kFunction)() : Result();
}

/// Binds a property's "get_" and "set_".
template <auto kGet, auto kSet>
void BindSwitch(const char* getter, const char* setter)
{
    BindInternalCall<&Get<kGet>>(getter);
    // The lambda captures nothing, because kSet is a template argument. Each pair of functions
    // therefore gets a setter of its own without any stored state.
    BindInternalCall(setter,
                     [](bool value, ScriptingExceptionPtr* exception)
                     {
                         if (Manager* const manager = GetEnabledVirtualTexturing(exception))
                             (manager->*kSet)(value);
                     });
}

// --- The whole ---

void Update(ScriptingExceptionPtr* exception)
{
    if (Manager* const manager = GetEnabledVirtualTexturing(exception))
        manager->Update();
}

void SetDebugFlag(std::span<const uint8_t> guid, bool value, ScriptingExceptionPtr* exception)
{
    uint8_t id[16];
    Manager* const manager = GetEnabledVirtualTexturing(exception);
    // The length is looked at only when there is a manager. An array of 15 bytes ends here with an
    // exception, and the flag isn't touched.
    if (manager && guid.size() != sizeof(id))
        *exception = CreateInvalidOperationException(
            "Expected a GUID, requiring exactly 16 bytes of data (%d bytes were provided).", int(guid.size()));
    else if (manager)
    {
        // Exactly 16 bytes arrive at this point, so the copy fills the whole of id and can't run
        // past its end.
        std::copy(guid.begin(), guid.end(), id);
        manager->SetDebugFlag(id, value);
    }
}

void BindSystem()
{
    BindInternalCall<&IsVirtualTexturingEnabled>(NAMESPACE "System::get_enabled");
    BindInternalCall<&Update>(NAMESPACE "System::Update");
    BindInternalCall<&SetDebugFlag>(NAMESPACE "System::SetDebugFlag");
    // Only the editor has these.
    BindInternalCall(NAMESPACE "EditorHelpers::get_tileSize", [] { return 0; });
    // The three names share one function, which takes no arguments and returns null.
    for (const char* const name :
         {NAMESPACE "EditorHelpers::ValidateTextureStack", NAMESPACE "EditorHelpers::ValidateMaterialTextureStacks",
          NAMESPACE "EditorHelpers::QuerySupportedFormats"})
        BindInternalCall(name, []() -> void* { return nullptr; });
}

// --- Looking for faults ---

/// The layout in which scripts get a handle.
struct ScriptHandleInfo
{
    int64_t handle;
    ScriptingStringPtr tileSet;
    ScriptingStringPtr stack;
    int32_t layerCount;
    // This field is read as input: the script fills it in before the call, and the other fields
    // are written for it.
    ScriptingObjectPtr material;
};
// Scripts and native code share this memory, so order and size must agree on both sides. The
// fields take 8 + 8 + 8 + 4 bytes, then 4 bytes of padding bring the material to offset 32, which
// makes 40.
static_assert(sizeof(ScriptHandleInfo) == 40);

void GrabHandleInfo(ScriptHandleInfo& out, int32_t index, ScriptingExceptionPtr* exception)
{
    Manager* const manager = GetEnabledVirtualTexturing(exception);
    // Nothing has been written to the script's structure yet, so it stays as it was when the
    // exception is raised.
    if (!manager)
        return;
    auto* const material = static_cast<Material*>(GetCachedPtrFromScriptingWrapper(out.material));
    // The manager fills a native structure first. Its texts have to become script strings before
    // they can go into the script's layout.
    Manager::HandleInfo info;
    manager->GrabHandleInfo(index, material, info);
    out.handle = info.handle;
    out.layerCount = info.layerCount;
    StoreScriptingReference(&out.tileSet, scripting_string_new(info.tileSet));
    StoreScriptingReference(&out.stack, scripting_string_new(info.stack));
}

void BindDebugging()
{
    BindInternalCall<&Get<&Manager::GetNumHandles>>(NAMESPACE "Debugging::GetNumHandles");
    BindInternalCall<&Get<&Manager::GetInfoDump>>(NAMESPACE "Debugging::GetInfoDump");
    BindInternalCall<&Get<&Manager::GetPreloadedTextureCount>>(NAMESPACE "Debugging::get_mipPreloadedTextureCount");
    BindInternalCall<&GrabHandleInfo>(NAMESPACE "Debugging::GrabHandleInfo");
    BindSwitch<&Manager::GetDebugTiles, &Manager::SetDebugTiles>(NAMESPACE "Debugging::get_debugTilesEnabled",
                                                                 NAMESPACE "Debugging::set_debugTilesEnabled");
    BindSwitch<&Manager::IsResolving, &Manager::SetResolving>(NAMESPACE "Debugging::get_resolvingEnabled",
                                                              NAMESPACE "Debugging::set_resolvingEnabled");
    BindSwitch<&Manager::GetFlushesEveryTick, &Manager::SetFlushesEveryTick>(
        NAMESPACE "Debugging::get_flushEveryTickEnabled", NAMESPACE "Debugging::set_flushEveryTickEnabled");
}

// --- Caches ---

template <TileCacheKind kKind>
void BindCacheSizes(const char* const (&names)[4])
{
// As kKind is fixed for each instance of the template, the lambdas below can use this without
// capturing anything. It only picks the word for the error messages.
#define KIND (kKind == kTileCacheProcedural ? "Procedural" : "Streaming")
    // The order of the names is fixed: set CPU size, get CPU size, set GPU settings, get GPU
    // settings. CACHES lists them in the same order, and a swap would bind a name to the wrong
    // function.
    BindInternalCall(names[0],
                     [](int32_t size, ScriptingExceptionPtr* exception)
                     {
                         Manager* const manager = GetEnabledVirtualTexturing(exception);
                         // The test has to come before the conversion to unsigned, where -1 would
                         // turn into 4294967295 and pass for a huge cache.
                         if (manager && size <= 0)
                             *exception = CreateArgumentException(
                                 "Virtual Texturing %s CPU cache size must be greater than 0.", KIND);
                         else if (manager)
                             manager->SetCPUCacheSize(kKind, uint32_t(size), exception);
                     });
    BindInternalCall(names[1],
                     [](ScriptingExceptionPtr* exception)
                     {
                         const Manager* const manager = GetEnabledVirtualTexturing(exception);
                         return manager ? int32_t(manager->GetCPUCacheSize(kKind)) : 0;
                     });
    BindInternalCall(names[2],
                     [](std::span<const GPUCacheSetting> settings, ScriptingExceptionPtr* exception)
                     {
                         Manager* const manager = GetEnabledVirtualTexturing(exception);
                         // One entry of size 0 rejects the whole list, so settings are never
                         // applied in part. An empty list counts as valid and reaches the manager.
                         const bool isValid = std::all_of(settings.begin(), settings.end(),
                                                          [](const GPUCacheSetting& setting) { return setting.size; });
                         if (manager && !isValid)
                             *exception = CreateArgumentException(
                                 "Virtual Texturing %s GPU cache size must be greater than 0.", KIND);
                         else if (manager)
                             manager->SetGPUCacheSettings(kKind, settings, exception);
                     });
    BindInternalCall(names[3],
                     [](ScriptingExceptionPtr* exception)
                     {
                         const Manager* const manager = GetEnabledVirtualTexturing(exception);
                         // Without a manager the script gets an empty list along with the
                         // exception.
                         return manager ? manager->GetGPUCacheSettings(kKind) : dynamic_array<GPUCacheSetting>();
                     });
#undef KIND
}

// --- Streaming ---

/// Finds the stack of a material. Returns 0 when it isn't loaded, and raises an exception if it never will be.
TextureStackHandle FindTextureStack(Material& material, FastPropertyName name, ScriptingExceptionPtr* exception)
{
// Joined in front of a second literal, this forms one format string. Its two placeholders take the
// stack's name and then the material's, so both must be passed each time.
#define MESSAGE "Could not find Virtual Texture Stack with identifier '%s' on Material '%s'. "
    const Shader* const shader = material.GetShaderInstanceID() ? material.GetShader() : nullptr;
    if (!shader)
    {
        *exception =
            CreateArgumentException(MESSAGE "Material has no Shader assigned.", name.GetName(), material.GetName());
        return 0;
    }
    const dynamic_array<TextureStackInfo>& stacks = shader->GetTextureStacks().GetStacks();
    // The shader declares which stacks can exist. A name that it lacks can't turn up later, so
    // this is an error and not a reason to wait.
    if (std::none_of(stacks.begin(), stacks.end(), [=](const TextureStackInfo& stack) { return stack.name == name; }))
    {
        *exception = CreateArgumentException(MESSAGE "Material has no Virtual Texture Stack with the given name.",
                                             name.GetName(), material.GetName());
        return 0;
    }
#undef MESSAGE
    // Nobody may have drawn with it yet.
    const SharedMaterialData* const data = material.GetSharedMaterialDataIfReady();
    // No exception is raised here, since the data may still be built. The script can simply ask
    // again in a later frame.
    if (!data)
        return 0;
    // From here on the data is ready, so a stack that the shader declares but the data lacks won't
    // be cured by waiting, and the script is told about it.
    if (const TextureStackReference* const stack = data->textureStacks.Find(*data, name))
        return stack->handle;
    *exception = CreateInvalidOperationException(
        "Virtual Texture Stack with identifier '%s' on Material '%s' is in an invalid state. Make sure that valid "
        "Textures are assigned to the Material properties covered by this Virtual Texture Stack.",
        name.GetName(), material.GetName());
    return 0;
}

using Mat = Required<Material, "mat">;

void RequestRegion(Mat mat, FastPropertyName name, const Rectf& region, int32_t mip, int32_t mipCount,
                   ScriptingExceptionPtr* exception)
{
    Manager* const manager = GetEnabledVirtualTexturing(exception);
    const TextureStackHandle handle = manager ? FindTextureStack(mat, name, exception) : 0;
    // A handle other than 0 also proves that the manager exists, because it is only looked up when
    // there is one. For a stack that isn't ready the request is dropped without an exception.
    if (handle)
        manager->UpdateRegion(handle, region, mip, mipCount, TileStreamer::kRegionStream, exception);
}

void GetTextureStackSize(Mat mat, FastPropertyName name, int32_t& width, int32_t& height,
                         ScriptingExceptionPtr* exception)
{
    Manager* const manager = GetEnabledVirtualTexturing(exception);
    const TextureStackHandle handle = manager ? FindTextureStack(mat, name, exception) : 0;
    // When there is no handle, width and height keep the values that the caller put in.
    if (handle)
        manager->GetTextureStackSize(handle, width, height, exception);
}

void EnableMipPreloading(int32_t texturesPerFrame, int32_t mipCount, ScriptingExceptionPtr* exception)
{
    Manager* const manager = GetEnabledVirtualTexturing(exception);
    // The cast lets one comparison cover both ends of the range: -1 becomes 4294967295 and fails,
    // as 1025 does. A value of 0 textures is allowed, but the mip count has to be at least 1.
    if (manager && (uint32_t(texturesPerFrame) > 1024 || mipCount < 1 || mipCount > 9))
        *exception = CreateInvalidOperationException(
            "Invalid parameters. Parameters must be texturesPerFrame between [0, 1024] and mipCount between [1, 9]");
    else if (manager)
        manager->EnableMipPreloading(uint32_t(texturesPerFrame), uint32_t(mipCount));
}

void BindStreaming()
{
    BindInternalCall<&RequestRegion>(NAMESPACE "Streaming::RequestRegion_Injected");
    BindInternalCall<&GetTextureStackSize>(NAMESPACE "Streaming::GetTextureStackSize");
    BindInternalCall<&EnableMipPreloading>(NAMESPACE "Streaming::EnableMipPreloading");
// Adjacent literals are joined, so the owner "Streaming" gives names that end in
// "Streaming::SetCPUCacheSize" and so on. The braces make it the array of four that BindCacheSizes
// expects.
#define CACHES(owner)                                                                                                  \
    {NAMESPACE owner "::SetCPUCacheSize", NAMESPACE owner "::GetCPUCacheSize",                                         \
     NAMESPACE owner "::SetGPUCacheSettings", NAMESPACE owner "::GetGPUCacheSettings"}
    BindCacheSizes<kTileCacheStreamed>(CACHES("Streaming"));
    BindCacheSizes<kTileCacheProcedural>(CACHES("Procedural"));
#undef CACHES
}

// --- Feedback ---

void BindResolver()
{
    // The script object owns the resolver from here on and must give it back through
    // ReleaseNative. The constructor has already entered it in the manager's table if there is a
    // manager.
    BindInternalCall(NAMESPACE "Resolver::InitNative",
                     [] { return NewWithLabel<VirtualTextureResolver>(kMemVirtualTexturing); });
    // The destructor takes the resolver out of the manager's table and frees its slots, so the
    // script mustn't use the pointer afterwards.
    BindInternalCall(NAMESPACE "Resolver::ReleaseNative",
                     [](VirtualTextureResolver* resolver) { DeleteWithLabel(resolver, kMemVirtualTexturing); });
    // Init flushes first, so a script can call it again for a new size. Requests under way at that
    // moment are lost.
    BindInternalCall(NAMESPACE "Resolver::Init_Internal", [](NativeReceiver<VirtualTextureResolver> self, int32_t width,
                                                             int32_t height) { self->Init(width, height); });
    BindInternalCall(NAMESPACE "Resolver::Flush_Internal",
                     [](NativeReceiver<VirtualTextureResolver> self) { self->Flush(); });
}
} // namespace

// Cache sizes of procedural stacks are bound along with streaming. BindProceduralStacks isn't
// called from here.
void BindVirtualTexturing()
{
    BindSystem();
    BindDebugging();
    BindStreaming();
    BindResolver();
}
