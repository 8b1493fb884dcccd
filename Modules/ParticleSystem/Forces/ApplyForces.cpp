/*
 * Adds the push and pull of force fields and wind zones to particle velocities, four particles at
 * a time. Update walks the sources that Prepare put into context.forceSources, passes over fields
 * and spherical winds that miss the system's bounds, and runs a kernel over the particles for each
 * source that is left. Velocities stay in simulation space, while a field kernel also takes
 * positions into the field's own space, to find the distance that drives its curves. Each kernel
 * starts from the velocity that the one before it stored, so the order of the sources can change
 * the result.
 */
#include "Modules/ParticleSystem/Forces/ExternalForcesModule.h"
#include "Modules/ParticleSystem/Forces/ParticleForceSource.h"
#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Modules/ParticleSystem/Simulation/ParticleSystemUpdateContext.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/Sphere.h"

#include <algorithm>
#include <cmath>

namespace
{
Float4 GetLargest(Float4 a, Float4 b, Float4 c)
{
    return Max(Max(a, b), c);
}

/// The places of four particles in a field. They are in its own space, turned by as much as each of them wants.
class FieldPlaces
{
public:
    FieldPlaces(const ParticleSystemForceFieldParameters& field, const ParticleBuffer& particles, size_t first,
                const Vector3x4& place)
        : m_Place(place)
    {
        const Vector2f angles = field.rotationRandomness * kFullTurn;
        m_IsTilted = angles.x > 0.000001F || angles.y > 0.000001F;
        if (!m_IsTilted)
            return;
        // The random is centred on 0, so a particle turns by at most half the angle either way
        // when it lies between 0 and 1. With angles.x of 2, a random of 0.75 turns it by 0.5.
        const Float4 aboutX = (GetParticleRandom(particles, first, 0xEEF627AB) - 0.5F) * angles.x;
        const Float4 aboutZ = (GetParticleRandom(particles, first, 0x89375938) - 0.5F) * angles.y;
        m_CosX = FastCosine(aboutX), m_SinX = FastSine(aboutX);
        m_CosZ = FastCosine(aboutZ), m_SinZ = FastSine(aboutZ);
        // Turns about z first, then about x. TurnBack undoes the two in the opposite order, so
        // both must change together.
        const Float4 y = m_SinZ * place.x + m_CosZ * place.y;
        m_Place = {m_CosZ * place.x - m_SinZ * place.y, m_CosX * y - m_SinX * place.z, m_SinX * y + m_CosX * place.z};
    }

    const Vector3x4& Get() const { return m_Place; }
    /// Back to the field as it stands.
    Vector3x4 TurnBack(const Vector3x4& v) const
    {
        if (!m_IsTilted)
            return v;
        const Float4 y = m_CosX * v.y + m_SinX * v.z;
        return {m_CosZ * v.x + m_SinZ * y, m_CosZ * y - m_SinZ * v.x, m_CosX * v.z - m_SinX * v.y};
    }

private:
    Vector3x4 m_Place;
    bool m_IsTilted;
    Float4 m_CosX, m_SinX, m_CosZ, m_SinZ; // only when it is tilted
};

/// Says which velocities are numbers. A script that divides by 0 makes forces that aren't, and these must move nothing.
Int4 IsFinite(const Vector3x4& velocity)
{
    // A comparison with NaN is false, and an infinity is above the limit. Finite components fail
    // as well if their sum overflows, as with 2e38 in both x and y.
    return Abs(velocity.x) + Abs(velocity.y) + Abs(velocity.z) <= __FLT_MAX__;
}

/// Applies one field to the particles of one step.
class FieldKernel
{
public:
    FieldKernel(const ParticleSystemForceFieldParameters& field, const Matrix4x4f& fieldFromSimulation,
                const Matrix4x4f& simulationFromField)
        : m_Field(field)
        , m_ToField(fieldFromSimulation)
        , m_FieldOrigin(fieldFromSimulation.GetPosition())
        , m_FromField(simulationFromField)
    {
    }

    void Apply(ParticleBuffer& particles, size_t first, Float4 multiplier, Float4 steps);

private:
    Float4 GetDistance(const Vector3x4& place) const;
    Int4 IsInside(const Vector3x4& place, Float4 distance) const;
    Vector3x4 SampleVectorField(const Vector3x4& place) const;
    void ApplyDrag(const ParticleBuffer& particles, size_t first, Vector3x4& velocity, Float4 drag, Float4 steps) const;

