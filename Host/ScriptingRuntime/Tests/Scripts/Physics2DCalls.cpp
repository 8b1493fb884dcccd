#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Effectors2D.h"
#include "ScriptClasses/Joints2D.h"
#include "ScriptClasses/Meshes.h"
#include "ScriptClasses/Physics2D.h"
#include "ScriptClasses/Script.h"

#include <vector>

// Bodies, colliders, joints and queries in two dimensions, as games use them.

using namespace QuarnEngine;

namespace
{

/// Writes down what it hears.
struct Bumper2D : MonoBehaviour
{
    void OnCollisionEnter2D(Collision2D* collision)
    {
        Expect(collision->GetCollider()->GetGameObject() == collision->GetGameObject());
        heard += "enter " + collision->GetGameObject()->GetName() + ' ';
        last = (*collision->contacts)[0];
    }
    void OnCollisionStay2D() { hasStayed = true; }
    void OnCollisionExit2D(Collision2D* collision) { heard += "exit " + collision->GetGameObject()->GetName() + ' '; }
    void OnTriggerEnter2D(Collider2D* other)
    {
        heard += "into " + other->GetName() + ' ';
        if (other->GetName() == "coin")
            other->GetGameObject()->SetActive(false);
    }
    void OnTriggerExit2D(Collider2D* other) { heard += "out of " + other->GetName() + ' '; }

    std::string heard;
    bool hasStayed = false;
    ContactPoint2D last;
};
const auto s_Bumper2D = Class<Bumper2D, MonoBehaviour>("Game.Bumper2D");

/// Begins anew whenever somebody leaves.
struct Restarter2D : MonoBehaviour
{
    void OnTriggerExit2D(Collider2D*)
    {
        GetGameObject()->SetActive(false);
        GetGameObject()->SetActive(true);
        ++count;
    }
    static inline int count;
};
const auto s_Restarter2D = Class<Restarter2D, MonoBehaviour>("Game.Restarter2D");

template <class T>
T* Make(const char* name, const Vector2& position)
{
    auto* gameObject = New<GameObject>(name);
    gameObject->GetTransform()->SetPosition({position.x, position.y, 0});
    return gameObject->AddComponent<T>();
}

void Simulate(int steps)
{
    Physics2D::SetSimulationMode(SimulationMode2D::kScript);
    for (int i = 0; i < steps; ++i)
        Physics2D::Simulate(0.02F);
}

bool IsNear(const Vector2& a, const Vector2& b)
{
    return std::abs(a.x - b.x) < 0.01F && std::abs(a.y - b.y) < 0.01F;
}

void CheckBodies()
{
    auto* stone = Make<Rigidbody2D>("stone", {});
    Simulate(50);
    Expect(IsNear(stone->GetPosition(), {0, -5.003F}) && IsNear(stone->GetVelocity(), {0, -9.81F}));

    stone->SetGravityScale(0);
    stone->SetVelocity({});
    stone->SetMass(2);
    stone->AddForce({10, 0}, ForceMode2D::kImpulse);
    Simulate(1);
    Expect(IsNear(stone->GetVelocity(), {5, 0}));

    stone->MovePosition({3, 4});
    stone->MoveRotation(90);
    Simulate(1);
    Expect(IsNear(stone->GetPosition(), {3, 4}) && std::abs(stone->GetRotation() - 90) < 0.01F);
    Expect(IsNear(stone->GetVelocity(), {5, 0}));
}

void CheckCollisions()
{
    auto* floor = Make<BoxCollider2D>("floor", {0, -0.5F});
    floor->SetSize({20, 1});
    auto* ball = Make<CircleCollider2D>("ball", {0, 1});
    auto* body = ball->GetGameObject()->AddComponent<Rigidbody2D>();
    auto* bumper = ball->GetGameObject()->AddComponent<Bumper2D>();
    for (const bool reuse : {false, true})
    {
        Physics2D::SetReuseCollisionCallbacks(reuse);
        bumper->heard.clear();
        Simulate(50);
        Expect(bumper->heard == "enter floor " && bumper->hasStayed);
        Expect(IsNear(bumper->last.normal, {0, 1}) && std::abs(bumper->last.point.y) < 0.05F);
        Expect(bumper->last.otherColliderID == ball->GetInstanceID() &&
               bumper->last.otherRigidbodyID == body->GetInstanceID() && bumper->last.rigidbodyID == 0);
        body->SetVelocity({0, 5});
        Simulate(5);
        Expect(bumper->heard == "enter floor exit floor ");
    }
    bumper->heard.clear();
    floor->SetTrigger(true);
    Simulate(100);
    Expect(bumper->heard == "into floor out of floor ");
}

/// Finds out where a ball will go whenever it has hit something.
struct Foreseer : MonoBehaviour
{
    void OnCollisionEnter2D(Collision2D* collision)
    {
        if (isGhost)
            return;
        GameObject* const wall = collision->GetGameObject();
        const Scene world = SceneManager::CreateScene("After " + wall->GetName(), kLocalPhysics2D);
        GameObject* copy = Object::Instantiate(GetTransform()->GetParent()->GetGameObject());
        SceneManager::MoveGameObjectToScene(copy, world);
        auto* ghost = copy->GetComponentInChildren<Foreseer>();
        ghost->isGhost = true;
        auto* body = ghost->GetComponent<Rigidbody2D>();
        body->SetVelocity(GetComponent<Rigidbody2D>()->GetVelocity());
        body->SetAngularVelocity(GetComponent<Rigidbody2D>()->GetAngularVelocity());
        for (int i = 0; i < 60; ++i)
            PhysicsScene2D::Get(world).Simulate(0.02F);
        future = body->GetPosition();
        Expect(collision->GetGameObject() == wall); // though others have hit something meanwhile
        SceneManager::UnloadSceneAsync(world);
    }

