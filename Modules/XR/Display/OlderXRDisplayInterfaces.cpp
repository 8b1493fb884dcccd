/*
 * Lets display plug-ins that speak interface versions 1 to 8 work with the present version 9.
 * RegisterOlderXRDisplayInterfaces offers a function table per version; when a plug-in registers a
 * provider through one, RegisterUpgraded keeps a copy with the subsystem and raises it one version
 * at a time until the current SDK can take it. The user data of each raised provider is the one
 * below it, so a call from the engine travels down the chain to the plug-in, with requests
 * converted on the way down and results on the way up. Texture descriptions are converted stepwise
 * too, from version 6 to 7 to the current one.
 */
#include "Modules/XR/Display/OlderXRDisplayInterfaces.h"

#include "Modules/XR/Display/XRDisplaySubsystem.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"

#include <cstring>

// Each version had other records. A provider of an old version is turned into one of the next version, and so on up to
// the present one; its functions are called through adapters that move the bytes to where they lay then.

namespace
{
// One run of bytes: from and to are byte offsets in the source and the destination record, and
// size is the length. A list of them describes how a record's layout changed between two versions.
struct Move
{
    uint32_t from, to, size;
};

/// Copies the members of one record into another one. Both records are given by their first bytes.
template <size_t kCount>
void MoveBytes(const void* from, void* to, const Move (&moves)[kCount])
{
    // Copying with memcpy puts no demands on alignment, but nothing checks the lengths: each move
    // has to fit into both records, and the two must not overlap. Bytes of the destination that no
    // move covers keep their value.
    for (const Move& move : moves)
        memcpy(static_cast<uint8_t*>(to) + move.to, static_cast<const uint8_t*>(from) + move.from, move.size);
}

template <size_t kSize>
struct alignas(8) Bytes
{
    uint8_t bytes[kSize] = {};
};

// Reads or writes a member by its byte offset. The offset must suit the alignment of T and lie
// within the record; nothing checks either.
template <class T>
T& At(void* record, uint32_t offset)
{
    return *reinterpret_cast<T*>(static_cast<uint8_t*>(record) + offset);
}
template <class T>
const T& At(const void* record, uint32_t offset)
{
    return *reinterpret_cast<const T*>(static_cast<const uint8_t*>(record) + offset);
}

// --- Providers ---

using Function = void (*)();
// The version to which all providers are raised. A new one needs another entry in both tables
// below, an Upgrade for each kind of provider, and layouts that pass the size checks.
constexpr int kCurrent = 9;
constexpr int kDisplayCallbacks[] = {0, 1, 2, 2, 2, 2, 2, 2, 2, 2}; // by version
// Place 0 only fills the gap, as versions start at 1. For example, version 4 has 4 callbacks,
// version 5 has 5 and version 8 has 6.
constexpr int kGraphicsCallbacks[] = {0, 3, 3, 4, 4, 5, 5, 5, 6, 7};

// Versions 2 to 9 have the same layout here, yet are distinct types. That is what lets the
// overloads of Upgrade be chosen by version.
template <int kVersion>
struct DisplayProvider
{
    void* userData;
    Function callbacks[kDisplayCallbacks[kVersion]];
};
// Starts with the user data like DisplayProvider, so both kinds go through the same CallOlder and
// IfThere.
template <int kVersion>
struct GraphicsProvider
{
    void* userData;
    Function callbacks[kGraphicsCallbacks[kVersion]];
};
// RegisterUpgraded casts the last provider of the chain to the SDK's own type, so the layouts must
// agree. These checks compare the size only; the order of the callbacks has to be kept by hand.
static_assert(sizeof(DisplayProvider<kCurrent>) == sizeof(XRDisplayProviderCallbacks));
static_assert(sizeof(GraphicsProvider<kCurrent>) == sizeof(XRGraphicsThreadProviderCallbacks));

/// An adapter's own user data is the older provider.
template <class Older, int kIndex, class... Arguments>
int32_t CallOlder(void* handle, void* provider, Arguments... arguments)
{
    const auto& older = *static_cast<const Older*>(provider);
    // The stored pointer has lost its signature, so Arguments must spell out exactly what the
    // plug-in's function takes. The compiler can't notice a wrong list. The plug-in gets its own
    // user data back in place of the provider pointer that the adapter was given.
    return reinterpret_cast<int32_t (*)(void*, void*, Arguments...)>(older.callbacks[kIndex])(handle, older.userData,
                                                                                              arguments...);
}

// Fills the place of a callback that the older version didn't have. It writes to none of the
// records, so what the caller put in them stays.
template <int32_t kResult>
int32_t Answer()
{
    return kResult;
}

/// The function that passes a call on to an older provider. Null when the provider lacks it.
template <class Older, int kIndex, class Adapter>
Function IfThere(const Older& older, Adapter* adapter)
{
    // A callback that the plug-in left null stays null through each upgrade that forwards or
    // adapts it, so the engine can still tell that it isn't provided. Without this check an
    // adapter would stand there and call through null.
    return older.callbacks[kIndex] ? reinterpret_cast<Function>(adapter) : nullptr;
}

// The arguments of the callbacks behind the handle and the user data
#define FORWARD(index, ...) IfThere<Older, index>(*older, &CallOlder<Older, index __VA_OPT__(, ) __VA_ARGS__>)
// FORWARD and ADAPT both rely on a type Older and a parameter older in the function around them.
// Lambdas are passed with a leading +, which turns them into the plain function pointer that
// IfThere can deduce from.
#define ADAPT(index, adapter) IfThere<Older, index>(*older, adapter)
#define STUB(result) reinterpret_cast<Function>(&Answer<result>)
// Records that an upgrade leaves alone are passed on as bare pointers, so only their direction is
// named: OUT is filled by the provider, REQUEST is read by it.
#define OUT void*
#define REQUEST const void*

// --- On the main thread: 0 polls the display, 1 tells what the window shows ---

DisplayProvider<2> Upgrade(DisplayProvider<1>* older)
{
    using Older = DisplayProvider<1>;
    // Version 1 could not say what the window shows, so the new callback answers 0 and leaves the
    // description as it was.
    return {older, {FORWARD(0, OUT), STUB(0)}};
}

DisplayProvider<3> Upgrade(DisplayProvider<2>* older)
{
    using Older = DisplayProvider<2>;
    // The signatures are unchanged. The step is still needed, because it gives the provider the
    // type of the next version and adds the link in the user data that CallOlder follows.
    return {older, {FORWARD(0, OUT), FORWARD(1, REQUEST, OUT)}};
}

DisplayProvider<4> Upgrade(DisplayProvider<3>* older)
{
    using Older = DisplayProvider<3>;
    // Up to version 3, polling filled a single byte. It goes into a local first and reaches the
    // state only when the provider returned 0, so a failed poll leaves the state untouched; the
    // other members of the state are not written in any case.
    constexpr auto kPoll = [](void* handle, void* provider, void* state) -> int32_t
    {
        uint8_t isFocusLost = 0;
        const int32_t result = CallOlder<Older, 0, void*>(handle, provider, &isFocusLost);
        if (result == 0)
            At<uint8_t>(state, 0) = isFocusLost;
        return result;
    };
    return {older, {ADAPT(0, +kPoll), FORWARD(1, REQUEST, OUT)}};
}

DisplayProvider<5> Upgrade(DisplayProvider<4>* older)
{
    using Older = DisplayProvider<4>;
    // The older callback is dropped even when the provider has one, and the answer is 1, unlike
    // the 0 of the other stubs.
    return {older, {FORWARD(0, OUT), STUB(1)}}; // what the window shows was another matter then
}

DisplayProvider<6> Upgrade(DisplayProvider<5>* older)
{
    using Older = DisplayProvider<5>;
    // Version 5 took the request's members by value. They are unpacked from the record: 8 bytes at
    // offset 0, then 4 bytes at offset 8.
    constexpr auto kFill = [](void* handle, void* provider, const void* request, void* desc) -> int32_t
    {
        return CallOlder<Older, 1, uint64_t, uint32_t, void*>(handle, provider, At<uint64_t>(request, 0),
                                                              At<uint32_t>(request, 8), desc);
    };
    return {older, {FORWARD(0, OUT), ADAPT(1, +kFill)}};
}

// Versions 6, 7 and 8 have the same callbacks on this thread, so this step and the next only
// change the type and add a link.
DisplayProvider<7> Upgrade(DisplayProvider<6>* older)
{
    using Older = DisplayProvider<6>;
    return {older, {FORWARD(0, OUT), FORWARD(1, REQUEST, OUT)}};
}

DisplayProvider<8> Upgrade(DisplayProvider<7>* older)
{
    using Older = DisplayProvider<7>;
    return {older, {FORWARD(0, OUT), FORWARD(1, REQUEST, OUT)}};
}

DisplayProvider<9> Upgrade(DisplayProvider<8>* older)
{
    using Older = DisplayProvider<8>;
    constexpr auto kFill = [](void* handle, void* provider, const void* request, void* desc) -> int32_t
    {
        // The blits grew by 8 bytes at their end, behind a head of 8 bytes. Blit 1 therefore moves
        // from offset 8 + 40 = 48 to 8 + 48 = 56, and its new member lies at 56 + 40 = 96.
        constexpr uint32_t kBlitSize = 40, kNewBlitSize = 48;
        // The provider must write into a buffer with its own spacing; given desc itself, it would
        // put the second and later blits in the wrong place.
        Bytes<8 + XRMirrorBlitDesc::kMostBlits * kBlitSize> old;
        const int32_t result = CallOlder<Older, 1, const void*, void*>(handle, provider, request, &old);
        // The head keeps its place: two single bytes, then 4 bytes at offset 4. The copy is made
        // whatever the result was, so a provider that fails without writing leaves zeros in desc.
        MoveBytes(&old, desc, {{0, 0, 2}, {4, 4, 4}});
        for (uint32_t i = 0; i < XRMirrorBlitDesc::kMostBlits; ++i)
        {
            MoveBytes(&old, desc, {{8 + i * kBlitSize, 8 + i * kNewBlitSize, kBlitSize}});
            // Older providers know nothing of this member, so it is cleared for all places, used
            // or not, rather than left with whatever desc held.
            At<uint64_t>(desc, 8 + i * kNewBlitSize + kBlitSize) = 0;
        }
        return result;
    };
    return {older, {FORWARD(0, OUT), ADAPT(1, +kFill)}};
}

// --- On the render thread. In the end: start, submit, describe the next frame, two that came late, stop, and draw what
// the window shows ---

constexpr uint32_t kCullingSize = 400; // of all passes

GraphicsProvider<2> Upgrade(GraphicsProvider<1>* older)
{
    using Older = GraphicsProvider<1>;
    // Same three functions in both versions: start, describe the next frame, stop.
    return {older, {FORWARD(0, OUT), FORWARD(1, REQUEST, OUT), FORWARD(2)}};
}

GraphicsProvider<3> Upgrade(GraphicsProvider<2>* older)
{
    using Older = GraphicsProvider<2>;
    constexpr auto kPopulate = [](void* handle, void* provider, const void* hint, void* frame) -> int32_t
    {
        constexpr uint8_t kFlag = 8;
        // Providers of versions 1 and 2 pass through here, and for them the subsystem is told to
        // apply the parent transform to poses. It is set again with each frame described, and
        // skipped when there is no handle to find the subsystem by.
        if (handle)
            XRDisplaySubsystem::FromHandle(handle).useParentTransformForPoses = true;
        // No hint stays no hint: the provider gets null and not a zeroed record, which it could
        // take for real data. The frame goes through directly, as its layout is the same in both
        // versions.
        if (!hint)
            return CallOlder<Older, 1, const void*, void*>(handle, provider, nullptr, frame);
        Bytes<1584> old;
        // The newer hint has 4 more bytes at offset 32, so the block behind them moves back from
        // 36 to 32 and the 4 bytes at 804 go to 800. From 808 on the offsets agree again.
        MoveBytes(hint, &old,
                  {{0, 0, 1}, {4, 4, 24}, {28, 28, 2}, {36, 32, 768}, {804, 800, 4}, {808, 808, 768}, {1576, 1576, 4}});
        // What is one bit among the flags in the newer hint was a byte of its own, so the bit is
        // turned into 0 or 1.
        old.bytes[1580] = (At<uint8_t>(hint, 1584) & kFlag) != 0;
        return CallOlder<Older, 1, const void*, void*>(handle, provider, &old, frame);
    };
    // Submitting is new at place 1 and answers 0. Describing the next frame thereby moves from
    // place 1 to 2, and stopping from 2 to 3.
    return {older, {FORWARD(0, OUT), STUB(0), ADAPT(1, +kPopulate), FORWARD(2)}};
}

GraphicsProvider<4> Upgrade(GraphicsProvider<3>* older)
{
    using Older = GraphicsProvider<3>;
    constexpr auto kPopulate = [](void* handle, void* provider, const void* hint, void* frame) -> int32_t
    {
        // Only the lowest three flags are passed on, so that the provider never sees bits it
        // doesn't know: 13, binary 1101, becomes 5.
        constexpr uint64_t kKnownFlags = 7;
        if (!hint)
            return CallOlder<Older, 2, const void*, void*>(handle, provider, nullptr, frame);
        Bytes<1592> old;
        // The newer hint is much shorter. Its first 36 bytes keep their places and its flags move
        // from offset 80 to 1584; what lay between them in the old record stays zero.
        MoveBytes(hint, &old, {{0, 0, 1}, {4, 4, 24}, {28, 28, 2}, {32, 32, 4}});
        At<uint64_t>(&old, 1584) = At<uint64_t>(hint, 80) & kKnownFlags;
        return CallOlder<Older, 2, const void*, void*>(handle, provider, &old, frame);
    };
    return {older, {FORWARD(0, OUT), FORWARD(1), ADAPT(2, +kPopulate), FORWARD(3)}};
}

GraphicsProvider<5> Upgrade(GraphicsProvider<4>* older)
{
    using Older = GraphicsProvider<4>;
    // The older record spread its capabilities over 12 bytes. The first two bytes keep their
    // places, the one at offset 8 moves to offset 2, and the rest is not carried over.
    constexpr auto kStart = [](void* handle, void* provider, void* capabilities) -> int32_t
    {
        Bytes<12> old;
        const int32_t result = CallOlder<Older, 0, void*>(handle, provider, &old);
        MoveBytes(&old, capabilities, {{0, 0, 2}, {8, 2, 1}});
        return result;
    };
    constexpr auto kPopulate = [](void* handle, void* provider, const void* hint, void* frame) -> int32_t
    {
        // Each pass grew by 8 bytes, as two members of 4 bytes came in at offsets 104 and 224.
        // Hence three moves, of 104, 116 and 24 bytes, which together make up the old 244.
        constexpr uint32_t kPassSize = 244, kNewPassSize = 252;
        // The layout of the hint doesn't change in this step. The provider gets a copy of it, or
        // null if there was none.
        Bytes<88> oldHint;
        if (hint)
            MoveBytes(hint, &oldHint, {{0, 0, 88}});
        // 1380 bytes are 4 passes of 244, the culling data of 400 and a last member of 4.
        Bytes<1380> old;
        const int32_t result =
            CallOlder<Older, 2, const void*, void*>(handle, provider, hint ? &oldHint : nullptr, &old);
        for (uint32_t i = 0; i < XRNextFrameDesc::kMostPasses; ++i)
        {
            const uint8_t* const from = old.bytes + i * kPassSize;
            uint8_t* const to = &At<uint8_t>(frame, i * kNewPassSize);
            MoveBytes(from, to, {{0, 0, 104}, {104, 108, 116}, {220, 228, 24}});
            // Cleared after the moves, as the provider can't have filled them and frame may hold
            // older values there.
            At<uint32_t>(to, 104) = At<uint32_t>(to, 224) = 0;
        }
        // 976 and 1008 are where four passes of 244 and 252 bytes end, so these offsets hold only
        // while kMostPasses is 4. The same goes for the two later steps that move the culling
        // data.
        MoveBytes(&old, frame, {{976, 1008, kCullingSize}, {1376, 1408, 4}});
        return result;
    };
    // Drawing what the window shows became a callback at place 4. For a provider of version 4 or
    // older it answers 0 and draws nothing.
    return {older, {ADAPT(0, +kStart), FORWARD(1), ADAPT(2, +kPopulate), FORWARD(3), STUB(0)}};
}

GraphicsProvider<6> Upgrade(GraphicsProvider<5>* older)
{
    using Older = GraphicsProvider<5>;
    constexpr auto kStart = [](void* handle, void* provider, void* capabilities) -> int32_t
    {
        uint8_t old[3] = {};
        const int32_t result = CallOlder<Older, 0, void*>(handle, provider, old);
        // The first byte used to mean that only separate textures work. The mask names what is
        // possible instead: a nonzero byte gives the flag for separate textures alone, zero gives
        // that one and the flag for texture arrays.
        At<uint32_t>(capabilities, 0) = old[0] ? kXRTexturesSeparate : kXRTexturesSeparate | kXRTextureArray;
        At<uint8_t>(capabilities, 4) = old[1];
        At<uint8_t>(capabilities, 5) = old[2];
        return result;
    };
    constexpr auto kPopulate = [](void* handle, void* provider, const void* hint, void* frame) -> int32_t
    {
        if (!hint)
            return CallOlder<Older, 2, const void*, void*>(handle, provider, nullptr, frame);
        Bytes<88> old;
        // The first member changed from a byte to a 4-byte layout value, so the move starts at
        // offset 4. The byte is then set to 1 only if the layout is exactly the texture array, and
        // the three bytes behind it stay zero.
        MoveBytes(hint, &old, {{4, 4, 84}});
        old.bytes[0] = At<uint32_t>(hint, 0) == kXRTextureArray;
        return CallOlder<Older, 2, const void*, void*>(handle, provider, &old, frame);
    };
    // As with the description of the window, version 5 took the request's two members by value, so
    // they are unpacked here.
    constexpr auto kBlit = [](void* handle, void* provider, const void* request) -> int32_t
    {
        return CallOlder<Older, 4, uint64_t, uint32_t>(handle, provider, At<uint64_t>(request, 0),
                                                       At<uint32_t>(request, 8));
    };
    return {older, {ADAPT(0, +kStart), FORWARD(1), ADAPT(2, +kPopulate), FORWARD(3), ADAPT(4, +kBlit)}};
}

GraphicsProvider<7> Upgrade(GraphicsProvider<6>* older)
{
    using Older = GraphicsProvider<6>;
    // No signature or record differs between these versions; the step only adds its link to the
    // chain.
    return {older, {FORWARD(0, OUT), FORWARD(1), FORWARD(2, REQUEST, OUT), FORWARD(3), FORWARD(4, REQUEST)}};
}

GraphicsProvider<8> Upgrade(GraphicsProvider<7>* older)
{
    using Older = GraphicsProvider<7>;
    constexpr auto kPopulate = [](void* handle, void* provider, const void* hint, void* frame) -> int32_t
    {
        // A pass got a new member of 4 bytes at offset 4. Its first 4 bytes stay in front and the
        // other 248 move back by 4: for pass 1, offset 252 goes to 256, and 256 goes to 264.
        constexpr uint32_t kPassSize = 252, kNewPassSize = 256;
        Bytes<1416> old;
        const int32_t result = CallOlder<Older, 2, const void*, void*>(handle, provider, hint, &old);
        for (uint32_t i = 0; i < XRNextFrameDesc::kMostPasses; ++i)
        {
            MoveBytes(&old, frame,
                      {{i * kPassSize, i * kNewPassSize, 4}, {i * kPassSize + 4, i * kNewPassSize + 8, kPassSize - 4}});
            // The new member starts as -1 here, unlike those that the other steps set to 0.
            At<int32_t>(frame, i * kNewPassSize + 4) = -1;
        }
        // Eight bytes follow the culling data. A provider of version 4 or older fills only the
        // first four of them; the others are then zero, because the buffer above starts zeroed.
        MoveBytes(&old, frame, {{1008, 1024, kCullingSize}, {1408, 1424, 8}});
        return result;
    };
    // The first of the late callbacks comes in at place 3 and answers 0, which moves stopping to
    // place 4 and drawing for the window to place 5.
    return {older, {FORWARD(0, OUT), FORWARD(1), ADAPT(2, +kPopulate), STUB(0), FORWARD(3), FORWARD(4, REQUEST)}};
}

GraphicsProvider<9> Upgrade(GraphicsProvider<8>* older)
{
    using Older = GraphicsProvider<8>;
    constexpr auto kPopulate = [](void* handle, void* provider, const void* hint, void* frame) -> int32_t
    {
        // A pass grows from 256 to 272 bytes. The first 12 bytes stay, the next 240 move from 12
        // to 24 and the last 4 from 252 to 264. For pass 1 the source starts at 256 and the target
        // at 272.
        constexpr uint32_t kPassSize = 256, kNewPassSize = sizeof(XRRenderPassDesc);
        Bytes<88> oldHint;
        // The newer hint has 8 more bytes at offset 80, which are left out. The flags behind them
        // move from 88 back to 80, where the step from version 3 to 4 reads them.
        MoveBytes(hint, &oldHint, {{0, 0, 80}, {88, 80, 8}});
        Bytes<1432> old;
        const int32_t result = CallOlder<Older, 2, const void*, void*>(handle, provider, &oldHint, &old);
        for (uint32_t i = 0; i < XRNextFrameDesc::kMostPasses; ++i)
        {
            const uint32_t from = i * kPassSize, to = i * kNewPassSize;
            MoveBytes(&old, frame, {{from, to, 12}, {from + 12, to + 24, 240}, {from + 252, to + 264, 4}});
            // The new 8-byte member has no older counterpart, so it is cleared for each pass.
            At<uint64_t>(frame, to + 16) = 0;
            At<uint32_t>(frame, to + 268) = At<uint32_t>(frame, to + 8); // newer code looks for it here
        }
        MoveBytes(&old, frame, {{1024, 1088, kCullingSize}, {1424, 1488, 8}});
        return result;
    };
    // The second late callback goes to place 4 and answers 0, so stopping ends up at place 5 and
    // drawing for the window at place 6. Place 3 is passed on from version 8, where it may itself
    // be the stub of the step before.
    return {older,
            {FORWARD(0, OUT), FORWARD(1), ADAPT(2, +kPopulate), FORWARD(3), STUB(0), FORWARD(4), FORWARD(5, REQUEST)}};
}

#undef FORWARD
#undef ADAPT
#undef STUB
#undef OUT
#undef REQUEST

/// Keeps a copy of each version's provider with the subsystem, for the adapters.
template <template <int> class Provider, int kVersion>
SubsystemResult RegisterUpgraded(XRDisplaySubsystem& display, const Provider<kVersion>& provider)
{
    if constexpr (kVersion < kCurrent)
    {
        // Upgrade stores the address it gets as user data, so it must be given the tracked copy
        // and not the parameter, which refers to the plug-in's record or to a temporary of the
        // previous step. A provider of version 6 is copied as 6, 7 and 8, and version 9 is then
        // registered.
        return RegisterUpgraded<Provider, kVersion + 1>(display, Upgrade(display.TrackAllocation(provider)));
    }
    else
    {
        const XRDisplayPluginSDK& current = GetXRDisplayPluginSDK();
        // The two kinds of provider share this recursion and part only here, where each has its
        // own function in the SDK. The provider passed on is a temporary that lives until this
        // call returns.
        if constexpr (std::is_same_v<Provider<kVersion>, DisplayProvider<kVersion>>)
            return current.RegisterProvider(display.GetHandle(),
                                            reinterpret_cast<const XRDisplayProviderCallbacks*>(&provider));
        else
            return current.RegisterProviderForGraphicsThread(
                display.GetHandle(), reinterpret_cast<const XRGraphicsThreadProviderCallbacks*>(&provider));
    }
}

// The entry point that a plug-in of this version finds in its table. Nothing is copied or
// registered if the handle or the provider is null.
template <int kVersion>
SubsystemResult RegisterProvider(void* handle, const DisplayProvider<kVersion>* provider)
{
    return handle && provider
               ? RegisterUpgraded<DisplayProvider, kVersion>(XRDisplaySubsystem::FromHandle(handle), *provider)
               : kSubsystemInvalidArguments;
}

template <int kVersion>
SubsystemResult RegisterProviderForGraphicsThread(void* handle, const GraphicsProvider<kVersion>* provider)
{
    // Versions 1 to 4 describe the next frame after presenting. The frame loop is told so before
    // the provider is registered, so the setting is in place by the time its callbacks can be
    // used.
    constexpr int kLastToPopulateAfterPresent = 4;
    if (!handle || !provider)
        return kSubsystemInvalidArguments;
    XRDisplaySubsystem& display = XRDisplaySubsystem::FromHandle(handle);
    if (kVersion <= kLastToPopulateAfterPresent)
        display.frameLoop.SetPopulatesAfterPresent();
    return RegisterUpgraded<GraphicsProvider, kVersion>(display, *provider);
}

// --- Descriptions of textures ---

enum FormatV7 : uint32_t
{
    kV7Rgb565 = 2, // up to here formats are as they were
    // From here on the numbers differ between versions: 4 means "match reference" in version 7 but
    // "none" in version 6. They have to be translated case by case and must not be passed on as
    // they are.
    kV7ShareReference = 3,
    kV7MatchReference = 4,
    kV7None = 5
};

/// Versions 1 to 6
struct TextureDescV6
{
    enum Format : uint32_t
    {
        kReference = 3,
        kNone = 4
    };

