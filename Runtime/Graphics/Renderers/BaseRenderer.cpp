#include "Runtime/Graphics/Renderers/BaseRenderer.h"

#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Shaders/ShaderPropertySheet.h"
#include "Runtime/Transform/TransformHierarchy.h"

const char* GetRendererTypeName(RendererType type)
{
    static constexpr const char* kNames[kRendererTypeCount] = {"Unknown",
                                                               "MeshRenderer",
                                                               "SkinnedMeshRenderer",
                                                               "SpriteRenderer",
                                                               "TilemapRenderer",
                                                               "TrailRenderer",
                                                               "LineRenderer",
                                                               "ParticleSystemRenderer",
                                                               "BillboardRenderer",
                                                               "SpriteMask",
                                                               "SpriteShapeRenderer",
                                                               "VFXRenderer",
                                                               "IntermediateRenderer",
                                                               "BatchRendererGroup",
                                                               "SpriteRendererGroup",
                                                               "QuadTreeBatchedNodeRenderer"};
    return kNames[type];
}

uint8_t ComputeTransformTypeBits(const Matrix4x4f& matrix)
{
    static_assert(int(kUniformScaleTransform) == kTransformTypeUniformScale &&
                  int(kNonUniformScaleTransform) == kTransformTypeNonUniformScale);
    const bool isMirrored = Dot(Cross(matrix.GetAxis(0), matrix.GetAxis(1)), matrix.GetAxis(2)) < 0;
    return uint8_t(ComputeTransformType(matrix, 1e-5F) | (isMirrored ? kTransformTypeNegativeScale : 0));
}

RendererData::RendererData(RendererType type)
    : lightmapScaleOffset{Vector4f(1, 1, 0, 0), Vector4f(1, 1, 0, 0)}
    , flags{.type = type,
            .shadowCastingMode = kShadowCastingOn,
            .receivesShadows = 1,
            .motionVectorMode = kMotionVectorsObject,
            .isDynamicOccludee = 1}
{
    const GraphicsSettings* settings = GetGraphicsSettingsPtr();
    renderingLayerMask = settings ? settings->m_DefaultRenderingLayerMask : 1;
}

BaseRenderer::~BaseRenderer()
{
    if (m_CustomProperties)
        m_CustomProperties->Release();
}

void BaseRenderer::RendererWillRender(const Matrix4x4f* view, const Matrix4x4f* projection, bool skip)
{
    auto& callbacks = GlobalCallbacks::Get().rendererTypeWillRender[GetRendererType()];
    if (skip || callbacks.GetCount() == 0)
        return;
    // Provisional: there are no cameras that could tell more than the device.
    GfxDevice& device = *GetGfxDevice();
    const CullingViewInfo info = CullingViewInfo::FromDeviceMatrices(
        view ? *view : device.GetViewMatrix(), projection ? *projection : device.GetProjectionMatrix());
    BaseRenderer* self = this;
    callbacks.Invoke(&self, 1, info);
}
