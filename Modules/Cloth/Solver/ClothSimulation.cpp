#include "Modules/Cloth/Solver/ClothSimulation.h"

#include "Modules/Cloth/Solver/FourParticles.h"
#include "Runtime/Math/Matrix3x3f.h"
#include "Runtime/Math/QuaternionMath.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>

namespace
{
constexpr float kSmallest = 1e-20F;

float SquareLength(Float4 v)
{
    const Float4 squares = v * v;
    return squares[0] + squares[1] + squares[2];
}

/// The position changes, the last lane stays.
void SetPosition(Float4& particle, Float4 position)
{
    position[3] = particle[3];
    particle = position;
}

bool AreSame(const dynamic_array<Float4>& a, const dynamic_array<Float4>& b)
{
    return a.size() == b.size() && memcmp(a.data(), b.data(), a.size() * sizeof(Float4)) == 0;
}

/// The columns of a matrix, which is applied to positions.
struct Columns
{
    explicit Columns(const Matrix3x3f& matrix)
        : x(ToFloat4(matrix.GetColumn(0))), y(ToFloat4(matrix.GetColumn(1))), z(ToFloat4(matrix.GetColumn(2)))
    {
    }
    Float4 operator*(Float4 v) const { return x * v[0] + y * v[1] + z * v[2]; }

    Float4 x, y, z;
};

/// (rotation - identity) * scale
Columns GetChange(const Quaternionf& rotation, float scale)
{
    Matrix3x3f matrix;
    QuaternionToMatrix(rotation, matrix);
    for (int i = 0; i < 9; ++i)
        matrix.m_Data[i] = (matrix.m_Data[i] - Matrix3x3f::identity.m_Data[i]) * scale;
    return Columns(matrix);
}
} // namespace

// --- What it is made of ---

ClothSimulation::ClothSimulation(const dynamic_array<Float4>& particles, const dynamic_array<uint32_t>& triangles)
    : m_ParticleCount(uint32_t(particles.size()))
    , m_Fabric(particles, triangles)
    , m_MeshPlaces(particles, kMemPhysics)
    , m_Particles(particles, kMemPhysics)
{
    for (const Float4 particle : particles)
        m_InverseMasses.push_back(particle[3]);
    m_Particles.push_back(Splat(0));
    m_Previous = m_Particles;
}

void ClothSimulation::SetSettings(const ClothSettings& settings)
{
    m_Settings = settings;
    m_HasNewSettings = true;
}

void ClothSimulation::SetGravity(const Vector3f& gravity)
{
    m_HasNewSettings |= gravity != m_Gravity;
    m_Gravity = gravity;
}

void ClothSimulation::SetAcceleration(const Vector3f& acceleration)
{
    m_HasNewSettings |= acceleration != m_Acceleration;
    m_Acceleration = acceleration;
}

void ClothSimulation::SetSpheres(std::span<const Float4> spheres, bool haveMoved)
{
    m_Spheres.assign(spheres.data(), spheres.data() + spheres.size());
    if (haveMoved)
        return;
    m_PreviousSpheres = m_Spheres;
    m_HasNewSettings = true;
}

void ClothSimulation::SetCapsules(std::span<const SpherePair> capsules)
{
    const bool areSame = std::equal(capsules.begin(), capsules.end(), m_Capsules.begin(), m_Capsules.end());
    m_HasNewSettings |= !areSame;
    m_Capsules.assign(capsules.data(), capsules.data() + capsules.size());
}

void ClothSimulation::SetVirtualParticles(std::span<const ClothVirtualParticle> particles)
{
    m_VirtualParticles.clear();
    for (const ClothVirtualParticle& particle : particles)
        if (std::all_of(particle.corners, particle.corners + 3, [&](uint32_t i) { return i < m_ParticleCount; }) &&
            SqrMagnitude(particle.weights) > 0)
            m_VirtualParticles.push_back(particle);
    m_HasNewSettings = true;
}

void ClothSimulation::SetCollidingParticles(std::span<const uint32_t> particles)
{
    m_CollidingParticles.clear();
    for (const uint32_t particle : particles)
        if (particle < m_ParticleCount)
            m_CollidingParticles.push_back(particle);
    m_HasNewSettings = true;
}