    // Holds either a native texture or the number of another one. The format in front of it
    // decides which member may be read.
    union Source
    {
        void* nativePtr;
        uint32_t referenceID;
    };

    uint32_t colorFormat;
    Source color;
    uint32_t depthFormat;
    Source depth;
    uint32_t width;
    uint32_t height;
    uint32_t textureArrayLength;
    uint32_t flags;
};
// Plug-ins fill this record directly, so its layout is fixed. On a 64-bit platform, 4 bytes of
// padding follow each format: 2 × (4 + 4 + 8) + 4 × 4 = 48.
static_assert(sizeof(TextureDescV6) == 48);

void ReportInvalidFormat(const char* function)
{
    PrintfConsole("Display Provider: %s|Invalid QuarnXRRenderTextureFormat", function);
}

SubsystemResult CreateTextureV7(void* handle, const QuarnXRRenderTextureDesc* desc, uint32_t* id)
{
    if (!desc)
        return kSubsystemInvalidArguments;
    // The plug-in's record is const, so the changes go into a copy. Depth and other members
    // without a case below are passed on as given.
    QuarnXRRenderTextureDesc current = *desc;
    switch (desc->colorFormat)
    {
    case kXRFormatRgba8:
    case kXRFormatBgra8:
    case kV7Rgb565:
        // With a texture format of its own, the number of a referenced texture means nothing and
        // is cleared, so that a leftover value isn't taken for a reference.
        current.referenceColorTextureId = 0;
        break;
    case kV7ShareReference:
        current.colorFormat = kXRFormatShareReference;
        // A shared texture is found by its number, which is kept; a native pointer would
        // contradict it and is cleared.
        current.nativeColorTexPtr = nullptr;
        break;
    case kV7MatchReference:
        // Only the format number changes here; both the pointer and the reference stay as given.
        current.colorFormat = kXRFormatMatchReference;
        break;
    default:
        // "None" is translated quietly. An unknown number, say 9, is reported but still creates a
        // texture, as RGBA8 without a native pointer or a reference.
        if (desc->colorFormat != kV7None)
            ReportInvalidFormat("CreateTexture");
        current.colorFormat = desc->colorFormat == kV7None ? kXRFormatNone : kXRFormatRgba8;
        current.nativeColorTexPtr = nullptr;
        current.referenceColorTextureId = 0;
    }
    return GetXRDisplayPluginSDK().CreateTexture(handle, &current, id);
}

SubsystemResult QueryTextureDescV7(void* handle, uint32_t id, QuarnXRRenderTextureDesc* desc)
{
    if (!desc)
        return kSubsystemInvalidArguments;
    QuarnXRRenderTextureDesc current = {};
    const SubsystemResult result = GetXRDisplayPluginSDK().QueryTextureDesc(handle, id, &current);
    // Saved before the next line overwrites the caller's record, because the default case below
    // needs the old color members again.
    const QuarnXRRenderTextureDesc given = *desc;
    *desc = current;
    switch (current.colorFormat)
    {
    case kXRFormatRgba8:
    case kXRFormatBgra8:
    case kXRFormatRgb565:
        break;
    case kXRFormatShareReference:
        desc->colorFormat = kV7ShareReference;
        break;
    case kXRFormatMatchReference:
        desc->colorFormat = kV7MatchReference;
        break;
    // Version 7 can't name a half-float texture, so it is told that there is no color texture, and
    // the native pointer is withheld along with it.
    case kXRFormatRgbaHalf: // there was none
    case kXRFormatNone:
        desc->colorFormat = kV7None;
        desc->nativeColorTexPtr = nullptr;
        break;
    default:
        ReportInvalidFormat("QueryTextureDesc");
        // A format that can't be expressed leaves the three color members as the caller passed
        // them, while size, depth and flags are still the current ones.
        desc->colorFormat = given.colorFormat;
        desc->nativeColorTexPtr = given.nativeColorTexPtr;
        desc->referenceColorTextureId = given.referenceColorTextureId;
    }
    // The query's own result is returned even when the format was reported, and desc has been
    // written whatever that result is.
    return result;
}

// Splits each union into the separate members for pointer and reference that version 7 has. Only
// the member that the format calls for is read; the other stays zero.
QuarnXRRenderTextureDesc ToV7(const TextureDescV6& old)
{
    QuarnXRRenderTextureDesc desc = {};
    switch (old.colorFormat)
    {
    case kXRFormatRgba8:
    case kXRFormatBgra8:
    case kXRFormatRgb565:
        desc.colorFormat = old.colorFormat;
        desc.nativeColorTexPtr = old.color.nativePtr;
        break;
    case TextureDescV6::kReference:
        desc.colorFormat = kV7ShareReference;
        desc.referenceColorTextureId = old.color.referenceID;
        break;
    case TextureDescV6::kNone:
        desc.colorFormat = kV7None;
        break;
    default:
        // An unknown format is only reported. The color members keep their zeros and the rest of
        // the description is still converted.
        ReportInvalidFormat("CreateTexture");
    }
    desc.depthFormat = old.depthFormat;
    // The depth formats have the same numbers in both versions, so the value is copied and only
    // the source is sorted out. With no depth, the union is ignored, whatever the plug-in left in
    // it.
    if (old.depthFormat == kXRDepthReference)
        desc.referenceDepthTextureId = old.depth.referenceID;
    else if (old.depthFormat != kXRDepthNone)
        desc.nativeDepthTexPtr = old.depth.nativePtr;
    desc.width = old.width;
    desc.height = old.height;
    desc.textureArrayLength = old.textureArrayLength;
    desc.flags = old.flags;
    return desc;
}

SubsystemResult CreateTextureV6(void* handle, const TextureDescV6* desc, uint32_t* id)
{
    if (!desc)
        return kSubsystemInvalidArguments;
    // Goes by way of version 7, so the translation to the current formats is written in one place
    // only.
    const QuarnXRRenderTextureDesc next = ToV7(*desc);
    return CreateTextureV7(handle, &next, id);
}

SubsystemResult QueryTextureDescV6(void* handle, uint32_t id, TextureDescV6* desc)
{
    if (!desc)
        return kSubsystemInvalidArguments;
    QuarnXRRenderTextureDesc next = {};
    const SubsystemResult result = QueryTextureDescV7(handle, id, &next);
    // The formats here are already those of version 7, so a half-float texture arrives as kV7None.
    switch (next.colorFormat)
    {
    case kXRFormatRgba8:
    case kXRFormatBgra8:
    case kXRFormatRgb565:
        desc->colorFormat = next.colorFormat;
        desc->color.nativePtr = next.nativeColorTexPtr;
        break;
    case kV7ShareReference:
        desc->colorFormat = TextureDescV6::kReference;
        desc->color.referenceID = next.referenceColorTextureId;
        break;
    case kV7None:
        desc->colorFormat = TextureDescV6::kNone;
        desc->color.nativePtr = nullptr;
        break;
    default:
        // Version 6 has no number for "match reference", so it ends up here too. The color format
        // and source stay as the caller left them, while depth and size are still filled in.
        ReportInvalidFormat("QueryTextureDesc");
    }
    desc->depthFormat = next.depthFormat;
    if (next.depthFormat == kXRDepthReference)
        desc->depth.referenceID = next.referenceDepthTextureId;
    else
        desc->depth.nativePtr = next.depthFormat == kXRDepthNone ? nullptr : next.nativeDepthTexPtr;
    desc->width = next.width;
    desc->height = next.height;
    desc->textureArrayLength = next.textureArrayLength;
    desc->flags = next.flags;
    return result;
}

SubsystemResult CreateTextureWithFoveationImage(void* handle, const TextureDescV6* desc, void* const* image,
                                                uint32_t* id)
{
    // Checked in full before anything is converted, because both the description and the image
    // pointer are read right away.
    if (!handle || !desc || !image || !id)
        return kSubsystemInvalidArguments;
    QuarnXRRenderTextureDesc next = ToV7(*desc);
    // Version 6 descriptions have no room for a shading rate image, so it comes as an argument and
    // is added after the conversion. CreateTextureV7 changes only color members and thus passes
    // both fields on.
    next.shadingRateFormat = 1;
    next.nativeShadingRateTexPtr = *image;
    return CreateTextureV7(handle, &next, id);
}

int32_t PrintMessage(void*, const char* message)
{
    if (message)
        PrintfConsole("%s", message);
    return 0;
}

// --- The tables ---

/// The functions of versions 1 to 4 behind the providers'. Those without messages end before the last one.
struct EarlyInterface
{
    // Plug-ins call these by position, so the order in GetEarlyInterface is part of the interface
    // and must not change.
    Function functions[8];
};

template <int kVersion>
EarlyInterface& GetEarlyInterface(bool printsMessages)
{
    const XRDisplayPluginSDK& current = GetXRDisplayPluginSDK();
    // Each version has its own static table, filled on the first call and still there after
    // registration. printsMessages therefore counts only in that first call; without messages the
    // last place is null.
    static EarlyInterface s_Interface = {
        {Function(current.RegisterLifecycleProvider), Function(&RegisterProvider<kVersion>),
         Function(&RegisterProviderForGraphicsThread<kVersion>), Function(&CreateTextureV6),
         Function(&QueryTextureDescV6), Function(current.DestroyTexture), Function(current.GetNativeDevicePointer),
         printsMessages ? Function(&PrintMessage) : nullptr}};
    return s_Interface;
}

// From version 5 on the table also has the functions for occlusion meshes. The create and query
// functions are passed in because the texture description changed at other versions than the
// providers did; their shared TextureDesc keeps the two from being mixed up.
template <int kVersion, class TextureDesc>
auto& GetLaterInterface(SubsystemResult (*create)(void*, const TextureDesc*, uint32_t*),
                        SubsystemResult (*query)(void*, uint32_t, TextureDesc*))
{
    const XRDisplayPluginSDK& current = GetXRDisplayPluginSDK();
    // Static for the same reason as the early tables: the address outlives the call. A second call
    // for the same version and description type would get the first table back, even with other
    // functions.
    static XRDisplayPluginSDKOf<DisplayProvider<kVersion>, GraphicsProvider<kVersion>, TextureDesc> s_Interface = {
        current.RegisterLifecycleProvider,
        &RegisterProvider<kVersion>,
        &RegisterProviderForGraphicsThread<kVersion>,
        create,
        query,
        current.DestroyTexture,
        current.GetNativeDevicePointer,
        current.CreateOcclusionMesh,
        current.DestroyOcclusionMesh,
        current.SetOcclusionMesh};
    return s_Interface;
}
} // namespace

