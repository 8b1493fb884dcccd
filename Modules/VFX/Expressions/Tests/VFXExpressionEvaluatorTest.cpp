/*
 * Runs small lists of expressions through EvaluateExpressions and compares the words they leave
 * behind with expected values. Tests append operands and operations to a fixture that holds the
 * expressions, their values, the random numbers, the step and the camera. An operand has to be
 * added before the operation that names its index. Evaluate appends one operation, evaluates the
 * list from its beginning and reads the last result, so expressions added earlier in a test are
 * computed again each time. Words start as kVFXNoIndex, which shows when an operation has written
 * nothing.
 */
#include "Modules/VFX/Expressions/VFXExpressionEvaluator.h"

#include "Modules/VFX/Batches/VFXBakedCurveTexture.h"
#include "Modules/VFX/Expressions/VFXMeshSampling.h"
#include "Modules/VFX/Spawners/VFXSpawnerState.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Graphics/SkinnedMeshRenderer.h"
#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/RenderingSystem.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>

namespace
{
constexpr uint32_t kInt = kVFXValueInt32, kUint = kVFXValueUint32, kFloat = kVFXValueFloat;

// Lets floats share a table with integers and be compared bit by bit.
uint32_t Bits(float value)
{
    return std::bit_cast<uint32_t>(value);
}

/// Values from outside, and the expressions that work with them. Each has 16 words.
struct VFXExpressionEvaluatorTest : testing::Test, RenderingSystem
{
    VFXExpressionEvaluatorTest()
    {
        // The step only points to the generator, so a test can reset `random` and the next
        // evaluation draws from the new state.
        step.random = &random;
        // Tests compare the whole text of the log, so what setting up has logged is taken out
        // first.
        log.TakeText();
    }
    ~VFXExpressionEvaluatorTest() override { DestroyGameObjects(); }

    // Returns the index by which later expressions name this one as an operand. Operands written
    // as nested calls within the braces are added first, from left to right, and so get lower
    // indices than the operation that uses them.
    int AddExpression(int32_t op, std::initializer_list<int32_t> data)
    {
        const auto index = int32_t(expressions.expressions.size());
        Expression& expression = expressions.expressions.emplace_back();
        expression.op = op;
        // Expression 2 has words 32 to 47, and the container then grows to 48 words. 16 words are
        // enough for a Matrix4x4f, the largest value that the tests store.
        expression.valueIndex = index * 16;
        std::copy(data.begin(), data.end(), expression.data);
        // The filling lets a test tell an operation that wrote 0 from one that wrote nothing.
        values.ResizeWords(uint32_t(index + 1) * 16, kVFXNoIndex);
        return index;
    }
    // Enumerators of VFXValueType choose this overload, which leaves the words unset; other
    // arguments choose the template below, which stores them. Evaluation leaves external values as
    // they are, so they need to be set only once.
    int AddValue(VFXValueType type) { return AddExpression(kVFXExternalValue, {0, 0, 0, int32_t(type)}); }
    template <class T>
    int AddValue(const T& value)
    {
        const int index = AddValue(kVFXValueTypeOf<T>);
        values.Set(uint32_t(index) * 16, value);
        return index;
    }
    // Stores the instance ID rather than a pointer, so that an object deleted later is no longer
    // found behind the value.
    int AddObject(VFXValueType type, const Object& object)
    {
        const int index = AddValue(type);
        values.SetObject(uint32_t(index) * 16, object.GetInstanceID());
        return index;
    }

    void EvaluateAll(const VFXSpawnerState* state = nullptr, VFXBakedCurveTexture* baked = nullptr)
    {
        // Soundness is expected before each evaluation, so a test that makes the list unsound on
        // purpose must not evaluate it afterwards.
        EXPECT_TRUE(expressions.IsSound());
        EvaluateExpressions(expressions, values, 0, kVFXNoIndex,
                            {.step = step, .camera = camera, .bakedCurves = baked, .spawnerState = state});
    }
    /// The result of the last expression.
    template <class T>
    T Result()
    {
        EvaluateAll();
        return values.Get<T>(uint32_t(expressions.expressions.size() - 1) * 16);
    }
    // The operation is added last, which is why Result finds it at the end of the list.
    template <class T>
    T Evaluate(int32_t op, std::initializer_list<int32_t> data)
    {
        AddExpression(op, data);
        return Result<T>();
    }

