/*
 * Plays the part of plug-ins of eight interface versions and checks that each one's frames, states
 * and textures arrive correctly in today's structures. The structs at the top repeat the old
 * memory layouts, and Provider and Table repeat the callback and function tables, so everything
 * passes between the two sides as raw bytes. A test looks up a version's table, registers
 * callbacks on a fresh XRDisplaySubsystem, drives its frame loop or texture store, and compares
 * what comes out with what the callback wrote. FillBytes supplies the same pattern to the callback
 * and to the comparison, so neither has to hand data to the other. The hint that a plug-in
 * receives travels back through the globals s_HintSize and s_Hint, which have to be set before a
 * frame starts and read before the next one.
 */
#include "Modules/XR/Display/XRDisplaySubsystem.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"
#include "Tests/Support/GameObjectSystem.h"

#include <cstring>
#include <gtest/gtest.h>

// How plug-ins of each version saw a frame. All bytes of what they tell differ from their neighbours.

namespace
{
struct EyeV4
{
    uint8_t poseAndProjection[96];
    uint32_t slice;
    float viewport[4];
};
struct EyeV5
{
    uint8_t poseAndProjection[96];
    uint32_t mesh;
    uint32_t slice;
    float viewport[4];
};

// Versions 5 to 7 use this with EyeV5. Versions 1 to 4 use it with EyeV4, which differs only in
// having no mesh.
template <class EyeType>
struct PassV5
{
    uint32_t texture;
    uint32_t cullingPass;
    EyeType eyes[2];
    int32_t eyeCount;
};
struct PassV8
{
    uint32_t texture;
    uint32_t secondTexture;
    uint32_t cullingPass;
    EyeV5 eyes[2];
    int32_t eyeCount;
};

struct FrameV4
{
    PassV5<EyeV4> passes[4];
    uint8_t cullingPasses[400];
    int32_t passCount;
};
template <class Pass>
struct FrameV5
{
    Pass passes[4];
    uint8_t cullingPasses[400];
    int32_t passCount;
    int32_t mirrorMode;
};
// A pass has 12 bytes beside its eyes, so FrameV4 is 4 * (12 + 2 * 116) + 400 + 4 = 1380. Padding
// or a changed field would shift everything after it and make the comparisons meaningless.
static_assert(sizeof(FrameV4) == 1380 && sizeof(FrameV5<PassV5<EyeV5>>) == 1416 && sizeof(FrameV5<PassV8>) == 1432);

// The pattern restarts every 251 bytes, one higher each time: byte 250 is 250, byte 251 is 1 and
// byte 252 is 2. Fields that lie 251 or 256 bytes apart therefore differ too, and a copy from the
// wrong pass or eye shows. The largest frame, of 1432 bytes, stays within what a byte can hold.
template <class T>
T FillBytes()
{
    T value;
    for (size_t i = 0; i < sizeof value; ++i)
        reinterpret_cast<uint8_t*>(&value)[i] = uint8_t(i % 251 + i / 251);
    return value;
}

// A field that the old layout lacks must get a fixed default: ~0U for the second texture, 0 for
// the occlusion mesh. The requires checks pick that case from the type, so a new layout needs no
// change here as long as it keeps the field names.
template <class Frame>
void ExpectSame(const Frame& told, const XRNextFrameDesc& frame)
{
    // The loops run over the full arrays because the counts are pattern bytes too. In FrameV4,
    // passCount starts at byte 1376 and holds the bytes 126, 127, 128, 129, so it has to be passed
    // on as it is, without limiting it or using it to decide how much to copy.
    for (int i = 0; i < 4; ++i)
    {
        const auto& from = told.passes[i];
        const XRRenderPassDesc& to = frame.renderPasses[i];
        EXPECT_EQ(to.textureID, from.texture);
        EXPECT_EQ(to.cullingPassIndex, from.cullingPass);
        EXPECT_EQ(to.valueB, 0U);
        EXPECT_EQ(to.parameterCount, from.eyeCount);
        if constexpr (requires { from.secondTexture; })
            EXPECT_EQ(to.secondTextureID, from.secondTexture);
        else
            EXPECT_EQ(to.secondTextureID, ~0U);
        for (int eye = 0; eye < 2; ++eye)
        {
            const auto& oldEye = from.eyes[eye];
            const XRRenderParameterDesc& newEye = to.parameters[eye];
            // The pose and projection are compared as one block, which relies on them being the
            // first 96 bytes of today's parameters in the same order.
            EXPECT_EQ(memcmp(&newEye, oldEye.poseAndProjection, sizeof oldEye.poseAndProjection), 0);
            EXPECT_EQ(newEye.textureArraySlice, oldEye.slice);
            EXPECT_EQ(memcmp(&newEye.viewport, oldEye.viewport, sizeof oldEye.viewport), 0);
            if constexpr (requires { oldEye.mesh; })
                EXPECT_EQ(newEye.occlusionMeshID, oldEye.mesh);
            else
                EXPECT_EQ(newEye.occlusionMeshID, 0U);
        }
    }
    EXPECT_EQ(memcmp(frame.cullingPasses, told.cullingPasses, sizeof told.cullingPasses), 0);
    EXPECT_EQ(frame.renderPassCount, told.passCount);
    if constexpr (requires { told.mirrorMode; })
    {
        EXPECT_EQ(frame.mirrorBlitMode, told.mirrorMode);
    }
}

struct Provider
{
    void* userData;
    void* callbacks[7];
};
// One struct serves all eight versions, so these six entries must keep their order and position in
// each table. The first is there to keep the others at their offsets.
struct Table
{
    void* registerLifecycle;
    uint8_t (*registerProvider)(void* handle, const Provider* provider);
    uint8_t (*registerGraphicsProvider)(void* handle, const Provider* provider);
    uint8_t (*createTexture)(void* handle, const void* desc, uint32_t* id);
    uint8_t (*queryTexture)(void* handle, uint32_t id, void* desc);
    uint8_t (*destroyTexture)(void* handle, uint32_t id);
};

constexpr uint64_t kVersions[][2] = {
    {0x2F7DE56E69394316, 0x965E41857933BFF9}, {0xC9515D21F4CD4DB9, 0xB4501D74C87D7267},
    {0xE5777C1084284045, 0x95F5C39B70EA6D9C}, {0x6122BB1CEC2E4268, 0xB265CE605363330B},
    {0x940E64D2E52243EC, 0xA348F3026B1B1193}, {0x81568BBE57BA4D7D, 0x9876619C6C823201},
    {0x55DDABB41FC0478D, 0xB790670FC63C1000}, {0xF65C21C8D94F48A6, 0xB0FA3AC9639BC791}};

// Takes 1 to 8, where version 1 is row 0. The tables are looked up in the plug-in registry, so the
// fixture has to have initialized the modules first.
const Table& GetVersion(int version)
{
    const auto& [high, low] = kVersions[version - 1];
    return *static_cast<Table*>(GetPluginInterfaceTable().getInterfaceByHalves(high, low));
}

struct OlderXRDisplayInterfacesTest : testing::Test, GameObjectSystem
{
    OlderXRDisplayInterfacesTest()
    {
        // The device is in place before the modules initialize, and the destructor goes the
        // opposite way: modules are cleaned up while the device is still set, and the pointers are
        // cleared before the member they point to is destroyed.
        SetRealGfxDevice(&device);
        SetGfxDevice(&device);
        ModuleCallbacks::Get().RegisterAllModulesOnce();
        ModuleCallbacks::Get().initialize.Invoke();
    }
    ~OlderXRDisplayInterfacesTest()
    {
        ModuleCallbacks::Get().cleanup.Invoke();
        SetGfxDevice(nullptr);
        SetRealGfxDevice(nullptr);
    }

