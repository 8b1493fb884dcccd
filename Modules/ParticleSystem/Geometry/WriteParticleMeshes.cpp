/*
 * Places a mesh for each particle and writes it in one of two forms: as finished vertices and
 * indices, or as one instance per particle with axes, position and further data. In both, a
 * MeshPlacer first settles what is the same for the whole system and then yields a MeshPlace per
 * particle. Colours, sheet frames, records and the order of drawing come from the prepass. Records
 * serve as scratch memory: values are set in them and then copied out, so the setting has to come
 * first.
 */
#include "Modules/ParticleSystem/Geometry/ParticleSystemGeometryJob.h"
#include "Modules/ParticleSystem/Geometry/ParticleVertexWriter.h"
#include "Runtime/Math/QuaternionMath.h"

#include <algorithm>
#include <cmath>

// Without an explicit index, the choice depends on the seed and the weights alone, so a particle
// gets the same mesh at each call. An index of -1 means that there is none; others are clamped to
// the meshes there are.
int32_t ParticleMeshChoice::operator()(uint32_t seed, int32_t explicitIndex) const
{
    constexpr uint32_t kRandomOffset = 0xBC524E5F;
    if (count < 2)
        return 0;
    if (explicitIndex != -1)
        return std::clamp(explicitIndex, 0, count - 1);
    XorshiftRandom random;
    random.SetSeed(seed + kRandomOffset);
    const uint32_t drawn = random.Next();
    if (totalWeight == 0)
        return int32_t(drawn % uint32_t(count));
    // Walks along the weights until the drawn share is used up. With weights 1 and 3, a share of
    // 0.2 gives 0.8, which is less than 1: mesh 0. A share of 0.5 gives 2, so mesh 0 is passed.
    // The bound at count - 1 catches a share of 1 and errors of rounding.
    float rest = totalWeight * float(drawn & 0x7FFFFF) * (1.0F / 0x7FFFFF);
    int32_t mesh = 0;
    for (; mesh < count - 1 && weights[mesh] <= rest; ++mesh)
        rest -= weights[mesh];
    return mesh;
}

namespace
{
/// The place of a mesh that is drawn for a particle.
struct MeshPlace
{
    Vector3f GetPoint(const Vector3f& p) const { return axes.MultiplyVector3(p) + position; }

    Matrix3x3f axes; ///< with the size
    Vector3f position;
};

// Refers to the job and its particles, which must outlive it. The constructor settles alignment,
// scale, pivot and roll; the call operator combines them with the values of one particle.
class MeshPlacer
{
public:
    explicit MeshPlacer(const ParticleSystemGeometryJob& geometry);

    MeshPlace operator()(size_t i) const;

private:
    Matrix3x3f GetBasis(size_t i, const Vector3f& center) const;
    Matrix3x3f GetOwnRotation(size_t i) const;
    Vector3f GetSize(size_t i) const;