    VFXExpressionContainer expressions;
    VFXValueContainer values;
    XorshiftRandom random;
    VFXStepParameters step;
    VFXCameraRecord camera;
};
} // namespace

TEST_F(VFXExpressionEvaluatorTest, ComputesWithNumbers)
{
    // Integer quotients by 0 go to the limit with the sign of the dividend, and INT32_MIN / -1
    // stays INT32_MIN instead of overflowing. -7 / 2 is rounded towards 0, to -3. Shifts use the
    // lowest 5 bits of the count: 33 becomes 1, and 3 << 1 is 6. kVFXBoolAsInt takes the lowest
    // byte, so 0x102 gives 2, while kVFXIntAsBool looks at the whole word, so 0x100 gives 1.
    // kVFXBoolNot flips the lowest bit alone, turning 2 into 3.
    const struct
    {
        int32_t op;
        // Operations with one operand have 0 as `second`. An expected kVFXNoIndex means that the
        // operation doesn't exist for the type and leaves its words alone.
        uint32_t type, first, second, expected;
    } cases[] = {
        {kVFXQuotient, kInt, 7, 0, INT32_MAX},
        {kVFXQuotient, kInt, uint32_t(-7), 0, uint32_t(INT32_MIN)},
        {kVFXQuotient, kInt, uint32_t(INT32_MIN), uint32_t(-1), uint32_t(INT32_MIN)},
        {kVFXQuotient, kInt, uint32_t(-7), 2, uint32_t(-3)},
        {kVFXQuotient, kUint, 7, 0, UINT32_MAX},
        {kVFXQuotient, kFloat, Bits(1), 0, Bits(INFINITY)},
        {kVFXMinimum, kInt, uint32_t(-1), 1, uint32_t(-1)},
        {kVFXMinimum, kUint, uint32_t(-1), 1, 1},
        {kVFXMinimum, kFloat, Bits(2), Bits(NAN), Bits(2)},
        {kVFXPower, kFloat, Bits(2), Bits(3), Bits(8)},
        {kVFXPower, kInt, 2, 3, kVFXNoIndex}, // there is none
        {kVFXAbsolute, kInt, uint32_t(-5), 0, 5},
        {kVFXSignum, kInt, uint32_t(-5), 0, uint32_t(-1)},
        {kVFXAbsolute, kUint, 5, 0, kVFXNoIndex},
        {kVFXSignum, kFloat, Bits(NAN), 0, 0},
        {kVFXClampUnit, kFloat, Bits(1.5F), 0, Bits(1)},
        {kVFXNearest, kFloat, Bits(2.5F), 0, Bits(2)},
        {kVFXFraction, kFloat, Bits(-0.25F), 0, Bits(0.75F)},
        {kVFXShiftLeft, kUint, 3, 33, 6},
        {kVFXBitsNot, kUint, 0, 0, UINT32_MAX},
        {kVFXFloatAsUint, kUint, Bits(-1), 0, UINT32_MAX},
        {kVFXFloatAsUint, kUint, Bits(3.9F), 0, 3},
        {kVFXFloatAsInt, kUint, Bits(3e9F), 0, uint32_t(INT32_MIN)},
        {kVFXFloatAsBool, kUint, Bits(NAN), 0, 1},
        {kVFXFloatAsBool, kUint, Bits(-0.0F), 0, 0},
        {kVFXIntAsBool, kUint, 0x100, 0, 1},
        {kVFXBoolAsInt, kUint, 0x102, 0, 2},
        {kVFXBoolOr, kUint, 1, 2, 3},
        {kVFXBoolNot, kUint, 2, 0, 3},
        {kVFXHashedRandom, kUint, 0, 0, 0},
    };
    // Operands are stored as unsigned words whatever the case's type is: the type in the last
    // place decides how the operation reads them.
    for (const auto& [op, type, first, second, expected] : cases)
        EXPECT_EQ(Evaluate<uint32_t>(op, {AddValue(first), AddValue(second), 0, int32_t(type)}), expected)
            << op << ' ' << first << ' ' << second;
    const int vector = AddValue(Vector3f(1, -2, 3.5F));
    EXPECT_EQ(Evaluate<Vector3f>(kVFXDifference, {vector, vector, 0, kVFXValueFloat3}), Vector3f(0, 0, 0));
    EXPECT_EQ(Evaluate<Vector3f>(kVFXFloorValue, {vector, 0, 0, kVFXValueFloat3}), Vector3f(1, -2, 3));
    // The last number is the component itself, not the index of an expression: 2 picks z.
    EXPECT_EQ(Evaluate<float>(kVFXVectorComponent, {vector, 0, 2}), 3.5F);
    const int draw = AddExpression(kVFXNextRandom, {});
    // Evaluate would already have drawn from the generator. Starting it anew makes this draw the
    // first one, which a fresh generator must repeat exactly.
    random = XorshiftRandom();
    EvaluateAll();
    EXPECT_EQ(values.Get<float>(uint32_t(draw) * 16), XorshiftRandom().GetFloat());
}