    NullGfxDevice device{kMemGfxDevice};
};

std::string s_Hint; // the last one, as the plug-in got it
size_t s_HintSize;

// Copies exactly s_HintSize bytes, zeros included, so that the test can compare the hint to its
// last byte. It writes no more than the size of the version's own frame.
template <class Frame>
int32_t Populate(void*, void*, const void* hint, void* frame)
{
    s_Hint.assign(static_cast<const char*>(hint), s_HintSize);
    const Frame told = FillBytes<Frame>();
    memcpy(frame, &told, sizeof told);
    return 0;
}
int32_t Succeed()
{
    return 0;
}

// The numbers all differ, so a hint with two of them swapped or shifted can't match. The changes
// field is left for the caller, who needs it only for the expected bytes.
XRDisplayFrameSettings MakeSettings()
{
    XRDisplayFrameSettings settings;
    settings.textureLayout = 1;
    settings.viewport = Rectf(0.1F, 0.2F, 0.3F, 0.4F);
    settings.zNear = 5;
    settings.zFar = 6;
    settings.isSRGB = true;
    settings.renderTargetScale = 7;
    settings.reprojectionMode = 8;
    settings.focusPlanePoint = {9, 10, 11};
    settings.focusPlaneNormal = {12, 13, 14};
    settings.focusPlaneVelocity = {15, 16, 17};
    return settings;
}

template <class Frame>
void ExpectFrameOf(int version, size_t hintSize)
{
    SCOPED_TRACE(version);
    s_HintSize = hintSize;
    Provider provider = {};
    std::fill_n(provider.callbacks, 7, reinterpret_cast<void*>(&Succeed));
    // Populating a frame is callback 1 up to version 2 and callback 2 from version 3 on. The other
    // slots hold Succeed, so none is null.
    provider.callbacks[version < 3 ? 1 : 2] = reinterpret_cast<void*>(&Populate<Frame>);
    XRDisplaySubsystem display;
    ASSERT_EQ(GetVersion(version).registerGraphicsProvider(display.GetHandle(), &provider), 0);
    display.frameLoop.settings = MakeSettings();
    display.frameLoop.Start();
    GlobalCallbacks::Get().frameStarted.Invoke();
    // Below version 5 the first start yields an empty frame. What the plug-in tells turns up only
    // after a present and another start, whereas later versions deliver it at once.
    if (version < 5) // when the frame before was shown
    {
        EXPECT_EQ(display.frameLoop.GetFrame().next.renderPassCount, 0);
        GlobalCallbacks::Get().framePresented.Invoke();
        GlobalCallbacks::Get().frameStarted.Invoke();
    }
    ExpectSame(FillBytes<Frame>(), display.frameLoop.GetFrame().next);
    // Versions 1 and 2 are the ones that must switch this on.
    EXPECT_EQ(display.useParentTransformForPoses, version < 3);
    display.frameLoop.Stop();
}
} // namespace

