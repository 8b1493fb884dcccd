/*
 * Controls textures kept in memory by tiles, through calls that go to the engine by name.
 * Streaming and Resolver serve the engine's own stacks: the shaders' feedback goes through a
 * Resolver, and Update runs each frame. Procedural serves stacks whose tiles the game makes: pop
 * requests, fetch their parameters, write the pixels, then report a state for each. Resolver owns
 * an engine object and releases it in its destructor, while a TextureStack is just a number that
 * has to be disposed of by hand. Most structs here are filled or read by the engine through
 * pointers, so their fields must keep their order and sizes.
 */
#pragma once

#include "ScriptClasses/CommandBuffers.h"
#include "ScriptClasses/Materials.h"

/// Textures that are in memory only tile by tile. A game has its shaders tell which tiles are in sight, and hands that
/// on each frame:
///
///     m_Resolver = New<Resolver>(64, 36);
///     ...
///     commands->...                               // draw the scene with the shaders' feedback passes
///     m_Resolver->Process(commands, feedback, 64, 36);
///     ExecuteCommandBuffer(commands);
///     VirtualTexturing::Update();
namespace QuarnEngine::Rendering::VirtualTexturing
{

// Joined with the literal after it while compiling. The System in "System::Update" is thus a
// script class in this namespace, not the C++ namespace System that Resolver's base comes from.
#define NAMESPACE "QuarnEngine.Rendering.VirtualTexturing."

inline bool IsEnabled()
{
    return CallEngine<NAMESPACE "System::get_enabled", bool>();
}
/// Call this once a frame.
inline void Update()
{
    CallEngine<NAMESPACE "System::Update">();
}
inline void SetDebugFlag(Array<uint8_t>* guid, bool value)
{
    CallEngine<NAMESPACE "System::SetDebugFlag">(guid, value);
}

struct Debugging
{
    // None of the fields has an initial value, so read them only after GrabHandleInfo has filled
    // them.
    struct Handle
    {
        int64_t handle;
        String* group;
        String* name;
        int32_t numLayers;
        Material* material; ///< gets the stack's textures, if there is one
    };
    static int32_t GetNumHandles() { return CallEngine<NAMESPACE "Debugging::GetNumHandles", int32_t>(); }
    static void GrabHandleInfo(Handle& info, int32_t index)
    {
        CallEngine<NAMESPACE "Debugging::GrabHandleInfo">(&info, index);
    }
    static std::string GetInfoDump() { return CallEngine<NAMESPACE "Debugging::GetInfoDump", std::string>(); }
    static bool AreTilesMarked() { return CallEngine<NAMESPACE "Debugging::get_debugTilesEnabled", bool>(); }
    static void MarkTiles(bool marks) { CallEngine<NAMESPACE "Debugging::set_debugTilesEnabled">(marks); }
    static bool IsResolving() { return CallEngine<NAMESPACE "Debugging::get_resolvingEnabled", bool>(); }
    static void SetResolving(bool resolves) { CallEngine<NAMESPACE "Debugging::set_resolvingEnabled">(resolves); }
    static bool FlushesEveryTick() { return CallEngine<NAMESPACE "Debugging::get_flushEveryTickEnabled", bool>(); }
    static void SetFlushesEveryTick(bool flushes)
    {
        CallEngine<NAMESPACE "Debugging::set_flushEveryTickEnabled">(flushes);
    }
    static int32_t GetPreloadedTextureCount()
    {
        return CallEngine<NAMESPACE "Debugging::get_mipPreloadedTextureCount", int32_t>();
    }
};

/// Says how large the cache is for one format, or with 0 for all formats without a setting.
struct GPUCacheSetting
{
    // Neither field has an initial value, so set both: GPUCacheSetting{0, 64} gives 64 megabytes
    // to the formats without a setting of their own.
    int32_t format;
    uint32_t sizeInMegaBytes;
};

// 2147483647, more than any texture can have: a side that fits in an int32_t has at most 31 mips.
// Don't add a first mip to it, as the sum would overflow.
constexpr int32_t kAllMips = INT32_MAX;

struct Streaming
{
    static void RequestRegion(Material* material, int32_t stackNameID, const Rect& region, int32_t mip,
                              int32_t mipCount = kAllMips)
    {
        CallEngine<NAMESPACE "Streaming::RequestRegion_Injected">(material, stackNameID, region, mip, mipCount);
    }
    static void GetTextureStackSize(Material* material, int32_t stackNameID, int32_t& width, int32_t& height)
    {
        // The engine writes both sizes through these pointers.
        CallEngine<NAMESPACE "Streaming::GetTextureStackSize">(material, stackNameID, &width, &height);
    }
    static void EnableMipPreloading(int32_t texturesPerFrame, int32_t mipCount)
    {
        CallEngine<NAMESPACE "Streaming::EnableMipPreloading">(texturesPerFrame, mipCount);
    }
    static void SetCPUCacheSize(int32_t megabytes) { CallEngine<NAMESPACE "Streaming::SetCPUCacheSize">(megabytes); }
    static int32_t GetCPUCacheSize() { return CallEngine<NAMESPACE "Streaming::GetCPUCacheSize", int32_t>(); }
    static void SetGPUCacheSettings(Array<GPUCacheSetting>* settings)
    {
        CallEngine<NAMESPACE "Streaming::SetGPUCacheSettings">(settings);
    }
    static Array<GPUCacheSetting>* GetGPUCacheSettings()
    {
        return CallEngine<NAMESPACE "Streaming::GetGPUCacheSettings", Array<GPUCacheSetting>*>();
    }
};

/// Reads pictures back that tell which tiles are in sight.
struct Resolver : System::Object
{
    // InitNative has to run before the body, because UpdateSize passes this to the engine, which
    // reads m_Ptr from it.
    Resolver(int32_t width, int32_t height) : m_Ptr(CallEngine<NAMESPACE "Resolver::InitNative", void*>())
    {
        UpdateSize(width, height);
    }
    // Destructors are noexcept by default, so an exception from the engine call would end the
    // program. With noexcept(false) it can reach the caller, unless another exception is already
    // unwinding the stack.
    ~Resolver() noexcept(false) { Dispose(); }
    void Dispose()
    {
        CallEngine<NAMESPACE "Resolver::ReleaseNative">(m_Ptr);
        // The destructor calls Dispose again even after an explicit one. Thanks to this line it
        // then passes null and not a pointer that has been released.
        m_Ptr = nullptr;
    }

