/*
 * Builds small random hierarchies of bodies and colliders, alters them by seeded deeds and writes
 * what PhysX holds of them as text, so that two states can be compared. One test compares the
 * hierarchy with its clone, then with itself after it was off and on again, adding rays cast from
 * above. The others check that rays cast by jobs meet the world as it was when they were
 * scheduled, and that changes to the physics scenes wait for pending queries. A failing story
 * returns the difference together with the deeds that led to it; an empty string means success.
 */
#include "GameData/Mesh.h"
#include "Modules/Physics/ActorOperations.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Colliders/CapsuleCollider.h"
#include "Modules/Physics/Colliders/MeshCollider.h"
#include "Modules/Physics/Colliders/PhysicMaterial.h"
#include "Modules/Physics/Colliders/SphereCollider.h"
#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/Queries/BatchQueries.h"
#include "Modules/Physics/Queries/SceneQuery.h"
#include "Modules/Physics/TransformSync.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Jobs/ScriptJobs/JobReflectionData.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Math/Ray.h"
#include "Runtime/Modules/PhysicsQueryInterface.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/PhysicsSystem.h"
#include "Tests/Support/StateDescription.h"
#include "Tests/Support/StoredAssets.h"
#include "Tests/Support/Stories.h"

#include <atomic>
#include <chrono>
#include <gtest/gtest.h>
#include <random>
#include <thread>

// Whatever happens to a hierarchy of bodies and colliders, PhysX has of it in the end what it has of a fresh copy, and
// the same once more after all of it was off.

