#include "Modules/Physics/Colliders/CharacterController.h"

#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/CollisionFilterWords.h"
#include "Modules/Physics/IsPlace.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSDK.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/PhysicsScriptingClasses.h"
#include "Modules/Physics/TransformSync.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/DestructionBan.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/RendererBounds.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Modules/ModuleMessages.h"
#include "Runtime/Modules/RootMotionData.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>
#include <utility>

using namespace CollisionFilterWords;

REGISTER_NATIVE_CLASS(CharacterController, "Physics", {.initialize = &CharacterController::InitializeClass})

static MessageIdentifier kOnControllerColliderHit("OnControllerColliderHit", kMessageToScripts, "MonoObject",
                                                  "ControllerColliderHit");

void CharacterController::InitializeClass()
{
    GetMessageHandler().Register<CharacterController, &CharacterController::HandleRootMotion>(kOnAnimatorMoveBuiltin);
}

template <class TransferFunction>
void CharacterController::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.SetVersion(3);
    transfer.Transfer(m_Height, "m_Height");
    transfer.Transfer(m_Radius, "m_Radius");
    transfer.Transfer(m_SlopeLimit, "m_SlopeLimit");
    if (TransferFunction::kIsReading && transfer.IsVersionSmallerOrEqual(1))
        m_SlopeLimit = std::fmin(m_SlopeLimit, 45);
    transfer.Transfer(m_StepOffset, "m_StepOffset");
    transfer.Transfer(m_SkinWidth, "m_SkinWidth");
    transfer.Transfer(m_MinMoveDistance, "m_MinMoveDistance");
    transfer.Transfer(m_Center, "m_Center");
}
IMPLEMENT_OBJECT_TRANSFER(CharacterController)

void CharacterController::Reset()
{
    Super::Reset();
    m_Height = 2;
    m_Radius = 0.3F;
    m_SlopeLimit = 45;
    m_StepOffset = 0.3F;
    m_SkinWidth = 0.08F;
    m_MinMoveDistance = 0.001F;
    m_Center = Vector3f::kZero;
}

void CharacterController::ResetFromComponents()
{
    AABB box;
    const bool hasBounds = GetGameObjectRendererAABB(GetGameObject(), box);
    const Vector3f max = box.GetMax();
    SetRadius(hasBounds ? std::max(max.x, max.z) : 0.5F);
    SetHeight(hasBounds ? 2 * max.y : 2);
}

void CharacterController::AwakeFromLoad(AwakeFromLoadMode mode)
{
    RecreateIfActive(nullptr);
    Super::AwakeFromLoad(mode);
}

// --- What it touches ---

namespace
{
bool MayTouch(const PxFilterData& words, const PxFilterData& otherWords)
{
    return !IgnoresColliderPair(words, otherWords) &&
           !IgnoresLayerPair(GetLayer(words), GetLayer(otherWords), words, otherWords);
}

/// Chooses the shapes that are in the character's way.
class ObstacleFilter final : public PxQueryFilterCallback
{
public:
    explicit ObstacleFilter(const CharacterController& controller) : m_Controller(controller) {}

    PxQueryHitType::Enum preFilter(const PxFilterData& words, const PxShape* shape, const PxRigidActor*,
                                   PxHitFlags&) override
    {
        if (!shape)
            return PxQueryHitType::eBLOCK;
        const Collider* other = GetCollider(*shape);
        if (!other || other == &m_Controller || !MayTouch(words, shape->getQueryFilterData()))
            return PxQueryHitType::eNONE;
        const Rigidbody* body = other->GetRigidbody();
        const bool isPartOfIt = other->GetTransform().IsChildOf(m_Controller.GetTransform());
        return (body && !body->GetDetectCollisions()) || isPartOfIt ? PxQueryHitType::eNONE : PxQueryHitType::eBLOCK;
    }
    PxQueryHitType::Enum postFilter(const PxFilterData&, const PxQueryHit&) override { return PxQueryHitType::eBLOCK; }

private:
    const CharacterController& m_Controller;
};

CharacterController& GetComponent(const PxController& controller)
{
    return *static_cast<CharacterController*>(static_cast<Object*>(controller.getUserData()));
}

/// Chooses the other characters that are in its way. PhysX asks about each in the scene at each move: in a crowd, most
/// are too far away to matter.
class ControllerFilter final : public PxControllerFilterCallback
{
public:
    ControllerFilter(const PxCapsuleController& controller, const Vector3f& motion) : m_Place(controller.getPosition())
    {
        constexpr float kSizesAround = 5; // it may climb a step, or get out of what it overlaps
        m_Reach = kSizesAround * (controller.getHeight() + 2 * controller.getRadius()) + 2 * Magnitude(motion);
    }

