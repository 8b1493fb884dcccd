/*
 * Keeps one list of the script classes and methods that native code needs, and generates from it
 * both the members of a struct and the lookups that fill them. The list is a macro that takes two
 * other macros, one applied to class entries and one to method entries. The struct passes macros
 * that declare pointers, and Find, in the source file, passes macros that assign them, so the two
 * can't drift apart. Callers get the filled struct from the getter and read members by name,
 * checking for null where the script side may lack an entry.
 */
#pragma once

#include "Runtime/Mono/ScriptingTypes.h"

#include <cstddef>

// Script classes and methods of "QuarnEngine.CoreModule.dll" that native code needs: name of the member, what happens
// when the script side lacks it, namespace, class, method. Nested classes are written Outer/Inner.
// clang-format off
#define CORE_SCRIPTING_CLASSES(SCRIPTING_CLASS, SCRIPTING_METHOD) \
    SCRIPTING_CLASS(Allocator, kSilent, "Quarn.Collections", "Allocator") \
    SCRIPTING_CLASS(DeallocateOnJobCompletionAttribute, kLogMissing, "Quarn.Collections", "DeallocateOnJobCompletionAttribute") \
    SCRIPTING_CLASS(LeakCategory, kSilent, "Quarn.Collections", "LeakCategory") \
    SCRIPTING_CLASS(NativeContainerAttribute, kLogMissing, "Quarn.Collections.LowLevel.Unsafe", "NativeContainerAttribute") \
    SCRIPTING_CLASS(NativeContainerIsAtomicWriteOnlyAttribute, kLogMissing, "Quarn.Collections.LowLevel.Unsafe", "NativeContainerIsAtomicWriteOnlyAttribute") \
    SCRIPTING_CLASS(NativeContainerIsReadOnlyAttribute, kLogMissing, "Quarn.Collections.LowLevel.Unsafe", "NativeContainerIsReadOnlyAttribute") \
    SCRIPTING_CLASS(NativeContainerNeedsThreadIndexAttribute, kLogMissing, "Quarn.Collections.LowLevel.Unsafe", "NativeContainerNeedsThreadIndexAttribute") \
    SCRIPTING_CLASS(NativeContainerSupportsDeallocateOnJobCompletionAttribute, kLogMissing, "Quarn.Collections.LowLevel.Unsafe", "NativeContainerSupportsDeallocateOnJobCompletionAttribute") \
    SCRIPTING_CLASS(NativeContainerSupportsDeferredConvertListToArray, kLogMissing, "Quarn.Collections.LowLevel.Unsafe", "NativeContainerSupportsDeferredConvertListToArray") \
    SCRIPTING_CLASS(NativeContainerSupportsMinMaxWriteRestrictionAttribute, kLogMissing, "Quarn.Collections.LowLevel.Unsafe", "NativeContainerSupportsMinMaxWriteRestrictionAttribute") \
    SCRIPTING_CLASS(NativeDisableContainerSafetyRestrictionAttribute, kLogMissing, "Quarn.Collections.LowLevel.Unsafe", "NativeDisableContainerSafetyRestrictionAttribute") \
    SCRIPTING_CLASS(NativeDisableUnsafePtrRestrictionAttribute, kLogMissing, "Quarn.Collections.LowLevel.Unsafe", "NativeDisableUnsafePtrRestrictionAttribute") \
    SCRIPTING_CLASS(NativeSetClassTypeToNullOnScheduleAttribute, kLogMissing, "Quarn.Collections.LowLevel.Unsafe", "NativeSetClassTypeToNullOnScheduleAttribute") \
    SCRIPTING_CLASS(NativeSetThreadIndexAttribute, kLogMissing, "Quarn.Collections.LowLevel.Unsafe", "NativeSetThreadIndexAttribute") \
    SCRIPTING_METHOD(NativeArrayDisposeJob_RegisterNativeArrayDisposeJobReflectionData, kLogMissing, "Quarn.Collections", "NativeArrayDisposeJob", "RegisterNativeArrayDisposeJobReflectionData") \
    SCRIPTING_CLASS(NativeDisableParallelForRestrictionAttribute, kLogMissing, "Quarn.Collections", "NativeDisableParallelForRestrictionAttribute") \
    SCRIPTING_CLASS(NativeFixedLengthAttribute, kLogMissing, "Quarn.Collections", "NativeFixedLengthAttribute") \
    SCRIPTING_CLASS(NativeLeakDetectionMode, kSilent, "Quarn.Collections", "NativeLeakDetectionMode") \
    SCRIPTING_CLASS(NativeMatchesParallelForLengthAttribute, kLogMissing, "Quarn.Collections", "NativeMatchesParallelForLengthAttribute") \
    SCRIPTING_CLASS(ReadOnlyAttribute, kLogMissing, "Quarn.Collections", "ReadOnlyAttribute") \
    SCRIPTING_CLASS(WriteOnlyAttribute, kLogMissing, "Quarn.Collections", "WriteOnlyAttribute") \
    SCRIPTING_CLASS(ArchiveFileInfo, kLogMissing, "Quarn.IO.Archive", "ArchiveFileInfo") \
    SCRIPTING_CLASS(ArchiveFileInterface, kLogMissing, "Quarn.IO.Archive", "ArchiveFileInterface") \
    SCRIPTING_CLASS(ArchiveHandle, kLogMissing, "Quarn.IO.Archive", "ArchiveHandle") \
    SCRIPTING_CLASS(ArchiveStatus, kLogMissing, "Quarn.IO.Archive", "ArchiveStatus") \
    SCRIPTING_CLASS(AsyncReadManagerMetricsFilters, kLogMissing, "Quarn.IO.LowLevel.Unsafe", "AsyncReadManagerMetricsFilters") \
    SCRIPTING_CLASS(AsyncReadManagerRequestMetric, kLogMissing, "Quarn.IO.LowLevel.Unsafe", "AsyncReadManagerRequestMetric") \
    SCRIPTING_CLASS(FileState, kLogMissing, "Quarn.IO.LowLevel.Unsafe", "FileState") \
    SCRIPTING_CLASS(Priority, kLogMissing, "Quarn.IO.LowLevel.Unsafe", "Priority") \
    SCRIPTING_METHOD(JobsUtility_InvokePanicFunction, kLogMissing, "Quarn.Jobs.LowLevel.Unsafe", "JobsUtility", "InvokePanicFunction") \
    SCRIPTING_CLASS(IgnoredByDeepProfilerAttribute, kLogMissing, "Quarn.Profiling", "IgnoredByDeepProfilerAttribute") \
    SCRIPTING_CLASS(ProfilerRecorderDescription, kSilent, "Quarn.Profiling.LowLevel.Unsafe", "ProfilerRecorderDescription") \
    SCRIPTING_CLASS(ProfilerRecorderHandle, kSilent, "Quarn.Profiling.LowLevel.Unsafe", "ProfilerRecorderHandle") \
    SCRIPTING_CLASS(ProfilerUnsafeUtility, kSilent, "Quarn.Profiling.LowLevel.Unsafe", "ProfilerUnsafeUtility") \
    SCRIPTING_METHOD(MemoryProfiler_PrepareMetadata, kLogMissing, "Quarn.Profiling.Memory", "MemoryProfiler", "PrepareMetadata") \
    SCRIPTING_METHOD(MemoryProfiler_FinalizeSnapshot, kLogMissing, "Quarn.Profiling.Memory", "MemoryProfiler", "FinalizeSnapshot") \
    SCRIPTING_METHOD(MemoryProfiler_SaveScreenshotToDisk, kLogMissing, "Quarn.Profiling.Memory", "MemoryProfiler", "SaveScreenshotToDisk") \
    SCRIPTING_CLASS(ProfilerCategory, kSilent, "Quarn.Profiling", "ProfilerCategory") \
    SCRIPTING_CLASS(ProfilerMarker, kSilent, "Quarn.Profiling", "ProfilerMarker") \
    SCRIPTING_CLASS(ProfilerMarker_AutoScope, kSilent, "Quarn.Profiling", "ProfilerMarker/AutoScope") \
    SCRIPTING_CLASS(ProfilerRecorder, kSilent, "Quarn.Profiling", "ProfilerRecorder") \
    SCRIPTING_CLASS(ProfilerRecorderSample, kSilent, "Quarn.Profiling", "ProfilerRecorderSample") \
    SCRIPTING_METHOD(APIUpdaterRuntimeHelpers_GetMovedFromAttributeDataForType, kLogMissing, "QuarnEngine._Scripting.APIUpdating", "APIUpdaterRuntimeHelpers", "GetMovedFromAttributeDataForType") \
    SCRIPTING_METHOD(APIUpdaterRuntimeHelpers_GetObsoleteTypeRedirection, kLogMissing, "QuarnEngine._Scripting.APIUpdating", "APIUpdaterRuntimeHelpers", "GetObsoleteTypeRedirection") \
    SCRIPTING_CLASS(AnimationCurve, kLogMissing, "QuarnEngine", "AnimationCurve") \
    SCRIPTING_METHOD(Application_HasLogCallback, kLogMissing, "QuarnEngine", "Application", "HasLogCallback") \
    SCRIPTING_METHOD(Application_Internal_ApplicationWantsToQuit, kLogMissing, "QuarnEngine", "Application", "Internal_ApplicationWantsToQuit") \
    SCRIPTING_METHOD(Application_CallLogCallback, kLogMissing, "QuarnEngine", "Application", "CallLogCallback") \
    SCRIPTING_METHOD(Application_CallLowMemory, kLogMissing, "QuarnEngine", "Application", "CallLowMemory") \
    SCRIPTING_METHOD(Application_Internal_ApplicationQuit, kLogMissing, "QuarnEngine", "Application", "Internal_ApplicationQuit") \
    SCRIPTING_METHOD(Application_Internal_ApplicationUnload, kLogMissing, "QuarnEngine", "Application", "Internal_ApplicationUnload") \
    SCRIPTING_METHOD(Application_InvokeDeepLinkActivated, kLogMissing, "QuarnEngine", "Application", "InvokeDeepLinkActivated") \
    SCRIPTING_METHOD(Application_InvokeFocusChanged, kLogMissing, "QuarnEngine", "Application", "InvokeFocusChanged") \
    SCRIPTING_METHOD(Application_InvokeOnBeforeRender, kLogMissing, "QuarnEngine", "Application", "InvokeOnBeforeRender") \
    SCRIPTING_CLASS(AssemblyFullName, kLogMissing, "QuarnEngine", "AssemblyFullName") \
    SCRIPTING_CLASS(AssemblyIsEditorAssembly, kLogMissing, "QuarnEngine", "AssemblyIsEditorAssembly") \
    SCRIPTING_CLASS(AssemblyVersion, kLogMissing, "QuarnEngine", "AssemblyVersion") \
    SCRIPTING_CLASS(AsyncOperation, kLogMissing, "QuarnEngine", "AsyncOperation") \
    SCRIPTING_METHOD(AsyncOperation_InvokeCompletionEvent, kLogMissing, "QuarnEngine", "AsyncOperation", "InvokeCompletionEvent") \
    SCRIPTING_METHOD(AttributeHelperEngine_CheckIsEditorScript, kLogMissing, "QuarnEngine", "AttributeHelperEngine", "CheckIsEditorScript") \
    SCRIPTING_METHOD(AttributeHelperEngine_GetDefaultExecutionOrderFor, kLogMissing, "QuarnEngine", "AttributeHelperEngine", "GetDefaultExecutionOrderFor") \
    SCRIPTING_METHOD(AttributeHelperEngine_GetParentTypeDisallowingMultipleInclusion, kLogMissing, "QuarnEngine", "AttributeHelperEngine", "GetParentTypeDisallowingMultipleInclusion") \
    SCRIPTING_METHOD(AttributeHelperEngine_GetRequiredComponents, kLogMissing, "QuarnEngine", "AttributeHelperEngine", "GetRequiredComponents") \
    SCRIPTING_CLASS(Behaviour, kSilent, "QuarnEngine", "Behaviour") \
    SCRIPTING_CLASS(BlendShape, kSilent, "QuarnEngine", "BlendShape") \
    SCRIPTING_CLASS(BoneWeight, kSilent, "QuarnEngine", "BoneWeight") \
    SCRIPTING_CLASS(BoneWeight1, kSilent, "QuarnEngine", "BoneWeight1") \
    SCRIPTING_METHOD(BootConfigData_WrapBootConfigData, kLogMissing, "QuarnEngine", "BootConfigData", "WrapBootConfigData") \
    SCRIPTING_CLASS(Bounds, kSilent, "QuarnEngine", "Bounds") \
    SCRIPTING_CLASS(BoundsInt, kSilent, "QuarnEngine", "BoundsInt") \
    SCRIPTING_CLASS(BuildCompression, kSilent, "QuarnEngine", "BuildCompression") \
    SCRIPTING_CLASS(CachedAssetBundle, kSilent, "QuarnEngine", "CachedAssetBundle") \
    SCRIPTING_CLASS(CacheIndex, kSilent, "QuarnEngine", "CacheIndex") \
    SCRIPTING_CLASS(Camera, kSilent, "QuarnEngine", "Camera") \
    SCRIPTING_METHOD(Camera_FireOnPostRender, kLogMissing, "QuarnEngine", "Camera", "FireOnPostRender") \
    SCRIPTING_METHOD(Camera_FireOnPreCull, kLogMissing, "QuarnEngine", "Camera", "FireOnPreCull") \
    SCRIPTING_METHOD(Camera_FireOnPreRender, kLogMissing, "QuarnEngine", "Camera", "FireOnPreRender") \
    SCRIPTING_METHOD(ClassLibraryInitializer_Init, kLogMissing, "QuarnEngine", "ClassLibraryInitializer", "Init") \
    SCRIPTING_METHOD(ClassLibraryInitializer_InitAssemblyRedirections, kLogMissing, "QuarnEngine", "ClassLibraryInitializer", "InitAssemblyRedirections") \
    SCRIPTING_METHOD(ClassLibraryInitializer_InitStdErrWithHandle, kLogMissing, "QuarnEngine", "ClassLibraryInitializer", "InitStdErrWithHandle") \
    SCRIPTING_CLASS(Color, kSilent, "QuarnEngine", "Color") \
    SCRIPTING_CLASS(Color32, kSilent, "QuarnEngine", "Color32") \
    SCRIPTING_CLASS(ColorGamut, kSilent, "QuarnEngine", "ColorGamut") \
    SCRIPTING_CLASS(ColorPrimaries, kSilent, "QuarnEngine", "ColorPrimaries") \
    SCRIPTING_CLASS(Component, kLogMissing, "QuarnEngine", "Component") \
    SCRIPTING_CLASS(ComputeBuffer, kSilent, "QuarnEngine", "ComputeBuffer") \
    SCRIPTING_CLASS(ComputeShader, kSilent, "QuarnEngine", "ComputeShader") \
    SCRIPTING_METHOD(ComputeShader_FindKernel, kLogMissing, "QuarnEngine", "ComputeShader", "FindKernel") \
    SCRIPTING_CLASS(ContextMenu, kLogMissing, "QuarnEngine", "ContextMenu") \
    SCRIPTING_CLASS(Coroutine, kLogMissing, "QuarnEngine", "Coroutine") \
    SCRIPTING_METHOD(CullingGroup_SendEvents, kLogMissing, "QuarnEngine", "CullingGroup", "SendEvents") \
    SCRIPTING_CLASS(CustomRenderTexture, kSilent, "QuarnEngine", "CustomRenderTexture") \
    SCRIPTING_METHOD(CustomRenderTextureManager_InvokeOnTextureLoaded_Internal, kLogMissing, "QuarnEngine", "CustomRenderTextureManager", "InvokeOnTextureLoaded_Internal") \
    SCRIPTING_METHOD(CustomRenderTextureManager_InvokeOnTextureUnloaded_Internal, kLogMissing, "QuarnEngine", "CustomRenderTextureManager", "InvokeOnTextureUnloaded_Internal") \
    SCRIPTING_CLASS(CustomRenderTextureUpdateZone, kSilent, "QuarnEngine", "CustomRenderTextureUpdateZone") \
    SCRIPTING_METHOD(Debug_CallOverridenDebugHandler, kLogMissing, "QuarnEngine", "Debug", "CallOverridenDebugHandler") \
    SCRIPTING_METHOD(Debug_IsLoggingEnabled, kLogMissing, "QuarnEngine", "Debug", "IsLoggingEnabled") \
    SCRIPTING_CLASS(DefaultExecutionOrder, kSilent, "QuarnEngine", "DefaultExecutionOrder") \
    SCRIPTING_CLASS(DisallowMultipleComponent, kLogMissing, "QuarnEngine", "DisallowMultipleComponent") \
    SCRIPTING_CLASS(Display, kSilent, "QuarnEngine", "Display") \
    SCRIPTING_METHOD(Display_FireDisplaysUpdated, kLogMissing, "QuarnEngine", "Display", "FireDisplaysUpdated") \
    SCRIPTING_METHOD(Display_RecreateDisplayList, kLogMissing, "QuarnEngine", "Display", "RecreateDisplayList") \
    SCRIPTING_CLASS(DisplayInfo, kSilent, "QuarnEngine", "DisplayInfo") \
    SCRIPTING_METHOD(EnumInfo_CreateEnumInfoFromNativeEnum, kSilent, "QuarnEngine", "EnumInfo", "CreateEnumInfoFromNativeEnum") \
    SCRIPTING_CLASS(QuarnEventBase, kSilent, "QuarnEngine.Events", "QuarnEventBase") \
    SCRIPTING_CLASS(ExcludeFromObjectFactoryAttribute, kSilent, "QuarnEngine", "ExcludeFromObjectFactoryAttribute") \
    SCRIPTING_CLASS(ExcludeFromPresetAttribute, kSilent, "QuarnEngine", "ExcludeFromPresetAttribute") \
    SCRIPTING_CLASS(ExecuteAlways, kSilent, "QuarnEngine", "ExecuteAlways") \
    SCRIPTING_CLASS(ExecuteInEditMode, kSilent, "QuarnEngine", "ExecuteInEditMode") \
    SCRIPTING_CLASS(LightDataGI, kSilent, "QuarnEngine.Experimental.GlobalIllumination", "LightDataGI") \
    SCRIPTING_METHOD(Lightmapping_RequestLights, kLogMissing, "QuarnEngine.Experimental.GlobalIllumination", "Lightmapping", "RequestLights") \
    SCRIPTING_METHOD(Lightmapping_ResetDelegate, kLogMissing, "QuarnEngine.Experimental.GlobalIllumination", "Lightmapping", "ResetDelegate") \
    SCRIPTING_METHOD(Lightmapping_SetDelegate, kLogMissing, "QuarnEngine.Experimental.GlobalIllumination", "Lightmapping", "SetDelegate") \
    SCRIPTING_METHOD(Lightmapping_GetDelegate, kLogMissing, "QuarnEngine.Experimental.GlobalIllumination", "Lightmapping", "GetDelegate") \
    SCRIPTING_CLASS(CameraPlayable, kLogMissing, "QuarnEngine.Experimental.Playables", "CameraPlayable") \
    SCRIPTING_CLASS(MaterialEffectPlayable, kLogMissing, "QuarnEngine.Experimental.Playables", "MaterialEffectPlayable") \
    SCRIPTING_CLASS(TextureMixerPlayable, kLogMissing, "QuarnEngine.Experimental.Playables", "TextureMixerPlayable") \
    SCRIPTING_CLASS(TexturePlayableOutput, kLogMissing, "QuarnEngine.Experimental.Playables", "TexturePlayableOutput") \
    SCRIPTING_METHOD(BuiltinRuntimeReflectionSystem_Internal_BuiltinRuntimeReflectionSystem_New, kLogMissing, "QuarnEngine.Experimental.Rendering", "BuiltinRuntimeReflectionSystem", "Internal_BuiltinRuntimeReflectionSystem_New") \
    SCRIPTING_CLASS(RayTracingSubMeshFlags, kSilent, "QuarnEngine.Experimental.Rendering", "RayTracingSubMeshFlags") \
    SCRIPTING_CLASS(ScriptableRuntimeReflectionSystemSettings, kLogMissing, "QuarnEngine.Experimental.Rendering", "ScriptableRuntimeReflectionSystemSettings") \
    SCRIPTING_METHOD(ScriptableRuntimeReflectionSystemSettings_set_Internal_ScriptableRuntimeReflectionSystemSettings_system, kLogMissing, "QuarnEngine.Experimental.Rendering", "ScriptableRuntimeReflectionSystemSettings", "set_Internal_ScriptableRuntimeReflectionSystemSettings_system") \
    SCRIPTING_METHOD(ScriptableRuntimeReflectionSystemSettings_get_Internal_ScriptableRuntimeReflectionSystemSettings_instance, kLogMissing, "QuarnEngine.Experimental.Rendering", "ScriptableRuntimeReflectionSystemSettings", "get_Internal_ScriptableRuntimeReflectionSystemSettings_instance") \
    SCRIPTING_CLASS(ScriptableRuntimeReflectionSystemWrapper, kLogMissing, "QuarnEngine.Experimental.Rendering", "ScriptableRuntimeReflectionSystemWrapper") \
    SCRIPTING_METHOD(ScriptableRuntimeReflectionSystemWrapper_Internal_ScriptableRuntimeReflectionSystemWrapper_TickRealtimeProbes, kLogMissing, "QuarnEngine.Experimental.Rendering", "ScriptableRuntimeReflectionSystemWrapper", "Internal_ScriptableRuntimeReflectionSystemWrapper_TickRealtimeProbes") \
    SCRIPTING_CLASS(SpriteIntermediateRendererInfo, kLogMissing, "QuarnEngine.Experimental.Q2D", "SpriteIntermediateRendererInfo") \
    SCRIPTING_CLASS(SpriteRendererGroup, kLogMissing, "QuarnEngine.Experimental.Q2D", "SpriteRendererGroup") \
    SCRIPTING_CLASS(ExposedReference_1, kSilent, "QuarnEngine", "ExposedReference`1") \
    SCRIPTING_CLASS(ExtensionOfNativeClassAttribute, kLogMissing, "QuarnEngine", "ExtensionOfNativeClassAttribute") \
    SCRIPTING_CLASS(FailedToLoadScriptObject, kLogMissing, "QuarnEngine", "FailedToLoadScriptObject") \
    SCRIPTING_CLASS(GameObject, kSilent, "QuarnEngine", "GameObject") \
    SCRIPTING_CLASS(Gradient, kLogMissing, "QuarnEngine", "Gradient") \
    SCRIPTING_CLASS(GradientAlphaKey, kSilent, "QuarnEngine", "GradientAlphaKey") \
    SCRIPTING_CLASS(GradientColorKey, kSilent, "QuarnEngine", "GradientColorKey") \
    SCRIPTING_CLASS(GraphicsBuffer, kSilent, "QuarnEngine", "GraphicsBuffer") \
    SCRIPTING_CLASS(Hash128, kSilent, "QuarnEngine", "Hash128") \
    SCRIPTING_CLASS(HDROutputSettings, kSilent, "QuarnEngine", "HDROutputSettings") \
    SCRIPTING_CLASS(HelpURLAttribute, kSilent, "QuarnEngine", "HelpURLAttribute") \
    SCRIPTING_CLASS(HideInInspector, kSilent, "QuarnEngine", "HideInInspector") \
    SCRIPTING_CLASS(ImageEffectAfterScale, kSilent, "QuarnEngine", "ImageEffectAfterScale") \
    SCRIPTING_CLASS(ImageEffectOpaque, kSilent, "QuarnEngine", "ImageEffectOpaque") \
    SCRIPTING_CLASS(ImageEffectTransformsToLDR, kSilent, "QuarnEngine", "ImageEffectTransformsToLDR") \
    SCRIPTING_CLASS(ImageEffectUsesCommandBuffer, kSilent, "QuarnEngine", "ImageEffectUsesCommandBuffer") \
    SCRIPTING_CLASS(InspectorNameAttribute, kSilent, "QuarnEngine", "InspectorNameAttribute") \
    SCRIPTING_CLASS(ISerializationCallbackReceiver, kLogMissing, "QuarnEngine", "ISerializationCallbackReceiver") \
    SCRIPTING_METHOD(ISerializationCallbackReceiver_OnAfterDeserialize, kLogMissing, "QuarnEngine", "ISerializationCallbackReceiver", "OnAfterDeserialize") \
    SCRIPTING_METHOD(ISerializationCallbackReceiver_OnBeforeSerialize, kLogMissing, "QuarnEngine", "ISerializationCallbackReceiver", "OnBeforeSerialize") \
    SCRIPTING_CLASS(Keyframe, kLogMissing, "QuarnEngine", "Keyframe") \
    SCRIPTING_CLASS(LayerMask, kSilent, "QuarnEngine", "LayerMask") \
    SCRIPTING_METHOD(LightingSettings_LightingSettingsDontStripMe, kLogMissing, "QuarnEngine", "LightingSettings", "LightingSettingsDontStripMe") \
    SCRIPTING_CLASS(LightmapData, kSilent, "QuarnEngine", "LightmapData") \
    SCRIPTING_METHOD(LightProbes_Internal_CallLightProbesUpdatedFunction, kLogMissing, "QuarnEngine", "LightProbes", "Internal_CallLightProbesUpdatedFunction") \
    SCRIPTING_METHOD(LightProbes_Internal_CallNeedsRetetrahedralizationFunction, kLogMissing, "QuarnEngine", "LightProbes", "Internal_CallNeedsRetetrahedralizationFunction") \
    SCRIPTING_METHOD(LightProbes_Internal_CallTetrahedralizationCompletedFunction, kLogMissing, "QuarnEngine", "LightProbes", "Internal_CallTetrahedralizationCompletedFunction") \
    SCRIPTING_CLASS(LOD, kSilent, "QuarnEngine", "LOD") \
    SCRIPTING_METHOD(LowerResBlitTexture_LowerResBlitTextureDontStripMe, kLogMissing, "QuarnEngine", "LowerResBlitTexture", "LowerResBlitTextureDontStripMe") \
    SCRIPTING_CLASS(PlayerLoopSystemInternal, kLogMissing, "QuarnEngine.LowLevel", "PlayerLoopSystemInternal") \
    SCRIPTING_METHOD(ManagedStreamHelpers_ManagedStreamLength, kLogMissing, "QuarnEngine", "ManagedStreamHelpers", "ManagedStreamLength") \
    SCRIPTING_METHOD(ManagedStreamHelpers_ManagedStreamRead, kLogMissing, "QuarnEngine", "ManagedStreamHelpers", "ManagedStreamRead") \
    SCRIPTING_METHOD(ManagedStreamHelpers_ManagedStreamSeek, kLogMissing, "QuarnEngine", "ManagedStreamHelpers", "ManagedStreamSeek") \
    SCRIPTING_CLASS(Matrix4x4, kSilent, "QuarnEngine", "Matrix4x4") \
    SCRIPTING_CLASS(Mesh, kLogMissing, "QuarnEngine", "Mesh") \
    SCRIPTING_METHOD(MeshFilter_DontStripMeshFilter, kLogMissing, "QuarnEngine", "MeshFilter", "DontStripMeshFilter") \
    SCRIPTING_METHOD(MeshRenderer_DontStripMeshRenderer, kLogMissing, "QuarnEngine", "MeshRenderer", "DontStripMeshRenderer") \
    SCRIPTING_CLASS(MonoBehaviour, kLogMissing, "QuarnEngine", "MonoBehaviour") \
    SCRIPTING_METHOD(MonoBehaviour_RaiseCancellation, kLogMissing, "QuarnEngine", "MonoBehaviour", "RaiseCancellation") \
    SCRIPTING_METHOD(PlayerConnection_ConnectedCallbackInternal, kLogMissing, "QuarnEngine.Networking.PlayerConnection", "PlayerConnection", "ConnectedCallbackInternal") \
    SCRIPTING_METHOD(PlayerConnection_DisconnectedCallback, kLogMissing, "QuarnEngine.Networking.PlayerConnection", "PlayerConnection", "DisconnectedCallback") \
    SCRIPTING_METHOD(PlayerConnection_MessageCallbackInternal, kLogMissing, "QuarnEngine.Networking.PlayerConnection", "PlayerConnection", "MessageCallbackInternal") \
    SCRIPTING_CLASS(Object, kLogMissing, "QuarnEngine", "Object") \
    SCRIPTING_CLASS(ObjectDispatcher, kLogMissing, "QuarnEngine", "ObjectDispatcher") \
    SCRIPTING_CLASS(Plane, kSilent, "QuarnEngine", "Plane") \
    SCRIPTING_CLASS(FrameRate, kSilent, "QuarnEngine.Playables", "FrameRate") \
    SCRIPTING_CLASS(INotificationReceiver, kLogMissing, "QuarnEngine.Playables", "INotificationReceiver") \
    SCRIPTING_METHOD(INotificationReceiver_OnNotify, kLogMissing, "QuarnEngine.Playables", "INotificationReceiver", "OnNotify") \
    SCRIPTING_METHOD(IPlayableBehaviour_OnBehaviourPause, kLogMissing, "QuarnEngine.Playables", "IPlayableBehaviour", "OnBehaviourPause") \
    SCRIPTING_METHOD(IPlayableBehaviour_OnBehaviourPlay, kLogMissing, "QuarnEngine.Playables", "IPlayableBehaviour", "OnBehaviourPlay") \
    SCRIPTING_METHOD(IPlayableBehaviour_OnGraphStart, kLogMissing, "QuarnEngine.Playables", "IPlayableBehaviour", "OnGraphStart") \
    SCRIPTING_METHOD(IPlayableBehaviour_OnGraphStop, kLogMissing, "QuarnEngine.Playables", "IPlayableBehaviour", "OnGraphStop") \
    SCRIPTING_METHOD(IPlayableBehaviour_OnPlayableCreate, kLogMissing, "QuarnEngine.Playables", "IPlayableBehaviour", "OnPlayableCreate") \
    SCRIPTING_METHOD(IPlayableBehaviour_OnPlayableDestroy, kLogMissing, "QuarnEngine.Playables", "IPlayableBehaviour", "OnPlayableDestroy") \
    SCRIPTING_METHOD(IPlayableBehaviour_PrepareFrame, kLogMissing, "QuarnEngine.Playables", "IPlayableBehaviour", "PrepareFrame") \
    SCRIPTING_METHOD(IPlayableBehaviour_ProcessFrame, kLogMissing, "QuarnEngine.Playables", "IPlayableBehaviour", "ProcessFrame") \
    SCRIPTING_CLASS(Playable, kLogMissing, "QuarnEngine.Playables", "Playable") \
    SCRIPTING_CLASS(PlayableAsset, kLogMissing, "QuarnEngine.Playables", "PlayableAsset") \
    SCRIPTING_METHOD(PlayableAsset_Internal_CreatePlayable, kLogMissing, "QuarnEngine.Playables", "PlayableAsset", "Internal_CreatePlayable") \
    SCRIPTING_METHOD(PlayableAsset_Internal_GetPlayableAssetDuration, kLogMissing, "QuarnEngine.Playables", "PlayableAsset", "Internal_GetPlayableAssetDuration") \
    SCRIPTING_CLASS(PlayableBehaviour, kLogMissing, "QuarnEngine.Playables", "PlayableBehaviour") \
    SCRIPTING_CLASS(PlayableGraph, kSilent, "QuarnEngine.Playables", "PlayableGraph") \
    SCRIPTING_CLASS(PlayableHandle, kSilent, "QuarnEngine.Playables", "PlayableHandle") \
    SCRIPTING_CLASS(PlayableOutput, kLogMissing, "QuarnEngine.Playables", "PlayableOutput") \
    SCRIPTING_CLASS(PlayableOutputHandle, kSilent, "QuarnEngine.Playables", "PlayableOutputHandle") \
    SCRIPTING_CLASS(ScriptPlayableOutput, kLogMissing, "QuarnEngine.Playables", "ScriptPlayableOutput") \
    SCRIPTING_CLASS(EarlyUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate") \
    SCRIPTING_CLASS(EarlyUpdate_AnalyticsCoreStatsUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/AnalyticsCoreStatsUpdate") \
    SCRIPTING_CLASS(EarlyUpdate_ARCoreUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/ARCoreUpdate") \
    SCRIPTING_CLASS(EarlyUpdate_ClearIntermediateRenderers, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/ClearIntermediateRenderers") \
    SCRIPTING_CLASS(EarlyUpdate_ClearLines, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/ClearLines") \
    SCRIPTING_CLASS(EarlyUpdate_DeliverIosPlatformEvents, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/DeliverIosPlatformEvents") \
    SCRIPTING_CLASS(EarlyUpdate_DispatchEventQueueEvents, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/DispatchEventQueueEvents") \
    SCRIPTING_CLASS(EarlyUpdate_ExecuteMainThreadJobs, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/ExecuteMainThreadJobs") \
    SCRIPTING_CLASS(EarlyUpdate_GpuTimestamp, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/GpuTimestamp") \
    SCRIPTING_CLASS(EarlyUpdate_PerformanceAnalyticsUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/PerformanceAnalyticsUpdate") \
    SCRIPTING_CLASS(EarlyUpdate_Physics2DEarlyUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/Physics2DEarlyUpdate") \
    SCRIPTING_CLASS(EarlyUpdate_PhysicsResetInterpolatedTransformPosition, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/PhysicsResetInterpolatedTransformPosition") \
    SCRIPTING_CLASS(EarlyUpdate_PlayerCleanupCachedData, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/PlayerCleanupCachedData") \
    SCRIPTING_CLASS(EarlyUpdate_PollHtcsPlayerConnection, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/PollHtcsPlayerConnection") \
    SCRIPTING_CLASS(EarlyUpdate_PollPlayerConnection, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/PollPlayerConnection") \
    SCRIPTING_CLASS(EarlyUpdate_PresentBeforeUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/PresentBeforeUpdate") \
    SCRIPTING_CLASS(EarlyUpdate_ProcessMouseInWindow, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/ProcessMouseInWindow") \
    SCRIPTING_CLASS(EarlyUpdate_ProcessRemoteInput, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/ProcessRemoteInput") \
    SCRIPTING_CLASS(EarlyUpdate_RendererNotifyInvisible, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/RendererNotifyInvisible") \
    SCRIPTING_CLASS(EarlyUpdate_ResetFrameStatsAfterPresent, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/ResetFrameStatsAfterPresent") \
    SCRIPTING_CLASS(EarlyUpdate_ScriptRunDelayedStartupFrame, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/ScriptRunDelayedStartupFrame") \
    SCRIPTING_CLASS(EarlyUpdate_SpriteAtlasManagerUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/SpriteAtlasManagerUpdate") \
    SCRIPTING_CLASS(EarlyUpdate_TangoUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/TangoUpdate") \
    SCRIPTING_CLASS(EarlyUpdate_QuarnWebRequestUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/QuarnWebRequestUpdate") \
    SCRIPTING_CLASS(EarlyUpdate_UpdateAsyncReadbackManager, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/UpdateAsyncReadbackManager") \
    SCRIPTING_CLASS(EarlyUpdate_UpdateCanvasRectTransform, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/UpdateCanvasRectTransform") \
    SCRIPTING_CLASS(EarlyUpdate_UpdateContentLoading, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/UpdateContentLoading") \
    SCRIPTING_CLASS(EarlyUpdate_UpdateInputManager, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/UpdateInputManager") \
    SCRIPTING_CLASS(EarlyUpdate_UpdateKinect, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/UpdateKinect") \
    SCRIPTING_CLASS(EarlyUpdate_UpdateMainGameViewRect, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/UpdateMainGameViewRect") \
    SCRIPTING_CLASS(EarlyUpdate_UpdatePreloading, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/UpdatePreloading") \
    SCRIPTING_CLASS(EarlyUpdate_UpdateStreamingManager, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/UpdateStreamingManager") \
    SCRIPTING_CLASS(EarlyUpdate_UpdateTextureStreamingManager, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/UpdateTextureStreamingManager") \
    SCRIPTING_CLASS(EarlyUpdate_XRUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "EarlyUpdate/XRUpdate") \
    SCRIPTING_CLASS(FixedUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "FixedUpdate") \
    SCRIPTING_CLASS(FixedUpdate_AudioFixedUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "FixedUpdate/AudioFixedUpdate") \
    SCRIPTING_CLASS(FixedUpdate_ClearLines, kLogMissing, "QuarnEngine.PlayerLoop", "FixedUpdate/ClearLines") \
    SCRIPTING_CLASS(FixedUpdate_DirectorFixedSampleTime, kLogMissing, "QuarnEngine.PlayerLoop", "FixedUpdate/DirectorFixedSampleTime") \
    SCRIPTING_CLASS(FixedUpdate_DirectorFixedUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "FixedUpdate/DirectorFixedUpdate") \
    SCRIPTING_CLASS(FixedUpdate_DirectorFixedUpdatePostPhysics, kLogMissing, "QuarnEngine.PlayerLoop", "FixedUpdate/DirectorFixedUpdatePostPhysics") \
    SCRIPTING_CLASS(FixedUpdate_LegacyFixedAnimationUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "FixedUpdate/LegacyFixedAnimationUpdate") \
    SCRIPTING_CLASS(FixedUpdate_NewInputFixedUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "FixedUpdate/NewInputFixedUpdate") \
    SCRIPTING_CLASS(FixedUpdate_Physics2DFixedUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "FixedUpdate/Physics2DFixedUpdate") \
    SCRIPTING_CLASS(FixedUpdate_PhysicsClothFixedUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "FixedUpdate/PhysicsClothFixedUpdate") \
    SCRIPTING_CLASS(FixedUpdate_PhysicsFixedUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "FixedUpdate/PhysicsFixedUpdate") \
    SCRIPTING_CLASS(FixedUpdate_ScriptRunBehaviourFixedUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "FixedUpdate/ScriptRunBehaviourFixedUpdate") \
    SCRIPTING_CLASS(FixedUpdate_ScriptRunDelayedFixedFrameRate, kLogMissing, "QuarnEngine.PlayerLoop", "FixedUpdate/ScriptRunDelayedFixedFrameRate") \
    SCRIPTING_CLASS(FixedUpdate_XRFixedUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "FixedUpdate/XRFixedUpdate") \
    SCRIPTING_CLASS(Initialization, kLogMissing, "QuarnEngine.PlayerLoop", "Initialization") \
    SCRIPTING_CLASS(Initialization_AsyncUploadTimeSlicedUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "Initialization/AsyncUploadTimeSlicedUpdate") \
    SCRIPTING_CLASS(Initialization_DirectorSampleTime, kLogMissing, "QuarnEngine.PlayerLoop", "Initialization/DirectorSampleTime") \
    SCRIPTING_CLASS(Initialization_ProfilerStartFrame, kLogMissing, "QuarnEngine.PlayerLoop", "Initialization/ProfilerStartFrame") \
    SCRIPTING_CLASS(Initialization_SynchronizeInputs, kLogMissing, "QuarnEngine.PlayerLoop", "Initialization/SynchronizeInputs") \
    SCRIPTING_CLASS(Initialization_SynchronizeState, kLogMissing, "QuarnEngine.PlayerLoop", "Initialization/SynchronizeState") \
    SCRIPTING_CLASS(Initialization_UpdateCameraMotionVectors, kLogMissing, "QuarnEngine.PlayerLoop", "Initialization/UpdateCameraMotionVectors") \
    SCRIPTING_CLASS(Initialization_XREarlyUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "Initialization/XREarlyUpdate") \
    SCRIPTING_CLASS(PostLateUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate") \
    SCRIPTING_CLASS(PostLateUpdate_BatchModeUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/BatchModeUpdate") \
    SCRIPTING_CLASS(PostLateUpdate_ClearImmediateRenderers, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/ClearImmediateRenderers") \
    SCRIPTING_CLASS(PostLateUpdate_DirectorLateUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/DirectorLateUpdate") \
    SCRIPTING_CLASS(PostLateUpdate_DirectorRenderImage, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/DirectorRenderImage") \
    SCRIPTING_CLASS(PostLateUpdate_EndGraphicsJobsAfterScriptLateUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/EndGraphicsJobsAfterScriptLateUpdate") \
    SCRIPTING_CLASS(PostLateUpdate_EnlightenRuntimeUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/EnlightenRuntimeUpdate") \
    SCRIPTING_CLASS(PostLateUpdate_ExecuteGameCenterCallbacks, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/ExecuteGameCenterCallbacks") \
    SCRIPTING_CLASS(PostLateUpdate_FinishFrameRendering, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/FinishFrameRendering") \
    SCRIPTING_CLASS(PostLateUpdate_GraphicsWarmupPreloadedShaders, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/GraphicsWarmupPreloadedShaders") \
    SCRIPTING_CLASS(PostLateUpdate_GUIClearEvents, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/GUIClearEvents") \
    SCRIPTING_CLASS(PostLateUpdate_InputEndFrame, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/InputEndFrame") \
    SCRIPTING_CLASS(PostLateUpdate_MemoryFrameMaintenance, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/MemoryFrameMaintenance") \
    SCRIPTING_CLASS(PostLateUpdate_ObjectDispatcherPostLateUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/ObjectDispatcherPostLateUpdate") \
    SCRIPTING_CLASS(PostLateUpdate_ParticleSystemEndUpdateAll, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/ParticleSystemEndUpdateAll") \
    SCRIPTING_CLASS(PostLateUpdate_PhysicsSkinnedClothBeginUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/PhysicsSkinnedClothBeginUpdate") \
    SCRIPTING_CLASS(PostLateUpdate_PhysicsSkinnedClothFinishUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/PhysicsSkinnedClothFinishUpdate") \
    SCRIPTING_CLASS(PostLateUpdate_PlayerEmitCanvasGeometry, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/PlayerEmitCanvasGeometry") \
    SCRIPTING_CLASS(PostLateUpdate_PlayerRenderUIEBatchModeOffscreen, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/PlayerRenderUIEBatchModeOffscreen") \
    SCRIPTING_CLASS(PostLateUpdate_PlayerSendFrameComplete, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/PlayerSendFrameComplete") \
    SCRIPTING_CLASS(PostLateUpdate_PlayerSendFramePostPresent, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/PlayerSendFramePostPresent") \
    SCRIPTING_CLASS(PostLateUpdate_PlayerSendFrameStarted, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/PlayerSendFrameStarted") \
    SCRIPTING_CLASS(PostLateUpdate_PlayerUpdateCanvases, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/PlayerUpdateCanvases") \
    SCRIPTING_CLASS(PostLateUpdate_PresentAfterDraw, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/PresentAfterDraw") \
    SCRIPTING_CLASS(PostLateUpdate_ProcessWebSendMessages, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/ProcessWebSendMessages") \
    SCRIPTING_CLASS(PostLateUpdate_ProfilerEndFrame, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/ProfilerEndFrame") \
    SCRIPTING_CLASS(PostLateUpdate_ProfilerSynchronizeStats, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/ProfilerSynchronizeStats") \
    SCRIPTING_CLASS(PostLateUpdate_ResetInputAxis, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/ResetInputAxis") \
    SCRIPTING_CLASS(PostLateUpdate_ScriptRunDelayedDynamicFrameRate, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/ScriptRunDelayedDynamicFrameRate") \
    SCRIPTING_CLASS(PostLateUpdate_ShaderHandleErrors, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/ShaderHandleErrors") \
    SCRIPTING_CLASS(PostLateUpdate_SortingGroupsUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/SortingGroupsUpdate") \
    SCRIPTING_CLASS(PostLateUpdate_ThreadedLoadingDebug, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/ThreadedLoadingDebug") \
    SCRIPTING_CLASS(PostLateUpdate_TriggerEndOfFrameCallbacks, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/TriggerEndOfFrameCallbacks") \
    SCRIPTING_CLASS(PostLateUpdate_UpdateAllRenderers, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/UpdateAllRenderers") \
    SCRIPTING_CLASS(PostLateUpdate_UpdateAllSkinnedMeshes, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/UpdateAllSkinnedMeshes") \
    SCRIPTING_CLASS(PostLateUpdate_UpdateAudio, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/UpdateAudio") \
    SCRIPTING_CLASS(PostLateUpdate_UpdateCanvasRectTransform, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/UpdateCanvasRectTransform") \
    SCRIPTING_CLASS(PostLateUpdate_UpdateCaptureScreenshot, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/UpdateCaptureScreenshot") \
    SCRIPTING_CLASS(PostLateUpdate_UpdateCustomRenderTextures, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/UpdateCustomRenderTextures") \
    SCRIPTING_CLASS(PostLateUpdate_UpdateLightProbeProxyVolumes, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/UpdateLightProbeProxyVolumes") \
    SCRIPTING_CLASS(PostLateUpdate_UpdateRectTransform, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/UpdateRectTransform") \
    SCRIPTING_CLASS(PostLateUpdate_UpdateResolution, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/UpdateResolution") \
    SCRIPTING_CLASS(PostLateUpdate_UpdateSubstance, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/UpdateSubstance") \
    SCRIPTING_CLASS(PostLateUpdate_UpdateVideo, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/UpdateVideo") \
    SCRIPTING_CLASS(PostLateUpdate_UpdateVideoTextures, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/UpdateVideoTextures") \
    SCRIPTING_CLASS(PostLateUpdate_VFXUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/VFXUpdate") \
    SCRIPTING_CLASS(PostLateUpdate_XRPostLateUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/XRPostLateUpdate") \
    SCRIPTING_CLASS(PostLateUpdate_XRPostPresent, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/XRPostPresent") \
    SCRIPTING_CLASS(PostLateUpdate_XRPreEndFrame, kLogMissing, "QuarnEngine.PlayerLoop", "PostLateUpdate/XRPreEndFrame") \
    SCRIPTING_CLASS(PreLateUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PreLateUpdate") \
    SCRIPTING_CLASS(PreLateUpdate_AIUpdatePostScript, kLogMissing, "QuarnEngine.PlayerLoop", "PreLateUpdate/AIUpdatePostScript") \
    SCRIPTING_CLASS(PreLateUpdate_ConstraintManagerUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PreLateUpdate/ConstraintManagerUpdate") \
    SCRIPTING_CLASS(PreLateUpdate_DirectorDeferredEvaluate, kLogMissing, "QuarnEngine.PlayerLoop", "PreLateUpdate/DirectorDeferredEvaluate") \
    SCRIPTING_CLASS(PreLateUpdate_DirectorUpdateAnimationBegin, kLogMissing, "QuarnEngine.PlayerLoop", "PreLateUpdate/DirectorUpdateAnimationBegin") \
    SCRIPTING_CLASS(PreLateUpdate_DirectorUpdateAnimationEnd, kLogMissing, "QuarnEngine.PlayerLoop", "PreLateUpdate/DirectorUpdateAnimationEnd") \
    SCRIPTING_CLASS(PreLateUpdate_EndGraphicsJobsAfterScriptUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PreLateUpdate/EndGraphicsJobsAfterScriptUpdate") \
    SCRIPTING_CLASS(PreLateUpdate_LegacyAnimationUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PreLateUpdate/LegacyAnimationUpdate") \
    SCRIPTING_CLASS(PreLateUpdate_ParticleSystemBeginUpdateAll, kLogMissing, "QuarnEngine.PlayerLoop", "PreLateUpdate/ParticleSystemBeginUpdateAll") \
    SCRIPTING_CLASS(PreLateUpdate_Physics2DLateUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PreLateUpdate/Physics2DLateUpdate") \
    SCRIPTING_CLASS(PreLateUpdate_PhysicsLateUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PreLateUpdate/PhysicsLateUpdate") \
    SCRIPTING_CLASS(PreLateUpdate_ScriptRunBehaviourLateUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PreLateUpdate/ScriptRunBehaviourLateUpdate") \
    SCRIPTING_CLASS(PreLateUpdate_UIElementsUpdatePanels, kLogMissing, "QuarnEngine.PlayerLoop", "PreLateUpdate/UIElementsUpdatePanels") \
    SCRIPTING_CLASS(PreLateUpdate_UpdateMasterServerInterface, kLogMissing, "QuarnEngine.PlayerLoop", "PreLateUpdate/UpdateMasterServerInterface") \
    SCRIPTING_CLASS(PreLateUpdate_UpdateNetworkManager, kLogMissing, "QuarnEngine.PlayerLoop", "PreLateUpdate/UpdateNetworkManager") \
    SCRIPTING_CLASS(PreUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PreUpdate") \
    SCRIPTING_CLASS(PreUpdate_AIUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PreUpdate/AIUpdate") \
    SCRIPTING_CLASS(PreUpdate_CheckTexFieldInput, kLogMissing, "QuarnEngine.PlayerLoop", "PreUpdate/CheckTexFieldInput") \
    SCRIPTING_CLASS(PreUpdate_IMGUISendQueuedEvents, kLogMissing, "QuarnEngine.PlayerLoop", "PreUpdate/IMGUISendQueuedEvents") \
    SCRIPTING_CLASS(PreUpdate_NewInputUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PreUpdate/NewInputUpdate") \
    SCRIPTING_CLASS(PreUpdate_Physics2DUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PreUpdate/Physics2DUpdate") \
    SCRIPTING_CLASS(PreUpdate_PhysicsClothUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PreUpdate/PhysicsClothUpdate") \
    SCRIPTING_CLASS(PreUpdate_PhysicsUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PreUpdate/PhysicsUpdate") \
    SCRIPTING_CLASS(PreUpdate_SendMouseEvents, kLogMissing, "QuarnEngine.PlayerLoop", "PreUpdate/SendMouseEvents") \
    SCRIPTING_CLASS(PreUpdate_UpdateVideo, kLogMissing, "QuarnEngine.PlayerLoop", "PreUpdate/UpdateVideo") \
    SCRIPTING_CLASS(PreUpdate_WindUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "PreUpdate/WindUpdate") \
    SCRIPTING_CLASS(TimeUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "TimeUpdate") \
    SCRIPTING_CLASS(TimeUpdate_WaitForLastPresentationAndUpdateTime, kLogMissing, "QuarnEngine.PlayerLoop", "TimeUpdate/WaitForLastPresentationAndUpdateTime") \
    SCRIPTING_CLASS(Update, kLogMissing, "QuarnEngine.PlayerLoop", "Update") \
    SCRIPTING_CLASS(Update_DirectorUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "Update/DirectorUpdate") \
    SCRIPTING_CLASS(Update_ScriptRunBehaviourUpdate, kLogMissing, "QuarnEngine.PlayerLoop", "Update/ScriptRunBehaviourUpdate") \
    SCRIPTING_CLASS(Update_ScriptRunDelayedDynamicFrameRate, kLogMissing, "QuarnEngine.PlayerLoop", "Update/ScriptRunDelayedDynamicFrameRate") \
    SCRIPTING_CLASS(Update_ScriptRunDelayedTasks, kLogMissing, "QuarnEngine.PlayerLoop", "Update/ScriptRunDelayedTasks") \
    SCRIPTING_CLASS(PreferBinarySerialization, kLogMissing, "QuarnEngine", "PreferBinarySerialization") \
    SCRIPTING_METHOD(PreloadData_PreloadDataDontStripMe, kLogMissing, "QuarnEngine", "PreloadData", "PreloadDataDontStripMe") \
    SCRIPTING_CLASS(CustomSampler, kSilent, "QuarnEngine.Profiling", "CustomSampler") \
    SCRIPTING_CLASS(Profiler, kSilent, "QuarnEngine.Profiling", "Profiler") \
    SCRIPTING_CLASS(Recorder, kSilent, "QuarnEngine.Profiling", "Recorder") \
    SCRIPTING_CLASS(Sampler, kSilent, "QuarnEngine.Profiling", "Sampler") \
    SCRIPTING_CLASS(PropertyAttribute, kSilent, "QuarnEngine", "PropertyAttribute") \
    SCRIPTING_CLASS(PropertyName, kSilent, "QuarnEngine", "PropertyName") \
    SCRIPTING_METHOD(QualitySettings_OnActiveQualityLevelChanged, kLogMissing, "QuarnEngine", "QualitySettings", "OnActiveQualityLevelChanged") \
    SCRIPTING_CLASS(Quaternion, kSilent, "QuarnEngine", "Quaternion") \
    SCRIPTING_CLASS(Rect, kSilent, "QuarnEngine", "Rect") \
    SCRIPTING_CLASS(RectInt, kSilent, "QuarnEngine", "RectInt") \
    SCRIPTING_CLASS(RectOffset, kSilent, "QuarnEngine", "RectOffset") \
    SCRIPTING_METHOD(RectTransform_SendReapplyDrivenProperties, kLogMissing, "QuarnEngine", "RectTransform", "SendReapplyDrivenProperties") \
    SCRIPTING_METHOD(ReflectionProbe_CallReflectionProbeEvent, kLogMissing, "QuarnEngine", "ReflectionProbe", "CallReflectionProbeEvent") \
    SCRIPTING_METHOD(ReflectionProbe_CallSetDefaultReflection, kLogMissing, "QuarnEngine", "ReflectionProbe", "CallSetDefaultReflection") \
    SCRIPTING_CLASS(Renderer, kSilent, "QuarnEngine", "Renderer") \
    SCRIPTING_CLASS(AsyncGPUReadbackRequest, kSilent, "QuarnEngine.Rendering", "AsyncGPUReadbackRequest") \
    SCRIPTING_CLASS(AsyncRequestNativeArrayData, kSilent, "QuarnEngine.Rendering", "AsyncRequestNativeArrayData") \
    SCRIPTING_CLASS(BatchCullingContext, kSilent, "QuarnEngine.Rendering", "BatchCullingContext") \
    SCRIPTING_CLASS(BatchID, kSilent, "QuarnEngine.Rendering", "BatchID") \
    SCRIPTING_CLASS(BatchMaterialID, kSilent, "QuarnEngine.Rendering", "BatchMaterialID") \
    SCRIPTING_CLASS(BatchMeshID, kSilent, "QuarnEngine.Rendering", "BatchMeshID") \
    SCRIPTING_CLASS(BatchRendererCullingOutput, kSilent, "QuarnEngine.Rendering", "BatchRendererCullingOutput") \
    SCRIPTING_CLASS(BatchRendererGroup, kLogMissing, "QuarnEngine.Rendering", "BatchRendererGroup") \
    SCRIPTING_METHOD(BatchRendererGroup_InvokeOnPerformCulling, kLogMissing, "QuarnEngine.Rendering", "BatchRendererGroup", "InvokeOnPerformCulling") \
    SCRIPTING_CLASS(CameraProperties, kSilent, "QuarnEngine.Rendering", "CameraProperties") \
    SCRIPTING_CLASS(CommandBuffer, kSilent, "QuarnEngine.Rendering", "CommandBuffer") \
    SCRIPTING_CLASS(CommandBufferExtensions, kSilent, "QuarnEngine.Rendering", "CommandBufferExtensions") \
    SCRIPTING_CLASS(CoreCameraValues, kSilent, "QuarnEngine.Rendering", "CoreCameraValues") \
    SCRIPTING_CLASS(CullingSplit, kSilent, "QuarnEngine.Rendering", "CullingSplit") \
    SCRIPTING_CLASS(GlobalKeyword, kSilent, "QuarnEngine.Rendering", "GlobalKeyword") \
    SCRIPTING_CLASS(GraphicsDeviceType, kSilent, "QuarnEngine.Rendering", "GraphicsDeviceType") \
    SCRIPTING_CLASS(GraphicsFence, kSilent, "QuarnEngine.Rendering", "GraphicsFence") \
    SCRIPTING_CLASS(LocalKeyword, kSilent, "QuarnEngine.Rendering", "LocalKeyword") \
    SCRIPTING_CLASS(OnDemandRendering, kLogMissing, "QuarnEngine.Rendering", "OnDemandRendering") \
    SCRIPTING_METHOD(OnDemandRendering_GetRenderFrameInterval, kLogMissing, "QuarnEngine.Rendering", "OnDemandRendering", "GetRenderFrameInterval") \
    SCRIPTING_CLASS(PassIdentifier, kSilent, "QuarnEngine.Rendering", "PassIdentifier") \
    SCRIPTING_CLASS(PlatformKeywordSet, kSilent, "QuarnEngine.Rendering", "PlatformKeywordSet") \
    SCRIPTING_CLASS(ReflectionProbeBlendInfo, kSilent, "QuarnEngine.Rendering", "ReflectionProbeBlendInfo") \
    SCRIPTING_METHOD(RenderPipelineManager_GetCurrentPipelineAssetType, kLogMissing, "QuarnEngine.Rendering", "RenderPipelineManager", "GetCurrentPipelineAssetType") \
    SCRIPTING_METHOD(RenderPipelineManager_CleanupRenderPipeline, kLogMissing, "QuarnEngine.Rendering", "RenderPipelineManager", "CleanupRenderPipeline") \
    SCRIPTING_METHOD(RenderPipelineManager_DoRenderLoop_Internal, kLogMissing, "QuarnEngine.Rendering", "RenderPipelineManager", "DoRenderLoop_Internal") \
    SCRIPTING_METHOD(RenderPipelineManager_HandleRenderPipelineChange, kLogMissing, "QuarnEngine.Rendering", "RenderPipelineManager", "HandleRenderPipelineChange") \
    SCRIPTING_METHOD(RenderPipelineManager_OnActiveRenderPipelineAssetChanged, kLogMissing, "QuarnEngine.Rendering", "RenderPipelineManager", "OnActiveRenderPipelineAssetChanged") \
    SCRIPTING_METHOD(RenderPipelineManager_OnActiveRenderPipelineTypeChanged, kLogMissing, "QuarnEngine.Rendering", "RenderPipelineManager", "OnActiveRenderPipelineTypeChanged") \
    SCRIPTING_CLASS(ScriptableCullingParameters, kSilent, "QuarnEngine.Rendering", "ScriptableCullingParameters") \
    SCRIPTING_CLASS(ShaderKeyword, kSilent, "QuarnEngine.Rendering", "ShaderKeyword") \
    SCRIPTING_CLASS(ShaderKeywordSet, kSilent, "QuarnEngine.Rendering", "ShaderKeywordSet") \
    SCRIPTING_CLASS(ShaderKeywordType, kSilent, "QuarnEngine.Rendering", "ShaderKeywordType") \
    SCRIPTING_CLASS(ShadowDrawingSettings, kSilent, "QuarnEngine.Rendering", "ShadowDrawingSettings") \
    SCRIPTING_CLASS(ShadowSplitData, kSilent, "QuarnEngine.Rendering", "ShadowSplitData") \
    SCRIPTING_CLASS(SphericalHarmonicsL2, kSilent, "QuarnEngine.Rendering", "SphericalHarmonicsL2") \
    SCRIPTING_METHOD(SupportedRenderingFeatures_FallbackLightmapperByRef, kLogMissing, "QuarnEngine.Rendering", "SupportedRenderingFeatures", "FallbackLightmapperByRef") \
    SCRIPTING_METHOD(SupportedRenderingFeatures_FallbackMixedLightingModeByRef, kLogMissing, "QuarnEngine.Rendering", "SupportedRenderingFeatures", "FallbackMixedLightingModeByRef") \
    SCRIPTING_METHOD(SupportedRenderingFeatures_IsAutoAmbientProbeBakingSupported, kLogMissing, "QuarnEngine.Rendering", "SupportedRenderingFeatures", "IsAutoAmbientProbeBakingSupported") \
    SCRIPTING_METHOD(SupportedRenderingFeatures_IsAutoDefaultReflectionProbeBakingSupported, kLogMissing, "QuarnEngine.Rendering", "SupportedRenderingFeatures", "IsAutoDefaultReflectionProbeBakingSupported") \
    SCRIPTING_METHOD(SupportedRenderingFeatures_IsLightmapBakeTypeSupportedByRef, kLogMissing, "QuarnEngine.Rendering", "SupportedRenderingFeatures", "IsLightmapBakeTypeSupportedByRef") \
    SCRIPTING_METHOD(SupportedRenderingFeatures_IsLightmapperSupportedByRef, kLogMissing, "QuarnEngine.Rendering", "SupportedRenderingFeatures", "IsLightmapperSupportedByRef") \
    SCRIPTING_METHOD(SupportedRenderingFeatures_IsLightmapsModeSupportedByRef, kLogMissing, "QuarnEngine.Rendering", "SupportedRenderingFeatures", "IsLightmapsModeSupportedByRef") \
    SCRIPTING_METHOD(SupportedRenderingFeatures_IsMixedLightingModeSupportedByRef, kLogMissing, "QuarnEngine.Rendering", "SupportedRenderingFeatures", "IsMixedLightingModeSupportedByRef") \
    SCRIPTING_METHOD(SupportedRenderingFeatures_IsUIOverlayRenderedBySRP, kLogMissing, "QuarnEngine.Rendering", "SupportedRenderingFeatures", "IsUIOverlayRenderedBySRP") \
    SCRIPTING_CLASS(VertexAttributeDescriptor, kSilent, "QuarnEngine.Rendering", "VertexAttributeDescriptor") \
    SCRIPTING_CLASS(VisibleLight, kSilent, "QuarnEngine.Rendering", "VisibleLight") \
    SCRIPTING_CLASS(VisibleReflectionProbe, kSilent, "QuarnEngine.Rendering", "VisibleReflectionProbe") \
    SCRIPTING_CLASS(RenderTexture, kSilent, "QuarnEngine", "RenderTexture") \
    SCRIPTING_CLASS(RequireComponent, kLogMissing, "QuarnEngine", "RequireComponent") \
    SCRIPTING_CLASS(Resolution, kLogMissing, "QuarnEngine", "Resolution") \
    SCRIPTING_CLASS(ResourceRequest, kLogMissing, "QuarnEngine", "ResourceRequest") \
    SCRIPTING_CLASS(RuntimeInitializeOnLoadMethodAttribute, kLogMissing, "QuarnEngine", "RuntimeInitializeOnLoadMethodAttribute") \
    SCRIPTING_CLASS(SceneManager, kLogMissing, "QuarnEngine.SceneManagement", "SceneManager") \
    SCRIPTING_METHOD(SceneManager_Internal_ActiveSceneChanged, kLogMissing, "QuarnEngine.SceneManagement", "SceneManager", "Internal_ActiveSceneChanged") \
    SCRIPTING_METHOD(SceneManager_Internal_SceneLoaded, kLogMissing, "QuarnEngine.SceneManagement", "SceneManager", "Internal_SceneLoaded") \
    SCRIPTING_METHOD(SceneManager_Internal_SceneUnloaded, kLogMissing, "QuarnEngine.SceneManagement", "SceneManager", "Internal_SceneUnloaded") \
    SCRIPTING_METHOD(SceneManager_LoadFirstScene_Internal, kLogMissing, "QuarnEngine.SceneManagement", "SceneManager", "LoadFirstScene_Internal") \
    SCRIPTING_CLASS(ScriptableObject, kLogMissing, "QuarnEngine", "ScriptableObject") \
    SCRIPTING_CLASS(PreserveAttribute, kLogMissing, "QuarnEngine.Scripting", "PreserveAttribute") \
    SCRIPTING_METHOD(ScriptingUtility_IsManagedCodeWorking, kLogMissing, "QuarnEngine", "ScriptingUtility", "IsManagedCodeWorking") \
    SCRIPTING_CLASS(FormerlySerializedAsAttribute, kLogMissing, "QuarnEngine.Serialization", "FormerlySerializedAsAttribute") \
    SCRIPTING_CLASS(SerializeField, kLogMissing, "QuarnEngine", "SerializeField") \
    SCRIPTING_CLASS(SerializeReference, kLogMissing, "QuarnEngine", "SerializeReference") \
    SCRIPTING_CLASS(SetupCoroutine, kLogMissing, "QuarnEngine", "SetupCoroutine") \
    SCRIPTING_METHOD(SetupCoroutine_InvokeMember, kLogMissing, "QuarnEngine", "SetupCoroutine", "InvokeMember") \
    SCRIPTING_METHOD(SetupCoroutine_InvokeMoveNext, kLogMissing, "QuarnEngine", "SetupCoroutine", "InvokeMoveNext") \
    SCRIPTING_CLASS(SkinnedMeshRenderer, kLogMissing, "QuarnEngine", "SkinnedMeshRenderer") \
    SCRIPTING_METHOD(SpriteRenderer_InvokeSpriteChanged, kLogMissing, "QuarnEngine", "SpriteRenderer", "InvokeSpriteChanged") \
    SCRIPTING_METHOD(StackTraceUtility_ExtractStackTrace, kLogMissing, "QuarnEngine", "StackTraceUtility", "ExtractStackTrace") \
    SCRIPTING_METHOD(StackTraceUtility_ExtractStringFromExceptionInternal, kLogMissing, "QuarnEngine", "StackTraceUtility", "ExtractStringFromExceptionInternal") \
    SCRIPTING_METHOD(StackTraceUtility_SetProjectFolder, kLogMissing, "QuarnEngine", "StackTraceUtility", "SetProjectFolder") \
    SCRIPTING_CLASS(ExcludeFromCoverageAttribute, kSilent, "QuarnEngine.TestTools", "ExcludeFromCoverageAttribute") \
    SCRIPTING_CLASS(Texture, kSilent, "QuarnEngine", "Texture") \
    SCRIPTING_CLASS(Texture2D, kSilent, "QuarnEngine", "Texture2D") \
    SCRIPTING_CLASS(TrackedReference, kSilent, "QuarnEngine", "TrackedReference") \
    SCRIPTING_CLASS(TransferFunction, kSilent, "QuarnEngine", "TransferFunction") \
    SCRIPTING_CLASS(Transform, kLogMissing, "QuarnEngine", "Transform") \
    SCRIPTING_METHOD(SpriteAtlasManager_RequestAtlas, kLogMissing, "QuarnEngine.Q2D", "SpriteAtlasManager", "RequestAtlas") \
    SCRIPTING_METHOD(SpriteAtlasManager_PostRegisteredAtlas, kLogMissing, "QuarnEngine.Q2D", "SpriteAtlasManager", "PostRegisteredAtlas") \
    SCRIPTING_CLASS(SpriteBone, kLogMissing, "QuarnEngine.Q2D", "SpriteBone") \
    SCRIPTING_METHOD(UnhandledExceptionHandler_RegisterUECatcher, kLogMissing, "QuarnEngine", "UnhandledExceptionHandler", "RegisterUECatcher") \
    SCRIPTING_CLASS(QuarnException, kLogMissing, "QuarnEngine", "QuarnException") \
    SCRIPTING_METHOD(QuarnSynchronizationContext_ExecutePendingTasks, kLogMissing, "QuarnEngine", "QuarnSynchronizationContext", "ExecutePendingTasks") \
    SCRIPTING_METHOD(QuarnSynchronizationContext_ExecuteTasks, kLogMissing, "QuarnEngine", "QuarnSynchronizationContext", "ExecuteTasks") \
    SCRIPTING_METHOD(QuarnSynchronizationContext_InitializeSynchronizationContext, kLogMissing, "QuarnEngine", "QuarnSynchronizationContext", "InitializeSynchronizationContext") \
    SCRIPTING_CLASS(Vector2, kSilent, "QuarnEngine", "Vector2") \
    SCRIPTING_CLASS(Vector2Int, kSilent, "QuarnEngine", "Vector2Int") \
    SCRIPTING_CLASS(Vector3, kSilent, "QuarnEngine", "Vector3") \
    SCRIPTING_CLASS(Vector3Int, kSilent, "QuarnEngine", "Vector3Int") \
    SCRIPTING_CLASS(Vector4, kSilent, "QuarnEngine", "Vector4") \
    SCRIPTING_CLASS(WaitForEndOfFrame, kLogMissing, "QuarnEngine", "WaitForEndOfFrame") \
    SCRIPTING_CLASS(WaitForFixedUpdate, kLogMissing, "QuarnEngine", "WaitForFixedUpdate") \
    SCRIPTING_CLASS(WaitForSeconds, kLogMissing, "QuarnEngine", "WaitForSeconds") \
    SCRIPTING_CLASS(WhitePoint, kSilent, "QuarnEngine", "WhitePoint") \
    SCRIPTING_METHOD(DictationRecognizer_DictationRecognizer_InvokeCompletedEvent, kLogMissing, "QuarnEngine.Windows.Speech", "DictationRecognizer", "DictationRecognizer_InvokeCompletedEvent") \
    SCRIPTING_METHOD(DictationRecognizer_DictationRecognizer_InvokeErrorEvent, kLogMissing, "QuarnEngine.Windows.Speech", "DictationRecognizer", "DictationRecognizer_InvokeErrorEvent") \
    SCRIPTING_METHOD(DictationRecognizer_DictationRecognizer_InvokeHypothesisGeneratedEvent, kLogMissing, "QuarnEngine.Windows.Speech", "DictationRecognizer", "DictationRecognizer_InvokeHypothesisGeneratedEvent") \
    SCRIPTING_METHOD(DictationRecognizer_DictationRecognizer_InvokeResultGeneratedEvent, kLogMissing, "QuarnEngine.Windows.Speech", "DictationRecognizer", "DictationRecognizer_InvokeResultGeneratedEvent") \
    SCRIPTING_METHOD(PhraseRecognitionSystem_PhraseRecognitionSystem_InvokeErrorEvent, kLogMissing, "QuarnEngine.Windows.Speech", "PhraseRecognitionSystem", "PhraseRecognitionSystem_InvokeErrorEvent") \
    SCRIPTING_METHOD(PhraseRecognitionSystem_PhraseRecognitionSystem_InvokeStatusChangedEvent, kLogMissing, "QuarnEngine.Windows.Speech", "PhraseRecognitionSystem", "PhraseRecognitionSystem_InvokeStatusChangedEvent") \
    SCRIPTING_METHOD(PhraseRecognizer_InvokePhraseRecognizedEvent, kLogMissing, "QuarnEngine.Windows.Speech", "PhraseRecognizer", "InvokePhraseRecognizedEvent") \
    SCRIPTING_METHOD(PhraseRecognizer_MarshalSemanticMeaning, kLogMissing, "QuarnEngine.Windows.Speech", "PhraseRecognizer", "MarshalSemanticMeaning") \
    SCRIPTING_CLASS(CameraParameters, kSilent, "QuarnEngine.Windows.WebCam", "CameraParameters") \
    SCRIPTING_METHOD(PhotoCapture_InvokeOnCapturedPhotoToDiskDelegate, kLogMissing, "QuarnEngine.Windows.WebCam", "PhotoCapture", "InvokeOnCapturedPhotoToDiskDelegate") \
    SCRIPTING_METHOD(PhotoCapture_InvokeOnCapturedPhotoToMemoryDelegate, kLogMissing, "QuarnEngine.Windows.WebCam", "PhotoCapture", "InvokeOnCapturedPhotoToMemoryDelegate") \
    SCRIPTING_METHOD(PhotoCapture_InvokeOnCreatedResourceDelegate, kLogMissing, "QuarnEngine.Windows.WebCam", "PhotoCapture", "InvokeOnCreatedResourceDelegate") \
    SCRIPTING_METHOD(PhotoCapture_InvokeOnPhotoModeStartedDelegate, kLogMissing, "QuarnEngine.Windows.WebCam", "PhotoCapture", "InvokeOnPhotoModeStartedDelegate") \
    SCRIPTING_METHOD(PhotoCapture_InvokeOnPhotoModeStoppedDelegate, kLogMissing, "QuarnEngine.Windows.WebCam", "PhotoCapture", "InvokeOnPhotoModeStoppedDelegate") \
    SCRIPTING_METHOD(VideoCapture_InvokeOnCreatedVideoCaptureResourceDelegate, kLogMissing, "QuarnEngine.Windows.WebCam", "VideoCapture", "InvokeOnCreatedVideoCaptureResourceDelegate") \
    SCRIPTING_METHOD(VideoCapture_InvokeOnStartedRecordingVideoToDiskDelegate, kLogMissing, "QuarnEngine.Windows.WebCam", "VideoCapture", "InvokeOnStartedRecordingVideoToDiskDelegate") \
    SCRIPTING_METHOD(VideoCapture_InvokeOnStoppedRecordingVideoToDiskDelegate, kLogMissing, "QuarnEngine.Windows.WebCam", "VideoCapture", "InvokeOnStoppedRecordingVideoToDiskDelegate") \
    SCRIPTING_METHOD(VideoCapture_InvokeOnVideoModeStartedDelegate, kLogMissing, "QuarnEngine.Windows.WebCam", "VideoCapture", "InvokeOnVideoModeStartedDelegate") \
    SCRIPTING_METHOD(VideoCapture_InvokeOnVideoModeStoppedDelegate, kLogMissing, "QuarnEngine.Windows.WebCam", "VideoCapture", "InvokeOnVideoModeStoppedDelegate") \
    SCRIPTING_CLASS(YieldInstruction, kSilent, "QuarnEngine", "YieldInstruction")
