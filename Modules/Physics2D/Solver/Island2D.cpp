#include "Modules/Physics2D/Solver/Island2D.h"

#include "Modules/Physics2D/Solver/Constraints/ContactSolver2D.h"
#include "Modules/Physics2D/Solver/SolverSettings2D.h"

#include <algorithm>

Island2D::Island2D(PhysicsWorld2D& world, int32_t bodyCapacity, int32_t contactCapacity, int32_t jointCapacity)
    : m_World(world)
    , m_BodyCapacity(bodyCapacity)
    , m_ContactCapacity(contactCapacity)
    , m_Bodies(world.GetStackAllocator(), bodyCapacity)
    , m_Contacts(world.GetStackAllocator(), contactCapacity)
    , m_Joints(world.GetStackAllocator(), jointCapacity)
    , m_Velocities(world.GetStackAllocator(), bodyCapacity)
    , m_Positions(world.GetStackAllocator(), bodyCapacity)
{
}

void Island2D::Add(PhysicsBody2D& body)
{
    body.islandIndex = m_BodyCount;
    m_Bodies[m_BodyCount++] = &body;
}

void Island2D::CacheIndices()
{
    for (int32_t i = 0; i < m_ContactCount; ++i)
    {
        m_Contacts[i]->islandIndexA = m_Contacts[i]->GetBodyA().islandIndex;
        m_Contacts[i]->islandIndexB = m_Contacts[i]->GetBodyB().islandIndex;
    }
    for (int32_t i = 0; i < m_JointCount; ++i)
        m_Joints[i]->PrepareIsland();
    for (int32_t i = 0; i < m_BodyCount; ++i)
        m_Bodies[i]->islandIndex = -1;
}

void Island2D::IntegrateVelocities(float h, const Vector2f& gravity)
{
    for (int32_t i = 0; i < m_BodyCount; ++i)
    {
        PhysicsBody2D& body = *m_Bodies[i];
        body.sweep.c0 = body.sweep.c;
        body.sweep.a0 = body.sweep.a;
        Vector2f v = body.linearVelocity;
        float w = body.angularVelocity;
        if (body.IsDynamic())
        {
            v += h * (body.inverseMass * body.force + body.gravityScale * gravity);
            w += h * body.inverseInertia * body.torque;
            v *= 1 / (1 + h * body.linearDamping);
            w *= 1 / (1 + h * body.angularDamping);
        }
        m_Positions[i] = {body.sweep.c, body.sweep.a, body.transform.rotation};
        m_Velocities[i] = {Scale(v, body.linearFactors), w};
    }
}

/// Bodies that are too fast are slowed down.
static void LimitVelocity(SolverVelocity2D& velocity, float h)
{
    const SolverSettings2D& settings = g_SolverSettings2D;
    const float translationSquared = SqrMagnitude(h * velocity.v);
    if (translationSquared > settings.maxTranslationSpeedSquared)
        velocity.v *= settings.maxTranslationSpeed / __builtin_sqrtf(translationSquared);
    const float rotation = h * velocity.w;
    if (rotation * rotation > settings.maxRotationSpeedSquared)
        velocity.w *= settings.maxRotationSpeed / __builtin_fabsf(rotation);
}

void Island2D::IntegratePositions(float h)
{
    for (int32_t i = 0; i < m_BodyCount; ++i)
    {
        SolverPosition2D& position = m_Positions[i];
        SolverVelocity2D& velocity = m_Velocities[i];
        LimitVelocity(velocity, h);
        position.c += h * Scale(velocity.v, m_Bodies[i]->linearFactors);
        position.SetAngle(position.a + h * velocity.w);
    }
}

static void WritePose(PhysicsBody2D& body, const SolverPosition2D& position, const SolverVelocity2D& velocity)
{
    body.sweep.c = position.c;
    body.sweep.a = position.a;
    body.linearVelocity = velocity.v;
    body.angularVelocity = velocity.w;
    body.transform = position.GetTransform(body.sweep.localCenter);
}

