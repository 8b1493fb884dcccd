#include "Modules/ParticleSystem/Geometry/ParticleSystemGeometryJob.h"

#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <algorithm>
#include <cmath>
#include <numbers>

ParticleView::ParticleView(const CullingViewInfo& view)
    : toView(view.viewMatrix)
    , toCamera(view.worldToCameraMatrix)
    , cameraRotation(view.rotation)
    , cameraVelocity(view.velocity)
    , screenWidth(2 / Magnitude(view.worldToClipMatrix.GetRow(0).GetXYZ()))
    , isOrthographic(view.isOrthographic)
    , isSeenInParallel(view.isSeenInParallel)
    , isShadowPass(view.isShadowPass)
    , hasOtherShaders(view.replacement.shader != nullptr)
{
    if (!Matrix4x4f::Invert3DAffine(toView, fromView))
        fromView = Matrix4x4f::identity;
}

float ParticleView::GetRoll() const
{
    if (isShadowPass)
        return 0;
    const Vector3f forward = fromView.GetAxis(2);
    const Vector3f upright = NormalizeSafe(Vector3f::kYAxis - forward * forward.y);
    if (upright == Vector3f::kZero)
        return std::numbers::pi_v<float>; // it looks straight up or down
    const Vector3f up = RotateVectorByQuat(cameraRotation, Vector3f::kYAxis);
    const float angle = std::acos(std::clamp(Dot(upright, up), -1.0F, 1.0F));
    return Dot(Cross(upright, up), RotateVectorByQuat(cameraRotation, Vector3f::kZAxis)) < 0 ? -angle : angle;
}

ParticleSystemGeometryJob::ParticleSystemGeometryJob(ParticleSystem& system, const ParticleSystemRenderer& renderer,
                                                     const ParticleView& inView)
    : data(system.ShareData())
    , view(inView)
    , look(renderer.GetSettings())
    , localToWorld(system.GetMainSettings().IsInWorldSpace() ? Matrix4x4f::identity : system.GetState().localToWorld)
    , emitterPosition(system.GetMainSettings().simulationSpace == ParticleSystemSimulationSpace::kLocal
                          ? Vector3f::kZero
                          : system.GetState().emitterToSimulation.GetPosition())
    , emitterRotation(system.GetState().emitterRotation)
    , scale(system.GetState().emitterScale)
    , isInLocalSpace(system.GetMainSettings().simulationSpace == ParticleSystemSimulationSpace::kLocal)
    , alignsToDirection(GetModules().shape.enabled && GetModules().shape.alignToDirection)
    , convertsColors(look.applyActiveColorSpace && GetActiveColorSpace() == kLinearColorSpace)
{
    if (alignsToDirection && look.alignment != ParticleRenderAlignment::kWorld)
        look.alignment = ParticleRenderAlignment::kLocal;
}

void GenerateParticleGeometry(const ParticleSystemGeometryJob& geometry, void* vertices, void* indices,
                              uint32_t indexSize)
{
    if (geometry.GetParticles().GetCount() == 0)
        return;
    ParticlePrepass prepass(geometry);
    if (geometry.meshes.isInstanced)
        WriteParticleInstances(geometry, prepass, vertices);
    else if (geometry.meshes.choice.count > 0)
        WriteParticleMeshes(geometry, prepass, vertices, indices, indexSize);
    else
        WriteParticleQuads(geometry, prepass, vertices);
}
