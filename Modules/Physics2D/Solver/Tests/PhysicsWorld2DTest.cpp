#include "Modules/Physics2D/Solver/SolverSettings2D.h"
#include "Modules/Physics2D/Solver/Tests/SolverFixture.h"
#include "Tests/Support/JobThreads.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <memory>
#include <random>
#include <set>
#include <string>
#include <vector>

using PhysicsWorld2DTest = SolverFixture;

TEST_F(PhysicsWorld2DTest, PileComesToRest)
{
    AddGround();
    const PolygonShape2D box = MakeBox(0.5F, 0.5F);
    PhysicsBody2D* boxes[10];
    for (int i = 0; i < 10; ++i)
        boxes[i] = AddBody(box, Vector2f(0, 0.52F + 1.02F * float(i)));
    int steps = 0;
    while (boxes[0]->IsAwake() && steps < 1000)
    {
        Step();
        ++steps;
    }
    EXPECT_LT(steps, 100);
    for (int i = 0; i < 10; ++i)
    {
        EXPECT_FALSE(boxes[i]->IsAwake());
        EXPECT_NEAR(boxes[i]->transform.position.x, 0, 0.001F);
        // Skins keep them apart, less what may overlap.
        EXPECT_NEAR(boxes[i]->transform.position.y, 0.5F + float(i) + 0.017F * float(i + 1), 0.01F);
    }
}

TEST_F(PhysicsWorld2DTest, BoxesGlideFromTileToTile)
{
    PhysicsBody2D* ground = world.CreateBody({});
    for (int i = 0; i < 40; ++i)
    {
        const PolygonShape2D tile = MakeBox(0.5F, 0.5F, Vector2f(float(i), -0.5F));
        ground->CreateFixture({.shape = &tile, .friction = 0});
    }
    PhysicsBody2D* hero = AddBody(MakeBox(0.4F, 0.8F), Vector2f(1, 1));
    hero->SetFixedRotation(true);
    Step(20);
    hero->linearVelocity = Vector2f(1.03F, 0);
    Step(1500);
    EXPECT_EQ(hero->linearVelocity.x, 1.03F) << "at " << hero->transform.position.x;
}

/// A crate was put a little too deep, and its corner lies just before a bend.
TEST_F(PhysicsWorld2DTest, BoxesDontFallThroughBends)
{
    PhysicsBody2D* crate = AddBody(MakeBox(0.5F, 0.5F), Vector2f(-0.51F, 0.47F));
    const Vector2f outline[] = {{-20, -5}, {20, -5}, {20, 0}, {0, 0}, {-20, -0.2F}};
    PolygonShape2D ground;
    ground.Set(outline, 5);
    AddBody(ground, Vector2f::kZero, PhysicsBodyType2D::kStatic);
    Step(50);
    EXPECT_NEAR(crate->transform.position.y, 0.5F, 0.02F);
}

namespace
{
/// Notes what a world tells, and may do things meanwhile.
struct Recorder : ContactListener2D
{
    void BeginContact(PhysicsContact2D& contact) override { Note("begin", contact); }
    void EndContact(PhysicsContact2D& contact) override { Note("end", contact); }
    void PreSolve(PhysicsContact2D& contact) override { ++preSolved; }
    void PostSolve(PhysicsContact2D& contact, const ContactImpulse2D& impulse) override
    {
        for (int32_t i = 0; i < impulse.pointCount; ++i)
            impulses += impulse.normalImpulses[i];
    }
    void Note(const char* what, PhysicsContact2D& contact)
    {
        log.push_back(what);
        if (!contact.GetBodyA().world.CreateBody({}) && !contact.GetBodyA().CreateFixture({}))
            ++refused;
    }

    std::vector<std::string> log;
    int preSolved = 0;
    int refused = 0;
    float impulses = 0;
};

struct Bin
{
    Bin();
    /// Fills it with everything, and empties it afterwards.
    std::vector<float> Tumble(int steps, int garbage);

