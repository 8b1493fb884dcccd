#pragma once

#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/Shape/MultiModeEvaluator.h"
#include "Modules/ParticleSystem/Shape/ShapeModule.h"
#include "Runtime/Math/Matrix4x4f.h"

/// Four new particles as a shape places them.
struct ShapeGroup
{
    Vector3x4 position;
    Vector3x4 direction = Vector3x4(Vector3f(0, 0, 1)); ///< of any length
    Float4 u = {};                                      ///< where they are on the shape's texture
    Float4 v = {};
};

/// One call of ShapeModule::Emit. Shapes draw their random numbers in a fixed order: the same seed gives the same
/// places.
class ShapeEmitter
{
public:
    ShapeEmitter(ShapeModule& inModule, const ParticleSystemRuntimeState& state,
                 const ParticleSystemEmissionState& inTiming, ParticleBuffer& particles, const Matrix4x4f& emitter,
                 size_t first, uint64_t count, bool setsAxisOfRotation);

    void EmitSphere(bool isHalf);
    void EmitConeBase();
    void EmitConeVolume();
    void EmitBox();
    void EmitBoxSurface(bool isEdge);
    void EmitCircle();
    void EmitEdge();
    void EmitDonut();
    void EmitRectangle();
    void EmitFromMesh();

    Float4 Draw() { return module.random.GetFloats(); }

    /// Takes the particles to the simulation space, with what the module adds to the shape.
    void Finish(size_t first, ShapeGroup& group);

    ShapeModule& module;
    const ParticleSystemEmissionState& timing;
    const uint64_t count; ///< that come together

private:
    Vector3x4 DrawUnitVector();
    MultiModeEvaluator MakeArc();
    /// Calls the function with the number of each group's first particle, for it to place them.
    template <class Function>
    void ForEachGroup(Function place);
    void Tint(size_t first, const ColorRGBA32 (&factors)[4]);
    void SetAxisOfRotation(size_t first, const Vector3x4& direction, const Vector3x4& offset);
    void AlignToDirection(size_t first, Vector3x4 direction);

    const ParticleSystemRuntimeState& m_State;
    ParticleBuffer& m_Particles;
    const size_t m_First;
    Matrix3x3f m_Emitter;
    Matrix3x3f m_Shape;
    Vector3f m_ShapePosition;
    float m_RandomDirectionAmount; // 0 if the shape has done it by itself
    bool m_SetsAxisOfRotation;
};

template <class Function>
void ShapeEmitter::ForEachGroup(Function place)
{
    for (size_t i = m_First; i < m_Particles.GetCount(); i += 4)
    {
        ShapeGroup group;
        place(i - m_First, group);
        Finish(i, group);
    }
}
