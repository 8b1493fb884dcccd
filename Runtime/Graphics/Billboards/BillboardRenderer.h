#pragma once

#include "Runtime/Graphics/Billboards/BillboardAsset.h"
#include "Runtime/Graphics/Renderer.h"

struct TransformChangeRecord;

/// How a billboard stands: it has no rotation, since it turns to the camera. Its yaw chooses the image.
struct BillboardPose
{
    float widthScale = 1;
    float heightScale = 1;
    float yaw = 0; ///< 0 to 2 pi
    float windTime = 0;
};

/// Draws a billboard. Main thread only.
class BillboardRenderer : public Renderer
{
    DECLARE_NATIVE_CLASS(BillboardRenderer, Renderer, 227)
    DECLARE_OBJECT_TRANSFER()

public:
    BillboardRenderer(MemLabelId label, ObjectCreationMode mode);

    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void MainThreadCleanup() override;

    PPtr<BillboardAsset> GetBillboard() const { return m_Billboard; }
    void SetBillboard(PPtr<BillboardAsset> billboard);
    void SetWindTime(float time) { m_Pose.windTime = time; } ///< for trees

    int32_t GetMaterialCount() const override { return GetMaterial(0) ? 1 : 0; }
    int32_t GetMaterial(int32_t) const override { return m_Asset ? m_Asset->GetMaterial().GetInstanceID() : 0; }
    int32_t AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args) override;
    bool GetAssetBounds(AABB& box) const override;

    // The asset that it shows calls these
    void OnAssetChanged();
    void OnAssetDestroyed();

    static void InitializeClass();

protected:
    ~BillboardRenderer() override = default;

private:
    void RefreshBillboard();
    static void UpdateTransforms(void* userData, uint32_t, const TransformChangeRecord* changes, uint32_t count);

    PPtr<BillboardAsset> m_Billboard;
    BillboardAsset* m_Asset = nullptr; // null when it is missing, or gone
    ListNode<BillboardRenderer> m_AssetNode{this};
    BillboardPose m_Pose;
};