namespace
{
// Writes a mesh to a file named "mesh", the name under which the deeds later ask for it. As it
// comes from a file, a deed can unload it and a later one ask for it again. Its four triangles
// close a tetrahedron whose corners do not lie in one plane, so it has a volume as a convex
// collider too.
struct ColliderStateTest : testing::Test, PhysicsSystem
{
    ColliderStateTest()
    {
        GameData::SerializedFile file;
        file.Add(GameData::Mesh({.vertices = {{{0, 0, 0}}, {{1, 0, 0}}, {{0, 1, 0}}, {{0, 0, 2}}},
                                 .subMeshes = {{0, 1, 2, 0, 2, 3, 0, 3, 1, 1, 3, 2}}}));
        folder.Write("mesh", file.Bytes());
    }
};

/// A copy knows only what is stored.
enum class Scope
{
    // Compares with a clone: deeds skip settings that are not stored, and descriptions leave such
    // values out.
    kStored,
    kAll
};

// Writes values and names, no pointers or identifiers, since a clone consists of other objects and
// must still give the same text.
void Describe(StateDescription& text, const Collider& collider, Scope scope)
{
    const PxShape* shape = collider.GetShape();
    if (!shape)
        return text.Add("no shape,");
    // Needs a shape attached to one actor: for a detached or shared shape getActor gives null.
    const PxRigidActor& actor = *shape->getActor();
    const Component* body = collider.GetAttachedBody();
    text.Add(body ? body->GetGameObject().GetName() : "static");
    text.Add(actor.getScene() ? "in the scene" : "outside");
    const PxFilterData words = shape->getSimulationFilterData();
    text.Add(words.word0);
    text.Add(words.word2);
    text.Add(shape->getQueryFilterData().word0);
    text.Add(uint32_t(shape->getFlags()));
    text.Add(uint32_t(shape->getGeometryType()));
    // The friction stands for the material, because a clone may refer to another material object
    // with equal values.
    PxMaterial* material = nullptr;
    shape->getMaterials(&material, 1);
    text.Add(material->getDynamicFriction());
    const LayerOverrides& overrides = collider.GetLayerOverrides();
    for (const uint32_t number : {overrides.includeLayers, overrides.excludeLayers, uint32_t(overrides.priority)})
        text.Add(number);
    if (scope == Scope::kAll)
        text.Add(shape->getContactOffset());
    if (!collider.ScalesQuickly()) // it keeps the shape that it had before it turned
        return text.Add("skewed,");
    text.Add(PxShapeExt::getGlobalPose(*shape, actor));
    // The factor 1 keeps PhysX from enlarging the bounds, which it does by default. Their
    // dimensions are enough, as the pose above already tells the place.
    text.Add(PxShapeExt::getWorldBounds(*shape, actor, 1).getDimensions());
}

// Describes a body in three stages: what holds even outside the scene, then what must be in the
// scene to be compared, and last the mass distribution, if no collider makes it depend on the
// past.
void Describe(StateDescription& text, const Rigidbody& body, Scope scope)
{
    const PxRigidDynamic& actor = *body.GetActor();
    text.Add(body.IsInScene() && actor.getScene() ? "body" : "body outside");
    text.Add(actor.getNbShapes());
    text.Add(uint32_t(actor.getRigidBodyFlags()));
    text.Add(uint32_t(actor.getActorFlags()));
    text.Add(actor.getLinearDamping());
    text.Add(actor.getAngularDamping());
    // None of these reach a clone. The limits on turning and on pushing apart, which AddBody sets
    // on each new body, belong here too, so comparing them with a clone would fail without any
    // deed at all.
    if (scope == Scope::kAll)
    {
        text.Add(uint32_t(body.GetSolverIterations()));
        text.Add(uint32_t(body.GetSolverVelocityIterations()));
        text.Add(actor.getSleepThreshold());
        text.Add(actor.getMaxAngularVelocity());
        text.Add(actor.getMaxLinearVelocity());
        text.Add(actor.getMaxDepenetrationVelocity());
    }
    if (!body.IsInScene())
        return;
    text.Add(actor.getGlobalPose());
    text.Add(body.GetMass()); // and all that belongs to it is up to date
    const dynamic_array<Collider*> colliders = GetColliders(&actor);
    const bool isSkewed = std::any_of(colliders.begin(), colliders.end(), [](auto* c) { return !c->ScalesQuickly(); });
    if (body.GetIsKinematic() || isSkewed) // whose old shape has another mass
        return;
    text.Add(actor.getCMassLocalPose().p);
    // Three exchanges sort the moments in ascending order, so that equal bodies whose axes are
    // numbered differently give the same text. For example (3, 2, 1) becomes (2, 3, 1), then (2,
    // 1, 3), then (1, 2, 3).
    PxVec3 inertia = actor.getMassSpaceInertiaTensor(); // its axes may change places
    if (inertia.x > inertia.y)
        std::swap(inertia.x, inertia.y);
    if (inertia.y > inertia.z)
        std::swap(inertia.y, inertia.z);
    if (inertia.x > inertia.y)
        std::swap(inertia.x, inertia.y);
    text.Add(inertia);
}

// Walks depth first and writes one line for each game object. The order of components and of
// children shapes the text, so two hierarchies match when these orders agree as well. Components
// other than colliders and bodies, such as mesh filters, are passed over.
void Describe(StateDescription& text, const Transform& transform, Scope scope)
{
    const GameObject& gameObject = transform.GetGameObject();
    text.Add(gameObject.GetName());
    for (Component& component : gameObject.GetComponents())
    {
        if (const auto* collider = dynamic_object_cast<Collider>(&component))
            Describe(text, *collider, scope);
        else if (const auto* body = dynamic_object_cast<Rigidbody>(&component))
            Describe(text, *body, scope);
    }
    text.Add("\n");
    for (const Transform& child : transform.GetChildren())
        Describe(text, child, scope);
}

/// Whom rays from above meet, each its own.
RayMeetings CastRays()
{
    // The grid has 12 by 12 rays. Their x runs from -3.87 to 3.94 and their z from -3.87 to 4.05.
    constexpr float kFirst = -3.87F, kNext = 0.71F, kNextRow = 0.72F; // not along edges, nor diagonals
    RayMeetings met;
    for (int i = 0; i < 144; ++i)
    {
        // A set makes the order of the hits irrelevant, and several colliders on one game object
        // count as one name. Every ray gets its entry even if it meets nothing, so that two lists
        // can be compared ray by ray.
        std::set<std::string>& names = met.emplace_back();
        // Ray 13, for example, has column 1 and row 1 and starts at x = -3.16 and z = -3.15. From
        // a height of 50 with a length of 100 it reaches down to y = -50.
        const Vector3f start(kFirst + kNext * float(i % 12), 50, kFirst + kNextRow * float(i / 12));
        for (const RaycastHit& hit : SceneQuery::RaycastAll(0, {start, -Vector3f::kYAxis}, 100, {}))
            names.insert(static_cast<Collider*>(Object::FindLoaded(hit.colliderID))->GetName());
    }
    return met;
}

// Looks at the transform itself and at everything below it, and stops at the first collider found.
// What a skewed collider looks like depends on its past, so the rays cannot be expected to meet
// the same after it was off.
bool IsAnySkewed(const Transform& transform)
{
    const GameObject& gameObject = transform.GetGameObject();
    for (const Collider& collider : gameObject.GetComponents<Collider>())
        if (!collider.ScalesQuickly())
            return true;
    for (const Transform& child : transform.GetChildren())
        if (IsAnySkewed(child))
            return true;
    return false;
}

using B = Rigidbody;
using C = Collider;
// One entry in a table of changes. The setters capture nothing, so they convert to plain function
// pointers and the tables can be constexpr.
template <class T>
struct Setting
{
    const char* name;
    void (*set)(T&, int value); // from 0 to 3
    // False for what a clone does not take over. Mischief skips such a setting in the stored
    // scope, where it would make the clone differ rightly.
    bool isStored = true;
};
// Each setter must accept 0 to 3. Mass and density add 1 and so stay above zero, and interpolation
// wraps 3 back to 0. The constraints are 14 for 0 and 112 for 1; for 2, 14 << 6 is 896, of which
// the mask 126 leaves nothing, so that value frees the body.
constexpr Setting<B> kBodySettings[] = {
    {"mass", [](B& b, int v) { b.SetMass(1 + float(v)); }},
    {"density", [](B& b, int v) { b.SetDensity(1 + float(v)); }},
    {"interpolation", [](B& b, int v) { b.SetInterpolation(RigidbodyInterpolation(v % 3)); }},
    {"drag", [](B& b, int v) { b.SetDrag(float(v)); }},
    {"angular drag", [](B& b, int v) { b.SetAngularDrag(float(v)); }},
    {"constraints", [](B& b, int v) { b.SetConstraints(v == 3 ? kFreezeRotation : 14 << 3 * v & 126); }},
    {"included layers", [](B& b, int v) { b.SetIncludeLayers(uint32_t(v)); }},
    {"excluded layers", [](B& b, int v) { b.SetExcludeLayers(uint32_t(v)); }},
    {"automatic centre of mass", [](B& b, int v) { b.SetAutomaticCenterOfMass(v != 0); }},
    {"centre of mass",
     [](B& b, int v) {
         b.SetCenterOfMass({0, float(v), 0});
     }},
    {"automatic inertia", [](B& b, int v) { b.SetAutomaticInertiaTensor(v != 0); }},
    {"inertia",
     [](B& b, int v) {
         // Gives moments from (1, 2, 1) to (1, 2, 4), all above zero. The third one passes the
         // second as the value grows, so the description has to sort them.
         b.SetInertiaTensor({1, 2, 1 + float(v)});
     }},
    {"axes of inertia",
     [](B& b, int v) {
         b.SetInertiaTensorRotation(EulerToQuaternion({0, float(v), 0}));
     }},
    {"collisions", [](B& b, int v) { b.SetDetectCollisions(v != 0); }, false},
    {"solver iterations", [](B& b, int v) { b.SetSolverIterations(4 + v); }, false},
    {"sleep threshold", [](B& b, int v) { b.SetSleepThreshold(float(v)); }, false},
    {"fastest fall", [](B& b, int v) { b.SetMaxLinearVelocity(100 + float(v)); }, false},
};
// The contact offset runs from 0.01 to 0.31, as PhysX demands one above zero.
constexpr Setting<C> kColliderSettings[] = {
    {"included layers", [](C& c, int v) { c.SetIncludeLayers(uint32_t(v)); }},
    {"excluded layers", [](C& c, int v) { c.SetExcludeLayers(uint32_t(v)); }},
    {"priority", [](C& c, int v) { c.SetLayerOverridePriority(v); }},
    {"own friction", [](C& c, int v) { c.GetMaterial()->SetDynamicFriction(float(v)); }},
    {"contact offset", [](C& c, int v) { c.SetContactOffset(0.01F + 0.1F * float(v)); }, false},
};

/// Changes anything about the game objects below one.
class Mischief
{
public:
    Mischief(Transform& root, Scope scope) : m_Root(root), m_Scope(scope) {}

