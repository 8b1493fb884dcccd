#include "Modules/ParticleSystem/ParticleRecord.h"
#include "Modules/ParticleSystem/ParticleSystemForceField.h"
#include "Modules/ParticleSystem/ParticleSystemRenderer.h"
#include "Modules/ParticleSystem/Playback/PlaybackState.h"
#include "Modules/ParticleSystem/Tests/ParticleFixture.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/MeshFilter.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Modules/ModuleMessages.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Tests/Support/MessageAnswer.h"
#include "Tests/Support/PhysicsSystem.h"
#include "Tests/Support/ToldStory.h"

#include <algorithm>
#include <cmath>
#include <vector>

// An effect changes in every way while it plays. It comes out the same when somebody looks at it all the time, and when
// a clone takes its particles over, or when nobody looks for a while; and nothing is ever drawn outside its bounds,
// where no camera would look for it. In the end it begins anew, and does what a new one with the same settings does.

namespace
{
using Modules = ParticleSystemModules;

struct Curve
{
    const char* name;
    MinMaxCurve& (*find)(Modules& modules);
    float lowest, highest;
};
struct Switch
{
    const char* name;
    bool& (*find)(Modules& modules);
};
#define CURVE(field, lowest, highest)                                                                                  \
    {                                                                                                                  \
#field, [](Modules & m) -> MinMaxCurve& { return m.field; }, lowest, highest                                   \
    }
#define SWITCH(field)                                                                                                  \
    {                                                                                                                  \
#field, [](Modules & m) -> bool& { return m.field; }                                                           \
    }

constexpr Curve kCurves[] = {
    CURVE(initial.startLifetime, 0.1F, 1),
    CURVE(initial.startSpeed, -3, 5),
    CURVE(initial.startSize, 0, 2),
    CURVE(initial.startSizeY, 0, 3),
    CURVE(initial.startRotation, -3, 3),
    CURVE(initial.gravityModifier, -1, 1),
    CURVE(emission.rateOverTime, 0, 200),
    CURVE(emission.rateOverDistance, 0, 20),
    CURVE(size.curve, 0, 3),
    CURVE(size.y, 0, 3),
    CURVE(sizeBySpeed.curve, 0, 3),
    CURVE(rotation.curve, -3, 3),
    CURVE(rotation.x, -3, 3),
    CURVE(rotationBySpeed.curve, -3, 3),
    CURVE(velocity.x, -3, 3),
    CURVE(velocity.z, -3, 3),
    CURVE(velocity.orbitalY, -3, 3),
    CURVE(velocity.radial, -2, 2),
    CURVE(velocity.speedModifier, 0, 2),
    CURVE(inheritVelocity.curve, -1, 2),
    CURVE(lifetimeByEmitterSpeed.curve, 0.5F, 2),
    CURVE(force.y, -5, 5),
    CURVE(clampVelocity.magnitude, 0, 3),
    CURVE(clampVelocity.drag, 0, 2),
    CURVE(noise.strength, -2, 2),
    CURVE(noise.scrollSpeed, 0, 1),
    CURVE(noise.rotationAmount, -2, 2),
    CURVE(noise.sizeAmount, -2, 2),
    CURVE(trail.lifetime, 0, 1),
    CURVE(collision.bounce, 0, 1),
    CURVE(collision.dampen, 0, 1),
    CURVE(collision.energyLossOnCollision, 0, 1),
    CURVE(externalForces.multiplierCurve, 0, 2),
};
constexpr Switch kSwitches[] = {
    SWITCH(initial.size3D),
    SWITCH(initial.rotation3D),
    SWITCH(emission.enabled),
    SWITCH(shape.enabled),
    SWITCH(shape.alignToDirection),
    SWITCH(size.enabled),
    SWITCH(size.separateAxes),
    SWITCH(sizeBySpeed.enabled),
    SWITCH(rotation.enabled),
    SWITCH(rotation.separateAxes),
    SWITCH(rotationBySpeed.enabled),
    SWITCH(velocity.enabled),
    SWITCH(velocity.inWorldSpace),
    SWITCH(inheritVelocity.enabled),
    SWITCH(lifetimeByEmitterSpeed.enabled),
    SWITCH(force.enabled),
    SWITCH(force.randomizePerFrame),
    SWITCH(clampVelocity.enabled),
    SWITCH(clampVelocity.multiplyDragByParticleSize),
    SWITCH(noise.enabled),
    SWITCH(trail.enabled),
    SWITCH(trail.worldSpace),
    SWITCH(trail.dieWithParticles),
    SWITCH(trail.sizeAffectsLifetime),
    SWITCH(collision.enabled),
    SWITCH(externalForces.enabled),
    SWITCH(trigger.enabled),
    SWITCH(lights.enabled),
    SWITCH(customData.enabled),
    SWITCH(sub.enabled),
};

/// Hears of what scripts do, and answers at once.
class ParticleListener : public Component
{
    DECLARE_NATIVE_CLASS(ParticleListener, Component, 5434)

public:
    using Component::Component;
    static void InitializeClass()
    {
        MessageAnswer::Register(GetClassType(), {&kOnParticleCollision, &kOnParticleTrigger, &kOnParticleSystemStopped,
                                                 &kOnParticleUpdateJobScheduled});
    }
};
REGISTER_NATIVE_CLASS(ParticleListener, "Test", {.initialize = &ParticleListener::InitializeClass})

/// A change that must make no difference.
enum class Twist
{
    kNone,
    kAsked,  ///< for everything, at any time
    kCloned, ///< in the middle of its life
    kUnseen, ///< for a while, in which it rests
    kPaused  ///< with the whole game
};

/// Things that an effect may meet.
struct Surroundings
{
    Surroundings()
    {
        ground.SetSize({4, 1, 4});
        planet.ChangeParameters().endRange = 3;
        ParticleFixture::Add<MeshFilter>(statue.GetGameObject()).SetSharedMesh(PPtr<Mesh>(&stone));
        Carve(1);
        dancer.SetMesh(PPtr<Mesh>(&stone));
        for (Component* const each :
             std::initializer_list<Component*>{&ground, &gate, &planet, &lamp, &statue, &dancer})
            all.emplace_back(&each->GetGameObject());
        PhysicsSystem::Step();
    }
    Surroundings(const Surroundings&) = delete;
    ~Surroundings()
    {
        for (GameObject* const each : all)
            if (each)
                DestroyObjectImmediate(each);
        DestroyObjectImmediate(&stone);
    }
    /// Makes the statue's mesh, in one of several sizes.
    void Carve(int size) const
    {
        std::vector<Vector3f> corners;
        std::vector<uint16_t> triangles;
        for (int i = 0; i < 3 * (size + 1); ++i)
        {
            corners.push_back(Vector3f(float(i % 2), float(i % 3), float(i) * 0.2F) * (0.4F * float(size)));
            triangles.push_back(uint16_t(i));
        }
        stone.Clear(false);
        stone.SetVertices(corners.data(), corners.size());
        stone.SetIndices(triangles.data(), triangles.size(), 0, kPrimitiveTriangles);
    }

