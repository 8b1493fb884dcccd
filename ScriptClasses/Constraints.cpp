/*
 * Registers the six constraint components and ConstraintSource under their engine names during
 * static initialisation.
 */
#include "ScriptClasses/Constraints.h"

namespace QuarnEngine::Animations
{

namespace
{
constexpr const char* kAssembly = "QuarnEngine.AnimationModule.dll";

// The engine name is made out of the type: AimConstraint becomes
// "QuarnEngine.Animations.AimConstraint", so renaming a struct also changes the name it is
// registered under.
#define CONSTRAINT_CLASS(name) Class<name, Behaviour>("QuarnEngine.Animations." #name, kAssembly).ConstructedAtBirth()
const auto s_Position = CONSTRAINT_CLASS(PositionConstraint);
const auto s_Rotation = CONSTRAINT_CLASS(RotationConstraint);
const auto s_Scale = CONSTRAINT_CLASS(ScaleConstraint);
const auto s_Aim = CONSTRAINT_CLASS(AimConstraint);
const auto s_LookAt = CONSTRAINT_CLASS(LookAtConstraint);
const auto s_Parent = CONSTRAINT_CLASS(ParentConstraint);
const auto s_Source = Class<ConstraintSource>("QuarnEngine.Animations.ConstraintSource", kAssembly);
} // namespace

} // namespace QuarnEngine::Animations
