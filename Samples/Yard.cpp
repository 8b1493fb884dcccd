/*
 * Builds a scene with a wall, a ball on a chain, a cart on a ramp and a flag, and hands them to
 * one script. AddYard lets a helper make each of the four and return the reference that the script
 * gets, then puts these into the fields of a script component on the garden. Ball and cart start
 * out kinematic, so gravity cannot move them until that is switched off. Places are reckoned from
 * kFarAway along z, where the wall stands, and they depend on one another: the ball hangs so as to
 * meet the wall, and the flag stands on one of the ball's posts.
 */
#include "Samples/Yard.h"

#include "GameData/Material.h"
#include "GameData/Mesh.h"
#include "GameData/PhysicsComponents.h"
#include "GameData/SceneComponents.h"
#include "Samples/Scenery.h"

#include <cmath>
#include <limits>
#include <numbers>

using namespace GameData;

namespace
{
constexpr float kFarAway = 300; // away from the street, which stays loaded
// Mesh and collider both use it, so that the ball hits where it is seen to.
constexpr float kBallRadius = 0.7F;
// From the hook to the middle of the ball. With the hook at a height of 6, the ball's underside
// passes the ground at 6 - 4.5 - 0.7 = 0.8.
constexpr float kChainLength = 4.5F;

// Goes from the top pole to the bottom one, ring by ring. The last side of a ring lies on its
// first, which spares the quads from wrapping around. That makes 13 * 25 = 325 vertices, well
// within 16-bit indices.
MeshDescription MakeBallMesh()
{
    constexpr int kRings = 12, kSides = 24;
    constexpr float kPi = std::numbers::pi_v<float>;
    MeshDescription ball{.name = "ball", .subMeshes = {{}}};
    for (int ring = 0; ring <= kRings; ++ring)
        for (int side = 0; side <= kSides; ++side)
        {
            const float height = kPi * float(ring) / kRings, around = 2 * kPi * float(side) / kSides;
            MeshVertex& vertex = ball.vertices.emplace_back();
            vertex.normal = {std::sin(height) * std::cos(around), std::cos(height),
                             std::sin(height) * std::sin(around)};
            for (size_t i = 0; i < 3; ++i)
                vertex.position[i] = vertex.normal[i] * kBallRadius;
            // These vertices only close the quads before them. A quad that began here would reach
            // past the last ring, or into the next one.
            if (ring == kRings || side == kSides)
                continue;
            // "first" is the vertex just added; those below follow with the next ring. Ring 1,
            // side 2 gives first = 27 and below = 52, so the triangles 27, 28, 52 and 52, 28, 53.
            // At the poles, one triangle of each quad has no area.
            const int first = ring * (kSides + 1) + side, below = first + kSides + 1;
            for (const int corner : {first, first + 1, below, below, first + 1, below + 1})
                ball.subMeshes[0].push_back(uint16_t(corner));
        }
    return ball;
}

// A held body is kinematic: it keeps its place, whatever its mass, until the flag is cleared.
ObjectRef AddBody(SerializedFile& objects, const GameObjectRef& owner, float mass, bool isHeld = false)
{
    constexpr uint8_t kInterpolate = 1;
    StoredObject body = Rigidbody();
    body["m_Mass"] = mass;
    body["m_Interpolate"] = kInterpolate;
    body["m_IsKinematic"] = isHeld;
    return AddComponent(objects, owner, std::move(body));
}

/// The stones of each row lie over the gaps below them.
GameObjectRef AddWall(Scenery& scenery, SerializedFile& objects)
{
    // The objects must be those of the scene that the scenery was made for, as the stones come
    // from the scenery and get their colliders and bodies here.
    constexpr int kRows = 6, kStonesInRow = 10;
    constexpr Float3 kSize = {1, 0.6F, 0.6F};
    const GameObjectRef wall = AddGameObject(objects, "a wall", {.position = {0, 0, kFarAway}});
    for (int row = 0; row < kRows; ++row)
        for (int i = 0; i < kStonesInRow; ++i)
        {
            // Even rows have their centres at -4.7 to 4.3, odd ones at -4.3 to 4.7. The shift of
            // 0.4 lets each stone rest on two, except at an end of the row, and keeps the wall as
            // a whole centred on 0.
            const float x = float(i) - float(kStonesInRow) / 2 + (row % 2 ? 0.7F : 0.3F);
            const Rgb color = (row + i) % 2 ? Rgb{0.62F, 0.3F, 0.22F} : Rgb{0.7F, 0.42F, 0.3F};
            const GameObjectRef stone =
                scenery.AddBox("a stone", wall, {x, (float(row) + 0.5F) * kSize[1], 0}, kSize, color);
            AddComponent(objects, stone, BoxCollider());
            // Each stone has a body of its own, which is not held: only weight and friction keep
            // the wall together.
            AddBody(objects, stone, 8);
        }
    return wall;
}

/// The joint that holds the ball.
ObjectRef AddBall(Scenery& scenery, Scene& yard, ObjectRef litShader)
{
    // One unit before the wall. When the chain hangs straight down, the ball's front is at
    // kFarAway - 1 + 0.7, which is just where the wall's face is: kFarAway - 0.6 / 2.
    constexpr Float3 kHook = {0, 6, kFarAway - 1};
    constexpr float kAngle = 75 * std::numbers::pi_v<float> / 180;
    const Rgb iron = {0.12F, 0.13F, 0.15F};
    const ObjectRef mesh = yard.AddAsset(Mesh(MakeBallMesh()));
    // Drawn back from the wall by 75 degrees, at a height of about 6 - 4.5 * 0.26 = 4.84. The
    // quaternion turns the ball about x by the same angle, so that its own y axis points at the
    // hook.
    const GameObjectRef ball = AddGameObject(
        yard.objects, "an iron ball",
        {.position = {0, kHook[1] - kChainLength * std::cos(kAngle), kHook[2] - kChainLength * std::sin(kAngle)},
         .rotation = {std::sin(kAngle / 2), 0, 0, std::cos(kAngle / 2)}});
    AddComponent(yard.objects, ball, MeshFilter(mesh));
    AddComponent(yard.objects, ball, MeshRenderer({scenery.AddMaterial("iron", litShader, iron)}));
    StoredObject collider = SphereCollider();
    collider["m_Radius"] = kBallRadius;
    AddComponent(yard.objects, ball, std::move(collider));
    AddBody(yard.objects, ball, 400, true);
    StoredObject hinge = HingeJoint();
    // In the ball's own space. Thanks to the rotation above, this point falls on the hook; if only
    // one of the two changed, the joint would sit elsewhere.
    hinge["m_Anchor"] = {0, kChainLength, 0};
    const ObjectRef joint = AddComponent(yard.objects, ball, std::move(hinge));

    // A child of the ball, so it swings along. It has no collider here, and reaches from the
    // ball's middle to the hook.
    scenery.AddBox("chain", ball, {0, kChainLength / 2, 0}, {0.08F, kChainLength, 0.08F}, iron);
    scenery.AddBox("beam", {}, kHook, {9, 0.25F, 0.25F}, {0.4F, 0.3F, 0.2F});
    for (const float x : {-4.5F, 4.5F})
        scenery.AddBox("post", {}, {x, 3, kHook[2]}, {0.25F, 6, 0.25F}, {0.4F, 0.3F, 0.2F});
    return joint;
}

/// Adds a flag that blows in the wind, on top of a post. Returns its cloth.
ObjectRef AddFlag(Scenery& scenery, Scene& yard, ObjectRef litShader)
{
    constexpr int kColumns = 16, kRows = 10;
    constexpr float kCell = 0.1F, kFree = std::numeric_limits<float>::max();
    constexpr Float3 kPlace = {-4.5F, 6.3F, kFarAway - 1};
    MeshDescription flag{.name = "flag", .subMeshes = {{}}};
    StoredObject cloth = Cloth();
    for (int row = 0; row <= kRows; ++row)
        for (int column = 0; column <= kColumns; ++column)
        {
            flag.vertices.push_back({.position = {float(column) * kCell, float(row) * kCell, 0},
                                     .normal = {0, 0, -1},
                                     .texture = {float(column) / kColumns, float(row) / kRows}});
            // Coefficients go by the order of the vertices, so each vertex needs its own, also
            // those in the last row and column that start no quad.
            Field& coefficients = cloth["m_Coefficients"].Append();
            coefficients["maxDistance"] = column == 0 ? 0 : kFree; // the pole holds it
            coefficients["collisionSphereDistance"] = kFree;
            if (row == kRows || column == kColumns)
                continue;
            // With 17 vertices to a row, the first quad is 0, 17, 1 and 1, 17, 18. This order
            // makes the triangles face -z, as the normals do.
            const int first = row * (kColumns + 1) + column, above = first + kColumns + 1;
            for (const int corner : {first, above, first + 1, first + 1, above, above + 1})
                flag.subMeshes[0].push_back(uint16_t(corner));
        }
    // A steady push, mostly along +x and so away from the pole; its upward part works against
    // gravity. The random one comes on top.
    cloth["m_ExternalAcceleration"] = {14, 7, 3};
    cloth["m_RandomAcceleration"] = {8, 6, 10};
    cloth["m_Damping"] = 0.2F;

    const ObjectRef mesh = yard.AddAsset(Mesh(flag));
    const ObjectRef linen = yard.AddAsset(Material({.name = "linen",
                                                    .shader = litShader,
                                                    .floats = {{"_Cull", 0}},
                                                    .colors = {{"_Color", {0.85F, 0.75F, 0.35F, 1}}}}));
    const GameObjectRef place = AddGameObject(yard.objects, "a flag", {.position = kPlace});
    StoredObject renderer = SkinnedMeshRenderer(mesh, {linen});
    renderer["m_UpdateWhenOffscreen"] = true;
    AddComponent(yard.objects, place, std::move(renderer));
    scenery.AddBox("pole", place, {0, 0.4F, 0}, {0.08F, 1.3F, 0.08F}, {0.4F, 0.3F, 0.2F});
    // The cloth moves the mesh of the skinned renderer on the same game object, which is why both
    // are put on this one.
    return AddBehaviour(yard.objects, place, std::move(cloth));
}

/// Goes down towards +z.
MeshDescription MakeRampMesh()
{
    // Width and length are halves, measured from the middle, but the height is whole: the ramp is
    // 3 wide, 6 long and 1.5 high.
    constexpr float kWidth = 1.5F, kHeight = 1.5F, kLength = 3;
    const Float3 top[] = {{-kWidth, kHeight, -kLength}, {kWidth, kHeight, -kLength}};
    const Float3 back[] = {{-kWidth, 0, -kLength}, {kWidth, 0, -kLength}};
    const Float3 end[] = {{-kWidth, 0, kLength}, {kWidth, 0, kLength}};
    // Length for each unit of height: 6 / 1.5 = 4. The normal of the slope is therefore (0, 4, 1),
    // divided by its length, the root of 17.
    constexpr float kSlope = 2 * kLength / kHeight;
    const float size = std::sqrt(kSlope * kSlope + 1);
    MeshDescription ramp{.name = "ramp", .subMeshes = {{}}};
    // Faces share no vertices, so that each keeps its flat normal and the edges stay sharp. The
    // corners have to go around a convex face.
    const auto addFace = [&](const Float3& normal, std::initializer_list<Float3> corners)
    {
        const auto first = uint16_t(ramp.vertices.size());
        for (const Float3& corner : corners)
            ramp.vertices.push_back({.position = corner, .normal = normal});
        // A fan around the first corner: four corners give 0, 1, 2 and 0, 2, 3. The plus turns i
        // into an int, as a braced list needs elements of one type.
        for (uint16_t i = 2; i < corners.size(); ++i)
            for (const int corner : {0, i - 1, +i})
                ramp.subMeshes[0].push_back(uint16_t(first + corner));
    };
    addFace({0, kSlope / size, 1 / size}, {top[0], end[0], end[1], top[1]});
    addFace({0, 0, -1}, {back[0], top[0], top[1], back[1]});
    addFace({-1, 0, 0}, {back[0], end[0], top[0]});
    addFace({1, 0, 0}, {back[1], top[1], end[1]});
    return ramp;
}

/// Adds a cart that waits on a ramp, beside the wall. Returns its body.
ObjectRef AddCart(Scenery& scenery, Scene& yard, ObjectRef litShader)
{
    // The wall ends at x = 5.2 and the ramp begins at 6, so the cart's way leads past the wall,
    // not into it.
    constexpr float kLane = 7.5F, kRampStart = kFarAway - 9;
    const ObjectRef mesh = yard.AddAsset(Mesh(MakeRampMesh()));
    const GameObjectRef ramp = AddGameObject(yard.objects, "a ramp", {.position = {kLane, 0, kRampStart}});
    AddComponent(yard.objects, ramp, MeshFilter(mesh));
    AddComponent(yard.objects, ramp, MeshRenderer({scenery.AddMaterial("planks", litShader, {0.5F, 0.4F, 0.25F})}));
    AddComponent(yard.objects, ramp, MeshCollider(mesh));

    // The slope is 1 high below the cart's middle, so the cart hangs above it, level, while it is
    // held.
    const GameObjectRef cart =
        AddGameObject(yard.objects, "a cart", {.position = {kLane, 2, kRampStart - 1}}); // over the ramp
    StoredObject box = BoxCollider();
    box["m_Size"] = {1.2F, 0.4F, 2};
    AddComponent(yard.objects, cart, std::move(box));
    scenery.AddBox("load", cart, {0, 0.1F, 0}, {1.2F, 0.6F, 2}, {0.25F, 0.4F, 0.55F});
    // The wheels have no bodies of their own. As children of the cart, they carry the cart's.
    for (const float x : {-0.7F, 0.7F})
        for (const float z : {-0.8F, 0.8F})
        {
            const GameObjectRef place = AddGameObject(yard.objects, "a wheel", {.parent = cart, .position = {x, 0, z}});
            StoredObject wheel = WheelCollider();
            wheel["m_Radius"] = 0.35F;
            AddComponent(yard.objects, place, std::move(wheel));
            scenery.AddBox("tyre", place, {0, -0.15F, 0}, {0.15F, 0.6F, 0.6F}, {0.1F, 0.1F, 0.1F});
        }
    return AddBody(yard.objects, cart, 1500, true);
}
} // namespace

