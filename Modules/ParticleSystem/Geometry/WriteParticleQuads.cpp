/*
 * Builds billboards, four particles at a time, with one lane of each vector for each particle.
 * QuadWriter gathers the particles, fits their sizes to sprite and screen, has QuadShaper make the
 * corners in the world, and writes four vertices per particle. What is the same for the whole
 * system, such as fixed axes, mirroring and size limits, is worked out in the constructors. Gather
 * must come before Resize, and Resize before the shaper, since each step reads what the last one
 * filled in. Records of the prepass are changed on the way and copied into each vertex.
 */
#include "Modules/ParticleSystem/Geometry/ParticleSystemGeometryJob.h"
#include "Modules/ParticleSystem/Geometry/ParticleVertexWriter.h"
#include "Modules/ParticleSystem/ParticleLanes.h"
#include "Runtime/Math/Angles.h"

#include <cmath>
#include <numbers>

namespace
{

/// Four particles, as far as their shape depends on them.
struct Lanes
{
    // Gather fills in these fields except for the pivot and the half sizes, which come from
    // Resize.
    Vector3x4 center; ///< in the world
    Vector3x4 rotation;
    Vector3x4 velocity; ///< in their own space, as is the next one
    Vector3x4 position;
    Float4 sizeX, sizeY;
    // These include the limits of the screen, and are 0 for the dead. sizeX and sizeY know of
    // neither.
    Float4 halfWidth, halfHeight;
    Vector3x4 pivot;
    Float4 age;
    UInt4 seed;
    Float4 frame;
};

/// The corners of quads: the upper left one, and then clockwise.
struct Quads
{
    Vector3x4 corners[4];
    Vector3x4 toFirst, toSecond; ///< from the middle to those corners, or what counts as such: for normals
};

struct Axes
{
    // The directions of a quad's width, height and depth. They usually carry the scale, so don't
    // count on unit length.
    Vector3x4 x, y, z;
};

Axes TurnAboutZ(const Axes& axes, Float4 angle)
{
    // Positive angles turn clockwise, seen with x to the right and y up: after a quarter turn, y
    // is the old x. As the axes may be scaled, the picture is turned first and scaled afterwards.
    const Float4 s = FastSine(angle), c = FastCosine(angle);
    return {axes.x * c - axes.y * s, axes.x * s + axes.y * c, axes.z};
}

// Turns about z first, then about x, then about y. With x and y at 0 it gives the same as
// TurnAboutZ.
Axes Turn(const Axes& axes, const Vector3x4& angles)
{
    const Float4 sx = FastSine(angles.x), cx = FastCosine(angles.x);
    const Float4 sy = FastSine(angles.y), cy = FastCosine(angles.y);
    const Float4 sz = FastSine(angles.z), cz = FastCosine(angles.z);
    const auto mix = [&](Float4 x, Float4 y, Float4 z) { return axes.x * x + axes.y * y + axes.z * z; };
    return {mix(cy * cz - sx * sy * sz, -cx * sz, sx * cy * sz + sy * cz),
            mix(sx * sy * cz + cy * sz, cx * cz, sy * sz - sx * cy * cz), mix(-cx * sy, sx, cx * cy)};
}

/// The corners as seen from the centre.
Quads MakeRectangle(const Lanes& lanes, const Axes& axes)
{
    // The pivot moves the rectangle, not the centre: with a half width of 1 and a pivot of 0.5, it
    // reaches from -0.5 to 1.5 along x.
    const Vector3x4 depth = axes.z * lanes.pivot.z;
    const Vector3x4 left = axes.x * (lanes.pivot.x - lanes.halfWidth) + depth;
    const Vector3x4 right = axes.x * (lanes.pivot.x + lanes.halfWidth) + depth;
    const Vector3x4 top = axes.y * (lanes.pivot.y + lanes.halfHeight);
    const Vector3x4 bottom = axes.y * (lanes.pivot.y - lanes.halfHeight);
    return {{left + top, right + top, right + bottom, left + bottom}, left + top, right + top};
}

Quads MoveToCenter(Quads quads, const Lanes& lanes)
{
    // toFirst and toSecond are directions and must not move along.
    for (Vector3x4& corner : quads.corners)
        corner += lanes.center;
    return quads;
}

/// Gives particles their corners, in the way that the renderer wants.
class QuadShaper
{
public:
    explicit QuadShaper(const ParticleSystemGeometryJob& geometry);

    // Needs lanes that have been through Resize. The corners are in world space.
    Quads operator()(const Lanes& lanes) const;
    float GetRoll() const { return m_Roll; }
    /// Whether the corners run the other way round.
    bool IsMirrored() const { return m_IsMirrored; }

private:
    enum class Kind
    {
        kFixedAxes,
        kFacing,
        kVelocity,
        kStretched,
        kFreeform,
        kPlane
    };

