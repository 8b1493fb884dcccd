#include "Modules/Cloth/Cloth.h"
#include "Modules/Cloth/ClothModule.h"
#include "Modules/Cloth/SimulatedCloth.h"
#include "Modules/Physics/Colliders/CapsuleCollider.h"
#include "Modules/Physics/Colliders/SphereCollider.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Math/Ray.h"
#include "Runtime/Modules/PhysicsQueryInterface.h"
#include "Runtime/Mono/ScriptingClassTable.h"

#include <limits>

#define CLOTH "QuarnEngine.Cloth"

namespace
{
struct ClothScriptingClasses
{
    void Find()
    {
        constexpr const char* kAssembly = "QuarnEngine.ClothModule.dll";
        skinningCoefficient = FindScriptingClassOrError(kAssembly, "QuarnEngine", "ClothSkinningCoefficient");
        sphereColliderPair = FindScriptingClassOrError(kAssembly, "QuarnEngine", "ClothSphereColliderPair");
    }
    ScriptingClassPtr skinningCoefficient;
    ScriptingClassPtr sphereColliderPair;
};
} // namespace

template <>
ScriptingClassPtr GetScriptingClassOf<ClothConstrainCoefficients>()
{
    return ScriptingClassTable<ClothScriptingClasses>::Get().skinningCoefficient;
}

