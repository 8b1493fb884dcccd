#include "Modules/Physics2D/Solver/Constraints/PhysicsDistanceJoint2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsFixedJoint2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsFrictionJoint2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsHingeJoint2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsMaxDistanceJoint2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsPulleyJoint2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsRelativeJoint2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsSliderJoint2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsTargetJoint2D.h"
#include "Modules/Physics2D/Solver/Constraints/PhysicsWheelJoint2D.h"
#include "Modules/Physics2D/Solver/Tests/SolverFixture.h"

#include <cmath>

class PhysicsJoint2DTest : public SolverFixture
{
protected:
    /// A joint between the ground, which lies at the origin, and a box of 1 by 1 there.
    template <class Joint, class Definition>
    Joint* Join(Definition definition, const Vector2f& position)
    {
        body = AddBody(box, position);
        body->SetFlag(PhysicsBody2D::kAutoSleep, false);
        definition.bodyA = ground;
        definition.bodyB = body;
        return static_cast<Joint*>(world.CreateJoint(definition));
    }

    PhysicsBody2D* ground = world.CreateBody({});
    PhysicsBody2D* body = nullptr;
    const PolygonShape2D box = MakeBox(0.5F, 0.5F);
    static constexpr float kInverseStep = 50;
};

TEST_F(PhysicsJoint2DTest, HingeHoldsWithinLimitsAndTurnsByItsMotor)
{
    HingeJointDef2D definition;
    definition.localAnchorB = Vector2f(-2, 0);
    PhysicsHingeJoint2D* hinge = Join<PhysicsHingeJoint2D>(definition, Vector2f(2, 0));
    for (int i = 0; i < 100; ++i)
    {
        Step();
        EXPECT_LT(Magnitude(hinge->GetAnchorB()), 0.01F);
    }
    EXPECT_EQ(hinge->GetLimitState(), SolverLimitState2D::kInactive);

    hinge->SetLimits(-0.5F, 0.5F);
    hinge->SetUseLimits(true);
    Step(200);
    EXPECT_NEAR(hinge->GetJointAngle(), -0.5F, 0.04F);
    EXPECT_EQ(hinge->GetLimitState(), SolverLimitState2D::kAtLowerLimit);
    // At the limit, the ground carries the box and keeps it from turning further.
    EXPECT_NEAR(hinge->GetReactionForce(kInverseStep).y, 9.81F * body->mass, 0.3F);
    EXPECT_NEAR(hinge->GetReactionTorque(kInverseStep), 9.81F * body->mass * 2 * std::cos(hinge->GetJointAngle()),
                0.5F);

    hinge->SetUseLimits(false);
    hinge->SetUseMotor(true);
    hinge->SetMotorSpeed(3);
    hinge->SetMaxMotorTorque(1000);
    Step(100);
    EXPECT_NEAR(hinge->GetJointSpeed(), 3, 0.05F);
    EXPECT_NE(hinge->GetMotorTorque(kInverseStep), 0);

    // A setting that stays the same wakes nobody.
    hinge->SetUseMotor(false);
    body->PutToSleep();
    hinge->SetMotorSpeed(3);
    EXPECT_FALSE(body->IsAwake());
    hinge->SetMotorSpeed(4);
    EXPECT_TRUE(body->IsAwake());
}

/// Doors and lifts wait there until a script wants them back. Their motors are strong.
TEST_F(PhysicsJoint2DTest, MotorsTurnRoundAtTheirLimits)
{
    const auto swing = [&](auto& joint, const auto& getPlace)
    {
        joint.SetLimits(-0.8F, 0.8F);
        joint.SetUseLimits(true);
        joint.SetUseMotor(true);
        for (const float speed : {1.0F, -1.0F, 3.0F, -10.0F})
        {
            const float before = getPlace();
            joint.SetMotorSpeed(speed);
            Step(10);
            EXPECT_GT(std::abs(getPlace() - before), 0.1F) << speed;
            Step(200);
        }
    };
    PhysicsHingeJoint2D* hinge = Join<PhysicsHingeJoint2D>(HingeJointDef2D(), Vector2f(0, 0));
    hinge->SetMaxMotorTorque(10000);
    swing(*hinge, [&] { return hinge->GetJointAngle(); });
    SliderJointDef2D definition;
    definition.localAnchorA = Vector2f(20, 0);
    PhysicsSliderJoint2D* slider = Join<PhysicsSliderJoint2D>(definition, Vector2f(20, 0));
    slider->SetMaxMotorForce(10000);
    swing(*slider, [&] { return slider->GetJointTranslation(); });
}