void ClothSimulation::MoveFrame(const Vector3f& position, const Quaternionf& rotation)
{
    m_To = {position, rotation};
}

void ClothSimulation::TeleportFrame(const Vector3f& position, const Quaternionf& rotation)
{
    // It stands still first, and then moves on for less than a whole simulation when that ends with a fixed step.
    constexpr int kTimesUntilSpeedIsKnown = 3;
    m_From = m_To = m_Frame = {position, rotation};
    m_TimesUntilSpeedIsKnown = kTimesUntilSpeedIsKnown;
}

void ClothSimulation::PlaceParticles(std::span<const Float4> positions)
{
    for (uint32_t i = 0; i < m_ParticleCount; ++i)
    {
        SetPosition(m_Particles[i], positions[i]);
        m_Previous[i] = m_Particles[i];
    }
    Settle();
    m_HasNewSettings = true;
}

std::span<Float4> ClothSimulation::Constraints::Edit(uint32_t count)
{
    m_To.resize_uninitialized(count);
    return {m_To.data(), count};
}

void ClothSimulation::Constraints::Clear()
{
    m_From.clear();
    m_To.clear();
}

Float4 ClothSimulation::Constraints::GetAt(size_t particle, float progress) const
{
    const Float4 to = m_To[particle];
    return m_From.empty() ? to : m_From[particle] + (to - m_From[particle]) * progress;
}

bool ClothSimulation::Constraints::HaveChanged() const
{
    return !AreSame(m_From, m_To);
}

// --- Steps ---

void ClothSimulation::Simulate(float time)
{
    constexpr float kTimeToSleep = 0.5F;
    constexpr float kMostSteps = 1000;
    m_IsSpeedKnown = m_TimesUntilSpeedIsKnown == 0;
    m_TimesUntilSpeedIsKnown -= !m_IsSpeedKnown;
    if (IsDisturbed())
        m_RestTime = 0;
    if (m_RestTime >= kTimeToSleep)
        return;
    const int count = int(std::min(std::max(1.0F, std::round(time * m_Settings.solverFrequency)), kMostSteps));
    m_Step = time / float(count);
    dynamic_array<Float4> before(kMemTempAlloc);
    for (int i = 0; i < count; ++i)
    {
        before = m_Particles;
        Step(i, count, before);
    }
    Settle();
    m_RestTime = GetLongestWay(before) < m_Settings.sleepThreshold * m_Step ? m_RestTime + time : 0;
}

bool ClothSimulation::IsDisturbed() const
{
    return m_HasNewSettings || m_From != m_To || motion.HaveChanged() || separation.HaveChanged() ||
           !AreSame(m_PreviousSpheres, m_Spheres);
}

/// Ends all movement: the particles are where they were going.
void ClothSimulation::Settle()
{
    m_From = m_To;
    m_PreviousSpheres = m_Spheres;
    motion.m_From = motion.m_To;
    separation.m_From = separation.m_To;
    m_HasNewSettings = false;
}

/// The longest way that any particle has gone from its place in this list.
float ClothSimulation::GetLongestWay(const dynamic_array<Float4>& before) const
{
    float square = 0;
    for (uint32_t i = 0; i < m_ParticleCount; ++i)
        square = std::max(square, SquareLength(m_Particles[i] - before[i]));
    return std::sqrt(square);
}

float ClothSimulation::GetShare(float value, float time) const
{
    return 1 - std::pow(1 - std::min(value, 1.0F), time * m_Settings.stiffnessFrequency);
}

void ClothSimulation::Step(int step, int count, const dynamic_array<Float4>& before)
{
    m_Begin = float(step) / float(count);
    m_End = float(step + 1) / float(count);
    MoveFreely();
    SolveLinks(m_Fabric.links[kClothStretching], GetShare(m_Settings.stretchingStiffness, m_Step));
    SolveLinks(m_Fabric.links[kClothShearing], 1);
    SolveLinks(m_Fabric.links[kClothBending], GetShare(m_Settings.bendingStiffness, m_Step));
    PullTethers(1);
    for (uint32_t i = 0; !motion.IsEmpty() && i < m_ParticleCount; ++i)
        KeepInside(i);
    KeepOutside();
    Collide(before);
    if (m_Settings.selfCollisionDistance > 0 && m_Settings.selfCollisionStiffness > 0)
        CollideWithItself();
}

