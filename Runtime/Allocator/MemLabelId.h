/*
 * Defines the label that each allocation carries, as a small number in a type of its own, so that
 * a plain integer is not taken for one by accident. One macro lists names and numbers, and the
 * constants are generated from it. The memory manager uses a label to find the row that says which
 * allocator serves it, which labels to fall back on and whether threads cache its blocks. The
 * numbers below kBuiltInMemLabelCount are fixed at compile time, and those from there up to
 * kMemLabelCount are left for labels made at run time.
 */
#pragma once

#include <cstdint>

/// Says which part of the engine owns a block of memory. Every allocation names one, and the block is freed under it:
///
///     void* block = AllocateWithLabel(size, 16, kMemTexture);
///     FreeWithLabel(block, kMemTexture);
struct MemLabelId
{
    // Built-in labels use 0 to 165. One of these, kMemInvalidLabel with 159, stands for "no label"
    // in the memory manager: a fallback chain ends there, and a thread label with this value means
    // that there is none.
    int32_t identifier;

    // Two labels are equal when their numbers are. There is no ordering, so code that needs a
    // range, such as IsTemporary, has to compare the identifiers.
    constexpr bool operator==(const MemLabelId&) const = default;
    // True for 0 to 7, from kMemTempLabels to kMemTempJobAsync. The number decides and not the
    // name: kMemAudioTemp (34) and kMemTempOverflow (153) are not temporary.
    // MemoryManager::Deallocate keeps blocks with temporary labels out of the thread caches, so a
    // label that moved across this border would be freed in another way.
    constexpr bool IsTemporary() const { return identifier <= 7; }
};