    template <class T>
    static T& Make(const char* name, const Vector3f& position)
    {
        return ParticleFixture::Add<T>(ParticleFixture::MakeGameObject(name, position));
    }

    BoxCollider& ground = Make<BoxCollider>("ground", {0, -1, 1});
    BoxCollider& gate = Make<BoxCollider>("gate", {0, 0, 1.5F});
    ParticleSystemForceField& planet = Make<ParticleSystemForceField>("planet", {1, 1, 1});
    Light& lamp = Make<Light>("lamp", {0, 0, 0});
    Mesh& stone = *Mesh::Create();
    MeshRenderer& statue = Make<MeshRenderer>("statue", {0.5F, 0, 0});
    SkinnedMeshRenderer& dancer = Make<SkinnedMeshRenderer>("dancer", {0, 0.5F, 0});
    std::vector<PPtr<GameObject>> all;
};

/// A fountain over a floor. Below it lies another system, which it may emit into.
class Effect
{
public:
    explicit Effect(Surroundings& surroundings) : m_Surroundings(surroundings)
    {
        m_Root = &ParticleFixture::MakeSystem("fountain").GetGameObject();
        GameObject& floor = ParticleFixture::MakeGameObject("floor", {0, -1, 0});
        ParticleSystem& drops = ParticleFixture::MakeSystem("drops");
        for (GameObject* below : {&floor, &drops.GetGameObject()})
            below->GetTransform()->SetParent(m_Root->GetTransform());
        floor.GetTransform()->SetLocalScale(Vector3f::kOne * 0.25F);
        for (int i = 0; i < 2; ++i)
        {
            Modules& modules = Get(i).GetModules();
            modules.emission.rateOverTime.Reset(MinMaxCurve::kConstant, i == 0 ? 50 : 10);
            modules.initial.startLifetime.Reset(MinMaxCurve::kConstant, 0.5F);
            modules.collision.planes.push_back(PPtr<Transform>(floor.GetTransform()));
            modules.trigger.primitives.push_back(PPtr<Component>(&surroundings.gate));
            modules.lights.light = PPtr<Light>(&surroundings.lamp);
            modules.lights.ratio = 0.5F;
            modules.shape.mesh = PPtr<Mesh>(&surroundings.stone);
            modules.shape.meshRenderer = PPtr<MeshRenderer>(&surroundings.statue);
            modules.shape.skinnedMeshRenderer = PPtr<SkinnedMeshRenderer>(&surroundings.dancer);
            ParticleFixture::SetBurst(Get(i), 3);
        }
    }
    /// Has its settings alone.
    Effect(const Effect& other) : m_Surroundings(other.m_Surroundings), m_Root(CloneObject(*other.m_Root)) {}
    Effect& operator=(const Effect&) = delete;
    ~Effect()
    {
        DestroyObjectImmediate(m_Root);
        for (const PPtr<GameObject>& twin : m_Twins)
            DestroyObjectImmediate(twin);
    }

