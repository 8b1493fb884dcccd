#pragma once

#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/StaticVertexFormat.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/DeviceConnection.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/RenderingManagers.h"

/// What textures, command buffers and kernels need, on each device in turn, in the middle of a frame:
///
///     struct CopyTest : RenderingOnAllDevices {};
///     TEST_P(CopyTest, ...)
///     INSTANTIATE_ON_ALL_DEVICES(CopyTest);
struct RenderingOnAllDevices : JobThreads, GameObjectSystem, OnAllDevices
{
    RenderingOnAllDevices()
    {
        GetGraphicsCaps().FinishInitialization();
        ResolveStaticVertexFormats();
        InitializeRenderingManagers();
        GetGfxDevice()->BeginFrame();
    }
    ~RenderingOnAllDevices() override
    {
        RenderTexture::SetActive(nullptr);
        GetGfxDevice()->EndFrame();
        DestroyAllObjects();
        CleanupRenderingManagers();
        ClearStaticVertexFormats();
    }

    CapturedLog log;
};
