/*
 * Gives scripts the properties and methods of the particle system renderer. Plain settings go
 * through BindSetting, which makes a getter and a setter from a member pointer. Meshes, weightings
 * and vertex streams are arrays and have functions of their own, which fit the script's arrays to
 * the fixed number of slots or copy them by way of temporary arrays. The bindings are made in one
 * function, which s_Calls takes at static initialization.
 */
#include "Modules/ParticleSystem/ModuleCalls.h"
#include "Modules/ParticleSystem/ParticleSystemRenderer.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Shaders/Material.h"

#include <algorithm>

// A macro and not a constant, so that the compiler can join it with the literals that follow it.
#define RENDERER "QuarnEngine.ParticleSystemRenderer"

namespace
{
using Settings = ParticleRendererSettings;
constexpr size_t kMaxMeshes = Settings::kMaxMeshes;

// Binds one member of the settings as a property. Passed is the type that crosses over to scripts:
// vectors go in by reference, types of fewer than 4 bytes as int32_t, except bool, and the rest as
// they are. The getter returns the same type by value.
template <auto kMember, auto kRange = AnyValue{}>
void BindSetting(const char* property)
{
    using T = std::remove_cvref_t<decltype(std::declval<const Settings&>().*kMember)>;
    using Passed = std::conditional_t<std::is_same_v<T, Vector3f>, const Vector3f&,
                                      std::conditional_t<(sizeof(T) < 4 && !std::is_same_v<T, bool>), int32_t, T>>;
    BindProperty<[](const ParticleSystemRenderer& self)
                 { return std::remove_cvref_t<Passed>(self.GetSettings().*kMember); },
                 [](ParticleSystemRenderer& self, Passed value)
                 {
                     // The value gets the member's type first and is then limited to kRange, so
                     // SetSetting receives the limited value. AnyValue is the range for members
                     // that name none.
                     auto setting = T(value);
                     LimitSetting<kRange>(setting);
                     self.SetSetting(kMember, setting);
                 }>(RENDERER, property);
}

/// How many elements of an array the caller wants. A size that the array doesn't have stands for all of it.
size_t GetUsedCount(size_t length, int32_t size)
{
    // With an array of 3, size 2 gives 2, while -1 and 5 both give 3. The result is at most
    // kMaxMeshes, however long the array is. The size is cast only once it is known not to be
    // negative.
    return std::min(size >= 0 && size_t(size) <= length ? size_t(size) : length, kMaxMeshes);
}

// Slots without a mesh are left out, so a place in the result needn't be the number of the slot:
// A, none, B comes back as A, B.
int32_t GetMeshes(const ParticleSystemRenderer& self, Results<Mesh, "meshes"> results)
{
    dynamic_array<Mesh*> meshes(kMemTempAlloc);
    for (const PPtr<Mesh>& reference : self.GetSettings().meshes)
        if (Mesh* const mesh = reference)
            meshes.push_back(mesh);
    return results.Fill(meshes);
}

void SetMeshes(ParticleSystemRenderer& self, Required<ScriptingArrayPtr, "meshes"> meshes, int32_t size)
{
    dynamic_array<int32_t> instanceIDs(kMemTempAlloc);
    ScriptingObjectArrayToInstanceIDs(instanceIDs, meshes);
    // Cut first and then filled up: of 3 meshes with size 2, the third is dropped and its slot is
    // emptied. Each slot is thus written, and none keeps a mesh from before.
    instanceIDs.resize(GetUsedCount(instanceIDs.size(), size));
    instanceIDs.resize(kMaxMeshes); // the others become none
    for (size_t i = 0; i < kMaxMeshes; ++i)
        self.SetMesh(int(i), PPtr<Mesh>(instanceIDs[i]));
    // Called once after the last slot, so that it finds the complete set.
    self.OnMeshesChanged();
}

// Each slot is written: those past the count get 0, and negative weightings become 0 as well. With
// {2, -1} the first slot has 2 and the others have 0.
void SetMeshWeightings(ParticleSystemRenderer& self, Required<std::span<const float>, "weightings"> weightings,
                       int32_t size)
{
    const size_t count = GetUsedCount(weightings.size(), size);
    for (size_t i = 0; i < kMaxMeshes; ++i)
        self.SetMeshWeighting(int(i), i < count ? std::max(weightings[i], 0.0F) : 0);
}

// The choice between particles and trails is a template argument, so each of the two script calls
// has a function of its own and passes no flag for it.
template <bool kBakesTrails>
void BakeMesh(ParticleSystemRenderer& self, Required<Mesh, "mesh"> mesh, Required<Camera, "camera"> camera,
              bool useTransform)
{
    self.BakeMesh(*mesh, *camera, useTransform, kBakesTrails);
}

const ParticleInternalCalls s_Calls(
    []
    {
        BindSetting<&Settings::alignment>("alignment");
        BindSetting<&Settings::renderMode>("renderMode");
        BindSetting<&Settings::meshDistribution>("meshDistribution");
        BindSetting<&Settings::sortMode>("sortMode");
        BindSetting<&Settings::lengthScale>("lengthScale");
        BindSetting<&Settings::velocityScale>("velocityScale");
        BindSetting<&Settings::cameraVelocityScale>("cameraVelocityScale");
        BindSetting<&Settings::normalDirection, kFactorRange>("normalDirection");
        BindSetting<&Settings::shadowBias>("shadowBias");
        BindSetting<&Settings::sortingFudge>("sortingFudge");
        BindSetting<&Settings::minParticleSize, kNotNegative>("minParticleSize");
        BindSetting<&Settings::maxParticleSize, kNotNegative>("maxParticleSize");
        BindSetting<&Settings::pivot>("pivot");
        BindSetting<&Settings::flip, kFactorRange>("flip");
        BindSetting<&Settings::enableGPUInstancing>("enableGPUInstancing");
        BindSetting<&Settings::allowRoll>("allowRoll");
        BindSetting<&Settings::freeformStretching>("freeformStretching");
        BindSetting<&Settings::rotateWithStretchDirection>("rotateWithStretchDirection");
        // Has a setter of its own in the renderer, so it doesn't go through BindSetting and
        // SetSetting.
        BindProperty<[](const ParticleSystemRenderer& self) { return self.GetSettings().maskInteraction; },
                     &ParticleSystemRenderer::SetMaskInteraction>(RENDERER, "maskInteraction");

        BindProperty<&ParticleSystemRenderer::GetTrailMaterial, &ParticleSystemRenderer::SetTrailMaterial>(
            RENDERER, "trailMaterial");
        // Can be set but not read; no getter is bound for it.
        BindInternalCall<&ParticleSystemRenderer::SetUnusedTrailMaterial>(RENDERER "::set_oldTrailMaterial");

        // Stands for slot 0 alone. Setting it leaves the meshes in the other slots as they are,
        // unlike SetMeshes, which replaces the whole set.
        BindProperty<[](const ParticleSystemRenderer& self) { return self.GetSettings().meshes[0]; },
                     [](ParticleSystemRenderer& self, PPtr<Mesh> mesh)
                     {
                         self.SetMesh(0, mesh);
                         self.OnMeshesChanged();
                     }>(RENDERER, "mesh");
        BindProperty<&ParticleSystemRenderer::GetMeshCount>(RENDERER, "meshCount");
        BindInternalCall<&GetMeshes>(RENDERER "::GetMeshes");
        BindInternalCall<&SetMeshes>(RENDERER "::SetMeshes");
        // Passes on the whole array, with the slots that have no mesh. The places are therefore
        // slot numbers, which those from GetMeshes needn't be.
        BindInternalCall(RENDERER "::GetMeshWeightings",
                         [](const ParticleSystemRenderer& self, Results<float, "weightings"> results)
                         { return results.Fill(self.GetSettings().meshWeightings); });
        BindInternalCall<&SetMeshWeightings>(RENDERER "::SetMeshWeightings");

        BindProperty<[](const ParticleSystemRenderer& self) { return int32_t(self.GetActiveVertexStreams().size()); }>(
            RENDERER, "activeVertexStreamsCount");
        BindInternalCall(RENDERER "::SetActiveVertexStreams",
                         [](ParticleSystemRenderer& self, ListResults<int32_t, "streams"> streams)
                         { self.SetActiveVertexStreams(streams.GetElements()); });
        BindInternalCall(RENDERER "::GetActiveVertexStreams",
                         [](const ParticleSystemRenderer& self, ListResults<int32_t, "streams"> results)
                         {
                             // The renderer has the streams as bytes, the script's list has 32-bit
                             // integers, so each one is widened into a temporary array first.
                             dynamic_array<int32_t> streams(kMemTempAlloc);
                             for (const uint8_t stream : self.GetActiveVertexStreams())
                                 streams.push_back(stream);
                             results.Fill(streams);
                         });

        BindInternalCall<&BakeMesh<false>>(RENDERER "::BakeMesh");
        BindInternalCall<&BakeMesh<true>>(RENDERER "::BakeTrailsMesh");
    });
} // namespace
