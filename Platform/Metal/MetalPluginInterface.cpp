/*
 * Implements the functions that native plug-ins call and registers them as three interfaces. Most
 * calls go through the main Metal device to its context, so that device must exist by then. One
 * constant table of ten functions feeds every interface; the third adds two functions of its own.
 * The registrations are static objects, which present the tables while the program's statics are
 * set up.
 */
#include "Platform/Metal/MetalPluginInterface.h"

#include "Host/Bundle.h"
#include "Platform/Metal/GfxDeviceMetal.h"
#include "Runtime/GfxDevice/RenderThread/ClientRecords.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"

namespace
{
const Host::Bundle* GetMetalBundle()
{
    // Made on the first call and kept until the program exits, so the pointer that plug-ins get
    // stays valid.
    static const Host::Bundle s_Bundle("/System/Library/Frameworks/Metal.framework");
    return &s_Bundle;
}

Gpu::CommandBuffer* GetCurrentCommandBuffer()
{
    return GetMainMetalDevice()->GetContext().GetCommandBuffer();
}

Gpu::RenderCommandEncoder* GetCurrentRenderCommandEncoder()
{
    return GetMainMetalDevice()->GetContext().GetRenderEncoder();
}

void EndCurrentCommandEncoder()
{
    GfxDeviceMetal& device = *GetMainMetalDevice();
    // A Metal command buffer takes one open encoder at a time, so the engine's must end before the
    // plug-in can open its own. The viewport is then put back to that of the default render
    // target.
    device.EndRenderEncoding();
    device.GetContext().ResetViewportToSurface(MakeDefaultRenderTargetSetup());
}

const Gpu::RenderPassDescriptor* GetCurrentRenderPassDescriptor()
{
    // The copy outlives the call, so the plug-in's pointer doesn't follow later changes of the
    // context's pass. It is emptied first, so that a call without a pass returns null and not the
    // previous description.
    static std::optional<Gpu::RenderPassDescriptor> s_Copy;
    s_Copy.reset();
    if (const Gpu::RenderPassDescriptor* pass = GetMainMetalDevice()->GetContext().GetPassDescriptor())
        s_Copy = *pass;
    return s_Copy ? &*s_Copy : nullptr;
}

RenderSurfaceMetal* GetRenderSurfaceFromBuffer(RenderSurfaceBase* buffer)
{
    return GetMetal(ForRealDevice(*GetMainMetalDevice(), buffer));
}

Gpu::Texture* GetTextureFromRenderBuffer(RenderSurfaceMetal* surface)
{
    // The pick-up gets the surface by reference and may change its texture, so the member is read
    // only afterwards.
    if (surface->isColor)
        PickUpDrawableTexture(*surface);
    return surface->texture;
}

Gpu::Texture* GetResolveTextureFromRenderBuffer(RenderSurfaceMetal* surface)
{
    // Depth surfaces yield null here, just as colour surfaces do when asked for a stencil texture.
    if (!surface->isColor)
        return nullptr;
    PickUpDrawableTexture(*surface);
    return surface->resolveTexture;
}

Gpu::Texture* GetStencilTextureFromRenderBuffer(RenderSurfaceMetal* surface)
{
    return surface->isColor ? nullptr : surface->stencilTexture.Get();
}

Gpu::CommandBuffer* FlushCurrentCommandBuffer()
{
    static Gpu::Ref<Gpu::CommandBuffer> s_Flushed; // nobody else holds it once it is committed
    MetalContext& context = GetMainMetalDevice()->GetContext();
    // The reference must be taken before the commit, after which the context can't be asked for
    // this buffer. It lasts until the next flush replaces it, so a plug-in that needs the buffer
    // for longer must hold its own reference.
    s_Flushed = context.GetCommandBuffer(false);
    context.Commit(MetalWait::None);
    return s_Flushed;
}

Gpu::CommandQueue* GetCommandQueue()
{
    return GetMainMetalDevice()->GetContext().GetCommandQueue();
}

// The entries are matched to the members by position. The three functions that take a surface and
// return a texture have the same signature, so swapping them would still compile and give plug-ins
// the wrong texture.
constexpr MetalPluginFunctions kFunctions = {&GetMetalBundle,
                                             &GetMetalDevice,
                                             &GetCurrentCommandBuffer,
                                             &GetCurrentRenderCommandEncoder,
                                             &EndCurrentCommandEncoder,
                                             &GetCurrentRenderPassDescriptor,
                                             &GetRenderSurfaceFromBuffer,
                                             &GetTextureFromRenderBuffer,
                                             &GetResolveTextureFromRenderBuffer,
                                             &GetStencilTextureFromRenderBuffer};
MetalPluginInterfaceV1 s_InterfaceV1 = kFunctions;
MetalPluginInterfaceV2 s_InterfaceV2 = kFunctions;
// The two added functions come first, so the shared table starts at byte 16 and not at 0. A
// pointer to this interface therefore can't be used as one to the older ones.
MetalPluginInterfaceV3 s_InterfaceV3 = {&FlushCurrentCommandBuffer, &GetCommandQueue, kFunctions};

// The first two interfaces hold the same functions and differ in their identifiers, so plug-ins
// that ask for either one are served.
const PluginInterfaceRegistration s_RegistrationV1({0x992C8EAEA95811E5, 0x9A62C4B5B9876117}, &s_InterfaceV1);
const PluginInterfaceRegistration s_RegistrationV2({0x29F8F3D03833465E, 0x92138551C15D823D}, &s_InterfaceV2);
const PluginInterfaceRegistration s_RegistrationV3({0xF58857784FEF46EC, 0x9DB7A8803B87DA3D}, &s_InterfaceV3);
} // namespace