    const ParticleSystemGeometryJob& m_Geometry;
    const ParticleBuffer& m_Particles;
    const ParticleRenderAlignment m_Alignment;
    Matrix3x3f m_Basis;
    Vector3f m_Scale;
    Vector3f m_Pivot;
    float m_Roll = 0;
};

MeshPlacer::MeshPlacer(const ParticleSystemGeometryJob& geometry)
    : m_Geometry(geometry)
    , m_Particles(geometry.GetParticles())
    , m_Alignment(geometry.look.alignment == ParticleRenderAlignment::kFacing && geometry.view.isShadowPass
                      ? ParticleRenderAlignment::kView
                      : geometry.look.alignment)
    , m_Scale(geometry.scale)
{
    const Vector3f& pivot = geometry.look.pivot;
    // The pivot is measured in sizes of the bounds: 0.5 in bounds that are 2 wide moves the mesh
    // by 1 along its x axis, before the particle's own size. Empty bounds give nothing to measure
    // by.
    m_Pivot = geometry.meshes.bounds.IsEmpty()
                  ? Vector3f::kZero
                  : Scale(geometry.meshes.bounds.m_Max - geometry.meshes.bounds.m_Min, {pivot.x, pivot.y, -pivot.z});
    switch (m_Alignment)
    {
    case ParticleRenderAlignment::kWorld:
        m_Basis.SetIdentity();
        return;
    case ParticleRenderAlignment::kLocal:
        if (geometry.isInLocalSpace)
        {
            // This matrix has the scale in it already. With m_Scale left as it was, the scale
            // would count twice.
            m_Basis = geometry.localToWorld;
            m_Scale = Vector3f::kOne;
        }
        else
            QuaternionToMatrix(geometry.emitterRotation, m_Basis);
        return;
    case ParticleRenderAlignment::kVelocity:
        // The basis differs from particle to particle here, so GetBasis computes it and m_Basis
        // stays unset.
        return;
    default:
        m_Basis = geometry.view.fromView;
        m_Basis.SetColumn(2, -m_Basis.GetColumn(2)); // meshes look where the camera does
        // The cases above have returned by now, so a roll is taken out only where meshes follow
        // the camera.
        if (!geometry.look.allowRoll)
            m_Roll = geometry.view.GetRoll();
    }
}

// Facing meshes look along the line from the camera to the particle, moving ones along their
// velocity in the world. The other alignments share one basis. Where a direction has no length, as
// for a particle at rest or one that moves straight up, a fixed axis takes its place.
Matrix3x3f MeshPlacer::GetBasis(size_t i, const Vector3f& center) const
{
    const bool isFacing = m_Alignment == ParticleRenderAlignment::kFacing;
    if (!isFacing && m_Alignment != ParticleRenderAlignment::kVelocity)
        return m_Basis;
    const Matrix4x4f& camera = m_Geometry.view.fromView;
    const Vector3f way = m_Particles.velocity.Get(i) + m_Particles.animatedVelocity.Get(i);
    const Vector3f forward = NormalizeSafe(
        isFacing ? center - camera.GetPosition() : m_Geometry.localToWorld.MultiplyVector3(way), Vector3f::kZAxis);
    const Vector3f right =
        NormalizeSafe(Cross(isFacing ? camera.GetAxis(1) : Vector3f::kYAxis, forward), Vector3f::kXAxis);
    Matrix3x3f basis;
    basis.SetBasis(right, Cross(forward, right), forward);
    return basis;
}

Matrix3x3f MeshPlacer::GetOwnRotation(size_t i) const
{
    Matrix3x3f rotation;
    if (m_Particles.rotation3D)
    {
        // The roll is a turn about z, so it can come straight off that angle.
        const Vector3f angles = m_Particles.rotation.Get(i) - Vector3f(0, 0, m_Roll);
        QuaternionToMatrix(EulerToQuaternion(m_Geometry.alignsToDirection ? -angles : angles), rotation);
        return rotation;
    }
    const Vector3f axis = m_Particles.hasAxisOfRotation ? m_Particles.axisOfRotation.Get(i) : Vector3f::kYAxis;
    // The single angle is kept in z, although the mesh turns about y or about the particle's own
    // axis.
    rotation.SetAxisAngle(NormalizeSafe(axis, Vector3f::kYAxis), m_Particles.rotation.z[i]);
    if (m_Roll != 0)
    {
        // The axis above need not be z, so the roll can't be taken off the angle and needs a
        // matrix of its own.
        Matrix3x3f roll;
        roll.SetAxisAngle(Vector3f::kZAxis, -m_Roll);
        rotation *= roll;
    }
    return rotation;
}

/// Negative where the mesh is mirrored.
Vector3f MeshPlacer::GetSize(size_t i) const
{
    constexpr uint32_t kFlipOffset = 0xEE4F2BC1;
    // Dead particles get no size instead of being left out. Their vertices and indices are still
    // written, which keeps the counts independent of age. The negated comparison treats an age
    // that is not a number as dead, too.
    if (!(m_Particles.agePercent[i] < 100))
        return Vector3f::kZero;
    const ParticleVectors& sizes = m_Particles.GetSizes();
    Vector3f size = m_Particles.size3D ? sizes.Get(i) : Vector3f::kOne * sizes.x[i];
    XorshiftRandom random;
    random.SetSeed(m_Particles.randomSeed[i] + kFlipOffset);
    // A number is drawn for each axis even where its chance is 0, so that a change to one axis
    // doesn't alter the others. With a chance of 0.25, a draw of 0.1 mirrors the axis.
    for (int axis = 0; axis < 3; ++axis)
        if (random.GetFloat() < m_Geometry.look.flip[axis])
            size[axis] = -size[axis];
    return size;
}

MeshPlace MeshPlacer::operator()(size_t i) const
{
    const Vector3f center = m_Geometry.localToWorld.MultiplyPoint3(m_Particles.position.Get(i));
    const Matrix3x3f basis = GetBasis(i, center), rotation = GetOwnRotation(i);
    const Vector3f size = GetSize(i);
    MeshPlace place;
    // From the mesh outwards: the size along its own axes, its rotation, the scale along the axes
    // of the basis, then the basis. With an uneven scale a turned mesh is sheared, so these
    // columns need not stand at right angles.
    for (int axis = 0; axis < 3; ++axis)
        place.axes.SetColumn(axis, basis.MultiplyVector3(Scale(m_Scale, rotation.GetColumn(axis)) * size[axis]));
    // Sent through the axes, the pivot turns and grows with the mesh.
    place.position = center + place.axes.MultiplyVector3(m_Pivot);
    return place;
}

/// The matrix for directions that stand on a surface. Meshes that are flattened keep such directions, too.
Matrix3x3f GetNormalMatrix(const Matrix3x3f& axes)
{
    const Vector3f x = axes.GetColumn(0), y = axes.GetColumn(1), z = axes.GetColumn(2);
    const float squared = SqrMagnitude(x) + SqrMagnitude(y) + SqrMagnitude(z);
    // The cross products below are the inverse transpose times the determinant, but need no
    // inverse: with z = 0, x and y still yield the normal of the flat mesh. A negative determinant
    // would reverse them, hence the sign. The division keeps the numbers moderate but doesn't give
    // unit length, so callers normalize. A mesh of size zero gets a matrix of zeros.
    const float factor = squared > 1e-30F ? (Dot(x, Cross(y, z)) < 0 ? -1 : 1) / squared : 0;
    Matrix3x3f normals;
    normals.SetBasis(Cross(y, z) * factor, Cross(z, x) * factor, Cross(x, y) * factor);
    return normals;
}

/// Maps a particle's texture coordinates to its frame on a sheet.
struct SheetMap
{
    SheetMap() = default;
    // The inset comes off at both ends: the scale loses it twice and the corner moves in by one.
    // This keeps the picture off the edges of neighbouring tiles.
    SheetMap(const Vector2f& size, const Vector2f& corner)
        : scale(size * (1 - 2 * UVModule::kInset)), offset(corner + size * UVModule::kInset)
    {
    }
    Vector2f Map(const Vector2f& uv) const { return {uv.x * scale.x + offset.x, uv.y * scale.y + offset.y}; }

