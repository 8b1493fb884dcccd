#include "Modules/Physics2D/Solver/Island2D.h"

#include "Modules/Physics2D/Solver/StepBlocks2D.h"

#include <algorithm>
#include <cmath>

Island2D::Island2D(const IslandMemory2D& memory, PhysicsWorld2D& world, const TimeStep2D& step)
    : m_World(&world)
    , m_Data{step, memory.positions.data(), memory.velocities.data()}
    , m_Bodies(memory.bodies.data())
    , m_ContactSolver{memory.contacts.data(), memory.positionConstraints.data(), memory.velocityConstraints.data()}
    , m_Joints(memory.joints.data())
{
}

void Island2D::Clear()
{
    m_BodyCount = m_ContactSolver.count = m_JointCount = 0;
}

void Island2D::BeginNext()
{
    m_Bodies += m_BodyCount;
    m_Data.positions += m_BodyCount;
    m_Data.velocities += m_BodyCount;
    m_ContactSolver.contacts += m_ContactSolver.count;
    m_ContactSolver.positionConstraints += m_ContactSolver.count;
    m_ContactSolver.velocityConstraints += m_ContactSolver.count;
    m_Joints += m_JointCount;
    Clear();
}

void Island2D::Add(PhysicsBody2D& body)
{
    body.islandIndex = m_BodyCount;
    m_Bodies[m_BodyCount++] = &body;
}

void Island2D::CacheIndices()
{
    for (int32_t i = 0; i < m_ContactSolver.count; ++i)
    {
        PhysicsContact2D& contact = *m_ContactSolver.contacts[i];
        contact.islandIndexA = contact.GetBodyA().islandIndex;
        contact.islandIndexB = contact.GetBodyB().islandIndex;
    }
    for (int32_t i = 0; i < m_JointCount; ++i)
        m_Joints[i]->PrepareIsland();
    for (int32_t i = 0; i < m_BodyCount; ++i)
        m_Bodies[i]->islandIndex = -1;
}

template <class Function>
void Island2D::ForEachBody(const Function& function)
{
    ForEachBlock2D(size_t(m_BodyCount), g_SolverSettings2D.jobOptions.m_IslandSolverBodiesPerJob,
                   [&](size_t first, size_t end)
                   {
                       for (size_t i = first; i < end; ++i)
                           function(int32_t(i));
                   });
}

void Island2D::Solve()
{
    ForEachBody([&](int32_t i) { IntegrateVelocity(i); });
    PrepareContacts();
    SolveVelocities();
    for (int32_t i = 0; i < m_BodyCount; ++i)
        IntegratePosition(i);
    SolvePositions();
    ForEachBody([&](int32_t i) { MoveBody(i); });
}

void Island2D::IntegrateVelocity(int32_t index)
{
    const float h = m_Data.step.dt;
    PhysicsBody2D& body = *m_Bodies[index];
    Vector2f v = body.linearVelocity;
    float w = body.angularVelocity;
    if (!body.IsStatic()) // static ones may bound islands that other jobs solve
    {
        body.sweep.c0 = body.sweep.c;
        body.sweep.a0 = body.sweep.a;
    }
    if (body.IsDynamic())
    {
        v += h * (body.inverseMass * body.force + body.gravityScale * m_World->gravity);
        w += h * body.inverseInertia * body.torque;
        v *= 1 / (1 + h * body.linearDamping);
        w *= 1 / (1 + h * body.angularDamping);
    }
    // Or one such body would take all that touch it along.
    if (!std::isfinite(SqrMagnitude(v)))
        v = Vector2f::kZero;
    if (!std::isfinite(w * w))
        w = 0;
    m_Data.positions[index] = {body.sweep.c, body.sweep.a, body.transform.rotation};
    m_Data.velocities[index] = {Scale(v, body.linearFactors), w};
}

void Island2D::PrepareContacts()
{
    ForEachBlock2D(size_t(m_ContactSolver.count), g_SolverSettings2D.jobOptions.m_IslandSolverContactsPerJob,
                   [&](size_t first, size_t end)
                   {
                       m_ContactSolver.InitializePositions(first, end);
                       m_ContactSolver.InitializeVelocities(m_Data, first, end);
                   });
}

