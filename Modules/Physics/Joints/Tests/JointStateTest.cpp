#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Joints/CharacterJoint.h"
#include "Modules/Physics/Joints/ConfigurableJoint.h"
#include "Modules/Physics/Joints/FixedJoint.h"
#include "Modules/Physics/Joints/HingeJoint.h"
#include "Modules/Physics/Joints/SpringJoint.h"
#include "Modules/Physics/TransformSync.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/PhysicsSystem.h"
#include "Tests/Support/StateDescription.h"
#include "Tests/Support/StoryCast.h"

#include <gtest/gtest.h>

// Whatever happens to joints, PhysX has of them in the end what it has of fresh copies, and the same once more after
// all were off.

namespace
{
void Describe(StateDescription& text, const PxD6Joint& joint)
{
    for (int axis = 0; axis < PxD6Axis::eCOUNT; ++axis)
        text.Add(uint32_t(joint.getMotion(PxD6Axis::Enum(axis))));
    for (int drive = 0; drive < PxD6Drive::eCOUNT; ++drive)
    {
        const PxD6JointDrive setting = joint.getDrive(PxD6Drive::Enum(drive));
        text.Add(PxVec3(setting.stiffness, setting.damping, std::min(setting.forceLimit, 1e6F)));
        text.Add(uint32_t(setting.flags));
    }
    const auto describeLimit = [&](const PxJointLimitParameters& limit, float first, float second)
    {
        text.Add(PxVec3(limit.restitution, limit.bounceThreshold, limit.contactDistance * 10));
        text.Add(PxVec3(limit.stiffness, limit.damping, 0));
        text.Add(PxVec3(first * 10, second * 10, 0));
    };
    if (const PxJointLinearLimit distance = joint.getDistanceLimit();
        joint.getMotion(PxD6Axis::eX) == PxD6Motion::eLIMITED || joint.getMotion(PxD6Axis::eY) == PxD6Motion::eLIMITED)
        describeLimit(distance, std::min(distance.value, 1e6F), 0);
    const PxJointLimitCone cone = joint.getSwingLimit();
    describeLimit(cone, cone.yAngle, cone.zAngle);
    const PxJointAngularLimitPair twist = joint.getTwistLimit();
    describeLimit(twist, twist.lower, twist.upper);
    text.Add(joint.getDrivePosition());
    PxVec3 linear, angular;
    joint.getDriveVelocity(linear, angular);
    text.Add(linear);
    text.Add(angular);
    text.Add(std::min(joint.getProjectionLinearTolerance(), 1e6F));
    text.Add(joint.getProjectionAngularTolerance());
}

/// Describes a hinge. It has a motor or a spring or neither, in joints of two kinds.
void DescribeHinge(StateDescription& text, const PxJoint& joint)
{
    const auto describeLimit = [&](const PxJointAngularLimitPair& limit)
    {
        text.Add("limits");
        text.Add(PxVec3(limit.restitution, limit.bounceThreshold, limit.contactDistance * 10));
        text.Add(PxVec3(limit.lower * 10, limit.upper * 10, 0));
    };
    if (const auto* hinge = joint.is<PxRevoluteJoint>())
    {
        if (hinge->getRevoluteJointFlags() & PxRevoluteJointFlag::eLIMIT_ENABLED)
            describeLimit(hinge->getLimit());
        if (!(hinge->getRevoluteJointFlags() & PxRevoluteJointFlag::eDRIVE_ENABLED))
            return;
        text.Add(hinge->getRevoluteJointFlags() & PxRevoluteJointFlag::eDRIVE_FREESPIN ? "free motor" : "motor");
        text.Add(PxVec3(hinge->getDriveVelocity(), std::min(hinge->getDriveForceLimit(), 1e6F), 0));
    }
    else if (const auto* d6 = joint.is<PxD6Joint>())
    {
        if (d6->getMotion(PxD6Axis::eTWIST) != PxD6Motion::eFREE)
            describeLimit(d6->getTwistLimit());
        const PxD6JointDrive drive = d6->getDrive(PxD6Drive::eTWIST);
        if (drive.stiffness == 0 && drive.damping == 0)
            return;
        text.Add(drive.flags & PxD6JointDriveFlag::eACCELERATION ? "accelerating spring" : "spring");
        text.Add(PxVec3(drive.stiffness, drive.damping, 0));
        text.Add(d6->getDrivePosition());
    }
}

void Describe(StateDescription& text, const PxDistanceJoint& joint)
{
    text.Add(uint32_t(joint.getDistanceJointFlags()));
    text.Add(PxVec3(joint.getMinDistance(), joint.getMaxDistance(), joint.getTolerance()));
    text.Add(PxVec3(joint.getStiffness(), joint.getDamping(), 0));
}

const char* GetNameOf(const PxRigidActor* actor)
{
    return actor ? static_cast<Component*>(static_cast<Object*>(actor->userData))->GetGameObject().GetName() : "world";
}

void Describe(StateDescription& text, const Joint& joint)
{
    text.Add(joint.GetGameObject().GetName());
    const PxJoint* physXJoint = joint.GetPhysXJoint();
    if (!physXJoint)
        return text.Add("is off\n");
    PxRigidActor *first, *second;
    physXJoint->getActors(first, second);
    text.Add(GetNameOf(first));
    text.Add(GetNameOf(second));
    text.Add(physXJoint->getScene() ? "in the scene" : "outside");
    text.Add(uint32_t(physXJoint->getConstraintFlags()));
    const bool hasNormal = joint.Is<ConfigurableJoint>() || joint.Is<CharacterJoint>(); // others turn about one axis
    for (const auto actor : {PxJointActorIndex::eACTOR0, PxJointActorIndex::eACTOR1})
    {
        const PxTransform frame = physXJoint->getLocalPose(actor);
        text.Add(frame.p);
        text.Add(joint.Is<SpringJoint>() ? PxVec3(PxZero) : frame.q.getBasisVector0());
        text.Add(hasNormal ? frame.q.getBasisVector1() : PxVec3(PxZero));
    }
    if (!joint.Is<SpringJoint>())
        text.Add(PxTransform(physXJoint->getRelativeTransform().q));
    float force, torque;
    physXJoint->getBreakForce(force, torque);
    text.Add(PxVec3(std::min(force, 1e6F), std::min(torque, 1e6F), 0));
    text.Add(PxVec3(physXJoint->getInvMassScale0(), physXJoint->getInvMassScale1(), 0));
    text.Add(PxVec3(physXJoint->getInvInertiaScale0(), physXJoint->getInvInertiaScale1(), 0));
    if (joint.Is<HingeJoint>())
        DescribeHinge(text, *physXJoint);
    else if (const auto* d6 = physXJoint->is<PxD6Joint>())
        Describe(text, *d6);
    else if (const auto* distance = physXJoint->is<PxDistanceJoint>())
        Describe(text, *distance);
    text.Add("\n");
}

Vector3f ToVector(int v)
{
    return {v == 1 ? 1.0F : 0, v == 2 ? 1.0F : 0, v == 3 ? 0.5F : 0};
}
SoftJointLimit ToLimit(int v)
{
    return {float(v) * 20, v == 2 ? 0.5F : 0, v == 3 ? 5.0F : 0};
}

using J = Joint;
constexpr StorySetting<J> kFrameSettings[] = {
    // those of fixed joints aren't stored
    {"anchor", [](J& j, int v) { j.SetAnchor(ToVector(v)); }},
    {"axis", [](J& j, int v) { j.SetAxis(ToVector(v)); }},
    {"connected anchor", [](J& j, int v) { j.SetConnectedAnchor(ToVector(v)); }},
    {"automatic connected anchor", [](J& j, int v) { j.SetAutoConfigureConnectedAnchor(v > 1); }},
};
constexpr StorySetting<J> kSettings[] = {
    {"break force", [](J& j, int v) { j.SetBreakForce(v == 0 ? __builtin_inff() : float(v) * 1e3F); }},
    {"break torque", [](J& j, int v) { j.SetBreakTorque(v == 0 ? __builtin_inff() : float(v) * 1e3F); }},
    {"collisions", [](J& j, int v) { j.SetEnableCollision(v > 1); }},
    {"preprocessing", [](J& j, int v) { j.SetEnablePreprocessing(v > 1); }},
    {"mass scale", [](J& j, int v) { j.SetMassScale(1 + float(v)); }},
    {"connected mass scale", [](J& j, int v) { j.SetConnectedMassScale(1 + float(v)); }},
};

using H = HingeJoint;
constexpr StorySetting<H> kHingeSettings[] = {
    {"motor",
     [](H& h, int v) {
         h.SetMotor({float(v) * 30, float(v), v == 3});
     }},
    {"limits", [](H& h, int v) { h.SetLimits({.min = -10, .max = float(v) * 90, .contactDistance = float(v)}); }},
    {"spring",
     [](H& h, int v) {
         h.SetSpring({float(v), float(v) * 2, float(v) * 30});
     }},
    {"has a motor", [](H& h, int v) { h.SetUseMotor(v > 1); }},
    {"has limits", [](H& h, int v) { h.SetUseLimits(v > 1); }},
    {"has a spring", [](H& h, int v) { h.SetUseSpring(v > 1); }},
    {"extended limits", [](H& h, int v) { h.SetExtendedLimits(v > 1); }},
    {"acceleration", [](H& h, int v) { h.SetUseAcceleration(v > 1); }},
};

using D = CharacterJoint;
/// Makes a limit for an angle. Its other settings are shared with the second limit, and the last one to be set wins.
SoftJointLimit ToAngle(int v)
{
    return {.limit = float(v) * 20};
}
constexpr StorySetting<D> kLimbSettings[] = {
    {"swing axis", [](D& d, int v) { d.SetSwingAxis(ToVector(v)); }},
    {"low twist limit", [](D& d, int v) { d.SetLowTwistLimit(ToAngle(v)); }},
    {"high twist limit", [](D& d, int v) { d.SetHighTwistLimit(ToAngle(v)); }},
    {"twist spring",
     [](D& d, int v) {
         d.SetTwistLimitSpring({float(v), 1});
     }},
    {"first swing limit", [](D& d, int v) { d.SetSwing1Limit(ToAngle(v)); }},
    {"second swing limit", [](D& d, int v) { d.SetSwing2Limit(ToAngle(v)); }},
    {"swing spring",
     [](D& d, int v) {
         d.SetSwingLimitSpring({float(v), 1});
     }},
    {"projection", [](D& d, int v) { d.SetEnableProjection(v > 1); }},
    {"projection distance", [](D& d, int v) { d.SetProjectionDistance(float(v)); }},
    {"projection angle", [](D& d, int v) { d.SetProjectionAngle(float(v) * 40); }},
};

using A = ConfigurableJoint;
using S = ConfigurableJointSettings;
template <auto kMotion>
void SetMotion(A& a, int v)
{
    a.SetMotion(kMotion, ConfigurableJointMotion(v % 3));
}
template <auto kDrive>
void SetDrive(A& a, int v)
{
    a.SetDrive(kDrive, {float(v), float(v) * 2, float(v) * 100, v == 1});
}
constexpr StorySetting<A> kAnySettings[] = {
    {"x motion", &SetMotion<&S::xMotion>},
    {"y motion", &SetMotion<&S::yMotion>},
    {"angular x motion", &SetMotion<&S::angularXMotion>},
    {"angular y motion", &SetMotion<&S::angularYMotion>},
    {"angular z motion", &SetMotion<&S::angularZMotion>},
    {"linear limit", [](A& a, int v) { a.SetLinearLimit(ToLimit(v)); }},
    {"linear limit's spring",
     [](A& a, int v) {
         a.SetLimitSpring(&S::linearLimitSpring, {float(v), 1});
     }},
    {"low angular x limit", [](A& a, int v) { a.SetLowAngularXLimit(ToLimit(v)); }},
    {"high angular x limit", [](A& a, int v) { a.SetHighAngularXLimit(ToLimit(v)); }},
    {"angular x limits' spring",
     [](A& a, int v) {
         a.SetLimitSpring(&S::angularXLimitSpring, {float(v), 1});
     }},
    {"angular y limit", [](A& a, int v) { a.SetAngularYLimit(ToLimit(v)); }},
    {"angular z limit", [](A& a, int v) { a.SetAngularZLimit(ToLimit(v)); }},
    {"x drive", &SetDrive<&S::xDrive>},
    {"angular x drive", &SetDrive<&S::angularXDrive>},
    {"angular yz drive", &SetDrive<&S::angularYZDrive>},
    {"slerp drive", &SetDrive<&S::slerpDrive>},
    {"rotation drive mode", [](A& a, int v) { a.SetRotationDriveMode(v % 2); }},
    {"target position", [](A& a, int v) { a.SetTargetPosition(ToVector(v)); }},
    {"target rotation",
     [](A& a, int v) {
         a.SetTargetRotation(EulerToQuaternion({float(v), 0, 0}));
     }},
    {"target velocity", [](A& a, int v) { a.SetTargetVelocity(ToVector(v)); }},
    {"target angular velocity", [](A& a, int v) { a.SetTargetAngularVelocity(ToVector(v)); }},
    {"projection", [](A& a, int v) { a.SetProjectionMode(v % 2); }},
    {"secondary axis", [](A& a, int v) { a.SetSecondaryAxis(ToVector(v)); }},
    {"axes of the world", [](A& a, int v) { a.SetConfiguredInWorldSpace(v > 1); }},
    {"swapped bodies", [](A& a, int v) { a.SetSwapBodies(v > 1); }},
};

using R = SpringJoint;
constexpr StorySetting<R> kSpringSettings[] = {
    {"spring", [](R& r, int v) { r.SetSpring(float(v)); }},
    {"damper", [](R& r, int v) { r.SetDamper(float(v)); }},
    {"shortest distance", [](R& r, int v) { r.SetMinDistance(float(v)); }},
    {"longest distance", [](R& r, int v) { r.SetMaxDistance(float(v)); }},
    {"tolerance", [](R& r, int v) { r.SetTolerance(float(v) / 10); }},
};

constexpr const char* kNames[] = {"Hook", "Bar", "Door", "Arm", "Crane", "Sign", "Rope"};

/// Two bodies and a robot that others hang from, and one with each kind of joint; some have two. Nobody moves.
struct Workshop
{
    Workshop() : root(&PhysicsSystem::MakeGameObject("Workshop", Vector3f::kZero))
    {
        for (const char* name : kNames)
        {
            const auto place = float(things.size());
            GameObject& thing = PhysicsSystem::MakeGameObject(name, {place * 2, place * 0.5F, 0});
            thing.GetTransform()->SetRotation(EulerToQuaternion({0, place * 0.4F, 0}));
            thing.GetTransform()->SetParent(root->GetTransform());
            PhysicsSystem::Add<Rigidbody>(thing).SetIsKinematic(true);
            things.push_back(&thing);
        }
        PhysicsSystem::Add<HingeJoint>(*things[2]);
        PhysicsSystem::Add<CharacterJoint>(*things[3]);
        PhysicsSystem::Add<ConfigurableJoint>(*things[4]);
        PhysicsSystem::Add<FixedJoint>(*things[5]);
        PhysicsSystem::Add<SpringJoint>(*things[6]);
        PhysicsSystem::Add<SpringJoint>(*things[2]); // the door falls shut
        PhysicsSystem::Add<ConfigurableJoint>(*things[3]);
        for (const char* name : {"Robot", "Claw"})
        {
            GameObject& link = PhysicsSystem::MakeGameObject(name, {0, 3 + float(links.size()), 0});
            link.GetTransform()->SetParent((links.empty() ? root : links[0])->GetTransform());
            auto& body = PhysicsSystem::Add<ArticulationBody>(link);
            if (links.empty())
                body.SetImmovable(true);
            links.push_back(&link);
        }
    }
    ~Workshop() { DestroyObjectImmediate(root); }
    Workshop(const Workshop&) = delete;

