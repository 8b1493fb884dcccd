/*
 * Exercises the physics API from script code and compares what comes back with values that can be
 * worked out by hand. The checks build their objects with Make and MakeFloor, advance time in
 * fixed steps with Simulate, and judge with Expect. What the engine tells scripts is gathered by
 * small behaviours: Bumper keeps callbacks as text, Meddler compares them with a shared set of
 * touches, and Doomsayer and Core end their own scene from within a callback. Objects are left
 * behind when a check returns, and results such as the number of hits along a ray hold only
 * without foreign colliders, so a check needs a world free of leftovers.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Articulations.h"
#include "ScriptClasses/Physics.h"
#include "ScriptClasses/PhysicsCommands.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/Vehicles.h"

#include <set>
#include <vector>

// Bodies, colliders and queries as games use them.

using namespace QuarnEngine;

namespace
{

/// Writes down what it hears.
struct Bumper : MonoBehaviour
{
    // The words end in a space and are appended in order of arrival, so that a test can compare
    // the whole history at once, as in "enter floor exit floor ".
    void OnCollisionEnter(Collision* collision)
    {
        heard += "enter " + collision->GetGameObject()->GetName() + ' ';
        last = collision;
    }
    // Only a flag, since this message can come with step after step of a lasting contact, and text
    // for each would make the exact comparisons of heard impossible.
    void OnCollisionStay() { hasStayed = true; }
    void OnCollisionExit(Collision* collision) { heard += "exit " + collision->GetGameObject()->GetName() + ' '; }
    void OnTriggerEnter(Collider* other) { heard += "into " + other->GetName() + ' '; }
    void OnTriggerExit(Collider* other) { heard += "out of " + other->GetName() + ' '; }
    void OnControllerColliderHit(ControllerColliderHit* hit)
    {
        // Holds for whoever uses this behaviour: the hit must name the controller on this very
        // object, and must come from a real movement.
        Expect(hit->controller->GetGameObject() == GetGameObject() && hit->moveLength > 0);
        heard += "against " + hit->collider->GetName() + ' ';
        // Moves the object from inside the callback, while CharacterController::Move is still at
        // work. CheckCharacters uses this to see that Move respects a position that a script
        // changes under it.
        if (isShy)
            GetTransform()->SetPosition(GetTransform()->GetPosition() - hit->moveDirection * 0.01F);
    }

    // The bound is the break force that CheckJoints sets. A joint that reports 500 or less would
    // leave "weak break " and fail the comparison there.
    void OnJointBreak(float force) { heard += force > 500 ? "break " : "weak break "; }

    std::string heard;
    bool hasStayed = false;
    bool isShy = false;
    // Written on enter alone, so after an exit it still points to the collision that began last.
    Collision* last = nullptr;
};
const auto s_Bumper = Class<Bumper, MonoBehaviour>("Game.Bumper").Field("m_Last", &Bumper::last, 0);

/// Turns round at walls.
struct Sentry : MonoBehaviour
{
    // Sets a fixed rotation, half a turn about y, instead of adding to the present one. Further
    // hits therefore leave the object facing the same way.
    void OnControllerColliderHit(ControllerColliderHit*) { GetTransform()->SetRotation({0, 1, 0, 0}); }
};
const auto s_Sentry = Class<Sentry, MonoBehaviour>("Game.Sentry");

// Makes a game object with one component T and returns the component. The position is set before T
// is added, so a body or collider starts out at its place and need not be moved there.
template <class T>
T* Make(const char* name, const Vector3& position)
{
    auto* gameObject = New<GameObject>(name);
    gameObject->GetTransform()->SetPosition(position);
    return gameObject->AddComponent<T>();
}

// Advances the default physics scene by steps of 0.02 seconds, so 50 steps are one second. The
// expected values in the checks count on this length.
void Simulate(int steps)
{
    for (int i = 0; i < steps; ++i)
        Physics::Simulate(0.02F);
}

// Compares by distance, not by coordinate: vectors are near if they are less than 0.01 apart.
// Checks with coarser results use bounds of their own.
bool IsNear(const Vector3& a, const Vector3& b)
{
    return (a - b).Length() < 0.01F;
}

// The box is 1 high and centred at -0.5, so its top lies at y = 0, and it reaches from -10 to 10
// along x and z. It has no Rigidbody, and so stands still. Heights and edges in the checks are
// reckoned from this.
BoxCollider* MakeFloor()
{
    auto* floor = Make<BoxCollider>("floor", {0, -0.5F, 0});
    floor->SetSize({20, 1, 20});
    return floor;
}

void CheckFalling()
{
    auto* stone = Make<Rigidbody>("stone", {});
    Simulate(50);
    // Each step changes the velocity first and then moves by the new velocity. After n steps the
    // fall is 9.81 * 0.02 * 0.02 * n * (n + 1) / 2, which for 50 steps is 5.003, not the 4.905 of
    // the exact formula.
    Expect(IsNear(stone->GetTransform()->GetPosition(), {0, -5.003F, 0}));
    Expect(IsNear(stone->GetVelocity(), {0, -9.81F, 0}));

    // Gravity and the speed gathered so far must go first, or they would blur the next result: an
    // impulse of 10 on a mass of 2 gives a velocity of 5.
    stone->SetUsesGravity(false);
    stone->SetVelocity({});
    stone->SetMass(2);
    stone->AddForce({10, 0, 0}, ForceMode::kImpulse);
    Simulate(1);
    Expect(IsNear(stone->GetVelocity(), {5, 0, 0}));
}

void CheckCollisions()
{
    BoxCollider* floor = MakeFloor();
    auto* ball = Make<SphereCollider>("ball", {0, 1, 0});
    auto* body = ball->GetGameObject()->AddComponent<Rigidbody>();
    auto* bumper = ball->GetGameObject()->AddComponent<Bumper>();
    // The ball has a radius of 0.5 and falls 0.5 before it touches the floor, at a speed of about
    // 3.1. One second leaves time for it to land and for stay messages to come.
    Simulate(50);
    Expect(bumper->heard == "enter floor " && bumper->hasStayed);
    // The other side is the floor, which has a collider but no Rigidbody, hence no body. The
    // relative velocity points up, away from the floor, though the ball came down.
    Expect(bumper->last->collider == floor && !bumper->last->body);
    Expect(bumper->last->contactCount == 1 && bumper->last->relativeVelocity.y > 2);
    const ContactPoint& contact = (*bumper->last->contacts)[0];
    // The height of the contact point is compared with itself, and so left open. Just x and z have
    // to be 0.
    Expect(IsNear(contact.normal, {0, 1, 0}) && IsNear(contact.point, {0, contact.point.y, 0}));
    Expect(contact.otherColliderID == floor->GetInstanceID());

    // Five steps at this speed lift the ball by nearly 0.5, enough to end the contact.
    body->SetVelocity({0, 5, 0});
    Simulate(5);
    Expect(bumper->heard == "enter floor exit floor ");

    bumper->heard.clear();
    // The ball is still in the air when the floor turns into a trigger. It then falls through the
    // whole thickness of the floor within the two seconds, so it is heard to enter and to leave,
    // with no collision in between.
    floor->SetTrigger(true);
    Simulate(100);
    Expect(bumper->heard == "into floor out of floor ");
}

/// Two colliders in touch, as a receiver has heard of them.
struct Touch
{
    // Gives the order that std::set needs. Receiver and kind take part in it, so the two sides of
    // a contact keep separate entries, and so do a trigger and a collision between the same
    // colliders.
    auto operator<=>(const Touch&) const = default;

    const void* receiver;
    bool isTrigger;
    int32_t colliders[2];
};
std::set<Touch> s_Touches;
// Colliders that a Meddler has switched off and on during the present step. CheckTouches takes
// them out after the step and forgets their touches.
std::set<int32_t> s_RenewedColliders;

/// Forgets the touches of colliders that are gone, since nobody hears of their end. Touches of a step have all happened
/// before, though.
void ForgetTouches(const std::set<int32_t>& colliders)
{
    std::erase_if(s_Touches, [&](const Touch& touch)
                  { return colliders.contains(touch.colliders[0]) || colliders.contains(touch.colliders[1]); });
}

/// Expects to hear that each touch begins, goes on and ends, and meddles with colliders meanwhile.
struct Meddler : MonoBehaviour
{
    // Compares a message with the record, then updates the record. A begin needs the touch to be
    // absent, a stay or an end needs it to be present, and anything else counts as a mistake.
    // Mistakes are counted, not thrown, so the run goes on and CheckTouches judges the sum.
    void Hear(Collider* other, bool isTrigger, bool wasInTouch, bool isInTouch)
    {
        Collider* own = GetComponent<Collider>();
        const Touch touch = {this, isTrigger, {own->GetInstanceID(), other->GetInstanceID()}};
        ++s_Messages;
        s_Mistakes += s_Touches.contains(touch) != wasInTouch;
        // The record is brought up to date before the meddling below, so that messages which come
        // later, or in the middle of it, are compared with the right state. The casts to void give
        // both branches one type.
        isInTouch ? void(s_Touches.insert(touch)) : void(s_Touches.erase(touch));
        // Stay messages never meddle, since nothing changes with them. Of the others, those that
        // draw 0 go on.
        if (wasInTouch == isInTouch || Random::Range(0, 4) != 0)
            return;
        Collider* victim = Random::Range(0, 2) ? own : other;
        switch (Random::Range(0, 6))
        {
        // Switching a collider off and on gives it a fresh start: its old touches end unheard, and
        // may begin anew. It is therefore noted for ForgetTouches.
        case 0:
            victim->SetEnabled(false);
            victim->SetEnabled(true);
            s_RenewedColliders.insert(victim->GetInstanceID());
            break;
        case 1:
            // The cast holds because CheckTouches makes sphere colliders and nothing else.
            static_cast<SphereCollider*>(victim)->SetRadius(Random::Range(0.4F, 0.6F));
            break;
        case 2:
            // Turns a collision into a trigger contact or back. The collider is not noted as
            // renewed, so the old kind of touch has to be heard ending before it can begin again.
            victim->SetTrigger(!victim->IsTrigger());
            break;
        case 3:
            victim->GetGameObject()->SetActive(false);
            victim->GetGameObject()->SetActive(true);
            s_RenewedColliders.insert(victim->GetInstanceID());
            break;
        case 4:
            // Relies on each collider having a Rigidbody, which CheckTouches adds to every ball.
            victim->GetAttachedRigidbody()->SetKinematic(!victim->GetAttachedRigidbody()->IsKinematic());
            break;
        default:
            victim->GetAttachedRigidbody()->SetVelocity(Random::OnUnitSphere());
        }
    }

    void OnCollisionEnter(Collision* collision) { Hear(collision->collider, false, false, true); }
    void OnCollisionStay(Collision* collision) { Hear(collision->collider, false, true, true); }
    void OnCollisionExit(Collision* collision) { Hear(collision->collider, false, true, false); }
    void OnTriggerEnter(Collider* other) { Hear(other, true, false, true); }
    void OnTriggerStay(Collider* other) { Hear(other, true, true, true); }
    void OnTriggerExit(Collider* other) { Hear(other, true, true, false); }

    // Shared by all receivers, so that CheckTouches can judge them together.
    static inline int s_Messages, s_Mistakes;
};
const auto s_Meddler = Class<Meddler, MonoBehaviour>("Game.Meddler");

// Lets 30 balls jostle for 1000 steps while their scripts change them from within callbacks, and
// expects that no begin, stay or end is missing, doubled or out of order.
void CheckTouches()
{
    // A fixed seed makes places and meddling the same in each run, so a failure can be repeated.
    Random::InitState(5);
    std::vector<Rigidbody*> bodies;
    for (int i = 0; i < 30; ++i)
    {
        auto* ball = Make<SphereCollider>("ball", Random::InsideUnitSphere() * 3);
        // Every third ball starts as a trigger, ten in all, so that both kinds of message come
        // from the start.
        ball->SetTrigger(i % 3 == 0);
        bodies.push_back(ball->GetGameObject()->AddComponent<Rigidbody>());
        bodies.back()->SetUsesGravity(false);
        ball->GetGameObject()->AddComponent<Meddler>();
    }
    for (int i = 0; i < 1000; ++i)
    {
        Simulate(1);
        // Must follow the step, not the meddling itself: messages of the same step may still speak
        // of touches from before the change. The exchange also empties the set for the next step.
        ForgetTouches(std::exchange(s_RenewedColliders, {}));
        // Draws the balls back to the origin, harder the farther they are: at x = 2 the force is
        // -2. Without gravity or walls they would otherwise drift apart and stop touching.
        for (Rigidbody* body : bodies)
            body->AddForce(-body->GetPosition());
    }
    Expect(Meddler::s_Messages > 1000 && Meddler::s_Mistakes == 0);
}

void UnloadScene(const Scene& scene) // at once
{
    static InternalCall<bool(const Scene*, int32_t)> s_Unload(
        "QuarnEngine.SceneManagement.SceneManager::UnloadSceneInternal_Injected");
    s_Unload(&scene, 0);
}

/// Ends the world in which it bumps into something.
struct Doomsayer : MonoBehaviour
{
    // Takes away the scene while its physics are being stepped. If the world is the active scene
    // it is unloaded, otherwise its objects are merged into the active one. Either way its physics
    // scene is gone when the step returns.
    void OnCollisionEnter()
    {
        static InternalCall<void(const Scene*, const Scene*)> s_Merge(
            "QuarnEngine.SceneManagement.SceneManager::MergeScenes_Injected");
        const Scene home = SceneManager::GetActiveScene();
        home == world ? UnloadScene(world) : s_Merge(&world, &home);
    }

    // To be set right after the component is added, before the first step, as the callback
    // compares it and hands it on.
    Scene world;
};
const auto s_Doomsayer = Class<Doomsayer, MonoBehaviour>("Game.Doomsayer");

/// Unloads the scene of its world when it is switched off.
struct Core : MonoBehaviour
{
    // Runs in the middle of SetActive(false), so the scene disappears while its object is still
    // being switched off.
    void OnDisable() { UnloadScene(world); }

    Scene world;
};
const auto s_Core = Class<Core, MonoBehaviour>("Game.Core");

/// A shot is tried on a copy of the table first.
void CheckScenes()
{
    SceneManager::SetActiveScene(SceneManager::CreateScene("Room"));
    GameObject* table = MakeFloor()->GetGameObject();
    for (const float place : {0.0F, 1.5F, 3.2F})
    {
        auto* ball = Make<SphereCollider>("ball", {place, 0.5F, place / 10});
        ball->GetTransform()->SetParent(table->GetTransform());
        ball->GetGameObject()->AddComponent<Rigidbody>();
    }
    Simulate(10);
    // From here on time passes only where the test steps a scene itself, so the table keeps the
    // state from which the copies are taken.
    Physics::SetSimulationMode(SimulationMode::kScript);
    // Added before any copy is made, so the copies have the wind too. That the ball ends beyond z
    // = -1 shows it: a force of 1 moves a free mass of 1 by 2 in two seconds.
    table->GetTransform()->GetChild(0)->GetGameObject()->AddComponent<ConstantForce>()->SetForce({0, 0, -1}); // wind

    // Pushes the first ball along x and steps the given scene for up to two seconds. The loop asks
    // whether the scene is still valid before each step, because a Doomsayer may have ended it in
    // the last one. A ball that is gone yields the zero vector.
    const auto shoot = [](GameObject* game, PhysicsScene physics)
    {
        Rigidbody* ball = game->GetTransform()->GetChild(0)->GetComponent<Rigidbody>();
        ball->AddForce({8, 0, 0}, ForceMode::kImpulse);
        for (int i = 0; i < 100 && physics.IsValid(); ++i)
            physics.Simulate(0.02F);
        return Object::Exists(ball) ? ball->GetPosition() : Vector3();
    };
    const auto shootInCopy = [&](const char* name, bool isDoomed, bool isActive)
    {
        const Scene world = SceneManager::CreateScene(name, kLocalPhysics3D);
        // The copy is made first and moved to the world of its own afterwards, so that its balls
        // do not meet those of the real table during the shot.
        GameObject* copy = Object::Instantiate(table);
        SceneManager::MoveGameObjectToScene(copy, world);
        if (isDoomed)
            copy->GetTransform()->GetChild(0)->GetGameObject()->AddComponent<Doomsayer>()->world = world;
        const Scene home = SceneManager::GetActiveScene();
        // Chooses the way in which a Doomsayer ends the world: active means unloaded, not active
        // means merged.
        if (isActive)
            SceneManager::SetActiveScene(world);
        const PhysicsScene physics = PhysicsScene::Get(world);
        const Vector3 end = shoot(copy, physics);
        Expect(physics.IsValid() != isDoomed);
        SceneManager::SetActiveScene(home);
        // A merged copy lives on in the home scene, where it would stand in the way of the real
        // table, and a kept one lives on in its world. An unloaded one is gone already.
        if (Object::Exists(copy))
            Object::DestroyImmediate(copy);
        return end;
    };
    shootInCopy("merged", true, false);
    shootInCopy("unloaded", true, true);
    const Vector3 end = shootInCopy("kept", false, false);
    // The real shot comes last, since it disturbs the table. It has to end at exactly the place
    // that the copy foretold, with no tolerance.
    Expect(end.x > 2 && end.z < -1 && end == shoot(table, Physics::GetDefaultScene()));
}

// Switches off an object whose script unloads the scene at that moment, once as the root of the
// scene and once as a child of the root. Collider and body are added after the script and so are
// still to be dealt with when the scene goes.
void CheckEndOfScene()
{
    SceneManager::SetActiveScene(SceneManager::CreateScene("Room"));
    for (const bool isInside : {false, true})
    {
        const Scene world = SceneManager::CreateScene("reactor", kLocalPhysics3D);
        auto* core = New<GameObject>("core");
        SceneManager::MoveGameObjectToScene(core, world);
        auto* fuel = isInside ? New<GameObject>("fuel") : core;
        if (isInside)
            fuel->GetTransform()->SetParent(core->GetTransform());
        fuel->AddComponent<Core>()->world = world;
        fuel->AddComponent<Rigidbody>(); // which goes to sleep after the script
        fuel->AddComponent<SphereCollider>();
        fuel->SetActive(false);
        Expect(!world.IsValid());
    }
}

// The modifier below captures nothing, so it speaks with the test through these variables. They
// are atomic, which lets it run on another thread than the test.
std::atomic<int32_t> s_ModifiedCollider;
std::atomic<bool> s_IsAnyContactFar;
std::atomic<void (*)(ModifiableContactPair::Contact&)> s_ModifyContact;

void CheckModifiedContacts()
{
    BoxCollider* floor = MakeFloor();
    auto* ball = Make<SphereCollider>("ball", {});
    auto* body = ball->GetGameObject()->AddComponent<Rigidbody>();
    ball->SetHasModifiableContacts(true);
    Physics::SetContactModifier(
        [](PhysicsScene, ModifiableContactPair* pairs, int32_t count)
        {
            for (ModifiableContactPair& pair : std::span(pairs, size_t(count)))
            {
                // Exclusive or gives the same value whichever collider comes first, so the check
                // at the end need not know their order.
                s_ModifiedCollider = pair.GetColliderInstanceID() ^ pair.GetOtherColliderInstanceID();
                for (ModifiableContactPair::Contact& contact : std::span(pair.contacts, pair.contactCount))
                {
                    s_IsAnyContactFar = s_IsAnyContactFar || contact.separation > 1;
                    // The pointer has to be stored before the first step with a modifiable
                    // contact, as the loop over the cases does.
                    s_ModifyContact.load()(contact);
                }
            }
        });
    using Contact = ModifiableContactPair::Contact;
    // Where a ball should be after 55 steps, or 1.1 seconds. Unhindered it falls 6.04, from 0.508
    // to about -5.5. On ice it keeps its speed and slides 3 * 1.1 = 3.3. On rubber it falls 1.5 in
    // 0.55 seconds and needs as long to rise again. On the moving floor it slips at first and then
    // rolls, at 2/7 of the floor's 7, which is 2.
    const struct
    {
        const char* floor;
        void (*modify)(Contact&);
        Vector3 start, velocity, end;
    } cases[] = {
        {"of air", [](Contact& contact) { contact.maxImpulse = 0; }, {10.05F, 0.508F, 0}, {}, {10.05F, -5.5F, 0}},
        // It would need 0.2 to hold the ball.
        {"of paper", [](Contact& contact) { contact.maxImpulse = 0.001F; }, {5, 0.6F, 0}, {}, {5, -5.4F, 0}},
        {"of ice",
         [](Contact& contact) { contact.staticFriction = contact.dynamicFriction = 0; },
         {0, 0.5F, 0},
         {3, 0, 0},
         {3.3F, 0.5F, 0}},
        {"of rubber", [](Contact& contact) { contact.bounciness = 1; }, {0, 2, 0}, {}, {0, 2.1F, 0}},
        {"that moves",
         [](Contact& contact) {
             contact.targetVelocity = {7, 0, 0};
         },
         {0, 0.5F, 0},
         {},
         {1.9F, 0.5F, 0}},
    };
    for (const auto& each : cases)
    {
        s_ModifyContact = each.modify;
        // One ball serves all cases, so place, speed and spin from the case before must be
        // overwritten.
        body->SetPosition(each.start);
        body->SetVelocity(each.velocity);
        body->SetAngularVelocity({});
        Simulate(55);
        if ((body->GetPosition() - each.end).Length() > 0.1F)
            Throw<System::InvalidOperationException>(std::string("not so: a floor ") + each.floor);
    }
    Physics::SetContactModifier(nullptr);
    Expect(s_ModifiedCollider == (floor->GetInstanceID() ^ ball->GetInstanceID()));
    Expect(!s_IsAnyContactFar);
}

void CheckQueries()
{
    auto* crate = Make<BoxCollider>("crate", {0, 0, 5});
    auto* ball = Make<SphereCollider>("ball", {0, 0, 10});
    // No step is simulated in this check, so the places of the new objects are passed on to the
    // physics here before the first query.
    Physics::SyncTransforms();

    RaycastHit hit;
    const Ray ahead = {{}, {0, 0, 1}};
    Expect(Physics::Raycast(ahead, &hit) && hit.GetCollider() == crate && !hit.GetRigidbody());
    // The crate is 1 wide and centred at z = 5, so its near face is at 4.5. A ray of length 4 ends
    // before it, and a mask of 2 leaves out the layer it is on.
    Expect(IsNear(hit.point, {0, 0, 4.5F}) && IsNear(hit.normal, {0, 0, -1}) && hit.distance == 4.5F);
    Expect(!Physics::Raycast(ahead, &hit, 4) && !Physics::Raycast(ahead, &hit, 100, {.layers = 2}));
    Expect(Physics::RaycastAll(ahead)->Length() == 2);
    // Asks this one collider, so the crate in front does not count: 10 less the radius of 0.5.
    Expect(ball->Raycast(ahead, &hit) && hit.distance == 9.5F);
    // The cast passes the crate's side, at x = 0.5, at a distance of 0.4. A ray would miss there,
    // but a sphere with a radius of 0.5 touches it.
    Expect(Physics::GetDefaultScene().SphereCast({0.9F, 0, 0}, 0.5F, {0, 0, 1}, &hit) && hit.GetCollider() == crate);

    Array<Collider*>* found = Physics::OverlapSphere({0, 0, 10}, 2);
    Expect(found->Length() == 1 && (*found)[0] == ball);
    Vector3 direction;
    float distance;
    // The poses come from the arguments, not from where the objects stand. The crate reaches to x
    // = 0.5 and the ball begins at 0.25, so moving the crate by -0.25 parts them.
    Expect(Physics::ComputePenetration(crate, {}, {}, ball, {0.75F, 0, 0}, {}, &direction, &distance));
    Expect(IsNear(direction * distance, {-0.25F, 0, 0}));
}

void CheckBatches()
{
    auto* crate = Make<BoxCollider>("crate", {0, 0, 5});
    Physics::SyncTransforms();

    std::vector<RaycastCommand> rays(100);
    // Even rays start at x = 0 and meet the crate, odd ones start at x = 1 and pass it. The
    // alternation shows that each result lands at the index of its ray, and that a miss leaves an
    // ID of 0.
    for (size_t i = 0; i < rays.size(); ++i)
        rays[i] = {.from = {float(i % 2), 0, 0}, .direction = {0, 0, 1}};
    std::vector<RaycastHit> hits(rays.size());
    ScheduleBatch<RaycastCommand>(rays, hits).Complete();
    for (size_t i = 0; i < rays.size(); ++i)
        Expect(hits[i].colliderInstanceID == (i % 2 ? 0 : crate->GetInstanceID()));
    ExpectThrows<System::InvalidOperationException>([&] { ScheduleBatch<RaycastCommand>(rays, hits, 2); });

    ClosestPointCommand command = {.point = {0, 3, 0}, .colliderInstanceID = crate->GetInstanceID()};
    Vector3 closest;
    // The crate stands at z = 5, yet the answer is the top of one at the origin: the command
    // carries a pose of its own, which is left at its default here.
    ScheduleBatch<ClosestPointCommand>({&command, 1}, {&closest, 1}).Complete();
    Expect(IsNear(closest, {0, 0.5F, 0}));
}

void CheckCharacters()
{
    MakeFloor();
    Make<BoxCollider>("wall", {3, 1, 0});
    auto* hero = Make<CharacterController>("hero", {0, 1.5F, 0});
    auto* bumper = hero->GetGameObject()->AddComponent<Bumper>();
    Expect(!hero->IsGrounded());
    // The hero's feet are 0.5 above the floor, so a move of 1 down is cut short. The flags must be
    // exactly "below", and the floor is heard once.
    Expect(hero->Move({0, -1, 0}) == kCollidedBelow && hero->IsGrounded() && bumper->heard == "against floor ");
    bumper->heard.clear();
    Expect(hero->Move({5, 0, 0}) & kCollidedSides);
    // The first and the last mention are at the same place, so the wall was reported exactly once
    // for the whole move.
    const size_t wall = bumper->heard.find("against wall ");
    Expect(wall != std::string::npos && wall == bumper->heard.rfind("against wall "));
    const float x = hero->GetTransform()->GetPosition().x;
    // The wall's face is at x = 2.5, and the hero's radius keeps its centre about 0.5 away from
    // it.
    Expect(x > 1.8F && x < 2);

    // Raises the capsule and then walks into the wall with a script that steps back. The hero must
    // end farther back than before, and the new centre must not show up as vertical speed.
    hero->SetCenter({0, 0.2F, 0});
    bumper->isShy = true;
    hero->Move({0.5F, 0, 0});
    Expect(hero->GetTransform()->GetPosition().x < x && std::abs(hero->GetVelocity().y) < 0.1F);
}

void CheckMaterials()
{
    auto* rubber = New<PhysicMaterial>("rubber");
    rubber->SetBounciness(1);
    // The larger bounciness of the two materials counts, so the floor cannot dampen the ball.
    rubber->SetBounceCombine(PhysicMaterialCombine::kMaximum);
    Expect(rubber->GetName() == "rubber" && rubber->GetBounciness() == 1 && rubber->GetStaticFriction() > 0.5F);

    MakeFloor();
    auto* ball = Make<SphereCollider>("ball", {0, 3, 0});
    auto* body = ball->GetGameObject()->AddComponent<Rigidbody>();
    ball->SetSharedMaterial(rubber);
    Expect(ball->GetSharedMaterial() == rubber && ball->GetMaterial() != rubber);
    float highest = 0;
    for (int i = 0; i < 100; ++i)
    {
        Simulate(1);
        // The ball lands after about 36 steps. Heights count only well after that, so the start at
        // y = 3 cannot pass for a rebound. The peak comes near step 71.
        if (i > 45)
            highest = std::max(highest, body->GetPosition().y);
    }
    Expect(highest > 2.5F);
}

void CheckJoints()
{
    auto* door = Make<Rigidbody>("door", {});
    auto* hinge = door->GetGameObject()->AddComponent<HingeJoint>();
    hinge->SetAxis({0, 1, 0});
    hinge->SetAnchor({1, 0, 0});
    // Without a connected body the other anchor is a point in the world, here the door's anchor
    // itself.
    Expect(IsNear(hinge->GetConnectedAnchor(), {1, 0, 0}) && !hinge->GetConnectedBody());
    // A maximum below the minimum is raised to it, so both become 90.
    hinge->SetLimits({.min = 90, .max = 0});
    Expect(hinge->GetLimits().max == 90);
    hinge->SetMotor({.targetVelocity = 100, .force = 100});
    // Half a second at 100 degrees per second makes 50 degrees. The next 50 steps would lead to
    // 150, but the limit holds the door at 90.
    Simulate(25);
    Expect(std::abs(hinge->GetAngle() - 50) < 5 && std::abs(hinge->GetVelocity() - 100) < 1);
    Simulate(50);
    Expect(std::abs(hinge->GetAngle() - 90) < 1);

    auto* load = Make<Rigidbody>("load", {0, -2, 0})->GetGameObject()->AddComponent<Bumper>();
    auto* joint = load->GetGameObject()->AddComponent<FixedJoint>();
    joint->SetConnectedBody(door);
    Expect(joint->GetConnectedBody() == door);
    Simulate(20);
    // The joint carries the load's weight, and the joint has not broken so far.
    Expect(joint->GetCurrentForce().Length() > 5 && load->heard.empty());
    joint->SetBreakForce(500);
    // Twice what the joint bears from now on. Once it breaks, the component itself is gone too.
    load->GetComponent<Rigidbody>()->AddForce({0, -1000, 0});
    Simulate(2);
    Expect(load->heard == "break " && !load->GetComponent<FixedJoint>());

    auto* slider = Make<Rigidbody>("slider", {})->GetGameObject()->AddComponent<ConfigurableJoint>();
    using enum ConfigurableJointMotion;
    slider->SetMotion(kLimited, kLocked, kLocked);
    slider->SetAngularMotion(kLocked, kLocked, kLocked);
    slider->SetLinearLimit({.limit = 0.5F});
    slider->SetXDrive({.positionSpring = 100, .positionDamper = -20});
    Expect(slider->GetXDrive().positionDamper == 0);
    // The body moves against the sign of the target: -9 drives it towards positive x, until the
    // limit stops it at 0.5. The wheel below likewise rises to 1 with a target of -1.
    slider->SetTargetPosition({-9, 0, 0});
    Simulate(100);
    Expect(IsNear(slider->GetTransform()->GetPosition(), {0.5F, 0, 0}));

    auto* wheel = Make<Rigidbody>("wheel", {}); // which springs along y, and turns about x
    auto* suspension = wheel->GetGameObject()->AddComponent<ConfigurableJoint>();
    suspension->SetSecondaryAxis({0, 1, 0});
    suspension->SetMotion(kLocked, kFree, kLocked);
    suspension->SetAngularMotion(kFree, kLocked, kLocked);
    suspension->SetYDrive({.positionSpring = 1000, .positionDamper = 100});
    suspension->SetAngularXDrive({.positionDamper = 100});
    suspension->SetTargetPosition({0, -1, 0});
    suspension->SetTargetAngularVelocity({3, 0, 0});
    Simulate(100);
    Expect(std::abs(wheel->GetPosition().y - 1) < 0.1F && std::abs(wheel->GetAngularVelocity().x - 3) < 0.1F);

    auto* limb = Make<Rigidbody>("limb", {})->GetGameObject()->AddComponent<CharacterJoint>();
    limb->SetSwing1Limit({.limit = 1});
    // A limit of 1 degree is too narrow and is raised to 3.
    Expect(limb->GetSwing1Limit().limit == 3);
}

void CheckArticulations()
{
    auto* crane = New<GameObject>("crane")->AddComponent<ArticulationBody>();
    crane->SetImmovable(true);
    auto* arm = New<GameObject>("arm");
    arm->GetTransform()->SetParent(crane->GetTransform());
    arm->GetTransform()->SetPosition({1, 0, 0});
    auto* joint = arm->AddComponent<ArticulationBody>();
    // The root has index 0 and its child 1. The child's joint has no degree of freedom until it
    // becomes revolute below.
    Expect(crane->IsRoot() && !joint->IsRoot() && joint->GetIndex() == 1 && joint->GetDofCount() == 0);
    joint->SetJointType(ArticulationJointType::kRevolute);
    joint->SetXDrive({.lowerLimit = 9, .upperLimit = 5, .stiffness = 100, .damping = 20});
    Expect(joint->GetXDrive().lowerLimit == 5);
    joint->SetDriveTarget(ArticulationDriveAxis::kX, 90);
    Simulate(200);
    // The target is given in degrees and the position read in radians: 90 degrees are 1.57.
    Expect(std::abs(joint->GetJointPosition().values[0] - 1.57F) < 0.02F);

    auto* positions = New<List<float>>();
    for (int i = 0; i < 5; ++i)
        positions->Add(7);
    // The list comes in with five values and leaves with one, as the crane is fixed and the arm
    // turns about one axis. Old contents are replaced, not appended to.
    Expect(crane->GetJointPositions(positions) == 1 && positions->Count() == 1);
    Expect((*positions)[0] == joint->GetJointPosition().values[0]);
    (*positions)[0] = 0.5F;
    joint->SetJointPositions(positions);
    Expect(joint->GetJointPosition().values[0] == 0.5F);

    auto* load = Make<Rigidbody>("load", {1, -1, 0})->GetGameObject()->AddComponent<FixedJoint>();
    load->SetConnectedArticulationBody(joint);
    // Changes the joint while a load hangs from it. Were the load to lose its hold, it would fall
    // by 0.8 in these 20 steps.
    joint->SetJointType(ArticulationJointType::kFixed);
    Simulate(20);
    Expect(std::abs(load->GetTransform()->GetPosition().y + 1) < 0.05F);

    crane->TeleportRoot({0, 5, 0}, crane->GetTransform()->GetRotation());
    Simulate(1);
    // Only the root is teleported, and the arm must come along.
    Expect(std::abs(arm->GetTransform()->GetPosition().y - 5) < 0.5F);
}

void CheckWheels()
{
    MakeFloor();
    auto* car = Make<Rigidbody>("car", {0, 1, 0});
    car->SetMass(1000);
    car->GetGameObject()->AddComponent<BoxCollider>();
    WheelCollider* wheels[4];
    for (int i = 0; i < 4; ++i)
    {
        auto* place = New<GameObject>("wheel");
        place->GetTransform()->SetParent(car->GetTransform());
        // Bit 0 of the index chooses the side and bit 1 front or back: wheel 0 is at -0.8 and
        // -1.2, wheel 3 at 0.8 and 1.2.
        place->GetTransform()->SetLocalPosition({i % 2 ? 0.8F : -0.8F, -0.2F, i / 2 ? 1.2F : -1.2F});
        wheels[i] = place->AddComponent<WheelCollider>();
    }
    WheelHit hit;
    // Nothing has been stepped yet, so the wheel knows of no ground.
    Expect(!wheels[0]->GetGroundHit(&hit) && !hit.collider && !wheels[0]->IsGrounded());
    Simulate(100);
    Expect(wheels[0]->GetGroundHit(&hit) && hit.collider->GetGameObject()->GetName() == "floor");
    Expect(IsNear(hit.normal, {0, 1, 0}) && wheels[0]->IsGrounded());

    // The following setters take values out of range and bring them to the nearest bound: 2
    // becomes 1, -1 becomes 0, and 400 degrees become 360.
    wheels[0]->SetSuspensionSpring({.spring = 30000, .damper = 4000, .targetPosition = 2});
    Expect(wheels[0]->GetSuspensionSpring().targetPosition == 1);
    WheelFrictionCurve friction = wheels[0]->GetForwardFriction();
    friction.stiffness = 2;
    wheels[0]->SetForwardFriction(friction);
    wheels[0]->SetSidewaysFriction(friction);
    Expect(wheels[0]->GetSidewaysFriction().stiffness == friction.stiffness);
    wheels[0]->SetSuspensionDistance(-1);
    Expect(wheels[0]->GetSuspensionDistance() == 0);
    // Asked again after the other setters, to see that they left the forward curve alone.
    Expect(wheels[0]->GetForwardFriction().stiffness == 2 && wheels[0]->GetForwardFriction().extremumSlip == 0.4F);
    wheels[0]->SetSteerAngle(400);
    Expect(std::abs(wheels[0]->GetSteerAngle() - 360) < 0.01F);
    // Has to be undone before driving, as the car is expected to go straight along z.
    wheels[0]->SetSteerAngle(0);

    for (WheelCollider* wheel : wheels)
        wheel->SetMotorTorque(100);
    Simulate(50);
    Expect(car->GetVelocity().z > 0.3F && wheels[0]->GetRpm() > 5);
    Vector3 position;
    Quaternion rotation;
    wheels[3]->GetWorldPose(&position, &rotation);
    // The floor's top is at y = 0, so the centre of a standing wheel is one radius above it. Wheel
    // 3 still has the suspension it was made with, unlike wheel 0.
    Expect(std::abs(position.y - wheels[3]->GetRadius()) < 0.05F);
}

// The functions have internal linkage, so the names given here are the way in for callers
// elsewhere. A new check has to be added to this list to be run.
const auto s_PhysicsCalls = Class<void>("Game.PhysicsCalls")
                                .StaticMethod("CheckFalling", &CheckFalling)
                                .StaticMethod("CheckCollisions", &CheckCollisions)
                                .StaticMethod("CheckTouches", &CheckTouches)
                                .StaticMethod("CheckScenes", &CheckScenes)
                                .StaticMethod("CheckEndOfScene", &CheckEndOfScene)
                                .StaticMethod("CheckModifiedContacts", &CheckModifiedContacts)
                                .StaticMethod("CheckQueries", &CheckQueries)
                                .StaticMethod("CheckBatches", &CheckBatches)
                                .StaticMethod("CheckCharacters", &CheckCharacters)
                                .StaticMethod("CheckMaterials", &CheckMaterials)
                                .StaticMethod("CheckJoints", &CheckJoints)
                                .StaticMethod("CheckArticulations", &CheckArticulations)
                                .StaticMethod("CheckWheels", &CheckWheels);

} // namespace
