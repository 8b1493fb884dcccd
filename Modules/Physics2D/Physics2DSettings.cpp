#include "Modules/Physics2D/Physics2DSettings.h"

#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/PhysicsMaterial2D.h"
#include "Modules/Physics2D/PhysicsSceneWorld.h"
#include "Modules/Physics2D/Solver/SolverMath2D.h"
#include "Modules/Physics2D/Solver/SolverSettings2D.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/AllowNameConversion.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"

#include <algorithm>

REGISTER_NATIVE_CLASS(Physics2DSettings, "Physics2D", {.initialize = &Physics2DSettings::InitializeClass})

void Physics2DSettings::InitializeClass()
{
    RegisterAllowNameConversion("Physics2DSettings", "m_RaycastsHitTriggers", "m_QueriesHitTriggers");
    RegisterAllowNameConversion("Physics2DSettings", "m_RaycastsStartInColliders", "m_QueriesStartInColliders");
    RegisterAllowNameConversion("Physics2DSettings", "m_MinPenetrationForPenalty", "m_DefaultContactOffset");
}

template <class TransferFunction>
void Physics2DSettings::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(6);
    const auto isOld = [&transfer](int32_t version)
    { return TransferFunction::kIsReading && transfer.IsVersionSmallerOrEqual(version); };

    transfer.Transfer(m_Gravity, "m_Gravity");
    transfer.Transfer(m_DefaultMaterial, "m_DefaultMaterial");
    transfer.Transfer(m_VelocityIterations, "m_VelocityIterations");
    transfer.Transfer(m_PositionIterations, "m_PositionIterations");
    m_Tuning.ForEach([&](float& value, const char* name, float) { transfer.Transfer(value, name); });
    transfer.Transfer(m_JobOptions, "m_JobOptions", kMetaNotAnimatable);
    transfer.Align();
    if (isOld(4))
    {
        bool autoSimulation = true;
        transfer.Transfer(autoSimulation, "m_AutoSimulation");
        m_SimulationMode = autoSimulation ? kSimulate2DInFixedUpdate : kSimulate2DByScript;
    }
    else
    {
        TransferEnum(transfer, m_SimulationMode, "m_SimulationMode");
    }
    transfer.Transfer(m_QueriesHitTriggers, "m_QueriesHitTriggers");
    transfer.Transfer(m_QueriesStartInColliders, "m_QueriesStartInColliders");
    transfer.Transfer(m_CallbacksOnDisable, "m_CallbacksOnDisable");
    transfer.Transfer(m_ReuseCollisionCallbacks, "m_ReuseCollisionCallbacks");
    transfer.Transfer(m_AutoSyncTransforms, "m_AutoSyncTransforms");
    if (isOld(3))
        m_AutoSyncTransforms = true;
    transfer.Align();
    transfer.Transfer(m_LayerCollisionMatrix, "m_LayerCollisionMatrix", kMetaHidden);
    transfer.Align();
}
IMPLEMENT_OBJECT_TRANSFER(Physics2DSettings)

Physics2DSettings::Physics2DSettings(MemLabelId label, ObjectCreationMode mode)
    : Super(label, mode), m_LayerCollisionMatrix(kLayerCount, UINT32_MAX, label)
{
}

void Physics2DSettings::Reset()
{
    Super::Reset();
    m_DefaultMaterial = {};
    m_Gravity = Vector2f(0, -9.81F);
    m_VelocityIterations = 8;
    m_PositionIterations = 3;
    m_Tuning = {};
    m_QueriesHitTriggers = m_QueriesStartInColliders = m_CallbacksOnDisable = m_ReuseCollisionCallbacks = true;
    m_AutoSyncTransforms = false;
    m_SimulationMode = kSimulate2DInFixedUpdate;
    m_JobOptions = {};
    m_LayerCollisionMatrix.assign(kLayerCount, UINT32_MAX);
    Publish();
}

void Physics2DSettings::CheckConsistency()
{
    Super::CheckConsistency();
    m_JobOptions.CheckConsistency();
    m_VelocityIterations = std::max(m_VelocityIterations, 1);
    m_PositionIterations = std::max(m_PositionIterations, 1);
    constexpr float kLowest = 0.0001F;
    m_Tuning.ForEach([](float& value, const char*, float highest)
                     { value = value > kLowest ? std::min(value, highest) : kLowest; });
    m_LayerCollisionMatrix.resize(kLayerCount, UINT32_MAX);
    if (!IsFinite(m_Gravity))
        m_Gravity = Vector2f(0, -9.81F);
}

void Physics2DSettings::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    CheckConsistency();
    if (Physics2DManager* manager = GetPhysics2DManager())
        manager->SetGravityAll(m_Gravity);
    Publish();
}