TEST_F(VFXExpressionEvaluatorTest, ComparesAndChooses)
{
    const int two = AddValue(2U), minusOne = AddValue(uint32_t(-1)), notANumber = AddValue(NAN);
    const auto compare = [&](int first, int second, uint32_t type, int comparison) {
        return Evaluate<uint32_t>(kVFXCompare, {first, second, int32_t(type), comparison});
    };
    // The same words give different answers by type: 2 is compared with 4294967295 as unsigned,
    // but with -1 as signed.
    EXPECT_EQ(compare(two, minusOne, kUint, 2), 1u);
    EXPECT_EQ(compare(two, minusOne, kInt, 2), 0u);
    EXPECT_EQ(compare(notANumber, notANumber, kFloat, 1), 1u);
    EXPECT_EQ(compare(notANumber, notANumber, uint32_t(-1), 5), 0u);
    // Equal operands give 0 here, though the same comparison gives 1 for kUint below: vectors
    // aren't compared, and nothing is logged about it.
    EXPECT_EQ(compare(two, two, kVFXValueFloat2, 0), 0u);
    EXPECT_EQ(log.GetText(), "");

    const int first = AddValue(Vector3f(1, 2, 3)), second = AddValue(Vector3f(4, 5, 6));
    // A condition is read from its lowest byte. That of 0x100 is 0, so it counts as false although
    // the word isn't 0.
    const int isTrue = AddValue(true), isFalse = AddValue(0x100U);
    EXPECT_EQ(Evaluate<Vector3f>(kVFXSelect, {isTrue, first, second, kVFXValueFloat3}), Vector3f(1, 2, 3));
    EXPECT_EQ(Evaluate<Vector3f>(kVFXSelect, {isFalse, first, second, kVFXValueFloat3}), Vector3f(4, 5, 6));

    // One that there isn't harms no other.
    AddExpression(152, {});
    // The unknown operation is logged at each evaluation. Only one has run since it was added,
    // hence the single line in the log; another Evaluate before the next check would add a second.
    EXPECT_EQ(compare(two, two, kUint, 0), 1u);
    EXPECT_EQ(log.GetText(), "Invalid operation type: 152\n");
}