namespace
{
using C = Cloth;

template <auto kGet, auto... kSet>
void Bind(const char* property)
{
    BindProperty<kGet, kSet...>(CLOTH, property);
}

struct Limits
{
    float min = -std::numeric_limits<float>::infinity();
    float max = std::numeric_limits<float>::infinity();
};

constexpr Limits kShare = {0, 1}, kNotNegative = {0}, kAtLeastOne = {1};

template <auto kSetting, Limits kLimits = Limits{}>
void BindSetting(const char* property)
{
    using Value = std::remove_cvref_t<decltype(std::declval<ClothSettings>().*kSetting)>;
    const auto limit = [](Value value)
    {
        if constexpr (std::is_same_v<Value, float>)
            return value < kLimits.min ? kLimits.min : value > kLimits.max ? kLimits.max : value;
        else
            return value;
    };
    Bind<[](C& self) { return self.GetSettings().*kSetting; },
         [](C& self, Value value)
         {
             ClothSettings settings = self.GetSettings();
             settings.*kSetting = decltype(limit)()(value);
             self.SetSettings(settings);
         }>(property);
}

void BindSettings()
{
    using S = ClothSettings;
    BindSetting<&S::sleepThreshold, kNotNegative>("sleepThreshold");
    BindSetting<&S::bendingStiffness, kShare>("bendingStiffness");
    BindSetting<&S::stretchingStiffness, kShare>("stretchingStiffness");
    BindSetting<&S::damping, kShare>("damping");
    BindSetting<&S::friction, kShare>("friction");
    BindSetting<&S::collisionMassScale, kNotNegative>("collisionMassScale");
    BindSetting<&S::useContinuousCollision>("enableContinuousCollision");
    BindSetting<&S::inertia>("worldAccelerationScale");
    BindSetting<&S::solverFrequency, kAtLeastOne>("clothSolverFrequency");
    BindSetting<&S::useTethers>("useTethers");
    BindSetting<&S::stiffnessFrequency, kAtLeastOne>("stiffnessFrequency");
    BindSetting<&S::selfCollisionDistance, kNotNegative>("selfCollisionDistance");
    BindSetting<&S::selfCollisionStiffness, kNotNegative>("selfCollisionStiffness");

    Bind<&C::GetExternalAcceleration, &C::SetExternalAcceleration>("externalAcceleration");
    Bind<&C::GetRandomAcceleration, &C::SetRandomAcceleration>("randomAcceleration");
    Bind<&C::GetUseGravity, &C::SetUseGravity>("useGravity");
    Bind<&C::GetWorldVelocityScale, &C::SetWorldVelocityScale>("worldVelocityScale");
    Bind<&C::GetEnabled, &C::SetEnabled>("enabled");
    // Scripts have it as a number.
    Bind<[](C& self) { return self.GetUseVirtualParticles() ? 1.0F : 0.0F; },
         [](C& self, float use) { self.SetUseVirtualParticles(use != 0); }>("useVirtualParticles");
}

struct ScriptingSpherePair
{
    ScriptingObjectPtr first;
    ScriptingObjectPtr second;
};

ScriptingArrayPtr GetSphereColliders(Cloth& self)
{
    const auto& pairs = self.GetSphereColliders();
    const ScriptingArrayPtr array =
        scripting_array_new(ScriptingClassTable<ClothScriptingClasses>::Get().sphereColliderPair, pairs.size());
    for (size_t i = 0; i < pairs.size(); ++i)
    {
        ScriptingSpherePair& pair = GetScriptingArrayElements<ScriptingSpherePair>(array)[i];
        StoreScriptingReference(&pair.first, GetOrCreateScriptingWrapper(static_cast<Object*>(pairs[i].first)));
        StoreScriptingReference(&pair.second, GetOrCreateScriptingWrapper(static_cast<Object*>(pairs[i].second)));
    }
    return array;
}

void SetSphereColliders(Cloth& self, std::span<const ScriptingSpherePair> pairs)
{
    dynamic_array<ClothSphereColliderPair> converted(kMemTempAlloc);
    const auto convert = [](ScriptingObjectPtr wrapper)
    { return PPtr<SphereCollider>(GetInstanceIDFromScriptingWrapper(wrapper)); };
    for (const ScriptingSpherePair& pair : pairs)
        converted.push_back({convert(pair.first), convert(pair.second)});
    self.SetSphereColliders(converted);
}

void SetCapsuleColliders(Cloth& self, std::span<const ScriptingObjectPtr> colliders)
{
    dynamic_array<PPtr<CapsuleCollider>> converted(kMemTempAlloc);
    for (const ScriptingObjectPtr wrapper : colliders)
        converted.push_back(PPtr<CapsuleCollider>(GetInstanceIDFromScriptingWrapper(wrapper)));
    self.SetCapsuleColliders(converted);
}

template <class T>
using Span = std::span<const T>;

void BindLists()
{
    const auto getPositions = [](C& self)
    { return self.GetSimulated() ? self.GetSimulated()->GetPositions() : dynamic_array<Vector3f>(); };
    const auto getNormals = [](C& self)
    { return self.GetSimulated() ? self.GetSimulated()->GetNormals() : dynamic_array<Vector3f>(); };
    BindInternalCall(CLOTH "::get_vertices", getPositions);
    BindInternalCall(CLOTH "::get_normals", getNormals);
    Bind<&C::GetCoefficients, &C::SetCoefficients>("coefficients");
    Bind<&C::GetCapsuleColliders, &SetCapsuleColliders>("capsuleColliders");
    Bind<&GetSphereColliders, &SetSphereColliders>("sphereColliders");

    BindInternalCall(CLOTH "::GetSelfAndInterCollisionIndices", [](C& self, ListResults<uint32_t, "indices"> indices)
                     { indices.Fill(self.GetSelfAndInterCollisionIndices()); });
    BindInternalCall(CLOTH "::SetSelfAndInterCollisionIndices", [](C& self, ListResults<uint32_t, "indices"> indices)
                     { self.SetSelfAndInterCollisionIndices(indices.GetElements()); });
    BindInternalCall(CLOTH "::GetVirtualParticleIndices", [](C& self, ListResults<uint32_t, "indicesOutList"> indices)
                     { indices.Fill(self.GetVirtualParticleIndices()); });
    BindInternalCall(CLOTH "::SetVirtualParticleIndices", [](C& self, ListResults<uint32_t, "indicesIn"> indices)
                     { self.SetVirtualParticleIndices(indices.GetElements()); });
    BindInternalCall(CLOTH "::GetVirtualParticleWeights", [](C& self, ListResults<Vector3f, "weightsOutList"> weights)
                     { weights.Fill(self.GetVirtualParticleWeights()); });
    BindInternalCall(CLOTH "::SetVirtualParticleWeights", [](C& self, ListResults<Vector3f, "weights"> weights)
                     { self.SetVirtualParticleWeights(weights.GetElements()); });
}
} // namespace

void RegisterClothInternalCalls()
{
    BindSettings();
    BindLists();
    BindInternalCall<&C::SetEnabledFading>(CLOTH "::SetEnabledFading");
    BindInternalCall(CLOTH "::ClearTransformMotion",
                     [](C& self)
                     {
                         if (self.GetSimulated())
                             self.GetSimulated()->ClearTransformMotion();
                     });
    BindInternalCall(CLOTH "::Raycast_Injected",
                     [](C& self, const Ray& ray, float maxDistance, bool& isHit)
                     {
                         RaycastHit hit = {};
                         isHit |= self.Raycast(ray, maxDistance, hit);
                         return hit;
                     });
}