// clang-format on

/// Looked up once, when scripts are there. What the script side lacks is null.
///
///     const CoreScriptingClasses& classes = GetCoreScriptingClasses();
///     if (scripting_class_is_subclass_of(scriptClass, classes.MonoBehaviour))
struct CoreScriptingClasses
{
    // Gives each member below its value by looking up the names in its entry. The members have no
    // initializers of their own, so their values mean something only after this has run. It
    // returns nothing and reports no overall failure: whether a class or method was there shows in
    // its own member, which is null if not, and for kLogMissing entries in the log too. Code that
    // depends on an entry has to test that member, whichever of the two choices the entry makes.
    void Find();

// Uses only the first column and drops the rest. That is why kSilent and kLogMissing need no
// declaration in this header: they vanish before the compiler looks them up. It also means that a
// misspelt namespace or class still compiles here, and shows only when the lookup finds nothing.
// ProfilerMarker_AutoScope, for example, becomes ScriptingClassPtr ProfilerMarker_AutoScope; while
// the text "ProfilerMarker/AutoScope" is used by Find alone.
#define ENGINE_DECLARE_CLASS(member, ...) ScriptingClassPtr member;
// Differs from the class macro only in the pointer type, so an entry put under the wrong one of
// the two gets a member of the wrong type. In Find the number of columns then no longer fits
// either: a method entry has one name more than a class entry, and the call to the helper fails to
// compile. The member names join class and method by an underscore, as in Camera_FireOnPreCull,
// which keeps methods of different classes apart and a method apart from its class.
#define ENGINE_DECLARE_METHOD(member, ...) ScriptingMethodPtr member;
    // To add a class or method, add one line to the list; the member and its lookup both follow
    // from it. Member names share one flat scope, so they must be unique, differ from Find and be
    // valid identifiers, even where the script name is not: ExposedReference`1 is held in
    // ExposedReference_1. Namespaces are not part of the member name, so classes of the same name
    // in two namespaces need different members. Each list line but the last ends in a backslash,
    // and a comment with two slashes inside the list would swallow the entries after it.
    CORE_SCRIPTING_CLASSES(ENGINE_DECLARE_CLASS, ENGINE_DECLARE_METHOD)
#undef ENGINE_DECLARE_CLASS
#undef ENGINE_DECLARE_METHOD
};

// The way for native code to reach the table. The reference is const, so it serves for reading
// only. A name in the struct stays the same for callers when the script side moves or renames a
// class: only the text columns of its entry change. Removing an entry, on the other hand, breaks
// the build of the code that still reads the member, which makes leftover uses easy to find.
const CoreScriptingClasses& GetCoreScriptingClasses();
