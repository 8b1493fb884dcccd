#include "Modules/ParticleSystem/ParticleSystemForceField.h"
#include "Modules/ParticleSystem/Animation/ParticleAnimationBindings.h"
#include "Modules/ParticleSystem/ModuleTransfer.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Graphics/Volumes/Texture3D.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>

REGISTER_NATIVE_CLASS(ParticleSystemForceField, "ParticleSystem", {.initialize = &RegisterForceFieldAnimationBinding})

template <class TransferFunction>
void ParticleSystemForceFieldParameters::Transfer(TransferFunction& transfer)
{
    auto number = int32_t(shape);
    transfer.Transfer(number, "m_Shape");
    if constexpr (TransferFunction::kIsReading)
        shape = ForceFieldShape(number);
    transfer.Transfer(startRange, "m_StartRange");
    transfer.Transfer(endRange, "m_EndRange");
    transfer.Transfer(length, "m_Length");
    transfer.Transfer(gravityFocus, "m_GravityFocus");
    transfer.Transfer(rotationRandomness, "m_RotationRandomness");
    transfer.Transfer(directionX, "m_DirectionCurveX");
    transfer.Transfer(directionY, "m_DirectionCurveY");
    transfer.Transfer(directionZ, "m_DirectionCurveZ");
    transfer.Transfer(gravity, "m_GravityCurve");
    transfer.Transfer(rotationSpeed, "m_RotationSpeedCurve");
    transfer.Transfer(rotationAttraction, "m_RotationAttractionCurve");
    transfer.Transfer(drag, "m_DragCurve");
    transfer.Transfer(vectorField, "m_VectorField");
    transfer.Transfer(vectorFieldSpeed, "m_VectorFieldSpeedCurve");
    transfer.Transfer(vectorFieldAttraction, "m_VectorFieldAttractionCurve");
    transfer.Transfer(multiplyDragByParticleSize, "m_MultiplyDragByParticleSize");
    transfer.Transfer(multiplyDragByParticleVelocity, "m_MultiplyDragByParticleVelocity");
    transfer.Align();
}

template <class TransferFunction>
void ParticleSystemForceField::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    if constexpr (TransferFunction::kIsReading || TransferFunction::kIsRemapping)
        transfer.Transfer(ChangeParameters(), "m_Parameters");
    else
        transfer.Transfer(*m_Parameters, "m_Parameters");
}
IMPLEMENT_OBJECT_TRANSFER(ParticleSystemForceField)

namespace
{
/// Holds the one reference that a new block has.
SharedObjectRef<ParticleSystemForceFieldParameters> MakeParameters(const ParticleSystemForceFieldSettings& settings)
{
    auto* const parameters = NewWithLabel<ParticleSystemForceFieldParameters>(kMemParticles, settings);
    SharedObjectRef<ParticleSystemForceFieldParameters> reference(parameters);
    parameters->Release();
    return reference;
}
} // namespace

ParticleSystemForceField::ParticleSystemForceField(MemLabelId label, ObjectCreationMode mode)
    : Behaviour(label, mode, true), m_Parameters(MakeParameters({}))
{
}

ParticleSystemForceFieldParameters& ParticleSystemForceField::ChangeParameters()
{
    if (!m_Parameters->IsOnlyReference())
        m_Parameters = MakeParameters(*m_Parameters);
    return *m_Parameters;
}

void ParticleSystemForceField::CheckConsistency()
{
    Super::CheckConsistency();
    ParticleSystemForceFieldParameters& p = ChangeParameters();
    kNotNegative.Limit(p.endRange);
    SettingRange<float>{0, p.endRange}.Limit(p.startRange);
    kNotNegative.Limit(p.length);
    kFactorRange.Limit(p.gravityFocus);
    kFactorRange.Limit(p.rotationRandomness.x);
    kFactorRange.Limit(p.rotationRandomness.y);
    p.rotationAttraction.Limit(kFactorRange);
    p.drag.Limit(kNotNegative);
    p.vectorFieldAttraction.Limit(kFactorRange);
}

void ParticleSystemForceField::Reset()
{
    Super::Reset();
    m_Parameters = MakeParameters({});
}

void ParticleSystemForceField::AddToManager()
{
    ParticleSystemForceFieldManager::Get().Add(*this);
}

void ParticleSystemForceField::RemoveFromManager()
{
    ParticleSystemForceFieldManager::Get().Remove(*this);
}

// --- Manager ---

static LazyStaticObject<ParticleSystemForceFieldManager> s_Manager(kMemParticles, "Managers",
                                                                   "ParticleSystemForceFieldManager");

ParticleSystemForceFieldManager& ParticleSystemForceFieldManager::Get()
{
    return *s_Manager;
}

void ParticleSystemForceFieldManager::Add(ParticleSystemForceField& field)
{
    if (std::find(m_Fields.begin(), m_Fields.end(), &field) == m_Fields.end())
        m_Fields.push_back(&field);
    else
        LogError("ForceField already added to ParticleSystemForceFieldManager");
}

void ParticleSystemForceFieldManager::Remove(ParticleSystemForceField& field)
{
    auto* const found = std::find(m_Fields.begin(), m_Fields.end(), &field);
    if (found == m_Fields.end())
        return;
    *found = m_Fields.back();
    m_Fields.pop_back();
}