    PhysicsWorld2D world{Vector2f(0, -9.81F)};
};

Bin::Bin()
{
    PhysicsBody2D* bin = world.CreateBody({});
    ChainShape2D bumps;
    const Vector2f outline[] = {Vector2f(-6, 0), Vector2f(-3, 0.5F), Vector2f(0, 0), Vector2f(3, 0.5F), Vector2f(6, 0)};
    bumps.CreateChain(outline, 5);
    PolygonShape2D walls[3];
    walls[0].SetAsBox(8, 1, Vector2f(0, -1), 0);
    walls[1].SetAsBox(1, 30, Vector2f(-7, 20), 0);
    walls[2].SetAsBox(1, 30, Vector2f(7, 20), 0);
    for (const Shape2D* shape : {static_cast<Shape2D*>(&bumps), static_cast<Shape2D*>(&walls[0]),
                                 static_cast<Shape2D*>(&walls[1]), static_cast<Shape2D*>(&walls[2])})
        bin->CreateFixture({.shape = shape, .friction = 0.4F});
}

std::vector<float> Bin::Tumble(int steps, int garbage)
{
    std::vector<std::unique_ptr<char[]>> elsewhere; // so that addresses differ from run to run
    std::mt19937 random(5);
    const auto get = [&](float lowest, float highest)
    { return lowest + (highest - lowest) * float(random() % 10000) / 10000; };
    std::vector<PhysicsBody2D*> bodies;
    for (int i = 0; i < 200; ++i)
    {
        elsewhere.emplace_back(new char[garbage + 1]);
        PolygonShape2D polygon;
        const Vector2f corners[] = {Vector2f(get(0.2F, 0.5F), 0), Vector2f(0, get(0.2F, 0.5F)),
                                    Vector2f(-get(0.2F, 0.5F), 0), Vector2f(0, -get(0.2F, 0.5F))};
        polygon.Set(corners, 4);
        const CircleShape2D circle(get(0.1F, 0.4F));
        const CapsuleShape2D capsule(Vector2f(-get(0.1F, 0.4F), 0), Vector2f(0.2F, 0), get(0.1F, 0.3F));
        const Shape2D* shapes[] = {&polygon, &circle, &capsule};
        PhysicsBody2D* body = world.CreateBody({.type = PhysicsBodyType2D::kDynamic,
                                                .position = Vector2f(get(-4, 4), 1 + float(i) * 0.15F),
                                                .angle = get(0, 6),
                                                .bullet = i % 10 == 0});
        body->CreateFixture({.shape = shapes[i % 3], .friction = 0.4F, .restitution = get(0, 0.5F), .density = 1});
        if (i % 5 == 0)
            body->CreateFixture({.shape = &circle, .density = 1});
        bodies.push_back(body);
    }
    for (int i = 0; i < steps; ++i)
        world.Step(0.02F, 8, 3);
    std::vector<float> poses;
    for (const PhysicsBody2D* body : bodies)
        poses.insert(poses.end(),
                     {body->transform.position.x, body->transform.position.y, body->sweep.a, body->linearVelocity.y});
    std::shuffle(bodies.begin(), bodies.end(), random);
    for (PhysicsBody2D* body : bodies)
        world.DestroyBody(body);
    return poses;
}
} // namespace

TEST(PhysicsWorld2D, SameBitsEachRun)
{
    Bin bin;
    const std::vector<float> poses = bin.Tumble(600, 0);
    EXPECT_EQ(poses, Bin().Tumble(600, 777));
    EXPECT_EQ(poses, bin.Tumble(600, 777)) << "begun anew in the same scene";
    for (size_t i = 0; i < poses.size(); i += 4)
    {
        EXPECT_LT(std::abs(poses[i]), 6);
        EXPECT_GT(poses[i + 1], 0);
        EXPECT_LT(poses[i + 1], 9);
        EXPECT_LT(std::abs(poses[i + 3]), 0.5F);
    }
}

