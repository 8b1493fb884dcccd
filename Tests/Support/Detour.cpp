/*
 * Records a mesh drawn into a small temporary texture, and a copy of it into a second one. The
 * order matters: the textures are requested before they are targets, the state is set before the
 * draw that it shapes, and the first texture is released after the blit that reads it.
 */
#include "Tests/Support/Detour.h"

#include "Runtime/CommandBuffers/RenderingCommandBuffer.h"

void AddDetour(RenderingCommandBuffer& buffer, const Mesh& mesh, const Material& material)
{
    static const FastPropertyName s_Far("_DetourFar"), s_Near("_DetourNear");
    // A temporary texture is known by the index of its property name, so the requests below must
    // use the same names.
    const RenderTargetIdentifier far = {{kRenderTargetTemporary, int32_t(s_Far.index), 0}};
    const RenderTargetIdentifier near = {{kRenderTargetTemporary, int32_t(s_Near.index), 0}};
    RenderTextureDesc desc;
    desc.width = 24;
    desc.height = 16;
    desc.depthStencilFormat = kFormatD24_UNorm_S8_UInt;
    buffer.AddGetTemporaryRT(s_Far, desc, kTexFilterBilinear, false);
    buffer.AddGetTemporaryRT(s_Near, desc, kTexFilterBilinear, false);
    buffer.AddSetRenderTarget(far, {}, {});
    buffer.AddClearRenderTarget(kGfxClearAll, {1, 0, 1, 1}, 1, 0);
    buffer.AddSetViewport({4, 4, 8, 8});
    buffer.AddEnableScissor({2, 2, 12, 12});
    Matrix4x4f view, projection;
    view.SetTranslate({0.5F, 0, 0.5F});
    projection.SetScale({-0.5F, 0.5F, 0.1F});
    buffer.AddSetViewProjectionMatrices(&view, &projection);
    buffer.AddSetGlobalDepthBias(1, 1);
    buffer.AddDrawMesh(Matrix4x4f::identity, &mesh, &material, 0, -1, nullptr);
    buffer.AddBlit(far, near, nullptr, -1, {1, 1}, {0, 0}, 0, 0);
    buffer.AddReleaseTemporaryRT(s_Far);
}