TEST_F(OlderXRDisplayInterfacesTest, FramesOfAllVersionsAreUnderstood)
{
    XRDisplayFrameSettings settings = MakeSettings();
    // Compared with default settings, as for a display that has had no frame yet.
    settings.changes = settings.GetChanges({});
    const std::string now(reinterpret_cast<const char*>(&settings), sizeof settings);

    ExpectFrameOf<FrameV5<PassV8>>(8, 88);
    // Bytes 80 to 87 of today's settings are unknown to versions 5 to 8, so what follows them
    // moves up: 80 bytes plus those from 88 on make 88.
    EXPECT_EQ(s_Hint, now.substr(0, 80) + now.substr(88));
    ExpectFrameOf<FrameV5<PassV5<EyeV5>>>(7, 88);
    EXPECT_EQ(s_Hint, now.substr(0, 80) + now.substr(88));
    ExpectFrameOf<FrameV5<PassV5<EyeV5>>>(6, 88);
    EXPECT_EQ(s_Hint, now.substr(0, 80) + now.substr(88));
    ExpectFrameOf<FrameV5<PassV5<EyeV5>>>(5, 88);
    EXPECT_EQ(s_Hint, now.substr(0, 80) + now.substr(88));
    ExpectFrameOf<FrameV4>(4, 84);
    // Version 4 ends four bytes earlier, so just bytes 88 to 91 follow the first 80.
    EXPECT_EQ(s_Hint, now.substr(0, 80) + now.substr(88, 4));

    ExpectFrameOf<FrameV4>(3, 1592);
    // Version 3 gets a large, mostly zero block. Bytes 0 to 29 and 32 to 35 match today's
    // settings, bytes 30 and 31 stay zero, and byte 1584 carries the three lowest change bits.
    std::string old(1592, '\0');
    old.replace(0, 30, now, 0, 30);
    old.replace(32, 4, now, 32, 4);
    old[1584] = char(settings.changes & 7);
    EXPECT_EQ(s_Hint, old);
    for (const int version : {2, 1})
    {
        SCOPED_TRACE(version);
        ExpectFrameOf<FrameV4>(version, 1584);
        // Versions 1 and 2 get 32 known bytes and 1552 zeros, 1584 in all. The value at byte 32 is
        // not told to them, and the change bits would lie just past the end.
        EXPECT_EQ(s_Hint, old.substr(0, 32) + std::string(1552, '\0'));
    }
}

