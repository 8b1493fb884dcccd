/*
 * Keeps the project-wide physics settings, stores and loads them, and carries changes to the
 * places that hold copies: PhysX scenes, materials and the cloth module. Loading fills the
 * settings, CheckConsistency repairs values out of range, and AwakeFromLoad then passes them on.
 * Setters called by scripts do this for a single value, and those that alter scenes first wait for
 * the batch queries still running. The manager also holds the layer matrix and a list of messages
 * that are logged later.
 */
#include "Modules/Physics/PhysicsManager.h"

#include "Modules/Physics/ActorOperations.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/MeshCollider.h"
#include "Modules/Physics/Colliders/PhysicMaterial.h"
#include "Modules/Physics/Contacts/PairFiltering.h"
#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/PhysicsSDK.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/GameObjectQueries.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Jobs/JobBatchDispatcher.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Logging/LogStringOnce.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Modules/ClothModuleInterface.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/TransferEnum.h"

#include <algorithm>

REGISTER_NATIVE_CLASS(PhysicsManager, "Physics")

// --- Stored settings ---

namespace
{
/// Reads or writes a value that has a setter.
template <class T, class TransferFunction, class Setter>
void TransferThroughSetter(TransferFunction& transfer, const T& setting, const char* name, Setter set)
{
    // Works on a copy, so that a value read from data has to pass the same checks as one from a
    // script: a contact offset of -1 is refused and the old one stays, and 300 solver iterations
    // become 255. If the transfer leaves the copy alone, the setter gets the present value back
    // and nothing changes.
    T value = setting;
    transfer.Transfer(value, name);
    if constexpr (TransferFunction::kIsReading)
        set(value);
}
} // namespace