    void Do(uint32_t seed)
    {
        // Seeding anew for every deed makes its random numbers depend on its own seed alone.
        // Leaving one deed out of a story does not shift the numbers of those after it, though
        // they may find another hierarchy.
        m_Random.seed(seed);
        GameObject& gameObject = Choose(m_Root).GetGameObject();
        Transform& transform = *gameObject.GetTransform();
        auto* body = gameObject.GetComponent<Rigidbody>();
        // A game object can hold several colliders; the deeds below act on the one found here.
        // Body and collider may both be null, so each deed that uses them directly checks first.
        auto* collider = gameObject.GetComponent<Collider>();
        const auto tell = [&](const char* what) { m_Text += std::string(gameObject.GetName()) + " " + what + "\n"; };
        // Repeated labels give a deed more weight: a body's settings come up in 3 of 21 cases,
        // being kinematic in 2, most others in 1. The default takes the remaining number, 20.
        switch (Pick(21))
        {
        case 0:
            tell("is off or on");
            // On in three of four cases, so that much of the hierarchy stays active and has
            // something to compare.
            return gameObject.SetActive(Pick(4) != 0);
        case 1:
            tell("is placed");
            return transform.SetLocalPosition(Point());
        case 2:
            tell("is turned");
            // The fixed 2 keeps the quaternion away from zero length, which could not be
            // normalized, even when the other three numbers are all 0.
            return transform.SetLocalRotation(Normalize(Quaternionf(Number(), Number(), Number(), 2)));
        case 3:
            tell("is scaled");
            // Two of three scales are even. The uneven ones, together with turned children, are
            // what can skew a collider.
            return transform.SetLocalScale(Pick(3) ? Vector3f::kOne * Scale() : Vector3f(Scale(), Scale(), Scale()));
        case 4:
            tell("has another parent");
            return Reparent(transform);
        case 5:
            tell("has a body or none");
            if (body)
                return DestroyObjectImmediate(body);
            return AddBody(gameObject);
        case 6:
            tell("has another layer");
            return gameObject.SetLayer(Pick(32));
        case 7:
            m_Text += "a step passes\n";
            return PhysicsSystem::Step();
        case 8:
            tell("has one more collider, or one less");
            if (collider && Pick(2))
                return DestroyObjectImmediate(collider);
            return AddCollider(gameObject);
        case 9:
        case 10:
            tell("is kinematic or not");
            if (body)
                body->SetIsKinematic(!body->GetIsKinematic());
            return;
        case 11:
            tell("detects collisions in another way");
            if (body)
                body->SetCollisionDetectionMode(CollisionDetectionMode(Pick(4)));
            return;
        case 12:
            tell("is a trigger or not");
            if (collider)
                collider->SetIsTrigger(!collider->GetIsTrigger());
            return;
        case 13:
            tell("provides contacts or not");
            if (collider)
                collider->SetProvidesContacts(!collider->GetProvidesContacts());
            return;
        case 14:
            tell("has its collider off or on");
            if (collider)
                collider->SetEnabled(!collider->GetEnabled());
            return;
        case 15:
        case 16:
        case 17:
            tell("has a setting of its body changed");
            return Set(body, kBodySettings);
        case 18:
            tell("has a setting of its collider changed");
            return Set(collider, kColliderSettings);
        case 19:
            m_Text += "the mesh is unloaded\n";
            return UnloadAsset(GetStoredAsset<Mesh>("mesh"));
        default:
            tell("has a collider of another shape");
            return Resize(collider);
        }
    }

