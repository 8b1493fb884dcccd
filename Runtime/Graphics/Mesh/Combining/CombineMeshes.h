#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Mono/ScriptingException.h"

class GameObject;

/// A mesh and where it goes. Scripts have the same struct.
struct MeshCombineInstance
{
    PPtr<Mesh> mesh;
    int32_t subMesh;
    Matrix4x4f transform;
    Vector4f lightmapScaleOffset;
    Vector4f realtimeLightmapScaleOffset;
};
static_assert(sizeof(MeshCombineInstance) == 104);

/// Makes the destination what the instances are together: with a sub-mesh for each, or one for all. Instances that
/// can't be used are left out, with a warning. Main thread only.
void CombineMeshes(Mesh& destination, std::span<const MeshCombineInstance> instances, bool mergesSubMeshes,
                   bool usesTransforms, bool hasLightmapData, ScriptingExceptionPtr* exception);

/// From now on, renderers that will not move share a few large meshes, so that they can be drawn together. They move
/// with the root, if there is one. Those that can't take part stay as they are. Main thread only.
void CombineStaticBatches(const dynamic_array<GameObject*>& gameObjects, GameObject* root);
