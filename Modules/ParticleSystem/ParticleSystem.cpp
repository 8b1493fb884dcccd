#include "Modules/ParticleSystem/ParticleSystem.h"

#include "Modules/ParticleSystem/ModuleTransfer.h"
#include "Modules/ParticleSystem/ParticleSystemRenderer.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemManager.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"

REGISTER_NATIVE_CLASS(ParticleSystem, "ParticleSystem",
                      {.initialize = &ParticleSystem::InitializeClass, .cleanup = &ParticleSystem::CleanupClass})

// --- Stored form ---

template <class TransferFunction>
void ParticleSystem::ReadOldLayout(TransferFunction& transfer)
{
    ParticleSystemModules& modules = m_Data->modules;
    if (transfer.IsVersionSmallerOrEqual(1) && modules.initial.legacyInheritVelocity > 0)
    {
        modules.inheritVelocity.enabled = true;
        modules.inheritVelocity.curve.Reset(MinMaxCurve::kConstant, modules.initial.legacyInheritVelocity);
    }
    if (transfer.IsVersionSmallerOrEqual(5))
        m_MainSettings.cullingMode = m_State.proceduralSupported ? ParticleSystemCullingMode::kPauseAndCatchup
                                                                 : ParticleSystemCullingMode::kAlwaysSimulate;
    if (modules.shape.type == ParticleShapeType::kMeshRenderer ||
        modules.shape.type == ParticleShapeType::kSkinnedMeshRenderer)
        m_MainSettings.scalingMode = ParticleSystemScalingMode::kHierarchy;
}

template <class TransferFunction>
void ParticleSystem::Transfer(TransferFunction& transfer)
{
    const ParticleSystemScalingMode oldScaling = m_MainSettings.scalingMode;
    const ParticleSystemSimulationSpace oldSpace = m_MainSettings.simulationSpace;
    const ParticleSystemCullingMode oldCulling = m_MainSettings.cullingMode;
    Super::Transfer(transfer);
    m_MainSettings.Transfer(transfer);
    m_Data->modules.ForEach([&transfer](auto& module) { transfer.Transfer(module, module.GetTypeString()); });
    if constexpr (TransferFunction::kIsReading)
    {
        m_State.proceduralSupported = ComputeProceduralSupported();
        if (transfer.IsVersionSmallerOrEqual(6))
            ReadOldLayout(transfer);
        if (m_MainSettings.scalingMode != oldScaling || m_MainSettings.simulationSpace != oldSpace)
            m_State.transformRefresh = true;
        if (m_State.playState != ParticleSystemPlayState::kStopped && !IsFinished())
            m_State.modifiedAtRuntime = true;
        if (m_State.culled && m_MainSettings.cullingMode == ParticleSystemCullingMode::kAlwaysSimulate &&
            oldCulling != ParticleSystemCullingMode::kAlwaysSimulate)
            OnBecameVisible();
    }
}
IMPLEMENT_OBJECT_TRANSFER(ParticleSystem)

// --- Life ---

ParticleSystem::ParticleSystem(MemLabelId label, ObjectCreationMode mode)
    : Component(label, mode), m_Data(NewWithLabel<ParticleSystemData>(kMemParticles, kMemParticles))
{
}

ParticleSystem::~ParticleSystem()
{
    m_Data->Release();
}

void ParticleSystem::CheckConsistency()
{
    Super::CheckConsistency();
    m_MainSettings.CheckConsistency();
    m_Data->modules.emission.CheckConsistency(m_MainSettings.lengthInSec);
    m_Data->modules.uv.CheckConsistency();
}

void ParticleSystem::EnsureRenderer()
{
    if (!GetGameObjectPtr() || FindRenderer())
        return;
    core::string error;
    GetGameObject().AddComponentInternal(&ParticleSystemRenderer::GetClassType(), nullptr, &error);
    if (!error.empty())
        LogMessage("%s", error.c_str());
}

void ParticleSystem::ResetFromComponents()
{
    Super::ResetFromComponents();
    EnsureRenderer();
    m_MainSettings.Reset();
    m_MainSettings.randomSeed = ParticleSystemManager::Get().DrawSeed();
    m_Data->modules.ForEach([](auto& module) { module.Reset(); });
}

void ParticleSystem::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (mode == kAwakeAnimated || mode == kAwakeDefault || !GetGameObjectPtr() || !GetGameObject().IsActive())
        return;
    AwaitJob(); // one that emits into this system may have awoken before
    m_Data->modules.ResetSeeds(m_MainSettings.randomSeed);
    m_State.maxParticleSize = 0;
    m_State.modifiedAtRuntime = m_State.keepRotation3D = m_State.keepSize3D = false;
    if (m_MainSettings.playOnAwake)
        Play(true);
    else if (ParticleSystemRenderer* const renderer = FindRenderer())
        renderer->SetRenderable(false);
}

void ParticleSystem::Deactivate(DeactivateOperation operation)
{
    SyncJobs(kWaitForRendering);
    StopEmitting();
    Clear();
    ParticleSystemManager::Get().Forget(*this);
    Super::Deactivate(operation);
}

void ParticleSystem::MainThreadCleanup()
{
    SyncJobs(kWaitForRendering);
    ParticleSystemManager::Get().Forget(*this);
    m_Data->modules.lights.ReleaseLights();
    Super::MainThreadCleanup();
}

ParticleSystemRenderer* ParticleSystem::FindRenderer() const
{
    return GetGameObjectPtr() ? GetGameObject().GetComponent<ParticleSystemRenderer>() : nullptr;
}

void ParticleSystem::PrepareChange(bool waitForRendering)
{
    SyncJobs(waitForRendering);
    ReportObjectChanged(this);
}
