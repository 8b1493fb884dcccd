#include "Modules/Physics/Queries/HitTextureCoord.h"

#include "Modules/Physics/Colliders/MeshCollider.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Transform/Transform.h"

#include <utility>

/// The channel that has them, or -1.
static int32_t FindTexCoordChannel(const Mesh& mesh, int32_t wanted)
{
    const VertexData& vertices = mesh.GetSharedMeshData().vertices;
    int32_t channel = kChannelTexCoord0;
    if (wanted == 1 && vertices.HasChannel(kChannelTexCoord0 + 1))
        channel = kChannelTexCoord0 + 1;
    if (!vertices.HasChannel(uint32_t(channel)))
    {
        LogErrorObject(mesh.GetInstanceID(),
                       "Reading UV coordinates of mesh \"%s\" failed. Texture coordinate channel \"%d\" not found.",
                       mesh.GetName(), wanted);
        return -1;
    }
    if (wanted == 1 && channel == kChannelTexCoord0)
        LogWarningObject(mesh.GetInstanceID(),
                         "Mesh \"%s\" does not have a 2nd Texture coordinate channel. Defaulting to channel 1",
                         mesh.GetName());
    if (vertices.GetChannel(uint32_t(channel)).format != kVertexFloat)
    {
        LogErrorObject(mesh.GetInstanceID(),
                       "Reading UV coordinates of mesh \"%s\" failed. Only float32 format is supported.",
                       mesh.GetName());
        return -1;
    }
    return channel;
}

Vector2f CalculateRaycastHitTexCoord(int32_t colliderID, const Vector2f& uv, uint32_t triangle, int32_t wanted)
{
    const Vector2f none(0, 0);
    const MeshCollider* collider = PPtr<MeshCollider>(colliderID);
    const Mesh* mesh = collider ? collider->GetSharedMeshObject() : nullptr;
    uint32_t corners[3];
    if (!mesh || !mesh->GetTriangle(triangle, corners))
        return none;
    const VertexData& vertices = mesh->GetSharedMeshData().vertices;
    if (!vertices.GetData())
    {
        LogErrorObject(mesh->GetInstanceID(),
                       "Unable to retrieve Vertex Data from mesh \"%s\". Please make sure that mesh has Read/Write "
                       "enabled.",
                       mesh->GetName());
        return none;
    }
    const int32_t channel = FindTexCoordChannel(*mesh, wanted);
    const uint32_t vertexCount = mesh->GetVertexCount();
    if (channel < 0 || corners[0] >= vertexCount || corners[1] >= vertexCount || corners[2] >= vertexCount)
        return none;
    if (collider->GetTransform().GetTransformType() & kTransformTypeNegativeScale)
        std::swap(corners[1], corners[2]); // PhysX has turned the triangle around
    const auto coordinates = vertices.GetChannelData<Vector2f>(uint32_t(channel));
    return coordinates[corners[0]] * (1 - uv.x - uv.y) + coordinates[corners[1]] * uv.x +
           coordinates[corners[2]] * uv.y;
}
