#pragma once

#include "Host/Window.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/RectInt.h"

// Each window that OpenGL draws into has a context. All share the objects of a hidden one, the master context, which
// comes first and goes last.
//
// Provisional: there is no OpenGL behind them, so that nothing is seen.

struct GraphicsContext
{
    Host::View* view = nullptr; ///< what it is drawn into
};
using GraphicsContextHandle = GraphicsContext*;

/// Null when the machine has none.
inline GraphicsContextHandle CreateWindowGraphicsContext(uint32_t level, bool useDisplayMask, bool doubleBuffer,
                                                         GraphicsFormat depthFormat)
{
    return NewWithLabel<GraphicsContext>(kMemGfxDevice);
}
inline void DestroyGraphicsContext(GraphicsContextHandle& context)
{
    DeleteWithLabel(context, kMemGfxDevice);
    context = nullptr;
}

/// For the calling thread.
inline bool MakeGraphicsContextCurrent(GraphicsContextHandle context)
{
    return context != nullptr;
}
/// As far as the display can; 0 while a head-mounted display shows the frames.
inline void SetGraphicsContextSwapInterval(GraphicsContextHandle context, int32_t interval) {}
/// The image has this size, and is scaled to the window's.
inline void SetGraphicsContextBackingSize(GraphicsContextHandle context, int32_t width, int32_t height) {}
inline bool PresentGraphicsContext(GraphicsContextHandle context)
{
    return context != nullptr;
}

inline GraphicsContextHandle GetMasterGraphicsContext() ///< makes it
{
    return nullptr;
}
inline bool IsMasterGraphicsContextCreated()
{
    return false;
}
inline void DestroyMasterGraphicsContext() {}

/// What "-force-glcore..." asks for, or else what the device has got.
inline uint32_t GetRequestedGLContextLevel()
{
    return 13;
}

// The window's own framebuffer, of the current context.

inline void BindDefaultFramebuffer() {}
inline void ClearDefaultFramebuffer(const ColorRGBAf& color) {}
inline void BlitToDefaultFramebuffer(RenderSurfaceHandle source, const RectInt& target) {}
