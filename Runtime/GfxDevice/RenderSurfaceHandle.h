#pragma once

#include <cstdint>

/// Something to draw into. Code that makes surfaces or looks into them includes "RenderSurface.h".
struct RenderSurfaceBase;
using RenderSurfaceHandle = RenderSurfaceBase*;

/// What happens to an attachment's contents when a pass begins, and when it ends.
enum GfxLoadAction : uint8_t
{
    kGfxLoad,
    kGfxLoadClear,
    kGfxLoadDontCare
};
enum GfxStoreAction : uint8_t
{
    kGfxStore,
    kGfxStoreResolve,
    kGfxStoreAndResolve,
    kGfxStoreDontCare
};
