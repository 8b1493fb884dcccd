/*
 * Lists the script classes that native code keeps at hand, and turns their proxy names into
 * positions in that list at compile time. A position is the running count of class names over all
 * groups, so the count, the name search and the registry's Fill have to walk the table in the same
 * order. Getting a proxy is then a plain array access, and a name that isn't listed stops the
 * build. Adding, removing or moving an entry shifts the positions behind it, so all code that uses
 * the names has to be compiled against the same table.
 */
#pragma once

#include <cstddef>
#include <initializer_list>
#include <string_view>

/// Script classes that lie side by side in an assembly.
struct ScriptingProxyGroup
{
    // "Core" gives "QuarnEngine.CoreModule.dll". The module serves the lookup in the runtime alone
    // and plays no part in a proxy's name. If two modules had a class of the same scope and name,
    // both would get a slot, but the name would lead to the first. Several groups may share a
    // module, and a scope such as "QuarnEngine" may come up under many modules.
    const char* module; ///< the assembly is "QuarnEngine.<module>Module.dll"
    // Dots and the slash both turn into "::" in a proxy's name, but the slash also tells the
    // registry to look the class up without a namespace. "Particle" in
    // "QuarnEngine/ParticleSystem" is therefore looked up with an empty namespace, while its proxy
    // is "::Scripting::QuarnEngine::ParticleSystem::ParticleProxy". A scope may return in a later
    // group, as "Quarn.Collections" does in the third, so a search can't stop at the first group
    // whose scope fits.
    const char* scope;  ///< the namespace; for nested classes also the class around them: "Namespace/Outer"
    // Names as the runtime spells them, without scope; a generic class carries a backtick and its
    // number of type parameters, as in "QuarnEvent`2". Each name takes one slot, whether or not
    // scripts have the class. The list only refers to its array, which lives as long as the table
    // here because the group is initialized in place. A group copied from a temporary one would be
    // left with a dangling list.
    std::initializer_list<const char*> classNames;
};