    // Until a sheet is set, coordinates pass unchanged.
    Vector2f scale = {1, 1};
    Vector2f offset = {0, 0};
};

SheetMap GetSheetMap(const UVModule& sheet, int32_t frame)
{
    if (sheet.mode == UVModule::Mode::kSprites)
    {
        const auto last = int32_t(sheet.spriteRenderInfo.size()) - 1;
        const float(&rect)[4] = sheet.spriteRenderInfo[size_t(std::clamp(frame, 0, last))].uvRect;
        // The rectangle holds the least u and v, then the greatest.
        return {{rect[2] - rect[0], rect[3] - rect[1]}, {rect[0], rect[1]}};
    }
    const Vector2f tile(1 / float(sheet.tilesX), 1 / float(sheet.tilesY));
    // Frames are counted in rows from the top, while v grows upwards. With 4 by 2 tiles, frame 5
    // is in row 1 and column 1, so its corner is at u = 0.25 and v = 1 - 0.5 - 0.5 = 0.
    const int32_t row = frame / sheet.tilesX, column = frame % sheet.tilesX;
    return {tile, {float(column) * tile.x, 1 - tile.y - float(row) * tile.y}};
}

// Sets centre, velocity and speed, in world space, as far as the layout has them. Has to run
// before the record is copied out.
void WriteParticleMotion(uint8_t* record, const ParticleSystemGeometryJob& geometry, uint32_t particle,
                         const Vector3f& center)
{
    const ParticleBuffer& particles = geometry.GetParticles();
    const Vector3f own = (particles.velocity.Get(particle) + particles.animatedVelocity.Get(particle)) *
                         (particles.hasSpeedModifier ? particles.speedModifier[particle] : 1);
    const Vector3f velocity = geometry.localToWorld.MultiplyVector3(own);
    SetParticleRecordValue(record, geometry.layout, kStreamCenter, center);
    SetParticleRecordValue(record, geometry.layout, kStreamVelocity, velocity);
    SetParticleRecordValue(record, geometry.layout, kStreamSpeed, Magnitude(velocity));
}

// Appends values without gaps. The order in Write is therefore that of the channels: position,
// normal, tangent, colour, then record or texture coordinates. A value that the layout has but
// Write leaves out, or the reverse, would shift all that follows.
class MeshVertexWriter
{
public:
    MeshVertexWriter(const ParticleSystemGeometryJob& geometry, ParticlePrepass& prepass, void* vertices)
        : m_Geometry(geometry), m_Layout(geometry.layout), m_Prepass(prepass), m_Writer(vertices)
    {
    }

