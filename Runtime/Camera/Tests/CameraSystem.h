/*
 * Builds the surroundings of a camera for a test and takes them down again. The constructor puts a
 * device, a screen and the settings into the program's global slots, and the destructor empties
 * those of the device and the screen, so only one such fixture can live at a time. Add and
 * AddTexture then make the objects that a test works with, which are destroyed together at the
 * end.
 */
#pragma once

#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/Graphics/RenderBufferManager.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Lighting/Environment/RenderSettings.h"
#include "Runtime/Player/Settings/BuildSettings.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Screens/ScreenManager.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

/// Sets up what cameras need: their settings, a device that draws nothing, and a screen.
struct CameraSystem : ScriptingSystem
{
    CameraSystem()
    {
        // The capabilities are global and tests change them, so each test starts from fresh ones.
        GetGraphicsCaps() = GraphicsCaps();
        // Marks every format as one that can be rendered to, so that textures of any format can
        // serve as targets.
        for (uint32_t& usages : GetGraphicsCaps().m_FormatCaps)
            usages |= 1 << kUsageRender;
        SetGfxDevice(&device);
        SetScreenManager(&screen);
        SetManagerPtrInContext(kGraphicsSettings, &graphics);
        SetManagerPtrInContext(kQualitySettings, MakeObject<QualitySettings>());
        GetQualitySettings().Reset();
        SetManagerPtrInContext(kBuildSettings, MakeObject<BuildSettings>());
        SetManagerPtrInContext(kPlayerSettings, MakeObject<PlayerSettings>());
        RenderBufferManager::Initialize();
        SetManagerPtrInContext(kRenderSettings, MakeObject<RenderSettings>());
        GetRenderSettings().Reset();
    }
    ~CameraSystem()
    {
        // Objects go first, while the buffer manager, the screen and the device they may still use
        // are there.
        DestroyAllObjects();
        RenderBufferManager::Shutdown();
        SetScreenManager(nullptr);
        // The device is a member and dies right after this body, so the global pointer must not
        // keep pointing to it.
        SetGfxDevice(nullptr);
    }

    static Camera& Add(const char* name = "Camera")
    {
        // The reference is only lent: the camera belongs to its game object and lives until the
        // objects are destroyed.
        return *CreateActiveGameObjectWithComponents(name, {"Transform", "Camera"})->GetComponent<Camera>();
    }
    static RenderTexture& AddTexture(int32_t width, int32_t height, GraphicsFormat format = kFormatRGBA8_UNorm)
    {
        RenderTextureDesc desc;
        desc.width = width;
        desc.height = height;
        desc.colorFormat = format;
        desc.depthStencilFormat = kFormatD32_SFloat_S8_UInt;
        RenderTexture& texture = *MakeObject<RenderTexture>();
        texture.SetRenderTextureDesc(desc);
        // Created at once, so its surfaces can be used. Tests that change the description
        // afterwards release the texture first.
        texture.Create();
        return texture;
    }

    struct Screen : ScreenManager
    {
        // Many expected numbers rest on this size, such as the aspect of 4 to 3.
        Screen() { SetSize(800, 600, kWindowed); }
    };

    NullGfxDevice device{kMemGfxDevice};
    Screen screen;
    GraphicsSettings& graphics = *MakeObject<GraphicsSettings>();
    CapturedLog log;
};
