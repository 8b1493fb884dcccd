/*
 * Turns the description of an animation clip into the fields of a stored AnimationClip object.
 * StoredCurves first puts the curves in order: sprites, human values, movements, then other
 * values. Curves writes their steps and samples, MuscleClip adds the human's places and the ends,
 * and AnimationClip adds the bindings and the sprites. These parts refer to one another by
 * position alone, so a change of the order in StoredCurves affects all of them.
 */
#include "GameData/AnimationClip.h"

#include "GameData/AnimationRecords.h"
#include "GameData/AnimatorController.h"

#include <algorithm>
#include <limits>
#include <map>
#include <stdexcept>

namespace GameData
{
namespace
{
/// The curves as they are stored: first those of sprites, as a stream of steps, then the sampled ones.
struct StoredCurves
{
    explicit StoredCurves(const AnimationClipDescription& clip);

    size_t CountNumbers() const;

    // In the order of the curves, but a movement has one binding for its three curves, so this can
    // be shorter than ends.
    std::vector<Field> bindings;
    std::vector<ObjectRef> objects;                    // sprites are numbers in here
    std::map<float, std::vector<uint32_t>> steps;      // at each time, {curve, 4 coefficients} for those that change
    std::vector<std::vector<float>> samples;           // of each sampled curve
    // The place in here is the number of a curve. As sprites come first, sampled curve k ends up
    // at ends.size() - samples.size() + k.
    std::vector<std::pair<float, float>> ends;         // of every curve
    std::vector<int32_t> human = std::vector(200, -1); // the places of a human's numbers
    float length = 0;

private:
    void Add(const ClipSprites& curve, float sampleRate);
    void AddSamples(std::vector<float> curve);