// The order of the calls, together with the Align calls, determines the stored layout. Fields that
// are renamed or change their type need a higher version and a branch that still reads the old
// form, as several below have. Values that go through a setter using StoreWithPhysics are not
// taken over while PhysX is missing.
template <class TransferFunction>
void PhysicsManager::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(14);
    PhysicsSettings& s = m_Settings;
    constexpr bool kIsReading = TransferFunction::kIsReading;

    transfer.Transfer(s.gravity, "m_Gravity");
    transfer.Transfer(s.defaultMaterial, "m_DefaultMaterial");
    transfer.Transfer(s.bounceThreshold, "m_BounceThreshold");
    TransferThroughSetter(transfer, s.defaultMaxDepenetrationVelocity, "m_DefaultMaxDepenetrationVelocity",
                          [&](float value) { SetDefaultMaxDepenetrationVelocity(value); });
    TransferThroughSetter(transfer, s.sleepThreshold, "m_SleepThreshold",
                          [&](float value) { SetSleepThreshold(value); });
    TransferThroughSetter(transfer, s.defaultContactOffset, "m_DefaultContactOffset",
                          [&](float value) { SetDefaultContactOffset(value); });
    TransferThroughSetter(transfer, s.defaultSolverIterations, "m_DefaultSolverIterations",
                          [&](int32_t value) { SetDefaultSolverIterations(value); });
    TransferThroughSetter(transfer, s.defaultSolverVelocityIterations, "m_DefaultSolverVelocityIterations",
                          [&](int32_t value) { SetDefaultSolverVelocityIterations(value); });
    transfer.Transfer(s.queriesHitBackfaces, "m_QueriesHitBackfaces");
    // Version 1 used another name for this flag. The regular line below still runs afterwards.
    if (kIsReading && transfer.IsVersionEqual(1))
        transfer.Transfer(s.queriesHitTriggers, "m_RaycastsHitTriggers");
    transfer.Transfer(s.queriesHitTriggers, "m_QueriesHitTriggers");
    transfer.Transfer(s.enableAdaptiveForce, "m_EnableAdaptiveForce");
    transfer.Align();
    TransferThroughSetter(transfer, s.clothInterCollisionDistance, "m_ClothInterCollisionDistance",
                          [&](float value) { SetClothInterCollisionDistance(value); });
    TransferThroughSetter(transfer, s.clothInterCollisionStiffness, "m_ClothInterCollisionStiffness",
                          [&](float value) { SetClothInterCollisionStiffness(value); });
    // Version 3 had a mere switch here. It is converted to the number that is stored now: false
    // becomes 0 and true becomes 1.
    if (kIsReading && transfer.IsVersionEqual(3))
    {
        bool enablePCM = false;
        transfer.Transfer(enablePCM, "m_EnablePCM");
        s.contactsGeneration = enablePCM;
    }
    else
    {
        transfer.Transfer(s.contactsGeneration, "m_ContactsGeneration");
    }
    transfer.Align();
    transfer.Transfer(m_LayerCollisionMatrix, "m_LayerCollisionMatrix");
    transfer.Align();
    // Up to version 13 there was a flag instead of a mode. It starts as true, so data without the
    // flag mean simulation in the fixed update.
    if (kIsReading && transfer.IsVersionSmallerOrEqual(13))
    {
        bool autoSimulation = true;
        transfer.Transfer(autoSimulation, "m_AutoSimulation");
        s.simulationMode = autoSimulation ? kSimulateInFixedUpdate : kSimulateByScript;
    }
    else
    {
        TransferEnum(transfer, s.simulationMode, "m_SimulationMode");
    }
    transfer.Align();
    // Old data get true as their starting value. It is set before the transfer, so that a stored
    // value still replaces it.
    if (kIsReading && transfer.IsVersionSmallerOrEqual(7))
        s.autoSyncTransforms = true;
    transfer.Transfer(s.autoSyncTransforms, "m_AutoSyncTransforms");
    transfer.Transfer(s.reuseCollisionCallbacks, "m_ReuseCollisionCallbacks");
    transfer.Transfer(s.invokeCollisionCallbacks, "m_InvokeCollisionCallbacks");
    transfer.Transfer(s.clothInterCollisionSettingsToggle, "m_ClothInterCollisionSettingsToggle", kMetaNotAnimatable);
    transfer.Align();
    transfer.Transfer(s.clothGravity, "m_ClothGravity");
    transfer.Transfer(s.contactPairsMode, "m_ContactPairsMode");
    transfer.Transfer(s.broadphaseType, "m_BroadphaseType");
    transfer.Transfer(s.worldBounds, "m_WorldBounds");
    transfer.Transfer(s.worldSubdivisions, "m_WorldSubdivisions");
    transfer.Transfer(s.frictionType, "m_FrictionType");
    transfer.Transfer(s.enableEnhancedDeterminism, "m_EnableEnhancedDeterminism");
    transfer.Transfer(s.enableUnifiedHeightmaps, "m_EnableUnifiedHeightmaps");
    transfer.Transfer(s.improvedPatchFriction, "m_ImprovedPatchFriction");
    transfer.Align();
    transfer.Transfer(s.solverType, "m_SolverType");
    transfer.Align();
    // There are three cases: up to version 10 the speed is fixed at 7, versions 11 and 12 have it
    // under a misspelt name, and later ones under the right name. Correcting the spelling in the
    // middle case would lose the value from those data.
    if (kIsReading && transfer.IsVersionSmallerOrEqual(10))
        s.defaultMaxAngularSpeed = 7;
    else if (kIsReading && transfer.IsVersionSmallerOrEqual(12))
        transfer.Transfer(s.defaultMaxAngularSpeed, "m_DefaultMaxAngluarSpeed"); // spelt as it was
    else
        transfer.Transfer(s.defaultMaxAngularSpeed, "m_DefaultMaxAngularSpeed");
}
IMPLEMENT_OBJECT_TRANSFER(PhysicsManager)

PhysicsManager::PhysicsManager(MemLabelId label, ObjectCreationMode mode)
    : Super(label, mode), m_LayerCollisionMatrix(kLayerCount, 0xFFFFFFFF, label)
{
    ApplyDefaultMaterial();
}

// Messages that are still waiting are dropped without being logged. The queries must finish before
// the base class cleans up, since their fences are kept in this object.
void PhysicsManager::MainThreadCleanup()
{
    while (!m_DeferredMessages.IsEmpty())
        m_DeferredMessages.GetFirstNode().Unlink();
    SyncBatchQueries();
    Super::MainThreadCleanup();
}

void PhysicsManager::Reset()
{
    if (!GetPhysicsSDK())
        return;
    // The maximum angular speed survives a reset, while the other settings return to the defaults
    // of PhysicsSettings.
    const float maxAngularSpeed = m_Settings.defaultMaxAngularSpeed;
    m_Settings = {};
    m_Settings.defaultMaxAngularSpeed = maxAngularSpeed;
    // A set bit means that two layers collide, so full rows let every layer collide with every
    // other.
    m_LayerCollisionMatrix.assign(kLayerCount, 0xFFFFFFFF);
    ApplyDefaultMaterial();
}