TEST_F(PhysicsJoint2DTest, SliderMovesAlongItsAxis)
{
    SliderJointDef2D definition;
    definition.localAxisA = Vector2f(3, -4); // down and to the right
    definition.enableLimit = true;
    definition.lowerTranslation = -1;
    definition.upperTranslation = 2;
    PhysicsSliderJoint2D* slider = Join<PhysicsSliderJoint2D>(definition, Vector2f::kZero);
    Step(10);
    EXPECT_NEAR(slider->GetJointSpeed(), 9.81F * 0.8F * 0.2F, 0.01F);
    Step(200);
    EXPECT_NEAR(slider->GetJointTranslation(), 2, 0.01F);
    EXPECT_EQ(slider->GetLimitState(), SolverLimitState2D::kAtUpperLimit);
    EXPECT_NEAR(body->transform.position.x, 1.2F, 0.01F);
    EXPECT_NEAR(body->transform.position.y, -1.6F, 0.01F);
    EXPECT_NEAR(body->GetAngle(), 0, 0.01F);
    EXPECT_NEAR(slider->GetReactionForce(kInverseStep).y, 9.81F * body->mass, 0.1F);

    slider->SetLimits(1, 1); // both the same: it is held there
    Step(200);
    EXPECT_EQ(slider->GetLimitState(), SolverLimitState2D::kEqualLimits);
    EXPECT_NEAR(slider->GetJointTranslation(), 1, 0.01F);

    slider->SetUseLimits(false);
    slider->SetUseMotor(true);
    slider->SetMotorSpeed(-2);
    slider->SetMaxMotorForce(100);
    Step(100);
    EXPECT_NEAR(slider->GetJointSpeed(), -2, 0.01F);
    EXPECT_NEAR(slider->GetMotorForce(kInverseStep), -9.81F * 0.8F * body->mass, 0.1F);
}

TEST_F(PhysicsJoint2DTest, WheelRollsAndIsSprung)
{
    world.CreateBody({.position = Vector2f(0, -1)})->CreateFixture({.shape = &box});
    PhysicsBody2D* car = AddBody(MakeBox(1, 0.25F), Vector2f(0, 10));
    PhysicsBody2D* wheel = AddBody(CircleShape2D(0.4F), Vector2f(0, 9));
    car->SetFixedRotation(true);
    WheelJointDef2D definition;
    definition.bodyA = car;
    definition.bodyB = wheel;
    definition.localAnchorA = Vector2f(0, -1);
    definition.frequency = 2;
    definition.dampingRatio = 0.7F;
    definition.enableMotor = true;
    definition.maxMotorTorque = 100;
    definition.motorSpeed = -5;
    auto* joint = static_cast<PhysicsWheelJoint2D*>(world.CreateJoint(definition));
    wheel->SetFreezePositionX(true);
    wheel->SetFreezePositionY(true);
    Step(300);
    // The car hangs above its wheel as on a spring of that frequency.
    const float stiffness = std::pow(2 * 3.14159F * 2, 2.0F) / (car->inverseMass + wheel->inverseMass);
    EXPECT_NEAR(joint->GetJointTranslation(), car->mass * 9.81F / stiffness, 0.02F);
    EXPECT_NEAR(joint->GetJointLinearSpeed(), 0, 0.01F);
    EXPECT_NEAR(joint->GetJointSpeed(), -5, 0.01F);
    EXPECT_LT(joint->GetJointAngle(), -10);
    EXPECT_NEAR(car->transform.position.x, 0, 0.01F);
}

TEST_F(PhysicsJoint2DTest, DistancesAreKept)
{
    DistanceJointDef2D rod;
    rod.length = 2;
    PhysicsDistanceJoint2D* distance = Join<PhysicsDistanceJoint2D>(rod, Vector2f(2, 0));
    PhysicsBody2D* onRod = body;
    MaxDistanceJointDef2D rope;
    rope.maxLength = 3;
    Join<PhysicsMaxDistanceJoint2D>(rope, Vector2f(0, 1));
    PhysicsBody2D* onRope = body;
    DistanceJointDef2D spring;
    spring.length = 1;
    spring.frequency = 1;
    spring.dampingRatio = 1;
    Join<PhysicsDistanceJoint2D>(spring, Vector2f(0, -1));
    PhysicsBody2D* onSpring = body;
    for (PhysicsBody2D* free : {onRod, onRope, onSpring})
        free->fixtures->maskBits = 0;
    for (int i = 0; i < 500; ++i)
    {
        Step();
        ASSERT_NEAR(Magnitude(onRod->transform.position), 2, 0.03F);
        ASSERT_LT(Magnitude(onRope->transform.position), 3.03F);
    }
    EXPECT_NEAR(Magnitude(onRope->transform.position), 3, 0.01F);
    EXPECT_NEAR(onSpring->transform.position.y, -1 - 9.81F / std::pow(2 * 3.14159F, 2.0F), 0.01F);
    distance->length = 4;
    Step(100);
    EXPECT_NEAR(Magnitude(onRod->transform.position), 4, 0.05F);
}