    void Write(const ParticleMesh& mesh, uint32_t particle, const MeshPlace& place, bool isMirrored);

private:
    void WriteUV(uint8_t* record, uint32_t set, const Vector2f& uv, float frame);

    const ParticleSystemGeometryJob& m_Geometry;
    const ParticleVertexLayout& m_Layout;
    ParticlePrepass& m_Prepass;
    ParticleVertexWriter m_Writer;
};

/// Writes texture coordinates into the record, or into the vertex when there is no record.
void MeshVertexWriter::WriteUV(uint8_t* record, uint32_t set, const Vector2f& uv, float frame)
{
    if (record)
        return SetParticleRecordValue(record, m_Layout, ParticleVertexStream(kStreamUV + set), uv);
    m_Writer.Put(uv);
    // The second set is four floats wide, as ForMeshes laid it out. Frame 2.75 adds a blend of
    // 0.75 and then 2.75 itself.
    if (set == 1)
        m_Writer.Put(Vector2f(frame - std::trunc(frame), frame));
}

void MeshVertexWriter::Write(const ParticleMesh& mesh, uint32_t particle, const MeshPlace& place, bool isMirrored)
{
    uint8_t* const record = m_Layout.HasRecords() ? m_Prepass.GetRecord(particle) : nullptr;
    if (record)
        WriteParticleMotion(record, m_Geometry, particle, place.position);
    const Matrix3x3f normalMatrix = GetNormalMatrix(place.axes);
    const UVModule* const sheet = m_Prepass.sheet;
    const float frame = sheet ? m_Prepass.sheetFrames[particle] : 0;
    SheetMap maps[ParticleMesh::kMaxUVs];
    // Bit i stands for set i. The first set shows the current frame, later ones the next.
    for (int i = 0; i < ParticleMesh::kMaxUVs; ++i)
        if (m_Prepass.sheetChannels >> i & 1)
            maps[i] = GetSheetMap(*sheet, i > 0 ? sheet->GetNextFrame(int32_t(frame)) : int32_t(frame));
    // With a record, sets that the layout lacks are dropped by SetParticleRecordValue, so trying
    // them all does no harm. Without one, each set takes room in the vertex, and the number has to
    // match the layout.
    const uint32_t uvCount = record ? ParticleMesh::kMaxUVs : m_Layout.GetUVCount();
    for (uint32_t i = 0; i < mesh.GetVertexCount(); ++i)
    {
        m_Writer.Put(place.GetPoint(mesh.positions[i]));
        if (m_Layout.Has(kStreamNormal))
            m_Writer.Put(NormalizeSafe(normalMatrix.MultiplyVector3(mesh.normals[i])));
        if (m_Layout.Has(kStreamTangent))
        {
            const Vector4f& tangent = mesh.tangents[i];
            // Mirroring reverses the third direction that shaders derive from normal and tangent;
            // the sign in w makes up for it.
            m_Writer.Put(Vector4f(NormalizeSafe(normalMatrix.MultiplyVector3(tangent.GetXYZ())),
                                  isMirrored ? -tangent.w : tangent.w));
        }
        if (m_Layout.Has(kStreamColor))
            m_Writer.Put(MultiplyRoughly(mesh.colors[i], m_Prepass.colors[particle]));
        for (uint32_t set = 0; set < uvCount; ++set)
            WriteUV(record, set, maps[set].Map(mesh.uvs[set][i]), m_Prepass.sheetChannels & 2 ? frame : 0);
        if (record)
        {
            // The vertices of a particle share one record. Texture coordinates and number are
            // overwritten for each vertex, the rest stays, and then the whole is copied.
            SetParticleRecordValue(record, m_Layout, kStreamVertexIndex, float(i));
            m_Writer.PutBytes(record, m_Layout.GetRecordSize());
        }
    }
}

/// Writes a mesh's triangles. When it is mirrored, their outer sides stay outside, and what is painted over the others
/// stays on top.
template <class Index>
void WriteTriangles(const ParticleMesh& mesh, uint32_t firstVertex, bool isMirrored, Index*& out)
{
    // Corners 0, 1, 2 are written as 2, 1, 0 for a mirrored mesh, while the triangles keep their
    // order. `out` is left behind the last index, where the next mesh begins.
    for (size_t i = 0; i < mesh.triangles.size(); i += 3)
        for (const size_t corner : {isMirrored ? 2 : 0, 1, isMirrored ? 0 : 2})
            *out++ = Index(firstVertex + mesh.triangles[i + corner]);
}
} // namespace