    Vector2 future;
    bool isGhost = false;
};
const auto s_Foreseer = Class<Foreseer, MonoBehaviour>("Game.Foreseer");

void CheckForesight()
{
    SceneManager::SetActiveScene(SceneManager::CreateScene("Court"));
    auto* court = New<GameObject>("court");
    for (const float x : {-3.0F, 3.0F})
    {
        auto* wall = Make<BoxCollider2D>(x < 0 ? "left" : "right", {x, 0});
        wall->SetSize({1, 50});
        wall->GetTransform()->SetParent(court->GetTransform());
    }
    auto* ball = Make<CircleCollider2D>("ball", {});
    ball->GetTransform()->SetParent(court->GetTransform());
    auto* rubber = New<PhysicsMaterial2D>("rubber");
    rubber->SetBounciness(0.9F);
    ball->SetSharedMaterial(rubber);
    auto* body = ball->GetGameObject()->AddComponent<Rigidbody2D>();
    auto* foreseer = ball->GetGameObject()->AddComponent<Foreseer>();
    body->SetVelocity({8, 6});
    while (foreseer->future.y == 0)
        Simulate(1);
    const Vector2 future = foreseer->future;
    Simulate(60);
    Expect(IsNear(body->GetPosition(), future));
}

void CheckCoins()
{
    auto* coin = Make<CircleCollider2D>("coin", {0, -2});
    coin->SetTrigger(true);
    auto* player = Make<BoxCollider2D>("player", {});
    player->GetGameObject()->AddComponent<Rigidbody2D>();
    auto* bumper = player->GetGameObject()->AddComponent<Bumper2D>();
    Simulate(50);
    Expect(bumper->heard == "into coin out of coin ");

    auto* zone = Make<BoxCollider2D>("zone", {50, 50});
    zone->SetTrigger(true);
    zone->GetGameObject()->AddComponent<Restarter2D>();
    auto* visitor = Make<CircleCollider2D>("visitor", {50, 50});
    visitor->GetGameObject()->AddComponent<Rigidbody2D>();
    Simulate(1);
    Object::DestroyImmediate(zone);
    Expect(Restarter2D::count == 1);
    auto* next = Make<CircleCollider2D>("next", {50, 50});
    next->GetGameObject()->AddComponent<Rigidbody2D>();
    Simulate(1);
    Expect(Physics2D::OverlapCircleAll({50, 50}, 0.5F)->Length() == 2); // the zone is gone
}

/// Things that sleep on a floor fall when a script takes its shapes away, or puts them elsewhere.
void CheckTrapdoors()
{
    for (const bool isMoved : {false, true})
    {
        PhysicsShapeGroup2D closed, open;
        closed.shapes->Add({.type = PhysicsShape2D::kCapsule, .radius = 0.5F, .vertexCount = 2});
        for (const float x : {-5, 5})
            closed.vertices->Add({x, 0});
        if (isMoved)
        {
            open.shapes->Add({.type = PhysicsShape2D::kCapsule, .radius = 0.5F, .vertexCount = 2});
            for (const float x : {-5, 5})
                open.vertices->Add({x, -100});
        }
        auto* trapdoor = Make<CustomCollider2D>("trapdoor", {});
        trapdoor->SetCustomShapes(closed);
        auto* sleeper = Make<BoxCollider2D>("sleeper", {0, 1.01F})->GetGameObject();
        auto* body = sleeper->AddComponent<Rigidbody2D>();
        auto* bumper = sleeper->AddComponent<Bumper2D>();
        Simulate(100);
        Expect(body->IsSleeping());
        trapdoor->SetCustomShapes(open);
        Simulate(20);
        Expect(body->GetPosition().y < 0.5F && bumper->heard == "enter trapdoor exit trapdoor ");
        trapdoor->GetGameObject()->SetActive(false);
        sleeper->SetActive(false);
    }
}

void CheckMaterials()
{
    auto* ice = New<PhysicsMaterial2D>("ice");
    ice->SetFriction(-1);
    ice->SetBounciness(200000);
    Expect(ice->GetName() == "ice" && ice->GetFriction() == 0 && ice->GetBounciness() == 100000);
    auto* box = Make<BoxCollider2D>("box", {3, 4});
    box->SetSharedMaterial(ice);
    Expect(box->GetSharedMaterial() == ice);
    Expect(box->OverlapPoint({3.4F, 4.4F}) && !box->OverlapPoint({3.6F, 4}) && box->GetShapeCount() == 1);
    Expect(IsNear({box->GetBounds().extents.x, box->GetBounds().center.x}, {0.5F, 3}));
}

Array<Vector2>* MakePoints(std::initializer_list<Vector2> points)
{
    auto* array = Array<Vector2>::New(points.size());
    std::copy(points.begin(), points.end(), &(*array)[0]);
    return array;
}

void CheckShapes()
{
    auto* edge = Make<EdgeCollider2D>("edge", {});
    edge->SetPoints(MakePoints({{1, 0}, {2, 0}, {2, 3}}));
    edge->SetPoints(MakePoints({{1, 0}}));
    Expect(edge->GetPoints()->Length() == 3 && IsNear((*edge->GetPoints())[2], {2, 3}));

    auto* polygon = Make<PolygonCollider2D>("polygon", {});
    polygon->SetPathCount(2);
    polygon->SetPath(0, MakePoints({{0, 0}, {4, 0}, {4, 4}, {0, 4}}));
    polygon->SetPath(1, MakePoints({{1, 1}, {3, 1}, {3, 3}, {1, 3}}));
    Expect(polygon->GetPathCount() == 2 && polygon->GetPath(5)->Length() == 0);
    Expect(polygon->OverlapPoint({0.5F, 0.5F}) && !polygon->OverlapPoint({2, 2}));
    Expect(IsNear({polygon->CreateMesh(true, true)->GetBounds().extents.x, 0}, {2, 0}));

    PhysicsShapeGroup2D group;
    group.shapes->Add({.type = PhysicsShape2D::kCircle, .radius = 2, .vertexCount = 1});
    group.vertices->Add({7, 8});
    auto* custom = Make<CustomCollider2D>("custom", {});
    custom->SetCustomShapes(group);
    PhysicsShapeGroup2D copy;
    custom->GetCustomShapes(copy);
    Expect(copy.shapes->Count() == 1 && (*copy.shapes)[0].radius == 2 && IsNear((*copy.vertices)[0], {7, 8}));
    ExpectThrows<System::ArgumentException>(
        [&]
        {
            group.shapes->Add({.type = PhysicsShape2D::kCircle, .radius = 0, .vertexStartIndex = 1, .vertexCount = 1});
            custom->SetCustomShapes(group);
        });

    auto* quay = Make<Rigidbody2D>("quay", {});
    quay->SetBodyType(RigidbodyType2D::kStatic);
    auto* composite = quay->GetGameObject()->AddComponent<CompositeCollider2D>();
    for (const float x : {0, 1, 2})
    {
        auto* stone = Make<BoxCollider2D>("stone", {x, 0});
        stone->GetTransform()->SetParent(quay->GetTransform());
        stone->SetUsedByComposite(true);
        Expect(stone->GetComposite() == composite);
    }
    auto* outline = New<List<Vector2>>();
    composite->GetPath(0, outline);
    Expect(composite->GetPathCount() == 1 && outline->Count() == 4);
}

void CheckQueries()
{
    auto* floor = Make<BoxCollider2D>("floor", {0, -0.5F});
    floor->SetSize({20, 1});
    auto* crate = Make<BoxCollider2D>("crate", {0, 0.5F});
    crate->GetGameObject()->AddComponent<Rigidbody2D>();
    Simulate(10);

    const PhysicsScene2D scene;
    const RaycastHit2D hit = scene.Raycast({5, 3}, {0, -1}, 10);
    Expect(hit && hit.GetCollider() == floor && IsNear(hit.point, {5, 0}) && IsNear(hit.normal, {0, 1}));
    Expect(!scene.Raycast({5, 3}, {0, -1}, 2) && !scene.Raycast({5, 3}, {0, 1}, 10));
    Expect(scene.CircleCast({5, 3}, 1, {0, -1}, 10).GetCollider() == floor);
    Expect(IsNear(scene.BoxCast({3, 0.6F}, {1, 1}, 0, {-1, 0}, 10).centroid, {1, 0.6F}));
    Expect(Physics2D::RaycastAll({0, 3}, {0, -1}, 10)->Length() == 2);
    Expect(scene.OverlapPoint({0.2F, 0.7F}) == crate && Physics2D::OverlapCircleAll({0, 0}, 0.5F)->Length() == 2);

    Expect(Physics2D::IsTouching(crate, floor) && Physics2D::Distance(crate, floor).distance < 0.01F);
    auto* contacts = Array<ContactPoint2D>::New(5);
    Expect(Physics2D::GetContacts(crate, {}, contacts) == 2 && IsNear((*contacts)[1].normal, {0, 1}));
    const ContactFilter2D fromAbove = {.useNormalAngle = true, .minNormalAngle = 260, .maxNormalAngle = 280};
    Expect(Physics2D::GetContacts(crate, fromAbove, contacts) == 0);
    Expect(Physics2D::GetContacts(floor, fromAbove, contacts) == 2);
    ExpectThrows<System::ArgumentNullException>([&] { Physics2D::GetContacts(crate, {}, nullptr); });
}

/// When one plank of its bridge breaks off, the others are let go.
struct Bridge2D : MonoBehaviour
{
    void OnJointBreak2D(Joint2D* joint)
    {
        ++s_BreakCount;
        for (HingeJoint2D* each : s_Joints)
            if (each != joint)
                each->SetEnabled(false);
    }

