/*
 * Gives new particles their starting position and direction, and where asked an axis, a rotation
 * and the effect of a texture, four at a time. The Emit functions describe a group in the shape's
 * own space, and Finish brings it into the emitter's space and stores it. Places on an arc or edge
 * come from a MultiModeEvaluator, the rest from random draws. The order of the draws is part of
 * the result: adding, dropping or swapping one changes where particles appear for the same seed.
 */
#include "Modules/ParticleSystem/Shape/ShapeEmitter.h"

#include "Runtime/Math/Angles.h"

#include <cmath>

namespace
{

Float4 Mix(Float4 a, Float4 b, Float4 amount)
{
    return (1 - amount) * a + amount * b;
}
Vector3x4 Mix(const Vector3x4& a, const Vector3x4& b, float amount)
{
    return a + (b - a) * Splat(amount);
}

/// Good to half a percent, from 0 to 1.
Float4 FastCubeRoot(Float4 value)
{
    // Takes the logarithm to base 2, divides it by three and raises 2 to the result. For 0.125 the
    // logarithm is -3, a third of it -1, and the result 0.5. Casts between the vector types keep
    // the bits, while __builtin_convertvector converts the numbers, so the two can't be swapped.
    // An input of 0 gives a tiny positive number.
    const Int4 bits = Int4(value);
    const Float4 mantissa = Float4((bits & int(0x807FFFFF)) | 0x3F800000) - 1;
    const Float4 exponent = __builtin_convertvector(bits >> 23, Float4) - 127;
    const Float4 logarithm =
        mantissa * 1.4379071F + exponent + (mantissa * 0.19438113F - 0.6322882F) * (mantissa * mantissa);
    // -127 is the lowest exponent that the bits put together below can hold; it makes the power 0.
    const Float4 third = Max(logarithm * 0.33333334F, Splat(-127));
    const Float4 whole = Floor(third), rest = third - whole;
    const Float4 power = Float4((__builtin_convertvector(whole, Int4) << 23) + 0x3F800000);
    // The polynomial is 1 where rest is 0 and 2 where it is 1, so the curve has no jump from one
    // whole exponent to the next.
    return power * (rest * 0.6822701F + 1 + rest * rest * 0.31772992F);
}
} // namespace

ShapeEmitter::ShapeEmitter(ShapeModule& inModule, const ParticleSystemRuntimeState& state,
                           const ParticleSystemEmissionState& inTiming, ParticleBuffer& particles,
                           const Matrix4x4f& emitter, size_t first, uint64_t inCount, bool setsAxisOfRotation)
    : module(inModule)
    , timing(inTiming)
    , count(inCount)
    , m_State(state)
    , m_Particles(particles)
    , m_First(first)
    , m_Emitter(emitter)
    , m_ShapePosition(state.shapeScale.MultiplyVector3(inModule.position))
    , m_RandomDirectionAmount(inModule.randomDirectionAmount)
    , m_SetsAxisOfRotation(setsAxisOfRotation)
{
    Matrix3x3f shape;
    QuaternionToMatrix(module.GetRotation(), shape);
    shape.Scale(module.scale);
    // m_Shape joins shapeScale with the module's rotation and scale. The module's position stays
    // out, because directions go through this matrix too; m_ShapePosition already has shapeScale
    // applied, and Finish adds it to positions.
    m_Shape = state.shapeScale;
    m_Shape *= shape;
}

// --- What all shapes share ---

Vector3x4 ShapeEmitter::DrawUnitVector()
{
    // A height drawn evenly from -1 to 1 spreads the directions evenly over the sphere; two evenly
    // drawn angles would crowd them at the poles. A z of 0.6 leaves a radius of 0.8.
    const Float4 angle = Draw() * kFullTurn, random = Draw(), z = random + random - 1;
    const Float4 radius = SquareRoot(1 - z * z);
    return {FastCosine(angle) * radius, FastSine(angle) * radius, z};
}

