/*
 * Tests the plug-in loader with a real library from a test bundle, and the interface tables that
 * the engine offers to plug-ins. The library writes down the calls it gets, and ReadDiary hands
 * over this text and empties it, so a comparison covers what happened since the last read. The
 * fixture starts the engine for each test and shuts it down afterwards. The last test plays the
 * plug-in itself: it fetches the tables by their GUIDs and calls through them.
 */
#include "Runtime/Mono/Plugins/NativePluginLoader.h"

#include "Host/Paths.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"
#include "Runtime/Mono/Plugins/ShaderCompilerExtensions.h"
#include "Runtime/Player/EngineScope.h"
#include "Runtime/Shaders/Shader.h"
#include "TestFolders.h"
#include "Tests/Support/CapturedLog.h"

#include <gmock/gmock.h>

#include <thread>

using testing::ElementsAre;
using testing::EndsWith;
using testing::StartsWith;

namespace
{
/// Runs from a bundle that has the plug-in "libDiary.dylib", which notes what it is told.
struct NativePluginLoaderTest : testing::Test
{
    NativePluginLoaderTest()
    {
        // Set before the engine starts and taken back after it has shut down, so that the whole
        // engine scope sees the bundle's path.
        Host::OverrideExecutablePath(TEST_BUILD_FOLDER "/PluginTest.app/Contents/MacOS/Test");
        EngineStartupScopeBegin();
    }
    ~NativePluginLoaderTest()
    {
        EngineShutdownScopeEnd();
        Host::OverrideExecutablePath("");
    }

    // Loads the plug-in if need be and calls its exported function. The text is copied into a
    // string at once, because the plug-in reuses its buffer on the next read.
    std::string ReadDiary() const
    {
        void* library = nullptr;
        FindAndLoadPlugin("Diary", &library);
        return reinterpret_cast<const char* (*)()>(LookupPluginSymbol(library, "ReadDiary"))();
    }
};
} // namespace

TEST_F(NativePluginLoaderTest, APluginIsSetUpOnceUnderAllItsNames)
{
    // The ending may be missing, foreign or in capitals, and the "lib" prefix may be left out: all
    // four names lead to the same file.
    for (const char* name : {"Diary", "Diary.dll", "Diary.DYLIB", "libDiary"})
        EXPECT_THAT(FindAndLoadPlugin(name), EndsWith("/PlugIns/libDiary.dylib")) << name;
    EXPECT_EQ(GetLoadedPluginCount(), 1);
    // Five lookups by now, counting the one in ReadDiary, yet a single "load" line: the set-up
    // functions ran once.
    EXPECT_EQ(ReadDiary(), "load with graphics\nshaders 4\n");

    CapturedLog log;
    for (const char* name : {"Diary.txt", "Nobody", "Nobody.dll", ""})
    {
        SCOPED_TRACE(name);
        // Starts as a non-null pointer, so that the check below proves that a failed load writes
        // null.
        void* library = &log;
        EXPECT_STREQ(FindAndLoadPlugin(name, &library, true), name);
        EXPECT_EQ(library, nullptr);
    }
    // Diary.txt was tried before Nobody, but the log starts with Nobody: the wrong ending is
    // turned down without a message.
    EXPECT_THAT(log.GetText(), StartsWith("Plugins: Couldn't open Nobody, error: "));
    EXPECT_EQ(GetLoadedPluginCount(), 1);
}

