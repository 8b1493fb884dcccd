#pragma once

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Input/GUIEventManager.h"
#include "Runtime/Input/InputManager.h"
#include "Runtime/Modules/IMGUIModuleInterface.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Player/BuiltinResourceManager.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "TestFolders.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ScriptingSystem.h"

/// Scripts show their GUI in a window, and are sent events.
struct GUISystem : RenderingSystem, TestScripts
{
    GUISystem() : RenderingSystem(320, 200)
    {
        ModuleCallbacks::Get().RegisterAllModulesOnce();
        ModuleCallbacks::Get().initialize.Invoke();
        for (const char* shader : {"GUITextureClip", "GUITextureClipText", "GUITextureBlit", "GUIRoundedRect"})
            AddEngineShader(shader);
        GetPersistentManager()->SetPathRemap("library/quarn default resources",
                                             TEST_BUILD_FOLDER "/Resources/quarn default resources");
        GetBuiltinResourceManager().RegisterResources();
        SetManagerPtrInContext(kInputManager, MakeObject<InputManager>());
    }
    ~GUISystem()
    {
        DestroyGameObjects();
        SetManagerPtrInContext(kInputManager, nullptr);
        ModuleCallbacks::Get().cleanup.Invoke();
        GetBuiltinResourceManager().DestroyLoadedResources();
    }

    static void Send(InputEvent::Type type, const Vector2f& place, uint16_t character = 0, int32_t display = 0)
    {
        InputEvent event;
        event.type = type;
        event.mousePosition = place;
        event.character = character;
        event.displayIndex = display;
        GetGUIEventManager().QueueEvent(event);
        g_PlayerLoopStepTable[size_t(PlayerLoopSystem::PreUpdate_IMGUISendQueuedEvents)]();
        GetGUIEventManager().Clear();
    }
    static void Click(const Vector2f& place, int32_t display = 0)
    {
        Send(InputEvent::kMouseDown, place, 0, display);
        Send(InputEvent::kMouseUp, place, 0, display);
    }
    void Repaint()
    {
        GetGfxDevice()->Clear(kGfxClearColor, ColorRGBAf(0.35F, 0.45F, 0.4F, 1), 1, 0);
        GetIMGUIModuleInterface()->RepaintDisplay(0);
    }
};