TEST_F(VFXExpressionEvaluatorTest, WorksWithMatrices)
{
    const int matrix = AddExpression(
        kVFXComposeMatrix, {AddValue(Vector3f(1, 2, 3)), AddValue(Vector3f(10, 20, 30)), AddValue(Vector3f(2, 3, -4))});
    const int point = AddValue(Vector3f(5, 6, 7));
    const auto expectNear = [](const Vector3f& actual, const Vector3f& expected)
    { EXPECT_LT(Magnitude(actual - expected), 0.0001F) << actual.x << ' ' << actual.y << ' ' << actual.z; };
    // Both inverses must lead this moved point back to where it began, which tests them without
    // writing out a matrix.
    const int moved = AddExpression(kVFXApplyToPoint, {matrix, point});
    for (const int32_t op : {kVFXMatrixInverse, kVFXAffineInverse})
        expectNear(Evaluate<Vector3f>(kVFXApplyToPoint, {AddExpression(op, {matrix}), moved}), Vector3f(5, 6, 7));
    EXPECT_EQ(Evaluate<Vector3f>(kVFXMatrixTranslation, {matrix}), Vector3f(1, 2, 3));
    // The sign of a mirroring scale can't be told apart by axis once it is combined with a
    // rotation, so it is put on x: (2, 3, -4) comes back as (-2, 3, 4), with the same product of
    // -24.
    expectNear(Evaluate<Vector3f>(kVFXMatrixAxisScale, {matrix}), Vector3f(-2, 3, 4)); // it mirrors
    // Angles are read from a matrix with a scale of 1, so that no mirroring changes the rotation.
    const int unscaled =
        AddExpression(kVFXComposeMatrix, {point, AddValue(Vector3f(10, 20, 30)), AddValue(Vector3f(1, 1, 1))});
    expectNear(Evaluate<Vector3f>(kVFXMatrixEulerAngles, {unscaled}), Vector3f(10, 20, 30));
    // Column 3 holds the translation. Columns outside 0 to 3 give zeros, as the loop below expects
    // for 4 and -1.
    EXPECT_EQ(Evaluate<Vector3f>(kVFXMatrixColumnXYZ, {matrix, AddValue(3)}), Vector3f(1, 2, 3));
    for (const int outside : {4, -1})
        EXPECT_EQ(Evaluate<Vector4f>(kVFXMatrixColumnXYZW, {matrix, AddValue(outside)}), Vector4f::kZero);
    EXPECT_EQ(Evaluate<Matrix4x4f>(kVFXMatrixProduct, {matrix, AddValue(Matrix4x4f::identity)}),
              values.Get<Matrix4x4f>(uint32_t(matrix) * 16));
}

TEST_F(VFXExpressionEvaluatorTest, TurnsColorsIntoHueAndBack)
{
    // The colors include one whose green and blue are equal below red, one with a component above
    // 1, and grey and black, where the difference between the largest and smallest component is 0
    // and must not be divided by.
    for (const Vector3f color : {Vector3f(0.2F, 0.9F, 0.4F), Vector3f(1, 0.5F, 0.5F), Vector3f(0.1F, 0, 3),
                                 Vector3f(0.3F, 0.3F, 0.3F), Vector3f(0, 0, 0)})
    {
        const int hsv = AddExpression(kVFXColorToHueSatVal, {AddValue(color)});
        EXPECT_LT(Magnitude(Evaluate<Vector3f>(kVFXHueSatValToColor, {hsv}) - color), 0.00001F) << color.x;
    }
}

TEST_F(VFXExpressionEvaluatorTest, BakesCurvesThatHaveChanged)
{
    // One curve has room, at place 0. The texture is made from the expressions, so the count has
    // to be set before it.
    expressions.dynamicBakeCurveCount = 1;
    VFXBakedCurveTexture baked(expressions, 1);
    AnimationCurve curve;
    // A single key makes the curve constant, so the sample at 0.5 is 3 as well.
    curve.AddKeyWithTangents(0, 3);
    const int value = AddValue(kVFXValueCurve);
    values.Set(uint32_t(value) * 16, curve);
    // This is the index of a word, not of an expression; dividing it by 16 gives the expression
    // again.
    const uint32_t result = uint32_t(AddExpression(kVFXCurveToTexture, {value})) * 16;
    const int sample = AddExpression(kVFXEvaluateCurve, {value, AddValue(0.5F)});
    EvaluateAll(nullptr, &baked);
    EXPECT_EQ(values.Get<float>(uint32_t(sample) * 16), 3);
    EXPECT_EQ(values.Get<Vector4f>(result).z, 0.5F);
    // The 7 is a mark: the curve hasn't changed, so the second evaluation must not bake it again
    // or write the result, and the mark survives.
    values.Set(result, 7.0F);
    EvaluateAll(nullptr, &baked);
    EXPECT_EQ(values.Get<float>(result), 7);

    // data[3] is the place of the curve and must be below dynamicBakeCurveCount, so 1 is already
    // too much.
    expressions.expressions[result / 16].data[3] = 1; // there is no room for it
    EXPECT_FALSE(expressions.IsSound());
}