void Island2D::Solve(const TimeStep2D& step, const Vector2f& gravity, bool allowSleep)
{
    IntegrateVelocities(step.dt, gravity);
    const SolverData2D data = {step, m_Positions.data(), m_Velocities.data()};
    ContactSolver2D contactSolver(data, m_Contacts.data(), m_ContactCount, m_World.GetStackAllocator());
    contactSolver.InitializeVelocityConstraints();
    if (step.warmStarting)
        contactSolver.WarmStart();
    for (int32_t i = 0; i < m_JointCount; ++i)
        m_Joints[i]->InitializeVelocityConstraints(data);
    for (int32_t iteration = 0; iteration < step.velocityIterations; ++iteration)
    {
        for (int32_t i = 0; i < m_JointCount; ++i)
            m_Joints[i]->SolveVelocityConstraints(data);
        contactSolver.SolveVelocityConstraints();
    }
    contactSolver.StoreImpulses();

    IntegratePositions(step.dt);
    bool isPositionSolved = false;
    for (int32_t iteration = 0; iteration < step.positionIterations && !isPositionSolved; ++iteration)
    {
        isPositionSolved = contactSolver.SolvePositionConstraints();
        for (int32_t i = 0; i < m_JointCount; ++i)
            isPositionSolved &= m_Joints[i]->SolvePositionConstraints(data);
    }
    for (int32_t i = 0; i < m_BodyCount; ++i)
        if (!m_Bodies[i]->IsStatic())
            WritePose(*m_Bodies[i], m_Positions[i], m_Velocities[i]);

    if (ContactListener2D* listener = m_World.GetContactManager().listener)
        for (int32_t i = 0; i < m_ContactCount; ++i)
            listener->PostSolve(*m_Contacts[i], contactSolver.GetImpulse(i));
    if (allowSleep)
        SleepIfCalm(step.dt, isPositionSolved);
}

void Island2D::SleepIfCalm(float h, bool isPositionSolved)
{
    const SolverSettings2D& settings = g_SolverSettings2D;
    const float linearToleranceSquared = settings.linearSleepTolerance * settings.linearSleepTolerance;
    const float angularToleranceSquared = settings.angularSleepTolerance * settings.angularSleepTolerance;
    float shortestSleepTime = __FLT_MAX__;
    for (int32_t i = 0; i < m_BodyCount; ++i)
    {
        PhysicsBody2D& body = *m_Bodies[i];
        if (body.IsStatic())
            continue;
        const bool isCalm = (body.flags & PhysicsBody2D::kAutoSleep) &&
                            body.angularVelocity * body.angularVelocity <= angularToleranceSquared &&
                            SqrMagnitude(body.linearVelocity) <= linearToleranceSquared;
        body.sleepTime = isCalm ? body.sleepTime + h : 0;
        shortestSleepTime = std::min(shortestSleepTime, body.sleepTime);
    }
    if (isPositionSolved && shortestSleepTime >= settings.timeToSleep)
        for (int32_t i = 0; i < m_BodyCount; ++i)
            m_Bodies[i]->PutToSleep();
}

void Island2D::SolveTOI(const TimeStep2D& subStep, int32_t toiIndexA, int32_t toiIndexB)
{
    for (int32_t i = 0; i < m_BodyCount; ++i)
    {
        const PhysicsBody2D& body = *m_Bodies[i];
        m_Positions[i] = {body.sweep.c, body.sweep.a, body.transform.rotation};
        m_Velocities[i] = {body.linearVelocity, body.angularVelocity};
    }
    const SolverData2D data = {subStep, m_Positions.data(), m_Velocities.data()};
    ContactSolver2D contactSolver(data, m_Contacts.data(), m_ContactCount, m_World.GetStackAllocator());
    for (int32_t iteration = 0; iteration < subStep.positionIterations; ++iteration)
        if (contactSolver.SolveTOIPositionConstraints(toiIndexA, toiIndexB))
            break;
    // From here the rest of the step begins.
    for (const int32_t i : {toiIndexA, toiIndexB})
    {
        m_Bodies[i]->sweep.c0 = m_Positions[i].c;
        m_Bodies[i]->sweep.a0 = m_Positions[i].a;
    }

    // The impulses of the whole step stay as they are, for the next one.
    contactSolver.InitializeVelocityConstraints();
    for (int32_t iteration = 0; iteration < subStep.velocityIterations; ++iteration)
        contactSolver.SolveVelocityConstraints();
    IntegrateTOIPositions(subStep.dt);
    if (ContactListener2D* listener = m_World.GetContactManager().listener)
        for (int32_t i = 0; i < m_ContactCount; ++i)
            listener->PostSolve(*m_Contacts[i], contactSolver.GetImpulse(i));
}

void Island2D::IntegrateTOIPositions(float h)
{
    for (int32_t i = 0; i < m_BodyCount; ++i)
    {
        SolverPosition2D& position = m_Positions[i];
        SolverVelocity2D& velocity = m_Velocities[i];
        LimitVelocity(velocity, h);
        position.c += h * velocity.v;
        position.SetAngle(position.a + h * velocity.w);
        WritePose(*m_Bodies[i], position, velocity);
    }
}
