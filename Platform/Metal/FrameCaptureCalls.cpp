#include "Platform/Metal/MetalFrameCapture.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GfxDevice/GetGfxDevice.h"
#include "Runtime/GfxDevice/GfxDevice.h"

static const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall(
            "QuarnEngine.Apple.FrameCapture::IsDestinationSupportedImpl", [](int32_t destination)
            { return GetGfxDevice()->GetRenderer() == kGfxDeviceMetal && IsCaptureDestinationSupported(destination); });
        BindInternalCall("QuarnEngine.Apple.FrameCapture::BeginCaptureImpl",
                         [](uint32_t destination, const core::string& path)
                         { GetGfxDevice()->BeginFrameCapture(destination, path.c_str()); });
        BindInternalCall("QuarnEngine.Apple.FrameCapture::EndCaptureImpl", [] { GetGfxDevice()->EndFrameCapture(); });
        BindInternalCall("QuarnEngine.Apple.FrameCapture::CaptureNextFrameImpl",
                         [](uint32_t destination, const core::string& path)
                         { GetGfxDevice()->CaptureNextFrame(destination, path.c_str()); });
    });
