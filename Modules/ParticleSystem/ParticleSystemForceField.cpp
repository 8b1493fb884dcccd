#include "Modules/ParticleSystem/ParticleSystemForceField.h"
#include "Modules/ParticleSystem/Animation/ParticleAnimationBindings.h"
#include "Modules/ParticleSystem/ModuleTransfer.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(ParticleSystemForceField, "ParticleSystem", {.initialize = &RegisterForceFieldAnimationBinding})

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

static SharedObjectRef<ParticleSystemForceFieldParameters>
MakeParameters(const ParticleSystemForceFieldSettings& settings)
{
    return Adopt(NewWithLabel<ParticleSystemForceFieldParameters>(kMemParticles, settings));
}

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
    if (!contains(m_Fields, &field))
        m_Fields.push_back(&field);
    else
        LogError("ForceField already added to ParticleSystemForceFieldManager");
}

void ParticleSystemForceFieldManager::Remove(ParticleSystemForceField& field)
{
    erase_swap_back(m_Fields, &field);
}