namespace
{
/// Steps share their work among jobs, however little it is.
struct StepJobs : JobThreads
{
    StepJobs()
    {
        PhysicsJobOptions2D& options = g_SolverSettings2D.jobOptions;
        options.ForEachCount([](int32_t& count, const char*) { count = 7; });
        options.useMultithreading = options.useConsistencySorting = true;
    }
    ~StepJobs() { g_SolverSettings2D.jobOptions = {}; }
};

/// Lists what a listener hears of rows of boxes that fall, some in pairs, through a sensor onto the ground.
std::vector<std::string> ListenToFallingBoxes()
{
    struct Listener : ContactListener2D
    {
        void Write(const char* what, const PhysicsContact2D& contact)
        {
            log.push_back(what + std::to_string(names[contact.fixtureA]) + " " +
                          std::to_string(names[contact.fixtureB]));
        }
        void BeginContact(PhysicsContact2D& contact) override { Write("begin ", contact); }
        void EndContact(PhysicsContact2D& contact) override { Write("end ", contact); }
        void PreSolve(PhysicsContact2D&) override {}
        void PostSolve(PhysicsContact2D& contact, const ContactImpulse2D&) override { solved.insert(&contact); }

        std::map<const PhysicsFixture2D*, int> names;
        std::vector<std::string> log;
        std::set<const PhysicsContact2D*> solved;
    } listener;
    PhysicsWorld2D world(Vector2f(0, -9.81F));
    world.SetContactListener(&listener);
    const auto add = [&](const Vector2f& place, const Vector2f& size, bool isSensor = false)
    {
        PolygonShape2D box;
        box.SetAsBox(size.x / 2, size.y / 2);
        const bool isSmall = size.x <= 1;
        PhysicsBody2D* body = world.CreateBody(
            {.type = isSmall ? PhysicsBodyType2D::kDynamic : PhysicsBodyType2D::kStatic, .position = place});
        listener.names[body->CreateFixture({.shape = &box, .density = 1, .isSensor = isSensor})] =
            int(listener.names.size());
        return body;
    };
    add({0, -0.5F}, {500, 1});
    add({0, 3}, {500, 0.5F}, true);
    for (int i = 0; i < 100; ++i)
    {
        add({float(i) * 2 - 100, 5 + float(i % 3)}, {1, 1});
        if (i % 4 == 0)
            add({float(i) * 2 - 100, 6.5F + float(i % 3)}, {1, 1});
    }
    for (int i = 0; i < 200; ++i)
        world.Step(0.02F, 8, 3);
    EXPECT_EQ(listener.solved.size(), 125U);
    for (const PhysicsBody2D* body : world.GetMovingBodies())
        EXPECT_FALSE(body->IsAwake());
    return listener.log;
}
} // namespace

TEST(PhysicsWorld2D, JobsChangeNothing)
{
    const std::vector<float> poses = Bin().Tumble(600, 0);
    const std::vector<std::string> log = ListenToFallingBoxes();
    EXPECT_EQ(log.size(), 125U + 2 * 125U);
    const StepJobs jobs;
    EXPECT_EQ(ListenToFallingBoxes(), log);
    EXPECT_EQ(Bin().Tumble(600, 777), poses);
}

/// Neither a bird in the sky nor each other, though jobs move them in parts.
TEST_F(PhysicsWorld2DTest, NobodyKeepsThoseAwakeWhoAreCalm)
{
    const StepJobs jobs;
    g_SolverSettings2D.jobOptions.m_IslandSolverCostThreshold = 10000; // one job for all
    AddGround();
    const PolygonShape2D box = MakeBox(0.4F, 0.4F);
    PhysicsBody2D* bird = AddBody(box, Vector2f(0, 50));
    bird->gravityScale = 0;
    bird->linearVelocity = Vector2f(1, 0);
    AddBody(MakeBox(9, 0.5F), Vector2f(0, 0.505F));
    for (int i = 0; i < 16; ++i) // one after the other
        AddBody(box, Vector2f(float(i) - 7.5F, 1.5F + float(i) / 4));
    Step(200);
    for (const PhysicsBody2D* body : world.GetMovingBodies())
        EXPECT_EQ(body->IsAwake(), body == bird);
}

