/*
 * Describes the engine's 3D physics components, material and manager as StoredObject values, with
 * their fields in stored order and at starting values. Colliders and joints pass their own fields
 * to Collider() or Joint(), which add what the family shares: Collider() in front, Joint() both in
 * front and behind. Components whose layout fits neither builder list their fields in full. As the
 * format stores values by position, moving a field or an Align() changes how the data after it is
 * read. No state is kept between calls, and the caller may still change the returned object.
 */
#include "GameData/PhysicsComponents.h"

#include "GameData/EngineValues.h"

#include <limits>

namespace GameData
{

namespace
{
// An empty layer mask inside a BitField struct. It takes no starting value, because every mask in
// these components starts at 0; a caller who wants layers sets m_Bits.
Field LayerBits(std::string name)
{
    return Struct(std::move(name), "BitField", {UInt("m_Bits", 0, 0x400001)}, 0x800000).Version(2);
}

// Puts seven common fields before `fields`. The version has no default, since it differs between
// colliders. The bools fall into two groups with an Align() each: m_IsTrigger and
// m_ProvidesContacts take two bytes plus two of padding, then m_Enabled takes one plus three.
// TerrainCollider() removes one of these fields by name, so check it when renaming any.
StoredObject Collider(int32_t classID, std::string className, uint16_t version, const std::vector<Field>& fields)
{
    StoredObject collider = {.classID = classID,
                             .className = std::move(className),
                             .fields = {Reference("m_Material", "PhysicMaterial", {}), LayerBits("m_IncludeLayers"),
                                        LayerBits("m_ExcludeLayers"), Int("m_LayerOverridePriority", 0, 0x800000),
                                        Bool("m_IsTrigger", false), Bool("m_ProvidesContacts", false, 0x800000).Align(),
                                        Bool("m_Enabled", true, 0x101).Align()},
                             .version = version};
    // Copies the fields, as the caller's list is const.
    collider.fields.insert(collider.fields.end(), fields.begin(), fields.end());
    return collider;
}
} // namespace

// m_CenterOfMass and m_InertiaTensor are only stand-by values while m_ImplicitCom and
// m_ImplicitTensor are true, because the engine then works them out from the colliders. Clear the
// matching switch along with setting one. m_Interpolate is a single byte here, so it joins the
// four bools before it: five bytes, padded to eight. The rotation {0, 0, 0, 1} is the identity,
// with w last.
StoredObject Rigidbody()
{
    return {.classID = 54,
            .className = "Rigidbody",
            .fields = {Float("m_Mass", 1), Float("m_Drag", 0), Float("m_AngularDrag", 0.05F),
                       Vector3("m_CenterOfMass", {0, 0, 0}, 0x200000), Vector3("m_InertiaTensor", {1, 1, 1}, 0x200000),
                       Quaternion("m_InertiaRotation", {0, 0, 0, 1}), LayerBits("m_IncludeLayers"),
                       LayerBits("m_ExcludeLayers"), Bool("m_ImplicitCom", true, 0x800000),
                       Bool("m_ImplicitTensor", true, 0x800000), Bool("m_UseGravity", true),
                       Bool("m_IsKinematic", false), UInt8("m_Interpolate", 0).Align(),
                       Int("m_Constraints", 0, 0xC00001), Int("m_CollisionDetection", 0, 0x800000)},
            .version = 4};
}

StoredObject BoxCollider()
{
    // The size holds full lengths, so the cube reaches 0.5 from its centre on each axis. Size
    // comes before centre in the layout.
    return Collider(65, "BoxCollider", 3, {Vector3("m_Size", {1, 1, 1}), Vector3("m_Center", {0, 0, 0})});
}

StoredObject SphereCollider()
{
    // A radius of 0.5 gives a sphere one unit across, which fits inside the default box.
    return Collider(135, "SphereCollider", 3, {Float("m_Radius", 0.5F), Vector3("m_Center", {0, 0, 0})});
}

StoredObject CapsuleCollider()
{
    // The height includes both round ends. With a radius of 0.5 and a height of 1 nothing is left
    // between them, so the new capsule is a sphere; a height of 2 gives a straight part one unit
    // long.
    return Collider(136, "CapsuleCollider", 2,
                    {Float("m_Radius", 0.5F), Float("m_Height", 1), Int("m_Direction", 1, 0x800000),
                     Vector3("m_Center", {0, 0, 0})});
}

StoredObject MeshCollider(ObjectRef mesh)
{
    // The cooking options are a bit set: 30 is 2 + 4 + 8 + 16. Change single bits rather than
    // replacing the number. `mesh` is stored as passed in, so the object refers to the mesh and
    // does not contain it.
    return Collider(
        64, "MeshCollider", 5,
        {Bool("m_Convex", false).Align(), Int("m_CookingOptions", 30).Align(), Reference("m_Mesh", "Mesh", mesh)});
}

StoredObject TerrainCollider(ObjectRef data)
{
    // Made as an ordinary collider first, so that it follows any change to the common fields.
    StoredObject collider =
        Collider(154, "TerrainCollider", 2,
                 {Reference("m_TerrainData", "TerrainData", data), Bool("m_EnableTreeColliders", true)});
    // Terrain has no trigger switch in its layout, so the common one is taken out again. The next
    // bool, m_ProvidesContacts, carries the Align() and stays, so the padding still comes out
    // right: one byte plus three. The match is by name and an unmatched name is silently ignored,
    // so a renamed field would stay in and shift the rest.
    std::erase_if(collider.fields, [](const Field& field) { return field.name == "m_IsTrigger"; });
    return collider;
}

StoredObject CharacterController()
{
    // The engine treats the controller as a collider, hence the common fields. Its height includes
    // the round ends, so a height of 2 and a radius of 0.3 leave a straight part of 1.4. The slope
    // limit is in degrees.
    return Collider(143, "CharacterController", 3,
                    {Float("m_Height", 2), Float("m_Radius", 0.3F), Float("m_SlopeLimit", 45),
                     Float("m_StepOffset", 0.3F), Float("m_SkinWidth", 0.08F), Float("m_MinMoveDistance", 0.001F),
                     Vector3("m_Center", {0, 0, 0})});
}

// Doesn't go through Collider(), because its layout has no material or trigger and puts the layer
// fields near the end instead of at the start.
StoredObject WheelCollider()
{
    // Builds one tyre curve. The peak value and the stiffness are 1 for both directions, so only
    // the other three numbers are passed. Forward grip peaks at a slip of 0.4 and falls to 0.5 at
    // a slip of 0.8; sideways grip peaks earlier, at 0.2, and falls to 0.75 at 0.5.
    const auto friction = [](std::string name, float extremumSlip, float asymptoteSlip, float asymptoteValue)
    {
        return Struct(std::move(name), "WheelFrictionCurve",
                      {Float("m_ExtremumSlip", extremumSlip), Float("m_ExtremumValue", 1),
                       Float("m_AsymptoteSlip", asymptoteSlip), Float("m_AsymptoteValue", asymptoteValue),
                       Float("m_Stiffness", 1)});
    };
    // m_Enabled and m_ProvidesContacts are neighbours here, in the opposite order from Collider(),
    // and share one Align().
    return {.classID = 146,
            .className = "WheelCollider",
            .fields = {Vector3("m_Center", {0, 0, 0}), Float("m_Radius", 0.5F),
                       Struct("m_SuspensionSpring", "JointSpring",
                              {Float("spring", 35000), Float("damper", 4500), Float("targetPosition", 0.5F)}),
                       Float("m_SuspensionDistance", 0.3F), Float("m_ForceAppPointDistance", 0), Float("m_Mass", 20),
                       Float("m_WheelDampingRate", 0.25F), friction("m_ForwardFriction", 0.4F, 0.8F, 0.5F),
                       friction("m_SidewaysFriction", 0.2F, 0.5F, 0.75F), LayerBits("m_IncludeLayers"),
                       LayerBits("m_ExcludeLayers"), Int("m_LayerOverridePriority", 0, 0x800000),
                       Bool("m_Enabled", true, 0x101), Bool("m_ProvidesContacts", false, 0x800000).Align()},
            .version = 2};
}

namespace
{
// Says which of the optional leading fields Joint() writes. The values are compared only for
// equality, so a new one has to be added to the conditions there.
enum JointFields
{
    // Just the two references to the connected body, as for the fixed joint.
    kConnections,
    // Also both anchors and the switch that places the second one, as for the spring joint.
    kAnchors,
    // Also m_Axis, for joints that turn about or are measured from an axis.
    kAnchorsAndAxis
};

// Builds a joint in four parts: the connected bodies, the optional anchors and axis, the joint's
// own `fields`, and the break and mass settings. A fixed joint therefore has 2 + 6 = 8 fields, and
// a spring joint 2 + 3 + 5 + 6 = 16.
StoredObject Joint(int32_t classID, std::string className, uint16_t version, JointFields shared,
                   const std::vector<Field>& fields)
{
    StoredObject joint = {.classID = classID,
                          .className = std::move(className),
                          .fields = {Reference("m_ConnectedBody", "Rigidbody", {}),
                                     Reference("m_ConnectedArticulationBody", "ArticulationBody", {})},
                          .version = version};
    std::vector<Field>& all = joint.fields;
    // The anchor fields are split over two conditions, because m_Axis has its place between
    // m_Anchor and the switch for the connected anchor.
    if (shared != kConnections)
        all.push_back(Vector3("m_Anchor", {0, 0, 0}));
    if (shared == kAnchorsAndAxis)
        all.push_back(Vector3("m_Axis", {1, 0, 0}));
    if (shared != kConnections)
    {
        // While this is true the engine computes the connected anchor, so turn it off before
        // relying on a value in m_ConnectedAnchor.
        all.push_back(Bool("m_AutoConfigureConnectedAnchor", true).Align());
        all.push_back(Vector3("m_ConnectedAnchor", {0, 0, 0}, 0x800000));
    }
    // The joint's own fields must go in before the shared tail is added.
    all.insert(all.end(), fields.begin(), fields.end());
    // An infinite threshold means that no finite force or torque breaks the joint.
    constexpr float kEndless = std::numeric_limits<float>::infinity();
    // The temporary vector lives until the loop ends, and its elements aren't const, so each field
    // can be moved out of it. The first bool needs no Align(), because the next one follows
    // directly and ends the pair.
    for (Field& field :
         std::vector<Field>{Float("m_BreakForce", kEndless), Float("m_BreakTorque", kEndless),
                            Bool("m_EnableCollision", false), Bool("m_EnablePreprocessing", true).Align(),
                            Float("m_MassScale", 1, 0x800000), Float("m_ConnectedMassScale", 1, 0x800000)})
        all.push_back(std::move(field));
    return joint;
}

// One limit without bounce. The unit depends on where it is used: an angle in degrees for the
// twist and swing limits, a distance for m_LinearLimit.
Field Limit(std::string name, float limit = 0)
{
    return Struct(std::move(name), "SoftJointLimit",
                  {Float("limit", limit), Float("bounciness", 0), Float("contactDistance", 0)});
}

// A spring of 0 makes the limit hard instead of soft.
Field LimitSpring(std::string name)
{
    return Struct(std::move(name), "SoftJointLimitSpring", {Float("spring", 0), Float("damper", 0)});
}

// With spring and damper at 0 the drive applies no force, however large its maximum. That maximum
// is the largest finite float and not infinity as for the break force. The version is that of the
// JointDrive struct.
Field Drive(std::string name)
{
    return Struct(std::move(name), "JointDrive",
                  {Float("positionSpring", 0), Float("positionDamper", 0),
                   Float("maximumForce", std::numeric_limits<float>::max()), Int("useAcceleration", 0, 0x800100)})
        .Version(4);
}
} // namespace

StoredObject HingeJoint()
{
    // Spring, motor and limits each consist of a switch and a struct that is stored even while the
    // switch is off. The limits have three switches in a row, so only the last is aligned. Both
    // min and max are 0, so set a range when turning on m_UseLimits, or the hinge has no room to
    // turn.
    return Joint(
        59, "HingeJoint", 2, kAnchorsAndAxis,
        {Bool("m_UseSpring", false).Align(),
         Struct("m_Spring", "JointSpring", {Float("spring", 0), Float("damper", 0), Float("targetPosition", 0)}),
         Bool("m_UseMotor", false).Align(),
         Struct("m_Motor", "JointMotor", {Float("targetVelocity", 0), Float("force", 0), Int("freeSpin", 0, 0x800100)}),
         Bool("m_UseLimits", false), Bool("m_ExtendedLimits", false, 0x800000),
         Bool("m_UseAcceleration", false).Align(),
         Struct("m_Limits", "JointLimits",
                {Float("min", 0), Float("max", 0), Float("bounciness", 0), Float("bounceMinVelocity", 0.2F),
                 Float("contactDistance", 0)})});
}

StoredObject SpringJoint()
{
    // Minimum and maximum distance are both 0, so the spring has no slack range beyond its
    // tolerance of 0.025.
    return Joint(145, "SpringJoint", 2, kAnchors,
                 {Float("m_Spring", 10), Float("m_Damper", 0.2F), Float("m_MinDistance", 0), Float("m_MaxDistance", 0),
                  Float("m_Tolerance", 0.025F)});
}

StoredObject FixedJoint()
{
    // The only joint without anchors or fields of its own: it consists entirely of what Joint()
    // adds.
    return Joint(138, "FixedJoint", 1, kConnections, {});
}

StoredObject CharacterJoint()
{
    // The swing axis {0, 1, 0} is at a right angle to the {1, 0, 0} that Joint() writes to m_Axis;
    // keep the two from becoming parallel. The twist may go from -20 to 70 degrees, a span of 90,
    // while each swing limit is one angle of 40 that holds to both sides.
    return Joint(144, "CharacterJoint", 2, kAnchorsAndAxis,
                 {Vector3("m_SwingAxis", {0, 1, 0}), LimitSpring("m_TwistLimitSpring"), Limit("m_LowTwistLimit", -20),
                  Limit("m_HighTwistLimit", 70), LimitSpring("m_SwingLimitSpring"), Limit("m_Swing1Limit", 40),
                  Limit("m_Swing2Limit", 40), Bool("m_EnableProjection", false).Align(),
                  Float("m_ProjectionDistance", 0.1F), Float("m_ProjectionAngle", 180)});
}

StoredObject ConfigurableJoint()
{
    // All six motions, three linear and three angular, start in the same mode. The limits below
    // matter only for motions that are switched to a limited mode.
    const auto motion = [](std::string name) { return Int(std::move(name), 2, 0x800000); };
    // Angular X has separate low and high limits, while Y and Z have one symmetric limit each.
    // m_RotationDriveMode decides whether rotation is driven by m_AngularXDrive and
    // m_AngularYZDrive or by m_SlerpDrive, so setting a drive that the mode doesn't choose has no
    // effect. The secondary axis is at a right angle to the default m_Axis.
    return Joint(153, "ConfigurableJoint", 3, kAnchorsAndAxis,
                 {Vector3("m_SecondaryAxis", {0, 1, 0}),
                  motion("m_XMotion"),
                  motion("m_YMotion"),
                  motion("m_ZMotion"),
                  motion("m_AngularXMotion"),
                  motion("m_AngularYMotion"),
                  motion("m_AngularZMotion"),
                  LimitSpring("m_LinearLimitSpring"),
                  Limit("m_LinearLimit"),
                  LimitSpring("m_AngularXLimitSpring"),
                  Limit("m_LowAngularXLimit"),
                  Limit("m_HighAngularXLimit"),
                  LimitSpring("m_AngularYZLimitSpring"),
                  Limit("m_AngularYLimit"),
                  Limit("m_AngularZLimit"),
                  Vector3("m_TargetPosition", {0, 0, 0}),
                  Vector3("m_TargetVelocity", {0, 0, 0}),
                  Drive("m_XDrive"),
                  Drive("m_YDrive"),
                  Drive("m_ZDrive"),
                  Quaternion("m_TargetRotation", {0, 0, 0, 1}),
                  Vector3("m_TargetAngularVelocity", {0, 0, 0}),
                  Int("m_RotationDriveMode", 0, 0x800000),
                  Drive("m_AngularXDrive"),
                  Drive("m_AngularYZDrive"),
                  Drive("m_SlerpDrive"),
                  Int("m_ProjectionMode", 0, 0x800000),
                  Float("m_ProjectionDistance", 0.1F),
                  Float("m_ProjectionAngle", 180),
                  Bool("m_ConfiguredInWorldSpace", false),
                  Bool("m_SwapBodies", false).Align()});
}

StoredObject ConstantForce()
{
    // The first force and torque are in world space, and the relative pair turns with the body.
    // All are zero, so the component does nothing until one is set.
    return {.classID = 75,
            .className = "ConstantForce",
            .fields = {Vector3("m_Force", {0, 0, 0}), Vector3("m_RelativeForce", {0, 0, 0}),
                       Vector3("m_Torque", {0, 0, 0}), Vector3("m_RelativeTorque", {0, 0, 0})}};
}

StoredObject ArticulationBody()
{
    // A quarter turn about Z, as x, y, z, w: the sine and cosine of half of 90 degrees are both
    // about 0.7071. It takes the X axis {1, 0, 0} to {0, 1, 0}. Both anchors use it, so they start
    // out aligned with each other.
    constexpr std::array<float, 4> kFromXToY = {0, 0, 0.70710677F, 0.70710677F};
    // Not the same struct as in Drive(): here the limits and the target are part of each drive.
    // Stiffness and damping are 0, so it applies no force at first, and the limits of 0 to 0 need
    // a range before a limited motion can move.
    const auto drive = [](std::string name)
    {
        return Struct(std::move(name), "ArticulationDrive",
                      {Float("lowerLimit", 0), Float("upperLimit", 0), Float("stiffness", 0), Float("damping", 0),
                       Float("forceLimit", std::numeric_limits<float>::max()), Float("target", 0),
                       Float("targetVelocity", 0), Int("driveType", 0)});
    };
    // The four bools before the last field fill four bytes exactly, so their Align() adds no
    // padding now but is needed as soon as their number changes. As with Rigidbody(), the centre
    // of mass and the inertia tensor are replaced while their implicit switches are on.
    return {.classID = 171741748,
            .className = "ArticulationBody",
            .fields = {Float("m_Mass", 1, 0x800000),
                       Vector3("m_ParentAnchorPosition", {0, 0, 0}),
                       Quaternion("m_ParentAnchorRotation", kFromXToY),
                       Vector3("m_AnchorPosition", {0, 0, 0}),
                       Quaternion("m_AnchorRotation", kFromXToY),
                       Bool("m_MatchAnchors", true, 0x800000).Align(),
                       Int("m_ArticulationJointType", 0),
                       Int("m_LinearX", 2),
                       Int("m_LinearY", 2),
                       Int("m_LinearZ", 2),
                       Int("m_SwingY", 2),
                       Int("m_SwingZ", 2),
                       Int("m_Twist", 2),
                       drive("m_XDrive"),
                       drive("m_YDrive"),
                       drive("m_ZDrive"),
                       Float("m_LinearDamping", 0.05F),
                       Float("m_AngularDamping", 0.05F),
                       Float("m_JointFriction", 0.05F),
                       Vector3("m_CenterOfMass", {0, 0, 0}),
                       Vector3("m_InertiaTensor", {1, 1, 1}),
                       Quaternion("m_InertiaRotation", {0, 0, 0, 1}),
                       LayerBits("m_IncludeLayers"),
                       LayerBits("m_ExcludeLayers"),
                       Bool("m_ImplicitCom", true, 0x800000),
                       Bool("m_ImplicitTensor", true, 0x800000),
                       Bool("m_Immovable", false, 0x800000),
                       Bool("m_UseGravity", true, 0x800000).Align(),
                       Int("m_CollisionDetectionMode", 0, 0x800000)},
            .version = 5};
}

StoredObject Cloth()
{
    // Starting from 1.0F matters: 1 / 3 in integers would be 0.
    constexpr float kThird = 1.0F / 3, kSixth = 1.0F / 6;
    // Turns a pair into the two named fields of one vertex: the first number is how far it may
    // move, the second its distance to the collision sphere.
    const auto coefficient = [](std::array<float, 2> value)
    {
        return Struct("data", "ClothConstrainCoefficients",
                      {Float("maxDistance", value[0]), Float("collisionSphereDistance", value[1])});
    };
    // The list starts empty, so the int carries no data and only gives Vector() an element type to
    // work with.
    const auto pair = [](int)
    {
        return Struct("data", "ClothSphereColliderPair",
                      {Reference("first", "SphereCollider", {}), Reference("second", "SphereCollider", {})});
    };
    // Serves both index lists, which have the same kind of element.
    const auto index = [](uint32_t value) { return UInt("data", value); };
    // Three weights for the corners of a triangle, stored as one vector.
    const auto weights = [](const std::array<float, 3>& value) { return Vector3("data", value); };
    // The lists start empty except for the virtual particle weights. Each row of those has to add
    // up to 1 to stay within its triangle: 1/3 + 1/3 + 1/3, 2/3 + 1/6 + 1/6, and 0.5 + 0.5 + 0,
    // which lies on an edge. Every list is aligned at its end, so the field after it starts on a
    // multiple of four whatever its length.
    return {.classID = 183,
            .className = "Cloth",
            .fields = {Float("m_StretchingStiffness", 1),
                       Float("m_BendingStiffness", 0),
                       Bool("m_UseTethers", true),
                       Bool("m_UseGravity", true).Align(),
                       Float("m_Damping", 0),
                       Vector3("m_ExternalAcceleration", {0, 0, 0}),
                       Vector3("m_RandomAcceleration", {0, 0, 0}),
                       Float("m_WorldVelocityScale", 0.5F),
                       Float("m_WorldAccelerationScale", 1),
                       Float("m_Friction", 0.5F),
                       Float("m_CollisionMassScale", 0),
                       Bool("m_UseContinuousCollision", true),
                       Bool("m_UseVirtualParticles", true, 0x800000).Align(),
                       Float("m_SolverFrequency", 120, 0x800000),
                       Float("m_SleepThreshold", 0.1F),
                       Vector("m_Coefficients", std::vector<std::array<float, 2>>(), coefficient, 1).Align(),
                       References("m_CapsuleColliders", "CapsuleCollider", {}).Align(),
                       Vector("m_SphereColliders", std::vector<int>(), pair).Align(),
                       Float("m_SelfCollisionDistance", 0, 0x800000),
                       Float("m_SelfCollisionStiffness", 0.2F, 0x800000),
                       Vector("m_SelfAndInterCollisionIndices", std::vector<uint32_t>(), index).Align(),
                       Vector("m_VirtualParticleWeights",
                              std::vector<std::array<float, 3>>{
                                  {kThird, kThird, kThird}, {2 * kThird, kSixth, kSixth}, {0.5F, 0.5F, 0}},
                              weights)
                           .Align(),
                       Vector("m_VirtualParticleIndices", std::vector<uint32_t>(), index).Align()}};
}

StoredObject PhysicMaterial(std::string name)
{
    // Unlike the 2D material it has two frictions, for moving and for resting contact. They start
    // equal, so change both for an evenly slippery surface.
    return {.classID = 134,
            .className = "PhysicMaterial",
            .fields = {String("m_Name", std::move(name), 0x80001), Float("dynamicFriction", 0.6F),
                       Float("staticFriction", 0.6F), Float("bounciness", 0), Int("frictionCombine", 0),
                       Int("bounceCombine", 0)}};
}

StoredObject DefaultPhysicsManager()
{
    // One row of the 32 by 32 layer matrix, with a bit for each other layer. New rows are ~0U, so
    // every layer collides with every other. The matrix is symmetric: to part layers 0 and 8,
    // clear bit 8 of row 0 and bit 0 of row 8.
    const auto row = [](uint32_t layers) { return UInt("data", layers); };
    // The manager has the fixed path ID 10, apart from its class ID, 55. Cloth has its own gravity
    // field with the same starting value, so a change to m_Gravity must be repeated in
    // m_ClothGravity if cloth is to follow. The bools stand in runs of three, four and three, each
    // ended by an Align() on its last member; keep it there when adding to a run.
    return {.classID = 55,
            .className = "PhysicsManager",
            .fields = {Vector3("m_Gravity", {0, -9.81F, 0}),
                       Reference("m_DefaultMaterial", "PhysicMaterial", {}),
                       Float("m_BounceThreshold", 2),
                       Float("m_DefaultMaxDepenetrationVelocity", 10),
                       Float("m_SleepThreshold", 0.005F),
                       Float("m_DefaultContactOffset", 0.01F),
                       Int("m_DefaultSolverIterations", 6),
                       Int("m_DefaultSolverVelocityIterations", 1),
                       Bool("m_QueriesHitBackfaces", false),
                       Bool("m_QueriesHitTriggers", true),
                       Bool("m_EnableAdaptiveForce", false).Align(),
                       Float("m_ClothInterCollisionDistance", 0.1F),
                       Float("m_ClothInterCollisionStiffness", 0.2F),
                       Int("m_ContactsGeneration", 1).Align(),
                       Vector("m_LayerCollisionMatrix", std::vector<uint32_t>(32, ~0U), row).Align(),
                       Int("m_SimulationMode", 0).Align(),
                       Bool("m_AutoSyncTransforms", false),
                       Bool("m_ReuseCollisionCallbacks", false),
                       Bool("m_InvokeCollisionCallbacks", true),
                       Bool("m_ClothInterCollisionSettingsToggle", false, 0x800000).Align(),
                       Vector3("m_ClothGravity", {0, -9.81F, 0}),
                       Int("m_ContactPairsMode", 0),
                       Int("m_BroadphaseType", 0),
                       Bounds("m_WorldBounds", {0, 0, 0}, {250, 250, 250}),
                       Int("m_WorldSubdivisions", 8),
                       Int("m_FrictionType", 0),
                       Bool("m_EnableEnhancedDeterminism", false),
                       Bool("m_EnableUnifiedHeightmaps", true),
                       Bool("m_ImprovedPatchFriction", false).Align(),
                       Int("m_SolverType", 0).Align(),
                       Float("m_DefaultMaxAngularSpeed", 50)},
            .version = 14,
            .pathID = 10};
}

} // namespace GameData
