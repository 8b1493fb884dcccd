// A headset as games bring it along. Its eyes are 0.6 apart, and each frame stands a little higher than the one before,
// until it begins below again.

#include "Modules/XR/Display/Tests/Plugins/TwoEyes.h"

#include <cstring>

namespace
{
// The engine's table is read by position. Only the two functions that take an id as two 64-bit
// halves are called here; the untyped pointers before them keep those two at their offsets.
struct EngineInterfaces
{
    void* getInterface;
    void* registerInterface;
    void* (*getInterfaceByHalves)(uint64_t high, uint64_t low);
    void (*registerInterfaceByHalves)(uint64_t high, uint64_t low, void* interface);
};

struct LifecycleProvider
{
    void* userData;
    int32_t (*callbacks[4])(void* handle, void* userData);
};

struct TextureDesc
{
    uint64_t colorFormat;
    void* colorTexture;
    uint64_t colorReference;
    uint64_t depthFormat;
    void* depthTexture;
    uint64_t depthReference;
    uint64_t shadingRate[3];
    uint32_t width, height, length, flags;
};

struct Eye
{
    float position[3], rotation[4];
    uint32_t projectionKind;
    float tangents[4], unused[12];
    uint32_t mesh, slice;
    float viewport[4];
};

struct Pass
{
    uint32_t texture, secondTexture, valueA, padding;
    uint64_t valueB;
    Eye eyes[2];
    int32_t eyeCount;
    uint32_t cullingPass;
};

struct CullingPass
{
    float position[3], rotation[4];
    uint32_t projectionKind;
    float tangents[4], unused[12];
    float separation;
};

// passCount tells how many passes are in use, and each of these names by index the culling pass it
// goes with, so two passes can share one.
struct Frame
{
    Pass passes[4];
    CullingPass cullingPasses[4];
    int32_t passCount, mirrorMode;
};

struct Hints
{
    uint32_t textureLayout;
    float viewport[4];
    uint32_t others[17];
    uint64_t changes;
};

struct Blit
{
    uint32_t texture, slice;
    float source[4], destination[4];
    uint64_t reserved;
};

struct BlitDesc
{
    uint8_t hasNative, invalidates;
    int32_t count;
    Blit blits[6];
};

struct DisplayInterface
{
    uint8_t (*registerLifecycle)(const char* plugin, const char* id, const LifecycleProvider* provider);
    uint8_t (*registerProvider)(void* handle, void* const* provider);
    uint8_t (*registerGraphicsProvider)(void* handle, void* const* provider);
    uint8_t (*createTexture)(void* handle, const TextureDesc* desc, uint32_t* id);
    void* others[3];
    uint8_t (*createMesh)(void* handle, uint32_t vertexCount, uint32_t indexCount, uint32_t* id);
    void* destroyMesh;
    uint8_t (*setMesh)(void* handle, uint32_t id, const float* vertices, uint32_t vertexCount, const uint32_t* indices,
                       uint32_t indexCount);
};

constexpr float kHalfSeparation = 0.3F;

DisplayInterface* s_Engine;
// Tests read and write this very object through the interface that QuarnPluginLoad registers. It
// outlives single displays, and Initialize leaves it alone, so counts and wishes stay until a test
// overwrites them.
TwoEyesControl s_Control = {.supportedLayouts = 5};
uint32_t s_Textures[2]; // the second is the first when the eyes share it
uint32_t s_Mesh;
uint32_t s_Layout;

// Sharing wins over the wished layout: with sharesTexture there is one texture of 128 by 64
// (s_Layout 2). Otherwise a wish of 1 gives one texture of 64 by 64 with two slices, and other
// wishes give two textures (s_Layout 4).
void MakeTextures(void* handle, uint32_t layout)
{
    s_Layout = s_Control.sharesTexture ? 2 : layout == 1 ? 1 : 4;
    TextureDesc desc = {};
    desc.width = s_Control.sharesTexture ? 128 : 64;
    desc.height = 64;
    desc.flags = 2; // as many samples as the player's other pictures have
    desc.colorTexture = s_Control.nativeTexture;
    desc.length = s_Layout == 1 ? 2 : 1;
    s_Engine->createTexture(handle, &desc, &s_Textures[0]);
    // Equal ids are how Populate knows that one pass is enough; only layout 4 replaces the second.
    s_Textures[1] = s_Textures[0];
    // The test's own texture is for the left eye alone; left in the description, it would be
    // handed over for the right eye too.
    desc.colorTexture = nullptr;
    if (s_Layout == 4)
        s_Engine->createTexture(handle, &desc, &s_Textures[1]);
}

template <class View>
void Look(View& view, float x)
{
    constexpr float kTangents[4] = {-1, 1, 1, -1};
    view.position[0] = x;
    // Populate counts before it looks, so frame 1 stands at 0.001, frame 99 at 0.099 and frame 100
    // at 0 again. Tests can tell from the height which frame was drawn.
    view.position[1] = float(s_Control.frames % 100) * 0.001F;
    view.rotation[3] = 1;
    view.projectionKind = 0;
    memcpy(view.tangents, kTangents, sizeof kTangents);
}

int32_t Populate(void* handle, void*, const Hints* hints, Frame* frame)
{
    ++s_Control.frames;
    s_Control.textureLayout = hints->textureLayout;
    s_Control.viewportWidth = hints->viewport[2];
    s_Control.changes = hints->changes;
    // The textures wait for the first frame because the wished layout comes with the hints. Later
    // frames keep them, even if the wish changes.
    if (s_Textures[0] == 0)
        MakeTextures(handle, hints->textureLayout);
    memset(frame, 0, sizeof *frame);
    const bool isOnePass = s_Textures[0] == s_Textures[1];
    frame->passCount = isOnePass ? 1 : 2;
    frame->mirrorMode = -3;
    for (int eye = 0; eye < 2; ++eye)
    {
        Pass& pass = frame->passes[isOnePass ? 0 : eye];
        pass.texture = s_Textures[eye];
        pass.valueA = uint32_t(s_Control.frames);
        // Drawn together, the eyes are eyes[0] and eyes[1] of pass 0; drawn apart, each is eyes[0]
        // of its own pass.
        Eye& view = pass.eyes[isOnePass ? eye : 0];
        Look(view, eye == 0 ? -kHalfSeparation : kHalfSeparation);
        view.mesh = s_Mesh;
        view.slice = s_Layout == 1 ? uint32_t(eye) : 0;
        const float width = hints->viewport[2];
        // In a shared picture the right eye begins at x 0.5 whatever the scale: a hinted width of
        // 1 gives it a width of 0.5, and a hinted width of 0.5 gives it 0.25.
        const float viewport[4] = {s_Control.sharesTexture ? float(eye) / 2 : 0, 0,
                                   s_Control.sharesTexture ? width / 2 : width, hints->viewport[3]};
        memcpy(view.viewport, viewport, sizeof viewport);
        pass.eyeCount = isOnePass ? 2 : 1;
        pass.cullingPass = isOnePass || s_Control.keepsOneCullingPass ? 0 : uint32_t(eye);
        Look(frame->cullingPasses[eye], 0);
        // The views open 45 degrees to each side, so one that begins 0.3 further back has spread
        // by 0.3 to each side where the eyes stand, and its outer edges run along theirs.
        frame->cullingPasses[eye].position[2] = -kHalfSeparation; // from there all is seen that an eye sees
        frame->cullingPasses[eye].separation = 2 * kHalfSeparation;
    }
    return s_Control.result;
}

/// The left eye's picture on the left
int32_t FillMirrorView(void*, void*, const void*, BlitDesc* desc)
{
    desc->count = 2;
    for (int eye = 0; eye < 2; ++eye)
    {
        const float half = float(eye) / 2;
        // As x, y, width and height, the right eye's source is 0.5, 0, 0.5, 1 in a shared texture
        // and 0, 0, 1, 1 in one of its own.
        const float source[4] = {s_Control.sharesTexture ? half : 0, 0, s_Control.sharesTexture ? 0.5F : 1, 1};
        const float destination[4] = {half, 0, 0.5F, 1};
        desc->blits[eye].texture = s_Textures[eye];
        desc->blits[eye].slice = s_Layout == 1 ? uint32_t(eye) : 0;
        memcpy(desc->blits[eye].source, source, sizeof source);
        memcpy(desc->blits[eye].destination, destination, sizeof destination);
    }
    return 0;
}

int32_t Poll(void*, void*, uint8_t* state)
{
    state[0] = s_Control.isFocusLost;
    return 0;
}

int32_t Start(void*, void*, uint32_t* capabilities)
{
    ++s_Control.starts;
    capabilities[0] = s_Control.supportedLayouts;
    return 0;
}

int32_t Count(int32_t& calls)
{
    ++calls;
    return 0;
}

int32_t Initialize(void* handle, void*)
{
    // The ids are left over from an earlier display; 0 makes the first frame of this one create
    // its textures anew.
    s_Textures[0] = 0;
    void* const provider[] = {nullptr, reinterpret_cast<void*>(&Poll), reinterpret_cast<void*>(&FillMirrorView)};
    int32_t (*const submit)(void*, void*) = [](void*, void*) { return Count(s_Control.submits); };
    int32_t (*const stop)(void*, void*) = [](void*, void*) { return Count(s_Control.stops); };
    void* const graphicsProvider[] = {nullptr,
                                      reinterpret_cast<void*>(&Start),
                                      reinterpret_cast<void*>(submit),
                                      reinterpret_cast<void*>(&Populate),
                                      nullptr,
                                      nullptr,
                                      reinterpret_cast<void*>(stop),
                                      nullptr};
    s_Engine->registerProvider(handle, provider);
    s_Engine->registerGraphicsProvider(handle, graphicsProvider);

    // The lenses hide the lower corners.
    constexpr float kCorners[] = {0, 0, 0.25F, 0, 0, 0.25F, 1, 0, 1, 0.25F, 0.75F, 0};
    constexpr uint32_t kIndices[] = {0, 1, 2, 3, 4, 5};
    s_Engine->createMesh(handle, 6, 6, &s_Mesh);
    s_Engine->setMesh(handle, s_Mesh, kCorners, 6, kIndices, 6);
    return 0;
}

int32_t Succeed(void*, void*)
{
    return 0;
}
} // namespace

// Exported under its plain C name so that it can be found in the library. Loading only announces
// the lifecycle, under the names that the tests' manifests use; the functions that draw are
// registered in Initialize, once there is a handle for them.
extern "C" __attribute__((visibility("default"))) void QuarnPluginLoad(const EngineInterfaces* engine)
{
    s_Engine = static_cast<DisplayInterface*>(engine->getInterfaceByHalves(0xE0F8D3B3DECC4AE3, 0xABB9EAEF54315FC4));
    engine->registerInterfaceByHalves(0x2EE5, 1, &s_Control);
    const LifecycleProvider provider = {nullptr, {&Initialize, &Succeed, &Succeed, &Succeed}};
    s_Engine->registerLifecycle("TwoEyes", "headset", &provider);
}
