#include "Modules/Physics2D/Solver/PhysicsWorld2D.h"

#include "Modules/Physics2D/Solver/Island2D.h"
#include "Modules/Physics2D/Solver/StepBlocks2D.h"

#include <algorithm>

PhysicsWorld2D::PhysicsWorld2D(const Vector2f& worldGravity)
    : gravity(worldGravity)
    , m_BlockAllocator(kMemPhysics2D)
    , m_ContactManager(m_BlockAllocator)
    , m_MovingBodies(kMemPhysics2D)
    , m_StaticBodies(kMemPhysics2D)
{
    m_MovingBodies.reserve(1024);
    m_StaticBodies.reserve(16);
}

PhysicsWorld2D::~PhysicsWorld2D()
{
    // Chains hold memory of their own; all else goes with the allocator.
    for (PhysicsBody2D* body = m_Bodies; body; body = body->next)
        for (PhysicsFixture2D* fixture = body->fixtures; fixture; fixture = fixture->next)
            ReleaseShape(*fixture);
}

dynamic_array<PhysicsBody2D*>& PhysicsWorld2D::GetList(PhysicsBodyType2D type)
{
    return type == PhysicsBodyType2D::kStatic ? m_StaticBodies : m_MovingBodies;
}

void PhysicsWorld2D::AddToList(PhysicsBody2D& body, PhysicsBodyType2D type)
{
    auto& list = GetList(type);
    body.worldIndex = int32_t(list.size());
    list.push_back(&body);
}

void PhysicsWorld2D::RemoveFromList(PhysicsBody2D& body)
{
    auto& list = GetList(body.type);
    list.back()->worldIndex = body.worldIndex;
    list.erase_swap_back(&list[body.worldIndex]);
}

void PhysicsWorld2D::MoveToOtherList(PhysicsBody2D& body, PhysicsBodyType2D newType)
{
    RemoveFromList(body);
    AddToList(body, newType);
}

PhysicsBody2D* PhysicsWorld2D::CreateBody(const BodyDef2D& definition)
{
    if (m_IsLocked)
        return nullptr;
    PhysicsBody2D* body = m_BlockAllocator.New<PhysicsBody2D>(definition, *this);
    body->next = m_Bodies;
    if (m_Bodies)
        m_Bodies->previous = body;
    m_Bodies = body;
    AddToList(*body, body->type);
    return body;
}

void PhysicsWorld2D::DestroyBody(PhysicsBody2D* body)
{
    if (m_IsLocked)
        return;
    while (body->joints)
        DestroyJoint(body->joints->joint);
    m_ContactManager.DestroyBodyContacts(*body);
    while (PhysicsFixture2D* fixture = body->fixtures)
    {
        body->fixtures = fixture->next;
        fixture->DestroyProxies(m_ContactManager.broadPhase);
        FreeFixture(fixture);
    }
    (body->previous ? body->previous->next : m_Bodies) = body->next;
    if (body->next)
        body->next->previous = body->previous;
    RemoveFromList(*body);
    m_BlockAllocator.Delete(body);
}

void PhysicsWorld2D::ReleaseShape(PhysicsFixture2D& fixture)
{
    m_BlockAllocator.Free(fixture.proxies, fixture.shape->GetChildCount() * sizeof(FixtureProxy2D));
    Shape2D::Destroy(fixture.shape, m_BlockAllocator);
}

void PhysicsWorld2D::FreeFixture(PhysicsFixture2D* fixture)
{
    ReleaseShape(*fixture);
    m_BlockAllocator.Delete(fixture);
}

static void Link(JointEdge2D& edge, PhysicsJoint2D& joint, PhysicsBody2D& body, PhysicsBody2D& other)
{
    edge = {&other, &joint, nullptr, body.joints};
    if (body.joints)
        body.joints->previous = &edge;
    body.joints = &edge;
}

static void Unlink(JointEdge2D& edge, PhysicsBody2D& body)
{
    (edge.previous ? edge.previous->next : body.joints) = edge.next;
    if (edge.next)
        edge.next->previous = edge.previous;
}

PhysicsJoint2D* PhysicsWorld2D::CreateJoint(const JointDef2D& definition)
{
    if (m_IsLocked)
        return nullptr;
    PhysicsJoint2D* joint = PhysicsJoint2D::Create(definition, m_BlockAllocator);
    if (!joint)
        return nullptr;
    joint->next = m_Joints;
    if (m_Joints)
        m_Joints->previous = joint;
    m_Joints = joint;
    ++m_JointCount;
    Link(joint->edgeA, *joint, joint->bodyA, joint->bodyB);
    Link(joint->edgeB, *joint, joint->bodyB, joint->bodyA);
    if (!joint->collideConnected)
        m_ContactManager.RefilterContactsBetween(joint->bodyA, joint->bodyB);
    return joint;
}