/// Hands the settings to the solver, which counts in radians.
void Physics2DSettings::Publish() const
{
    SolverSettings2D& solver = g_SolverSettings2D;
    solver.contactOffset = m_Tuning.defaultContactOffset;
    solver.velocityThreshold = m_Tuning.velocityThreshold;
    solver.maxLinearCorrection = m_Tuning.maxLinearCorrection;
    solver.maxAngularCorrection = m_Tuning.maxAngularCorrection * kDegreesToRadians;
    solver.maxTranslationSpeed = m_Tuning.maxTranslationSpeed;
    solver.maxTranslationSpeedSquared = solver.maxTranslationSpeed * solver.maxTranslationSpeed;
    solver.maxRotationSpeed = m_Tuning.maxRotationSpeed * kDegreesToRadians;
    solver.maxRotationSpeedSquared = solver.maxRotationSpeed * solver.maxRotationSpeed;
    solver.baumgarteScale = m_Tuning.baumgarteScale;
    solver.baumgarteTimeOfImpactScale = m_Tuning.baumgarteTimeOfImpactScale;
    solver.timeToSleep = m_Tuning.timeToSleep;
    solver.linearSleepTolerance = m_Tuning.linearSleepTolerance;
    solver.angularSleepTolerance = m_Tuning.angularSleepTolerance * kDegreesToRadians;
    solver.jobOptions = m_JobOptions;
}

// --- From scripts ---

void Physics2DSettings::SetGravity(const Vector2f& gravity)
{
    Store(m_Gravity, gravity);
    if (Physics2DManager* manager = GetPhysics2DManager())
        manager->SetGravityAll(gravity);
}

void Physics2DSettings::SetVelocityIterations(int32_t count)
{
    Store(m_VelocityIterations, std::max(count, 1));
}

void Physics2DSettings::SetPositionIterations(int32_t count)
{
    Store(m_PositionIterations, std::max(count, 1));
}

void Physics2DSettings::SetTuning(const Physics2DTuning& tuning)
{
    m_Tuning = tuning;
    CheckConsistency();
    ReportObjectChanged(this);
    Publish();
}

void Physics2DSettings::SetJobOptions(const PhysicsJobOptions2D& options)
{
    m_JobOptions = options;
    CheckConsistency();
    ReportObjectChanged(this);
    Publish();
}

// --- Layers ---

static bool IsLayer(int32_t layer)
{
    return layer >= 0 && layer < Physics2DSettings::kLayerCount;
}

void Physics2DSettings::SetLayerPair(int32_t layer1, int32_t layer2, bool collide)
{
    const auto set = [&](int32_t row, int32_t column)
    {
        uint32_t& mask = m_LayerCollisionMatrix[row];
        mask = collide ? mask | 1U << column : mask & ~(1U << column);
    };
    set(layer1, layer2);
    set(layer2, layer1);
}

void Physics2DSettings::IgnoreLayerCollision(int32_t layer1, int32_t layer2, bool ignore)
{
    if (!IsLayer(layer1) || !IsLayer(layer2))
        return LogError("Failed IgnoreLayerCollision : layer numbers must be between 0 and %d", kLayerCount - 1);
    SetLayerPair(layer1, layer2, !ignore);
    ReportObjectChanged(this);
    RefilterLayers(1U << layer1 | 1U << layer2);
}

bool Physics2DSettings::GetIgnoreLayerCollision(int32_t layer1, int32_t layer2) const
{
    if (IsLayer(layer1) && IsLayer(layer2))
        return !(m_LayerCollisionMatrix[layer1] >> layer2 & 1);
    LogError("Failed GetIgnoreLayerCollision : layer numbers must be between 0 and %d", kLayerCount - 1);
    return false;
}

void Physics2DSettings::SetLayerCollisionMask(int32_t layer, uint32_t mask)
{
    if (!IsLayer(layer))
        return LogError("Failed SetLayerCollisionMask : layer numbers must be between 0 and %d", kLayerCount - 1);
    const uint32_t changedLayers = m_LayerCollisionMatrix[layer] ^ mask;
    if (!changedLayers)
        return;
    for (int32_t other = 0; other < kLayerCount; ++other)
        SetLayerPair(layer, other, mask >> other & 1);
    ReportObjectChanged(this);
    RefilterLayers(changedLayers);
}

uint32_t Physics2DSettings::GetLayerCollisionMask(int32_t layer) const
{
    if (IsLayer(layer))
        return m_LayerCollisionMatrix[layer];
    LogError("Failed GetLayerCollisionMask : layer numbers must be between 0 and %d", kLayerCount - 1);
    return UINT32_MAX;
}

/// Decides again about the contacts of all colliders on these layers.
void Physics2DSettings::RefilterLayers(uint32_t layers)
{
    Physics2DManager* manager = GetPhysics2DManager();
    if (!manager)
        return;
    manager->ForEachPhysicsScene(
        [&](PhysicsSceneWorld& scene)
        {
            PhysicsWorld2D& world = *scene.GetWorld();
            for (PhysicsBody2D* body = world.GetBodyList(); body; body = body->next)
                for (PhysicsFixture2D* fixture = body->fixtures; fixture; fixture = fixture->next)
                    if (fixture->layerBit & layers)
                        world.GetContactManager().RefilterFixture(*fixture);
        });
}