    bool filter(const PxController& a, const PxController& b) override
    {
        const PxVec3 way = b.getPosition() - m_Place;
        const float reach = m_Reach + static_cast<const PxCapsuleController&>(b).getRadius();
        return way.x * way.x + way.z * way.z <= reach * reach && // lifts carry them up and down by any height
               MayTouch(GetComponent(a).GetShape()->getQueryFilterData(),
                        GetComponent(b).GetShape()->getQueryFilterData());
    }

private:
    const PxExtendedVec3 m_Place;
    float m_Reach;
};

struct Hit
{
    Collider* collider;
    Vector3f point;
    Vector3f normal;
    Vector3f moveDirection;
    float moveLength;
};

/// Collects what a move touches, if anybody wants to know.
class HitReport final : public PxUserControllerHitReport
{
public:
    dynamic_array<Hit> hits{kMemPhysics};

    void onShapeHit(const PxControllerShapeHit& hit) override { Add(hit, GetCollider(*hit.shape)); }
    void onControllerHit(const PxControllersHit& hit) override { Add(hit, &GetComponent(*hit.other)); }
    void onObstacleHit(const PxControllerObstacleHit&) override {}

private:
    void Add(const PxControllerHit& hit, Collider* collider)
    {
        if (collider && GetComponent(*hit.controller).GetGameObject().WillHandleMessage(kOnControllerColliderHit))
            hits.push_back(
                {collider, FromPx(toVec3(hit.worldPos)), FromPx(hit.worldNormal), FromPx(hit.dir), hit.length});
    }
};

HitReport s_HitReport;

/// The script object of a hit, field by field.
struct ControllerColliderHitData
{
    ScriptingObjectPtr controller;
    ScriptingObjectPtr collider;
    Vector3f point;
    Vector3f normal;
    Vector3f moveDirection;
    float moveLength;
    int32_t push;
};

ScriptingObjectPtr ConvertHitForScript(CharacterController& controller, const Hit& hit)
{
    const ScriptingObjectPtr object = scripting_object_new(GetPhysicsScriptingClasses().controllerColliderHit);
    auto& data = GetScriptingObjectData<ControllerColliderHitData>(object);
    StoreScriptingReference(&data.controller, GetOrCreateScriptingWrapper(&controller));
    StoreScriptingReference(&data.collider, GetOrCreateScriptingWrapper(hit.collider));
    data.point = hit.point;
    data.normal = hit.normal;
    data.moveDirection = hit.moveDirection;
    data.moveLength = hit.moveLength;
    data.push = 0;
    return object;
}
} // namespace

/// Returns false when a script has taken the controller away.
bool CharacterController::ReportHits()
{
    const DestructionBan ban;
    for (const Hit& hit : std::exchange(s_HitReport.hits, dynamic_array<Hit>(kMemPhysics)))
    {
        MessageArgument argument(GetValueType(kMonoObjectType), nullptr);
        argument.scriptObject = ConvertHitForScript(*this, hit);
        SendMessage(kOnControllerColliderHit, argument);
        if (!m_Controller)
            break;
    }
    return m_Controller;
}

// --- The controller ---

CharacterController::ScaledCapsule CharacterController::GetScaledCapsule() const
{
    constexpr float kSmallest = 1e-5F;
    const Vector3f scale = GetTransform().GetWorldScaleLossy();
    const float radius = m_Radius * std::max(std::abs(scale.x), std::abs(scale.z));
    const float height = std::max(kSmallest, std::abs(m_Height * scale.y));
    return {.radius = std::max(kSmallest, radius), .height = std::max(kSmallest, height - 2 * radius)};
}

static PxExtendedVec3 ToExtended(const Vector3f& v)
{
    return PxExtendedVec3(v.x, v.y, v.z);
}

static Vector3f GetPlace(const PxController& controller)
{
    return FromPx(toVec3(controller.getPosition()));
}

