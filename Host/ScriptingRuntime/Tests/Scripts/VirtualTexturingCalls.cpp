/*
 * Checks the script interface of virtual texturing. UseNone expects the feature to be off, the
 * other functions need it on. CheckArguments tries limits and defaults of the settings.
 * CreateStack, MakeTiles and DestroyStack form one sequence that shares s_Stack and s_Handles: the
 * first asks for a region, the second takes the three requests that result and finishes two of
 * them, and the third disposes of the stack while the last one is open.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/VirtualTexturing.h"

using namespace QuarnEngine;
using namespace QuarnEngine::Rendering;
using namespace QuarnEngine::Rendering::VirtualTexturing;

namespace
{
using System::ArgumentException;
using System::ArgumentNullException;
using System::InvalidOperationException;
using System::NullReferenceException;

void UseNone()
{
    Expect(!IsEnabled());
    ExpectThrows<InvalidOperationException>([] { Update(); });
    ExpectThrows<InvalidOperationException>([] { Streaming::GetCPUCacheSize(); });
    ExpectThrows<InvalidOperationException>([] { Debugging::GetInfoDump(); });
    ExpectThrows<InvalidOperationException>([] { SetDebugFlag(Array<uint8_t>::New(16), true); });
}

// Only the second entry varies, so a size of 0 gives an array with one good and one bad setting.
Array<GPUCacheSetting>* MakeSettings(uint32_t size)
{
    auto* const settings = Array<GPUCacheSetting>::New(2);
    (*settings)[0] = {0, 20};
    (*settings)[1] = {8, size};
    return settings;
}

void CheckArguments()
{
    Expect(IsEnabled());
    SetDebugFlag(Array<uint8_t>::New(16), true);
    ExpectThrows<InvalidOperationException>([] { SetDebugFlag(Array<uint8_t>::New(15), true); });

    Streaming::EnableMipPreloading(1024, 9);
    Streaming::EnableMipPreloading(0, 1);
    // Each pair lies one step outside a limit: textures go from 0 to 1024, mips from 1 to 9.
    for (const auto& [textures, mips] : {std::pair(1025, 1), {-1, 1}, {1, 0}, {1, 10}})
        ExpectThrows<InvalidOperationException>([=] { Streaming::EnableMipPreloading(textures, mips); });

    Expect(Streaming::GetCPUCacheSize() == 256);
    Streaming::SetCPUCacheSize(30);
    ExpectThrows<ArgumentException>([] { Streaming::SetCPUCacheSize(0); });
    // The refused 0 has left the 30 in place, and the procedural cache keeps a size of its own.
    Expect(Streaming::GetCPUCacheSize() == 30 && Procedural::Caches::GetCPUCacheSize() == 256);
    Streaming::SetGPUCacheSettings(MakeSettings(10));
    ExpectThrows<ArgumentException>([] { Streaming::SetGPUCacheSettings(MakeSettings(0)); });
    // Still 10: settings that are refused don't replace the earlier ones, not even in part.
    Expect((*Streaming::GetGPUCacheSettings())[1].sizeInMegaBytes == 10);
    // Null clears the settings, and they are read back as an empty array, not as null.
    Streaming::SetGPUCacheSettings(nullptr);
    Expect(Streaming::GetGPUCacheSettings()->Length() == 0);

    int32_t size = 7;
    ExpectThrows<ArgumentNullException>([&] { Streaming::GetTextureStackSize(nullptr, 1, size, size); });
    Debugging::MarkTiles(true);
    Expect(Debugging::AreTilesMarked() && Debugging::IsResolving() && !Debugging::FlushesEveryTick());
    Debugging::MarkTiles(false);
    Debugging::Handle info = {};
    for (const int32_t index : {0, 5, -1, INT32_MAX})
    {
        Debugging::GrabHandleInfo(info, index);
        // Indices without a handle yield a placeholder and don't throw. The sum is made in 64
        // bits, so INT32_MAX gives 2147483648 without overflow, and -1 gives 0.
        Expect(info.handle == int64_t(index) + 1 && info.group->Utf8() == "<none>" && info.numLayers == 1);
    }
}

Procedural::TextureStack s_Stack;
// One slot more than there will be requests: the fourth stays unfilled, and MakeTiles uses it as
// an invalid handle.
Procedural::RequestHandle s_Handles[4];

void CreateStack()
{
    auto* const layers = Array<int32_t>::New(1);
    (*layers)[0] = 8;
    // A width of 100 needs 7 tiles of 16, which is rounded up to 8. Levels 0 to 3 then have 8, 4,
    // 2 and 1 tiles a side.
    Procedural::CreationParameters parameters = {.width = 100,
                                                 .height = 60,
                                                 .maxActiveRequests = 3,
                                                 .tileSize = 16,
                                                 .layers = layers,
                                                 .filterMode = 2,
                                                 .borderSize = 4,
                                                 .gpuGeneration = 0,
                                                 .flags = 0};
    s_Stack = Procedural::TextureStack(parameters);
    Expect(s_Stack.IsValid() && Debugging::GetNumHandles() == 1);
    // Refused because a stack exists by now, so this has to follow its creation.
    ExpectThrows<InvalidOperationException>([] { Procedural::Caches::SetCPUCacheSize(5); });
    (*layers)[0] = 12; // no format for tiles
    Expect(!Procedural::TextureStack(parameters).IsValid());
    parameters.layers = nullptr;
    Expect(!Procedural::TextureStack(parameters).IsValid());

    // The region is 0.001 pixels wide, too little to ask for.
    ExpectThrows<ArgumentException>([] { s_Stack.RequestRegion({0, 0, 0.00001F, 1}, 0); });
    ExpectThrows<ArgumentException>([] { s_Stack.RequestRegion({0, 0, 1, 1}, 4); }); // 8 x 8 tiles have 4 levels
    ExpectThrows<ArgumentException>([] { s_Stack.RequestRegion({0, 0, 1, 1}, -1); });
    ExpectThrows<InvalidOperationException>([] { Procedural::TextureStack().RequestRegion({0, 0, 1, 1}, 0); });
    // At level 2 the texture measures 25 x 15 pixels, which 2 x 1 tiles cover. With the single
    // tile of level 3 that makes the three requests that MakeTiles expects.
    s_Stack.RequestRegion({0, 0, 1, 1}, 2);
}

/// The stack asks for the coarsest tile, and for two of the next level.
void MakeTiles()
{
    constexpr Procedural::RequestStatus kBoth[] = {Procedural::kComplete, Procedural::kDropped};
    Procedural::CPURequest requests[4];
    // The first call is limited by the room it is given, the second by what is left: it could take
    // two and gets one.
    Expect(s_Stack.PopRequests(s_Handles, 2) == 2 && s_Stack.PopRequests(s_Handles + 2, 2) == 1);
    Procedural::GetRequestParameters(s_Handles, requests, 3);
    const Procedural::CPURequest& coarsest = requests[0];
    // A tile of 16 has a border of 4 on both sides: it starts at 0 - 4 and is 16 + 2 * 4 = 24
    // wide.
    Expect(coarsest.level == 3 && coarsest.x == -4 && coarsest.width == 24 && coarsest.numLayers == 1);
    // 24 pixels of 4 bytes make a line of 96. The next mip is half as wide, 12 pixels, hence 48.
    Expect(coarsest.layers[0].tile.scanlineSize == 96 && coarsest.layers[0].tile.dataSize == 96 * 24);
    Expect(coarsest.layers[0].nextMip.scanlineSize == 48 && !coarsest.layers[1].tile.data);
    Expect(requests[1].level == 2 && requests[2].level == 2);

    ExpectThrows<ArgumentException>([&] { Procedural::GetRequestParameters(s_Handles, requests, 0); });
    ExpectThrows<NullReferenceException>([&] { Procedural::GetRequestParameters(nullptr, requests, 1); });
    // The first three handles are good; the fourth was never popped and makes the whole call fail.
    ExpectThrows<NullReferenceException>([&] { Procedural::GetRequestParameters(s_Handles, requests, 4); });
    constexpr auto kRunning = Procedural::RequestStatus(0x10001);
    // This state can't be set from here. The refusal leaves the request open, or the next update
    // would throw.
    ExpectThrows<ArgumentException>([&] { Procedural::UpdateRequestState(s_Handles, &kRunning, 1); });
    Procedural::UpdateRequestState(s_Handles, kBoth, 2);
    // What is done once can't be done again.
    ExpectThrows<InvalidOperationException>([&] { Procedural::UpdateRequestState(s_Handles, kBoth, 1); });
    // The second request was dropped, not completed, and is just as finished.
    ExpectThrows<InvalidOperationException>([&] { Procedural::GetRequestParameters(s_Handles + 1, requests, 1); });
}

/// Destroys the stack while one of its requests is still out.
void DestroyStack()
{
    constexpr Procedural::RequestStatus kDone = Procedural::kComplete;
    // Refers to the same stack as s_Stack, so the calls below can reach for it after it has been
    // disposed of.
    Procedural::TextureStack stack = s_Stack;
    s_Stack.Dispose();
    stack.Dispose(); // it is no longer there
    Expect(Debugging::GetNumHandles() == 1);
    ExpectThrows<InvalidOperationException>([&] { stack.PopRequests(s_Handles, 1); });
    // Request 0 was completed earlier and request 2 never was; with the stack gone, neither can be
    // updated.
    for (const int32_t i : {0, 2})
        ExpectThrows<InvalidOperationException>([=] { Procedural::UpdateRequestState(s_Handles + i, &kDone, 1); });
}

const auto s_Calls = Class<void, System::Object>("Game.VirtualTexturingCalls")
                         .StaticMethod("UseNone", &UseNone)
                         .StaticMethod("CheckArguments", &CheckArguments)
                         .StaticMethod("CreateStack", &CreateStack)
                         .StaticMethod("MakeTiles", &MakeTiles)
                         .StaticMethod("DestroyStack", &DestroyStack);
} // namespace