/// Each particle goes on as before, and falls. Seen from a frame that speeds up or turns, it strays from its way.
void ClothSimulation::MoveFreely()
{
    const Frame next = m_From == m_To ? m_To
                                      : Frame{Lerp(m_From.position, m_To.position, m_End),
                                              Slerp(m_From.rotation, m_To.rotation, m_End)};
    const float ratio = m_LastStep > 0 ? m_Step / m_LastStep : 1;
    const float keep = ratio * (1 - GetShare(m_Settings.damping, m_Step));

    const bool isTurning = next.rotation != m_Frame.rotation;
    const Quaternionf turn =
        isTurning ? Conjugate(next.rotation) * m_Frame.rotation : Quaternionf::kIdentity; // of what stands still
    const Vector3f velocity = (next.position - m_Frame.position) / m_Step;
    if (!m_IsSpeedKnown)
    {
        m_FrameVelocity = velocity;
        m_FrameTurn = turn;
    }

    const Vector3f pull = m_Gravity + m_Acceleration - (velocity - m_FrameVelocity) * (m_Settings.inertia / m_Step);
    const Float4 fall = ToFloat4(RotateVectorByQuat(Conjugate(next.rotation), pull) * (m_Step * m_Step));
    const bool strays = m_Settings.inertia != 0 && (isTurning || m_FrameTurn != Quaternionf::kIdentity);
    const Columns strayFromHere = GetChange(turn, m_Settings.inertia * (1 + ratio));
    const Columns strayFromBefore = GetChange(turn * m_FrameTurn, -m_Settings.inertia * ratio);

    const bool isLimited = !motion.IsEmpty();
    for (uint32_t i = 0; i < m_ParticleCount; ++i)
    {
        const Float4 here = m_Particles[i], before = m_Previous[i];
        m_Previous[i] = here;
        if (here[3] == 0)
        {
            if (isLimited)
                KeepInside(i); // links find it in its place
            continue;
        }
        Float4 way = (here - before) * keep + fall;
        if (strays)
            way += strayFromHere * here + strayFromBefore * before;
        SetPosition(m_Particles[i], here + way);
    }
    m_LastStep = m_Step;
    m_Frame = next;
    m_FrameVelocity = velocity;
    m_FrameTurn = turn;
}

/// Brings the particles of each link a share of the way to where they are as far apart as they belong.
void ClothSimulation::SolveLinks(const dynamic_array<ClothLinks>& links, float share)
{
    if (share <= 0)
        return;
    for (const ClothLinks& link : links)
    {
        const auto get = [&](uint32_t particle) -> Float4& { return m_Particles.data()[particle]; };
        Float4 &a1 = get(link.first[0]), &b1 = get(link.first[1]), &c1 = get(link.first[2]), &d1 = get(link.first[3]);
        Float4 &a2 = get(link.second[0]), &b2 = get(link.second[1]), &c2 = get(link.second[2]),
               &d2 = get(link.second[3]);
        const Float4 a = a2 - a1, b = b2 - b1, c = c2 - c1, d = d2 - d1;
        const FourParticles way = Transpose(a, b, c, d);
        const Float4 masses = Transpose(a1 + a2, b1 + b2, c1 + c2, d1 + d2).w;
        // This is (length - right length) / length for a length that is nearly right, without a root.
        const Float4 square = Dot(way, way), right = link.length * link.length;
        const Float4 change = (square - right) * (share / 2) / ((square + right) * masses + kSmallest);
        const Float4 ofFirst = change * (masses - way.w), ofSecond = change * (masses + way.w);
        const auto move = [](Float4& first, Float4& second, Float4 way, float shareOfFirst, float shareOfSecond)
        {
            way[3] = 0;
            first += way * shareOfFirst;
            second -= way * shareOfSecond;
        };
        move(a1, a2, a, ofFirst[0], ofSecond[0]);
        move(b1, b2, b, ofFirst[1], ofSecond[1]);
        move(c1, c2, c, ofFirst[2], ofSecond[2]);
        move(d1, d2, d, ofFirst[3], ofSecond[3]);
    }
}

