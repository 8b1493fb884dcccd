/*
 * Fills the gaps in the core module's class tables, so that the player's lookups by name find
 * something even where no C++ code stands behind a name. AddMissingClasses walks the tables below
 * and registers a bare class, interface, attribute, struct or method for each name that a lookup
 * does not find. The real declarations must therefore be findable before it runs. The order of its
 * steps counts: plain classes and structs first, then classes that need a parent by name, and
 * methods last, because each is attached to a class that must exist by then.
 */
#include "Host/ScriptingRuntime/Class.h"
#include "Host/ScriptingRuntime/System.h"
#include "ScriptClasses/QuarnEngine.h"

// What the player looks up in the core module and nothing implements yet. A class or method that gets a real
// declaration may stay in these lists: they only fill gaps.

namespace Scripting
{

namespace
{

// Must equal the string of the same name in CoreModule.cpp. With another name, Find would search
// another image, miss the classes declared there and find no parent such as QuarnEngine.Object for
// the wrappers.
constexpr const char* kAssembly = "QuarnEngine.CoreModule.dll";

// Classes that derive directly from the root object and get one private pointer field. A slash
// separates a nested class from the one around it, and the outer class has its own entry further
// up. The whole path is the key: ClearLines exists under both EarlyUpdate and FixedUpdate, and
// these are two classes. QuarnEngine.SceneManagement.SceneManager shows an entry that has a real
// declaration, in CoreModule.cpp, and is passed over.
constexpr const char* kClasses[] = {
    "Quarn.IO.Archive.ArchiveFileInterface",
    "Quarn.IO.Archive.ArchiveHandle",
    "Quarn.IO.LowLevel.Unsafe.AsyncReadManagerMetricsFilters",
    "Quarn.IO.LowLevel.Unsafe.AsyncReadManagerRequestMetric",
    "Quarn.Profiling.LowLevel.Unsafe.ProfilerRecorderDescription",
    "Quarn.Profiling.LowLevel.Unsafe.ProfilerRecorderHandle",
    "Quarn.Profiling.LowLevel.Unsafe.ProfilerUnsafeUtility",
    "Quarn.Profiling.ProfilerCategory",
    "Quarn.Profiling.ProfilerMarker",
    "Quarn.Profiling.ProfilerRecorder",
    "Quarn.Profiling.ProfilerRecorderSample",
    "QuarnEngine.AssemblyFullName",
    "QuarnEngine.AssemblyVersion",
    "QuarnEngine.BlendShape",
    "QuarnEngine.BuildCompression",
    "QuarnEngine.CachedAssetBundle",
    "QuarnEngine.CacheIndex",
    "QuarnEngine.ComputeBuffer",
    "QuarnEngine.Display",
    "QuarnEngine.Events.QuarnEventBase",
    "QuarnEngine.Experimental.Playables.CameraPlayable",
    "QuarnEngine.Experimental.Playables.MaterialEffectPlayable",
    "QuarnEngine.Experimental.Playables.TextureMixerPlayable",
    "QuarnEngine.Experimental.Playables.TexturePlayableOutput",
    "QuarnEngine.Experimental.Rendering.ScriptableRuntimeReflectionSystemSettings",
    "QuarnEngine.Experimental.Rendering.ScriptableRuntimeReflectionSystemWrapper",
    "QuarnEngine.Experimental.Q2D.SpriteIntermediateRendererInfo",
    "QuarnEngine.Experimental.Q2D.SpriteRendererGroup",
    "QuarnEngine.GraphicsBuffer",
    "QuarnEngine.HDROutputSettings",
    "QuarnEngine.LightmapData",
    "QuarnEngine.ObjectDispatcher",
    "QuarnEngine.Plane",
    "QuarnEngine.Playables.FrameRate",
    "QuarnEngine.Playables.Playable",
    "QuarnEngine.Playables.PlayableBehaviour",
    "QuarnEngine.Playables.PlayableGraph",
    "QuarnEngine.Playables.PlayableHandle",
    "QuarnEngine.Playables.PlayableOutput",
    "QuarnEngine.Playables.PlayableOutputHandle",
    "QuarnEngine.Playables.ScriptPlayableOutput",
    "QuarnEngine.PlayerLoop.EarlyUpdate",
    "QuarnEngine.PlayerLoop.FixedUpdate",
    "QuarnEngine.PlayerLoop.Initialization",
    "QuarnEngine.PlayerLoop.PostLateUpdate",
    "QuarnEngine.PlayerLoop.PreLateUpdate",
    "QuarnEngine.PlayerLoop.PreUpdate",
    "QuarnEngine.PlayerLoop.TimeUpdate",
    "QuarnEngine.PlayerLoop.Update",
    "QuarnEngine.Profiling.CustomSampler",
    "QuarnEngine.Profiling.Profiler",
    "QuarnEngine.Profiling.Recorder",
    "QuarnEngine.Profiling.Sampler",
    "QuarnEngine.Rendering.AsyncGPUReadbackRequest",
    "QuarnEngine.Rendering.AsyncRequestNativeArrayData",
    "QuarnEngine.Rendering.BatchID",
    "QuarnEngine.Rendering.BatchMaterialID",
    "QuarnEngine.Rendering.BatchMeshID",
    "QuarnEngine.Rendering.BatchRendererCullingOutput",
    "QuarnEngine.Rendering.BatchRendererGroup",
    "QuarnEngine.Rendering.CameraProperties",
    "QuarnEngine.Rendering.CommandBuffer",
    "QuarnEngine.Rendering.CommandBufferExtensions",
    "QuarnEngine.Rendering.CoreCameraValues",
    "QuarnEngine.Rendering.CullingSplit",
    "QuarnEngine.Rendering.GraphicsFence",
    "QuarnEngine.Rendering.OnDemandRendering",
    "QuarnEngine.Rendering.PassIdentifier",
    "QuarnEngine.Rendering.PlatformKeywordSet",
    "QuarnEngine.Rendering.ReflectionProbeBlendInfo",
    "QuarnEngine.Rendering.ScriptableCullingParameters",
    "QuarnEngine.Rendering.ShaderKeywordSet",
    "QuarnEngine.Rendering.ShadowDrawingSettings",
    "QuarnEngine.Rendering.ShadowSplitData",
    "QuarnEngine.Rendering.VisibleLight",
    "QuarnEngine.Rendering.VisibleReflectionProbe",
    "QuarnEngine.SceneManagement.SceneManager",
    "QuarnEngine.TrackedReference",
    "QuarnEngine.Windows.WebCam.CameraParameters",
    "Quarn.Collections.NativeArrayDisposeJob",
    "Quarn.Jobs.LowLevel.Unsafe.JobsUtility",
    "Quarn.Profiling.Memory.MemoryProfiler",
    "QuarnEngine._Scripting.APIUpdating.APIUpdaterRuntimeHelpers",
    "QuarnEngine.AttributeHelperEngine",
    "QuarnEngine.BootConfigData",
    "QuarnEngine.ClassLibraryInitializer",
    "QuarnEngine.CullingGroup",
    "QuarnEngine.CustomRenderTextureManager",
    "QuarnEngine.EnumInfo",
    "QuarnEngine.Experimental.GlobalIllumination.Lightmapping",
    "QuarnEngine.Experimental.Rendering.BuiltinRuntimeReflectionSystem",
    "QuarnEngine.ManagedStreamHelpers",
    "QuarnEngine.Rendering.RenderPipelineManager",
    "QuarnEngine.Rendering.SupportedRenderingFeatures",
    "QuarnEngine.Q2D.SpriteAtlasManager",
    "QuarnEngine.UnhandledExceptionHandler",
    "QuarnEngine.Windows.Speech.DictationRecognizer",
    "QuarnEngine.Windows.Speech.PhraseRecognitionSystem",
    "QuarnEngine.Windows.Speech.PhraseRecognizer",
    "QuarnEngine.Windows.WebCam.PhotoCapture",
    "QuarnEngine.Windows.WebCam.VideoCapture",
    "QuarnEngine.Events.QuarnEvent",
    "Quarn.Profiling.ProfilerMarker/AutoScope",
    "QuarnEngine.PlayerLoop.EarlyUpdate/AnalyticsCoreStatsUpdate",
    "QuarnEngine.PlayerLoop.EarlyUpdate/ARCoreUpdate",
    "QuarnEngine.PlayerLoop.EarlyUpdate/ClearIntermediateRenderers",
    "QuarnEngine.PlayerLoop.EarlyUpdate/ClearLines",
    "QuarnEngine.PlayerLoop.EarlyUpdate/DeliverIosPlatformEvents",
    "QuarnEngine.PlayerLoop.EarlyUpdate/DispatchEventQueueEvents",
    "QuarnEngine.PlayerLoop.EarlyUpdate/ExecuteMainThreadJobs",
    "QuarnEngine.PlayerLoop.EarlyUpdate/GpuTimestamp",
    "QuarnEngine.PlayerLoop.EarlyUpdate/PerformanceAnalyticsUpdate",
    "QuarnEngine.PlayerLoop.EarlyUpdate/Physics2DEarlyUpdate",
    "QuarnEngine.PlayerLoop.EarlyUpdate/PhysicsResetInterpolatedTransformPosition",
    "QuarnEngine.PlayerLoop.EarlyUpdate/PlayerCleanupCachedData",
    "QuarnEngine.PlayerLoop.EarlyUpdate/PollHtcsPlayerConnection",
    "QuarnEngine.PlayerLoop.EarlyUpdate/PollPlayerConnection",
    "QuarnEngine.PlayerLoop.EarlyUpdate/PresentBeforeUpdate",
    "QuarnEngine.PlayerLoop.EarlyUpdate/ProcessMouseInWindow",
    "QuarnEngine.PlayerLoop.EarlyUpdate/ProcessRemoteInput",
    "QuarnEngine.PlayerLoop.EarlyUpdate/RendererNotifyInvisible",
    "QuarnEngine.PlayerLoop.EarlyUpdate/ResetFrameStatsAfterPresent",
    "QuarnEngine.PlayerLoop.EarlyUpdate/ScriptRunDelayedStartupFrame",
    "QuarnEngine.PlayerLoop.EarlyUpdate/SpriteAtlasManagerUpdate",
    "QuarnEngine.PlayerLoop.EarlyUpdate/TangoUpdate",
    "QuarnEngine.PlayerLoop.EarlyUpdate/QuarnWebRequestUpdate",
    "QuarnEngine.PlayerLoop.EarlyUpdate/UpdateAsyncReadbackManager",
    "QuarnEngine.PlayerLoop.EarlyUpdate/UpdateCanvasRectTransform",
    "QuarnEngine.PlayerLoop.EarlyUpdate/UpdateContentLoading",
    "QuarnEngine.PlayerLoop.EarlyUpdate/UpdateInputManager",
    "QuarnEngine.PlayerLoop.EarlyUpdate/UpdateKinect",
    "QuarnEngine.PlayerLoop.EarlyUpdate/UpdateMainGameViewRect",
    "QuarnEngine.PlayerLoop.EarlyUpdate/UpdatePreloading",
    "QuarnEngine.PlayerLoop.EarlyUpdate/UpdateStreamingManager",
    "QuarnEngine.PlayerLoop.EarlyUpdate/UpdateTextureStreamingManager",
    "QuarnEngine.PlayerLoop.EarlyUpdate/XRUpdate",
    "QuarnEngine.PlayerLoop.FixedUpdate/AudioFixedUpdate",
    "QuarnEngine.PlayerLoop.FixedUpdate/ClearLines",
    "QuarnEngine.PlayerLoop.FixedUpdate/DirectorFixedSampleTime",
    "QuarnEngine.PlayerLoop.FixedUpdate/DirectorFixedUpdate",
    "QuarnEngine.PlayerLoop.FixedUpdate/DirectorFixedUpdatePostPhysics",
    "QuarnEngine.PlayerLoop.FixedUpdate/LegacyFixedAnimationUpdate",
    "QuarnEngine.PlayerLoop.FixedUpdate/NewInputFixedUpdate",
    "QuarnEngine.PlayerLoop.FixedUpdate/Physics2DFixedUpdate",
    "QuarnEngine.PlayerLoop.FixedUpdate/PhysicsClothFixedUpdate",
    "QuarnEngine.PlayerLoop.FixedUpdate/PhysicsFixedUpdate",
    "QuarnEngine.PlayerLoop.FixedUpdate/ScriptRunBehaviourFixedUpdate",
    "QuarnEngine.PlayerLoop.FixedUpdate/ScriptRunDelayedFixedFrameRate",
    "QuarnEngine.PlayerLoop.FixedUpdate/XRFixedUpdate",
    "QuarnEngine.PlayerLoop.Initialization/AsyncUploadTimeSlicedUpdate",
    "QuarnEngine.PlayerLoop.Initialization/DirectorSampleTime",
    "QuarnEngine.PlayerLoop.Initialization/ProfilerStartFrame",
    "QuarnEngine.PlayerLoop.Initialization/SynchronizeInputs",
    "QuarnEngine.PlayerLoop.Initialization/SynchronizeState",
    "QuarnEngine.PlayerLoop.Initialization/UpdateCameraMotionVectors",
    "QuarnEngine.PlayerLoop.Initialization/XREarlyUpdate",
    "QuarnEngine.PlayerLoop.PostLateUpdate/BatchModeUpdate",
    "QuarnEngine.PlayerLoop.PostLateUpdate/ClearImmediateRenderers",
    "QuarnEngine.PlayerLoop.PostLateUpdate/DirectorLateUpdate",
    "QuarnEngine.PlayerLoop.PostLateUpdate/DirectorRenderImage",
    "QuarnEngine.PlayerLoop.PostLateUpdate/EndGraphicsJobsAfterScriptLateUpdate",
    "QuarnEngine.PlayerLoop.PostLateUpdate/EnlightenRuntimeUpdate",
    "QuarnEngine.PlayerLoop.PostLateUpdate/ExecuteGameCenterCallbacks",
    "QuarnEngine.PlayerLoop.PostLateUpdate/FinishFrameRendering",
    "QuarnEngine.PlayerLoop.PostLateUpdate/GraphicsWarmupPreloadedShaders",
    "QuarnEngine.PlayerLoop.PostLateUpdate/GUIClearEvents",
    "QuarnEngine.PlayerLoop.PostLateUpdate/InputEndFrame",
    "QuarnEngine.PlayerLoop.PostLateUpdate/MemoryFrameMaintenance",
    "QuarnEngine.PlayerLoop.PostLateUpdate/ObjectDispatcherPostLateUpdate",
    "QuarnEngine.PlayerLoop.PostLateUpdate/ParticleSystemEndUpdateAll",
    "QuarnEngine.PlayerLoop.PostLateUpdate/PhysicsSkinnedClothBeginUpdate",
    "QuarnEngine.PlayerLoop.PostLateUpdate/PhysicsSkinnedClothFinishUpdate",
    "QuarnEngine.PlayerLoop.PostLateUpdate/PlayerEmitCanvasGeometry",
    "QuarnEngine.PlayerLoop.PostLateUpdate/PlayerRenderUIEBatchModeOffscreen",
    "QuarnEngine.PlayerLoop.PostLateUpdate/PlayerSendFrameComplete",
    "QuarnEngine.PlayerLoop.PostLateUpdate/PlayerSendFramePostPresent",
    "QuarnEngine.PlayerLoop.PostLateUpdate/PlayerSendFrameStarted",
    "QuarnEngine.PlayerLoop.PostLateUpdate/PlayerUpdateCanvases",
    "QuarnEngine.PlayerLoop.PostLateUpdate/PresentAfterDraw",
    "QuarnEngine.PlayerLoop.PostLateUpdate/ProcessWebSendMessages",
    "QuarnEngine.PlayerLoop.PostLateUpdate/ProfilerEndFrame",
    "QuarnEngine.PlayerLoop.PostLateUpdate/ProfilerSynchronizeStats",
    "QuarnEngine.PlayerLoop.PostLateUpdate/ResetInputAxis",
    "QuarnEngine.PlayerLoop.PostLateUpdate/ScriptRunDelayedDynamicFrameRate",
    "QuarnEngine.PlayerLoop.PostLateUpdate/ShaderHandleErrors",
    "QuarnEngine.PlayerLoop.PostLateUpdate/SortingGroupsUpdate",
    "QuarnEngine.PlayerLoop.PostLateUpdate/ThreadedLoadingDebug",
    "QuarnEngine.PlayerLoop.PostLateUpdate/TriggerEndOfFrameCallbacks",
    "QuarnEngine.PlayerLoop.PostLateUpdate/UpdateAllRenderers",
    "QuarnEngine.PlayerLoop.PostLateUpdate/UpdateAllSkinnedMeshes",
    "QuarnEngine.PlayerLoop.PostLateUpdate/UpdateAudio",
    "QuarnEngine.PlayerLoop.PostLateUpdate/UpdateCanvasRectTransform",
    "QuarnEngine.PlayerLoop.PostLateUpdate/UpdateCaptureScreenshot",
    "QuarnEngine.PlayerLoop.PostLateUpdate/UpdateCustomRenderTextures",
    "QuarnEngine.PlayerLoop.PostLateUpdate/UpdateLightProbeProxyVolumes",
    "QuarnEngine.PlayerLoop.PostLateUpdate/UpdateRectTransform",
    "QuarnEngine.PlayerLoop.PostLateUpdate/UpdateResolution",
    "QuarnEngine.PlayerLoop.PostLateUpdate/UpdateSubstance",
    "QuarnEngine.PlayerLoop.PostLateUpdate/UpdateVideo",
    "QuarnEngine.PlayerLoop.PostLateUpdate/UpdateVideoTextures",
    "QuarnEngine.PlayerLoop.PostLateUpdate/VFXUpdate",
    "QuarnEngine.PlayerLoop.PostLateUpdate/XRPostLateUpdate",
    "QuarnEngine.PlayerLoop.PostLateUpdate/XRPostPresent",
    "QuarnEngine.PlayerLoop.PostLateUpdate/XRPreEndFrame",
    "QuarnEngine.PlayerLoop.PreLateUpdate/AIUpdatePostScript",
    "QuarnEngine.PlayerLoop.PreLateUpdate/ConstraintManagerUpdate",
    "QuarnEngine.PlayerLoop.PreLateUpdate/DirectorDeferredEvaluate",
    "QuarnEngine.PlayerLoop.PreLateUpdate/DirectorUpdateAnimationBegin",
    "QuarnEngine.PlayerLoop.PreLateUpdate/DirectorUpdateAnimationEnd",
    "QuarnEngine.PlayerLoop.PreLateUpdate/EndGraphicsJobsAfterScriptUpdate",
    "QuarnEngine.PlayerLoop.PreLateUpdate/LegacyAnimationUpdate",
    "QuarnEngine.PlayerLoop.PreLateUpdate/ParticleSystemBeginUpdateAll",
    "QuarnEngine.PlayerLoop.PreLateUpdate/Physics2DLateUpdate",
    "QuarnEngine.PlayerLoop.PreLateUpdate/PhysicsLateUpdate",
    "QuarnEngine.PlayerLoop.PreLateUpdate/ScriptRunBehaviourLateUpdate",
    "QuarnEngine.PlayerLoop.PreLateUpdate/UIElementsUpdatePanels",
    "QuarnEngine.PlayerLoop.PreLateUpdate/UpdateMasterServerInterface",
    "QuarnEngine.PlayerLoop.PreLateUpdate/UpdateNetworkManager",
    "QuarnEngine.PlayerLoop.PreUpdate/AIUpdate",
    "QuarnEngine.PlayerLoop.PreUpdate/CheckTexFieldInput",
    "QuarnEngine.PlayerLoop.PreUpdate/IMGUISendQueuedEvents",
    "QuarnEngine.PlayerLoop.PreUpdate/NewInputUpdate",
    "QuarnEngine.PlayerLoop.PreUpdate/Physics2DUpdate",
    "QuarnEngine.PlayerLoop.PreUpdate/PhysicsClothUpdate",
    "QuarnEngine.PlayerLoop.PreUpdate/PhysicsUpdate",
    "QuarnEngine.PlayerLoop.PreUpdate/SendMouseEvents",
    "QuarnEngine.PlayerLoop.PreUpdate/UpdateVideo",
    "QuarnEngine.PlayerLoop.PreUpdate/WindUpdate",
    "QuarnEngine.PlayerLoop.TimeUpdate/WaitForLastPresentationAndUpdateTime",
    "QuarnEngine.PlayerLoop.Update/DirectorUpdate",
    "QuarnEngine.PlayerLoop.Update/ScriptRunBehaviourUpdate",
    "QuarnEngine.PlayerLoop.Update/ScriptRunDelayedDynamicFrameRate",
    "QuarnEngine.PlayerLoop.Update/ScriptRunDelayedTasks",
};

// The number after the backtick is the count of type parameters and belongs to the name, as usual
// in .NET metadata. QuarnEvent`1 to QuarnEvent`4 are thus four separate classes, and none of them
// clashes with the plain QuarnEvent in kClasses. They are marked as generic and get no pointer
// field.
constexpr const char* kGenericClasses[] = {
    "QuarnEngine.ExposedReference`1",  "QuarnEngine.Events.QuarnEvent`1", "QuarnEngine.Events.QuarnEvent`2",
    "QuarnEngine.Events.QuarnEvent`3", "QuarnEngine.Events.QuarnEvent`4",
};

// The methods of these interfaces are rows of kMethods, flagged kVirtual | kAbstract. An interface
// added here without such rows has no methods.
constexpr const char* kInterfaces[] = {
    "QuarnEngine.Playables.INotificationReceiver",
    "QuarnEngine.Playables.IPlayableBehaviour",
};

// Classes derived from System::Attribute, without fields of their own. The names must be written
// as they are looked up: some end in Attribute, others, such as QuarnEngine.HideInInspector, do
// not, and nothing here adds or strips the ending. Attributes whose fields matter, such as
// RequireComponent, are declared with a C++ type in CoreModule.cpp instead.
constexpr const char* kAttributes[] = {
    "Quarn.Collections.DeallocateOnJobCompletionAttribute",
    "Quarn.Collections.LowLevel.Unsafe.NativeContainerAttribute",
    "Quarn.Collections.LowLevel.Unsafe.NativeContainerIsAtomicWriteOnlyAttribute",
    "Quarn.Collections.LowLevel.Unsafe.NativeContainerIsReadOnlyAttribute",
    "Quarn.Collections.LowLevel.Unsafe.NativeContainerNeedsThreadIndexAttribute",
    "Quarn.Collections.LowLevel.Unsafe.NativeContainerSupportsDeallocateOnJobCompletionAttribute",
    "Quarn.Collections.LowLevel.Unsafe.NativeContainerSupportsDeferredConvertListToArray",
    "Quarn.Collections.LowLevel.Unsafe.NativeContainerSupportsMinMaxWriteRestrictionAttribute",
    "Quarn.Collections.LowLevel.Unsafe.NativeDisableContainerSafetyRestrictionAttribute",
    "Quarn.Collections.LowLevel.Unsafe.NativeDisableUnsafePtrRestrictionAttribute",
    "Quarn.Collections.LowLevel.Unsafe.NativeSetClassTypeToNullOnScheduleAttribute",
    "Quarn.Collections.LowLevel.Unsafe.NativeSetThreadIndexAttribute",
    "Quarn.Collections.NativeDisableParallelForRestrictionAttribute",
    "Quarn.Collections.NativeFixedLengthAttribute",
    "Quarn.Collections.NativeMatchesParallelForLengthAttribute",
    "Quarn.Collections.ReadOnlyAttribute",
    "Quarn.Collections.WriteOnlyAttribute",
    "Quarn.Profiling.IgnoredByDeepProfilerAttribute",
    "QuarnEngine.AssemblyIsEditorAssembly",
    "QuarnEngine.ContextMenu",
    "QuarnEngine.ExcludeFromObjectFactoryAttribute",
    "QuarnEngine.ExcludeFromPresetAttribute",
    "QuarnEngine.ExecuteAlways",
    "QuarnEngine.ExecuteInEditMode",
    "QuarnEngine.ExtensionOfNativeClassAttribute",
    "QuarnEngine.HelpURLAttribute",
    "QuarnEngine.HideInInspector",
    "QuarnEngine.ImageEffectAfterScale",
    "QuarnEngine.ImageEffectOpaque",
    "QuarnEngine.ImageEffectTransformsToLDR",
    "QuarnEngine.ImageEffectUsesCommandBuffer",
    "QuarnEngine.InspectorNameAttribute",
    "QuarnEngine.PreferBinarySerialization",
    "QuarnEngine.PropertyAttribute",
    "QuarnEngine.RuntimeInitializeOnLoadMethodAttribute",
    "QuarnEngine.Scripting.PreserveAttribute",
    "QuarnEngine.Serialization.FormerlySerializedAsAttribute",
    "QuarnEngine.TestTools.ExcludeFromCoverageAttribute",
};

// A class whose parent is known by name only. Parents such as QuarnEngine.Texture have no C++ type
// here that could be passed as a template argument, so AddMissingClasses looks them up while it
// runs.
struct Wrapper
{
    const char* name;
    // Must be findable when the row's turn comes, either as a declared class or through an earlier
    // row.
    const char* parent;
};

// The order of the rows matters: a parent that is itself a wrapper must stand above its children.
// QuarnEngine.Texture comes before QuarnEngine.RenderTexture, and that before
// QuarnEngine.CustomRenderTexture, which gives the chain from CustomRenderTexture up to
// QuarnEngine.Object. Parents such as Object, Component, Behaviour, ScriptableObject and
// AsyncOperation come from CoreModule.cpp and may be used in any row.
constexpr Wrapper kWrappers[] = {
    {"QuarnEngine.Camera", "QuarnEngine.Behaviour"},
    {"QuarnEngine.FailedToLoadScriptObject", "QuarnEngine.Object"},
    {"QuarnEngine.Mesh", "QuarnEngine.Object"},
    {"QuarnEngine.Playables.PlayableAsset", "QuarnEngine.ScriptableObject"},
    {"QuarnEngine.Renderer", "QuarnEngine.Component"},
    {"QuarnEngine.ResourceRequest", "QuarnEngine.AsyncOperation"},
    {"QuarnEngine.SkinnedMeshRenderer", "QuarnEngine.Renderer"},
    {"QuarnEngine.Texture", "QuarnEngine.Object"},
    {"QuarnEngine.Texture2D", "QuarnEngine.Texture"},
    {"QuarnEngine.LightingSettings", "QuarnEngine.Object"},
    {"QuarnEngine.LightProbes", "QuarnEngine.Object"},
    {"QuarnEngine.LowerResBlitTexture", "QuarnEngine.Object"},
    {"QuarnEngine.MeshFilter", "QuarnEngine.Component"},
    {"QuarnEngine.MeshRenderer", "QuarnEngine.Renderer"},
    {"QuarnEngine.Networking.PlayerConnection.PlayerConnection", "QuarnEngine.ScriptableObject"},
    {"QuarnEngine.PreloadData", "QuarnEngine.Object"},
    {"QuarnEngine.QualitySettings", "QuarnEngine.Object"},
    {"QuarnEngine.ReflectionProbe", "QuarnEngine.Behaviour"},
    {"QuarnEngine.SpriteRenderer", "QuarnEngine.Renderer"},
    {"QuarnEngine.Cubemap", "QuarnEngine.Texture"},
    {"QuarnEngine.CubemapArray", "QuarnEngine.Texture"},
    {"QuarnEngine.Material", "QuarnEngine.Object"},
    {"QuarnEngine.Sprite", "QuarnEngine.Object"},
    {"QuarnEngine.Texture2DArray", "QuarnEngine.Texture"},
    {"QuarnEngine.Texture3D", "QuarnEngine.Texture"},
    {"QuarnEngine.RenderTexture", "QuarnEngine.Texture"},
    {"QuarnEngine.CustomRenderTexture", "QuarnEngine.RenderTexture"},
};

// A value type of which just the outline is known. Since no fields are declared for it, neither
// its size nor its references can be worked out from them, and both must be given by hand.
struct Struct
{
    const char* name;
    // In bytes. Code that copies or stores such a value by its class goes by this number, so it
    // must be the size that the player uses.
    uint32_t size;
    // True if the value contains references to objects. No field says so for these types, so a
    // wrong false would leave those references unknown to whoever asks the class.
    bool hasReferences;
};

// The order of the rows does not matter, since they share one parent, System::ValueType. The rows
// with references have sizes that are multiples of eight, as pointers of eight bytes would
// require; keep the size and the flag in agreement when a row is added.
constexpr Struct kStructs[] = {
    {"Quarn.Collections.Allocator", 4, false},
    {"Quarn.Collections.LeakCategory", 4, false},
    {"Quarn.Collections.NativeLeakDetectionMode", 4, false},
    {"Quarn.IO.Archive.ArchiveFileInfo", 16, true},
    {"Quarn.IO.Archive.ArchiveStatus", 4, false},
    {"Quarn.IO.LowLevel.Unsafe.FileState", 4, false},
    {"Quarn.IO.LowLevel.Unsafe.Priority", 4, false},
    {"QuarnEngine.BoneWeight1", 8, false},
    {"QuarnEngine.ColorGamut", 4, false},
    {"QuarnEngine.ColorPrimaries", 4, false},
    {"QuarnEngine.CustomRenderTextureUpdateZone", 36, false},
    {"QuarnEngine.Experimental.GlobalIllumination.LightDataGI", 96, false},
    {"QuarnEngine.Experimental.Rendering.RayTracingSubMeshFlags", 4, false},
    {"QuarnEngine.LowLevel.PlayerLoopSystemInternal", 40, true},
    {"QuarnEngine.Rendering.BatchCullingContext", 168, false},
    {"QuarnEngine.Rendering.GlobalKeyword", 16, true},
    {"QuarnEngine.Rendering.GraphicsDeviceType", 4, false},
    {"QuarnEngine.Rendering.LocalKeyword", 24, true},
    {"QuarnEngine.Rendering.ShaderKeyword", 16, true},
    {"QuarnEngine.Rendering.ShaderKeywordType", 4, false},
    {"QuarnEngine.Rendering.VertexAttributeDescriptor", 16, false},
    {"QuarnEngine.TransferFunction", 4, false},
    {"QuarnEngine.Q2D.SpriteBone", 56, true},
    {"QuarnEngine.WhitePoint", 4, false},
};

// One method to be declared by its signature alone. The defaults fit the most common case, a
// static method that returns nothing, so that such a row needs just class, name and parameter
// count.
struct Method
{
    // Must name a class that can be found once the other tables have been worked through, since
    // the loop over the methods does not create classes.
    const char* className;
    const char* name;
    // Only the number is recorded. The types are not: each parameter is declared as
    // System::Object.
    uint32_t parameterCount;
    // An instance method has to write 0 here. In the row of InvokeCompletionEvent, which ends in
    // 0, 0, the first zero is the parameter count and the second the flags. kPublic is added when
    // the record is made and need not be written.
    uint32_t flags = kStatic;
    // A function that returns the type, not the type itself: the table is a compile-time constant,
    // and the address of a function can stand in it, while the type is fetched when the row is
    // used. A row that gives a result must write its flags too, because they come first.
    TypeGetter result = &TypeOf<void>;
};

// One row for each name in a class. Since the check in AddMissingClasses goes by name alone, a
// second row with the same class and name would be skipped even if its parameter count differed,
// so overloads cannot be listed. Rows whose method has a real declaration are skipped as well:
// CallLowMemory and Internal_SceneLoaded are both bound in CoreModule.cpp. The classes may come
// from either source, for QuarnEngine.Application is declared there and still gets
// InvokeFocusChanged from here.
constexpr Method kMethods[] = {
    {"Quarn.Collections.NativeArrayDisposeJob", "RegisterNativeArrayDisposeJobReflectionData", 0},
    {"Quarn.Jobs.LowLevel.Unsafe.JobsUtility", "InvokePanicFunction", 0},
    {"Quarn.Profiling.Memory.MemoryProfiler", "PrepareMetadata", 0},
    {"Quarn.Profiling.Memory.MemoryProfiler", "FinalizeSnapshot", 0},
    {"Quarn.Profiling.Memory.MemoryProfiler", "SaveScreenshotToDisk", 0},
    {"QuarnEngine._Scripting.APIUpdating.APIUpdaterRuntimeHelpers", "GetMovedFromAttributeDataForType", 4, kStatic,
     &TypeOf<bool>},
    {"QuarnEngine._Scripting.APIUpdating.APIUpdaterRuntimeHelpers", "GetObsoleteTypeRedirection", 4, kStatic,
     &TypeOf<bool>},
    {"QuarnEngine.Application", "HasLogCallback", 0, kStatic, &TypeOf<bool>},
    {"QuarnEngine.Application", "CallLowMemory", 1},
    {"QuarnEngine.Application", "Internal_ApplicationQuit", 0},
    {"QuarnEngine.Application", "Internal_ApplicationUnload", 0},
    {"QuarnEngine.Application", "InvokeDeepLinkActivated", 1},
    {"QuarnEngine.Application", "InvokeFocusChanged", 1},
    {"QuarnEngine.Application", "InvokeOnBeforeRender", 0},
    {"QuarnEngine.AsyncOperation", "InvokeCompletionEvent", 0, 0},
    {"QuarnEngine.AttributeHelperEngine", "CheckIsEditorScript", 0},
    {"QuarnEngine.AttributeHelperEngine", "GetDefaultExecutionOrderFor", 0},
    {"QuarnEngine.AttributeHelperEngine", "GetParentTypeDisallowingMultipleInclusion", 0},
    {"QuarnEngine.AttributeHelperEngine", "GetRequiredComponents", 0},
    {"QuarnEngine.BootConfigData", "WrapBootConfigData", 0},
    {"QuarnEngine.Camera", "FireOnPostRender", 1},
    {"QuarnEngine.Camera", "FireOnPreCull", 1},
    {"QuarnEngine.Camera", "FireOnPreRender", 1},
    {"QuarnEngine.ClassLibraryInitializer", "Init", 0},
    {"QuarnEngine.ClassLibraryInitializer", "InitAssemblyRedirections", 0},
    {"QuarnEngine.ClassLibraryInitializer", "InitStdErrWithHandle", 0},
    {"QuarnEngine.ComputeShader", "FindKernel", 1, 0, &TypeOf<int32_t>},
    {"QuarnEngine.CullingGroup", "SendEvents", 3},
    {"QuarnEngine.CustomRenderTextureManager", "InvokeOnTextureLoaded_Internal", 1},
    {"QuarnEngine.CustomRenderTextureManager", "InvokeOnTextureUnloaded_Internal", 1},
    {"QuarnEngine.Display", "FireDisplaysUpdated", 0},
    {"QuarnEngine.Display", "RecreateDisplayList", 1},
    {"QuarnEngine.EnumInfo", "CreateEnumInfoFromNativeEnum", 0},
    {"QuarnEngine.Experimental.GlobalIllumination.Lightmapping", "RequestLights", 3},
    {"QuarnEngine.Experimental.GlobalIllumination.Lightmapping", "ResetDelegate", 0},
    {"QuarnEngine.Experimental.GlobalIllumination.Lightmapping", "SetDelegate", 0},
    {"QuarnEngine.Experimental.GlobalIllumination.Lightmapping", "GetDelegate", 0},
    {"QuarnEngine.Experimental.Rendering.BuiltinRuntimeReflectionSystem", "Internal_BuiltinRuntimeReflectionSystem_New",
     0, kStatic, &TypeOf<System::Object>},
    {"QuarnEngine.Experimental.Rendering.ScriptableRuntimeReflectionSystemSettings",
     "set_Internal_ScriptableRuntimeReflectionSystemSettings_system", 1},
    {"QuarnEngine.Experimental.Rendering.ScriptableRuntimeReflectionSystemSettings",
     "get_Internal_ScriptableRuntimeReflectionSystemSettings_instance", 0, kStatic, &TypeOf<System::Object>},
    {"QuarnEngine.Experimental.Rendering.ScriptableRuntimeReflectionSystemWrapper",
     "Internal_ScriptableRuntimeReflectionSystemWrapper_TickRealtimeProbes", 1, 0},
    {"QuarnEngine.LightingSettings", "LightingSettingsDontStripMe", 0},
    {"QuarnEngine.LightProbes", "Internal_CallLightProbesUpdatedFunction", 0},
    {"QuarnEngine.LightProbes", "Internal_CallNeedsRetetrahedralizationFunction", 0},
    {"QuarnEngine.LightProbes", "Internal_CallTetrahedralizationCompletedFunction", 0},
    {"QuarnEngine.LowerResBlitTexture", "LowerResBlitTextureDontStripMe", 0},
    {"QuarnEngine.ManagedStreamHelpers", "ManagedStreamLength", 2},
    {"QuarnEngine.ManagedStreamHelpers", "ManagedStreamRead", 5},
    {"QuarnEngine.ManagedStreamHelpers", "ManagedStreamSeek", 4},
    {"QuarnEngine.MeshFilter", "DontStripMeshFilter", 0},
    {"QuarnEngine.MeshRenderer", "DontStripMeshRenderer", 0},
    {"QuarnEngine.MonoBehaviour", "RaiseCancellation", 0, 0},
    {"QuarnEngine.Networking.PlayerConnection.PlayerConnection", "ConnectedCallbackInternal", 0},
    {"QuarnEngine.Networking.PlayerConnection.PlayerConnection", "DisconnectedCallback", 0},
    {"QuarnEngine.Networking.PlayerConnection.PlayerConnection", "MessageCallbackInternal", 0},
    {"QuarnEngine.Playables.INotificationReceiver", "OnNotify", 3, kVirtual | kAbstract},
    {"QuarnEngine.Playables.IPlayableBehaviour", "OnBehaviourPause", 2, kVirtual | kAbstract},
    {"QuarnEngine.Playables.IPlayableBehaviour", "OnBehaviourPlay", 2, kVirtual | kAbstract},
    {"QuarnEngine.Playables.IPlayableBehaviour", "OnGraphStart", 1, kVirtual | kAbstract},
    {"QuarnEngine.Playables.IPlayableBehaviour", "OnGraphStop", 1, kVirtual | kAbstract},
    {"QuarnEngine.Playables.IPlayableBehaviour", "OnPlayableCreate", 1, kVirtual | kAbstract},
    {"QuarnEngine.Playables.IPlayableBehaviour", "OnPlayableDestroy", 1, kVirtual | kAbstract},
    {"QuarnEngine.Playables.IPlayableBehaviour", "PrepareFrame", 2, kVirtual | kAbstract},
    {"QuarnEngine.Playables.IPlayableBehaviour", "ProcessFrame", 3, kVirtual | kAbstract},
    {"QuarnEngine.Playables.PlayableAsset", "Internal_CreatePlayable", 4},
    {"QuarnEngine.Playables.PlayableAsset", "Internal_GetPlayableAssetDuration", 2},
    {"QuarnEngine.PreloadData", "PreloadDataDontStripMe", 0},
    {"QuarnEngine.QualitySettings", "OnActiveQualityLevelChanged", 2},
    {"QuarnEngine.ReflectionProbe", "CallReflectionProbeEvent", 2},
    {"QuarnEngine.ReflectionProbe", "CallSetDefaultReflection", 1},
    {"QuarnEngine.Rendering.BatchRendererGroup", "InvokeOnPerformCulling", 4},
    {"QuarnEngine.Rendering.OnDemandRendering", "GetRenderFrameInterval", 1},
    {"QuarnEngine.Rendering.RenderPipelineManager", "GetCurrentPipelineAssetType", 0, kStatic, &TypeOf<System::Object>},
    {"QuarnEngine.Rendering.RenderPipelineManager", "CleanupRenderPipeline", 0},
    {"QuarnEngine.Rendering.RenderPipelineManager", "DoRenderLoop_Internal", 3},
    {"QuarnEngine.Rendering.RenderPipelineManager", "HandleRenderPipelineChange", 1},
    {"QuarnEngine.Rendering.RenderPipelineManager", "OnActiveRenderPipelineAssetChanged", 2},
    {"QuarnEngine.Rendering.RenderPipelineManager", "OnActiveRenderPipelineTypeChanged", 0},
    {"QuarnEngine.Rendering.SupportedRenderingFeatures", "FallbackLightmapperByRef", 0},
    {"QuarnEngine.Rendering.SupportedRenderingFeatures", "FallbackMixedLightingModeByRef", 0},
    {"QuarnEngine.Rendering.SupportedRenderingFeatures", "IsAutoAmbientProbeBakingSupported", 0},
    {"QuarnEngine.Rendering.SupportedRenderingFeatures", "IsAutoDefaultReflectionProbeBakingSupported", 0},
    {"QuarnEngine.Rendering.SupportedRenderingFeatures", "IsLightmapBakeTypeSupportedByRef", 0},
    {"QuarnEngine.Rendering.SupportedRenderingFeatures", "IsLightmapperSupportedByRef", 0},
    {"QuarnEngine.Rendering.SupportedRenderingFeatures", "IsLightmapsModeSupportedByRef", 0},
    {"QuarnEngine.Rendering.SupportedRenderingFeatures", "IsMixedLightingModeSupportedByRef", 0},
    {"QuarnEngine.Rendering.SupportedRenderingFeatures", "IsUIOverlayRenderedBySRP", 1},
    {"QuarnEngine.SceneManagement.SceneManager", "Internal_ActiveSceneChanged", 2},
    {"QuarnEngine.SceneManagement.SceneManager", "Internal_SceneLoaded", 2},
    {"QuarnEngine.SceneManagement.SceneManager", "Internal_SceneUnloaded", 1},
    {"QuarnEngine.SceneManagement.SceneManager", "LoadFirstScene_Internal", 1, kStatic, &TypeOf<System::Object>},
    {"QuarnEngine.SpriteRenderer", "InvokeSpriteChanged", 0, 0},
    {"QuarnEngine.StackTraceUtility", "SetProjectFolder", 1},
    {"QuarnEngine.Q2D.SpriteAtlasManager", "RequestAtlas", 1, kStatic, &TypeOf<bool>},
    {"QuarnEngine.Q2D.SpriteAtlasManager", "PostRegisteredAtlas", 1},
    {"QuarnEngine.UnhandledExceptionHandler", "RegisterUECatcher", 0},
    {"QuarnEngine.QuarnSynchronizationContext", "ExecutePendingTasks", 0},
    {"QuarnEngine.QuarnSynchronizationContext", "InitializeSynchronizationContext", 0},
    {"QuarnEngine.Windows.Speech.DictationRecognizer", "DictationRecognizer_InvokeCompletedEvent", 0},
    {"QuarnEngine.Windows.Speech.DictationRecognizer", "DictationRecognizer_InvokeErrorEvent", 0},
    {"QuarnEngine.Windows.Speech.DictationRecognizer", "DictationRecognizer_InvokeHypothesisGeneratedEvent", 0},
    {"QuarnEngine.Windows.Speech.DictationRecognizer", "DictationRecognizer_InvokeResultGeneratedEvent", 0},
    {"QuarnEngine.Windows.Speech.PhraseRecognitionSystem", "PhraseRecognitionSystem_InvokeErrorEvent", 0},
    {"QuarnEngine.Windows.Speech.PhraseRecognitionSystem", "PhraseRecognitionSystem_InvokeStatusChangedEvent", 0},
    {"QuarnEngine.Windows.Speech.PhraseRecognizer", "InvokePhraseRecognizedEvent", 0},
    {"QuarnEngine.Windows.Speech.PhraseRecognizer", "MarshalSemanticMeaning", 0},
    {"QuarnEngine.Windows.WebCam.PhotoCapture", "InvokeOnCapturedPhotoToDiskDelegate", 0},
    {"QuarnEngine.Windows.WebCam.PhotoCapture", "InvokeOnCapturedPhotoToMemoryDelegate", 0},
    {"QuarnEngine.Windows.WebCam.PhotoCapture", "InvokeOnCreatedResourceDelegate", 0},
    {"QuarnEngine.Windows.WebCam.PhotoCapture", "InvokeOnPhotoModeStartedDelegate", 0},
    {"QuarnEngine.Windows.WebCam.PhotoCapture", "InvokeOnPhotoModeStoppedDelegate", 0},
    {"QuarnEngine.Windows.WebCam.VideoCapture", "InvokeOnCreatedVideoCaptureResourceDelegate", 0},
    {"QuarnEngine.Windows.WebCam.VideoCapture", "InvokeOnStartedRecordingVideoToDiskDelegate", 0},
    {"QuarnEngine.Windows.WebCam.VideoCapture", "InvokeOnStoppedRecordingVideoToDiskDelegate", 0},
    {"QuarnEngine.Windows.WebCam.VideoCapture", "InvokeOnVideoModeStartedDelegate", 0},
    {"QuarnEngine.Windows.WebCam.VideoCapture", "InvokeOnVideoModeStoppedDelegate", 0},
};

// Returns null if the core module has no class of this path, which the loops below take as a gap
// to fill. It sees real declarations and those added from the tables alike, and so serves both to
// test for a class and to fetch a parent or the owner of a method.
TrenoxClass* Find(const char* name)
{
    // The image is added if it does not exist yet, so the lookup does not depend on some class
    // having been declared before.
    return FindClassByPath(FindOrAddImage(kAssembly), name);
}

// The shared loop of the tables that hold plain names. Parent has to be given by the caller, while
// the types of names and adjust are deduced. Taking names by reference keeps it an array, so
// tables of any length can be walked without passing a count. adjust receives the new declaration
// and adds what sets this kind of class apart.
template <class Parent>
void AddClasses(const auto& names, auto adjust)
{
    for (const char* name : names)
    {
        // Creating the Class object is what declares the class, so it happens even if adjust does
        // nothing, as with the attributes. The test in front keeps a real declaration from getting
        // a second, bare class of the same name beside it.
        if (!Find(name))
            adjust(Class<void, Parent>(name, kAssembly));
    }
}

} // namespace

// Call it once the real declarations can be found, and before the player starts its lookups.
// Called too early, it would take declared classes for gaps. A name that is found is left
// untouched, so no table can alter a real class, except that a method may be added to it.
void AddMissingClasses()
{
    // The player keeps a pointer of its own behind the header of many objects.
    AddClasses<TrenoxObject>(kClasses, [](auto declared) { declared.template Field<void*>("pointer", kPrivate); });
    // No pointer field here: a generic class is marked as such and otherwise left empty.
    AddClasses<TrenoxObject>(kGenericClasses, [](auto declared) { declared.Generic(); });
    // Comes before the loop over the methods, which attaches the abstract methods to these
    // interfaces.
    AddClasses<TrenoxObject>(kInterfaces, [](auto declared) { declared.Interface(); });
    // The parent is what matters here, so the function has nothing to add.
    AddClasses<System::Attribute>(kAttributes, [](auto) {});
    // Not done through AddClasses, because each row brings a size and a flag besides its name.
    for (const Struct& declared : kStructs)
    {
        if (Find(declared.name))
            continue;
        // The declaration converts to the runtime's own class record, which is needed to set the
        // flag that follows.
        TrenoxClass* klass = Class<void, System::ValueType>(declared.name, kAssembly).Value(declared.size);
        // Set directly on the class, since there are no fields that could show it.
        klass->hasReferences = declared.hasReferences;
    }
    // One call serves everything declared so far, because these classes have parents that were
    // known at compile time. It comes before the wrappers, which look up their parents by name and
    // need the address of the parent's type.
    ResolveClasses();

    // Each wrapper is declared and resolved before the next one is begun, so a row can use the
    // class of an earlier row as its parent. QuarnEngine.SkinnedMeshRenderer finds
    // QuarnEngine.Renderer in this way.
    for (const Wrapper& wrapper : kWrappers)
    {
        if (Find(wrapper.name))
            continue;
        // Static, because a lambda without captures can read a static variable but not a local
        // one. There is one variable for all wrappers, so it holds the parent of the row in hand
        // and no other.
        static const TrenoxType* s_Parent;
        // The result of Find is used unchecked, so the parent has to exist. A child placed above
        // its parent in kWrappers would get a null pointer here.
        s_Parent = &Find(wrapper.parent)->type;
        // Declared without a parent in the template arguments; the getter set next supplies it.
        TrenoxClass* klass = Class<void>(wrapper.name, kAssembly);
        // Every wrapper gets this same function, and its answer changes with s_Parent. While
        // SkinnedMeshRenderer is handled it returns the type of Renderer; in the next row, for
        // Texture, it returns that of Object. The answer is right for a class only until the
        // following row is begun.
        klass->parentGetter = [] { return s_Parent; };
        // Has to stay inside the loop. Moved behind it, it would ask the getters when s_Parent
        // holds the parent of the last row added, and all the wrappers would end up with that one
        // parent.
        ResolveClasses();
    }

    // Comes last, when the classes of all the tables exist. Methods of Camera, for example, need
    // the wrapper that the loop above declares.
    for (const Method& method : kMethods)
    {
        // May be a class with a C++ type as well as one from the tables. It is used without a
        // check, so each className in kMethods must lead to a class.
        TrenoxClass* klass = Find(method.className);
        // Asks by name without a parameter count, unlike InvokeMember in CoreModule.cpp, which
        // asks for one parameter. A real method of this name thus wins even if its count differs
        // from the one in the table.
        if (FindMethod(klass, method.name))
            continue;
        // The record is made by hand because there is no C++ function whose signature could be
        // read. Its last two members are null, so it describes a method without giving any code to
        // run. It is not deleted here: the class keeps the pointer in its list, and the record has
        // to last as long as the class does.
        auto* record =
            new TrenoxMethod{method.name, klass, method.result(), {}, method.flags | kPublic, nullptr, nullptr};
        // Gives as many parameters as the table says, each of type System::Object. SendEvents with
        // a count of 3 gets three of them, and a count of 0 leaves the list empty. A lookup by
        // name and count therefore succeeds, but the types tell nothing about what the player
        // really passes.
        record->parameters.assign(method.parameterCount, TypeOf<System::Object>());
        // Added once it is filled in, so whoever walks the list finds complete records. From here
        // on FindMethod can find it, which is also what makes a repeated row harmless.
        klass->methods.push_back(record);
    }
}

} // namespace Scripting