    /// After a pause, hinges that are tilted count their angle anew, fixed joints hold what they find, and the axes of
    /// the world are where they always are.
    static bool IsFreeToTurn(Joint* joint)
    {
        const auto* any = dynamic_object_cast<ConfigurableJoint>(joint);
        return joint && !joint->Is<HingeJoint>() && !joint->Is<FixedJoint>() &&
               !(any && any->GetConfiguredInWorldSpace());
    }

    void Change(ToldStory& story)
    {
        GameObject& thing = *things[size_t(story.Pick(int(things.size())))];
        std::vector<Joint*> joints;
        for (Joint& each : thing.GetComponents<Joint>())
            joints.push_back(&each);
        Joint* joint = joints.empty() ? nullptr : joints[size_t(story.Pick(int(joints.size())))];
        const int what = story.Pick(11);
        if (what == 10)
        {
            constexpr Vector3f kScales[] = {{1, 1, 1}, {1.5F, 1.5F, 1.5F}, {-1, 1, 1}, {0, 0, 0}};
            const int value = story.Pick(4);
            story.Tell("%s is scaled: %d", thing.GetName(), value);
            thing.GetTransform()->SetLocalScale(kScales[value]);
            isMoved = true;
        }
        else if (what == 9)
        {
            GameObject& link = *links[size_t(story.Pick(int(links.size())))];
            auto& body = *link.GetComponent<ArticulationBody>();
            const bool isOn = story.Toss(), isAll = story.Toss();
            story.Tell("%s is %s%s", link.GetName(), isAll ? "" : "a body: ", isOn ? "on" : "off");
            isAll ? link.SetActive(isOn) : body.SetEnabled(isOn);
        }
        else if (what == 0)
        {
            const bool isOn = story.Toss();
            story.Tell("%s is %s", thing.GetName(), isOn ? "on" : "off");
            thing.SetActive(isOn);
        }
        else if (what == 1)
        {
            story.Tell("a step passes");
            PhysicsSystem::Step();
        }
        else if (what == 8)
        {
            const int value = story.Pick(4);
            story.Tell("%s is placed elsewhere: %d", thing.GetName(), value);
            Transform& transform = *thing.GetTransform();
            transform.SetPosition(transform.GetPosition() + ToVector(value));
            if (joint && std::ranges::all_of(joints, &IsFreeToTurn))
                transform.SetRotation(EulerToQuaternion({0, float(value) * 0.3F, 0}));
            isMoved = true;
        }
        else if (!joint)
            return;
        else if (what == 2)
        {
            if (story.Pick(3) == 0)
            {
                GameObject& link = *links[size_t(story.Pick(int(links.size())))];
                story.Tell("%s hangs from %s", thing.GetName(), link.GetName());
                return joint->SetConnectedArticulationBody(link.GetComponent<ArticulationBody>());
            }
            GameObject& other = *things[size_t(story.Pick(IsFreeToTurn(joint) ? int(things.size()) : 3))];
            story.Tell("%s hangs from %s", thing.GetName(), &other == &thing ? "the world" : other.GetName());
            joint->SetConnectedBody(&other == &thing ? nullptr : other.GetComponent<Rigidbody>());
        }
        else if (auto* hinge = dynamic_object_cast<HingeJoint>(joint); hinge && story.Toss())
            ChangeOneOf(kHingeSettings, *hinge, story);
        else if (auto* limb = dynamic_object_cast<CharacterJoint>(joint); limb && story.Toss())
            ChangeOneOf(kLimbSettings, *limb, story);
        else if (auto* any = dynamic_object_cast<ConfigurableJoint>(joint); any && story.Pick(4))
            ChangeOneOf(kAnySettings, *any, story);
        else if (auto* spring = dynamic_object_cast<SpringJoint>(joint); spring && story.Toss())
            ChangeOneOf(kSpringSettings, *spring, story);
        else if (!dynamic_object_cast<FixedJoint>(joint) && story.Toss())
            ChangeOneOf(kFrameSettings, *joint, story);
        else
            ChangeOneOf(kSettings, *joint, story);
    }