    const std::string& GetText() const { return m_Text; } ///< what it has done

private:
    // The count must not be 0. A plain remainder gives the same number for the same seed
    // everywhere, while the distributions of the standard library differ between implementations.
    uint32_t Pick(uint32_t count) { return m_Random() % count; }
    // From -1 to 1 in steps of a quarter: 0 gives -1, 4 gives 0 and 8 gives 1.
    float Number() { return float(Pick(9)) / 4 - 1; }
    Vector3f Point() { return {Number(), Number(), Number()}; }
    // One of 0.5, 1, 1.5 and 2, thus never zero or negative, for scales as well as for radii and
    // heights.
    float Scale() { return 0.5F + float(Pick(4)) / 2; }

    /// Chooses the transform, or one below it.
    Transform& Choose(Transform& from)
    {
        // A transform without children is taken at once, which also keeps Pick from dividing by 0.
        // One with children is taken in one of three cases, else the search goes on below a random
        // child. The root is passed over as long as it has children, so it is not switched off,
        // moved or given components by a deed.
        return from.GetChildCount() == 0 || (&from != &m_Root && Pick(3) == 0)
                   ? from
                   : Choose(from.GetChild(Pick(from.GetChildCount())));
    }

    void Reparent(Transform& transform)
    {
        Transform& parent = Choose(m_Root);
        // Walks up from the new parent and gives up if it meets the transform itself. Otherwise a
        // game object could end up below itself, and walks over the hierarchy would not end.
        for (const Transform* above = &parent; above; above = above->GetParent())
            if (above == &transform)
                return;
        if (&transform != &m_Root)
            transform.SetParent(&parent, Transform::SetParentOption(1 + Pick(2)));
    }