    // The curves below are initialized from this reference, so it has to be declared before them,
    // and the field must outlive the kernel.
    const ParticleSystemForceFieldParameters& m_Field;
    Matrix3x3f m_ToField;
    Vector3f m_FieldOrigin;
    Matrix3x3f m_FromField;
    MinMaxCurveEvaluator<> m_DirectionX{m_Field.directionX}, m_DirectionY{m_Field.directionY},
        m_DirectionZ{m_Field.directionZ};
    MinMaxCurveEvaluator<> m_Gravity{m_Field.gravity}, m_Drag{m_Field.drag};
    MinMaxCurveEvaluator<> m_RotationSpeed{m_Field.rotationSpeed}, m_RotationAttraction{m_Field.rotationAttraction};
    MinMaxCurveEvaluator<> m_VectorSpeed{m_Field.vectorFieldSpeed}, m_VectorAttraction{m_Field.vectorFieldAttraction};
};

Float4 FieldKernel::GetDistance(const Vector3x4& place) const
{
    // The shape decides what a distance is. The place (3, 4, 0) is 3 from the axis of a cylinder,
    // 4 from the centre of a box and 5 from that of a sphere or hemisphere. For a box, endRange is
    // thus half an edge.
    switch (m_Field.shape)
    {
    case ForceFieldShape::kCylinder:
        return SquareRoot(place.x * place.x + place.z * place.z);
    case ForceFieldShape::kBox:
        return GetLargest(Abs(place.x), Abs(place.y), Abs(place.z));
    default:
        return Magnitude(place);
    }
}

Int4 FieldKernel::IsInside(const Vector3x4& place, Float4 distance) const
{
    const Int4 isInRange = (distance >= m_Field.startRange) & (distance <= m_Field.endRange);
    if (m_Field.shape == ForceFieldShape::kHemisphere)
        return isInRange & (place.y >= 0);
    // The length is centred on the origin of the field. With a length of 4, a y of 1.9 is inside
    // and a y of 2 is not.
    if (m_Field.shape == ForceFieldShape::kCylinder)
        return isInRange & (Abs(place.y) < m_Field.length * 0.5F);
    return isInRange;
}

/// The nearest pixel. The texture spans the whole field.
Vector3x4 FieldKernel::SampleVectorField(const Vector3x4& place) const
{
    const auto& pixels = m_Field.vectorFieldPixels;
    const auto getIndex = [this](float coordinate, uint32_t size)
    {
        // Maps -endRange to 0 and endRange to size. With an endRange of 2 and a size of 8, a
        // coordinate of 1 gives (0.25 + 0.5) * 8 = 6.
        const float index = (coordinate * (0.5F / m_Field.endRange) + 0.5F) * float(size);
        // Lanes outside the field are sampled too, so the index is held within the texture. A
        // coordinate at endRange would give size, one too many, and a NaN fails the test and gives
        // 0.
        return index > 0 ? size_t(std::min(index, float(size - 1))) : 0;
    };
    Vector3x4 found;
    for (int lane = 0; lane < 4; ++lane)
    {
        const size_t x = getIndex(place.x[lane], pixels.width), y = getIndex(place.y[lane], pixels.height);
        const size_t z = getIndex(place.z[lane], pixels.depth);
        const ColorRGBAf& color = pixels.colors[x + pixels.width * (y + pixels.height * z)];
        found.x[lane] = color.r;
        found.y[lane] = color.g;
        found.z[lane] = color.b;
    }
    return found;
}

void FieldKernel::ApplyDrag(const ParticleBuffer& particles, size_t first, Vector3x4& velocity, Float4 drag,
                            Float4 steps) const
{
    // Drag slows the whole motion, but only the particle's own part is stored, so the animated
    // part is added here and taken off again at the end.
    const Vector3x4 animated = Load4(particles.animatedVelocity, first), total = velocity + animated;
    const Float4 speed = Magnitude(total);
    if (m_Field.multiplyDragByParticleSize)
    {
        const ParticleVectors& sizes = particles.GetSizes();
        Float4 radius = Load4(sizes.x, first) * 0.5F;
        if (particles.size3D)
            radius = GetLargest(radius, Load4(sizes.y, first) * 0.5F, Load4(sizes.z, first) * 0.5F);
        // The area of a circle with the largest radius, so a particle of size 2 has its drag
        // multiplied by pi.
        drag *= radius * radius * kPi;
    }
    if (m_Field.multiplyDragByParticleVelocity)
        drag *= speed * speed;
    // Stops at 0, so that strong drag can't turn a particle round. A speed of 10 with a drag of 2
    // over a step of 0.5 leaves 9, and the total velocity is scaled by 0.9.
    const Float4 left = Max(speed - drag * steps, Splat(0));
    velocity = total * (speed > 1e-15F ? left / speed : Splat(0)) - animated;
}

void FieldKernel::Apply(ParticleBuffer& particles, size_t first, Float4 multiplier, Float4 steps)
{
    constexpr float kForce = 30; // of gravity, and of what draws particles to a velocity
    const Vector3x4 position = Load4(particles.position, first);
    const FieldPlaces places(m_Field, particles, first, Multiply(m_ToField, position) + Vector3x4(m_FieldOrigin));
    const Vector3x4& place = places.Get();
    const Float4 distance = GetDistance(place);
    const Int4 isInside = IsInside(place, distance);
    // One lane inside is enough to go on. The others are computed along with it and dropped by the
    // Select at the end.
    if (GetSetLanes(isInside) == 0)
        return;
    // The lower limit avoids a division by 0 when startRange and endRange are equal.
    const Float4 range = Splat(std::max(m_Field.endRange - m_Field.startRange, 1e-9F));
    // The field's curves run over the distance, not over the particle's age. From a startRange of
    // 1 to an endRange of 5, a distance of 2 is at time 0.25.
    const Float4 time = Min(Max((distance - m_Field.startRange) / range, Splat(0)), Splat(1));
    const auto evaluate = [&](MinMaxCurveEvaluator<>& curve, uint32_t randomOffset)
    { return curve(time, GetParticleRandom(particles, first, randomOffset)); };
    const Vector3x4 before = Load4(particles.velocity, first);
    Vector3x4 velocity = before;

    if (!m_Field.directionX.IsZero() || !m_Field.directionY.IsZero() || !m_Field.directionZ.IsZero())
    {
        XorshiftRandom4 random;
        // The same seed gives the same three numbers, drawn in the order x, y, z. Another order
        // would give the axes other values.
        random.SetSeeds(Load4(particles.randomSeed, first) + 0x49CA3FC1);
        Vector3x4 direction;
        direction.x = m_DirectionX(time, random.GetFloats());
        direction.y = m_DirectionY(time, random.GetFloats());
        direction.z = m_DirectionZ(time, random.GetFloats());
        velocity += Multiply(m_FromField, direction) * (steps * multiplier);
    }
    if (!m_Field.gravity.IsZero())
    {
        const bool isAxis = m_Field.shape == ForceFieldShape::kCylinder;
        // Away from the axis of a cylinder, or from the centre of the other shapes. It is
        // normalized after the change of space, so the field's scale doesn't alter the strength.
        const Vector3x4 away = places.TurnBack(isAxis ? Vector3x4(place.x, Splat(0), place.z) : place);
        const Float4 pull = evaluate(m_Gravity, 0xF04DBBAB) * multiplier * steps * -kForce;
        // Particles are drawn to this distance from both sides. With a range from 1 to 5 and a
        // gravityFocus of 0.5 it is 3, so positive gravity pushes a particle at 2 outwards and
        // pulls one at 4 inwards. All lanes of range are equal, so the first will do.
        const float focus = m_Field.startRange + m_Field.gravityFocus * range[0];
        velocity += NormalizeSafe(Multiply(m_FromField, away), Vector3f::kZero) * (distance < focus ? -pull : pull);
    }
    if (!m_Field.rotationSpeed.IsZero() || !m_Field.rotationAttraction.IsZero())
    {
        const Float4 speed = evaluate(m_RotationSpeed, 0xBFB09356) * multiplier;
        const Float4 attraction = evaluate(m_RotationAttraction, 0xA12A3ABA) * multiplier;
        // At right angles to the way out from the y axis: the place (1, 0, 0) gives (0, 0, -1).
        const Vector3x4 around = places.TurnBack({place.z, Splat(0), -place.x});
        const Vector3x4 wanted = NormalizeSafe(Multiply(m_FromField, around), Vector3f::kZero) * speed;
        // Goes part of the way to the wanted velocity. An attraction of 1 over a step of 1/60
        // covers half of the difference. With a speed of 0 this slows particles down, which is why
        // attraction alone is enough to get here.
        velocity += (wanted - velocity) * (attraction * steps * kForce);
    }
    // SampleVectorField indexes the pixels without a test of its own, so they must not be empty.
    if (!m_Field.vectorFieldPixels.colors.empty() && m_Field.vectorFieldAttraction.GetScalar() > 0)
    {
        const Vector3x4 wanted = Multiply(m_FromField, SampleVectorField(place)) * evaluate(m_VectorSpeed, 0x06539BFF);
        const Float4 attraction = evaluate(m_VectorAttraction, 0x011BBAF4) * multiplier;
        velocity += (wanted - velocity) * (attraction * steps * kForce);
    }
    // Comes last, so that it also slows what the forces above have just added.
    if (!m_Field.drag.IsZero())
        ApplyDrag(particles, first, velocity, evaluate(m_Drag, 0x653AECF2), steps * multiplier);
    Store4(particles.velocity, first, Select(isInside & IsFinite(velocity), velocity, before));
}

/// Applies a wind zone to the particles.
class WindKernel
{
public:
    WindKernel(const ParticleForceSource& zone, const Matrix4x4f& worldToSimulation)
        : m_Zone(zone)
        , m_Center(worldToSimulation.MultiplyPoint3(zone.localToWorld.GetPosition()))
        , m_Direction(worldToSimulation.MultiplyVector3(zone.localToWorld.GetAxis(2)))
    {
    }

