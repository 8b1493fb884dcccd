#include "Tests/Support/PhysicsStories.h"

#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/Collider.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/PhysicsSimulation.h"
#include "Modules/Physics/TransformSync.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/Stories.h"

#include <cstdio>
#include <gtest/gtest.h>
#include <random>

// --- The stage ---

PhysicsStage::PhysicsStage() : m_Root(&PhysicsSystem::MakeGameObject("Stage", Vector3f::kZero))
{
    GetPhysicsManager().IgnoreLayerCollision(0, 0, false);
    GetPhysicsManager().SetGravity({0, -9.81F, 0});
}

PhysicsStage::~PhysicsStage()
{
    DestroyObjectImmediate(m_Root);
}

GameObject& PhysicsStage::Add(const char* name, const Vector3f& position)
{
    GameObject& gameObject = PhysicsSystem::MakeGameObject(name, position);
    gameObject.GetTransform()->SetParent(m_Root->GetTransform());
    m_Names.push_back(name);
    return gameObject;
}

void PhysicsStage::ReplaceByClone()
{
    auto* clone = CloneObject(*m_Root);
    DestroyObjectImmediate(m_Root);
    m_Root = clone;
}

static GameObject* FindBelow(const Transform& transform, const std::string& name)
{
    for (const Transform& child : transform.GetChildren())
    {
        if (child.GetGameObject().GetName() == name)
            return &child.GetGameObject();
        if (GameObject* found = FindBelow(child, name))
            return found;
    }
    return nullptr;
}

GameObject& PhysicsStage::Get(size_t index) const
{
    return *FindBelow(*m_Root->GetTransform(), m_Names[index]);
}

void PhysicsStage::ForEachBody(void (*function)(Rigidbody&)) const
{
    for (size_t i = 0; i < GetCount(); ++i)
        if (auto* body = Get(i).GetComponent<Rigidbody>())
            function(*body);
}

// --- Twists ---

namespace
{
void Nothing(PhysicsStage&) {}

struct Twist
{
    const char* name = "";
    uint32_t exceptions = 0;
    void (*beforeChange)(PhysicsStage&) = &Nothing;
    void (*beforeStep)(PhysicsStage&) = &Nothing;
    void (*afterStep)(PhysicsStage&) = &Nothing;
    void (*atRest)(PhysicsStage&) = &Nothing;
};

void KeepAwake(PhysicsStage& stage)
{
    for (size_t i = 0; i < stage.GetCount(); ++i)
    {
        if (auto* body = stage.Get(i).GetComponent<Rigidbody>())
            body->WakeUp();
        if (auto* link = stage.Get(i).GetComponent<ArticulationBody>())
            link->WakeUp();
    }
}

void Ask(PhysicsStage& stage)
{
    stage.ForEachBody(
        [](Rigidbody& body)
        {
            body.GetPosition();
            body.GetWorldCenterOfMass();
            body.GetPointVelocity(Vector3f::kOne);
        });
}

void BeginFrame(PhysicsStage& stage)
{
    stage.ForEachBody([](Rigidbody& body) { body.SetInterpolation(kInterpolate); });
    ResetInterpolationPoses(GetDefaultPhysicsScene());
}

void ShowFrame(PhysicsStage&)
{
    InterpolateBodies(GetDefaultPhysicsScene());
}

/// Moves the whole world with all that is in it, in the middle of its motion. Games with large worlds do that. The next
/// call moves it back.
void MoveWorld(PhysicsStage& stage)
{
    Transform& root = *stage.GetRoot().GetTransform();
    root.SetPosition(Vector3f(16, 0, 0) - root.GetPosition());
    SyncTransforms();
    for (size_t i = 0; i < stage.GetCount(); ++i) // robots don't follow their transforms
        if (auto* link = stage.Get(i).GetComponent<ArticulationBody>(); link && link->IsRoot())
            link->TeleportRoot(link->GetTransform().GetPosition(), link->GetTransform().GetRotation());
}

void SwitchOffAndOn(GameObject& gameObject)
{
    if (!gameObject.IsSelfActive())
        return;
    gameObject.SetActive(false);
    gameObject.SetActive(true);
}

constexpr Twist kTwists[] = {
    {.name = "all are kept awake", .exceptions = kChangedByWaking, .beforeStep = &KeepAwake},
    {.name = "all are asked where they are", .beforeStep = &Ask},
    {.name = "all are shown between steps", .beforeStep = &BeginFrame, .afterStep = &ShowFrame},
    {.name = "the world's origin moves", .exceptions = kChangedByWaking, .beforeChange = &MoveWorld},
    {.name = "clones take over",
     .exceptions = kChangedByWaking | kChangedByCloning | kChangedByPauses,
     .atRest = [](PhysicsStage& stage) { stage.ReplaceByClone(); }},
    {.name = "all are off for a moment",
     .exceptions = kChangedByWaking | kChangedByPauses,
     .atRest = [](PhysicsStage& stage) { SwitchOffAndOn(stage.GetRoot()); }},
    {.name = "each is off for a moment",
     .exceptions = kChangedByWaking | kChangedByPauses,
     .atRest =
         [](PhysicsStage& stage)
     {
         for (size_t i = 0; i < stage.GetCount(); ++i)
             SwitchOffAndOn(stage.Get(i));
     }},
};

/// Moves the bodies by a hardly visible amount, each in another direction. A body that then lands on an edge may fall
/// off.
template <int kWay>
void Nudge(PhysicsStage& stage)
{
    for (size_t i = 0; i < stage.GetCount(); ++i)
    {
        auto* body = stage.Get(i).GetComponent<Rigidbody>();
        const float distance = (i + kWay) % 2 ? 0.02F : -0.02F;
        if (body && !body->GetIsKinematic())
            body->SetPosition(body->GetPosition() + Vector3f(kWay < 2 ? distance : 0, 0, kWay < 2 ? 0 : distance));
    }
}
constexpr Twist kNudges[] = {
    {.atRest = &Nudge<0>}, {.atRest = &Nudge<1>}, {.atRest = &Nudge<2>}, {.atRest = &Nudge<3>}};

// --- Stories ---

struct Event
{
    const PhysicsChange& change;
    const char* name;
    size_t thing;
    Vector3f amount;
    int steps; // until the next one
};

/// Invents an event for the seed of each step.
std::vector<Event> Invent(const Story& story, const PhysicsPlot& plot, const Twist& twist)
{
    PhysicsStage stage;
    plot.build(stage);
    std::vector<Event> events;
    for (const uint32_t seed : story)
    {
        std::mt19937 random(seed);
        const auto pick = [&](size_t count) { return random() % count; };
        const auto pickNumber = [&] { return float(pick(2001)) / 1000 - 1; };
        const PhysicsChange& change = plot.changes[pick(plot.changes.size())];
        const size_t thing = pick(stage.GetCount());
        const Vector3f amount(pickNumber(), pickNumber(), pickNumber());
        const int steps = pick(3) ? plot.stepsUntilRest : int(1 + pick(10));
        if (change.exceptions & twist.exceptions)
            continue;
        if (change.exceptions & kChangedByMotion && !events.empty())
            events.back().steps = plot.stepsUntilRest;
        events.push_back({change, stage.GetName(thing), thing, amount, steps});
    }
    return events;
}

std::string Describe(const std::vector<Event>& events)
{
    std::string text;
    for (const Event& event : events)
    {
        char line[200];
        snprintf(line, sizeof line, "  %s %s (%.3f %.3f %.3f), then %i steps\n", event.name, event.change.name,
                 event.amount.x, event.amount.y, event.amount.z, event.steps);
        text += line;
    }
    return text;
}

struct Place
{
    std::string what;
    Vector3f position;
    bool isRocking;   // about to tip to one side or the other, where it may have gone to sleep as well
    bool hasDozedOff; // it did so, slow as it was
};

/// The way of somebody who moves by steps.
struct Way
{
    Vector3f end;
    float step = 0;
    float lastMove = 0; ///< the last step that led anywhere

