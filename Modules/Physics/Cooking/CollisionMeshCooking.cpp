#include "Modules/Physics/Cooking/CollisionMeshCooking.h"

#include "Modules/Physics/Cooking/CollisionGeometry.h"
#include "Modules/Physics/Cooking/FastCooker.h"
#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/PhysicsSDK.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Transform/TransformHierarchy.h"

#include <algorithm>

// Everything here is said of the mesh by its instance ID.
#define LogMeshError(format) LogErrorObject(mesh.GetInstanceID(), format, mesh.GetName())
#define LogMeshWarning(format) LogWarningObject(mesh.GetInstanceID(), format, mesh.GetName())

namespace
{
class ByteArrayStream final : public PxOutputStream
{
public:
    explicit ByteArrayStream(dynamic_array<uint8_t>& bytes) : m_Bytes(bytes) {}

    uint32_t write(const void* source, uint32_t count) override
    {
        const auto* bytes = static_cast<const uint8_t*>(source);
        m_Bytes.insert(m_Bytes.end(), bytes, bytes + count);
        return count;
    }

private:
    dynamic_array<uint8_t>& m_Bytes;
};

PxCookingParams ChooseParameters(uint32_t options)
{
    PxCookingParams parameters(GetPhysicsSDK()->getTolerancesScale());
    parameters.convexMeshCookingType = PxConvexMeshCookingType::eQUICKHULL;
    if (!(options & kEnableMeshCleaning))
        parameters.meshPreprocessParams = PxMeshPreprocessingFlag::eDISABLE_CLEAN_MESH;
    if (options & kUseFastMidphase)
    {
        parameters.midphaseDesc.setToDefault(PxMeshMidPhase::eBVH34);
        parameters.midphaseDesc.mBVH34Desc.numPrimsPerLeaf = 4;
    }
    else
    {
        parameters.midphaseDesc.setToDefault(PxMeshMidPhase::eBVH33);
        parameters.midphaseDesc.mBVH33Desc.meshSizePerformanceTradeOff = 0.55F;
        parameters.midphaseDesc.mBVH33Desc.meshCookingHint = options & kCookForFasterSimulation
                                                                 ? PxMeshCookingHint::eSIM_PERFORMANCE
                                                                 : PxMeshCookingHint::eCOOKING_PERFORMANCE;
    }
    return parameters;
}

/// The result of cooking. There is a mesh only when the data don't go into a stream.
struct CookingResult
{
    PxBase* mesh = nullptr;
    bool isSuccess = false;
};

CookingResult CookConvex(const Mesh& mesh, const CollisionGeometry& geometry, PxCooking& cooking,
                         PxOutputStream* stream)
{
    PxConvexMeshDesc description;
    description.points.count = uint32_t(geometry.vertices.size());
    description.points.stride = sizeof(Vector3f);
    description.points.data = geometry.vertices.data();
    description.flags = PxConvexFlag::eCOMPUTE_CONVEX;
    description.vertexLimit = 255;
    description.quantizedCount = 255;

    CookingResult result;
    PxConvexMeshCookingResult::Enum outcome = PxConvexMeshCookingResult::eSUCCESS;
    if (stream)
        result.isSuccess =
            cooking.cookConvexMesh(description, *stream, &outcome) && outcome == PxConvexMeshCookingResult::eSUCCESS;
    else
        result.mesh = cooking.createConvexMesh(description, GetPhysicsSDK()->getPhysicsInsertionCallback(), &outcome);
    switch (outcome)
    {
    case PxConvexMeshCookingResult::eSUCCESS:
        break;
    case PxConvexMeshCookingResult::eZERO_AREA_TEST_FAILED:
        LogMeshError("Failed to create Convex Mesh from source mesh \"%s\". Couldn't pick 4 vertices that don't form a "
                     "single zero-area triangle.");
        break;
    case PxConvexMeshCookingResult::ePOLYGONS_LIMIT_REACHED:
        LogMeshWarning("Couldn't create a Convex Mesh from source mesh \"%s\" within the maximum polygons limit (256). "
                       "The partial hull will be used. Consider simplifying your mesh.");
        break;
    case PxConvexMeshCookingResult::eFAILURE:
        LogMeshError("Failed to create Convex Mesh from source mesh \"%s\". An internal unspecified error has occured "
                     "that could mean the Quickhull algorithm found the input mesh topologically challenging. ");
        break;
    default:
        LogMeshError("Failed to create Convex Mesh from source mesh \"%s\". Unexpected error happened.");
    }
    return result;
}

CookingResult CookTriangles(const Mesh& mesh, const CollisionGeometry& geometry, uint32_t options, bool isMirrored,
                            PxCooking& cooking, PxOutputStream* stream)
{
    if (geometry.indices.size() < 3)
    {
        LogMeshError("\"%s\" mesh must have at least one non-degenerate triangle to be a valid collision mesh.");
        return {};
    }
    const auto triangleCount = uint32_t(geometry.indices.size() / 3);
    constexpr uint32_t kFastMidphaseLimit = 2097152;
    if (options & kUseFastMidphase && triangleCount >= kFastMidphaseLimit)
        LogMeshWarning("\"%s\" mesh has over 2,097,152 triangles in it, and is using the Fast Midphase option. This "
                       "might cause certain collisions to not be detected correctly due to an issue in the physics "
                       "engine. If you observe that in your project, a workaround could be to turn off the Fast "
                       "Midphase option for this particular mesh.");
    PxTriangleMeshDesc description;
    description.points.count = uint32_t(geometry.vertices.size());
    description.points.stride = sizeof(Vector3f);
    description.points.data = geometry.vertices.data();
    description.triangles.count = triangleCount;
    description.triangles.stride = 3 * sizeof(uint32_t);
    description.triangles.data = geometry.indices.data();
    if (isMirrored)
        description.flags = PxMeshFlag::eFLIPNORMALS;

    CookingResult result;
    if (!stream)
    {
        result.mesh = cooking.createTriangleMesh(description, GetPhysicsSDK()->getPhysicsInsertionCallback());
        return result;
    }
    PxTriangleMeshCookingResult::Enum outcome = PxTriangleMeshCookingResult::eSUCCESS;
    result.isSuccess = cooking.cookTriangleMesh(description, *stream, &outcome);
    if (outcome == PxTriangleMeshCookingResult::eLARGE_TRIANGLE)
        LogMeshError("Failed to create Physics Mesh from source mesh \"%s\". One of the triangles is too large. It's "
                     "recommended to tesselate the large triangles.");
    else if (outcome == PxTriangleMeshCookingResult::eFAILURE)
        LogMeshError("Failed to create Physics Mesh from source mesh \"%s\". An unknown error has happened.");
    result.isSuccess &= outcome == PxTriangleMeshCookingResult::eSUCCESS;
    return result;
}

/// The longest side of the geometry, wherever it lies.
float GetSize(const CollisionGeometry& geometry)
{
    Vector3f min = Vector3f::kInfinity, max = -min;
    for (const Vector3f& vertex : geometry.vertices)
    {
        min = Min(min, vertex);
        max = Max(max, vertex);
    }
    const Vector3f size = max - min;
    return std::max({size.x, size.y, size.z});
}

CookingResult Cook(const Mesh& mesh, bool convex, uint32_t options, const Matrix4x4f& transform, uint32_t transformType,
                   PxOutputStream* stream)
{
    CollisionGeometry geometry;
    if (!GetPhysicsSDK() || !geometry.Extract(mesh))
        return {};
    if (geometry.vertices.size() < 3)
    {
        LogMeshError("\"%s\" mesh must have at least three distinct vertices to be a valid collision mesh.");
        return {};
    }
    if (transformType != 0)
        TransformVectors(transform, geometry.vertices.data(), geometry.vertices.data(), int(geometry.vertices.size()));

    // For a faster simulation, PhysX adds up the surfaces of all triangles. It never ends when no float holds them.
    constexpr float kImmense = 1e14F;
    const float size = GetSize(geometry);
    if (size > kImmense)
        options &= ~uint32_t(kCookForFasterSimulation);
    PxCookingParams parameters = ChooseParameters(options);
    // Hulls leave out what stands out less, by a length that would take coins their shape.
    constexpr float kSmall = 0.2F;
    parameters.planeTolerance *= std::min(size / kSmall, 1.0F);
    PxCooking* cooking = CreatePhysicsCooking(parameters);
    const CookingResult result =
        convex ? CookConvex(mesh, geometry, *cooking, stream)
               : CookTriangles(mesh, geometry, options, transformType & kTransformTypeNegativeScale, *cooking, stream);
    ReleasePhysicsCooking(cooking);
    return result;
}
} // namespace

