#include "Modules/Physics2D/Solver/PhysicsBody2D.h"

#include "Modules/Physics2D/Solver/PhysicsContact2D.h"
#include "Modules/Physics2D/Solver/PhysicsJoint2D.h"
#include "Modules/Physics2D/Solver/PhysicsWorld2D.h"

#include <algorithm>
#include <memory>

PhysicsBody2D::PhysicsBody2D(const BodyDef2D& definition, PhysicsWorld2D& ownWorld)
    : type(definition.type)
    , linearVelocity(definition.linearVelocity)
    , angularVelocity(definition.angularVelocity)
    , linearDamping(definition.linearDamping)
    , angularDamping(definition.angularDamping)
    , gravityScale(definition.gravityScale)
    , world(ownWorld)
    , rigidbody(definition.rigidbody)
    , massSettings(definition.massSettings)
{
    SetFlag(kActive, definition.active);
    SetFlag(kBullet, definition.bullet);
    SetFlag(kFixedRotation, definition.fixedRotation);
    SetFlag(kAutoSleep, definition.allowSleep);
    SetFlag(definition.awake ? kAwake : kCreatedAsleep, true);
    SetFlag(kFreezePositionX, definition.freezePositionX);
    SetFlag(kFreezePositionY, definition.freezePositionY);
    linearFactors = Vector2f(definition.freezePositionX ? 0 : 1, definition.freezePositionY ? 0 : 1);
    transform.position = definition.position;
    transform.rotation = Rotation2D(definition.angle);
    sweep.c0 = sweep.c = definition.position;
    sweep.a0 = sweep.a = definition.angle;
    if (IsDynamic())
        mass = inverseMass = 1;
}

bool PhysicsBody2D::IsWorldLocked() const
{
    return world.IsLocked();
}

void PhysicsBody2D::WakeUp()
{
    if (IsStatic())
        return PutToSleep();
    flags |= kAwake;
    sleepTime = 0;
}

void PhysicsBody2D::WakeForOthers()
{
    if (!(flags & kCreatedAsleep))
        WakeUp();
}

void PhysicsBody2D::PutToSleep()
{
    flags &= ~kAwake;
    sleepTime = 0;
    linearVelocity = Vector2f::kZero;
    angularVelocity = 0;
    force = lift = Vector2f::kZero;
    torque = 0;
}

void PhysicsBody2D::SetType(PhysicsBodyType2D newType)
{
    if (IsWorldLocked() || type == newType)
        return;
    const bool wasStatic = IsStatic();
    if (wasStatic != (newType == PhysicsBodyType2D::kStatic))
        world.MoveToOtherList(*this, newType);
    type = newType;
    ResetMassData();
    if (IsStatic())
    {
        // It stops where it is, with its proxies around it alone.
        sweep.a0 = sweep.a;
        sweep.c0 = sweep.c;
        SynchronizeFixtures();
    }
    WakeUp();
    force = lift = Vector2f::kZero;
    torque = 0;

    ContactManager2D& contactManager = world.GetContactManager();
    contactManager.DestroyBodyContacts(*this);
    for (PhysicsFixture2D* fixture = fixtures; fixture; fixture = fixture->next)
        contactManager.TouchProxies(*fixture);
}

void PhysicsBody2D::AddUpFixtures(float& inertiaAboutOrigin, Vector2f& center)
{
    for (PhysicsFixture2D* fixture = fixtures; fixture; fixture = fixture->next)
    {
        if (fixture->density == 0 || fixture->isSensor)
            continue;
        if (fixture->massDensity != fixture->density)
            fixture->massData = fixture->shape->ComputeMass(fixture->density);
        fixture->massDensity = fixture->density;
        mass += fixture->massData.mass;
        center += fixture->massData.mass * fixture->massData.center;
        inertiaAboutOrigin += fixture->massData.I;
    }
    if (mass > 0)
        center /= mass;
    else
        mass = 1;
}

