/*
 * Stores a projector's settings, keeps them in a range from which a projection can be built, and
 * registers the projector with the render manager under a render queue. The queue comes from the
 * material, so a new material on a registered projector means registering again. GetProjection
 * builds the matrix from the current fields at each call and caches nothing.
 */
#include "Runtime/Lighting/Projectors/Projector.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"

#include <cmath>

REGISTER_NATIVE_CLASS(Projector, "Core", {.initialize = &Projector::InitializeClass})

template <class TransferFunction>
void Projector::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(2);
    transfer.Transfer(m_NearClipPlane, "m_NearClipPlane");
    transfer.Transfer(m_FarClipPlane, "m_FarClipPlane");
    transfer.Transfer(m_FieldOfView, "m_FieldOfView");
    transfer.Transfer(m_AspectRatio, "m_AspectRatio");
    transfer.Transfer(m_Orthographic, "m_Orthographic");
    transfer.Align();
    transfer.Transfer(m_OrthographicSize, "m_OrthographicSize");
    transfer.Transfer(m_Material, "m_Material");
    transfer.Transfer(m_IgnoreLayers, "m_IgnoreLayers");
}
IMPLEMENT_OBJECT_TRANSFER(Projector)

void Projector::InitializeClass()
{
    // Data stored under the older spellings are still read into the renamed fields.
    RegisterAllowNameConversion("Projector", "m_IsOrthoGraphic", "m_Orthographic");
    RegisterAllowNameConversion("Projector", "m_OrthoGraphicSize", "m_OrthographicSize");
}

void Projector::Reset()
{
    Super::Reset();
    m_NearClipPlane = 0.1F;
    m_FarClipPlane = 100;
    m_FieldOfView = 60;
    m_AspectRatio = 1;
    m_Orthographic = false;
    m_OrthographicSize = 10;
    m_IgnoreLayers = {};
}

void Projector::CheckConsistency()
{
    Super::CheckConsistency();
    constexpr float kNearest = 0.01F, kShortest = 0.01F, kSmallest = 1e-8F;
    // A box may have negative planes or a far plane below the near one, as long as they are 0.01
    // apart: near 5 and far 4.995 give far 4.99. A pyramid needs both in front of its tip: near 0
    // and far 0 become 0.01 and 0.02.
    if (m_Orthographic)
    {
        if (std::abs(m_FarClipPlane - m_NearClipPlane) < kShortest)
            m_FarClipPlane = m_NearClipPlane + (m_FarClipPlane < m_NearClipPlane ? -kShortest : kShortest);
    }
    else
    {
        if (m_NearClipPlane < kNearest)
            m_NearClipPlane = kNearest;
        if (m_NearClipPlane + kShortest > m_FarClipPlane)
            m_FarClipPlane = m_NearClipPlane + kShortest;
    }
    // Keeps these values away from zero, where the projection would collapse, but leaves their
    // sign: 0 becomes 1e-8.
    for (float* const value : {&m_FieldOfView, &m_AspectRatio, &m_OrthographicSize})
        if (std::abs(*value) < kSmallest)
            *value = *value < 0 ? -kSmallest : kSmallest;
}

void Projector::AddToManager()
{
    // A projector draws over surfaces that are already there. One in the plain geometry queue, or
    // without a material, therefore moves just behind the last opaque queue; other queues are
    // kept.
    constexpr int32_t kBehindOpaque = kRenderQueueLastOpaque + 1;
    const Material* const material = m_Material;
    const int32_t queue = material ? material->GetActualRenderQueue() : kRenderQueueGeometry;
    // Drops an earlier registration, so that a change of queue doesn't leave the projector in two.
    RemoveFromManager();
    GetRenderManager().AddProjector(this, queue == kRenderQueueGeometry ? kBehindOpaque : queue);
}

void Projector::RemoveFromManager()
{
    GetRenderManager().RemoveProjector(this);
}

void Projector::Changed()
{
    ReportObjectChanged(this);
}

void Projector::SetIgnoreLayers(uint32_t layers)
{
    m_IgnoreLayers.m_Bits = layers;
    Changed();
}

void Projector::SetMaterial(PPtr<Material> material)
{
    if (m_Material == material)
        return;
    m_Material = material;
    if (IsAddedToManager())
        AddToManager(); // in the queue of the new one
}

Matrix4x4f Projector::GetProjection() const
{
    // The size is half the height: size 10 with aspect 2 spans -20 to 20 in x and -10 to 10 in y.
    Matrix4x4f projection, mirror;
    if (m_Orthographic)
        projection.SetOrtho(-m_OrthographicSize * m_AspectRatio, m_OrthographicSize * m_AspectRatio,
                            -m_OrthographicSize, m_OrthographicSize, m_NearClipPlane, m_FarClipPlane);
    else
        projection.SetPerspective(m_FieldOfView, m_AspectRatio, m_NearClipPlane, m_FarClipPlane);
    // The mirror stands on the right, so it acts on a point first: z = 5, in front of the
    // projector, enters the projection as -5.
    mirror.SetScale({1, 1, -1}); // projections look along -z
    return projection * mirror;
}
