/*
 * Shows one of several scenes with OGRE in a window and prints the mean seconds a frame. The first
 * argument names the scene, and Build fills the scene manager and returns a function that main
 * calls before it renders each frame. For falling boxes that function steps a Bullet world and
 * copies the places of its bodies to the scene nodes. After some frames to warm up, main measures
 * either a fixed stretch of frames or about three seconds, then ends the process.
 */
#include <Ogre.h>
#include <btBulletDynamicsCommon.h>
#include <chrono>
#include <cstdio>
#include <functional>
#include <string>
#include <utility>
#include <vector>

// The scenes of Scripts/Scenes.cpp, as somebody would write them who has OGRE, and Bullet for what falls:
//
//     OgreScenes cubes

using namespace Ogre;

namespace
{
constexpr int kBoneCount = 30, kSides = 32;
constexpr float kTubeHeight = 2;

// Gives each side four vertices of its own, 24 in all, because a corner needs a different normal
// on each of the three sides that meet there.
MeshPtr MakeCube()
{
    ManualObject cube("cube");
    cube.begin("paint", RenderOperation::OT_TRIANGLE_LIST);
    for (int side = 0; side < 6; ++side)
    {
        Vector3 normal = Vector3::ZERO;
        // Sides 0 and 1 face along x, 2 and 3 along y, 4 and 5 along z, the even ones in the
        // negative direction.
        normal[side / 2] = side % 2 ? 1 : -1;
        // Moving the components round by one gives a vector at right angles to the normal. With v
        // as the cross product, u, v and the normal form a right-handed set, so the corners below
        // run counter-clockwise seen from outside, for both signs of the normal.
        const Vector3 u(normal.y, normal.z, normal.x), v = normal.crossProduct(u);
        for (const auto& [x, y] : {std::pair(-1, -1), std::pair(1, -1), std::pair(1, 1), std::pair(-1, 1)})
        {
            // Halving gives corners at 0.5 from the middle, so the edge is 1, like that of the
            // Bullet box.
            cube.position((normal + u * float(x) + v * float(y)) / 2);
            cube.normal(normal);
        }
        cube.quad(uint32(side * 4), uint32(side * 4 + 1), uint32(side * 4 + 2), uint32(side * 4 + 3));
    }
    cube.end();
    return cube.convertToMesh("cube");
}

/// A tube along its bones, which stand on each other.
MeshPtr MakeTube()
{
    constexpr float kRadius = 0.25F;
    const SkeletonPtr skeleton = SkeletonManager::getSingleton().create("spine", RGN_DEFAULT, true);
    for (int i = 0; i < kBoneCount; ++i)
    {
        Bone* const bone = skeleton->createBone(std::to_string(i), ushort(i));
        // Positions are relative to the parent, so each bone sits 2 / 30 above the one before it
        // and the chain ends up as tall as the tube.
        bone->setPosition(0, i == 0 ? 0 : kTubeHeight / kBoneCount, 0);
        if (i > 0)
            skeleton->getBone(ushort(i - 1))->addChild(bone);
    }
    // Skinning measures movement from this pose, so it is taken once the bones are in place and
    // before anything turns them.
    skeleton->setBindingPose();
    Animation* const sway = skeleton->createAnimation("sway", 2);
    for (int i = 0; i < kBoneCount; ++i)
    {
        NodeAnimationTrack* const track = sway->createNodeTrack(ushort(i), skeleton->getBone(ushort(i)));
        // The last key repeats the first, so the loop has no jump. Turns add up along the chain:
        // at time 0 the last bone leans by 30 * 0.06 = 1.8 radians.
        for (const auto& [time, angle] : {std::pair(0.F, 0.06F), std::pair(1.F, -0.06F), std::pair(2.F, 0.06F)})
            track->createNodeKeyFrame(time)->setRotation(Quaternion(Radian(angle), Vector3::UNIT_Z));
    }

    ManualObject tube("tube");
    tube.begin("paint", RenderOperation::OT_TRIANGLE_LIST);
    for (int ring = 0; ring <= kBoneCount; ++ring)
        for (int side = 0; side < kSides; ++side)
        {
            const float angle = float(side) / kSides * Math::TWO_PI;
            const Vector3 normal(std::cos(angle), 0, std::sin(angle));
            tube.position(normal * kRadius + Vector3(0, float(ring) / kBoneCount * kTubeHeight, 0));
            tube.normal(normal);
            // The remainder closes the ring: after side 31 comes side 0 again.
            const int next = (side + 1) % kSides, first = ring * kSides;
            // The top ring has no ring above it to connect with, so 31 rings make 30 bands.
            if (ring < kBoneCount)
                tube.quad(uint32(first + side), uint32(first + side + kSides), uint32(first + next + kSides),
                          uint32(first + next));
        }
    tube.end();
    MeshPtr mesh = tube.convertToMesh("tube");
    mesh->setSkeletonName("spine");
    for (int ring = 0; ring <= kBoneCount; ++ring)
        for (int side = 0; side < kSides; ++side)
            for (const int bone : {std::min(ring, kBoneCount - 1), std::max(ring - 1, 0)})
                mesh->getSubMesh(0)->addBoneAssignment({unsigned(ring * kSides + side), ushort(bone), 0.5F});
    return mesh;
}

// Pairs each Bullet body with the scene node that shows it. The nodes belong to the scene and must
// live as long as steps are made.
struct FallingBoxes
{
    FallingBoxes()
    {
        world.setGravity({0, -9.81F, 0});
        btTransform place;
        place.setIdentity();
        // The ground reaches 1 up from its middle, so its surface is at -40. A mass of 0 makes a
        // body static in Bullet.
        place.setOrigin({0, -41, 0});
        world.addRigidBody(new btRigidBody(0, new btDefaultMotionState(place), &ground));
    }
    void Add(SceneNode& node)
    {
        btTransform place;
        place.setIdentity();
        place.setOrigin({node.getPosition().x, node.getPosition().y, node.getPosition().z});
        btVector3 inertia;
        // With the inertia left at zero, Bullet would not let the box turn.
        box.calculateLocalInertia(1, inertia);
        auto* const body = new btRigidBody(1, new btDefaultMotionState(place), &box, inertia);
        world.addRigidBody(body);
        boxes.emplace_back(body, &node);
    }
    void Step()
    {
        // With 0 as the most substeps, Bullet makes one step of exactly this length and does not
        // interpolate.
        world.stepSimulation(0.02F, 0);
        for (const auto& [body, node] : boxes)
        {
            btTransform place;
            body->getMotionState()->getWorldTransform(place);
            const btQuaternion rotation = place.getRotation();
            node->setPosition(place.getOrigin().x(), place.getOrigin().y(), place.getOrigin().z());
            node->setOrientation(rotation.w(), rotation.x(), rotation.y(), rotation.z());
        }
    }

