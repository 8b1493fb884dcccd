#pragma once

#include "Modules/Subsystems/SubsystemDescriptor.h"
#include "Modules/XR/XRResult.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Math/Vector3f.h"

class ColorRGBA32;
class Vector2f;
class Vector4f;
class XRMeshOutput;

// The interface for plug-ins that see their surroundings, and make meshes of them. `handle` is the SubsystemInstance.

/// Identifies a mesh for as long as the plug-in knows it.
struct MeshId
{
    bool operator==(const MeshId&) const = default;

    uint64_t words[2];
};

/// A plug-in's description of a mesh.
struct XRMeshInfo
{
    MeshId id;
    bool hasChanged; ///< since it was last asked
    uint32_t priority;
};
static_assert(sizeof(XRMeshInfo) == 24);

/// The place of a mesh. The engine hands it on to scripts as it is.
struct XRMeshTransform
{
    uint8_t bytes[64];
};

/// The attributes that a mesh's vertices may have besides their positions.
enum MeshVertexAttributes : uint32_t
{
    kMeshNormals = 1,
    kMeshTangents = 2,
    kMeshUVs = 4,
    kMeshColors = 8
};

/// A mesh's geometry in versions 1 and 2 of the interface.
struct XRMeshGeometry
{
    Vector3f* positions = nullptr;
    Vector3f* normals = nullptr;
    Vector4f* tangents = nullptr;
    Vector2f* uvs = nullptr;
    ColorRGBA32* colors = nullptr;
    void* indices = nullptr;
    uint64_t vertexCount = 0;
    uint64_t indexCount = 0;
    uint32_t indexFormat = 0; ///< 0: 16 bits, 1: 32 bits
    uint32_t topology = 0;    ///< a GfxPrimitiveType
};
static_assert(sizeof(XRMeshGeometry) == 72);

/// A mesh and its place.
struct XRMeshLayout : XRMeshGeometry
{
    static constexpr uint32_t kKeepsGeometry = 1;

    Vector3f position = Vector3f::kZero;
    Quaternionf rotation = Quaternionf::kIdentity;
    Vector3f scale = Vector3f::kOne;
    uint32_t flags = 0; ///< kKeepsGeometry: only the place has changed
    uint64_t passThrough = 0;
};
static_assert(sizeof(XRMeshLayout) == 128);

/// The space in which the plug-in is to look for meshes.
struct XRMeshBoundingVolume
{
    uint32_t kind; ///< 0: a box
    Vector3f origin;
    Vector3f extents;
    uint32_t reserved;
};
static_assert(sizeof(XRMeshBoundingVolume) == 32);

/// The functions of a plug-in for its subsystem. AcquireMesh runs on a background thread, the others on the main
/// thread.
struct XRMeshProviderCallbacks
{
    void* userData;
    XRResult (*GetMeshInfos)(void* handle, void* userData, dynamic_array<XRMeshInfo>* infos);
    XRResult (*AcquireMesh)(void* handle, void* userData, const MeshId* id, XRMeshOutput* output);
    /// Called with the layout that the plug-in has set, if the mesh is its own.
    XRResult (*ReleaseMesh)(void* handle, void* userData, const MeshId* id, const XRMeshLayout* layout,
                            uint64_t meshUserData);
    XRResult (*SetMeshDensity)(void* handle, void* userData, float density);
    XRResult (*SetBoundingVolume)(void* handle, void* userData, const XRMeshBoundingVolume* volume);
    XRResult (*GetUpdatedMeshTransforms)(void* handle, void* userData, dynamic_array<XRMeshTransform>* transforms);
};
static_assert(sizeof(XRMeshProviderCallbacks) == 56);

/// The functions of the engine for plug-ins.
struct XRMeshPluginSDK
{
    XRMeshInfo* (*AllocateMeshInfos)(dynamic_array<XRMeshInfo>* infos, uint64_t count);
    void (*AddMeshTransforms)(dynamic_array<XRMeshTransform>* transforms, const XRMeshTransform* added, uint64_t count);
    // Called within AcquireMesh. The memory is either the engine's, to be filled, or the plug-in's own
    XRMeshLayout* (*AllocateMesh)(XRMeshOutput* output, uint64_t vertexCount, uint64_t indexCount, uint32_t indexFormat,
                                  uint32_t attributes, uint32_t topology);
    void (*SetMesh)(XRMeshOutput* output, const XRMeshLayout* layout);
    void (*SetMeshUserData)(XRMeshOutput* output, uint64_t userData);
    XRResult (*RegisterMeshProvider)(void* handle, const XRMeshProviderCallbacks* provider);
    SubsystemResult (*RegisterLifecycleProvider)(const char* pluginName, const char* id,
                                                 const QuarnLifecycleProvider* provider);
};

void RegisterXRMeshInterfaces();
/// Serves plug-ins that were built for older versions of the interface.
void RegisterOlderXRMeshInterfaces(const XRMeshPluginSDK& current);