void PhysicsWorld2D::DestroyJoint(PhysicsJoint2D* joint)
{
    if (m_IsLocked)
        return;
    (joint->previous ? joint->previous->next : m_Joints) = joint->next;
    if (joint->next)
        joint->next->previous = joint->previous;
    --m_JointCount;
    PhysicsBody2D& bodyA = joint->bodyA;
    PhysicsBody2D& bodyB = joint->bodyB;
    const bool didCollide = joint->collideConnected;
    bodyA.WakeUp();
    bodyB.WakeUp();
    Unlink(joint->edgeA, bodyA);
    Unlink(joint->edgeB, bodyB);
    PhysicsJoint2D::Destroy(joint, m_BlockAllocator);
    if (didCollide)
        return;
    // Where they overlap already, they touch from now on.
    const PhysicsBody2D& simpler = bodyA.fixtureCount < bodyB.fixtureCount ? bodyA : bodyB;
    for (const PhysicsFixture2D* fixture = simpler.fixtures; fixture; fixture = fixture->next)
        m_ContactManager.TouchProxies(*fixture);
    RequestNewContacts();
}

void PhysicsWorld2D::Step(float dt, int32_t velocityIterations, int32_t positionIterations)
{
    if (m_HasNewFixture)
    {
        m_ContactManager.FindNewContacts();
        m_HasNewFixture = false;
    }
    m_IsLocked = true;
    TimeStep2D step;
    step.dt = dt;
    step.inverseDt = dt > 0 ? 1 / dt : 0;
    step.dtRatio = m_PreviousInverseDt * dt;
    step.velocityIterations = velocityIterations;
    step.positionIterations = positionIterations;
    step.warmStarting = warmStarting;

    m_ContactManager.Collide();
    if (dt > 0)
    {
        SolveDiscrete(*this, step);
        if (continuousPhysics)
            SolveContinuous(*this, step);
        m_PreviousInverseDt = step.inverseDt;
    }
    ClearForces();
    UpdateTriggerContacts();
    m_IsLocked = false;
}

void PhysicsWorld2D::ClearForces()
{
    ForEachBlock2D(m_MovingBodies.size(), g_SolverSettings2D.jobOptions.m_ClearBodyForcesPerJob,
                   [this](size_t first, size_t end)
                   {
                       for (size_t i = first; i < end; ++i)
                       {
                           m_MovingBodies[i]->force = m_MovingBodies[i]->lift = Vector2f::kZero;
                           m_MovingBodies[i]->torque = 0;
                       }
                   });
}

void PhysicsWorld2D::SynchronizeFixtures(PhysicsBody2D* const* bodies, size_t count, int32_t bodiesPerJob)
{
    struct MovedProxy
    {
        const FixtureProxy2D* proxy;
        Vector2f way;
    };
    const PhysicsJobOptions2D& options = g_SolverSettings2D.jobOptions;
    BroadPhase2D& broadPhase = GetBroadPhase();
    BlockFindings2D<MovedProxy> outside; // children that have left their boxes in the broad phase
    const auto findIn = [&](const PhysicsBody2D& body, dynamic_array<MovedProxy>& found)
    {
        const Transform2D start = body.GetStartTransform();
        for (PhysicsFixture2D* fixture = body.fixtures; fixture; fixture = fixture->next)
        {
            fixture->UpdateProxies(start, body.transform);
            for (int32_t i = 0; i < fixture->proxyCount; ++i)
                if (!broadPhase.GetFatAABB(fixture->proxies[i].proxyId).Contains(fixture->proxies[i].aabb))
                    found.push_back({&fixture->proxies[i], body.transform.position - start.position});
        }
    };
    outside.Find(count, bodiesPerJob,
                 [&](size_t first, size_t end, dynamic_array<MovedProxy>& found)
                 {
                     for (size_t i = first; i < end; ++i)
                         if (bodies[i]->flags & PhysicsBody2D::kIsland)
                             findIn(*bodies[i], found);
                 });
    if (options.useMultithreading && options.useConsistencySorting)
    {
        dynamic_array<MovedProxy>& all = outside.Combine();
        std::sort(all.begin(), all.end(),
                  [](const MovedProxy& a, const MovedProxy& b) { return a.proxy->proxyId < b.proxy->proxyId; });
    }
    outside.ForEach([&](const MovedProxy& moved)
                    { broadPhase.MoveProxy(moved.proxy->proxyId, moved.proxy->aabb, moved.way); });
}

/// Updates the contacts of triggers, which then tell of where the bodies are now.
void PhysicsWorld2D::UpdateTriggerContacts()
{
    if (m_ContactManager.sensorContactCount == 0)
        return;
    const auto isToUpdate = [](const PhysicsContact2D& contact)
    { return contact.hasSensor && contact.HasFlags(PhysicsContact2D::kEnabled) && contact.IsAnyBodyMoving(); };
    for (const auto* list : {&m_ContactManager.normalContacts, &m_ContactManager.continuousContacts})
    {
        BlockFindings2D<PhysicsContact2D*> triggers;
        triggers.Find(list->size(), g_SolverSettings2D.jobOptions.m_UpdateTriggerContactsPerJob,
                      [&](size_t first, size_t end, dynamic_array<PhysicsContact2D*>& found)
                      {
                          for (size_t i = first; i < end; ++i)
                              if (isToUpdate(*(*list)[i]))
                                  found.push_back((*list)[i]);
                      });
        triggers.ForEach([&](PhysicsContact2D* contact) { contact->Update(m_ContactManager.listener); });
    }
}