    btDefaultCollisionConfiguration configuration;
    btCollisionDispatcher dispatcher{&configuration};
    btDbvtBroadphase broadphase;
    btSequentialImpulseConstraintSolver solver;
    // The world keeps pointers to the members above, so it is declared after them: it is then
    // built later and destroyed earlier.
    btDiscreteDynamicsWorld world{&dispatcher, &broadphase, &solver, &configuration};
    btBoxShape ground{{100, 1, 100}}, box{{0.5F, 0.5F, 0.5F}};
    std::vector<std::pair<btRigidBody*, SceneNode*>> boxes;
};

/// Returns what has to be done in each frame.
std::function<void(float)> Build(const std::string& name, SceneManager& scene)
{
    SceneNode& root = *scene.getRootSceneNode();
    // Fills rows from the lower left, roughly around the origin. With 100 columns, 0 goes to (-50,
    // -50) and 9999 to (49, 49).
    const auto place = [](int i, int columns)
    { return Vector3(float(i % columns - columns / 2), float(i / columns - columns / 2), 0); };
    if (name == "cubes")
    {
        const MeshPtr cube = MakeCube();
        std::vector<SceneNode*> turning;
        for (int i = 0; i < 10'000; ++i)
        {
            SceneNode* const node = root.createChildSceneNode(place(i, 100));
            node->attachObject(scene.createEntity(cube));
            if (i % 2)
                turning.push_back(node);
        }
        // The list is captured by value, since the local one is gone when Build returns. The turn
        // is fixed for each frame, whatever time has passed.
        return [turning](float)
        {
            for (SceneNode* node : turning)
                node->yaw(Radian(0.02F));
        };
    }
    if (name == "sprites")
    {
        BillboardSet* const set = scene.createBillboardSet(10'000);
        set->setMaterialName("leaves");
        set->setDefaultDimensions(0.8F, 0.8F);
        for (int i = 0; i < 10'000; ++i)
            set->createBillboard(place(i, 100));
        root.attachObject(set);
        return [set, place, phase = 0.0F](float) mutable
        {
            phase += 0.05F;
            // Each place is computed anew from the grid, not added to the last one, so the sprites
            // swing by 0.3 without drifting away.
            for (int i = 0; i < 10'000; ++i)
                set->getBillboard(uint(i))->setPosition(place(i, 100) + Vector3(std::sin(phase) * 0.3F, 0, 0));
        };
    }
    if (name == "boxes")
    {
        constexpr int kSide = 10;
        const MeshPtr cube = MakeCube();
        auto* const boxes = new FallingBoxes;
        for (int i = 0; i < 2000; ++i)
        {
            // Twenty layers of 10 by 10, with small shifts that keep the stacks uneven. Box 1234
            // is in layer 12 at column 4 and row 3: x = 6 + 0.2 - 8 = -1.8, y = 24 - 30 = -6 and z
            // = 4.5 + 0.1 = 4.6.
            SceneNode* const node = root.createChildSceneNode(
                Vector3{float(i % kSide) * 1.5F + float(i % 7) * 0.1F - 8, float(i / (kSide * kSide)) * 2 - 30,
                        float(i / kSide % kSide) * 1.5F + float(i % 3) * 0.1F});
            node->attachObject(scene.createEntity(cube));
            boxes->Add(*node);
        }
        return [boxes](float) { boxes->Step(); };
    }
    // Any other name ends up here, with 300 swaying tubes in rows of 20.
    const MeshPtr tube = MakeTube();
    std::vector<AnimationState*> states;
    for (int i = 0; i < 300; ++i)
    {
        Entity* const figure = scene.createEntity(tube);
        SceneNode* const node = root.createChildSceneNode(Vector3{float(i % 20 - 10) * 5, float(i / 20 - 8) * 6, 0});
        node->setScale(3, 3, 3);
        node->attachObject(figure);
        AnimationState* const state = figure->getAnimationState("sway");
        state->setEnabled(true);
        state->setLoop(true);
        states.push_back(state);
    }
    return [states](float time)
    {
        // Unlike the other scenes, this one moves by the time that has really passed.
        for (AnimationState* state : states)
            state->addTime(time);
    };
}
} // namespace

int main(int argumentCount, char** arguments)
{
    // Made before Root, which would otherwise create a log manager of its own.
    LogManager log;
    log.createLog("", true, false, true); // nobody reads it
    Root root("", "", "");
    root.loadPlugin(OGRE_PLUGINS "/RenderSystem_GL");
    root.setRenderSystem(root.getAvailableRenderers()[0]);
    // No automatic window, because the one below needs its own options: with vsync on, the display
    // would set the frame rate.
    root.initialise(false);
    const NameValuePairList options = {{"vsync", "false"}};
    RenderWindow* const window = root.createRenderWindow("scenes", 640, 480, false, &options);
    // The meshes and sprites refer to their materials by name, so these exist before Build runs.
    const MaterialPtr paint = MaterialManager::getSingleton().create("paint", RGN_DEFAULT);
    const MaterialPtr leaves = MaterialManager::getSingleton().create("leaves", RGN_DEFAULT);
    leaves->setLightingEnabled(false);
    leaves->setSceneBlending(SBT_TRANSPARENT_ALPHA);
    leaves->setDepthWriteEnabled(false);

    SceneManager& scene = *root.createSceneManager();
    Light* const sun = scene.createLight();
    sun->setType(Light::LT_DIRECTIONAL);
    SceneNode* const sky = scene.getRootSceneNode()->createChildSceneNode();
    sky->setDirection(-0.3F, -0.5F, -0.8F);
    sky->attachObject(sun);
    Camera* const camera = scene.createCamera("eye");
    // From 90 away, a view of 60 degrees reaches 90 * tan(30) = 52 up and down, enough for the
    // grid of about 50.
    scene.getRootSceneNode()->createChildSceneNode(Vector3{0, 0, 90})->attachObject(camera);
    camera->setFOVy(Degree(60));
    camera->setNearClipDistance(0.3F);
    camera->setFarClipDistance(1000);
    camera->setAspectRatio(4 / 3.0F);
    window->addViewport(camera);

    const std::function<void(float)> advance = Build(argumentCount > 1 ? arguments[1] : "cubes", scene);
    using Clock = std::chrono::steady_clock;
    constexpr int kFirstFrame = 30, kLastFallingFrame = 180; // a step in each
    // The cost of falling boxes changes as they land, so this scene ends at a fixed frame and each
    // run measures the same 150 steps.
    const bool isFalling = argumentCount > 1 && std::string(arguments[1]) == "boxes";
    constexpr std::chrono::seconds kTime(3);
    Clock::time_point start = Clock::now(), last = start;
    for (int frame = 0;; ++frame)
    {
        const Clock::time_point now = Clock::now();
        // The exchange stores the new time and hands back the previous one, which gives the length
        // of the last frame.
        advance(std::chrono::duration<float>(now - std::exchange(last, now)).count());
        root.renderOneFrame();
        if (frame == kFirstFrame)
            start = now;
        // Asking for a later frame than the first measured one also keeps the divisor below above
        // zero.
        if (isFalling ? frame == kLastFallingFrame : frame > kFirstFrame && now - start > kTime)
        {
            printf("seconds a frame: %g\n", std::chrono::duration<double>(now - start).count() / (frame - kFirstFrame));
            // _Exit neither flushes the output nor runs destructors, so the result has to be
            // written out first.
            fflush(stdout);
            _Exit(0);
        }
    }
}
