#pragma once

#include "Platform/Metal/MetalContext.h"

namespace Host
{
class Bundle;
}

// Gives native plug-ins that draw with Metal the device's objects, by tables of functions in the registry of plug-in
// interfaces. Plug-ins are compiled against the order of the functions and the names of the tables.
//
// Plug-ins call them where the device carries out its commands. The objects that they get belong to the engine: take a
// reference to keep one.

struct MetalPluginFunctions
{
    const Host::Bundle* (*getMetalBundle)();
    Gpu::Device* (*getMetalDevice)();
    /// Makes a command buffer when there is none.
    Gpu::CommandBuffer* (*getCurrentCommandBuffer)();
    /// Null outside of render passes.
    Gpu::RenderCommandEncoder* (*getCurrentRenderCommandEncoder)();
    /// Call it before the plug-in opens an encoder of its own. Afterwards the engine goes on in the window.
    void (*endCurrentCommandEncoder)();
    /// A copy, which holds until the next call. Null between render passes.
    const Gpu::RenderPassDescriptor* (*getCurrentRenderPassDescriptor)();
    /// Finds the surface of a render buffer as scripts know it.
    RenderSurfaceMetal* (*getRenderSurfaceFromBuffer)(RenderSurfaceBase* buffer);
    Gpu::Texture* (*getTextureFromRenderBuffer)(RenderSurfaceMetal* surface);
    Gpu::Texture* (*getResolveTextureFromRenderBuffer)(RenderSurfaceMetal* surface); ///< of colours
    Gpu::Texture* (*getStencilTextureFromRenderBuffer)(RenderSurfaceMetal* surface); ///< of depth
};
using MetalPluginInterfaceV1 = MetalPluginFunctions;
using MetalPluginInterfaceV2 = MetalPluginFunctions;
static_assert(sizeof(MetalPluginInterfaceV1) == 80);

struct MetalPluginInterfaceV3
{
    /// Hands all work so far to the GPU. Returns the command buffer that it was in, or null.
    Gpu::CommandBuffer* (*flushCurrentCommandBuffer)();
    Gpu::CommandQueue* (*getCommandQueue)();
    MetalPluginFunctions functions;
};
static_assert(sizeof(MetalPluginInterfaceV3) == 96);