void PhysicsBody2D::ResetMassData()
{
    mass = inverseMass = inertia = inverseInertia = 0;
    if (!IsDynamic())
    {
        SetMassCenter(Vector2f::kZero);
        sweep.a0 = sweep.a;
        return;
    }

    float inertiaAboutOrigin = 0;
    Vector2f center = Vector2f::kZero;
    AddUpFixtures(inertiaAboutOrigin, center);
    BodyMassSettings2D ownSettings{.useAutoMass = true};
    BodyMassSettings2D& settings = massSettings ? *massSettings : ownSettings;
    const float fixtureMass = mass;
    if (settings.useAutoMass)
        settings.mass = std::clamp(mass, 0.0001F, 1000000.0F);
    mass = settings.mass;
    inverseMass = 1 / mass;
    if (!(flags & kFixedRotation))
    {
        if (settings.hasCustomInertia)
            inertia = settings.customInertia;
        else if (inertiaAboutOrigin > 0)
            inertia = std::max(inertiaAboutOrigin - fixtureMass * SqrMagnitude(center), kSolverEpsilon) *
                      (mass / fixtureMass);
        else
            inertia = 1;
        inverseInertia = 1 / inertia;
    }

    SetMassCenter(settings.hasCustomCenterOfMass ? settings.customCenterOfMass : center);
}

/// The surface goes on as fast as it did.
void PhysicsBody2D::SetMassCenter(const Vector2f& localCenter)
{
    sweep.localCenter = localCenter;
    const Vector2f oldCenter = sweep.c;
    sweep.c0 = sweep.c = transform.Apply(localCenter);
    linearVelocity += Cross(angularVelocity, sweep.c - oldCenter);
}

PhysicsFixture2D* PhysicsBody2D::CreateFixture(const FixtureDef2D& definition, bool resetMass)
{
    if (IsWorldLocked())
        return nullptr;
    BlockAllocator2D& allocator = world.GetBlockAllocator();
    PhysicsFixture2D* fixture = allocator.New<PhysicsFixture2D>();
    fixture->collider = definition.collider;
    fixture->friction = definition.friction;
    fixture->restitution = definition.restitution;
    fixture->density = definition.density;
    fixture->isSensor = definition.isSensor;
    fixture->categoryBits = definition.categoryBits;
    fixture->maskBits = definition.maskBits;
    fixture->groupIndex = definition.groupIndex;
    fixture->body = this;
    fixture->shape = definition.shape->Clone(allocator);

    const int32_t childCount = fixture->shape->GetChildCount();
    fixture->proxies = static_cast<FixtureProxy2D*>(allocator.Allocate(childCount * sizeof(FixtureProxy2D)));
    std::uninitialized_fill_n(fixture->proxies, childCount, FixtureProxy2D());
    if (flags & kActive)
        fixture->CreateProxies(world.GetBroadPhase(), transform);

    fixture->next = fixtures;
    if (fixtures)
        fixtures->previous = fixture;
    fixtures = fixture;
    ++fixtureCount;
    if (resetMass && fixture->density > 0)
        ResetMassData();
    world.RequestNewContacts();
    return fixture;
}

void PhysicsBody2D::DestroyFixture(PhysicsFixture2D* fixture, bool resetMass)
{
    if (!fixture || IsWorldLocked())
        return;
    (fixture->previous ? fixture->previous->next : fixtures) = fixture->next;
    if (fixture->next)
        fixture->next->previous = fixture->previous;
    --fixtureCount;

    world.GetContactManager().DestroyFixtureContacts(*fixture);
    fixture->DestroyProxies(world.GetBroadPhase());
    world.FreeFixture(fixture);
    if (resetMass)
        ResetMassData();
}