TEST_F(PhysicsJoint2DTest, PulleyLetsOneSideRiseAsTheOtherFalls)
{
    PhysicsBody2D* heavy = AddBody(MakeBox(1, 1), Vector2f(-3, 0));
    PhysicsBody2D* light = AddBody(box, Vector2f(3, 0));
    PulleyJointDef2D definition;
    definition.bodyA = heavy;
    definition.bodyB = light;
    definition.groundAnchorA = Vector2f(-3, 10);
    definition.groundAnchorB = Vector2f(3, 10);
    definition.lengthA = definition.lengthB = 10;
    definition.ratio = 2;
    world.CreateJoint(definition);
    Step(40);
    EXPECT_LT(heavy->transform.position.y, -1);
    EXPECT_NEAR(light->transform.position.y, -heavy->transform.position.y / 2, 0.02F);
}

TEST_F(PhysicsJoint2DTest, FixedIsStiffOrGivesWayALittle)
{
    for (const float frequency : {0.0F, 5.0F})
    {
        SCOPED_TRACE(frequency);
        FixedJointDef2D definition;
        definition.localAnchorB = Vector2f(-2, 0);
        definition.frequency = frequency;
        definition.dampingRatio = 0.7F;
        PhysicsFixedJoint2D* fixed = Join<PhysicsFixedJoint2D>(definition, Vector2f(2, 0));
        Step(300);
        EXPECT_LT(Magnitude(fixed->GetAnchorB()), 0.01F);
        EXPECT_NEAR(fixed->GetReactionTorque(kInverseStep), 9.81F * body->mass * 2 * std::cos(body->GetAngle()), 0.5F);
        if (frequency > 0)
            EXPECT_LT(body->GetAngle(), -0.05F);
        else
            EXPECT_NEAR(body->GetAngle(), 0, 0.01F);
        world.DestroyBody(body);
        EXPECT_EQ(world.GetJointCount(), 0);
    }
}

TEST_F(PhysicsJoint2DTest, FrictionBrakesUpToItsForce)
{
    world.gravity = Vector2f::kZero;
    FrictionJointDef2D definition;
    definition.maxForce = 2;
    definition.maxTorque = 0.5F;
    PhysicsFrictionJoint2D* friction = Join<PhysicsFrictionJoint2D>(definition, Vector2f::kZero);
    body->linearVelocity = Vector2f(3, 4);
    body->angularVelocity = 10;
    Step(50);
    EXPECT_NEAR(Magnitude(friction->GetReactionForce(kInverseStep)), 2, 0.001F);
    EXPECT_NEAR(Magnitude(body->linearVelocity), 3, 0.2F); // the anchor moves with the turning body
    Step(200);
    EXPECT_NEAR(Magnitude(body->linearVelocity), 0, 0.001F);
    EXPECT_NEAR(body->angularVelocity, 0, 0.001F);
}

TEST_F(PhysicsJoint2DTest, RelativeAndTargetDriveTheBody)
{
    RelativeJointDef2D relative;
    relative.linearOffset = Vector2f(2, 1);
    relative.angularOffset = 1;
    relative.maxForce = relative.maxTorque = 1000;
    PhysicsRelativeJoint2D* offset = Join<PhysicsRelativeJoint2D>(relative, Vector2f::kZero);
    Step(100);
    EXPECT_NEAR(body->transform.position.x, 2, 0.02F);
    EXPECT_NEAR(body->transform.position.y, 1, 0.02F);
    EXPECT_NEAR(body->GetAngle(), 1, 0.02F);
    body->PutToSleep();
    offset->SetAngularOffset(1);
    EXPECT_FALSE(body->IsAwake());
    offset->SetAngularOffset(2);
    EXPECT_TRUE(body->IsAwake());

    TargetJointDef2D definition;
    definition.target = Vector2f(-5, 5);
    definition.maxForce = 1000;
    PhysicsTargetJoint2D* target = Join<PhysicsTargetJoint2D>(definition, Vector2f(-5, 0));
    Step(200);
    EXPECT_NEAR(body->transform.position.x, -5, 0.01F);
    EXPECT_NEAR(body->transform.position.y, 5, 0.1F);
    target->SetTarget(Vector2f(-6, 6));
    Step(200);
    EXPECT_NEAR(body->transform.position.x, -6, 0.01F);
}

TEST_F(PhysicsJoint2DTest, JoinedBodiesDontTouchUnlessAllowed)
{
    HingeJointDef2D definition;
    definition.bodyA = AddBody(box, Vector2f(0, 5));
    definition.bodyB = AddBody(box, Vector2f(0.5F, 5));
    Step();
    EXPECT_NE(definition.bodyA->contacts, nullptr);
    PhysicsJoint2D* joint = world.CreateJoint(definition);
    Step();
    EXPECT_EQ(definition.bodyA->contacts, nullptr);
    definition.bodyA->PutToSleep();
    world.DestroyJoint(joint);
    EXPECT_TRUE(definition.bodyA->IsAwake());
    EXPECT_EQ(definition.bodyB->joints, nullptr);
    Step();
    EXPECT_NE(definition.bodyA->contacts, nullptr) << "they overlap";
}