    static void AddBody(GameObject& gameObject)
    {
        auto& body = PhysicsSystem::Add<Rigidbody>(gameObject);
        // Without gravity a resting body that touches nothing stays where it was placed when a
        // step passes.
        body.SetUseGravity(false);
        // What the solver turns below an uneven scale keeps its shape: here it turns nothing.
        body.SetMaxAngularVelocity(0);
        // All game objects start at the same point, so colliders often overlap. This limit lets
        // the solver push them apart only very slowly, instead of throwing them out of reach of
        // the rays.
        body.SetMaxDepenetrationVelocity(1e-3F);
    }

    template <class T, size_t kCount>
    void Set(T* component, const Setting<T> (&settings)[kCount])
    {
        // The reference to the array lets the compiler deduce the number of settings, so a new
        // entry in a table is picked without any change here.
        const Setting<T>& setting = settings[Pick(kCount)];
        const int value = int(Pick(4));
        if (!component || (m_Scope == Scope::kStored && !setting.isStored))
            return;
        m_Text += core::Format("  %s: %d\n", setting.name, value).c_str();
        setting.set(*component, value);
    }

    void AddCollider(GameObject& gameObject)
    {
        switch (Pick(4))
        {
        case 0:
            PhysicsSystem::Add<BoxCollider>(gameObject);
            break;
        case 1:
            PhysicsSystem::Add<SphereCollider>(gameObject);
            break;
        case 2:
            PhysicsSystem::Add<CapsuleCollider>(gameObject);
            break;
        default:
            PhysicsSystem::Add<MeshCollider>(gameObject).SetSharedMesh(GetStoredAsset<Mesh>("mesh"));
        }
    }