void PhysicsManager::CheckConsistency()
{
    Super::CheckConsistency();
    m_Settings.worldSubdivisions = std::clamp(m_Settings.worldSubdivisions, 1, PhysicsSceneRecord::kMaxSubdivisions);
    // Loaded data may have too few or too many rows. Missing ones are added as colliding with
    // everything, and the layer functions can then index the matrix with any layer number that
    // IsLayerPair accepts.
    m_LayerCollisionMatrix.resize(kLayerCount, 0xFFFFFFFF);
    constexpr float kLargestContactOffset = 1000; // far beyond, PhysX lets bodies sink into the ground
    const PhysicsSettings defaults;
    if (!IsFinite(m_Settings.gravity))
        m_Settings.gravity = defaults.gravity;
    if (m_Settings.defaultContactOffset > kLargestContactOffset)
        m_Settings.defaultContactOffset = defaults.defaultContactOffset;
    // The conversion to unsigned also catches negative values: -1 becomes 4294967295, which lies
    // far above the count.
    if (uint32_t(m_Settings.frictionType) >= PxFrictionType::eFRICTION_COUNT)
        m_Settings.frictionType = defaults.frictionType;
}

// Gravity, the bounce threshold and others were read straight into the settings, without a setter
// that would have told PhysX. This method makes up for that by passing them on.
void PhysicsManager::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    if (!GetPhysicsSDK())
        return;
    // Comes before the loop, so that the loop reaches the new scenes as well.
    RecreateEmptyPhysicsScenes(m_Settings); // some settings count only when a scene is made
    ForEachPhysicsScene(
        [&](PhysicsSceneRecord& scene)
        {
            scene.GetPxScene()->setGravity(ToPx(m_Settings.gravity));
            scene.GetPxScene()->setBounceThresholdVelocity(m_Settings.bounceThreshold);
        });
    if (ClothModuleInterface* cloth = GetClothModuleInterface())
    {
        cloth->SetInterCollisionDistance(m_Settings.clothInterCollisionDistance);
        cloth->SetInterCollisionStiffness(m_Settings.clothInterCollisionStiffness);
        cloth->SetGravity(m_Settings.clothGravity);
    }
    ApplyDefaultMaterial();
    // Sets the value that is already stored, which is not pointless: the method does not compare,
    // and so brings the flag to all materials that exist now.
    SetImprovedPatchFriction(m_Settings.improvedPatchFriction);
}

// Changes the shared PhysX material in place instead of exchanging it, so shapes that use it need
// not be touched. Does nothing as long as that material does not exist.
void PhysicsManager::ApplyDefaultMaterial()
{
    PxMaterial* target = GetDefaultPxMaterial();
    if (!target)
        return;
    if (const PhysicMaterial* material = m_Settings.defaultMaterial)
    {
        material->ApplyTo(*target);
        return;
    }
    // Without an assigned material, both frictions are 0.6 and nothing bounces.
    target->setDynamicFriction(0.6F);
    target->setStaticFriction(0.6F);
    target->setRestitution(0);
}

// --- Settings from scripts ---

template <class T>
bool PhysicsManager::Store(T& setting, const T& value)
{
    // An equal value is not reported as a change. The result tells setters whether there is
    // anything to pass on to PhysX or the cloth.
    if (setting == value)
        return false;
    setting = value;
    ReportObjectChanged(this);
    return true;
}

// Drops the value silently if PhysX is not there. Callers that need the value in force afterwards
// must read the setting, not their argument.
template <class T>
void PhysicsManager::StoreWithPhysics(T& setting, const T& value)
{
    if (GetPhysicsSDK())
        Store(setting, value);
}

void PhysicsManager::SetGravity(const Vector3f& gravity)
{
    // Batch queries read the scenes in other threads, so they have to finish before a scene is
    // altered.
    SyncBatchQueries();
    if (!IsFinite(gravity))
    {
        LogError("Gravity must consist of finite numbers.");
        return;
    }
    if (!Store(m_Settings.gravity, gravity))
        return;
    ForEachPhysicsScene(
        [&](PhysicsSceneRecord& scene)
        {
            scene.GetPxScene()->setGravity(ToPx(gravity));
            // Sleeping bodies are not simulated and would hang in place under the new gravity
            // until something touched them. Articulations are woken separately, as they are kept
            // apart from the rigidbodies.
            scene.ForEachBody(&Rigidbody::WakeUp);
            for (PxArticulationBase* articulation : GetArticulations(*scene.GetPxScene()))
                articulation->wakeUp();
        });
}

void PhysicsManager::SetBounceThreshold(float threshold)
{
    SyncBatchQueries();
    // The order matters: without PhysX nothing is stored, and with an unchanged value the scenes
    // are left alone.
    if (GetPhysicsSDK() && Store(m_Settings.bounceThreshold, threshold))
        ForEachPhysicsScene([&](PhysicsSceneRecord& scene)
                            { scene.GetPxScene()->setBounceThresholdVelocity(threshold); });
}