// The shader is shared by all that is drawn here. Ground first: its top lies at y = 0, on which
// the other heights are based.
void AddYard(DataFolder& data, ObjectRef litShader)
{
    const ObjectRef script = data.AddScript("Yard", "Lanterns");
    Scene& yard = data.AddScene("Assets/Yard.quarn");
    Scenery scenery(yard, litShader);
    const GameObjectRef ground = scenery.AddBox("ground", {}, {0, -0.5F, kFarAway}, {40, 1, 40}, {0.42F, 0.44F, 0.36F});
    AddComponent(yard.objects, ground, BoxCollider());

    // As a trigger, the bed notices what enters but stops nothing. It starts at z = kFarAway +
    // 1.5, clear of the standing wall, and is wide enough to lie across the cart's lane.
    const GameObjectRef garden = AddGameObject(yard.objects, "a garden", {.position = {0, 0.5F, kFarAway + 4}});
    StoredObject bed = BoxCollider();
    bed["m_Size"] = {20, 1, 5};
    bed["m_IsTrigger"] = true;
    AddComponent(yard.objects, garden, std::move(bed));
    const GameObjectRef wall = AddWall(scenery, yard.objects);
    const ObjectRef ball = AddBall(scenery, yard, litShader);
    const ObjectRef cart = AddCart(scenery, yard, litShader);
    const ObjectRef flag = AddFlag(scenery, yard, litShader);
    // Each type named here must be that of the object its helper returned. Of the wall, the script
    // gets the transform, which has the stones as children.
    AddScriptComponent(yard.objects, garden, script,
                       {Reference("wall", "Transform", wall.transform), Reference("ball", "HingeJoint", ball),
                        Reference("cart", "Rigidbody", cart), Reference("flag", "Cloth", flag)});
    // The post's top is at 2 + 4 / 2 = 4, and the lamp hangs a little above and beside it.
    scenery.AddBox("post", {}, {-6, 2, kFarAway - 4}, {0.12F, 4, 0.12F}, {0.2F, 0.25F, 0.2F});
    scenery.AddLamp({}, {-5.8F, 4.3F, kFarAway - 4}, {1, 0.8F, 0.45F}, 2);
    scenery.AddCamera({-7, 4.5F, kFarAway - 10}, {12, 32, 0})["m_Depth"] = 1.0F; // over the street
}