// They are looked up from the top down.
// clang-format off
inline constexpr ScriptingProxyGroup kScriptingProxies[] = {
    {"Core", "Quarn.Collections", {"Allocator", "DeallocateOnJobCompletionAttribute", "LeakCategory"}},
    {"Core", "Quarn.Collections.LowLevel.Unsafe", {
     "NativeContainerAttribute", "NativeContainerIsAtomicWriteOnlyAttribute", "NativeContainerIsReadOnlyAttribute",
     "NativeContainerNeedsThreadIndexAttribute", "NativeContainerSupportsDeallocateOnJobCompletionAttribute",
     "NativeContainerSupportsDeferredConvertListToArray", "NativeContainerSupportsMinMaxWriteRestrictionAttribute",
     "NativeDisableContainerSafetyRestrictionAttribute", "NativeDisableUnsafePtrRestrictionAttribute",
     "NativeSetClassTypeToNullOnScheduleAttribute", "NativeSetThreadIndexAttribute"}},
    {"Core", "Quarn.Collections", {
     "NativeArrayDisposeJob", "NativeDisableParallelForRestrictionAttribute", "NativeFixedLengthAttribute",
     "NativeLeakDetectionMode", "NativeMatchesParallelForLengthAttribute", "ReadOnlyAttribute", "WriteOnlyAttribute"}},
    {"Core", "Quarn.IO.Archive", {"ArchiveFileInfo", "ArchiveFileInterface", "ArchiveHandle", "ArchiveStatus"}},
    {"Core", "Quarn.IO.LowLevel.Unsafe", {
     "AsyncReadManagerMetricsFilters", "AsyncReadManagerRequestMetric", "FileState", "Priority"}},
    {"Core", "Quarn.Jobs.LowLevel.Unsafe", {"JobsUtility"}},
    {"Core", "Quarn.Profiling", {"IgnoredByDeepProfilerAttribute"}},
    {"Core", "Quarn.Profiling.LowLevel.Unsafe", {
     "ProfilerRecorderDescription", "ProfilerRecorderHandle", "ProfilerUnsafeUtility"}},
    {"Core", "Quarn.Profiling.Memory", {"MemoryProfiler"}},
    {"Core", "Quarn.Profiling", {"ProfilerCategory", "ProfilerMarker"}},
    {"Core", "Quarn.Profiling/ProfilerMarker", {"AutoScope"}},
    {"Core", "Quarn.Profiling", {"ProfilerRecorder", "ProfilerRecorderSample"}},
    {"Core", "QuarnEngine._Scripting.APIUpdating", {"APIUpdaterRuntimeHelpers"}},
    {"Core", "QuarnEngine", {
     "AnimationCurve", "Application", "AssemblyVersion", "AssemblyFullName", "AssemblyIsEditorAssembly",
     "YieldInstruction", "AsyncOperation", "AttributeHelperEngine", "Object", "Component", "Behaviour", "BlendShape",
     "BoneWeight", "BoneWeight1", "BootConfigData", "Vector3", "Bounds", "BoundsInt", "BuildCompression",
     "CachedAssetBundle", "CacheIndex", "Camera", "ClassLibraryInitializer", "Color", "Color32", "ColorGamut",
     "ColorPrimaries", "ComputeBuffer", "ComputeShader", "ContextMenu", "Coroutine", "Texture", "Cubemap",
     "CubemapArray", "CullingGroup", "RenderTexture", "CustomRenderTexture", "CustomRenderTextureManager",
     "CustomRenderTextureUpdateZone", "Debug", "DefaultExecutionOrder", "DisallowMultipleComponent", "Display",
     "DisplayInfo", "EnumInfo"}},
    {"Core", "QuarnEngine.Events", {
     "QuarnEventBase", "QuarnEvent", "QuarnEvent`1", "QuarnEvent`2", "QuarnEvent`3", "QuarnEvent`4"}},
    {"Core", "QuarnEngine", {
     "ExcludeFromObjectFactoryAttribute", "ExcludeFromPresetAttribute", "ExecuteAlways", "ExecuteInEditMode"}},
    {"Core", "QuarnEngine.Experimental.GlobalIllumination", {"LightDataGI", "Lightmapping"}},
    {"Core", "QuarnEngine.Experimental.Playables", {
     "CameraPlayable", "MaterialEffectPlayable", "TextureMixerPlayable", "TexturePlayableOutput"}},
    {"Core", "QuarnEngine.Experimental.Rendering", {
     "BuiltinRuntimeReflectionSystem", "RayTracingSubMeshFlags", "ScriptableRuntimeReflectionSystemSettings",
     "ScriptableRuntimeReflectionSystemWrapper"}},
    {"Core", "QuarnEngine.Experimental.Q2D", {"SpriteIntermediateRendererInfo", "SpriteRendererGroup"}},
    {"Core", "QuarnEngine", {
     "ExposedReference`1", "ExtensionOfNativeClassAttribute", "FailedToLoadScriptObject", "GameObject", "Gradient",
     "GradientAlphaKey", "GradientColorKey", "GraphicsBuffer", "Hash128", "HDROutputSettings", "HelpURLAttribute",
     "HideInInspector", "ImageEffectAfterScale", "ImageEffectOpaque", "ImageEffectTransformsToLDR",
     "ImageEffectUsesCommandBuffer", "PropertyAttribute", "InspectorNameAttribute", "Keyframe", "LayerMask",
     "LightingSettings", "LightmapData", "LightProbes", "LOD", "LowerResBlitTexture"}},
    {"Core", "QuarnEngine.LowLevel", {"PlayerLoopSystemInternal"}},
    {"Core", "QuarnEngine", {
     "ManagedStreamHelpers", "Material", "Matrix4x4", "Mesh", "MeshFilter", "Renderer", "MeshRenderer", "MonoBehaviour",
     "ScriptableObject"}},
    {"Core", "QuarnEngine.Networking.PlayerConnection", {"PlayerConnection"}},
    {"Core", "QuarnEngine", {"ObjectDispatcher", "Plane"}},
    {"Core", "QuarnEngine.Playables", {
     "FrameRate", "Playable", "PlayableAsset", "PlayableBehaviour", "PlayableGraph", "PlayableHandle", "PlayableOutput",
     "PlayableOutputHandle", "ScriptPlayableOutput"}},
    {"Core", "QuarnEngine.PlayerLoop", {"EarlyUpdate"}},
    {"Core", "QuarnEngine.PlayerLoop/EarlyUpdate", {
     "AnalyticsCoreStatsUpdate", "ARCoreUpdate", "ClearIntermediateRenderers", "ClearLines", "DeliverIosPlatformEvents",
     "DispatchEventQueueEvents", "ExecuteMainThreadJobs", "GpuTimestamp", "PerformanceAnalyticsUpdate",
     "Physics2DEarlyUpdate", "PhysicsResetInterpolatedTransformPosition", "PlayerCleanupCachedData",
     "PollHtcsPlayerConnection", "PollPlayerConnection", "PresentBeforeUpdate", "ProcessMouseInWindow",
     "ProcessRemoteInput", "RendererNotifyInvisible", "ResetFrameStatsAfterPresent", "ScriptRunDelayedStartupFrame",
     "SpriteAtlasManagerUpdate", "TangoUpdate", "QuarnWebRequestUpdate", "UpdateAsyncReadbackManager",
     "UpdateCanvasRectTransform", "UpdateContentLoading", "UpdateInputManager", "UpdateKinect",
     "UpdateMainGameViewRect", "UpdatePreloading", "UpdateStreamingManager", "UpdateTextureStreamingManager",
     "XRUpdate"}},
    {"Core", "QuarnEngine.PlayerLoop", {"FixedUpdate"}},
    {"Core", "QuarnEngine.PlayerLoop/FixedUpdate", {
     "AudioFixedUpdate", "ClearLines", "DirectorFixedSampleTime", "DirectorFixedUpdate",
     "DirectorFixedUpdatePostPhysics", "LegacyFixedAnimationUpdate", "NewInputFixedUpdate", "Physics2DFixedUpdate",
     "PhysicsClothFixedUpdate", "PhysicsFixedUpdate", "ScriptRunBehaviourFixedUpdate", "ScriptRunDelayedFixedFrameRate",
     "XRFixedUpdate"}},
    {"Core", "QuarnEngine.PlayerLoop", {"Initialization"}},
    {"Core", "QuarnEngine.PlayerLoop/Initialization", {
     "AsyncUploadTimeSlicedUpdate", "DirectorSampleTime", "ProfilerStartFrame", "SynchronizeInputs", "SynchronizeState",
     "UpdateCameraMotionVectors", "XREarlyUpdate"}},
    {"Core", "QuarnEngine.PlayerLoop", {"PostLateUpdate"}},
    {"Core", "QuarnEngine.PlayerLoop/PostLateUpdate", {
     "BatchModeUpdate", "ClearImmediateRenderers", "DirectorLateUpdate", "DirectorRenderImage",
     "EndGraphicsJobsAfterScriptLateUpdate", "EnlightenRuntimeUpdate", "ExecuteGameCenterCallbacks",
     "FinishFrameRendering", "GraphicsWarmupPreloadedShaders", "GUIClearEvents", "InputEndFrame",
     "MemoryFrameMaintenance", "ObjectDispatcherPostLateUpdate", "ParticleSystemEndUpdateAll",
     "PhysicsSkinnedClothBeginUpdate", "PhysicsSkinnedClothFinishUpdate", "PlayerEmitCanvasGeometry",
     "PlayerRenderUIEBatchModeOffscreen", "PlayerSendFrameComplete", "PlayerSendFramePostPresent",
     "PlayerSendFrameStarted", "PlayerUpdateCanvases", "PresentAfterDraw", "ProcessWebSendMessages", "ProfilerEndFrame",
     "ProfilerSynchronizeStats", "ResetInputAxis", "ScriptRunDelayedDynamicFrameRate", "ShaderHandleErrors",
     "SortingGroupsUpdate", "ThreadedLoadingDebug", "TriggerEndOfFrameCallbacks", "UpdateAllRenderers",
     "UpdateAllSkinnedMeshes", "UpdateAudio", "UpdateCanvasRectTransform", "UpdateCaptureScreenshot",
     "UpdateCustomRenderTextures", "UpdateLightProbeProxyVolumes", "UpdateRectTransform", "UpdateResolution",
     "UpdateSubstance", "UpdateVideo", "UpdateVideoTextures", "VFXUpdate", "XRPostLateUpdate", "XRPostPresent",
     "XRPreEndFrame"}},
    {"Core", "QuarnEngine.PlayerLoop", {"PreLateUpdate"}},
    {"Core", "QuarnEngine.PlayerLoop/PreLateUpdate", {
     "AIUpdatePostScript", "ConstraintManagerUpdate", "DirectorDeferredEvaluate", "DirectorUpdateAnimationBegin",
     "DirectorUpdateAnimationEnd", "EndGraphicsJobsAfterScriptUpdate", "LegacyAnimationUpdate",
     "ParticleSystemBeginUpdateAll", "Physics2DLateUpdate", "PhysicsLateUpdate", "ScriptRunBehaviourLateUpdate",
     "UIElementsUpdatePanels", "UpdateMasterServerInterface", "UpdateNetworkManager"}},
    {"Core", "QuarnEngine.PlayerLoop", {"PreUpdate"}},
    {"Core", "QuarnEngine.PlayerLoop/PreUpdate", {
     "AIUpdate", "CheckTexFieldInput", "IMGUISendQueuedEvents", "NewInputUpdate", "Physics2DUpdate",
     "PhysicsClothUpdate", "PhysicsUpdate", "SendMouseEvents", "UpdateVideo", "WindUpdate"}},
    {"Core", "QuarnEngine.PlayerLoop", {"TimeUpdate"}},
    {"Core", "QuarnEngine.PlayerLoop/TimeUpdate", {"WaitForLastPresentationAndUpdateTime"}},
    {"Core", "QuarnEngine.PlayerLoop", {"Update"}},
    {"Core", "QuarnEngine.PlayerLoop/Update", {
     "DirectorUpdate", "ScriptRunBehaviourUpdate", "ScriptRunDelayedDynamicFrameRate", "ScriptRunDelayedTasks"}},
    {"Core", "QuarnEngine", {"PreferBinarySerialization", "PreloadData"}},
    {"Core", "QuarnEngine.Profiling", {"Sampler", "CustomSampler", "Profiler", "Recorder"}},
    {"Core", "QuarnEngine", {
     "PropertyName", "QualitySettings", "Quaternion", "Rect", "RectInt", "RectOffset", "Transform", "RectTransform",
     "ReflectionProbe"}},
    {"Core", "QuarnEngine.Rendering", {
     "AsyncGPUReadbackRequest", "AsyncRequestNativeArrayData", "BatchCullingContext", "BatchID", "BatchMaterialID",
     "BatchMeshID", "BatchRendererCullingOutput", "BatchRendererGroup", "CameraProperties", "CommandBuffer",
     "CommandBufferExtensions", "CoreCameraValues", "CullingSplit", "GlobalKeyword", "GraphicsDeviceType",
     "GraphicsFence", "LocalKeyword", "OnDemandRendering", "PassIdentifier", "PlatformKeywordSet",
     "ReflectionProbeBlendInfo", "RenderPipelineManager", "ScriptableCullingParameters", "ShaderKeyword",
     "ShaderKeywordSet", "ShaderKeywordType", "ShadowDrawingSettings", "ShadowSplitData", "SphericalHarmonicsL2",
     "SupportedRenderingFeatures", "VertexAttributeDescriptor", "VisibleLight", "VisibleReflectionProbe"}},
    {"Core", "QuarnEngine", {"RequireComponent", "Resolution", "ResourceRequest"}},
    {"Core", "QuarnEngine.Scripting", {"PreserveAttribute"}},
    {"Core", "QuarnEngine", {"RuntimeInitializeOnLoadMethodAttribute"}},
    {"Core", "QuarnEngine.SceneManagement", {"SceneManager"}},
    {"Core", "QuarnEngine", {"ScriptingUtility"}},
    {"Core", "QuarnEngine.Serialization", {"FormerlySerializedAsAttribute"}},
    {"Core", "QuarnEngine", {
     "SerializeField", "SerializeReference", "SetupCoroutine", "SkinnedMeshRenderer", "Sprite", "SpriteRenderer",
     "StackTraceUtility"}},
    {"Core", "QuarnEngine.TestTools", {"ExcludeFromCoverageAttribute"}},
    {"Core", "QuarnEngine", {"Texture2D", "Texture2DArray", "Texture3D", "TrackedReference", "TransferFunction"}},
    {"Core", "QuarnEngine.Q2D", {"SpriteAtlasManager", "SpriteBone"}},
    {"Core", "QuarnEngine", {
     "UnhandledExceptionHandler", "QuarnException", "QuarnSynchronizationContext", "Vector2", "Vector2Int",
     "Vector3Int", "Vector4", "WaitForEndOfFrame", "WaitForFixedUpdate", "WaitForSeconds", "WhitePoint"}},
    {"Core", "QuarnEngine.Windows.Speech", {"DictationRecognizer", "PhraseRecognitionSystem", "PhraseRecognizer"}},
    {"Core", "QuarnEngine.Windows.WebCam", {"CameraParameters", "PhotoCapture", "VideoCapture"}},
    {"InputLegacy", "QuarnEngine", {"SendMouseEvents"}},
    {"ParticleSystem", "QuarnEngine", {"ParticleCollisionEvent", "ParticleSystem"}},
    {"ParticleSystem", "QuarnEngine/ParticleSystem", {"Particle"}},
    {"ParticleSystem", "QuarnEngine", {"ParticleSystemRenderer", "ParticleSystemVertexStream"}},
    {"AssetBundle", "QuarnEngine", {
     "AssetBundleCreateRequest", "AssetBundleLoadingCache", "AssetBundleRecompressOperation", "AssetBundleRequest",
     "AssetBundleUnloadOperation"}},
    {"GameCenter", "QuarnEngine.SocialPlatforms.GameCenter", {
     "GameCenterPlatform", "GcAchievementData", "GcAchievementDescriptionData", "GcScoreData", "GcUserProfileData"}},
    {"Video", "QuarnEngine.Experimental.Video", {"VideoClipPlayable"}},
    {"Video", "QuarnEngine.Video", {
     "Video3DLayout", "VideoAspectRatio", "VideoAudioOutputMode", "VideoClip", "VideoPlayer", "VideoRenderMode",
     "VideoSource", "VideoTimeReference", "VideoTimeSource", "VideoTimeUpdateMode"}},
    {"Video", "QuarnEngineInternal.Video", {
     "VideoAlphaLayout", "VideoError", "VideoPixelFormat", "VideoPlayback", "VideoPlaybackMgr"}},
    {"XR", "QuarnEngine.XR", {
     "Bone", "Eyes", "Hand", "InputDevice", "InputDevices", "InputFeatureUsage", "InputTracking", "MeshChangeState",
     "MeshGenerationOptions", "MeshGenerationResult", "MeshGenerationStatus", "MeshId", "MeshInfo", "MeshTransform",
     "MeshVertexAttributes", "XRDisplaySubsystem", "XRDisplaySubsystemDescriptor", "XRInputSubsystem",
     "XRInputSubsystemDescriptor", "XRMeshSubsystem", "XRMeshSubsystemDescriptor", "XRNodeState"}},
    {"AI", "QuarnEngine.AI", {"NavMesh", "NavMeshBuildSource", "NavMeshTriangulation"}},
    {"AndroidJNI", "QuarnEngine", {"_AndroidJNIHelper", "AndroidJNIHelper"}},
    {"Director", "QuarnEngine.Playables", {"PlayableDirector"}},
    {"Physics", "QuarnEngine", {
     "Collider", "BoxCollider", "CapsuleCollider", "ContactPair", "ContactPoint", "ControllerColliderHit",
     "MeshCollider", "Physics", "RaycastHit", "SphereCollider"}},
    {"UI", "QuarnEngine", {"Canvas"}},
    {"TextCoreFontEngine", "QuarnEngine.TextCore", {"FaceInfo", "Glyph", "GlyphMetrics", "GlyphRect"}},
    {"TextCoreFontEngine", "QuarnEngine.TextCore.LowLevel", {
     "AlternateSubstitutionRecord", "ChainingContextualSubstitutionRecord", "ContextualSubstitutionRecord",
     "FontReference", "GlyphAdjustmentRecord", "GlyphAnchorPoint", "GlyphIDSequence", "GlyphLoadFlags",
     "GlyphMarshallingStruct", "GlyphPackingMode", "GlyphPairAdjustmentRecord", "GlyphRenderMode", "GlyphValueRecord",
     "LigatureSubstitutionRecord", "MarkPositionAdjustment", "MarkToBaseAdjustmentRecord", "MarkToMarkAdjustmentRecord",
     "MultipleSubstitutionRecord", "OTL_Feature", "OTL_Language", "OTL_Lookup", "OTL_Script", "OTL_Table",
     "SequenceLookupRecord", "SingleSubstitutionRecord"}},
    {"TextRendering", "QuarnEngine", {
     "CharacterInfo", "Font", "TextGenerator", "UICharInfo", "UILineInfo", "UIVertex"}},
    {"QuarnAnalytics", "QuarnEngine.Analytics", {"AnalyticsSessionInfo", "AnalyticsSessionState", "ContinuousEvent"}},
    {"QuarnAnalytics", "QuarnEngine", {"RemoteConfigSettings"}},
    {"QuarnAnalytics", "QuarnEngine/RemoteConfigSettingsHelper", {"Tag"}},
    {"QuarnAnalytics", "QuarnEngine", {"RemoteSettings"}},
    {"VFX", "QuarnEngine.VFX", {
     "VFXBatchedEffectInfo", "VFXBatchInfo", "VFXCameraXRSettings", "VFXEventAttribute", "VFXExposedProperty",
     "VFXExpressionValues", "VFXManager", "VFXParticleSystemInfo", "VFXSpawnerCallbacks", "VFXSpawnerState",
     "VisualEffect", "VisualEffectObject", "VisualEffectAsset"}},
    {"Accessibility", "QuarnEngine.Accessibility", {"VisionUtility"}},
    {"Audio", "QuarnEngine.Audio", {"AudioClipPlayable", "AudioMixerPlayable", "AudioPlayableOutput"}},
    {"Audio", "QuarnEngine", {"AudioClip", "AudioSettings"}},
    {"Audio", "QuarnEngine.Experimental.Audio", {"AudioSampleProvider"}},
    {"Audio", "QuarnEngine", {"WebCamDevice"}},
    {"IMGUI", "QuarnEngine", {
     "Event", "GUI", "GUIContent", "GUILayoutEntry", "GUILayoutGroup", "GUIScrollGroup", "GUISkin", "GUIStyle",
     "GUITargetAttribute", "GUIUtility", "ScrollViewState", "SliderState", "TextEditor"}},
    {"Input", "QuarnEngineInternal.Input", {"NativeInputSystem"}},
    {"QuarnWebRequest", "QuarnEngine.Networking", {
     "CertificateHandler", "DownloadHandler", "QuarnWebRequestAsyncOperation"}},
    {"QuarnWebRequest", "QuarnEngineInternal", {"WebRequestUtils"}},
    {"VR", "QuarnEngine.XR", {"XRDevice"}},
    {"VirtualTexturing", "QuarnEngine.Rendering.VirtualTexturing/Debugging", {"Handle"}},
    {"VirtualTexturing", "QuarnEngine.Rendering.VirtualTexturing", {"GPUCacheSetting"}},
    {"VirtualTexturing", "QuarnEngine.Rendering.VirtualTexturing/Procedural", {
     "CPUTextureStackRequestLayerParameters", "CPUTextureStackRequestParameters",
     "GPUTextureStackRequestLayerParameters", "GPUTextureStackRequestParameters", "ProceduralTextureStackRequestStatus",
     "RequestHandlePayload"}},
    {"AR", "QuarnEngine.XR.Tango", {"PoseData"}},
    {"Animation", "QuarnEngine", {"AnimationEvent"}},
    {"Animation", "QuarnEngine.Animations", {
     "AimConstraint", "AnimationClipPlayable", "AnimationHumanStream", "AnimationLayerMixerPlayable",
     "AnimationMixerPlayable", "AnimationMotionXToDeltaPlayable", "AnimationOffsetPlayable", "AnimationPlayableOutput",
     "AnimationPosePlayable", "AnimationRemoveScalePlayable", "AnimationScriptPlayable", "AnimationStream",
     "AnimatorControllerPlayable", "ConstraintSource", "DiscreteEvaluationAttribute", "LookAtConstraint",
     "NotKeyableAttribute", "ParentConstraint", "PositionConstraint", "RotationConstraint", "ScaleConstraint"}},
    {"Animation", "QuarnEngine", {
     "AnimationState", "Animator", "AnimatorClipInfo", "AnimatorControllerParameter", "RuntimeAnimatorController",
     "AnimatorOverrideController", "AnimatorStateInfo", "AnimatorTransitionInfo", "Avatar", "AvatarMask", "HumanBone",
     "SharedBetweenAnimatorsAttribute", "SkeletonBone", "StateMachineBehaviour"}},
    {"Cloth", "QuarnEngine", {"ClothSkinningCoefficient", "ClothSphereColliderPair"}},
    {"Physics2D", "QuarnEngine", {
     "Collider2D", "Collision2D", "ContactFilter2D", "ContactPoint2D", "Physics2D", "PhysicsJobOptions2D",
     "PhysicsShape2D", "RaycastHit2D"}},
    {"Subsystems", "QuarnEngine", {
     "IntegratedSubsystem", "IntegratedSubsystem`1", "IntegratedSubsystemDescriptor", "IntegratedSubsystemDescriptor`1",
     "Internal_SubsystemDescriptors", "SubsystemManager"}},
    {"Subsystems", "QuarnEngine.Subsystems", {"ExampleSubsystem", "ExampleSubsystemDescriptor"}},
    {"Subsystems", "QuarnEngine.SubsystemsImplementation", {"SubsystemDescriptorStore"}},
    {"UIElements", "QuarnEngine.UIElements", {"UIElementsRuntimeUtilityNative"}},
    {"UIElements", "QuarnEngine.UIElements.UIR", {"Utility"}},
    {"UIElements", "QuarnEngine.Yoga", {"Native"}},
    {"Grid", "QuarnEngine", {"GridLayout"}},
    {"Terrain", "QuarnEngine", {
     "DetailInstanceTransform", "DetailPrototype", "PatchExtents", "SplatPrototype", "Terrain", "TerrainCallbacks",
     "TerrainData", "TerrainLayer"}},
    {"Terrain", "QuarnEngine.TerrainUtils", {"TerrainUtility"}},
    {"Terrain", "QuarnEngine", {"TreeInstance", "TreePrototype"}},
    {"Tilemap", "QuarnEngine.Tilemaps", {
     "ITilemap", "TileBase", "Tile", "TileAnimationData", "TileChangeData", "TileData", "TileDataNative", "Tilemap"}},
    {"Tilemap", "QuarnEngine.Tilemaps/Tilemap", {"SyncTile"}},
    {"Tilemap", "QuarnEngine.Tilemaps", {"TilemapRenderer"}},
};
// clang-format on

