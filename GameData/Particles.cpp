/*
 * Builds a particle system, its renderer and a force field as trees of named fields with default
 * values, and offers setters to change them. Small builders make the recurring pieces, such as
 * curves, colours, modules and bursts, and ParticleSystem() puts the whole object together from
 * them. A caller then turns a module on with Enable() and passes one of its fields to SetCurve(),
 * SetRamp(), SetColor() or SetColors(). These swap contents for newly built ones and refuse a
 * setting of another structure, so they work on the settings of different modules alike.
 */
#include "GameData/Particles.h"

#include "GameData/EngineValues.h"
#include "GameData/SceneComponents.h"

#include <iterator>
#include <stdexcept>

namespace GameData
{

namespace
{
// Flags for the field builders, apart from the value: kVector goes with vectors and colours,
// kSetting with some of the renderer's settings.
constexpr uint32_t kVector = 0x200000, kSetting = 0x800000;

// The structure that curve settings share. `mode` says which parts count: 0 is the constant in
// `scalar`, 1 the keys of maxCurve times `scalar`, and 3 a random value between `minScalar` and
// `scalar`. The parts that a mode doesn't use are present all the same, so a setting keeps its
// structure when its mode changes.
Field Curve(std::string name, uint16_t mode, float scalar, float minScalar, const std::vector<Keyframe>& keys = {})
{
    return Struct(std::move(name), "MinMaxCurve",
                  {UInt16("minMaxState", mode).Align(), Float("scalar", scalar), Float("minScalar", minScalar),
                   AnimationCurve("maxCurve", keys), AnimationCurve("minCurve", {})})
        .Version(2);
}

// Mode 0, with the constant as both bounds, so that the two never contradict each other.
Field ParticleCurve(std::string name, float constant)
{
    return Curve(std::move(name), 0, constant, constant);
}

// A straight line over the time from 0 to 1. `scale` multiplies the whole of it: a ramp from 0 to
// 1 with 0.9999 ends just below 1.
Field ParticleRamp(std::string name, float start, float end, float scale = 1)
{
    // The time span is 1, so the difference is the slope: from 1 to 0.2 it is -0.8.
    const float slope = end - start;
    // The slope leaves the first key and enters the second, which keeps the line straight between
    // them. The zeros are on the outer sides, where there is no other key.
    return Curve(std::move(name), 1, scale, scale, {{0, start, 0, slope}, {1, end, slope, 0}});
}

// The counterpart of Curve() for colours: mode 0 takes `maxColor`, mode 1 `maxGradient`. `color`
// therefore matters in mode 0, and modules that start in mode 1 leave it white.
Field Gradients(std::string name, uint16_t mode, std::array<float, 4> color = {1, 1, 1, 1})
{
    // Two colour keys and two alpha keys, at times 0 and 1: opaque white throughout, which leaves
    // a colour as it is when multiplied with it.
    const GradientKeys white = {{{0, {1, 1, 1}}, {1, {1, 1, 1}}}, {{0, 1}, {1, 1}}};
    return Struct(std::move(name), "MinMaxGradient",
                  {UInt16("minMaxState", mode).Align(), Color("minColor", {1, 1, 1, 1}, kVector),
                   Color("maxColor", color, kVector), Gradient("maxGradient", white), Gradient("minGradient", white)})
        .Version(2);
}

// The gradients inside stay white until SetColors() replaces `maxGradient`.
Field ParticleColor(std::string name, std::array<float, 4> color = {1, 1, 1, 1})
{
    return Gradients(std::move(name), 0, color);
}

// Puts the `enabled` flag, which Enable() looks for by name, in front of a module's own fields.
// The flag is one byte, so it is padded for the wider values behind it.
Field Module(std::string name, bool enabled, std::vector<Field> fields, uint16_t version = 1)
{
    std::vector<Field> all = {Bool("enabled", enabled).Align()};
    // Moved rather than copied, since a field can hold a whole tree of others.
    all.insert(all.end(), std::make_move_iterator(fields.begin()), std::make_move_iterator(fields.end()));
    // A module's type is called like its field. The copy has to be made before the call, as the
    // order in which arguments are evaluated isn't fixed and the name may already have been moved
    // from.
    std::string type = name;
    return Struct(std::move(name), std::move(type), std::move(all)).Version(version);
}

// The caller's own fields come first and the three common ones after them: `radius` and `arc`
// bring a `value`, while m_MeshSpawn brings nothing.
Field Parameter(std::string name, std::vector<Field> value)
{
    value.push_back(Int("mode", 0));
    value.push_back(Float("spread", 0));
    value.push_back(ParticleCurve("speed", 1));
    return Struct(std::move(name), "MultiModeParameter", std::move(value));
}

// Has all 32 bits set, so that a module which is turned on leaves out no layer until the mask is
// narrowed.
Field LayerBits(std::string name)
{
    return Struct(std::move(name), "BitField", {UInt("m_Bits", ~0u, 0x400001)}).Version(2);
}

// Fires once, as cycleCount is 1; repeatInterval gains a meaning when that is raised.
Field ParticleBurst(float time, float count)
{
    return Struct("data", "ParticleSystemEmissionBurst",
                  {Float("time", time), ParticleCurve("countCurve", count), Int("cycleCount", 1),
                   Float("repeatInterval", 0.01F), Float("probability", 1)})
        .Version(2);
}

/// Its system emits where a particle of this one is born (0), collides (1), dies (2), meets a trigger (3), or where a
/// script says so (4). `properties` are what it takes over: 1 colour, 2 size, 4 rotation, 8 lifetime, 16 duration.
Field SubEmitter()
{
    return Struct("data", "SubEmitterData",
                  {Reference("emitter", "ParticleSystem", {}), Int("type", 0), Int("properties", 0),
                   Float("emitProbability", 1)})
        .Version(3);
}

// Two streams, each with a mode, a number of components, a colour and four curves. Their names are
// put together from the stream's number and the component: the third curve of stream 1 is
// vector1_2.
Field CustomData()
{
    std::vector<Field> fields;
    // A std::string, because "mode" + stream needs a string object on one side; two literals can't
    // be added.
    for (const std::string stream : {"0", "1"})
    {
        fields.push_back(Int("mode" + stream, 0));
        fields.push_back(Int("vectorComponentCount" + stream, 4));
        fields.push_back(ParticleColor("color" + stream));
        for (const char* component : {"_0", "_1", "_2", "_3"})
            fields.push_back(ParticleCurve("vector" + stream + component, 0));
    }
    return Module("CustomDataModule", false, std::move(fields));
}

// This is π / 4, or 45 degrees. Rotation is stored in radians, whereas the shape's angle of 25 and
// arc of 360 are in degrees.
constexpr float kEighthTurn = 0.7853982F;

/// Sets the value of a setting, which keeps its name.
void SetValue(Field& setting, Field value)
{
    // Contents of another structure would no longer match the type that the setting declares. A
    // colour passed to SetCurve() ends here, as MinMaxGradient isn't MinMaxCurve. The test comes
    // before the change, so a refused setting keeps its contents.
    if (setting.type != value.type)
        throw std::invalid_argument(setting.name + " is a " + setting.type + ", not a " + value.type);
    // Just the children move over, which is why the setters can build their values with an empty
    // name.
    setting.children = std::move(value.children);
}
} // namespace

// Modules are there from the start with all their settings, and most are merely off. Returning the
// module lets a setting follow at once: SetCurve(Enable(system, "NoiseModule")["strength"], 2).
Field& Enable(StoredObject& system, std::string_view module)
{
    system[module]["enabled"] = true;
    return system[module];
}

// Adds to the bursts that are already there and to the steady rate, which stays at 10 a second
// unless it is changed. EmissionModule starts out enabled, so Enable() isn't needed first.
void AddBurst(StoredObject& system, float time, float count)
{
    Field& emission = system["EmissionModule"];
    // The new element is overwritten as a whole, so nothing remains of the list's template, a
    // burst of 30 at time 0.
    emission["m_Bursts"].Append() = ParticleBurst(time, count);
    // The number is stored beside the list and has to match it, so it is taken after the append: a
    // second burst makes it 2.
    emission["m_BurstCount"] = emission["m_Bursts"].Size();
}

// Makes the setting a constant whatever its mode was; keys from an earlier SetRamp() are dropped
// with the rest.
void SetCurve(Field& setting, float constant)
{
    SetValue(setting, ParticleCurve("", constant));
}
// Picks at random between two bounds. Curve() takes the upper one first, so they change places: 2
// and 5 become a `scalar` of 5 and a `minScalar` of 2.
void SetCurve(Field& setting, float min, float max)
{
    SetValue(setting, Curve("", 3, max, min));
}
// `scale` applies to both ends: with 1, 0 and 3 the value falls from 3 to 0.
void SetRamp(Field& setting, float start, float end, float scale)
{
    SetValue(setting, ParticleRamp("", start, end, scale));
}
// Replaces the whole setting: the mode goes back to 0, and a gradient from an earlier SetColors()
// is lost.
void SetColor(Field& setting, std::array<float, 4> color)
{
    SetValue(setting, ParticleColor("", color));
}
// Unlike SetColor(), this changes the setting in place: the mode and `maxGradient` are new, while
// both plain colours and `minGradient` stay as they were.
void SetColors(Field& setting, const GradientKeys& colors)
{
    constexpr uint16_t kGradient = 1;
    // A setting made by ParticleColor() is in mode 0, in which its gradient would have no effect.
    setting["minMaxState"] = kGradient;
    SetValue(setting["maxGradient"], Gradient("", colors));
}

// InitialModule, ShapeModule and EmissionModule are on. The others are off but complete, so that
// turning one on takes no more than its flag. As it stands, the system loops and emits 10
// particles a second that live for 5 seconds, so about 50 exist at a time, well below the limit of
// 1000.
StoredObject ParticleSystem()
{
    // Flags take one byte, so a run of them ends in Align() before a wider value, unless it fills
    // four bytes by itself as in LightsModule. A flag added to the end of a run has to take over
    // its Align(). Settings that are curves by nature start as ramps, such as 0 to 1 for size and
    // -1 to 1 for the remapping of noise, and can be replaced by a constant, as both have the same
    // structure.
    return {
        .classID = 198,
        .className = "ParticleSystem",
        .fields =
            {Float("lengthInSec", 5),
             Float("simulationSpeed", 1),
             Int("stopAction", 0),
             Int("cullingMode", 0),
             Int("ringBufferMode", 0),
             Vector2("ringBufferLoopRange", {0, 1}, kVector),
             Int("emitterVelocityMode", 1),
             Bool("looping", true),
             Bool("prewarm", false),
             Bool("playOnAwake", true),
             Bool("useUnscaledTime", false),
             Bool("autoRandomSeed", true).Align(),
             ParticleCurve("startDelay", 0).Align(),
             Int("moveWithTransform", 0).Align(),
             Reference("moveWithCustomTransform", "Transform", {}),
             Int("scalingMode", 1),
             Int("randomSeed", 0),
             Module("InitialModule", true,
                    {ParticleCurve("startLifetime", 5), ParticleCurve("startSpeed", 5), ParticleColor("startColor"),
                     ParticleCurve("startSize", 1), ParticleCurve("startSizeY", 1), ParticleCurve("startSizeZ", 1),
                     ParticleCurve("startRotationX", 0), ParticleCurve("startRotationY", 0),
                     ParticleCurve("startRotation", 0), Float("randomizeRotationDirection", 0), Int("gravitySource", 0),
                     Int("maxNumParticles", 1000), Vector3("customEmitterVelocity", {0, 0, 0}, kVector),
                     Bool("size3D", false), Bool("rotation3D", false).Align(), ParticleCurve("gravityModifier", 0)},
                    3),
             Module("ShapeModule", true,
                    {Int("type", 4),
                     Float("angle", 25),
                     Float("length", 5),
                     Vector3("boxThickness", {0, 0, 0}, kVector),
                     Float("radiusThickness", 1),
                     Float("donutRadius", 0.2F),
                     Vector3("m_Position", {0, 0, 0}, kVector),
                     Vector3("m_Rotation", {0, 0, 0}, kVector),
                     Vector3("m_Scale", {1, 1, 1}, kVector),
                     Int("placementMode", 0),
                     Int("m_MeshMaterialIndex", 0),
                     Float("m_MeshNormalOffset", 0),
                     Parameter("m_MeshSpawn", {}),
                     Reference("m_Mesh", "Mesh", {}),
                     Reference("m_MeshRenderer", "MeshRenderer", {}),
                     Reference("m_SkinnedMeshRenderer", "SkinnedMeshRenderer", {}),
                     Reference("m_Sprite", "Sprite", {}),
                     Reference("m_SpriteRenderer", "SpriteRenderer", {}),
                     Bool("m_UseMeshMaterialIndex", false),
                     Bool("m_UseMeshColors", true),
                     Bool("alignToDirection", false).Align(),
                     Reference("m_Texture", "Texture2D", {}),
                     Int("m_TextureClipChannel", 3),
                     Float("m_TextureClipThreshold", 0),
                     Int("m_TextureUVChannel", 0),
                     Bool("m_TextureColorAffectsParticles", true),
                     Bool("m_TextureAlphaAffectsParticles", true),
                     Bool("m_TextureBilinearFiltering", false).Align(),
                     Float("randomDirectionAmount", 0),
                     Float("sphericalDirectionAmount", 0),
                     Float("randomPositionAmount", 0),
                     Parameter("radius", {Float("value", 1)}),
                     Parameter("arc", {Float("value", 360)})},
                    6),
             Module("EmissionModule", true,
                    {ParticleCurve("rateOverTime", 10), ParticleCurve("rateOverDistance", 0),
                     Int("m_BurstCount", 0).Align(), Sequence("m_Bursts", "vector", ParticleBurst(0, 30), {})},
                    4),
             Module("SizeModule", false,
                    {ParticleRamp("curve", 0, 1), ParticleRamp("y", 0, 1), ParticleRamp("z", 0, 1),
                     Bool("separateAxes", false).Align()}),
             Module("RotationModule", false,
                    {ParticleCurve("x", 0), ParticleCurve("y", 0), ParticleCurve("curve", kEighthTurn),
                     Bool("separateAxes", false).Align()}),
             Module("ColorModule", false, {Gradients("gradient", 1)}),
             Module("UVModule", false,
                    {Int("mode", 0), Int("timeMode", 0), Float("fps", 30), ParticleRamp("frameOverTime", 0, 1, 0.9999F),
                     ParticleCurve("startFrame", 0), Vector2("speedRange", {0, 1}, kVector), Int("tilesX", 1),
                     Int("tilesY", 1), Int("animationType", 0), Int("rowIndex", 0), Float("cycles", 1),
                     Int("uvChannelMask", -1), Int("rowMode", 1),
                     Vector("sprites", std::vector<int>{0},
                            [](int) { return Struct("data", "SpriteData", {Reference("sprite", "Object", {})}); }),
                     Float("flipU", 0), Float("flipV", 0)},
                    2),
             Module("VelocityModule", false,
                    {ParticleCurve("x", 0), ParticleCurve("y", 0), ParticleCurve("z", 0), ParticleCurve("orbitalX", 0),
                     ParticleCurve("orbitalY", 0), ParticleCurve("orbitalZ", 0), ParticleCurve("orbitalOffsetX", 0),
                     ParticleCurve("orbitalOffsetY", 0), ParticleCurve("orbitalOffsetZ", 0), ParticleCurve("radial", 0),
                     ParticleCurve("speedModifier", 1), Bool("inWorldSpace", false).Align()}),
             Module("InheritVelocityModule", false, {Int("m_Mode", 0), ParticleCurve("m_Curve", 0)}),
             Module("LifetimeByEmitterSpeedModule", false,
                    {ParticleRamp("m_Curve", 1, 0.2F), Vector2("m_Range", {0, 1}, kVector)}),
             Module("ForceModule", false,
                    {ParticleCurve("x", 0), ParticleCurve("y", 0), ParticleCurve("z", 0), Bool("inWorldSpace", false),
                     Bool("randomizePerFrame", false).Align()}),
             Module("ExternalForcesModule", false,
                    {ParticleCurve("multiplierCurve", 1), Int("influenceFilter", 0), LayerBits("influenceMask"),
                     Sequence("influenceList", "vector", Reference("data", "ParticleSystemForceField", {}), {})},
                    2),
             Module("ClampVelocityModule", false,
                    {ParticleCurve("x", 1), ParticleCurve("y", 1), ParticleCurve("z", 1), ParticleCurve("magnitude", 1),
                     Bool("separateAxis", false), Bool("inWorldSpace", false), Bool("multiplyDragByParticleSize", true),
                     Bool("multiplyDragByParticleVelocity", true).Align(), Float("dampen", 0),
                     ParticleCurve("drag", 0)}),
             Module("NoiseModule", false,
                    {ParticleCurve("strength", 1), ParticleCurve("strengthY", 1), ParticleCurve("strengthZ", 1),
                     Bool("separateAxes", false).Align(), Float("frequency", 0.5F), Bool("damping", true).Align(),
                     Int("octaves", 1), Float("octaveMultiplier", 0.5F), Float("octaveScale", 2), Int("quality", 1),
                     ParticleCurve("scrollSpeed", 0), ParticleRamp("remap", -1, 1), ParticleRamp("remapY", -1, 1),
                     ParticleRamp("remapZ", -1, 1), Bool("remapEnabled", false).Align(),
                     ParticleCurve("positionAmount", 1), ParticleCurve("rotationAmount", 0),
                     ParticleCurve("sizeAmount", 0)}),
             Module("SizeBySpeedModule", false,
                    {ParticleRamp("curve", 0, 1), ParticleRamp("y", 0, 1), ParticleRamp("z", 0, 1),
                     Vector2("range", {0, 1}, kVector), Bool("separateAxes", false).Align()}),
             Module("RotationBySpeedModule", false,
                    {ParticleCurve("x", 0), ParticleCurve("y", 0), ParticleCurve("curve", kEighthTurn),
                     Bool("separateAxes", false).Align(), Vector2("range", {0, 1}, kVector)}),
             Module("ColorBySpeedModule", false, {Gradients("gradient", 1), Vector2("range", {0, 1}, kVector)}),
             Module("CollisionModule", false,
                    {Int("type", 0),
                     Int("collisionMode", 0),
                     Float("colliderForce", 0),
                     Bool("multiplyColliderForceByParticleSize", false),
                     Bool("multiplyColliderForceByParticleSpeed", false),
                     Bool("multiplyColliderForceByCollisionAngle", true).Align(),
                     Sequence("m_Planes", "vector", Reference("data", "Transform", {}), {}),
                     ParticleCurve("m_Dampen", 0),
                     ParticleCurve("m_Bounce", 1),
                     ParticleCurve("m_EnergyLossOnCollision", 0),
                     Float("minKillSpeed", 0),
                     Float("maxKillSpeed", 10000),
                     Float("radiusScale", 1),
                     LayerBits("collidesWith"),
                     Int("maxCollisionShapes", 256),
                     Int("quality", 0),
                     Float("voxelSize", 0.5F),
                     Bool("collisionMessages", false),
                     Bool("collidesWithDynamic", true),
                     Bool("interiorCollisions", false).Align()},
                    4),
             Module("TriggerModule", false,
                    {Int("inside", 1), Int("outside", 0), Int("enter", 0), Int("exit", 0), Int("colliderQueryMode", 0),
                     Float("radiusScale", 1), Sequence("primitives", "vector", Reference("data", "Component", {}), {})},
                    2),
             Module("SubModule", false, {Sequence("subEmitters", "vector", SubEmitter(), {})}, 2),
             Module("LightsModule", false,
                    {Float("ratio", 0), Reference("light", "Light", {}), Bool("randomDistribution", true),
                     Bool("color", true), Bool("range", true), Bool("intensity", true), ParticleCurve("rangeCurve", 1),
                     ParticleCurve("intensityCurve", 1), Int("maxLights", 20)}),
             Module("TrailModule", false,
                    {Int("mode", 0), Float("ratio", 1), ParticleCurve("lifetime", 1), Float("minVertexDistance", 0.2F),
                     Int("textureMode", 0), Vector2("textureScale", {1, 1}, kVector), Int("ribbonCount", 1),
                     Float("shadowBias", 0.5F), Bool("worldSpace", false), Bool("dieWithParticles", true),
                     Bool("sizeAffectsWidth", true), Bool("sizeAffectsLifetime", false),
                     Bool("inheritParticleColor", true), Bool("generateLightingData", false),
                     Bool("splitSubEmitterRibbons", false), Bool("attachRibbonsToTransform", false).Align(),
                     ParticleColor("colorOverLifetime"), ParticleCurve("widthOverTrail", 1),
                     ParticleColor("colorOverTrail")}),
             CustomData()},
        .version = 8};
}

// Starts from the fields that RendererFields() gives for a renderer with this one material, and
// appends those for particles.
StoredObject ParticleSystemRenderer(ObjectRef material)
{
    StoredObject renderer = {
        .classID = 199, .className = "ParticleSystemRenderer", .fields = RendererFields({material}), .version = 6};
    // The UInt16 and the two UInt8 fill four bytes, so the floats after them need no Align(). The
    // run of six flags does, as it ends two bytes short of a boundary. The list of streams is
    // aligned too: its four bytes would do without, but a list of another length wouldn't.
    std::vector<Field> fields = {UInt16("m_RenderMode", 0),
                                 UInt8("m_MeshDistribution", 0),
                                 UInt8("m_SortMode", 0),
                                 Float("m_MinParticleSize", 0),
                                 Float("m_MaxParticleSize", 0.5F),
                                 Float("m_CameraVelocityScale", 0),
                                 Float("m_VelocityScale", 0),
                                 Float("m_LengthScale", 2),
                                 Float("m_SortingFudge", 0),
                                 Float("m_NormalDirection", 1),
                                 Float("m_ShadowBias", 0),
                                 Int("m_RenderAlignment", 0, kSetting),
                                 Vector3("m_Pivot", {0, 0, 0}, kVector),
                                 Vector3("m_Flip", {0, 0, 0}, kVector),
                                 Bool("m_UseCustomVertexStreams", false, kSetting),
                                 Bool("m_EnableGPUInstancing", true, kSetting),
                                 Bool("m_ApplyActiveColorSpace", true, kSetting),
                                 Bool("m_AllowRoll", true, kSetting),
                                 Bool("m_FreeformStretching", false, kSetting),
                                 Bool("m_RotateWithStretchDirection", true, kSetting).Align(),
                                 Vector("m_VertexStreams", std::vector<uint8_t>{0, 1, 3, 4},
                                        [](uint8_t stream) { return UInt8("data", stream); })
                                     .Align()};
    // Meshes come as one run and their weights as another, matched by position. The first of each
    // has no number in its name, so m_Mesh1 is the second mesh and goes with m_MeshWeighting1.
    for (const char* mesh : {"m_Mesh", "m_Mesh1", "m_Mesh2", "m_Mesh3"})
        fields.push_back(Reference(mesh, "Mesh", {}));
    for (const char* weighting : {"m_MeshWeighting", "m_MeshWeighting1", "m_MeshWeighting2", "m_MeshWeighting3"})
        fields.push_back(Float(weighting, 1));
    // Pushed after both loops, since the fields keep the order in which they are added.
    fields.push_back(Int("m_MaskInteraction", 0, kSetting));
    // Leaves `fields` with emptied elements, so it must not be read after this.
    renderer.fields.insert(renderer.fields.end(), std::make_move_iterator(fields.begin()),
                           std::make_move_iterator(fields.end()));
    return renderer;
}

// The settings lie one level down, in m_Parameters:
// SetCurve(field["m_Parameters"]["m_GravityCurve"], 2) works, as its curves have the same
// structure as those of a particle system. By default, gravity is 1 within a range from 0 to 1,
// while direction, rotation and drag are 0. Particle systems respond to the field when their
// ExternalForcesModule is on.
StoredObject ParticleSystemForceField()
{
    return {.classID = 330,
            .className = "ParticleSystemForceField",
            .fields = {Struct(
                "m_Parameters", "ParticleSystemForceFieldParameters",
                {Int("m_Shape", 0), Float("m_StartRange", 0), Float("m_EndRange", 1), Float("m_Length", 1),
                 Float("m_GravityFocus", 0), Vector2("m_RotationRandomness", {0, 0}, kVector),
                 ParticleCurve("m_DirectionCurveX", 0), ParticleCurve("m_DirectionCurveY", 0),
                 ParticleCurve("m_DirectionCurveZ", 0), ParticleCurve("m_GravityCurve", 1),
                 ParticleCurve("m_RotationSpeedCurve", 0), ParticleCurve("m_RotationAttractionCurve", 0),
                 ParticleCurve("m_DragCurve", 0), Reference("m_VectorField", "Texture3D", {}),
                 ParticleCurve("m_VectorFieldSpeedCurve", 1), ParticleCurve("m_VectorFieldAttractionCurve", 0),
                 Bool("m_MultiplyDragByParticleSize", true), Bool("m_MultiplyDragByParticleVelocity", true).Align()})}};
}

} // namespace GameData