TEST_F(VFXExpressionEvaluatorTest, ReadsMeshes)
{
    Mesh& mesh = *Mesh::Create();
    const Vector3f positions[] = {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}};
    // Only the vertex in the middle has a color, so reading a neighbour by mistake would give
    // zeros.
    const ColorRGBA32 colors[] = {{0, 0, 0, 0}, {255, 128, 0, 128}, {0, 0, 0, 0}};
    // The order differs from 0, 1, 2, so that an index can't be mistaken for its position:
    // position 1 holds index 2.
    const uint32_t triangle[] = {0, 2, 1};
    mesh.SetVertices(positions, 3);
    mesh.SetColors32(colors, 3);
    mesh.SetIndices(triangle, 3, 0, kPrimitiveTriangles);
    // `nobody` has the type of a mesh but no object behind it, and `none` is a number that is out
    // of range as a channel.
    const int value = AddObject(kVFXValueMesh, mesh), nobody = AddValue(kVFXValueMesh), none = AddValue(kVFXNoIndex);

    EXPECT_EQ(Evaluate<uint32_t>(kVFXMeshVertexTotal, {value}), 3u);
    EXPECT_EQ(Evaluate<uint32_t>(kVFXMeshIndexTotal, {value}), 3u);
    const int format = AddExpression(kVFXMeshIndexWidth, {value});
    for (const auto& [position, index] : {std::pair(1U, 2U), {3U, kVFXNoIndex}, {kVFXNoIndex, kVFXNoIndex}})
        EXPECT_EQ(Evaluate<uint32_t>(kVFXMeshIndexAt, {value, AddValue(position), format}), index);

    // Finds the word of a vertex as shaders would: stride * vertex + offset, all in words. With a
    // stride of 4 and an offset of 3, vertex 1 would be at word 7. The channel's packed
    // description is passed on to tell how the words are to be read.
    const auto fetch = [&](int32_t op, int channel, uint32_t vertex)
    {
        const int channelValue = AddValue(channel);
        const int stride = AddExpression(kVFXMeshStreamWordStride, {value, channelValue});
        const int start = AddExpression(kVFXProduct, {stride, AddValue(vertex), 0, kVFXValueUint32});
        const int offset = AddExpression(kVFXMeshChannelWordOffset, {value, channelValue});
        const int place = AddExpression(kVFXSum, {start, offset, 0, kVFXValueUint32});
        return Evaluate<Vector4f>(op, {value, place, AddExpression(kVFXMeshChannelPacked, {value, channelValue})});
    };
    // Positions have three components, and the fourth is filled with 0. Vertex 3 is just past the
    // end and the mesh has no normals, so both of these give zeros.
    EXPECT_EQ(fetch(kVFXMeshVertex4, kChannelPosition, 1), Vector4f(4, 5, 6, 0));
    EXPECT_EQ(fetch(kVFXMeshVertex4, kChannelPosition, 3), Vector4f::kZero);
    EXPECT_EQ(fetch(kVFXMeshVertex4, kChannelNormal, 1), Vector4f::kZero);
    const Vector4f color = fetch(kVFXMeshVertexColor, kChannelColor, 1);
    EXPECT_EQ(color.x, 1);
    // Colors become linear but alpha doesn't: 128 / 255 is about 0.502, which is 0.2159 in linear
    // space, while w remains 0.502.
    EXPECT_NEAR(color.y, 0.2159F, 0.0001F);
    EXPECT_NEAR(color.w, 128 / 255.0F, 0.0001F);

    EXPECT_EQ(Evaluate<uint32_t>(kVFXMeshVertexTotal, {nobody}), 0u);
    EXPECT_EQ(Evaluate<uint32_t>(kVFXMeshChannelPacked, {value, none}), kVFXNoIndex);
    EXPECT_EQ(Evaluate<Vector4f>(kVFXMeshVertexColor, {nobody, none, none}), Vector4f::kZero);

    // Shaders get the buffer as long as the mesh lives.
    const uint32_t buffer = uint32_t(AddExpression(kVFXMeshIndexBufferRef, {value})) * 16;
    // Objects are prepared before the evaluation that uses them, as in each frame of
    // KnowsWhereBonesWere.
    PrepareExpressionObjects(expressions, values, 1);
    EvaluateAll();
    EXPECT_EQ(GetVFXBufferSourceHandle(values, buffer), mesh.GetSharedMeshRenderingData().indexBuffer->GetDesc().id);
    DeleteObjectInternal(&mesh);
    // Nothing is evaluated after the deletion: the handle is looked up anew from the same words,
    // and the mesh is no longer found. `mesh` dangles from here on.
    EXPECT_EQ(GetVFXBufferSourceHandle(values, buffer), kNoGfxBufferID);
}