inline constexpr size_t kScriptingProxyCount = []
{
    // Runs in the compiler, since the result is a constexpr variable, and can therefore give the
    // registry's array its size. Nobody has to keep a number in step with the table by hand.
    size_t count = 0;
    // Sizes add up in table order. The first three groups have 3, 11 and 7 names, so together they
    // fill the slots 0 to 20, and "ArchiveFileInfo", the first name of the fourth group, gets slot
    // 21. A name listed twice in the same scope would count twice, though the search would never
    // get to its second slot.
    for (const ScriptingProxyGroup& group : kScriptingProxies)
        count += group.classNames.size();
    // One more than the highest index that a ScriptingProxyName can get from its constructor,
    // which is why the registry's Get needs no range check.
    return count;
}();

/// The name of a proxy, for which the compiler finds the place in the table. Other names don't compile.
/// "::Scripting::QuarnEngine::Events::QuarnEvent_1Proxy" is that of "QuarnEvent`1" in "QuarnEngine.Events".
struct ScriptingProxyName
{
    // Not explicit, so that a string literal can be passed straight to the registry's Get. As it
    // is consteval, the text has to be known to the compiler; a string put together at run time is
    // not accepted. The search goes through the table name by name, which costs build time for
    // each use but nothing at run time. The index starts at 0 and counts the names passed over, so
    // that on a match it is already the result.
    consteval ScriptingProxyName(const char* name) : index(0)
    {
        // Groups whose scope doesn't fit are walked as well, since their names take up slots too.
        // Leaving such a group early would need its size added to the index.
        for (const ScriptingProxyGroup& group : kScriptingProxies)
        {
            // Works from the inside out: first the common prefix goes, then the scope, then the
            // separator. From "::Scripting::QuarnEngine::Events::QuarnEvent_1Proxy" the scope
            // "QuarnEngine.Events" leaves "QuarnEvent_1Proxy". Null from one step passes through
            // the next ones. The last step keeps a scope from matching half a word: for a name in
            // "QuarnEngineInternal::Video", the scope "QuarnEngine" leaves "Internal::Video" and
            // so on, which doesn't begin with "::", so the result is null.
            const char* inScope = Skip(Skip(Skip(name, "::Scripting::"), group.scope), "::");
            for (const char* className : group.classNames)
            {
                // Stays null for the whole group when the scope didn't fit, and the loop then does
                // no more than count. A shorter scope can fit by itself: "QuarnEngine" leaves
                // "Events::QuarnEvent_1Proxy" of the name above. The class "Event" even matches
                // the start of that, but what remains is "s::QuarnEvent_1Proxy", so the next test
                // turns it down.
                const char* suffix = Skip(inScope, className);
                // The rest has to be exactly "Proxy", because one class name may begin with
                // another. For "BoneWeight1Proxy", the class "BoneWeight" leaves "1Proxy" and is
                // passed over, and the next one, "BoneWeight1", leaves "Proxy" and matches. Null
                // is tested first, as a string_view can't be made from a null pointer.
                if (suffix && std::string_view(suffix) == "Proxy")
                    return;
                // Counts each name that didn't match, across group borders.
                // "::Scripting::Quarn::Collections::ReadOnlyAttributeProxy" passes the 3 names of
                // the first group, whose scope fits, the 11 of the second, whose scope doesn't,
                // and 5 in the third, which gives index 19. Fill puts that class into the same
                // slot, since it moves on by one for each name too.
                ++index;
            }
        }
        // Reached only when no name in the table matched. A throw that is evaluated can't be part
        // of a constant expression, so the call fails to compile and nothing is ever thrown at run
        // time. Besides a misspelled name, this catches one whose class was taken out of the table
        // while native code still uses it.
        throw "There is no such proxy.";
    }