    static inline int s_BreakCount = 0;
    static inline std::vector<HingeJoint2D*> s_Joints;
};
const auto s_Bridge2D = Class<Bridge2D, MonoBehaviour>("Game.Bridge2D");

/// The colliders that a query has to find, and the line that says so.
struct Wanted
{
    Wanted(const char* wantedNames, std::source_location here = std::source_location::current())
        : names(wantedNames), place(here)
    {
    }
    template <class Results>
    void ExpectIn(Results* results, int32_t count) const
    {
        std::string found;
        for (int32_t i = 0; i < count; ++i)
            found += (i > 0 ? " " : "") + GetCollider((*results)[i])->GetName();
        Expect(found == names, place);
    }
    static Collider2D* GetCollider(const RaycastHit2D& hit) { return hit.GetCollider(); }
    static Collider2D* GetCollider(Collider2D* collider) { return collider; }

    std::string_view names;
    std::source_location place;
};

/// Asks in the three ways that scripts have: for a new array, into an array of their own, and into a list.
template <class Found, Scripting::CallName kNew, Scripting::CallName kArray, Scripting::CallName kList, class... A>
void CheckQuery(const Wanted& wanted, const A&... arguments)
{
    const PhysicsScene2D scene;
    const ContactFilter2D everything;
    auto* found = CallEngine<kNew, Array<Found>*>(scene, arguments..., everything);
    wanted.ExpectIn(found, int32_t(found->Length()));
    auto* array = Array<Found>::New(5);
    wanted.ExpectIn(array, CallEngine<kArray, int32_t>(scene, arguments..., everything, array));
    auto* list = New<List<Found>>();
    CallEngine<kList, int32_t>(scene, arguments..., everything, list);
    wanted.ExpectIn(list, list->Count());
}
#define QUERY(name)                                                                                                    \
    "QuarnEngine.Physics2D::" name "All_Internal_Injected",                                                            \
        "QuarnEngine.PhysicsScene2D::" name "Array_Internal_Injected",                                                 \
        "QuarnEngine.PhysicsScene2D::" name "List_Internal_Injected"

void CheckAllQueries()
{
    Make<BoxCollider2D>("near", {3, 0});
    Make<BoxCollider2D>("high", {4.5F, 3});
    Make<BoxCollider2D>("far", {6, 0});
    constexpr Vector2 kStart, kRight = {1, 0}, kTall = {1, 10}, kLong = {10, 1};
    constexpr float kDistance = 100, kUpright = 0, kTurned = 90;

    CheckQuery<RaycastHit2D, QUERY("Raycast")>("near far", kStart, kRight, kDistance);
    CheckQuery<RaycastHit2D, QUERY("CircleCast")>("near", kStart, 0.5F, kRight, 3.0F);
    CheckQuery<RaycastHit2D, QUERY("BoxCast")>("near high far", kStart, kLong, kTurned, kRight, kDistance);
    CheckQuery<RaycastHit2D, QUERY("CapsuleCast")>("near high far", kStart, kTall, CapsuleDirection2D::kVertical,
                                                   kUpright, kRight, kDistance);
    CheckQuery<Collider2D*, QUERY("OverlapPoint")>("far", Vector2{6, 0});
    CheckQuery<Collider2D*, QUERY("OverlapCircle")>("near", Vector2{2, 0}, 1.0F);
    CheckQuery<Collider2D*, QUERY("OverlapBox")>("high", Vector2{4.5F, 0}, kLong, kTurned);
    CheckQuery<Collider2D*, QUERY("OverlapCapsule")>("high", Vector2{4.5F, 0}, kTall, CapsuleDirection2D::kVertical,
                                                     kUpright);
}

void CheckBridge()
{
    Rigidbody2D* previous = nullptr;
    for (int i = 0; i < 8; ++i)
    {
        auto* plank = Make<Rigidbody2D>("plank", {float(i), 0});
        plank->GetGameObject()->AddComponent<Bridge2D>();
        auto* joint = plank->GetGameObject()->AddComponent<HingeJoint2D>();
        joint->SetAnchor({-0.5F, 0});
        joint->SetConnectedBody(previous);
        joint->SetBreakForce(1000);
        Bridge2D::s_Joints.push_back(joint);
        previous = plank;
    }
    Simulate(50);
    Expect(Bridge2D::s_BreakCount == 0 && Bridge2D::s_Joints[0]->GetReactionForce().y < -10);
    for (HingeJoint2D* joint : Bridge2D::s_Joints)
        joint->SetBreakForce(1);
    Simulate(50);
    Expect(Bridge2D::s_BreakCount == 1 && previous->GetPosition().y < -10);
    Bridge2D::s_Joints.clear();
}

void CheckJoints()
{
    auto* wheel = Make<Rigidbody2D>("wheel", {0, 0});
    auto* axle = wheel->GetGameObject()->AddComponent<HingeJoint2D>();
    Make<CircleCollider2D>("tyre", {})->GetTransform()->SetParent(wheel->GetTransform());
    axle->SetMotor({.speed = -90});
    Simulate(50);
    Expect(std::abs(axle->GetJointSpeed() + 90) < 1 && std::abs(axle->GetJointAngle() + 90) < 3);
    const float angle = axle->GetJointAngle();
    axle->SetEnabled(false);
    Expect(axle->GetJointAngle() == 0);
    axle->SetEnabled(true);
    Expect(axle->GetJointAngle() == angle);

    auto* dragged = Make<Rigidbody2D>("dragged", {5, 5});
    dragged->GetGameObject()->AddComponent<TargetJoint2D>()->SetTarget({7, 8});
    auto* hanging = Make<Rigidbody2D>("hanging", {10, 0});
    auto* rope = hanging->GetGameObject()->AddComponent<DistanceJoint2D>();
    rope->SetConnectedAnchor({10, 3});
    rope->SetDistance(4);
    rope->SetMaxDistanceOnly(true); // makes the joint anew
    auto* follower = Make<Rigidbody2D>("follower", {0, 5});
    dragged->SetConstraints(kFreezeRotation2D);
    auto* leash = follower->GetGameObject()->AddComponent<RelativeJoint2D>();
    leash->SetConnectedBody(dragged);
    Simulate(200);
    Expect(std::abs(dragged->GetPosition().x - 7) < 0.05F && std::abs(dragged->GetPosition().y - 8) < 0.5F);
    Expect(std::abs(hanging->GetPosition().y + 1) < 0.05F);
    Expect(std::abs(dragged->GetPosition().x - follower->GetPosition().x - 5) < 0.05F);
}

/// A box that has an effector.
template <class T>
T* MakeEffector(const char* name, const Vector2& position, const Vector2& size, bool isTrigger)
{
    auto* box = Make<BoxCollider2D>(name, position);
    box->SetSize(size);
    box->SetTrigger(isTrigger);
    box->SetUsedByEffector(true);
    return box->GetGameObject()->AddComponent<T>();
}

Rigidbody2D* MakeBall(const char* name, const Vector2& position)
{
    auto* body = Make<Rigidbody2D>(name, position);
    body->GetGameObject()->AddComponent<CircleCollider2D>();
    return body;
}

void CheckPlatform()
{
    auto* platform = MakeEffector<PlatformEffector2D>("platform", {}, {4, 0.5F}, false);
    Rigidbody2D* jumper = MakeBall("jumper", {0, -1});
    jumper->SetVelocity({0, 8});
    Simulate(150);
    Expect(IsNear(jumper->GetPosition(), {0, 0.75F}));
    platform->SetRotationalOffset(180);
    Simulate(50);
    Expect(jumper->GetPosition().y < -2);
}

void CheckWater()
{
    auto* lake = MakeEffector<BuoyancyEffector2D>("lake", {0, -5}, {20, 10}, true);
    lake->SetSurfaceLevel(5);
    Rigidbody2D* ball = MakeBall("ball", {0, 1});
    ball->SetMass(0.7854F);
    Simulate(1000);
    Expect(IsNear(ball->GetPosition(), {0, 0})); // half as dense as the water
    lake->SetFlowMagnitude(1);
    Simulate(100);
    Expect(ball->GetPosition().x > 0.1F && std::abs(ball->GetPosition().y) < 0.01F);
}

void CheckForces()
{
    auto* wind = MakeEffector<AreaEffector2D>("wind", {}, {4, 4}, true);
    wind->SetForceAngle(90);
    wind->SetForceMagnitude(9.81F);
    wind->SetDrag(1);
    Rigidbody2D* leaf = MakeBall("leaf", {});
    Simulate(50);
    Expect(IsNear(leaf->GetPosition(), {0, -0.125F}));

    MakeEffector<PointEffector2D>("magnet", {50, 0}, {20, 20}, true);
    Rigidbody2D* needle = MakeBall("needle", {53, 4});
    needle->SetGravityScale(0);
    Simulate(11);
    Expect(IsNear(needle->GetVelocity(), {-1.2F, -1.6F}));
}

void CheckBelt()
{
    MakeEffector<SurfaceEffector2D>("belt", {}, {20, 1}, false)->SetSpeed(3);
    Rigidbody2D* parcel = MakeBall("parcel", {-5, 1});
    parcel->SetConstraints(kFreezeRotation2D);
    Simulate(100);
    Expect(parcel->GetVelocity().x > 2); // friction brakes it
}

const auto s_Physics2DCalls = Class<void>("Game.Physics2DCalls")
                                  .StaticMethod("CheckBodies", &CheckBodies)
                                  .StaticMethod("CheckCollisions", &CheckCollisions)
                                  .StaticMethod("CheckForesight", &CheckForesight)
                                  .StaticMethod("CheckCoins", &CheckCoins)
                                  .StaticMethod("CheckTrapdoors", &CheckTrapdoors)
                                  .StaticMethod("CheckMaterials", &CheckMaterials)
                                  .StaticMethod("CheckShapes", &CheckShapes)
                                  .StaticMethod("CheckQueries", &CheckQueries)
                                  .StaticMethod("CheckAllQueries", &CheckAllQueries)
                                  .StaticMethod("CheckBridge", &CheckBridge)
                                  .StaticMethod("CheckJoints", &CheckJoints)
                                  .StaticMethod("CheckPlatform", &CheckPlatform)
                                  .StaticMethod("CheckWater", &CheckWater)
                                  .StaticMethod("CheckForces", &CheckForces)
                                  .StaticMethod("CheckBelt", &CheckBelt);

} // namespace