TEST_F(PhysicsWorld2DTest, TellsOfContactsAndRefusesChangesMeanwhile)
{
    Recorder recorder;
    world.SetContactListener(&recorder);
    AddGround();
    const PolygonShape2D box = MakeBox(0.5F, 0.5F);
    PhysicsBody2D* body = AddBody(box, Vector2f(0, 0.505F));
    const int32_t bodyCount = world.GetBodyCount();
    Step(1, 0); // moves nothing
    EXPECT_EQ(recorder.log, std::vector<std::string>{"begin"});
    EXPECT_EQ(body->transform.position.y, 0.505F);
    Step(10);
    EXPECT_EQ(recorder.refused, 1);
    EXPECT_EQ(world.GetBodyCount(), bodyCount);
    EXPECT_EQ(recorder.preSolved, 11);
    EXPECT_NEAR(recorder.impulses, 9.81F * 0.02F * 10 * body->mass, 0.05F);

    // Each of these ends the contact; all but the last let it begin anew.
    const auto expectNewContact = [&](const char* what)
    {
        Step(2);
        EXPECT_EQ(recorder.log, (std::vector<std::string>{"begin", "end", "begin"})) << what;
        recorder.log = {"begin"};
    };
    body->SetType(PhysicsBodyType2D::kStatic);
    EXPECT_FALSE(body->IsAwake());
    Step(2);
    body->SetType(PhysicsBodyType2D::kDynamic);
    EXPECT_TRUE(body->IsAwake());
    expectNewContact("type");
    body->SetActive(false);
    Step();
    EXPECT_EQ(body->contacts, nullptr);
    body->SetActive(true);
    expectNewContact("active");
    world.GetContactManager().DestroyAll();
    world.GetContactManager().TouchProxies(*body->fixtures);
    expectNewContact("all");
    body->DestroyFixture(body->fixtures);
    body->CreateFixture({.shape = &box, .density = 1});
    expectNewContact("fixture");
    world.DestroyBody(body);
    EXPECT_EQ(recorder.log, (std::vector<std::string>{"begin", "end"}));
    EXPECT_EQ(world.GetContactManager().contacts, nullptr);
}

TEST_F(PhysicsWorld2DTest, SensorsNoticeWithoutTouching)
{
    Recorder recorder;
    world.SetContactListener(&recorder);
    const CircleShape2D circle(0.5F);
    PhysicsBody2D* gate = world.CreateBody({});
    gate->CreateFixture({.shape = &circle, .isSensor = true});
    PhysicsBody2D* ball = AddBody(circle, Vector2f(0, 2));
    Step(60);
    EXPECT_EQ(recorder.log, (std::vector<std::string>{"begin", "end"}));
    EXPECT_EQ(recorder.preSolved, 0);
    EXPECT_NEAR(ball->linearVelocity.y, -9.81F * 1.2F, 0.01F);
}

TEST_F(PhysicsWorld2DTest, OneStepOfAFall)
{
    const CircleShape2D circle(0.5F);
    PhysicsBody2D* ball = AddBody(circle, Vector2f(0, 10));
    Step();
    EXPECT_FLOAT_EQ(ball->linearVelocity.y, -0.1962F);
    Step(49);
    EXPECT_NEAR(ball->transform.position.y, 10 - 5.0031F, 0.0005F);
    ball->force = Vector2f(ball->mass * 50, 0);
    ball->torque = ball->inertia * 50;
    Step();
    EXPECT_FLOAT_EQ(ball->linearVelocity.x, 1);
    EXPECT_FLOAT_EQ(ball->angularVelocity, 1);
    Step();
    EXPECT_FLOAT_EQ(ball->linearVelocity.x, 1); // forces last a step

    // No faster than the settings allow.
    ball->linearVelocity = Vector2f(30000, 0);
    const float x = ball->transform.position.x;
    Step();
    EXPECT_NEAR(ball->transform.position.x - x, 100, 0.01F);
    EXPECT_NEAR(ball->linearVelocity.x, 5000, 1);
}

