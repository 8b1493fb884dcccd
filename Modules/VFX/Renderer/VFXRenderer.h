#pragma once

#include "Modules/VFX/Batches/VFXSystem.h"
#include "Runtime/Graphics/Renderer.h"

/// Shows the VisualEffect beside it, which made it and tells it what to draw. Its materials are those of the effect's
/// outputs, in the order of their priorities; while it is drawn, only of those that have something to show.
///
/// Main thread only, but for what jobs read: see BaseRenderer.
class VFXRenderer final : public Renderer
{
    DECLARE_NATIVE_CLASS(VFXRenderer, Renderer, 73398921)
    DECLARE_OBJECT_TRANSFER()

public:
    static constexpr uint32_t kNever = 0xFFFFFFFF;

    VFXRenderer(MemLabelId label, ObjectCreationMode mode);
    static void InitializeClass();

    void WillDestroyComponent() override;
    bool ShouldTransferMaterials() const override { return false; }
    int32_t GetMaterialCount() const override { return int32_t(m_DrawnEntries.size()); }
    int32_t GetMaterial(int32_t index) const override;
    int32_t AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args) override;

    void SetRenderEntries(const dynamic_array<VFXSystem*>& systems);
    void ClearRenderEntries(); ///< before the systems go
    void SetEffectBounds(const AABB& bounds);

    // Frames of the VFXManager. By these, the renderer and the effect tell whether there is anything to see.
    uint32_t lastSimulatedFrame = kNever;
    uint32_t lastVisibleFrame = kNever;
    bool isInSight = false; ///< at the last update, of a camera; something may have hidden it

    // The place of the effect
    VFXBatch* batch = nullptr;
    uint32_t batchInstanceIndex = 0;

private:
    void PrepareDraws(VFXDrawRecord* records, uint8_t* data);

    dynamic_array<VFXOutputEntry> m_Entries;
    dynamic_array<uint32_t> m_DataEnds;     // of each entry's draw data in the block of a frame
    dynamic_array<uint32_t> m_DrawnEntries; // by material
};
