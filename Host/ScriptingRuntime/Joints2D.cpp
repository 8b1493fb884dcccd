/*
 * Declares the 2D joint classes, each with its parent, through static objects that are built while
 * the library loads.
 */
#include "Host/ScriptingRuntime/Joints2D.h"

namespace QuarnEngine
{

namespace
{
// The name serves both as type and as text: PHYSICS_CLASS(HingeJoint2D, AnchoredJoint2D) gives
// Class<HingeJoint2D, AnchoredJoint2D> with the name "QuarnEngine.HingeJoint2D".
#define PHYSICS_CLASS(name, Parent)                                                                                    \
    Class<name, Parent>("QuarnEngine." #name, "QuarnEngine.Physics2DModule.dll").ConstructedAtBirth()
const auto s_Joint2D = PHYSICS_CLASS(Joint2D, Behaviour);
const auto s_AnchoredJoint2D = PHYSICS_CLASS(AnchoredJoint2D, Joint2D);
const auto s_HingeJoint2D = PHYSICS_CLASS(HingeJoint2D, AnchoredJoint2D);
const auto s_SliderJoint2D = PHYSICS_CLASS(SliderJoint2D, AnchoredJoint2D);
const auto s_WheelJoint2D = PHYSICS_CLASS(WheelJoint2D, AnchoredJoint2D);
const auto s_DistanceJoint2D = PHYSICS_CLASS(DistanceJoint2D, AnchoredJoint2D);
const auto s_SpringJoint2D = PHYSICS_CLASS(SpringJoint2D, AnchoredJoint2D);
const auto s_FixedJoint2D = PHYSICS_CLASS(FixedJoint2D, AnchoredJoint2D);
const auto s_FrictionJoint2D = PHYSICS_CLASS(FrictionJoint2D, AnchoredJoint2D);
// This one and the next derive from Joint2D directly, so a search for AnchoredJoint2D doesn't
// match them.
const auto s_RelativeJoint2D = PHYSICS_CLASS(RelativeJoint2D, Joint2D);
const auto s_TargetJoint2D = PHYSICS_CLASS(TargetJoint2D, Joint2D);
} // namespace

} // namespace QuarnEngine