    void GoTo(const Vector3f& position)
    {
        step = Magnitude(position - end);
        end = position;
        if (step > 0)
            lastMove = step;
    }
};

/// Too fast for rest, too slow for PhysX to stay awake.
bool IsSlow(float step)
{
    return step > 1e-4F && step < 1e-3F;
}

/// Two things are in one place: which way they are pushed out is a matter of luck.
bool IsAnyoneSqueezed(const PhysicsStage& stage, const Collider* ground, float allowedDepth)
{
    SyncTransforms();
    const auto isIn = [allowedDepth](const Collider& a, const Collider& b)
    {
        const AABB boxA = a.GetBounds(), boxB = b.GetBounds();
        const Vector3f depth = Min(boxA.GetMax(), boxB.GetMax()) - Max(boxA.GetMin(), boxB.GetMin());
        return std::min({depth.x, depth.y, depth.z}) > allowedDepth && !a.GetIsTrigger() && !b.GetIsTrigger() &&
               !GetPhysicsManager().GetIgnoreLayerCollision(a.GetGameObject().GetLayer(), b.GetGameObject().GetLayer());
    };
    std::vector<const Collider*> colliders = {ground};
    for (size_t i = 0; i < stage.GetCount(); ++i)
        colliders.push_back(stage.Get(i).GetComponent<Collider>());
    for (const Collider*& a : colliders)
        for (const Collider** b = colliders.data(); b < &a; ++b)
            if (a && *b && a->GetEnabled() && (*b)->GetEnabled() && a->GetAttachedBody() != (*b)->GetAttachedBody() &&
                isIn(*a, **b))
                return true;
    return false;
}

/// A body takes a kinematic one along, right through whatever is in its way.
bool IsAnyoneCarried(const PhysicsStage& stage)
{
    bool isCarried = false;
    for (size_t i = 0; i < stage.GetCount(); ++i)
        if (const auto* body = stage.Get(i).GetComponent<Rigidbody>())
            isCarried |= body->GetIsKinematic() && body->GetParentBody();
    return isCarried;
}

constexpr float kAbyss = -6; // bodies that have fallen in there don't rest yet

/// Plays a story, and returns where all are whenever they have come to rest. The story ends when somebody is squeezed.
std::vector<Place> Play(const std::vector<Event>& events, const PhysicsPlot& plot, const Twist& twist)
{
    PhysicsStage stage;
    plot.build(stage);
    std::vector<Place> places;
    std::vector<Way> ways(stage.GetCount());
    const auto getPosition = [&](size_t thing) { return stage.Get(thing).GetTransform()->GetPosition(); };
    for (const Event& event : events)
    {
        twist.beforeChange(stage);
        event.change.make(stage, stage.Get(event.thing), event.amount);
        if (IsAnyoneSqueezed(stage, plot.ground, 0.05F))
            break;
        const int steps = &event == &events.back() ? plot.stepsUntilRest : event.steps;
        const bool isAnyoneCarried = IsAnyoneCarried(stage);
        for (size_t thing = 0; thing < ways.size(); ++thing)
            ways[thing].end = getPosition(thing);
        for (int i = 0; i < steps; ++i)
        {
            twist.beforeStep(stage);
            PhysicsSystem::Step();
            twist.afterStep(stage);
            for (size_t thing = 0; thing < ways.size(); ++thing)
                ways[thing].GoTo(getPosition(thing));
            if (isAnyoneCarried &&
                IsAnyoneSqueezed(stage, plot.ground, 0.002F)) // or it pushes its own carrier on and on
                return places;
        }
        if (steps != plot.stepsUntilRest)
            continue;
        const std::string time = " after step " + std::to_string(&event - events.data() + 1);
        bool isAtRest = true; // what floats may take its time
        for (size_t i = 0; i < stage.GetCount(); ++i)
        {
            const Way& way = ways[i];
            places.push_back({stage.GetName(i) + time, way.end - stage.GetRoot().GetTransform()->GetPosition(),
                              IsSlow(way.step), way.step == 0 && IsSlow(way.lastMove)});
            isAtRest &= way.end.y < kAbyss || way.step < 1e-4F;
        }
        if (isAtRest)
            twist.atRest(stage);
    }
    return places;
}

/// Returns an empty text if there is no difference that matters.
std::string FindDifference(const std::vector<Place>& plain, const std::vector<Place>& twisted, const PhysicsPlot& plot)
{
    for (size_t i = 0; i < std::min(plain.size(), twisted.size()); ++i)
    {
        const Vector3f &a = plain[i].position, &b = twisted[i].position;
        const float distance = plot.onlyHeights ? std::abs(a.y - b.y) : Magnitude(a - b);
        if (plain[i].isRocking || twisted[i].isRocking)
            return "";
        if (distance < plot.tolerance || (a.y < kAbyss && b.y < kAbyss))
            continue;
        if (plain[i].hasDozedOff || twisted[i].hasDozedOff)
            return "";
        char text[200];
        snprintf(text, sizeof text, "%s is at %.3f %.3f %.3f, not %.3f %.3f %.3f", plain[i].what.c_str(), b.x, b.y, b.z,
                 a.x, a.y, a.z);
        return text;
    }
    return "";
}

/// A nudge one way or the other leads elsewhere.
bool IsLuck(const std::vector<Event>& events, const PhysicsPlot& plot)
{
    const std::vector<Place> first = Play(events, plot, kNudges[0]);
    return std::any_of(std::begin(kNudges) + 1, std::end(kNudges),
                       [&](const Twist& nudge)
                       { return !FindDifference(first, Play(events, plot, nudge), plot).empty(); });
}
} // namespace

