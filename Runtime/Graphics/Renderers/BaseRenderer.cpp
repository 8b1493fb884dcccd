/*
 * Keeps what the render loops read of a renderer: a block of plain data and one property sheet
 * with counted references. The constructor fills the block with defaults. Later changes to the
 * sheet either swap in a shared one or copy properties into the renderer's own, and the sheet's
 * hashes decide whether a copy is needed. For a draw without a cull, the type's record supplies a
 * handler, which gets a view built from the current camera or the device's matrices. Two free
 * functions name a type and classify a matrix by its scale.
 */
#include "Runtime/Graphics/Renderers/BaseRenderer.h"

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Renderers/RendererTypeRecord.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/TransformHierarchy.h"

#include <utility>

const char* GetRendererTypeName(RendererType type)
{
    // Indexed by RendererType, so a new type needs its name at the same place. The fixed size
    // rejects a surplus name, but a missing one would leave a null at the end.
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
    // The type isn't checked: it must be below kRendererTypeCount.
    return kNames[type];
}

uint8_t ComputeTransformTypeBits(const Matrix4x4f& matrix)
{
    // The result of ComputeTransformType goes into the bits as it is, so the two enumerations must
    // agree on these values.
    static_assert(int(kUniformScaleTransform) == kTransformTypeUniformScale &&
                  int(kNonUniformScaleTransform) == kTransformTypeNonUniformScale);
    // The triple product is negative when the axes form a left-handed set. A scale of (-1, 1, 1)
    // gives -1 and counts as mirrored; (-1, -1, 1) gives 1, because two flips make a rotation.
    const bool isMirrored = Dot(Cross(matrix.GetAxis(0), matrix.GetAxis(1)), matrix.GetAxis(2)) < 0;
    return uint8_t(ComputeTransformType(matrix, 1e-5F) | (isMirrored ? kTransformTypeNegativeScale : 0));
}

// Flags that aren't named here start at zero. A lightmap scale of 1 with offset 0 leaves the
// texture coordinates as they are.
RendererData::RendererData(RendererType type)
    : lightmapScaleOffset{Vector4f(1, 1, 0, 0), Vector4f(1, 1, 0, 0)}
    , flags{.type = type,
            .shadowCastingMode = kShadowCastingOn,
            .receivesShadows = 1,
            .motionVectorMode = kMotionVectorsObject,
            .isDynamicOccludee = 1}
{
    // Without graphics settings the mask falls back to its lowest bit.
    const GraphicsSettings* settings = GetGraphicsSettingsPtr();
    renderingLayerMask = settings ? settings->m_DefaultRenderingLayerMask : 1;
}

BaseRenderer::~BaseRenderer()
{
    // Nodes or other renderers may still hold the sheet, so this gives up one reference instead of
    // deleting it.
    if (m_CustomProperties)
        m_CustomProperties->Release();
}

Material* BaseRenderer::FindMaterial(int32_t index) const
{
    return PPtr<Material>(GetMaterial(index));
}

void BaseRenderer::RendererWillRender(const Matrix4x4f* view, const Matrix4x4f* projection, bool skip)
{
    // A type without a handler needs no preparation, and returning here saves building the view.
    const auto willRender = GetRendererTypeRecord(GetRendererType()).willRender;
    if (skip || !willRender)
        return;
    GfxDevice& device = *GetGfxDevice();
    const Matrix4x4f& viewMatrix = view ? *view : device.GetViewMatrix();
    Camera* camera = GetRenderManagerPtr() ? GetRenderManager().GetCurrentCamera() : nullptr;
    // With a current camera only the view matrix is passed on; the projection argument counts only
    // when there is none.
    CullingViewInfo info =
        camera
            ? CullingViewInfo::FromCamera(*camera, viewMatrix)
            : CullingViewInfo::FromDeviceMatrices(viewMatrix, projection ? *projection : device.GetProjectionMatrix());
    info.hasOtherShaders = true; // the caller may draw it with any material
    // The handler takes an array of renderers, here with a single element.
    BaseRenderer* self = this;
    willRender(&self, 1, info);
}

bool BaseRenderer::SetLightmapIndex(int32_t index, LightmapKind kind)
{
    // Only the upper end needs a test: -1 becomes 0xFFFF in 16 bits, which is kNoLightmap. An
    // index of 70000 is logged and stored as 0xFFFF too.
    if (index > RendererData::kNoLightmap)
    {
        LogError("Lightmap index must be less than %d", int32_t(RendererData::kNoLightmap));
        index = RendererData::kNoLightmap;
    }
    // Compares in 16 bits, after the conversion: going from 3 to -1 compares 3 with 65535 and
    // returns true, while a second -1 returns false.
    return std::exchange(m_Data.lightmapIndex[kind], uint16_t(index)) != uint16_t(index);
}

void BaseRenderer::SetSharedProperties(ShaderPropertySheet* sheet)
{
    // The new reference comes before the old one is released. If both are the same sheet and this
    // was its last reference, the other order would destroy it.
    if (sheet)
        sheet->AddRef();
    if (m_CustomProperties)
        m_CustomProperties->Release();
    m_CustomProperties = sheet;
}

void BaseRenderer::CopyPropertyBlock(ShaderPropertySheet*& slot, const ShaderPropertySheet* sheet, MemLabelId label)
{
    if (!sheet)
    {
        if (slot)
            std::exchange(slot, nullptr)->Release();
        return;
    }
    // Equal hashes stand for equal contents, so whoever writes to a sheet must call ComputeHashes
    // before it gets here.
    const bool isSame =
        slot && slot->GetValueHash() == sheet->GetValueHash() && slot->GetLayoutHash() == sheet->GetLayoutHash();
    if (!isSame)
        ShaderPropertySheet::GetWritable(slot, label).CopyPropertiesFrom(*sheet);
}