// The labels in the order of their identifiers. Data and scripts name labels by number: none may move.
// clang-format off
#define ENGINE_MEMORY_LABELS(LABEL) \
    LABEL(TempLabels, 0) \
    LABEL(TempAlloc, 1) \
    LABEL(TempJobAlloc, 2) \
    LABEL(TempJob1Frame, 3) \
    LABEL(TempJob2Frame, 4) \
    LABEL(TempJob4Frame, 5) \
    LABEL(TempBackgroundJobAlloc, 6) \
    LABEL(TempJobAsync, 7) \
    LABEL(RegularLabels, 8) \
    LABEL(Default, 9) \
    LABEL(Permanent, 10) \
    LABEL(Log, 11) \
    LABEL(NewDelete, 12) \
    LABEL(MallocFree, 13) \
    LABEL(Thread, 14) \
    LABEL(PVS, 15) \
    LABEL(Manager, 16) \
    LABEL(DynamicGeometry, 17) \
    LABEL(VertexData, 18) \
    LABEL(ImmediateGeometry, 19) \
    LABEL(Geometry, 20) \
    LABEL(BatchedGeometry, 21) \
    LABEL(Particles, 22) \
    LABEL(VFX, 23) \
    LABEL(Texture, 24) \
    LABEL(Shader, 25) \
    LABEL(Material, 26) \
    LABEL(TextureCache, 27) \
    LABEL(GfxDevice, 28) \
    LABEL(GfxThread, 29) \
    LABEL(Animation, 30) \
    LABEL(Audio, 31) \
    LABEL(AudioData, 32) \
    LABEL(AudioProcessing, 33) \
    LABEL(AudioTemp, 34) \
    LABEL(FMODOther, 35) \
    LABEL(FMODStreamFile, 36) \
    LABEL(FMODStreamDecode, 37) \
    LABEL(FMODSample, 38) \
    LABEL(Font, 39) \
    LABEL(FontEngine, 40) \
    LABEL(Physics, 41) \
    LABEL(Physics2D, 42) \
    LABEL(Serialization, 43) \
    LABEL(Input, 44) \
    LABEL(IO, 45) \
    LABEL(IO2, 46) \
    LABEL(ThreadStack, 47) \
    LABEL(JobScheduler, 48) \
    LABEL(TextAsset, 49) \
    LABEL(GarbageCollector, 50) \
    LABEL(GLib, 51) \
    LABEL(GLibImage, 52) \
    LABEL(Mono, 53) \
    LABEL(MonoCode, 54) \
    LABEL(ScriptingNativeRuntime, 55) \
    LABEL(BaseObject, 56) \
    LABEL(Resource, 57) \
    LABEL(Renderer, 58) \
    LABEL(Transform, 59) \
    LABEL(File, 60) \
    LABEL(Network, 61) \
    LABEL(WebCam, 62) \
    LABEL(Profiler, 63) \
    LABEL(MemoryProfiler, 64) \
    LABEL(MemoryProfilerString, 65) \
    LABEL(Culling, 66) \
    LABEL(Skinning, 67) \
    LABEL(Terrain, 68) \
    LABEL(TerrainPhysics, 69) \
    LABEL(Wind, 70) \
    LABEL(Shadow, 71) \
    LABEL(STL, 72) \
    LABEL(String, 73) \
    LABEL(StaticString, 74) \
    LABEL(DynamicArray, 75) \
    LABEL(HashMap, 76) \
    LABEL(Pair, 77) \
    LABEL(UTF16String, 78) \
    LABEL(Utility, 79) \
    LABEL(Curl, 80) \
    LABEL(PoolAlloc, 81) \
    LABEL(AI, 82) \
    LABEL(TypeTree, 83) \
    LABEL(ScriptManager, 84) \
    LABEL(MonoScriptCache, 85) \
    LABEL(RuntimeInitializeOnLoadManager, 86) \
    LABEL(AncestorCache, 87) \
    LABEL(Sprites, 88) \
    LABEL(SpriteAtlas, 89) \
    LABEL(GI, 90) \
    LABEL(Qnet, 91) \
    LABEL(ClusterRenderer, 92) \
    LABEL(ClusterInput, 93) \
    LABEL(Director, 94) \
    LABEL(GPUMemory, 95) \
    LABEL(CloudService, 96) \
    LABEL(WebRequest, 97) \
    LABEL(VR, 98) \
    LABEL(AR, 99) \
    LABEL(SceneManager, 100) \
    LABEL(Video, 101) \
    LABEL(LazyScriptCache, 102) \
    LABEL(Tilemap, 103) \
    LABEL(Speech, 104) \
    LABEL(SceneLoad, 105) \
    LABEL(ManagedAttributeManager, 106) \
    LABEL(TextureStreaming, 107) \
    LABEL(iOSReplayKit, 108) \
    LABEL(NativeArray, 109) \
    LABEL(ScreenCapture, 110) \
    LABEL(Camera, 111) \
    LABEL(Secure, 112) \
    LABEL(Yoga, 113) \
    LABEL(Image, 114) \
    LABEL(CrashReporter, 115) \
    LABEL(SerializationCache, 116) \
    LABEL(APIUpdating, 117) \
    LABEL(Subsystems, 118) \
    LABEL(VirtualTexturing, 119) \
    LABEL(StaticSafetyDebugInfo, 120) \
    LABEL(Reserved121, 121) \
    LABEL(Stavlex, 122) \
    LABEL(NativePlugin, 123) \
    LABEL(Test, 124) \
    LABEL(EditorGui, 125) \
    LABEL(EditorUtility, 126) \
    LABEL(VersionControl, 127) \
    LABEL(UndoBuffer, 128) \
    LABEL(Undo, 129) \
    LABEL(AssetDatabase, 130) \
    LABEL(AssetUsage, 131) \
    LABEL(StreamingManager, 132) \
    LABEL(PreviewImage, 133) \
    LABEL(AssetImporter, 134) \
    LABEL(RestService, 135) \
    LABEL(EditorGi, 136) \
    LABEL(ProgressiveLightmapper, 137) \
    LABEL(Yaml, 138) \
    LABEL(Reserved139, 139) \
    LABEL(QuarnConnect, 140) \
    LABEL(WebViewCallback, 141) \
    LABEL(Reserved142, 142) \
    LABEL(Qpm, 143) \
    LABEL(QpmDiagnostics, 144) \
    LABEL(DrivenProperties, 145) \
    LABEL(DockClient, 146) \
    LABEL(WebSocketClient, 147) \
    LABEL(ChannelService, 148) \
    LABEL(LocalIPC, 149) \
    LABEL(ProfilerEditor, 150) \
    LABEL(CoreBusinessMetrics, 151) \
    LABEL(Gizmos, 152) \
    LABEL(TempOverflow, 153) \
    LABEL(Bootstrap, 154) \
    LABEL(ShaderUcode, 155) \
    LABEL(TLS, 156) \
    LABEL(XboxOneGpuOnionMemory, 157) \
    LABEL(XboxOneGpuGarlicMemory, 158) \
    LABEL(InvalidLabel, 159) \
    LABEL(SwitchDynLibMemory, 160) \
    LABEL(Reserved161, 161) \
    LABEL(AssetReference, 162) \
    LABEL(CachingManager, 163) \
    LABEL(IPCStream, 164) \
    LABEL(PhysicalGPUMemory, 165)
// clang-format on

#define ENGINE_DECLARE_LABEL(name, number) inline constexpr MemLabelId kMem##name{number};
// Turns an entry such as LABEL(Texture, 24) into the constant kMemTexture with the identifier 24.
// As the list takes the macro to apply as its parameter, other tables can be generated from the
// same entries and stay in step with it. The constants are inline, so all source files that
// include them share one definition.
ENGINE_MEMORY_LABELS(ENGINE_DECLARE_LABEL)
#undef ENGINE_DECLARE_LABEL

inline constexpr int32_t kBuiltInMemLabelCount = 166;
// 166 + 512 = 678, so run-time labels have the identifiers 166 to 677. A new built-in label takes
// the next free number, and kBuiltInMemLabelCount has to grow with it:
// MemoryManager::GetCorrespondingThreadLabel treats any identifier from that count on as made at
// run time and returns it unchanged.
inline constexpr int32_t kMemLabelCount = kBuiltInMemLabelCount + 512; ///< with those that may be made at run time

/// The name that reports use, "Custom" for every label that is not built in.
const char* GetMemLabelName(MemLabelId label);