void ShapeEmitter::Finish(size_t first, ShapeGroup& group)
{
    const Vector3f ahead = {0, 0, 1};
    Vector3x4 direction = NormalizeSafe(group.direction, ahead);
    // Reads the emitter's own amount, not the module's, since EmitConeBase sets it to 0 after
    // taking it over.
    if (m_RandomDirectionAmount > 0)
        direction = Mix(direction, DrawUnitVector(), m_RandomDirectionAmount);
    // Uses the group's position as the shape gave it, so the random shift below does not affect
    // the direction.
    if (module.sphericalDirectionAmount > 0)
        direction = Mix(direction, NormalizeSafe(group.position, ahead), module.sphericalDirectionAmount);
    Vector3x4 position = group.position;
    if (module.randomPositionAmount > 0)
        position += DrawUnitVector() * Splat(module.randomPositionAmount);

    direction = Multiply(m_Shape, direction);
    const Vector3x4 offset = Multiply(m_Emitter, Multiply(m_Shape, position) + Vector3x4(m_ShapePosition));
    // The offset is added to what the buffer holds, so positions must be filled in beforehand. The
    // velocity is replaced, by a direction that had length 1 before m_Emitter; it is normalised
    // again because m_Shape may have stretched it.
    Store4(m_Particles.position, first, Load4(m_Particles.position, first) + offset);
    Store4(m_Particles.velocity, first, Multiply(m_Emitter, NormalizeSafe(direction, ahead)));
    if (m_Particles.hasAxisOfRotation && m_SetsAxisOfRotation)
        SetAxisOfRotation(first, direction, offset);
    if (m_Particles.rotation3D && module.alignToDirection)
        AlignToDirection(first, direction);
    if (!module.textureData.IsEmpty())
        module.textureData.Apply(module, m_Particles, first, group.u, group.v);
}

/// Particles turn about an axis across their direction. If that leads along z, it is across the way from the emitter.
void ShapeEmitter::SetAxisOfRotation(size_t first, const Vector3x4& direction, const Vector3x4& offset)
{
    constexpr float kLeastSquared = 0.01F;
    const auto getAcross = [](const Vector3x4& v) { return Vector3x4(-v.y, v.x, Splat(0)); };
    Vector3x4 axis = getAcross(direction);
    // The limit is a squared length, so it stands for 0.1. The direction (0.6, 0, 0.8) gives (0,
    // 0.6, 0) and in the end (0, 1, 0). If the way from the emitter is too short as well, the y
    // axis is taken, and the reciprocal root of that lane is dropped.
    axis = Select(Dot(axis, axis) > kLeastSquared, axis, getAcross(offset));
    const Float4 squared = Dot(axis, axis);
    Store4(m_Particles.axisOfRotation, first,
           Select(squared > kLeastSquared, axis * ReciprocalSquareRoot(squared), Vector3x4(Vector3f(0, 1, 0))));
}

void ShapeEmitter::AlignToDirection(size_t first, Vector3x4 direction)
{
    if (m_State.rendererAlignmentIsOne)
    {
        Matrix3x3f rotation;
        QuaternionToMatrix(m_State.emitterRotation, rotation);
        direction = Multiply(rotation, direction);
    }
    // For the direction (3, 0, 4) the squared length in the xz plane is 25, across is -0.6 and
    // along 0.8, and the second argument of the pitch is 4 * 0.8 + 3 * 0.6 = 5, the length in that
    // plane. A direction straight up or down has no such length, so isFlat is false there and
    // fixed values stand in for the division. Both angles are added to the rotation that the
    // particles already have.
    const Float4 squared = direction.z * direction.z + direction.x * direction.x;
    const Float4 scale = ReciprocalSquareRoot(squared);
    const Int4 isFlat = squared > 1e-30F;
    const Float4 across = isFlat ? -direction.x * scale : direction.y;
    const Float4 along = isFlat ? direction.z * scale : Splat(0);
    const Float4 pitch = FastArcTangent(-direction.y, direction.z * along - direction.x * across);
    const Float4 yaw = FastArcTangent(-across, -along);
    Store4(m_Particles.rotation.x, first, Load4(m_Particles.rotation.x, first) + pitch);
    Store4(m_Particles.rotation.y, first, Load4(m_Particles.rotation.y, first) + yaw);
}

MultiModeEvaluator ShapeEmitter::MakeArc()
{
    constexpr double kTurn = kFullTurn;
    // Lengths are in radians, and the phases count full turns. Only an arc of exactly 360 is
    // closed, which matters for an even spread: four particles come to 0, 90, 180 and 270 degrees,
    // but on an arc of 180 to 0, 60, 120 and 180.
    return {module.arc,
            {module.arc.value * kDegreesToRadians, module.arcPhase.current * kTurn, module.arcPhase.previous * kTurn,
             module.arc.value == 360},
            module.random,
            timing,
            count};
}

// --- Shapes ---

