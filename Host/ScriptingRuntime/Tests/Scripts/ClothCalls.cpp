/*
 * Checks a cloth on a small skinned mesh: its welded vertices, coefficients, colliders, limits of
 * its properties, virtual particles and ray casts. MakeMesh supplies two triangles whose common
 * corners are stored twice, and CheckCloth puts them on a renderer before it adds the cloth. The
 * steps share that one cloth, and the object is moved only at the end, for the rays.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Cloth.h"
#include "ScriptClasses/Meshes.h"
#include "ScriptClasses/Renderers.h"
#include "ScriptClasses/Script.h"

#include <cmath>
#include <vector>

using namespace QuarnEngine;

namespace
{

/// Two triangles that have an edge in common, but no vertices.
Mesh* MakeMesh()
{
    auto* mesh = New<Mesh>("cape");
    // Places 1 and 3 are equal, and so are 2 and 5, so six vertices make only four different
    // points.
    const Vector3 places[] = {{0, 0, 0}, {0, 1, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}, {1, 0, 0}};
    const int32_t corners[] = {0, 1, 2, 3, 4, 5};
    mesh->SetVertices(places);
    mesh->SetTriangles(corners);
    return mesh;
}

void CheckCloth()
{
    auto* gameObject = New<GameObject>("cape");
    auto* renderer = gameObject->AddComponent<SkinnedMeshRenderer>();
    renderer->SetSharedMesh(MakeMesh());
    auto* cloth = gameObject->AddComponent<Cloth>();

    Expect(cloth->GetVertices()->Length() == 4 && cloth->GetNormals()->Length() == 4);
    // The mesh lies flat in z = 0, so the normals point along z; which way is left open.
    Expect(std::abs(cloth->GetNormals()->begin()[0].z) == 1);
    Array<ClothSkinningCoefficient>* coefficients = cloth->GetCoefficients();
    // A new cloth has practically no limit on how far a vertex may move.
    Expect(coefficients->Length() == 4 && coefficients->begin()[3].maxDistance > 1e38F);
    coefficients->begin()[3].maxDistance = 0.5F;
    cloth->SetCoefficients(coefficients);
    Expect(cloth->GetCoefficients()->begin()[3].maxDistance == 0.5F);
    // Null is no error here: it leaves the cloth without coefficients.
    cloth->SetCoefficients(nullptr);
    Expect(cloth->GetCoefficients()->Length() == 0);

    auto* capsules = Array<CapsuleCollider*>::New(2);
    capsules->begin()[1] = gameObject->AddComponent<CapsuleCollider>();
    cloth->SetCapsuleColliders(capsules);
    // The empty first slot keeps its place and isn't squeezed out, so indices still match the
    // array that was set.
    Expect(cloth->GetCapsuleColliders()->begin()[0] == nullptr);
    Expect(cloth->GetCapsuleColliders()->begin()[1] == capsules->begin()[1]);
    auto* pairs = Array<ClothSphereColliderPair>::New(1);
    pairs->begin()[0].second = gameObject->AddComponent<SphereCollider>();
    cloth->SetSphereColliders(pairs);
    // A pair may have just one of its spheres.
    Expect(cloth->GetSphereColliders()->begin()[0].first == nullptr);
    Expect(cloth->GetSphereColliders()->begin()[0].second == pairs->begin()[0].second);

    cloth->SetDamping(1.5F);
    Expect(cloth->GetDamping() == 1);
    cloth->SetSolverFrequency(0.5F);
    Expect(cloth->GetSolverFrequency() == 1);
    // Negative zero still counts as off, while 0.25 below switches the particles on and reads back
    // as 1.
    cloth->SetUseVirtualParticles(-0.0F);
    Expect(cloth->GetUseVirtualParticles() == 0);
    cloth->SetUseVirtualParticles(0.25F);
    Expect(cloth->GetUseVirtualParticles() == 1);
    cloth->SetEnabled(false);
    Expect(!cloth->IsEnabled());
    cloth->SetEnabledFading(true, 1);
    Expect(cloth->IsEnabled());
    cloth->ClearTransformMotion();

    auto* indices = New<List<uint32_t>>();
    for (const uint32_t index : {2, 1, 0})
        indices->Add(index);
    cloth->SetVirtualParticleIndices(indices);
    auto* found = New<List<uint32_t>>();
    cloth->GetVirtualParticleIndices(found);
    Expect(found->Count() == 3 && (*found)[0] == 2);
    ExpectThrows<System::ArgumentNullException>([&] { cloth->GetVirtualParticleIndices(nullptr); });

    RaycastHit hit;
    gameObject->GetTransform()->SetPosition({5, 0, 0});
    // Relative to the moved cape, the ray hits at (0.9, 0.8). As 0.9 + 0.8 is more than 1, that is
    // beyond the common edge, in triangle 1, and 3 away from the start.
    Expect(cloth->Raycast({{5.9F, 0.8F, -3}, {0, 0, 1}}, 100, &hit));
    Expect(std::abs(hit.distance - 3) < 0.001F && hit.faceIndex == 1 && std::abs(hit.point.x - 5.9F) < 0.001F);
    // The cape now covers x from 5 to 6, so a ray at its old place misses.
    Expect(!cloth->Raycast({{0, 0, -3}, {0, 0, 1}}, 100, &hit));
}

const auto s_ClothCalls = Class<void>("Game.ClothCalls").StaticMethod("CheckCloth", &CheckCloth);

} // namespace
