/*
 * Calls the engine's graphics functions directly by their internal names and checks results,
 * limits and exceptions. Each static method is a check of its own for one area: buffers, culling
 * groups, settings, formats or the device. Buffers and culling groups go through a small holder
 * whose native address the check fills in itself after the init call. The expected values fit a
 * null graphics device. The settings checks change engine-wide state and do not put it back.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Script.h"

// What scripts may rely on when they ask for buffers and formats, and set how the game is rendered.

using namespace QuarnEngine;

namespace
{
/// The base of classes whose objects hold the address of something native.
struct NativeHolder : System::Object
{
    // The internal calls get the holder and find the native object through this address. It stays
    // null until a check stores the result of an init call here.
    void* native = nullptr;
};
const auto s_NativeHolder = Class<NativeHolder>("Game.NativeHolder");

void CheckGraphicsBuffers()
{
    static InternalCall<void*(int32_t, int32_t, int32_t, int32_t)> s_Init("QuarnEngine.GraphicsBuffer::InitBuffer");
    static InternalCall<void*(int32_t, int32_t, int32_t, int32_t)> s_InitCompute(
        "QuarnEngine.ComputeBuffer::InitBuffer");
    static InternalCall<void(NativeHolder*)> s_Destroy("QuarnEngine.GraphicsBuffer::DestroyBuffer");
    static InternalCall<bool(NativeHolder*)> s_IsValid("QuarnEngine.GraphicsBuffer::IsValidBuffer");
    static InternalCall<int32_t(NativeHolder*)> s_GetTarget("QuarnEngine.GraphicsBuffer::get_target");
    static InternalCall<void(NativeHolder*, Array<int32_t>*, int32_t, int32_t, int32_t, int32_t)> s_SetData(
        "QuarnEngine.GraphicsBuffer::InternalSetData");
    static InternalCall<void(NativeHolder*, Array<int32_t>*, int32_t, int32_t, int32_t, int32_t)> s_GetData(
        "QuarnEngine.GraphicsBuffer::InternalGetData");

    auto* buffer = New<NativeHolder>();
    // A holder without a native object makes get_target throw, whereas destroying it is allowed
    // and does nothing.
    ExpectThrows<System::ArgumentNullException>([&] { s_GetTarget(buffer); });
    s_Destroy(buffer);

    constexpr int32_t kVertex = 1, kStructured = 16;
    auto* numbers = Array<int32_t>::New({1, 2, 3, 4, 5, 6});
    // Four elements of 8 bytes make 32 bytes, room for eight numbers of 4 bytes.
    buffer->native = s_Init(kVertex, 0, 4, 8);
    Expect(s_IsValid(buffer));
    // The arguments are the start in the array, the start in the buffer, the count and the size of
    // one item. Four numbers from index 2 go to places 2 to 5 of the buffer, which are bytes 8 to
    // 23.
    s_SetData(buffer, numbers, 2, 2, 4, 4); // 3 to 6 into the second and third element
    auto* read = Array<int32_t>::New({0, 0, 0, 0});
    // Reads places 4 and 5 of the buffer, where 5 and 6 were written, into indices 1 and 2. The
    // zeros around them show that nothing else in the array is touched.
    s_GetData(buffer, read, 1, 4, 2, 4);
    Expect((*read)[0] == 0 && (*read)[1] == 5 && (*read)[2] == 6 && (*read)[3] == 0);
    // Each row is start, count and item size, against 32 bytes in elements of 8. In turn: a start
    // at byte 4, within an element; 12 bytes, not whole elements; bytes 24 to 40, past the end; a
    // negative start; a negative count; 3 bytes, less than an element; and items of no size.
    constexpr int32_t kRefused[][3] = {{1, 2, 4}, {0, 3, 4}, {6, 4, 4}, {-2, 2, 4}, {0, -2, 4}, {0, 1, 3}, {0, 1, 0}};
    for (const auto& [start, count, elementSize] : kRefused)
        ExpectThrows<System::ArgumentException>([&] { s_SetData(buffer, numbers, 0, start, count, elementSize); });
    s_Destroy(buffer);

    // The device has no compute shaders.
    buffer->native = s_InitCompute(4, 4, 0, 0);
    // The buffer is not valid, yet init returns an object: with a null address get_target would
    // throw, as above. It still knows its target, and setting data on it must not throw.
    Expect(!s_IsValid(buffer) && s_GetTarget(buffer) == kStructured);
    s_SetData(buffer, numbers, 0, 0, 4, 4);
    s_Destroy(buffer);
}

void CheckCullingGroups()
{
#define GROUP "QuarnEngine.CullingGroup::"
    static InternalCall<void*(NativeHolder*)> s_Init(GROUP "Init");
    static InternalCall<void(NativeHolder*)> s_Dispose(GROUP "DisposeInternal");
    static InternalCall<void(NativeHolder*, Array<Vector4>*)> s_SetSpheres(GROUP "SetBoundingSpheres");
    static InternalCall<void(NativeHolder*, int32_t)> s_SetCount(GROUP "SetBoundingSphereCount");
    static InternalCall<void(NativeHolder*, int32_t)> s_Erase(GROUP "EraseSwapBack");
    static InternalCall<int32_t(NativeHolder*, bool, int32_t, int32_t, Array<int32_t>*, int32_t)> s_Query(
        GROUP "QueryIndices");
    static InternalCall<bool(NativeHolder*, int32_t)> s_IsVisible(GROUP "IsVisible");
    static InternalCall<void(NativeHolder*, Array<float>*)> s_SetDistances(GROUP "SetBoundingDistances");

    auto* group = New<NativeHolder>();
    // Unlike a buffer, a culling group that was never made cannot be disposed of without an
    // exception.
    ExpectThrows<System::ArgumentNullException>([&] { s_Dispose(group); });
    group->native = s_Init(group);
    // Each sphere's x is its index plus one, so a moved sphere can be recognized.
    auto* spheres = Array<Vector4>::New({{1, 0, 0, 1}, {2, 0, 0, 1}, {3, 0, 0, 1}, {4, 0, 0, 1}});
    s_SetSpheres(group, spheres);
    // The count is held to the array's length of 4. The checks below depend on it, as they expect
    // three spheres after one is erased.
    s_SetCount(group, 5); // more than there are
    // The last sphere takes the place of the erased one in the script's own array, so index 1 now
    // has x = 4 and the count drops to 3.
    s_Erase(group, 1);
    // Index 3 is now past the count, so this erases nothing and throws nothing.
    s_Erase(group, 3);
    Expect((*spheres)[1].x == 4);

    constexpr int32_t kIgnoreAll = 3;
    auto* found = Array<int32_t>::New({-1, -1});
    // Without an array for results the query just counts: all three remaining spheres are
    // invisible and none is visible.
    Expect(s_Query(group, false, 0, 0, nullptr, 0) == 3 && s_Query(group, true, 0, 0, nullptr, 0) == 0);
    // With both conditions ignored, the visibility and the distance 9 do not matter. Starting at
    // index 2 of 3 leaves one match, and the second slot keeps its -1.
    Expect(s_Query(group, true, 9, kIgnoreAll, found, 2) == 1 && (*found)[0] == 2 && (*found)[1] == -1);
    ExpectThrows<System::IndexOutOfRangeException>([&] { s_Query(group, true, 0, 0, found, -1); });
    Expect(!s_IsVisible(group, 2));
    // Index 3 still exists in the array but lies beyond the count of 3, and the count decides.
    ExpectThrows<System::IndexOutOfRangeException>([&] { s_IsVisible(group, 3); });
    // Distances that do not ascend are accepted without an exception.
    s_SetDistances(group, Array<float>::New({2, 1}));
    s_Dispose(group);
#undef GROUP
}

/// Stands for the settings of a render pipeline.
struct PipelineAsset : ScriptableObject
{
};
const auto s_PipelineAsset = Class<PipelineAsset, ScriptableObject>("Game.PipelineAsset");

void CheckGraphicsSettings()
{
#define SETTINGS "QuarnEngine.Rendering.GraphicsSettings::"
    static InternalCall<void(int32_t, int32_t)> s_SetShaderMode(SETTINGS "SetShaderMode");
    static InternalCall<int32_t(int32_t)> s_GetShaderMode(SETTINGS "GetShaderMode");
    constexpr int32_t kDeferredShading = 0, kUnknown = 2, kMotionVectors = 5;
    // The mode is set for type 2, then read for types 0 and 5, which must give 2 and 1.
    s_SetShaderMode(kUnknown, 2);
    Expect(s_GetShaderMode(kDeferredShading) == 2 && s_GetShaderMode(kMotionVectors) == 1);

    static InternalCall<void(const Vector3*)> s_SetAxis(SETTINGS "set_transparencySortAxis_Injected");
    static InternalCall<void(Vector3*)> s_GetAxis(SETTINGS "get_transparencySortAxis_Injected");
    Vector3 axis = {0, 1, 0};
    s_SetAxis(&axis);
    // Cleared so that the comparison can only succeed if the getter writes the axis.
    axis = {};
    s_GetAxis(&axis);
    Expect(axis == Vector3{0, 1, 0});

    // The level's own pipeline goes first.
    static InternalCall<Object*()> s_GetCurrent(SETTINGS "get_INTERNAL_currentRenderPipeline");
    static InternalCall<void(Object*)> s_SetDefault(SETTINGS "set_INTERNAL_defaultRenderPipeline");
    static InternalCall<void(Object*)> s_SetOfLevel("QuarnEngine.QualitySettings::set_INTERNAL_renderPipeline");
    static InternalCall<Array<Object*>*()> s_GetAll(SETTINGS "GetAllConfiguredRenderPipelines");
    auto* simple = ScriptableObject::CreateInstance<PipelineAsset>();
    auto* rich = ScriptableObject::CreateInstance<PipelineAsset>();
    // While the level has no pipeline, the default one is current. Once the level has its own,
    // that one is current, and the list of configured pipelines holds both.
    s_SetDefault(simple);
    Expect(s_GetCurrent() == simple);
    s_SetOfLevel(rich);
    Expect(s_GetCurrent() == rich && s_GetAll()->Length() == 2);

    static InternalCall<void(String*, Object*)> s_Register(SETTINGS "RegisterRenderPipeline");
    static InternalCall<Object*(String*)> s_GetSettings(SETTINGS "GetSettingsForRenderPipeline");
    s_Register(String::New("Rich"), simple);
    // Registering null under a known name does not remove what is there. Names are case-sensitive,
    // so "rich" finds nothing.
    s_Register(String::New("Rich"), nullptr);
    Expect(s_GetSettings(String::New("Rich")) == simple && !s_GetSettings(String::New("rich")));
#undef SETTINGS

    static InternalCall<int32_t(String*)> s_GetPropertyID("QuarnEngine.Shader::PropertyToID");
    // Separate string objects with the same text must give the same ID, so it depends on the text
    // and not on the object.
    const int32_t color = s_GetPropertyID(String::New("_LampColor"));
    Expect(color == s_GetPropertyID(String::New("_LampColor")) && color != s_GetPropertyID(String::New("_LampSize")));
    Expect(s_GetPropertyID(nullptr) == -1);
}

void CheckGraphicsFormats()
{
#define FORMATS "QuarnEngine.Experimental.Rendering.GraphicsFormatUtility::"
    static InternalCall<int32_t(int32_t, bool)> s_FromTexture(FORMATS "GetGraphicsFormat_Native_TextureFormat");
    static InternalCall<int32_t(int32_t)> s_ToTexture(FORMATS "GetTextureFormat_Native_GraphicsFormat");
    static InternalCall<int32_t(int32_t)> s_GetDepthBits(FORMATS "GetDepthBits");
    static InternalCall<bool(int32_t)> s_IsSRGB(FORMATS "IsSRGBFormat");
    static InternalCall<bool(int32_t)> s_IsCrunched(FORMATS "IsCrunchFormat");
    static InternalCall<int64_t(int32_t, int32_t, int32_t, int32_t)> s_GetSize(FORMATS "ComputeMipChainSize_Native_2D");
#undef FORMATS
    // Texture formats and graphics formats are numbered separately: kRGBA32 belongs to the first,
    // the others to the second.
    constexpr int32_t kRGBA32 = 4, kRGBA8 = 8, kRGB32Float = 51, kD16S8 = 151;
    Expect(s_FromTexture(kRGBA32, true) == kRGBA8); // the project knows no sRGB
    // A graphics format with no matching texture format gives 0.
    Expect(s_ToTexture(kRGBA8) == kRGBA32 && s_ToTexture(kRGB32Float) == 0);
    // Numbers outside the known formats, above or below, have no depth bits instead of failing.
    Expect(s_GetDepthBits(kD16S8) == 16 && s_GetDepthBits(152) == 0 && s_GetDepthBits(-1) == 0);
    // The 4 here is a graphics format, unlike kRGBA32, which has the same number.
    Expect(s_IsSRGB(4) && !s_IsSRGB(kRGBA8) && s_IsCrunched(65) && !s_IsCrunched(30));
    // The -1 asks for the full chain: 4 x 2, 2 x 1 and 1 x 1 pixels are 8 + 2 + 1 = 11, at 4 bytes
    // each 44. A texture without width takes no bytes.
    Expect(s_GetSize(4, 2, kRGBA8, -1) == (8 + 2 + 1) * 4 && s_GetSize(0, 64, kRGBA8, -1) == 0);

    static InternalCall<int32_t(int32_t)> s_GetPrimaries("QuarnEngine.ColorGamutUtility::GetColorPrimaries");
    // Unknown gamuts give -1, whether the number is too high or negative.
    Expect(s_GetPrimaries(3) == 2 && s_GetPrimaries(6) == -1 && s_GetPrimaries(-1) == -1);
}

void CheckGraphicsDevice()
{
    static InternalCall<String*()> s_GetName("QuarnEngine.SystemInfo::GetGraphicsDeviceName");
    static InternalCall<int32_t()> s_GetMaxTextureSize("QuarnEngine.SystemInfo::GetMaxTextureSize");
    static InternalCall<int32_t()> s_GetShaderLevel("QuarnEngine.SystemInfo::GetGraphicsShaderLevel");
    static InternalCall<bool(int32_t)> s_HasRenderTexture("QuarnEngine.SystemInfo::HasRenderTextureNative");
    static InternalCall<bool(int32_t)> s_HasBlending(
        "QuarnEngine.SystemInfo::SupportsBlendingOnRenderTextureFormatNative");
    static InternalCall<int32_t(const int32_t*)> s_GetSamples(
        "QuarnEngine.SystemInfo::GetRenderTextureSupportedMSAASampleCount_Injected");
    static InternalCall<float(int32_t)> s_GetPaperWhite("QuarnEngine.HDROutputSettings::GetPaperWhiteNits");

    Expect(s_GetName()->Utf8() == "Null Device" && s_GetMaxTextureSize() == 4096 && s_GetShaderLevel() == 30);
    constexpr int32_t kDepth = 1, kNoFormat = 99;
    // A format can be good for rendering without being good for blending, and an unknown number is
    // simply not supported.
    Expect(s_HasRenderTexture(kDepth) && !s_HasBlending(kDepth) && !s_HasRenderTexture(kNoFormat));

    constexpr int32_t kRGBA8 = 8, k2D = 2, k3D = 3;
    // The call reads a texture description as plain integers, so positions matter: the format is
    // at index 5 and the dimension at index 8. Those not listed are zero.
    int32_t texture[13] = {64, 64, 64, 1, 1, kRGBA8, 0, 0, k2D};
    Expect(s_GetSamples(texture) == 4); // the test's device has no more
    // Only the dimension changes, so the drop from 4 samples to 1 comes from the texture being 3D.
    texture[8] = k3D;
    Expect(s_GetSamples(texture) == 1);

    ExpectThrows<System::InvalidOperationException>([] { s_GetPaperWhite(0); });

    static InternalCall<int32_t()> s_GetQueuedFrames("QuarnEngine.QualitySettings::get_maxQueuedFrames");
    static InternalCall<void(int32_t)> s_SetQueuedFrames("QuarnEngine.QualitySettings::set_maxQueuedFrames");
    // Pairs of what is set and what is then read: values are held between -1 and 10, so 25 becomes
    // 10, -5 becomes -1 and 3 stays.
    for (const auto& [wanted, stored] : {std::pair{25, 10}, {-5, -1}, {3, 3}})
    {
        s_SetQueuedFrames(wanted);
        Expect(s_GetQueuedFrames() == stored);
    }
    static InternalCall<void(const uint64_t*)> s_SetDebugSettings(
        "QuarnEngineInternal.GraphicsDeviceDebug::set_settings_Injected");
    // Two 32-bit values in one number, 7 in the upper half and 1 in the lower. The call must
    // merely accept them.
    constexpr uint64_t kSettings = 7ULL << 32 | 1;
    s_SetDebugSettings(&kSettings);
}

const auto s_GraphicsCalls = Class<void>("Game.GraphicsCalls")
                                 .StaticMethod("CheckGraphicsBuffers", &CheckGraphicsBuffers)
                                 .StaticMethod("CheckCullingGroups", &CheckCullingGroups)
                                 .StaticMethod("CheckGraphicsSettings", &CheckGraphicsSettings)
                                 .StaticMethod("CheckGraphicsFormats", &CheckGraphicsFormats)
                                 .StaticMethod("CheckGraphicsDevice", &CheckGraphicsDevice);
} // namespace
