#include "Runtime/Player/InitializeEngine.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Camera/Blits/BlitMaterials.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/Core/EngineVersion.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Files/AsyncReadManager.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GameCode/BatchDelete.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/StaticVertexFormat.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Lighting/Environment/SkyboxGeometry.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Modules/VirtualTexturingModuleInterface.h"
#include "Runtime/Player/BuiltinResourceManager.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Screens/Cursor.h"
#include "Runtime/Screens/ScreenManager.h"
#include "Runtime/Serialize/AwakeOrderTable.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/System/SystemInfo.h"
#include "Runtime/Threads/CurrentThread.h"

static bool s_AreGraphicsInitialized;

void InitializeEngine()
{
    CurrentThread::SetMainThread();
    InitializeJobSystem();
    StartBatchDeleteThread(GetPhysicalMemoryMB());

    // Modules bring classes along, which need their indices before anything is kept by class.
    ModuleCallbacks::Get().RegisterAllModulesOnce();
    TypeRegistry::AssignRuntimeTypeIndices();
    AwakeOrderTable::Initialize();
    InitializeAsyncReadManager();
    InitializeAsyncUploadManager();
    GetMessageHandler().Initialize();
    InitializeManagerContext();
    RenderBufferManager::Initialize();
    ModuleCallbacks::Get().initialize.Invoke();
    SetScreenManager(CreateScreenManager());
    TypeRegistry::CallInitializeClass();
    InstallPlayerLoopCallbacks();
}

/// Intermediate renderers draw what belonged to the scenes.
static void ForgetIntermediateRenderers()
{
    GetRendererScene().ClearIntermediateRenderers();
}

bool InitializeEngineGraphics()
{
    if (s_AreGraphicsInitialized)
        return true;
    if (!GetMemoryManager().IsLateInitialized())
        LogError(
            "MemoryManager must be initialized at this point. Ensure MemoryManager::LateStaticInitialize() is called "
            "after boot.config is loaded.");
    PrintfConsole("Initialize engine version: %s\n", kEngineVersion);
    if (!InitializeGfxDevice())
        return false;
    Shader::SetGlobalMaximumLOD(INT32_MAX);
    TypeRegistry::CallPostInitializeClass();
    GetMessageHandler().ResolveCallbacks();
    GetBuiltinResourceManager().RegisterResources();
    VirtualTexturingModuleInterface* virtualTexturing = GetVirtualTexturingModuleInterface();
    if (virtualTexturing && GetPlayerSettingsPtr() && GetPlayerSettings().virtualTexturingSupportEnabled)
        virtualTexturing->Initialize();
    ResolveStaticVertexFormats();
    Shader::LoadDefaultShaders();
    if (GraphicsSettings* settings = GetGraphicsSettingsPtr())
    {
        settings->InstallShaderWarmup();
        settings->SelectPlatformShaderDefines();
    }
    CallbackArray<>& sceneObjectsUnloaded = GlobalCallbacks::Get().sceneObjectsUnloaded;
    if (!sceneObjectsUnloaded.IsRegistered(&ForgetIntermediateRenderers))
        sceneObjectsUnloaded.Register(&ForgetIntermediateRenderers);
    s_AreGraphicsInitialized = true;
    GetGfxDevice()->SetSRGBWrite(GetActiveColorSpace() == kLinearColorSpace);
    GlobalCallbacks::Get().gfxDeviceReady.Invoke();
    return true;
}

void CleanupEngineGraphics()
{
    if (!s_AreGraphicsInitialized)
        return;
    ReleaseSkyboxMeshes();
    Shader::ReleaseErrorRuntimeShader();
    ClearStaticVertexFormats();
    GetBuiltinResourceManager().DestroyLoadedResources();
    DestroyGfxDevice();
    s_AreGraphicsInitialized = false;
}

void CleanupEngine()
{
    if (GfxDevice* device = GetUncheckedGfxDevice())
    {
        device->WaitForRenderJobs();
        device->PutAllGeometryJobFences(); // what they write to goes with the objects
        device->FinishRendering();
    }
    CleanupAllObjects();
    GetAsyncReadManager().CloseAllCachedFiles(); // some lie in archives, which go next

    AwakeOrderTable::Cleanup();
    GetMessageHandler().Cleanup();
    TypeRegistry::CallCleanupClass();
    ModuleCallbacks::Get().cleanup.Invoke();
    ReleaseBlitResources();
    StopRenderThread();          // it uploads
    CleanupAsyncUploadManager(); // first: it waits for its reads
    CleanupAsyncReadManager();
    RenderBufferManager::Get()->Cleanup();
    RenderBufferManager::Shutdown();
    CleanupEngineGraphics();
    StopBatchDeleteThread();
    ReleaseCursorRegistry();
    DeleteWithLabel(GetScreenManagerPtr(), kMemGfxDevice);
    SetScreenManager(nullptr);
    ShutdownJobSystem();
}