void CharacterController::Create(const Component*)
{
    if (m_Controller)
        m_PhysicsScene->triggers.EndPairs(*this); // it leaves its triggers, and enters them anew
    ReleaseController();
    m_PhysicsScene = GetPhysicsSDK() ? GetPhysicsSceneForGameObject(GetGameObject()) : nullptr;
    if (!m_PhysicsScene)
        return;
    const ScaledCapsule capsule = GetScaledCapsule();
    PxCapsuleControllerDesc description;
    description.position = ToExtended(GetWorldCenter());
    constexpr float kRounding = 1e-5F; // of normals: a ramp that is just as steep can be climbed
    description.slopeLimit = std::max(0.0F, std::cos(m_SlopeLimit * 2 * kPi / 360) - kRounding);
    description.contactOffset = m_SkinWidth;
    description.stepOffset = m_StepOffset;
    description.reportCallback = &s_HitReport;
    description.material = GetDefaultPxMaterial();
    description.userData = static_cast<Object*>(this);
    description.radius = capsule.radius;
    description.height = capsule.height;
    description.climbingMode = PxCapsuleClimbingMode::eCONSTRAINED;
    if (!description.isValid())
    {
        if (!LogWhatIsWrong())
            LogErrorObject(GetInstanceID(), "Uncaught error");
        return;
    }
    m_Controller =
        static_cast<PxCapsuleController*>(m_PhysicsScene->GetControllerManager()->createController(description));
    if (!m_Controller)
        return;
    PxRigidDynamic& actor = *m_Controller->getActor();
    // The controller gives it a place for the next step. Queries find it there at once, also while time stands still.
    actor.setRigidBodyFlag(PxRigidBodyFlag::eUSE_KINEMATIC_TARGET_FOR_SCENE_QUERIES, true);
    actor.getShapes(&m_Shape, 1);
    m_Shape->userData = static_cast<Object*>(this);
    PxFilterData words = m_Shape->getSimulationFilterData();
    SetLayer(words, GetGameObject().GetLayer());
    SetCollider(words, this);
    SetTraits(words, kCollisionsDisabled, m_DetectCollisions ? 0u : kCollisionsDisabled);
    m_Shape->setSimulationFilterData(words);
    words.word2 = 0;
    m_Shape->setQueryFilterData(words);
    SetMaterial(GetSharedMaterial());
    UpdateContactReports();
    LayerOverridesChanged();
}

/// Returns false when there is nothing to say.
bool CharacterController::LogWhatIsWrong() const
{
    const ScaledCapsule capsule = GetScaledCapsule();
    bool isAnythingWrong = false;
    const auto check = [&](bool isWrong, uint32_t mode, const char* text)
    {
        if (isWrong)
            SubmitLogEntry(
                {.message = text, .file = __FILE__, .line = __LINE__, .mode = mode, .instanceID = GetInstanceID()});
        isAnythingWrong |= isWrong;
    };
    check(m_SlopeLimit > 90, kError, "Slope Limit must be smaller than 90 degrees.");
    check(m_SlopeLimit < 0, kWarning, "Slope Limit should be positive or zero, clamping to zero.");
    check(!(m_SkinWidth > 0), kError, "Skin Width must be positive.");
    check(!(m_StepOffset > 0), kError, "Step Offset must be positive.");
    check(m_StepOffset > capsule.height + 2 * capsule.radius, kError,
          "Step Offset must be less or equal to <scaled Height> + <scaled Radius> * 2");
    return isAnythingWrong;
}

void CharacterController::Cleanup()
{
    if (m_PhysicsScene)
        m_PhysicsScene->triggers.RemoveCollider(*this);
    m_PhysicsScene = nullptr;
    ReleaseController();
}

void CharacterController::ReleaseController()
{
    SyncBatchQueries();
    if (!m_Controller)
        return;
    TellVehicles();
    m_Controller->release();
    m_Controller = nullptr;
    m_Shape = nullptr;
}

void CharacterController::ApplyCapsule()
{
    if (!m_Controller)
        return;
    SyncBatchQueries();
    const ScaledCapsule capsule = GetScaledCapsule();
    m_Controller->setRadius(capsule.radius);
    m_Controller->setHeight(capsule.height);
}

void CharacterController::ScaleChanged()
{
    const ScaledCapsule capsule = GetScaledCapsule();
    if (!m_Controller && m_StepOffset <= capsule.height + 2 * capsule.radius)
        RecreateIfActive(nullptr); // it was too small for its steps when it was made
    ApplyCapsule();
}