TEST_F(NativePluginLoaderTest, PluginsHearOfDevicesAndDraw)
{
    // Loads the plug-in and throws away the lines from its set-up, so that the comparison below
    // starts from an empty text.
    ReadDiary();
    // Must not reach the plug-in: no "render 1" is expected below.
    PluginsRenderEvent(1); // there is no device
    PluginsSetGraphicsDevice(nullptr, kGfxDeviceMetal, kPluginDeviceInitialize);
    GfxThreadableDevice* device = CreateNullGfxDevice();
    SetRealGfxDevice(device);
    SetGfxDevice(device);
    device->IssuePluginEvent(2);
    char data[] = "data";
    // Sent through the device, the event arrives with the number 6; the direct call after it
    // passes on its own number, 3.
    SendRenderingExtEventThroughDevice(data);
    SendRenderingExtEvent(3, data);
    DestroyRealGfxDevice();
    SetGfxDevice(nullptr);
    PluginsSetGraphicsDevice(nullptr, kGfxDeviceMetal, kPluginDeviceShutdown);
    EXPECT_EQ(ReadDiary(), "device 16 0\nrender 2\nextension 6 data\nextension 3 data\ndevice 16 1\n");

    // The plug-in says yes to 32 and no to anything else. So for 32 "anyone" holds and "nobody"
    // doesn't, and for 33 "nobody" does. A query for effect gives false even though the plug-in
    // said yes.
    EXPECT_TRUE(QueryRenderingExtensions(32, kQueryAnyoneAgrees));
    EXPECT_FALSE(QueryRenderingExtensions(32, kQueryNobodyAgrees));
    EXPECT_FALSE(QueryRenderingExtensions(32, kQueryForEffect));
    EXPECT_TRUE(QueryRenderingExtensions(33, kQueryNobodyAgrees));

    void** definitions;
    // The only plug-in has index 0 and reports 7 definitions. Indices past the end or below 0 give
    // 0.
    EXPECT_EQ(CallPluginAudioEffectDefinitions(0, &definitions), 7);
    EXPECT_EQ(CallPluginAudioEffectDefinitions(1, &definitions), 0);
    EXPECT_EQ(CallPluginAudioEffectDefinitions(-1, &definitions), 0);
}

TEST_F(NativePluginLoaderTest, PluginsBringShaderKeywords)
{
    EXPECT_FALSE(HasShaderCompilerExtensionKeywords());
    FindAndLoadPlugin("Diary");
    // The plug-in names INK a second time after PAPER; it is listed once, at its first place.
    EXPECT_THAT(GetShaderCompilerExtensionKeywords(), ElementsAre("INK", "PAPER"));
    // The plug-in set bit 3 for program types, and 35 % 32 is 3. Bit 5 is set for the program
    // kinds but not for the types, so the two masks must not be mixed up.
    EXPECT_TRUE(ShaderCompilerExtensionHandlesGpuProgramType(35));
    EXPECT_FALSE(ShaderCompilerExtensionHandlesGpuProgramType(5));
    EXPECT_TRUE(ShaderCompilerExtensionHandlesProgramKind(5));

    // One that only says which programs it handles is none.
    RegisterShaderCompilerExtension([](int32_t, void*) {});
    EXPECT_EQ(GetShaderCompilerExtensionKeywords().size(), 2u);
}

TEST_F(NativePluginLoaderTest, LoadedShadersLearnOfThePluginsKeywords)
{
    TypeRegistry::AssignRuntimeTypeIndices();
    auto* shader =
        static_cast<Shader*>(Object::Produce(Shader::GetClassType(), Shader::GetClassType(), 0, kMemBaseObject, {}));
    // Joined before the check, so a count of 0 can't just mean that the load isn't finished.
    std::thread([] { FindAndLoadPlugin("Diary"); }).join();
    EXPECT_EQ(shader->GetKeywordSpace().GetKeywordCount(), 0U) << "its keywords belong to the main thread";
    // The waiting keywords reach the shader in this call, on the main thread.
    Shader::HandleShaderErrors(); // once a frame
    EXPECT_THAT(shader->GetKeywordSpace().GetNames(), ElementsAre("INK", "PAPER"));
    DeleteObjectInternal(shader);
}

