/*
 * Keeps a renderer in step with its asset and its transform, and adds it to the render queue.
 * `m_Billboard` is the lasting reference, while `m_Asset` is the object it was last resolved to,
 * in whose list of users the renderer stands. RefreshBillboard() brings the two together after
 * loading or a change, and the asset then reports through OnAssetChanged() and OnAssetDestroyed().
 * Transform changes store a pose, which goes into the render node along with the asset's data.
 */
#include "Runtime/Graphics/Billboards/BillboardRenderer.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Camera/RenderNodes/RenderNodeQueue.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Billboards/BillboardDraws.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Transform/Transform.h"

#include <cmath>

template <class TransferFunction>
void BillboardRenderer::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Billboard, "m_Billboard");
}
IMPLEMENT_OBJECT_TRANSFER(BillboardRenderer)
REGISTER_NATIVE_CLASS(BillboardRenderer, "Core", {.initialize = &BillboardRenderer::InitializeClass})

void BillboardRenderer::InitializeClass()
{
    RegisterRendererType(kRendererBillboard,
                         {.update = &UpdateTransforms,
                          .findAssets = &FindAssets<BillboardRenderer, &BillboardRenderer::RefreshBillboard>});
}

BillboardRenderer::BillboardRenderer(MemLabelId label, ObjectCreationMode mode)
    : Renderer(label, mode, kRendererBillboard)
{
    m_Data.flags.shadowCastingMode = 0;
    m_Data.flags.receivesShadows = 0;
    m_Data.flags.reflectionProbeUsage = kReflectionProbesOff;
    m_Data.flags.lightProbeUsage = kLightProbesOff;
    m_Data.localBounds = AABB::kZero;
}

// --- The asset ---

void BillboardRenderer::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    RefreshBillboard();
}

void BillboardRenderer::MainThreadCleanup()
{
    // The asset must not call a renderer that is going away, so the renderer leaves its list
    // first.
    m_AssetNode.Unlink();
    Super::MainThreadCleanup();
}

void BillboardRenderer::SetBillboard(PPtr<BillboardAsset> billboard)
{
    if (std::exchange(m_Billboard, billboard) == billboard)
        return;
    RefreshBillboard();
    ReportChange();
}

void BillboardRenderer::RefreshBillboard()
{
    BillboardAsset* const asset = m_Billboard;
    // The same asset as before needs nothing: the renderer is already in its list and hears of
    // changes from there.
    if (std::exchange(m_Asset, asset) == asset)
        return;
    m_AssetNode.Unlink();
    if (asset)
        asset->AddUser(m_AssetNode);
    OnAssetChanged();
}

void BillboardRenderer::OnAssetChanged()
{
    m_Data.localBounds = m_Asset ? m_Asset->GetBounds() : AABB::kZero;
    MarkDirty();
}

void BillboardRenderer::OnAssetDestroyed()
{
    m_AssetNode.Unlink();
    m_Asset = nullptr; // the reference stays: the asset may be loaded again
    GetRendererUpdateManager().AssetWasLost(*this);
    // With `m_Asset` null by now, this empties the bounds.
    OnAssetChanged();
}

bool BillboardRenderer::GetAssetBounds(AABB& box) const
{
    // Resolves the reference anew instead of using `m_Asset`, so the answer doesn't depend on an
    // earlier refresh. Without an asset `box` is left untouched.
    const BillboardAsset* const asset = m_Billboard;
    if (asset)
        box = asset->GetBounds();
    return asset != nullptr;
}

// --- Place ---

void BillboardRenderer::UpdateTransforms(void* userData, uint32_t, const TransformChangeRecord* changes, uint32_t count)
{
    for (uint32_t i = 0; i < count; ++i)
    {
        const TransformAccess transform = {changes[i].hierarchy, changes[i].index};
        const GameObject& gameObject = transform.hierarchy->transformPointers[transform.index]->GetGameObject();
        auto* const renderer = gameObject.GetComponent<BillboardRenderer>();
        if (!renderer)
            continue;
        const Matrix3x3f scale = transform.GetWorldScale();
        const float yaw = QuaternionToEuler(transform.GetRotation()).y;
        BillboardPose& pose = renderer->m_Pose;
        // Wraps the yaw into one turn: -100 degrees has a floor of -1 turns and becomes 260. The
        // wind time is read from the old pose before the assignment, and so survives a move.
        pose = {scale.Get(0, 0), scale.Get(1, 1), yaw - std::floor(yaw / kFullTurn) * kFullTurn, pose.windTime};
        Matrix4x4f matrix;
        // The matrix leaves the rotation out, as the shader turns the billboard. Depth takes the
        // width scale, so that the bounds fit whichever way it faces.
        matrix.SetTRS(transform.GetPosition(), Quaternionf::kIdentity,
                      {pose.widthScale, pose.heightScale, pose.widthScale});
        UpdateRendererTransform(*renderer, matrix, transform.hierarchy->GetCombinedTransformType(transform.index),
                                *static_cast<RendererUpdateRecord*>(userData));
    }
}

// --- Drawing ---

int32_t BillboardRenderer::AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args)
{
    // Reading `m_Asset` below relies on this test: without an asset, GetMaterial() names no
    // material.
    if (!FindMaterial(0))
        return kNoNode;
    const int32_t index = Super::AddAsRenderNode(queue, args);
    if (index != kNoNode)
        AttachBillboardDraw(queue.GetNode(uint32_t(index)), m_Asset->GetData(), m_Pose, args.memory);
    return index;
}