    // The slot in the registry's array, below kScriptingProxyCount. It says where the class is
    // kept, not that scripts have it: the scriptClass of that slot may be null, and is null before
    // Fill and after Clear.
    size_t index;

private:
    /// The rest of a proxy's name behind that of its script; null when it begins differently.
    static consteval const char* Skip(const char* name, const char* scriptName)
    {
        // Consumes both texts in step until the script's name ends or a mismatch sets the proxy's
        // name to null, which ends the loop as well. If the proxy's name is the shorter one, its
        // terminator differs from the character that is expected, so nothing behind it is read. A
        // null that comes in goes straight out again, which is what lets the calls be nested.
        for (; name && *scriptName; ++scriptName)
        {
            // One character of the script's name stands for two here: "QuarnEngine/ParticleSystem"
            // fits "QuarnEngine::ParticleSystem". The second colon is looked at only if the first
            // is there, which keeps the read within the text. In the other branch a backtick fits
            // an underscore, since C++ names can't contain a backtick, and the rest has to be
            // equal, case included. The colons of "::Scripting::" and "::" go through that branch
            // one by one, and an underscore, as in "OTL_Feature", fits itself.
            if (*scriptName == '.' || *scriptName == '/')
                name = name[0] == ':' && name[1] == ':' ? name + 2 : nullptr;
            else
                name = *name == (*scriptName == '`' ? '_' : *scriptName) ? name + 1 : nullptr;
        }
        // Points into the text that was passed in, so nothing is copied and the next call can
        // carry on from there. A name that is used up entirely gives a pointer to its terminator,
        // an empty rest, which is not the same as null.
        return name;
    }
};