void CharacterController::PoseChanged(bool)
{
    const Vector3f center = GetWorldCenter();
    if (!m_Controller || !IsPlace(center))
        return;
    // Far out in turned groups, the last move ended only nearly there: who falls there falls on.
    const float rounding = 1e-5F + 1e-6F * (Magnitude(center) + Magnitude(GetTransform().GetLocalPosition()));
    const float way = Magnitude(center - GetPlace(*m_Controller));
    if (way <= rounding)
        return;
    SyncBatchQueries();
    if (way > GetWidth())
    {
        // It isn't on its way there: whatever touches it would be knocked away with the speed of the jump.
        PxTransform pose = m_Controller->getActor()->getGlobalPose();
        pose.p = ToPx(center);
        m_Controller->getActor()->setGlobalPose(pose);
    }
    m_Controller->setPosition(ToExtended(center));
    m_VerticalSpeed = 0;
}

void CharacterController::GoWhereItWasPut()
{
    if (!m_Controller || !HasMovedSinceSync(GetTransform()))
        return;
    // Scripts that show it or its platform between steps move it less. It walks on from where its last step ended.
    if (Magnitude(GetWorldCenter() - GetPlace(*m_Controller)) > GetWidth())
        PoseChanged(false);
}

PxTransform CharacterController::CalculateShapePose(const Vector3f& position, const Quaternionf& rotation,
                                                    const Vector3f& scale) const
{
    constexpr float kHalf = 0.70710677F;
    const PxTransform pose = Super::CalculateShapePose(position, rotation, scale);
    return PxTransform(pose.p, PxQuat(0, 0, -kHalf, kHalf)); // always upright
}

AABB CharacterController::GetBounds() const
{
    if (!m_Shape)
        return Super::GetBounds();
    const ScaledCapsule capsule = GetScaledCapsule();
    return AABB(GetWorldCenter(), Vector3f(capsule.radius, capsule.height / 2 + capsule.radius, capsule.radius));
}

// --- Moves ---

/// Scripts divide by a time of 0 while the game is paused. Nobody comes back from such a move.
static bool CanMoveBy(const CharacterController& controller, const Vector3f& motion)
{
    if (!IsPlace(motion))
        LogErrorObject(controller.GetInstanceID(), "A character's motion must consist of finite numbers.");
    return IsPlace(motion);
}

uint32_t CharacterController::Move(const Vector3f& motion)
{
    if (!m_Controller)
        return 0;
    if (!CanMoveBy(*this, motion))
        return m_CollisionFlags;
    if (motion == Vector3f::kZero && GetTimeManager().GetDeltaTime() == 0)
    {
        m_Velocity = Vector3f::kZero;
        return m_CollisionFlags; // who stands when the game pauses stands on
    }
    SyncBatchQueries();
    SyncTransformsIfAutomatic();
    const Vector3f before = GetPlace(*m_Controller);
    m_Controller->invalidateCache();

    const PxFilterData words = m_Shape->getQueryFilterData();
    ObstacleFilter obstacleFilter(*this);
    const double time = GetTimeManager().GetFixedTime().m_CurFrameTime;
    const float elapsed = m_LastMoveTime > 0 ? float(time - m_LastMoveTime) : 0;
    m_LastMoveTime = time;
    // The least move is that of a fiftieth of a second: in shorter frames all go less far, the more so in slow motion.
    const float minMoveDistance = m_MinMoveDistance * std::min(GetTimeManager().GetDeltaTime() * 50, 1.0F);
    // Gravity alone may still be too short a move. It is made all the same, to know whether the character stands.
    const bool isGravity = motion.x == 0 && motion.z == 0 && motion.y < 0;
    ControllerFilter controllerFilter(*m_Controller, motion);
    PxControllerFilters filters(&words, &obstacleFilter, &controllerFilter);
    filters.mFilterFlags = PxQueryFlag::eSTATIC | PxQueryFlag::eDYNAMIC | PxQueryFlag::ePREFILTER;
    const uint32_t flags = m_Controller->move(ToPx(motion), isGravity ? 0 : minMoveDistance, elapsed, filters);

    Transform& transform = GetTransform();
    const Vector3f transformBefore = transform.GetPosition();
    if (!ReportHits())
        return flags;
    m_CollisionFlags = flags;
    if (flags & kBelow)
        m_VerticalSpeed = std::max(m_VerticalSpeed, 0.0F);

    // If a script has moved the character meanwhile, its place counts.
    const bool wasMoved = transform.GetPosition() != transformBefore && IsPlace(transform.GetPosition());
    const Vector3f after = wasMoved ? GetWorldCenter() : GetPlace(*m_Controller);
    m_Velocity = (after - before) * GetTimeManager().GetActiveTime().m_InvDeltaTime;
    if (!IsPlace(transform.GetPosition()))
        transform.SetPosition(after); // no way leads back from nowhere
    if (!wasMoved)
        transform.SetPositionWithLocalOffset(after, m_Center);
    return flags;
}