    void UpdateSize(int32_t width, int32_t height)
    {
        // The flush comes before the new size is set. The constructor takes this way too, so a new
        // resolver is also flushed once.
        CallEngine<NAMESPACE "Resolver::Flush_Internal">(this);
        CallEngine<NAMESPACE "Resolver::Init_Internal">(this, width, height);
    }
    void Process(CommandBuffer* commands, const RenderTargetIdentifier& feedback, int32_t width, int32_t height)
    {
        // The last four arguments give a start and a length for each axis, so they cover the whole
        // picture: a feedback of 64 by 36 passes 0, 64, 0, 36. The call takes the bare m_Ptr
        // instead of this, so make it before Dispose.
        constexpr int32_t kFirst = 0;
        CallEngine<"QuarnEngine.Rendering.CommandBuffer::Internal_ProcessVTFeedback_Injected">(
            commands, feedback, m_Ptr, kFirst, kFirst, 0, width, 0, height);
    }

    void* m_Ptr; // first: the player reads it
};

/// A stack whose tiles the game makes. It asks for those that are in sight:
///
///     RequestHandle handles[8];
///     const int32_t count = stack->PopRequests(handles, 8);
///     CPURequest requests[8];
///     Procedural::GetRequestParameters(handles, requests, count);
///     ...                                          // write the layers' pixels
///     Procedural::UpdateRequestState(handles, states, count);
namespace Procedural
{
// No field has an initial value: begin with CreationParameters parameters{} and fill in what is
// needed, so that nothing random reaches the engine.
struct CreationParameters
{
    int32_t width;
    int32_t height;
    int32_t maxActiveRequests;
    int32_t tileSize;
    // A request has room for four layers, so list no more than that.
    Array<int32_t>* layers; ///< GraphicsFormats
    int32_t filterMode;     ///< 1: bilinear, 2: trilinear
    int32_t borderSize;
    int32_t gpuGeneration;
    int32_t flags;
};

// Filled by PopRequests. Hand it back unchanged to GetRequestParameters and UpdateRequestState,
// which know the request by it.
struct RequestHandle
{
    int32_t id;
    uint32_t life;
    void* callbacks;
};

// The type is fixed to uint32_t because UpdateRequestState hands the engine a whole array of
// these.
enum RequestStatus : uint32_t
{
    kComplete = 0x10002,
    kDropped = 0x10003
};

// The engine fills arrays of these, so the layout is fixed. With 8-byte pointers a Buffer takes 16
// bytes, a Layer 32 and the four layers 128, which with the six integers makes 152.
struct CPURequest
{
    struct Buffer
    {
        int32_t scanlineSize;
        int32_t dataSize;
        void* data;
    };
    struct Layer
    {
        Buffer tile;
        Buffer nextMip;
    };
    // numLayers says how many of the four layers are in use; leave the others alone.
    int32_t level, x, y, width, height, numLayers;
    Layer layers[4];
};

struct GPURequest
{
    struct Layer
    {
        int32_t destX, destY;
        RenderTargetIdentifier dest = RenderTargetIdentifier::kTexture; ///< to draw into