    static Kind ChooseKind(const ParticleSystemGeometryJob& geometry);
    Axes Scale(const Axes& axes) const;
    Axes GetFacingAxes(const Lanes& lanes) const;
    Axes GetVelocityAxes(const Lanes& lanes) const;
    Quads MakeStretched(const Lanes& lanes) const;
    Quads MakeFreeform(const Lanes& lanes) const;
    Quads MakePlane(const Lanes& lanes) const;

    const ParticleSystemGeometryJob& m_Geometry;
    const ParticleLook& m_Look;
    const Kind m_Kind;
    // Like m_ToView, this has no translation. It suits directions; positions have to be made
    // relative to something first.
    const Matrix3x3f m_LocalToWorld;
    const Matrix3x3f m_ToView;
    // The scale without its signs, which are kept apart because Scale applies them in another way.
    const Vector3x4 m_Size;
    Vector3f m_Signs; // of the scale along the axes: a mirrored picture lies in the same plane
    Axes m_Axes;      // fixed ones, scaled
    Vector3x4 m_CameraUp;
    Vector3x4 m_CameraPosition;
    float m_Roll = 0;
    bool m_IsMirrored = false;
};

QuadShaper::Kind QuadShaper::ChooseKind(const ParticleSystemGeometryJob& geometry)
{
    switch (geometry.look.renderMode)
    {
    case ParticleRenderMode::kStretch:
        return geometry.look.freeformStretching ? Kind::kFreeform : Kind::kStretched;
    case ParticleRenderMode::kHorizontalBillboard:
    case ParticleRenderMode::kVerticalBillboard:
        return Kind::kPlane;
    // The alignment matters for these billboards only in what follows; stretched and plane ones
    // have been dealt with above.
    default:
        if (geometry.look.alignment == ParticleRenderAlignment::kVelocity)
            return Kind::kVelocity;
        // What faces the camera would face the light for its shadow.
        return geometry.look.alignment == ParticleRenderAlignment::kFacing && !geometry.view.isShadowPass
                   ? Kind::kFacing
                   : Kind::kFixedAxes;
    }
}

QuadShaper::QuadShaper(const ParticleSystemGeometryJob& geometry)
    : m_Geometry(geometry)
    , m_Look(geometry.look)
    , m_Kind(ChooseKind(geometry))
    , m_LocalToWorld(geometry.localToWorld)
    , m_ToView(geometry.view.toView)
    , m_Size(Vector3f(std::abs(geometry.scale.x), std::abs(geometry.scale.y), std::abs(geometry.scale.z)))
    , m_Signs(std::copysign(1.0F, geometry.scale.x), std::copysign(1.0F, geometry.scale.y),
              std::copysign(1.0F, geometry.scale.z))
    , m_CameraUp(geometry.view.fromView.GetAxis(1))
    , m_CameraPosition(geometry.view.fromView.GetPosition())
{
    const ParticleRenderAlignment alignment = m_Look.alignment;
    // Elsewhere the roll stays 0. Gather adds it to the angle about z, so the shapes need no step
    // of their own for it.
    if (!m_Look.allowRoll && m_Look.renderMode == ParticleRenderMode::kBillboard &&
        (alignment == ParticleRenderAlignment::kView || alignment == ParticleRenderAlignment::kFacing))
        m_Roll = geometry.view.GetRoll();

    if (m_Kind == Kind::kPlane)
    {
        const bool isUpright = m_Look.renderMode == ParticleRenderMode::kVerticalBillboard;
        const Vector3f up = isUpright ? Vector3f::kYAxis : Vector3f::kZAxis;
        const Vector3f towardsViewer = geometry.view.fromView.GetAxis(2);
        // Upright quads turn about the y axis to meet the viewer, so their width lies across both
        // that axis and the camera's. Flat ones ignore the camera.
        const Vector3f right = isUpright ? NormalizeSafe(Cross(up, towardsViewer)) : Vector3f(-1, 0, 0);
        const Vector3f away = Cross(right, up);
        m_Axes = {Vector3x4(right), Vector3x4(up), Vector3x4(away)};
        // The height of a flat quad runs along the world's z, so the sign of z decides whether it
        // is reversed. Has to come before Scale and the test for mirroring, which read the signs.
        if (!isUpright)
            std::swap(m_Signs.y, m_Signs.z);
    }
    else
    {
        Matrix3x3f axes(geometry.view.fromView);
        if (alignment == ParticleRenderAlignment::kWorld)
            axes.SetIdentity();
        else if (alignment == ParticleRenderAlignment::kLocal && geometry.isInLocalSpace)
            axes = m_LocalToWorld;
        else if (alignment == ParticleRenderAlignment::kLocal)
            QuaternionToMatrix(geometry.emitterRotation, axes);
        m_Axes = {Vector3x4(axes.GetColumn(0)), Vector3x4(axes.GetColumn(1)), Vector3x4(axes.GetColumn(2))};
    }
    // These axes come from a matrix that has the scale in it, so Scale would apply it twice.
    if (m_Kind == Kind::kFixedAxes && alignment == ParticleRenderAlignment::kLocal && geometry.isInLocalSpace)
        m_IsMirrored = m_LocalToWorld.GetDeterminant() < 0; // which has their scale, too
    else
    {
        m_Axes = Scale(m_Axes);
        // One reversed axis makes a mirror image, two make half a turn. Stretched quads build
        // their sides from absolute scales, so the signs don't reverse their corners.
        m_IsMirrored = m_Kind != Kind::kStretched && m_Signs.x != m_Signs.y;
    }
}

Axes QuadShaper::Scale(const Axes& axes) const
{
    // Magnitudes act on the components in world space: the axis (0.6, 0.8, 0) with a scale of (2,
    // 1, 1) becomes (1.2, 0.8, 0). Signs reverse an axis as a whole. Negating single components
    // would tilt the quad out of its plane.
    return {axes.x * m_Size * Splat(m_Signs.x), axes.y * m_Size * Splat(m_Signs.y), axes.z * m_Size * Splat(m_Signs.z)};
}

Quads QuadShaper::operator()(const Lanes& lanes) const
{
    switch (m_Kind)
    {
    case Kind::kStretched:
        return MakeStretched(lanes);
    case Kind::kFreeform:
        return MakeFreeform(lanes);
    case Kind::kPlane:
        return MakePlane(lanes);
    default:
        break;
    }
    const Axes axes = m_Kind == Kind::kFacing     ? GetFacingAxes(lanes)
                      : m_Kind == Kind::kVelocity ? GetVelocityAxes(lanes)
                                                  : m_Axes;
    // The angle about z already contains the roll.
    const Axes turned =
        m_Geometry.GetParticles().rotation3D ? Turn(axes, lanes.rotation) : TurnAboutZ(axes, lanes.rotation.z);
    return MoveToCenter(MakeRectangle(lanes, turned), lanes);
}

Axes QuadShaper::GetFacingAxes(const Lanes& lanes) const
{
    // Looks from the camera to each particle, so quads at the edge of the screen are tilted
    // against those in the middle. Fixed axes step in where the particle is at the camera or lies
    // exactly along its up axis.
    const Vector3x4 forward = NormalizeSafe(lanes.center - m_CameraPosition, Vector3f::kZAxis);
    const Vector3x4 right = NormalizeSafe(Cross(m_CameraUp, forward), Vector3f::kXAxis);
    return Scale({right, Cross(forward, right), forward});
}

Axes QuadShaper::GetVelocityAxes(const Lanes& lanes) const
{
    const Vector3x4 direction = NormalizeSafe(lanes.velocity, Vector3f::kZAxis);
    const Vector3x4 forward = NormalizeSafe(Multiply(m_LocalToWorld, direction), Vector3f::kZAxis);
    // (-y, x, 0) stands at right angles to the direction: (1, 0, 0) gives (0, 1, 0). It has no
    // length for particles at rest, whose direction is set to z, or for those that move along z.
    // The x axis takes its place then.
    const Vector3x4 across = NormalizeSafe(Vector3x4(-direction.y, direction.x, Splat(0)), Vector3f::kXAxis);
    const Vector3x4 right = NormalizeSafe(Multiply(m_LocalToWorld, across), Vector3f::kXAxis);
    return Scale({right, Cross(forward, right), forward});
}

/// Quads that reach from each particle back along its way, as the camera sees it. This also holds in a mirror, where
/// scales are negative.
Quads QuadShaper::MakeStretched(const Lanes& lanes) const
{
    const Vector3f& own = m_Geometry.scale;
    const Vector3f scale(std::abs(own.x), std::abs(own.y), std::abs(own.z));
    // From here to the shift, all is computed in the camera's space with the camera at the origin,
    // so that the side follows from head and tail alone.
    const Vector3f cameraVelocity = m_ToView.MultiplyVector3(m_Geometry.view.cameraVelocity);
    const Vector3x4 way = Multiply(m_ToView, Multiply(m_LocalToWorld, lanes.velocity)) -
                          Vector3x4(cameraVelocity * (m_Look.cameraVelocityScale * scale.x));
    const Vector3x4 direction = NormalizeSafe(way, Vector3f::kZero);
    // The camera's position is subtracted first because m_ToView only rotates. A pivot of 0.5
    // along y moves the head ahead by one full sizeY, times the scale.
    Vector3x4 head =
        Multiply(m_ToView, lanes.center - m_CameraPosition) + direction * (2 * m_Look.pivot.y * scale.y * lanes.sizeY);
    // The length has a part that depends on size and one that depends on speed. With a scale of 1,
    // a lengthScale of 2, a sizeY of 0.5, a velocityScale of 0.1 and a speed of 3, it is 1 + 0.3 =
    // 1.3.
    Vector3x4 tail =
        head - direction * (m_Look.lengthScale * scale.x * lanes.sizeY) - way * Splat(m_Look.velocityScale);

    // The normal of the plane through camera, head and tail, without its depth, so it runs across
    // the streak on the screen. It vanishes for particles at rest and for those that fly straight
    // at the camera; their quads have no surface.
    const Vector3x4 across(head.z * tail.y - head.y * tail.z, head.x * tail.z - head.z * tail.x, Splat(0));
    // Size limits thus act on the width and not on the length, and dead particles shrink to a
    // line.
    const Vector3x4 side = NormalizeSafe(across, Vector3f::kZero) * lanes.halfWidth;
    const Vector3x4 shift = side * Splat(2 * m_Look.pivot.x * own.x);
    head += shift;
    tail += shift;

    const Matrix3x3f toWorld(m_Geometry.view.fromView);
    const Vector3x4 worldHead = Multiply(toWorld, head) + m_CameraPosition;
    const Vector3x4 worldTail = Multiply(toWorld, tail) + m_CameraPosition;
    const Vector3x4 worldSide = Multiply(toWorld, side) * Vector3x4(scale);
    // The picture's width runs along the way, with its left edge at the head. The particle's
    // rotation plays no part.
    return {{worldHead + worldSide, worldTail + worldSide, worldTail - worldSide, worldHead - worldSide},
            worldSide,
            worldTail - worldHead};
}

/// Turns particles towards the viewer as all others, and then draws them out along their way.
Quads QuadShaper::MakeFreeform(const Lanes& lanes) const
{
    const float scale = std::abs(m_Geometry.scale.x);
    const Vector3x4 way = Multiply(m_LocalToWorld, lanes.velocity) -
                          Vector3x4(m_Geometry.view.cameraVelocity * (m_Look.cameraVelocityScale * scale));
    const Float4 squaredSpeed = Dot(way, way);
    // A mask for the lanes in which a division by the squared speed makes sense.
    const Int4 moves = squaredSpeed > 1e-30F;
    // Divided by the height because the stretch is a factor on it. With a velocityScale of 0.1, a
    // speed of 5 and a sizeY of 0.25 this is 2; a lengthScale of 1 at scale 1 makes the stretch 3.
    // All lanes are computed, and the masks then discard those that divided by zero.
    const Float4 byVelocity = m_Look.velocityScale * SquareRoot(squaredSpeed) / lanes.sizeY;
    const Float4 stretch = Abs(m_Look.lengthScale * scale + (moves && lanes.sizeY > 0 ? byVelocity : Splat(0)));

    const Axes axes = GetFacingAxes(lanes);
    Float4 angle = lanes.rotation.z;
    if (m_Look.rotateWithStretchDirection)
    {
        // The part of the way that lies in the quad's plane. Dividing by the square of z is needed
        // because the axes carry the scale.
        const Vector3x4 inPlane =
            NormalizeSafe(way - axes.z * (Dot(way, axes.z) / Dot(axes.z, axes.z)), Vector3f::kZero);
        // The scaled axis can push the product beyond 1, and the root below would then have no
        // real value.
        const Float4 cosine = Min(Max(Dot(inPlane, axes.y), Splat(-1)), Splat(1));
        const Float4 toWay = FastArcTangent(SquareRoot(1 - cosine * cosine), cosine);
        const Float4 sideways = Dot(inPlane, axes.x);
        // toWay turns y onto the way. The quarter turn on top points x against it, so the
        // picture's left edge leads, as in MakeStretched. For a way along x, toWay is pi / 2 and
        // the sum pi, which turns x into -x.
        angle += (sideways > 0 ? toWay : sideways < 0 ? -toWay : Splat(0)) + kPi / 2;
    }
    Quads quads = MakeRectangle(lanes, TurnAboutZ(axes, angle));
    for (Vector3x4& corner : quads.corners)
    {
        // Stretches the share of the corner that lies along the way and leaves the rest. A corner
        // 0.5 along the way with a stretch of 3 gains 2 * 0.5 and ends up at 1.5.
        const Float4 along = (stretch - 1) * Dot(corner, way) / squaredSpeed;
        corner += way * (moves ? along : Splat(0));
    }
    // Taken after the stretching, so that normals fit the final shape, and before the centre is
    // added, as they are directions.
    quads.toFirst = quads.corners[0];
    quads.toSecond = quads.corners[1];
    return MoveToCenter(quads, lanes);
}

Quads QuadShaper::MakePlane(const Lanes& lanes) const
{
    const auto& [right, up, away] = m_Axes;
    // Corners are found directly by their angle, which begins on the diagonal. Opposite corners
    // are each other's negatives, so two vectors do for four. With half sizes of 0.5 and no
    // rotation, first has 0.5 * 0.707 = 0.354 along both right and up.
    const Float4 angle = lanes.rotation.z + kPi / 4;
    const Float4 s = FastSine(angle), c = FastCosine(angle);
    const Vector3x4 first = right * (lanes.halfWidth * c) + up * (lanes.halfHeight * s);
    const Vector3x4 second = up * (lanes.halfHeight * c) - right * (lanes.halfWidth * s);
    const Vector3x4 pivot = up * (s * lanes.pivot.y) - right * (c * lanes.pivot.x) + away * lanes.pivot.z;
    const Vector3x4 center = lanes.center + pivot;
    // first and second leave out the pivot, unlike the directions of MakeRectangle.
    return {{center + first, center + second, center - first, center - second}, first, second};
}

// --- Texture coordinates ---

/// The texture coordinates of the corners, in their order, for four particles.
struct QuadUVs
{
    // The whole picture, which remains in place when no sheet is used.
    Float4 u[4] = {Splat(0), Splat(1), Splat(1), Splat(0)};
    Float4 v[4] = {Splat(1), Splat(1), Splat(0), Splat(0)};
};

const ParticleSpriteInfo& GetSprite(const UVModule& sheet, float frame)
{
    // Frames beyond either end of the list show the first or last sprite.
    const auto last = int32_t(sheet.spriteRenderInfo.size()) - 1;
    return sheet.spriteRenderInfo[size_t(std::min(std::max(int32_t(frame), 0), last))];
}

/// Computes texture coordinates on a sheet, for whole numbers of frames.
void ComputeSheetUVs(const UVModule& sheet, Float4 frames, QuadUVs& uvs)
{
    Float4 left, right, bottom, top;
    if (sheet.mode == UVModule::Mode::kSprites)
        for (int lane = 0; lane < 4; ++lane)
        {
            const float(&rect)[4] = GetSprite(sheet, frames[lane]).uvRect;
            left[lane] = rect[0];
            bottom[lane] = rect[1];
            right[lane] = rect[2];
            top[lane] = rect[3];
        }
    else
    {
        const auto tilesX = float(sheet.tilesX);
        const float width = 1 / tilesX, height = 1 / float(sheet.tilesY);
        // The added half keeps whole frames off the border between rows: with 3 columns, 3 times a
        // rounded third could otherwise fall just short of 1 and land a row too high.
        const Float4 row = Floor((frames + 0.5F) * width);
        // With 4 by 4 tiles, frame 6 is in row 1: left is (6 - 4) / 4 = 0.5, bottom 1 - 0.25 -
        // 0.25 = 0.5 and top 0.75.
        left = (frames - row * tilesX) * width;
        right = left + width;
        bottom = 1 - height - row * height; // rows are counted from the top
        top = bottom + height;
    }
    // Both insets are computed before an edge moves, so opposite edges move in by the same amount.
    const Float4 insetU = (right - left) * UVModule::kInset, insetV = (top - bottom) * UVModule::kInset;
    left += insetU;
    right -= insetU;
    bottom += insetV;
    top -= insetV;
    // In the order of Quads::corners: upper left, then clockwise.
    const Float4 u[] = {left, right, right, left}, v[] = {top, top, bottom, bottom};
    for (int i = 0; i < 4; ++i)
    {
        uvs.u[i] = u[i];
        uvs.v[i] = v[i];
    }
}

// --- Vertices ---

class QuadWriter
{
public:
    QuadWriter(const ParticleSystemGeometryJob& geometry, ParticlePrepass& prepass, void* vertices);