namespace
{
// Laid over the engine's table through a cast from void*, so the order and the signatures of these
// members have to match it exactly.
struct GraphicsInterface
{
    int32_t (*getRenderer)();
    void (*registerCallback)(void (*callback)(int32_t));
    void (*unregisterCallback)(void (*callback)(int32_t));
    int32_t (*reserveEventIDs)(int32_t count);
};

// Matched by position as well. The caller passes its source file and line with each allocation,
// reallocation and release.
struct MemoryInterface
{
    void* (*createAllocator)(const char* area, const char* name);
    void (*destroyAllocator)(void* allocator);
    void* (*allocate)(void* allocator, size_t size, size_t alignment, const char* file, int32_t line);
    void (*deallocate)(void* allocator, void* pointer, const char* file, int32_t line);
    void* (*reallocate)(void* allocator, void* pointer, size_t size, size_t alignment, const char* file, int32_t line);
};

std::string s_Heard;
GraphicsInterface* s_Graphics;

// Unregisters itself while the callbacks are being called, and a second time when it is already
// gone. Neither may disturb the round: Always, registered after it, must still be called.
void OnceOnly(int32_t event)
{
    s_Heard += "once ";
    s_Graphics->unregisterCallback(&OnceOnly);
    s_Graphics->unregisterCallback(&OnceOnly);
}
void Always(int32_t event)
{
    s_Heard += event == kPluginDeviceInitialize ? "created " : "destroyed ";
}
} // namespace

TEST_F(NativePluginLoaderTest, TheEngineOffersInterfaces)
{
    PluginInterfaceRegistry& registry = GetPluginInterfaceTable();
    const InterfaceGUID guid = {1, 2};
    // Only their addresses are used, to tell the two registrations apart; the values are never
    // read.
    int first, second;
    EXPECT_EQ(registry.getInterface(&guid), nullptr);
    registry.registerInterface(&guid, &first);
    // Names the same GUID as {1, 2}, in halves. The first registration wins, so the lookup still
    // gives the address of first.
    registry.registerInterfaceByHalves(1, 2, &second);
    EXPECT_EQ(registry.getInterfaceByHalves(1, 2), &first);

    s_Graphics = static_cast<GraphicsInterface*>(registry.getInterfaceByHalves(0x7CBA0A9CA4DDB544, 0x8C5AD4926EB17B11));
    // Each call returns the start of a block of its own: five IDs from 11 take 11 to 15, so the
    // next block starts at 16.
    EXPECT_EQ(s_Graphics->reserveEventIDs(5), 11);
    EXPECT_EQ(s_Graphics->reserveEventIDs(3), 16);
    s_Graphics->registerCallback(&OnceOnly);
    s_Graphics->registerCallback(&Always);
    PluginsSetGraphicsDevice(nullptr, kGfxDeviceOpenGLCore, kPluginDeviceInitialize);
    PluginsSetGraphicsDevice(nullptr, kGfxDeviceOpenGLCore, kPluginDeviceShutdown);
    // "once" appears for the first event alone, while Always heard both.
    EXPECT_EQ(s_Heard, "once created destroyed ");
    // The renderer can still be asked for after the shutdown event.
    EXPECT_EQ(s_Graphics->getRenderer(), 17);
    s_Graphics->unregisterCallback(&Always);

    auto& memory =
        *static_cast<MemoryInterface*>(registry.getInterfaceByHalves(0xBAF9E57C61A811EC, 0xC5A7CC7861A811EC));
    void* allocator = memory.createAllocator("Plug-in", "Pages");
    void* block = memory.allocate(allocator, 100, 64, __FILE__, __LINE__);
    memset(block, 7, 100);
    // Growing from 100 to 10000 bytes has to keep the contents; index 99 is the last byte that was
    // filled.
    block = memory.reallocate(allocator, block, 10000, 64, __FILE__, __LINE__);
    EXPECT_EQ(static_cast<char*>(block)[99], 7);
    memory.deallocate(allocator, block, __FILE__, __LINE__);
    memory.destroyAllocator(allocator);
    // A null allocator has to be accepted.
    memory.destroyAllocator(nullptr);
}
