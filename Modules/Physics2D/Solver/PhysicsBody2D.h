#pragma once

#include "Modules/Physics2D/Solver/PhysicsFixture2D.h"

class PhysicsWorld2D;
class Rigidbody2D;
struct ContactEdge2D;
struct JointEdge2D;

enum class PhysicsBodyType2D : int32_t
{
    kStatic,    ///< never moves by itself
    kKinematic, ///< moves as it is told
    kDynamic    ///< moves by forces
};

/// The decisions of a body's owner about its mass. With automatic mass, the body writes the mass here.
struct BodyMassSettings2D
{
    float mass = 1;
    bool useAutoMass = false;
    bool hasCustomCenterOfMass = false;
    bool hasCustomInertia = false;
    Vector2f customCenterOfMass = Vector2f::kZero; ///< seen from the body
    float customInertia = 1;
};

/// Describes a body for PhysicsWorld2D::CreateBody.
struct BodyDef2D
{
    PhysicsBodyType2D type = PhysicsBodyType2D::kStatic;
    Vector2f position = Vector2f::kZero;
    float angle = 0;
    Vector2f linearVelocity = Vector2f::kZero;
    float angularVelocity = 0;
    float linearDamping = 0;
    float angularDamping = 0;
    float gravityScale = 1;
    bool allowSleep = true;
    bool awake = true;
    bool fixedRotation = false;
    bool freezePositionX = false;
    bool freezePositionY = false;
    bool bullet = false;
    bool active = true;
    Rigidbody2D* rigidbody = nullptr;
    BodyMassSettings2D* massSettings = nullptr; ///< must outlive the body; without it, the mass is that of the fixtures
};

/// A rigid body: where it is, how it moves, and what it is tied to.
///
///     PhysicsBody2D* body = world.CreateBody({.type = PhysicsBodyType2D::kDynamic, .position = Vector2f(0, 5)});
///     body->CreateFixture({.shape = &box, .density = 1});
///     world.Step(0.02F, 8, 3);
///
/// Its data is plain, for the solver to read and write. What changes its structure is refused, with no effect, while
/// its world steps.
struct PhysicsBody2D
{
    enum Flags : uint16_t
    {
        kIsland = 0x1, ///< is being solved in this step
        kAwake = 0x2,
        kAutoSleep = 0x4,
        kBullet = 0x8, ///< never passes through others
        kFixedRotation = 0x10,
        kActive = 0x20,         ///< its fixtures have proxies
        kCreatedAsleep = 0x100, ///< until the first step: what is new beside it doesn't wake it
        kFreezePositionX = 0x200,
        kFreezePositionY = 0x400
    };

    PhysicsBody2D(const BodyDef2D& definition, PhysicsWorld2D& ownWorld);

    bool IsStatic() const { return type == PhysicsBodyType2D::kStatic; }
    bool IsDynamic() const { return type == PhysicsBodyType2D::kDynamic; }
    bool IsAwake() const { return flags & kAwake; }
    /// Whether it may move in this step.
    bool IsMoving() const { return IsAwake() && !IsStatic(); }
    void SetFlag(Flags flag, bool isSet) { flags = uint16_t(isSet ? flags | flag : flags & ~flag); }

    /// Wakes the body. A static one never wakes, and loses what motion it has.
    void WakeUp();
    /// Wakes the body for something new beside it, unless it is new itself and starts asleep.
    void WakeForOthers();
    void PutToSleep();

    /// Changes the type. Contacts end, and begin again in the next step.
    void SetType(PhysicsBodyType2D newType);

    /// Adds up the masses of the fixtures, under what the owner has decided.
    void ResetMassData();

    /// Adds a fixture. Returns null while the world steps.
    PhysicsFixture2D* CreateFixture(const FixtureDef2D& definition, bool resetMass = true);
    void DestroyFixture(PhysicsFixture2D* fixture, bool resetMass = true);

    /// Puts the body somewhere else. Its motion stays as it is.
    void SetTransform(const Vector2f& position, float angle);

    /// Tells the broad phase of a fixture whose shape has changed.
    void SynchronizeFixture(PhysicsFixture2D& fixture);
    void SynchronizeFixtures();

    /// Sets whether the body is active. Inactive ones touch nothing and stay where they are.
    void SetActive(bool active);
    void SetBullet(bool isBullet);
    // These wake a body that is freed.
    void SetFixedRotation(bool isFixed);
    void SetFreezePositionX(bool isFrozen);
    void SetFreezePositionY(bool isFrozen);

    /// Whether the bodies' fixtures may touch. Joints can forbid it.
    bool ShouldCollide(const PhysicsBody2D& other) const;

    float GetAngle() const { return sweep.a; }
    const Vector2f& GetWorldCenter() const { return sweep.c; }
    Vector2f GetVelocityAt(const Vector2f& worldPoint) const
    {
        return linearVelocity + Cross(angularVelocity, worldPoint - sweep.c);
    }
    /// Puts the transform where the sweep ends.
    void UpdateTransform();
    Transform2D GetStartTransform() const; ///< where it was at the start of the step

    /// Takes the body to a fraction of the step, with its transform.
    void Advance(float alpha);

    PhysicsBodyType2D type;
    uint16_t flags = 0;
    int32_t islandIndex = -1;
    Transform2D transform;
    Sweep2D sweep;
    Vector2f linearVelocity;
    float angularVelocity;

    float inverseMass = 0;
    float inverseInertia = 0;
    Vector2f linearFactors = Vector2f::kOne; ///< 0 on a frozen axis: what moves the body is multiplied by them
    Vector2f force = Vector2f::kZero;        ///< acts until the end of the next step
    Vector2f lift = Vector2f::kZero;         ///< the part of it by which an animation bears the body
    float torque = 0;
    float linearDamping;
    float angularDamping;
    float gravityScale;
    float sleepTime = 0; ///< for how long it has been slow enough
    float mass = 0;
    float inertia = 0; ///< about the centre of mass

    PhysicsFixture2D* fixtures = nullptr;
    ContactEdge2D* contacts = nullptr;
    JointEdge2D* joints = nullptr;
    int32_t fixtureCount = 0;

    int32_t worldIndex = -1; ///< in the world's list of static or of other bodies
    PhysicsBody2D* previous = nullptr;
    PhysicsBody2D* next = nullptr;
    PhysicsWorld2D& world;
    Rigidbody2D* rigidbody; ///< null for the ground
    BodyMassSettings2D* massSettings;

private:
    bool IsWorldLocked() const;
    void SetFrozenAxis(Flags flag, int axis, bool isFrozen);
    void AddUpFixtures(float& inertiaAboutOrigin, Vector2f& center);
    void SetMassCenter(const Vector2f& localCenter);
};
