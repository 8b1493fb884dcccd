#include "Runtime/Player/InitializeEngine.h"

#include "Host/SystemInformation.h"
#include "Platform/macOS/Cursor.h"
#include "Platform/macOS/ScreenManagerOSXStandalone.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Core/EngineVersion.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Files/AsyncReadManager.h"
#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/GameCode/BatchDelete.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Player/BuiltinResourceManager.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Serialize/AwakeOrderTable.h"
#include "Runtime/Threads/CurrentThread.h"

static bool s_AreGraphicsInitialized;

void InitializeEngine()
{
    CurrentThread::SetMainThread();
    InitializeJobSystem();
    StartBatchDeleteThread(Host::SystemInformation::Get().GetPhysicalMemory().value_or(0) >> 20);

    // Modules bring classes along, which need their indices before anything is kept by class.
    ModuleCallbacks::Get().RegisterAllModulesOnce();
    TypeRegistry::AssignRuntimeTypeIndices();
    AwakeOrderTable::Initialize();
    InitializeAsyncReadManager();
    InitializeAsyncUploadManager();
    GetMessageHandler().Initialize();
    InitializeManagerContext();
    // Provisional: the pools of temporary render textures are missing.
    ModuleCallbacks::Get().initialize.Invoke();
    SetScreenManager(NewWithLabel<ScreenManagerOSXStandalone>(kMemGfxDevice));
    TypeRegistry::CallInitializeClass();
    InstallPlayerLoopCallbacks();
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
    // Provisional: the shader system is missing, with its state for each thread, its loader and the error shader, and
    // so are the vertex formats of meshes, the graphics tier, virtual texturing and the renderer scene.
    TypeRegistry::CallPostInitializeClass();
    GetMessageHandler().ResolveCallbacks();
    GetBuiltinResourceManager().RegisterResources();
    if (GraphicsSettings* settings = GetGraphicsSettingsPtr())
        settings->SelectPlatformShaderDefines();
    s_AreGraphicsInitialized = true;
    GetGfxDevice()->SetSRGBWrite(GetActiveColorSpace() == kLinearColorSpace);
    GlobalCallbacks::Get().gfxDeviceReady.Invoke();
    return true;
}

void CleanupEngineGraphics()
{
    if (!s_AreGraphicsInitialized)
        return;
    GetBuiltinResourceManager().DestroyLoadedResources();
    DestroyGfxDevice();
    s_AreGraphicsInitialized = false;
}

void CleanupEngine()
{
    if (GfxDevice* device = GetUncheckedGfxDevice())
    {
        device->WaitForRenderJobs();
        device->FinishRendering();
    }
    CleanupAllObjects();
    GetAsyncReadManager().CloseAllCachedFiles(); // some lie in archives, which go next

    AwakeOrderTable::Cleanup();
    GetMessageHandler().Cleanup();
    TypeRegistry::CallCleanupClass();
    ModuleCallbacks::Get().cleanup.Invoke();
    StopRenderThread();          // which uploads
    CleanupAsyncUploadManager(); // first: it waits for its reads
    CleanupAsyncReadManager();
    CleanupEngineGraphics();
    StopBatchDeleteThread();
    ReleaseCursorRegistry();
    DeleteWithLabel(GetScreenManagerPtr(), kMemGfxDevice);
    SetScreenManager(nullptr);
    ShutdownJobSystem();
}