void ShapeEmitter::EmitSphere(bool isHalf)
{
    MultiModeEvaluator arc = MakeArc();
    // The draw is made over the volume and its cube root is the radius, which keeps the density
    // even. A thickness of 0.5 gives an innerVolume of 0.125, so radii go from 0.5 to 1; thickness
    // 0 leaves just the surface.
    const float inner = 1 - module.radiusThickness, innerVolume = inner * inner * inner;
    ForEachGroup(
        [&](size_t i, ShapeGroup& group)
        {
            const Float4 angle = arc(i);
            // The upper half of the heights, 0.5 to 1, becomes z from 0 to 1.
            const Float4 height = isHalf ? Draw() * 0.5F + 0.5F : Draw();
            const Float4 z = height + height - 1, radius = SquareRoot(1 - z * z);
            group.direction = {FastCosine(angle) * radius, FastSine(angle) * radius, z};
            group.position =
                group.direction * (FastCubeRoot(Mix(Splat(1), Splat(innerVolume), Draw())) * module.radius.value);
            group.u = angle / kFullTurn;
            group.v = height;
        });
}

namespace
{
struct Disc4
{
    Float4 x, y;
};

Disc4 GetDiscPoint(Float4 angle, Float4 radius)
{
    return {FastCosine(angle) * radius, FastSine(angle) * radius};
}

void SetDiscCoordinates(ShapeGroup& group, const Disc4& point)
{
    // Maps the unit disc from -1 to 1 onto the texture from 0 to 1, with the centre at 0.5.
    group.u = point.x * 0.5F + 0.5F;
    group.v = point.y * 0.5F + 0.5F;
}

constexpr float kInnermost = 0.001F; // of an area: nothing comes from there
} // namespace

void ShapeEmitter::EmitConeBase()
{
    MultiModeEvaluator arc = MakeArc();
    const Float4 angle = Splat(module.angle * kDegreesToRadians), sine = FastSine(angle), cosine = FastCosine(angle);
    // This is a part of the disc's area, and the square root makes a radius of it: a thickness of
    // 0.75 gives 0.25, so particles start at half the radius or further out.
    const float inner = std::max(kInnermost, 1 - module.radiusThickness);
    // Takes the amount away from Finish, which would otherwise mix in directions from the whole
    // sphere. The aim is instead mixed with a second point on the unit disc, so it stays on the
    // disc and the direction within the cone. The particle still starts at the first point.
    const float randomAmount = std::exchange(m_RandomDirectionAmount, 0.0F); // within the cone
    ForEachGroup(
        [&](size_t i, ShapeGroup& group)
        {
            const Float4 turn = arc(i);
            const Disc4 point = GetDiscPoint(turn, SquareRoot(Mix(Splat(1), Splat(inner), Draw())));
            Disc4 aim = point;
            if (randomAmount > 0)
            {
                const Float4 randomTurn = Draw() * kFullTurn;
                const Disc4 other = GetDiscPoint(randomTurn, SquareRoot(Mix(Splat(1), Splat(kInnermost), Draw())));
                aim = {point.x + (other.x - point.x) * randomAmount, point.y + (other.y - point.y) * randomAmount};
            }
            group.direction = {aim.x * sine, aim.y * sine, cosine};
            group.position = {point.x * module.radius.value, point.y * module.radius.value, Splat(0)};
            SetDiscCoordinates(group, point);
        });
}

void ShapeEmitter::EmitConeVolume()
{
    MultiModeEvaluator arc = MakeArc();
    const Float4 angle = Splat(module.angle * kDegreesToRadians), sine = FastSine(angle), cosine = FastCosine(angle);
    const float inner = std::max(kInnermost, 1 - module.radiusThickness);
    ForEachGroup(
        [&](size_t i, ShapeGroup& group)
        {
            const Float4 turn = arc(i);
            const Disc4 point = GetDiscPoint(turn, SquareRoot(Mix(Splat(1), Splat(inner), Draw())));
            group.direction = {point.x * sine, point.y * sine, cosine};
            const Vector3x4 base = {point.x * module.radius.value, point.y * module.radius.value, Splat(0)};
            // Near the centre the direction is shorter than 1, so it is normalised to make the
            // draw a true distance of up to length. A rim point at 30 degrees goes sideways by
            // half that distance.
            group.position = NormalizeSafe(group.direction, Vector3f::kZero) * (Draw() * module.length) + base;
            SetDiscCoordinates(group, point);
        });
}