CollisionMesh* CookCollisionMesh(const Mesh& mesh, bool convex, uint32_t options, const Matrix4x4f& transform,
                                 uint32_t transformType)
{
    return reinterpret_cast<CollisionMesh*>(Cook(mesh, convex, options, transform, transformType, nullptr).mesh);
}

void BakeCollisionMesh(const Mesh& mesh, bool convex, uint32_t options, dynamic_array<uint8_t>& bytes)
{
    bytes.clear();
    ByteArrayStream stream(bytes);
    if (!Cook(mesh, convex, options, Matrix4x4f::identity, 0, &stream).isSuccess)
        bytes.clear_dealloc();
}

template <class Index>
CollisionMesh* CookTriangles(std::span<const Vector3f> vertices, std::span<const Index> indices)
{
    const auto isPlace = [](const Vector3f& vertex) { return IsFinite(vertex); };
    const auto isVertex = [&](Index index) { return index < vertices.size(); };
    if (!GetPhysicsSDK() || !std::ranges::all_of(vertices, isPlace) || !std::ranges::all_of(indices, isVertex))
        return nullptr;
    const FastCooker cooker; // each thread has its own
    return reinterpret_cast<CollisionMesh*>(static_cast<PxBase*>(
        cooker.Cook(vertices.data(), uint32_t(vertices.size()), indices.data(), uint32_t(indices.size()))));
}
template CollisionMesh* CookTriangles(std::span<const Vector3f> vertices, std::span<const uint16_t> indices);
template CollisionMesh* CookTriangles(std::span<const Vector3f> vertices, std::span<const uint32_t> indices);

PxConvexMesh* GetConvexMesh(CollisionMesh* mesh)
{
    return static_cast<PxConvexMesh*>(reinterpret_cast<PxBase*>(mesh));
}

PxTriangleMesh* GetTriangleMesh(CollisionMesh* mesh)
{
    return static_cast<PxTriangleMesh*>(reinterpret_cast<PxBase*>(mesh));
}
