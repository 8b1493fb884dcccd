#include "Modules/Physics/Contacts/PairFiltering.h"

#include "Modules/Physics/ActorOperations.h"
#include "Modules/Physics/Colliders/Collider.h"
#include "Modules/Physics/CollisionFilterWords.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Runtime/Core/DynamicArray.h"

using namespace CollisionFilterWords;

bool IgnoresColliderPair(const PxFilterData& words0, const PxFilterData& words1)
{
    const Collider* collider0 = GetCollider(words0);
    const Collider* collider1 = GetCollider(words1);
    return collider0 && collider1 && collider0->IsIgnoring(*collider1);
}

bool IgnoresLayerPair(uint32_t layer0, uint32_t layer1, const PxFilterData& words0, const PxFilterData& words1)
{
    const LayerOverrides& side0 = GetCollider(words0)->GetLayerOverrides();
    const LayerOverrides& side1 = GetCollider(words1)->GetLayerOverrides();
    if (!side0.isEnabled || !side1.isEnabled)
        return true;

    const PhysicsManager& manager = GetPhysicsManager();
    const auto wantsToCollide = [&](const LayerOverrides& side, uint32_t layer, uint32_t otherLayer)
    {
        const uint32_t mask = (manager.GetLayerCollisionMask(layer) | side.includeLayers) & ~side.excludeLayers;
        return (mask >> otherLayer & 1) != 0;
    };
    const bool wants0 = wantsToCollide(side0, layer0, layer1);
    const bool wants1 = wantsToCollide(side1, layer1, layer0);
    if (wants0 == wants1)
        return !wants0;

    const bool hasWord0 = side0.includeLayers | side0.excludeLayers;
    const bool hasWord1 = side1.includeLayers | side1.excludeLayers;
    if (hasWord0 != hasWord1)
        return hasWord0 ? !wants0 : !wants1;
    if (side0.priority == side1.priority)
        return true;
    return side0.priority > side1.priority ? !wants0 : !wants1;
}

/// Asks again which layers an actor meets. Bodies that sleep on something may fall through now.
static void RefilterLayers(PxRigidActor& actor, uint32_t layers)
{
    bool hasChanged = false;
    for (uint32_t i = 0; i < actor.getNbShapes(); ++i)
    {
        PxShape* shape;
        actor.getShapes(&shape, 1, i);
        if (!(layers >> GetLayer(shape->getSimulationFilterData()) & 1))
            continue;
        RefilterShape(shape);
        hasChanged = true;
    }
    if (hasChanged)
        WakeActor(&actor);
}

void RefilterLayers(const PxScene& scene, int32_t layer1, int32_t layer2)
{
    const uint32_t layers = 1u << layer1 | 1u << layer2;
    dynamic_array<PxActor*> actors(scene.getNbActors(PxActorTypeFlag::eRIGID_DYNAMIC), kMemTempAlloc);
    scene.getActors(PxActorTypeFlag::eRIGID_DYNAMIC, actors.data(), uint32_t(actors.size()));
    for (PxActor* actor : actors)
        RefilterLayers(static_cast<PxRigidActor&>(*actor), layers);

    for (const PxArticulationBase* articulation : GetArticulations(scene))
    {
        dynamic_array<PxArticulationLink*> links(articulation->getNbLinks(), kMemTempAlloc);
        articulation->getLinks(links.data(), uint32_t(links.size()));
        for (PxArticulationLink* link : links)
            RefilterLayers(*link, layers);
    }
}

/// Whether one collider has to look out for the other one. In its traits, what it looks out for stands two bits above
/// what it is.
static bool DetectsContinuously(uint32_t traits, uint32_t otherTraits)
{
    static_assert(kContinuousDetection >> 2 == kOnStaticActor &&
                  kContinuousDetectionOfBodies >> 2 == (kOnStaticActor | kOnBody));
    return traits >> 2 & otherTraits & (kOnStaticActor | kOnBody);
}

static bool IsFixedRobot(PxFilterObjectAttributes attributes, const PxFilterData& words)
{
    if (PxGetFilterObjectType(attributes) != PxFilterObjectType::eARTICULATION)
        return false;
    const auto& link = static_cast<const PxArticulationLink&>(*GetCollider(words)->GetActor());
    const auto& articulation = static_cast<const PxArticulationReducedCoordinate&>(link.getArticulation());
    return !link.getInboundJoint() && articulation.getArticulationFlags() & PxArticulationFlag::eFIX_BASE;
}

/// PhysX leaves out what touches the fixed root of a robot and can't move either, but only when the two meet: if it
/// decides again, as after a change of layers, its solver would get a pair that it has no place for.
static bool IsPairOfFixedRobot(PxFilterObjectAttributes attributes0, const PxFilterData& words0,
                               PxFilterObjectAttributes attributes1, const PxFilterData& words1)
{
    const auto isStill = [](PxFilterObjectAttributes attributes)
    {
        return PxGetFilterObjectType(attributes) == PxFilterObjectType::eRIGID_STATIC ||
               PxFilterObjectIsKinematic(attributes);
    };
    const bool isFixed0 = IsFixedRobot(attributes0, words0), isFixed1 = IsFixedRobot(attributes1, words1);
    return (isFixed0 && (isFixed1 || isStill(attributes1))) || (isFixed1 && isStill(attributes0));
}

PxFilterFlags PhysicsFilterShader(PxFilterObjectAttributes attributes0, PxFilterData words0,
                                  PxFilterObjectAttributes attributes1, PxFilterData words1, PxPairFlags& pairFlags,
                                  const void*, uint32_t)
{
    if ((words0.word2 | words1.word2) & kCollisionsDisabled || words0.word2 & words1.word2 & kIsMeshOrHeightField ||
        IgnoresLayerPair(GetLayer(words0), GetLayer(words1), words0, words1) || IgnoresColliderPair(words0, words1))
        return PxFilterFlag::eSUPPRESS;

    const bool isTrigger = PxFilterObjectIsTrigger(attributes0) || PxFilterObjectIsTrigger(attributes1);
    if (!isTrigger && IsPairOfFixedRobot(attributes0, words0, attributes1, words1))
        return PxFilterFlag::eSUPPRESS;
    pairFlags = isTrigger ? PxPairFlag::eTRIGGER_DEFAULT : PxPairFlag::eCONTACT_DEFAULT;
    pairFlags |= PxPairFlags(uint16_t(GetPairFlags(words0) | GetPairFlags(words1)));

    if (DetectsContinuously(words0.word2, words1.word2) || DetectsContinuously(words1.word2, words0.word2))
        pairFlags |= PxPairFlag::eSOLVE_CONTACT | PxPairFlag::eDETECT_CCD_CONTACT;
    return PxFilterFlag::eDEFAULT;
}