void RegisterOlderXRDisplayInterfaces()
{
    const XRDisplayPluginSDK& current = GetXRDisplayPluginSDK();
    // An interface is identified by 128 bits, passed as two numbers of 64. A plug-in finds its
    // table only if both halves are exactly those it asks for.
    const auto add = GetPluginInterfaceTable().registerInterfaceByHalves;
    add(0x2F7DE56E69394316, 0x965E41857933BFF9, &GetEarlyInterface<1>(true));
    add(0xC9515D21F4CD4DB9, 0xB4501D74C87D7267, &GetEarlyInterface<2>(true));
    add(0xE5777C1084284045, 0x95F5C39B70EA6D9C, &GetEarlyInterface<3>(false));
    add(0x6122BB1CEC2E4268, 0xB265CE605363330B, &GetEarlyInterface<4>(false));
    add(0x940E64D2E52243EC, 0xA348F3026B1B1193, &GetLaterInterface<5>(&CreateTextureV6, &QueryTextureDescV6));
    add(0x81568BBE57BA4D7D, 0x9876619C6C823201, &GetLaterInterface<6>(&CreateTextureV6, &QueryTextureDescV6));
    add(0x55DDABB41FC0478D, 0xB790670FC63C1000, &GetLaterInterface<7>(&CreateTextureV7, &QueryTextureDescV7));
    // Version 8 already describes textures as the current version does, so the SDK's functions are
    // used without conversion; only its providers are raised.
    add(0xF65C21C8D94F48A6, 0xB0FA3AC9639BC791, &GetLaterInterface<8>(current.CreateTexture, current.QueryTextureDesc));

    // Small tables of their own, beside the numbered versions: one creates textures with a
    // foveation image from version 6 descriptions, the other creates and queries with those of
    // version 7. They are static so that the registered addresses stay valid after this function
    // returns.
    static Function s_FoveatedTextures[] = {Function(&CreateTextureWithFoveationImage)};
    static Function s_Textures[] = {Function(&CreateTextureV7), Function(&QueryTextureDescV7)};
    add(0x1066FBD7A90E4A74, 0xBCCBB730B26DE473, s_FoveatedTextures);
    add(0xBA8FC93829054CB1, 0x94D559118B61C060, s_Textures);
}