/// Pulls particles back that are farther from where they are tied than so many times the way through the cloth.
void ClothSimulation::PullTethers(float stretch)
{
    if (!m_Settings.useTethers)
        return;
    for (const ClothLinks& tether : m_Fabric.tethers)
    {
        FourParticles free = Gather(m_Particles.data(), tether.first);
        const FourParticles way = Gather(m_Particles.data(), tether.second) - free;
        const Float4 square = Dot(way, way), longest = tether.length * stretch;
        if (!IsAnyNegative(longest * longest - square))
            continue;
        Float4 excess = 1.0F - longest * ReciprocalSquareRoot(square + kSmallest); // of the whole length
        excess = excess > 0.0F ? excess : Splat(0);
        free.x += way.x * excess;
        free.y += way.y * excess;
        free.z += way.z * excess;
        Scatter(m_Particles.data(), tether.first, free);
    }
}

void ClothSimulation::KeepInside(uint32_t particle)
{
    if (motion.m_To.data()[particle][3] == std::numeric_limits<float>::max())
        return; // free
    const Float4 sphere = motion.GetAt(particle, m_End);
    const Float4 way = m_Particles[particle] - sphere;
    const float square = SquareLength(way);
    if (square > sphere[3] * sphere[3])
        SetPosition(m_Particles[particle], sphere + way * (sphere[3] / std::sqrt(square)));
}

void ClothSimulation::KeepOutside()
{
    if (separation.IsEmpty())
        return;
    for (uint32_t i = 0; i < m_ParticleCount; ++i)
    {
        const Float4 sphere = separation.GetAt(i, m_End);
        const Float4 way = m_Particles[i] - sphere;
        const float square = SquareLength(way);
        if (square < sphere[3] * sphere[3] && square > 0 && m_Particles[i][3] > 0)
            SetPosition(m_Particles[i], sphere + way * (sphere[3] / std::sqrt(square)));
    }
}

// --- Collisions ---

/// Spheres that belong to no capsule stand for themselves.
void ClothSimulation::FindCapsules()
{
    m_Obstacles.clear();
    const auto get = [&](uint32_t sphere, float progress)
    { return m_PreviousSpheres[sphere] + (m_Spheres[sphere] - m_PreviousSpheres[sphere]) * progress; };
    const auto add = [&](uint32_t first, uint32_t second)
    {
        m_Obstacles.push_back(
            ClothCapsule({get(first, m_Begin), get(second, m_Begin)}, {get(first, m_End), get(second, m_End)}));
    };
    dynamic_array<bool> isInCapsule(m_Spheres.size(), false, kMemTempAlloc);
    for (const SpherePair& pair : m_Capsules)
    {
        if (pair.first >= m_Spheres.size() || pair.second >= m_Spheres.size())
            continue;
        add(pair.first, pair.second);
        isInCapsule[pair.first] = isInCapsule[pair.second] = true;
    }
    for (uint32_t i = 0; i < m_Spheres.size(); ++i)
        if (!isInCapsule[i])
            add(i, i);
}

/// Calls `push(i, obstacle)` for all of the points that an obstacle may have met.
template <class GetPlace, class Push>
static void ForEachNear(std::span<const ClothCapsule> obstacles, float way, size_t count, GetPlace getPlace, Push push)
{
    for (size_t i = 0; i < count; i += 4)
    {
        const auto get = [&](size_t lane) { return getPlace(std::min(i + lane, count - 1)); };
        const FourParticles places = Transpose(get(0), get(1), get(2), get(3));
        for (const ClothCapsule& obstacle : obstacles)
            for (uint32_t near = obstacle.FindNear(places, Splat(way + obstacle.GetWay())); near; near &= near - 1)
                if (const size_t point = i + size_t(std::countr_zero(near)); point < count)
                    push(point, obstacle);
    }
}

void ClothSimulation::MarkTouching(uint32_t particle)
{
    m_Particles[particle][3] = m_InverseMasses[particle] / (1 + m_Settings.collisionMassScale);
}