TEST_F(OlderXRDisplayInterfacesTest, StatesOfAllVersionsAreUnderstood)
{
    // Registers a provider with callback 0 alone and returns what the loop made of its record. The
    // capabilities are copied before Stop, so stopping can't affect the result.
    const auto start = [](int version, auto function)
    {
        Provider provider = {};
        provider.callbacks[0] = reinterpret_cast<void*>(+function);
        XRDisplaySubsystem display;
        GetVersion(version).registerGraphicsProvider(display.GetHandle(), &provider);
        display.frameLoop.Start();
        const XRRenderingCapabilities found = display.frameLoop.GetFrame().capabilities;
        display.frameLoop.Stop();
        return std::pair(found.supportedTextureLayouts, found.handlesPresent);
    };
    EXPECT_EQ(start(6,
                    [](void*, void*, uint32_t* record)
                    {
                        record[0] = 7;
                        reinterpret_cast<uint8_t*>(record)[5] = 1;
                        return 0;
                    }),
              std::pair(7U, true));
    const auto startV5 = [](void*, void*, uint8_t* record)
    {
        record[0] = 1;
        record[2] = 1;
        return 0;
    };
    EXPECT_EQ(start(5, startV5), std::pair(4U, true));
    // The callback sets byte 8 and nothing else, yet layouts 5 and present handles are expected.
    EXPECT_EQ(start(4,
                    [](void*, void*, uint8_t* record)
                    {
                        record[8] = 1;
                        return 0;
                    }),
              std::pair(5U, true));

    // What the window shows
    const auto fill = [](int version, auto function)
    {
        Provider provider = {};
        provider.callbacks[1] = reinterpret_cast<void*>(+function);
        XRDisplaySubsystem display;
        GetVersion(version).registerProvider(display.GetHandle(), &provider);
        XRMirrorTargetDesc target = {};
        const XRMirrorRequest request = {&target, -3};
        XRMirrorBlitDesc desc = {};
        const XRDisplayProviderCallbacks& current = display.frameLoop.GetProvider();
        const int32_t result = current.FillMirrorViewBlitDesc(display.GetHandle(), current.userData, &request, &desc);
        return std::pair(result, desc);
    };
    struct BlitDescV8
    {
        uint8_t flags[4];
        int32_t count;
        uint8_t blits[6][40];
    };
    const auto fillV8 = [](void*, void*, const XRMirrorRequest* request, BlitDescV8* desc)
    {
        *desc = FillBytes<BlitDescV8>();
        return request->mode;
    };
    const auto [result, desc] = fill(8, fillV8);
    EXPECT_EQ(result, -3);
    const auto told = FillBytes<BlitDescV8>();
    // The count is made of bytes 4 to 7, or 0x07060504 on a little-endian machine, far more than
    // six. It must come through unchanged, while all six blits are still copied.
    EXPECT_EQ(desc.blitCount, told.count);
    for (int i = 0; i < 6; ++i)
    {
        EXPECT_EQ(memcmp(&desc.blits[i], told.blits[i], sizeof told.blits[i]), 0);
        // No pattern byte inside the blits is zero, so this field lies outside the 40 old bytes
        // and has to be cleared separately.
        EXPECT_EQ(desc.blits[i].reserved, 0U);
    }
    // Version 5 takes the target and mode as separate arguments instead of a request. A target
    // lost on the way would give 0 instead of -3.
    const auto fillV5 = [](void*, void*, uint64_t target, int32_t mode, BlitDescV8*) { return target ? mode : 0; };
    EXPECT_EQ(fill(5, fillV5).first, -3);
    // A result of -3 here would mean that version 4's callback 1 had been called as if it filled a
    // blit description.
    EXPECT_EQ(fill(4, fillV8).first, 1) << "it was another function";
}

