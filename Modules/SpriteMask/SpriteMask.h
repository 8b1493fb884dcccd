#pragma once

#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Sprites/Sprite.h"
#include "Runtime/Sprites/SpriteRenderer.h"

/// Hides or shows parts of other sprites: see SpriteMaskInteraction. It counts up the stencil where its sprite is
/// before they are drawn, and down again afterwards.
///
///     mask.SetSprite(keyhole);
///     lantern.SetMaskInteraction(kSpriteVisibleInsideMask);
///
/// Masks hold for all that is drawn, or for a range of sorting layers and orders. Main thread only, but for what jobs
/// read: see BaseRenderer.
class SpriteMask : public Renderer, private SpriteListener
{
    DECLARE_NATIVE_CLASS(SpriteMask, Renderer, 331)
    DECLARE_OBJECT_TRANSFER()

public:
    /// The two ends of the range that is masked.
    enum End : uint32_t
    {
        kBack,  ///< drawn first
        kFront, ///< drawn last
        kEndCount
    };

    SpriteMask(MemLabelId label, ObjectCreationMode mode);

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    void ResetFromComponents() override;
    void ResetLocalBounds() override;
    int32_t AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args) override;

    PPtr<Sprite> GetSprite() const { return m_Sprite; }
    void SetSprite(PPtr<Sprite> sprite);
    AABB GetSpriteBounds() const; ///< zero without a sprite
    /// Pixels with less alpha than this don't belong to the mask.
    float GetAlphaCutoff() const { return m_MaskAlphaCutoff; }
    void SetAlphaCutoff(float cutoff);
    SpriteSortPoint GetSpriteSortPoint() const { return m_SpriteSortPoint; }
    void SetSpriteSortPoint(SpriteSortPoint point);

    // These choose the range. A back that would be drawn after the front becomes equal to it. Renderers with the
    // front's sorting order are masked, and those with the back's aren't; for renderers nearer than the mask, it's the
    // other way round.

    bool IsCustomRangeActive() const { return m_IsCustomRangeActive; }
    void SetCustomRangeActive(bool isActive);
    int32_t GetSortingLayerID(End end) const;
    void SetSortingLayerID(End end, int32_t uniqueID);
    int16_t GetSortingOrder(End end) const { return m_Range[end].order; }
    void SetSortingOrder(End end, int16_t order);

    // The ends of the range have places of their own in sorting groups.

    void UpdateSortingKey(bool refreshSortingGroup) override;
    uint32_t GetSortingGroupEntryCount() const override { return kEndCount; }
    uint32_t GetSortingGroupID(uint32_t entry) const override { return m_SortingEntries[entry].group >> 12; }
    void SetSortingGroupID(uint32_t id, uint32_t entry) override;
    uint32_t GetSortingGroupOrder(uint32_t entry) const override { return m_SortingEntries[entry].group & 0xFFF; }
    void SetSortingGroupOrder(uint32_t order, uint32_t entry) override;
    uint64_t GetSortingKeys(uint32_t entry) const override;
    void SetSortingKeys(uint64_t keys, uint32_t entry) override;

    static void InitializeClass();

private:
    struct RangeEnd
    {
        int16_t layer = 0; // relative to the default one
        int16_t order = 0;
    };
    struct SortingEntry
    {
        uint32_t key = RendererData().sortingKey;
        uint32_t group = RendererData::kNoSortingGroup << 12; // and the order in it
    };

    ~SpriteMask() override = default;

    void OnSpriteDestroyed() override;
    void OnSpriteChanged() override;
    void ResolveSprite();
    void UpdateLocalBounds();
    void UpdateProperties();
    static void WriteProperties(const Renderer& renderer, ShaderPropertySheet& properties);
    void KeepRangeInOrder();
    void RangeChanged();
    void SetGroupWord(uint32_t entry, uint32_t word);

    bool PrepareSprite();
    static void BuildNodes(RenderNodeQueuePrepareContext& context);
    bool FinishNode(RenderNode& node, End end, RenderNodeMemory& memory) const;

    PPtr<Sprite> m_Sprite;
    Sprite* m_CachedSprite = nullptr;     // the one that we listen to
    uint32_t m_DestroyedTextureCount = 0; // up to then the properties are right
    float m_MaskAlphaCutoff = 0.2F;
    int32_t m_StoredLayerIDs[kEndCount] = {}; // only for files: m_Range has the layers that count
    bool m_IsCustomRangeActive = false;
    SpriteSortPoint m_SpriteSortPoint = kSpriteSortsByCenter;
    RangeEnd m_Range[kEndCount];
    SortingEntry m_SortingEntries[kEndCount];
};