TEST_F(PhysicsWorld2DTest, BallsBounceOnlyWhenFast)
{
    AddGround();
    const CircleShape2D circle(0.5F);
    const auto drop = [&](float speed)
    {
        PhysicsBody2D* ball = AddBody(circle, Vector2f(0, 0.52F));
        ball->fixtures->restitution = 0.5F;
        ball->gravityScale = 0;
        ball->linearVelocity = Vector2f(0, -speed);
        Step(3);
        const float result = ball->linearVelocity.y;
        world.DestroyBody(ball);
        return result;
    };
    EXPECT_NEAR(drop(3), 1.5F, 0.001F);
    EXPECT_NEAR(drop(0.9F), 0, 0.001F);
}

TEST_F(PhysicsWorld2DTest, BallsInTheVerySamePlacePart)
{
    world.gravity = Vector2f::kZero;
    CircleShape2D ball;
    ball.radius = 0.5F;
    const PhysicsBody2D* first = AddBody(ball, Vector2f(3, 2));
    const PhysicsBody2D* second = AddBody(ball, Vector2f(3, 2));
    Step(100);
    EXPECT_NEAR(Magnitude(second->transform.position - first->transform.position), 1, 0.03F);
}

TEST_F(PhysicsWorld2DTest, OnlyBulletsStopAtThinWalls)
{
    const PolygonShape2D wall = MakeBox(0.02F, 5);
    const CircleShape2D circle(0.1F);
    for (const bool isBullet : {false, true})
    {
        PhysicsWorld2D range(Vector2f::kZero);
        range.CreateBody({.position = Vector2f(5, 0)})->CreateFixture({.shape = &wall});
        PhysicsBody2D* ball = range.CreateBody({.type = PhysicsBodyType2D::kDynamic, .bullet = isBullet});
        ball->CreateFixture({.shape = &circle, .density = 1});
        const auto shoot = [&]
        {
            ball->linearVelocity = Vector2f(400, 0);
            for (int i = 0; i < 3; ++i)
                range.Step(0.02F, 8, 3);
            return ball->transform.position.x;
        };
        EXPECT_EQ(shoot() < 5, isBullet);

        // It may change its mind when it is at the wall already.
        ball->linearVelocity = Vector2f::kZero;
        ball->SetTransform(Vector2f(4.85F, 0), 0);
        range.Step(0.02F, 8, 3);
        ball->SetBullet(!isBullet);
        EXPECT_EQ(shoot() < 5, !isBullet);
    }
}

/// Projects may want hardly any gap between things that lie on each other.
TEST_F(PhysicsWorld2DTest, FastBoxesHitPostsHoweverThinTheSkins)
{
    for (const float skin : {0.01F, 0.001F})
    {
        g_SolverSettings2D.contactOffset = skin;
        const PolygonShape2D post = MakeBox(0.1F, 0.1F), box = MakeBox(0.2F, 0.2F);
        for (const Vector2f& velocity : {Vector2f(60, 0), Vector2f(60, 60)}) // corner meets corner
        {
            PhysicsWorld2D range(Vector2f::kZero);
            range.CreateBody({})->CreateFixture({.shape = &post});
            PhysicsBody2D* bullet = range.CreateBody({.type = PhysicsBodyType2D::kDynamic,
                                                      .position = -0.05F * velocity,
                                                      .linearVelocity = velocity,
                                                      .bullet = true});
            bullet->CreateFixture({.shape = &box, .density = 1});
            for (int i = 0; i < 5; ++i)
                range.Step(0.02F, 8, 3);
            EXPECT_NE(bullet->linearVelocity, velocity) << "with a skin of " << skin;
        }
    }
    g_SolverSettings2D.contactOffset = SolverSettings2D().contactOffset;
}