void PhysicsBody2D::SetTransform(const Vector2f& position, float angle)
{
    if (IsWorldLocked())
        return;
    const bool isElsewhere = position != transform.position || angle != sweep.a;
    transform.position = position;
    transform.rotation = Rotation2D(angle);
    sweep.c0 = sweep.c = transform.Apply(sweep.localCenter);
    sweep.a0 = sweep.a = angle;
    for (PhysicsFixture2D* fixture = fixtures; fixture; fixture = fixture->next)
        fixture->Synchronize(world.GetBroadPhase(), transform, transform);
    if (!isElsewhere || !IsStatic() || !(flags & kActive))
        return;
    // It never moves by itself: only others notice that it is somewhere else.
    for (const ContactEdge2D* edge = contacts; edge; edge = edge->next)
        if (edge->contact->HasFlags(PhysicsContact2D::kTouching))
            edge->other->WakeUp();
    for (const JointEdge2D* edge = joints; edge; edge = edge->next)
        edge->other->WakeUp();
}

Transform2D PhysicsBody2D::GetStartTransform() const
{
    Transform2D start;
    start.rotation = Rotation2D(sweep.a0);
    start.position = sweep.c0 - start.rotation.Apply(sweep.localCenter);
    return start;
}

void PhysicsBody2D::UpdateTransform()
{
    transform.rotation = Rotation2D(sweep.a);
    transform.position = sweep.c - transform.rotation.Apply(sweep.localCenter);
}

void PhysicsBody2D::Advance(float alpha)
{
    sweep.Advance(alpha);
    sweep.c = sweep.c0;
    sweep.a = sweep.a0;
    UpdateTransform();
}

void PhysicsBody2D::SynchronizeFixture(PhysicsFixture2D& fixture)
{
    fixture.Synchronize(world.GetBroadPhase(), GetStartTransform(), transform);
}

void PhysicsBody2D::SynchronizeFixtures()
{
    const Transform2D start = GetStartTransform();
    for (PhysicsFixture2D* fixture = fixtures; fixture; fixture = fixture->next)
        fixture->Synchronize(world.GetBroadPhase(), start, transform);
}

void PhysicsBody2D::SetActive(bool active)
{
    if (active == bool(flags & kActive) || IsWorldLocked())
        return;
    SetFlag(kActive, active);
    if (!active)
        world.GetContactManager().DestroyBodyContacts(*this);
    for (const JointEdge2D* edge = joints; edge; edge = edge->next) // a joint lets the other body go, or pulls it again
        edge->other->WakeUp();
    for (PhysicsFixture2D* fixture = fixtures; fixture; fixture = fixture->next)
    {
        if (active)
            fixture->CreateProxies(world.GetBroadPhase(), transform);
        else
            fixture->DestroyProxies(world.GetBroadPhase());
    }
}

void PhysicsBody2D::SetBullet(bool isBullet)
{
    if (isBullet == bool(flags & kBullet) || IsWorldLocked())
        return;
    SetFlag(kBullet, isBullet);
    world.GetContactManager().UpdateLists(*this);
}

void PhysicsBody2D::SetFixedRotation(bool isFixed)
{
    if (isFixed == bool(flags & kFixedRotation))
        return;
    SetFlag(kFixedRotation, isFixed);
    angularVelocity = 0;
    ResetMassData();
    if (!isFixed)
        WakeUp();
}

void PhysicsBody2D::SetFrozenAxis(Flags flag, int axis, bool isFrozen)
{
    if (isFrozen == bool(flags & flag))
        return;
    SetFlag(flag, isFrozen);
    linearFactors[axis] = isFrozen ? 0 : 1;
    if (isFrozen)
        linearVelocity[axis] = 0;
    else
        WakeUp();
}

void PhysicsBody2D::SetFreezePositionX(bool isFrozen)
{
    SetFrozenAxis(kFreezePositionX, 0, isFrozen);
}

void PhysicsBody2D::SetFreezePositionY(bool isFrozen)
{
    SetFrozenAxis(kFreezePositionY, 1, isFrozen);
}

bool PhysicsBody2D::ShouldCollide(const PhysicsBody2D& other) const
{
    if (IsStatic() && other.IsStatic())
        return false;
    for (const JointEdge2D* edge = joints; edge; edge = edge->next)
        if (edge->other == &other && !edge->joint->collideConnected)
            return false;
    return true;
}