    void Apply(ParticleBuffer& particles, size_t first, Float4 multiplier, Float4 steps) const
    {
        Vector3x4 direction(m_Direction);
        if (m_Zone.windMode == kSphericalWind)
        {
            const Vector3x4 away = Load4(particles.position, first) - Vector3x4(m_Center);
            // The wind fades with the square of the distance: at half the radius 1 - 0.25 leaves
            // 0.75. Without the limit of 1, particles beyond the radius would be drawn inwards.
            const Float4 distance = Min(Magnitude(away) * (1 / m_Zone.windRadius), Splat(1));
            direction = NormalizeSafe(away, Vector3f::kZero) * (1 - distance * distance);
        }
        const Vector3x4 before = Load4(particles.velocity, first);
        const Vector3x4 velocity = before + direction * (steps * multiplier * m_Zone.windStrength);
        Store4(particles.velocity, first, Select(IsFinite(velocity), velocity, before));
    }

private:
    const ParticleForceSource& m_Zone;
    Vector3f m_Center;
    Vector3f m_Direction;
};
} // namespace

void ExternalForcesModule::Update(ParticleSystemUpdateContext& context, size_t first, size_t end, Float4 steps) const
{
    constexpr uint32_t kRandomOffset = 0xE37A82FB;
    // Written as a negation so that a NaN returns as well.
    if (!(multiplierCurve.GetScalar() > 0))
        return;
    const bool isInWorld = context.settings.IsInWorldSpace();
    const Matrix4x4f simulationToWorld = isInWorld ? Matrix4x4f::identity : context.state.localToWorld;
    const Matrix4x4f worldToSimulation = isInWorld ? Matrix4x4f::identity : context.state.worldToLocal;
    const AABB bounds = context.system.GetWorldBounds();
    ParticleBuffer& particles = context.particles;
    MinMaxCurveEvaluator multiplier(multiplierCurve);
    const auto applyToAll = [&](auto&& kernel)
    {
        // Whole groups are loaded and stored, so the last one can reach past end, and the arrays
        // need room for it.
        for (size_t i = first; i < end; i += 4)
            kernel.Apply(particles, i,
                         multiplier(GetNormalizedAge(particles, i), GetParticleRandom(particles, i, kRandomOffset)),
                         steps);
    };
    for (const ParticleForceSource& source : context.forceSources)
    {
        // A source without parameters is a wind zone, as AddWindZones makes them.
        if (!source.parameters)
        {
            const Vector3f center = source.localToWorld.GetPosition();
            if (source.windMode == kDirectionalWind ||
                (source.windMode == kSphericalWind && IntersectAABBSphere(bounds, {center, source.windRadius})))
                applyToAll(WindKernel(source, worldToSimulation));
            continue;
        }
        const ParticleSystemForceFieldParameters& field = *source.parameters;
        const Vector3f scale = source.localToWorld.GetLossyScale();
        const float radius = field.endRange * std::max({std::abs(scale.x), std::abs(scale.y), std::abs(scale.z)});
        Matrix4x4f worldToField;
        // As an unsigned number a negative shape is huge, so one comparison rejects both ends.
        const bool isKnownShape = uint32_t(field.shape) <= uint32_t(ForceFieldShape::kBox);
        // An endRange of 0 would be divided by in SampleVectorField, and a matrix without an
        // inverse, as from a scale of 0, gives no way into the field.
        if (!isKnownShape || field.endRange == 0 ||
            !IntersectAABBSphere(bounds, {source.localToWorld.GetPosition(), radius}) ||
            !Matrix4x4f::Invert3DAffine(source.localToWorld, worldToField))
            continue;
        // The products apply from right to left: simulation to world to field, and field to world
        // to simulation.
        applyToAll(FieldKernel(field, worldToField * simulationToWorld, worldToSimulation * source.localToWorld));
    }
}
