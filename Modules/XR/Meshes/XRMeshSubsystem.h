#pragma once

#include "Modules/Subsystems/SubsystemInstance.h"
#include "Modules/XR/Meshes/XRMeshGeneration.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/HashSet.h"

#include <memory>

/// A mesh in the form in which scripts hear of it.
struct MeshInfo
{
    enum ChangeState : uint32_t
    {
        kAdded,
        kUpdated,
        kRemoved,
        kUnchanged
    };

    MeshId id;
    ChangeState changeState;
    uint32_t priority;
};
static_assert(sizeof(MeshInfo) == 24);

/// The meshes of the surroundings that a plug-in sees. Main thread only.
class XRMeshSubsystem : public SubsystemInstance
{
public:
    XRMeshSubsystem();

    void Stop() override;
    void Shutdown() override;
    ScriptingClassPtr GetScriptingClass() const override;

    /// Lists the meshes that there are, and what has happened to them since the last call. Returns false when the
    /// plug-in can't tell.
    bool GetMeshInfos(dynamic_array<MeshInfo>& infos);
    /// Asks for a mesh. The delegate is called once, with a MeshGenerationResult. That happens at once when the mesh
    /// can't be had now.
    void GenerateMeshAsync(const MeshId& id, int32_t meshID, int32_t colliderID, uint32_t attributes,
                           ScriptingObjectPtr delegate, uint32_t options);

    float GetMeshDensity() const { return m_MeshDensity; }
    void SetMeshDensity(float density);
    bool SetBoundingVolume(const Vector3f& origin, const Vector3f& extents);
    /// Appends the transforms of meshes that have moved.
    void GetUpdatedMeshTransforms(dynamic_array<XRMeshTransform>& transforms);

    XRResult RegisterMeshProvider(const XRMeshProviderCallbacks* provider);

    // For requests. AcquireMesh may be called on any thread.
    XRResult AcquireMesh(const MeshId& id, XRMeshOutput& output);
    void ReleaseMesh(const MeshId& id, const XRMeshOutput& output);
    /// Takes a request back, which may then be used for another mesh.
    void TakeBack(XRMeshGenerationRequest& request);
    void InvokeMeshReadyDelegate(MeshGenerationResult& result, ScriptingObjectPtr delegate);

private:
    template <class... Parameters, class... Arguments>
    XRResult Call(XRResult (*XRMeshProviderCallbacks::*function)(void*, void*, Parameters...), Arguments... arguments)
    {
        return (m_Provider.*function)(static_cast<SubsystemInstance*>(this), m_Provider.userData, arguments...);
    }

    XRMeshProviderCallbacks m_Provider; // complete
    float m_MeshDensity = 1;
    core::hash_set<MeshId> m_KnownMeshes;
    core::hash_map<MeshId, std::unique_ptr<XRMeshGenerationRequest>> m_Generating;
    dynamic_array<std::unique_ptr<XRMeshGenerationRequest>> m_RequestPool{kMemVR};
};
