/*
 * Describes the engine's 2D physics components, material and settings as StoredObject values, each
 * with a class ID, a class name and an ordered list of fields at their starting values. Most
 * public functions pass only their own fields to a shared builder, which writes the common fields
 * first and joins the rest behind them through Append(). The engine's format stores values by
 * position, so the order of the fields and the places of Align() are part of the layout and must
 * stay as they are. Nothing is shared between calls: each returns a fresh object that the caller
 * may change by field name before adding it to a file.
 */
#include "GameData/Physics2DComponents.h"

#include <iterator>

namespace GameData
{

namespace
{
// Flags for a field's metadata. Each is a separate bit, so they combine with |: kHidden | kSetting
// gives 0x800001.
constexpr uint32_t kHidden = 0x1, kSetting = 0x800000, kVector = 0x200000;
// The compiler's built-in float infinity. As a break force or torque it is a threshold that no
// finite load can exceed, so a new joint holds until the caller sets a limit.
constexpr float kInfinity = __builtin_inff();

// Wraps a 32-bit mask with one bit per layer: 0 selects no layer and ~0U selects all 32.
// `metaFlags` goes to the outer struct only, while the inner m_Bits has its own fixed flags. The
// version belongs to the BitField struct, not to the component that holds it.
Field LayerBits(std::string name, uint32_t layers, uint32_t metaFlags = kSetting)
{
    return Struct(std::move(name), "BitField", {UInt("m_Bits", layers, 0x400001)}, metaFlags).Version(2);
}

// Adds kVector itself, so callers pass only the extra flags: with kSetting the field ends up with
// 0xA00000, and with nothing it has 0x200000.
Field Point(std::string name, std::array<float, 2> value, uint32_t metaFlags = 0)
{
    return Vector2(std::move(name), value, metaFlags | kVector);
}

// Elements of a stored list are all named "data", so the name given here is that of the list and
// not of its points.
Field Points(std::string name, const std::vector<std::array<float, 2>>& points)
{
    return Vector(std::move(name), points, [](const std::array<float, 2>& point) { return Point("data", point); });
}

// A list of lists of points. Points("data", {}) is the pattern for one path, and the last braces
// are the contents, so the list starts without paths but its element type is still described.
Field Paths(std::string name, uint32_t metaFlags = 0)
{
    return Struct(std::move(name), "Polygon2D", {Sequence("m_Paths", "vector", Points("data", {}), {})}, metaFlags);
}

// Joins a component's own fields behind the common ones. Both arguments are taken by value, so
// callers should move in what they no longer need.
StoredObject Append(StoredObject object, std::vector<Field> fields)
{
    // The move iterators move each field over instead of copying its whole tree. That is fine
    // because `fields` is this function's own vector and ends with the call.
    object.fields.insert(object.fields.end(), std::make_move_iterator(fields.begin()),
                         std::make_move_iterator(fields.end()));
    return object;
}

// The part that the 2D colliders have in common, followed by `fields`. The include and exclude
// masks start empty, but the send, receive, capture and callback masks start with every layer. The
// three bools take one byte each, so Align() after the third adds one byte and m_Offset starts on
// a multiple of four. Keep Align() on the last bool if another is added to that run.
StoredObject Collider(int32_t classID, std::string className, std::vector<Field> fields, uint16_t version = 1)
{
    return Append(
        {.classID = classID,
         .className = std::move(className),
         .fields = {Float("m_Density", 1), Reference("m_Material", "PhysicsMaterial2D", {}),
                    LayerBits("m_IncludeLayers", 0), LayerBits("m_ExcludeLayers", 0),
                    Int("m_LayerOverridePriority", 0, kSetting), LayerBits("m_ForceSendLayers", ~0U),
                    LayerBits("m_ForceReceiveLayers", ~0U), LayerBits("m_ContactCaptureLayers", ~0U),
                    LayerBits("m_CallbackLayers", ~0U), Bool("m_IsTrigger", false), Bool("m_UsedByEffector", false),
                    Bool("m_UsedByComposite", false, kSetting).Align(), Point("m_Offset", {0, 0})},
         .version = version},
        std::move(fields));
}

// The block that the box and polygon colliders both begin with. Its flags, 0x800011, contain
// kSetting and kHidden plus 0x10. Vector4() gets kVector by hand here, since only Point() adds it.
Field Tiling()
{
    return Struct("m_SpriteTilingProperty", "SpriteTilingProperty",
                  {Vector4("border", {0, 0, 0, 0}, kVector), Point("pivot", {0, 0}), Point("oldSize", {0, 0}),
                   Point("newSize", {0, 0}), Float("adaptiveTilingThreshold", 0), Int("drawMode", 0),
                   Bool("adaptiveTiling", false).Align()},
                  0x800011);
}

// The fields that start every 2D joint here, all at version 4. `connectionFlags` affects just the
// first two fields, so that TargetJoint2D() can mark its collision switch and connected body as
// hidden while the break settings keep their own flags.
StoredObject Joint(int32_t classID, std::string className, std::vector<Field> fields, uint32_t connectionFlags = 0)
{
    return Append({.classID = classID,
                   .className = std::move(className),
                   .fields = {Bool("m_EnableCollision", false, connectionFlags).Align(),
                              Reference("m_ConnectedRigidBody", "Rigidbody2D", {}, connectionFlags),
                              Float("m_BreakForce", kInfinity, kHidden), Float("m_BreakTorque", kInfinity, kHidden),
                              Int("m_BreakAction", 3, kHidden | kSetting)},
                   .version = 4},
                  std::move(fields));
}

// Extends Joint() with the anchor fields, giving five joint fields, three anchor fields and then
// `fields`. `placesAnchor` becomes the starting value of m_AutoConfigureConnectedAnchor: true for
// the hinge, wheel, fixed and friction joints, false for the slider, distance and spring joints.
StoredObject AnchoredJoint(int32_t classID, std::string className, bool placesAnchor, std::vector<Field> fields)
{
    return Append(Joint(classID, std::move(className),
                        {Bool("m_AutoConfigureConnectedAnchor", placesAnchor).Align(), Point("m_Anchor", {0, 0}),
                         Point("m_ConnectedAnchor", {0, 0}, kSetting)}),
                  std::move(fields));
}

// Shared by the hinge, slider and wheel joints. It is stored even while m_UseMotor is false,
// because the layout has no optional fields.
Field Motor()
{
    return Struct("m_Motor", "JointMotor2D", {Float("m_MotorSpeed", 0), Float("m_MaximumMotorForce", 10000)});
}

// The common start of the effectors: a switch for the mask, then the mask with every layer set.
// The mask gets flags of 0 explicitly, because LayerBits() would otherwise mark it with kSetting.
// No version is passed, so the default of StoredObject applies.
StoredObject Effector(int32_t classID, std::string className, std::vector<Field> fields)
{
    return Append({.classID = classID,
                   .className = std::move(className),
                   .fields = {Bool("m_UseColliderMask", true).Align(), LayerBits("m_ColliderMask", ~0U, 0)}},
                  std::move(fields));
}
} // namespace

// Built directly, since it shares no leading fields with the colliders or joints. The three bools
// stand together and need one Align() before m_Mass. With m_UseAutoMass off, the mass is the
// stored 1 and does not come from the colliders' density.
StoredObject Rigidbody2D()
{
    return {.classID = 50,
            .className = "Rigidbody2D",
            .fields = {Int("m_BodyType", 0, kSetting), Bool("m_Simulated", true),
                       Bool("m_UseFullKinematicContacts", false), Bool("m_UseAutoMass", false).Align(),
                       Float("m_Mass", 1), Float("m_LinearDrag", 0), Float("m_AngularDrag", 0.05F),
                       Float("m_GravityScale", 1), Reference("m_Material", "PhysicsMaterial2D", {}),
                       LayerBits("m_IncludeLayers", 0), LayerBits("m_ExcludeLayers", 0), Int("m_Interpolate", 0),
                       Int("m_SleepingMode", 1), Int("m_CollisionDetection", 0), Int("m_Constraints", 0, 0xC00000)},
            .version = 4};
}

// --- Colliders ---

StoredObject CircleCollider2D()
{
    // Only this collider and the box use version 2; the others keep the builder's default of 1. A
    // radius of 0.5 makes the circle one unit wide, like the box.
    return Collider(58, "CircleCollider2D", {Float("m_Radius", 0.5F)}, 2);
}

StoredObject BoxCollider2D()
{
    // m_Size holds full lengths, so with the offset at zero {1, 1} reaches from -0.5 to 0.5 on
    // both axes.
    return Collider(
        61, "BoxCollider2D",
        {Tiling(), Bool("m_AutoTiling", false, kSetting).Align(), Point("m_Size", {1, 1}), Float("m_EdgeRadius", 0)},
        2);
}

StoredObject CapsuleCollider2D()
{
    // Width comes first: the capsule is half a unit wide and one unit high.
    return Collider(70, "CapsuleCollider2D", {Point("m_Size", {0.5F, 1}), Int("m_Direction", 0)});
}

StoredObject EdgeCollider2D()
{
    // Two points make one segment, one unit long and centred on the object. The adjacent points
    // are stored at the origin and have no effect until their switches are turned on.
    return Collider(68, "EdgeCollider2D",
                    {Float("m_EdgeRadius", 0), Points("m_Points", {{-0.5F, 0}, {0.5F, 0}}),
                     Point("m_AdjacentStartPoint", {0, 0}), Point("m_AdjacentEndPoint", {0, 0}),
                     Bool("m_UseAdjacentStartPoint", false), Bool("m_UseAdjacentEndPoint", false).Align()});
}

StoredObject PolygonCollider2D()
{
    // Despite its name, m_Points is a Polygon2D struct that holds m_Paths, so points go one level
    // deeper than in the edge collider. It starts without a path, which means no outline until the
    // caller adds one.
    return Collider(60, "PolygonCollider2D",
                    {Tiling(), Bool("m_AutoTiling", false, kSetting).Align(), Paths("m_Points"),
                     Bool("m_UseDelaunayMesh", false, kSetting).Align()});
}

StoredObject CompositeCollider2D()
{
    // The pattern for one path of a source collider. Its coordinates are 64-bit integers, unlike
    // the float points of m_CompositePaths.
    const Field path = Sequence("data", "vector", Struct("data", "IntPoint", {SInt64("X", 0), SInt64("Y", 0)}), {});
    // The pattern for one source: a reference to its collider and the list of that collider's
    // paths.
    const Field subCollider =
        Struct("data", "SubCollider",
               {Reference("m_Collider", "Collider2D", {}), Sequence("m_ColliderPaths", "vector", path, {})});
    // m_ColliderPaths holds the inputs and m_CompositePaths the merged outline. Both start empty,
    // so a new object has no shape of its own.
    return Collider(66, "CompositeCollider2D",
                    {Int("m_GeometryType", 0, kSetting), Int("m_GenerationType", 0, kSetting),
                     Float("m_EdgeRadius", 0, kSetting),
                     Sequence("m_ColliderPaths", "vector", subCollider, {}, kSetting),
                     Paths("m_CompositePaths", kSetting), Float("m_VertexDistance", 0.0005F, kSetting),
                     Float("m_OffsetDistance", 0.00005F, kSetting), Bool("m_UseDelaunayMesh", false, kSetting).Align(),
                     Reference("m_CompositeGameObject", "GameObject", {}, kSetting | kHidden)});
}

StoredObject CustomCollider2D()
{
    // Shapes hold no points themselves but name a range of the shared m_Vertices: a start index of
    // 4 and a count of 3 mean vertices 4, 5 and 6. The adjacency switches are ints here, not bools
    // as in the edge collider, so no Align() is needed.
    const Field shape = Struct("data", "PhysicsShape",
                               {Int("m_ShapeType", 0), Float("m_Radius", 0), Int("m_VertexStartIndex", 0),
                                Int("m_VertexCount", 0), Int("m_UseAdjacentStart", 0), Int("m_UseAdjacentEnd", 0),
                                Point("m_AdjacentStart", {0, 0}), Point("m_AdjacentEnd", {0, 0})});
    // The class ID is far beyond 16 bits, which is why the builders take an int32_t.
    return Collider(893571522, "CustomCollider2D",
                    {Struct("m_CustomShapes", "PhysicsShapeGroup2D",
                            {Sequence("m_Shapes", "vector", shape, {}), Points("m_Vertices", {})}, kSetting)});
}

StoredObject TilemapCollider2D()
{
    // It stores no shape, only how the shape is to be made from the tilemap.
    return Collider(19719996, "TilemapCollider2D",
                    {UInt("m_MaximumTileChangeCount", 1000, kSetting), Float("m_ExtrusionFactor", 0, kSetting),
                     Bool("m_UseDelaunayMesh", false, kSetting).Align()});
}

// --- Joints ---

StoredObject HingeJoint2D()
{
    // Each lone bool is aligned because a four-byte value follows it: one byte plus three of
    // padding. The limits of 0 to 359 degrees count only once m_UseLimits is set.
    return AnchoredJoint(
        233, "HingeJoint2D", true,
        {Bool("m_UseMotor", false).Align(), Motor(), Bool("m_UseLimits", false).Align(),
         Struct("m_AngleLimits", "JointAngleLimits2D", {Float("m_LowerAngle", 0), Float("m_UpperAngle", 359)})});
}

StoredObject SliderJoint2D()
{
    // Both translation limits are 0, so turning on m_UseLimits alone allows a range of no length.
    // Set the two limits along with it.
    return AnchoredJoint(234, "SliderJoint2D", false,
                         {Bool("m_AutoConfigureAngle", true).Align(), Float("m_Angle", 0),
                          Bool("m_UseMotor", false).Align(), Motor(), Bool("m_UseLimits", false).Align(),
                          Struct("m_TranslationLimits", "JointTranslationLimits2D",
                                 {Float("m_LowerTranslation", 0), Float("m_UpperTranslation", 0)})});
}

StoredObject WheelJoint2D()
{
    // Has a motor but no limits. The suspension angle is in degrees, so 90 points straight up.
    return AnchoredJoint(235, "WheelJoint2D", true,
                         {Struct("m_Suspension", "JointSuspension2D",
                                 {Float("m_DampingRatio", 0.7F), Float("m_Frequency", 2), Float("m_Angle", 90)}),
                          Bool("m_UseMotor", false).Align(), Motor()});
}

StoredObject DistanceJoint2D()
{
    // While m_AutoConfigureDistance is true the engine works out the distance itself. Turn it off
    // to make a value in m_Distance last.
    return AnchoredJoint(232, "DistanceJoint2D", false,
                         {Bool("m_AutoConfigureDistance", true).Align(), Float("m_Distance", 1),
                          Bool("m_MaxDistanceOnly", false).Align()});
}

StoredObject SpringJoint2D()
{
    // The same distance pair as in DistanceJoint2D(), then the spring. A damping ratio of 0 takes
    // no energy out of the oscillation.
    return AnchoredJoint(231, "SpringJoint2D", false,
                         {Bool("m_AutoConfigureDistance", true).Align(), Float("m_Distance", 1),
                          Float("m_DampingRatio", 0), Float("m_Frequency", 1)});
}

StoredObject FixedJoint2D()
{
    // Has the spring's damping and frequency but no distance, as the anchors alone say how the
    // bodies are held.
    return AnchoredJoint(255, "FixedJoint2D", true, {Float("m_DampingRatio", 0), Float("m_Frequency", 0)});
}

StoredObject FrictionJoint2D()
{
    // Both limits are low, 1 against the 10000 of RelativeJoint2D(), so it resists motion only
    // weakly until they are raised.
    return AnchoredJoint(256, "FrictionJoint2D", true, {Float("m_MaxForce", 1), Float("m_MaxTorque", 1)});
}

StoredObject RelativeJoint2D()
{
    // Uses Joint() directly, because it keeps an offset between the bodies and has no anchor
    // fields.
    return Joint(254, "RelativeJoint2D",
                 {Float("m_MaxForce", 10000), Float("m_MaxTorque", 10000), Float("m_CorrectionScale", 0.3F),
                  Bool("m_AutoConfigureOffset", true).Align(), Point("m_LinearOffset", {0, 0}),
                  Float("m_AngularOffset", 0)});
}

StoredObject TargetJoint2D()
{
    // Kept in a variable, since one of the common values has to change afterwards. It takes
    // Joint() and lists its own m_Anchor, because AnchoredJoint() would also add the connected
    // anchor that this joint lacks.
    StoredObject joint =
        Joint(257, "TargetJoint2D",
              {Point("m_Anchor", {0, 0}), Point("m_Target", {0, 0}), Bool("m_AutoConfigureTarget", true).Align(),
               Float("m_MaxForce", 10000), Float("m_DampingRatio", 1), Float("m_Frequency", 5)},
              kHidden);
    // Joint() writes false for every joint. Changing the field by name keeps its place and its
    // hidden flag, whereas appending another would shift the layout.
    joint["m_EnableCollision"] = true;
    return joint;
}

// --- Effectors ---

StoredObject AreaEffector2D()
{
    // The two drag values are stored as m_Drag and m_AngularDrag; the buoyancy effector names its
    // first one m_LinearDrag, so the names can't be carried over.
    return Effector(249, "AreaEffector2D",
                    {Bool("m_UseGlobalAngle", false).Align(), Float("m_ForceAngle", 0), Float("m_ForceMagnitude", 10),
                     Float("m_ForceVariation", 0), Int("m_ForceTarget", 0), Float("m_Drag", 0),
                     Float("m_AngularDrag", 0)});
}

StoredObject PointEffector2D()
{
    // A negative magnitude pulls towards the source, so a new effector attracts. Use a positive
    // value to push away.
    return Effector(250, "PointEffector2D",
                    {Float("m_ForceMagnitude", -10), Float("m_ForceVariation", 0), Float("m_DistanceScale", 1),
                     Int("m_ForceSource", 0), Int("m_ForceTarget", 0), Int("m_ForceMode", 0), Float("m_Drag", 0),
                     Float("m_AngularDrag", 0)});
}

StoredObject BuoyancyEffector2D()
{
    // The fluid's density of 2 is twice the density that Collider() gives a new collider.
    return Effector(253, "BuoyancyEffector2D",
                    {Float("m_SurfaceLevel", 0), Float("m_Density", 2), Float("m_LinearDrag", 5),
                     Float("m_AngularDrag", 5), Float("m_FlowAngle", 0), Float("m_FlowMagnitude", 0),
                     Float("m_FlowVariation", 0)});
}

StoredObject PlatformEffector2D()
{
    // The bools form two separate pairs, each ending in its own Align(), because a float follows
    // each pair.
    return Effector(251, "PlatformEffector2D",
                    {Float("m_RotationalOffset", 0), Bool("m_UseOneWay", true),
                     Bool("m_UseOneWayGrouping", false).Align(), Float("m_SurfaceArc", 180),
                     Bool("m_UseSideFriction", false), Bool("m_UseSideBounce", false).Align(), Float("m_SideArc", 1)});
}

StoredObject SurfaceEffector2D()
{
    // The three bools are last and still end in Align(), so that whatever follows the object's
    // fields starts on a multiple of four.
    return Effector(252, "SurfaceEffector2D",
                    {Float("m_Speed", 1), Float("m_SpeedVariation", 0), Float("m_ForceScale", 0.1F),
                     Bool("m_UseContactForce", false), Bool("m_UseFriction", true), Bool("m_UseBounce", true).Align()});
}

StoredObject ConstantForce2D()
{
    // Not an effector, so it has no collider mask. m_Force is in world space and m_RelativeForce
    // turns with the body.
    return {.classID = 247,
            .className = "ConstantForce2D",
            .fields = {Point("m_Force", {0, 0}), Point("m_RelativeForce", {0, 0}), Float("m_Torque", 0)}};
}

// --- Assets and settings ---

StoredObject PhysicsMaterial2D(std::string name)
{
    // An asset, so it carries its own name, and the name comes before the values.
    return {.classID = 62,
            .className = "PhysicsMaterial2D",
            .fields = {String("m_Name", std::move(name), 0x80001), Float("friction", 0.4F), Float("bounciness", 0)}};
}

StoredObject DefaultPhysics2DSettings()
{
    // Built beforehand to keep the long list below readable. Version(2) and Align() apply to the
    // whole struct, while the Align() inside ends its two bools.
    const Field jobOptions = Struct("m_JobOptions", "PhysicsJobOptions2D",
                                    {Bool("useMultithreading", false), Bool("useConsistencySorting", false).Align(),
                                     Int("m_InterpolationPosesPerJob", 100), Int("m_NewContactsPerJob", 30),
                                     Int("m_CollideContactsPerJob", 100), Int("m_ClearFlagsPerJob", 200),
                                     Int("m_ClearBodyForcesPerJob", 200), Int("m_SyncDiscreteFixturesPerJob", 50),
                                     Int("m_SyncContinuousFixturesPerJob", 50), Int("m_FindNearestContactsPerJob", 100),
                                     Int("m_UpdateTriggerContactsPerJob", 100), Int("m_IslandSolverCostThreshold", 100),
                                     Int("m_IslandSolverBodyCostScale", 1), Int("m_IslandSolverContactCostScale", 10),
                                     Int("m_IslandSolverJointCostScale", 10), Int("m_IslandSolverBodiesPerJob", 50),
                                     Int("m_IslandSolverContactsPerJob", 50)},
                                    kSetting)
                                 .Version(2)
                                 .Align();
    // Makes one row of the layer matrix. Bit b of row a says whether layers a and b collide, and
    // new rows have every bit set. To part layers 3 and 5, clear both sides: row 3 becomes
    // 0xFFFFFFDF and row 5 becomes 0xFFFFFFF7.
    const auto row = [](uint32_t layers) { return UInt("data", layers); };
    // As a global manager it brings its own fixed path ID, 15, which is not its class ID, 19. The
    // five bools before the matrix fill five bytes, and Align() brings them to eight.
    return {.classID = 19,
            .className = "Physics2DSettings",
            .fields = {Point("m_Gravity", {0, -9.81F}),
                       Reference("m_DefaultMaterial", "PhysicsMaterial2D", {}),
                       Int("m_VelocityIterations", 8),
                       Int("m_PositionIterations", 3),
                       Float("m_VelocityThreshold", 1),
                       Float("m_MaxLinearCorrection", 0.2F),
                       Float("m_MaxAngularCorrection", 8),
                       Float("m_MaxTranslationSpeed", 100),
                       Float("m_MaxRotationSpeed", 360),
                       Float("m_BaumgarteScale", 0.2F),
                       Float("m_BaumgarteTimeOfImpactScale", 0.75F),
                       Float("m_TimeToSleep", 0.5F),
                       Float("m_LinearSleepTolerance", 0.01F),
                       Float("m_AngularSleepTolerance", 2),
                       Float("m_DefaultContactOffset", 0.01F),
                       jobOptions,
                       Int("m_SimulationMode", 0),
                       Bool("m_QueriesHitTriggers", true),
                       Bool("m_QueriesStartInColliders", true),
                       Bool("m_CallbacksOnDisable", true),
                       Bool("m_ReuseCollisionCallbacks", true),
                       Bool("m_AutoSyncTransforms", false).Align(),
                       Vector("m_LayerCollisionMatrix", std::vector<uint32_t>(32, ~0U), row, kHidden).Align()},
            .version = 6,
            .pathID = 15};
}

} // namespace GameData
