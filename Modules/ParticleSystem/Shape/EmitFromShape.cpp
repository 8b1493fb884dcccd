/*
 * Links the shape module to the emission of particles. AdvanceMultiModePhases moves the places on
 * the radius, arc and mesh once per step, AcquireSource brings the source and the texture's pixels
 * up to date, and Emit hands new particles to the ShapeEmitter function for the shape's type. The
 * emitter places particles between the previous and the current phase, so the phases have to be
 * advanced before the emission of that step.
 */
#include "Modules/ParticleSystem/ParticleSystemMainSettings.h"
#include "Modules/ParticleSystem/Shape/ShapeEmitter.h"
#include "Runtime/Graphics/Texture2D.h"

#include <cmath>

void ShapeModule::AdvanceMultiModePhases(const ParticleSystemMainSettings& settings,
                                         const ParticleSystemRuntimeState& state, float step)
{
    const float time = state.time / settings.lengthInSec;
    const auto advance = [&](MultiModePhase& phase, const MultiModeParameter& parameter)
    {
        // Saved even if the way turns out not to be finite; both phases are then equal, and the
        // place stands still for this step. Otherwise a speed of 2 and a step of 0.02 move it by
        // 0.04.
        phase.previous = phase.current;
        if (const float way = parameter.speed.Evaluate(time, 1) * step; std::isfinite(way))
            phase.current += way; // NaN would stay for ever
    };
    advance(radiusPhase, radius);
    advance(arcPhase, arc);
    advance(meshSpawnPhase, meshSpawn);
}

void ShapeModule::AcquireSource(const ParticleSystemRuntimeState& state, int32_t systemID)
{
    // A disabled shape keeps the source and pixels it had.
    if (!enabled)
        return;
    source.Acquire(*this, state, systemID);
    textureData.Update(texture);
}

void ShapeModule::ReleaseSource()
{
    source.Release();
}

void ShapeModule::Emit(const ParticleSystemRuntimeState& state, const ParticleSystemEmissionState& timing,
                       ParticleBuffer& particles, const Matrix4x4f& emitter, size_t first, uint64_t count,
                       bool setsAxisOfRotation)
{
    ShapeEmitter shape(*this, state, timing, particles, emitter, first, count, setsAxisOfRotation);
    // There is no default, so a compiler can warn when a new shape type lacks a case.
    switch (type)
    {
    case ParticleShapeType::kSphere:
        return shape.EmitSphere(false);
    case ParticleShapeType::kHemisphere:
        return shape.EmitSphere(true);
    case ParticleShapeType::kConeBase:
        return shape.EmitConeBase();
    case ParticleShapeType::kConeVolume:
        return shape.EmitConeVolume();
    case ParticleShapeType::kBox:
        return shape.EmitBox();
    case ParticleShapeType::kBoxShell:
        return shape.EmitBoxSurface(false);
    case ParticleShapeType::kBoxEdge:
        return shape.EmitBoxSurface(true);
    case ParticleShapeType::kCircle:
        return shape.EmitCircle();
    case ParticleShapeType::kEdge:
        return shape.EmitEdge();
    case ParticleShapeType::kDonut:
        return shape.EmitDonut();
    case ParticleShapeType::kRectangle:
        return shape.EmitRectangle();
    case ParticleShapeType::kMesh:
    case ParticleShapeType::kMeshRenderer:
    case ParticleShapeType::kSkinnedMeshRenderer:
    case ParticleShapeType::kSprite:
    case ParticleShapeType::kSpriteRenderer:
        return shape.EmitFromMesh();
    case ParticleShapeType::kSphereShell: // only in old files
    case ParticleShapeType::kHemisphereShell:
    case ParticleShapeType::kConeShell:
    case ParticleShapeType::kConeVolumeShell:
    case ParticleShapeType::kCircleEdge:
        break;
    }
}