/// One corner after the other hits within a step.
TEST_F(PhysicsWorld2DTest, SpinningBoxesStopAtWallsHoweverThinTheSkins)
{
    for (const float skin : {0.01F, 0.003F, 0.001F})
    {
        g_SolverSettings2D.contactOffset = skin;
        const PolygonShape2D wall = MakeBox(0.05F, 100), box = MakeBox(0.1F, 0.1F);
        PhysicsWorld2D range(Vector2f::kZero);
        range.CreateBody({})->CreateFixture({.shape = &wall});
        std::vector<const PhysicsBody2D*> bullets;
        for (int i = 0; i < 20; ++i)
        {
            PhysicsBody2D* bullet = range.CreateBody({.type = PhysicsBodyType2D::kDynamic,
                                                      .position = {-5 - 0.037F * float(i), float(4 * i)},
                                                      .linearVelocity = {60 + 3 * float(i), 0},
                                                      .angularVelocity = 5,
                                                      .bullet = true});
            bullet->CreateFixture({.shape = &box, .density = 1});
            bullets.push_back(bullet);
        }
        for (int i = 0; i < 10; ++i)
            range.Step(0.02F, 8, 3);
        for (const PhysicsBody2D* bullet : bullets)
            EXPECT_LT(bullet->sweep.c.x, 0) << "with a skin of " << skin;
    }
    g_SolverSettings2D.contactOffset = SolverSettings2D().contactOffset;
}

/// A heavy bullet from above must not press a plate through the thin ground on which it lies.
TEST_F(PhysicsWorld2DTest, WhatABulletHitsStaysOnItsGround)
{
    const PolygonShape2D floor = MakeBox(5, 0.05F);
    world.CreateBody({})->CreateFixture({.shape = &floor});
    const PolygonShape2D plate = MakeBox(1, 0.05F);
    PhysicsBody2D* body = AddBody(plate, Vector2f(0, 0.12F));
    Step(50);
    const CircleShape2D circle(0.2F);
    PhysicsBody2D* bullet = world.CreateBody({.type = PhysicsBodyType2D::kDynamic,
                                              .position = Vector2f(0, 3),
                                              .linearVelocity = Vector2f(0, -200),
                                              .bullet = true});
    bullet->CreateFixture({.shape = &circle, .density = 100});
    Step(10);
    EXPECT_GT(body->transform.position.y, 0);
    EXPECT_GT(bullet->transform.position.y, 0);
}

TEST_F(PhysicsWorld2DTest, FrozenAxesAndLayersThatPushOneWay)
{
    const CircleShape2D circle(0.5F);
    world.gravity = Vector2f::kZero;
    PhysicsBody2D* a = AddBody(circle, Vector2f(0, 0));
    PhysicsBody2D* b = AddBody(circle, Vector2f(1.2F, 0.3F));
    a->linearVelocity = Vector2f(3, 0);
    b->SetFreezePositionX(true);
    Step(30);
    EXPECT_FLOAT_EQ(b->transform.position.x, 1.2F);
    EXPECT_GT(b->transform.position.y, 0.3F);

    PhysicsBody2D* c = AddBody(circle, Vector2f(0, 20));
    PhysicsBody2D* d = AddBody(circle, Vector2f(1.2F, 20));
    c->linearVelocity = Vector2f(3, 0);
    c->fixtures->layerBit = 1 << 3;
    d->fixtures->layerBit = 1 << 4;
    c->fixtures->forceReceiveLayers = ~(1U << 4); // d cannot push c
    Step(30);
    EXPECT_FLOAT_EQ(c->linearVelocity.x, 3);
    EXPECT_GT(d->linearVelocity.x, 2.9F);
}