    std::string m_ClipName; // for messages
};

Field Binding(const std::string& path, uint32_t attribute, int32_t typeID, uint8_t customType, bool isObject = false)
{
    return Struct("data", "GenericBinding",
                  {UInt("path", NameID(path)), UInt("attribute", attribute), Reference("script", "Object", {}),
                   Int("typeID", typeID), UInt8("customType", customType), UInt8("isPPtrCurve", isObject),
                   UInt8("isIntCurve", 0), UInt8("isSerializeReferenceCurve", 0).Align()})
        .Version(2);
}

StoredCurves::StoredCurves(const AnimationClipDescription& clip) : m_ClipName(clip.name)
{
    constexpr int32_t kTransformClass = 4, kAnimatorClass = 95;
    constexpr uint8_t kZXY = 4, kHumanValue = 8;
    for (const ClipSprites& curve : clip.sprites)
        Add(curve, clip.sampleRate);
    // The stream ends with a step at infinity that changes nothing. Indexing the map is enough to
    // make it, and it is there even for a clip without sprites.
    steps[std::numeric_limits<float>::infinity()];
    for (const HumanCurve& curve : clip.human)
    {
        // ends.size() is the number of the curve that AddSamples is about to add, so it has to be
        // read before that call. at() throws for numbers outside 0 to 199.
        human.at(size_t(curve.number)) = int32_t(ends.size());
        bindings.push_back(Binding("", uint32_t(curve.number), kAnimatorClass, kHumanValue));
        AddSamples(curve.samples);
    }
    for (const ClipMovement& movement : clip.movements)
    {
        bindings.push_back(
            Binding(movement.path, movement.kind, kTransformClass, movement.kind == ClipMovement::kAngles ? kZXY : 0));
        // A sample holds three numbers, a curve those of one axis: the samples {1, 2, 3} and {4,
        // 5, 6} become the curves {1, 4}, {2, 5} and {3, 6}.
        for (size_t axis = 0; axis < 3; ++axis)
        {
            std::vector<float> numbers;
            for (const std::array<float, 3>& sample : movement.samples)
                numbers.push_back(sample[axis]);
            AddSamples(std::move(numbers));
        }
    }
    for (const ClipValue& value : clip.values)
    {
        bindings.push_back(Binding(value.path, NameID(value.property), value.classID, value.binding));
        // Binding leaves the script empty, so it is put in afterwards.
        bindings.back()["script"] = value.script;
        AddSamples(value.samples);
    }
    // AddSamples makes sure that sampled curves are equally long, so the first stands for all. n
    // samples span n - 1 frames: 31 samples at 30 a second last 1 second. Sprites may make the
    // clip longer.
    if (!samples.empty())
        length = std::max(length, float(samples[0].size() - 1) / clip.sampleRate);
}

// Counts what Curves and MuscleClip write: a start and a stop for each curve, a time and a key
// count for each step besides its keys, and the samples. One curve with two sprites at different
// times gives 2 + 7 + 7 + 2 = 18, where the last 2 are the step at infinity.
size_t StoredCurves::CountNumbers() const
{
    size_t count = 2 * ends.size();
    for (const auto& [time, keys] : steps)
        count += 2 + keys.size();
    for (const std::vector<float>& curve : samples)
        count += curve.size();
    return count;
}

void StoredCurves::Add(const ClipSprites& curve, float sampleRate)
{
    constexpr int32_t kSpriteRendererClass = 212;
    constexpr uint8_t kShownSprite = 23;
    const auto number = uint32_t(ends.size());
    const auto first = float(objects.size());
    bindings.push_back(Binding(curve.path, 0, kSpriteRendererClass, kShownSprite, true));
    for (const auto& [time, sprite] : curve.sprites)
    {
        const bool isFirst = objects.size() == size_t(first); // is there before its time, too
        // The sprite's place in objects is stored as the bits of a float, in the last of the four
        // coefficients. The other three are 0, so the value stays the same until the next step.
        const auto value = std::bit_cast<uint32_t>(float(objects.size()));
        // Curves that change at the same time share a step, and the map keeps the steps in order
        // of time.
        std::vector<uint32_t>& keys = steps[isFirst ? std::numeric_limits<float>::lowest() : time];
        keys.insert(keys.end(), {number, 0, 0, 0, value});
        objects.push_back(sprite);
        // The last sprite gets one frame to be seen: at time 0.5 and 10 frames a second, the clip
        // lasts at least 0.6 seconds.
        length = std::max(length, time + 1 / sampleRate);
    }
    // If 3 sprites were there before and this curve has 2, its ends are 3 and 4.
    ends.emplace_back(first, float(objects.size() - 1));
}

void StoredCurves::AddSamples(std::vector<float> curve)
{
    // The first curve sets the frame count for the rest. The count is at least 1, so an empty
    // first curve throws as well, and front() and back() below have a sample to return.
    const size_t frameCount = samples.empty() ? std::max<size_t>(curve.size(), 1) : samples[0].size();
    if (curve.size() != frameCount)
        throw std::invalid_argument("a curve of the clip " + m_ClipName + " has " + std::to_string(curve.size()) +
                                    " samples, not " + std::to_string(frameCount));
    ends.emplace_back(curve.front(), curve.back());
    samples.push_back(std::move(curve));
}
} // namespace

/// `count` times the same, without a length of its own in memory.
static Field Fixed(std::string name, size_t count, const Field& element)
{
    Field field = BlobVector(std::move(name), element, std::vector<Field>(count, element));
    field.type = "staticvector";
    return field;
}

// The clip gives no values for this pose, but the order and the counts of its fields are part of
// the stored layout, so they have to be kept.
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

static Field Curves(const StoredCurves& curves, float sampleRate)
{
    std::vector<uint32_t> stream;
    for (const auto& [time, keys] : curves.steps)
    {
        // A key is a curve number and four coefficients, so a step with 10 numbers has 2 keys. The
        // time goes into the stream of integers as its bits.
        constexpr size_t kKeySize = 5;
        stream.push_back(std::bit_cast<uint32_t>(time));
        stream.push_back(uint32_t(keys.size() / kKeySize));
        stream.insert(stream.end(), keys.begin(), keys.end());
    }
    const size_t frameCount = curves.samples.empty() ? 0 : curves.samples[0].size();
    std::vector<float> samples;
    // Samples are stored frame by frame, not curve by curve: the curves a and b with two frames
    // become a0, b0, a1, b1.
    for (size_t frame = 0; frame < frameCount; ++frame)
        for (const std::vector<float>& curve : curves.samples)
            samples.push_back(curve[frame]);
    // Every curve has ends but only sampled ones have samples, so the difference is the number of
    // sprite curves.
    const size_t streamedCount = curves.ends.size() - curves.samples.size();
    return OffsetPtr(
        "m_Clip",
        Struct(
            "data", "Clip",
            {Struct("m_StreamedClip", "StreamedClip",
                    {BlobUInts("data", stream), UInt("curveCount", uint32_t(streamedCount))}),
             Struct("m_DenseClip", "DenseClip",
                    {Int("m_FrameCount", int32_t(frameCount)), UInt("m_CurveCount", uint32_t(curves.samples.size())),
                     Float("m_SampleRate", sampleRate), Float("m_BeginTime", 0), BlobFloats("m_SampleArray", samples)}),
             Struct("m_ConstantClip", "ConstantClip", {BlobFloats("data", {})})}));
}

static Field MuscleClip(const AnimationClipDescription& clip, const StoredCurves& curves)
{
    std::array<float, 3> start = {}, stop = {};
    // A place of -1 means that the clip has no such curve, and start and stop stay 0 on that axis.
    // Otherwise they are the first and last sample of the curve.
    for (size_t axis = 0; axis < 3; ++axis)
        if (const int32_t place = curves.human[kHumanBody + axis]; place != -1)
            std::tie(start[axis], stop[axis]) = curves.ends[size_t(place)];
    Field indices = BlobVector("m_IndexArray", curves.human, [](int32_t place) { return Int("data", place); });
    indices.type = "staticvector";
    const auto describeEnds = [](const std::pair<float, float>& ends) {
        return Struct("data", "ValueDelta", {Float("m_Start", ends.first), Float("m_Stop", ends.second)});
    };
    return Struct("m_MuscleClip", "ClipMuscleConstant",
                  {RestingPose("m_DeltaPose"),
                   Xform("m_StartX", start),
                   Xform("m_StopX", stop),
                   Xform("m_LeftFootStartX"),
                   Xform("m_RightFootStartX"),
                   Float3("m_AverageSpeed", {}),
                   Curves(curves, clip.sampleRate),
                   Float("m_StartTime", 0),
                   Float("m_StopTime", curves.length),
                   Float("m_OrientationOffsetY", 0),
                   Float("m_Level", 0),
                   Float("m_CycleOffset", 0),
                   Float("m_AverageAngularSpeed", 0),
                   std::move(indices),
                   BlobVector("m_ValueArrayDelta", curves.ends, describeEnds),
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

StoredObject AnimationClip(const AnimationClipDescription& clip)
{
    constexpr size_t kWithoutCurves = 2560;
    const StoredCurves curves(clip);
    // The 18 numbers of a clip with one curve of two sprites give 2560 + 4 * 18 = 2632 bytes.
    const auto memory = uint32_t(kWithoutCurves + sizeof(float) * curves.CountNumbers()); // is reserved for it
    // Only movements with an empty path count, and a change of scale is not enough: if kScale is
    // the only kind there, this is false.
    const bool movesItself = std::any_of(clip.movements.begin(), clip.movements.end(),
                                         [](const ClipMovement& movement)
                                         { return movement.path.empty() && movement.kind != ClipMovement::kScale; });
    StoredObject stored{.classID = 74, .className = "AnimationClip", .version = 7};
    stored.fields = {String("m_Name", clip.name, 0x80001), Bool("m_Legacy", false), Bool("m_Compressed", false),
                     Bool("m_UseHighQualityCurve", true).Align()};
    // The curves from which a clip is made are gone when a game is shipped.
    for (const char* const none : {"m_RotationCurves", "m_CompressedRotationCurves", "m_EulerCurves",
                                   "m_PositionCurves", "m_ScaleCurves", "m_FloatCurves", "m_PPtrCurves"})
        stored.fields.push_back(Ints(none, {}));
    // The elements of an initializer list are const, so a vector holds the fields to let them be
    // moved out. It lives until the loop ends, and its order is the order in which the fields are
    // stored.
    for (Field& field :
         std::vector<Field>{Float("m_SampleRate", clip.sampleRate), Int("m_WrapMode", 0),
                            Struct("m_Bounds", "AABB", {Vector3("m_Center", {}), Vector3("m_Extent", {})}),
                            UInt("m_MuscleClipSize", memory), MuscleClip(clip, curves),
                            Struct("m_ClipBindingConstant", "AnimationClipBindingConstant",
                                   {Sequence("genericBindings", "vector", Binding("", 0, 0, 0), curves.bindings),
                                    References("pptrCurveMapping", "Object", curves.objects)}),
                            Bool("m_HasGenericRootTransform", movesItself),
                            Bool("m_HasMotionFloatCurves", false).Align(), Ints("m_Events", {})})
        stored.fields.push_back(std::move(field));
    return stored;
}

} // namespace GameData