    void Resize(Collider* collider)
    {
        // Finds the kind of collider by casting and changes one of its two measures at random; a
        // mesh collider turns convex or back instead. A box gets a depth of 1 to 3, a capsule a
        // height of 2 to 8 or one of three directions.
        if (auto* box = dynamic_object_cast<BoxCollider>(collider))
            Pick(2) ? box->SetSize(Vector3f(1, 1, float(1 + Pick(3)))) : box->SetCenter(Point());
        else if (auto* sphere = dynamic_object_cast<SphereCollider>(collider))
            Pick(2) ? sphere->SetRadius(Scale()) : sphere->SetCenter(Point());
        else if (auto* capsule = dynamic_object_cast<CapsuleCollider>(collider))
            Pick(2) ? capsule->SetHeight(4 * Scale()) : capsule->SetDirection(int32_t(Pick(3)));
        else if (auto* meshCollider = dynamic_object_cast<MeshCollider>(collider))
            meshCollider->SetConvex(!meshCollider->GetConvex());
    }

    std::minstd_rand m_Random;
    std::string m_Text;
    Transform& m_Root;
    Scope m_Scope;
};
} // namespace

TEST_F(ColliderStateTest, ItDoesNotMatterHowThingsCameAbout)
{
    // Tells one story in a fresh hierarchy and returns what differs, or an empty string. It
    // removes all that it made, so the next story starts from nothing.
    const auto tell = [](const Story& story, Scope scope)
    {
        GameObject& root = MakeGameObject("Root", Vector3f::kZero);
        for (const char* name : {"A", "B", "C", "D", "E", "F"})
        {
            GameObject& child = MakeGameObject(name, Vector3f::kZero);
            child.GetTransform()->SetParent(root.GetTransform());
            // A, B and C go on to get a mesh, D, E and F do not, so new colliders are tried both
            // with and without one to fit.
            if (*name > 'C')
                continue;
            Add<MeshFilter>(child).SetSharedMesh(GetStoredAsset<Mesh>("mesh")); // which new colliders fit
            Add<MeshRenderer>(child);
        }
        Mischief mischief(*root.GetTransform(), scope);
        for (const uint32_t seed : story)
            mischief.Do(seed);
        // Brings the last changes of transforms to PhysX. Without it the first description could
        // show old poses that the clone does not share.
        SyncTransforms();
        StateDescription before, after;
        Describe(before, *root.GetTransform(), scope);
        std::string difference;
        if (scope == Scope::kStored)
        {
            auto* copy = CloneObject(root);
            // Names are part of the description, so the clone must bear that of the original
            // whatever it was called when it was made.
            copy->SetName("Root");
            Describe(after, *copy->GetTransform(), scope);
            DestroyObjectImmediate(copy);
        }
        else
        {
            // Has to come before the root is switched off, as these are the meetings that the
            // later rays are compared with.
            const RayMeetings met = CastRays();
            root.SetActive(false);
            root.SetActive(true);
            if (!IsAnySkewed(*root.GetTransform()))
                difference = FindDifference(met, CastRays());
            Describe(after, *root.GetTransform(), scope);
        }
        DestroyObjectImmediate(&root);
        if (difference.empty())
            difference = before.FindDifference(after);
        return difference.empty() ? difference : difference + mischief.GetText();
    };
    // The second scope is told only if the first found nothing, so a failure belongs to one scope
    // and its text to one list of deeds.
    TellStories({.count = 600, .length = 100},
                [&](const Story& story)
                {
                    const std::string difference = tell(story, Scope::kStored);
                    return difference.empty() ? tell(story, Scope::kAll) : difference;
                });
}

/// Scripts cast many rays at once, by jobs.
struct RainStoriesTest : JobThreads, ColliderStateTest
{
    RainStoriesTest()
    {
        // The same grid as in CastRays, so these rays cover the area where the deeds take place.
        for (int i = 0; i < 144; ++i)
            rays.push_back({{-3.87F + 0.71F * float(i % 12), 50, -3.87F + 0.72F * float(i / 12)},
                            -Vector3f::kYAxis,
                            0,
                            100,
                            {-1, false, kQueryTriggersCollide, false}});
        const ScriptingClassPtr jobClass = FindGameClass("Game.LookJob");
        job = JobReflectionData::Create(jobClass, jobClass, {});
    }
    ~RainStoriesTest() override { JobReflectionData::ReleaseAll(); }

