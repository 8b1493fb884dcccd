#pragma once

#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/RenderLoopContext.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Math/MinMaxAABB.h"

class ShaderPass;

/// The stencil bits of a pixel.
enum DeferredStencil : uint32_t
{
    kStencilSurface = 128,     ///< an object was drawn into the G-buffer
    kStencilWithoutBaked = 64, ///< and no baked light falls on it
    kStencilLayers = 15        ///< a bit for each of four layers that some lights leave out
};

/// The layers that some lights leave out, each with its bit in the stencil. There is room for four. Lights that leave
/// out further layers reach these, too.
class DeferredLayers
{
public:
    explicit DeferredLayers(const ActiveLights& lights);

    uint32_t GetBit(uint32_t layer) const { return m_Bits[layer & 31]; }
    /// The bits of all layers that a light with this mask leaves out.
    uint32_t GetExcludedBits(uint32_t cullingMask) const;

private:
    uint8_t m_Bits[32] = {};
};

/// One pass that draws an object's surface.
struct GBufferDraw
{
    ShaderPass* pass;
    uint32_t object;
    uint16_t passIndex;
    uint8_t stencil;
};

/// The objects of one render that are drawn into the G-buffer. Shared by the jobs that do it.
class GBufferPass final : public SharedObject
{
public:
    explicit GBufferPass(RenderLoopContext& context);

    /// Finds out which objects can be drawn into the G-buffer; the others go to `rest`.
    void Prepare(const CullResults& cull, const DeferredLayers& layers, bool reflectsLater,
                 dynamic_array<RenderObjectData>& rest);
    /// Draws into the present target. Shaders are asked for baked shadows where there is a texture for them.
    void Render(bool hasShadowMasks);

    const MinMaxAABB& GetShadowReceivers() const { return m_Receivers; }

private:
    friend struct GBufferJob;

    void AddDraws(uint32_t object, const DeferredLayers& layers);

    const SharedObjectRef<RenderLoopContext> m_Context;
    const dynamic_array<RenderObjectData> m_Objects;
    dynamic_array<GBufferDraw> m_Draws{kMemTempJobAlloc};
    MinMaxAABB m_Receivers;
    bool m_ReflectsLater = false;
    bool m_HasShadowMasks = false;
};