void Island2D::SolveVelocities()
{
    if (m_Data.step.warmStarting)
        m_ContactSolver.WarmStart(m_Data);
    for (int32_t i = 0; i < m_JointCount; ++i)
        m_Joints[i]->TellTension(m_Data);
    for (int32_t i = 0; i < m_JointCount; ++i)
    {
        m_Joints[i]->LimitTurnsUnderTension(m_Data);
        m_Joints[i]->InitializeVelocityConstraints(m_Data);
        m_Joints[i]->solvedDt = m_Data.step.dt;
    }
    for (int32_t iteration = 0; iteration < m_Data.step.velocityIterations; ++iteration)
    {
        for (int32_t i = 0; i < m_JointCount; ++i)
            m_Joints[i]->SolveVelocityConstraints(m_Data);
        m_ContactSolver.SolveVelocities(m_Data);
    }
    m_ContactSolver.StoreImpulses();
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

void Island2D::IntegratePosition(int32_t index)
{
    const float h = m_Data.step.dt;
    SolverPosition2D& position = m_Data.positions[index];
    SolverVelocity2D& velocity = m_Data.velocities[index];
    LimitVelocity(velocity, h);
    position.c += h * Scale(velocity.v, m_Bodies[index]->linearFactors);
    position.SetAngle(position.a + h * velocity.w);
}

void Island2D::SolvePositions()
{
    m_IsPositionSolved = false;
    for (int32_t iteration = 0; iteration < m_Data.step.positionIterations && !m_IsPositionSolved; ++iteration)
    {
        m_IsPositionSolved = m_ContactSolver.SolvePositions(m_Data);
        for (int32_t i = 0; i < m_JointCount; ++i)
            m_IsPositionSolved &= m_Joints[i]->SolvePositionConstraints(m_Data);
    }
}

/// Keeps a body in its place. Its contacts forget what they have pushed.
static void StayInPlace(PhysicsBody2D& body)
{
    body.sweep.c0 = body.sweep.c;
    body.sweep.a0 = body.sweep.a;
    body.linearVelocity = Vector2f::kZero;
    body.angularVelocity = 0;
    for (const ContactEdge2D* edge = body.contacts; edge; edge = edge->next)
        for (ManifoldPoint2D& point : edge->contact->manifold.points)
            point.normalImpulse = point.tangentImpulse = 0;
}

static void WritePose(PhysicsBody2D& body, SolverPosition2D& position, const SolverVelocity2D& velocity)
{
    position.Settle();
    // It may touch something with bad numbers.
    if (!std::isfinite(position.c.x + position.c.y + position.a + velocity.v.x + velocity.v.y + velocity.w))
        return StayInPlace(body);
    body.sweep.c = position.c;
    body.sweep.a = position.a;
    body.linearVelocity = velocity.v;
    body.angularVelocity = velocity.w;
    body.transform = position.GetTransform(body.sweep.localCenter);
}

void Island2D::MoveBody(int32_t index)
{
    PhysicsBody2D& body = *m_Bodies[index];
    if (body.IsStatic())
        return;
    WritePose(body, m_Data.positions[index], m_Data.velocities[index]);
    const float linearTolerance = g_SolverSettings2D.linearSleepTolerance;
    const float angularTolerance = g_SolverSettings2D.angularSleepTolerance;
    const bool isCalm = (body.flags & PhysicsBody2D::kAutoSleep) &&
                        body.angularVelocity * body.angularVelocity <= angularTolerance * angularTolerance &&
                        SqrMagnitude(body.linearVelocity) <= linearTolerance * linearTolerance;
    if (m_World->allowSleep)
        body.sleepTime = isCalm ? body.sleepTime + m_Data.step.dt : 0;
}

/// Whoever fell asleep alone would be woken by the others at once.
bool Island2D::IsAtRest() const
{
    return m_World->allowSleep && m_IsPositionSolved &&
           std::all_of(m_Bodies, m_Bodies + m_BodyCount,
                       [](const PhysicsBody2D* body)
                       { return body->IsStatic() || body->sleepTime >= g_SolverSettings2D.timeToSleep; });
}

void Island2D::TellImpulses() const
{
    if (ContactListener2D* listener = m_World->GetContactManager().listener)
        for (int32_t i = 0; i < m_ContactSolver.count; ++i)
            listener->PostSolve(*m_ContactSolver.contacts[i], m_ContactSolver.GetImpulse(i));
}

void Island2D::Finish()
{
    const bool fallAsleep = IsAtRest();
    TellImpulses();
    for (int32_t i = 0; fallAsleep && i < m_BodyCount; ++i)
        m_Bodies[i]->PutToSleep();
}

void Island2D::SolveTOI(const TimeStep2D& subStep)
{
    m_Data.step = subStep;
    for (int32_t i = 0; i < m_BodyCount; ++i)
    {
        const PhysicsBody2D& body = *m_Bodies[i];
        m_Data.positions[i] = {body.sweep.c, body.sweep.a, body.transform.rotation};
        m_Data.velocities[i] = {Scale(body.linearVelocity, body.linearFactors), body.angularVelocity};
    }
    m_ContactSolver.InitializePositions(0, m_ContactSolver.count);
    for (int32_t iteration = 0; iteration < subStep.positionIterations; ++iteration)
        if (m_ContactSolver.SolveTOIPositions(m_Data))
            break;
    // From here the rest of the step begins.
    for (const int32_t i : {0, 1})
    {
        m_Bodies[i]->sweep.c0 = m_Data.positions[i].c;
        m_Bodies[i]->sweep.a0 = m_Data.positions[i].a;
    }

    // The impulses of the whole step stay as they are, for the next one.
    m_ContactSolver.InitializeVelocities(m_Data, 0, m_ContactSolver.count);
    for (int32_t iteration = 0; iteration < subStep.velocityIterations; ++iteration)
        m_ContactSolver.SolveVelocities(m_Data);
    ForEachBody([&](int32_t i) { IntegrateTOIPosition(i); });
    TellImpulses();
}

void Island2D::IntegrateTOIPosition(int32_t index)
{
    const float h = m_Data.step.dt;
    SolverPosition2D& position = m_Data.positions[index];
    SolverVelocity2D& velocity = m_Data.velocities[index];
    LimitVelocity(velocity, h);
    position.c += h * velocity.v;
    position.SetAngle(position.a + h * velocity.w);
    WritePose(*m_Bodies[index], position, velocity);
}