TEST_F(PhysicsWorld2DTest, MassFollowsFixturesAndOwner)
{
    const PolygonShape2D box = MakeBox(0.5F, 0.5F);
    const PolygonShape2D sideBox = MakeBox(0.5F, 0.5F, Vector2f(1, 0));
    BodyMassSettings2D settings{.mass = 10};
    PhysicsBody2D* body = world.CreateBody({.type = PhysicsBodyType2D::kDynamic, .massSettings = &settings});
    body->CreateFixture({.shape = &box, .density = 2, .isSensor = true});
    EXPECT_EQ(body->mass, 10);
    EXPECT_EQ(body->inertia, 1);
    body->CreateFixture({.shape = &box, .density = 2});
    body->CreateFixture({.shape = &sideBox, .density = 2});
    body->CreateFixture({.shape = &box, .density = 0});
    EXPECT_EQ(body->mass, 10);
    EXPECT_NEAR(body->GetWorldCenter().x, 0.5F, 1e-6F);
    EXPECT_NEAR(body->inertia, 10 * (1 + 4) / 12.0F, 1e-4F); // a box of 2 by 1

    settings.useAutoMass = true;
    body->ResetMassData();
    EXPECT_FLOAT_EQ(settings.mass, 4);
    settings.hasCustomInertia = settings.hasCustomCenterOfMass = true;
    settings.customInertia = 7;
    settings.customCenterOfMass = Vector2f(0, 1);
    body->angularVelocity = 2;
    body->ResetMassData();
    EXPECT_EQ(body->inertia, 7);
    EXPECT_EQ(body->GetWorldCenter(), Vector2f(0, 1));
    EXPECT_NEAR(body->linearVelocity.x, -2, 1e-5F); // its surface moves as it did
    EXPECT_NEAR(body->linearVelocity.y, -1, 1e-5F);
    body->SetFixedRotation(true);
    EXPECT_EQ(body->inverseInertia, 0);
    EXPECT_EQ(body->angularVelocity, 0);
}

TEST_F(PhysicsWorld2DTest, FiltersAreAskedAgain)
{
    struct Filter : CollisionFilter2D
    {
        bool ShouldCollide(const PhysicsFixture2D& a, const PhysicsFixture2D& b) const override { return allows; }
        bool allows = true;
    } filter;
    world.SetContactFilter(&filter);
    AddGround();
    const CircleShape2D circle(0.5F);
    PhysicsBody2D* ball = AddBody(circle, Vector2f(0, 0.5F));
    Step(5);
    EXPECT_NE(ball->contacts, nullptr);
    filter.allows = false;
    world.GetContactManager().RefilterFixture(*ball->fixtures);
    Step();
    EXPECT_EQ(ball->contacts, nullptr);
    filter.allows = true;
    world.GetContactManager().RefilterFixture(*ball->fixtures);
    Step(2);
    EXPECT_NE(ball->contacts, nullptr);
}

/// Random boxes that come, move and go, beside a plain list.
TEST(BroadPhase2D, FindsWhatOverlaps)
{
    std::mt19937 random(1);
    const auto makeBox = [&]
    {
        const Vector2f corner(float(random() % 1000) / 10, float(random() % 1000) / 10);
        return AABB2D{corner, corner + Vector2f(float(random() % 50) / 10, float(random() % 50) / 10)};
    };
    BroadPhase2D broadPhase;
    std::vector<int32_t> proxies;
    std::set<std::pair<int32_t, int32_t>> known;
    for (int round = 0; round < 3000; ++round)
    {
        const size_t i = proxies.empty() ? 0 : random() % proxies.size();
        if (proxies.size() < 300 && random() % 3)
            proxies.push_back(broadPhase.CreateProxy(makeBox(), nullptr));
        else if (random() % 4 == 0 && !proxies.empty())
        {
            broadPhase.DestroyProxy(proxies[i]);
            std::erase_if(known, [&](auto& pair) { return pair.first == proxies[i] || pair.second == proxies[i]; });
            proxies.erase(proxies.begin() + long(i));
        }
        else if (!proxies.empty())
            broadPhase.MoveProxy(proxies[i], makeBox(), Vector2f(0.5F, -0.2F));
        if (round % 50)
            continue;

        broadPhase.UpdatePairs([](void*, void*) { return true; }, [](void*, void*) {});
        EXPECT_TRUE(broadPhase.GetMoveBuffer().empty());
        const AABB2D region = makeBox();
        std::set<int32_t> expected, found;
        for (const int32_t proxy : proxies)
            if (broadPhase.GetFatAABB(proxy).Overlaps(region))
                expected.insert(proxy);
        broadPhase.GetTree().Query(region, [&](int32_t proxy) { return found.insert(proxy).second; });
        ASSERT_EQ(found, expected);
        EXPECT_EQ(broadPhase.GetTree().GetNodeCount(), std::max(0, 2 * int32_t(proxies.size()) - 1));
        EXPECT_LT(broadPhase.GetTree().GetHeight(), 16);
    }
}