    /// SyncBatchQueries waits for the answers.
    void Cast(std::vector<RaycastHit>& hits, const JobFence& after)
    {
        // Makes room for one hit per ray before its address is handed on, and clears old answers
        // so that none from an earlier cast can pass for a new one.
        hits.assign(rays.size(), {});
        ScriptingExceptionPtr exception = nullptr;
        ScheduleBatchQueries({after, ScriptJobParameters::ScheduleMode(1), job, nullptr}, rays.data(),
                             int32_t(rays.size()), hits.data(), 20, 1, &exception);
    }

    std::vector<RaycastCommand> rays;
    JobReflectionData* job;
};

TEST_F(RainStoriesTest, MeetsAllAsItWas)
{
    // Holds the second cast back for a moment, so that the deed most likely begins while its rays
    // are still waiting.
    const auto wait = [](void*) { std::this_thread::sleep_for(std::chrono::microseconds(200)); };
    // Exact equality of the distances is right here: both casts ask the same of the same world, so
    // there is no rounding to forgive.
    const auto isSame = [](const RaycastHit& a, const RaycastHit& b)
    { return a.colliderID == b.colliderID && a.distance == b.distance; };
    TellStories({.count = 25, .length = 40},
                [&](const Story& story) -> std::string
                {
                    GameObject& root = MakeGameObject("Root", Vector3f::kZero);
                    for (const char* name : {"A", "B", "C", "D"})
                        MakeGameObject(name, Vector3f::kZero).GetTransform()->SetParent(root.GetTransform());
                    Mischief mischief(*root.GetTransform(), Scope::kAll);
                    std::string difference;
                    std::vector<RaycastHit> expected, hits;
                    for (size_t i = 0; i < story.size() && difference.empty(); ++i)
                    {
                        // Applies the changes of the previous deed first. Otherwise they could
                        // reach PhysX between the two casts, which would then differ for another
                        // reason than the one tested.
                        SyncTransforms();
                        Cast(expected, {});
                        SyncBatchQueries();
                        // Schedules the same rays again behind the waiting job and changes the
                        // hierarchy at once, without syncing in between. The hits must still equal
                        // the expected ones, even if the deed destroys a collider, unloads the
                        // mesh or runs a step.
                        Cast(hits, ScheduleJob(wait, nullptr));
                        mischief.Do(story[i]);
                        SyncBatchQueries();
                        if (!std::ranges::equal(expected, hits, isSame))
                            difference = "rays meet what came later:\n" + mischief.GetText();
                    }
                    DestroyObjectImmediate(&root);
                    return difference;
                });
}

TEST_F(RainStoriesTest, EndsBeforeScenesComeOrGo)
{
    // Registers a slow job as a pending query and runs the change. If the change returns before
    // the job has ended, the flag is still false and the expectation fails.
    const auto expectToWait = [](auto change)
    {
        std::atomic<bool> hasFallen = false;
        const auto fall = [](void* fallen)
        {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            *static_cast<std::atomic<bool>*>(fallen) = true;
        };
        // The job gets the address of a local variable, so this function must not return before
        // the job is done.
        GetPhysicsManager().AddPendingQueryFence(ScheduleJob(fall, &hasFallen));
        change();
        EXPECT_TRUE(hasFallen);
        // Waits even when the change did not, which keeps the flag alive until the job has written
        // it. EXPECT_TRUE lets the function go on to this line after a failure, where ASSERT_TRUE
        // would leave it.
        SyncBatchQueries();
    };
    // Set by the first change and released by the second, so these two must stay in this order.
    uint32_t scene;
    expectToWait([&] { scene = CreatePhysicsScene(); });
    expectToWait([&] { ReleasePhysicsScene(scene); });
    expectToWait([] { RecreateEmptyPhysicsScenes(); });
}