    GameObject& GetRoot() const { return *m_Root; }
    ParticleSystem& Get(int index) const
    {
        return *(index ? m_Root->GetTransform()->GetChild(1).GetGameObject() : *m_Root).GetComponent<ParticleSystem>();
    }

    void Change(ToldStory& story);
    /// From now on, scripts hear of everything that happens to the effect, and change something in answer.
    void Listen();
    void Answer(ToldStory& story);
    void Ask() const;
    void ReplaceByClone();
    void RestUnseen();
    /// Tells what is wrong with the effect. Empty when all is well.
    std::string FindFault() const;

private:
    void ChangeSettings(ToldStory& story, ParticleSystem& system);
    void Control(ToldStory& story, ParticleSystem& system);

    Surroundings& m_Surroundings;
    GameObject* m_Root;
    std::vector<PPtr<GameObject>> m_Twins; ///< that scripts have made
};

void Effect::ChangeSettings(ToldStory& story, ParticleSystem& system)
{
    system.PrepareChange(ParticleSystem::kWaitForRendering);
    Modules& modules = system.GetModules();
    if (story.Toss())
    {
        const Switch& which = story.Pick(kSwitches);
        bool& value = which.find(modules);
        value = !value;
        story.Tell("%s = %d", which.name, value);
    }
    else
    {
        const Curve& which = story.Pick(kCurves);
        const auto pick = [&] { return which.lowest + (which.highest - which.lowest) * 0.25F * float(story.Pick(5)); };
        const auto mode = MinMaxCurve::Mode(story.Pick(4));
        const float scalar = pick(), minScalar = pick();
        MinMaxCurve& curve = which.find(modules);
        curve.Reset(mode, scalar, 0.5F, 1);
        curve.SetMinScalar(mode == MinMaxCurve::kTwoConstants ? minScalar : scalar);
        VelocityModule& velocity = modules.velocity;
        ForceModule& force = modules.force;
        MinMaxCurve* const vectors[][3] = {{&velocity.x, &velocity.y, &velocity.z},
                                           {&velocity.orbitalX, &velocity.orbitalY, &velocity.orbitalZ},
                                           {&force.x, &force.y, &force.z}};
        for (const auto& vector : vectors) // which want one mode for all axes
            if (contains(vector, &curve))
                for (MinMaxCurve* axis : vector)
                    if (axis->GetMode() != mode)
                        axis->Reset(mode, 0);
        story.Tell("%s = %g or %g, mode %d", which.name, scalar, minScalar, mode);
    }
    system.MarkScriptModified();
}

constexpr ParticleShapeType kShapes[] = {
    ParticleShapeType::kSphere,     ParticleShapeType::kHemisphere,   ParticleShapeType::kConeBase,
    ParticleShapeType::kConeVolume, ParticleShapeType::kBox,          ParticleShapeType::kCircle,
    ParticleShapeType::kEdge,       ParticleShapeType::kDonut,        ParticleShapeType::kRectangle,
    ParticleShapeType::kMesh,       ParticleShapeType::kMeshRenderer, ParticleShapeType::kSkinnedMeshRenderer};

void Effect::Control(ToldStory& story, ParticleSystem& system)
{
    const int number = story.Pick(20);
    switch (story.Pick(20))
    {
    case 0:
        story.Tell("plays");
        return system.PlayHierarchy();
    case 1:
        story.Tell("pauses");
        return system.PauseHierarchy(true);
    case 2:
        story.Tell("stops, and %s", number % 2 ? "is cleared" : "fades");
        return system.StopHierarchy(true, number % 2);
    case 3:
        story.Tell("emits %d", number);
        system.SyncJobs(ParticleSystem::kWaitForRendering);
        return system.Emit(number);
    case 4:
        system.PrepareChange();
        system.GetMainSettings().simulationSpace = ParticleSystemSimulationSpace(number % 2);
        system.MarkScriptModified();
        return story.Tell("is in space %d", number % 2);
    case 5:
        system.PrepareChange();
        system.GetMainSettings().scalingMode = ParticleSystemScalingMode(number % 3);
        system.MarkScriptModified();
        return story.Tell("scales by mode %d", number % 3);
    case 6:
        system.PrepareChange();
        system.GetModules().initial.maxNumParticles = number < 10 ? 1000 : number;
        system.GetMainSettings().ringBufferMode = ParticleSystemRingBufferMode(number % 3);
        system.MarkScriptModified();
        return story.Tell("has a ring of mode %d for %d", number % 3, number < 10 ? 1000 : number);
    case 7:
        system.PrepareChange();
        system.GetModules().sub.subEmitters.clear();
        if (&system == &Get(0))
            system.GetModules().sub.subEmitters.push_back(
                {PPtr<ParticleSystem>(&Get(1)), SubEmitterType(number % 3), uint32_t(number)});
        system.MarkScriptModified();
        return story.Tell("emits into the other, type %d, with %d", number % 3, number);
    case 8:
        system.PrepareChange();
        system.GetModules().collision.type = CollisionModule::Type(number % 2);
        system.MarkScriptModified();
        return story.Tell("collides with %s", number % 2 ? "the ground" : "the plane");
    case 9:
    {
        system.PrepareChange();
        TriggerModule& trigger = system.GetModules().trigger;
        TriggerModule::Action* const actions[] = {&trigger.inside, &trigger.outside, &trigger.enter, &trigger.exit};
        *actions[number % 4] = TriggerModule::Action(number / 4 % 3);
        system.MarkScriptModified();
        constexpr const char* kWho[] = {"those inside", "those outside", "who enters", "who leaves"};
        constexpr const char* kWhat[] = {"ignores", "kills", "tells scripts of"};
        return story.Tell("%s %s the gate", kWhat[number / 4 % 3], kWho[number % 4]);
    }
    case 10:
        system.PrepareChange(ParticleSystem::kWaitForRendering);
        system.GetModules().trail.mode = TrailModule::Mode(number % 2);
        system.MarkScriptModified();
        return story.Tell("has trails of mode %d", number % 2);
    case 11:
        system.PrepareChange();
        system.GetMainSettings().prewarm = number % 2;
        system.GetMainSettings().looping = number % 3;
        system.MarkScriptModified();
        return story.Tell("%s, %s", number % 2 ? "is prewarmed" : "isn't prewarmed", number % 3 ? "loops" : "ends");
    case 12:
        system.FindRenderer()->SetSetting(&ParticleRendererSettings::renderMode, ParticleRenderMode(number % 5));
        return story.Tell("is drawn in mode %d", number % 5);
    case 13:
    {
        system.SyncJobs();
        ParticleSystemForceFieldSettings& field = m_Surroundings.planet.ChangeParameters();
        MinMaxCurve* const curves[] = {&field.gravity, &field.drag, &field.rotationSpeed, &field.directionX};
        curves[number % 4]->Reset(MinMaxCurve::kConstant, float(number / 4));
        field.shape = ForceFieldShape(number % 3);
        return story.Tell("the planet has %d of %d, and shape %d", number / 4, number % 4, number % 3);
    }
    case 14:
    {
        system.PrepareChange();
        ShapeModule& shape = system.GetModules().shape;
        shape.type = kShapes[number % std::size(kShapes)];
        shape.arc.mode = shape.radius.mode = MultiModeParameter::Mode(story.Pick(4));
        shape.arc.value = story.Toss() ? 360 : 90;
        shape.arc.spread = story.Toss() ? 0 : 0.3F;
        shape.position.y = float(story.Pick(2));
        shape.meshSpawn.mode = shape.arc.mode;
        shape.placementMode = ShapeModule::Placement(story.Pick(3));
        system.MarkScriptModified();
        return story.Tell("has shape %d, arc %g of mode %d", int(shape.type), shape.arc.value, int(shape.arc.mode));
    }
    case 15:
    {
        system.PrepareChange();
        EmissionModule& emission = system.GetModules().emission;
        emission.burstCount = number % 3;
        for (ParticleSystemEmissionBurst& burst : emission.bursts)
            burst = {.time = 0.1F * float(story.Pick(3)), .cycleCount = story.Pick(4), .repeatInterval = 0.07F};
        for (int i = 0; i < emission.burstCount; ++i)
            emission.bursts[size_t(i)].probability = story.Toss() ? 1 : 0.5F;
        system.MarkScriptModified();
        return story.Tell("has %d bursts", emission.burstCount);
    }
    case 16:
    {
        system.PrepareChange();
        ParticleSystemMainSettings& settings = system.GetMainSettings();
        settings.lengthInSec = 0.25F * float(1 + number % 4);
        settings.simulationSpeed = 0.5F * float(1 << story.Pick(3));
        settings.startDelay.Reset(MinMaxCurve::kConstant, number < 10 ? 0 : 0.1F);
        system.MarkScriptModified();
        return story.Tell("lasts %g s after %g s, at speed %g", settings.lengthInSec, number < 10 ? 0 : 0.1,
                          settings.simulationSpeed);
    }
    case 17:
    {
        system.PrepareChange();
        MinMaxGradient& color = system.GetModules().initial.startColor;
        color.Reset(MinMaxGradient::Mode(number % 5));
        color.minColor = {1, 0, 0, 1};
        system.MarkScriptModified();
        return story.Tell("has colours of mode %d", number % 5);
    }
    case 18:
    {
        system.PrepareChange();
        system.GetMainSettings().simulationSpace = ParticleSystemSimulationSpace::kCustom;
        system.GetMainSettings().customSimulationSpace =
            PPtr<Transform>(number % 2 ? &m_Root->GetTransform()->GetChild(0) : nullptr);
        system.MarkScriptModified();
        return story.Tell("is in the space of %s", number % 2 ? "the floor" : "nothing");
    }
    case 19:
        if (GameObject* const object = m_Surroundings.all[4 + size_t(number % 2)]; object && number > 16)
        {
            DestroyObjectImmediate(object);
            return story.Tell("the %s goes", number % 2 ? "dancer" : "statue");
        }
        m_Surroundings.Carve(number % 4);
        if (GameObject* const statue = m_Surroundings.all[4])
            statue->GetTransform()->SetPosition({float(number / 4), 0, 0});
        return story.Tell("the statue has size %d, and stands at %d", number % 4, number / 4);
    }
}

void Effect::Change(ToldStory& story)
{
    const int index = story.Pick(3) == 0;
    if (index)
        story.Tell("The drops:");
    ParticleSystem& system = Get(index);
    if (story.Pick(3))
        return ChangeSettings(story, system);
    if (story.Pick(3))
        return Control(story, system);
    Transform& transform = system.GetTransform();
    const Vector3f amount(float(story.Pick(3)), float(story.Pick(3)), float(story.Pick(3)));
    switch (story.Pick(3))
    {
    case 0:
        transform.SetLocalPosition(amount);
        break;
    case 1:
        transform.SetLocalRotation(EulerToQuaternion(amount));
        break;
    case 2:
        transform.SetLocalScale(amount + Vector3f::kOne * 0.5F);
        break;
    }
    story.Tell("moved, turned or scaled");
}

void Effect::Listen()
{
    for (int i = 0; i < 2; ++i)
    {
        ParticleFixture::Add<ParticleListener>(Get(i).GetGameObject());
        Get(i).GetModules().collision.collisionMessages = true;
        Get(i).GetMainSettings().stopAction = ParticleSystemStopAction::kCallback;
    }
}

void Effect::Answer(ToldStory& story)
{
    GameObject& object = Get(story.Pick(2)).GetGameObject();
    switch (story.Pick(8))
    {
    case 0:
        return object.SetActive(!object.IsSelfActive());
    case 1:
        object.SetActive(false);
        return object.SetActive(true);
    case 2:
        m_Twins.emplace_back(CloneObject(object));
        return;
    case 3:
        return Get(story.Pick(2)).SimulateHierarchy(story.Toss(), ParticleSystem::kSimulateRestart, 0.3F);
    case 4:
        return Ask();
    default:
        Change(story);
    }
}

void Effect::Ask() const
{
    for (int i = 0; i < 2; ++i)
    {
        ParticleSystem& system = Get(i);
        system.FindRenderer()->GetWorldAABB();
        system.SyncJobs(ParticleSystem::kWaitForRendering);
        dynamic_array<ParticleRecord> records(system.GetParticles().GetCount(), {}, kMemTempAlloc);
        system.GetParticles(records, 0);
        system.IsAliveHierarchy(true);
        system.GetTotalTime();
        GetPlaybackState(system);
    }
}

void Effect::ReplaceByClone()
{
    GameObject* const old = m_Root;
    auto& clone = *CloneObject(*old);
    for (int i = 0; i < 2; ++i)
    {
        m_Root = old;
        ParticleSystem& from = Get(i);
        from.SyncJobs(ParticleSystem::kWaitForRendering);
        const ParticleSystemRuntimeState& known = from.GetState();
        const ParticleSystemPlaybackState playback = GetPlaybackState(from);
        ParticleBuffer& particles = from.GetParticles();
        dynamic_array<ParticleRecord> records(particles.GetCount(), {}, kMemTempAlloc);
        from.GetParticles(records, 0);
        for (ParticleRecord& record : records)
        {
            // Rounded, some would die a frame earlier. Dead ones stay while they have trails.
            record.remainingLifetime = std::max(record.remainingLifetime, record.startLifetime * 0.000001F);
            // Only what scripts have asked for is kept in any case.
            record.flags = (known.keepSize3D ? +ParticleRecord::kSize3D : 0) |
                           (known.keepRotation3D ? +ParticleRecord::kRotation3D : 0);
        }

        m_Root = &clone;
        ParticleSystem& to = Get(i);
        to.SyncJobs(ParticleSystem::kWaitForRendering);
        to.SetParticles(records, 0);
        // Records have neither exact ages nor what noise makes of sizes, and collisions look at these.
        ParticleBuffer& copied = to.GetParticles();
        const auto copy = [](const dynamic_array<float>& source, dynamic_array<float>& target)
        { std::copy(source.begin(), source.end(), target.begin()); };
        copy(particles.agePercent, copied.agePercent);
        copy(particles.invStartLifetime, copied.invStartLifetime);
        // Where a module is about to change them, they are as they were.
        const ParticleVectors& sizes = particles.GetSizes();
        if (copied.hasCurrentSize)
            copy(sizes.x, copied.currentSize.x);
        if (copied.hasCurrentSize && copied.size3D)
        {
            copy(particles.size3D ? sizes.y : sizes.x, copied.currentSize.y);
            copy(particles.size3D ? sizes.z : sizes.x, copied.currentSize.z);
        }
        for (size_t k = 0; k < records.size() && particles.hasTriggerInside && copied.hasTriggerInside; ++k)
            copied.triggerInside.Set(k, particles.triggerInside[k]);
        SetPlaybackState(to, playback);
        const ShapeModule& shape = from.GetModules().shape; // scripts have it rounded, and it may be on its last step
        to.GetModules().shape.arcPhase = shape.arcPhase;
        to.GetModules().shape.radiusPhase = shape.radiusPhase;
        to.GetModules().shape.meshSpawnPhase = shape.meshSpawnPhase;
        to.GetModules().shape.emittedCount = shape.emittedCount;
        ParticleSystemRuntimeState& state = to.GetState();
        state.playState = known.playState;
        state.modifiedAtRuntime = known.modifiedAtRuntime; // prewarmed at once or step by step
        state.needsRestart = known.needsRestart;
        state.stopEmitting = known.stopEmitting;
        state.loopCount = known.loopCount;
        state.turnedByModules = known.turnedByModules;
        if (state.playState == ParticleSystemPlayState::kPlaying)
            ParticleSystemManager::Get().Add(to);
        else
            ParticleSystemManager::Get().Remove(to);
        if (particles.hasTrails)
        {
            to.GetParticles().EnableTrails();
            to.GetParticles().trails.Assign(particles.trails.GetTrails(), particles.trails.GetPoints(),
                                            particles.trails.GetRingLength());
            to.GetParticles().trails.Reserve(to.GetParticles().GetCapacity());
            to.GetModules().trail.arePointsMoved = from.GetModules().trail.arePointsMoved;
            to.GetModules().trail.trailClock = from.GetModules().trail.trailClock; // scripts have it rounded
        }
    }
    DestroyObjectImmediate(old);
}

void Effect::RestUnseen()
{
    ParticleSystem* const systems[] = {&Get(0), &Get(1)};
    if (!systems[0]->FindRenderer()->IsInScene() || !systems[1]->FindRenderer()->IsInScene())
        return; // nothing to be seen yet
    for (ParticleSystem* system : systems)
    {
        system->SyncJobs(ParticleSystem::kWaitForRendering);
        system->SetCullingMode(ParticleSystemCullingMode::kPause);
        system->OnBecameInvisible();
    }
    ParticleFixture::RunFrames(3);
    for (ParticleSystem* system : systems)
    {
        system->GetState().stopTime = INFINITY; // or it may have ended meanwhile
        system->SetCullingMode(ParticleSystemCullingMode::kAlwaysSimulate);
    }
}

std::string Effect::FindFault() const
{
    for (int i = 0; i < 2; ++i)
    {
        ParticleSystem& system = Get(i);
        system.SyncJobs(ParticleSystem::kWaitForRendering);
        if (system.GetState().playState == ParticleSystemPlayState::kPaused || !system.GetGameObject().IsActive())
            continue; // those of systems at rest wait, too
        system.FindRenderer()->GetWorldAABB();
        const ParticleBuffer& particles = system.GetParticles();
        const MinMaxAABB& bounds = system.GetState().bounds;
        const ParticleSystemSimulationSpace space = system.GetMainSettings().simulationSpace;
        float scale = space == ParticleSystemSimulationSpace::kLocal ? 1 : system.GetState().emitterScale.x;
        if (space == ParticleSystemSimulationSpace::kCustom)
        {
            const Matrix4x4f& toWorld = system.GetState().localToWorld;
            scale /=
                std::max({Magnitude(toWorld.GetAxis(0)), Magnitude(toWorld.GetAxis(1)), Magnitude(toWorld.GetAxis(2))});
        }
        for (size_t k = 0; k < particles.GetCount(); ++k)
        {
            const Vector3f place = particles.position.Get(k);
            const float radius = particles.GetSizes().x[k] * 0.5F * std::abs(scale);
            for (int axis = 0; axis < 3; ++axis)
                if (!(place[axis] - radius >= bounds.m_Min[axis] - 0.001F) ||
                    !(place[axis] + radius <= bounds.m_Max[axis] + 0.001F))
                    return "draws outside its bounds: " + std::to_string(place[axis]) + " +- " +
                           std::to_string(radius) + ", from " + std::to_string(bounds.m_Min[axis]) + " to " +
                           std::to_string(bounds.m_Max[axis]);
        }
    }
    return "";
}

/// All particles after each step.
using Course = std::vector<std::vector<ParticleRecord>>;

void Record(const Effect& effect, Course& course)
{
    for (int i = 0; i < 2; ++i)
    {
        std::vector<ParticleRecord>& records = course.emplace_back();
        for (size_t k = 0; k < effect.Get(i).GetParticles().GetCount(); ++k)
            records.push_back(ReadParticle(effect.Get(i).GetParticles(), k));
    }
}

std::string Compare(const Course& expected, const Course& found);

/// Stops it, and has it play beside a new one, while both are turned, moved or scaled. As nobody has changed their
/// settings since they began, these tell of their bounds.
std::string BeginAnew(Effect& effect, ToldStory& story)
{
    const int way = story.Pick(4);
    const auto carry = [way](const Effect& carried, int frame)
    {
        Transform& transform = *carried.GetRoot().GetTransform();
        const float amount = 0.1F * float(frame);
        if (way == 1)
            transform.SetLocalRotation(EulerToQuaternion({amount, 0.5F * amount, 2 * amount}));
        else if (way == 2)
            transform.SetLocalPosition({3 * amount, 5 * std::sin(amount), 0});
        else if (way == 3)
            transform.SetLocalScale({frame / 8 % 2 ? -1.0F : 1.0F, 1, 1 + amount});
    };

    const Effect clone = effect;
    for (const Effect* each : {&clone, static_cast<const Effect*>(&effect)})
        each->Get(0).StopHierarchy(true, true);
    ParticleFixture::RunFrames(2);
    for (int i = 0; i < 2; ++i) // from which trails take rounded times
        clone.Get(i).GetModules().trail.trailClock = effect.Get(i).GetModules().trail.trailClock;
    Course expected, found;
    for (const Effect* each : {&clone, static_cast<const Effect*>(&effect)})
        each->Get(0).PlayHierarchy();
    std::string fault;
    for (int frame = 0; frame < 30 && fault.empty(); ++frame)
    {
        carry(clone, frame);
        carry(effect, frame);
        ParticleFixture::RunFrames(1);
        Record(clone, expected);
        Record(effect, found);
        fault = effect.FindFault();
    }
    if (fault.empty())
        fault = Compare(expected, found);
    return fault.empty() ? "" : "begun anew, carried in way " + std::to_string(way) + ": " + fault;
}

std::string Tell(const Story& steps, Twist twist, Course& course)
{
    ToldStory story(steps);
    Surroundings surroundings;
    Effect effect(surroundings);
    while (story.NextStep())
    {
        effect.Change(story);
        GetTimeManager().SetCaptureDeltaTime(story.Pick(4) == 0 ? 0.1F : 0.02F); // of several steps, or of one
        for (int frames = story.Pick(6) + 2; frames > 0; --frames) // its speed is measured for longer than one
        {
            GetTimeManager().Update(0);
            ParticleSystemManager::Get().BeginUpdateAll();
            if (twist == Twist::kAsked)
                effect.Ask();
            ParticleSystemManager::Get().EndUpdateAll();
            if (std::string fault = effect.FindFault(); !fault.empty())
                return story.GetText() + fault;
        }
        Record(effect, course);
        if (twist == Twist::kCloned)
            effect.ReplaceByClone();
        if (twist == Twist::kUnseen)
            effect.RestUnseen();
        if (twist == Twist::kPaused)
        {
            GetTimeManager().SetTimeScale(0);
            ParticleFixture::RunFrames(3);
            GetTimeManager().SetTimeScale(1);
        }
        ParticleFixture::RunFrames(1); // clones don't know how fast they were before it
    }
    const std::string fault = twist == Twist::kNone ? BeginAnew(effect, story) : "";
    return fault.empty() ? "" : story.GetText() + fault;
}

std::string Compare(const Course& expected, const Course& found)
{
    for (size_t i = 0; i < expected.size(); ++i)
    {
        const std::string where =
            std::string(i % 2 ? "drops" : "fountain") + " after step " + std::to_string(i / 2 + 1);
        if (expected[i].size() != found[i].size())
            return where + ": " + std::to_string(found[i].size()) + " particles, not " +
                   std::to_string(expected[i].size());
        for (size_t k = 0; k < expected[i].size(); ++k)
        {
            const ParticleRecord &a = expected[i][k], &b = found[i][k];
            const auto differ = [](const Vector3f& one, const Vector3f& other)
            { return !(Magnitude(one - other) <= 0.001F * (1 + Magnitude(one))); };
            const char* const difference = a.randomSeed != b.randomSeed                                   ? "seed"
                                           : differ(a.position, b.position)                               ? "position"
                                           : differ(a.velocity, b.velocity)                               ? "velocity"
                                           : differ(a.rotation, b.rotation)                               ? "rotation"
                                           : differ(a.startSize, b.startSize)                             ? "size"
                                           : !(a.color == b.color)                                        ? "colour"
                                           : std::abs(a.remainingLifetime - b.remainingLifetime) > 0.001F ? "lifetime"
                                                                                                          : nullptr;
            if (difference)
                return where + ": another " + difference;
        }
    }
    return "";
}

struct ParticleStoriesTest : ParticleFixture
{
    ParticleStoriesTest()
    {
        StartPhysics();
        auto* const quality = MakeObject<QualitySettings>();
        quality->Reset();
        SetManagerPtrInContext(kQualitySettings, quality);
    }
    ~ParticleStoriesTest() override
    {
        DestroyAllObjects();
        StopPhysics();
    }
};
} // namespace