bool CharacterController::SimpleMove(const Vector3f& speed)
{
    if (!m_Controller)
        return IsGrounded();
    SyncBatchQueries();
    const float delta = GetTimeManager().GetDeltaTime();
    m_VerticalSpeed += GetPhysicsManager().GetSettings().gravity.y * delta;
    if (IsGrounded() && CanMoveBy(*this, speed))
        m_GroundSpeed = speed;
    return Move(Vector3f(m_GroundSpeed.x, m_VerticalSpeed, m_GroundSpeed.z) * delta) & kBelow;
}

void CharacterController::HandleRootMotion(RootMotionData* motion)
{
    if (!GetEnabled() || motion->applied)
        return;
    const float delta = GetTimeManager().GetDeltaTime();
    const float weight = std::clamp(motion->gravityWeight, 0.0F, 1.0F);
    m_VerticalSpeed += GetPhysicsManager().GetSettings().gravity.y * delta;
    Vector3f distance = motion->deltaPosition;
    distance.y = (1 - weight) * distance.y + m_VerticalSpeed * delta * weight;
    GoWhereItWasPut(); // or it would be back at once: scripts that leave the walking to an animation sync nothing
    Transform& transform = GetTransform();
    const Quaternionf rotation = transform.GetRotation();
    Move(distance);
    const Quaternionf now = transform.GetRotation(); // a script that hears of a hit may turn the object
    transform.SetRotation(now == rotation ? motion->targetRotation
                                          : NormalizeSafe(now * Conjugate(rotation) * motion->targetRotation));
    motion->applied = true;
}

// --- Settings ---

void CharacterController::SetIsTrigger(bool isTrigger)
{
    if (isTrigger)
        LogErrorObject(GetInstanceID(), "A Character Controller cannot be a trigger.");
    Super::SetIsTrigger(false);
}

void CharacterController::SetRadius(float radius)
{
    Store(m_Radius, radius);
    ApplyCapsule();
}

void CharacterController::SetHeight(float height)
{
    Store(m_Height, height);
    ApplyCapsule();
}

void CharacterController::SetCenter(const Vector3f& center)
{
    SyncBatchQueries();
    Store(m_Center, center);
    if (m_Controller)
        m_Controller->setPosition(ToExtended(GetWorldCenter()));
}

void CharacterController::SetSlopeLimit(float degrees)
{
    Store(m_SlopeLimit, degrees);
    if (m_Controller)
        Create(nullptr);
}

void CharacterController::SetStepOffset(float offset)
{
    if (offset < 0)
    {
        LogErrorObject(GetInstanceID(), "Step offset can't be negative");
        offset = 0;
    }
    if (offset > m_Height)
    {
        LogErrorObject(GetInstanceID(), "Step offset can't be greater than the height of the character controller");
        offset = m_Height;
    }
    SyncBatchQueries();
    Store(m_StepOffset, offset);
    if (m_Controller)
        m_Controller->setStepOffset(offset);
}

void CharacterController::SetSkinWidth(float width)
{
    if (width < 0)
    {
        LogErrorObject(GetInstanceID(), "Skin width can't be negative");
        width = 0;
    }
    SyncBatchQueries();
    Store(m_SkinWidth, width);
    if (m_Controller)
        m_Controller->setContactOffset(width);
}

void CharacterController::SetDetectCollisions(bool detect)
{
    SyncBatchQueries();
    m_DetectCollisions = detect;
    SetCollisionsDisabled(!detect);
}

void CharacterController::SetEnableOverlapRecovery(bool enable)
{
    SyncBatchQueries();
    m_EnableOverlapRecovery = enable;
    if (m_PhysicsScene)
        m_PhysicsScene->GetControllerManager()->setOverlapRecoveryModule(enable);
}