void SwitchOffForAMoment(PhysicsStage&, GameObject& gameObject, const Vector3f&)
{
    gameObject.SetActive(false);
    PhysicsSystem::Step(3);
    gameObject.SetActive(true);
}

void LetAllTouchOrNot(PhysicsStage&, GameObject&, const Vector3f&)
{
    GetPhysicsManager().IgnoreLayerCollision(0, 0, !GetPhysicsManager().GetIgnoreLayerCollision(0, 0));
}

void ChangeGravity(PhysicsStage&, GameObject&, const Vector3f& amount)
{
    GetPhysicsManager().SetGravity({0, -9.81F + 3 * amount.x, 0}); // enough to fall into the abyss in time
}

void TellPhysicsStories(const PhysicsPlot& plot, uint32_t count)
{
    for (const Twist& twist : kTwists)
    {
        if (plot.exceptions & twist.exceptions)
            continue;
        SCOPED_TRACE(twist.name);
        TellStories({.count = count, .length = 12},
                    [&](const Story& story)
                    {
                        const std::vector<Event> events = Invent(story, plot, twist);
                        const std::string difference =
                            FindDifference(Play(events, plot, {}), Play(events, plot, twist), plot);
                        return difference.empty() || IsLuck(events, plot) ? "" : difference + ":\n" + Describe(events);
                    });
    }
}