TEST_F(ParticleStoriesTest, EffectsComeOutTheSame)
{
    TellStories({.count = 100, .length = 12},
                [](const Story& steps) -> std::string
                {
                    Course expected;
                    if (std::string fault = Tell(steps, Twist::kNone, expected); !fault.empty())
                        return fault;
                    std::string fault;
                    for (const auto& [twist, name] : {std::pair(Twist::kAsked, "asked: "),
                                                      {Twist::kCloned, "cloned: "},
                                                      {Twist::kUnseen, "unseen: "},
                                                      {Twist::kPaused, "paused: "}})
                    {
                        Course found;
                        fault = Tell(steps, twist, found);
                        if (fault.empty())
                            fault = Compare(expected, found);
                        if (!fault.empty())
                        {
                            fault = name + fault;
                            break;
                        }
                    }
                    if (fault.empty())
                        return "";
                    ToldStory story(steps);
                    Surroundings surroundings;
                    Effect effect(surroundings);
                    while (story.NextStep())
                        effect.Change(story);
                    return story.GetText() + "\n" + fault;
                });
}

TEST_F(ParticleStoriesTest, ScriptsChangeWhatTheyHearOf)
{
    TellStories({.count = 100, .length = 12},
                [](ToldStory& story) -> std::string
                {
                    Surroundings surroundings;
                    Effect effect(surroundings);
                    effect.Listen();
                    std::string fault;
                    while (fault.empty() && story.NextStep())
                    {
                        effect.Change(story);
                        bool hasAnswered = false;
                        MessageAnswer::s_Next = [&]
                        {
                            story.Tell("a script hears of it, and at once");
                            effect.Answer(story);
                            hasAnswered = true;
                        };
                        for (int frames = story.Pick(6) + 1; fault.empty() && frames > 0; --frames)
                        {
                            RunFrames(1);
                            if (!std::exchange(hasAnswered, false)) // then bounds are a frame late
                                fault = effect.FindFault();
                        }
                    }
                    MessageAnswer::s_Next = nullptr;
                    if (!fault.empty())
                        return fault;
                    for (int i = 0; i < 2; ++i)
                        effect.Get(i).GetGameObject().SetActive(true);
                    return BeginAnew(effect, story);
                });
}

