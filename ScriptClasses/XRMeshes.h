#pragma once

#include "ScriptClasses/Meshes.h"
#include "ScriptClasses/Physics.h"
#include "ScriptClasses/Subsystems.h"

/// Meshes of the player's surroundings:
///
///     auto* const infos = New<List<XR::MeshInfo>>();
///     if (subsystem->TryGetMeshInfos(infos))
///         for (const XR::MeshInfo& info : *infos)
///             subsystem->GenerateMeshAsync(info.meshId, mesh, collider, XR::kMeshNormals, [](const auto& result)
///             {...});
namespace QuarnEngine::XR
{

struct MeshId
{
    bool operator==(const MeshId&) const = default;

    uint64_t words[2] = {};
};

struct MeshInfo
{
    MeshId meshId;
    uint32_t changeState = 0; ///< 0 added, 1 updated, 2 removed, 3 unchanged
    uint32_t priorityHint = 0;
};

enum MeshVertexAttributes : uint32_t
{
    kMeshNormals = 1,
    kMeshTangents = 2,
    kMeshUVs = 4,
    kMeshColors = 8
};

struct MeshGenerationResult
{
    MeshId meshId;
    Mesh* mesh = nullptr;
    MeshCollider* meshCollider = nullptr;
    uint32_t status = 0; ///< 0: the mesh is there
    uint32_t attributes = 0;
    uint64_t timestamp = 0;
    Vector3 position;
    Quaternion rotation;
    Vector3 scale;
};

/// Tells the new place of a mesh, as the plug-in has it.
struct MeshTransform
{
    uint8_t bytes[64] = {};
};

#define CALL "QuarnEngine.XR.XRMeshSubsystem::"
struct XRMeshSubsystem : IntegratedSubsystem
{
    /// A function that gets the mesh, as an object that the engine can keep.
    struct Delegate : System::Object
    {
        Delegate() = default;
        explicit Delegate(std::function<void(const MeshGenerationResult& result)> inFunction)
            : function(std::move(inFunction))
        {
        }

        std::function<void(const MeshGenerationResult& result)> function;
    };

    XRMeshSubsystem() {}

    bool TryGetMeshInfos(List<MeshInfo>* infos) { return CallEngine<CALL "GetMeshInfosAsList", bool>(this, infos); }
    /// Returns null if the plug-in can't tell.
    Array<MeshInfo>* GetMeshInfos() { return CallEngine<CALL "GetMeshInfosAsFixedArray", Array<MeshInfo>*>(this); }
    /// Makes a mesh of what the plug-in knows. The collider may be null. With `keepsItsPlace`, the result says where
    /// the mesh lies; otherwise its vertices do.
    void GenerateMeshAsync(const MeshId& id, Mesh* mesh, MeshCollider* collider, uint32_t attributes,
                           std::function<void(const MeshGenerationResult& result)> whenDone, bool keepsItsPlace = false)
    {
        CallEngine<CALL "GenerateMeshAsync_Injected">(this, id, mesh, collider, attributes,
                                                      New<Delegate>(std::move(whenDone)), uint32_t(keepsItsPlace));
    }
    float GetMeshDensity() { return CallEngine<CALL "get_meshDensity", float>(this); }
    void SetMeshDensity(float density) { CallEngine<CALL "set_meshDensity">(this, density); }
    bool SetBoundingVolume(const Vector3& origin, const Vector3& extents)
    {
        return CallEngine<CALL "SetBoundingVolume_Injected", bool>(this, origin, extents);
    }
    std::vector<MeshTransform> GetUpdatedMeshTransforms()
    {
        void* const list = CallEngine<CALL "GetUpdatedMeshTransforms", void*>(this);
        const auto* const first = static_cast<const MeshTransform*>(
            CallEngine<"QuarnEngine.XR.XRMeshSubsystem/MeshTransformList::GetData", void*>(list));
        std::vector<MeshTransform> transforms(
            first, first + CallEngine<"QuarnEngine.XR.XRMeshSubsystem/MeshTransformList::GetLength", int32_t>(list));
        CallEngine<"QuarnEngine.XR.XRMeshSubsystem/MeshTransformList::Dispose">(list);
        return transforms;
    }
};
#undef CALL

struct XRMeshSubsystemDescriptor : IntegratedSubsystemDescriptor
{
    XRMeshSubsystemDescriptor() {}
};

} // namespace QuarnEngine::XR
