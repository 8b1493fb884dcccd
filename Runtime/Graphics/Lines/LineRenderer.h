#pragma once

#include "Runtime/Graphics/Lines/StripRenderer.h"

#include <span>

struct RendererUpdateRecord;
struct TransformChangeRecord;

/// Draws a line through positions that are given:
///
///     const Vector3f corners[] = {{0, 0, 0}, {0, 1, 0}, {1, 1, 0}};
///     line.SetPositionCount(3);
///     line.SetPositions(corners);
///
/// Main thread only.
class LineRenderer : public StripRenderer
{
    DECLARE_NATIVE_CLASS(LineRenderer, Renderer, 120)
    DECLARE_OBJECT_TRANSFER()

public:
    LineRenderer(MemLabelId label, ObjectCreationMode mode);

    void Reset() override;

    int32_t GetPositionCount() const { return int32_t(m_Positions.size()); }
    /// New positions are zero.
    void SetPositionCount(int32_t count);
    // Mistakes are logged. Positions that are not there read as zero.
    void SetPosition(int32_t index, const Vector3f& position);
    Vector3f GetPosition(int32_t index) const;
    /// Sets no more than there are: see SetPositionCount.
    void SetPositions(std::span<const Vector3f> positions);
    /// Returns how many fit.
    int32_t GetPositions(std::span<Vector3f> positions) const;
    /// Removes positions that lie no farther from the line than `tolerance`.
    void Simplify(float tolerance);

    /// Whether positions are in the world, and not in the transform's space.
    bool GetUseWorldSpace() const { return m_UseWorldSpace; }
    void SetUseWorldSpace(bool useWorldSpace);
    /// Whether the line goes on from the last position back to the first.
    bool GetLoop() const { return m_Loop; }
    void SetLoop(bool loop);

    static void InitializeClass();

protected:
    ~LineRenderer() override;
    void GetPoints(Points& points, bool isSeen) override;

private:
    static void UpdateJob(void* userData, uint32_t, const TransformChangeRecord* changes, uint32_t count);
    void UpdateBounds(const Matrix4x4f& localToWorld, uint8_t transformType, const RendererUpdateRecord& record);
    void PositionsChanged();

    dynamic_array<Vector3f> m_Positions;
    bool m_UseWorldSpace = true;
    bool m_Loop = false;
};
