#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/TransformSync.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/PhysicsSystem.h"
#include "Tests/Support/StateDescription.h"
#include "Tests/Support/StoryCast.h"

#include <gtest/gtest.h>

// Whatever happens to a robot, PhysX has of it in the end what it has of a fresh copy, and the same once more after it
// was off.

namespace
{
const char* GetNameOf(const PxArticulationLink& link)
{
    return static_cast<Component*>(static_cast<Object*>(link.userData))->GetGameObject().GetName();
}

void Describe(StateDescription& text, const ArticulationBody& body)
{
    text.Add(body.GetGameObject().GetName());
    const PxArticulationLink* link = body.GetLink();
    if (!link)
        return text.Add("has no link\n");
    text.Add(link->getScene() ? "in the scene" : "outside");
    text.Add(uint32_t(link->getActorFlags()));
    text.Add(link->getGlobalPose());
    text.Add(link->getMass());
    text.Add(link->getMassSpaceInertiaTensor());
    text.Add(link->getCMassLocalPose().p);
    text.Add(link->getLinearDamping());
    text.Add(link->getAngularDamping());
    text.Add(PxVec3(link->getMaxLinearVelocity(), link->getMaxAngularVelocity(), link->getMaxDepenetrationVelocity()));
    const auto& articulation = static_cast<PxArticulationReducedCoordinate&>(link->getArticulation());
    text.Add(uint32_t(articulation.getArticulationFlags()));
    text.Add(articulation.getNbLinks());
    text.Add(articulation.getSleepThreshold());
    PxU32 positionIterations, velocityIterations;
    articulation.getSolverIterationCounts(positionIterations, velocityIterations);
    text.Add(positionIterations);
    text.Add(velocityIterations);
    if (auto* joint = static_cast<PxArticulationJointReducedCoordinate*>(link->getInboundJoint()))
    {
        text.Add(GetNameOf(joint->getParentArticulationLink()));
        text.Add(uint32_t(joint->getJointType()));
        text.Add(joint->getParentPose());
        text.Add(joint->getChildPose());
        text.Add(joint->getFrictionCoefficient());
        text.Add(joint->getMaxJointVelocity());
        for (int i = 0; i < PxArticulationAxis::eCOUNT; ++i)
        {
            const auto axis = PxArticulationAxis::Enum(i);
            const PxArticulationMotion::Enum motion = joint->getMotion(axis);
            text.Add(uint32_t(motion));
            if (motion == PxArticulationMotion::eLOCKED)
                continue;
            PxReal low, high, stiffness, damping, force;
            PxArticulationDriveType::Enum type;
            joint->getLimit(axis, low, high);
            joint->getDrive(axis, stiffness, damping, force, type);
            if (motion == PxArticulationMotion::eLIMITED)
                text.Add(PxVec3(low, high, 0));
            text.Add(PxVec3(stiffness, damping, std::min(force, 1e6F)));
            text.Add(uint32_t(type));
            text.Add(PxVec3(joint->getDriveTarget(axis), joint->getDriveVelocity(axis), 0));
        }
    }
    text.Add("\n");
}

using B = ArticulationBody;
using S = ArticulationJointSettings;
template <auto kLock>
void SetLock(B& b, int v)
{
    b.SetLock(kLock, ArticulationDofLock(v % 3));
}
template <auto kDrive>
void SetDrive(B& b, int v)
{
    b.SetDrive(
        kDrive,
        {.lowerLimit = -10, .upperLimit = float(v) * 20, .stiffness = float(v), .damping = 1, .target = float(v) * 5});
}
/// Settings of the joint's frames and of its freedom. They can only be compared while the joint is closed.
constexpr StorySetting<B> kJointSettings[] = {
    {"type", [](B& b, int v) { b.SetJointType(ArticulationJointType(v)); }},
    {"type", [](B& b, int v) { b.SetJointType(ArticulationJointType(v)); }},
    {"x lock", &SetLock<&S::linearX>},
    {"y lock", &SetLock<&S::linearY>},
    {"twist lock", &SetLock<&S::twist>},
    {"first swing lock", &SetLock<&S::swingY>},
    {"second swing lock", &SetLock<&S::swingZ>},
    {"anchor",
     [](B& b, int v) {
         b.SetAnchorPosition({float(v) / 4, 0, 0});
     }},
    {"turned anchor",
     [](B& b, int v) {
         b.SetAnchorRotation(EulerToQuaternion({0, float(v) / 2, 0}));
     }},
};
/// Copies don't know them.
constexpr StorySetting<B> kPassingSettings[] = {
    {"speed of the joint", [](B& b, int v) { b.SetMaxJointVelocity(1 + float(v)); }},
    {"speed", [](B& b, int v) { b.SetMaxLinearVelocity(1 + float(v)); }},
    {"speed of turns", [](B& b, int v) { b.SetMaxAngularVelocity(1 + float(v)); }},
    {"speed out of others", [](B& b, int v) { b.SetMaxDepenetrationVelocity(1 + float(v)); }},
    {"threshold of sleep", [](B& b, int v) { b.SetSleepThreshold(1 + float(v)); }},
    {"iterations", [](B& b, int v) { b.SetSolverIterations(4 + v); }},
    {"iterations for velocities", [](B& b, int v) { b.SetSolverVelocityIterations(1 + v); }},
};
constexpr StorySetting<B> kSettings[] = {
    {"x drive", &SetDrive<&S::xDrive>},
    {"y drive", &SetDrive<&S::yDrive>},
    {"z drive", &SetDrive<&S::zDrive>},
    {"x target", [](B& b, int v) { b.SetDriveValue(0, &ArticulationDrive::target, float(v)); }},
    {"x limits", [](B& b, int v) { b.SetDriveLimits(0, float(v) - 2, float(v) + 2); }},
    {"friction", [](B& b, int v) { b.SetJointFriction(float(v)); }},
    {"mass", [](B& b, int v) { b.SetMass(1 + float(v)); }},
    {"damping", [](B& b, int v) { b.SetLinearDamping(float(v)); }},
    {"angular damping", [](B& b, int v) { b.SetAngularDamping(float(v)); }},
    {"centre of mass",
     [](B& b, int v) {
         b.SetCenterOfMass({0, float(v), 0});
     }},
    {"automatic centre of mass", [](B& b, int v) { b.SetAutomaticCenterOfMass(v > 0); }},
    {"inertia",
     [](B& b, int v) {
         b.SetInertiaTensor({1, 2, 1 + float(v)});
     }},
    {"automatic inertia", [](B& b, int v) { b.SetAutomaticInertiaTensor(v > 0); }},
    {"gravity", [](B& b, int v) { b.SetUseGravity(v > 1); }},
    {"immovable root", [](B& b, int v) { b.SetImmovable(v > 1); }},
};

constexpr const char* kNames[] = {"Base", "Arm", "Hand", "Thumb", "Finger"};

struct Robot
{
    Robot() : root(&PhysicsSystem::MakeGameObject("Robot", Vector3f::kZero))
    {
        for (const char* name : kNames)
        {
            const auto place = float(parts.size());
            GameObject& part = PhysicsSystem::MakeGameObject(name, {place * 2, place, 0});
            GameObject& above = parts.empty() ? *root : *parts[std::min<size_t>(parts.size() - 1, 2)];
            part.GetTransform()->SetParent(above.GetTransform());
            PhysicsSystem::Add<BoxCollider>(part);
            PhysicsSystem::Add<ArticulationBody>(part);
            parts.push_back(&part);
        }
    }
    ~Robot() { DestroyObjectImmediate(root); }
    Robot(const Robot&) = delete;