// Only stores the value; no existing body is touched here. The same goes for the contact offset,
// the depenetration velocity and the solver iterations below.
void PhysicsManager::SetSleepThreshold(float threshold)
{
    StoreWithPhysics(m_Settings.sleepThreshold, threshold);
}

void PhysicsManager::SetDefaultContactOffset(float offset)
{
    // NaN fails this comparison too, so it is refused together with zero and negative numbers. The
    // upper limit is applied in CheckConsistency.
    if (offset > 0)
        StoreWithPhysics(m_Settings.defaultContactOffset, offset);
    else
        LogError("The default contact offset must be greater than zero");
}

void PhysicsManager::SetDefaultMaxDepenetrationVelocity(float velocity)
{
    if (velocity > 0)
        StoreWithPhysics(m_Settings.defaultMaxDepenetrationVelocity, velocity);
    else
        LogError("The default max depenetration velocity must be greater than zero");
}

void PhysicsManager::SetDefaultMaxAngularSpeed(float speed)
{
    // Written directly, so it works without PhysX and does not report the object as changed.
    m_Settings.defaultMaxAngularSpeed = speed;
}

void PhysicsManager::SetDefaultSolverIterations(int32_t count)
{
    // PhysX accepts 1 to 255 iterations: 0 becomes 1 and 300 becomes 255, without a message.
    StoreWithPhysics(m_Settings.defaultSolverIterations, std::clamp(count, 1, 255));
}

void PhysicsManager::SetDefaultSolverVelocityIterations(int32_t count)
{
    StoreWithPhysics(m_Settings.defaultSolverVelocityIterations, std::clamp(count, 1, 255));
}

void PhysicsManager::SetSimulationMode(SimulationMode mode)
{
    StoreWithPhysics(m_Settings.simulationMode, mode);
}

// With report set to false the value changes without the object being reported as changed, which
// suits a switch that is only temporary.
void PhysicsManager::SetAutoSyncTransforms(bool automatic, bool report)
{
    if (report)
        Store(m_Settings.autoSyncTransforms, automatic);
    else
        m_Settings.autoSyncTransforms = automatic;
}

void PhysicsManager::SetInvokeCollisionCallbacks(bool invoke)
{
    Store(m_Settings.invokeCollisionCallbacks, invoke);
}

void PhysicsManager::SetReuseCollisionCallbacks(bool reuse)
{
    Store(m_Settings.reuseCollisionCallbacks, reuse);
}

// Goes through the materials even if the value is the same, because AwakeFromLoad relies on that.
// It does not report a change either.
void PhysicsManager::SetImprovedPatchFriction(bool improved)
{
    m_Settings.improvedPatchFriction = improved;
    PxPhysics* physics = GetPhysicsSDK();
    if (!physics)
        return;
    // PhysX fills an array of the caller's, so the count is asked for first to give it the right
    // size.
    dynamic_array<PxMaterial*> materials(physics->getNbMaterials(), kMemTempAlloc);
    physics->getMaterials(materials.data(), uint32_t(materials.size()));
    for (PxMaterial* material : materials)
        material->setFlag(PxMaterialFlag::eIMPROVED_PATCH_FRICTION, improved);
}

void PhysicsManager::SetClothGravity(const Vector3f& gravity)
{
    ClothModuleInterface* cloth = GetClothModuleInterface();
    // Store stands first, so that the gravity is kept even when there is no cloth module.
    if (Store(m_Settings.clothGravity, gravity) && cloth)
        cloth->SetGravity(gravity);
}

void PhysicsManager::SetClothInterCollisionDistance(float distance)
{
    StoreWithPhysics(m_Settings.clothInterCollisionDistance, distance);
    // Passes on the stored distance rather than the argument. If PhysX is missing, the argument
    // was dropped, and the cloth has to agree with the setting. The stiffness below works the same
    // way.
    if (ClothModuleInterface* cloth = GetClothModuleInterface())
        cloth->SetInterCollisionDistance(m_Settings.clothInterCollisionDistance);
}

void PhysicsManager::SetClothInterCollisionStiffness(float stiffness)
{
    StoreWithPhysics(m_Settings.clothInterCollisionStiffness, stiffness);
    if (ClothModuleInterface* cloth = GetClothModuleInterface())
        cloth->SetInterCollisionStiffness(m_Settings.clothInterCollisionStiffness);
}