TEST_F(ParticleStoriesTest, WhoHearsOfAnEndBeginsAnotherThatHadEnded)
{
    ParticleSystem* systems[2];
    for (ParticleSystem*& system : systems)
    {
        system = &MakeSystem("fire");
        ParticleSystem& smoke = MakeSystem("smoke");
        smoke.GetTransform().SetParent(system->GetGameObject().GetTransform());
        system->GetMainSettings().stopAction = ParticleSystemStopAction::kCallback;
        Add<ParticleListener>(system->GetGameObject());
        for (ParticleSystem* each : {system, &smoke})
        {
            each->GetMainSettings().looping = false;
            each->GetMainSettings().lengthInSec = 0.1F;
            each->GetModules().initial.startLifetime.Reset(MinMaxCurve::kConstant, each == &smoke ? 0.5F : 0.1F);
            SetBurst(*each, 3);
            Restart(*each);
        }
    }
    RunFrames(15); // the fires are over, but not their smoke
    ASSERT_FALSE(systems[0]->IsAlive());
    bool hasEnded = false;
    MessageAnswer::s_Next = [&]
    {
        hasEnded = true;
        for (ParticleSystem* system : systems)
            system->PlayHierarchy();
    };
    for (int frame = 0; frame < 50 && !hasEnded; ++frame)
        RunFrames(1);
    ASSERT_TRUE(hasEnded);
    RunFrames(2);
    for (ParticleSystem* system : systems)
        EXPECT_EQ(system->GetParticles().GetCount(), 3U);
}
