#pragma once

#include "Runtime/Graphics/Lines/LineParameters.h"
#include "Runtime/Graphics/Renderer.h"
#include "Runtime/Graphics/ViewGeometryBuffers.h"
#include "Runtime/Sprites/SpriteMaskInteraction.h"

class Camera;
class Mesh;
struct CullingViewInfo;
struct LineStrip;
struct RendererUpdateRecord;

/// A ribbon, for lines and trails: they say through which points it goes. Each view has triangles of its own, which
/// jobs make when the view has been culled.
class StripRenderer : public Renderer
{
public:
    using Super = Renderer;

    void CheckConsistency() override;
    void Reset() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void MainThreadCleanup() override;
    int32_t AddAsRenderNode(RenderNodeQueue& queue, const AddRenderNodeArgs& args) override;
    void RendererWillRender(const Matrix4x4f* view, const Matrix4x4f* projection, bool skip) override;

    const LineParameters& GetParameters() const { return *m_Parameters; }
    /// Does nothing when the parameter has that value already.
    template <class T>
    void SetParameter(T LineParameters::*member, const T& value)
    {
        if (!((*m_Parameters).*member == value))
            ChangeParameters().*member = value;
    }
    /// Gives the parameters, to be changed at once: a copy if jobs still read them.
    LineParameters& ChangeParameters();

    SpriteMaskInteraction GetMaskInteraction() const { return m_MaskInteraction; }
    void SetMaskInteraction(SpriteMaskInteraction interaction);

    /// Writes the mesh that the camera would see. With `useTransform`, it is turned and scaled as the renderer is.
    void BakeMesh(Mesh& mesh, Camera& camera, bool useTransform);

protected:
    StripRenderer(MemLabelId label, ObjectCreationMode mode, RendererType type);
    ~StripRenderer() override;

    /// The points that the strip goes through. Local points follow the transform.
    struct Points
    {
        dynamic_array<Vector3f> positions{kMemTempJobAlloc};
        dynamic_array<float> widths{kMemTempJobAlloc}; ///< or empty
        bool isLoop = false;
        bool isLocal = false;
        float distanceOffset = 0;
    };
    /// `isSeen` is true for a frame, and false for a mesh.
    virtual void GetPoints(Points& points, bool isSeen) = 0;

    /// `points` is the box around them. `hasCorners` is true if the strip may turn anywhere.
    void UpdateBounds(const AABB& points, bool hasCorners, bool isLocal, const Matrix4x4f& localToWorld,
                      uint8_t transformType, const RendererUpdateRecord& record);

    /// For RendererTypeRecord::willRender.
    static void ScheduleGeometryJobs(BaseRenderer* const* renderers, size_t count, const CullingViewInfo& info);

    bool m_ApplyActiveColorSpace = true;
    SpriteMaskInteraction m_MaskInteraction = kSpriteIgnoresMasks;

    LineParameters* m_Parameters; // jobs may have references, too

private:
    struct View;
    struct Job;
    struct Jobs;

    void FillStrip(LineStrip& strip, const Points& points, const View& view, const Matrix4x4f& pointMatrix);
    void UpdateMaskProperty();
    /// Whether it lies in a mirrored transform, which turns its triangles over.
    bool IsMirrored() const;

    // The last view's
    SharedObjectRef<ViewGeometryBuffers> m_Buffers;
    DrawBuffersRange m_Range;
    uint32_t m_VertexStride = 0;
    uint32_t m_IndexSize = 0;
};
