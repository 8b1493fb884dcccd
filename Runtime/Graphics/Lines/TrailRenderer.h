#pragma once

#include "Runtime/Graphics/Lines/StripRenderer.h"
#include "Runtime/Math/MinMaxAABB.h"

#include <span>

struct RendererUpdateRecord;
struct TransformChangeRecord;

/// Draws where its transform has been for the last seconds. Positions count from the oldest.
///
/// Main thread only, except for the points: while renderers are updated, jobs add some.
class TrailRenderer : public StripRenderer
{
    DECLARE_NATIVE_CLASS(TrailRenderer, Renderer, 96)
    DECLARE_OBJECT_TRANSFER()

public:
    TrailRenderer(MemLabelId label, ObjectCreationMode mode);

    void Reset() override;

    void Clear();
    int32_t GetPositionCount();
    // Mistakes are logged. Positions that are not there read as zero.
    void SetPosition(int32_t index, const Vector3f& position);
    Vector3f GetPosition(int32_t index);
    /// Moves points that the trail has. AddPositions adds new ones.
    void SetPositions(std::span<const Vector3f> positions);
    // Both return how many fit.
    int32_t GetPositions(std::span<Vector3f> positions) { return CopyPositions(positions, false); }
    int32_t GetVisiblePositions(std::span<Vector3f> positions) { return CopyPositions(positions, true); }
    /// Adds points as if the trail had passed them since its last one, one after the other.
    void AddPositions(std::span<const Vector3f> positions);

    float GetTime() const { return m_Time; } ///< how many seconds a point lasts
    void SetTime(float seconds);
    float GetMinVertexDistance() const { return m_MinVertexDistance; }
    void SetMinVertexDistance(float distance);
    /// The game object goes when the trail has.
    bool GetAutodestruct() const { return m_Autodestruct; }
    void SetAutodestruct(bool autodestruct);
    bool GetEmitting() const { return m_Emitting; }
    void SetEmitting(bool emitting);

    static void InitializeClass();
    static void CleanupClass();

protected:
    ~TrailRenderer() override;
    void RegisterProbeAnchor() override;
    void UnregisterProbeAnchor() override;
    void GetPoints(Points& points, bool isSeen) override;

private:
    struct TrailPoint
    {
        Vector3f position;
        bool isEmitting;
        double time; ///< of the game
    };

    static void UpdateJob(void* userData, uint32_t, const TransformChangeRecord* changes, uint32_t count);
    void UpdateBounds(const Matrix4x4f& localToWorld, uint8_t transformType, const RendererUpdateRecord& record);
    void Move(const Vector3f& position, double now);
    void AddPoint(const Vector3f& position, double time);
    void RemoveExpiredPoints(double now);
    size_t GetCount() const { return m_Points.size() - m_Oldest; }
    TrailPoint& GetPoint(size_t index) { return m_Points[m_Oldest + index]; }
    int32_t CopyPositions(std::span<Vector3f> positions, bool onlyVisible);
    void PositionsChanged();

    dynamic_array<TrailPoint> m_Points; // those before the oldest are gone
    size_t m_Oldest = 0;
    Vector3f m_LastPosition = Vector3f::kZero; // the last one that was added, even if its point has gone
    bool m_HasLastPosition = false;
    float m_TravelledLength = 0; // since there were no points
    MinMaxAABB m_PointBox;
    bool m_IsBoxDirty = true;
    bool m_HadPoints = false;
    float m_Time = 0;
    float m_MinVertexDistance = 0;
    bool m_Autodestruct = false;
    bool m_Emitting = true;
};