void PhysicsManager::RebuildBroadphaseRegions(const AABB& worldBounds, int32_t subdivisions)
{
    // Other broadphase types have no regions, so for them even the settings stay as they are.
    if (m_Settings.broadphaseType != kBroadphaseRegions)
        return;
    SyncBatchQueries();
    m_Settings.worldBounds = worldBounds;
    m_Settings.worldSubdivisions = subdivisions;
    ForEachPhysicsScene([&](PhysicsSceneRecord& scene) { scene.RebuildBroadphaseRegions(worldBounds, subdivisions); });
}

// --- Layers ---

static bool IsLayerPair(int32_t layer1, int32_t layer2)
{
    // As unsigned numbers, negative layers become huge, so one comparison checks both ends of the
    // range.
    const bool isPair = uint32_t(layer1) < kLayerCount && uint32_t(layer2) < kLayerCount;
    if (!isPair)
        LogError("layer numbers must be between 0 and %d", int(kLayerCount - 1));
    return isPair;
}

void PhysicsManager::IgnoreLayerCollision(int32_t layer1, int32_t layer2, bool ignore)
{
    // The pair is checked first, since the comparison after it would otherwise index the matrix
    // with a bad number. If nothing would change, the costly refiltering is skipped.
    if (!IsLayerPair(layer1, layer2) || ignore == GetIgnoreLayerCollision(layer1, layer2))
        return;
    SyncBatchQueries();
    // Clears the bit to ignore a pair and sets it to let the pair collide. Both rows are changed,
    // which keeps the matrix symmetric: ignoring layers 1 and 3 turns a full row 1 into 0xFFFFFFF7
    // and a full row 3 into 0xFFFFFFFD.
    const auto set = [&](uint32_t& row, int32_t layer) { row = ignore ? row & ~(1u << layer) : row | 1u << layer; };
    set(m_LayerCollisionMatrix[layer1], layer2);
    set(m_LayerCollisionMatrix[layer2], layer1);
    // PhysX remembers its decision for pairs that already overlap, so they have to be filtered
    // again to notice the new matrix.
    ForEachPhysicsScene([&](PhysicsSceneRecord& scene) { RefilterLayers(*scene.GetPxScene(), layer1, layer2); });
    ReportObjectChanged(this);
}

bool PhysicsManager::GetIgnoreLayerCollision(int32_t layer1, int32_t layer2) const
{
    // One row is enough because the matrix is symmetric. The shift binds more tightly than the &,
    // so this picks the bit of layer2. An invalid pair logs an error and counts as not ignored.
    return IsLayerPair(layer1, layer2) && !(m_LayerCollisionMatrix[layer1] >> layer2 & 1);
}

// --- Queries and messages that wait ---

void PhysicsManager::SyncBatchQueries()
{
    // The setters call this each time, so the usual case without queries should cost next to
    // nothing.
    if (m_PendingQueryFences.empty())
        return;
    for (JobFence& fence : m_PendingQueryFences)
    {
        // Jobs scheduled by this thread may still be held back in its batch. Without starting them
        // first, the wait below might never end.
        GetThreadJobBatchDispatcher().KickJobs();
        SyncFence(fence);
    }
    m_PendingQueryFences.clear_dealloc();
}

/// Describes for people where the object is.
static core::string DescribeObject(const Object& object)
{
    // For a mesh collider the name of the mesh follows the path, after a comma if the path is not
    // empty: Level/Rock, Mesh asset path "" Mesh name "Stone". An object without a mesh gets its
    // path alone.
    core::string description = GetSceneHierarchyPathText(object);
    if (const Mesh* mesh =
            object.Is<MeshCollider>() ? static_cast<const MeshCollider&>(object).GetSharedMeshObject() : nullptr)
        description +=
            core::Format("%sMesh asset path \"\" Mesh name \"%s\"", description.empty() ? "" : ", ", mesh->GetName());
    return description;
}

void PhysicsManager::FlushDeferredMessages()
{
    // Taking over the whole list first lets the loop end: messages queued meanwhile go to the
    // member list and wait for the next flush.
    IntrusiveList<DeferredPhysicsMessage> messages; // listeners of the log may queue more
    messages.Append(m_DeferredMessages);
    while (!messages.IsEmpty())
    {
        const DeferredPhysicsMessage& message = *messages.GetFirst();
        // Taken off the list before it is logged, so that the loop moves on to the next message.
        // The message itself is still used below, and its object must still exist.
        messages.GetFirstNode().Unlink();
        const core::string description = DescribeObject(*message.object);
        // The space is added only if a description follows, so that the text does not end in a
        // blank.
        LogStringOnce(core::Format("%s%s%s", message.text, description.empty() ? "" : " ", description.c_str()),
                      message.isWarning ? kWarning : kError, message.object->GetInstanceID());
    }
}