void ClothSimulation::Collide(const dynamic_array<Float4>& before)
{
    FindCapsules();
    for (uint32_t i = 0; i < m_ParticleCount; ++i)
        m_Particles[i][3] = m_InverseMasses[i];
    if (m_Obstacles.empty())
        return;
    const std::span<const ClothCapsule> obstacles(m_Obstacles.data(), m_Obstacles.size());
    const bool isContinuous = m_Settings.useContinuousCollision;
    const float way = isContinuous ? GetLongestWay(before) : 0;
    const auto pushOut = [&](const ClothCapsule& obstacle, Float4 previous, Float4 place)
    { return obstacle.PushOut(previous, place, m_Settings.friction, isContinuous); };

    ForEachNear(
        obstacles, way, m_ParticleCount, [&](size_t i) { return m_Particles[i]; },
        [&](size_t i, const ClothCapsule& obstacle)
        {
            const Float4 out = pushOut(obstacle, before[i], m_Particles[i]);
            if (m_InverseMasses[i] == 0 || SquareLength(out) == 0)
                return;
            m_Particles[i] += out;
            MarkTouching(uint32_t(i));
        });

    const auto getPlace = [&](const dynamic_array<Float4>& places, const ClothVirtualParticle& point)
    {
        return places[point.corners[0]] * point.weights.x + places[point.corners[1]] * point.weights.y +
               places[point.corners[2]] * point.weights.z;
    };
    ForEachNear(
        obstacles, way, m_VirtualParticles.size(),
        [&](size_t i) { return getPlace(m_Particles, m_VirtualParticles[i]); },
        [&](size_t i, const ClothCapsule& obstacle)
        {
            const ClothVirtualParticle& point = m_VirtualParticles[i];
            const Float4 out = pushOut(obstacle, getPlace(before, point), getPlace(m_Particles, point));
            if (SquareLength(out) == 0)
                return;
            const Float4 wayOfCorners = out / SqrMagnitude(point.weights);
            for (int corner = 0; corner < 3; ++corner)
            {
                const uint32_t particle = point.corners[corner];
                if (m_InverseMasses[particle] == 0)
                    continue;
                m_Particles[particle] += wayOfCorners * point.weights[corner];
                MarkTouching(particle);
            }
        });

    // Nothing stops an obstacle. Rather than go along with it, a taut cloth lets it through.
    constexpr float kMostStretch = 1.25F;
    PullTethers(kMostStretch);
}

void ClothSimulation::GetCollidingParticles(dynamic_array<Float4>& particles) const
{
    if (m_CollidingParticles.empty())
        return particles.assign(m_Particles.data(), m_Particles.data() + m_ParticleCount);
    particles.clear();
    for (const uint32_t particle : m_CollidingParticles)
        particles.push_back(m_Particles[particle]);
}

void ClothSimulation::MoveCollidingParticles(std::span<const Float4> particles)
{
    for (size_t i = 0; i < particles.size(); ++i)
    {
        const size_t particle = m_CollidingParticles.empty() ? i : m_CollidingParticles[i];
        SetPosition(m_Particles[particle], particles[i]);
    }
}

void ClothSimulation::CollideWithItself()
{
    dynamic_array<Float4> particles(kMemTempAlloc);
    GetCollidingParticles(particles);
    // Neighbours that are woven closer than that would tear the cloth apart.
    const float distance = m_Settings.selfCollisionDistance;
    const auto mayCollide = [&](uint32_t a, uint32_t b)
    {
        if (!m_CollidingParticles.empty())
            a = m_CollidingParticles[a], b = m_CollidingParticles[b];
        return SqrMagnitude(ToVector3f(m_MeshPlaces[a] - m_MeshPlaces[b])) >= distance * distance;
    };
    m_NearPairs.PushApart(particles, distance, m_Settings.selfCollisionStiffness, mayCollide);
    MoveCollidingParticles(particles);
}

Float4 ClothSimulation::ToWorld(Float4 place) const
{
    const Vector3f position = m_Frame.position + RotateVectorByQuat(m_Frame.rotation, ToVector3f(place));
    return Float4{position.x, position.y, position.z, place[3]};
}

Float4 ClothSimulation::FromWorld(Float4 place) const
{
    const Vector3f way = ToVector3f(place) - m_Frame.position;
    const Vector3f position = RotateVectorByQuat(Conjugate(m_Frame.rotation), way);
    return Float4{position.x, position.y, position.z, place[3]};
}