TEST(BroadPhase2D, LooksOnlyAtWhatHasLeftItsBox)
{
    BroadPhase2D broadPhase;
    const AABB2D unit = {Vector2f(0, 0), Vector2f(1, 1)};
    int marks[2];
    const int32_t a = broadPhase.CreateProxy(unit, &marks[0]);
    const int32_t b = broadPhase.CreateProxy(unit, &marks[1]);
    int pairs = 0;
    const auto count = [&](void* first, void* second)
    {
        EXPECT_EQ(first, &marks[0]);
        EXPECT_EQ(second, &marks[1]);
        ++pairs;
    };
    broadPhase.UpdatePairs([](void*, void*) { return true; }, count);
    EXPECT_EQ(pairs, 1);
    broadPhase.MoveProxy(a, {Vector2f(0.05F, 0), Vector2f(1.05F, 1)}, Vector2f(0.05F, 0));
    EXPECT_TRUE(broadPhase.GetMoveBuffer().empty());
    broadPhase.MoveProxy(b, {Vector2f(0.5F, -0.2F), Vector2f(1.5F, 0.8F)}, Vector2f(0.5F, -0.2F));
    EXPECT_NEAR(broadPhase.GetFatAABB(b).upperBound.x, 1.5F + 0.1F + 1, 1e-6F);
    EXPECT_NEAR(broadPhase.GetFatAABB(b).lowerBound.y, -0.2F - 0.1F - 0.4F, 1e-6F);
    broadPhase.TouchProxy(b);
    broadPhase.DestroyProxy(b);
    EXPECT_TRUE(broadPhase.GetMoveBuffer().empty());
}

TEST(BlockAllocator2D, ReusesBlocksOfItsChunks)
{
    BlockAllocator2D allocator(kMemPhysics2D);
    EXPECT_EQ(allocator.Allocate(0), nullptr);
    std::set<void*> blocks;
    for (int i = 0; i < 1024; ++i)
        blocks.insert(allocator.Allocate(1 + i % 16));
    EXPECT_EQ(blocks.size(), 1024U);
    EXPECT_EQ(allocator.GetChunkCount(), 1U);
    void* next = allocator.Allocate(16);
    EXPECT_EQ(allocator.GetChunkCount(), 2U);
    allocator.Free(next, 16);
    EXPECT_EQ(allocator.Allocate(3), next);
    void* large = allocator.Allocate(641);
    EXPECT_EQ(allocator.GetChunkCount(), 2U);
    allocator.Free(large, 641);
}

TEST(StackAllocator2D, FallsBackToTheHeap)
{
    const auto allocator = std::make_unique<StackAllocator2D>();
    allocator->Allocate(StackAllocator2D::kSize + 1);
    EXPECT_EQ(allocator->GetUsedSize(), 0U);
    allocator->Allocate(100);
    EXPECT_EQ(allocator->GetUsedSize(), 112U); // aligned
    allocator->Free();
    allocator->Free();
    EXPECT_EQ(allocator->GetUsedSize() + allocator->GetAllocation(), 0U);
    EXPECT_GT(allocator->GetMaximumAllocation(), StackAllocator2D::kSize);
}