void ShapeEmitter::EmitBox()
{
    ForEachGroup(
        [&](size_t, ShapeGroup& group)
        {
            group.u = Draw();
            group.v = Draw();
            // A cube of side 1 around the origin; its real size comes from the module's scale in
            // m_Shape.
            group.position = {group.u - 0.5F, group.v - 0.5F, Draw() - 0.5F};
        });
}

void ShapeEmitter::EmitBoxSurface(bool isEdge)
{
    ForEachGroup(
        [&](size_t, ShapeGroup& group)
        {
            Float4 place[3];
            for (Float4& axis : place)
                axis = Draw();
            const UInt4 chosen = module.random.Next() % 3;
            for (uint32_t i = 0; i < 3; ++i)
            {
                // A face fixes the chosen axis, an edge the two others. With axis 1 chosen, (0.3,
                // 0.7, 0.9) becomes (0.3, 1, 0.9) on a face and (0, 0.7, 1) on an edge.
                const Int4 isSnapped = isEdge ? Int4(chosen != i) : Int4(chosen == i);
                place[i] = isSnapped ? (place[i] >= 0.5F ? Splat(1) : Splat(0)) : place[i];
            }
            for (int i = 0; i < 3; ++i)
                place[i] *= Mix(Splat(1), Splat(1 - module.boxThickness[i]), Draw());
            group.position = {place[0] - 0.5F, place[1] - 0.5F, place[2] - 0.5F};
            group.u = place[0];
            group.v = place[1];
        });
}

void ShapeEmitter::EmitRectangle()
{
    // Makes Finish leave the axis of rotation as it is in the buffer.
    m_SetsAxisOfRotation = false;
    ForEachGroup(
        [&](size_t, ShapeGroup& group)
        {
            group.u = Draw();
            group.v = Draw();
            group.position = {group.u - 0.5F, group.v - 0.5F, Splat(0)};
        });
}

void ShapeEmitter::EmitCircle()
{
    MultiModeEvaluator arc = MakeArc();
    const float inner = 1 - module.radiusThickness, innerArea = inner * inner;
    ForEachGroup(
        [&](size_t i, ShapeGroup& group)
        {
            // Draws over the area, so the root gives an even density: a thickness of 0.5 makes
            // innerArea 0.25 and the smallest radius 0.5.
            const Float4 angle = arc(i), radius = SquareRoot(Draw() * (1 - innerArea) + innerArea);
            group.direction = {FastCosine(angle), FastSine(angle), Splat(0)};
            group.position = group.direction * (radius * module.radius.value);
            SetDiscCoordinates(group, GetDiscPoint(angle, radius));
        });
}

void ShapeEmitter::EmitEdge()
{
    const float radius = module.radius.value;
    MultiModeEvaluator edge(module.radius, {radius, module.radiusPhase.current, module.radiusPhase.previous},
                            module.random, timing, count);
    ForEachGroup(
        [&](size_t i, ShapeGroup& group)
        {
            const Float4 distance = edge(i);
            group.direction = Vector3x4(Vector3f(0, 1, 0));
            // The evaluator runs from 0 to radius, and doubling stretches this over both sides:
            // with radius 2, a distance of 1.5 lands at x = 1. Three evenly spread particles come
            // to -2, 0 and 2, as the edge is not closed.
            group.position = {distance + distance - radius, Splat(0), Splat(0)};
            group.u = distance / radius;
        });
}

void ShapeEmitter::EmitDonut()
{
    MultiModeEvaluator arc = MakeArc();
    const float inner = std::max(kInnermost, 1 - module.radiusThickness);
    ForEachGroup(
        [&](size_t i, ShapeGroup& group)
        {
            const Float4 ring = arc(i), tube = Draw() * kFullTurn, radius = Draw() * (1 - inner) + inner;
            const Disc4 onRing = GetDiscPoint(ring, Splat(1)), onTube = GetDiscPoint(tube, Splat(1));
            // The distance from the z axis: with a ring radius of 2 and a donutRadius of 0.5, the
            // surface of the tube lies between 1.5 and 2.5. The radius within the tube is drawn
            // without a root, so particles are denser towards its middle.
            const Float4 distance = module.donutRadius * radius * onTube.x + module.radius.value;
            group.position = {onRing.x * distance, onRing.y * distance, module.donutRadius * radius * onTube.y};
            // Points straight out from the middle of the tube and has length 1.
            group.direction = {onRing.x * onTube.x, onRing.y * onTube.x, onTube.y};
            SetDiscCoordinates(group, GetDiscPoint(tube, radius));
        });
}
