/*
 * Ties the sprite shape types to their script classes, which share one assembly. Building the
 * constants during static initialisation is what does it.
 */
#include "ScriptClasses/SpriteShapes.h"

namespace QuarnEngine
{

namespace
{

constexpr const char* kAssembly = "QuarnEngine.SpriteShapeModule.dll";

const auto s_ShapePoint = Class<ShapePoint>("QuarnEngine.Q2D.ShapePoint", kAssembly);
const auto s_ShapePointMetaData = Class<ShapePointMetaData>("QuarnEngine.Q2D.ShapePointMetaData", kAssembly);
// Names its one pointer; the two structs above hold only numbers, vectors and flags.
const auto s_ShapeAngleRange =
    Class<ShapeAngleRange>("QuarnEngine.Q2D.ShapeAngleRange", kAssembly).Field("sprites", &ShapeAngleRange::sprites);
const auto s_SpriteShapeRenderer =
    Class<SpriteShapeRenderer, Renderer>("QuarnEngine.Q2D.SpriteShapeRenderer", kAssembly).ConstructedAtBirth();

} // namespace

} // namespace QuarnEngine