    /// Writes the quads of four particles, from the one that is drawn as the i-th on.
    void WriteQuadVertices(size_t i);

private:
    Lanes Gather() const;
    void Resize(Lanes& lanes) const;
    void WriteRecordValues(const Lanes& lanes);

    const ParticleSystemGeometryJob& m_Geometry;
    const ParticleLook& m_Look;
    const ParticleBuffer& m_Particles;
    const ParticleVertexLayout& m_Layout;
    ParticlePrepass& m_Prepass;
    const QuadShaper m_Shape;
    ParticleVertexWriter m_Writer;
    // Multiplied with a position in the particles' own space, this yields its depth for the camera
    // without a detour through the world.
    Vector4f m_DepthRow;
    // The least and greatest size, times the distance or anywhere
    Vector2f m_LimitSlopes = {0, 0};
    Vector2f m_LimitOffsets = {0, 0};
    Vector3f m_Pivot;
    Vector3f m_ShadowOffset = Vector3f::kZero;
    float m_NormalBend;
    // The particles in the lanes. WriteQuadVertices sets them before Gather and the others read
    // them.
    uint32_t m_Indices[4];
};

QuadWriter::QuadWriter(const ParticleSystemGeometryJob& geometry, ParticlePrepass& prepass, void* vertices)
    : m_Geometry(geometry)
    , m_Look(geometry.look)
    , m_Particles(geometry.GetParticles())
    , m_Layout(geometry.layout)
    , m_Prepass(prepass)
    , m_Shape(geometry)
    , m_Writer(vertices)
    , m_DepthRow((geometry.view.toCamera * geometry.localToWorld).GetRow(2))
    , m_Pivot(SqrMagnitude(m_Look.pivot) > 1e-5F ? m_Look.pivot : Vector3f::kZero)
{
    // Depths are negative.
    const float unit = geometry.view.screenWidth / std::max(std::abs(geometry.scale.x), 1e-5F);
    // The limits are shares of the screen's width. They are divided by the scale because they are
    // compared with sizes to which the axes have yet to apply it.
    const Vector2f limits = {m_Look.minParticleSize * unit, m_Look.maxParticleSize * unit};
    // In perspective a limit grows with the distance. A minimum of 0.01 with a unit of 2 has the
    // slope -0.02, so at a depth of -10 the least size is 0.2. In orthographic views it is the
    // same anywhere. An infinite maximum becomes a constant -1, which Resize takes for no limit.
    for (int i = 0; i < 2; ++i)
        if (std::isfinite(limits[i]))
            (geometry.view.isOrthographic ? m_LimitOffsets : m_LimitSlopes)[i] =
                geometry.view.isOrthographic ? limits[i] : -limits[i];
        else if (i == 1)
            m_LimitOffsets.y = -1; // none

    // Gather multiplies this by sizeX, so large particles move further. The centre written to the
    // records moves with it.
    if (geometry.view.isShadowPass)
        m_ShadowOffset = geometry.view.fromView.GetAxis(2) * -m_Look.shadowBias; // away from the light
    // At a normalDirection of 1 the cosine is 0 and normals stand straight on the quad. At 0 they
    // lean outward the most: a weight of 0.707 for plain billboards and 1 for other modes.
    m_NormalBend = std::cos(m_Look.normalDirection * kPi / 2) *
                   (m_Look.renderMode == ParticleRenderMode::kBillboard ? std::numbers::sqrt2_v<float> / 2 : 1);
}

Lanes QuadWriter::Gather() const
{
    const auto load = [this]<class T>(const dynamic_array<T>& array)
    {
        return std::conditional_t<std::is_same_v<T, float>, Float4, UInt4>{array[m_Indices[0]], array[m_Indices[1]],
                                                                           array[m_Indices[2]], array[m_Indices[3]]};
    };
    const auto loadVectors = [&](const ParticleVectors& vectors)
    { return Vector3x4(load(vectors.x), load(vectors.y), load(vectors.z)); };

    const ParticleBuffer& p = m_Particles;
    Lanes lanes;
    lanes.position = loadVectors(p.position);
    lanes.velocity = loadVectors(p.velocity) + loadVectors(p.animatedVelocity);
    // The modifier goes into the velocity itself, so streaks and records both see it.
    if (p.hasSpeedModifier)
        lanes.velocity = lanes.velocity * load(p.speedModifier);
    lanes.rotation = p.rotation3D ? loadVectors(p.rotation) : Vector3x4(Splat(0), Splat(0), load(p.rotation.z));
    // Has to follow the loading of the rotation, which would overwrite it.
    lanes.rotation.z += m_Shape.GetRoll();
    lanes.sizeX = load(p.GetSizes().x);
    lanes.sizeY = p.size3D ? load(p.GetSizes().y) : lanes.sizeX;
    lanes.age = load(p.agePercent);
    lanes.seed = load(p.randomSeed);
    lanes.frame = m_Prepass.sheet ? load(m_Prepass.sheetFrames) : Splat(0);

    const Matrix4x4f& matrix = m_Geometry.localToWorld;
    lanes.center = Multiply(Matrix3x3f(matrix), lanes.position) + Vector3x4(matrix.GetPosition()) +
                   Vector3x4(m_ShadowOffset) * lanes.sizeX;
    return lanes;
}

/// Changes the sizes as the sprite and the screen want them.
void QuadWriter::Resize(Lanes& lanes) const
{
    // Uses the sizes before the sprite changes them. The sprite's own offset is then added in its
    // changed sizes. The limits below don't reduce the pivot.
    lanes.pivot = {m_Pivot.x * lanes.sizeX, m_Pivot.y * lanes.sizeY, m_Pivot.z * lanes.sizeX};
    if (m_Prepass.sheetChannels && m_Prepass.sheet->mode == UVModule::Mode::kSprites)
        for (int lane = 0; lane < 4; ++lane)
        {
            const ParticleSpriteInfo& sprite = GetSprite(*m_Prepass.sheet, lanes.frame[lane]);
            lanes.sizeX[lane] *= sprite.sizeScale.x;
            lanes.sizeY[lane] *= sprite.sizeScale.y;
            lanes.pivot.x[lane] += sprite.pivotOffset.x * lanes.sizeX[lane];
            lanes.pivot.y[lane] += sprite.pivotOffset.y * lanes.sizeY[lane];
        }

    const Float4 depth = m_DepthRow.x * lanes.position.x + m_DepthRow.y * lanes.position.y +
                         m_DepthRow.z * lanes.position.z + m_DepthRow.w;
    const Float4 least = m_LimitSlopes.x * depth + m_LimitOffsets.x;
    const Float4 most = m_LimitSlopes.y * depth + m_LimitOffsets.y;
    // The lower bound keeps the division below from dividing by zero.
    const Float4 size = Max(Max(lanes.sizeX, lanes.sizeY), Splat(1e-6F));
    // In perspective, a minimum above 0 makes `least` negative behind the camera, and such
    // particles shrink to nothing.
    Float4 half = least >= 0 ? Max(size, least) * 0.5F : Splat(0);
    half = most >= 0 ? Min(half, most * 0.5F) : half;
    // One factor for both sides keeps their proportions. With sizes of 4 and 1 and a maximum of 2,
    // half is 1 and the factor 0.25, so the half sizes are 1 and 0.25.
    const Float4 factor = lanes.age < 100 ? half / size : Splat(0); // the dead become points
    lanes.halfWidth = lanes.sizeX * factor;
    lanes.halfHeight = lanes.sizeY * factor;
}

// Sets the values that the four vertices of a particle share. The centre is that of the particle,
// without the pivot.
void QuadWriter::WriteRecordValues(const Lanes& lanes)
{
    const Vector3x4 velocity = Multiply(Matrix3x3f(m_Geometry.localToWorld), lanes.velocity);
    const Float4 speed = Magnitude(velocity);
    for (int lane = 0; lane < 4; ++lane)
    {
        uint8_t* const record = m_Prepass.GetRecord(m_Indices[lane]);
        const auto get = [lane](const Vector3x4& v) { return Vector3f(v.x[lane], v.y[lane], v.z[lane]); };
        SetParticleRecordValue(record, m_Layout, kStreamCenter, get(lanes.center));
        SetParticleRecordValue(record, m_Layout, kStreamVelocity, get(velocity));
        SetParticleRecordValue(record, m_Layout, kStreamSpeed, speed[lane]);
    }
}

void QuadWriter::WriteQuadVertices(size_t i)
{
    // The last group is filled up with the last particle: with 5 particles, the second group has
    // the fifth one four times. Its copies are written, too, so the memory must have room for the
    // count rounded up to a multiple of four.
    for (size_t lane = 0; lane < 4; ++lane)
        m_Indices[lane] = m_Prepass.GetParticle(std::min(i + lane, m_Particles.GetCount() - 1));
    Lanes lanes = Gather();
    Resize(lanes);
    Quads quads = m_Shape(lanes);
    const bool isMirrored = m_Shape.IsMirrored();
    if (isMirrored) // begins at the other end of each side, or else it would be seen, and lit, from behind
    {
        std::swap(quads.corners[0], quads.corners[1]);
        std::swap(quads.corners[2], quads.corners[3]);
        // Also turns the face's normal round, since that is the cross product of these two.
        std::swap(quads.toFirst, quads.toSecond);
    }

    // Normals lean outward, as if the particle were round.
    const Vector3x4 toFirst = NormalizeSafe(quads.toFirst, Vector3f::kXAxis);
    const Vector3x4 toSecond = NormalizeSafe(quads.toSecond, Vector3f::kYAxis);
    // The weights of the flat and the outward part add up to 1. Opposite corners lean in opposite
    // directions.
    const Vector3x4 face = Cross(toFirst, toSecond) * Splat(1 - m_NormalBend);
    const Vector3x4 first = toFirst * Splat(m_NormalBend), second = toSecond * Splat(m_NormalBend);
    const Vector3x4 normals[] = {face + first, face + second, face - first, face - second};

    constexpr uint32_t kFlipXOffset = 693089735, kFlipYOffset = 13945730;
    // Drawn from the seed alone, so a particle keeps its flips from frame to frame. The two
    // offsets make the axes independent of each other.
    const Int4 flipX = ParticleSeedRandom(lanes.seed, kFlipXOffset) < m_Look.flip.x;
    const Int4 flipY = ParticleSeedRandom(lanes.seed, kFlipYOffset) < m_Look.flip.y;

    QuadUVs uvs, nextUVs;
    // ComputeSheetUVs needs whole frames, and the fraction would shift the tile sideways.
    const Float4 frame = Floor(lanes.frame);
    if (m_Prepass.sheetChannels & 1)
        ComputeSheetUVs(*m_Prepass.sheet, frame, uvs);
    // Skipped when the record has no place for the result.
    if (m_Prepass.sheetChannels & 2 && m_Layout.Has(kStreamUV2))
    {
        Float4 next = frame;
        for (int lane = 0; lane < 4; ++lane)
            next[lane] = float(m_Prepass.sheet->GetNextFrame(int32_t(frame[lane])));
        ComputeSheetUVs(*m_Prepass.sheet, next, nextUVs);
    }
    if (m_Layout.HasRecords())
        WriteRecordValues(lanes);

    for (int lane = 0; lane < 4; ++lane)
    {
        const auto get = [lane](const Vector3x4& v) { return Vector3f(v.x[lane], v.y[lane], v.z[lane]); };
        // Swapping the corners of a mirrored quad would also swap its picture. Counting that as a
        // flip puts the picture back where it was, and a particle's own flip then cancels it.
        const bool isFlippedX = (flipX[lane] != 0) != isMirrored, isFlippedY = flipY[lane] != 0;
        const Vector3f right = get(quads.corners[1]) - get(quads.corners[0]);
        // The tangent follows the direction in which u grows, so it turns with a flip. Its w
        // changes sign when just one axis is flipped.
        const Vector4f tangent(NormalizeSafe(isFlippedX ? -right : right), isFlippedX != isFlippedY ? 1 : -1);
        uint8_t* const record = m_Layout.HasRecords() ? m_Prepass.GetRecord(m_Indices[lane]) : nullptr;
        for (int k = 0; k < 4; ++k)
        {
            // Corners are numbered clockwise, so ^ 1 exchanges left and right (0 with 1, 2 with 3)
            // and ^ 3 exchanges top and bottom (0 with 3, 1 with 2). With both flips, corner 0
            // takes the coordinates of corner 2.
            const int source = k ^ (isFlippedX ? 1 : 0) ^ (isFlippedY ? 3 : 0);
            const Vector2f uv(uvs.u[source][lane], uvs.v[source][lane]);
            m_Writer.Put(get(quads.corners[k]));
            if (m_Layout.Has(kStreamNormal))
                m_Writer.Put(get(normals[k]));
            if (m_Layout.Has(kStreamTangent))
                m_Writer.Put(tangent);
            if (m_Layout.Has(kStreamColor))
                m_Writer.Put(m_Prepass.colors[m_Indices[lane]]);
            if (!record)
            {
                // A vertex without a record ends after one set, so the layout must have been made
                // for one.
                m_Writer.Put(uv);
                continue;
            }
            SetParticleRecordValue(record, m_Layout, kStreamUV, uv);
            SetParticleRecordValue(record, m_Layout, kStreamUV2,
                                   Vector2f(nextUVs.u[source][lane], nextUVs.v[source][lane]));
            // These three differ between the corners and are overwritten for each before the
            // record is copied.
            SetParticleRecordValue(record, m_Layout, kStreamVertexIndex, float(k));
            m_Writer.PutBytes(record, m_Layout.GetRecordSize());
        }
    }
}
} // namespace

void WriteParticleQuads(const ParticleSystemGeometryJob& geometry, ParticlePrepass& prepass, void* vertices)
{
    QuadWriter writer(geometry, prepass, vertices);
    // Writes whole groups of four, in the order of drawing. Without particles, nothing is written.
    for (size_t i = 0; i < geometry.GetParticles().GetCount(); i += 4)
        writer.WriteQuadVertices(i);
}