    /// Switches all things on. One that hangs from something that is off would fall, while its copy would hang from the
    /// world. Those that have shrunk to nothing have grown again.
    void SwitchAllOn()
    {
        for (GameObject* thing : things)
        {
            thing->SetActive(true);
            if (thing->GetTransform()->GetLocalScale() == Vector3f::kZero)
                thing->GetTransform()->SetLocalScale(Vector3f::kOne);
        }
        for (GameObject* link : links)
        {
            link->SetActive(true);
            link->GetComponent<ArticulationBody>()->SetEnabled(true);
        }
    }

    GameObject* root;
    std::vector<GameObject*> things;
    std::vector<GameObject*> links; // of the robot
    bool isMoved = false;           // copies count places from where they are
};

StateDescription DescribeAll(const GameObject& root)
{
    SyncTransforms();
    StateDescription text;
    const Transform& transform = *root.GetTransform();
    for (const Transform& child : transform.GetChildren())
        for (const Joint& joint : child.GetGameObject().GetComponents<Joint>())
            Describe(text, joint);
    return text;
}
} // namespace

struct JointStateTest : testing::Test, PhysicsSystem
{
};

TEST_F(JointStateTest, ItDoesNotMatterHowJointsCameAbout)
{
    TellStories({.count = 300, .length = 40},
                [](ToldStory& story)
                {
                    Workshop workshop;
                    while (story.NextStep())
                        workshop.Change(story);
                    workshop.SwitchAllOn();
                    return FindTraceOfPast(*workshop.root, !workshop.isMoved, &DescribeAll);
                });
}