void WriteParticleMeshes(const ParticleSystemGeometryJob& geometry, ParticlePrepass& prepass, void* vertices,
                         void* indices, uint32_t indexSize)
{
    const MeshPlacer getPlace(geometry);
    MeshVertexWriter writer(geometry, prepass, vertices);
    // Both point to the same memory. The size of an index decides which of them is used and moves
    // on.
    auto* shortIndices = static_cast<uint16_t*>(indices);
    auto* longIndices = static_cast<uint32_t*>(indices);
    uint32_t vertexCount = 0, indexCount = 0;
    for (size_t i = 0; i < geometry.GetParticles().GetCount(); ++i)
    {
        const uint32_t particle = prepass.GetParticle(i);
        const ParticleMesh& mesh = *geometry.meshes.meshes[geometry.meshes.GetIndex(geometry.GetParticles(), particle)];
        // Tested before anything is written, so a mesh goes in whole or not at all, and no index
        // points to a vertex that was left out. After the first mesh that doesn't fit, smaller
        // ones aren't tried.
        if (vertexCount + mesh.GetVertexCount() > geometry.meshes.vertexCount ||
            indexCount + mesh.GetIndexCount() > geometry.meshes.indexCount)
            break; // there is no room for all
        const MeshPlace place = getPlace(particle);
        // The determinant takes in basis, scale and flips at once: two mirrored axes cancel out,
        // and a mesh without size counts as not mirrored.
        const bool isMirrored = place.axes.GetDeterminant() < 0;
        writer.Write(mesh, particle, place, isMirrored);
        if (indexSize == sizeof(uint16_t))
            WriteTriangles(mesh, vertexCount, isMirrored, shortIndices);
        else
            WriteTriangles(mesh, vertexCount, isMirrored, longIndices);
        vertexCount += mesh.GetVertexCount();
        indexCount += mesh.GetIndexCount();
    }
}

void WriteParticleInstances(const ParticleSystemGeometryJob& geometry, ParticlePrepass& prepass, void* instances)
{
    const ParticleMeshSet& meshes = geometry.meshes;
    uint32_t next[ParticleRendererSettings::kMaxMeshes] = {};
    // Gives each mesh a run of slots. With 3 and 2 instances, the meshes start at slots 0, 3 and
    // 5.
    for (int i = 1; i < ParticleRendererSettings::kMaxMeshes; ++i)
        next[i] = next[i - 1] + meshes.instanceCounts[i - 1];

    const MeshPlacer getPlace(geometry);
    const ParticleBuffer& particles = geometry.GetParticles();
    for (size_t i = 0; i < particles.GetCount(); ++i)
    {
        const uint32_t particle = prepass.GetParticle(i);
        const MeshPlace place = getPlace(particle);
        // Particles of one mesh lie side by side, in the order of drawing. The counts must stem
        // from the same choice of meshes, or one run would spill into the next.
        const uint32_t slot = next[meshes.GetIndex(particles, particle)]++;
        ParticleVertexWriter writer(static_cast<uint8_t*>(instances) + size_t(slot) * meshes.instanceSize);
        writer.Put(place.axes);
        writer.Put(place.position);
        if (geometry.layout.Has(kStreamColor))
            writer.Put(prepass.colors[particle]);
        if (!geometry.layout.HasRecords())
        {
            // Written even without a sheet, so that what an instance holds depends on the layout
            // alone.
            writer.Put(prepass.sheet ? prepass.sheetFrames[particle] : 0.0F);
            continue;
        }
        uint8_t* const record = prepass.GetRecord(particle);
        WriteParticleMotion(record, geometry, particle, place.position);
        writer.PutBytes(record, geometry.layout.GetRecordSize());
    }
}