        // The size isn't a field: the engine works it out from this layer, so ask only after
        // GetRequestParameters has filled the request.
        int32_t GetWidth()
        {
            return CallEngine<NAMESPACE "Procedural/GPUTextureStackRequestLayerParameters::GetWidth_Injected", int32_t>(
                this);
        }
        int32_t GetHeight()
        {
            return CallEngine<NAMESPACE "Procedural/GPUTextureStackRequestLayerParameters::GetHeight_Injected",
                              int32_t>(this);
        }
    };
    int32_t level, x, y, width, height, numLayers;
    Layer layers[4];
};

#define BINDING NAMESPACE "Procedural/Binding::"
/// Gets a CPURequest or a GPURequest for each handle, as the stack was created.
template <class Request>
void GetRequestParameters(const RequestHandle* handles, Request* requests, int32_t count)
{
    // Nothing here checks that Request is the kind the stack was created for. The two differ in
    // size, so with the wrong one the engine would write past the entries or between them.
    CallEngine<BINDING "GetRequestParameters">(handles, requests, count);
}
// states[i] belongs to handles[i], so both arrays need at least count entries. If PopRequests put
// 3 handles into an array of 8, pass 3, and the other five aren't looked at.
inline void UpdateRequestState(const RequestHandle* handles, const RequestStatus* states, int32_t count)
{
    CallEngine<BINDING "UpdateRequestState">(handles, states, count);
}
/// Does the same once the commands have run.
inline void UpdateRequestState(const RequestHandle* handles, const RequestStatus* states, int32_t count,
                               CommandBuffer* commands)
{
    // Meant for tiles that the same commands draw: put this after the drawing, or a tile would
    // count as complete before its pixels are there.
    CallEngine<BINDING "UpdateRequestStateWithCommandBuffer">(handles, states, count, commands);
}

// Copies share one stack, as only the number is copied, and no destructor destroys it. Dispose of
// it through one copy and drop the rest: theirs keep the old number, and IsValid still returns
// true for them.
struct TextureStack
{
    TextureStack() = default;
    explicit TextureStack(const CreationParameters& parameters)
        : m_Handle(CallEngine<BINDING "Create_Injected", uint64_t>(&parameters))
    {
    }
    void Dispose()
    {
        CallEngine<BINDING "Destroy">(m_Handle);
        m_Handle = 0;
    }
    // Tells only whether this copy holds a number; it doesn't ask the engine.
    bool IsValid() const { return m_Handle != 0; }

    // Returns how many handles it wrote, at most capacity. Use that count for the calls that
    // follow, since the entries after it hold nothing new.
    int32_t PopRequests(RequestHandle* handles, int32_t capacity)
    {
        return CallEngine<BINDING "PopRequests", int32_t>(m_Handle, handles, capacity);
    }

    void BindToMaterial(Material* material, std::string_view name)
    {
        CallEngine<BINDING "BindToMaterial">(m_Handle, material, name);
    }
    void BindToMaterialPropertyBlock(MaterialPropertyBlock* block, std::string_view name)
    {
        CallEngine<BINDING "BindToMaterialPropertyBlock">(m_Handle, block, name);
    }
    void BindGlobally(std::string_view name) { CallEngine<BINDING "BindGlobally">(m_Handle, name); }

    void RequestRegion(const Rect& region, int32_t mip, int32_t mipCount = kAllMips)
    {
        CallEngine<BINDING "RequestRegion_Injected">(m_Handle, region, mip, mipCount);
    }
    void InvalidateRegion(const Rect& region, int32_t mip, int32_t mipCount = kAllMips)
    {
        CallEngine<BINDING "InvalidateRegion_Injected">(m_Handle, region, mip, mipCount);
    }
    void EvictRegion(const Rect& region, int32_t mip, int32_t mipCount = kAllMips)
    {
        CallEngine<BINDING "EvictRegion_Injected">(m_Handle, region, mip, mipCount);
    }

    // 0 stands for no stack, both before one is created and after Dispose.
    uint64_t m_Handle = 0;
};
#undef BINDING

// The same four calls as in Streaming, but under the engine's Procedural names. A size set here
// isn't passed on to Streaming, so a game that uses both sets both.
struct Caches
{
    static void SetCPUCacheSize(int32_t megabytes) { CallEngine<NAMESPACE "Procedural::SetCPUCacheSize">(megabytes); }
    static int32_t GetCPUCacheSize() { return CallEngine<NAMESPACE "Procedural::GetCPUCacheSize", int32_t>(); }
    static void SetGPUCacheSettings(Array<GPUCacheSetting>* settings)
    {
        CallEngine<NAMESPACE "Procedural::SetGPUCacheSettings">(settings);
    }
    static Array<GPUCacheSetting>* GetGPUCacheSettings()
    {
        return CallEngine<NAMESPACE "Procedural::GetGPUCacheSettings", Array<GPUCacheSetting>*>();
    }
};
} // namespace Procedural
#undef NAMESPACE

} // namespace QuarnEngine::Rendering::VirtualTexturing