TEST_F(VFXExpressionEvaluatorTest, KnowsWhereBonesWere)
{
    GameObject& parent = MakeGameObject("Parent", Vector3f(10, 0, 0));
    GameObject& child = MakeGameObject("Child", Vector3f(0, 5, 0));
    // Keeping the local pose makes the child follow its parent, so its world x equals that of the
    // parent.
    child.GetComponent<Transform>()->SetParent(parent.GetComponent<Transform>(), Transform::kKeepLocalPose);
    auto& renderer = Add<SkinnedMeshRenderer>(child);
    const int value = AddObject(kVFXValueSkinnedMeshRenderer, renderer);
    // The renderer comes out of a choice, so the matrices have to find it through another
    // expression's result and not directly in an external value.
    const int chosen = AddExpression(kVFXSelect, {AddValue(true), value, value, kVFXValueSkinnedMeshRenderer});
    const int local = AddExpression(kVFXSkinnedRootMatrix, {chosen, 0, 0, 0});
    const int world = AddExpression(kVFXSkinnedRootMatrix, {chosen, 0, 0, 1});
    // Of the last two numbers, the first asks for the frame before and the second for world space.
    const int previous = AddExpression(kVFXSkinnedRootMatrix, {chosen, 0, 1, 1});
    const auto getX = [&](int expression) { return values.Get<Matrix4x4f>(uint32_t(expression) * 16).GetPosition().x; };
    for (uint32_t frame = 1; frame < 4; ++frame)
    {
        parent.GetComponent<Transform>()->SetPosition(Vector3f(float(frame), 0, 0));
        // The order within a frame matters: move, tell the frame, prepare, evaluate. Preparing
        // records the pose that the next frame sees as the previous one.
        step.frameIndex = frame;
        PrepareExpressionObjects(expressions, values, frame);
        EvaluateAll();
        EXPECT_EQ(getX(local), 0);
        EXPECT_EQ(getX(world), float(frame));
        // The first frame has no earlier pose and takes its own: the previous x is 1, 1 and 2 in
        // frames 1, 2 and 3.
        EXPECT_EQ(getX(previous), float(std::max(frame - 1, 1U)));
    }

    // Whoever reads its vertices has them moved, though nobody sees them.
    const int vertices = AddExpression(kVFXSkinnedVertexBufferRef, {chosen, AddValue(0U), 0, 0});
    EvaluateAll();
    EXPECT_FALSE(renderer.NeedsSkinningEachFrame());
    // Called for its effect alone. Evaluating the reference doesn't yet make the renderer skin
    // each frame; asking for the buffer does.
    GetVFXBufferSourceHandle(values, uint32_t(vertices) * 16);
    EXPECT_TRUE(renderer.NeedsSkinningEachFrame());
}

TEST_F(VFXExpressionEvaluatorTest, LeavesWhatItCannotKnow)
{
    // These three take words 0, 16 and 32, which are read below. 3 has two bits set, so it names
    // no single buffer.
    AddExpression(kVFXCameraBufferTexture, {0, 0, 0, 3});
    AddExpression(kVFXSpawnerLoopIndex, {});
    AddExpression(kVFXReadEventAttribute, {0, 0, 0, kVFXValueFloat});
    // The camera record is a default one, whose size is 5. This is the only evaluation in the
    // test, so the error is logged once.
    EXPECT_EQ(Evaluate<float>(kVFXCameraOrthoSize, {}), 5);
    // The failed texture is written as 0, meaning no object, whereas the two values that need a
    // spawner state keep their filling because none was passed.
    EXPECT_EQ(values.GetObjectInstanceID(0), 0);
    EXPECT_EQ(values.Get<uint32_t>(16), kVFXNoIndex);
    EXPECT_EQ(values.Get<uint32_t>(32), kVFXNoIndex);
    EXPECT_EQ(log.GetText(), "Invalid value for bufferType: 3. One and only one type bit should be set\n");
}
