/*
 * Builds the stored form of an animation clip for human figures, as a tree of named and typed
 * fields, from a short description. HumanClip lays out the top level and takes the motion from
 * MuscleClip and the list of what the curves drive from Bindings; MuscleClip adds a neutral pose
 * and the samples from Curves. They all go through clip.curves in the same order, so a curve's
 * position in that list ties together its samples, its entry in the index array, its start and
 * stop values and its binding. At least one curve is needed, and the first one sets the number of
 * frames.
 */
#include "Tests/Support/GameData/HumanClip.h"

#include "Tests/Support/GameData/AnimatorController.h"
#include "Tests/Support/GameData/Avatar.h"

#include <algorithm>

namespace GameData
{

/// `count` times the same, without a length of its own in memory.
static Field Fixed(std::string name, size_t count, const Field& element)
{
    // The element is given once by itself and then `count` times as content. Only the name of the
    // type is changed afterwards, so whatever BlobVector sets up besides it stays.
    Field field = BlobVector(std::move(name), element, std::vector<Field>(count, element));
    field.type = "staticvector";
    return field;
}

// Nothing here depends on the clip: the numbers are zero and the arrays have the same lengths for
// each clip.
static Field RestingPose(std::string name)
{
    const auto hand = [](std::string side)
    {
        return Struct(std::move(side), "HandPose",
                      {Xform("m_GrabX"), Fixed("m_DoFArray", 20, Float("data", 0)), Float("m_Override", 0),
                       Float("m_CloseOpen", 0), Float("m_InOut", 0), Float("m_Grab", 0)});
    };
    const Field goal = Struct(
        "data", "HumanGoal",
        {Xform("m_X"), Float("m_WeightT", 0), Float("m_WeightR", 0), Float3("m_HintT", {}), Float("m_HintWeightT", 0)});
    return Struct(std::move(name), "HumanPose",
                  {Xform("m_RootX"), Float3("m_LookAtPosition", {}), Float4("m_LookAtWeight", {}),
                   Fixed("m_GoalArray", 4, goal), hand("m_LeftHandPose"), hand("m_RightHandPose"),
                   Fixed("m_DoFArray", 55, Float("data", 0)), Fixed("m_TDoFArray", 21, Float3("data", {}))})
        .Version(2);
}

/// All curves are sampled: none is a stream, none constant.
static Field Curves(const HumanClipDescription& clip, size_t frameCount)
{
    // Samples lie frame by frame, not curve by curve. With curves a and b and three frames the
    // array is a0 b0 a1 b1 a2 b2, so curve c in frame f is at f * curves.size() + c.
    std::vector<float> samples;
    // The index into a curve's samples is not checked, so each curve needs at least frameCount of
    // them.
    for (size_t frame = 0; frame < frameCount; ++frame)
        for (const HumanCurve& curve : clip.curves)
            samples.push_back(curve.samples[frame]);
    return OffsetPtr(
        "m_Clip",
        Struct("data", "Clip",
               {Struct("m_StreamedClip", "StreamedClip", {BlobUInts("data", {}), UInt("curveCount", 0)}),
                Struct("m_DenseClip", "DenseClip",
                       {Int("m_FrameCount", int32_t(frameCount)), UInt("m_CurveCount", uint32_t(clip.curves.size())),
                        Float("m_SampleRate", clip.sampleRate), Float("m_BeginTime", 0),
                        BlobFloats("m_SampleArray", samples)}),
                Struct("m_ConstantClip", "ConstantClip", {BlobFloats("data", {})})}));
}

static Field MuscleClip(const HumanClipDescription& clip)
{
    // at() throws std::out_of_range for a clip without curves.
    const size_t frameCount = clip.curves.at(0).samples.size();
    std::array<float, 3> start = {}, stop = {};
    // Indexed by a curve's number, with its position in clip.curves as the value and -1 where
    // there is no curve. Curves numbered 7, 8 and 42 give places[7] = 0, places[8] = 1 and
    // places[42] = 2. A number of 200 or more throws in at(), as does a negative one, which
    // becomes a huge size_t. If two curves share a number, the later one wins.
    std::vector<int32_t> places(200, -1);
    for (size_t i = 0; i < clip.curves.size(); ++i)
    {
        const HumanCurve& curve = clip.curves[i];
        places.at(size_t(curve.number)) = int32_t(i);
        // kHumanBody is 7, so the numbers 7, 8 and 9 become the axes 0, 1 and 2, while 10 gives 3
        // and is left out. An axis without a curve starts and stops at 0.
        if (const int32_t axis = curve.number - kHumanBody; axis >= 0 && axis < 3)
        {
            start[size_t(axis)] = curve.samples.front();
            stop[size_t(axis)] = curve.samples.back();
        }
    }
    Field indices = BlobVector("m_IndexArray", places, [](int32_t place) { return Int("data", place); });
    indices.type = "staticvector";
    const auto describeEnds = [](const HumanCurve& curve)
    {
        const bool isEmpty = curve.samples.empty();
        return Struct("data", "ValueDelta",
                      {Float("m_Start", isEmpty ? 0 : curve.samples.front()),
                       Float("m_Stop", isEmpty ? 0 : curve.samples.back())});
    };
    // m_StopTime is the time of the last frame, not the number of frames divided by the rate: 31
    // frames at 30 a second stop at 30 / 30 = 1. A single frame gives 0. There must be one, since
    // frameCount - 1 is reckoned without a sign.
    return Struct("m_MuscleClip", "ClipMuscleConstant",
                  {RestingPose("m_DeltaPose"),
                   Xform("m_StartX", start),
                   Xform("m_StopX", stop),
                   Xform("m_LeftFootStartX"),
                   Xform("m_RightFootStartX"),
                   Float3("m_AverageSpeed", {}),
                   Curves(clip, frameCount),
                   Float("m_StartTime", 0),
                   Float("m_StopTime", float(frameCount - 1) / clip.sampleRate),
                   Float("m_OrientationOffsetY", 0),
                   Float("m_Level", 0),
                   Float("m_CycleOffset", 0),
                   Float("m_AverageAngularSpeed", 0),
                   std::move(indices),
                   BlobVector("m_ValueArrayDelta", clip.curves, describeEnds),
                   BlobFloats("m_ValueArrayReferencePose", {}),
                   Bool("m_Mirror", false),
                   Bool("m_LoopTime", clip.loops),
                   Bool("m_LoopBlend", false),
                   Bool("m_LoopBlendOrientation", false),
                   Bool("m_LoopBlendPositionY", false),
                   Bool("m_LoopBlendPositionXZ", false),
                   Bool("m_StartAtOrigin", true),
                   Bool("m_KeepOriginalOrientation", false),
                   Bool("m_KeepOriginalPositionY", true),
                   Bool("m_KeepOriginalPositionXZ", false),
                   Bool("m_HeightFromFeet", false).Align()})
        .Version(3);
}

// One binding for each curve, in the order of clip.curves. The attribute is the same number that
// MuscleClip uses as the index into its places.
static Field Bindings(const HumanClipDescription& clip)
{
    const auto describe = [](const HumanCurve& curve)
    {
        constexpr int32_t kAnimatorClass = 95;
        constexpr uint8_t kHumanValue = 8;
        return Struct("data", "GenericBinding",
                      {UInt("path", 0), UInt("attribute", uint32_t(curve.number)), Reference("script", "Object", {}),
                       Int("typeID", kAnimatorClass), UInt8("customType", kHumanValue), UInt8("isPPtrCurve", 0),
                       UInt8("isIntCurve", 0), UInt8("isSerializeReferenceCurve", 0).Align()})
            .Version(2);
    };
    return Struct("m_ClipBindingConstant", "AnimationClipBindingConstant",
                  {Vector("genericBindings", clip.curves, describe), References("pptrCurveMapping", "Object", {})});
}

StoredObject HumanClip(const HumanClipDescription& clip)
{
    constexpr uint32_t kMemory = 1 << 16; // is reserved for it; 0 would mean that there is no clip
    StoredObject stored{.classID = 74, .className = "AnimationClip", .version = 7};
    stored.fields = {String("m_Name", clip.name, 0x80001), Bool("m_Legacy", false), Bool("m_Compressed", false),
                     Bool("m_UseHighQualityCurve", true).Align()};
    // The curves from which a clip is made are gone when a game is shipped.
    for (const char* const curves : {"m_RotationCurves", "m_CompressedRotationCurves", "m_EulerCurves",
                                     "m_PositionCurves", "m_ScaleCurves", "m_FloatCurves", "m_PPtrCurves"})
        stored.fields.push_back(Ints(curves, {}));
    // The fields are appended in the order in which they are listed. They stand in a vector, not
    // in a bare list in braces, because the elements of such a list are const and could not be
    // moved from. The loop keeps the temporary vector alive until it ends.
    for (Field& field :
         std::vector<Field>{Float("m_SampleRate", clip.sampleRate), Int("m_WrapMode", 0),
                            Struct("m_Bounds", "AABB", {Vector3("m_Center", {}), Vector3("m_Extent", {})}),
                            UInt("m_MuscleClipSize", kMemory), MuscleClip(clip), Bindings(clip),
                            Bool("m_HasGenericRootTransform", false), Bool("m_HasMotionFloatCurves", false).Align(),
                            Ints("m_Events", {})})
        stored.fields.push_back(std::move(field));
    return stored;
}

} // namespace GameData