    void Change(ToldStory& story)
    {
        const int index = story.Pick(int(parts.size())), value = story.Pick(4);
        GameObject& part = *parts[size_t(index)];
        auto& body = *part.GetComponent<ArticulationBody>();
        switch (story.Pick(12))
        {
        case 11:
        {
            constexpr float kScales[] = {1, 1.5F, 0.5F, 2};
            Transform& transform = *(story.Toss() ? root : &part)->GetTransform();
            story.Tell("%s is scaled: %g", transform.GetName(), kScales[value]);
            transform.SetLocalScale(Vector3f::kOne * kScales[value]);
            hasMoved = true;
            return PhysicsSystem::Step();
        }
        case 0:
            story.Tell("%s is %s", part.GetName(), value ? "on" : "off");
            return part.SetActive(value != 0);
        case 1:
            story.Tell("%s is %s", part.GetName(), value ? "a body" : "none");
            return body.SetEnabled(value != 0);
        case 2:
            if (index < 2)
                return;
            story.Tell("%s hangs from %s", part.GetName(), kNames[value % index]);
            part.GetTransform()->SetParent(parts[size_t(value % index)]->GetTransform());
            return;
        case 3:
            story.Tell("%d steps pass", value * 5);
            hasMoved = true;
            return PhysicsSystem::Step(value * 5);
        case 4:
        case 5:
        case 6:
            return hasMoved ? void() : ChangeOneOf(kJointSettings, body, story);
        case 7:
            hasPassingSettings = true;
            return ChangeOneOf(kPassingSettings, body, story);
        default:
            return ChangeOneOf(kSettings, body, story);
        }
    }

    GameObject* root;
    std::vector<GameObject*> parts;
    bool hasMoved = false; // copies count angles from where they are
    bool hasPassingSettings = false;
};

void DescribeBelow(StateDescription& text, const Transform& transform)
{
    if (const auto* body = transform.GetGameObject().GetComponent<ArticulationBody>())
        Describe(text, *body);
    for (const Transform& child : transform.GetChildren())
        DescribeBelow(text, child);
}
StateDescription DescribeAll(const GameObject& root)
{
    SyncTransforms();
    StateDescription text;
    DescribeBelow(text, *root.GetTransform());
    return text;
}
} // namespace

struct ArticulationStateTest : testing::Test, PhysicsSystem
{
};

TEST_F(ArticulationStateTest, ItDoesNotMatterHowRobotsCameAbout)
{
    TellStories({.count = 300, .length = 30},
                [](ToldStory& story)
                {
                    Robot robot;
                    while (story.NextStep())
                        robot.Change(story);
                    return FindTraceOfPast(*robot.root, !robot.hasMoved && !robot.hasPassingSettings, &DescribeAll);
                });
}