TEST_F(OlderXRDisplayInterfacesTest, TexturesAreDescribedAsEachVersionKnowsThem)
{
    struct DescV6
    {
        uint32_t format;
        uint64_t color;
        uint32_t depthFormat;
        uint64_t depth;
        uint32_t others[4];
    };
    XRDisplaySubsystem display;
    void* const handle = display.GetHandle();
    const auto create = [&](auto& table, const auto& desc)
    {
        uint32_t id = 0;
        EXPECT_EQ(table.createTexture(handle, &desc, &id), 0);
        // Creating a texture returns an id, and the request is then processed here so that the
        // queries below find a finished texture.
        display.textures.ProcessTextureRequests();
        return id;
    };
    const Table& first = GetVersion(1);
    const Table& seventh = GetVersion(7);
    const XRDisplayPluginSDK& current = GetXRDisplayPluginSDK();
    // Asks for one texture through three tables, since the format has different numbers today, in
    // version 7 and in the oldest layout. The 99 makes sure that the old query really writes the
    // format.
    const auto expect = [&](uint32_t id, uint32_t now, uint32_t inV7, uint32_t inV6)
    {
        QuarnXRRenderTextureDesc desc = {};
        EXPECT_EQ(current.QueryTextureDesc(handle, id, &desc), kSubsystemSuccess);
        EXPECT_EQ(desc.colorFormat, now);
        EXPECT_EQ(seventh.queryTexture(handle, id, &desc), 0);
        EXPECT_EQ(desc.colorFormat, inV7);
        DescV6 old = {.format = 99};
        EXPECT_EQ(first.queryTexture(handle, id, &old), 0);
        EXPECT_EQ(old.format, inV6);
        EXPECT_EQ(old.others[0], 16U);
        return old;
    };
    testing::internal::CaptureStdout();
    const uint32_t plain = create(first, DescV6{.format = 1, .others = {16, 16, 1, 0x10}});
    expect(plain, kXRFormatBgra8, 1, 1);
    const uint32_t shared =
        create(first, DescV6{.format = 3, .color = plain, .depthFormat = 2, .depth = plain, .others = {16, 16, 1, 0}});
    const DescV6 old = expect(shared, kXRFormatShareReference, 3, 3);
    // The old fields have 64 bits but ids have 32, so the lower half is compared.
    EXPECT_EQ(uint32_t(old.color), plain);
    EXPECT_EQ(uint32_t(old.depth), plain);
    // No color is 4 in the old numbering and 5 in version 7. Passing the number on untranslated
    // would turn it into another format.
    expect(create(first, DescV6{.format = 4, .depthFormat = 1, .others = {16, 16, 1, 0}}), kXRFormatNone, 5, 4);
    EXPECT_EQ(testing::internal::GetCapturedStdout().find("Invalid"), std::string::npos);

    testing::internal::CaptureStdout();
    // An unknown format still creates a texture: 9 is reported as invalid and becomes Rgba8, which
    // both older numberings call 0. The output is captured anew so that this message can't be
    // mistaken for one from the valid formats above.
    expect(create(first, DescV6{.format = 9, .others = {16, 16, 1, 0}}), kXRFormatRgba8, 0, 0);
    EXPECT_NE(testing::internal::GetCapturedStdout().find(
                  "Display Provider: CreateTexture|Invalid QuarnXRRenderTextureFormat"),
              std::string::npos);
    QuarnXRRenderTextureDesc desc = {.colorFormat = kXRFormatRgbaHalf, .width = 16, .height = 16};
    uint32_t half = 0;
    EXPECT_EQ(current.CreateTexture(handle, &desc, &half), kSubsystemSuccess);
    display.textures.ProcessTextureRequests();
    // Older versions have no number for this format, so they are told the same 5 and 4 as for no
    // color.
    expect(half, kXRFormatRgbaHalf, 5, 4);

    // Success is 0 in these tables, so 1 is the expected failure for id 0 and for an id that was
    // never given out.
    EXPECT_EQ(first.destroyTexture(handle, 0), 1);
    EXPECT_EQ(first.queryTexture(handle, 99999, &desc), 1);
    display.textures.DestroyAllTextures();
    EXPECT_EQ(display.textures.GetRenderTexture(plain), nullptr);
}
