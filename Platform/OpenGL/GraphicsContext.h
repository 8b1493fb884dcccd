#pragma once

#include "Host/GLContext.h"
#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/Math/RectInt.h"

// Each window that OpenGL draws into has a context. All share the objects of a hidden one, the master context, which
// comes first and goes last:
//
//     GraphicsContextHandle context = CreateWindowGraphicsContext(GetRequestedGLContextLevel(), false, true, format);
//     context->context->SetSurface(window.GetGLSurface());
//     MakeGraphicsContextCurrent(context);            // the device draws there from now on
//     ...
//     DestroyGraphicsContext(context);
//
// A context belongs to the thread that has the device. These functions take the device's place by themselves where they
// need it, so that the main thread may call them at any time.

struct GraphicsContext
{
    std::unique_ptr<Host::GLContext> context;
};
/// Null stands for no context.
using GraphicsContextHandle = GraphicsContext*;

enum GraphicsContextFlags : uint32_t
{
    kContextDoesNotFlush = 4 ///< what the one before has drawn may wait
};

/// Call it early: the driver is loaded while the engine starts.
void LoadGraphicsDriverAhead();

/// Fills in the attributes of a context. The list ends with 0; see Host::GLPixelFormatAttribute. Sizes of 0 are left
/// out.
void BuildPixelFormatAttributes(uint32_t colorBits, uint32_t depthBits, uint32_t stencilBits,
                                uint32_t (&attributes)[16], bool doubleBuffer, bool useDisplayMask);

/// Returns null when the machine has no such context.
GraphicsContextHandle CreateWindowGraphicsContext(uint32_t level, bool useDisplayMask, bool doubleBuffer,
                                                  GraphicsFormat depthFormat);
/// Destroys a context, but not the master context. Clears the handle, which may be null.
void DestroyGraphicsContext(GraphicsContextHandle& context);
void DestroyCurrentGraphicsContextAndUseMaster();

// --- The master context ---

GraphicsContextHandle GetMasterGraphicsContext(); ///< makes it, if it can
void CreateMasterGraphicsContext();
void SetMasterGraphicsContext(GraphicsContextHandle context);
bool IsMasterGraphicsContextCreated();
void DestroyMasterGraphicsContext();

// The current context: the one that the device draws with, whichever thread that happens on.

GraphicsContextHandle GetCurrentGraphicsContext();
void SetCurrentGraphicsContext(GraphicsContextHandle context);
/// Makes the context current for the calling thread and for the device. With `skipDeviceNotify`, the device isn't told.
bool MakeGraphicsContextCurrent(GraphicsContextHandle context, bool skipDeviceNotify = false, uint32_t flags = 0);
/// Makes the context current for the calling thread alone. Returns false when the thread can't have it.
bool ActivateGraphicsContext(GraphicsContextHandle context, uint32_t flags = 0);
/// The calling thread's context by its number, or kInvalidGLContext.
uint64_t GetCurrentCGLContextOrInvalid();

// For threads that draw in place of the render thread. Without a render thread, these do nothing.

bool ActivateGraphicsContextOnThread();
void DeactivateGraphicsContextOnThread();

// --- Showing what was drawn ---

/// Sets how many syncs a frame lasts, as far as the display can; 0 while a head-mounted display shows the frames.
void SetGraphicsContextSwapInterval(GraphicsContextHandle context, int32_t interval);
/// Sets the interval as far as the device supports it. Returns `interval`.
int32_t SetGraphicsContextSwapIntervalClamped(GraphicsContextHandle context, int32_t interval);
void SetCurrentContextSwapInterval(int32_t interval);
void PresentGraphicsContext(GraphicsContextHandle context);
void PresentCurrentGraphicsContext();

/// The GfxDeviceLevelGL that "-force-glcore..." asks for, or else that of the device.
uint32_t GetRequestedGLContextLevel();
void SetStoredGLContextLevel(uint32_t level);
/// Tells whether the device has lost all that it had. This platform never says so.
bool GetGraphicsContextLost(bool& outLost);

/// The screen that the player's window is on.
uint32_t GetScreenDisplayID();
